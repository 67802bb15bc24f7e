/*
 * Tests the choice of codec, the format that comes out and the results for bad input, mostly
 * through CAudioDecode with frames made by soundFrame. Expected samples are written out by hand
 * where the codec is simple; for G.726 they come from a second decoder object and for Opus from
 * libopus itself. One test calls the codecs directly, to give them small buffers of random size.
 * The fixture has to set the module instance first, or the Opus codec wouldn't find its library in
 * the folder of the build.
 */
#include "qzplay/Src/AudioDecode/AudioDecode.h"

#include <gtest/gtest.h>
#include <opus.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ModuleLoader.h"

namespace {

using namespace qzplay;
using Bytes = std::vector<std::uint8_t>;

// The frame only points to the payload, so the vector has to outlive it. An empty vector may give
// a null pointer, which Decode refuses with -1.
SP_FRAME_INFO soundFrame(int encodeType, const Bytes& payload, int bits = 16, int channels = 1,
                         int sampleRate = 8000) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Audio;
    frame.encodeType = encodeType;
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    frame.bitsPerSample = bits;
    frame.channels = channels;
    frame.sampleRate = sampleRate;
    return frame;
}

// Copies the samples, as the decoder's buffer is written over by its next frame.
Bytes samplesOf(const AudioDecodeOutput& out) { return {out.pcm, out.pcm + out.length}; }

// The companion library plays the part of the play library: it stands in the same folder.
class AudioDecode : public testing::Test {
protected:
    AudioDecode() {
        void* const library = LoadDll(LYRAWAVE_FOLDER "/Lyrawave.dll");
        // Any address inside the library would do to tell its folder. It is handed over before
        // DllFree, while it still points into a loaded library.
        SetModuleInstance(DllGetProcAddress(library, "OPUS_Dec_Init"));
        DllFree(library);
    }
    ~AudioDecode() override { SetModuleInstance(nullptr); }
};

TEST_F(AudioDecode, PicksTheCodecByTheFrame) {
    struct Case {
        int type;
        int bits;
        Bytes payload;
        int bitsOut;
        Bytes samples;
    };
    // The samples are bytes in memory, low byte first: the G.711 A-law code 0x00 gives 0x80, 0xEA,
    // which is 0xEA80 or -5504. The 8-bit rows show the flipped sign, 0x80 to 0x00 and 0xFF to
    // 0x7F, while Talk passes its bytes unchanged. PCM16Other stands there twice, because the bits
    // of the frame and not its type decide between copying and flipping.
    const Case cases[] = {
        {AudioCodec::PCM8, 8, {0x80, 0x00, 0xFF}, 8, {0x00, 0x80, 0x7F}},
        {AudioCodec::PCM16, 16, {1, 2, 3, 4}, 16, {1, 2, 3, 4}},
        {AudioCodec::PCM16Other, 16, {1, 2, 3, 4}, 16, {1, 2, 3, 4}},
        {AudioCodec::PCM16Other, 8, {0x80, 0x00}, 8, {0x00, 0x80}},
        {AudioCodec::Talk, 8, {1, 2, 3}, 8, {1, 2, 3}},
        {AudioCodec::G711a, 8, {0xD5, 0x00}, 16, {8, 0, 0x80, 0xEA}},
        {AudioCodec::G711u, 8, {0xFF, 0x00}, 16, {0, 0, 0x84, 0x82}},
        {AudioCodec::G711uOther, 16, {0xFF, 0x00}, 16, {0, 0, 0x84, 0x82}},
        {AudioCodec::MsAdpcm, 4, {0, 16, 0, 3, 0, 5, 0}, 16, {5, 0, 3, 0}},
        {AudioCodec::ImaAdpcm, 4, {7, 1, 0, 0}, 16, {7, 1}},
    };
    // One decoder for all rows, so each change of type also tests that the codec in the main slot
    // is replaced.
    CAudioDecode decode;
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", " << c.bits << " bits");
        SP_FRAME_INFO frame = soundFrame(c.type, c.payload, c.bits);
        AudioDecodeOutput out;
        ASSERT_EQ(decode.Decode(frame, out), 0);
        EXPECT_EQ(samplesOf(out), c.samples);
        EXPECT_EQ(out.bits, c.bitsOut);
        EXPECT_EQ(out.channels, 1);
        EXPECT_EQ(out.sampleRate, 8000);
    }
}

TEST_F(AudioDecode, G726TellsItsCodeWordsByTheType) {
    const Bytes payload(20, 0x12);
    // 20 bytes are 160 bits. Words of 2 bits make 80 samples or 160 bytes, words of 4 make 40
    // samples and words of 5 make 32. With 3 bits there are 53 whole words, thus 106 bytes, and
    // one bit is left over.
    for (const auto& [type, bytes] : {std::pair{AudioCodec::G726_16, 160},
                                      {AudioCodec::G726_24, 106},
                                      {AudioCodec::G726_32, 80},
                                      {AudioCodec::G726_40, 64}}) {
        CAudioDecode decode;
        SP_FRAME_INFO frame = soundFrame(type, payload, 8);
        AudioDecodeOutput out;
        ASSERT_EQ(decode.Decode(frame, out), 0);
        EXPECT_EQ(out.length, bytes);
        EXPECT_EQ(out.bits, 16);
        // The frame came in with 8 bits and was corrected, not just the output.
        EXPECT_EQ(frame.bitsPerSample, 16);
    }
}

// A silent AAC frame of 44.1 kHz in stereo, in a record that says otherwise.
TEST_F(AudioDecode, AStreamSoundsAsItWasDecoded) {
    const Bytes payload = {0xFF, 0xF1, 0x50, 0x80, 1, 0xDF, 0xFC, 0x20, 0, 0, 0, 0, 0, 0x0E};
    CAudioDecode decode;
    SP_FRAME_INFO frame = soundFrame(AudioCodec::AAC, payload, 8, 1, 8000);
    AudioDecodeOutput out;
    ASSERT_EQ(decode.Decode(frame, out), 0);
    // 1024 samples for each of two channels, of two bytes each.
    EXPECT_EQ(out.length, 4 * 1024);
    EXPECT_EQ(out.bits, 16);
    EXPECT_EQ(out.channels, 2);
    EXPECT_EQ(out.sampleRate, 44100);
}

// G.726 goes on where the last frame ended, so a codec made anew is heard.
TEST_F(AudioDecode, TwoTracksKeepTheirCodecs) {
    Bytes payload(40);
    std::iota(payload.begin(), payload.end(), std::uint8_t{17});
    // flag and track become the two bytes that choose the slot; only a flag other than 0 with
    // track 2 leads to the second one.
    const auto decodeFrame = [&](CAudioDecode& decode, int type, int flag, int track) {
        SP_FRAME_INFO frame = soundFrame(type, payload);
        frame.bytes96 = {static_cast<std::uint8_t>(flag), static_cast<std::uint8_t>(track)};
        AudioDecodeOutput out;
        EXPECT_EQ(decode.Decode(frame, out), 0);
        return samplesOf(out);
    };
    CAudioDecode alone;
    const Bytes first = decodeFrame(alone, AudioCodec::G726_32, 0, 0);
    const Bytes second = decodeFrame(alone, AudioCodec::G726_32, 0, 0);
    // The same payload has to sound different the second time, or the comparisons below would
    // prove nothing.
    ASSERT_NE(first, second);

    CAudioDecode both;
    EXPECT_EQ(decodeFrame(both, AudioCodec::G726_32, 1, 1), first);
    decodeFrame(both, AudioCodec::G711a, 1, 2);
    // The G.711 frame went to the second slot. Had it gone to the main one, the G.726 codec would
    // have been replaced and this would give first again. The flag is 0 here, so track 2 alone
    // doesn't leave the main slot.
    EXPECT_EQ(decodeFrame(both, AudioCodec::G726_32, 0, 2), second);

    // Another codec in the same slot, or a new start, forgets.
    decodeFrame(both, AudioCodec::G711u, 0, 0);
    EXPECT_EQ(decodeFrame(both, AudioCodec::G726_32, 0, 0), first);
    both.Close();
    EXPECT_EQ(decodeFrame(both, AudioCodec::G726_32, 0, 0), first);
}

TEST_F(AudioDecode, WhatCannotBeDecodedFailsAloud) {
    const Bytes payload(64, 0x55);
    // None of these has a codec. -1 is also the type of an empty slot, so Decode has to look at
    // the codec pointer as well as at the type.
    for (const int type : {0, 11, 17, 49, 255, -1}) {
        SCOPED_TRACE(type);
        CAudioDecode decode;
        // Twice, because a failed creation must not leave something in the slot that the second
        // frame would take for a codec.
        for (int frames = 0; frames < 2; ++frames) {
            SP_FRAME_INFO frame = soundFrame(type, payload);
            AudioDecodeOutput out;
            testing::internal::CaptureStdout();
            EXPECT_EQ(decode.Decode(frame, out), -1);
            const std::string log = testing::internal::GetCapturedStdout();
            EXPECT_NE(log.find("Create AudioDecode Failed. nEncodeType:" + std::to_string(type)),
                      std::string::npos);
        }
    }
}

TEST_F(AudioDecode, AFrameWithoutSoundIsNoMissingCodec) {
    CAudioDecode decode;
    AudioDecodeOutput out;
    // 262144 is half of the decoder's buffer, the smallest G.711 payload that is refused. The 7 is
    // a predictor that the Microsoft codec doesn't know.
    const Bytes none, unknownPredictor(20, 7), large(262'144);
    SP_FRAME_INFO frames[] = {soundFrame(AudioCodec::G711a, none), soundFrame(AudioCodec::G711a, large),
                              soundFrame(AudioCodec::MsAdpcm, unknownPredictor)};
    // The length stays 0, but the pointer has to be valid: with null the result would be -1, not
    // the -2 expected here.
    frames[0].payload = large.data();
    for (SP_FRAME_INFO& frame : frames) EXPECT_EQ(decode.Decode(frame, out), -2);
}

// Whatever a stream holds, no codec reads or writes outside its buffers; the address sanitizer watches.
TEST_F(AudioDecode, HostileFramesStayInTheirBuffers) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    // A fixed seed, so that a failure comes back in the next run.
    std::mt19937 random(1);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    for (int type = 0; type < 64; ++type) {
        // One codec lives through all 300 rounds, so the state that a bad frame leaves behind
        // meets the next frames too.
        const auto codec = CreateAudioCodec(type);
        if (!codec || codec->Open() < 0) continue;
        for (int round = 0; round < 300; ++round) {
            // Odd rounds have 1 to 12 bytes, which cuts headers short; even ones have up to 3000.
            Bytes payload(static_cast<std::size_t>(1 + below(round % 2 ? 12 : 3000)));
            for (auto& byte : payload) byte = static_cast<std::uint8_t>(random());
            // In two rounds of three the first byte is below 8, so that more blocks get past a
            // check of the first byte, such as that for a known predictor, and reach the code
            // behind it.
            if (round % 3) payload[0] %= 8;
            // Bits from 0 to 24, 0 to 3 channels and rates from 0 to 48000: zero and odd formats
            // belong to the test.
            SP_FRAME_INFO frame = soundFrame(type, payload, 8 * below(4), below(4), 8000 * below(7));
            // Allocated at its exact size, so that a write just past the end is noticed.
            Bytes pcm(static_cast<std::size_t>(1 + below(8000)));
            AudioDecodeOutput out;
            out.pcm = pcm.data();
            out.capacity = static_cast<int>(pcm.size());
            codec->Decode(frame, out);
            ASSERT_GE(out.length, 0) << type;
            ASSERT_LE(out.length, out.capacity) << type;
        }
    }
    // The level holds for the whole process, and the test for undecodable types needs its log
    // lines.
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Info);
}

TEST_F(AudioDecode, OpusComesFromTheCompanionLibrary) {
    for (const int channels : {1, 2}) {
        SCOPED_TRACE(channels);
        const std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> encoder(
            opus_encoder_create(16000, channels, OPUS_APPLICATION_AUDIO, nullptr), opus_encoder_destroy);
        // Opus loses detail, so the samples can't be compared with the input. This decoder gets
        // the same packets and shows what should come out.
        const std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> peer(
            opus_decoder_create(16000, channels, nullptr), opus_decoder_destroy);
        CAudioDecode decode;
        for (int at = 0; at < 10; ++at) {
            // 320 samples are 20 ms at 16 kHz. The vector first holds the input and then, after
            // opus_decode, the expected output.
            std::vector<std::int16_t> samples(320u * static_cast<unsigned>(channels));
            for (std::size_t i = 0; i < samples.size(); ++i)
                samples[i] = static_cast<std::int16_t>(9000 * std::sin(0.1 * static_cast<double>(i)));
            Bytes packet(1500);
            packet.resize(static_cast<std::size_t>(
                opus_encode(encoder.get(), samples.data(), 320, packet.data(), 1500)));
            ASSERT_EQ(opus_decode(peer.get(), packet.data(), static_cast<int>(packet.size()), samples.data(),
                                  320, 0),
                      320);

            SP_FRAME_INFO frame = soundFrame(AudioCodec::Opus, packet, 16, channels, 16000);
            AudioDecodeOutput out;
            ASSERT_EQ(decode.Decode(frame, out), 0);
            // 320 samples of two bytes for each channel.
            ASSERT_EQ(out.length, 640 * channels);
            EXPECT_EQ(std::memcmp(out.pcm, samples.data(), samples.size() * 2), 0);
        }
        // One frame with a wrong rate costs that frame alone.
        Bytes packet(1500);
        const std::vector<std::int16_t> silence(320u * static_cast<unsigned>(channels));
        packet.resize(
            static_cast<std::size_t>(opus_encode(encoder.get(), silence.data(), 320, packet.data(), 1500)));
        SP_FRAME_INFO wrongRate = soundFrame(AudioCodec::Opus, packet, 16, channels, 11025);
        SP_FRAME_INFO next = soundFrame(AudioCodec::Opus, packet, 16, channels, 16000);
        AudioDecodeOutput out;
        // Opus has no rate of 11025, so setting the format fails. The codec still remembers 16000,
        // and the next frame is decoded without setting it again.
        EXPECT_EQ(decode.Decode(wrongRate, out), -2);
        EXPECT_EQ(decode.Decode(next, out), 0);
    }
}

}  // namespace
