#include "qzplay/Src/ImageProcessor/StableProc.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <utility>

namespace qzplay {
namespace {

// Pictures are left out at high speeds, and some recorders count in the order of decoding.
constexpr int kNextFrames = 8;
constexpr int kFarthest = 8;      // a shift is at most that part of the smaller side
constexpr int kSlack = 64;        // the camera may shake around a place by that part of it
constexpr double kSlowness = 16;  // pictures
constexpr int kOtherScene = 24;   // mean difference of a sample
constexpr int kOtherDetails = 6;  // people have moved, or the light
constexpr int kSmallest = 64;

void movePlane(const VideoDecodeOutput& source, const VideoDecodeOutput& target, int plane, int x, int y) {
    const int width = source.widths[plane], height = source.heights[plane];
    const int left = std::clamp(x, 0, width - 1), right = std::clamp(width + x, 1, width);
    for (int row = 0; row < height; ++row) {
        const std::uint8_t* const from =
            source.planes[plane] + std::ptrdiff_t{source.strides[plane]} * std::clamp(row - y, 0, height - 1);
        std::uint8_t* const to = target.planes[plane] + std::ptrdiff_t{target.strides[plane]} * row;
        std::memset(to, from[0], static_cast<std::size_t>(left));
        std::memcpy(to + left, from + left - x, static_cast<std::size_t>(right - left));
        std::memset(to + right, from[width - 1], static_cast<std::size_t>(width - right));
    }
}

}  // namespace

int CStableProc::Path::follow(int place, int slack, int farthest) {
    slow += (place - slow) / kSlowness;
    shown = std::clamp(shown, slow - slack, slow + slack);
    shown = std::clamp<double>(shown, place - farthest, place + farthest);
    return place - static_cast<int>(std::lround(shown));
}

void CStableProc::halve(Pyramid& pyramid) {
    for (std::size_t level = 1; level < pyramid.levels.size(); ++level) {
        const Luma& large = pyramid.levels[level - 1];
        const int width = large.width / 2, height = large.height / 2;
        std::vector<std::uint8_t>& memory = pyramid.memory[level];
        memory.resize(static_cast<std::size_t>(width * height));
        for (int y = 0; y < height; ++y) {
            const std::uint8_t* const upper = large.samples + std::ptrdiff_t{large.stride} * y * 2;
            const std::uint8_t* const lower = upper + large.stride;
            std::uint8_t* const __restrict to = memory.data() + std::ptrdiff_t{width} * y;
            for (int x = 0; x < width; ++x)
                to[x] = static_cast<std::uint8_t>(
                    (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
        }
        pyramid.levels[level] = {width, height, width, memory.data()};
    }
}

// The mean difference in 256ths, when what is at x, y now was at x + shift.x, y + shift.y before. Looks at
// every `step`th row, and not at a margin that shifts can reach beyond.
int CStableProc::difference(const Luma& now, const Luma& before, Shift shift, int margin, int step) {
    std::int64_t sum = 0, count = 0;
    const int width = now.width - 2 * margin;
    for (int y = margin; y < now.height - margin; y += step) {
        const std::uint8_t* const one = now.samples + std::ptrdiff_t{now.stride} * y + margin;
        const std::uint8_t* const other =
            before.samples + std::ptrdiff_t{before.stride} * (y + shift.y) + margin + shift.x;
        int ofRow = 0;
        for (int x = 0; x < width; ++x) ofRow += std::abs(one[x] - other[x]);
        sum += ofRow;
        count += width;
    }
    return static_cast<int>(sum * 256 / std::max<std::int64_t>(count, 1));
}

CStableProc::Shift CStableProc::nearest(const Luma& now, const Luma& before, Shift guess, int radius,
                                        int margin, int step) {
    Shift best = guess;
    int least = std::numeric_limits<int>::max();
    for (int y = std::max(guess.y - radius, -margin); y <= std::min(guess.y + radius, margin); ++y) {
        for (int x = std::max(guess.x - radius, -margin); x <= std::min(guess.x + radius, margin); ++x) {
            const int found = difference(now, before, {x, y}, margin, step);
            if (found >= least) continue;
            least = found;
            best = {x, y};
        }
    }
    return best;
}

// How far the camera has moved since the reference: roughly in the smallest picture, then finer and finer.
// False when that shows something else.
bool CStableProc::find(Shift& moved) {
    const int farthest = std::min(now_.levels[0].width, now_.levels[0].height) / kFarthest;
    moved = {};
    for (int level = Pyramid::kLevels - 1; level >= 0; --level) {
        const auto at = static_cast<std::size_t>(level);
        const int margin = farthest >> level;
        const bool isFirst = level == Pyramid::kLevels - 1;
        moved = nearest(now_.levels[at], reference_.levels[at], {moved.x * 2, moved.y * 2},
                        isFirst ? margin : 1, margin, level == 0 ? 4 : 1);
    }
    const int found =
        difference(now_.levels[1], reference_.levels[1], {moved.x / 2, moved.y / 2}, farthest / 2, 1);
    if (found > kOtherScene * 256) return false;
    const bool isFar = std::max(std::abs(moved.x), std::abs(moved.y)) > farthest / 2;
    const Shift place = referencePlace_ + moved;
    if (isFar || found > kOtherDetails * 256) keepAsReference(place);
    moved = place;
    return true;
}

void CStableProc::keepAsReference(Shift place) {
    const Luma& luma = now_.levels[0];
    std::vector<std::uint8_t>& memory = reference_.memory[0];
    memory.resize(static_cast<std::size_t>(luma.width * luma.height));
    for (int y = 0; y < luma.height; ++y)
        std::memcpy(memory.data() + std::ptrdiff_t{luma.width} * y,
                    luma.samples + std::ptrdiff_t{luma.stride} * y, static_cast<std::size_t>(luma.width));
    reference_.levels[0] = {luma.width, luma.height, luma.width, memory.data()};
    halve(reference_);
    referencePlace_ = place;
}

// By how much this picture has to be moved.
CStableProc::Shift CStableProc::follow(const VideoDecodeOutput& source, int frame) {
    now_.levels[0] = {source.widths[0], source.heights[0], source.strides[0], source.planes[0]};
    halve(now_);
    const Luma &now = now_.levels[0], &before = reference_.levels[0];
    const bool isNext = std::abs(std::int64_t{frame} - lastFrame_) <= kNextFrames &&
                        now.width == before.width && now.height == before.height;
    const bool isSameFrame = frame == std::exchange(lastFrame_, frame);
    Shift place;
    if (!isNext || !find(place)) {
        keepAsReference({});
        across_ = down_ = {};
        return lastPlace_ = lastShift_ = {};
    }
    // The same picture once more, for the sake of another effect: it stays where it is.
    if (isSameFrame && place == lastPlace_) return lastShift_;
    lastPlace_ = place;
    const int side = std::min(now.width, now.height);
    const int slack = std::max(side / kSlack, 4), farthest = side / kFarthest;
    return lastShift_ = {across_.follow(place.x, slack, farthest), down_.follow(place.y, slack, farthest)};
}

int CStableProc::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) {
    const bool isLarge = std::min(source.widths[0], source.heights[0]) >= kSmallest;
    const Shift shift = isLarge ? follow(source, frame) : Shift{};
    if (shift.x == 0 && shift.y == 0) {
        target = source;
        return 0;
    }
    for (int plane = 0; plane < 3; ++plane) {
        const int share = plane ? 2 : 1;
        movePlane(source, target, plane, shift.x / share, shift.y / share);
    }
    return 0;
}

}  // namespace qzplay
