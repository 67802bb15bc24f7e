#pragma once

#include <array>
#include <memory>
#include <vector>

#include "codecs/video/svac2/tests/Blocks.h"
#include "codecs/video/svac2/tests/Parameters.h"

// What happens to a picture after its blocks have been put together.
namespace svac2test {

// The block that covers each unit of 8x8 samples.
struct BlockGrid {
    int columns = 0;
    int rows = 0;
    std::vector<std::shared_ptr<Block>> cells;

    BlockGrid(int width, int height)
        : columns((width + 7) / 8), rows((height + 7) / 8), cells(static_cast<std::size_t>(columns) * rows) {}
    bool inside(int row, int column) const {
        return row >= 0 && row < rows && column >= 0 && column < columns;
    }
    const Block* at(int row, int column) const {
        return inside(row, column) ? cells[static_cast<std::size_t>(row) * columns + column].get() : nullptr;
    }
};

// Of one LCU and one plane.
struct OffsetParameters {
    bool on = false;
    int type = 0;  // edges: 0 horizontal, 1 vertical, 2 and 3 diagonal; 4: bands
    std::array<int, 32> offsets{};
};

struct FilterPlan {
    int unit = 8;  // side of an LCU, in units of eight samples
    int unitColumns = 0;
    std::vector<Tile> tiles;
    std::array<std::vector<OffsetParameters>, 3> offsets;  // by LCU
    std::array<std::vector<char>, 3> loopFilter;           // by LCU: on or off
};

// Deblocks what the LCU at this place completes. To be called for each in the order of coding, since later
// blocks are predicted from what is filtered here.
void deblock(Picture& picture, const BlockGrid& blocks, const PictureParameters& parameters, const Tile& tile,
             int unit, int row, int column);
void applyOffsets(Picture& picture, const PictureParameters& parameters, const FilterPlan& plan);
void applyLoopFilter(Picture& picture, const PictureParameters& parameters, const FilterPlan& plan);

}  // namespace svac2test
