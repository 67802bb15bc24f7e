#include <algorithm>
#include <cstring>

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
    int start = 0;
    int phase = 0;
    int step = kUnscaled;

    bool isWhole() const { return phase == 0 && step == kUnscaled; }
    // How many samples are read for so many.
    int reach(int count) const { return (((count - 1) * step + phase) >> 4) + (isWhole() ? 1 : kTaps); }
    int first() const { return isWhole() ? start : start - kTapsBefore; }
};

struct Source {
    const std::uint8_t* data;
    std::ptrdiff_t stride;
};

std::uint8_t clipped(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// Eight samples or sums, `between` apart, by their taps.
template <typename Value>
int sumOf(const std::int16_t* t, const Value* v, std::ptrdiff_t between) {
    return t[0] * v[0] + t[1] * v[between] + t[2] * v[2 * between] + t[3] * v[3 * between] +
           t[4] * v[4 * between] + t[5] * v[5 * between] + t[6] * v[6 * between] + t[7] * v[7 * between];
}

// Samples add up to something between -14280 and 46920. Less this, it fits 16 bits, of which the processor
// takes eight at once. Since taps are 128 together, 128 is missing in the end, after one pass or two.
constexpr int kMiddle = 128 * 128;

void addUp(const Source& from, std::ptrdiff_t between, const std::int16_t* taps,
           std::int16_t* __restrict sums, int width, int height) {
    for (int y = 0; y < height; ++y, sums += width)
        for (int x = 0; x < width; ++x)
            sums[x] =
                static_cast<std::int16_t>(sumOf(taps, from.data + y * from.stride + x, between) - kMiddle);
}

// Row by row; each column has its own taps.
void addUpScaled(const Source& from, const Track& track, const Taps& taps, std::int16_t* sums, int width,
                 int height) {
    for (int y = 0; y < height; ++y, sums += width)
        for (int x = 0; x < width; ++x) {
            const int place = track.phase + x * track.step;
            const std::uint8_t* const first = from.data + y * from.stride + (place >> 4);
            sums[x] = static_cast<std::int16_t>(sumOf(taps[place & 15], first, 1) - kMiddle);
        }
}

void finish(const std::int16_t* sums, std::uint8_t* __restrict to, std::ptrdiff_t stride, int width,
            int height) {
    for (int y = 0; y < height; ++y, to += stride, sums += width)
        for (int x = 0; x < width; ++x) {
            const auto rounded = static_cast<std::int16_t>(sums[x] + 64);
            to[x] = clipped((rounded >> 7) + 128);
        }
}

// The second pass, over rows of sums.
void finishDown(const std::int16_t* sums, const std::int16_t* taps, std::uint8_t* __restrict to,
                std::ptrdiff_t stride, int width, int height) {
    for (int y = 0; y < height; ++y, to += stride, sums += width)
        for (int x = 0; x < width; ++x) {
            const auto rounded = static_cast<std::int16_t>((sumOf(taps, sums + x, width) + 8192) >> 14);
            to[x] = clipped(rounded + 128);
        }
}

void interpolate(const Source& from, const Track& across, const Track& down, const Taps& taps,
                 std::uint8_t* to, std::ptrdiff_t toStride, int width, int height) {
    if (across.isWhole() && down.isWhole()) {
        for (int y = 0; y < height; ++y)
            std::memcpy(to + y * toStride, from.data + y * from.stride, static_cast<std::size_t>(width));
        return;
    }
    std::int16_t sums[(2 * kMostSide + kTaps) * kMostSide];  // references are twice as large at most
    const auto addUpAcross = [&](int rows) {
        if (across.step == kUnscaled)
            addUp(from, 1, taps[across.phase], sums, width, rows);
        else
            addUpScaled(from, across, taps, sums, width, rows);
    };
    // Visits rows that have the same taps: where they begin in the result and in the source.
    const auto forRows = [&](auto visit) {
        if (down.step == kUnscaled) return visit(0, 0, taps[down.phase], height);
        for (int y = 0; y < height; ++y) {
            const int place = down.phase + y * down.step;
            visit(y, place >> 4, taps[place & 15], 1);
        }
    };
    if (down.isWhole()) {
        addUpAcross(height);
        finish(sums, to, toStride, width, height);
    } else if (across.isWhole()) {
        forRows([&](int y, int first, const std::int16_t* t, int rows) {
            addUp({from.data + first * from.stride, from.stride}, from.stride, t, sums + y * width, width,
                  rows);
        });
        finish(sums, to, toStride, width, height);
    } else {
        addUpAcross(down.reach(height));
        forRows([&](int y, int first, const std::int16_t* t, int rows) {
            finishDown(sums + first * width, t, to + y * toStride, toStride, width, rows);
        });
    }
}

// A part of a reference. Outside the picture its edge goes on.
class Window {
public:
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
    static constexpr int kSide = 272;
    std::uint8_t samples_[kSide * kSide];
};

int scaled(std::int64_t value, int scale) { return static_cast<int>(value * scale >> 14); }

// A block or a part of one, in one plane.
struct Target {
    int plane;
    int x, y;  // within the block
    int width, height;
    int planeWidth, planeHeight;  // of the whole block
};

// Along one axis. `vector`: in 1/16 sample of the plane, `from` and `end` are the block's distances to the
// edges of the picture in 1/8 luma sample, `shift` says how many luma samples a sample stands for.
Track follow(int vector, int from, int end, int shift, int blockSize, int offset, int scale, int step) {
    const int toPlane = 1 - shift, margin = (blockSize + 4) * 16;
    vector = std::clamp(vector, from * (1 << toPlane) - margin, end * (1 << toPlane) + margin - 16);
    int start = (-from >> (3 + shift)) + offset;
    if (scale != Reference::kSameSize) {
        start = scaled(start, scale);
        vector = scaled(vector, scale) + (scaled(16 * std::int64_t{-from / 8 + offset}, scale) & 15);
    }
    return {start + (vector >> 4), vector & 15, step};
}

void predictPart(const PictureState& picture, const Block& block, const Target& target, int pass,
                 Vector vector) {
    const Reference& reference = picture.references[static_cast<std::size_t>(block.info.references[pass])];
    const Plane &from = reference.frame->plane(target.plane), &to = picture.frame->plane(target.plane);
    const int shiftX = picture.shiftX(target.plane), shiftY = picture.shiftY(target.plane);
    std::uint8_t* const result =
        to.at((block.column * 8 >> shiftX) + target.x, (block.row * 8 >> shiftY) + target.y);
    if (from.width == 0 || from.height == 0) {  // a reference one sample wide or high has no colour
        for (int y = 0; y < target.height; ++y) std::fill_n(result + y * to.stride, target.width, 128);
        return;
    }
    const bool isScaled = reference.isScaled();
    const Track across = follow(
        vector.x * (1 << (1 - shiftX)), -64 * block.column,
        64 * (picture.columns - widthIn8(block.size) - block.column), shiftX, target.planeWidth, target.x,
        isScaled ? reference.scaleX : Reference::kSameSize, isScaled ? reference.stepX() : kUnscaled);
    const Track down =
        follow(vector.y * (1 << (1 - shiftY)), -64 * block.row,
               64 * (picture.rows - heightIn8(block.size) - block.row), shiftY, target.planeHeight, target.y,
               isScaled ? reference.scaleY : Reference::kSameSize, isScaled ? reference.stepY() : kUnscaled);
    const auto predict = versionFor<interpolate>(picture.processor);
    Window window;
    const Source source = window.at(from, across, down, target.width, target.height);
    if (pass == 0) {
        predict(source, across, down, kFilters[block.info.filter], result, to.stride, target.width,
                target.height);
        return;
    }
    std::uint8_t second[kMostSide * kMostSide];
    predict(source, across, down, kFilters[block.info.filter], second, kMostSide, target.width,
            target.height);
    for (int y = 0; y < target.height; ++y) {
        std::uint8_t* __restrict row = result + y * to.stride;
        const std::uint8_t* __restrict other = second + y * kMostSide;
        for (int x = 0; x < target.width; ++x)
            row[x] = static_cast<std::uint8_t>((row[x] + other[x] + 1) >> 1);
    }
}

// Where a sample of a plane stands for several parts, they are averaged.
Vector vectorOf(const ModeInfo& info, int part, std::size_t pass, int shiftX, int shiftY) {
    const auto of = [&](int which) { return info.parts[static_cast<std::size_t>(which & 3)].vectors[pass]; };
    if (!shiftX && !shiftY) return of(part);
    Vector sum;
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

void predictInter(const PictureState& picture, const Block& block) {
    const ModeInfo& info = block.info;
    for (int plane = 0; plane < 3; ++plane) {
        const int shiftX = picture.shiftX(plane), shiftY = picture.shiftY(plane);
        const int width = 4 * widthIn4(block.size) >> shiftX, height = 4 * heightIn4(block.size) >> shiftY;
        for (int pass = 0; pass < (info.isCompound() ? 2 : 1); ++pass) {
            if (!info.hasParts()) {
                predictPart(picture, block, {plane, 0, 0, width, height, width, height}, pass,
                            info.vectors[static_cast<std::size_t>(pass)]);
                continue;
            }
            int part = 0;
            for (int y = 0; y < height; y += 4)
                for (int x = 0; x < width; x += 4, ++part)
                    predictPart(picture, block, {plane, x, y, 4, 4, width, height}, pass,
                                vectorOf(info, part, static_cast<std::size_t>(pass), shiftX, shiftY));
        }
    }
}

}  // namespace codecs::svac2
