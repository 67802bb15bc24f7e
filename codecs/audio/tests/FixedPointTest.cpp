/*
 * Pins down saturating 16 and 32 bit arithmetic at the edges of its ranges. What can be known
 * while compiling stands in static_asserts, which also refuse undefined behaviour such as a signed
 * overflow on the way to the result. What needs a running program, the overflow flag and the
 * messages of div_s, is left to the two tests.
 */
#include "codecs/audio/FixedPoint.h"

#include <gtest/gtest.h>

namespace {

using namespace codecs::fixed;

constexpr Word16 kLow = INT16_MIN;
constexpr Word32 kLowest = INT32_MIN;

static_assert(add(32767, 1) == 32767 && sub(kLow, 1) == kLow);
static_assert(abs_s(kLow) == 32767 && negate(kLow) == 32767);
static_assert(L_abs(kLowest) == INT32_MAX && L_abs(-5) == 5);
// The square of -32768 shifted by 15 is 32768, one too many. mult rounds down, so -1 / 32768
// becomes -1, while mult_r first adds a half: (-1 + 16384) >> 15 is 0.
static_assert(mult(kLow, kLow) == 32767 && mult(-1, 1) == -1 && mult_r(-1, 1) == 0);
static_assert(L_mult(kLow, kLow) == INT32_MAX && L_mult(-3, 5) == -30);

// Zero stays zero at any distance, and -1 still fits when shifted by 15. A negative distance
// shifts the other way, so shr(3, -2) is 3 << 2 = 12.
static_assert(shl(0, 20) == 0 && shl(1, 16) == 32767 && shl(-1, 15) == kLow && shl(-1, 16) == kLow);
static_assert(shr(-5, 20) == -1 && shr(5, 15) == 0 && shr(3, -2) == 12 && shl(12, -2) == 3);
static_assert(shr(-5, -40) == kLow && shl(-5, -40) == -1);
// The last bit shifted out is added: 3 >> 1 is 1 and the lost bit makes it 2, -3 >> 1 is -2 and
// becomes -1.
static_assert(shr_r(3, 1) == 2 && shr_r(-3, 1) == -1 && shr_r(-1, 16) == 0);
static_assert(L_shl(0x40000000, 1) == INT32_MAX && L_shl(kLowest, 40) == kLowest && L_shl(0, 40) == 0);
static_assert(L_shr(-1, 40) == -1 && L_shr(1, -31) == INT32_MAX && L_shl(-8, -2) == -2);
static_assert(L_shr_r(6, 2) == 2 && L_shr_r(kLowest, 31) == -1 && L_shr_r(-1, 32) == 0);

// Half of the lower word's range is added and the upper word kept: 0x00018000 + 0x8000 is
// 0x00020000, hence 2, while 0x00017FFF ends at 0x0001FFFF, hence 1.
static_assert(round(0x7FFF8000) == 32767 && round(0x00018000) == 2 && round(0x00017FFF) == 1);
static_assert(norm_l(0x00010000) == 14 && norm_l(0) == 0 && norm_l(-1) == 31 && norm_l(kLowest) == 0);
static_assert(norm_s(1) == 14 && norm_s(0) == 0 && norm_s(-1) == 15 && norm_s(kLow) == 0);

static_assert(L_Comp(L_Extract(0x12345678)) == 0x12345678 && L_Comp(L_Extract(-77778)) == -77778);
// A half in Q31 times a half in Q15 is a quarter in Q31.
static_assert(Mpy_32_16(L_Extract(0x40000000), 16384) == 0x20000000);

TEST(FixedPoint, TellsWhatWentBeyondTheBounds) {
    bool overflow = false;
    // These four stop just inside the bounds. The sum, for one, ends at INT32_MIN + 2, the shift
    // at 0x7FFFFFFE, and the rounding reaches exactly 0x7FFFFFFF before the lower word is dropped.
    L_mult(kLow, 32767, &overflow);
    L_mac(kLowest, 1, 1, &overflow);
    L_shl(0x3FFFFFFF, 1, &overflow);
    round(0x7FFF7FFF, &overflow);
    EXPECT_FALSE(overflow);

    const auto overflows = [](auto operation) {
        bool flag = false;
        operation(&flag);
        return flag;
    };
    EXPECT_TRUE(overflows([](bool* flag) { L_mult(kLow, kLow, flag); }));
    EXPECT_TRUE(overflows([](bool* flag) { L_mac(-5, kLow, kLow, flag); }));  // though the sum would fit
    EXPECT_TRUE(overflows([](bool* flag) { L_msu(kLowest, 1, 1, flag); }));
    EXPECT_TRUE(overflows([](bool* flag) { L_shl(0x40000000, 1, flag); }));
    EXPECT_TRUE(overflows([](bool* flag) { round(0x7FFF8000, flag); }));
}

TEST(FixedPoint, ADivisionThatMakesNoSenseIsReportedAndGoesOn) {
    // The quotient is in Q15 and cut, not rounded: 16384 * 32768 / 32767 is a little over 16384.5.
    // Equal operands would give 32768 and are held at 32767.
    EXPECT_EQ(div_s(16384, 32767), 16384);
    EXPECT_EQ(div_s(5, 5), 32767);
    EXPECT_EQ(div_s(0, 5), 0);
    testing::internal::CaptureStdout();
    EXPECT_EQ(div_s(1, 0), 32767);
    EXPECT_EQ(div_s(-1, 3), 32767);
    EXPECT_EQ(div_s(0, 0), 32767);
    // A negative numerator, or one above the denominator, is reported with both values. 0 / 0 is
    // neither, and has a message of its own.
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Division Error var1=1  var2=0\nDivision Error var1=-1  var2=3\nDivision by 0, Fatal error \n");
}

}  // namespace
