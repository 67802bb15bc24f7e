#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac2/ArithmeticDecoder.h"
#include "codecs/video/svac2/PictureState.h"
#include "codecs/video/svac2/Probabilities.h"

namespace codecs::svac2 {

// The segment of each 8x8 block.
struct SegmentMap {
    int columns = 0;
    int rows = 0;
    std::vector<std::uint8_t> segments;

    void clear(int newColumns, int newRows) {
        columns = newColumns;
        rows = newRows;
        segments.assign(static_cast<std::size_t>(columns) * rows, 0);
    }
};

// What the block decoder remembers along the lower edge of all that was decoded.
struct AboveContexts {
    std::array<std::vector<std::uint8_t>, 3> hasCoefficients;  // [plane][4x4 column]
    std::vector<std::uint8_t> partition;                       // by 8x8 column

    void clear(int columns) {
        // Whole LCUs of any size.
        const std::size_t aligned = (static_cast<std::size_t>(columns) + 15) / 16 * 16;
        for (auto& plane : hasCoefficients) plane.assign(2 * aligned, 0);
        partition.assign(aligned, 0);
    }
};

// What reading the blocks of one tile works on. What a damaged stream says wrongly sets isDamaged; reading
// goes on with something harmless then, and whoever decodes the block asks once.
struct TileContext {
    PictureState& picture;
    const Probabilities& probabilities;
    AboveContexts& above;
    SegmentMap& segments;
    const SegmentMap& previousSegments;
    const ModeGrid* previousModes;  // null: vectors aren't predicted from it
    svac::Messages& messages;
    ArithmeticDecoder decoder;

    // In units of 8x8 samples.
    int top = 0;
    int left = 0;
    int right = 0;
    int bottom = 0;

    // Of the LCU row.
    std::array<std::array<std::uint8_t, 32>, 3> hasCoefficientsLeft{};  // [plane][4x4 row]
    std::array<std::uint8_t, 16> partitionLeft{};

    int quantiser = 0;
    int lastQuantiserDelta = 0;
    bool isQuantiserDue = false;  // the next block with coefficients changes it

    bool isDamaged = false;
};

}  // namespace codecs::svac2
