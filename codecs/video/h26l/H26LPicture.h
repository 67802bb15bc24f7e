#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "codecs/video/Picture.h"

namespace codecs::h26l {

struct Vector {  // in quarters of a luma sample
    std::int16_t x = 0;
    std::int16_t y = 0;
    bool operator==(const Vector&) const = default;
};

enum class PictureType : std::uint8_t { Intra, Predicted, Bidirectional };

namespace Mode {
enum : std::uint8_t {
    Direct = 0,   // in P pictures a copy of the reference
    Whole = 1,    // 16x16
    Rows = 2,     // 16x8
    Columns = 3,  // 8x16
    // Of the quarters of a macroblock alone:
    Quarter = 4,  // 8x8
    QuarterRows = 5,
    QuarterColumns = 6,
    Blocks = 7,
    IntraQuarter = 11,
    // Of macroblocks alone:
    Quarters = 8,
    Intra4 = 9,
    Intra16 = 10,
};
}
constexpr bool isIntra(int mode) { return mode == Mode::Intra4 || mode == Mode::Intra16; }

namespace Direction {
enum : std::int8_t { None = -1, Forward = 0, Backward = 1, Both = 2 };
constexpr bool has(int direction, int pass) { return direction == pass || direction == Both; }
}  // namespace Direction

struct Macroblock {
    std::int8_t qp = 0;  // QP' of the draft, from -8 to 39
    std::uint8_t mode = Mode::Direct;
    std::uint8_t pattern = 0;    // quarters of luma with coefficients; 16 chroma DC, 32 all chroma
    std::uint8_t intraMode = 0;  // of Intra16
    std::uint16_t coded = 0;     // blocks with coefficients, by x + 4y
    bool hasResidual = true;
    std::array<std::uint8_t, 4> modes{};  // of its quarters
    std::array<std::int8_t, 4> directions{};
};

// What is known of each 4x4 block of a picture or field. The first entry is that of the upper left one.
struct Motion {
    std::vector<Vector> vectors;
    std::vector<std::int8_t> references;  // 0, or -1 where this direction isn't used
};

// A picture or field while it is decoded.
struct Field {
    PictureType type = PictureType::Intra;
    int columns = 0;  // macroblocks
    int rows = 0;
    bool hasLargeTransform = false;  // 8x8
    std::vector<Macroblock> macroblocks;
    std::array<Motion, 2> motion;               // forward, backward
    std::array<std::vector<Vector>, 2> direct;  // scaled vectors of Direct macroblocks

    int blocks() const { return columns * 4; }  // a row
};

// Prediction, coefficients and intra modes of the macroblock in work.
struct Residual {
    // Sixteen luma blocks in raster order, four of Cb, four of Cr: coefficient (x, y) at 4y + x.
    std::array<std::array<std::int16_t, 16>, 24> blocks;
    // With the 8x8 transform, by quarter: horizontal frequency u and vertical frequency v at 8u + v.
    std::array<std::array<std::int16_t, 64>, 4> quarters;
    // Of 4x4 blocks; row 0 and column 0 are the neighbours. -1 where there is none.
    std::array<std::array<std::int8_t, 5>, 5> intraModes;
};

}  // namespace codecs::h26l
