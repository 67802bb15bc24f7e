/*
 * Smooths the block edges of a decoded field in place. filterEdges visits the macroblocks in
 * raster order; for each one EdgeFilter takes the vertical edges from left to right, then the
 * horizontal ones from top to bottom, and gives each stretch of four luma samples a strength from
 * 0 to 4. filterPart applies that strength to luma and, on even edges, to chroma; filterLine
 * changes up to three samples on either side. Later edges work on samples that earlier ones have
 * changed, so another order would give another picture.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/video/h26l/Reconstruction.h"

namespace codecs::h26l {
namespace {

// By QP', as H.264 has them 12 steps later.
constexpr std::uint8_t kAlpha[40] = {0,  0,  0,   0,   4,   4,   5,   6,   7,   8,   9,   10, 12, 13,
                                     15, 17, 20,  22,  25,  28,  32,  36,  40,  45,  50,  56, 63, 71,
                                     80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr std::uint8_t kBeta[40] = {0,  0,  0,  0,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,
                                    6,  6,  7,  7,  8,  8,  9,  9,  10, 10, 11, 11, 12, 12,
                                    13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// How far a sample may move: rows by QP', columns by strength 1 to 3. Strength 4 has formulas of
// its own.
constexpr std::uint8_t kLimits[40][3] = {
    {0, 0, 0},  {0, 0, 0},  {0, 0, 0},   {0, 0, 0},   {0, 0, 0},   {0, 0, 1},    {0, 0, 1},    {0, 0, 1},
    {0, 0, 1},  {0, 1, 1},  {0, 1, 1},   {1, 1, 1},   {1, 1, 1},   {1, 1, 1},    {1, 1, 1},    {1, 1, 2},
    {1, 1, 2},  {1, 1, 2},  {1, 1, 2},   {1, 2, 3},   {1, 2, 3},   {2, 2, 3},    {2, 2, 4},    {2, 3, 4},
    {2, 3, 4},  {3, 3, 5},  {3, 4, 6},   {3, 4, 6},   {4, 5, 7},   {4, 5, 8},    {4, 6, 9},    {5, 7, 10},
    {6, 8, 11}, {6, 8, 13}, {7, 10, 14}, {8, 11, 16}, {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};
// From the QP' of luma to that of chroma: equal up to 17, then growing more slowly, so that 39
// becomes 28.
constexpr std::uint8_t kChromaQp[40] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13,
                                        14, 15, 16, 17, 17, 18, 19, 20, 20, 21, 22, 22, 23, 23,
                                        24, 24, 25, 25, 26, 26, 26, 27, 27, 27, 28, 28};

std::uint8_t clip(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }

// One line across an edge. `at` is the first sample behind it.
void filterLine(std::uint8_t* at, std::ptrdiff_t step, int strength, int qp, bool isLuma) {
    // Below QP' 4 both are 0, and as no difference is less than 0, the next test leaves such lines
    // as they are.
    const int alpha = kAlpha[qp], beta = kBeta[qp];
    const int p0 = at[-step], p1 = at[-2 * step], q0 = at[0], q1 = at[step];
    // A step of alpha or more counts as part of the image and stays.
    if (std::abs(p0 - q0) >= alpha || std::abs(p1 - p0) >= beta || std::abs(q1 - q0) >= beta) return;
    if (!isLuma && strength == 4) {
        at[-step] = static_cast<std::uint8_t>((2 * p1 + p0 + q1 + 2) >> 2);
        at[0] = static_cast<std::uint8_t>((2 * q1 + q0 + p1 + 2) >> 2);
        return;
    }
    // Chroma looks no further than two samples from the edge. Its flags stay false, so that only
    // p0 and q0 change.
    const int p2 = isLuma ? at[-3 * step] : 0, q2 = isLuma ? at[2 * step] : 0;
    const bool isSmoothP = isLuma && std::abs(p2 - p0) < beta, isSmoothQ = isLuma && std::abs(q2 - q0) < beta;
    if (strength == 4) {
        // The long filter needs a small step: at QP' 20 alpha is 32, so it must be below 32 / 4 +
        // 2 = 10. Each side then decides by its own smoothness.
        const bool isFlat = std::abs(p0 - q0) < (alpha >> 2) + 2;
        if (isFlat && isSmoothP) {
            const int p3 = at[-4 * step];
            at[-step] = static_cast<std::uint8_t>((p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
            at[-2 * step] = static_cast<std::uint8_t>((p2 + p1 + p0 + q0 + 2) >> 2);
            at[-3 * step] = static_cast<std::uint8_t>((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
        } else {
            at[-step] = static_cast<std::uint8_t>((2 * p1 + p0 + q1 + 2) >> 2);
        }
        if (isFlat && isSmoothQ) {
            const int q3 = at[3 * step];
            at[0] = static_cast<std::uint8_t>((p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
            at[step] = static_cast<std::uint8_t>((p0 + q0 + q1 + q2 + 2) >> 2);
            at[2 * step] = static_cast<std::uint8_t>((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
        } else {
            at[0] = static_cast<std::uint8_t>((2 * q1 + q0 + p1 + 2) >> 2);
        }
        return;
    }
    // For luma each smooth side widens the bound by one. At QP' 20 and strength 2, the samples 100
    // 100 100 | 108 108 108 give a bound of 2 + 2 and a delta of 28 >> 3 = 3; the line becomes 100
    // 102 103 | 105 106 108.
    const int least = kLimits[qp][strength - 1], most = isLuma ? least + isSmoothP + isSmoothQ : least + 1;
    const int delta = std::clamp(((q0 - p0) * 4 + (p1 - q1) + 4) >> 3, -most, most);
    at[-step] = clip(p0 + delta);
    at[0] = clip(q0 - delta);
    const int middle = (p0 + q0 + 1) >> 1;
    // Needs no clip to 0..255, as p1 moves no further than to the mean of p2 and the middle of the
    // edge.
    if (isSmoothP)
        at[-2 * step] =
            static_cast<std::uint8_t>(p1 + std::clamp((p2 + middle - 2 * p1) >> 1, -least, least));
    if (isSmoothQ)
        at[step] = static_cast<std::uint8_t>(q1 + std::clamp((q2 + middle - 2 * q1) >> 1, -least, least));
}

// Holds references only, so the field and the planes must outlive it.
class EdgeFilter {
public:
    EdgeFilter(const Field& field, const Planes& planes) : field_(field), planes_(planes) {}

    void filter(int column, int row) {
        const Macroblock& mb = at(column, row);
        // The tables start at QP' 0, so a negative one must not get to them. Only the macroblock
        // behind the edge counts here, not its neighbour.
        if (mb.qp < 0) return;
        for (const bool isVertical : {true, false}) {
            for (int edge = 0; edge < 4; ++edge) {
                // At the border of the picture there is no block on the other side.
                if (edge == 0 && (isVertical ? column : row) == 0) continue;
                // With the 8x8 transform only edges 0 and 2 remain, 8 luma samples apart.
                if (field_.hasLargeTransform && edge % 2) continue;
                for (int part = 0; part < 4; ++part) {
                    const int x = column * 4 + (isVertical ? edge : part),
                              y = row * 4 + (isVertical ? part : edge);
                    if (const int strength = strengthAt(mb, x, y, isVertical, edge == 0))
                        filterPart(mb, x, y, isVertical, edge, strength);
                }
            }
        }
    }

private:
    const Macroblock& at(int column, int row) const {
        return field_.macroblocks[static_cast<std::size_t>(row * field_.columns + column)];
    }

    // The first match wins: 4 between macroblocks if either is intra, 3 inside an intra one, 2 if
    // either block has luma coefficients, 1 between macroblocks whose motion differs, else 0,
    // which filters nothing. Inner edges never get 1.
    int strengthAt(const Macroblock& mb, int x, int y, bool isVertical, bool isOuter) const {
        const int otherX = x - isVertical, otherY = y - !isVertical;
        const Macroblock& other = isOuter ? at(otherX / 4, otherY / 4) : mb;
        if (isOuter && (isIntra(mb.mode) || isIntra(other.mode))) return 4;
        if (isIntra(mb.mode)) return 3;
        const auto isCoded = [](const Macroblock& of, int bx, int by) {
            // Block (6, 5) of the field is bit 2 + 1 * 4 = 6 of its macroblock.
            return of.coded >> (bx % 4 + by % 4 * 4) & 1;
        };
        if (isCoded(mb, x, y) || isCoded(other, otherX, otherY)) return 2;
        return isOuter && hasOtherMotion(mb, x, y, other, otherX, otherY);
    }

    bool hasOtherMotion(const Macroblock& mb, int x, int y, const Macroblock& other, int otherX,
                        int otherY) const {
        const int passes = field_.type == PictureType::Bidirectional ? 2 : 1;
        for (std::size_t pass = 0; pass < static_cast<std::size_t>(passes); ++pass) {
            const auto vectorAt = [&](const Macroblock& of, int bx, int by) {
                // For Direct macroblocks of B pictures the reader leaves zeros in motion; their
                // real vectors are in direct.
                const bool isDirect = passes == 2 && of.mode == Mode::Direct;
                const auto block = static_cast<std::size_t>(by * field_.blocks() + bx);
                return isDirect ? field_.direct[pass][block] : field_.motion[pass].vectors[block];
            };
            const Vector one = vectorAt(mb, x, y), two = vectorAt(other, otherX, otherY);
            // Four quarters: one whole sample of difference in either component is enough.
            if (std::abs(one.x - two.x) >= 4 || std::abs(one.y - two.y) >= 4) return true;
        }
        return false;
    }

    void filterPart(const Macroblock& mb, int x, int y, bool isVertical, int edge, int strength) const {
        // The number of lines also tells filterLine whether it works on luma, so chroma must not
        // come with 4.
        const auto filter = [&](const Plane& plane, int px, int py, int lines, int qp) {
            const std::ptrdiff_t across = isVertical ? 1 : plane.stride,
                                 along = isVertical ? plane.stride : 1;
            std::uint8_t* first = plane.at(px, py);
            for (int line = 0; line < lines; ++line, first += along)
                filterLine(first, across, strength, qp, lines == 4);
        };
        filter(planes_[0], x * 4, y * 4, 4, mb.qp);
        // Chroma has half the size, so luma edge 2 is its sample 4, where its own 4x4 blocks meet.
        // Odd edges would fall inside these blocks.
        if (edge % 2) return;
        for (std::size_t plane = 1; plane < 3; ++plane)
            filter(planes_[plane], x * 2, y * 2, 2, kChromaQp[mb.qp]);
    }

    const Field& field_;
    const Planes& planes_;
};

}  // namespace

void filterEdges(const Field& field, const Planes& planes) {
    EdgeFilter filter(field, planes);
    for (int row = 0; row < field.rows; ++row)
        for (int column = 0; column < field.columns; ++column) filter.filter(column, row);
}

}  // namespace codecs::h26l
