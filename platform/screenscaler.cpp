#include "platform/screenscaler.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace platform {
namespace {

// Samples are worked on side by side, as many bytes at a time as the processor's registers have.
template <int kBytes>
using Words __attribute__((vector_size(kBytes))) = std::uint16_t;
template <int kBytes>
using Levels __attribute__((vector_size(kBytes))) = std::int16_t;  // 32 to a level of a colour
template <int kBytes>
using HalfOfBytes __attribute__((vector_size(kBytes / 2))) = std::uint8_t;
constexpr int kMostBytes = 32;

// Calls `work` with each number below kCount, as a constant.
template <int kCount, typename Work>
void forEach(Work work) {
    const auto call = [&]<int... kNumber>(std::integer_sequence<int, kNumber...>) {
        (work(std::integral_constant<int, kNumber>()), ...);
    };
    call(std::make_integer_sequence<int, kCount>());
}

// The units of two vectors in turn, for each 16 bytes by themselves: those of their first or second halves.
template <typename Unit, int kHalf, typename Vector>
void deal(const Vector& one, const Vector& other, Vector& to) {
    using Units __attribute__((vector_size(sizeof(Vector)))) = Unit;
    constexpr int kUnits = sizeof(Vector) / sizeof(Unit), kPart = 16 / sizeof(Unit);
    const auto shuffle = [&]<int... kAt>(std::integer_sequence<int, kAt...>) {
        to = (Vector)__builtin_shufflevector(
            (Units)one, (Units)other,
            (kAt / kPart * kPart + (kHalf * kPart + kAt % kPart) / 2 + kAt % 2 * kUnits)...);
    };
    shuffle(std::make_integer_sequence<int, kUnits>());
}

// Rows become columns. Of 16 rows of 16 bytes the two halves are dealt into each other, four times.
void transpose(const std::uint8_t* from, std::ptrdiff_t fromPitch, std::uint8_t* to, std::ptrdiff_t toPitch,
               int width, int height) {
    using Row = Words<16>;
    const auto pass = [](const Row(&rows)[16], Row(&dealt)[16]) {
        forEach<16>([&](auto i) { deal<std::uint8_t, i % 2>(rows[i / 2], rows[i / 2 + 8], dealt[i]); });
    };
    for (int x = 0; x < width; x += 16) {
        for (int y = 0; y < height; y += 16) {
            const std::uint8_t* const in = from + y * fromPitch + x;
            std::uint8_t* const out = to + x * toPitch + y;
            Row rows[16], dealt[16];
            forEach<16>([&](auto i) { std::memcpy(&rows[i], in + i * fromPitch, 16); });
            pass(rows, dealt);
            pass(dealt, rows);
            pass(rows, dealt);
            pass(dealt, rows);
            forEach<16>([&](auto i) { std::memcpy(out + i * toPitch, &rows[i], 16); });
        }
    }
}

// The mean of several rows, of at least kBytes.
template <int kBytes>
void blend(const std::uint8_t* from, std::ptrdiff_t pitch, const std::uint16_t* shares, int taps, int width,
           std::uint8_t* to) {
    for (int next = 0; next < width; next += kBytes) {
        const int x = std::min(next, width - kBytes);
        Words<kBytes> even = Words<kBytes>{} + 128, odd = even, samples;
        for (int i = 0; i < taps; ++i) {
            std::memcpy(&samples, from + i * pitch + x, kBytes);
            even += (samples & 0xFF) * shares[i];
            odd += (samples >> 8) * shares[i];
        }
        samples = even >> 8 | (odd & 0xFF00);
        std::memcpy(to + x, &samples, kBytes);
    }
}

// What samples add to the colours, in 32nds of a level.
struct Colours {
    explicit Colours(const Pixels& source) {
        const double red = source.bt709 ? 0.2126 : 0.299, blue = source.bt709 ? 0.0722 : 0.114;
        const double green = 1 - red - blue, range = source.fullRange ? 1 : 255 / 224.0;
        const auto factor = [](double value) {
            return static_cast<std::uint16_t>(std::lround(value * 8192));
        };
        luma = factor(source.fullRange ? 1 : 255 / 219.0);
        vToRed = factor(2 * (1 - red) * range);
        uToBlue = factor(2 * (1 - blue) * range);
        vToGreen = factor(2 * (1 - red) * red / green * range);
        uToGreen = factor(2 * (1 - blue) * blue / green * range);
        // Half a level to round, and what the products lose on the way.
        const int zero = 17 - (source.fullRange ? 0 : luma / 16);
        redAtZero = static_cast<std::int16_t>(zero - vToRed / 2);
        greenAtZero = static_cast<std::int16_t>(zero + (vToGreen + uToGreen) / 2);
        blueAtZero = static_cast<std::int16_t>(zero - uToBlue / 2);
    }
    std::uint16_t luma, vToRed, uToBlue, vToGreen, uToGreen;
    std::int16_t redAtZero, greenAtZero, blueAtZero;
};

// As many pixels as a vector has bytes. Each two share their chroma, so a word holds the luma of both.
template <int kBytes>
void convertPixels(const Colours& colours, const std::uint8_t* y, const std::uint8_t* u,
                   const std::uint8_t* v, std::uint8_t* to) {
    using Words = platform::Words<kBytes>;
    using Levels = platform::Levels<kBytes>;
    // In the upper half of each word, where the product with a factor leaves its own upper half.
    const auto loadChroma = [](const std::uint8_t* from, Words& samples) {
        HalfOfBytes<kBytes> half, zero{};
        std::memcpy(&half, from, sizeof half);
        const auto shuffle = [&]<int... kAt>(std::integer_sequence<int, kAt...>) {
            samples = (Words)__builtin_shufflevector(zero, half, (kAt / 2 + kAt % 2 * kBytes / 2)...);
        };
        shuffle(std::make_integer_sequence<int, kBytes>());
    };
    const auto multiply = [](const Words& samples, std::uint16_t factor, Levels& levels) {
        for (int i = 0; i < kBytes / 2; ++i)
            levels[i] = static_cast<std::int16_t>(std::uint32_t{samples[i]} * factor >> 16);
    };
    Words us, vs, lumas;
    loadChroma(u, us);
    loadChroma(v, vs);
    std::memcpy(&lumas, y, kBytes);
    Levels red, blue, green, greenOfU;
    multiply(vs, colours.vToRed, red);
    multiply(us, colours.uToBlue, blue);
    multiply(vs, colours.vToGreen, green);
    multiply(us, colours.uToGreen, greenOfU);
    red += colours.redAtZero;
    blue += colours.blueAtZero;
    green = colours.greenAtZero - green - greenOfU;

    const auto toBytes = [](Levels& levels) {
        levels >>= 5;
        levels = levels < 0 ? Levels{} : levels;
        levels = levels > 255 ? Levels{} + 255 : levels;
    };
    const auto colour = [&](const Words& samples, Words& first, Words& second) {
        Levels luma;
        multiply(samples, colours.luma, luma);
        Levels b = luma + blue, g = luma + green, r = luma + red;
        toBytes(b);
        toBytes(g);
        toBytes(r);
        const Words bg = (Words)(b | g << 8), ra = (Words)r | 0xFF00;
        deal<std::uint16_t, 0>(bg, ra, first);
        deal<std::uint16_t, 1>(bg, ra, second);
    };
    Words even[2], odd[2], pixels[4];
    colour(lumas << 8, even[0], even[1]);
    colour(lumas & 0xFF00, odd[0], odd[1]);
    deal<std::uint32_t, 0>(even[0], odd[0], pixels[0]);
    deal<std::uint32_t, 1>(even[0], odd[0], pixels[1]);
    deal<std::uint32_t, 0>(even[1], odd[1], pixels[2]);
    deal<std::uint32_t, 1>(even[1], odd[1], pixels[3]);
    forEach<kBytes / 4>([&](auto i) {
        std::memcpy(to + 16 * i, reinterpret_cast<const std::uint8_t*>(&pixels[i % 4]) + i / 4 * 16, 16);
    });
}

template <int kBytes>
void convertRow(const Colours& colours, const std::uint8_t* y, const std::uint8_t* u, const std::uint8_t* v,
                int width, std::uint8_t* to) {
    int x = 0;
    for (; x <= width - kBytes; x += kBytes)
        convertPixels<kBytes>(colours, y + x, u + x / 2, v + x / 2, to + 4 * x);
    const int rest = width - x;
    if (rest == 0) return;
    std::uint8_t last[3][kBytes] = {}, pixels[4 * kBytes];
    std::copy_n(y + x, rest, last[0]);
    std::copy_n(u + x / 2, (rest + 1) / 2, last[1]);
    std::copy_n(v + x / 2, (rest + 1) / 2, last[2]);
    convertPixels<kBytes>(colours, last[0], last[1], last[2], pixels);
    std::copy_n(pixels, 4 * rest, to + 4 * x);
}

int half(int size) { return (size + 1) / 2; }

}  // namespace

ScreenScaler::ScreenScaler(Processor processor)
    : convert_(processor == Processor::Avx2 ? versionFor<&convert<32>>(processor)
                                            : versionFor<&convert<16>>(processor)) {}

// The shares fall off in straight lines to both sides, up to the next sample of the side that has fewer.
ScreenScaler::Axis ScreenScaler::axisOf(int source, int target, double step) {
    const double reach = std::max(step, 1.0);
    Axis axis;
    axis.taps = static_cast<int>(std::ceil(2 * reach));
    axis.shares.resize(static_cast<std::size_t>(target) * axis.taps);
    for (int i = 0; i < target; ++i) {
        const double centre = (i + 0.5) * step - 0.5;
        const int begin = static_cast<int>(std::floor(centre - reach)) + 1;
        const int first = std::clamp(begin, 0, source - axis.taps);
        axis.first.push_back(first);
        const auto weight = [&](int at) { return std::max(0.0, reach - std::abs(at - centre)); };
        double all = 0, sum = 0;
        for (int at = begin; at < begin + axis.taps; ++at) all += weight(at);
        int given = 0;
        for (int at = begin; at < begin + axis.taps; ++at) {
            sum += weight(at);
            const int due = static_cast<int>(std::lround(256 * sum / all));
            // What lies beyond an edge looks like the edge.
            const int tap = std::clamp(at, 0, source - 1) - first;
            axis.shares[static_cast<std::size_t>(i * axis.taps + tap)] +=
                static_cast<std::uint16_t>(due - given);
            given = due;
        }
    }
    return axis;
}

void ScreenScaler::prepare(const Pixels& source, const Pixels& target) {
    const int sizes[] = {source.width, source.height, target.width, target.height};
    if (std::equal(sizes, sizes + 4, sizes_)) return;
    sizes_[0] = 0;  // until all is there
    const double stepX = static_cast<double>(source.width) / target.width;
    const double stepY = static_cast<double>(source.height) / target.height;
    planes_[0].x = axisOf(source.width, target.width, stepX);
    planes_[0].y = axisOf(source.height, target.height, stepY);
    planes_[1].x = planes_[2].x = axisOf(half(source.width), half(target.width), stepX);
    planes_[1].y = planes_[2].y = axisOf(half(source.height), target.height, stepY / 2);
    // An odd number of cache lines: rows that lie a power of two apart would push each other out.
    constexpr int kLine = 64;
    pitch_ = (std::max(source.width, target.width) / (2 * kLine) * 2 + 3) * kLine;
    for (auto* const rows : {&rows_, &columns_, &planes_[0].scaled, &planes_[1].scaled, &planes_[2].scaled})
        rows->resize(static_cast<std::size_t>(pitch_) * kMostBytes);
    std::copy_n(sizes, 4, sizes_);
}

// Blends rows, then turns the result on its side and does the same again. As many rows as a vector has bytes.
template <int kBytes>
void ScreenScaler::scaleRows(const Pixels& source, int plane, int top) {
    auto& [x, y, scaled] = planes_[plane];
    const int sourceWidth = plane ? half(source.width) : source.width;
    const int width = static_cast<int>(x.first.size()), height = static_cast<int>(y.first.size());
    const std::ptrdiff_t pitch = source.pitches[plane];
    for (int i = 0; i < std::min(kBytes, height - top); ++i) {
        const std::size_t row = static_cast<std::size_t>(top + i);
        blend<kBytes>(source.planes[plane] + y.first[row] * pitch, pitch, &y.shares[row * y.taps], y.taps,
                      sourceWidth, &rows_[i * pitch_]);
    }
    transpose(rows_.data(), pitch_, columns_.data(), kBytes, sourceWidth, kBytes);
    for (std::size_t column = 0; column < x.first.size(); ++column) {
        blend<kBytes>(&columns_[static_cast<std::size_t>(x.first[column]) * kBytes], kBytes,
                      &x.shares[column * x.taps], x.taps, kBytes, &rows_[column * kBytes]);
    }
    transpose(rows_.data(), kBytes, scaled.data(), pitch_, kBytes, width);
}

template <int kBytes>
void ScreenScaler::convert(ScreenScaler& scaler, const Pixels& source, const Pixels& target) {
    const Colours colours(source);
    const auto& [luma, u, v] = source.planes;
    std::uint8_t* to = target.planes[0];
    if (source.width == target.width && source.height == target.height) {
        for (std::ptrdiff_t y = 0; y < target.height; ++y, to += target.pitches[0]) {
            convertRow<kBytes>(colours, luma + y * source.pitches[0], u + y / 2 * source.pitches[1],
                               v + y / 2 * source.pitches[2], target.width, to);
        }
        return;
    }
    scaler.prepare(source, target);
    for (int top = 0; top < target.height; top += kBytes) {
        for (int plane = 0; plane < 3; ++plane) scaler.scaleRows<kBytes>(source, plane, top);
        for (int y = 0; y < std::min(kBytes, target.height - top); ++y, to += target.pitches[0]) {
            const std::ptrdiff_t at = y * scaler.pitch_;
            convertRow<kBytes>(colours, &scaler.planes_[0].scaled[at], &scaler.planes_[1].scaled[at],
                               &scaler.planes_[2].scaled[at], target.width, to);
        }
    }
}

bool ScreenScaler::scale(const Pixels& source, const Pixels& target) {
    // Half as wide for chroma, and still a whole vector; half as high, and still enough rows for a mean.
    constexpr int kLeast = 2 * kMostBytes;
    if (source.format != PixelFormat::YV12 || target.format != PixelFormat::BGRA ||
        std::min({source.width, source.height, target.width, target.height}) < kLeast)
        return false;
    convert_(*this, source, target);
    return true;
}

}  // namespace platform
