/*
 * Checks the decoder's readers on small inputs made by hand: number codes, the list of likely
 * intra modes, sequence headers, and units that come before any header. sequenceUnit() turns
 * Fields into the bytes of a header, so a case names only what differs from an acceptable one.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <vector>

#include "codecs/video/svac2/ArithmeticDecoder.h"
#include "codecs/video/svac2/IntraModes.h"
#include "codecs/video/svac2/Svac2Decoder.h"

namespace codecs::svac2 {
namespace {

using Bytes = std::vector<std::uint8_t>;

// After the first 0 even chances take exactly one bit.
TEST(Svac2Readers, ExpGolombCodes) {
    struct Case {
        std::uint8_t byte;
        int want;
    };
    // In the last byte the first 0 goes to readBit(). Then two zeros, a one and the two bits 11
    // follow, which make 2 * 2 - 1 + 3 = 6.
    for (const Case& c :
         {Case{0b01000000, 0}, {0b00100000, 1}, {0b00110000, 2}, {0b00010000, 3}, {0b00011100, 6}}) {
        const Bytes data{c.byte};
        ArithmeticDecoder decoder(data);
        EXPECT_FALSE(decoder.readBit());
        EXPECT_EQ(decoder.readExpGolomb(), c.want);
    }
}

TEST(Svac2Readers, CodesBehindTheEndFail) {
    // Without a single one bit the run of zeros never ends within the data.
    const Bytes data{0};
    ArithmeticDecoder decoder(data);
    EXPECT_EQ(decoder.readExpGolomb(), ArithmeticDecoder::kUnreadable);
}

TEST(Svac2Readers, LikelyIntraModes) {
    struct Case {
        int one, other;
        std::array<int, 5> want;
    };
    // When both modes are equal, that mode leads, followed by 0 and 1 and two more: 3 brings 2 and
    // 4, but 35 brings 34 and 2. The unequal modes 10 and 20 lead with 15, which is neither of
    // them.
    for (const Case& c : {Case{33, 36, {34, 32, 33, 35, 27}},
                          {34, 36, {35, 33, 34, 36, 27}},
                          {35, 36, {35, 33, 34, 36, 27}},
                          {3, 3, {3, 0, 1, 2, 4}},
                          {35, 35, {35, 0, 1, 34, 2}},
                          {36, 36, {36, 0, 1, 35, 3}},
                          {0, 2, {0, 1, 2, 13, 27}},
                          {2, 3, {0, 1, 2, 3, 27}},
                          {1, 4, {1, 0, 3, 4, 5}},
                          {10, 20, {15, 10, 11, 20, 19}},
                          {3, 30, {3, 1, 4, 30, 29}}}) {
        EXPECT_EQ(intraCandidates(c.one, c.other).modes, c.want) << c.one << ' ' << c.other;
        // Swapping the two modes must not change the list.
        EXPECT_EQ(intraCandidates(c.other, c.one).modes, c.want) << c.one << ' ' << c.other;
    }
}

struct Fields {
    // These defaults make a header that is understood, as the case "plain" shows.
    unsigned width = 64, height = 64, chroma = 1, depth = 0, references = 1, limit = 0, ratio = 0;
};

Bytes sequenceUnit(const Fields& fields) {
    // A start code, then the kind of unit, which begins at bit 2 of its byte.
    Bytes bytes{0, 0, 1, 7 << 2};
    std::uint64_t bits = 0;
    int count = 0;
    const auto put = [&](int length, unsigned value) {
        for (int i = length - 1; i >= 0; --i) {
            bits = bits << 1 | (value >> i & 1);
            // Older bits stay in the upper part of bits, and the cast drops them.
            if (++count % 8 == 0) bytes.push_back(static_cast<std::uint8_t>(bits));
        }
    };
    put(8, 66);
    put(8, 30);
    put(1, 0);
    // Written less one, so that 16 bits reach the 65536 of the case "huge".
    put(16, fields.width - 1);
    put(16, fields.height - 1);
    put(2, fields.chroma);
    put(2, fields.depth);
    put(3, fields.references);
    put(3, fields.limit);
    put(7, 0);
    put(1, 1);  // a smaller base layer
    put(3, fields.ratio);
    put(1, 0);
    // A closing one, then zeros up to a full byte, as put() hands over whole bytes only. The
    // fields above and this bit come to 72, so no zeros are needed at present.
    put(1, 1);
    while (count % 8 != 0) put(1, 0);
    return bytes;
}

TEST(Svac2Readers, SequenceHeaders) {
    struct Case {
        const char* name;
        Fields fields;
        int want;  // 0: understood
    };
    for (const Case& c : {Case{"plain", {}, 0},
                          {"no chroma", {.chroma = 0}, -3},
                          {"4:4:4", {.chroma = 3}, -3},
                          {"unknown depth", {.depth = 3}, -3},
                          {"too many references", {.references = 6}, -5},
                          {"limit", {.limit = 5}, -5},
                          {"unknown ratio", {.ratio = 5}, -3},
                          {"huge", {.width = 65536, .height = 65536}, -3}}) {
        SCOPED_TRACE(c.name);
        // New for each case, or a sequence understood earlier could still be there when a later
        // header fails.
        Svac2Decoder decoder;
        const Bytes unit = sequenceUnit(c.fields);
        // Success is told by the number of bytes used, so a want of 0 stands for the whole unit.
        EXPECT_EQ(decoder.decode(unit, 0), c.want != 0 ? c.want : static_cast<int>(unit.size()));
        EXPECT_EQ(decoder.sequence() != nullptr, c.want == 0);
    }
    Svac2Decoder decoder;
    // Ratio 3 is a sixth: 1000 / 6 is rounded down to 166, and 600 / 6 is 100.
    decoder.decode(sequenceUnit({.width = 1000, .height = 600, .ratio = 3}), 0);
    ASSERT_TRUE(decoder.sequence());
    EXPECT_EQ(decoder.sequence()->baseWidth, 166);
    EXPECT_EQ(decoder.sequence()->baseHeight, 100);
}

TEST(Svac2Readers, WaitsForHeaders) {
    const Bytes picture{0, 0, 1, 8 << 2, 0x55, 0x80}, slice{0, 0, 1, 1 << 2, 0x55, 0x80},
        idr{0, 0, 1, 2 << 2, 0x55, 0x80}, encrypted{0, 0, 1, 1 << 2 | 2, 0x55, 0x80};
    Svac2Decoder decoder;
    // With no sequence header yet, kinds 8 and 1 are passed over and all six bytes count as used,
    // while kind 2 is an error.
    EXPECT_EQ(decoder.decode(picture, 0), 6);
    EXPECT_EQ(decoder.decode(slice, 0), 6);
    EXPECT_EQ(decoder.decode(idr, 0), -1);
    // The same kind as slice, but bit 1 of the unit's byte is set, and that alone changes the
    // result.
    EXPECT_EQ(decoder.decode(encrypted, 0), -10001);
    EXPECT_FALSE(decoder.takePicture());
}

}  // namespace
}  // namespace codecs::svac2
