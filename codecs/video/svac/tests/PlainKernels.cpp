/*
 * Does the arithmetic of block coding one sample at a time: prediction from neighbouring edges,
 * from positions between the samples of another plane or from a smaller plane, then transform and
 * edge smoothing. The predictors and residual return their blocks row by row, and adding one to
 * the other is left to the caller. quantise and residual are a pair that share scan, scales and
 * basis, so a change to one of these reaches both. thresholds prepares the limits that smoothEdge
 * applies. Nothing is remembered between calls, but smoothEdge works in place, so the order in
 * which crossing or neighbouring edges are smoothed can change the result.
 */
#include "codecs/video/svac/tests/PlainKernels.h"

#include <cmath>
#include <cstdint>
#include <cstdlib>

namespace svactest {
namespace {

// Weights 1, 2, 1 with rounding. k needs a neighbour on both sides, so it runs from 1 to 16.
// Samples 10, 10, 20 give (10 + 20 + 20 + 2) >> 2 = 13.
int smoothed(const std::array<int, 18>& edge, int k) {
    return (edge[k - 1] + 2 * edge[k] + edge[k + 1] + 2) >> 2;
}

// Entry 0 of an edge is the corner and entry i + 1 the neighbour at offset i, hence the + 1 in the
// indices. No clamping is needed: the result is an edge sample, a weighted mean of edge samples,
// or the middle of the sample range.
int lumaSample(int slot, const Edges& e, int x, int y, int depth) {
    switch (slot) {
        case vertical:
            return e.top[x + 1];
        case horizontal:
            return e.left[y + 1];
        case fromBoth:
            return (smoothed(e.top, x + 1) + smoothed(e.left, y + 1)) >> 1;
        case downLeft:
            // The index grows to 2 · size, and smoothed reads one entry further, so both edges
            // must be filled up to entry 2 · size + 1. For an 8×8 block that is 17, the last entry
            // of the array.
            return (smoothed(e.top, x + y + 2) + smoothed(e.left, x + y + 2)) >> 1;
        case downRight:
            // Walks up and left until an edge is met: from x = 5, y = 2 three steps lead to the
            // sample above column 2, which is entry 3. On the diagonal itself the walk ends at the
            // corner, whose neighbours lie one on each edge.
            if (x > y) return smoothed(e.top, x - y);
            if (x < y) return smoothed(e.left, y - x);
            return (e.top[1] + 2 * e.top[0] + e.left[1] + 2) >> 2;
        case fromLeft:
            return smoothed(e.left, y + 1);
        case fromTop:
            return smoothed(e.top, x + 1);
        default:
            return 1 << (depth - 1);
    }
}

std::vector<int> predictPlane(const Edges& e, int highest) {
    int across = 0;
    int down = 0;
    for (int i = 1; i <= 4; ++i) {
        across += i * (e.top[4 + i] - e.top[4 - i]);
        down += i * (e.left[4 + i] - e.left[4 - i]);
    }
    // Slopes are kept in 1/32 of a sample. An edge that rises by 1 per sample gives across = 2 ·
    // (1 + 4 + 9 + 16) = 60 and b = 1036 >> 5 = 32, exactly one step per column after the final
    // shift.
    const int b = (17 * across + 16) >> 5;
    const int c = (17 * down + 16) >> 5;
    // The mean of the two far ends, times 32 to match the slopes.
    const int a = 16 * (e.top[8] + e.left[8]);
    std::vector<int> block;
    for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x) {
            // The plane extends beyond the values found on the edges, so unlike the other
            // predictions it can leave the sample range and has to be clamped.
            block.push_back(std::clamp((a + b * (x - 3) + c * (y - 3) + 16) >> 5, 0, highest));
        }
    }
    return block;
}

// Sums of one filter over whole samples: taps from −2 to +3, by the quarter.
constexpr int kTaps[4][6] = {
    {0, 0, 1, 0, 0, 0}, {-1, -2, 96, 42, -7, 0}, {0, -1, 5, 5, -1, 0}, {0, -7, 42, 96, -2, -1}};

int rowSum(const Plane& from, int x, int y, int quarter) {
    int sum = 0;
    for (int i = 0; i < 6; ++i) sum += kTaps[quarter][i] * from.nearest(x + i - 2, y);
    return sum;
}

// Neither pass rounds, so the full precision survives until lumaBetween shifts once at the end. A
// quarter of 0 has a single tap of 1 and passes its direction through unchanged, which lets one
// routine serve purely horizontal and vertical positions too.
int sum2d(const Plane& from, int x, int y, int quarterX, int quarterY) {
    int sum = 0;
    for (int i = 0; i < 6; ++i) sum += kTaps[quarterY][i] * rowSum(from, x, y + i - 2, quarterX);
    return sum;
}

int lumaBetween(const Plane& from, int x, int y, int fx, int fy) {
    if ((fx & 1) && (fy & 1)) {  // the mean of the centre and the nearest whole sample
        const int whole = from.nearest(x + (fx == 3), y + (fy == 3));
        // The half-sample taps add up to 8, so the centre carries a factor of 64 and the whole
        // sample gets the same weight. A centre of 100 and a whole sample of 50 give (6400 + 3200
        // + 64) >> 7 = 75.
        return (sum2d(from, x, y, 2, 2) + 64 * whole + 64) >> 7;
    }
    constexpr int bits[4] = {0, 7, 3, 7};  // what the taps of a filter add up to
    const int shift = bits[fx] + bits[fy];
    // A whole position must skip the rounding term, since 1 << (shift - 1) would shift by −1. For
    // fx = 2 and fy = 1 the shift is 3 + 7 = 10.
    return shift == 0 ? from.nearest(x, y) : (sum2d(from, x, y, fx, fy) + (1 << (shift - 1))) >> shift;
}

// Scan tables: the index is the position of a level in its list, the value the number of an
// element, which scanned splits by the block size.
constexpr std::uint8_t kZigzag4[16] = {0, 4, 1, 2, 5, 8, 12, 9, 6, 3, 7, 10, 13, 14, 11, 15};
constexpr std::uint8_t kField4[16] = {0, 1, 4, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
constexpr std::uint8_t kZigzag8[64] = {0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40,
                                       33, 26, 19, 12, 5,  6,  13, 20, 27, 34, 41, 48, 56, 49, 42, 35,
                                       28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58, 51, 44, 37, 30,
                                       23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63};
constexpr std::uint8_t kField8[64] = {0,  1,  2,  8,  3,  4,  9,  10, 5,  6,  11, 16, 17, 7,  12, 18,
                                      24, 13, 14, 19, 25, 26, 32, 15, 20, 33, 21, 27, 34, 22, 28, 35,
                                      40, 41, 23, 29, 36, 42, 48, 43, 30, 37, 49, 50, 44, 31, 38, 51,
                                      45, 39, 52, 46, 53, 47, 54, 56, 55, 57, 58, 59, 60, 61, 62, 63};

// Rows: quantiser mod 7. Columns: 4·(v mod 4) + (u mod 4).
constexpr std::uint8_t kScale4[7][16] = {{16, 16, 16, 16, 16, 17, 16, 17, 16, 16, 16, 16, 16, 17, 16, 17},
                                         {18, 18, 18, 18, 18, 19, 18, 19, 18, 18, 18, 18, 18, 19, 18, 19},
                                         {20, 21, 20, 21, 21, 22, 21, 22, 20, 21, 20, 21, 21, 22, 21, 22},
                                         {22, 23, 22, 23, 23, 24, 23, 24, 22, 23, 22, 23, 23, 24, 23, 24},
                                         {26, 27, 26, 27, 27, 28, 27, 28, 26, 27, 26, 27, 27, 28, 27, 28},
                                         {28, 29, 28, 29, 29, 30, 29, 30, 28, 29, 28, 29, 29, 30, 29, 30},
                                         {30, 31, 30, 31, 31, 33, 31, 33, 30, 31, 30, 31, 31, 33, 31, 33}};
constexpr std::uint8_t kScale8[7][16] = {{32, 30, 33, 30, 30, 28, 31, 28, 33, 31, 35, 31, 30, 28, 31, 28},
                                         {36, 33, 37, 33, 33, 31, 35, 31, 37, 35, 39, 35, 33, 31, 35, 31},
                                         {40, 37, 42, 37, 37, 35, 39, 35, 42, 39, 44, 39, 37, 35, 39, 35},
                                         {44, 41, 46, 41, 41, 39, 43, 39, 46, 43, 48, 43, 41, 39, 43, 39},
                                         {52, 49, 54, 49, 49, 46, 51, 46, 54, 51, 57, 51, 49, 46, 51, 46},
                                         {56, 52, 58, 52, 52, 49, 55, 49, 58, 55, 61, 55, 52, 49, 55, 49},
                                         {60, 56, 63, 56, 56, 53, 59, 53, 63, 59, 66, 59, 56, 53, 59, 53}};

// One row per frequency, one column per sample position. The rows are orthogonal but not equally
// long: their squares add up to 64 or 58 in the 4×4 table. quantise has to divide by these sums to
// invert the transform.
constexpr int kBasis4[4][4] = {{4, 4, 4, 4}, {5, 2, -2, -5}, {4, -4, -4, 4}, {2, -5, 5, -2}};
constexpr int kBasis8[8][8] = {{8, 8, 8, 8, 8, 8, 8, 8},         {12, 10, 6, 3, -3, -6, -10, -12},
                               {10, 4, -4, -10, -10, -4, 4, 10}, {10, -3, -12, -6, 6, 12, 3, -10},
                               {8, -8, -8, 8, 8, -8, -8, 8},     {6, -12, 3, 10, -10, -3, 12, -6},
                               {4, -10, 10, -4, -4, 10, -10, 4}, {3, -6, 10, -12, 12, -10, 6, -3}};

int basis(int size, int frequency, int at) {
    return size == 4 ? kBasis4[frequency][at] : kBasis8[frequency][at];
}

// The smoothing tables hold values for 8-bit samples; thresholds shifts them up for deeper ones.
constexpr std::uint8_t kAlpha[56] = {0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,   0,
                                     0,   0,   4,   4,   5,   6,   7,   8,   9,   10,  12,  13,  15,  17,
                                     20,  22,  25,  28,  32,  36,  40,  45,  50,  56,  63,  71,  80,  90,
                                     101, 113, 127, 144, 162, 182, 203, 226, 255, 255, 255, 255, 255, 255};
constexpr std::uint8_t kBeta[56] = {
    0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,
    7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18, 19, 19, 20, 20};
constexpr std::uint8_t kLimit[56] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1,
                                     1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2,
                                     3, 3, 3, 3, 3, 3, 3, 4, 4, 4, 5, 5, 5, 6, 6, 6, 7, 7};
constexpr std::uint8_t kChromaQuantiser[56] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13,
                                               14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27,
                                               28, 29, 30, 31, 32, 33, 33, 34, 35, 35, 36, 36, 37, 37,
                                               38, 38, 39, 39, 39, 40, 40, 40, 41, 41, 41, 42, 42, 42};

// Offsets and bit depth can push the index past either end of the table, where the outermost entry
// then applies.
int entry(const std::uint8_t (&table)[56], int index) { return table[std::clamp(index, 0, 55)]; }

// p and q: the samples of one line on both sides of the edge, outwards.
struct Line {
    std::array<int, 4> p;
    std::array<int, 4> q;
};

// One side of the strong filter: a is smoothed, b is the other side.
void smoothStrongly(std::array<int, 4>& out, const std::array<int, 4>& a, const std::array<int, 4>& b,
                    bool luma, const EdgeThresholds& limits) {
    // The strong filter reaches deep into a side that is smooth itself and whose step across the
    // edge is small against alpha. Otherwise the step may be real picture content, and one sample
    // is changed.
    const bool flat = std::abs(a[2] - a[0]) < limits.beta && std::abs(a[0] - b[0]) < (limits.alpha >> 2) + 2;
    if (!flat) {
        out[0] = (2 * a[1] + a[0] + b[1] + 2) >> 2;
        return;
    }
    // The weights of each formula add up to its divisor (here 1 + 1 + 3 + 2 + 1 = 8), so the
    // results stay in the sample range without clamping. a[3] is read but not changed.
    out[0] = (a[2] + a[1] + 3 * a[0] + 2 * b[0] + b[1] + 4) >> 3;
    if (!luma) return;
    out[1] = (a[2] + a[1] + a[0] + b[0] + 2) >> 2;
    out[2] = (2 * a[3] + 2 * a[2] + 2 * a[1] + a[0] + b[0] + 4) >> 3;
}

Line smoothLine(const Line& in, bool luma, int strength, int limit, const EdgeThresholds& limits,
                int highest) {
    // p and q refer to the unchanged input while results go to out. Every formula below therefore
    // sees the samples from before smoothing, whichever side is worked out first.
    const auto& [p, q] = in;
    if (std::abs(p[0] - q[0]) >= limits.alpha || std::abs(p[1] - p[0]) >= limits.beta ||
        std::abs(q[1] - q[0]) >= limits.beta) {
        return in;
    }
    Line out = in;
    if (strength == 3) {
        smoothStrongly(out.p, p, q, luma, limits);
        smoothStrongly(out.q, q, p, luma, limits);
        return out;
    }
    const bool smoothP = luma && std::abs(p[2] - p[0]) < limits.beta;
    const bool smoothQ = luma && std::abs(q[2] - q[0]) < limits.beta;
    // Each luma side that is smooth allows one more unit of correction; chroma gets a fixed extra
    // of one.
    const int reach = luma ? limit + smoothP + smoothQ : limit + 1;
    // Moves both sides towards each other by the same amount. With p all 10, q all 18 and a luma
    // limit of 1, delta is (32 − 8 + 4) >> 3 = 3 and reach is 3, so the edge samples become 13 and
    // 15.
    const int delta = std::clamp((4 * (q[0] - p[0]) + (p[1] - q[1]) + 4) >> 3, -reach, reach);
    out.p[0] = std::clamp(p[0] + delta, 0, highest);
    out.q[0] = std::clamp(q[0] - delta, 0, highest);
    if (smoothP) {
        // Pulls the second sample towards its surroundings, by at most limit. In the example above
        // the change is 10 >> 2 = 2, cut to 1, so p[1] becomes 11.
        const int change = std::clamp((p[3] + p[2] + p[0] + q[0] - 4 * p[1] + 2) >> 2, -limit, limit);
        out.p[1] = std::clamp(p[1] + change, 0, highest);
    }
    if (smoothQ) {
        const int change = std::clamp((q[3] + q[2] + p[0] + q[0] - 4 * q[1] + 2) >> 2, -limit, limit);
        out.q[1] = std::clamp(q[1] + change, 0, highest);
    }
    return out;
}

}  // namespace

std::vector<int> predictLuma(int slot, const Edges& edges, int size, int depth) {
    std::vector<int> block;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) block.push_back(lumaSample(slot, edges, x, y, depth));
    }
    return block;
}

std::vector<int> predictChroma(int slot, const Edges& edges, int depth) {
    // Must come before the table lookup, as lumaSample has no case for a plane.
    if (slot == plane) return predictPlane(edges, (1 << depth) - 1);
    constexpr int luma[7] = {fromBoth, horizontal, vertical, -1, fromLeft, fromTop, grey};
    return predictLuma(luma[slot], edges, 8, depth);
}

std::vector<int> interpolateLuma(const Plane& reference, int x, int y, int size, int highest) {
    std::vector<int> block;
    for (int j = 0; j < size; ++j) {
        for (int i = 0; i < size; ++i) {
            // x and y count quarter samples. The shift rounds down and the mask stays positive, so
            // negative positions split correctly: −5 becomes whole sample −2 and quarter 3. The
            // clamp is needed because the negative taps can overshoot.
            block.push_back(
                std::clamp(lumaBetween(reference, (x >> 2) + i, (y >> 2) + j, x & 3, y & 3), 0, highest));
        }
    }
    return block;
}

// Here x and y count eighths of a sample. The four weights add up to 64, so the result is a
// rounded mean that needs no clamp: with fx = 2, fy = 0 and neighbours 10 and 20 it is (480 + 320
// + 32) >> 6 = 13.
std::vector<int> interpolateChroma(const Plane& reference, int x, int y, int width, int height) {
    const int fx = x & 7;
    const int fy = y & 7;
    std::vector<int> block;
    for (int j = 0; j < height; ++j) {
        for (int i = 0; i < width; ++i) {
            const int left = (x >> 3) + i;
            const int top = (y >> 3) + j;
            block.push_back(((8 - fx) * (8 - fy) * reference.nearest(left, top) +
                             fx * (8 - fy) * reference.nearest(left + 1, top) +
                             (8 - fx) * fy * reference.nearest(left, top + 1) +
                             fx * fy * reference.nearest(left + 1, top + 1) + 32) >>
                            6);
        }
    }
    return block;
}

// x, y, width and height are in samples of the smaller plane; the block returned is twice as wide
// and twice as high.
std::vector<int> enlarge(const Plane& smaller, int x, int y, int width, int height, int highest) {
    // The point midway between b and c. A step 10, 10, 20, 20 gives (270 − 30 + 8) >> 4 = 15.
    const auto half = [highest](int a, int b, int c, int d) {
        return std::clamp((9 * (b + c) - a - d + 8) >> 4, 0, highest);
    };
    const auto column = [&](int i, int row) {  // the vertical pass at column i, in rows of the larger layer
        const int j = y + (row >> 1);
        if (row % 2 == 0) return smaller.nearest(x + i, j);
        return half(smaller.nearest(x + i, j - 1), smaller.nearest(x + i, j), smaller.nearest(x + i, j + 1),
                    smaller.nearest(x + i, j + 2));
    };
    std::vector<int> block;
    for (int row = 0; row < 2 * height; ++row) {
        for (int k = 0; k < width; ++k) {
            block.push_back(column(k, row));
            // The horizontal pass works on columns that are already rounded and clamped, so
            // swapping the two passes could change samples that lie between rows and columns.
            block.push_back(half(column(k - 1, row), column(k, row), column(k + 1, row), column(k + 2, row)));
        }
    }
    return block;
}

Frequency scanned(int position, int size, bool field) {
    const std::uint8_t* const scan = size == 4 ? field ? kField4 : kZigzag4 : field ? kField8 : kZigzag8;
    const int element = scan[position];
    return {element / size, element % size};
}

// The scale doubles with every 7 steps of the quantiser, so one table row per remainder is enough.
// In 8×8 blocks frequencies 4 to 7 reuse the factors of 0 to 3.
int scaleOf(Frequency at, int size, int quantiser) {
    const int kind = 4 * (at.v % 4) + at.u % 4;
    const std::uint8_t* const scale = size == 4 ? kScale4[quantiser % 7] : kScale8[quantiser % 7];
    return scale[kind] << (quantiser / 7);
}

// Expects size · size levels in scan order.
std::vector<int> residual(std::span<const int> levels, int size, int quantiser, bool field) {
    std::vector<int> coefficients(levels.size());  // [v][u]
    for (std::size_t position = 0; position < levels.size(); ++position) {
        const Frequency at = scanned(static_cast<int>(position), size, field);
        coefficients[at.v * size + at.u] = levels[position] * scaleOf(at, size, quantiser);
    }
    std::vector<int> across(levels.size());  // [v][x]
    for (int v = 0; v < size; ++v) {
        for (int x = 0; x < size; ++x) {
            int sum = 0;
            for (int u = 0; u < size; ++u) sum += basis(size, u, x) * coefficients[v * size + u];
            // The 8×8 transform drops three bits between the passes, so rows must come before
            // columns to get the same samples.
            across[v * size + x] = size == 8 ? sum >> 3 : sum;
        }
    }
    std::vector<int> samples;
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            int sum = 0;
            for (int v = 0; v < size; ++v) sum += basis(size, v, y) * across[v * size + x];
            // At quantiser 0, a 4×4 block whose first level is 4 and the others 0 has the
            // coefficient 64, then 256 after the rows and 1024 after the columns: each sample
            // becomes (1024 + 512) >> 10 = 1.
            samples.push_back(size == 8 ? (sum + 1024) >> 11 : (sum + 512) >> 10);
        }
    }
    return samples;
}

std::vector<int> quantise(std::span<const int> wanted, int size, int quantiser, bool field) {
    const auto energy = [size](int frequency) {
        int sum = 0;
        for (int i = 0; i < size; ++i) sum += basis(size, frequency, i) * basis(size, frequency, i);
        return sum;
    };
    std::vector<int> levels;
    for (int position = 0; position < size * size; ++position) {
        const Frequency at = scanned(position, size, field);
        double sum = 0;
        for (int y = 0; y < size; ++y) {
            for (int x = 0; x < size; ++x) {
                sum +=
                    static_cast<double>(wanted[y * size + x]) * basis(size, at.u, x) * basis(size, at.v, y);
            }
        }
        const double shift = size == 8 ? 16384 : 1024;
        // Undoes the gain of residual: its shifts (10 bits, or 3 + 11 = 14 for 8×8), the squared
        // lengths of both basis rows and the scale. A 4×4 block of ones at quantiser 0 gives 256 ·
        // 1024 / 64 / 64 / 16 = 4 for the first level, which residual turns back into ones.
        const double level = sum * shift / energy(at.u) / energy(at.v) / scaleOf(at, size, quantiser);
        // Rounded down a little: small coefficients cost more bits than they are worth.
        levels.push_back(static_cast<int>(std::copysign(std::floor(std::abs(level) + 0.4), level)));
    }
    return levels;
}

int chromaQuantiser(int luma, int depth) {
    // Each bit of depth beyond 8 moves the quantiser range by 7, one doubling of the scale. The
    // table is entered on the 8-bit range and the offset is added back: at 10 bits, luma 50 looks
    // up 36, finds 35 and returns 49.
    const int offset = 7 * (depth - 8);
    return entry(kChromaQuantiser, luma - offset) + offset;
}

EdgeThresholds thresholds(int quantiser, int offsetA, int offsetB, std::array<int, 2> strengths, int depth) {
    const int extra = depth - 8;
    const int a = quantiser + offsetA - 7 * extra;
    const int b = quantiser + offsetB - 7 * extra;
    // A strength of 0 also yields a limit here, but smoothEdge skips that half of the edge and
    // never uses it.
    return {entry(kAlpha, a) << extra,
            entry(kBeta, b) << extra,
            {entry(kLimit, a + strengths[0] - 1) << extra, entry(kLimit, a + strengths[1] - 1) << extra}};
}

// x and y name the first sample on the q side, to the right of or below the edge. Four samples on
// each side are read and written back, so the edge must lie at least that far inside the plane.
// The strengths should be those the limits were made with, one for each half of the length.
void smoothEdge(Plane& plane, int x, int y, bool verticalEdge, int length, bool luma,
                const EdgeThresholds& limits, std::array<int, 2> strengths, int highest) {
    // With a threshold of 0 no difference could pass the tests in smoothLine, so the whole edge
    // would stay as it is.
    if (limits.alpha == 0 || limits.beta == 0) return;
    for (int i = 0; i < length; ++i) {
        const int half = i >= length / 2;
        if (strengths[half] == 0) continue;
        const int lineX = verticalEdge ? x : x + i;
        const int lineY = verticalEdge ? y + i : y;
        // The line of samples runs across the edge: sideways for a vertical edge, downwards for a
        // horizontal one.
        const int stepX = verticalEdge;
        const int stepY = !verticalEdge;
        Line line;
        for (int n = 0; n < 4; ++n) {
            line.p[n] = plane.at(lineX - (n + 1) * stepX, lineY - (n + 1) * stepY);
            line.q[n] = plane.at(lineX + n * stepX, lineY + n * stepY);
        }
        line = smoothLine(line, luma, strengths[half], limits.limit[half], limits, highest);
        for (int n = 0; n < 4; ++n) {
            plane.at(lineX - (n + 1) * stepX, lineY - (n + 1) * stepY) =
                static_cast<std::uint16_t>(line.p[n]);
            plane.at(lineX + n * stepX, lineY + n * stepY) = static_cast<std::uint16_t>(line.q[n]);
        }
    }
}

}  // namespace svactest
