#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace svac2test {

// Blocks may reach beyond the picture: there is room for them behind its last column and row.
struct Plane {
    static constexpr int room = 160;

    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> samples;

    Plane() = default;
    Plane(int w, int h) : width(w), height(h), samples(static_cast<std::size_t>(w + room) * (h + room)) {}

    std::uint8_t& at(int x, int y) { return samples[static_cast<std::size_t>(y) * (width + room) + x]; }
    int at(int x, int y) const { return samples[static_cast<std::size_t>(y) * (width + room) + x]; }
    // Outside the picture its outermost samples go on.
    int nearest(int x, int y) const {
        return at(std::clamp(x, 0, lastColumn()), std::clamp(y, 0, lastRow()));
    }
    // A picture one sample wide or high has no colour: what stands behind that is as good as any.
    int lastColumn() const { return std::max(width, 1) - 1; }
    int lastRow() const { return std::max(height, 1) - 1; }
};

struct Picture {
    bool tallChroma = false;  // 4:2:2 instead of 4:2:0
    std::array<Plane, 3> planes;

    Picture() = default;
    Picture(int width, int height, bool tall) : tallChroma(tall) {
        planes[0] = Plane(width, height);
        planes[1] = planes[2] = Plane(width / 2, tall ? height : height / 2);
    }
    int width() const { return planes[0].width; }
    int height() const { return planes[0].height; }
};

}  // namespace svac2test
