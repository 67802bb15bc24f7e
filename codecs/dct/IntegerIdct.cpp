/*
 * Computes the inverse 8 x 8 DCT in two passes, rows first, then columns, with 16-bit values in
 * between. The row pass multiplies by tables that already hold a scale for the row, which lets the
 * column pass make do with a few tangents and one cosine. The plain functions do this one value at
 * a time; with SSE2, row makes a whole row and transform all eight columns at once, in the same
 * steps. Store and Add run the same transform and clip its results to samples. A change to a
 * factor, a rounding or a saturating step must be made in both versions, or they no longer agree.
 */
#include "codecs/dct/IntegerIdct.h"

#include <algorithm>
#include <array>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace codecs {
namespace {

// round(2^14 * sqrt(2) * cos(k * pi / 16)) for k = 1..7, then scaled by sqrt(2) * cos(n * pi / 16) for
// n = 1..3: the column pass leaves these factors out.
struct RowFactors {
    // Each fits a signed 16-bit value, the largest being 31521, as the SSE2 multiplication needs
    // it.
    std::int16_t c1, c2, c3, c4, c5, c6, c7;
};
constexpr RowFactors kFactors[4] = {
    {22725, 21407, 19266, 16384, 12873, 8867, 4520},
    {31521, 29692, 26722, 22725, 17855, 12299, 6270},
    {29692, 27969, 25172, 21407, 16819, 11585, 5906},
    {26722, 25172, 22654, 19266, 15137, 10426, 5315},
};
// Rows n and 8 - n share a set, because cos(7 * pi / 16) is tan(pi / 16) * cos(pi / 16) and the
// column pass supplies the tangent. Row 4 takes set 0, as sqrt(2) * cos(pi / 4) is 1.
constexpr std::array<int, 8> kFactorsOfRow{0, 1, 2, 3, 0, 3, 2, 1};
// Row 0 carries the rounding of the column pass, the others correct a bias of the arithmetic.
constexpr std::array<int, 8> kRounding{65536, 3597, 2260, 1203, 0, 120, 512, 512};
// 65536 >> 11 is 32, half of 2^6: so row 0 brings each column the rounding for its final shift.
constexpr int kRowShift = 11;
// The two shifts remove 17 bits from factors scaled by 2^14, which leaves an eighth. A lone first
// coefficient of 64 gives (64 * 16384 + 65536) >> 11 = 544 in the row pass, and 544 >> 6 = 8.
constexpr int kColumnShift = 6;

constexpr int kTan1 = 13036;  // tan(n * pi / 16) * 2^16
constexpr int kTan2 = 27146;
// Too large for a signed 16-bit value, see tan3 in transform.
constexpr int kTan3 = 43790;
// Scaled by 2^15 because 2^16 would not fit 16 signed bits; the products are doubled afterwards.
constexpr int kCos4 = 23170;  // cos(pi / 4) * 2^15

using Sum = std::int64_t;  // no coefficients, however wrong, get beyond it

// Stops at the limits of 16 bits, as the saturating SSE2 instructions do.
template <typename T>
int saturate(T value) {
    return static_cast<int>(std::clamp<T>(value, -32768, 32767));
}

// Splits the row into an even half a and an odd half b. Outputs i and 7 - i are the sum and the
// difference of the same pair, so four of each are enough for eight values.
void rowPlain(std::int16_t* x, const RowFactors& c, Sum rounding) {
    const Sum a0 = rounding + c.c4 * x[0] + c.c2 * x[2] + c.c4 * x[4] + c.c6 * x[6];
    const Sum a1 = rounding + c.c4 * x[0] + c.c6 * x[2] - c.c4 * x[4] - c.c2 * x[6];
    const Sum a2 = rounding + c.c4 * x[0] - c.c6 * x[2] - c.c4 * x[4] + c.c2 * x[6];
    const Sum a3 = rounding + c.c4 * x[0] - c.c2 * x[2] + c.c4 * x[4] - c.c6 * x[6];
    // The zero makes the additions 64 bits wide; four products of 16-bit values can exceed an int.
    const Sum b0 = Sum{0} + c.c1 * x[1] + c.c3 * x[3] + c.c5 * x[5] + c.c7 * x[7];
    const Sum b1 = Sum{0} + c.c3 * x[1] - c.c7 * x[3] - c.c1 * x[5] - c.c5 * x[7];
    const Sum b2 = Sum{0} + c.c5 * x[1] - c.c1 * x[3] + c.c7 * x[5] + c.c3 * x[7];
    const Sum b3 = Sum{0} + c.c7 * x[1] - c.c5 * x[3] + c.c3 * x[5] - c.c1 * x[7];
    const Sum out[8] = {a0 + b0, a1 + b1, a2 + b2, a3 + b3, a3 - b3, a2 - b2, a1 - b1, a0 - b0};
    // Written only now, since every sum above reads the old values.
    for (int i = 0; i < 8; ++i) x[i] = static_cast<std::int16_t>(saturate(out[i] >> kRowShift));
}

// x is the top of a column and the rows are 8 apart: x[8] is from row 1, x[56] from row 7.
void columnPlain(std::int16_t* x) {
    // Keeps the upper 16 bits like _mm_mulhi_epi16. The largest product, 32768 * 43790, still fits
    // an int.
    const auto high = [](int value, int factor) { return (value * factor) >> 16; };
    const auto add = [](int a, int b) { return saturate(a + b); };
    const auto sub = [](int a, int b) { return saturate(a - b); };

    // Rows 1 and 7 share their factors, so a tangent is all that is missing to combine them; rows
    // 3 and 5 follow in the same way.
    const int tp1 = add(x[8], high(x[56], kTan1));
    const int tm1 = sub(high(x[8], kTan1), x[56]);
    const int tp3 = add(x[24], high(x[40], kTan3));
    const int tm3 = sub(high(x[24], kTan3), x[40]);
    const int t0 = add(tp1, tp3);
    const int t3 = sub(tm1, tm3);
    const int s = sub(tp1, tp3);
    const int d = add(tm1, tm3);
    const int t1 = 2 * high(add(s, d), kCos4);
    const int t2 = 2 * high(sub(s, d), kCos4);

    const int tp2 = add(x[16], high(x[48], kTan2));
    const int tm2 = sub(high(x[16], kTan2), x[48]);
    // Rows 0 and 4 come with equal scale and need no multiplication.
    const int e0 = add(x[0], x[32]);
    const int e1 = sub(x[0], x[32]);
    const int a0 = add(e0, tp2);
    const int a3 = sub(e0, tp2);
    const int a1 = add(e1, tm2);
    const int a2 = sub(e1, tm2);

    const int out[8] = {add(a0, t0), add(a1, t1), add(a2, t2), add(a3, t3),
                        sub(a3, t3), sub(a2, t2), sub(a1, t1), sub(a0, t0)};
    for (int i = 0; i < 8; ++i) x[8 * i] = static_cast<std::int16_t>(out[i] >> kColumnShift);
}

#ifdef __SSE2__

// The products of a row in the order in which pairs are multiplied and added: four sums at a time.
struct alignas(16) RowTable {
    // Each array holds four pairs of factors, one pair for each of the sums a0 to a3 or b0 to b3.
    // The alignment is what load requires.
    std::int16_t x02[8], x46[8], x13[8], x57[8];
};
constexpr RowTable tableOf(const RowFactors& c) {
    const auto minus = [](std::int16_t value) { return static_cast<std::int16_t>(-value); };
    return {{c.c4, c.c2, c.c4, c.c6, c.c4, minus(c.c6), c.c4, minus(c.c2)},
            {c.c4, c.c6, minus(c.c4), minus(c.c2), minus(c.c4), c.c2, c.c4, minus(c.c6)},
            {c.c1, c.c3, c.c3, minus(c.c7), c.c5, minus(c.c1), c.c7, minus(c.c5)},
            {c.c5, c.c7, minus(c.c1), minus(c.c5), c.c7, c.c3, c.c3, minus(c.c1)}};
}
constexpr RowTable kTables[4] = {tableOf(kFactors[0]), tableOf(kFactors[1]), tableOf(kFactors[2]),
                                 tableOf(kFactors[3])};

__m128i load(const std::int16_t* from) { return _mm_load_si128(reinterpret_cast<const __m128i*>(from)); }

template <int Row>
__m128i row(const std::int16_t* block) {
    const RowTable& table = kTables[kFactorsOfRow[Row]];
    // x0 x2 x1 x3 | x4 x6 x5 x7
    __m128i x = load(block + 8 * Row);
    // Brings x0 and x2 side by side in one 32-bit lane, likewise the other pairs, so that a pair
    // can be copied to all four lanes.
    x = _mm_shufflehi_epi16(_mm_shufflelo_epi16(x, _MM_SHUFFLE(3, 1, 2, 0)), _MM_SHUFFLE(3, 1, 2, 0));
    const __m128i x02 = _mm_shuffle_epi32(x, _MM_SHUFFLE(0, 0, 0, 0));
    const __m128i x13 = _mm_shuffle_epi32(x, _MM_SHUFFLE(1, 1, 1, 1));
    const __m128i x46 = _mm_shuffle_epi32(x, _MM_SHUFFLE(2, 2, 2, 2));
    const __m128i x57 = _mm_shuffle_epi32(x, _MM_SHUFFLE(3, 3, 3, 3));
    // madd multiplies a pair and adds the products: the second lane becomes c4 * x0 + c6 * x2, the
    // start of a1. With coefficients from -2048 to 2047 a sum stays below 169809 * 2048, about 3.5
    // * 10^8, far within 32 bits.
    __m128i even = _mm_add_epi32(_mm_madd_epi16(x02, load(table.x02)), _mm_madd_epi16(x46, load(table.x46)));
    even = _mm_add_epi32(even, _mm_set1_epi32(kRounding[Row]));
    const __m128i odd =
        _mm_add_epi32(_mm_madd_epi16(x13, load(table.x13)), _mm_madd_epi16(x57, load(table.x57)));
    const __m128i first = _mm_srai_epi32(_mm_add_epi32(even, odd), kRowShift);
    const __m128i last = _mm_srai_epi32(_mm_sub_epi32(even, odd), kRowShift);
    // The differences belong to outputs 7 down to 4, so their lanes are reversed first. The
    // packing saturates like saturate.
    return _mm_packs_epi32(first, _mm_shuffle_epi32(last, _MM_SHUFFLE(0, 1, 2, 3)));
}

template <bool TopHalf>
void transform(const std::int16_t* block, __m128i (&out)[8]) {
    const __m128i zero = _mm_setzero_si128();
    // Rows 1 and 2 cannot be skipped even if they are zero: 3597 >> 11 and 2260 >> 11 are both 1.
    const __m128i x0 = row<0>(block), x1 = row<1>(block), x2 = row<2>(block), x3 = row<3>(block);
    // What rounding adds to a row of zeros is less than one from row 3 on.
    const __m128i x4 = TopHalf ? zero : row<4>(block), x5 = TopHalf ? zero : row<5>(block);
    const __m128i x6 = TopHalf ? zero : row<6>(block), x7 = TopHalf ? zero : row<7>(block);

    const __m128i tan1 = _mm_set1_epi16(kTan1);
    const __m128i tan2 = _mm_set1_epi16(kTan2);
    // 43790 - 65536 is -21746. The product then lacks x * 65536 >> 16, which is x itself, so x is
    // added below. The result is smaller than x, so that plain addition cannot overflow.
    const __m128i tan3 =
        _mm_set1_epi16(static_cast<std::int16_t>(kTan3 - 65536));  // and the operand once more
    const __m128i cos4 = _mm_set1_epi16(kCos4);

    const __m128i tp1 = _mm_adds_epi16(x1, _mm_mulhi_epi16(x7, tan1));
    const __m128i tm1 = _mm_subs_epi16(_mm_mulhi_epi16(x1, tan1), x7);
    const __m128i tp3 = _mm_adds_epi16(x3, _mm_add_epi16(_mm_mulhi_epi16(x5, tan3), x5));
    const __m128i tm3 = _mm_subs_epi16(_mm_add_epi16(_mm_mulhi_epi16(x3, tan3), x3), x5);
    const __m128i t0 = _mm_adds_epi16(tp1, tp3);
    const __m128i t3 = _mm_subs_epi16(tm1, tm3);
    const __m128i s = _mm_subs_epi16(tp1, tp3);
    const __m128i d = _mm_adds_epi16(tm1, tm3);
    const __m128i t1 = _mm_slli_epi16(_mm_mulhi_epi16(_mm_adds_epi16(s, d), cos4), 1);
    const __m128i t2 = _mm_slli_epi16(_mm_mulhi_epi16(_mm_subs_epi16(s, d), cos4), 1);

    const __m128i tp2 = _mm_adds_epi16(x2, _mm_mulhi_epi16(x6, tan2));
    const __m128i tm2 = _mm_subs_epi16(_mm_mulhi_epi16(x2, tan2), x6);
    const __m128i e0 = _mm_adds_epi16(x0, x4);
    const __m128i e1 = _mm_subs_epi16(x0, x4);
    const __m128i a0 = _mm_adds_epi16(e0, tp2);
    const __m128i a3 = _mm_subs_epi16(e0, tp2);
    const __m128i a1 = _mm_adds_epi16(e1, tm2);
    const __m128i a2 = _mm_subs_epi16(e1, tm2);

    out[0] = _mm_srai_epi16(_mm_adds_epi16(a0, t0), kColumnShift);
    out[1] = _mm_srai_epi16(_mm_adds_epi16(a1, t1), kColumnShift);
    out[2] = _mm_srai_epi16(_mm_adds_epi16(a2, t2), kColumnShift);
    out[3] = _mm_srai_epi16(_mm_adds_epi16(a3, t3), kColumnShift);
    out[4] = _mm_srai_epi16(_mm_subs_epi16(a3, t3), kColumnShift);
    out[5] = _mm_srai_epi16(_mm_subs_epi16(a2, t2), kColumnShift);
    out[6] = _mm_srai_epi16(_mm_subs_epi16(a1, t1), kColumnShift);
    out[7] = _mm_srai_epi16(_mm_subs_epi16(a0, t0), kColumnShift);
}

#endif

}  // namespace

void Mpeg4IntegerIdctPlain(std::int16_t* block) {
    for (std::size_t row = 0; row < 8; ++row)
        rowPlain(block + 8 * row, kFactors[kFactorsOfRow[row]], kRounding[row]);
    for (int column = 0; column < 8; ++column) columnPlain(block + column);
}

#ifdef __SSE2__

void Mpeg4IntegerIdct(std::int16_t* block) {
    __m128i out[8];
    // The whole block is read before the first row is stored, so working in place is possible.
    transform<false>(block, out);
    for (int i = 0; i < 8; ++i) _mm_store_si128(reinterpret_cast<__m128i*>(block + 8 * i), out[i]);
}

void Mpeg4IntegerIdctStore(const std::int16_t* block, bool topHalf, std::uint8_t* to, std::ptrdiff_t pitch) {
    __m128i out[8];
    if (topHalf)
        transform<true>(block, out);
    else
        transform<false>(block, out);
    for (int i = 0; i < 8; i += 2, to += 2 * pitch) {
        // Packs two rows into one register and clips them: -5 becomes 0, 300 becomes 255. The
        // lower half is the first row.
        const __m128i rows = _mm_packus_epi16(out[i], out[i + 1]);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), rows);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to + pitch), _mm_unpackhi_epi64(rows, rows));
    }
}

void Mpeg4IntegerIdctAdd(const std::int16_t* block, bool topHalf, std::uint8_t* to, std::ptrdiff_t pitch) {
    __m128i out[8];
    if (topHalf)
        transform<true>(block, out);
    else
        transform<false>(block, out);
    const __m128i zero = _mm_setzero_si128();
    for (int i = 0; i < 8; ++i, to += pitch) {
        // Widened to 16 bits because the values to add can be negative; the packing clips
        // afterwards, so 250 + 20 ends at 255.
        const __m128i before = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(to)), zero);
        const __m128i sum = _mm_adds_epi16(before, out[i]);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), _mm_packus_epi16(sum, sum));
    }
}

#else

void Mpeg4IntegerIdct(std::int16_t* block) { Mpeg4IntegerIdctPlain(block); }

void Mpeg4IntegerIdctStore(const std::int16_t* block, bool, std::uint8_t* to, std::ptrdiff_t pitch) {
    // Adding to zeros and clipping is the same as storing.
    for (int i = 0; i < 8; ++i) std::memset(to + i * pitch, 0, 8);
    Mpeg4IntegerIdctAdd(block, false, to, pitch);
}

void Mpeg4IntegerIdctAdd(const std::int16_t* block, bool, std::uint8_t* to, std::ptrdiff_t pitch) {
    // The plain transform works in place, but the caller's block has to stay as it is.
    std::int16_t copy[64];
    std::memcpy(copy, block, sizeof copy);
    Mpeg4IntegerIdctPlain(copy);
    for (int i = 0; i < 64; ++i) {
        std::uint8_t& sample = to[i / 8 * pitch + i % 8];
        sample = static_cast<std::uint8_t>(std::clamp(sample + copy[i], 0, 255));
    }
}

#endif

}  // namespace codecs
