/*
 * Composes one picture from a small view of the whole source and enlarged areas of it. SetAreas
 * stores the areas, tiles works out where each part goes for the mode, and Process blits part
 * after part. The order ties them together: tile 0 is the whole picture, and tile i shows area i -
 * 1.
 */
#include "qzplay/Src/ImageProcessor/SplitProc.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "qzplay/Src/ImageProcessor/PicturePixels.h"

namespace qzplay {
namespace {

using platform::Rect;

// Areas by mode; modes start at 1, so entry 0 only fills the place. Each number must be one less
// than the tiles of that mode: mode 5 has 4 columns and 3 rows, the whole picture takes 3 x 2
// cells, and 6 are left.
constexpr int kAreas[CSplitProc::kModes + 1] = {0, 3, 5, 2, 3, 6, 2};

bool isEmpty(const Rect& area) { return area.width() <= 0 || area.height() <= 0; }

// An area of zeros, one that was never set, passes as well, so a mode can be used with some of its
// areas missing.
bool liesWithin(const Rect& area, int width, int height) {
    return area.left >= 0 && area.top >= 0 && area.left <= area.right && area.top <= area.bottom &&
           area.right <= width && area.bottom <= height;
}

// Black, in the range of the picture.
void clear(const VideoDecodeOutput& picture) {
    // 128 is chroma without colour; black luma is 0 in full range and 16 otherwise.
    for (int i = 0; i < 3; ++i) {
        const int value = i ? 128 : picture.fullRange ? 0 : 16;
        std::memset(
            picture.planes[i], value,
            static_cast<std::size_t>(picture.strides[i]) * static_cast<std::size_t>(picture.heights[i]));
    }
}

// Cells of a grid between these lines. The whole picture has the upper left one, with all that is neither in
// the last row nor in the last column.
std::vector<Rect> around(std::span<const int> x, std::span<const int> y) {
    // One line more than cells. In a 3 x 3 grid the whole picture covers 2 x 2, areas 1 and 2 go
    // down the right column, and 3 to 5 along the bottom row.
    const std::size_t columns = x.size() - 1, rows = y.size() - 1;
    std::vector<Rect> tiles = {{x[0], y[0], x[columns - 1], y[rows - 1]}};
    for (std::size_t row = 0; row < rows; ++row)
        for (std::size_t column = 0; column < columns; ++column)
            if (row == rows - 1 || column == columns - 1)
                tiles.push_back({x[column], y[row], x[column + 1], y[row + 1]});
    return tiles;
}

}  // namespace

void CSplitProc::SetAreas(const VEXO_RECT* areas) {
    // Chroma has half the resolution, so edges must fall on even samples: 101 becomes 100.
    const auto even = [](int value) { return value & ~1; };
    for (int i = 0; i < kAreas[mode_]; ++i)
        areas_[static_cast<std::size_t>(i)] = {even(areas[i].left), even(areas[i].top), even(areas[i].right),
                                               even(areas[i].bottom)};
}

// Where the whole picture stands, then each area.
std::vector<Rect> CSplitProc::tiles(int width, int height) const {
    // Multiplies first to keep precision, then rounds down to even: a third of 1000 is 333, giving
    // 332.
    const auto at = [](int whole, int part, int parts) { return whole * part / parts & ~1; };
    const auto below = [&](int y) {  // the whole picture above the areas, which share the rest
        // An area without a partner gets the full width; the empty one is left with a tile of no
        // width, which Process skips.
        const int middle = isEmpty(areas_[1]) ? width : isEmpty(areas_[0]) ? 0 : at(width, 1, 2);
        return std::vector<Rect>{{0, 0, width, y}, {0, y, middle, height}, {middle, y, width, height}};
    };
    const int left = at(width, 7, 12);
    switch (mode_) {
        case 1:
            return around(std::array{0, at(width, 1, 2), width}, std::array{0, at(height, 1, 2), height});
        case 2:
            return around(std::array{0, at(width, 1, 3), at(width, 2, 3), width},
                          std::array{0, at(height, 1, 3), at(height, 2, 3), height});
        case 3:
            return below(at(height, 1, 2));
        case 4:
            return around(std::array{0, left, width}, std::array{0, at(height, 7, 12), height});
        case 5:
            return around(std::array{0, at(left, 1, 3), at(left, 2, 3), left, width},
                          std::array{0, at(height, 1, 3), at(height, 2, 3), height});
        default:
            // The top edge of the first area is itself the dividing line: the whole picture is
            // squeezed in above it.
            return below(areas_[0].top);
    }
}

int CSplitProc::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int /*frame*/) {
    const int width = source.widths[0], height = source.heights[0];
    const std::span areas(areas_.data(), static_cast<std::size_t>(kAreas[mode_]));
    const auto lies = [=](const Rect& area) { return liesWithin(area, width, height); };
    // With nothing to enlarge, or an area that reaches outside the picture, the target simply
    // becomes the source picture.
    if (std::ranges::all_of(areas, isEmpty) || !std::ranges::all_of(areas, lies)) {
        target = source;
        return 0;
    }
    // Has to precede the blits: tiles whose area is empty are skipped and stay black.
    clear(target);
    const platform::Pixels from = pixelsOf(source), to = pixelsOf(target);
    const std::vector<Rect> places = tiles(width, height);
    for (std::size_t i = 0; i < places.size(); ++i) {
        const Rect part = i == 0 ? whole(from) : areas[i - 1];
        if (!isEmpty(part) && !isEmpty(places[i])) blitters_[i].blit(from, part, to, places[i]);
    }
    return 0;
}

}  // namespace qzplay
