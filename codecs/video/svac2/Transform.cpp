#include "codecs/video/svac2/Transform.h"

#include <algorithm>
#include <cstring>

namespace codecs::svac2 {
namespace {

// Four rows or columns at a time. Values that a stage names have 16 bits and wrap, which only damaged
// streams bring about.
using Lanes __attribute__((vector_size(16))) = std::int32_t;
constexpr int kLanes = 4;

Lanes held(Lanes value) { return (value << 16) >> 16; }
Lanes rounded(Lanes value) { return held((value + 8192) >> 14); }

// 16384 * cos(k * pi / 64)
constexpr int c1 = 16364, c2 = 16305, c3 = 16207, c4 = 16069, c5 = 15893, c6 = 15679, c7 = 15426, c8 = 15137,
              c9 = 14811, c10 = 14449, c11 = 14053, c12 = 13623, c13 = 13160, c14 = 12665, c15 = 12140,
              c16 = 11585, c17 = 11003, c18 = 10394, c19 = 9760, c20 = 9102, c21 = 8423, c22 = 7723,
              c23 = 7005, c24 = 6270, c25 = 5520, c26 = 4756, c27 = 3981, c28 = 3196, c29 = 2404, c30 = 1606,
              c31 = 804;

struct Pair {
    Lanes first, second;
};
// a * p - b * q and a * q + b * p
Pair turned(Lanes a, Lanes b, int p, int q) { return {rounded(a * p - b * q), rounded(a * q + b * p)}; }
// The difference and the sum, turned by 45 degrees
Pair halved(Lanes a, Lanes b) { return {rounded((b - a) * c16), rounded((a + b) * c16)}; }

// Inputs stand `step` apart, outputs one behind the other. Only so many inputs aren't 0: the compiler leaves
// out what would be made of the others.
template <int Inputs = 4>
void dct4(const Lanes* x, int step, Lanes* y) {
    const auto in = [=](int i) { return i < Inputs ? x[i * step] : Lanes{}; };
    const Lanes a0 = rounded((in(0) + in(2)) * c16), a1 = rounded((in(0) - in(2)) * c16);
    const auto [a2, a3] = turned(in(1), in(3), c24, c8);
    y[0] = held(a0 + a3);
    y[1] = held(a1 + a2);
    y[2] = held(a1 - a2);
    y[3] = held(a0 - a3);
}

// Joins the even half, which stands in y already, with the odd one.
template <int Size>
void join(Lanes* y, const Lanes (&odd)[Size / 2]) {
    for (int i = 0; i < Size / 2; ++i) {
        const Lanes even = y[i];
        y[i] = held(even + odd[i]);
        y[Size - 1 - i] = held(even - odd[i]);
    }
}

template <int Inputs = 8>
void dct8(const Lanes* x, int step, Lanes* y) {
    const auto in = [=](int i) { return i < Inputs ? x[i * step] : Lanes{}; };
    dct4<(Inputs + 1) / 2>(x, 2 * step, y);
    const auto [b4, b7] = turned(in(1), in(7), c28, c4);
    const auto [b5, b6] = turned(in(5), in(3), c12, c20);
    const Lanes d4 = held(b4 + b5), d5 = held(b4 - b5), d6 = held(b7 - b6), d7 = held(b6 + b7);
    const auto [e5, e6] = halved(d5, d6);
    join<8>(y, {d7, e6, e5, d4});
}

template <int Inputs = 16>
void dct16(const Lanes* x, int step, Lanes* y) {
    const auto in = [=](int i) { return i < Inputs ? x[i * step] : Lanes{}; };
    dct8<(Inputs + 1) / 2>(x, 2 * step, y);
    const auto [t8, t15] = turned(in(1), in(15), c30, c2);
    const auto [t9, t14] = turned(in(9), in(7), c14, c18);
    const auto [t10, t13] = turned(in(5), in(11), c22, c10);
    const auto [t11, t12] = turned(in(13), in(3), c6, c26);
    const Lanes u8 = held(t8 + t9), u9 = held(t8 - t9), u10 = held(t11 - t10), u11 = held(t10 + t11);
    const Lanes u12 = held(t12 + t13), u13 = held(t12 - t13), u14 = held(t15 - t14), u15 = held(t14 + t15);
    const auto [q9, q14] = turned(u14, u9, c24, c8);
    const Lanes q10 = rounded(-u10 * c24 - u13 * c8), q13 = rounded(u13 * c24 - u10 * c8);
    const Lanes w8 = held(u8 + u11), w9 = held(q9 + q10), w10 = held(q9 - q10), w11 = held(u8 - u11);
    const Lanes w12 = held(u15 - u12), w13 = held(q14 - q13), w14 = held(q13 + q14), w15 = held(u12 + u15);
    const auto [z10, z13] = halved(w10, w13);
    const auto [z11, z12] = halved(w11, w12);
    join<16>(y, {w15, w14, z13, z12, z11, z10, w9, w8});
}

template <int Inputs = 32>
void dct32(const Lanes* x, int step, Lanes* y) {
    const auto in = [=](int i) { return i < Inputs ? x[i * step] : Lanes{}; };
    dct16<(Inputs + 1) / 2>(x, 2 * step, y);
    const auto [p16, p31] = turned(in(1), in(31), c31, c1);
    const auto [p17, p30] = turned(in(17), in(15), c15, c17);
    const auto [p18, p29] = turned(in(9), in(23), c23, c9);
    const auto [p19, p28] = turned(in(25), in(7), c7, c25);
    const auto [p20, p27] = turned(in(5), in(27), c27, c5);
    const auto [p21, p26] = turned(in(21), in(11), c11, c21);
    const auto [p22, p25] = turned(in(13), in(19), c19, c13);
    const auto [p23, p24] = turned(in(29), in(3), c3, c29);
    const Lanes q16 = held(p16 + p17), q17 = held(p16 - p17), q18 = held(p19 - p18), q19 = held(p18 + p19);
    const Lanes q20 = held(p20 + p21), q21 = held(p20 - p21), q22 = held(p23 - p22), q23 = held(p22 + p23);
    const Lanes q24 = held(p24 + p25), q25 = held(p24 - p25), q26 = held(p27 - p26), q27 = held(p26 + p27);
    const Lanes q28 = held(p28 + p29), q29 = held(p28 - p29), q30 = held(p31 - p30), q31 = held(p30 + p31);
    const auto [r17, r30] = turned(q30, q17, c28, c4);
    const Lanes r18 = rounded(-q18 * c28 - q29 * c4), r29 = rounded(q29 * c28 - q18 * c4);
    const auto [r21, r26] = turned(q26, q21, c12, c20);
    const Lanes r22 = rounded(-q22 * c12 - q25 * c20), r25 = rounded(q25 * c12 - q22 * c20);
    const Lanes t16 = held(q16 + q19), t17 = held(r17 + r18), t18 = held(r17 - r18), t19 = held(q16 - q19);
    const Lanes t20 = held(q23 - q20), t21 = held(r22 - r21), t22 = held(r21 + r22), t23 = held(q20 + q23);
    const Lanes t24 = held(q24 + q27), t25 = held(r25 + r26), t26 = held(r25 - r26), t27 = held(q24 - q27);
    const Lanes t28 = held(q31 - q28), t29 = held(r30 - r29), t30 = held(r29 + r30), t31 = held(q28 + q31);
    const auto [u18, u29] = turned(t29, t18, c24, c8);
    const auto [u19, u28] = turned(t28, t19, c24, c8);
    const Lanes u20 = rounded(-t20 * c24 - t27 * c8), u27 = rounded(t27 * c24 - t20 * c8);
    const Lanes u21 = rounded(-t21 * c24 - t26 * c8), u26 = rounded(t26 * c24 - t21 * c8);
    const Lanes m16 = held(t16 + t23), m17 = held(t17 + t22), m18 = held(u18 + u21), m19 = held(u19 + u20);
    const Lanes m20 = held(u19 - u20), m21 = held(u18 - u21), m22 = held(t17 - t22), m23 = held(t16 - t23);
    const Lanes m24 = held(t31 - t24), m25 = held(t30 - t25), m26 = held(u29 - u26), m27 = held(u28 - u27);
    const Lanes m28 = held(u27 + u28), m29 = held(u26 + u29), m30 = held(t25 + t30), m31 = held(t24 + t31);
    const auto [w20, w27] = halved(m20, m27);
    const auto [w21, w26] = halved(m21, m26);
    const auto [w22, w25] = halved(m22, m25);
    const auto [w23, w24] = halved(m23, m24);
    join<32>(y, {m31, m30, m29, m28, w27, w26, w25, w24, w23, w22, w21, w20, m19, m18, m17, m16});
}

void adst4(const Lanes* x, int, Lanes* y) {
    constexpr int s1 = 5283, s2 = 9929, s3 = 13377, s4 = 15212;
    const Lanes m0 = s1 * x[0] + s4 * x[2] + s2 * x[3], m1 = s2 * x[0] - s1 * x[2] - s4 * x[3];
    const Lanes m3 = s3 * x[1];
    y[0] = rounded(m0 + m3);
    y[1] = rounded(m1 + m3);
    y[2] = rounded(s3 * (x[0] - x[2] + x[3]));
    y[3] = rounded(m0 + m1 - m3);
}

// a * p + b * q and a * q - b * p, not rounded yet
Pair crossed(Lanes a, Lanes b, int p, int q) { return {a * p + b * q, a * q - b * p}; }

void adst8(const Lanes* x, int, Lanes* y) {
    const auto [m0, m1] = crossed(x[7], x[0], c2, c30);
    const auto [m2, m3] = crossed(x[5], x[2], c10, c22);
    const auto [m4, m5] = crossed(x[3], x[4], c18, c14);
    const auto [m6, m7] = crossed(x[1], x[6], c26, c6);
    const Lanes b0 = rounded(m0 + m4), b1 = rounded(m1 + m5), b2 = rounded(m2 + m6), b3 = rounded(m3 + m7);
    const Lanes b4 = rounded(m0 - m4), b5 = rounded(m1 - m5), b6 = rounded(m2 - m6), b7 = rounded(m3 - m7);
    const Lanes g0 = b0 + b2, g1 = b1 + b3, g2 = b0 - b2, g3 = b1 - b3;
    const auto [e4, e5] = crossed(b4, b5, c8, c24);
    const Lanes e6 = b7 * c8 - b6 * c24, e7 = b6 * c8 + b7 * c24;
    const Lanes g4 = rounded(e4 + e6), g5 = rounded(e5 + e7), g6 = rounded(e4 - e6), g7 = rounded(e5 - e7);
    const auto [h3, h2] = halved(g3, g2);
    const auto [h7, h6] = halved(g7, g6);
    y[0] = held(g0);
    y[1] = held(-g4);
    y[2] = h6;
    y[3] = held(-h2);
    y[4] = h3;
    y[5] = held(-h7);
    y[6] = g5;
    y[7] = held(-g1);
}

void adst16(const Lanes* x, int, Lanes* y) {
    const Lanes a[16] = {x[15], x[0], x[13], x[2],  x[11], x[4],  x[9], x[6],
                         x[7],  x[8], x[5],  x[10], x[3],  x[12], x[1], x[14]};
    constexpr int kFactors[8][2] = {{c1, c31},  {c5, c27},  {c9, c23}, {c13, c19},
                                    {c17, c15}, {c21, c11}, {c25, c7}, {c29, c3}};
    Lanes m[16], b[16], g[8];
    for (int j = 0; j < 8; ++j) {
        const auto [first, second] = crossed(a[2 * j], a[2 * j + 1], kFactors[j][0], kFactors[j][1]);
        m[2 * j] = first;
        m[2 * j + 1] = second;
    }
    for (int k = 0; k < 8; ++k) {
        b[k] = rounded(m[k] + m[k + 8]);
        b[k + 8] = rounded(m[k] - m[k + 8]);
    }
    for (int k = 0; k < 4; ++k) {
        g[k] = b[k] + b[k + 4];
        g[k + 4] = b[k] - b[k + 4];
    }
    const auto [f8, f9] = crossed(b[8], b[9], c4, c28);
    const auto [f10, f11] = crossed(b[10], b[11], c20, c12);
    const Lanes f12 = b[13] * c4 - b[12] * c28, f13 = b[12] * c4 + b[13] * c28;
    const Lanes f14 = b[15] * c20 - b[14] * c12, f15 = b[14] * c20 + b[15] * c12;
    const Lanes g8 = rounded(f8 + f12), g9 = rounded(f9 + f13), g10 = rounded(f10 + f14),
                g11 = rounded(f11 + f15);
    const Lanes g12 = rounded(f8 - f12), g13 = rounded(f9 - f13), g14 = rounded(f10 - f14),
                g15 = rounded(f11 - f15);

    const Lanes h0 = held(g[0] + g[2]), h1 = held(g[1] + g[3]), h2 = held(g[0] - g[2]),
                h3 = held(g[1] - g[3]);
    const Lanes h8 = held(g8 + g10), h9 = held(g9 + g11), h10 = held(g8 - g10), h11 = held(g9 - g11);
    const auto [e4, e5] = crossed(g[4], g[5], c8, c24);
    const Lanes e6 = g[7] * c8 - g[6] * c24, e7 = g[6] * c8 + g[7] * c24;
    const auto [e12, e13] = crossed(g12, g13, c8, c24);
    const Lanes e14 = g15 * c8 - g14 * c24, e15 = g14 * c8 + g15 * c24;
    const Lanes h4 = rounded(e4 + e6), h5 = rounded(e5 + e7), h6 = rounded(e4 - e6), h7 = rounded(e5 - e7);
    const Lanes h12 = rounded(e12 + e14), h13 = rounded(e13 + e15), h14 = rounded(e12 - e14),
                h15 = rounded(e13 - e15);

    y[0] = h0;
    y[1] = held(-h8);
    y[2] = h12;
    y[3] = held(-h4);
    y[4] = rounded(c16 * (h6 + h7));
    y[5] = rounded(-c16 * (h14 + h15));
    y[6] = rounded(c16 * (h10 + h11));
    y[7] = rounded(-c16 * (h2 + h3));
    y[8] = rounded(c16 * (h2 - h3));
    y[9] = rounded(c16 * (h11 - h10));
    y[10] = rounded(c16 * (h14 - h15));
    y[11] = rounded(c16 * (h7 - h6));
    y[12] = h5;
    y[13] = held(-h13);
    y[14] = h9;
    y[15] = held(-h1);
}

using Transform = void (*)(const Lanes* x, int step, Lanes* y);

std::uint8_t clipped(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// Takes the coefficients out of the first rows and columns of a block; there are none in the others.
template <int Size, int Filled = Size>
void add(std::uint8_t* to, std::ptrdiff_t stride, std::int16_t* values, Transform rows, Transform columns) {
    constexpr int kShift = Size == 4 ? 4 : Size == 8 ? 5 : 6;
    alignas(32) std::int16_t between[Filled * Size];
    Lanes x[Size], y[Size];
    for (int row = 0; row < Filled; row += kLanes) {
        std::int16_t* const from = values + row * Size;
        Lanes any{};
        for (int i = 0; i < Filled; ++i) {
            for (int lane = 0; lane < kLanes; ++lane) x[i][lane] = from[lane * Size + i];
            any |= x[i];
        }
        if (!(any[0] | any[1] | any[2] | any[3])) {
            std::memset(between + row * Size, 0, sizeof(std::int16_t) * kLanes * Size);
            continue;
        }
        for (int lane = 0; lane < kLanes; ++lane) std::fill_n(from + lane * Size, Filled, std::int16_t{0});
        rows(x, 1, y);
        for (int i = 0; i < Size; ++i)
            for (int lane = 0; lane < kLanes; ++lane)
                between[(row + lane) * Size + i] = static_cast<std::int16_t>(y[i][lane]);
    }
    for (int column = 0; column < Size; column += kLanes) {
        for (int i = 0; i < Filled; ++i)
            for (int lane = 0; lane < kLanes; ++lane) x[i][lane] = between[i * Size + column + lane];
        columns(x, 1, y);
        for (int i = 0; i < Size; ++i) {
            std::uint8_t* const row = to + i * stride + column;
            const Lanes sum = (y[i] + (1 << (kShift - 1))) >> kShift;
            for (int lane = 0; lane < kLanes; ++lane) row[lane] = clipped(row[lane] + sum[lane]);
        }
    }
}

// All by size and by processor.
constexpr std::array kAdd{Versions<add<4>>::kAll, Versions<add<8>>::kAll, Versions<add<16>>::kAll,
                          Versions<add<32>>::kAll};
constexpr std::array kCosine{Versions<dct4<>>::kAll, Versions<dct8<>>::kAll, Versions<dct16<>>::kAll,
                             Versions<dct32<>>::kAll};
constexpr std::array kSine{Versions<adst4>::kAll, Versions<adst8>::kAll, Versions<adst16>::kAll};
// Of a block whose coefficients all stand in its first eight rows and columns.
constexpr std::array kAddFew{kAdd[0], kAdd[1], Versions<add<16, 8>>::kAll, Versions<add<32, 8>>::kAll};
constexpr std::array kFewCosine{kCosine[0], kCosine[1], Versions<dct16<8>>::kAll, Versions<dct32<8>>::kAll};

// One coefficient alone adds the same to all samples.
void addMean(std::uint8_t* to, std::ptrdiff_t stride, int value, int size) {
    const auto turn = [](int v) { return (v * c16 + 8192) >> 14; };
    const int shift = size == 4 ? 4 : size == 8 ? 5 : 6;
    const int sum = (turn(turn(value)) + (1 << (shift - 1))) >> shift;
    for (int y = 0; y < size; ++y, to += stride)
        for (int x = 0; x < size; ++x) to[x] = clipped(to[x] + sum);
}

}  // namespace

void addResidual(Processor processor, std::uint8_t* to, std::ptrdiff_t stride, Coefficients& block,
                 TransformSize size, TransformType type, int count) {
    std::int16_t* const values = block.values.data();
    if (count <= 1 && type == TransformType::Cosine) {
        addMean(to, stride, values[0], 4 << size);
        values[0] = 0;
        return;
    }
    const bool hasSineRows = type == TransformType::SineRows || type == TransformType::Sine;
    const bool hasSineColumns = type == TransformType::SineColumns || type == TransformType::Sine;
    // So many places of the plain scan lie in the first eight rows and columns.
    const bool isFew = type == TransformType::Cosine && count <= 34;
    const auto version = static_cast<std::size_t>(processor);
    const auto& cosine = isFew ? kFewCosine[size] : kCosine[size];
    (isFew ? kAddFew : kAdd)[size][version](to, stride, values, (hasSineRows ? kSine[size] : cosine)[version],
                                            (hasSineColumns ? kSine[size] : cosine)[version]);
}

void addLosslessResidual(std::uint8_t* to, std::ptrdiff_t stride, Coefficients& block, int /*count*/) {
    const auto turn = [](int a, int c, int d, int b, int* out) {
        a += c;
        d -= b;
        const int e = (a - d) >> 1;
        b = e - b;
        c = e - c;
        out[0] = a - b;
        out[1] = b;
        out[2] = c;
        out[3] = d + c;
    };
    int rows[4][4];
    std::int16_t* const x = block.values.data();
    for (int i = 0; i < 4; ++i)
        turn(x[4 * i] >> 2, x[4 * i + 1] >> 2, x[4 * i + 2] >> 2, x[4 * i + 3] >> 2, rows[i]);
    for (int column = 0; column < 4; ++column) {
        int samples[4];
        turn(rows[0][column], rows[1][column], rows[2][column], rows[3][column], samples);
        for (int i = 0; i < 4; ++i) {
            std::uint8_t& sample = to[i * stride + column];
            sample = clipped(sample + samples[i]);
        }
    }
    std::fill_n(x, 16, std::int16_t{0});
}

}  // namespace codecs::svac2
