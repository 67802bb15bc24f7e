/*
 * Predicts macroblocks from a reference picture with vectors in halves of a sample. predict splits
 * a macroblock into the blocks that its kind of motion asks for; for each one a Window gives the
 * samples and interpolate forms those that lie between. average predicts into a buffer of its own
 * and mixes that with the target, so a predict into the same target has to come first.
 */
#include "codecs/video/mpeg4/Prediction.h"

#include <algorithm>

#include "codecs/video/EdgeCopy.h"

namespace codecs::mpeg4 {
namespace {

// Rows of a frame, or of one of its fields.
struct Rows {
    // Row i is row first + i * step of the frame: row 3 of field 1 is row 7.
    int first = 0;
    int step = 1;
};
constexpr Rows kFrame;
constexpr Rows fieldRows(int which) { return {which, 2}; }

struct Source {
    const std::uint8_t* data;
    std::ptrdiff_t stride;
};

// A part of a reference, copied only where it goes beyond an edge. That is always the edge of the frame.
class Window {
public:
    // The result can point into this window, so it holds only as long as the window lives and
    // until the next call.
    Source at(const Plane& plane, Rows rows, int x, int y, int width, int height) {
        // As a row of the frame: 9 rows of field 1 from y = 10 end at 18 * 2 + 1 = 37.
        const int last = (y + height - 1) * rows.step + rows.first;
        if (x >= 0 && y >= 0 && x + width <= plane.width && last < plane.height) [[likely]]
            return {plane.at(x, y * rows.step + rows.first), plane.stride * rows.step};
        for (int i = 0; i < height; ++i) {
            // Clamped after the step to frame rows: in a plane 480 high, row 240 of field 0 would
            // be 480 and becomes 479, a row of the other field.
            const int row = std::clamp((y + i) * rows.step + rows.first, 0, plane.height - 1);
            copyWithEdges(plane.at(0, row), plane.width, x, width, samples_ + i * kStride);
        }
        return {samples_, kStride};
    }

private:
    // Holds the largest block, 16 by 16 with one more column and row for halves.
    static constexpr int kStride = 32;
    std::uint8_t samples_[17 * kStride];
};

template <int Width, typename Sample>
void fill(std::uint8_t* __restrict to, std::ptrdiff_t stride, int height, const Source& from, Sample sample) {
    // __restrict promises that source and target don't overlap, so a picture can't be predicted
    // from itself.
    const std::uint8_t* __restrict in = from.data;
    for (; height > 0; --height, to += stride, in += from.stride)
        for (int i = 0; i < Width; ++i) to[i] = static_cast<std::uint8_t>(sample(in + i));
}

template <int Width>
void interpolate(const Source& from, Vector half, int rounding, std::uint8_t* to, std::ptrdiff_t stride,
                 int height) {
    const std::ptrdiff_t below = from.stride;
    // 3 and 4 give 4 with rounding 0, and 3 with rounding 1.
    const int one = 1 - rounding, two = 2 - rounding;
    if (half.x && half.y)
        fill<Width>(to, stride, height, from, [=](const std::uint8_t* s) {
            return (s[0] + s[1] + s[below] + s[below + 1] + two) >> 2;
        });
    else if (half.x)
        fill<Width>(to, stride, height, from,
                    [=](const std::uint8_t* s) { return (s[0] + s[1] + one) >> 1; });
    else if (half.y)
        fill<Width>(to, stride, height, from,
                    [=](const std::uint8_t* s) { return (s[0] + s[below] + one) >> 1; });
    else
        fill<Width>(to, stride, height, from, [](const std::uint8_t* s) { return s[0]; });
}

// The place of the block in its plane; y counts the `rows`.
template <int Width>
void predictBlock(const Plane& from, Rows rows, int x, int y, int height, Vector vector, int rounding,
                  std::uint8_t* to, std::ptrdiff_t stride) {
    // A vector of -3 is -1.5 samples: >> 1 goes down to -2 and & 1 leaves a half, so the half is
    // added to the right or downwards for negative vectors too.
    const Vector half{vector.x & 1, vector.y & 1};
    Window window;
    const Source part =
        window.at(from, rows, x + (vector.x >> 1), y + (vector.y >> 1), Width + half.x, height + half.y);
    interpolate<Width>(part, half, rounding, to, stride, height);
}

// Chroma has half as many samples; what lies between halves counts as a half.
Vector chromaOf(Vector vector) { return {vector.x >> 1 | (vector.x & 1), vector.y >> 1 | (vector.y & 1)}; }
Vector chromaOf(const std::array<Vector, 4>& vectors) {
    // By sixteenths of a chroma sample: 0 to 2 go down to the whole sample, 3 to 13 to the half,
    // 14 and 15 up to the next whole one. The shift by 3 counts the half from 8 on, so a sum of 5
    // gives 0 + 1, 13 gives 1 + 0 and 14 gives 1 + 1.
    constexpr int kRounded[16] = {0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 1, 1};
    Vector sum;
    for (const Vector& each : vectors) {
        sum.x += each.x;
        sum.y += each.y;
    }
    return {(sum.x >> 3) + kRounded[sum.x & 15], (sum.y >> 3) + kRounded[sum.y & 15]};
}

}  // namespace

void predict(const Planes& from, int column, int row, const Motion& motion, int rounding, const Target& to) {
    const int x = column * 16, y = row * 16;
    if (motion.kind == Motion::Fields) {
        for (std::size_t i = 0; i < 2; ++i) {
            const Rows rows = fieldRows(motion.sources[i]);
            const Vector vector = motion.fields[i], chroma = chromaOf(vector);
            // Places count in rows of a field: macroblock row 3 begins at frame row 48, so at row
            // 24 of a luma field and row 12 of a chroma field. The target takes every second row
            // from row i on, whichever field the source is.
            predictBlock<16>(from[0], rows, x, y / 2, 8, vector, rounding,
                             to.data[0] + static_cast<std::ptrdiff_t>(i) * to.strides[0], to.strides[0] * 2);
            for (std::size_t p = 1; p < 3; ++p)
                predictBlock<8>(from[p], rows, x / 2, y / 4, 4, chroma, rounding,
                                to.data[p] + static_cast<std::ptrdiff_t>(i) * to.strides[p],
                                to.strides[p] * 2);
        }
        return;
    }
    if (motion.kind == Motion::One) {
        predictBlock<16>(from[0], kFrame, x, y, 16, motion.vectors[0], rounding, to.data[0], to.strides[0]);
    } else {
        for (int i = 0; i < 4; ++i) {
            const int right = i % 2 * 8, down = i / 2 * 8;
            predictBlock<8>(from[0], kFrame, x + right, y + down, 8,
                            motion.vectors[static_cast<std::size_t>(i)], rounding,
                            to.data[0] + down * to.strides[0] + right, to.strides[0]);
        }
    }
    // Chroma is one 8x8 block for each plane even with four vectors, so these have to become one.
    const Vector chroma = motion.kind == Motion::One ? chromaOf(motion.vectors[0]) : chromaOf(motion.vectors);
    for (std::size_t p = 1; p < 3; ++p)
        predictBlock<8>(from[p], kFrame, x / 2, y / 2, 8, chroma, rounding, to.data[p], to.strides[p]);
}

void average(const Planes& from, int column, int row, const Motion& motion, const Target& to) {
    std::uint8_t samples[3][16 * 16];
    Target second;
    for (std::size_t p = 0; p < 3; ++p) {
        second.data[p] = samples[p];
        // Packed without gaps, as `mean` steps through the second prediction by Size.
        second.strides[p] = p == 0 ? 16 : 8;
    }
    predict(from, column, row, motion, 0, second);
    const auto mean = []<int Size>(std::uint8_t* __restrict first, std::ptrdiff_t stride,
                                   const std::uint8_t* __restrict other) {
        for (int i = 0; i < Size; ++i, first += stride, other += Size)
            for (int j = 0; j < Size; ++j)
                first[j] = static_cast<std::uint8_t>((first[j] + other[j] + 1) >> 1);
    };
    mean.operator()<16>(to.data[0], to.strides[0], samples[0]);
    for (std::size_t p = 1; p < 3; ++p) mean.operator()<8>(to.data[p], to.strides[p], samples[p]);
}

}  // namespace codecs::mpeg4
