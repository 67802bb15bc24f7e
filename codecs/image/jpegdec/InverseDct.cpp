/*
 * Turns a block of 64 coefficients into 8 x 8 samples by one of four transforms. The constructor
 * prepares the factors for the chosen mode, the caller multiplies the levels by them and adds
 * dcBias, and store() then picks the transform of the same mode. The three transforms written out
 * here work on the columns first, into a buffer, and on its rows afterwards. Factors and transform
 * belong together: a block scaled for one mode comes out wrong in another.
 */
#include "codecs/image/jpegdec/InverseDct.h"

#include <algorithm>

#include "codecs/dct/IntegerIdct.h"
#include "codecs/image/jpegdec/JpegDecoder.h"

namespace codecs {
namespace {

// Undoes the level shift and limits the result, so that -200 gives 0 and 10 gives 138.
std::uint8_t sample(int value) { return static_cast<std::uint8_t>(std::clamp(value + 128, 0, 255)); }

// The transform of Loeffler, Ligtenberg and Moschytz for one row or column, with constants of 13 bits.
template <typename Load, typename Store>
void accurate(Load x, Store store) {
    // The factors below are multiplied by 8192, so what is merely added, as x(0) and x(4) are, has
    // to be shifted up to the same scale. Each pass therefore leaves its output 13 bits too large,
    // for the caller to shift down.
    constexpr int kBits = 13;
    const std::int64_t z1 = (x(2) + x(6)) * 4433;
    const std::int64_t even2 = z1 - x(6) * 15137;
    const std::int64_t even3 = z1 + x(2) * 6270;
    const std::int64_t even0 = (x(0) + x(4)) << kBits;
    const std::int64_t even1 = (x(0) - x(4)) << kBits;
    const std::int64_t a0 = even0 + even3, a3 = even0 - even3, a1 = even1 + even2, a2 = even1 - even2;

    // The odd half. Each of the products p1 to p4 serves two of the sums b0 to b3, and z5 is part
    // of both p3 and p4.
    const std::int64_t z5 = (x(7) + x(3) + x(5) + x(1)) * 9633;
    const std::int64_t p1 = (x(7) + x(1)) * -7373;
    const std::int64_t p2 = (x(5) + x(3)) * -20995;
    const std::int64_t p3 = (x(7) + x(3)) * -16069 + z5;
    const std::int64_t p4 = (x(5) + x(1)) * -3196 + z5;
    const std::int64_t b3 = x(7) * 2446 + p1 + p3;
    const std::int64_t b2 = x(5) * 16819 + p2 + p4;
    const std::int64_t b1 = x(3) * 25172 + p2 + p3;
    const std::int64_t b0 = x(1) * 12299 + p1 + p4;

    // Outputs i and 7 - i are the sum and the difference of the same pair.
    const std::int64_t out[8] = {a0 + b0, a1 + b1, a2 + b2, a3 + b3, a3 - b3, a2 - b2, a1 - b1, a0 - b0};
    for (int i = 0; i < 8; ++i) store(i, out[i]);
}

void accurateStore(const std::int16_t* block, std::uint8_t* to, std::ptrdiff_t pitch) {
    // The first pass keeps 2 of the 13 bits for precision; the last one removes 13 + 2, and 3 more
    // for the division by 8. A block with nothing but 80 in block[0] gives 320 in column 0 of
    // work, then 10, and 138 as sample.
    constexpr int kFirstShift = 11, kLastShift = 18;
    const auto rounded = [](std::int64_t value, int shift) {
        // Half of the divisor is added first, since the shift alone would round down.
        return (value + (std::int64_t{1} << (shift - 1))) >> shift;
    };
    std::int64_t work[kBlockSize];
    for (int column = 0; column < 8; ++column) {
        accurate([&](int i) { return std::int64_t{block[8 * i + column]}; },
                 [&](int i, std::int64_t value) { work[8 * i + column] = rounded(value, kFirstShift); });
    }
    for (int row = 0; row < 8; ++row, to += pitch) {
        accurate(
            [&](int i) { return work[8 * row + i]; },
            [&](int i, std::int64_t value) { to[i] = sample(static_cast<int>(rounded(value, kLastShift))); });
    }
}

// The transform of Arai, Agui and Nakajima, whose scale factors are in the coefficients already.
template <typename T, typename Load, typename Multiply, typename Store>
void scaled(Load x, Multiply multiply, Store store) {
    // The even half. It needs a single multiplication, as the other factors were moved into the
    // coefficients before.
    const T sum04 = x(0) + x(4), difference04 = x(0) - x(4);
    const T sum26 = x(2) + x(6);
    const T difference26 = multiply(x(2) - x(6), 1.414213562) - sum26;
    const T a0 = sum04 + sum26, a3 = sum04 - sum26;
    const T a1 = difference04 + difference26, a2 = difference04 - difference26;

    const T z13 = x(5) + x(3), z10 = x(5) - x(3), z11 = x(1) + x(7), z12 = x(1) - x(7);
    const T b7 = z11 + z13;
    const T b11 = multiply(z11 - z13, 1.414213562);
    const T z5 = multiply(z10 + z12, 1.847759065);
    // b6, b5 and b4 each build on the one before, so their order is fixed.
    const T b6 = z5 - multiply(z10, 2.613125930) - b7;
    const T b5 = b11 - b6;
    const T b4 = multiply(z12, 1.082392200) - z5 + b5;

    store(0, a0 + b7), store(7, a0 - b7);
    store(1, a1 + b6), store(6, a1 - b6);
    store(2, a2 + b5), store(5, a2 - b5);
    // Here the sum belongs to output 4 and the difference to output 3, the other way round than in
    // the pairs above.
    store(4, a3 + b4), store(3, a3 - b4);
}

void fastStore(const std::int16_t* block, std::uint8_t* to, std::ptrdiff_t pitch) {
    // Factors are rounded to 8 bits behind the point, so 1.414213562 becomes 362. The product is
    // rounded down, which costs some precision for speed.
    const auto multiply = [](std::int64_t value, double factor) {
        return (value * static_cast<int>(factor * 256 + 0.5)) >> 8;
    };
    std::int64_t work[kBlockSize];
    for (int column = 0; column < 8; ++column) {
        scaled<std::int64_t>([&](int i) { return std::int64_t{block[8 * i + column]}; }, multiply,
                             [&](int i, std::int64_t value) { work[8 * i + column] = value; });
    }
    for (int row = 0; row < 8; ++row, to += pitch) {
        // The transform itself doesn't scale down, so the shift by 5 takes off what both passes
        // and the prepared factors have left in the values.
        scaled<std::int64_t>(
            [&](int i) { return work[8 * row + i]; }, multiply,
            [&](int i, std::int64_t value) { to[i] = sample(static_cast<int>(value >> 5)); });
    }
}

void floatStore(const std::int16_t* block, const std::array<float, kBlockSize>& factors, std::uint8_t* to,
                std::ptrdiff_t pitch) {
    const auto multiply = [](float value, double factor) { return value * static_cast<float>(factor); };
    float work[kBlockSize];
    for (int column = 0; column < 8; ++column) {
        // In this mode the block still holds bare levels, because the public factors are 1. The
        // quantisation is undone here, in floating point and without rounding.
        const auto load = [&](int i) {
            const auto place = static_cast<std::size_t>(8 * i + column);
            return static_cast<float>(block[place]) * factors[place];
        };
        scaled<float>(load, multiply, [&](int i, float value) { work[8 * i + column] = value; });
    }
    for (int row = 0; row < 8; ++row, to += pitch) {
        scaled<float>([&](int i) { return work[8 * row + i]; }, multiply,
                      [&](int i, float value) {
                          // 128 for the level shift and 0.5 for rounding, as the cast cuts off:
                          // 9.7 becomes 138.2 and then 138. The limits must come before the cast,
                          // which is undefined for a float outside the range of the type.
                          to[i] = static_cast<std::uint8_t>(std::clamp(value + 128.5F, 0.0F, 255.0F));
                      });
    }
}

}  // namespace

// The factors start as the plain quantisation table, and the default and the accurate mode leave
// them so. The default mode puts the level shift into the first coefficient, times 8 because the
// transform divides by 8.
InverseDct::InverseDct(int mode, const QuantisationTable& table) : factors(table), mode_(mode) {
    // The level shift, which the others add to the samples.
    if (mode == JpegIdct::JPEG_IDCT_QZ_DEFAULT) dcBias = 128 * 8;
    // Quantiser and transform scale become one integer. Adding 2048, half of 4096, rounds to the
    // nearest: a product of 6144 gives 2, one of 6143 gives 1.
    if (mode == JpegIdct::Fast) {
        for (std::size_t i = 0; i < kBlockSize; ++i)
            factors[i] = static_cast<std::uint16_t>((table[i] * kAanScales[i] + 2048) >> 12);
    }
    if (mode == JpegIdct::Float) {
        // With factors of 1 the caller's multiplication changes nothing, and floats_ holds the
        // quantiser, the scales of row and column, and the division by 8.
        factors.fill(1);
        for (std::size_t i = 0; i < kBlockSize; ++i)
            floats_[i] = static_cast<float>(table[i] * kAanFactors[i / 8] * kAanFactors[i % 8] * 0.125);
    }
}

// The block must have been multiplied by factors and raised by dcBias before. The hint topHalf
// reaches just the default transform; the others go through all eight rows anyway.
void InverseDct::store(const std::int16_t* block, bool topHalf, std::uint8_t* to,
                       std::ptrdiff_t pitch) const {
    switch (mode_) {
        case JpegIdct::Accurate:
            return accurateStore(block, to, pitch);
        case JpegIdct::Fast:
            return fastStore(block, to, pitch);
        case JpegIdct::Float:
            return floatStore(block, floats_, to, pitch);
        // Takes mode 0, which a default-constructed instance has too. No 128 is added here, since
        // dcBias has brought it in.
        default:
            return Mpeg4IntegerIdctStore(block, topHalf, to, pitch);
    }
}

}  // namespace codecs
