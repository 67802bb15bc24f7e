#pragma once

#include <cstddef>
#include <cstdint>

namespace qzplay {

// One plane of bytes.
struct PlaneView {
    std::uint8_t* first;
    std::ptrdiff_t pitch;
    std::uint8_t* row(int y) const { return first + pitch * y; }
};

// Each writes a plane of width x height turned. The target of a quarter turn is height x width.
void rotateHalf(PlaneView source, PlaneView target, int width, int height);
void rotateQuarter(PlaneView source, PlaneView target, int width, int height, bool clockwise);

}  // namespace qzplay
