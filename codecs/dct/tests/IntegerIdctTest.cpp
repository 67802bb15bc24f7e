/*
 * Checks the inverse DCT against known flat results, against the plain version and against a
 * floating-point transform. Random blocks go through all three, and Store is compared with the
 * clipped plain result. A fixed seed repeats the same blocks in each run.
 */
#include "codecs/dct/IntegerIdct.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

namespace codecs {
namespace {

// The SSE2 version loads and stores with aligned instructions.
struct alignas(16) Block : std::array<std::int16_t, 64> {};

double basis(int frequency, int at) {
    const double scale = frequency ? 0.5 : std::sqrt(0.125);
    return scale * std::cos((2 * at + 1) * frequency * std::numbers::pi / 16);
}

// The transform as mathematics has it.
Block exactInverse(const Block& in) {
    // Rows first, then columns, which takes 1024 products instead of 4096 for the double sum.
    std::array<double, 64> rows{};
    for (int v = 0; v < 8; ++v)
        for (int x = 0; x < 8; ++x)
            for (int u = 0; u < 8; ++u) rows[8 * v + x] += in[8 * v + u] * basis(u, x);
    Block out{};
    for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x) {
            double sum = 0;
            for (int v = 0; v < 8; ++v) sum += rows[8 * v + x] * basis(v, y);
            out[8 * y + x] = static_cast<std::int16_t>(std::lround(sum));
        }
    }
    return out;
}

Block transformed(Block block) {
    Mpeg4IntegerIdct(block.data());
    return block;
}

TEST(IntegerIdct, FlatBlocks) {
    struct Case {
        std::int16_t dc, want;
    };
    // A lone first coefficient gives an eighth of itself everywhere: 2047 / 8 is 255.9 and rounds
    // to 256, unclipped.
    for (const Case& c :
         {Case{0, 0}, Case{8, 1}, Case{64, 8}, Case{1024, 128}, Case{-2048, -256}, Case{2047, 256}}) {
        Block block{};
        block[0] = c.dc;
        Block want;
        want.fill(c.want);
        EXPECT_EQ(transformed(block), want) << c.dc;
    }
}

TEST(IntegerIdct, AgreesWithItsDefinitionAndWithMathematics) {
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        // Few and many coefficients, the lower ones larger, as in pictures; every third round only above.
        Block block{};
        const bool topHalf = round % 3 == 0;
        const int count = 1 + static_cast<int>(random() % 40);
        for (int i = 0; i < count; ++i) {
            const int at = static_cast<int>(random() % (topHalf ? 32 : 64));
            // Falls with the distance from the corner: 1024 at position 0, 1024 / 3 = 341 at
            // position 9, 68 at 63.
            const int limit = 1024 / (1 + at / 8 + at % 8);
            block[at] = static_cast<std::int16_t>(static_cast<int>(random() % (2 * limit)) - limit);
        }
        Block plain = block;
        Mpeg4IntegerIdctPlain(plain.data());
        ASSERT_EQ(transformed(block), plain);

        const Block exact = exactInverse(block);
        // Rows 9 bytes apart, so that taking the pitch for 8 would show.
        std::array<std::uint8_t, 8 * 9> samples{};
        Mpeg4IntegerIdctStore(block.data(), topHalf, samples.data(), 9);
        for (int i = 0; i < 64; ++i) {
            ASSERT_NEAR(plain[i], exact[i], 1);
            ASSERT_EQ(samples[i / 8 * 9 + i % 8], std::clamp<int>(plain[i], 0, 255));
        }
    }
}

}  // namespace
}  // namespace codecs
