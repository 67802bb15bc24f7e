/*
 * Finds, draws and codes the motion vectors of inter blocks for the writer. codeInterData() leads:
 * it has references and vectors drawn, keeps the best try if there is a source, and then codes
 * modes and vectors. Both halves rest on forecast(), which searches neighbours and the last
 * picture for up to two likely vectors. New vectors are coded as differences from the first of
 * these, so drawing and coding must start from the same one. The searches read the place and size
 * from `current_`, which has to be set before. Vectors count in eighths of a sample.
 */
#include <bit>
#include <cstdlib>
#include <limits>

#include "codecs/video/svac2/tests/PictureCoder.h"

namespace svac2test {
namespace {

// An offset from the top left corner of the block, in units of 8 samples.
struct Place {
    int row;
    int column;
};

// Where blocks of each size look for vectors, from 8x8 samples on.
constexpr Place places[13][8] = {{{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}},
                                 {{0, -1}, {-1, 0}, {1, -1}, {-1, -1}, {0, -2}, {-2, 0}, {-2, -1}, {-1, -2}},
                                 {{-1, 0}, {0, -1}, {-1, 1}, {-1, -1}, {-2, 0}, {0, -2}, {-1, -2}, {-2, -1}},
                                 {{-1, 0}, {0, -1}, {-1, 1}, {1, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}},
                                 {{0, -1}, {-1, 0}, {2, -1}, {-1, -1}, {-1, 1}, {0, -3}, {-3, 0}, {-3, -3}},
                                 {{-1, 0}, {0, -1}, {-1, 2}, {-1, -1}, {1, -1}, {-3, 0}, {0, -3}, {-3, -3}},
                                 {{-1, 1}, {1, -1}, {-1, 2}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}},
                                 {{0, -1}, {-1, 0}, {4, -1}, {-1, 2}, {-1, -1}, {0, -3}, {-3, 0}, {2, -1}},
                                 {{-1, 0}, {0, -1}, {-1, 4}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-1, 2}},
                                 {{-1, 3}, {3, -1}, {-1, 4}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}},
                                 {{-1, 3}, {3, -1}, {-1, 4}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {6, -1}},
                                 {{-1, 3}, {3, -1}, {-1, 7}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}},
                                 {{-1, 3}, {3, -1}, {-1, 7}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}}};

// Blocks smaller than 8x8 use the first row of the table, like 8x8 ones.
const Place& placeOf(const Block& block, int position) {
    return places[std::max(block.size - block8, 0)][position];
}

// Fills what few neighbours leave open.
template <typename Candidates>
void join(Candidates& near, const Candidates& far) {
    // Just `vectors` is filled and `count` stays as it was, so read the vectors afterwards, not
    // the count. For example, near {A} and far {A, B} become {A, B}.
    if (near.count == 2 || far.count == 0) return;
    if (near.count == 0) {
        near.vectors = far.vectors;
    } else if (far.vectors[0] != near.vectors[0]) {
        near.vectors[1] = far.vectors[0];
    } else if (far.vectors[1] != near.vectors[0]) {
        near.vectors[1] = far.vectors[1];
    }
}

}  // namespace

// The tile bounds just the columns here; rows are left to the grid.
const Block* PictureCoder::neighbour(int position) const {
    const Place& place = placeOf(*current_, position);
    const int column = current_->column + place.column;
    if (column < tile_.left || column >= tile_.right) return nullptr;
    return blocks_->at(current_->row + place.row, column);
}

void PictureCoder::limit(Vector& vector, int beyondX, int beyondY) const {
    const Block& block = *current_;
    // The bounds can cross, which std::clamp doesn't allow. For a block 64 samples wide in a
    // picture of one column, with 128 beyond, `low` is -128 and `high` is 64 * (1 - 8) + 128 =
    // -320. The lower bound is tested first and wins: -200 becomes -128, while 0 becomes -320.
    const auto cut = [](int& value, int low, int high) {
        if (value < low) {
            value = low;
        } else if (value > high) {
            value = high;
        }
    };
    // A column of 8 samples is 64 eighths. At column 2 with 128 beyond, x may go down to -256: 16
    // samples to the edge of the picture and 16 past it.
    cut(vector.x, -64 * block.column - beyondX,
        64 * (blocks_->columns - block.column - block.width()) + beyondX);
    cut(vector.y, -64 * block.row - beyondY, 64 * (blocks_->rows - block.row - block.height()) + beyondY);
}

void PictureCoder::add(Candidates& candidates, Vector vector) const {
    if (candidates.count == 2) return;
    // Limited before the comparison, so that two vectors which become equal at the edge take up
    // one place. This bound grows with the block; search() applies a tighter one at the end.
    limit(vector, 64 * current_->width() + 64, 64 * current_->height() + 64);
    if (candidates.count == 1 && vector == candidates.vectors[0]) return;
    candidates.vectors[candidates.count++] = vector;
}

// Looks at the positions from `from` to `to`, and with `rest` at vectors of the last picture and of other
// references. `part` is a sub-block, or −1.
PictureCoder::Candidates PictureCoder::search(int reference, int from, int to, bool rest, int part) const {
    Candidates found;
    bool neighbours = false;
    for (int position = from; position < to; ++position) {
        const Block* block = neighbour(position);
        if (block == nullptr) continue;
        // Set by intra neighbours too: it tells whether any position of the range lies inside, not
        // whether a vector was found.
        neighbours = true;
        int of = 3;
        if (part >= 0 && position < 2) {
            constexpr int beside[2][4] = {{1, 1, 3, 3}, {2, 3, 2, 3}};
            // A sub-block looks at the part of the neighbour that touches it. For part 2, at the
            // lower left, that is part 3 of the left neighbour and part 2 of the one above.
            // Further positions give their last part.
            of = beside[placeOf(*current_, position).column == 0][part];
        }
        for (int i = 0; i < 2; ++i) {
            if (block->references[i] != reference) continue;
            add(found, block->parts[of].vectors[i]);
            break;
        }
    }
    const Block* before =
        rest && previous_ != nullptr ? previous_->at(current_->row, current_->column) : nullptr;
    if (before != nullptr) {
        for (int i = 0; i < 2; ++i) {
            if (before->references[i] != reference) continue;
            add(found, before->parts[3].vectors[i]);
            break;
        }
    }
    const auto addOther = [&](const Block& block, int i) {
        if (block.references[i] <= 0 || block.references[i] == reference) return;
        Vector vector = block.parts[3].vectors[i];
        // A vector to a reference on the other side is mirrored before it can stand in for this
        // one.
        if (parameters_.opposite(block.references[i]) != parameters_.opposite(reference)) {
            vector = {-vector.x, -vector.y};
        }
        add(found, vector);
    };
    // A second pass over all eight positions, even if the first began at 2. Vectors of other
    // references come last, and add() ignores them once two are found.
    if (rest && neighbours) {
        for (int position = 0; position < 8; ++position) {
            const Block* block = neighbour(position);
            if (block == nullptr || !block->inter()) continue;
            addOther(*block, 0);
            addOther(*block, 1);
        }
    }
    if (before != nullptr) {
        addOther(*before, 0);
        // Compares the vectors as stored, before any mirroring. If both are (8, 0) and just the
        // first gets mirrored, the second is still left out, though it would be a new candidate.
        if (before->parts[3].vectors[0] != before->parts[3].vectors[1]) addOther(*before, 1);
    }
    for (Vector& vector : found.vectors) limit(vector, 128, 128);
    return found;
}

// Depends on the starting vector alone, which is known before the difference is read: both parts
// must be below 8 samples.
bool PictureCoder::exact(const Vector& from) const {
    return parameters_.highPrecision && std::abs(from.x) < 64 && std::abs(from.y) < 64;
}

void PictureCoder::lower(Vector& vector) const {
    if (exact(vector)) return;
    // Rounds to even values towards zero: 5 becomes 4, and -5 becomes -4.
    vector = {vector.x - vector.x % 2, vector.y - vector.y % 2};
}

PictureCoder::Forecast PictureCoder::forecast(int reference) const {
    Forecast result;
    if (current_->size >= block8) {
        result.best = search(reference, 0, 8, true, -1);
    } else {
        // The two nearest positions are searched apart from the rest, because foretold() repeats
        // that search for each sub-block and joins it with the same `far`. `far` isn't lowered.
        result.best = search(reference, 0, 2, false, -1);
        result.far = search(reference, 2, 8, true, -1);
        join(result.best, result.far);
    }
    for (Vector& vector : result.best.vectors) lower(vector);
    return result;
}

// What a mode makes of what is known before; a new vector starts from there.
Vector PictureCoder::foretold(const Block& block, const Forecast& forecast, int part, int index,
                              int mode) const {
    if (mode == zeroMode) return {};
    const auto& best = forecast.best.vectors;
    // New vectors start from the best one of the whole block, even in sub-blocks.
    if (mode == newMode) return best[0];
    if (block.size >= block8) return best[mode == nearMode];
    Candidates own = search(block.references[index], 0, 2, false, part);
    join(own, forecast.far);
    if (part == 0) return own.vectors[mode == nearMode];
    const auto of = [&](int other) { return block.parts[other].vectors[index]; };
    // Later sub-blocks build on earlier ones, so parts must be filled in rising order. With A, B,
    // A in parts 0 to 2, part 3 has A as nearest and B as near. If all three are equal, the first
    // different vector of its own search is taken, or else zero.
    const Vector nearest = of(part == 3 ? 2 : 0);
    if (mode == nearestMode) return nearest;
    if (part == 3 && of(1) != nearest) return of(1);
    if (part == 3 && of(0) != nearest) return of(0);
    for (const Vector& vector : own.vectors) {
        if (vector != nearest) return vector;
    }
    return {};
}

// ---- New vectors

Vector PictureCoder::drawVector(const Vector& from, bool mayStay) {
    for (;;) {
        const int near = parameters_.usual ? 100 : source_ != nullptr ? 90 : 50;
        // Near steps reach 32 eighths, or 4 samples, at most. Others reach 16384, which is also
        // the largest difference that the classes in codeComponent() can hold.
        const int most = 1 << draw(chance(near) ? 6 : 15);
        const auto step = [&] {
            int size = draw(most + 1);
            // Without the last bit, differences must be even, as codeComponent() doesn't write
            // whether they are odd.
            if (!exact(from)) size &= ~1;
            return chance(50) ? size : -size;
        };
        const Vector to{from.x + step(), from.y + step()};
        const auto sound = [](int value) { return value >= -16383 && value <= 16382; };
        if (sound(to.x) && sound(to.y) && (mayStay || to != from)) return to;
    }
}

void PictureCoder::codeVector(const Vector& from, const Vector& to, bool mayStay) {
    const int x = to.x - from.x;
    const int y = to.y - from.y;
    const int joint = x != 0 && y != 0 ? 0 : x != 0 ? 1 : y != 0 ? 2 : 3;
    // Writes a one for each node passed and a zero at the end: 1, 1, 0 for a change in y alone. If
    // the vector can't stay, the third node is left out and 1, 1 is enough, so `to` must then
    // differ from `from`.
    for (int node = 0; node < (mayStay ? 3 : 2); ++node) {
        coder_.bit(joint > node, probabilities_.joint[node]);
        if (joint == node) break;
    }
    if (y != 0) codeComponent(0, y, exact(from));
    if (x != 0) codeComponent(1, x, exact(from));
}

// The difference must not be zero. For -21 with eighths: the sign is 1 and `size` is 20, which is
// class 1 as it lies from 16 to 31. Less 16, that leaves 4: whole 0, fraction 2, last bit 0.
void PictureCoder::codeComponent(int component, int difference, bool exact) {
    const Probabilities::Component& p = probabilities_.vector[component];
    coder_.bit(difference < 0, p.sign[0]);
    int size = std::abs(difference) - 1;
    // Class 0 needs its own case, since sizes below 8 would give -1.
    const int kind = size < 16 ? 0 : std::bit_width(static_cast<unsigned>(size >> 3)) - 1;
    // Each class as its bits, and the nodes that they belong to.
    struct Code {
        const char* bits;
        int nodes[7];
    };
    constexpr Code codes[] = {{"0", {0}},
                              {"10", {0, 1}},
                              {"1100", {0, 1, 2, 3}},
                              {"1101", {0, 1, 2, 3}},
                              {"11100", {0, 1, 2, 4, 5}},
                              {"11101", {0, 1, 2, 4, 5}},
                              {"11110", {0, 1, 2, 4, 6}},
                              {"1111100", {0, 1, 2, 4, 6, 7, 8}},
                              {"1111101", {0, 1, 2, 4, 6, 7, 8}},
                              {"1111110", {0, 1, 2, 4, 6, 7, 9}},
                              {"1111111", {0, 1, 2, 4, 6, 7, 9}}};
    for (int i = 0; codes[kind].bits[i] != 0; ++i)
        coder_.bit(codes[kind].bits[i] == '1', p.classes[codes[kind].nodes[i]]);
    if (kind > 0) size -= 8 << kind;
    const int whole = size >> 3;
    const int fraction = size >> 1 & 3;
    if (kind == 0) {
        coder_.bit(whole, p.nearInteger[0]);
    } else {
        for (int i = 0; i < kind; ++i) coder_.bit(whole >> i & 1, p.bits[i]);
    }
    const auto& nodes = kind == 0 ? p.nearFraction[whole] : p.fraction;
    for (int node = 0; node < 3; ++node) {
        coder_.bit(fraction > node, nodes[node]);
        if (fraction == node) break;
    }
    // Left out, the bit counts as 1: an even difference less one is odd.
    if (exact) coder_.bit(size & 1, kind == 0 ? p.nearEighth[0] : p.eighth[0]);
}

// ---- Blocks

int PictureCoder::interModeContext() const {
    int sum = 0;
    for (int position = 0; position < 2; ++position) {
        const Block* block = neighbour(position);
        if (block == nullptr) continue;
        // Missing neighbours and the remaining modes add nothing. An intra block beside a zeroMode
        // one gives 12 and so context 5; the nines fill sums that can't occur.
        sum += !block->inter() ? 9 : block->mode() == zeroMode ? 3 : block->mode() == newMode;
    }
    constexpr int contexts[] = {2, 3, 4, 1, 3, 9, 0, 9, 9, 5, 5, 9, 5, 9, 9, 9, 9, 9, 6};
    return contexts[sum];
}

// Modes and vectors of all sub-blocks.
void PictureCoder::drawVectors(Block& block) {
    const bool mayStay = block.size < block8 || block.compound();
    std::array<Forecast, 2> forecasts;
    for (int i = 0; i < block.count(); ++i) forecasts[i] = forecast(block.references[i]);
    const int across = std::min(blockWidths[block.size], 2);
    const int down = std::min(blockHeights[block.size], 2);
    for (int part = 0; part < 4; ++part) {
        const int x = part % 2, y = part / 2;
        if (x % across != 0 || y % down != 0) {
            // Copies from the part that covers this one, which always comes earlier. With `across`
            // 1 and `down` 2, part 3 takes part 1; with 2 and 2, all take part 0.
            block.parts[part] = block.parts[2 * (y - y % down) + x - x % across];
            continue;
        }
        block.parts[part].mode = parameters_.usual && chance(60) ? zeroMode : nearestMode + draw(4);
        for (int i = 0; i < block.count(); ++i) {
            Vector& vector = block.parts[part].vectors[i];
            vector = foretold(block, forecasts[i], part, i, block.parts[part].mode);
            if (block.parts[part].mode == newMode) vector = drawVector(vector, mayStay);
        }
    }
}

void PictureCoder::codeInterData(Block& block) {
    const Segmentation& segmentation = parameters_.segmentation;
    const bool still = segmentation.enabled && segmentation.has[block.segment][Segmentation::skip];
    if (still) {
        chooseReferences(block);
        for (Block::Part& part : block.parts) part.mode = zeroMode;
    } else {
        Block best;
        int least = std::numeric_limits<int>::max();
        // With a source, the closest of eight tries is kept, and the earlier one of equals.
        // Without one, the only try has distance 0 and is always taken.
        for (int attempt = 0; attempt < (source_ != nullptr ? 8 : 1); ++attempt) {
            chooseReferences(block);
            drawVectors(block);
            const int far = source_ != nullptr ? distance(block) : 0;
            if (far < least) least = far, best = block;
        }
        block = best;
    }
    codeReferences(block);
    const int context = interModeContext();
    // Must be the same condition as in drawVectors(), or a vector that stays could be drawn where
    // it can't be coded.
    const bool mayStay = block.size < block8 || block.compound();
    const int across = std::min(blockWidths[block.size], 2);
    const int down = std::min(blockHeights[block.size], 2);
    for (int part = 0; part < 4 && !still; ++part) {
        // Parts that are copies aren't written.
        if (part % 2 % across != 0 || part / 2 % down != 0) continue;
        codeInterMode(block.parts[part].mode, context);
        if (block.parts[part].mode != newMode) continue;
        for (int i = 0; i < block.count(); ++i) {
            // Searching again gives the start that foretold() returned for newMode, for any part.
            codeVector(forecast(block.references[i]).best.vectors[0], block.parts[part].vectors[i], mayStay);
        }
    }
    codeFilter(block);
}

}  // namespace svac2test
