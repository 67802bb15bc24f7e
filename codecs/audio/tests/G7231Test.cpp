/*
 * Feeds the decoder random frames, written bit by bit, and demands the very samples that FFmpeg
 * gives. drawFrame makes the frames, decodeWithFFmpeg sends them one by one to a single context,
 * and decode joins them to a stream and cuts that into pieces for our decoder. Both sides carry
 * state from frame to frame, so a sequence needs one decoder and its frames in order. The
 * generators have fixed seeds, so a failure can be repeated. Other tests look at frames of mixed
 * lengths, at the noise in pauses and at full buffers.
 */
#include "codecs/audio/g7231/G7231Decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "codecs/audio/tests/FFmpegAudio.h"

namespace {

using codecs::AudioCodecBuffer;
using codecs::G7231Decoder;
using Bytes = std::vector<std::uint8_t>;
using Samples = std::vector<std::int16_t>;

// These are the values of the two lowest bits of a frame's first byte. The tables {24, 20, 4, 1}
// further down are indexed with them, so the order must stay.
enum Kind { kHighRate, kLowRate, kSilence, kNothing };

// Packs fields with the lowest bit first, beginning at bit 0 of each byte: put(2, 1) and then
// put(3, 5) make 1 | 5 << 2 = 0x15. Bits are only ever set, so the bytes must begin as zeros, and
// the size must be enough for all fields, as nothing checks it.
class BitWriter {
public:
    explicit BitWriter(std::size_t size) : bytes(size) {}
    // Bits of the value above the count are ignored, so a whole random number may be passed.
    void put(int count, unsigned value) {
        for (int i = 0; i < count; ++i, ++at_)
            bytes[at_ / 8] |= static_cast<std::uint8_t>((value >> i & 1) << at_ % 8);
    }
    Bytes bytes;

private:
    std::size_t at_ = 0;
};

// With codes that exist, or with some that don't.
Bytes drawFrame(std::mt19937& random, Kind kind, std::size_t size, bool isSound = true) {
    BitWriter frame(size);
    frame.put(2, kind);
    frame.put(24, random());
    if (kind == kHighRate || kind == kLowRate) {
        unsigned pitch[2];
        for (unsigned& value : pitch) {
            // Lags are coded as 0 to 123. 127 fits in the 7 bits but is no lag.
            value = isSound ? random() % 124 : 127;
            frame.put(7, value);
            frame.put(2, random());
        }
        for (int i = 0; i < 4; ++i) {
            // Subframes 0 and 1 go with the first pitch value, 2 and 3 with the second. At the
            // high rate a short pitch leaves bit 11 as a flag, and the gains below it stay under
            // 85 * 24 = 2040, which fits in 11 bits. Otherwise all 12 bits hold a gain under 170 *
            // 24 = 4080.
            const bool isShort = kind == kHighRate && pitch[i / 2] < 40;
            frame.put(12, isShort ? random() % 2 << 11 | random() % (85 * 24) : random() % (170 * 24));
        }
    }
    // A high rate frame comes to 2 + 24 + 18 + 48 + 72 = 164 of its 192 bits, a low rate one to
    // 132 of 160. In a pause most of this lies behind the 4 bytes or 1 that count, as filling that
    // a decoder must pass over.
    for (int i = 0; i < 8; ++i) frame.put(kind == kHighRate ? 9 : 5, random());
    return frame.bytes;
}

// ffmpeg takes each frame without what fills it up.
Samples decodeWithFFmpeg(const std::vector<Bytes>& frames) {
    const auto context = ffmpeg::open(avcodec_find_decoder(AV_CODEC_ID_G723_1), 1, 24);
    const std::unique_ptr<AVPacket, ffmpeg::Free> packet(av_packet_alloc());
    const std::unique_ptr<AVFrame, ffmpeg::Free> sound(av_frame_alloc());
    Samples samples;
    for (const Bytes& frame : frames) {
        const int size = std::array{24, 20, 4, 1}[frame[0] & 3];
        av_new_packet(packet.get(), size);
        std::copy_n(frame.begin(), size, packet->data);
        EXPECT_EQ(avcodec_send_packet(context.get(), packet.get()), 0);
        EXPECT_EQ(avcodec_receive_frame(context.get(), sound.get()), 0);
        const auto* const first = reinterpret_cast<const std::int16_t*>(sound->data[0]);
        // Copied at once, because the next receive releases what the frame holds.
        samples.insert(samples.end(), first, first + sound->nb_samples);
        // av_new_packet doesn't release an old payload, so this has to happen before the next
        // turn.
        av_packet_unref(packet.get());
    }
    return samples;
}

// Without a piece size each call gets one frame, which needs frames that are all as long as the
// first.
Samples decode(const std::vector<Bytes>& frames, std::size_t piece = 0) {
    Bytes stream;
    for (const Bytes& frame : frames) stream.insert(stream.end(), frame.begin(), frame.end());
    if (piece == 0) piece = frames.front().size();
    G7231Decoder decoder;
    Samples samples;
    Bytes pcm(48'000);
    for (std::size_t at = 0; at < stream.size(); at += piece) {
        AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
        EXPECT_EQ(decoder.decode(&stream[at], static_cast<int>(std::min(piece, stream.size() - at)), out), 0);
        for (int i = 0; i < out.length; i += 2)
            samples.push_back(static_cast<std::int16_t>(
                Quzon::Infra::getLe<std::uint16_t>(&pcm[static_cast<std::size_t>(i)])));
    }
    return samples;
}

TEST(G7231, GivesTheSamplesOfTheStandard) {
    std::mt19937 random(1);
    struct Case {
        const char* name;
        std::vector<Kind> kinds;
        std::size_t size;
    };
    for (const Case& c : {Case{"6.3 kbit/s", {kHighRate}, 24}, Case{"5.3 kbit/s", {kLowRate}, 20},
                          Case{"pauses", {kHighRate, kLowRate, kSilence, kNothing, kNothing}, 24}}) {
        SCOPED_TRACE(c.name);
        // The first frame is speech with codes that exist. It also gives the loop a frame to look
        // back at.
        std::vector<Bytes> frames{drawFrame(random, c.kinds[0], c.size)};
        for (int i = 0; i < 3000; ++i) {
            Kind kind = c.kinds[random() % c.kinds.size()];
            // ffmpeg is nearly silent in a pause that begins like this.
            if (kind == kNothing && (frames.back()[0] & 3) < kSilence) kind = kSilence;
            // About one frame in twenty is drawn with a lag that doesn't exist, if it is speech.
            // The samples must agree there and in the frames after it as well.
            frames.push_back(drawFrame(random, kind, c.size, random() % 20 > 0));
        }
        const Samples wanted = decodeWithFFmpeg(frames);
        EXPECT_TRUE(decode(frames) == wanted);
        // 31 shares no factor with 24 or 20, so the cuts wander through all places of a frame.
        EXPECT_TRUE(decode(frames, 31) == wanted) << "cut anywhere";
    }
}

// A stream may begin in a pause. Its frames are as long as the others, which only the payload tells then.
TEST(G7231, TakesTheLengthOfFramesFromSpeech) {
    std::mt19937 random(2);
    for (const auto& [kind, size] : {std::pair{kHighRate, std::size_t{24}}, {kLowRate, std::size_t{20}}}) {
        std::vector<Bytes> frames{drawFrame(random, kNothing, size), drawFrame(random, kSilence, size)};
        for (int i = 0; i < 20; ++i) frames.push_back(drawFrame(random, kind, size));
        EXPECT_TRUE(decode(frames) == decodeWithFFmpeg(frames)) << size;
    }
}

// As AVI files and networks bring them.
TEST(G7231, FramesMayHaveTheirOwnLengths) {
    std::mt19937 random(4);
    // Of every ten frames six are speech, one describes the pause and three carry nothing.
    std::vector<Bytes> frames;
    for (int i = 0; i < 300; ++i)
        frames.push_back(drawFrame(random, i % 10 < 6 ? kHighRate : i % 10 < 7 ? kSilence : kNothing, 24));
    // The same frames, each filled up to 24 bytes, give the reference. Below they are passed as
    // 24, 4 or 1 bytes.
    const Samples wanted = decode(frames);
    G7231Decoder decoder;
    Samples samples;
    Bytes pcm(480);
    for (const Bytes& frame : frames) {
        AudioCodecBuffer out{.data = pcm.data(), .capacity = 480};
        EXPECT_EQ(decoder.decode(frame.data(), std::array{24, 20, 4, 1}[frame[0] & 3], out), 0);
        ASSERT_EQ(out.length, 480);
        for (std::size_t i = 0; i < pcm.size(); i += 2)
            samples.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&pcm[i])));
    }
    EXPECT_TRUE(samples == wanted);
}

TEST(G7231, PausesAreHeardWithoutTheirFirstFrame) {
    std::mt19937 random(5);
    std::vector<Bytes> frames;
    for (int i = 0; i < 20; ++i) frames.push_back(drawFrame(random, kHighRate, 24));
    for (int i = 0; i < 20; ++i) frames.push_back(drawFrame(random, kNothing, 24));
    const Samples samples = decode(frames);
    // Root mean square over a range of frames, with 240 samples to a frame.
    const auto loudness = [&](std::size_t from, std::size_t to) {
        double sum = 0;
        for (std::size_t i = from * 240; i < to * 240; ++i) sum += samples[i] * samples[i];
        return std::sqrt(sum / static_cast<double>((to - from) * 240));
    };
    // The pause begins at frame 20. Its first five frames are left out, so that speech dying away
    // isn't taken for noise, and the rest must have more than a tenth of the level of the last
    // five speech frames, which is 20 dB less.
    EXPECT_GT(loudness(25, 40), loudness(15, 20) / 10);
}

TEST(G7231, StaysInItsBuffer) {
    std::mt19937 random(3);
    Bytes stream = drawFrame(random, kHighRate, 24), pcm(500);
    const Bytes second = drawFrame(random, kHighRate, 24);
    stream.insert(stream.end(), second.begin(), second.end());
    G7231Decoder decoder;
    // Two frames would give 960 bytes. Only one fits, and the call succeeds all the same with 480.
    AudioCodecBuffer out{.data = pcm.data(), .capacity = 500};
    EXPECT_EQ(decoder.decode(stream.data(), 48, out), 0);
    EXPECT_EQ(out.length, 480);
    EXPECT_EQ(decoder.decode(nullptr, 48, out), -2);
    EXPECT_EQ(decoder.decode(stream.data(), 0, out), -3);
}

}  // namespace
