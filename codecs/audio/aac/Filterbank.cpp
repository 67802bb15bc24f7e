/*
 * Turns the spectral lines of one channel into 16-bit samples, all in integers with a varying
 * number of binary places. synthesize picks the slopes for the window sequence, addWindow runs the
 * cosine transform and unfolds its result into the two halves of a window, and addHalf weights
 * each half and adds it to the samples. The first half of the sum goes out now, the second waits
 * in overlap_ for the next frame. So each channel needs its own Filterbank, called once for each
 * frame in order.
 */
#include "codecs/audio/aac/Filterbank.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numbers>
#include <span>
#include <utility>

#include "codecs/audio/aac/Scaled.h"
#include "infra/Utils/ByteReader.h"

namespace codecs::aac {
namespace {

using Lines = std::span<const std::int32_t>;

// 1.0 becomes 1 << kFactorPlaces, and roots_ holds exactly that, so kFactorPlaces can be 30 at
// most.
std::int32_t factorOf(double value) {
    return static_cast<std::int32_t>(std::lround(std::ldexp(value, kFactorPlaces)));
}

struct Complex {
    std::int32_t re, im;

    Complex operator+(const Complex& other) const { return {re + other.re, im + other.im}; }
    Complex operator-(const Complex& other) const { return {re - other.re, im - other.im}; }
    // Turned by a right angle, backwards.
    Complex turned() const { return {im, -re}; }
    // By a factor with kFactorPlaces; `places` are taken off the product.
    Complex times(const Complex& factor, int places = kFactorPlaces) const {
        const std::int64_t half = std::int64_t{1} << (places - 1);
        const std::int64_t a = re, b = im;
        return {static_cast<std::int32_t>((a * factor.re - b * factor.im + half) >> places),
                static_cast<std::int32_t>((a * factor.im + b * factor.re + half) >> places)};
    }
};

Complex unit(double angle) { return {factorOf(std::cos(angle)), factorOf(std::sin(angle))}; }

// A cosine transform of type IV, by a Fourier transform of half the size.
template <int kSize>
class CosineTransform {
public:
    CosineTransform() {
        for (std::size_t i = 0; i < kHalf; ++i) {
            twists_[i] = unit(-std::numbers::pi * (static_cast<double>(i) + 0.125) / kSize);
            roots_[i] = unit(-2 * std::numbers::pi * static_cast<double>(i) / kHalf);
        }
    }

    // The result has more binary places than the lines: as many as are returned, which can be less than 0. No
    // sum on the way can be greater than that of all lines, so these are made to fill 30 bits together.
    int transform(Lines lines, std::array<std::int32_t, kFrameLines>& result) const {
        std::uint64_t sum = 0;
        for (const std::int32_t line : lines) sum += static_cast<std::uint64_t>(std::abs(std::int64_t{line}));
        if (sum == 0) {
            std::fill_n(result.begin(), kSize, 0);
            return 0;
        }
        // A sum of 1000 has 10 bits, so 19 places are added, and 1000 << 19 is still below 1 <<
        // 29. A sum of 33 bits gives -4: places are taken off. The sum is at least 1 here, which
        // makes 28 the most; times() then still has a place to take off if kFactorPlaces is 29 or
        // more.
        const int places = 29 - std::bit_width(sum);
        std::array<Complex, kHalf> values, other;
        // Even lines from the front go with odd ones from the end: of 8 lines, 0 with 7, 2 with 5,
        // 4 with 3 and 6 with 1. The results are laid out the same way.
        for (std::size_t i = 0; i < kHalf; ++i)
            values[i] =
                Complex{lines[2 * i], lines[kSize - 1 - 2 * i]}.times(twists_[i], kFactorPlaces - places);
        const std::array<Complex, kHalf>& turned = fourier(values, other);
        for (std::size_t i = 0; i < kHalf; ++i) {
            const Complex value = turned[i].times(twists_[i]);
            result[2 * i] = value.re;
            result[kSize - 1 - 2 * i] = -value.im;
        }
        return places;
    }

private:
    static constexpr std::size_t kHalf = kSize / 2;
    using Values = std::array<Complex, kHalf>;

    // By fours, and once by two where that is left; from one array into the other and back, which puts the
    // result in order by itself.
    const Values& fourier(Values& values, Values& other) const {
        Complex* from = values.data();
        Complex* to = other.data();
        std::size_t size = kHalf, stride = 1;
        // size * stride stays kHalf, which keeps the indices into roots_ in range. For 1024 lines
        // the size goes 512, 128, 32, 8 and leaves 2 for the step below; for 128 lines it goes 64,
        // 16, 4 and leaves 1.
        for (; size >= 4; size /= 4, stride *= 4, std::swap(from, to)) {
            const std::size_t quarter = size / 4;
            for (std::size_t i = 0; i < quarter; ++i) {
                const Complex &once = roots_[i * stride], &twice = roots_[2 * i * stride],
                              &thrice = roots_[3 * i * stride];
                const Complex* const in = from + i * stride;
                Complex* const out = to + 4 * i * stride;
                for (std::size_t k = 0; k < stride; ++k) {
                    const Complex a = in[k], b = in[k + quarter * stride], c = in[k + 2 * quarter * stride],
                                  d = in[k + 3 * quarter * stride];
                    const Complex even = a + c, odd = b + d, evenRest = a - c, oddRest = (b - d).turned();
                    out[k] = even + odd;
                    out[k + stride] = (evenRest + oddRest).times(once);
                    out[k + 2 * stride] = (even - odd).times(twice);
                    out[k + 3 * stride] = (evenRest - oddRest).times(thrice);
                }
            }
        }
        if (size == 2) {
            for (std::size_t k = 0; k < stride; ++k) {
                to[k] = from[k] + from[k + stride];
                to[k + stride] = from[k] - from[k + stride];
            }
            std::swap(from, to);
        }
        // The array written last depends on the number of passes, so the caller must use what is
        // returned.
        return from == values.data() ? values : other;
    }

    Values twists_, roots_;
};

// The rising half of a window; the falling one is its mirror image.
template <int kSize>
using Slope = std::array<std::int32_t, kSize>;

template <int kSize>
Slope<kSize> sineSlope() {
    Slope<kSize> slope;
    for (int i = 0; i < kSize; ++i)
        slope[static_cast<std::size_t>(i)] = factorOf(std::sin(std::numbers::pi * (i + 0.5) / (2 * kSize)));
    return slope;
}

// Derived from the window of Kaiser and Bessel.
template <int kSize>
Slope<kSize> kaiserSlope(double alpha) {
    // Running sums of a symmetric bell, divided by the total. The squares of slope[i] and
    // slope[kSize - 1 - i] therefore add up to 1, as they do for the sine, and overlapping frames
    // can restore the signal.
    std::array<double, kSize + 1> sums;
    double sum = 0;
    for (int i = 0; i <= kSize; ++i) {
        const double x = 2.0 * i / kSize - 1;
        sums[static_cast<std::size_t>(i)] = sum +=
            std::cyl_bessel_i(0, std::numbers::pi * alpha * std::sqrt(1 - x * x));
    }
    Slope<kSize> slope;
    for (std::size_t i = 0; i < kSize; ++i) slope[i] = factorOf(std::sqrt(sums[i] / sum));
    return slope;
}

struct Tables {
    CosineTransform<kFrameLines> longTransform;
    CosineTransform<kShortLines> shortTransform;
    Slope<kFrameLines> longSlopes[2] = {sineSlope<kFrameLines>(), kaiserSlope<kFrameLines>(4)};
    Slope<kShortLines> shortSlopes[2] = {sineSlope<kShortLines>(), kaiserSlope<kShortLines>(6)};
};
// Built at the first call and only read afterwards; all channels share it.
const Tables& tables() {
    static const Tables all;
    return all;
}

// Adds half a window of samples. `at` gives them; a slope shorter than they are stands in their middle,
// between nothing and all.
template <class At>
void addHalf(std::int32_t* out, int size, Lines slope, bool isRising, int places, At&& at) {
    const int length = static_cast<int>(slope.size());
    // A short slope in a long half gives (1024 - 128) / 2 = 448: so many samples get nothing, 128
    // lie on the slope, and the last 448 are added whole. With a full slope this is 0.
    const int flat = (size - length) / 2;
    // Here i counts from the outer end of the window, so a falling half uses the same slope on
    // mirrored samples.
    const auto add = [&](int i, std::int64_t factor) {
        std::int32_t& sample = out[isRising ? i : size - 1 - i];
        sample = saturate(std::int64_t{sample} +
                          scaled(at(isRising ? i : size - 1 - i) * factor, places + kFactorPlaces));
    };
    for (int i = 0; i < length; ++i) add(flat + i, slope[static_cast<std::size_t>(i)]);
    for (int i = flat + length; i < size; ++i) add(i, std::int64_t{1} << kFactorPlaces);
}

// The transform gives a quarter of what the window needs on either side; the rest mirrors it.
template <int kSize>
void addWindow(const CosineTransform<kSize>& transform, Lines lines, Lines rising, Lines falling,
               std::int32_t* out) {
    std::array<std::int32_t, kFrameLines> values;
    // The logarithm of kSize, 10 or 7, counts as further places, which divides the samples by
    // kSize.
    const int places = transform.transform(lines, values) + std::countr_zero(unsigned{kSize});
    constexpr int kHalf = kSize / 2;
    const auto value = [&](int i) { return std::int64_t{values[static_cast<std::size_t>(i)]}; };
    // With 1024 lines the rising half takes values 512 to 1023, then the same ones backwards and
    // negated. The falling half takes 511 down to 0 and then up again, all negated.
    addHalf(out, kSize, rising, true, places,
            [&](int i) { return i < kHalf ? value(kHalf + i) : -value(kSize + kHalf - 1 - i); });
    addHalf(out + kSize, kSize, falling, false, places,
            [&](int i) { return i < kHalf ? -value(kHalf - 1 - i) : -value(i - kHalf); });
}

}  // namespace

void Filterbank::synthesize(const Channel& channel, std::uint8_t* pcm, int step) {
    const Tables& table = tables();
    const Sequence sequence = channel.window.sequence;
    const bool isKaiser = channel.window.isKaiser;
    std::array<std::int32_t, 2 * kFrameLines> samples{};
    std::ranges::copy(overlap_, samples.begin());
    if (channel.window.isShort()) {
        const Lines falling = table.shortSlopes[isKaiser];
        for (int window = 0; window < kWindows; ++window) {
            // A window must rise in the shape in which the one before it fell, or their aliasing
            // doesn't cancel. For the first window that is the shape of the previous frame.
            const Lines rising = window == 0 ? table.shortSlopes[wasKaiser_] : falling;
            // The windows begin at 448, 576 and so on up to 1344 and are 256 samples long, so the
            // last ends at 1600. Before 448 there is only the overlap.
            constexpr int kFirst = (kFrameLines - kShortLines) / 2;
            addWindow(
                table.shortTransform,
                Lines(channel.lines).subspan(static_cast<std::size_t>(window * kShortLines), kShortLines),
                rising, falling, &samples[static_cast<std::size_t>(kFirst + window * kShortLines)]);
        }
    } else {
        // A long window takes a short slope on the side where short windows adjoin: LongStop where
        // it rises, LongStart where it falls.
        const auto slope = [&](bool isShort, bool shape) {
            return isShort ? Lines(table.shortSlopes[shape]) : Lines(table.longSlopes[shape]);
        };
        addWindow(table.longTransform, channel.lines, slope(sequence == Sequence::LongStop, wasKaiser_),
                  slope(sequence == Sequence::LongStart, isKaiser), samples.data());
    }
    for (std::size_t i = 0; i < kFrameLines; ++i, pcm += step) {
        const int sample =
            std::clamp<int>(scaled(samples[i], kPlaces), std::numeric_limits<std::int16_t>::min(),
                            std::numeric_limits<std::int16_t>::max());
        Quzon::Infra::putLe(pcm, static_cast<std::uint16_t>(sample));
    }
    // Saved with all binary places and not yet limited to 16 bits, as the next frame still adds to
    // it.
    std::copy(samples.begin() + kFrameLines, samples.end(), overlap_.begin());
    wasKaiser_ = isKaiser;
}

}  // namespace codecs::aac
