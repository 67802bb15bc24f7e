/*
 * Draws a picture at random and writes it as arithmetic-coded tiles while building the samples a
 * decoder has to arrive at. tile() walks the LCUs of one tile: filter parameters first, then the
 * tree of blocks, then deblocking. finish() runs the two filters that wait for the whole picture,
 * so it belongs after the last tile. above_ lasts from tile to tile until forgetAbove() clears it,
 * whereas left_ starts anew in each row of LCUs.
 */
#include "codecs/video/svac2/tests/PictureCoder.h"

#include <bit>

namespace svac2test {

PictureCoder::PictureCoder(const Sequence& sequence, const PictureParameters& parameters,
                           const Probabilities& probabilities, std::vector<Tile> tiles,
                           const BlockGrid* previous, std::vector<int> segments, std::mt19937& random,
                           const Picture* source)
    : sequence_(sequence),
      parameters_(parameters),
      probabilities_(probabilities),
      random_(random),
      source_(source),
      previous_(previous),
      previousSegments_(std::move(segments)),
      unit_(sequence.largeUnits ? 16 : 8),
      picture_(std::make_shared<Picture>(sequence.width, sequence.height, sequence.tallChroma)),
      blocks_(std::make_shared<BlockGrid>(sequence.width, sequence.height)) {
    segments_.resize(blocks_->cells.size());
    // An empty list becomes all zeros here, so that there is an entry for each unit of 8x8
    // samples.
    previousSegments_.resize(blocks_->cells.size());
    plan_.unit = unit_;
    // Rounded up, so a cut-off LCU counts too: 1000 samples are 125 units, and with LCUs of 8
    // units that makes 16 columns.
    plan_.unitColumns = (blocks_->columns + unit_ - 1) / unit_;
    plan_.tiles = std::move(tiles);
    const int units = plan_.unitColumns * ((blocks_->rows + unit_ - 1) / unit_);
    for (int plane = 0; plane < 3; ++plane) {
        plan_.offsets[plane].resize(units);
        plan_.loopFilter[plane].resize(units);
        for (auto& rows : lastRows_) rows[plane].resize(8 * plan_.unitColumns * unit_);
    }
    // Needs unit_ and plan_.unitColumns, so it can't come earlier.
    forgetAbove();
}

void PictureCoder::forgetAbove() {
    // Whole LCUs, not just the picture's columns: codeTree() marks the full width of a block even
    // where it reaches beyond the picture.
    const int columns = plan_.unitColumns * unit_;
    for (auto& coded : above_.coded) coded.assign(2 * columns, 0);
    above_.partition.assign(columns, 0);
}

std::vector<std::uint8_t> PictureCoder::tile(int index) {
    tile_ = plan_.tiles[index];
    // Each tile gets a fresh coder and starts from the header's quantiser, while picture_, blocks_
    // and above_ carry on.
    coder_ = ArithmeticCoder();
    if (sequence_.tiles) coder_.number(index);
    quantiserPending_ = false;
    quantiser_ = previousQuantiser_ = parameters_.quantiser;
    lastChange_ = 0;
    for (int row = tile_.top; row < tile_.bottom; row += unit_) {
        for (auto& coded : left_.coded) coded.assign(2 * unit_, 0);
        left_.partition.assign(unit_, 0);
        for (int column = tile_.left; column < tile_.right; column += unit_) {
            // Counts LCUs across the picture, not the tile: with 8 units to an LCU and 16 LCUs to
            // a row, row 16 and column 24 give 2 * 16 + 3 = 35.
            const int unit = row / unit_ * plan_.unitColumns + column / unit_;
            const auto& [y, cb, cr] = parameters_.offsets;
            // Neighbours count only within the tile, hence the comparison with its edges and not
            // with 0.
            if (y || cb || cr) codeOffsets(unit, row > tile_.top, column > tile_.left);
            codeFilterSwitches(unit, row > tile_.top, column > tile_.left);
            codeTree(sequence_.largeUnits ? block128 : block64, row, column);
            // Has to come before deblock(), which changes picture_ in place.
            keepLastRow(row, column);
            deblock(*picture_, *blocks_, parameters_, tile_, unit_, row, column);
        }
    }
    return coder_.finish();
}

// The loop filter works on what the offsets have left, so the two can't change places. The result
// shares picture_ and blocks_ with this object.
CodedPicture PictureCoder::finish() {
    applyOffsets(*picture_, parameters_, plan_);
    applyLoopFilter(*picture_, parameters_, plan_);
    return {picture_, blocks_, segments_};
}

void PictureCoder::codeOffsets(int index, bool above, bool left) {
    if (above || left) {
        const bool merged = chance(30);
        coder_.bit(merged);
        if (merged) {
            // With a single neighbour the direction is clear, and neither a draw nor a bit is
            // spent on it.
            const bool fromLeft = !above || (left && chance(50));
            if (above && left) coder_.bit(fromLeft);
            const int from = fromLeft ? index - 1 : index - plan_.unitColumns;
            for (auto& offsets : plan_.offsets) offsets[index] = offsets[from];
            return;
        }
    }
    // What is coded is a place in this table: number 0 means an offset of 1, number 1 means 0 and
    // number 3 means -1.
    constexpr int magnitudes[] = {1, 0, 2, -1, 3, 4, 5, 6};
    for (int plane = 0; plane < 3; ++plane) {
        if (!parameters_.offsets[plane]) continue;
        OffsetParameters& offsets = plan_.offsets[plane][index] = {};
        offsets.on = chance(70);
        coder_.bit(offsets.on);
        if (!offsets.on) continue;
        // With a source only the numbers 0 and 1 are drawn, which keeps every offset within -1 to
        // 1.
        const int most = source_ != nullptr ? 2 : 8;
        const bool edges = chance(60);
        coder_.bit(edges);
        if (!edges) {
            offsets.type = 4;
            const int start = draw(32);
            coder_.literal(5, start);
            for (int i = 0; i < 4; ++i) {
                const int size = draw(most);
                coder_.number(size);
                const bool negative = size != 0 && chance(50);
                if (size != 0) coder_.bit(negative);
                // Bands wrap around: a start of 30 fills 30, 31, 0 and 1. A size of 0 has no sign
                // bit.
                offsets.offsets[(start + i) % 32] = negative ? -size : size;
            }
            continue;
        }
        offsets.type = draw(4);
        coder_.literal(2, offsets.type);
        const int first = draw(most), second = draw(2), third = draw(2), last = draw(most);
        coder_.number(first);
        coder_.bit(second);
        coder_.bit(third);
        coder_.number(last);
        // Entry 2 stays 0. Entry 0 lies between -1 and 6 and entry 4 mirrors it: number 3 gives
        // -(-1) = 1 there.
        offsets.offsets[0] = magnitudes[first];
        offsets.offsets[1] = second;
        offsets.offsets[3] = third - 1;
        offsets.offsets[4] = -magnitudes[last];
    }
}

void PictureCoder::codeFilterSwitches(int index, bool above, bool left) {
    for (int plane = 0; plane < 3; ++plane) {
        if (!parameters_.loopFilter[plane]) continue;
        auto& switches = plan_.loopFilter[plane];
        // Without neighbours the context is 1. One neighbour gives 0 or 2, and two give 0, 1 or 3
        // when none, one or both are on.
        int context = 1;
        if (above && left) {
            const int sum = switches[index - 1] + switches[index - plan_.unitColumns];
            context = sum == 2 ? 3 : sum;
        } else if (above || left) {
            context = 2 * switches[left ? index - 1 : index - plan_.unitColumns];
        }
        switches[index] = chance(60);
        coder_.bit(switches[index], probabilities_.loopFilter[plane][context]);
    }
}

// Later blocks see the rows above their LCU as they were before any filter.
void PictureCoder::keepLastRow(int row, int column) {
    if (row + unit_ >= tile_.bottom) return;
    for (int plane = 0; plane < 3; ++plane) {
        // The lowest row of samples in this LCU: for row 0 and 8 units it is 63 in luma and 31 in
        // the chroma of 4:2:0.
        const int y = ((row + unit_) * 8 >> down(plane)) - 1;
        const int end = std::min(column + unit_, tile_.right) * 8 >> across(plane);
        for (int x = column * 8 >> across(plane); x < end; ++x) {
            // Two buffers take turns, so what the LCU row above has left stays whole while this
            // one writes its own.
            lastRows_[row / unit_ % 2][plane][x] = picture_->planes[plane].at(x, y);
        }
    }
}

// ---- The tree: 0 whole, 1 one above the other, 2 side by side, 3 four quarters

void PictureCoder::codeTree(int size, int row, int column) {
    if (!blocks_->inside(row, column)) return;
    // blockWidths counts in fours of samples, half in eights: a block of 64 has 16 / 4 = 4. For
    // 8x8 it is 0, but such blocks aren't cut further down the tree.
    const int half = blockWidths[size] / 4;
    const int cut = codePartition(size, row, column);
    // The cut works as two bits: the upper one halves the width, the lower one the height. Cut 1
    // turns 64x64 into 64x32, cut 3 into 32x32.
    const int width = blockWidths[size] >> (cut >= 2);
    const int part = sizeOf(width, blockHeights[size] >> (cut % 2));
    if (parameters_.changesQuantiser && size >= parameters_.quantiserGroup) quantiserPending_ = true;
    // Parts below 8x8 share a single Block, since the grid has one cell for 8x8 samples.
    if (part < block8 || cut == 0) {
        codeBlock(part, row, column);
    } else if (cut == 3) {
        for (int i = 0; i < 4; ++i) codeTree(part, row + i / 2 * half, column + i % 2 * half);
    } else {
        codeBlock(part, row, column);
        const int nextRow = cut == 1 ? row + half : row;
        const int nextColumn = cut == 2 ? column + half : column;
        if (blocks_->inside(nextRow, nextColumn)) codeBlock(part, nextRow, nextColumn);
    }
    // The quarters have left their own marks by now, and marking the whole would overwrite them.
    if (size != block8 && cut == 3) return;
    // A bit for each size that is larger than the block.
    const auto bits = [](int side) { return 31 & ~(side - 1); };
    // In units of eight samples, so a part 4 wide gives 0 and sets all five bits. One 32 wide
    // gives 4, and bits(8) is 24: levels 3 and 4, which codePartition() looks up for 64 and 128.
    const int across = blockWidths[part] / 2;
    const int down = blockHeights[part] / 2;
    for (int i = 0; i < blockWidths[size] / 2; ++i) {
        above_.partition[column + i] = across == 0 ? 31 : bits(2 * across);
        left_.partition[row % unit_ + i] = down == 0 ? 31 : bits(2 * down);
    }
}

int PictureCoder::codePartition(int size, int row, int column) {
    const int width = blockWidths[size] / 2;
    // From 0 for 8x8 to 4 for 128x128.
    const int level = std::bit_width(static_cast<unsigned>(width)) - 1;
    int above = 0, left = 0;
    for (int i = 0; i < width; ++i) {
        // One narrower block anywhere along the edge is enough to set this.
        above |= above_.partition[column + i] >> level & 1;
        left |= left_.partition[row % unit_ + i] >> level & 1;
    }
    const auto& nodes =
        (parameters_.inter ? probabilities_.partition : intraPartition)[4 * level + 2 * left + above];
    // Tells whether the middle of the block is still inside the picture. For 8x8 this holds, as
    // codeTree() has checked the corner.
    const bool lower = row + width / 2 < blocks_->rows;
    const bool right = column + width / 2 < blocks_->columns;
    // Colour blocks of 4:2:2 would be four times as high as wide.
    const bool sideBySide = size == block8 || !sequence_.tallChroma;
    const int usual = 15 * (std::bit_width(static_cast<unsigned>(width)) - 1) + 10;
    const bool split = chance(parameters_.usual ? usual : source_ != nullptr ? 35 : size == block8 ? 30 : 60);
    if (lower && right) {
        const bool isWhole = parameters_.usual && chance(70);
        const int cut = split ? 3 : isWhole ? 0 : sideBySide ? draw(3) : draw(2);
        // Cut 0 is coded as 0, 1 as 10, 2 as 110 and 3 as 111, each bit with its own node.
        coder_.bit(cut != 0, nodes[0]);
        if (cut != 0) coder_.bit(cut != 1, nodes[1]);
        if (cut > 1) coder_.bit(cut == 3, nodes[2]);
        return cut;
    }
    // The lower half is outside, so the block must be cut across, and one bit tells 1 from 3.
    if (right) {
        coder_.bit(split, nodes[1]);
        return split ? 3 : 1;
    }
    if (lower) {
        // 4:2:2 forces quarters, yet the bit is still written.
        const bool quarters = split || !sideBySide;
        coder_.bit(quarters, nodes[2]);
        return quarters ? 3 : 2;
    }
    // With both halves outside only quarters remain, and no bit is spent.
    return 3;
}

void PictureCoder::codeBlock(int size, int row, int column) {
    current_ = std::make_shared<Block>();
    Block& block = *current_;
    block.size = size;
    block.row = row;
    block.column = column;
    for (int r = row; r < std::min(row + block.height(), blocks_->rows); ++r) {
        for (int c = column; c < std::min(column + block.width(), blocks_->columns); ++c) {
            // All cells point to the same Block, so what is filled in below shows through each of
            // them.
            blocks_->cells[static_cast<std::size_t>(r) * blocks_->columns + c] = current_;
        }
    }
    if (parameters_.inter) {
        codeInterPictureBlock(block);
    } else {
        codeIntraBlock(block);
    }
    codeQuantiser(block);
    reconstruct(block);
}

}  // namespace svac2test
