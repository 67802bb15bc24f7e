#pragma once

#include <array>

namespace svac2test {

// 4x4, 4x8, 8x4, 8x8, 8x16, 16x8 … 128x128: numbers of block sizes, and their sides in units of four samples.
constexpr int blockWidths[] = {1, 1, 2, 2, 2, 4, 4, 4, 8, 8, 8, 16, 16, 16, 32, 32};
constexpr int blockHeights[] = {1, 2, 1, 2, 4, 2, 4, 8, 4, 8, 16, 8, 16, 32, 16, 32};
constexpr int largestTransforms[] = {0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3};
enum BlockSize {
    block4 = 0,
    block8 = 3,
    block16 = 6,
    block32 = 9,
    block64 = 12,
    block128 = 15,
    noBlock = 16
};

constexpr int sizeOf(int width, int height) {
    for (int size = 0; size < noBlock; ++size) {
        if (blockWidths[size] == width && blockHeights[size] == height) return size;
    }
    return noBlock;
}

enum InterMode { nearestMode = 37, nearMode = 38, zeroMode = 39, newMode = 40 };

// In eighths of a luma sample.
struct Vector {
    int x = 0;
    int y = 0;
    bool operator==(const Vector&) const = default;
};

struct Block {
    // Sub-blocks of 4x4 samples; larger blocks have the same in all four.
    struct Part {
        int mode = 0;
        std::array<Vector, 2> vectors;
    };

    int size = 0;
    int row = 0;  // in units of eight samples
    int column = 0;
    int chromaMode = 0;
    std::array<int, 2> references{0, -1};  // 0: intra, 1 to 5
    int transform = 0;
    bool skipped = false;
    int segment = 0;
    bool segmentForetold = false;
    int filter = 0;
    std::array<Part, 4> parts;

    int mode() const { return parts[3].mode; }
    bool inter() const { return references[0] > 0; }
    bool compound() const { return references[1] > 0; }
    int width() const { return (blockWidths[size] + 1) / 2; }
    int height() const { return (blockHeights[size] + 1) / 2; }
    int count() const { return compound() ? 2 : 1; }
};

}  // namespace svac2test
