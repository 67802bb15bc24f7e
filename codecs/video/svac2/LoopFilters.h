#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "codecs/video/svac2/PictureState.h"

namespace codecs::svac2 {

// How far samples at an edge may differ to be smoothed: a byte for each of eight lines across it.
struct EdgeLimits {
    std::uint64_t edge, inside, variance;
};

// The three filters that smooth a picture while it is being decoded. Who decodes it calls them LCU by LCU in
// the format's own order, from one thread at a time, and only those that the headers switch on. What a filter
// has changed must not change what the next LCU is computed from: each keeps the old samples that are still
// needed.
class LoopFilters {
public:
    // After each header; `isNew` where it begins a picture and doesn't go on with one. Throws std::bad_alloc.
    void begin(const PictureState& picture, bool isNew);

    // Places count LCUs. Deblocks the edges from 8 luma samples left of the LCU to 8 before its end.
    void deblock(const PictureState& picture, int lcuRow, int lcuColumn);
    // Sample adaptive offset: of the LCU, moved up and left by 4 samples where a neighbour of the same tile
    // is.
    void addOffsets(const PictureState& picture, int lcuRow, int lcuColumn);
    // The adaptive filter, moved up by 4 rows; keeps a copy of all LCUs, whether they are filtered or not.
    void adapt(const PictureState& picture, int lcuRow, int lcuColumn);

private:
    // Which edges of a block in a plane are smoothed.
    struct BlockEdges {
        std::uint8_t level;  // 0: none
        TransformSize transform;
        int columns;  // of the place in an LCU, bits that must be 0 at a left edge
        int rows;
    };

    void setLevels(const PictureHeader& header);
    BlockEdges edgesOf(const ModeInfo& info, int shiftX, int shiftY) const;
    void deblockPlanes(const PictureState& picture, int firstPlane, int lastPlane, int lcuRow, int lcuColumn);

    int sharpness_ = -1;  // that the limits were made for
    std::array<EdgeLimits, 64> limits_{};
    // [segment][reference kind][new vectors or not]
    std::array<std::array<std::array<std::uint8_t, 2>, 6>, 8> levels_{};

    // Samples as they were before a filter changed them.
    using Planes = std::array<std::vector<std::uint8_t>, 3>;
    Planes deblocked_, offset_;
};

}  // namespace codecs::svac2
