#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "codecs/video/mpeg4/Coefficients.h"

namespace codecs::mpeg4 {

// Intra blocks are told by what differs from the block above or to the left.
class IntraPrediction {
public:
    void begin(int columns) {
        columns_ = columns;
        for (auto& row : rows_) row.assign(static_cast<std::size_t>(columns), {});
    }
    // Which neighbours of the next macroblock can be used.
    void beginMacroblock(int column, int row, int quantiser, bool hasLeft, bool hasAboveLeft, bool hasAbove);

    enum class From { Above, Left };
    struct Prediction {
        From from;
        int dc;  // a level
    };
    // Of one of six blocks, in their order.
    Prediction predict(int block, int dcScale);
    // Adds the prediction to the levels, and keeps them for others. `withRest`: not only the DC value.
    void complete(int block, int dcScale, const Prediction& prediction, bool withRest, Block& levels);

private:
    struct Edges {
        std::int16_t dc;
        std::array<std::int16_t, 7> row, column;  // without DC
    };
    struct Macroblock {
        std::array<Edges, 6> blocks;
        int quantiser;
    };
    struct Neighbour {
        const Macroblock* macroblock;  // null: can't be used
        int block;
    };

    int columns_ = 0;
    std::array<std::vector<Macroblock>, 2> rows_;  // this one and that above, in turn
    Macroblock* now_ = nullptr;
    const Macroblock *left_ = nullptr, *aboveLeft_ = nullptr, *above_ = nullptr;
    Neighbour neighbour_{};  // from which the last prediction came
};

}  // namespace codecs::mpeg4
