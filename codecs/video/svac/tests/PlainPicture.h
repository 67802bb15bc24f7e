#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace svactest {

// Samples of any depth in 16 bits: plain before fast.
struct Plane {
    int width = 0;
    int height = 0;
    std::vector<std::uint16_t> samples;

    Plane() = default;
    Plane(int w, int h) : width(w), height(h), samples(static_cast<std::size_t>(w) * h) {}

    std::uint16_t& at(int x, int y) { return samples[static_cast<std::size_t>(y) * width + x]; }
    int at(int x, int y) const { return samples[static_cast<std::size_t>(y) * width + x]; }
    // Outside the plane its outermost samples go on.
    int nearest(int x, int y) const { return at(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1)); }
    bool operator==(const Plane&) const = default;
};

enum class Chroma { none = 0, half = 1, full = 2 };  // 4:0:0, 4:2:0, 4:2:2, as the stream tells them

struct Picture {
    Chroma chroma = Chroma::half;
    int depth = 8;
    std::array<Plane, 3> planes;  // Y, Cb, Cr; without colour the last two are empty

    Picture() = default;
    Picture(int width, int height, Chroma format, int bits) : chroma(format), depth(bits) {
        planes[0] = Plane(width, height);
        if (chroma == Chroma::none) return;
        planes[1] = Plane(width / 2, chroma == Chroma::half ? height / 2 : height);
        planes[2] = planes[1];
    }
    int width() const { return planes[0].width; }
    int height() const { return planes[0].height; }
    int highest() const { return (1 << depth) - 1; }
    bool operator==(const Picture&) const = default;
};

}  // namespace svactest
