#include "codecs/image/jpegenc/ForwardDct.h"

#include <bit>
#include <cstdlib>
#include <cstring>

#include "codecs/Lanes.h"

namespace codecs {
namespace {

using Matrix = std::array<std::uint8_t, kBlockSize>;

// Annex K of the standard, for quality 50.
constexpr Matrix kLuma{16, 11, 10, 16, 24,  40,  51,  61,  12, 12, 14, 19, 26,  58,  60,  55,
                       14, 13, 16, 24, 40,  57,  69,  56,  14, 17, 22, 29, 51,  87,  80,  62,
                       18, 22, 37, 56, 68,  109, 103, 77,  24, 35, 55, 64, 81,  104, 113, 92,
                       49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};
constexpr Matrix kChroma{17, 18, 24, 47, 99, 99, 99, 99, 18, 21, 26, 66, 99, 99, 99, 99,
                         24, 26, 56, 99, 99, 99, 99, 99, 47, 66, 99, 99, 99, 99, 99, 99,
                         99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99,
                         99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99, 99};
// The intra matrix that MPEG-1 begins with.
constexpr Matrix kMpegIntra{8,  16, 19, 22, 26, 27, 29, 34, 16, 16, 22, 24, 27, 29, 34, 37,
                            19, 22, 26, 27, 29, 34, 34, 38, 22, 22, 26, 27, 29, 34, 37, 40,
                            22, 26, 27, 29, 32, 35, 40, 48, 26, 27, 29, 32, 35, 40, 48, 58,
                            26, 27, 29, 34, 38, 46, 56, 69, 27, 29, 35, 38, 46, 56, 69, 83};

// Size 11 has no code, except for the difference of the first levels.
constexpr int kLargestLevel = 1023;

Matrix matrixOf(const Matrix& base, bool isMpegScale, int quality) {
    const int percent = quality < 50 ? 5000 / quality : 200 - 2 * quality;
    Matrix out{};
    for (std::size_t i = 0; i < kBlockSize; ++i) {
        const int value = isMpegScale ? (quality * base[i]) >> 3 : (percent * base[i] + 50) / 100;
        out[i] = static_cast<std::uint8_t>(std::clamp(value, 1, 255));
    }
    if (isMpegScale) out[0] = base[0];
    return out;
}

// Loeffler, Ligtenberg and Moschytz, with constants of 13 bits; the results are scaled by 8. All columns are
// worked on side by side.
template <bool First>
void accuratePass(Lanes (&rows)[8]) {
    using Columns __attribute__((vector_size(32))) = std::int32_t;
    constexpr int kBits = 13, kExtra = 2;
    constexpr int kShift = First ? kBits - kExtra : kBits + kExtra;
    Columns x[8];
    for (int i = 0; i < 8; ++i) x[i] = __builtin_convertvector(rows[i], Columns);
    const auto store = [&](int i, const Columns& value, int shift) {
        rows[i] = __builtin_convertvector((value + (1 << (shift - 1))) >> shift, Lanes);
    };
    const Columns s0 = x[0] + x[7], s1 = x[1] + x[6], s2 = x[2] + x[5], s3 = x[3] + x[4];
    const Columns d0 = x[0] - x[7], d1 = x[1] - x[6], d2 = x[2] - x[5], d3 = x[3] - x[4];

    const Columns e0 = s0 + s3, e3 = s0 - s3, e1 = s1 + s2, e2 = s1 - s2;
    if constexpr (First) {
        rows[0] = __builtin_convertvector((e0 + e1) << kExtra, Lanes);
        rows[4] = __builtin_convertvector((e0 - e1) << kExtra, Lanes);
    } else {
        store(0, e0 + e1, kExtra);
        store(4, e0 - e1, kExtra);
    }
    const Columns z = (e2 + e3) * 4433;
    store(2, z + e3 * 6270, kShift);
    store(6, z - e2 * 15137, kShift);

    const Columns z5 = (d3 + d1 + d2 + d0) * 9633;
    const Columns z1 = (d3 + d0) * -7373;
    const Columns z2 = (d2 + d1) * -20995;
    const Columns z3 = (d3 + d1) * -16069 + z5;
    const Columns z4 = (d2 + d0) * -3196 + z5;
    store(7, d3 * 2446 + z1 + z3, kShift);
    store(5, d2 * 16819 + z2 + z4, kShift);
    store(3, d1 * 25172 + z2 + z3, kShift);
    store(1, d0 * 12299 + z1 + z4, kShift);
}

// Arai, Agui and Nakajima; the results are scaled by 8 and by the factors of their row and column.
template <typename T, typename Multiply>
void scaledPass(T* d, int step, Multiply multiply) {
    const auto x = [&](int i) { return d[i * step]; };
    const auto store = [&](int i, auto value) { d[i * step] = static_cast<T>(value); };
    const auto s0 = x(0) + x(7), s1 = x(1) + x(6), s2 = x(2) + x(5), s3 = x(3) + x(4);
    const auto d0 = x(0) - x(7), d1 = x(1) - x(6), d2 = x(2) - x(5), d3 = x(3) - x(4);

    const auto e0 = s0 + s3, e3 = s0 - s3, e1 = s1 + s2, e2 = s1 - s2;
    const auto z1 = multiply(e2 + e3, 0.707106781);
    store(0, e0 + e1), store(4, e0 - e1);
    store(2, e3 + z1), store(6, e3 - z1);

    const auto o0 = d3 + d2, o1 = d2 + d1, o2 = d1 + d0;
    const auto z5 = multiply(o0 - o2, 0.382683433);
    const auto z2 = multiply(o0, 0.541196100) + z5;
    const auto z4 = multiply(o2, 1.306562965) + z5;
    const auto z3 = multiply(o1, 0.707106781);
    store(5, d0 - z3 + z2), store(3, d0 - z3 - z2);
    store(1, d0 + z3 + z4), store(7, d0 + z3 - z4);
}

void accurateDct(SampleBlock& block) {
    Lanes rows[8];
    std::memcpy(rows, block.data(), sizeof rows);
    transpose(rows);
    accuratePass<true>(rows);
    transpose(rows);
    accuratePass<false>(rows);
    std::memcpy(block.data(), rows, sizeof rows);
}

template <typename T, typename Multiply>
void scaledDct(T* block, Multiply multiply) {
    for (int i = 0; i < 8; ++i) scaledPass(block + 8 * i, 1, multiply);
    for (int i = 0; i < 8; ++i) scaledPass(block + i, 8, multiply);
}

// By row and by which of its levels are not zero: a bit for the place of each in the order of the file.
constexpr auto kPlaces = [] {
    std::array<std::array<std::uint64_t, 256>, 8> places{};
    for (std::size_t place = 0; place < kBlockSize; ++place) {
        const std::size_t raster = kRasterOfZigzag[place];
        for (std::size_t bits = 0; bits < 256; ++bits)
            places[raster / 8][bits] |= std::uint64_t{bits >> raster % 8 & 1} << place;
    }
    return places;
}();

void finish(const SampleBlock& levels, CodedBlock& out) {
    out.used = 0;
    for (std::size_t row = 0; row < 8; ++row) {
        const Lanes all =
            clampLanes(loadLanes(&levels[8 * row]), allLanes(-kLargestLevel), allLanes(kLargestLevel));
        storeLanes(all, &out.levels[8 * row]);
        out.used |= kPlaces[row][bitsOf(all != 0)];
    }
    out.levels[0] = levels[0];
}

}  // namespace

void ForwardDct::Divisors::set(std::size_t place, std::uint32_t divisor) {
    reciprocals[place] = 1;
    corrections[place] = shifts[place] = 0;
    if (divisor == 1) return;
    std::uint32_t shift = 15 + static_cast<std::uint32_t>(std::bit_width(divisor));
    std::uint32_t reciprocal = static_cast<std::uint32_t>((std::uint64_t{1} << shift) / divisor);
    const std::uint32_t remainder = static_cast<std::uint32_t>((std::uint64_t{1} << shift) % divisor);
    std::uint32_t correction = divisor / 2;
    if (remainder == 0) {  // a power of two
        reciprocal >>= 1;
        --shift;
    } else if (remainder <= divisor / 2) {
        ++correction;
    } else {
        ++reciprocal;
    }
    reciprocals[place] = reciprocal;
    corrections[place] = correction;
    shifts[place] = shift;
}

ForwardDct::ForwardDct(int dctMode, int qualityMode, int quality, platform::Processor processor)
    : transform_(platform::versionFor<transformBlock>(processor)),
      mode_(dctMode),
      isMpegScale_(qualityMode == 0) {
    for (std::size_t table = 0; table < 2; ++table) {
        const Matrix steps = matrixOf(isMpegScale_ ? kMpegIntra
                                      : table      ? kChroma
                                                   : kLuma,
                                      isMpegScale_, quality);
        for (std::size_t i = 0; i < kBlockSize; ++i) {
            const std::uint32_t step = steps[i];
            const std::uint32_t scaled = kAanScales[i] * step;
            coded_[table][i] = steps[kRasterOfZigzag[i]];
            if (isMpegScale_) {
                multipliers_[table][i] = static_cast<std::int32_t>(
                    mode_ == 2 ? (std::uint64_t{1} << 35) / (std::uint64_t{scaled} * 8)
                               : (1U << 21) / (8 * step));
            } else if (mode_ == 0) {
                multipliers_[table][i] = static_cast<std::int32_t>(65536 / (8 * step));
            } else if (mode_ == 3) {
                floats_[table][i] =
                    static_cast<float>(1 / (step * kAanFactors[i / 8] * kAanFactors[i % 8] * 8));
            } else {
                divisors_[table].set(i, mode_ == 1 ? 8 * step : (scaled + 1024) >> 11);
            }
        }
    }
}

void ForwardDct::quantiseExactly(const SampleBlock& in, const Divisors& by, SampleBlock& out) const {
    for (std::size_t i = 0; i < kBlockSize; ++i) {
        const auto size = static_cast<std::uint32_t>(std::abs(in[i]));
        const auto level =
            static_cast<std::int32_t>(((size + by.corrections[i]) * by.reciprocals[i]) >> by.shifts[i]);
        out[i] = static_cast<std::int16_t>(in[i] < 0 ? -level : level);
    }
}

// Rounds down more than up, but for the first level, which always has the same step.
void ForwardDct::quantiseByMpegScale(const SampleBlock& in, SampleBlock& out) const {
    constexpr std::int64_t kRounding = 96 << 13;
    for (std::size_t i = 1; i < kBlockSize; ++i) {
        const std::int64_t scaled = std::int64_t{in[i]} * multipliers_[0][i];
        const auto level = static_cast<std::int32_t>((std::abs(scaled) + kRounding) >> 21);
        out[i] =
            static_cast<std::int16_t>(std::clamp(scaled < 0 ? -level : level, -kLargestLevel, kLargestLevel));
    }
    out[0] = static_cast<std::int16_t>((in[0] + 32) / 64);
}

void ForwardDct::transformBlock(const ForwardDct& dct, const SampleBlock& samples, int table,
                                CodedBlock& to) {
    const auto which = static_cast<std::size_t>(table);
    SampleBlock block = samples;
    SampleBlock levels;
    if (dct.mode_ == 3) {
        std::array<float, kBlockSize> exact;
        std::copy(samples.begin(), samples.end(), exact.begin());
        scaledDct(exact.data(),
                  [](float value, double factor) { return value * static_cast<float>(factor); });
        for (std::size_t i = 0; i < kBlockSize; ++i)
            levels[i] = static_cast<std::int16_t>(
                static_cast<int>(exact[i] * dct.floats_[which][i] + 16384.5F) - 16384);
        return finish(levels, to);
    }
    if (dct.mode_ == 2) {
        scaledDct(block.data(), [](int value, double factor) {
            return (value * static_cast<int>(factor * 256 + 0.5)) >> 8;
        });
    } else {
        accurateDct(block);
    }
    if (dct.isMpegScale_) {
        dct.quantiseByMpegScale(block, levels);
    } else if (dct.mode_ == 0) {
        for (std::size_t i = 0; i < kBlockSize; ++i)
            levels[i] = static_cast<std::int16_t>((block[i] * dct.multipliers_[which][i] + 0x8000) >> 16);
    } else {
        dct.quantiseExactly(block, dct.divisors_[which], levels);
    }
    finish(levels, to);
}

}  // namespace codecs
