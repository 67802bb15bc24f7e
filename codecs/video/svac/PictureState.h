#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <vector>

#include "codecs/video/svac/Frame.h"
#include "codecs/video/svac/Headers.h"
#include "codecs/video/svac/Kernels.h"

namespace codecs::svac {

struct Vector {  // in quarters of a luma sample
    std::int16_t x = 0;
    std::int16_t y = 0;
    bool operator==(const Vector&) const = default;
};

// How an 8x8 block is predicted by one of two lists. P pictures have list 0 alone; B pictures go forward by
// list 0 and backward by list 1.
struct alignas(8) BlockMotion {
    static constexpr std::int16_t kNone = -1;  // not by this list, or there is no such block
    static constexpr std::int16_t kIntra = -2;

    Vector vector{};
    std::int16_t reference = kNone;  // 0 the newer one, 1 the older one
    // How far the vector is from its prediction, by which the next ones are coded. Nothing asks for more.
    static constexpr int kMostDifference = 16;
    std::uint8_t differenceX = 0;
    std::uint8_t differenceY = 0;

    // In one comparison.
    bool isLike(const BlockMotion& other) const {
        const auto bits = [](const BlockMotion& of) {
            return std::bit_cast<std::uint64_t>(of) << 16 * (std::endian::native == std::endian::little);
        };
        return bits(*this) == bits(other);
    }

    void setDifference(int x, int y) {
        differenceX = static_cast<std::uint8_t>(std::min(std::abs(x), kMostDifference));
        differenceY = static_cast<std::uint8_t>(std::min(std::abs(y), kMostDifference));
    }
};

// Numbers of the format. Each B type from B16x16 on says how its partitions are predicted.
enum MacroblockType : std::uint8_t {
    Intra4x4 = 0,
    Intra8x8 = 1,
    P16x16 = 2,
    P16x8 = 3,
    P8x16 = 4,
    P8x8 = 5,
    PSkipped = 6,
    BDirect = 7,
    BForward = 8,
    BBackward = 9,
    BSymmetric = 10,
    BTwoPartitions = 11,  // and up to 28
    B8x8 = 29,
    BSkipped = 30,
};

// What neighbours and the loop filter need to know of a macroblock.
struct Macroblock {
    std::array<std::array<BlockMotion, 4>, 2> motion;  // [list][8x8 block]
    std::uint32_t slice = 0;                           // its number within the layer
    std::uint8_t type = Intra8x8;
    std::uint8_t pattern = 0;  // which blocks have coefficients: luma in bits 0 to 3, chroma above
    std::uint8_t quantiser = 0;
    std::uint8_t chromaMode = 0;
    bool isOneBlock = false;  // all of it moves alike
    bool hasLeft = false;     // neighbours that can be used
    bool hasTop = false;
    // Luma modes as coded, of the 4x4 blocks along the right and the lower edge.
    std::array<std::int8_t, 4> rightModes{}, lowerModes{};

    bool isIntra() const { return type <= Intra8x8; }
    // There is nothing to smooth inside.
    bool isEven() const { return isOneBlock && (pattern & 15) == 0; }
};

// Null where a neighbour can't be used: outside the picture, not there yet, in another region, or outside all
// regions in another slice.
struct Neighbours {
    const Macroblock* left = nullptr;
    const Macroblock* top = nullptr;
    const Macroblock* topRight = nullptr;
    const Macroblock* topLeft = nullptr;
};

// How edges are smoothed between blocks with one quantiser.
struct EdgeLimits {
    std::uint16_t alpha = 0;
    std::uint16_t beta = 0;
    std::array<std::uint8_t, 4> clips{};  // by strength
    bool areOff() const { return alpha == 0 || beta == 0; }
};

// Between the picture in work and its references, by reference index.
struct Distances {
    std::array<int, 2> to{};       // modulo 512
    std::array<int, 2> inverse{};  // 512 / distance; 0 where that is 0
};

// The picture in work. Samples stay unfiltered until it is whole, since intra prediction needs them so.
struct PictureState {
    static constexpr std::int32_t kBackground = -1;

    struct SliceFilter {
        bool isOff = false;
        int alphaOffset = 0;
        int betaOffset = 0;
        bool operator==(const SliceFilter&) const = default;
    };

    const Kernels* kernels = nullptr;
    std::shared_ptr<Frame> frame;
    int columns = 0;
    int rows = 0;
    std::array<const Frame*, 2> references{};  // the newer one, the older one; null: missing
    const Frame* smaller = nullptr;            // the same picture in the smaller layer
    Distances distances;
    std::vector<Macroblock> macroblocks;
    std::vector<std::int32_t> regions;  // of each macroblock; empty: there are none
    bool hasRegions = false;            // some slices of the picture may
    std::uint32_t firstSlice = 1;       // numbers go on from picture to picture
    std::vector<SliceFilter> filters;   // of its slices
    int missing = 0;                    // macroblocks still to come
    int inOrder = 0;                    // those that have come one after the other from the first one on
    int filteredRows = 0;
    SliceFilter limitsOf{.isOff = true};  // what the limits were made for; off: nothing yet
    std::array<EdgeLimits, 70> limits;    // by quantiser
    std::int64_t decoded = 0;             // macroblocks of this packet, in all its pictures

    int regionOf(int address) const {
        return regions.empty() ? kBackground : regions[static_cast<std::size_t>(address)];
    }
    std::uint32_t slice() const { return firstSlice + static_cast<std::uint32_t>(filters.size()) - 1; }
    void findNeighbours(int column, int row, Neighbours& found) const {
        const bool isBelow = row > 0, isBehind = column > 0;
        found.left = neighbour(isBehind, column, row, -1);
        found.top = neighbour(isBelow, column, row, -columns);
        found.topRight = neighbour(isBelow && column + 1 < columns, column, row, -columns + 1);
        found.topLeft = neighbour(isBelow && isBehind, column, row, -columns - 1);
    }
    // From those of the macroblock to the left, which came just before in the same slice.
    void findNextNeighbours(int column, int row, Neighbours& found) const {
        if (!regions.empty()) return findNeighbours(column, row, found);
        found.topLeft = found.top;
        found.top = found.topRight;
        found.topRight = neighbour(row > 0 && column + 1 < columns, column, row, -columns + 1);
        found.left = &macroblocks[static_cast<std::size_t>(row * columns + column - 1)];
    }

private:
    const Macroblock* neighbour(bool isInside, int column, int row, int offset) const {
        if (!isInside) return nullptr;
        const int own = row * columns + column, other = own + offset;
        const std::int32_t region = regionOf(own);
        const std::uint32_t oldest = region == kBackground ? slice() : firstSlice;
        const Macroblock& macroblock = macroblocks[static_cast<std::size_t>(other)];
        return macroblock.slice >= oldest && regionOf(other) == region ? &macroblock : nullptr;
    }
};

}  // namespace codecs::svac
