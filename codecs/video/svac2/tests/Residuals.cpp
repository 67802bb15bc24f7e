/*
 * Produces the coefficient levels of one transform, codes them as tokens and adds the decoded
 * residual to the picture. The levels come from the difference to source_ if there is one,
 * otherwise from drawLevels(). codeResidual() expects the prediction to be in picture_ already and
 * steps_ to be set for the block. Everything after the levels is the same for both origins, so
 * what is added to the samples follows from the coded levels and not from the exact difference.
 */
#include <cstdlib>

#include "codecs/video/svac2/tests/PictureCoder.h"

namespace svac2test {
namespace {

enum Scan { plain, horizontalFirst, verticalFirst };

std::span<const std::uint16_t> scanOf(int size, int kind) {
    switch (size) {
        case 0:
            return kind == plain ? scan4 : kind == horizontalFirst ? scan4Horizontal : scan4Vertical;
        case 1:
            return kind == plain ? scan8 : kind == horizontalFirst ? scan8Horizontal : scan8Vertical;
        case 2:
            return kind == plain ? scan16 : kind == horizontalFirst ? scan16Horizontal : scan16Vertical;
        default:
            return scan32;
    }
}

// Which transforms go with an intra mode, as in inverseTransform().
int transformOf(int mode) {
    // The result also selects the scan in codeResidual(): 1 goes with horizontalFirst, 2 with
    // verticalFirst, while 0 and 3 share the plain one.
    if (mode == gradientMode || (mode >= 18 && mode <= 22)) return 3;
    if (mode >= 9 && mode <= 17) return 1;
    if (mode >= 23 && mode <= 31) return 2;
    return 0;
}

}  // namespace

int PictureCoder::codeResidual(const Block& block, int plane, int part, int x0, int y0, int size,
                               int context) {
    const int side = 4 << size;
    const bool lossless = parameters_.lossless();
    // Chroma, 32x32, lossless and inter residuals all use type 0 and hence the plain scan,
    // whatever the mode. That also fits scanOf(), which has a single scan for 32x32.
    const int type =
        plane > 0 || size == 3 || lossless || block.inter() ? 0 : transformOf(block.parts[part].mode);
    const int kind = type == 1 ? horizontalFirst : type == 2 ? verticalFirst : plain;
    const auto& steps = steps_[plane > 0];
    Plane& samples = picture_->planes[plane];
    std::vector<int> levels(side * side);
    int end = 0;
    if (source_ == nullptr) {
        levels = drawLevels(size, kind, steps, end);
    } else {
        std::vector<int> residual(side * side);
        for (int i = 0; i < side * side; ++i) {
            const int x = x0 + i % side, y = y0 + i / side;
            residual[i] = source_->planes[plane].nearest(x, y) - samples.at(x, y);
        }
        std::vector<double> wanted(side * side);
        if (lossless) {
            forwardLossless(residual.data(), wanted.data());
        } else {
            forwardTransform(residual.data(), side, type, wanted.data());
        }
        const auto scan = scanOf(size, kind);
        for (int i = 0; i < side * side; ++i) {
            const int place = scan[i];
            // Levels of 32x32 are doubled here because their coefficients are halved again below.
            // Adding 0.4 instead of 0.5 favours the smaller level: 2.5 steps become 2, and 2.6
            // become 3. Here `i` counts along the scan but below it is a place, so the first step
            // fits in both only if every scan begins at place 0.
            const double level = std::abs(wanted[place]) * (size == 3 ? 2 : 1) / steps[i > 0];
            const int whole = static_cast<int>(level + (lossless ? 0.5 : 0.4));
            levels[place] = wanted[place] < 0 ? -whole : whole;
            if (whole != 0) end = i + 1;
        }
    }
    // Called for an empty block as well, since the end has to be told even if it comes first.
    codeTokens(levels, size, plane > 0, block.inter(), context, kind, end);
    if (end == 0) return 0;

    std::vector<int> coefficients(side * side);
    for (int i = 0; i < side * side; ++i) {
        // The sign is put back after the shift, so both signs are cut towards zero: level -3 with
        // step 5 in a 32x32 gives 15 >> 1 = 7 and then -7, where shifting -15 would give -8.
        const int value = std::abs(levels[i]) * steps[i > 0] >> (size == 3);
        coefficients[i] = static_cast<std::int16_t>(levels[i] < 0 ? -value : value);
    }
    std::vector<int> residual(side * side);
    if (lossless) {
        inverseLossless(coefficients.data(), residual.data());
    } else {
        inverseTransform(coefficients.data(), side, type, residual.data());
    }
    for (int i = 0; i < side * side; ++i) {
        std::uint8_t& sample = samples.at(x0 + i % side, y0 + i / side);
        sample = static_cast<std::uint8_t>(std::clamp(sample + residual[i], 0, 255));
    }
    return end;
}

// Few and small in most blocks, and never so large that a transform would leave 16 bits.
std::vector<int> PictureCoder::drawLevels(int size, int kind, const std::array<int, 2>& steps, int& end) {
    const int count = 16 << 2 * size;
    std::vector<int> levels(count);
    if (chance(30)) return levels;
    const auto scan = scanOf(size, kind);
    const int reach = chance(70) || parameters_.usual ? std::min(count, 12) : count;
    // A budget for the sum of all levels times their steps. Each draw is limited to what is left
    // of it, and a step larger than the rest gives no level at all. Draws that hit a taken place
    // are lost, so fewer levels than drawn may come out.
    int left = 8000;
    for (int drawn = 1 + draw(chance(80) || parameters_.usual ? 6 : 40); drawn > 0; --drawn) {
        const int i = draw(reach);
        const int step = steps[i > 0];
        const int most = std::min(left / step, chance(80) || parameters_.usual ? 3 : chance(80) ? 70 : 8000);
        if (most == 0 || levels[scan[i]] != 0) continue;
        const int level = 1 + draw(most);
        left -= level * step;
        levels[scan[i]] = chance(50) ? level : -level;
        end = std::max(end, i + 1);
    }
    if (chance(1)) end = count;  // zeros up to the last one
    return levels;
}

void PictureCoder::codeTokens(const std::vector<int>& levels, int size, bool chroma, bool inter, int context,
                              int kind, int end) {
    struct Category {
        int from;
        std::vector<int> bits;
    };
    static const Category categories[] = {
        {5, {159}},
        {7, {165, 145}},
        {11, {173, 148, 140}},
        {19, {176, 155, 140, 135}},
        {35, {180, 157, 141, 134, 130}},
        {67, {254, 254, 254, 252, 249, 243, 230, 196, 177, 153, 140, 133, 130, 129}}};
    // The first positions of bands 1 to 5. In 4x4 blocks the last band begins at 13 instead of 21,
    // so position 15 is in band 5 there and in band 4 elsewhere.
    constexpr int bandStarts[] = {1, 3, 6, 10, 21};
    const int side = 4 << size;
    const int count = side * side;
    const auto scan = scanOf(size, kind);
    std::vector<int> seen(count);  // classes of the tokens, by place
    bool mayEnd = true;
    for (int i = 0; i < count; ++i) {
        int band = 0;
        while (band < 5 && i >= (size == 0 && band == 4 ? 13 : bandStarts[band])) ++band;
        const int place = scan[i];
        if (i > 0) {
            const int row = place / side, column = place % side;
            const int up = place - side, before = place - 1;
            int one = up, other = before;
            // The context of later tokens is the rounded mean of the classes above and to the
            // left. In the first row or column, and for the directional scans, one neighbour
            // counts twice. Classes go up to 5, so the context does too: (1 + 5 + 5) >> 1 is 5.
            if (row == 0 || (kind == horizontalFirst && column > 0)) one = before;
            if (column == 0 || (kind == verticalFirst && row > 0)) other = up;
            context = (1 + seen[one] + seen[other]) >> 1;
        }
        const Probability* nodes = probabilities_.model(size, chroma, inter, band, context);
        // No end is coded right after a zero, because `end` lies behind the last level that is not
        // zero, or at the very end of the block, where the loop stops by itself.
        if (mayEnd) coder_.bit(i < end, nodes[0]);
        if (i >= end) return;
        const int level = std::abs(levels[place]);
        coder_.bit(level != 0, nodes[1]);
        mayEnd = level != 0;
        if (level == 0) continue;
        seen[place] = level < 3 ? level : level < 5 ? 3 : level < 11 ? 4 : 5;
        coder_.bit(level > 1, nodes[2]);
        if (level > 1) {
            // The nodes beyond the third are not stored with the model but looked up in a row
            // chosen by the third.
            const std::uint8_t* tail = &tailNodes[8 * nodes[2]];
            coder_.bit(level > 4, tail[0]);
            if (level <= 4) {
                coder_.bit(level > 2, tail[1]);
                if (level > 2) coder_.bit(level > 3, tail[2]);
            } else {
                int category = 0;
                while (category < 5 && level >= categories[category + 1].from) ++category;
                coder_.bit(category > 1, tail[3]);
                if (category < 2) {
                    coder_.bit(category, tail[4]);
                } else {
                    coder_.bit(category > 3, tail[5]);
                    coder_.bit(category % 2, tail[category < 4 ? 6 : 7]);
                }
                // The rest above the start of the category follows, highest bit first. Level 9 is
                // in the category from 7 to 10, so 9 - 7 = 2 is written as 1 and 0. The last
                // category has 14 bits and ends at 67 + 16383 = 16450.
                const Category& of = categories[category];
                int shift = static_cast<int>(of.bits.size());
                for (const int probability : of.bits)
                    coder_.bit((level - of.from) >> --shift & 1, probability);
            }
        }
        coder_.bit(levels[place] < 0);
    }
}

}  // namespace svac2test
