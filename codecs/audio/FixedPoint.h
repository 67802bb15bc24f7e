#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

// The operators in which ITU-T and 3GPP define their speech codecs, with their names and results (ITU-T
// G.191). Decoders that compute with them, in the same order, give the same samples as every other one.
// Results stay within their type: what would go beyond ends at its bounds.
//
// They keep no state. Where a filter must know whether anything went beyond the bounds, it passes a flag of
// its own, which is set then and never cleared.
namespace codecs::fixed {

using Word16 = std::int16_t;
using Word32 = std::int32_t;

constexpr Word16 saturate(std::int64_t value, bool* overflow = nullptr) {
    const auto kept = static_cast<Word16>(std::clamp<std::int64_t>(value, INT16_MIN, INT16_MAX));
    if (overflow && kept != value) *overflow = true;
    return kept;
}
constexpr Word32 L_saturate(std::int64_t value, bool* overflow = nullptr) {
    const auto kept = static_cast<Word32>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
    if (overflow && kept != value) *overflow = true;
    return kept;
}

constexpr Word16 add(Word16 a, Word16 b) { return saturate(a + b); }
constexpr Word16 sub(Word16 a, Word16 b) { return saturate(a - b); }
constexpr Word16 negate(Word16 a) { return saturate(-a); }
constexpr Word16 abs_s(Word16 a) { return saturate(a < 0 ? -a : a); }

constexpr Word16 extract_h(Word32 x) { return static_cast<Word16>(x >> 16); }
constexpr Word16 extract_l(Word32 x) { return static_cast<Word16>(x); }
constexpr Word32 L_deposit_h(Word16 a) { return Word32{a} << 16; }
constexpr Word32 L_deposit_l(Word16 a) { return a; }

// Shifts by a negative number go the other way. _r rounds.
constexpr Word16 shr(Word16 a, int n);
constexpr Word16 shl(Word16 a, int n) {
    return n < 0 ? shr(a, std::min(-n, 16)) : saturate(Word32{a} << std::min(n, 16));
}
constexpr Word16 shr(Word16 a, int n) {
    return n < 0 ? shl(a, std::min(-n, 16)) : static_cast<Word16>(a >> std::min(n, 15));
}
constexpr Word16 shr_r(Word16 a, int n) {
    if (n > 15) return 0;
    return static_cast<Word16>(shr(a, n) + (n > 0 ? a >> (n - 1) & 1 : 0));
}
constexpr Word32 L_shr(Word32 x, int n);
constexpr Word32 L_shl(Word32 x, int n, bool* overflow = nullptr) {
    return n < 0 ? L_shr(x, std::min(-n, 32)) : L_saturate(std::int64_t{x} << std::min(n, 32), overflow);
}
constexpr Word32 L_shr(Word32 x, int n) { return n < 0 ? L_shl(x, std::min(-n, 32)) : x >> std::min(n, 31); }
constexpr Word32 L_shr_r(Word32 x, int n) {
    if (n > 31) return 0;
    return L_shr(x, n) + (n > 0 ? x >> (n - 1) & 1 : 0);
}

// Products of fractions: 32768 stands for 1.
constexpr Word16 mult(Word16 a, Word16 b) { return saturate(a * b >> 15); }
constexpr Word16 mult_r(Word16 a, Word16 b) { return saturate((a * b + 0x4000) >> 15); }
constexpr Word32 L_mult(Word16 a, Word16 b, bool* overflow = nullptr) {
    const Word32 half = a * b;
    return half == 0x40000000 ? L_saturate(INT64_MAX, overflow) : half * 2;  // only -1 * -1 is too much
}

// Filters spend their time here, and hardly ever reach the bounds: a branch costs less than a clamp.
constexpr Word32 L_add(Word32 x, Word32 y, bool* overflow = nullptr) {
    Word32 sum = 0;
    return __builtin_add_overflow(x, y, &sum) ? L_saturate(std::int64_t{x} + y, overflow) : sum;
}
constexpr Word32 L_sub(Word32 x, Word32 y, bool* overflow = nullptr) {
    Word32 difference = 0;
    return __builtin_sub_overflow(x, y, &difference) ? L_saturate(std::int64_t{x} - y, overflow) : difference;
}
constexpr Word32 L_negate(Word32 x) { return L_sub(0, x); }
constexpr Word32 L_abs(Word32 x) { return x < 0 ? L_negate(x) : x; }
constexpr Word32 L_mac(Word32 sum, Word16 a, Word16 b, bool* overflow = nullptr) {
    return L_add(sum, L_mult(a, b, overflow), overflow);
}
constexpr Word32 L_msu(Word32 sum, Word16 a, Word16 b, bool* overflow = nullptr) {
    return L_sub(sum, L_mult(a, b, overflow), overflow);
}
constexpr Word16 round(Word32 x, bool* overflow = nullptr) { return extract_h(L_add(x, 0x8000, overflow)); }

// How far a value can be shifted left without a change of its sign; 0 for 0.
constexpr Word16 norm_l(Word32 x) {
    if (x == 0) return 0;
    return static_cast<Word16>(std::countl_zero(static_cast<std::uint32_t>(x < 0 ? ~x : x)) - 1);
}
constexpr Word16 norm_s(Word16 a) { return a == 0 ? Word16{0} : static_cast<Word16>(norm_l(a) - 16); }

// a / b as a fraction, for 0 <= a <= b and b > 0. Anything else is reported on the standard output and gives
// 32767.
Word16 div_s(Word16 a, Word16 b);

// 32 bits in two halves, of which the lower one has 15: all that a multiplication by 16 bits needs.
struct Halves {
    Word16 hi;
    Word16 lo;
};
constexpr Halves L_Extract(Word32 x) {
    const Word16 hi = extract_h(x);
    return {hi, extract_l(L_msu(L_shr(x, 1), hi, 16384))};
}
constexpr Word32 L_Comp(Halves x) { return L_mac(L_deposit_h(x.hi), x.lo, 1); }
constexpr Word32 Mpy_32_16(Halves x, Word16 n) { return L_mac(L_mult(x.hi, n), mult(x.lo, n), 1); }

}  // namespace codecs::fixed
