#include "codecs/video/svac2/Transform.h"

#include <algorithm>
#include <cstring>

#include "codecs/Lanes.h"

namespace codecs::svac2 {
namespace {

// Eight rows or columns side by side. Only damaged streams have values that leave 16 bits: sums wrap then,
// for which these have no sign, and products become the nearest value that fits.
using Values __attribute__((vector_size(16))) = std::uint16_t;

// 16384 * cos(k * pi / 64)
constexpr int c1 = 16364, c2 = 16305, c3 = 16207, c4 = 16069, c5 = 15893, c6 = 15679, c7 = 15426, c8 = 15137,
              c9 = 14811, c10 = 14449, c11 = 14053, c12 = 13623, c13 = 13160, c14 = 12665, c15 = 12140,
              c16 = 11585, c17 = 11003, c18 = 10394, c19 = 9760, c20 = 9102, c21 = 8423, c22 = 7723,
              c23 = 7005, c24 = 6270, c25 = 5520, c26 = 4756, c27 = 3981, c28 = 3196, c29 = 2404, c30 = 1606,
              c31 = 804;

// Exact sums of products.
struct Sums {
    WideLanes low, high;

    Sums operator+(const Sums& other) const { return {low + other.low, high + other.high}; }
    Sums operator-(const Sums& other) const { return {low - other.low, high - other.high}; }
};

// a * p + b * q
Sums added(Values a, Values b, int p, int q) {
    const auto first = static_cast<std::int16_t>(p), second = static_cast<std::int16_t>(q);
    const Lanes factors{first, second, first, second, first, second, first, second};
    return {addPairs(reinterpret_cast<Lanes>(firstInTurn(a, b)), factors),
            addPairs(reinterpret_cast<Lanes>(secondInTurn(a, b)), factors)};
}
Values rounded(const Sums& sums) {
    return reinterpret_cast<Values>(narrowed((sums.low + 8192) >> 14, (sums.high + 8192) >> 14));
}

struct Pair {
    Values first, second;
};
// a * p - b * q and a * q + b * p
Pair turned(Values a, Values b, int p, int q) {
    return {rounded(added(a, b, p, -q)), rounded(added(a, b, q, p))};
}

// The inputs of a transform. Only so many of them aren't 0: the compiler leaves out what would be made of the
// others.
template <int Filled>
struct Inputs {
    const Values* values;
    int step = 1;

    Values operator[](int i) const { return i < Filled ? values[i * step] : Values{}; }
    Inputs<(Filled + 1) / 2> even() const { return {values, 2 * step}; }
};

template <int Filled>
void dct4(Inputs<Filled> x, Values* y) {
    const auto [a1, a0] = turned(x[0], x[2], c16, c16);
    const auto [a2, a3] = turned(x[1], x[3], c24, c8);
    y[0] = a0 + a3;
    y[1] = a1 + a2;
    y[2] = a1 - a2;
    y[3] = a0 - a3;
}

// Joins the even half, which stands in y already, with the odd one.
template <int Size>
void join(Values* y, const Values (&odd)[Size / 2]) {
    for (int i = 0; i < Size / 2; ++i) {
        const Values even = y[i];
        y[i] = even + odd[i];
        y[Size - 1 - i] = even - odd[i];
    }
}

template <int Filled>
void dct8(Inputs<Filled> x, Values* y) {
    dct4(x.even(), y);
    const auto [b4, b7] = turned(x[1], x[7], c28, c4);
    const auto [b5, b6] = turned(x[5], x[3], c12, c20);
    const Values d4 = b4 + b5, d5 = b4 - b5, d6 = b7 - b6, d7 = b6 + b7;
    const auto [e5, e6] = turned(d6, d5, c16, c16);
    join<8>(y, {d7, e6, e5, d4});
}

template <int Filled>
void dct16(Inputs<Filled> x, Values* y) {
    dct8(x.even(), y);
    const auto [t8, t15] = turned(x[1], x[15], c30, c2);
    const auto [t9, t14] = turned(x[9], x[7], c14, c18);
    const auto [t10, t13] = turned(x[5], x[11], c22, c10);
    const auto [t11, t12] = turned(x[13], x[3], c6, c26);
    const Values u8 = t8 + t9, u9 = t8 - t9, u10 = t11 - t10, u11 = t10 + t11;
    const Values u12 = t12 + t13, u13 = t12 - t13, u14 = t15 - t14, u15 = t14 + t15;
    const auto [q9, q14] = turned(u14, u9, c24, c8);
    const auto [q10, q13] = turned(u13, u10, -c8, c24);
    const Values w8 = u8 + u11, w9 = q9 + q10, w10 = q9 - q10, w11 = u8 - u11;
    const Values w12 = u15 - u12, w13 = q14 - q13, w14 = q13 + q14, w15 = u12 + u15;
    const auto [z10, z13] = turned(w13, w10, c16, c16);
    const auto [z11, z12] = turned(w12, w11, c16, c16);
    join<16>(y, {w15, w14, z13, z12, z11, z10, w9, w8});
}

template <int Filled>
void dct32(Inputs<Filled> x, Values* y) {
    dct16(x.even(), y);
    const auto [p16, p31] = turned(x[1], x[31], c31, c1);
    const auto [p17, p30] = turned(x[17], x[15], c15, c17);
    const auto [p18, p29] = turned(x[9], x[23], c23, c9);
    const auto [p19, p28] = turned(x[25], x[7], c7, c25);
    const auto [p20, p27] = turned(x[5], x[27], c27, c5);
    const auto [p21, p26] = turned(x[21], x[11], c11, c21);
    const auto [p22, p25] = turned(x[13], x[19], c19, c13);
    const auto [p23, p24] = turned(x[29], x[3], c3, c29);
    const Values q16 = p16 + p17, q17 = p16 - p17, q18 = p19 - p18, q19 = p18 + p19;
    const Values q20 = p20 + p21, q21 = p20 - p21, q22 = p23 - p22, q23 = p22 + p23;
    const Values q24 = p24 + p25, q25 = p24 - p25, q26 = p27 - p26, q27 = p26 + p27;
    const Values q28 = p28 + p29, q29 = p28 - p29, q30 = p31 - p30, q31 = p30 + p31;
    const auto [r17, r30] = turned(q30, q17, c28, c4);
    const auto [r18, r29] = turned(q29, q18, -c4, c28);
    const auto [r21, r26] = turned(q26, q21, c12, c20);
    const auto [r22, r25] = turned(q25, q22, -c20, c12);
    const Values t16 = q16 + q19, t17 = r17 + r18, t18 = r17 - r18, t19 = q16 - q19;
    const Values t20 = q23 - q20, t21 = r22 - r21, t22 = r21 + r22, t23 = q20 + q23;
    const Values t24 = q24 + q27, t25 = r25 + r26, t26 = r25 - r26, t27 = q24 - q27;
    const Values t28 = q31 - q28, t29 = r30 - r29, t30 = r29 + r30, t31 = q28 + q31;
    const auto [u18, u29] = turned(t29, t18, c24, c8);
    const auto [u19, u28] = turned(t28, t19, c24, c8);
    const auto [u20, u27] = turned(t27, t20, -c8, c24);
    const auto [u21, u26] = turned(t26, t21, -c8, c24);
    const Values m16 = t16 + t23, m17 = t17 + t22, m18 = u18 + u21, m19 = u19 + u20;
    const Values m20 = u19 - u20, m21 = u18 - u21, m22 = t17 - t22, m23 = t16 - t23;
    const Values m24 = t31 - t24, m25 = t30 - t25, m26 = u29 - u26, m27 = u28 - u27;
    const Values m28 = u27 + u28, m29 = u26 + u29, m30 = t25 + t30, m31 = t24 + t31;
    const auto [w20, w27] = turned(m27, m20, c16, c16);
    const auto [w21, w26] = turned(m26, m21, c16, c16);
    const auto [w22, w25] = turned(m25, m22, c16, c16);
    const auto [w23, w24] = turned(m24, m23, c16, c16);
    join<32>(y, {m31, m30, m29, m28, w27, w26, w25, w24, w23, w22, w21, w20, m19, m18, m17, m16});
}

void adst4(Inputs<4> x, Values* y) {
    constexpr int s1 = 5283, s2 = 9929, s3 = 13377, s4 = 15212;
    y[0] = rounded(added(x[0], x[2], s1, s4) + added(x[3], x[1], s2, s3));
    y[1] = rounded(added(x[0], x[2], s2, -s1) + added(x[3], x[1], -s4, s3));
    y[2] = rounded(added(x[0], x[2], s3, -s3) + added(x[3], x[1], s3, 0));
    y[3] = rounded(added(x[0], x[2], s4, s2) + added(x[3], x[1], -s1, -s3));
}

struct SumPair {
    Sums first, second;
};
// a * p + b * q and a * q - b * p, not rounded yet
SumPair crossed(Values a, Values b, int p, int q) { return {added(a, b, p, q), added(a, b, q, -p)}; }

void adst8(Inputs<8> x, Values* y) {
    const auto [m0, m1] = crossed(x[7], x[0], c2, c30);
    const auto [m2, m3] = crossed(x[5], x[2], c10, c22);
    const auto [m4, m5] = crossed(x[3], x[4], c18, c14);
    const auto [m6, m7] = crossed(x[1], x[6], c26, c6);
    const Values b0 = rounded(m0 + m4), b1 = rounded(m1 + m5), b2 = rounded(m2 + m6), b3 = rounded(m3 + m7);
    const Values b4 = rounded(m0 - m4), b5 = rounded(m1 - m5), b6 = rounded(m2 - m6), b7 = rounded(m3 - m7);
    const Values g0 = b0 + b2, g1 = b1 + b3, g2 = b0 - b2, g3 = b1 - b3;
    const auto [e4, e5] = crossed(b4, b5, c8, c24);
    const auto [e7, e6] = crossed(b7, b6, c24, c8);
    const Values g4 = rounded(e4 + e6), g5 = rounded(e5 + e7), g6 = rounded(e4 - e6), g7 = rounded(e5 - e7);
    const auto [h3, h2] = turned(g2, g3, c16, c16);
    const auto [h7, h6] = turned(g6, g7, c16, c16);
    y[0] = g0;
    y[1] = -g4;
    y[2] = h6;
    y[3] = -h2;
    y[4] = h3;
    y[5] = -h7;
    y[6] = g5;
    y[7] = -g1;
}

void adst16(Inputs<16> x, Values* y) {
    const Values a[16] = {x[15], x[0], x[13], x[2],  x[11], x[4],  x[9], x[6],
                          x[7],  x[8], x[5],  x[10], x[3],  x[12], x[1], x[14]};
    constexpr int kFactors[8][2] = {{c1, c31},  {c5, c27},  {c9, c23}, {c13, c19},
                                    {c17, c15}, {c21, c11}, {c25, c7}, {c29, c3}};
    Sums m[16];
    Values b[16], g[8];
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
    const auto [f13, f12] = crossed(b[13], b[12], c28, c4);
    const auto [f15, f14] = crossed(b[15], b[14], c12, c20);
    const Values g8 = rounded(f8 + f12), g9 = rounded(f9 + f13), g10 = rounded(f10 + f14),
                 g11 = rounded(f11 + f15);
    const Values g12 = rounded(f8 - f12), g13 = rounded(f9 - f13), g14 = rounded(f10 - f14),
                 g15 = rounded(f11 - f15);
    const Values h0 = g[0] + g[2], h1 = g[1] + g[3], h2 = g[0] - g[2], h3 = g[1] - g[3];
    const Values h8 = g8 + g10, h9 = g9 + g11, h10 = g8 - g10, h11 = g9 - g11;
    const auto [e4, e5] = crossed(g[4], g[5], c8, c24);
    const auto [e7, e6] = crossed(g[7], g[6], c24, c8);
    const auto [e12, e13] = crossed(g12, g13, c8, c24);
    const auto [e15, e14] = crossed(g15, g14, c24, c8);
    const Values h4 = rounded(e4 + e6), h5 = rounded(e5 + e7), h6 = rounded(e4 - e6), h7 = rounded(e5 - e7);
    const Values h12 = rounded(e12 + e14), h13 = rounded(e13 + e15), h14 = rounded(e12 - e14),
                 h15 = rounded(e13 - e15);
    const auto [k7, k6] = turned(h7, h6, c16, c16);
    const auto [k15, k14] = turned(h15, h14, -c16, -c16);
    const auto [k11, k10] = turned(h11, h10, c16, c16);
    const auto [k3, k2] = turned(h3, h2, -c16, -c16);

    y[0] = h0;
    y[1] = -h8;
    y[2] = h12;
    y[3] = -h4;
    y[4] = k6;
    y[5] = k14;
    y[6] = k10;
    y[7] = k2;
    y[8] = k3;
    y[9] = k11;
    y[10] = k15;
    y[11] = k7;
    y[12] = h5;
    y[13] = -h13;
    y[14] = h9;
    y[15] = -h1;
}

// Tiles are eight rows and columns large, or four.
template <int Side>
Values loadRow(const std::int16_t* from) {
    if constexpr (Side == 4) return loadStart<Values>(from);
    Values row;
    std::memcpy(&row, from, sizeof row);
    return row;
}

template <int Side>
void transposeTile(Values* rows) {
    if constexpr (Side == 8) return transpose(rows);
    const Values upper = __builtin_shufflevector(rows[0], rows[1], 0, 1, 2, 3, 8, 9, 10, 11);
    const Values lower = __builtin_shufflevector(rows[2], rows[3], 0, 1, 2, 3, 8, 9, 10, 11);
    const Values even = firstInTurn(upper, lower);
    const Values odd = secondInTurn(upper, lower);
    rows[0] = firstInTurn(even, odd);
    rows[2] = secondInTurn(even, odd);
    rows[1] = __builtin_shufflevector(rows[0], rows[0], 4, 5, 6, 7, 4, 5, 6, 7);
    rows[3] = __builtin_shufflevector(rows[2], rows[2], 4, 5, 6, 7, 4, 5, 6, 7);
}

template <int Side>
void addRow(std::uint8_t* to, Lanes sums) {
    storeClamped<Side>(widened(loadStart<Samples, Side>(to), false) + sums, to);
}

constexpr int shiftOf(int size) { return size == 4 ? 4 : size == 8 ? 5 : 6; }

// Takes the coefficients out of the first rows and columns of a block; there are none in the others.
template <int Size, int Filled, void (*kRows)(Inputs<Filled>, Values*),
          void (*kColumns)(Inputs<Filled>, Values*)>
void add(std::uint8_t* to, std::ptrdiff_t stride, std::int16_t* coefficients) {
    constexpr int kSide = std::min(Size, 8), kShift = shiftOf(Size);
    Values between[Size / kSide][Filled];  // tiles side by side
    for (int row = 0; row < Filled; row += kSide) {
        Values x[Filled], y[Size], any{};
        for (int i = 0; i < kSide; ++i) {
            std::int16_t* const from = coefficients + (row + i) * Size;
            for (int column = 0; column < Filled; column += kSide)
                any |= x[column + i] = loadRow<kSide>(from + column);
            std::fill_n(from, Filled, std::int16_t{0});
        }
        if (isAny(reinterpret_cast<Lanes>(any))) {
            for (int column = 0; column < Filled; column += kSide) transposeTile<kSide>(x + column);
            kRows({x}, y);
            for (int column = 0; column < Size; column += kSide) transposeTile<kSide>(y + column);
        } else {
            std::fill_n(y, Size, Values{});
        }
        for (int column = 0; column < Size; ++column)
            between[column / kSide][row + column % kSide] = y[column];
    }
    for (int column = 0; column < Size; column += kSide) {
        Values y[Size];
        kColumns({between[column / kSide]}, y);
        for (int i = 0; i < Size; ++i)
            addRow<kSide>(to + i * stride + column,
                          reinterpret_cast<Lanes>(y[i] + (1 << (kShift - 1))) >> kShift);
    }
}

using Add = std::array<void (*)(std::uint8_t*, std::ptrdiff_t, std::int16_t*), 3>;  // by processor

// All by size and by type.
constexpr std::array<std::array<Add, 4>, 4> kAdd{
    {{platform::Versions<add<4, 4, dct4, dct4>>::kAll, platform::Versions<add<4, 4, dct4, adst4>>::kAll,
      platform::Versions<add<4, 4, adst4, dct4>>::kAll, platform::Versions<add<4, 4, adst4, adst4>>::kAll},
     {platform::Versions<add<8, 8, dct8, dct8>>::kAll, platform::Versions<add<8, 8, dct8, adst8>>::kAll,
      platform::Versions<add<8, 8, adst8, dct8>>::kAll, platform::Versions<add<8, 8, adst8, adst8>>::kAll},
     {platform::Versions<add<16, 16, dct16, dct16>>::kAll,
      platform::Versions<add<16, 16, dct16, adst16>>::kAll,
      platform::Versions<add<16, 16, adst16, dct16>>::kAll,
      platform::Versions<add<16, 16, adst16, adst16>>::kAll},
     {platform::Versions<add<32, 32, dct32, dct32>>::kAll}}};
// Of a block by cosine whose coefficients all stand in its first eight rows and columns.
constexpr std::array<Add, 4> kAddFew{kAdd[0][0], kAdd[1][0],
                                     platform::Versions<add<16, 8, dct16, dct16>>::kAll,
                                     platform::Versions<add<32, 8, dct32, dct32>>::kAll};

// One coefficient alone adds the same to all samples.
void addMean(std::uint8_t* to, std::ptrdiff_t stride, int value, int size) {
    const auto turn = [](int v) { return (v * c16 + 8192) >> 14; };
    const int shift = shiftOf(size);
    const Lanes sums = allLanes((turn(turn(value)) + (1 << (shift - 1))) >> shift);
    for (int y = 0; y < size; ++y, to += stride) {
        if (size == 4) addRow<4>(to, sums);
        for (int x = 0; x + 8 <= size; x += 8) addRow<8>(to + x, sums);
    }
}

std::uint8_t clipped(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

}  // namespace

void addResidual(platform::Processor processor, std::uint8_t* to, std::ptrdiff_t stride, Coefficients& block,
                 TransformSize size, TransformType type, int count) {
    std::int16_t* const values = block.values.data();
    if (count <= 1 && type == TransformType::Cosine) {
        addMean(to, stride, values[0], 4 << size);
        values[0] = 0;
        return;
    }
    // So many places of the plain scan lie in the first eight rows and columns.
    const bool isFew = type == TransformType::Cosine && count <= 34;
    const Add& versions = isFew ? kAddFew[size] : kAdd[size][static_cast<std::size_t>(type)];
    versions[static_cast<std::size_t>(processor)](to, stride, values);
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
