/*
 * Predicts the levels of an intra block from its neighbours and keeps what later blocks need for
 * the same. beginMacroblock comes first; then each block goes through predict and after it
 * complete, which uses the neighbour predict has just chosen. Blocks have to come in order, since
 * later ones read what complete stored for earlier ones.
 */
#include "codecs/video/mpeg4/IntraPrediction.h"

#include <algorithm>
#include <cstdlib>

namespace codecs::mpeg4 {

void IntraPrediction::beginMacroblock(int column, int row, int quantiser, bool hasLeft, bool hasAboveLeft,
                                      bool hasAbove) {
    // Row 5 writes into rows_[1] and finds row 4 in rows_[0]. An entry that isn't rewritten still
    // holds an older row, so the flags must be false for neighbours that weren't intra.
    Macroblock* const now = rows_[static_cast<std::size_t>(row & 1)].data() + column;
    const Macroblock* const above = rows_[static_cast<std::size_t>(~row & 1)].data() + column;
    now_ = now;
    now_->quantiser = quantiser;
    left_ = hasLeft ? now - 1 : nullptr;
    aboveLeft_ = hasAboveLeft ? above - 1 : nullptr;
    above_ = hasAbove ? above : nullptr;
}

IntraPrediction::Prediction IntraPrediction::predict(int block, int dcScale) {
    // To the left, above left, above.
    const Neighbour neighbours[6][3] = {
        {{left_, 1}, {aboveLeft_, 3}, {above_, 2}}, {{now_, 0}, {above_, 2}, {above_, 3}},
        {{left_, 3}, {left_, 1}, {now_, 0}},        {{now_, 2}, {now_, 0}, {now_, 1}},
        {{left_, 4}, {aboveLeft_, 4}, {above_, 4}}, {{left_, 5}, {aboveLeft_, 5}, {above_, 5}}};
    const auto& [left, aboveLeft, above] = neighbours[block];
    const auto dcOf = [](const Neighbour& from) {
        return from.macroblock ? from.macroblock->blocks[static_cast<std::size_t>(from.block)].dc : 1024;
    };
    const int corner = dcOf(aboveLeft);
    // Left 1000, corner 1000 and above 1200 give 0 < 200: little changes downwards, so the block
    // above predicts better. A tie goes to the left.
    const bool isFromAbove = std::abs(dcOf(left) - corner) < std::abs(corner - dcOf(above));
    neighbour_ = isFromAbove ? above : left;
    const int dc = dcOf(neighbour_);
    return {isFromAbove ? From::Above : From::Left, (dc + (dc < 0 ? -dcScale : dcScale) / 2) / dcScale};
}

void IntraPrediction::complete(int block, int dcScale, const Prediction& prediction, bool withRest,
                               Block& levels) {
    auto& values = levels.values;
    values[0] = static_cast<std::int16_t>(values[0] + prediction.dc);
    if (withRest && neighbour_.macroblock) {
        const int q = now_->quantiser, other = neighbour_.macroblock->quantiser;
        const Edges& edges = neighbour_.macroblock->blocks[static_cast<std::size_t>(neighbour_.block)];
        const bool isFromAbove = prediction.from == From::Above;
        const auto& edge = isFromAbove ? edges.row : edges.column;
        for (std::size_t i = 0; i < 7; ++i) {
            // Edges are levels of the neighbour's quantiser: 3 at 10 becomes (30 + 2) / 4 = 8 at
            // 4.
            const int scaled = (std::abs(edge[i]) * other + q / 2) / q;
            std::int16_t& value = values[(i + 1) * (isFromAbove ? 1 : 8)];
            value = static_cast<std::int16_t>(value + (edge[i] < 0 ? -scaled : scaled));
        }
        levels.topHalf = levels.topHalf && isFromAbove;
    }
    Edges& own = now_->blocks[static_cast<std::size_t>(block)];
    // Kept with its scale applied, as a neighbour may divide by another one.
    own.dc = static_cast<std::int16_t>(std::clamp(values[0] * dcScale, -2048, 2047));
    for (std::size_t i = 0; i < 7; ++i) {
        own.row[i] = values[i + 1];
        own.column[i] = values[8 * (i + 1)];
    }
}

}  // namespace codecs::mpeg4
