/*
 * Predicts inter coded blocks from one reference or the mean of two, and writes the result
 * straight into the picture being decoded. predictInter() splits a block by planes, passes and
 * parts; for each piece follow() turns the vector into a Track per axis, Window supplies the
 * samples, and a function out of kInterpolate filters them. The second pass averages with what the
 * first one left in the picture, so their order matters. Tracks and filters have to agree on which
 * axes use taps, because the source begins three samples early on just those.
 */
#include <algorithm>
#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "codecs/Lanes.h"
#include "codecs/video/EdgeCopy.h"
#include "codecs/video/svac2/Prediction.h"

namespace codecs::svac2 {
namespace {

// [kind][phase in 1/16 sample]; samples from three before the place on
constexpr std::int16_t kFilters[4][16][8] = {{{0, 0, 0, 128, 0, 0, 0, 0},
                                              {0, 1, -4, 125, 9, -4, 1, 0},
                                              {-1, 3, -9, 121, 19, -7, 2, 0},
                                              {-1, 4, -12, 117, 28, -10, 3, -1},
                                              {-1, 4, -15, 111, 38, -12, 4, -1},
                                              {-1, 5, -17, 104, 49, -15, 4, -1},
                                              {-1, 5, -18, 96, 59, -17, 5, -1},
                                              {-1, 6, -18, 87, 69, -19, 5, -1},
                                              {-1, 6, -19, 78, 78, -19, 6, -1},
                                              {-1, 5, -19, 69, 87, -18, 6, -1},
                                              {-1, 5, -17, 59, 96, -18, 5, -1},
                                              {-1, 4, -15, 49, 104, -17, 5, -1},
                                              {-1, 4, -12, 38, 111, -15, 4, -1},
                                              {-1, 3, -10, 28, 117, -12, 4, -1},
                                              {0, 2, -7, 19, 121, -9, 3, -1},
                                              {0, 1, -4, 9, 125, -4, 1, 0}},
                                             {{0, 0, 0, 128, 0, 0, 0, 0},
                                              {-3, -1, 31, 63, 39, 1, -2, 0},
                                              {-2, -1, 28, 62, 42, 1, -2, 0},
                                              {-2, -1, 25, 62, 44, 3, -3, 0},
                                              {-2, -2, 23, 61, 47, 4, -3, 0},
                                              {-2, -2, 20, 59, 50, 6, -3, 0},
                                              {-1, -3, 17, 58, 52, 8, -3, 0},
                                              {-1, -3, 15, 56, 54, 11, -3, -1},
                                              {-1, -3, 13, 55, 55, 13, -3, -1},
                                              {-1, -3, 11, 54, 56, 15, -3, -1},
                                              {0, -3, 8, 52, 58, 17, -3, -1},
                                              {0, -3, 6, 50, 59, 20, -2, -2},
                                              {0, -3, 4, 47, 61, 23, -2, -2},
                                              {0, -3, 3, 44, 62, 25, -1, -2},
                                              {0, -2, 1, 42, 62, 28, -1, -2},
                                              {0, -2, 1, 39, 63, 31, -1, -3}},
                                             {{0, 0, 0, 128, 0, 0, 0, 0},
                                              {-1, 3, -8, 127, 10, -4, 1, 0},
                                              {-2, 5, -14, 126, 18, -7, 3, -1},
                                              {-3, 7, -18, 122, 28, -11, 5, -2},
                                              {-4, 9, -21, 116, 38, -14, 6, -2},
                                              {-4, 10, -24, 109, 49, -17, 8, -3},
                                              {-4, 10, -25, 101, 60, -20, 9, -3},
                                              {-4, 11, -25, 91, 71, -22, 10, -4},
                                              {-4, 11, -24, 81, 81, -24, 11, -4},
                                              {-4, 10, -22, 71, 91, -25, 11, -4},
                                              {-3, 9, -20, 60, 101, -25, 10, -4},
                                              {-3, 8, -17, 49, 109, -24, 10, -4},
                                              {-2, 6, -14, 38, 116, -21, 9, -4},
                                              {-2, 5, -11, 28, 122, -18, 7, -3},
                                              {-1, 3, -7, 18, 126, -14, 5, -2},
                                              {0, 1, -4, 10, 127, -8, 3, -1}},
                                             {{0, 0, 0, 128, 0, 0, 0, 0},
                                              {-1, 8, 31, 47, 34, 10, 0, -1},
                                              {-1, 7, 29, 46, 36, 12, 0, -1},
                                              {-1, 6, 28, 46, 37, 13, 0, -1},
                                              {-1, 5, 26, 46, 38, 14, 1, -1},
                                              {-1, 4, 25, 45, 39, 16, 1, -1},
                                              {-1, 4, 23, 44, 41, 17, 1, -1},
                                              {-1, 3, 21, 44, 42, 18, 2, -1},
                                              {-1, 2, 20, 43, 43, 20, 2, -1},
                                              {-1, 2, 18, 42, 44, 21, 3, -1},
                                              {-1, 1, 17, 41, 44, 23, 4, -1},
                                              {-1, 1, 16, 39, 45, 25, 4, -1},
                                              {-1, 1, 14, 38, 46, 26, 5, -1},
                                              {-1, 0, 13, 37, 46, 28, 6, -1},
                                              {-1, 0, 12, 36, 46, 29, 7, -1},
                                              {-1, 0, 10, 34, 47, 31, 8, -1}}};

using Taps = std::int16_t[16][8];

constexpr int kMostSide = 128;
constexpr int kTaps = 8, kTapsBefore = 3;
constexpr int kUnscaled = 16;  // 1/16 samples from one sample to the next

// Where a block comes from along one axis: a whole sample, and in 1/16 samples the rest and the step.
struct Track {
    int start;
    int phase;
    int step;
    // False on both axes as soon as either of them has steps.
    bool isWhole;  // samples are taken as they are

    // How many samples are read for so many.
    int reach(int count) const { return (((count - 1) * step + phase) >> 4) + (isWhole ? 1 : kTaps); }
    // For 8 samples at phase 5 and step 16, reach() gives (7 * 16 + 5) >> 4 = 7 plus 8 taps, so 15
    // samples: three before the start, eight from there on and four behind. With isWhole it gives
    // 8.
    int first() const { return isWhole ? start : start - kTapsBefore; }
};

// Borrows its samples. data points at the first one that is read, which on an axis with taps lies
// three before the block; so the filters begin at data and never step back themselves.
struct Source {
    const std::uint8_t* data;
    std::ptrdiff_t stride;
};

// Eight samples or sums, `between` apart, by their taps.
template <typename Value>
int sumOf(const std::int16_t* t, const Value* v, std::ptrdiff_t between) {
    return t[0] * v[0] + t[1] * v[between] + t[2] * v[2 * between] + t[3] * v[3 * between] +
           t[4] * v[4 * between] + t[5] * v[5 * between] + t[6] * v[6 * between] + t[7] * v[7 * between];
}

// Samples add up to something between -14280 and 46920. Less this, it fits 16 bits. Since taps are 128
// together, 128 is missing in the end, after one pass or two.
constexpr int kMiddle = 128 * 128;

// Sums have no sign, since they may wrap on their way.
using Values __attribute__((vector_size(16))) = std::uint16_t;

// Each value adds up two samples beside each other, times a pair of taps: the low byte is that of the first
// one.
struct AnyMath {
    // The shifts spread the sign of each tap over its lane, while samples stay without one.
    // Products may wrap at 16 bits: addUp() gets the right total once all four pairs are in.
    static Values addPairs(Samples samples, Lanes taps) {
        const auto pairs = reinterpret_cast<Values>(samples);
        return (pairs & 255) * reinterpret_cast<Values>((taps << 8) >> 8) +
               (pairs >> 8) * reinterpret_cast<Values>(taps >> 8);
    }
};
#ifdef __x86_64__
// The instruction takes samples without a sign and taps with one. It saturates where AnyMath
// wraps, but no pair of taps in kFilters gets that far: the most is 127 * 255 = 32385. Taps that
// could exceed 32767 would make the two differ.
struct Sse41Math {
    [[gnu::target("sse4.1")]] static Values addPairs(Samples samples, Lanes taps) {
        return reinterpret_cast<Values>(
            _mm_maddubs_epi16(reinterpret_cast<__m128i>(samples), reinterpret_cast<__m128i>(taps)));
    }
};
#else
using Sse41Math = AnyMath;
#endif

// Of one phase. Those of whole samples don't fit bytes, but aren't needed.
template <typename Math>
class Filter {
public:
    explicit Filter(const std::int16_t* taps) {
        // Two taps share a lane, the earlier one in the low byte: -4 and 125 become 252 + 32000.
        // Masking keeps the sign of the low one out of the high one.
        for (int i = 0; i < 4; ++i) taps_[i] = allLanes((taps[2 * i] & 255) | taps[2 * i + 1] * 256);
    }
    // Eight places, each of eight samples that are `between` apart. Less kMiddle.
    Lanes addUp(const std::uint8_t* from, std::ptrdiff_t between) const {
        // Taking kMiddle off first is as good as last, since the arithmetic wraps. Only the
        // complete sum has to fit 16 bits with a sign.
        Values sums = Values{} - kMiddle;
        for (const Lanes taps : taps_) {
            const auto first = loadStart<Samples>(from);
            const auto second = loadStart<Samples>(from + between);
            sums += Math::addPairs(firstInTurn(first, second), taps);
            from += 2 * between;
        }
        return reinterpret_cast<Lanes>(sums);
    }

private:
    Lanes taps_[4];
};

// The first four or all eight.
void store(Lanes samples, std::uint8_t* to, int count) {
    // What is left of a row is 4 in a block of that width, else 8 or more. Storing eight for the
    // former would overwrite the samples beside the block.
    if (count >= 8) return storeClamped(samples, to);
    storeClamped<4>(samples, to);
}

// Rows or columns of samples.
template <typename Math>
void interpolateAlong(const Source& from, std::ptrdiff_t between, Filter<Math> filter, std::uint8_t* to,
                      std::ptrdiff_t stride, int width, int height) {
    for (int y = 0; y < height; ++y, to += stride)
        for (int x = 0; x < width; x += 8) {
            // An even area of 200 adds up to 25600 - 16384 = 9216; (9216 + 64) >> 7 is 72, and 128
            // more is 200 again.
            const Lanes sums = filter.addUp(from.data + y * from.stride + x, between);
            store(((sums + 64) >> 7) + 128, to + x, width - x);
        }
}

// Both, eight columns at a time.
template <typename Math>
void interpolateBoth(const Source& from, Filter<Math> across, const std::int16_t* down, std::uint8_t* to,
                     std::ptrdiff_t stride, int width, int height) {
    // An entry serves up to four rows of the result, each time with another pair of taps, so the
    // pass across is done once per row. A height of 128 needs 134 entries.
    struct {
        Lanes low, high;
    } pairs[kMostSide + kTaps];  // of sums in this row and the next one
    Lanes taps[4];
    // Even lanes get the earlier tap and odd ones the later, as sums of two rows take turns in the
    // pairs.
    for (int i = 0; i < 4; ++i)
        for (int lane = 0; lane < 8; ++lane) taps[i][lane] = down[2 * i + lane % 2];
    for (int x = 0; x < width; x += 8) {
        Lanes last = across.addUp(from.data + x, 1);
        // Eight taps need height + 7 rows. One was read before the loop, and each turn reads the
        // next.
        for (int y = 0; y < height + kTaps - 2; ++y) {
            const Lanes next = across.addUp(from.data + (y + 1) * from.stride + x, 1);
            pairs[y] = {firstInTurn(last, next), secondInTurn(last, next)};
            last = next;
        }
        for (int y = 0; y < height; ++y) {
            // Nothing is rounded between the passes, so both factors of 128 go at once: 14 bits,
            // with half of that, 8192, added first. For an even area of 200 the sums of 9216
            // become 9216 * 128, which leaves 72 after the shift.
            WideLanes low = WideLanes{} + 8192, high = low;
            for (int i = 0; i < 4; ++i) {
                low += addPairs(pairs[y + 2 * i].low, taps[i]);
                high += addPairs(pairs[y + 2 * i].high, taps[i]);
            }
            store(narrowed(low >> 14, high >> 14) + 128, to + y * stride + x, width - x);
        }
    }
}

// From a reference of another size: each column and each row has taps of its own.
void interpolateScaled(const Source& from, const Track& across, const Track& down, const Taps& taps,
                       std::uint8_t* to, std::ptrdiff_t stride, int width, int height) {
    // At step 32, 128 rows reach over (127 * 32 + 15) >> 4 = 254 plus 8 rows, 262 in all, so 264
    // are enough. A larger step would run past the end.
    std::int16_t sums[(2 * kMostSide + kTaps) * kMostSide];  // references are twice as large at most
    const int rows = down.reach(height);
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < width; ++x) {
            // The low four bits choose the taps and the rest the sample: phase 5 and step 24 put x
            // = 3 at 77, which is sample 4 and phase 13. Phase 0 can come up as well; its tap of
            // 128 works here because sums are of type int.
            const int place = across.phase + x * across.step;
            sums[y * width + x] = static_cast<std::int16_t>(
                sumOf(taps[place & 15], from.data + y * from.stride + (place >> 4), 1) - kMiddle);
        }
    for (int y = 0; y < height; ++y, to += stride) {
        const int place = down.phase + y * down.step;
        for (int x = 0; x < width; ++x) {
            const int sum = sumOf(taps[place & 15], sums + (place >> 4) * width + x, width);
            to[x] = static_cast<std::uint8_t>(std::clamp(((sum + 8192) >> 14) + 128, 0, 255));
        }
    }
}

// As the compiler knows the size of a row, it copies it without a call.
template <int kWidth>
void copyRows(const Source& from, std::uint8_t* to, std::ptrdiff_t stride, int height) {
    for (int y = 0; y < height; ++y) std::memcpy(to + y * stride, from.data + y * from.stride, kWidth);
}

void copy(const Source& from, std::uint8_t* to, std::ptrdiff_t stride, int width, int height) {
    switch (width) {
        case 4:
            return copyRows<4>(from, to, stride, height);
        case 8:
            return copyRows<8>(from, to, stride, height);
        case 16:
            return copyRows<16>(from, to, stride, height);
        case 32:
            return copyRows<32>(from, to, stride, height);
        case 64:
            return copyRows<64>(from, to, stride, height);
        // Whatever has no case of its own is copied as 128 samples, so another width would need
        // one.
        default:
            return copyRows<128>(from, to, stride, height);
    }
}

template <typename Math>
void interpolate(const Source& from, const Track& across, const Track& down, const Taps& taps,
                 std::uint8_t* to, std::ptrdiff_t stride, int width, int height) {
    // With steps the phase changes from sample to sample, so a first phase of 0 doesn't mean that
    // taps can be left out. Without them, an axis of phase 0 is taken as it is; follow() sets
    // isWhole by the same rule, and the two must change together.
    if (across.step != kUnscaled || down.step != kUnscaled) {
        interpolateScaled(from, across, down, taps, to, stride, width, height);
    } else if (across.phase != 0 && down.phase != 0) {
        interpolateBoth<Math>(from, Filter<Math>(taps[across.phase]), taps[down.phase], to, stride, width,
                              height);
    } else if (across.phase != 0) {
        interpolateAlong<Math>(from, 1, Filter<Math>(taps[across.phase]), to, stride, width, height);
    } else if (down.phase != 0) {
        interpolateAlong<Math>(from, from.stride, Filter<Math>(taps[down.phase]), to, stride, width, height);
    } else {
        copy(from, to, stride, width, height);
    }
}

// The index is picture.processor, so the order here has to be that of its values.
constexpr std::array kInterpolate{interpolate<AnyMath>, platform::Versions<interpolate<Sse41Math>>::kAll[1],
                                  platform::Versions<interpolate<Sse41Math>>::kAll[2]};

// A part of a reference. Outside the picture its edge goes on.
class Window {
public:
    // Where all samples needed lie in the plane, the result points right at them and nothing is
    // copied. Otherwise it points into samples_, so the window has to outlive it and can serve
    // just one source at a time.
    Source at(const Plane& plane, const Track& across, const Track& down, int width, int height) {
        const int x = across.first(), y = down.first();
        const int columns = across.reach(width), rows = down.reach(height);
        if (x >= 0 && y >= 0 && x + columns <= plane.width && y + rows <= plane.height)
            return {plane.at(x, y), plane.stride};
        for (int i = 0; i < rows; ++i)
            copyWithEdges(plane.at(0, std::clamp(y + i, 0, plane.height - 1)), plane.width, x, columns,
                          samples_ + i * kSide);
        return {samples_, kSide};
    }

private:
    // The longest reach is 262 samples, for a side of 128 in a reference twice as large.
    static constexpr int kSide = 272;
    std::uint8_t samples_[kSide * kSide];
};

// The scale has 14 bits behind the point: 100 at 32768 gives 200. Places in 1/16 samples times the
// scale go beyond 32 bits, hence the wider value.
int scaled(std::int64_t value, int scale) { return static_cast<int>(value * scale >> 14); }

// A block or a part of one, in one plane or in both of colour.
struct Target {
    int firstPlane, lastPlane;
    int x, y;  // within the block
    int width, height;
    // The limits of a vector depend on these even where only a part is predicted.
    int planeWidth, planeHeight;  // of the whole block
};

// Along one axis of a plane in which a sample stands for 1 << shift of luma. The vector is that of the block,
// whose place and the picture's end count units of 8x8 luma samples; its side and the part's offset, samples.
Track follow(int vector, int place, int end, int shift, int side, int offset, int scale, bool hasSteps) {
    const int first = 8 * place >> shift, behind = 8 * end >> shift;
    // Vectors count 1/8 luma samples, which is 1/16 sample in a plane of half the size; otherwise
    // they are doubled. The clamp lets a block go just beyond the picture, where there is only the
    // edge to read: at place 0 a side of 8 can move by -16 * 12, that is 12 samples to the left or
    // up.
    vector = std::clamp(vector * (1 << (1 - shift)), -16 * (first + side + 4), 16 * (behind - first + 3));
    int start = first + offset;
    if (scale != Reference::kSameSize) {
        // Scaling the start drops its fraction, and the second term puts that back in 1/16
        // samples. For luma at place 1 with a scale of 21504, the start is 10.5, cut to 10; 128
        // becomes 168, whose low four bits are 8, half a sample.
        start = scaled(start, scale);
        vector = scaled(vector, scale) + (scaled(16 * std::int64_t{8 * place + offset}, scale) & 15);
    }
    // The mask and the shift both round down, so they fit together for negative vectors too: -5 is
    // one sample back and phase 11.
    const int phase = vector & 15;
    return {start + (vector >> 4), phase, scale >> 10, phase == 0 && !hasSteps};
}

// Pass 0 writes the picture; pass 1 predicts into a buffer and averages that into the same place,
// so it must come second. One pair of tracks serves all planes of the target, as both planes of
// colour have the same size.
void predictPart(const PictureState& picture, const Block& block, const Target& target, int pass,
                 Vector vector) {
    const Reference& reference = picture.references[static_cast<std::size_t>(block.info.references[pass])];
    const int shiftX = picture.shiftX(target.firstPlane), shiftY = picture.shiftY(target.firstPlane);
    // interpolateScaled() uses taps both ways, so steps on one axis make the other read its extra
    // samples as well.
    const bool hasSteps = reference.scaleX >> 10 != kUnscaled || reference.scaleY >> 10 != kUnscaled;
    const Track across = follow(vector.x, block.column, picture.columns, shiftX, target.planeWidth, target.x,
                                reference.scaleX, hasSteps);
    const Track down = follow(vector.y, block.row, picture.rows, shiftY, target.planeHeight, target.y,
                              reference.scaleY, hasSteps);
    const auto predict = kInterpolate[static_cast<std::size_t>(picture.processor)];
    const Taps& taps = kFilters[block.info.filter];
    for (int i = target.firstPlane; i <= target.lastPlane; ++i) {
        const Plane &from = reference.frame->plane(i), &to = picture.frame->plane(i);
        std::uint8_t* const result =
            to.at((block.column * 8 >> shiftX) + target.x, (block.row * 8 >> shiftY) + target.y);
        // There would be no edge to repeat, and the clamp in Window::at() would get an upper bound
        // of -1.
        if (from.width == 0 || from.height == 0) {  // a reference one sample wide or high has no colour
            for (int y = 0; y < target.height; ++y) std::fill_n(result + y * to.stride, target.width, 128);
            continue;
        }
        Window window;
        const Source source = window.at(from, across, down, target.width, target.height);
        if (pass == 0) {
            predict(source, across, down, taps, result, to.stride, target.width, target.height);
            continue;
        }
        std::uint8_t second[kMostSide * kMostSide];
        predict(source, across, down, taps, second, kMostSide, target.width, target.height);
        for (int y = 0; y < target.height; ++y) {
            // The two never overlap, and saying so lets the compiler average many samples at once.
            // Halves are rounded up: 100 and 103 give 102.
            std::uint8_t* __restrict row = result + y * to.stride;
            const std::uint8_t* __restrict other = second + y * kMostSide;
            for (int x = 0; x < target.width; ++x)
                row[x] = static_cast<std::uint8_t>((row[x] + other[x] + 1) >> 1);
        }
    }
}

// Where a sample of a plane stands for several parts, they are averaged.
Vector vectorOf(const ModeInfo& info, int part, std::size_t pass, int shiftX, int shiftY) {
    const auto of = [&](int which) { return info.parts[static_cast<std::size_t>(which & 3)].vectors[pass]; };
    if (!shiftX && !shiftY) return of(part);
    Vector sum;
    // Rounds to the nearest, halves away from zero, so that opposite vectors stay opposite: 6 / 4
    // gives 2 and -6 / 4 gives -2. A shift would round both the same way.
    const auto mean = [](int value, int count) {
        return static_cast<std::int16_t>((value + (value < 0 ? -count : count) / 2) / count);
    };
    if (shiftX && shiftY) {
        int x = 0, y = 0;
        for (int i = 0; i < 4; ++i) {
            x += of(i).x;
            y += of(i).y;
        }
        return {mean(x, 4), mean(y, 4)};
    }
    const Vector a = of(part), b = of(part + 1);
    sum = {mean(a.x + b.x, 2), mean(a.y + b.y, 2)};
    return sum;
}

}  // namespace

// Luma goes first and alone, then both planes of colour together. The references named by the
// block must have a frame by now, and the samples they are read at must be final.
void predictInter(const PictureState& picture, const Block& block) {
    const ModeInfo& info = block.info;
    for (const auto& [first, last] : {std::pair{0, 0}, {1, 2}}) {
        const int shiftX = picture.shiftX(first), shiftY = picture.shiftY(first);
        const int width = 4 * widthIn4(block.size) >> shiftX, height = 4 * heightIn4(block.size) >> shiftY;
        for (int pass = 0; pass < (info.isCompound() ? 2 : 1); ++pass) {
            // Parts are predicted in pieces of 4x4 samples, counted row by row in each plane. In
            // luma a block of 8x8 has pieces 0 to 3; in 4:2:0 its colour is a single piece, for
            // which vectorOf() averages all four vectors.
            if (!info.hasParts()) {
                predictPart(picture, block, {first, last, 0, 0, width, height, width, height}, pass,
                            info.vectors[static_cast<std::size_t>(pass)]);
                continue;
            }
            int part = 0;
            for (int y = 0; y < height; y += 4)
                for (int x = 0; x < width; x += 4, ++part)
                    predictPart(picture, block, {first, last, x, y, 4, 4, width, height}, pass,
                                vectorOf(info, part, static_cast<std::size_t>(pass), shiftX, shiftY));
        }
    }
}

}  // namespace codecs::svac2
