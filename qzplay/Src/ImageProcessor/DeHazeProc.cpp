#include "qzplay/Src/ImageProcessor/DeHazeProc.h"

#include <algorithm>
#include <utility>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {
namespace {

constexpr int kCell = 16;            // luma samples in both directions
constexpr int kOne = 256;            // a gain of 1
constexpr float kTaken = 0.95F;      // some fog stays, for the eye to see that it is far there
constexpr float kLeastSeen = 0.25F;  // what comes through less is mostly noise
constexpr int kDimmestFog = 80;
constexpr int kAlike = 8;

const std::uint8_t* row(const VideoDecodeOutput& picture, int plane, int y) {
    return picture.planes[plane] + std::ptrdiff_t{picture.strides[plane]} * y;
}

// The darkest of red, green and blue, as luma above black.
int darkestColour(int y, int u, int v, int black) {
    const int red = 88 * v, green = -22 * u - 45 * v, blue = 111 * u;
    return y - black + std::min({red, green, blue}) / 64;
}

}  // namespace

void CDeHazeProc::measure(const VideoDecodeOutput& picture, int black) {
    columns_ = (picture.widths[0] + kCell - 1) / kCell;
    rows_ = (picture.heights[0] + kCell - 1) / kCell;
    cells_.assign(static_cast<std::size_t>(columns_ * rows_), {});
    for (int cellY = 0; cellY < rows_; ++cellY) {
        for (int cellX = 0; cellX < columns_; ++cellX) {
            const int left = cellX * kCell / 2, right = std::min(left + kCell / 2, picture.widths[0] / 2);
            const int top = cellY * kCell / 2, bottom = std::min(top + kCell / 2, picture.heights[0] / 2);
            int darkest = 255, sum = 0, count = 0;
            for (int y = top; y < bottom; ++y) {
                const std::uint8_t* const luma = row(picture, 0, 2 * y);
                const std::uint8_t* const u = row(picture, 1, y);
                const std::uint8_t* const v = row(picture, 2, y);
                for (int x = left; x < right; ++x) {
                    darkest = std::min(darkest, darkestColour(luma[2 * x], u[x] - 128, v[x] - 128, black));
                    sum += luma[2 * x];
                }
                count += right - left;
            }
            if (count > 0)
                cells_[static_cast<std::size_t>(cellY * columns_ + cellX)] = {std::max(darkest, 0),
                                                                              sum / count};
        }
    }
}

// Where the darkest colour is brightest there is nothing but fog, or something bright in it: its brightest
// place.
int CDeHazeProc::findLight() const {
    const auto byDarkest = [](const Cell& a, const Cell& b) { return a.darkest < b.darkest; };
    const int most = std::ranges::max_element(cells_, byDarkest)->darkest;
    int light = kDimmestFog;
    for (const Cell& cell : cells_)
        if (cell.darkest >= most - kAlike) light = std::max(light, cell.luma);
    return light;
}

// Each from the mean of the cells around it: t changes slowly.
void CDeHazeProc::findGains(int light) {
    gains_.resize(cells_.size());
    for (int y = 0; y < rows_; ++y) {
        for (int x = 0; x < columns_; ++x) {
            int sum = 0, count = 0;
            for (int nearY = std::max(y - 1, 0); nearY <= std::min(y + 1, rows_ - 1); ++nearY) {
                for (int nearX = std::max(x - 1, 0); nearX <= std::min(x + 1, columns_ - 1); ++nearX) {
                    sum += cells_[static_cast<std::size_t>(nearY * columns_ + nearX)].darkest;
                    ++count;
                }
            }
            const float fog = static_cast<float>(sum) / static_cast<float>(count * std::max(light, 1));
            const float seen = std::max(1 - kTaken * fog, kLeastSeen);
            gains_[static_cast<std::size_t>(y * columns_ + x)] = static_cast<int>(kOne / seen);
        }
    }
}

// The gains of a row of cells for each sample, those between the middles of two cells between theirs.
void CDeHazeProc::widen(int row, int cellWidth, std::vector<int>& gains) const {
    const int* const cells = &gains_[static_cast<std::size_t>(std::clamp(row, 0, rows_ - 1) * columns_)];
    gains.resize(static_cast<std::size_t>(columns_ * cellWidth));
    for (int cell = 0; cell <= columns_; ++cell) {
        const int before = cells[std::max(cell - 1, 0)], after = cells[std::min(cell, columns_ - 1)];
        for (int i = 0; i < cellWidth; ++i) {
            const int x = cell * cellWidth - cellWidth / 2 + i;
            if (x >= 0 && x < columns_ * cellWidth)
                gains[static_cast<std::size_t>(x)] = before + (after - before) * i / cellWidth;
        }
    }
}

// Moves the samples away from `middle`, the value of the fog.
void CDeHazeProc::apply(const VideoDecodeOutput& source, VideoDecodeOutput& target, int plane, int middle) {
    const int cell = plane ? kCell / 2 : kCell;
    for (int y = 0; y < source.heights[plane]; ++y) {
        const int fromMiddle = (y + cell / 2) % cell;  // of the cell above
        if (y == 0 || fromMiddle == 0) {
            const int next = (y + cell / 2) / cell;
            widen(next - 1, cell, above_);
            widen(next, cell, below_);
        }
        const std::uint8_t* const from = row(source, plane, y);
        std::uint8_t* const __restrict to = target.planes[plane] + std::ptrdiff_t{target.strides[plane]} * y;
        const int* const above = above_.data();
        const int* const below = below_.data();
        const int share = fromMiddle * (kCell / cell);  // in 16ths
        for (int x = 0; x < source.widths[plane]; ++x) {
            const int gain = above[x] + (((below[x] - above[x]) * share) >> 4);
            to[x] =
                static_cast<std::uint8_t>(std::clamp((((from[x] - middle) * gain) >> 8) + middle, 0, 255));
        }
    }
}

int CDeHazeProc::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int /*frame*/) {
    const int black = source.fullRange ? 0 : 16;
    measure(source, black);
    const int light = light_ > 0 ? light_ : findLight();
    findGains(light - black);
    apply(source, target, 0, light);
    for (int plane = 1; plane < 3; ++plane) apply(source, target, plane, 128);
    return 0;
}

}  // namespace qzplay
