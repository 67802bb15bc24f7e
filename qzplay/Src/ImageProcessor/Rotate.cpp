#include "qzplay/Src/ImageProcessor/Rotate.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace qzplay {
namespace {

static_assert(std::endian::native == std::endian::little, "bytes change places inside words");

constexpr int kTile = 8;
constexpr int kBlock = 64;  // so many rows and columns at once stay in the first cache

std::uint64_t load(const std::uint8_t* from) {
    std::uint64_t word;
    std::memcpy(&word, from, sizeof word);
    return word;
}
void store(std::uint8_t* to, std::uint64_t word) { std::memcpy(to, &word, sizeof word); }

// Exchanges the upper half of each group in `a` with the lower half of the same group in `b`.
void exchange(std::uint64_t& a, std::uint64_t& b, int bits, std::uint64_t lowerHalves) {
    const std::uint64_t difference = ((a >> bits) ^ b) & lowerHalves;
    b ^= difference;
    a ^= difference << bits;
}

// Turns rows of 8 bytes into columns.
void transpose(std::uint64_t (&rows)[kTile]) {
    for (int i = 0; i < 4; ++i) exchange(rows[i], rows[i + 4], 32, 0x00000000FFFFFFFF);
    for (const int i : {0, 1, 4, 5}) exchange(rows[i], rows[i + 2], 16, 0x0000FFFF0000FFFF);
    for (const int i : {0, 2, 4, 6}) exchange(rows[i], rows[i + 1], 8, 0x00FF00FF00FF00FF);
}

}  // namespace

void rotateHalf(PlaneView source, PlaneView target, int width, int height) {
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* from = source.row(y);
        std::uint8_t* end = target.row(height - 1 - y) + width;
        int x = 0;
        for (; x + kTile <= width; x += kTile) store(end - x - kTile, __builtin_bswap64(load(from + x)));
        for (; x < width; ++x) end[-x - 1] = from[x];
    }
}

void rotateQuarter(PlaneView source, PlaneView target, int width, int height, bool clockwise) {
    // Where a sample goes: its column becomes the row, its row the column, one of them counted back.
    const auto place = [&](int x, int y) {
        return clockwise ? target.row(x) + (height - 1 - y) : target.row(width - 1 - x) + y;
    };
    const auto tile = [&](int x, int y) {
        std::uint64_t rows[kTile];
        for (int i = 0; i < kTile; ++i) rows[i] = load(source.row(clockwise ? y + kTile - 1 - i : y + i) + x);
        transpose(rows);
        for (int i = 0; i < kTile; ++i) store(place(x + i, clockwise ? y + kTile - 1 : y), rows[i]);
    };
    const auto samples = [&](int left, int top, int right, int bottom) {
        for (int y = top; y < bottom; ++y) {
            for (int x = left; x < right; ++x) *place(x, y) = source.row(y)[x];
        }
    };

    const int wholeWidth = width / kTile * kTile;
    const int wholeHeight = height / kTile * kTile;
    for (int top = 0; top < wholeHeight; top += kBlock) {
        for (int left = 0; left < wholeWidth; left += kBlock) {
            for (int x = left; x < std::min(left + kBlock, wholeWidth); x += kTile) {
                for (int y = top; y < std::min(top + kBlock, wholeHeight); y += kTile) tile(x, y);
            }
        }
    }
    samples(wholeWidth, 0, width, height);
    samples(0, wholeHeight, wholeWidth, height);
}

}  // namespace qzplay
