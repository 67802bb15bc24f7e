/*
 * Codes the quantiser change of a block and builds its samples in picture_, plane by plane.
 * codeQuantiser() has to run before reconstruct(), because it sets steps_, which codeResidual()
 * reads. Inter prediction is written for the whole block first and the residuals are added to it,
 * whereas intra prediction goes transform by transform, since each one reads neighbours that must
 * already have their residual. above_.coded and left_.coded remember which units of 4x4 samples
 * had coefficients and so give the contexts of later transforms. distance() runs the same inter
 * prediction just to compare it with source_, and leaves the picture alone.
 */
#include <cstdlib>

#include "codecs/video/svac2/tests/PictureCoder.h"

namespace svac2test {
namespace {

// Rounds halves away from zero, so that opposite vectors get opposite means: 3 over 2 gives 2, and
// -3 over 2 gives -2. Plain division would cut both towards zero.
int nearestOf(int sum, int count) { return (sum + (sum < 0 ? -count / 2 : count / 2)) / count; }

// The vector of a unit of 4x4 samples of a block below 8x8.
Vector vectorOf(const Block& block, int unit, int index, bool across, bool down) {
    const auto of = [&](int part) { return block.parts[part].vectors[index]; };
    if (!across) return of(unit);
    Vector sum{of(unit).x + of(unit + 1).x, of(unit).y + of(unit + 1).y};
    if (!down) return {nearestOf(sum.x, 2), nearestOf(sum.y, 2)};
    // With both directions halved one unit is left, so `unit` is 0 and `sum` already holds parts 0
    // and 1. Components 1, 2, 2 and 2 add up to 7, and (7 + 2) / 4 gives 2.
    return {nearestOf(sum.x + of(2).x + of(3).x, 4), nearestOf(sum.y + of(2).y + of(3).y, 4)};
}

// One direction of a prediction: where it begins in the reference, in sixteenths of a sample, and its step.
struct Track {
    int start;
    int step;
};

// `edge` and `far`: from the block to the first and the last sample of the picture, in eighths of a luma
// sample.
Track trackOf(int vector, bool halved, int edge, int far, int side, int offset, int referenceSize, int size) {
    // Brings vectors and edges to sixteenths of a sample of this plane. An eighth of a luma sample
    // is two of them at full size, but just one where the plane is halved.
    const int unit = halved ? 1 : 2;
    const int beyond = 16 * (side + 4);
    // The block may lie at most side + 4 samples before the first sample of the picture, and about
    // as far behind the last. For 8 samples at the left edge the bound is 16 * 12, so the vector
    // stops at -192.
    vector = std::clamp(vector * unit, edge * unit - beyond, far * unit + beyond - 16);
    const int position = (-edge >> (halved ? 4 : 3)) + offset;
    if (referenceSize == size) return {16 * position + vector, 16};
    // A ratio with 14 fractional bits; the product with a position needs 64 bits. A reference of
    // twice the size gives 32768, and so a step of 32768 >> 10 = 32 sixteenths, two samples of the
    // reference for each one predicted.
    const std::int64_t scale = (static_cast<std::int64_t>(referenceSize) << 14) / size;
    const auto scaled = [&](std::int64_t value) { return static_cast<int>(value * scale >> 14); };
    const int rest = scaled(16 * (-edge / 8 + offset)) & 15;
    return {16 * scaled(position) + scaled(vector) + rest, static_cast<int>(scale >> 10)};
}

// `x` and `y` are in sixteenths: the upper bits name the sample under tap 3, the lower four the
// phase. This holds for negative positions too, as -1 is sample -1 with phase 15. Both passes keep
// their full precision and are rounded once at the end, by the 14 bits that the two sets of taps
// add.
int filtered(const Plane& plane, int filter, int x, int y) {
    const auto taps = [&](int phase, int tap) {
        return interpolationTaps[(filter * 16 + (phase & 15)) * 8 + tap];
    };
    int sum = 0;
    for (int j = 0; j < 8; ++j) {
        if (taps(y, j) == 0) continue;
        int row = 0;
        for (int i = 0; i < 8; ++i) {
            if (taps(x, i) != 0) row += taps(x, i) * plane.nearest((x >> 4) + i - 3, (y >> 4) + j - 3);
        }
        sum += row * taps(y, j);
    }
    return std::clamp((sum + 8192) >> 14, 0, 255);
}

}  // namespace

// Sizes below 7 are that many ones and a zero, each with its own node; which row of nodes applies
// depends on whether the last change was zero. From 7 on seven ones are followed by an Exp-Golomb
// code of the rest: for 10 the rest is 3, so length is 2 and the bits are 1, 1, 0 and the literal
// 3 + 1 - 4 = 0. The sign comes last and is left out for zero.
void PictureCoder::codeQuantiserChange(int change) {
    const auto& nodes = probabilities_.quantiser[lastChange_ != 0];
    const int size = std::abs(change);
    for (int node = 0; node < 7; ++node) {
        coder_.bit(size > node, nodes[node]);
        if (size == node) break;
    }
    if (size >= 7) {
        int length = 0;
        while (size - 7 > (2 << length) - 2) ++length;
        for (int i = 0; i < length; ++i) coder_.bit(1);
        coder_.bit(0);
        coder_.literal(length, size - 7 + 1 - (1 << length));
    }
    if (size != 0) coder_.bit(change > 0);
}

void PictureCoder::codeQuantiser(Block& block) {
    // A skipped block codes no change and leaves quantiserPending_ set, so that the next block
    // that is not skipped can still tell one. It does reset lastChange_, which picks the nodes for
    // that next change.
    if (quantiserPending_) {
        int change = 0;
        if (!block.skipped) {
            const int most = source_ != nullptr ? 6 : chance(80) ? 10 : 100;
            if (!parameters_.lossless() && chance(70)) change = draw(2 * most + 1) - most;
            // Pictures that follow a source stay near their quantiser.
            const int low = source_ != nullptr ? std::max(parameters_.quantiser - 10, 0) : 0;
            const int high = source_ != nullptr ? std::min(parameters_.quantiser + 10, 255) : 255;
            // The change is cut down before it is coded, so that the number told is the one
            // applied: from 250 a change of 10 becomes 5.
            change = std::clamp(previousQuantiser_ + change, low, high) - previousQuantiser_;
            codeQuantiserChange(change);
            quantiser_ = previousQuantiser_ + change;
            quantiserPending_ = false;
        }
        previousQuantiser_ = quantiser_;
        lastChange_ = change;
    }
    int value = quantiser_;
    const Segmentation& segmentation = parameters_.segmentation;
    if (!block.skipped && segmentation.enabled && segmentation.has[block.segment][Segmentation::quantiser]) {
        const int own = segmentation.values[block.segment][Segmentation::quantiser];
        value = std::clamp(segmentation.absolute ? own : value + own, 0, 255);
    }
    const auto cut = [](int q) { return std::clamp(q, 0, 255); };
    steps_[0] = {quantiserDc[cut(value + parameters_.lumaDc)], quantiserAc[cut(value)]};
    steps_[1] = {quantiserDc[cut(value + parameters_.chromaDc)],
                 quantiserAc[cut(value + parameters_.chromaAc)]};
    // A skipped block has no coefficients, and its neighbours must see that in their contexts.
    // Blocks below 8x8 are cleared as a whole 8x8. The full width is cleared even past the edge of
    // the picture, so above_ needs room for it.
    if (!block.skipped) return;
    const int size = std::max<int>(block.size, block8);
    for (int plane = 0; plane < 3; ++plane) {
        const int x = 2 * block.column >> across(plane);
        const int y = 2 * (block.row % unit_) >> down(plane);
        for (int i = 0; i < blockWidths[size] >> across(plane); ++i) above_.coded[plane][x + i] = 0;
        for (int i = 0; i < blockHeights[size] >> down(plane); ++i) left_.coded[plane][y + i] = 0;
    }
}

// ---- Inter prediction

void PictureCoder::predictInter(const Block& block, int plane, std::vector<int>& samples) const {
    const int size = std::max<int>(block.size, block8);
    const int width = 4 * blockWidths[size] >> across(plane);
    const int height = 4 * blockHeights[size] >> down(plane);
    samples.resize(width * height);
    for (int index = 0; index < block.count(); ++index) {
        // References are numbered from 1 in a block, so this must not run for a block without one.
        const Picture& reference = *parameters_.references[block.references[index] - 1].picture;
        const auto predict = [&](Vector vector, int left, int top, int columns, int rows) {
            const Track x = trackOf(vector.x, across(plane), -64 * block.column,
                                    64 * (blocks_->columns - block.column - block.width()), width, left,
                                    reference.width(), sequence_.width);
            const Track y = trackOf(vector.y, down(plane), -64 * block.row,
                                    64 * (blocks_->rows - block.row - block.height()), height, top,
                                    reference.height(), sequence_.height);
            for (int i = 0; i < columns * rows; ++i) {
                const int column = i % columns, row = i / columns;
                const int value = filtered(reference.planes[plane], block.filter, x.start + column * x.step,
                                           y.start + row * y.step);
                int& sample = samples[(top + row) * width + left + column];
                // The first reference writes every sample, so nothing left in `samples` from an
                // earlier call matters. The second is averaged with it, halves going up.
                sample = index == 0 ? value : (sample + value + 1) >> 1;
            }
        };
        if (block.size >= block8) {
            predict(block.parts[0].vectors[index], 0, 0, width, height);
            continue;
        }
        for (int unit = 0; unit < width / 4 * (height / 4); ++unit) {
            predict(vectorOf(block, unit, index, across(plane), down(plane)), unit % (width / 4) * 4,
                    unit / (width / 4) * 4, 4, 4);
        }
    }
}

// Sum of absolute luma differences. It needs a source_, and covers the whole block even where that
// reaches past the edge of the picture.
int PictureCoder::distance(const Block& block) const {
    std::vector<int> samples;
    predictInter(block, 0, samples);
    const int width = 4 * blockWidths[std::max<int>(block.size, block8)];
    int sum = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const int x = 8 * block.column + static_cast<int>(i) % width;
        const int y = 8 * block.row + static_cast<int>(i) / width;
        sum += std::abs(samples[i] - source_->planes[0].nearest(x, y));
    }
    return sum;
}

// ---- Intra prediction

Edges PictureCoder::edgesOf(const Block& block, int plane, int row, int column, int size, int& mode) const {
    const int whole = std::max<int>(block.size, block8);
    const int width = blockWidths[whole] >> across(plane);
    const int height = blockHeights[whole] >> down(plane);
    const int columns = width >> size;
    const int last = (height >> size) - 1;
    const bool aboveBlock = block.row > tile_.top;
    const bool leftOfBlock = block.column > tile_.left;
    const bool above = row > 0 || aboveBlock;
    const bool left = column > 0 || leftOfBlock;
    const bool lowerBlock =
        leftOfBlock && blocks_->at(block.row + block.height(), block.column - 1) != nullptr;
    const bool rightBlock = aboveBlock && blocks_->at(block.row - 1, block.column + block.width()) != nullptr;

    // What is there already depends on the order: blocks wider than 64 samples go quarter by quarter.
    const int half = 16 >> size;
    // Rows inside the block can look below left as long as another row of transforms follows; the
    // last row depends on the block there being coded already. Above right works the same way, but
    // from the second row on the last column has nothing there yet.
    bool belowLeft = leftOfBlock && column == 0 && (row < last || lowerBlock);
    bool aboveRight = column < columns - 1 || (row == 0 && rightBlock);
    if (width == 32) {
        // The first column of the right half looks into the left quarters. With 32x32 transforms
        // half is 2: row 0 finds row 1 of the upper left quarter done, while row 1 would need the
        // lower left quarter, which comes after the upper right one.
        if (column == columns / 2)
            belowLeft = row < half - 1 || (height == 32 && row > half - 1 && row < last);
        // Seen from the left half, the quarter to the right is still to come, except for the first
        // row of the lower half, which looks up into the finished upper right quarter.
        if (column == columns / 2 - 1 && row > 0) aboveRight = height == 32 && row == half;
    }

    const int side = 4 << size;
    const Plane& samples = picture_->planes[plane];
    const int x0 = (8 * block.column >> across(plane)) + side * column;
    const int y0 = (8 * block.row >> down(plane)) + side * row;
    const int bottom = samples.height;
    Edges edges;
    edges.above.fill(128);
    edges.left.fill(128);
    // A mean over both edges needs both. The mode is changed through the reference, so the caller
    // predicts with the reduced one.
    if (mode == meanMode && !(above && left)) mode = above ? meanAboveMode : left ? meanLeftMode : greyMode;
    if (left) {
        const bool inside = block.row + block.height() <= blocks_->rows || y0 + side <= bottom;
        for (int i = 0; i < side; ++i)
            edges.left[i] = samples.at(x0 - 1, inside ? y0 + i : std::min(y0 + i, samples.lastRow()));
        for (int i = side; i < 2 * side; ++i) {
            edges.left[i] = belowLeft && y0 + side <= bottom
                                ? samples.at(x0 - 1, std::min(y0 + i, samples.lastRow()))
                                : edges.left[side - 1];
        }
    }
    if (above) {
        // The first row of a coding unit reads the saved line of the unit row above instead of the
        // picture. Two sets of lines take turns: in unit row 1, (1 + 1) % 2 picks set 0, that of
        // unit row 0.
        const bool fromLine = row == 0 && block.row % unit_ == 0;
        const auto& line = lastRows_[(block.row / unit_ + 1) % 2][plane];
        const auto at = [&](int x) { return fromLine ? line[x] : samples.at(x, y0 - 1); };
        for (int i = 0; i < 2 * side; ++i) {
            // The first half has to be filled before the second, which repeats its last sample
            // where nothing above right is there yet.
            edges.above[i] =
                i < side || aboveRight ? at(std::min(x0 + i, samples.lastColumn())) : edges.above[side - 1];
        }
        if (left) edges.corner = at(x0 - 1);
    }
    return edges;
}

// ---- Putting blocks together

void PictureCoder::reconstruct(Block& block) {
    if (block.inter()) {
        std::vector<int> samples;
        for (int plane = 0; plane < 3; ++plane) {
            predictInter(block, plane, samples);
            const int width = 4 * blockWidths[std::max<int>(block.size, block8)] >> across(plane);
            const int x0 = 8 * block.column >> across(plane);
            const int y0 = 8 * block.row >> down(plane);
            for (std::size_t i = 0; i < samples.size(); ++i) {
                const int place = static_cast<int>(i);
                picture_->planes[plane].at(x0 + place % width, y0 + place / width) =
                    static_cast<std::uint8_t>(samples[i]);
            }
        }
    }
    int coded = 0;
    for (int plane = 0; plane < 3; ++plane) reconstructPlane(block, plane, coded);
    // Set only after the residual has been coded, so it cannot affect the tokens of this block. An
    // inter block of at least 8x8 without a single coefficient counts as skipped from here on.
    if (block.inter() && block.size >= block8 && coded == 0) block.skipped = true;
}

void PictureCoder::reconstructPlane(Block& block, int plane, int& coded) {
    const int whole = std::max<int>(block.size, block8);
    const int width = blockWidths[whole] >> across(plane);
    const int height = blockHeights[whole] >> down(plane);
    int size = block.transform;
    if (plane > 0)
        size = block.size < block8 ? 0 : std::min(size, largestTransforms[planeSize(whole, plane)]);
    // In units of 4x4 samples.
    const int seenWidth = std::min(width, 2 * (blocks_->columns - block.column) >> across(plane));
    // Transforms that begin outside the picture are left out, with no prediction and no tokens;
    // those that begin inside are done in full.
    const int seenHeight = std::min(height, 2 * (blocks_->rows - block.row) >> down(plane));
    const int x0 = 2 * block.column >> across(plane);
    const int y0 = 2 * block.row >> down(plane);
    auto* above = above_.coded[plane].data() + x0;
    auto* left = left_.coded[plane].data() + (2 * (block.row % unit_) >> down(plane));
    const int step = 1 << size;

    const auto one = [&](int x, int y) {
        Plane& samples = picture_->planes[plane];
        const int side = 4 * step;
        if (!block.inter()) {
            int mode = plane > 0 ? block.chromaMode : block.parts[block.size < block8 ? 2 * y + x : 3].mode;
            const Edges edges = edgesOf(block, plane, y >> size, x >> size, size, mode);
            std::vector<int> predicted(side * side);
            predictIntra(mode, side, edges, predicted.data());
            for (int i = 0; i < side * side; ++i) {
                samples.at(4 * (x0 + x) + i % side, 4 * (y0 + y) + i / side) =
                    static_cast<std::uint8_t>(predicted[i]);
            }
        }
        if (block.skipped) return;
        const int right = std::min(x + step, seenWidth);
        const int bottom = std::min(y + step, seenHeight);
        const auto any = [](const char* from, const char* to) { return std::find(from, to, 1) != to; };
        // The context is 0, 1 or 2: one for coefficients anywhere along the top and one for the
        // left side. Both ranges stop at the edge of the picture, and so do the marks set below.
        const int context = any(above + x, above + right) + any(left + y, left + bottom);
        const int part = block.size < block8 ? 2 * y + x : 3;
        const int end = codeResidual(block, plane, part, 4 * (x0 + x), 4 * (y0 + y), size, context);
        std::fill(above + x, above + right, end > 0);
        std::fill(left + y, left + bottom, end > 0);
        coded += end;
    };
    // Goes in squares of 16 units, 64 samples, finishing one before the next. edgesOf() counts on
    // this order for blocks of 128 samples.
    for (int top = 0; top < seenHeight; top += 16) {
        for (int start = 0; start < seenWidth; start += 16) {
            for (int y = top; y < std::min(top + 16, seenHeight); y += step) {
                for (int x = start; x < std::min(start + 16, seenWidth); x += step) one(x, y);
            }
        }
    }
}

}  // namespace svac2test
