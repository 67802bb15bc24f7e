/*
 * Turns a YV12 picture into BGRA, BGR24, RGB24 or another YV12, scaling it on the way if the sizes
 * differ. scale checks the request and calls convert_, the version that the constructor chose for
 * the processor. convert hands rows from top to bottom to Rows, straight from the source or from
 * strips that scaleRows made with the tables of prepare. Rows makes four-byte pixels of each row
 * and, where the target needs it, drops the fourth byte or turns pairs of rows back into samples.
 * Buffers and tables stay in the scaler between calls, so an object works on one picture at a
 * time.
 */
#include "platform/screenscaler.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <utility>

namespace platform {
namespace {

// Samples are worked on side by side, as many bytes at a time as the processor's registers have.
template <int kBytes>
using Words __attribute__((vector_size(kBytes))) = std::uint16_t;
template <int kBytes>
using Levels __attribute__((vector_size(kBytes))) = std::int16_t;  // 32 to a level of a colour
template <int kBytes>
using Sums __attribute__((vector_size(kBytes))) = std::int32_t;  // 65536 to a value
template <int kBytes>
using HalfOfBytes __attribute__((vector_size(kBytes / 2))) = std::uint8_t;
// The strip buffers and the least size for scaling are reckoned with the widest vector, so they
// suit the narrower version too.
constexpr int kMostBytes = 32;

// Calls `work` with each number below kCount, as a constant.
template <int kCount, typename Work>
void forEach(Work work) {
    // Each number arrives as a type of its own, so `work` can use it as a template argument, as
    // transpose does with i % 2.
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
    // Numbers from kUnits on mean `other`. With bytes in a vector of 16, half 0 takes 0, 16, 1, 17
    // and so on, and half 1 takes 8, 24, 9, 25. Wider vectors repeat this in each 16 bytes, as the
    // unpack instructions of AVX2 do, and convertPixels has to undo that order at its end.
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
    // Take the place of a byte as the number 16 * row + column: each pass turns its 8 bits left by
    // one, so after four passes row and column have changed places. Byte 1 of row 0 goes from 1 to
    // 2, 4, 8 and 16, which is byte 0 of row 1.
    const auto pass = [](const Row(&rows)[16], Row(&dealt)[16]) {
        forEach<16>([&](auto i) { deal<std::uint8_t, i % 2>(rows[i / 2], rows[i / 2 + 8], dealt[i]); });
    };
    // Works in whole blocks, so it reads and writes up to 15 bytes or rows more than asked. Both
    // buffers need that room.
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
        // The last step moves back to end at the edge and does some bytes twice: a width of 70
        // with 32 bytes starts at 0, 32 and 38. Hence the width must be at least kBytes, and `to`
        // must not overlap `from`.
        const int x = std::min(next, width - kBytes);
        // Bytes at even and odd places are summed in 16-bit words of their own. The shares of a
        // row add up to 256, so the largest sum is 255 * 256 + 128 = 65408 and still fits; the 128
        // rounds.
        Words<kBytes> even = Words<kBytes>{} + 128, odd = even, samples;
        for (int i = 0; i < taps; ++i) {
            std::memcpy(&samples, from + i * pitch + x, kBytes);
            even += (samples & 0xFF) * shares[i];
            odd += (samples >> 8) * shares[i];
        }
        // The mean is the upper byte of each sum: the even one is moved down, the odd one already
        // stands in its place.
        samples = even >> 8 | (odd & 0xFF00);
        std::memcpy(to + x, &samples, kBytes);
    }
}

// What the colours count in luma.
struct Matrix {
    explicit Matrix(const Pixels& pixels)
        : red(pixels.bt709 ? 0.2126 : 0.299), blue(pixels.bt709 ? 0.0722 : 0.114), green(1 - red - blue) {}
    // Keep this order: green is computed from the two before it, and the structured bindings of
    // Colours and Samples take the fields by position.
    double red, blue, green;
};

// What samples add to the colours, in 32nds of a level.
struct Colours {
    explicit Colours(const Pixels& source) {
        const auto [red, blue, green] = Matrix(source);
        const double range = source.fullRange ? 1 : 255 / 224.0;
        // A sample stands in the upper byte of its word, and the product loses its lower 16 bits:
        // 256 * 8192 / 65536 leaves the 32 to a level.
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
        // Neutral chroma is 128 and multiplies to half its factor. Taking that off here spares a
        // subtraction for each sample.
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
            // Even bytes come from `zero` and odd ones from `half`, which puts each sample into
            // the upper byte of a word.
            samples = (Words)__builtin_shufflevector(zero, half, (kAt / 2 + kAt % 2 * kBytes / 2)...);
        };
        shuffle(std::make_integer_sequence<int, kBytes>());
    };
    const auto multiply = [](const Words& samples, std::uint16_t factor, Levels& levels) {
        // Widened first, since the product of two 16-bit words needs 32 bits; the upper half is
        // kept.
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

    // Takes off the 32nds and clamps. Blue and green are then packed into one word, where a value
    // outside 0 to 255 would spill into its neighbour.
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
        // In memory the words read blue, green and red, 255. Dealing them in turn gives whole BGRA
        // pixels.
        const Words bg = (Words)(b | g << 8), ra = (Words)r | 0xFF00;
        deal<std::uint16_t, 0>(bg, ra, first);
        deal<std::uint16_t, 1>(bg, ra, second);
    };
    Words even[2], odd[2], pixels[4];
    // Even pixels have their luma in the lower byte and are shifted up; odd ones have it in the
    // upper byte and need just the mask. Both use the same chroma words.
    colour(lumas << 8, even[0], even[1]);
    colour(lumas & 0xFF00, odd[0], odd[1]);
    // Even and odd pixels were converted apart; dealing them as units of 32 bits restores their
    // order.
    deal<std::uint32_t, 0>(even[0], odd[0], pixels[0]);
    deal<std::uint32_t, 1>(even[0], odd[0], pixels[1]);
    deal<std::uint32_t, 0>(even[1], odd[1], pixels[2]);
    deal<std::uint32_t, 1>(even[1], odd[1], pixels[3]);
    // With 32 bytes each vector holds two runs of four pixels that lie 16 pixels apart: pixels[0]
    // has 0 to 3 and 16 to 19. So the first halves of the four vectors are written first, then the
    // second halves.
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
    // The rest goes through full-size buffers, so nothing is read or written past the row. A width
    // of 70 with 32 bytes leaves 6 pixels: 6 luma bytes, 3 of each chroma and 24 bytes of result.
    std::uint8_t last[3][kBytes] = {}, pixels[4 * kBytes];
    std::copy_n(y + x, rest, last[0]);
    std::copy_n(u + x / 2, (rest + 1) / 2, last[1]);
    std::copy_n(v + x / 2, (rest + 1) / 2, last[2]);
    convertPixels<kBytes>(colours, last[0], last[1], last[2], pixels);
    std::copy_n(pixels, 4 * rest, to + 4 * x);
}

// Pixels of four bytes become such of three.
void dropAlpha(const std::uint8_t* from, int width, std::uint8_t* to) {
    using Pixels __attribute__((vector_size(16))) = std::uint8_t;
    int x = 0;
    // A step writes 16 bytes of which 12 count. Asking for 8 more pixels rather than 4 keeps the
    // surplus inside the row; a width of 12 takes steps at 0 and 4 and does the last four pixels
    // singly.
    for (; x + 8 <= width; x += 4) {  // writes over what follows: that comes next
        Pixels pixels;
        std::memcpy(&pixels, from + 4 * x, sizeof pixels);
        pixels =
            __builtin_shufflevector(pixels, pixels, 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 3, 7, 11, 15);
        std::memcpy(to + 3 * x, &pixels, sizeof pixels);
    }
    for (; x < width; ++x) std::copy_n(from + 4 * x, 3, to + 3 * x);
}

// What colours add to samples, in 65536ths. Half a sample to round is a little less: pure colours would pass
// the last value.
struct Samples {
    explicit Samples(const Pixels& target) {
        const auto [red, blue, green] = Matrix(target);
        const double range = 65536 * (target.fullRange ? 1 : 219 / 255.0);
        // Blue counts half in u and red half in v, and the sum of four pixels is divided by four:
        // 65536 / 2 / 4 = 8192.
        const double chroma = 8192 * (target.fullRange ? 1 : 224 / 255.0);  // of the sum of four pixels
        const auto factor = [](double value) { return static_cast<std::int32_t>(std::lround(value)); };
        luma = {factor(range * blue), factor(range * green), factor(range * red),
                (target.fullRange ? 0 : 16 << 16) + 32767};
        // Full-range blue shows the limit: 4 * 255 * 8192 + (128 << 16) + 32767 = 0xFFFFFF, whose
        // third byte is 255. One more would make that byte 0.
        constexpr std::int32_t kZero = (128 << 16) + 32767;
        u = {factor(chroma), factor(-chroma * green / (1 - blue)), factor(-chroma * red / (1 - blue)), kZero};
        v = {factor(-chroma * blue / (1 - red)), factor(-chroma * green / (1 - red)), factor(chroma), kZero};
    }
    struct Factors {
        std::int32_t blue, green, red, zero;
    };
    Factors luma, u, v;
};

// The third byte of each `kStep`.
template <int kBytes, int kStep>
void pickBytes(const Sums<kBytes>& from, std::uint8_t* to) {
    using Bytes __attribute__((vector_size(kBytes))) = std::uint8_t;
    constexpr int kCount = kBytes / kStep;
    const auto shuffle = [&]<int... kAt>(std::integer_sequence<int, kAt...>) {
        // With 65536 to a value, the whole part of each 32-bit sum is its byte 2. A step of 8
        // skips every second sum, which is how chroma gets half as many samples as luma.
        const auto picked = __builtin_shufflevector((Bytes)from, (Bytes)from, (kAt * kStep + 2)...);
        std::memcpy(to, &picked, kCount);
    };
    shuffle(std::make_integer_sequence<int, kCount>());
}

// Two rows of BGRA pixels, of which each four share their chroma. As many as a vector holds.
template <int kBytes>
void takeSamples(const Samples& samples, const std::uint8_t* upper, const std::uint8_t* lower,
                 std::uint8_t* upperLuma, std::uint8_t* lowerLuma, std::uint8_t* u, std::uint8_t* v) {
    using Sums = platform::Sums<kBytes>;
    using Pairs __attribute__((vector_size(kBytes))) = std::uint64_t;
    const auto sum = [](const Samples::Factors& factors, const Sums& blueRed, const Sums& green,
                        Sums& result) {
        result = (blueRed & 0xFFFF) * factors.blue + green * factors.green + (blueRed >> 16) * factors.red +
                 factors.zero;
    };
    Sums blueReds{}, greens{}, result;
    const auto takeLuma = [&](const std::uint8_t* from, std::uint8_t* to) {
        Sums pixels;
        std::memcpy(&pixels, from, kBytes);
        // Blue and red share a number with 16 bits for each. Four pixels sum to 1020 at most, so
        // blue never runs into red.
        const Sums blueRed = pixels & 0xFF00FF, green = pixels >> 8 & 0xFF;
        blueReds += blueRed;
        greens += green;
        sum(samples.luma, blueRed, green, result);
        pickBytes<kBytes, 4>(result, to);
    };
    // Both rows must pass through takeLuma before the chroma is computed, because it also gathers
    // their colours in blueReds and greens.
    takeLuma(upper, upperLuma);
    takeLuma(lower, lowerLuma);
    // The first pixel of each two gets the sum of both.
    blueReds += (Sums)((Pairs)blueReds >> 32);
    greens += (Sums)((Pairs)greens >> 32);
    sum(samples.u, blueReds, greens, result);
    pickBytes<kBytes, 8>(result, u);
    sum(samples.v, blueReds, greens, result);
    pickBytes<kBytes, 8>(result, v);
}

int half(int size) { return (size + 1) / 2; }
bool hasSameSize(const Pixels& one, const Pixels& other) {
    return one.width == other.width && one.height == other.height;
}

}  // namespace

// Puts rows of pixels where the target wants them, in its format.
template <int kBytes>
class ScreenScaler::Rows {
public:
    Rows(ScreenScaler& scaler, const Pixels& source, const Pixels& target)
        : source_(source), target_(target), samples_(target), pixels_(scaler.pixels_) {
        // Red and blue change places where their samples do.
        if (isTurned()) {
            // put exchanges u and v as well, so the place of blue is computed from v with red's
            // factor. The bytes come out as red, green, blue, and dropAlpha serves both orders of
            // three-byte pixels.
            std::swap(colours_.vToRed, colours_.uToBlue);
            std::swap(colours_.vToGreen, colours_.uToGreen);
            std::swap(colours_.redAtZero, colours_.blueAtZero);
        }
        // The margin takes the copy of the last pixel and lets putSamples read a whole vector at
        // the end of a row. Two rows are enough, one for even and one for odd y.
        pitch_ = std::size_t{4} * target.width + 2 * kBytes;
        if (target.format != PixelFormat::BGRA) pixels_.resize(2 * pitch_);
    }

    // For YV12 the rows must come in order from 0: an even row waits in the buffer until the odd
    // one below it arrives or the picture ends.
    void put(int y, const std::uint8_t* luma, const std::uint8_t* u, const std::uint8_t* v) {
        std::uint8_t* const to = target_.planes[0] + std::ptrdiff_t{target_.pitches[0]} * y;
        if (isTurned()) std::swap(u, v);
        if (target_.format == PixelFormat::BGRA) return convertRow<kBytes>(colours_, luma, u, v, width(), to);
        std::uint8_t* const pixels = &pixels_[y % 2 * pitch_];
        convertRow<kBytes>(colours_, luma, u, v, width(), pixels);
        if (target_.format != PixelFormat::YV12) return dropAlpha(pixels, width(), to);
        // Chroma is taken from pairs of pixels. With a width of 71, pixel 70 finds its own copy at
        // 71 instead of old bytes.
        std::copy_n(pixels + 4 * (width() - 1), 4, pixels + 4 * width());  // an odd width: beside itself
        if (y % 2 == 1 || y + 1 == target_.height) putSamples(y / 2);
    }

private:
    bool isTurned() const { return target_.format == PixelFormat::RGB24; }
    int width() const { return target_.width; }

    void putSamples(int pair) {
        // An odd height leaves the last row without a partner. It then stands for both, so the sum
        // still has four pixels, and its luma is written twice to the same row rather than once
        // past the plane.
        const bool isAlone = 2 * pair + 1 == target_.height;
        const std::uint8_t *const upper = pixels_.data(), *const lower = isAlone ? upper : upper + pitch_;
        std::uint8_t* rows[4];
        for (const int plane : {0, 1, 2})
            rows[plane] =
                target_.planes[plane] + std::ptrdiff_t{target_.pitches[plane]} * pair * (plane ? 1 : 2);
        rows[3] = isAlone ? rows[0] : rows[0] + target_.pitches[0];
        constexpr int kPixels = kBytes / 4;
        int x = 0;
        for (; x + kPixels <= width(); x += kPixels)
            takeSamples<kBytes>(samples_, upper + 4 * x, lower + 4 * x, rows[0] + x, rows[3] + x,
                                rows[1] + x / 2, rows[2] + x / 2);
        const int rest = width() - x;
        if (rest == 0) return;
        // Whole vectors are written here first, and just the samples that belong to the row are
        // copied on. x is even, so x / 2 is exact for chroma.
        std::uint8_t last[4][kPixels];
        takeSamples<kBytes>(samples_, upper + 4 * x, lower + 4 * x, last[0], last[3], last[1], last[2]);
        for (const int row : {0, 3}) std::copy_n(last[row], rest, rows[row] + x);
        for (const int row : {1, 2}) std::copy_n(last[row], half(rest), rows[row] + x / 2);
    }

    const Pixels &source_, &target_;
    // Must stay below source_, from which it is built.
    Colours colours_{source_};
    const Samples samples_;
    // The scaler's own buffer, so that it needn't be allocated for each picture.
    std::vector<std::uint8_t>& pixels_;
    std::size_t pitch_ = 0;
};

ScreenScaler::ScreenScaler(Processor processor)
    : convert_(processor == Processor::Avx2 ? versionFor<&convert<32>>(processor)
                                            : versionFor<&convert<16>>(processor)) {}

// The shares fall off in straight lines to both sides, up to the next sample of the side that has fewer.
ScreenScaler::Axis ScreenScaler::axisOf(int source, int target, double step) {
    // Scaling up keeps a reach of one sample and two taps, plain interpolation. Scaling down to
    // half reaches two samples to each side with four taps, so no source sample is passed over.
    const double reach = std::max(step, 1.0);
    Axis axis;
    axis.taps = static_cast<int>(std::ceil(2 * reach));
    axis.shares.resize(static_cast<std::size_t>(target) * axis.taps);
    for (int i = 0; i < target; ++i) {
        // Measured between the middles of samples: at a step of 0.5, target 1 lies at 0.25 and
        // takes 192 of sample 0 and 64 of sample 1.
        const double centre = (i + 0.5) * step - 0.5;
        const int begin = static_cast<int>(std::floor(centre - reach)) + 1;
        // Keeps the taps that blend reads inside the picture. The source needs at least as many
        // samples as there are taps, or the clamp has no valid range.
        const int first = std::clamp(begin, 0, source - axis.taps);
        axis.first.push_back(first);
        const auto weight = [&](int at) { return std::max(0.0, reach - std::abs(at - centre)); };
        double all = 0, sum = 0;
        for (int at = begin; at < begin + axis.taps; ++at) all += weight(at);
        int given = 0;
        for (int at = begin; at < begin + axis.taps; ++at) {
            sum += weight(at);
            // Rounds the running sum, not each share, so the shares add up to exactly 256 as blend
            // requires. At a step of 1.5, target 0 has weights 0.25, 1.25 and 0.75 for samples -1,
            // 0 and 1: the sums 28, 171 and 256 give 28, 143 and 85, and the first two both go to
            // sample 0.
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
    // Should an allocation throw, the 0 matches no size that gets here, and the next call builds
    // the tables again.
    sizes_[0] = 0;  // until all is there
    const double stepX = static_cast<double>(source.width) / target.width;
    const double stepY = static_cast<double>(source.height) / target.height;
    planes_[0].x = axisOf(source.width, target.width, stepX);
    planes_[0].y = axisOf(source.height, target.height, stepY);
    planes_[1].x = planes_[2].x = axisOf(half(source.width), half(target.width), stepX);
    // Chroma is scaled to the full height, as Rows wants a chroma row for each row of pixels, but
    // to half the width. From 1080 to 720 rows, 540 chroma rows become 720 at a step of 0.75.
    planes_[1].y = planes_[2].y = axisOf(half(source.height), target.height, stepY / 2);
    // An odd number of cache lines: rows that lie a power of two apart would push each other out.
    constexpr int kLine = 64;
    // For a width of 1920 this is (15 * 2 + 3) * 64 = 2112. At least 65 bytes stay free behind the
    // widest row, more than transpose overruns.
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
    // The last strip may have fewer rows. What the buffers still hold below them is scaled along,
    // but convert doesn't put it out.
    for (int i = 0; i < std::min(kBytes, height - top); ++i) {
        const std::size_t row = static_cast<std::size_t>(top + i);
        blend<kBytes>(source.planes[plane] + y.first[row] * pitch, pitch, &y.shares[row * y.taps], y.taps,
                      sourceWidth, &rows_[i * pitch_]);
    }
    transpose(rows_.data(), pitch_, columns_.data(), kBytes, sourceWidth, kBytes);
    for (std::size_t column = 0; column < x.first.size(); ++column) {
        // Each column now lies as a row of kBytes, so neighbouring columns are the taps and one
        // vector does a whole target column. rows_ can be written again because its content has
        // moved to columns_.
        blend<kBytes>(&columns_[static_cast<std::size_t>(x.first[column]) * kBytes], kBytes,
                      &x.shares[column * x.taps], x.taps, kBytes, &rows_[column * kBytes]);
    }
    transpose(rows_.data(), kBytes, scaled.data(), pitch_, kBytes, width);
}

template <int kBytes>
void ScreenScaler::convert(ScreenScaler& scaler, const Pixels& source, const Pixels& target) {
    Rows<kBytes> rows(scaler, source, target);
    if (hasSameSize(source, target)) {
        const auto& [luma, u, v] = source.planes;
        // Without scaling two rows share a chroma row as it is, with no blending between chroma
        // rows.
        for (std::ptrdiff_t y = 0; y < target.height; ++y) {
            rows.put(static_cast<int>(y), luma + y * source.pitches[0], u + y / 2 * source.pitches[1],
                     v + y / 2 * source.pitches[2]);
        }
        return;
    }
    // Has to come before scaleRows, which relies on its tables, its pitch_ and the size of the
    // buffers.
    scaler.prepare(source, target);
    for (int top = 0; top < target.height; top += kBytes) {
        for (int plane = 0; plane < 3; ++plane) scaler.scaleRows<kBytes>(source, plane, top);
        for (int y = 0; y < std::min(kBytes, target.height - top); ++y) {
            const std::ptrdiff_t at = y * scaler.pitch_;
            rows.put(top + y, &scaler.planes_[0].scaled[at], &scaler.planes_[1].scaled[at],
                     &scaler.planes_[2].scaled[at]);
        }
    }
}

// False comes before anything is written, so the caller can still fill the target another way.
bool ScreenScaler::scale(const Pixels& source, const Pixels& target) {
    // Half as wide for chroma, and still a whole vector; half as high, and still enough rows for a mean.
    constexpr int kLeast = 2 * kMostBytes;
    constexpr PixelFormat kTargets[] = {PixelFormat::BGRA, PixelFormat::BGR24, PixelFormat::RGB24,
                                        PixelFormat::YV12};
    if (source.format != PixelFormat::YV12 ||
        std::ranges::find(kTargets, target.format) == std::end(kTargets))
        return false;
    // Pictures of equal size may be smaller, since convertRow and putSamples cope with rows
    // shorter than a vector and blend doesn't.
    if (!hasSameSize(source, target) &&
        std::min({source.width, source.height, target.width, target.height}) < kLeast)
        return false;
    // Samples that mean the same need no colours.
    if (target.format == PixelFormat::YV12 && source.fullRange == target.fullRange &&
        source.bt709 == target.bt709)
        return false;
    convert_(*this, source, target);
    return true;
}

}  // namespace platform
