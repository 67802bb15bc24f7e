/*
 * Turns what was read of a macroblock into samples: reconstruct() predicts them, from neighbours
 * in the same picture or through Compensation from the references, and adds the transformed
 * residual. Prediction writes straight into the target planes, so the macroblocks to the left and
 * above must be finished, but not yet smoothed. Where small blocks are intra the same holds from
 * block to block, so prediction and residual take turns. Direct vectors are worked out first and
 * kept in the field, where the prediction looks them up. False means an intra mode that can't be
 * used, and may leave a macroblock partly written.
 */
#include "codecs/video/h26l/Reconstruction.h"

#include <algorithm>
#include <cstring>

#include "codecs/video/EdgeCopy.h"

namespace codecs::h26l {
namespace {

std::uint8_t clip(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// ---- Residual ----

void addBlock(const std::array<std::int16_t, 16>& block, const Plane& to, int x, int y) {
    // Rows go first and their results stay unrounded ints. The halves taken with >> 1 lose a bit,
    // so columns first could give other samples. The result is 64 times too large: a lone first
    // value of 64 becomes 64 in all places, and (64 + 32) >> 6 adds 1 to each sample.
    std::array<int, 16> rows;
    // The input type is left open because the first pass reads 16-bit levels and the second the
    // ints of the first.
    const auto turn = [](const auto* in, int step, int* out) {
        const int e0 = in[0] + in[2 * step], e1 = in[0] - in[2 * step];
        const int e2 = (in[step] >> 1) - in[3 * step], e3 = in[step] + (in[3 * step] >> 1);
        out[0] = e0 + e3;
        out[step] = e1 + e2;
        out[2 * step] = e1 - e2;
        out[3 * step] = e0 - e3;
    };
    for (std::size_t i = 0; i < 4; ++i) turn(&block[4 * i], 1, &rows[4 * i]);
    std::array<int, 16> all;
    for (std::size_t i = 0; i < 4; ++i) turn(&rows[i], 4, &all[i]);
    for (int row = 0; row < 4; ++row) {
        std::uint8_t* const sample = to.at(x, y + row);
        for (int i = 0; i < 4; ++i)
            sample[i] = clip(sample[i] + ((all[static_cast<std::size_t>(4 * row + i)] + 32) >> 6));
    }
}

// One pass over eight values, `step` apart. Even frequencies make b0, b2, b4 and b6, odd ones the
// rest, and outputs i and 7 - i are the sum and the difference of the same pair. All eight are
// worked out before the first is stored, so x and y may be the same memory, as they are in
// addLargeBlock.
void turn8(const int* x, int step, int* y) {
    const auto in = [=](int i) { return x[i * step]; };
    const int a0 = in(0) + in(4), a4 = in(0) - in(4), a2 = (in(2) >> 1) - in(6), a6 = in(2) + (in(6) >> 1);
    const int b0 = a0 + a6, b2 = a4 + a2, b4 = a4 - a2, b6 = a0 - a6;
    const int a1 = in(5) - in(3) - in(7) - (in(7) >> 1), a3 = in(1) + in(7) - in(3) - (in(3) >> 1);
    const int a5 = in(7) - in(1) + in(5) + (in(5) >> 1), a7 = in(3) + in(5) + in(1) + (in(1) >> 1);
    const int b1 = a1 + (a7 >> 2), b7 = a7 - (a1 >> 2), b3 = a3 + (a5 >> 2), b5 = (a3 >> 2) - a5;
    const int all[8] = {b0 + b7, b2 + b5, b4 + b3, b6 + b1, b6 - b1, b4 - b3, b2 - b5, b0 - b7};
    for (int i = 0; i < 8; ++i) y[i * step] = all[i];
}

void addLargeBlock(const std::array<std::int16_t, 64>& block, const Plane& to, int x, int y) {
    int values[64];
    std::copy(block.begin(), block.end(), values);
    // Places count 8u + v, so a step of 8 runs through the horizontal frequencies of one v. After
    // that a place is 8 * column + v, and the second pass turns each v into a row. The result
    // therefore lies column by column, which is why the sum below reads values[8 * i + row].
    for (int v = 0; v < 8; ++v) turn8(values + v, 8, values + v);  // to columns
    for (int column = 0; column < 8; ++column) turn8(values + 8 * column, 1, values + 8 * column);
    for (int row = 0; row < 8; ++row) {
        std::uint8_t* const sample = to.at(x, y + row);
        for (int i = 0; i < 8; ++i) sample[i] = clip(sample[i] + ((values[8 * i + row] + 32) >> 6));
    }
}

// The DC values of the sixteen blocks have a transform of their own.
void turnDc(int qp, Residual& residual) {
    // The factor doubles with every six steps of qp. For qp 16 it is 16 << 4 = 256, so a sum of 1
    // becomes 256 >> 2 = 64, which addBlock rounds to exactly one step of a sample.
    constexpr int kFactors[6] = {16, 18, 20, 22, 25, 28};
    const int factor = kFactors[(qp + 8) % 6] << ((qp + 8) / 6);
    std::array<int, 16> dc;
    for (std::size_t i = 0; i < 16; ++i) dc[i] = residual.blocks[i][0];
    // Only signs differ between the four outputs, and nothing is rounded here. The inputs are
    // copied first, as the results overwrite them.
    const auto turn = [](int* at, int step) {
        const int a = at[0], b = at[step], c = at[2 * step], d = at[3 * step];
        at[0] = a + b + c + d;
        at[step] = a + b - c - d;
        at[2 * step] = a - b - c + d;
        at[3 * step] = a - b + c - d;
    };
    for (std::size_t i = 0; i < 4; ++i) turn(&dc[4 * i], 1);
    for (std::size_t i = 0; i < 4; ++i) turn(&dc[i], 4);
    for (std::size_t i = 0; i < 16; ++i)
        residual.blocks[i][0] = static_cast<std::int16_t>(dc[i] * factor >> 2);
}

// ---- Intra prediction, from samples that aren't filtered yet ----

void fill(const Plane& to, int x, int y, int size, int value) {
    for (int row = 0; row < size; ++row)
        std::memset(to.at(x, y + row), value, static_cast<std::size_t>(size));
}
void extendDown(const Plane& to, int x, int y, int size) {
    for (int row = 0; row < size; ++row)
        std::memcpy(to.at(x, y + row), to.at(x, y - 1), static_cast<std::size_t>(size));
}
void extendRight(const Plane& to, int x, int y, int size) {
    for (int row = 0; row < size; ++row)
        std::memset(to.at(x, y + row), *to.at(x - 1, y + row), static_cast<std::size_t>(size));
}
int sumAbove(const Plane& to, int x, int y, int size) {
    int sum = 0;
    for (int i = 0; i < size; ++i) sum += *to.at(x + i, y - 1);
    return sum;
}
int sumLeft(const Plane& to, int x, int y, int size) {
    int sum = 0;
    for (int i = 0; i < size; ++i) sum += *to.at(x - 1, y + i);
    return sum;
}
// The flags count as 0 or 1, so the divisor is the number of samples summed, and half of it is
// added to round. Four samples with the sum 10 give (10 + 2) / 4 = 3. With neither side there is
// nothing to divide by, and the middle value 128 is used.
void fillMean(const Plane& to, int x, int y, int size, bool hasAbove, bool hasLeft) {
    const int sum = (hasAbove ? sumAbove(to, x, y, size) : 0) + (hasLeft ? sumLeft(to, x, y, size) : 0);
    const int count = size * (hasAbove + hasLeft);
    fill(to, x, y, size, count ? (sum + count / 2) / count : 128);
}

// Modes 1, 3 and 5 take a missing side as zeros, while mode 0 leaves it out of the mean. A mode
// outside 0 to 5 fails before a sample is written.
bool predictBlock(const Plane& to, int x, int y, int mode, bool hasAbove, bool hasLeft) {
    int above[4] = {}, left[4] = {};
    for (int i = 0; i < 4; ++i) {
        if (hasAbove) above[i] = *to.at(x + i, y - 1);
        if (hasLeft) left[i] = *to.at(x - 1, y + i);
    }
    // Between the samples of one side, at twice its steps.
    const auto between = [](const int* side, int twice) {
        // An even `twice` names a sample, an odd one the point halfway to the next, rounded down.
        // From 6 on the last sample is repeated, which also keeps side[i + 1] within the four.
        const int i = std::min(twice / 2, 3);
        return i == 3 || twice % 2 == 0 ? side[i] : (side[i] + side[i + 1]) >> 1;
    };
    switch (mode) {
        case 0:
            fillMean(to, x, y, 4, hasAbove, hasLeft);
            return true;
        case 1:
            // The place moves half a sample to the right with each row. Column 1 of row 0 has 3,
            // the mean of above[1] and above[2]; column 1 of row 1 has 4, which is above[2]
            // itself. The last corner has 10 and stays at above[3].
            for (int row = 0; row < 4; ++row)
                for (int column = 0; column < 4; ++column)
                    *to.at(x + column, y + row) = clip(between(above, 2 * column + row + 1));
            return true;
        case 2:
            extendDown(to, x, y, 4);
            return true;
        case 3: {
            // The edge runs from the lowest left sample up through the corner and on to the right,
            // so samples on one falling diagonal share a place in it.
            const int corner = hasAbove && hasLeft ? *to.at(x - 1, y - 1) : 0;
            const int edge[9] = {left[3],  left[2],  left[1],  left[0], corner,
                                 above[0], above[1], above[2], above[3]};
            for (int row = 0; row < 4; ++row)
                for (int column = 0; column < 4; ++column) {
                    // column - row goes from -3 to 3, so the middle lies at 1 to 7 and both its
                    // neighbours are inside the nine values.
                    const int* const at = edge + 4 + column - row;
                    *to.at(x + column, y + row) = clip((at[-1] + 2 * at[0] + at[1] + 2) >> 2);
                }
            return true;
        }
        case 4:
            extendRight(to, x, y, 4);
            return true;
        case 5:
            for (int row = 0; row < 4; ++row)
                for (int column = 0; column < 4; ++column)
                    *to.at(x + column, y + row) = clip(between(left, 2 * row + column + 1));
            return true;
        default:
            return false;
    }
}

// Lays a sloping plane through the samples above and to the left. It needs both sides and the
// corner between them, which is read when i is 8.
void predictPlane(const Plane& to, int x, int y) {
    int h = 0, v = 0;
    for (int i = 1; i <= 8; ++i) {
        h += i * (*to.at(x + 7 + i, y - 1) - *to.at(x + 7 - i, y - 1));
        v += i * (*to.at(x - 1, y + 7 + i) - *to.at(x - 1, y + 7 - i));
    }
    // Slopes in 32nds of a sample. If the row above rises by 1 each time, h is twice the sum of
    // the squares up to 8, or 408, and b is (102 * 5) >> 4 = 31, slightly less than the real
    // slope.
    const int b = ((h >> 2) * 5) >> 4, c = ((v >> 2) * 5) >> 4;
    // The two far ends, times 16, give their mean in 32nds. It belongs to the middle of the
    // macroblock, so seven steps of both slopes are taken off to get to its first sample.
    const int a = 16 * (*to.at(x + 15, y - 1) + *to.at(x - 1, y + 15));
    for (int row = 0; row < 16; ++row)
        for (int column = 0; column < 16; ++column)
            *to.at(x + column, y + row) = clip((a - 7 * (b + c) + 16 + b * column + c * row) >> 5);
}

// Each 4x4 quarter of the 8x8 block gets one mean. The sides are read at the edge of the whole
// block, never from a quarter that was just filled, so the order of the quarters doesn't matter.
void predictChroma(const Plane& to, int x, int y, bool hasAbove, bool hasLeft) {
    for (int block = 0; block < 4; ++block) {
        // Quarter 1 is the upper right and 2 the lower left one. With both sides there, 1 uses
        // only the samples above and 2 only those to the left, while 0 and 3 average eight. With
        // one side, all four use that.
        const int bx = x + block % 2 * 4, by = y + block / 2 * 4;
        // Where both sides tell, those blocks that touch only one of them listen to that.
        const bool usesAbove = hasAbove && (block != 2 || !hasLeft),
                   usesLeft = hasLeft && (block != 1 || !hasAbove);
        int sum = 0;
        for (int i = 0; i < 4; ++i) {
            if (usesAbove) sum += *to.at(bx + i, y - 1);
            if (usesLeft) sum += *to.at(x - 1, by + i);
        }
        const int count = 4 * (usesAbove + usesLeft);
        fill(to, bx, by, 4, count ? (sum + count / 2) / count : 128);
    }
}

// ---- Motion compensation ----

// A part of a reference. Outside the picture its edge goes on.
struct Source {
    // Points into the reference plane or into the caller's scratch, and owns neither, so it is
    // good only as long as both are.
    const std::uint8_t* data;
    std::ptrdiff_t stride;
};
Source sourceAt(const Plane& plane, int x, int y, int width, int height, std::uint8_t* scratch) {
    if (x >= 0 && y >= 0 && x + width <= plane.width && y + height <= plane.height)
        return {plane.at(x, y), plane.stride};
    // Rows above or below the picture repeat its first or last one. The largest part asked for is
    // 19 by 19, which fits the 32 by 24 bytes that callers provide.
    constexpr int kStride = 32;
    for (int row = 0; row < height; ++row)
        copyWithEdges(plane.at(0, std::clamp(y + row, 0, plane.height - 1)), plane.width, x, width,
                      scratch + row * kStride);
    return {scratch, kStride};
}

// Averaging takes the sample already in place as the other half, so the forward prediction must
// have been written before. The mean rounds up: 10 and 11 give 11.
void put(std::uint8_t& sample, int value, bool averages) {
    sample = averages ? static_cast<std::uint8_t>((sample + clip(value) + 1) >> 1) : clip(value);
}

struct Area {
    int x, y, width, height;
};

// Weights for the samples at -1, 0, 1 and 2, by the quarters of the fraction. Those for a half add
// up to 16, the others to 64, and the shifts below have to follow that.
constexpr int kTaps[4][4] = {{0, 64, 0, 0}, {-4, 53, 18, -3}, {-1, 9, 9, -1}, {-3, 18, 53, -4}};

void predictQuarters(const Plane& from, const Plane& to, const Area& area, Vector vector, bool averages) {
    // The low two bits are the fraction and the shift rounds down, so both agree for negative
    // vectors: -1 is whole sample -1 and fraction 3.
    const int fx = vector.x & 3, fy = vector.y & 3;
    std::uint8_t scratch[32 * 24];
    // The filters reach one sample back and two ahead, so the source starts one earlier in both
    // directions and is three larger. `origin` then skips that margin.
    const Source source = sourceAt(from, area.x + (vector.x >> 2) - 1, area.y + (vector.y >> 2) - 1,
                                   area.width + 3, area.height + 3, scratch);
    const std::ptrdiff_t stride = source.stride;
    const std::uint8_t* const origin = source.data + stride + 1;
    const auto forSamples = [&](auto value) {
        for (int row = 0; row < area.height; ++row) {
            std::uint8_t* const out = to.at(area.x, area.y + row);
            const std::uint8_t* const in = origin + row * stride;
            for (int column = 0; column < area.width; ++column)
                put(out[column], value(in + column, row, column), averages);
        }
    };
    const auto filter = [](const auto* at, std::ptrdiff_t step, const int* taps) {
        return at[-step] * taps[0] + at[0] * taps[1] + at[step] * taps[2] + at[2 * step] * taps[3];
    };
    if (fx == 0 && fy == 0) {
        forSamples([](const std::uint8_t* at, int, int) { return *at; });
    } else if (fx == 0 || fy == 0) {
        // One of the fractions is zero, so the sum is the other one. The shift undoes the sum of
        // the weights, 16 for a half and 64 otherwise.
        const int fraction = fx + fy, shift = fraction == 2 ? 4 : 6;
        const std::ptrdiff_t step = fx ? 1 : stride;
        const int* const taps = kTaps[fraction];
        forSamples([&](const std::uint8_t* at, int, int) {
            return (filter(at, step, taps) + (1 << (shift - 1))) >> shift;
        });
    } else {
        // The first pass keeps some extra precision, and both shifts together undo both filters.
        // Without halves the weights make 64 * 64 = 2^12, shifted by 5 + 7; with one half 2^10, by
        // 3 + 7; with two 2^8, by 1 + 7.
        const int halves = (fx == 2) + (fy == 2), shift = halves == 2 ? 1 : halves == 1 ? 3 : 5;
        // Filtered downwards first, for three more columns than are wanted, since the pass across
        // needs them. Column 0 here is the one to the left of the part, hence the + 1 when it is
        // read.
        int columns[16 * 20];
        for (int row = 0; row < area.height; ++row)
            for (int column = 0; column < area.width + 3; ++column)
                columns[row * 20 + column] =
                    (filter(origin + row * stride + column - 1, stride, kTaps[fy]) + (1 << (shift - 1))) >>
                    shift;
        forSamples([&](const std::uint8_t*, int row, int column) {
            return (filter(&columns[row * 20 + column + 1], 1, kTaps[fx]) + 64) >> 7;
        });
    }
}

// Vectors still count quarters here, but only a fraction of 2 has an effect; 1 and 3 are treated
// as 0.
void predictHalves(const Plane& from, const Plane& to, const Area& area, Vector vector, bool averages) {
    const bool isHalfX = (vector.x & 3) == 2, isHalfY = (vector.y & 3) == 2;
    std::uint8_t scratch[32 * 24];
    const Source source = sourceAt(from, area.x + (vector.x >> 2), area.y + (vector.y >> 2), area.width + 1,
                                   area.height + 1, scratch);
    for (int row = 0; row < area.height; ++row) {
        std::uint8_t* const out = to.at(area.x, area.y + row);
        const std::uint8_t* const in = source.data + row * source.stride;
        const std::uint8_t* const next = in + (isHalfY ? source.stride : 0);
        for (int column = 0; column < area.width; ++column) {
            const int right = column + isHalfX;
            // Rounds up twice, which isn't the same as a mean of four: 1, 0, 0, 0 gives 1 for the
            // upper pair, 0 for the lower and 1 in the end. In a direction without a half a sample
            // is paired with itself and stays as it is.
            const int upper = (in[column] + in[right] + 1) >> 1,
                      lower = (next[column] + next[right] + 1) >> 1;
            put(out[column], (upper + lower + 1) >> 1, averages);
        }
    }
}

// Chroma has half the size, so the same vector counts eighths of its samples. The four weights add
// up to 64. The extra column and row are fetched even when their weight is zero.
void predictChroma(const Plane& from, const Plane& to, const Area& area, Vector vector, bool averages) {
    const int dx = vector.x & 7, dy = vector.y & 7;
    std::uint8_t scratch[32 * 24];
    const Source source = sourceAt(from, area.x + (vector.x >> 3), area.y + (vector.y >> 3), area.width + 1,
                                   area.height + 1, scratch);
    for (int row = 0; row < area.height; ++row) {
        std::uint8_t* const out = to.at(area.x, area.y + row);
        const std::uint8_t* const in = source.data + row * source.stride;
        const std::uint8_t* const next = in + source.stride;
        for (int column = 0; column < area.width; ++column) {
            const int sum = (8 - dy) * ((8 - dx) * in[column] + dx * in[column + 1]) +
                            dy * ((8 - dx) * next[column] + dx * next[column + 1]);
            put(out[column], (sum + 32) >> 6, averages);
        }
    }
}

// Predicts one macroblock from the references. It only holds references to what it is given, and
// is meant to live for a single run().
class Compensation {
public:
    Compensation(Field& field, int column, int row, const References& references, const Planes& to)
        : field_(field),
          mb_(field.macroblocks[static_cast<std::size_t>(row * field.columns + column)]),
          column_(column),
          row_(row),
          references_(references),
          to_(to) {}

    void run() {
        // Has to come first, as forDirections reads the scaled vectors back from the field.
        if (field_.type == PictureType::Bidirectional) scaleVectors();
        // Luma in parts as large as they come, chroma by the quarters of the macroblock.
        const bool isWhole =
            mb_.mode == Mode::Whole || (mb_.mode == Mode::Direct && field_.type == PictureType::Predicted);
        if (isWhole) {
            predictLuma({0, 0, 16, 16});
        } else if (mb_.mode == Mode::Rows || mb_.mode == Mode::Columns) {
            const bool areRows = mb_.mode == Mode::Rows;
            predictLuma(areRows ? Area{0, 0, 16, 8} : Area{0, 0, 8, 16});
            predictLuma(areRows ? Area{0, 8, 16, 8} : Area{8, 0, 8, 16});
        }
        // Luma of whole, halved or skipped macroblocks is done by now, so these quarters add only
        // chroma for them. A quarter of Direct in a B picture has a vector for each 4x4 block, so
        // its luma goes in four parts.
        for (int quarter = 0; quarter < 4; ++quarter) {
            const int x = quarter % 2 * 8, y = quarter / 2 * 8;
            const int mode = mb_.modes[static_cast<std::size_t>(quarter)];
            const bool hasParts = mb_.mode == Mode::Quarters;
            if (hasParts || (mb_.mode == Mode::Direct && !isWhole)) {
                const bool isSmall = mode == Mode::Direct || mode > Mode::Quarter;
                // Luma of an intra quarter waits for reconstructQuarters, which needs its
                // neighbours finished. Its chroma is still taken from the references below.
                if (mode != Mode::IntraQuarter)
                    for (int i = 0; i < (isSmall ? 4 : 1); ++i)
                        predictLuma({x + i % 2 * 4, y + i / 2 * 4, isSmall ? 4 : 8, isSmall ? 4 : 8});
            }
            // Sizes are in luma samples, so the chroma parts are 2x2 in a macroblock of quarters
            // and 4x4 otherwise. In a Direct macroblock of a B picture a chroma part uses the
            // vector of the upper left luma block of its quarter.
            for (int i = 0; i < (hasParts ? 4 : 1); ++i)
                predictColours({x + i % 2 * 4, y + i / 2 * 4, hasParts ? 4 : 8, hasParts ? 4 : 8});
        }
    }

private:
    std::size_t blockAt(int x, int y) const {
        return static_cast<std::size_t>((row_ * 4 + y / 4) * field_.blocks() + column_ * 4 + x / 4);
    }
    // The mode of the quarter decides, not that of the macroblock. In predicted fields Direct has
    // ordinary vectors, in field_.motion.
    bool isDirect(int quarter) const {
        return field_.type == PictureType::Bidirectional &&
               mb_.modes[static_cast<std::size_t>(quarter)] == Mode::Direct;
    }

    // Vectors of the later reference go on through this picture.
    void scaleVectors() {
        for (int y = 0; y < 16; y += 4) {
            for (int x = 0; x < 16; x += 4) {
                if (!isDirect(y / 8 * 2 + x / 8)) continue;
                const Vector whole = (*references_.colocated)[blockAt(x, y)];
                for (std::size_t pass = 0; pass < 2; ++pass) {
                    // The backward part is negative, as that reference lies on the other side.
                    // With place 1 of distance 3 a vector of 7 gives 7 / 3 = 2 forward and -14 / 3
                    // = -4 backward, both rounded towards zero. The distance must not be zero.
                    const int part = references_.place - (pass ? references_.distance : 0);
                    const auto scale = [&](int value) {
                        const int scaled = value * part / references_.distance;
                        // Dividing and multiplying by 2 drops the odd quarter, towards zero: 3
                        // becomes 2 and -3 becomes -2.
                        return static_cast<std::int16_t>(references_.roundsDirect ? scaled / 2 * 2 : scaled);
                    };
                    field_.direct[pass][blockAt(x, y)] = {scale(whole.x), scale(whole.y)};
                }
            }
        }
    }

    // Calls predict(reference, vector, averages) for each direction in which this place is predicted.
    template <typename Predict>
    void forDirections(int x, int y, Predict predict) const {
        const int quarter = y / 8 * 2 + x / 8;
        const int direction = mb_.directions[static_cast<std::size_t>(quarter)];
        // Without a direction, the same place of the forward reference is copied, so the part is
        // still filled.
        if (direction == Direction::None) return predict(references_.planes[0], Vector{}, false);
        const bool direct = isDirect(quarter);
        for (std::size_t pass = 0; pass < 2; ++pass) {
            if (!Direction::has(direction, static_cast<int>(pass))) continue;
            const Vector vector =
                direct ? field_.direct[pass][blockAt(x, y)] : field_.motion[pass].vectors[blockAt(x, y)];
            // Only the second of two directions averages. A backward one alone has to overwrite,
            // since nothing of this picture is there yet.
            predict(references_.planes[pass], vector, pass == 1 && direction == Direction::Both);
        }
    }
    void predictLuma(const Area& part) const {
        const Area area{column_ * 16 + part.x, row_ * 16 + part.y, part.width, part.height};
        forDirections(part.x, part.y, [&](const Planes& from, Vector vector, bool averages) {
            (references_.hasQuarters ? predictQuarters : predictHalves)(from[0], to_[0], area, vector,
                                                                        averages);
        });
    }
    void predictColours(const Area& part) const {
        const Area area{column_ * 8 + part.x / 2, row_ * 8 + part.y / 2, part.width / 2, part.height / 2};
        forDirections(part.x, part.y, [&](const Planes& from, Vector vector, bool averages) {
            for (std::size_t plane = 1; plane < 3; ++plane)
                predictChroma(from[plane], to_[plane], area, vector, averages);
        });
    }

    Field& field_;
    const Macroblock& mb_;
    const int column_, row_;
    const References& references_;
    const Planes& to_;
};

// ---- Macroblocks ----

bool reconstructQuarters(const Field& field, const Macroblock& mb, int x, int y, const Residual& residual,
                         const Plane& luma) {
    // The modes have a border: row 0 belongs to the blocks above and column 0 to those on the
    // left, so a block's own mode is one further in both. A -1 beside a block means that side
    // can't be used.
    const auto& modes = residual.intraModes;
    const auto predict = [&](std::size_t column, std::size_t row) {
        return predictBlock(luma, x + static_cast<int>(column) * 4, y + static_cast<int>(row) * 4,
                            modes[row + 1][column + 1], modes[row][column + 1] != -1,
                            modes[row + 1][column] != -1);
    };
    if (!field.hasLargeTransform) {
        for (std::size_t row = 0; row < 4; ++row) {
            for (std::size_t column = 0; column < 4; ++column) {
                const bool isIntraBlock = mb.modes[row / 2 * 2 + column / 2] == Mode::IntraQuarter;
                // The residual of a block is added before the next one is predicted, because that
                // one may start from these samples.
                if (isIntraBlock && !predict(column, row)) return false;
                const std::size_t block = 4 * row + column;
                if (mb.coded >> block & 1)
                    addBlock(residual.blocks[block], luma, x + static_cast<int>(column) * 4,
                             y + static_cast<int>(row) * 4);
            }
        }
        return true;
    }
    for (std::size_t quarter = 0; quarter < 4; ++quarter) {
        const std::size_t column = quarter % 2 * 2, row = quarter / 2 * 2;
        const int left = x + static_cast<int>(column) * 4, top = y + static_cast<int>(row) * 4;
        // With the large transform, Intra4 predicts 8x8 samples at once by the mode of the
        // quarter's first block. Whatever isn't 2 or 4 gives the mean.
        if (mb.mode == Mode::Intra4) {
            const int mode = modes[row + 1][column + 1];
            if (mode == 2)
                extendDown(luma, left, top, 8);
            else if (mode == 4)
                extendRight(luma, left, top, 8);
            else
                fillMean(luma, left, top, 8, modes[row][column + 1] != -1, modes[row + 1][column] != -1);
        } else if (mb.modes[quarter] == Mode::IntraQuarter) {
            // The residual covers the whole quarter and comes after all four blocks, so the later
            // ones are predicted from earlier ones without it.
            for (std::size_t i = 0; i < 4; ++i)
                if (!predict(column + i % 2, row + i / 2)) return false;
        }
        if (mb.pattern >> quarter & 1) addLargeBlock(residual.quarters[quarter], luma, left, top);
    }
    return true;
}

// Unlike small blocks, this goes by the position in the picture alone. Modes that need a missing
// side fail, while the mean works with what there is.
bool reconstructIntra16(const Macroblock& mb, int x, int y, Residual& residual, const Plane& luma) {
    const bool hasAbove = y > 0, hasLeft = x > 0;
    if (mb.intraMode == 0 && hasAbove)
        extendDown(luma, x, y, 16);
    else if (mb.intraMode == 1 && hasLeft)
        extendRight(luma, x, y, 16);
    else if (mb.intraMode == 3 && hasAbove && hasLeft)
        predictPlane(luma, x, y);
    else if (mb.intraMode == 2)
        fillMean(luma, x, y, 16, hasAbove, hasLeft);
    else
        return false;
    // Puts the DC values back into the blocks, so it must run once and before they are added. All
    // sixteen are then added whatever mb.coded says, since a block may have nothing but its DC.
    turnDc(mb.qp, residual);
    for (int block = 0; block < 16; ++block)
        addBlock(residual.blocks[static_cast<std::size_t>(block)], luma, x + block % 4 * 4,
                 y + block / 4 * 4);
    return true;
}

}  // namespace

bool reconstruct(Field& field, int column, int row, Residual& residual, const References& references,
                 const Planes& to) {
    const Macroblock& mb = field.macroblocks[static_cast<std::size_t>(row * field.columns + column)];
    const int x = column * 16, y = row * 16;
    if (isIntra(mb.mode)) {
        for (std::size_t plane = 1; plane < 3; ++plane)
            predictChroma(to[plane], x / 2, y / 2, row > 0, column > 0);
    } else {
        Compensation(field, column, row, references, to).run();
        // Without a residual the prediction is the final result.
        if (!mb.hasResidual) return true;
    }
    if (mb.mode == Mode::Intra16) {
        if (!reconstructIntra16(mb, x, y, residual, to[0])) return false;
    } else if (!reconstructQuarters(field, mb, x, y, residual, to[0])) {
        return false;
    }
    // The low four bits of the pattern are for the luma quarters; those from 16 up announce
    // chroma, whose blocks follow the sixteen of luma, four for each plane.
    if (mb.pattern < 16) return true;
    for (int block = 0; block < 8; ++block)
        addBlock(residual.blocks[static_cast<std::size_t>(16 + block)],
                 to[static_cast<std::size_t>(1 + block / 4)], x / 2 + block % 2 * 4,
                 y / 2 + block % 4 / 2 * 4);
    return true;
}

}  // namespace codecs::h26l
