/*
 * Tests the sample kernels for 8 and 10 bits in two ways. The first group feeds small hand-made
 * inputs to the kernels of the running processor and compares single samples with known numbers.
 * The second draws random planes and settings, runs the kernels of each listed processor, and
 * compares whole planes with the plain arithmetic in svactest, so stray writes inside the plane
 * count as failures too. Both groups are typed tests whose sample type fixes the depth, and both
 * hold their data in the same small planes.
 */
#include "codecs/video/svac/Kernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <random>
#include <vector>

#include "codecs/video/svac/tests/PlainKernels.h"
#include "platform/tests/Processors.h"

namespace codecs::svac {
namespace {

// One edge of luma, or of chroma in both planes.
struct DeblockedEdge {
    // An edge has two halves, and limits and strengths hold one value for each of them.
    bool isLuma, isVertical;
    int alpha, beta;
    std::array<std::uint8_t, 2> limits, strengths;

    // The direction serves as the index into the kernel table. A luma edge leaves the second plane
    // unused, while chroma smooths both planes in one call.
    void smooth(const Kernels& kernels, std::uint8_t* at, std::uint8_t* other, std::ptrdiff_t stride) const {
        if (isLuma)
            kernels.deblockLuma[isVertical](at, stride, alpha, beta, limits, strengths);
        else
            kernels.deblockChroma[isVertical]({at, other}, stride, alpha, beta, limits, strengths);
    }
};

// A plane of 32 x 32 samples of either depth.
template <typename Sample>
struct Samples {
    // The sample type decides the depth: one byte gives 8 bits and a largest value of 255, two
    // bytes give 10 bits and 1023. The stride counts bytes, so it is 32 or 64.
    static constexpr int kSide = 32, kBits = sizeof(Sample) == 1 ? 8 : 10, kLargest = (1 << kBits) - 1;
    static constexpr std::ptrdiff_t kStride = kSide * sizeof(Sample);
    alignas(32) std::array<Sample, kSide * kSide> values{};

    Sample& at(int x, int y) { return values[static_cast<std::size_t>(y * kSide + x)]; }
    // Kernels take byte pointers at either depth, yet x counts samples here, so callers need not
    // scale it.
    std::uint8_t* bytes(int x, int y) { return reinterpret_cast<std::uint8_t*>(&at(x, y)); }
    void fill(int value) { values.fill(static_cast<Sample>(value)); }
    void setRow(int x, int y, std::initializer_list<int> row) {
        for (const int value : row) at(x++, y) = static_cast<Sample>(value);
    }
    void setColumn(int x, int y, std::initializer_list<int> column) {
        for (const int value : column) at(x, y++) = static_cast<Sample>(value);
    }
};

template <typename Sample>
struct SvacKernels : testing::Test {
    using Plane = Samples<Sample>;
    const Kernels& kernels = kernelsFor(Plane::kBits, platform::thisProcessor());
    Plane from, to;
};
using BothDepths = testing::Types<std::uint8_t, std::uint16_t>;
TYPED_TEST_SUITE(SvacKernels, BothDepths);

TYPED_TEST(SvacKernels, LumaBetweenSamples) {
    auto& from = this->from;
    auto& to = this->to;
    const int most = from.kLargest;
    struct Case {
        int quarters;
        std::initializer_list<int> row;  // from two samples before the place
        int want;
    };
    // The place is the third value, at x = 8. A quarter of the way from 30 to 40 is 32.5, expected
    // as 33, and three quarters from 20 to 30 is 27.5, expected as 28. The last two cases
    // overshoot above the largest sample and below zero, and have to be clamped.
    for (const Case& c : {Case{1, {10, 20, 30, 40, 50}, 33}, Case{2, {0, 10, 20, 30, 40}, 25},
                          Case{3, {0, 10, 20, 30, 40, 50}, 28}, Case{1, {0, 0, most, most, 0}, most},
                          Case{1, {most, most, 0, 0, most}, 0}}) {
        from.fill(0);
        from.setRow(6, 8, c.row);
        this->kernels.luma[Kernels::Put][Kernels::Luma8x8][c.quarters](to.bytes(0, 0), from.bytes(8, 8),
                                                                       to.kStride, from.kStride);
        EXPECT_EQ(to.at(0, 0), c.want) << c.quarters;
        from.fill(0);
        from.setColumn(8, 6, c.row);
        // Positions count four to a row of quarters, so 4, 8 and 12 move down only. The same
        // numbers must come out of a column as out of a row.
        this->kernels.luma[Kernels::Put][Kernels::Luma16x16][4 * c.quarters](to.bytes(0, 0), from.bytes(8, 8),
                                                                             to.kStride, from.kStride);
        EXPECT_EQ(to.at(0, 0), c.want) << c.quarters;
    }
}

// A slope stays one wherever it is looked at, and flat areas stay flat.
TYPED_TEST(SvacKernels, LumaPositions) {
    auto& from = this->from;
    auto& to = this->to;
    for (int position = 0; position < 16; ++position) {
        // The steepest corner is 4 * 31 + 3 * 31 = 217, which still fits in 8 bits.
        for (int y = 0; y < from.kSide; ++y)
            for (int x = 0; x < from.kSide; ++x) from.at(x, y) = static_cast<TypeParam>(4 * x + 3 * y);
        // Counting in quarters avoids fractions: position 6 is two quarters right and one down, so
        // 224 + 8 + 3 = 235, or 58.75 as a sample.
        const int want = 4 * (4 * 8 + 3 * 8) + 4 * (position % 4) + 3 * (position / 4);  // in quarters
        to.fill(0);
        this->kernels.luma[Kernels::Put][Kernels::Luma8x8][position](to.bytes(0, 0), from.bytes(8, 8),
                                                                     to.kStride, from.kStride);
        // The margin of 6 quarters allows one and a half sample steps for rounding.
        EXPECT_NEAR(4 * to.at(0, 0), want, 6) << position;
        from.fill(from.kLargest);
        to.fill(from.kLargest - 3);
        // Averaging rounds up: (255 + 252 + 1) >> 1 is 254, one below the largest. The sample just
        // right of the 16 x 16 block has to keep its old value.
        this->kernels.luma[Kernels::Average][Kernels::Luma16x16][position](to.bytes(0, 0), from.bytes(8, 8),
                                                                           to.kStride, from.kStride);
        EXPECT_EQ(to.at(15, 15), from.kLargest - 1) << position;
        EXPECT_EQ(to.at(16, 15), from.kLargest - 3) << position;
    }
}

TYPED_TEST(SvacKernels, ChromaAndEdges) {
    auto& from = this->from;
    auto& to = this->to;
    from.setRow(8, 8, {10, 20});
    from.setRow(8, 9, {30, 40});
    from.setRow(20, 8, {50, 50});  // of the other plane
    from.setRow(20, 9, {50, 50});
    // One row at three eighths right and five down: (15 * 10 + 9 * 20 + 25 * 30 + 15 * 40 + 32) >>
    // 6 is 26. The second plane is flat at 50 and must stay so.
    this->kernels.chroma[Kernels::Put][Kernels::Chroma4]({to.bytes(0, 0), to.bytes(16, 0)},
                                                         {from.bytes(8, 8), from.bytes(20, 8)}, to.kStride,
                                                         from.kStride, 1, 3, 5);
    EXPECT_EQ(to.at(0, 0), 26);
    EXPECT_EQ(to.at(16, 0), 50);
    // Only one row was asked for, so the next one still holds zero.
    EXPECT_EQ(to.at(0, 1), 0);

    // The pattern repeats after 251 samples, which is no multiple of the 32 in a row, so a copy
    // from a wrong row or column shows.
    for (int i = 0; i < 32 * 32; ++i)
        from.values[static_cast<std::size_t>(i)] = static_cast<TypeParam>(i % 251);
    // The plane is declared narrower and lower than its buffer. Samples beyond column 23 or row 15
    // differ from the edge and must not turn up in the copy.
    const Plane plane{from.bytes(0, 0), from.kStride, 24, 16};
    // The places lie across one or two borders or wholly outside. From (-30, -30) the 21 x 21
    // block meets no sample of the plane and consists of its corner alone.
    for (const auto& [x, y] : {std::pair{-30, -30}, {-3, 5}, {4, 4}, {20, 14}, {90, 3}, {5, 99}}) {
        this->kernels.copyWithEdges(to.bytes(0, 0), to.kStride, plane, x, y, 21, 21);
        for (int j = 0; j < 21; ++j)
            for (int i = 0; i < 21; ++i)
                ASSERT_EQ(to.at(i, j), from.at(std::clamp(x + i, 0, 23), std::clamp(y + j, 0, 15)))
                    << x << ' ' << y;
    }
}

TYPED_TEST(SvacKernels, IntraBlocks) {
    auto& to = this->to;
    EdgeSamples top{}, left{};
    const auto set = [](EdgeSamples& edge, std::initializer_list<int> values) {
        auto* at = reinterpret_cast<TypeParam*>(edge.bytes.data());
        for (const int value : values) *at++ = static_cast<TypeParam>(value);
    };
    set(top, {10, 20, 30, 40, 50, 60});
    set(left, {10, 0, 0, 0, 0, 0});
    this->kernels.intra4x4[LumaBoth](to.bytes(0, 0), top, left, to.kStride);
    EXPECT_EQ(to.at(0, 0), 11);
    set(left, {90, 0});
    // The two edges now disagree about the corner, 10 above and 90 at the left, so the results
    // tell which was used: (0 + 2 * 10 + 20 + 2) >> 2 is 10, and (90 + 0 + 0 + 2) >> 2 is 23.
    this->kernels.intra4x4[LumaDownRight](to.bytes(0, 0), top, left, to.kStride);
    EXPECT_EQ(to.at(0, 0), 10);  // by the corner of the upper edge
    EXPECT_EQ(to.at(0, 1), 23);  // by that of the left one
    this->kernels.intra8x8[LumaGrey](to.bytes(0, 0), top, left, to.kStride);
    EXPECT_EQ(to.at(7, 7), (to.kLargest + 1) / 2);
    set(top, {70, 70, 70, 70, 70, 70, 70, 70, 70});
    // Nine equal values cover the corner and eight samples. With the same flat edge on both sides
    // the plane has no slope, so an inner sample must equal the edge.
    this->kernels.intraChroma[ChromaPlane](to.bytes(0, 0), top, top, to.kStride);
    EXPECT_EQ(to.at(3, 6), 70);
}

TYPED_TEST(SvacKernels, Residuals) {
    auto& to = this->to;
    Coefficients block;
    const RunLevel one{1, 4};
    for (const bool isLarge : {false, true}) {
        to.fill(to.kLargest - 1);
        to.at(1, 1) = to.kLargest;
        (isLarge ? this->kernels.dequantise8x8 : this->kernels.dequantise4x4)({&one, 1}, block, 0, false);
        // A single level of 4 at quantiser 0 is scaled by 16 in a 4 x 4 block and by 32 in an 8 x
        // 8 one.
        EXPECT_EQ(block.values[0], isLarge ? 128 : 64);
        (isLarge ? this->kernels.addResidual8x8 : this->kernels.addResidual4x4)(to.bytes(0, 0), block,
                                                                                to.kStride);
        EXPECT_EQ(to.at(0, 0), to.kLargest);
        // This sample was at the largest value before the residual was added, so it shows the
        // clamp; the next check looks just outside the larger block.
        EXPECT_EQ(to.at(1, 1), to.kLargest);
        EXPECT_EQ(to.at(8, 0), to.kLargest - 1);
    }
    // Pairs are worked from the last to the first: {1, 7} stands second here but fills place 0.
    // Quantiser 7 scales by 32, twice the 16 seen at quantiser 0.
    const std::array<RunLevel, 2> pairs{{{2, 5}, {1, 7}}};
    this->kernels.dequantise4x4(pairs, block, 7, false);
    EXPECT_EQ(block.values[0], 7 * 32);
    EXPECT_EQ(block.values[1], 5 * 32);
}

TYPED_TEST(SvacKernels, Deblocking) {
    auto& plane = this->to;
    struct Case {
        bool isLuma;
        int strength, alpha, beta, limit;
        std::array<int, 8> before, after;
    };
    // The step of 10 lies between the fourth and fifth value, where the edge runs. An alpha of 10
    // does not exceed it, so that case stays unchanged, as does strength 0. At strength 3 the
    // larger alpha lets luma change three samples on either side instead of one.
    constexpr std::array<int, 8> kStep{100, 100, 100, 100, 110, 110, 110, 110};
    for (const Case& c : {Case{true, 3, 20, 4, 0, kStep, {100, 100, 100, 103, 108, 110, 110, 110}},
                          Case{true, 3, 48, 4, 0, kStep, {100, 101, 103, 104, 106, 108, 109, 110}},
                          Case{true, 2, 20, 4, 1, kStep, {100, 100, 101, 103, 107, 109, 110, 110}},
                          Case{true, 2, 10, 4, 1, kStep, kStep}, Case{true, 0, 20, 4, 1, kStep, kStep},
                          Case{false, 1, 20, 4, 0, kStep, {100, 100, 100, 101, 109, 110, 110, 110}},
                          Case{false, 3, 48, 4, 0, kStep, {100, 100, 100, 104, 106, 110, 110, 110}},
                          Case{true, 1, 8, 8, 2, {5, 5, 5, 0, 0, 0, 0, 0}, {5, 5, 3, 1, 0, 0, 0, 0}}}) {
        const int lines = c.isLuma ? 16 : 8;
        const auto strength = static_cast<std::uint8_t>(c.strength),
                   limit = static_cast<std::uint8_t>(c.limit);
        for (const bool isVertical : {true, false}) {
            // Twenty lines are filled although the longest edge has 16, so smoothing past its end
            // is noticed.
            for (int i = 0; i < 20; ++i)
                for (int k = 0; k < 8; ++k)
                    (isVertical ? plane.at(k, i) : plane.at(i, k)) =
                        static_cast<TypeParam>(c.before[static_cast<std::size_t>(k)]);
            // Below strength 3 the second half of the edge gets strength 0, which shows that the
            // halves are treated apart.
            const DeblockedEdge edge{
                c.isLuma, isVertical,     c.alpha,
                c.beta,   {limit, limit}, {strength, c.strength == 3 ? strength : std::uint8_t{0}}};
            const int x = isVertical ? 4 : 0, y = isVertical ? 0 : 4;
            edge.smooth(this->kernels, plane.bytes(x, y), this->from.bytes(x, y), plane.kStride);
            for (int i = 0; i < 20; ++i)
                for (int k = 0; k < 8; ++k) {
                    const bool isChanged = i < (c.strength == 3 ? lines : lines / 2);
                    ASSERT_EQ(isVertical ? plane.at(k, i) : plane.at(i, k),
                              (isChanged ? c.after : c.before)[static_cast<std::size_t>(k)])
                        << "line " << i << ", sample " << k;
                }
        }
    }
}

// Every version against plain arithmetic that shares nothing with it: on noise, on the highest and lowest
// samples alone, which give the largest sums, and on soft slopes, which are smoothed.
template <typename Sample>
struct SvacKernelVersions : testing::Test {
    using Plane = Samples<Sample>;
    // The fixed seed makes a failing round come back on the next run. It is not reset between
    // processors, so each gets other rounds.
    std::mt19937 random{1};
    Plane from, to;

    // Gives 0 up to below - 1, and needs below to be at least 1.
    int draw(int below) { return static_cast<int>(random() % static_cast<unsigned>(below)); }
    void fill(Plane& plane) {
        const int kind = draw(3), slope = draw(3);
        for (int y = 0; y < Plane::kSide; ++y)
            for (int x = 0; x < Plane::kSide; ++x) {
                // With 8 bits this stays between 127 - 62 and 127 + 62 + 8, so the slope needs no
                // clamp.
                const int soft = Plane::kLargest / 2 + slope * (x - y) + draw(9);
                plane.at(x, y) = static_cast<Sample>(kind == 0   ? draw(Plane::kLargest + 1)
                                                     : kind == 1 ? draw(2) * Plane::kLargest
                                                                 : soft);
            }
    }
    // Widens the samples to the type of the plain planes. A straight copy works since both are 32
    // samples wide with no gap between rows.
    static svactest::Plane plain(const Plane& plane) {
        svactest::Plane copy(Plane::kSide, Plane::kSide);
        std::copy(plane.values.begin(), plane.values.end(), copy.samples.begin());
        return copy;
    }
    // What stands there after a block was put or averaged into it.
    static void place(svactest::Plane& plane, int left, int top, int width, const std::vector<int>& block,
                      bool isAverage) {
        // The block lies row by row, so its index gives column and row by its width; its height
        // follows from its length.
        for (std::size_t i = 0; i < block.size(); ++i) {
            auto& sample = plane.at(left + static_cast<int>(i) % width, top + static_cast<int>(i) / width);
            sample = static_cast<std::uint16_t>(isAverage ? (sample + block[i] + 1) >> 1 : block[i]);
        }
    }
};
TYPED_TEST_SUITE(SvacKernelVersions, BothDepths);

TYPED_TEST(SvacKernelVersions, Move) {
    auto& from = this->from;
    auto& to = this->to;
    for (const platform::Processor processor : platform::test::processors()) {
        const Kernels& kernels = kernelsFor(from.kBits, processor);
        for (int round = 0; round < 3000; ++round) {
            this->fill(from);
            this->fill(to);
            auto want = this->plain(to);
            // The size is also the table index: 0 selects blocks of 16 and 1 blocks of 8, with
            // chroma half as wide at the same index.
            const int size = this->draw(2), side = size == 0 ? 16 : 8;
            const bool isAverage = this->draw(2) != 0;
            const auto operation = isAverage ? Kernels::Average : Kernels::Put;
            if (this->draw(2)) {
                const int x = this->draw(4), y = this->draw(4);
                SCOPED_TRACE(testing::Message() << "luma " << side << " at " << x << ' ' << y);
                // The plain version takes absolute quarters, so 32 + x is the sample at 8 that the
                // kernel gets as its start.
                this->place(want, 0, 0, side,
                            svactest::interpolateLuma(this->plain(from), 32 + x, 32 + y, side, from.kLargest),
                            isAverage);
                kernels.luma[operation][size][static_cast<std::size_t>(4 * y + x)](
                    to.bytes(0, 0), from.bytes(8, 8), to.kStride, from.kStride);
                ASSERT_EQ(this->plain(to), want);
            } else {
                // Chroma is placed in eighths and can have any height from 0 to 16. With no rows
                // the target must stay as it was.
                const int x = this->draw(8), y = this->draw(8), rows = this->draw(17), width = side / 2;
                SCOPED_TRACE(testing::Message() << "chroma " << width << " at " << x << ' ' << y);
                const auto source = this->plain(from);
                this->place(want, 0, 0, width,
                            svactest::interpolateChroma(source, 32 + x, 32 + y, width, rows), isAverage);
                this->place(want, 16, 0, width,
                            svactest::interpolateChroma(source, 96 + x, 40 + y, width, rows), isAverage);
                // The starts match the plain calls in eighths: 32 / 8 is 4, 96 / 8 is 12 and 40 /
                // 8 is 5.
                kernels.chroma[operation][size]({to.bytes(0, 0), to.bytes(16, 0)},
                                                {from.bytes(4, 4), from.bytes(12, 5)}, to.kStride,
                                                from.kStride, rows, x, y);
                ASSERT_EQ(this->plain(to), want);
            }
        }
    }
}

TYPED_TEST(SvacKernelVersions, SmoothEdges) {
    auto &to = this->to, &other = this->from;
    for (const platform::Processor processor : platform::test::processors()) {
        const Kernels& kernels = kernelsFor(to.kBits, processor);
        for (int round = 0; round < 3000; ++round) {
            this->fill(to);
            this->fill(other);
            auto want = this->plain(to), wantOther = this->plain(other);
            const bool isLuma = this->draw(2) != 0, isVertical = this->draw(2) != 0;
            const bool isStrong = this->draw(3) == 0;
            // Strength 3 applies to both halves or to neither, and otherwise each half draws 0 to
            // 2 on its own.
            const std::array<int, 2> strengths{isStrong ? 3 : this->draw(3), isStrong ? 3 : this->draw(3)};
            // The quantiser runs from 16 to 55 with 8 bits and from 30 to 69 with 10.
            const auto limits =
                svactest::thresholds(16 + this->draw(40) + 7 * (to.kBits - 8), 0, 0, strengths, to.kBits);
            const auto smooth = [&](svactest::Plane& plane) {
                svactest::smoothEdge(plane, 8, 8, isVertical, isLuma ? 16 : 8, isLuma, limits, strengths,
                                     to.kLargest);
            };
            smooth(want);
            // On luma edges the second plane is expected unchanged, so the last comparison also
            // catches a kernel that touches it.
            if (!isLuma) smooth(wantOther);
            const auto bytes = [](const std::array<int, 2>& two) {
                return std::array{static_cast<std::uint8_t>(two[0]), static_cast<std::uint8_t>(two[1])};
            };
            const DeblockedEdge edge{isLuma,      isVertical,          limits.alpha,
                                     limits.beta, bytes(limits.limit), bytes(strengths)};
            // Starting at (8, 8) leaves eight samples on the near side of the edge.
            edge.smooth(kernels, to.bytes(8, 8), other.bytes(8, 8), to.kStride);
            ASSERT_EQ(this->plain(to), want) << "luma " << isLuma << ", vertical " << isVertical
                                             << ", strengths " << strengths[0] << strengths[1];
            ASSERT_EQ(this->plain(other), wantOther);
        }
    }
}

}  // namespace
}  // namespace codecs::svac
