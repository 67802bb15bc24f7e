#include "codecs/video/svac/Kernels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <vector>

namespace codecs::svac {
namespace {

// A plane of 32 x 32 samples of either depth.
template <typename Sample>
struct Samples {
    static constexpr int kSide = 32, kBits = sizeof(Sample) == 1 ? 8 : 10, kLargest = (1 << kBits) - 1;
    static constexpr std::ptrdiff_t kStride = kSide * sizeof(Sample);
    alignas(32) std::array<Sample, kSide * kSide> values{};

    Sample& at(int x, int y) { return values[static_cast<std::size_t>(y * kSide + x)]; }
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
    const Kernels& kernels = kernelsFor(Plane::kBits, thisProcessor());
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
        for (int y = 0; y < from.kSide; ++y)
            for (int x = 0; x < from.kSide; ++x) from.at(x, y) = static_cast<TypeParam>(4 * x + 3 * y);
        const int want = 4 * (4 * 8 + 3 * 8) + 4 * (position % 4) + 3 * (position / 4);  // in quarters
        to.fill(0);
        this->kernels.luma[Kernels::Put][Kernels::Luma8x8][position](to.bytes(0, 0), from.bytes(8, 8),
                                                                     to.kStride, from.kStride);
        EXPECT_NEAR(4 * to.at(0, 0), want, 6) << position;
        from.fill(from.kLargest);
        to.fill(from.kLargest - 3);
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
    this->kernels.chroma[Kernels::Put][Kernels::Chroma4](to.bytes(0, 0), from.bytes(8, 8), to.kStride,
                                                         from.kStride, 1, 3, 5);
    EXPECT_EQ(to.at(0, 0), 26);
    EXPECT_EQ(to.at(0, 1), 0);

    for (int i = 0; i < 32 * 32; ++i)
        from.values[static_cast<std::size_t>(i)] = static_cast<TypeParam>(i % 251);
    const Plane plane{from.bytes(0, 0), from.kStride, 24, 16};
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
    this->kernels.intra4x4[LumaDownRight](to.bytes(0, 0), top, left, to.kStride);
    EXPECT_EQ(to.at(0, 0), 10);  // by the corner of the upper edge
    EXPECT_EQ(to.at(0, 1), 23);  // by that of the left one
    this->kernels.intra8x8[LumaGrey](to.bytes(0, 0), top, left, to.kStride);
    EXPECT_EQ(to.at(7, 7), (to.kLargest + 1) / 2);
    set(top, {70, 70, 70, 70, 70, 70, 70, 70, 70});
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
        EXPECT_EQ(block.values[0], isLarge ? 128 : 64);
        (isLarge ? this->kernels.addResidual8x8 : this->kernels.addResidual4x4)(to.bytes(0, 0), block,
                                                                                to.kStride);
        EXPECT_EQ(to.at(0, 0), to.kLargest);
        EXPECT_EQ(to.at(1, 1), to.kLargest);
        EXPECT_EQ(to.at(8, 0), to.kLargest - 1);
    }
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
            for (int i = 0; i < 20; ++i)
                for (int k = 0; k < 8; ++k)
                    (isVertical ? plane.at(k, i) : plane.at(i, k)) =
                        static_cast<TypeParam>(c.before[static_cast<std::size_t>(k)]);
            const auto edge = c.isLuma ? isVertical ? Kernels::LumaVerticalEdge : Kernels::LumaHorizontalEdge
                              : isVertical ? Kernels::ChromaVerticalEdge
                                           : Kernels::ChromaHorizontalEdge;
            this->kernels.deblock[edge](isVertical ? plane.bytes(4, 0) : plane.bytes(0, 4), plane.kStride,
                                        c.alpha, c.beta, {limit, limit},
                                        {strength, c.strength == 3 ? strength : std::uint8_t{0}});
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

}  // namespace
}  // namespace codecs::svac
