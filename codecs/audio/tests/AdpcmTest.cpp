/*
 * Compares the ADPCM decoders with FFmpeg where it knows the same layout, and with each other
 * where it does not. The block functions are tried first, on single blocks; the AdpcmDecoder tests
 * then use them as a reference and feed the same kind of data in pieces that need not end where a
 * block ends. Layouts without a peer are reached by rearranging the bytes of a known block, so
 * that the samples must stay the same. Random input comes from fixed seeds, so a failure can be
 * repeated.
 */
#include "codecs/audio/Adpcm.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "codecs/audio/tests/FFmpegAudio.h"

namespace {

using namespace codecs;

std::vector<std::uint8_t> randomBytes(std::size_t count, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<std::uint8_t> bytes(count);
    for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
}

using Decode = bool(std::span<const std::uint8_t>, int, AudioCodecBuffer&);
// Runs one block function into a buffer of `capacity` bytes, not samples. A refused block gives an
// empty result, so a size of 0 in the tests below stands for a refusal.
std::vector<std::int16_t> samples(Decode decode, std::span<const std::uint8_t> block, int channels,
                                  std::size_t capacity = 8192) {
    std::vector<std::uint8_t> pcm(capacity);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(capacity)};
    if (!decode(block, channels, out)) return {};
    std::vector<std::int16_t> result;
    for (int i = 0; i < out.length; i += 2)
        result.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm.data() + i)));
    return result;
}

TEST(Adpcm, MicrosoftBlocksAgreeWithFFmpeg) {
    for (const int channels : {1, 2}) {
        for (std::uint8_t predictor = 0; predictor < kMicrosoftPredictors; ++predictor) {
            SCOPED_TRACE(testing::Message() << channels << " channels, predictor " << int{predictor});
            auto block = randomBytes(256, predictor);
            block[0] = predictor;
            // The right channel gets another predictor than the left, as 2 beside 4, except at 3,
            // where both are the same. A mix-up of the two would show in the other rounds.
            if (channels == 2) block[1] = static_cast<std::uint8_t>(6 - predictor);
            EXPECT_EQ(samples(decodeMicrosoftBlock, block, channels),
                      ffmpeg::decode(AV_CODEC_ID_ADPCM_MS, block, channels));
        }
    }
}

// The same code words as a QuickTime block, whose steps FFmpeg adds up in the same way.
TEST(Adpcm, ImaBlocksAgreeWithFFmpeg) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        auto block = randomBytes(4 + 32, seed);
        block[0] &= 0x80;  // QuickTime keeps 9 bits of the first sample
        // Step indices run from 0 to 88.
        block[2] %= 89;
        std::vector<std::uint8_t> quickTime(block.begin() + 2, block.end());
        quickTime[0] = block[1];
        // QuickTime's two bytes hold the high 9 bits of the sample, then 7 bits of step index. A
        // sample of 0x1280 and index 40 become 0x12 0xA8. The fourth byte of the IMA header has no
        // place there.
        quickTime[1] = block[0] | block[2];
        auto got = samples(decodeImaBlock, block, 1);
        ASSERT_EQ(got.size(), 65u);
        // An IMA block gives its header's sample first and then one for each of the 64 code words;
        // QuickTime gives only the latter.
        got.erase(got.begin());
        EXPECT_EQ(got, ffmpeg::decode(AV_CODEC_ID_ADPCM_IMA_QT, quickTime));
    }
}

TEST(Adpcm, ImaStereoIsTwoMonoBlocks) {
    const auto left = randomBytes(64, 1), right = randomBytes(64, 2);
    std::vector<std::uint8_t> both;
    // Stereo takes turns of 4 bytes, left first. As a mono header has 4 bytes too, the headers
    // fall into place by the same rule.
    for (std::size_t i = 0; i < 64; i += 4) {
        both.insert(both.end(), &left[i], &left[i] + 4);
        both.insert(both.end(), &right[i], &right[i] + 4);
    }
    const auto first = samples(decodeImaBlock, left, 1), second = samples(decodeImaBlock, right, 1);
    const auto got = samples(decodeImaBlock, both, 2);
    ASSERT_EQ(got.size(), 2 * first.size());
    for (std::size_t i = 0; i < first.size(); ++i) {
        ASSERT_EQ(got[2 * i], first[i]);
        ASSERT_EQ(got[2 * i + 1], second[i]);
    }
    // Bytes that are missing at the end count as 0.
    both.erase(both.end() - 3, both.end());
    // Of the 125 bytes left, each channel counts for 62: 4 of header and 58 of code words, so 1 +
    // 2 * 58 = 117 samples. The left one has all its 64 bytes, the right one only 61, so its last
    // byte is one of the missing.
    EXPECT_EQ(samples(decodeImaBlock, both, 2).size(), 2 * (2 * 62 - 7));
}

TEST(Adpcm, ShortWrongAndLargeBlocks) {
    struct Case {
        const char* name;
        Decode* decode;
        std::vector<std::uint8_t> block;
        int channels;
        std::size_t capacity;
        std::size_t samples;
    };
    const std::vector<std::uint8_t> zeros(64);
    const auto first = [&](std::size_t n) { return std::vector(zeros.begin(), zeros.begin() + n); };
    // The two kinds differ when space runs out. Microsoft blocks stop early: of 23 bytes 20 are
    // used, since a mono byte of code words gives two samples of 2 bytes each. IMA blocks are all
    // or nothing: 64 bytes give 1 + 2 * 60 = 121 samples, which need 242 bytes, and with 241 none
    // come out.
    const Case cases[] = {
        {"header alone", decodeMicrosoftBlock, first(7), 1, 100, 2},
        {"no whole header", decodeMicrosoftBlock, first(6), 1, 100, 0},
        {"no whole header for two", decodeMicrosoftBlock, first(13), 2, 100, 0},
        {"unknown predictor", decodeMicrosoftBlock, {7, 0, 0, 0, 0, 0, 0, 0}, 1, 100, 0},
        {"unknown predictor on the right", decodeMicrosoftBlock, std::vector<std::uint8_t>(20, 7), 2, 100, 0},
        {"stops when full", decodeMicrosoftBlock, zeros, 1, 23, 10},
        {"three channels", decodeMicrosoftBlock, zeros, 3, 100, 0},
        {"IMA header alone", decodeImaBlock, first(4), 1, 100, 1},
        {"no IMA header", decodeImaBlock, first(3), 1, 100, 0},
        {"no IMA header for two", decodeImaBlock, first(7), 2, 100, 0},
        {"IMA block that does not fit", decodeImaBlock, zeros, 1, 241, 0},
        {"IMA block that just fits", decodeImaBlock, zeros, 1, 242, 121},
        {"no channels", decodeImaBlock, zeros, 0, 100, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(samples(*c.decode, c.block, c.channels, c.capacity).size(), c.samples);
    }
}

// Sends the bytes through one decoder, `piece` at a time, and joins what comes out. A piece that
// ends inside a block makes the decoder keep the rest for the next call, so the result must not
// depend on `piece`. Each call gets a new `out`, so only its own samples are added.
std::vector<std::int16_t> decodePieces(int layout, const std::vector<std::uint8_t>& bytes, int block,
                                       std::size_t piece) {
    AdpcmDecoder decoder;
    std::vector<std::int16_t> result;
    std::vector<std::uint8_t> pcm(65'536);
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
        AudioCodecBuffer out{.data = pcm.data(), .capacity = static_cast<int>(pcm.size())};
        const int count = static_cast<int>(std::min(piece, bytes.size() - at));
        EXPECT_EQ(decoder.decode(&bytes[at], count, block, layout, out), 0);
        for (int i = 0; i < out.length; i += 2)
            result.push_back(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm.data() + i)));
    }
    return result;
}

TEST(Adpcm, LayoutsWithPeersAgreeWithThem) {
    auto block = randomBytes(64, 1);
    // Keeps the step index in range, which a random byte might not be.
    block[2] = 40;
    block[3] = 0;
    EXPECT_EQ(decodePieces(AdpcmLayout::ImaProducts, block, 64, 7),
              ffmpeg::decode(AV_CODEC_ID_ADPCM_IMA_WAV, block));
    const auto random = randomBytes(4096, 2);
    EXPECT_EQ(decodePieces(AdpcmLayout::Yamaha, random, 64, 99),
              ffmpeg::decode(AV_CODEC_ID_ADPCM_YAMAHA, random));
    for (const int layout : {AdpcmLayout::Ima, AdpcmLayout::Microsoft}) {
        // A valid predictor for the Microsoft layout; for IMA the same byte is just the low half
        // of the first sample.
        block[0] = 3;
        EXPECT_EQ(decodePieces(layout, block, 64, 9),
                  samples(layout == AdpcmLayout::Ima ? decodeImaBlock : decodeMicrosoftBlock, block, 1));
    }
}

// The same samples in another order of code words.
TEST(Adpcm, LayoutsWithoutPeersAgreeWithTheOthers) {
    auto block = randomBytes(64, 3);
    block[2] = 40;
    // Swaps the two code words in each byte behind the header, as 0xA3 to 0x3A.
    const auto exchanged = [](std::vector<std::uint8_t> bytes, std::size_t from) {
        for (std::size_t i = from; i < bytes.size(); ++i)
            bytes[i] = static_cast<std::uint8_t>(bytes[i] << 4 | bytes[i] >> 4);
        return bytes;
    };
    auto wanted = decodePieces(AdpcmLayout::Ima, block, 64, 64);
    // The high-first layout does not give the header's sample, so 120 remain to compare.
    wanted.erase(wanted.begin());
    EXPECT_EQ(decodePieces(AdpcmLayout::ImaHighFirst, exchanged(block, 4), 64, 64), wanted);

    // A second block without a state of its own goes on from the first one's end.
    std::vector<std::uint8_t> halves(block.begin(), block.begin() + 34);
    // Two bytes that the second block carries in front of its code words. They give no samples: 32
    // bytes make 2 * 30 = 60.
    halves.insert(halves.end(), {9, 9});
    halves.insert(halves.end(), block.begin() + 34, block.end());
    AdpcmDecoder decoder;
    std::vector<std::uint8_t> pcm(1000);
    AudioCodecBuffer out{.data = pcm.data(), .capacity = 1000};
    ASSERT_EQ(decoder.decode(halves.data(), 34, 34, AdpcmLayout::Ima, out), 0);
    ASSERT_EQ(decoder.decode(halves.data() + 34, 32, 32, AdpcmLayout::ImaGoesOn, out), 0);
    // In bytes, for 60 samples. The second call writes over the first one's output, so `pcm`
    // begins with what belongs at wanted[60].
    ASSERT_EQ(out.length, 120);
    for (int i = 0; i < 60; ++i)
        EXPECT_EQ(static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(pcm.data() + 2 * i)),
                  wanted[static_cast<std::size_t>(i) + 60]);

    // The sample has 18 bits there, of which the highest two are lost; the step index has its own 6.
    block[0] = 0x12;
    block[1] = 0x34;
    std::vector<std::uint8_t> quickTime{0x04, 0x8D, 40};  // 0x1234 >> 2, and no bits below
    for (std::size_t i = 4; i < 64; ++i) quickTime.push_back(block[i]);
    // The products' layout has the low byte of the sample first.
    block[0] = 0x34;
    block[1] = 0x12;
    auto products = decodePieces(AdpcmLayout::ImaProducts, exchanged(block, 4), 64, 64);
    // The products' layout gives one sample more at the end than QuickTime does.
    products.pop_back();
    EXPECT_EQ(decodePieces(AdpcmLayout::QuickTime, quickTime, 63, 63), products);
    // One fault in each call: an unknown layout, no bytes, no data.
    EXPECT_EQ(decoder.decode(pcm.data(), 10, 10, 7, out), 6);
    EXPECT_EQ(decoder.decode(pcm.data(), 0, 10, 0, out), 5);
    EXPECT_EQ(decoder.decode(nullptr, 10, 10, 0, out), 2);
}

}  // namespace
