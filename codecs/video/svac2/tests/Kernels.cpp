/*
 * Predicts square blocks from their edges, and turns coefficients into residuals and back.
 * predictIntra does the simple modes itself and passes the plane and directional ones to helpers
 * that read the same Edges. inverseTransform runs inverseLine over the rows and then the columns,
 * where a longer cosine line calls the next shorter one for its even coefficients.
 * forwardTransform has no line code of its own: it projects onto a basis measured by running those
 * inverse lines. The lossless pair is fixed at 4 by 4 and rests on lift and unlift, which undo
 * each other exactly.
 */
#include "codecs/video/svac2/tests/Kernels.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <numbers>
#include <vector>

namespace svac2test {
namespace {

int clipped(int value) { return std::clamp(value, 0, 255); }

// Steps of the directional modes: multiplier and shift.
struct Step {
    // The ray moves multiplier / 2^shift samples along the edge for each sample of distance: {11,
    // 2} is 2.75 and {3, 5} is 0.09375.
    int multiplier;
    int shift;
};
// Indexed by mode. Modes 14 to 26 have a step in both tables, because their rays may end on either
// edge; the two are nearly reciprocal, as 3/32 here and 171/16 in alongLeft for mode 14.
constexpr Step alongAbove[37] = {{},       {},      {},     {11, 2},  {2, 0},   {11, 3}, {1, 0},
                                 {13, 4},  {5, 3},  {7, 4}, {5, 4},   {3, 4},   {3, 5},  {},
                                 {3, 5},   {3, 4},  {5, 4}, {7, 4},   {5, 3},   {13, 4}, {1, 0},
                                 {315, 8}, {13, 3}, {9, 2}, {205, 6}, {171, 5}, {171, 4}};
// Modes 28 to 36 use this table alone. Mode 27 is horizontal and has no step.
constexpr Step alongLeft[37] = {{},       {},      {},      {},       {},     {},      {},       {},
                                {},       {},      {},      {},       {},     {},      {171, 4}, {171, 5},
                                {205, 6}, {9, 2},  {13, 3}, {315, 8}, {1, 0}, {13, 4}, {5, 3},   {7, 4},
                                {5, 4},   {3, 4},  {3, 5},  {},       {3, 5}, {3, 4},  {5, 4},   {7, 4},
                                {5, 3},   {13, 4}, {1, 0},  {11, 3},  {2, 0}};

// Follows the mode's ray from sample (x, y) back to an edge and blends the four edge samples
// around the place where it lands. Modes below vertical run right along the upper edge, modes past
// horizontal run down the left one, and those in between run towards the corner. Distances are x +
// 1 and y + 1 because the edges lie one sample outside the block. Vertical and horizontal have no
// steps, so predictIntra must deal with them first.
int directional(int mode, int side, const Edges& edges, int x, int y) {
    // Treats both edges as one line bent at the corner: 0 and up lie on the axis, -1 is the
    // corner, -2 the first sample of the other edge and -3 its second. The upper bound is 63 for
    // side 32, the last element of the arrays.
    const auto on = [&](const std::array<int, 64>& axis, const std::array<int, 64>& other, int position) {
        position = std::min(position, 2 * side - 1);
        if (position >= 0) return axis[position];
        return position == -1 ? edges.corner : other[-2 - position];
    };
    const auto walk = [](Step step, int distance, int& fraction) {
        // Whole samples are returned, the rest goes to fraction in steps of 1/32. With {11, 2} and
        // distance 1, t is 11: 11 >> 2 gives 2, and 88 - 64 leaves 24, so 2.75 samples.
        const int t = step.multiplier * distance;
        fraction = (t << 5 >> step.shift) - 32 * (t >> step.shift);
        return t >> step.shift;
    };
    const auto blend = [&](bool left, int position, int direction, int f) {
        const auto& axis = left ? edges.left : edges.above;
        const auto& other = left ? edges.above : edges.left;
        // Clamped before the neighbours are taken, so a ray that runs off the far end still mixes
        // in the last sample but one.
        position = std::min(position, 2 * side - 1);
        // The weights add up to 128, which matches the shift by 7, and none is negative as f stays
        // within 0 to 31. So flat edges keep their value and the result needs no clipping. With f
        // = 0 they are 32, 64, 32, 0, and with f = 24 they are 8, 40, 56, 24.
        return ((32 - f) * on(axis, other, position - direction) + (64 - f) * on(axis, other, position) +
                (32 + f) * on(axis, other, position + direction) +
                f * on(axis, other, position + 2 * direction) + 64) >>
               7;
    };
    int fraction = 0;
    if (mode < verticalMode) {
        const int position = x + walk(alongAbove[mode], y + 1, fraction);
        return blend(false, position, 1, fraction);
    }
    if (mode > horizontalMode) {
        const int position = y + walk(alongLeft[mode], x + 1, fraction);
        return blend(true, position, 1, fraction);
    }
    const int position = y - walk(alongLeft[mode], x + 1, fraction);
    // Below zero the ray passes the corner before it meets the left edge. Position 0 still reads
    // round the corner: its taps are left[1], left[0], the corner and above[0].
    if (position >= 0) return blend(true, position, -1, fraction);
    // This walk overwrites fraction, which is fine because the value for the left edge is no
    // longer needed.
    const int above = x - walk(alongAbove[mode], y + 1, fraction);
    return blend(false, std::max(above, -1), -1, fraction);
}

// Lays a sloping plane through the block. b and c are the slopes along x and y in 1/32 of a
// sample, which the last shift by 5 takes away.
void plane(int side, const Edges& edges, int* samples) {
    const int size = side == 4 ? 0 : side == 8 ? 1 : side == 16 ? 2 : 3;
    constexpr int multipliers[] = {13, 17, 5, 11};
    constexpr int shifts[] = {7, 10, 11, 15};
    const int half = side / 2;
    // Weighs by i the difference of two samples lying i to either side of edge[half - 1]; at i =
    // half the earlier one is the corner. For side 4 and an edge that rises by 1 per sample from
    // the corner on, sum is 1 * 2 + 2 * 4 = 10 and the result (32 * 10 * 13 + 64) >> 7 = 33, close
    // to the 32 that stands for one sample.
    const auto gradient = [&](const std::array<int, 64>& edge) {
        int sum = 0;
        for (int i = 1; i <= half; ++i) {
            const int before = half - 1 - i;
            sum += i * (edge[half - 1 + i] - (before < 0 ? edges.corner : edge[before]));
        }
        return (32 * sum * multipliers[size] + (1 << (shifts[size] - 1))) >> shifts[size];
    };
    const int b = gradient(edges.above);
    const int c = gradient(edges.left);
    // The mean of the two far edge samples belongs at column and row half - 1, so the slopes are
    // followed back from there to the top left sample. The + 1 becomes 16, the rounding for the
    // shift by 5.
    const int base = 16 * (edges.above[side - 1] + edges.left[side - 1] + 1) - (half - 1) * (b + c);
    for (int i = 0; i < side * side; ++i) samples[i] = clipped((base + i % side * b + i / side * c) >> 5);
}

// ---- Transforms. Every named value is held in 16 bits, "wide" ones aside.

using Values = std::vector<std::int64_t>;

// Wraps and does not saturate: 32768 becomes -32768. Leaving out a call changes the result for
// lines that overflow.
std::int64_t held(std::int64_t value) { return static_cast<std::int16_t>(value); }
// Removes the 14 fractional bits that c() brings in, with halves going up: 8192 gives 1 and -8192
// gives 0.
std::int64_t rounded(std::int64_t value) { return held((value + 8192) >> 14); }

// cos(k * pi / 64) with 14 fractional bits, so c(0) is 16384 and c(16) is 11585. k must be within
// 0 to 31. The matching sine is c(32 - k), which is why the rotations below use pairs such as
// c(24) and c(8).
std::int64_t c(int k) {
    static const auto table = [] {
        std::array<std::int64_t, 32> all{};
        for (int i = 0; i < 32; ++i) all[i] = std::lround(16384 * std::cos(i * std::numbers::pi / 64));
        return all;
    }();
    return table[k];
}

// Even coefficients give an output symmetric about the middle and odd ones its negative mirror
// image, so one sum and one difference yield two outputs. odd must be as long as even and in
// output order, first sample first.
Values mirrored(const Values& even, const Values& odd) {
    const std::size_t half = even.size();
    Values y(2 * half);
    for (std::size_t i = 0; i < half; ++i) {
        y[i] = held(even[i] + odd[i]);
        y[2 * half - 1 - i] = held(even[i] - odd[i]);
    }
    return y;
}

Values everySecond(const Values& x) {
    Values even;
    for (std::size_t i = 0; i < x.size(); i += 2) even.push_back(x[i]);
    return even;
}

// Both products of a rotation are added at full width and rounded once; rounding them one by one
// would change low bits. A lone x[0] of 64 gives (64 * 11585 + 8192) >> 14 = 45 in the four
// places.
Values cosine4(const Values& x) {
    const std::int64_t a0 = rounded((x[0] + x[2]) * c(16));
    const std::int64_t a1 = rounded((x[0] - x[2]) * c(16));
    const std::int64_t a2 = rounded(x[1] * c(24) - x[3] * c(8));
    const std::int64_t a3 = rounded(x[1] * c(8) + x[3] * c(24));
    return {held(a0 + a3), held(a1 + a2), held(a1 - a2), held(a0 - a3)};
}

// Coefficients 0, 2, 4 and 6 are a cosine of half the length and go to cosine4. The odd ones pass
// through two rotations, sums and differences, and a last rotation by c(16).
Values cosine8(const Values& x) {
    const std::int64_t b4 = rounded(x[1] * c(28) - x[7] * c(4));
    const std::int64_t b7 = rounded(x[1] * c(4) + x[7] * c(28));
    const std::int64_t b5 = rounded(x[5] * c(12) - x[3] * c(20));
    const std::int64_t b6 = rounded(x[5] * c(20) + x[3] * c(12));
    const std::int64_t d4 = held(b4 + b5), d5 = held(b4 - b5), d6 = held(b7 - b6), d7 = held(b6 + b7);
    return mirrored(cosine4(everySecond(x)),
                    {d7, rounded((d5 + d6) * c(16)), rounded((d6 - d5) * c(16)), d4});
}

// Same split as cosine8, with one more stage for the odd half. u10 and u13 carry the signs that
// the negative terms of q10 and q13 expect, so neither can be turned round alone.
Values cosine16(const Values& x) {
    const std::int64_t t8 = rounded(x[1] * c(30) - x[15] * c(2)), t15 = rounded(x[1] * c(2) + x[15] * c(30));
    const std::int64_t t9 = rounded(x[9] * c(14) - x[7] * c(18)), t14 = rounded(x[9] * c(18) + x[7] * c(14));
    const std::int64_t t10 = rounded(x[5] * c(22) - x[11] * c(10)),
                       t13 = rounded(x[5] * c(10) + x[11] * c(22));
    const std::int64_t t11 = rounded(x[13] * c(6) - x[3] * c(26)), t12 = rounded(x[13] * c(26) + x[3] * c(6));
    const std::int64_t u8 = held(t8 + t9), u9 = held(t8 - t9), u10 = held(t11 - t10), u11 = held(t10 + t11);
    const std::int64_t u12 = held(t12 + t13), u13 = held(t12 - t13), u14 = held(t15 - t14),
                       u15 = held(t14 + t15);
    const std::int64_t q9 = rounded(u14 * c(24) - u9 * c(8)), q14 = rounded(u9 * c(24) + u14 * c(8));
    const std::int64_t q10 = rounded(-u10 * c(24) - u13 * c(8)), q13 = rounded(u13 * c(24) - u10 * c(8));
    const std::int64_t w8 = held(u8 + u11), w9 = held(q9 + q10), w10 = held(q9 - q10), w11 = held(u8 - u11);
    const std::int64_t w12 = held(u15 - u12), w13 = held(q14 - q13), w14 = held(q13 + q14),
                       w15 = held(u12 + u15);
    const std::int64_t z10 = rounded((w13 - w10) * c(16)), z13 = rounded((w10 + w13) * c(16));
    const std::int64_t z11 = rounded((w12 - w11) * c(16)), z12 = rounded((w11 + w12) * c(16));
    return mirrored(cosine8(everySecond(x)), {w15, w14, z13, z12, z11, z10, w9, w8});
}

Values cosine32(const Values& x) {
    // Slots 16 to 31 of these lists hold the odd half through its stages. The lower slots stay
    // zero and unused, so that the numbering runs on from the even half.
    Values p(32), q(32), t(32), m(32);
    // Two slots to fill and the two coefficients they are made from. a + b is 32 in each row,
    // which makes c(b) the sine that goes with c(a).
    constexpr int pairs[8][4] = {{16, 31, 1, 31}, {17, 30, 17, 15}, {18, 29, 9, 23},  {19, 28, 25, 7},
                                 {20, 27, 5, 27}, {21, 26, 21, 11}, {22, 25, 13, 19}, {23, 24, 29, 3}};
    for (const auto& [lo, hi, a, b] : pairs) {
        p[lo] = rounded(x[a] * c(b) - x[b] * c(a));
        p[hi] = rounded(x[a] * c(a) + x[b] * c(b));
    }
    for (int k = 16; k < 32; k += 4) {
        q[k] = held(p[k] + p[k + 1]);
        q[k + 1] = held(p[k] - p[k + 1]);
        q[k + 2] = held(p[k + 3] - p[k + 2]);
        q[k + 3] = held(p[k + 2] + p[k + 3]);
    }
    // Both results of a rotation need both old values, so they are read from q and written to r.
    // The copy also carries over the slots that have no rotation here, such as 16 and 19.
    Values r = q;
    r[17] = rounded(q[30] * c(28) - q[17] * c(4));
    r[30] = rounded(q[17] * c(28) + q[30] * c(4));
    r[18] = rounded(-q[18] * c(28) - q[29] * c(4));
    r[29] = rounded(q[29] * c(28) - q[18] * c(4));
    r[21] = rounded(q[26] * c(12) - q[21] * c(20));
    r[26] = rounded(q[21] * c(12) + q[26] * c(20));
    r[22] = rounded(-q[22] * c(12) - q[25] * c(20));
    r[25] = rounded(q[25] * c(12) - q[22] * c(20));
    for (int k = 16; k < 32; k += 8) {
        t[k] = held(r[k] + r[k + 3]);
        t[k + 1] = held(r[k + 1] + r[k + 2]);
        t[k + 2] = held(r[k + 1] - r[k + 2]);
        t[k + 3] = held(r[k] - r[k + 3]);
        t[k + 4] = held(r[k + 7] - r[k + 4]);
        t[k + 5] = held(r[k + 6] - r[k + 5]);
        t[k + 6] = held(r[k + 5] + r[k + 6]);
        t[k + 7] = held(r[k + 4] + r[k + 7]);
    }
    Values u = t;
    u[18] = rounded(t[29] * c(24) - t[18] * c(8));
    u[29] = rounded(t[18] * c(24) + t[29] * c(8));
    u[19] = rounded(t[28] * c(24) - t[19] * c(8));
    u[28] = rounded(t[19] * c(24) + t[28] * c(8));
    u[20] = rounded(-t[20] * c(24) - t[27] * c(8));
    u[27] = rounded(t[27] * c(24) - t[20] * c(8));
    u[21] = rounded(-t[21] * c(24) - t[26] * c(8));
    u[26] = rounded(t[26] * c(24) - t[21] * c(8));
    for (int k = 0; k < 4; ++k) {
        m[16 + k] = held(u[16 + k] + u[23 - k]);
        m[23 - k] = held(u[16 + k] - u[23 - k]);
        m[24 + k] = held(u[31 - k] - u[24 + k]);
        m[31 - k] = held(u[24 + k] + u[31 - k]);
    }
    Values w = m;
    // Pairs slots 20 to 23 with 27 to 24.
    for (int a = 20; a < 24; ++a) {
        const int b = 47 - a;
        w[a] = rounded((m[b] - m[a]) * c(16));
        w[b] = rounded((m[a] + m[b]) * c(16));
    }
    Values odd(16);
    // The slots run from the last output of the half to the first, while mirrored wants the first
    // one first.
    for (int i = 0; i < 16; ++i) odd[i] = w[31 - i];
    return mirrored(cosine16(everySecond(x)), odd);
}

Values sine4(const Values& x) {
    // s1 + s2 equals s4: 5283 + 9929 = 15212. That is why m0 + m1 yields s4 * x[0] + s2 * x[2] -
    // s1 * x[3], and the last output needs no products of its own. Changing one constant alone
    // breaks this.
    constexpr std::int64_t s1 = 5283, s2 = 9929, s3 = 13377, s4 = 15212;
    const std::int64_t m0 = s1 * x[0] + s4 * x[2] + s2 * x[3];
    const std::int64_t m1 = s2 * x[0] - s1 * x[2] - s4 * x[3];
    const std::int64_t m3 = s3 * x[1];
    return {rounded(m0 + m3), rounded(m1 + m3), rounded(s3 * (x[0] - x[2] + x[3])), rounded(m0 + m1 - m3)};
}

Values sine8(const Values& x) {
    // Pairs coefficient 7 - 2j with 2j, the order in which the first rotations want them.
    const Values a = {x[7], x[0], x[5], x[2], x[3], x[4], x[1], x[6]};
    Values m(8), b(8);
    for (int j = 0; j < 4; ++j) {
        const int p = 2 + 8 * j;
        // m stays wide; rounding waits until the two halves have been added and subtracted below.
        m[2 * j] = a[2 * j] * c(p) + a[2 * j + 1] * c(32 - p);
        m[2 * j + 1] = a[2 * j] * c(32 - p) - a[2 * j + 1] * c(p);
    }
    for (int k = 0; k < 4; ++k) {
        b[k] = rounded(m[k] + m[k + 4]);
        b[k + 4] = rounded(m[k] - m[k + 4]);
    }
    // These four are not held here, so the products with c(16) see the full sums; g0 and g1 are
    // cut to 16 bits on return.
    const std::int64_t g0 = b[0] + b[2], g1 = b[1] + b[3], g2 = b[0] - b[2], g3 = b[1] - b[3];
    const std::int64_t e4 = b[4] * c(8) + b[5] * c(24), e5 = b[4] * c(24) - b[5] * c(8);
    const std::int64_t e6 = b[7] * c(8) - b[6] * c(24), e7 = b[6] * c(8) + b[7] * c(24);
    const std::int64_t g4 = rounded(e4 + e6), g5 = rounded(e5 + e7), g6 = rounded(e4 - e6),
                       g7 = rounded(e5 - e7);
    const std::int64_t h2 = rounded(c(16) * (g2 + g3)), h3 = rounded(c(16) * (g2 - g3));
    const std::int64_t h6 = rounded(c(16) * (g6 + g7)), h7 = rounded(c(16) * (g6 - g7));
    return {held(g0), held(-g4), h6, held(-h2), h3, held(-h7), g5, held(-g1)};
}

Values sine16(const Values& x) {
    // Pairs coefficient 15 - 2j with 2j, as sine8 does with 7.
    const Values a = {x[15], x[0], x[13], x[2],  x[11], x[4],  x[9], x[6],
                      x[7],  x[8], x[5],  x[10], x[3],  x[12], x[1], x[14]};
    Values m(16), b(16), g(16), h(16);
    for (int j = 0; j < 8; ++j) {
        const int p = 1 + 4 * j;
        m[2 * j] = a[2 * j] * c(p) + a[2 * j + 1] * c(32 - p);
        m[2 * j + 1] = a[2 * j] * c(32 - p) - a[2 * j + 1] * c(p);
    }
    for (int k = 0; k < 8; ++k) {
        b[k] = rounded(m[k] + m[k + 8]);
        b[k + 8] = rounded(m[k] - m[k + 8]);
    }
    // The lower eight values of g stay wide. They are brought back to 16 bits by held or rounded
    // when h is made from them.
    for (int k = 0; k < 4; ++k) {
        g[k] = b[k] + b[k + 4];
        g[k + 4] = b[k] - b[k + 4];
    }
    const std::int64_t f8 = b[8] * c(4) + b[9] * c(28), f9 = b[8] * c(28) - b[9] * c(4);
    const std::int64_t f10 = b[10] * c(20) + b[11] * c(12), f11 = b[10] * c(12) - b[11] * c(20);
    const std::int64_t f12 = b[13] * c(4) - b[12] * c(28), f13 = b[12] * c(4) + b[13] * c(28);
    const std::int64_t f14 = b[15] * c(20) - b[14] * c(12), f15 = b[14] * c(20) + b[15] * c(12);
    g[8] = rounded(f8 + f12), g[9] = rounded(f9 + f13), g[10] = rounded(f10 + f14),
    g[11] = rounded(f11 + f15);
    g[12] = rounded(f8 - f12), g[13] = rounded(f9 - f13), g[14] = rounded(f10 - f14),
    g[15] = rounded(f11 - f15);
    for (int k : {0, 8}) {
        h[k] = held(g[k] + g[k + 2]);
        h[k + 1] = held(g[k + 1] + g[k + 3]);
        h[k + 2] = held(g[k] - g[k + 2]);
        h[k + 3] = held(g[k + 1] - g[k + 3]);
    }
    for (int k : {4, 12}) {
        const std::int64_t e0 = g[k] * c(8) + g[k + 1] * c(24), e1 = g[k] * c(24) - g[k + 1] * c(8);
        const std::int64_t e2 = g[k + 3] * c(8) - g[k + 2] * c(24), e3 = g[k + 2] * c(8) + g[k + 3] * c(24);
        h[k] = rounded(e0 + e2);
        h[k + 1] = rounded(e1 + e3);
        h[k + 2] = rounded(e0 - e2);
        h[k + 3] = rounded(e1 - e3);
    }
    const std::int64_t k2 = rounded(-c(16) * (h[2] + h[3])), k3 = rounded(c(16) * (h[2] - h[3]));
    const std::int64_t k6 = rounded(c(16) * (h[6] + h[7])), k7 = rounded(c(16) * (h[7] - h[6]));
    const std::int64_t k10 = rounded(c(16) * (h[10] + h[11])), k11 = rounded(c(16) * (h[11] - h[10]));
    const std::int64_t k14 = rounded(-c(16) * (h[14] + h[15])), k15 = rounded(c(16) * (h[14] - h[15]));
    // Negated values are held once more, since the negative of -32768 does not fit in 16 bits. The
    // signs and the order of this list belong to the transform and must change together with the
    // stages above.
    return {h[0], held(-h[8]), h[12], held(-h[4]), k6,   k14,          k10,  k2,
            k3,   k11,         k15,   k7,          h[5], held(-h[13]), h[9], held(-h[1])};
}

// There is no sine of length 32: sine is ignored there, and a length other than 4, 8 or 16 is
// taken as 32.
Values inverseLine(const Values& x, bool sine) {
    switch (x.size()) {
        case 4:
            return sine ? sine4(x) : cosine4(x);
        case 8:
            return sine ? sine8(x) : cosine8(x);
        case 16:
            return sine ? sine16(x) : cosine16(x);
        default:
            return cosine32(x);
    }
}

// What each coefficient of a line gives, for one unit: inverse lines are nearly orthogonal.
const std::vector<double>& basis(int side, bool sine) {
    // Filled on first use. Row k of a result holds the outputs for coefficient k. Adding to a
    // std::map leaves references to its other elements valid, which forwardTransform needs as it
    // keeps two of them at once.
    static std::map<std::pair<int, bool>, std::vector<double>> known;
    std::vector<double>& all = known[{side, sine}];
    if (!all.empty()) return all;
    // Large enough to make the rounding of the lines small, and still within 16 bits. The first
    // coefficient gives 5793, and 5793 / 8192 is about 0.707.
    constexpr int unit = 8192;
    for (int k = 0; k < side; ++k) {
        Values x(side);
        x[k] = unit;
        for (const std::int64_t y : inverseLine(x, sine)) all.push_back(static_cast<double>(y) / unit);
    }
    return all;
}

// The seven steps of the lossless transform, for one line.
void lift(int& a, int& c, int& d, int& b) {
    // Integer steps that can be undone: a 10, c 3, d 2, b 1 become a 8, c 3, d 4, b 5, with e =
    // (13 - 1) >> 1 = 6.
    a += c;
    d -= b;
    const int e = (a - d) >> 1;
    b = e - b;
    c = e - c;
    a -= b;
    d += c;
}

// Takes the steps of lift backwards. The first two restore a - d as it was when lift halved it, so
// e comes out the same, dropped bit included. 8, 3, 4, 5 turn back into 10, 3, 2, 1.
void unlift(int& a, int& c, int& d, int& b) {
    d -= c;
    a += b;
    const int e = (a - d) >> 1;
    c = e - c;
    b = e - b;
    d += b;
    a -= c;
}

}  // namespace

void predictIntra(int mode, int side, const Edges& edges, int* samples) {
    int above = 0;
    int left = 0;
    // The means count the first side samples of an edge; what lies beyond matters to the
    // directional modes alone.
    for (int i = 0; i < side; ++i) {
        above += edges.above[i];
        left += edges.left[i];
    }
    if (mode == planeMode) return plane(side, edges, samples);
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            int& sample = samples[y * side + x];
            switch (mode) {
                case meanMode:
                    // Adding side, half the divisor, rounds to nearest: four samples of 100 above
                    // and four of 103 at the left give (812 + 4) / 8 = 102.
                    sample = (above + left + side) / (2 * side);
                    break;
                case gradientMode:
                    sample = clipped(edges.above[x] + edges.left[y] - edges.corner);
                    break;
                case verticalMode:
                    sample = edges.above[x];
                    break;
                case horizontalMode:
                    sample = edges.left[y];
                    break;
                case greyMode:
                    sample = 128;
                    break;
                case meanAboveMode:
                    sample = (above + side / 2) / side;
                    break;
                case meanLeftMode:
                    sample = (left + side / 2) / side;
                    break;
                default:
                    sample = directional(mode, side, edges, x, y);
            }
        }
    }
}

// Rows come before columns, and since the lines round as they go, swapping the two passes could
// change the result.
void inverseTransform(const int* coefficients, int side, int type, int* residual) {
    std::vector<Values> rows;
    for (int r = 0; r < side; ++r) {
        const Values row(coefficients + r * side, coefficients + (r + 1) * side);
        // A row of zeros comes out of a line as zeros, so skipping it saves time and changes
        // nothing.
        const bool empty = std::all_of(row.begin(), row.end(), [](auto value) { return value == 0; });
        rows.push_back(empty ? row : inverseLine(row, (type & 2) != 0));
    }
    // Takes out the scale left by the two passes, rounding to nearest. For side 4 and cosines, a
    // lone first coefficient of 64 becomes 45 after the rows and 32 after the columns, and (32 +
    // 8) >> 4 leaves 2 in each sample.
    const int shift = side == 4 ? 4 : side == 8 ? 5 : 6;
    for (int x = 0; x < side; ++x) {
        Values column(side);
        for (int y = 0; y < side; ++y) column[y] = rows[y][x];
        column = inverseLine(column, (type & 1) != 0);
        for (int y = 0; y < side; ++y) {
            residual[y * side + x] = static_cast<int>((column[y] + (1 << (shift - 1))) >> shift);
        }
    }
}

void forwardTransform(const int* residual, int side, int type, double* coefficients) {
    const auto& down = basis(side, (type & 1) != 0);
    const auto& across = basis(side, (type & 2) != 0);
    // A basis line has a squared length of about side / 2, hence side * side / 4 for a block. The
    // numerator makes up for the final shift of inverseTransform. For side 4 the scale is 4, and a
    // residual of 2 throughout gives 2.83 * 2.83 * 2 * 4 = 64 as first coefficient.
    const double scale = (side == 4 ? 16.0 : side == 8 ? 32.0 : 64.0) / (side * side / 4.0);
    std::vector<double> half(side * side);
    for (int k = 0; k < side; ++k) {
        for (int x = 0; x < side; ++x) {
            // Projects the columns first and then, below, the rows. Nothing is rounded, so the
            // caller receives fractions.
            for (int y = 0; y < side; ++y) half[k * side + x] += down[k * side + y] * residual[y * side + x];
        }
    }
    for (int k = 0; k < side; ++k) {
        for (int l = 0; l < side; ++l) {
            double sum = 0;
            for (int x = 0; x < side; ++x) sum += across[l * side + x] * half[k * side + x];
            coefficients[k * side + l] = sum * scale;
        }
    }
}

void inverseLossless(const int* coefficients, int* residual) {
    // Drops the factor of 4 that forwardLossless puts in; coefficients that are not multiples of 4
    // are rounded down.
    for (int i = 0; i < 16; ++i) residual[i] = coefficients[i] >> 2;
    // Rows go in and come out in different orders: (a, c, d, b) and (a, b, c, d).
    for (int r = 0; r < 4; ++r) {
        int* x = residual + 4 * r;
        int a = x[0], c = x[1], d = x[2], b = x[3];
        lift(a, c, d, b);
        x[0] = a, x[1] = b, x[2] = c, x[3] = d;
    }
    // Columns use the same orders as rows, with samples four apart, and need the finished rows.
    for (int i = 0; i < 4; ++i) {
        int* x = residual + i;
        int a = x[0], c = x[4], d = x[8], b = x[12];
        lift(a, c, d, b);
        x[0] = a, x[4] = b, x[8] = c, x[12] = d;
    }
}

// Undoes inverseLossless from its end: columns first, then rows, with the two orders swapped. The
// reverse sequence would not give an exact round trip.
void forwardLossless(const int* residual, double* coefficients) {
    int v[16];
    std::copy_n(residual, 16, v);
    for (int i = 0; i < 4; ++i) {
        int a = v[i], b = v[4 + i], c = v[8 + i], d = v[12 + i];
        unlift(a, c, d, b);
        v[i] = a, v[4 + i] = c, v[8 + i] = d, v[12 + i] = b;
    }
    for (int r = 0; r < 4; ++r) {
        int* x = v + 4 * r;
        int a = x[0], b = x[1], c = x[2], d = x[3];
        unlift(a, c, d, b);
        x[0] = a, x[1] = c, x[2] = d, x[3] = b;
    }
    // Multiplied by 4 so that the shift by 2 in inverseLossless loses nothing.
    for (int i = 0; i < 16; ++i) coefficients[i] = 4 * v[i];
}

}  // namespace svac2test
