/*
 * Holds the two companding laws against libavcodec and against their own inverse. The tests loop
 * over a table that gives each law its functions and the values in which the laws differ. One
 * decodes all 256 codes, compares the samples with FFmpeg's and encodes them back, one sends all
 * 16 bit samples there and back, and one tries refusals and short buffers. PCM is passed as bytes,
 * low byte first, so it is twice as long as the codes.
 */
#include "codecs/audio/G711.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <numeric>
#include <vector>

#include "codecs/audio/tests/FFmpegAudio.h"

namespace {

using namespace codecs;

std::vector<std::uint8_t> allCodes() {
    std::vector<std::uint8_t> codes(256);
    // The counter is a byte as well. It wraps to 0 only after 255 is written.
    std::iota(codes.begin(), codes.end(), std::uint8_t{0});
    return codes;
}

struct Law {
    const char* name;
    AVCodecID peer;
    int (*encode)(const std::uint8_t*, std::uint8_t*, int, int*);
    int (*decode)(const std::uint8_t*, int, AudioCodecBuffer&);
    // The code that a sample of zero is given.
    std::uint8_t silence;
    // What encode returns when the bytes end in half a sample. A-law refuses them, mu-law returns
    // the 1 of success.
    int oddLength;
};
const Law kLaws[] = {
    {"A-law", AV_CODEC_ID_PCM_ALAW, encodeALaw, decodeALaw, 0xD5, -2},
    {"mu-law", AV_CODEC_ID_PCM_MULAW, encodeMuLaw, decodeMuLaw, 0xFF, 1},
};

TEST(G711, AgreesWithFFmpegAndComesBack) {
    for (const Law& law : kLaws) {
        SCOPED_TRACE(law.name);
        const auto codes = allCodes();
        std::array<std::uint8_t, 512> pcm{};
        AudioCodecBuffer out{.data = pcm.data(), .capacity = 512};
        ASSERT_EQ(law.decode(codes.data(), 256, out), 1);
        ASSERT_EQ(out.length, 512);
        const auto wanted = ffmpeg::decode(law.peer, codes);
        // Our bytes are compared with FFmpeg's integers as they lie in memory, which needs a
        // little-endian machine.
        EXPECT_EQ(std::memcmp(pcm.data(), wanted.data(), 512), 0);

        std::array<std::uint8_t, 256> back{};
        int produced = 0;
        ASSERT_EQ(law.encode(pcm.data(), back.data(), 512, &produced), 1);
        ASSERT_EQ(produced, 256);
        for (std::size_t i = 0; i < 256; ++i) {
            // Mu-law has two zeros.
            const bool negativeZero = law.silence == 0xFF && i == 0x7F;
            // Code 0x7F decodes to zero just as 0xFF does, and zero is encoded as 0xFF, so this
            // one code can't come back.
            EXPECT_EQ(back[i], negativeZero ? 0xFF : codes[i]) << i;
        }
    }
}

// Every sample is given the code whose value lies nearest, or next to it where the standard decides by the
// upper bits alone.
TEST(G711, EncodesEverySampleToANearValue) {
    for (const Law& law : kLaws) {
        SCOPED_TRACE(law.name);
        // The permitted error grows with the sample: for 1000 it is (1000 + 132) / 30 + 4 = 41,
        // for 32767 it is 1100, and below 258 the floor of 16 holds.
        for (int sample = -32768; sample < 32768; ++sample) {
            const std::uint8_t pcm[2] = {static_cast<std::uint8_t>(sample),
                                         static_cast<std::uint8_t>(sample >> 8)};
            std::uint8_t code = 0;
            int produced = 0;
            law.encode(pcm, &code, 2, &produced);
            std::uint8_t back[2];
            AudioCodecBuffer out{.data = back, .capacity = 2};
            law.decode(&code, 1, out);
            // The bytes join to an int from 0 to 65535, and the cast brings the sign back: 0xFF
            // and 0xFF are 65535, then -1.
            const int value = static_cast<std::int16_t>(back[0] | back[1] << 8);
            // Half a step: steps are a sixteenth of the segment that begins at a power of two.
            ASSERT_LE(std::abs(value - sample), std::max(16, (std::abs(sample) + 132) / 30 + 4)) << sample;
        }
    }
}

TEST(G711, RefusesWhatMakesNoSense) {
    std::uint8_t bytes[8] = {};
    int produced = 0;
    for (const Law& law : kLaws) {
        SCOPED_TRACE(law.name);
        EXPECT_EQ(law.encode(bytes, bytes, 5, &produced), law.oddLength);
        EXPECT_EQ(law.encode(bytes, bytes, 0, &produced), -2);
        EXPECT_EQ(law.encode(nullptr, bytes, 4, &produced), -1);
        const std::uint8_t zero[2] = {};
        EXPECT_EQ(law.encode(zero, bytes, 2, &produced), 1);
        EXPECT_EQ(bytes[0], law.silence);

        AudioCodecBuffer none;
        EXPECT_EQ(law.decode(bytes, 4, none), -1);
        AudioCodecBuffer small{.data = bytes, .capacity = 5};
        EXPECT_EQ(law.decode(bytes, 0, small), -2);
        const std::uint8_t codes[8] = {};
        // Eight codes would need 16 bytes. Five hold two whole samples, so the length ends at 4,
        // and that still counts as success.
        EXPECT_EQ(law.decode(codes, 8, small), 1);
        EXPECT_EQ(small.length, 4);
    }
}

}  // namespace
