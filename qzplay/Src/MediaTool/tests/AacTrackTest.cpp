/*
 * Sends 100 pieces of made-up sound through a CAacTrack and decodes the AAC frames it gives, to
 * check that loud pieces are heard at the time at which they were recorded. The track hands its
 * frames to the callback, which passes them to Listener; that one notes in times where loudness
 * begins and in end when the last sample is heard. Both are complete only after Finish.
 */
#include "qzplay/Src/MediaTool/AacTrack.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "codecs/audio/aac/AacDecoder.h"
#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameRecord.h"

namespace qzplay {
namespace {

// When the loud pieces of a track are heard, in ms, as its frames' time stamps tell it.
class Listener {
public:
    bool Hear(const SGFrameInfo& frame) {
        EXPECT_EQ(frame.encodeType, AudioCodec::AAC);
        std::vector<std::uint8_t> pcm(4096);
        codecs::AudioCodecBuffer out{.data = pcm.data(), .capacity = 4096};
        decoder_.decode(frame.payload, static_cast<int>(frame.payloadLength), out);
        // An AAC frame holds 1024 samples for each channel, 2 bytes each: 2048 bytes in mono and
        // 4096 in stereo, which is all that pcm has room for.
        EXPECT_EQ(out.length, 2048 * static_cast<int>(frame.channels));
        const int step = 2 * out.channels;
        for (int i = 0; i < out.length; i += step) {
            const double time = frame.timeStamp + i / step * 1000.0 / out.sampleRate;
            const auto sample = static_cast<std::int16_t>(
                Quzon::Infra::getLe<std::uint16_t>(&pcm[static_cast<std::size_t>(i)]));
            // Loudness within 200 ms of a noted beginning counts as the same piece, which lasts
            // just 40 ms.
            if (std::abs(sample) > 4000 && (times.empty() || time > times.back() + 200))
                times.push_back(time);
            end = time;
        }
        return true;
    }

    std::vector<double> times;
    double end = 0;

private:
    codecs::AacDecoder decoder_;
};

TEST(AacTrack, SoundKeepsItsTime) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Fatal);
    constexpr int kPiece = 40;  // ms
    for (const auto& [rate, bits, channels] : {std::tuple{8000, 16, 1}, {8000, 8, 1}, {48'000, 16, 2}}) {
        SCOPED_TRACE(testing::Message() << rate << " Hz, " << bits << " bits");
        Listener listener;
        CAacTrack track([&](const SGFrameInfo& frame) { return listener.Hear(frame); });
        std::uint32_t time = 100'000;
        std::vector<double> clicks;
        for (int i = 0; i < 100; ++i, time += kPiece) {
            const int heard = i < 80 ? channels : 3 - channels;  // the camera's settings change
            // Piece 59 is stamped 102,360 and piece 60 is stamped 105,400; the loud pieces 58 and
            // 61 stand on either side of the gap.
            if (i == 60) time += 3000;                           // a hole
            const bool isLoud = i == 20 || i == 58 || i == 61 || i == 99;
            if (isLoud) clicks.push_back(time);
            std::vector<std::uint8_t> samples(
                static_cast<std::size_t>(rate * kPiece / 1000 * heard * bits / 8));
            // In 16 bits these bytes make samples of 14,392 and -14,136, far beyond the 4000 that
            // Listener asks for.
            for (std::size_t at = 0; isLoud && at < samples.size(); ++at)
                samples[at] = at / 8 % 2 ? 0x38 : 0xC8;
            SGFrameInfo frame;
            frame.timeStamp = time;
            AudioDecodeOutput sound;
            sound.pcm = samples.data();
            sound.length = static_cast<int>(samples.size());
            sound.sampleRate = rate;
            sound.bits = bits;
            sound.channels = heard;
            EXPECT_TRUE(track.Write(frame, sound));
        }
        EXPECT_TRUE(track.Finish());
        ASSERT_EQ(listener.times.size(), clicks.size());
        for (std::size_t i = 0; i < clicks.size(); ++i) EXPECT_NEAR(listener.times[i], clicks[i], 20);
        // The last piece ends at 107,000 ms, so Finish must also give what was still waiting for a
        // full frame.
        EXPECT_GE(listener.end, time - 1);
    }
}

}  // namespace
}  // namespace qzplay
