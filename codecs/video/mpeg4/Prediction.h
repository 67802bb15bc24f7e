#pragma once

#include <array>
#include <cstdint>

#include "codecs/video/Picture.h"

namespace codecs::mpeg4 {

struct Vector {  // in halves of a sample
    int x = 0;
    int y = 0;
    bool operator==(const Vector&) const = default;
};

// How a macroblock moves.
struct Motion {
    enum Kind : std::uint8_t { One, Four, Fields };

    std::array<Vector, 4> vectors{};  // of its 8x8 blocks; of fields the mean, by which others are predicted
    std::array<Vector, 2> fields{};   // of the rows of each field; y counts in rows of the field
    std::array<std::uint8_t, 2> sources{};  // the fields these come from
    Kind kind = One;

    static Motion one(Vector vector) { return {.vectors = {vector, vector, vector, vector}}; }
};

// A macroblock in the memory of its picture.
struct Target {
    std::array<std::uint8_t*, 3> data{};
    std::array<std::ptrdiff_t, 3> strides{};

    Target() = default;
    Target(const Planes& planes, int column, int row) {
        for (std::size_t i = 0; i < 3; ++i) {
            const int size = i == 0 ? 16 : 8;
            data[i] = planes[i].at(column * size, row * size);
            strides[i] = planes[i].stride;
        }
    }
};

// Writes the macroblock in this column and row as `from` has it. Outside the picture its edge goes on. With
// rounding 1 halves are cut off.
void predict(const Planes& from, int column, int row, const Motion& motion, int rounding, const Target& to);

// The mean with what stands there already.
void average(const Planes& from, int column, int row, const Motion& motion, const Target& to);

}  // namespace codecs::mpeg4
