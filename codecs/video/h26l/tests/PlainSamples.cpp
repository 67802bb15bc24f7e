/*
 * Computes the samples of pictures plainly, by formula and one at a time: field splitting, motion
 * compensation, intra prediction, inverse transforms, dequantising and the loop filter. A block
 * starts as a prediction written into its plane; addDifferences then puts the transformed
 * coefficients on top of what stands there. Intra prediction reads its neighbours from that same
 * plane, so blocks above and on the left must be complete first. loopFilter comes after a whole
 * picture and changes it in place, guided by one FilterInfo for each macroblock. Apart from tables
 * and the patterns of forwardTransform, nothing is kept between calls.
 */
#include "codecs/video/h26l/tests/PlainSamples.h"

#include <algorithm>
#include <cstdlib>

namespace h26ltest {

int clipSample(int value) { return std::clamp(value, 0, 255); }

// Coordinates outside the plane get the nearest border sample, so vectors may point beyond the
// picture.
int Plane::beyond(int x, int y) const {
    return at(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1));
}

// Chroma has half the width and height, and starts at 128, which is no colour.
Picture blankPicture(int width, int height) {
    return {Plane(width, height), Plane(width / 2, height / 2, 128), Plane(width / 2, height / 2, 128)};
}

// Field 0 takes the even rows, field 1 the odd ones. The height should be a multiple of 4, as
// chroma halves it once more: of 32 frame rows, a field has 16 in luma and 8 in chroma.
Picture fieldOf(const Picture& frame, int field) {
    Picture rows = blankPicture(frame[0].width, frame[0].height / 2);
    for (int p = 0; p < 3; ++p)
        for (int y = 0; y < rows[p].height; ++y)
            for (int x = 0; x < rows[p].width; ++x) rows[p].at(x, y) = frame[p].at(x, 2 * y + field);
    return rows;
}

// The reverse of fieldOf. Rows of the other field keep their samples, so a frame is full after a
// call for each field.
void putField(Picture& frame, int field, const Picture& rows) {
    for (int p = 0; p < 3; ++p)
        for (int y = 0; y < rows[p].height; ++y)
            for (int x = 0; x < rows[p].width; ++x) frame[p].at(x, 2 * y + field) = rows[p].at(x, y);
}

// ---- motion compensation

namespace {

int mean(int a, int b) { return (a + b + 1) >> 1; }

// Averages within rows first, then between them, and rounds halves up each time. This can exceed
// the rounded mean of four samples: 0 1 over 0 0 gives 1 and 0, then 1, though the mean is a
// quarter.
int halfSample(const Plane& reference, int x, int y, bool halfX, bool halfY) {
    const auto inRow = [&](int row) {
        const int here = reference.beyond(x, row);
        return halfX ? mean(here, reference.beyond(x + 1, row)) : here;
    };
    return halfY ? mean(inRow(y), inRow(y + 1)) : inRow(y);
}

int quarterSample(const Plane& reference, int x, int y, int fractionX, int fractionY) {
    // Indexed by the fraction; the taps reach from one sample before the position to two after it.
    // They add up to 1, 64, 16 and 64, hence the different shifts in normalised.
    static constexpr int kTaps[4][4] = {{0, 1, 0, 0}, {-4, 53, 18, -3}, {-1, 9, 9, -1}, {-3, 18, 53, -4}};
    const auto normalised = [](int sum, int fraction) {
        if (fraction == 0) return sum;
        return clipSample(fraction == 2 ? (sum + 8) >> 4 : (sum + 32) >> 6);
    };
    // The sum stays unscaled and unclipped, since the two-way case below needs its extra
    // precision.
    const auto column = [&](int atX) {
        int sum = 0;
        for (int i = 0; i < 4; ++i) sum += kTaps[fractionY][i] * reference.beyond(atX, y - 1 + i);
        return sum;
    };
    if (fractionX == 0) return normalised(column(x), fractionY);

    int sum = 0;
    if (fractionY == 0) {
        for (int i = 0; i < 4; ++i) sum += kTaps[fractionX][i] * reference.beyond(x - 1 + i, y);
        return normalised(sum, fractionX);
    }
    const int halves = (fractionX == 2) + (fractionY == 2);
    // The taps of both directions multiply to 256, 1024 or 4096 for two, one or no half fractions.
    // Shifting by 1, 3 or 5 leaves a factor of 128 each time, which the final shift by 7 removes.
    const int shift = halves == 2 ? 1 : halves == 1 ? 3 : 5;
    for (int i = 0; i < 4; ++i)
        sum += kTaps[fractionX][i] * ((column(x - 1 + i) + (1 << (shift - 1))) >> shift);
    return clipSample((sum + 64) >> 7);
}

}  // namespace

int lumaSample(const Plane& reference, int x, int y, Vector vector, bool quarterSamples) {
    // Vectors count quarter samples. The shift rounds down and the mask gives the matching
    // remainder, also below zero: −1 becomes one sample back and three quarters forward. Without
    // quarterSamples, fractions 1 and 3 count as 0.
    x += vector.x >> 2;
    y += vector.y >> 2;
    const int fractionX = vector.x & 3, fractionY = vector.y & 3;
    return quarterSamples ? quarterSample(reference, x, y, fractionX, fractionY)
                          : halfSample(reference, x, y, fractionX == 2, fractionY == 2);
}

int chromaSample(const Plane& reference, int x, int y, Vector vector) {
    // The luma vector serves unchanged, but in eighths, as chroma planes are half as large. The
    // four weights add up to 64, so the result needs no clipping.
    x += vector.x >> 3;
    y += vector.y >> 3;
    const int dx = vector.x & 7, dy = vector.y & 7;
    return ((8 - dx) * (8 - dy) * reference.beyond(x, y) + dx * (8 - dy) * reference.beyond(x + 1, y) +
            (8 - dx) * dy * reference.beyond(x, y + 1) + dx * dy * reference.beyond(x + 1, y + 1) + 32) >>
           6;
}

// ---- intra prediction

namespace {

int sumAbove(const Plane& plane, int x, int y, int count) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += plane.at(x + i, y - 1);
    return sum;
}

int sumLeft(const Plane& plane, int x, int y, int count) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += plane.at(x - 1, y + i);
    return sum;
}

// The mean of the samples above and on the left, as far as they are there.
int dc(const Plane& plane, int x, int y, int size, Neighbours have) {
    if (!have.above && !have.left) return 128;
    const int sum =
        (have.above ? sumAbove(plane, x, y, size) : 0) + (have.left ? sumLeft(plane, x, y, size) : 0);
    // The flags count as 0 or 1, so one side gives size samples and two give twice as many.
    const int count = size * (have.above + have.left);
    return (sum + count / 2) / count;
}

// Writes while it goes, row by row. A sample function that reads the plane must therefore keep to
// samples outside the block or to the very one it is about to replace.
template <class Sample>
void fill(Plane& plane, int x, int y, int size, Sample sample) {
    for (int r = 0; r < size; ++r)
        for (int c = 0; c < size; ++c) plane.at(x + c, y + r) = std::uint8_t(sample(r, c));
}

}  // namespace

// Modes 1 and 2 need the row above, 4 and 5 the column on the left, and 3 both of them and the
// corner. Only mode 0 adapts to missing neighbours; the arrays hold zeros for a side that is not
// there.
void predictIntra4(Plane& plane, int x, int y, int mode, Neighbours have) {
    const int flat = dc(plane, x, y, 4, have);
    std::array<int, 4> above{}, left{};
    for (int i = 0; i < 4; ++i) {
        if (have.above) above[i] = plane.at(x + i, y - 1);
        if (have.left) left[i] = plane.at(x - 1, y + i);
    }
    const auto smooth = [](int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; };
    // Nothing to the right of above[3] is read, so positions from there on repeat it.
    const auto between = [&](int at) { return at < 3 ? (above[at] + above[at + 1]) >> 1 : above[3]; };
    switch (mode) {
        case 0:
            fill(plane, x, y, 4, [&](int, int) { return flat; });
            break;
        case 1:
            // Half a sample further from row to row.
            fill(plane, x, y, 4, [&](int r, int c) {
                // Odd rows hit whole samples, even rows lie between two. For column 0, the rows
                // take the mean of above[0] and above[1], then above[1], the mean of above[1] and
                // above[2], and above[2].
                return r % 2 ? above[std::min(3, c + (r + 1) / 2)] : between(c + r / 2);
            });
            break;
        case 2:
            fill(plane, x, y, 4, [&](int, int c) { return above[c]; });
            break;
        case 3: {
            const int corner = plane.at(x - 1, y - 1);
            // From the lower left over the corner to the upper right.
            const int line[9] = {left[3],  left[2],  left[1],  left[0], corner,
                                 above[0], above[1], above[2], above[3]};
            fill(plane, x, y, 4, [&](int r, int c) {
                // Runs from 1 to 7, so that both neighbours stay within the nine entries; where r
                // equals c, the corner is in the middle.
                const int middle = 4 + c - r;
                return smooth(line[middle - 1], line[middle], line[middle + 1]);
            });
            break;
        }
        case 4:
            fill(plane, x, y, 4, [&](int r, int) { return left[r]; });
            break;
        case 5: {
            const int a = (left[0] + left[1]) >> 1, b = (left[1] + left[2]) >> 1,
                      c = (left[2] + left[3]) >> 1;
            const int l1 = left[1], l2 = left[2], l3 = left[3];
            // Each column goes half a sample down the left side, and each row a whole one. Past
            // left[3] that sample repeats.
            const int rows[4][4] = {{a, l1, b, l2}, {b, l2, c, l3}, {c, l3, l3, l3}, {l3, l3, l3, l3}};
            fill(plane, x, y, 4, [&](int r, int col) { return rows[r][col]; });
            break;
        }
        default:
            std::abort();
    }
}

// Modes 2 and 4 mean the same as in predictIntra4; other numbers give the mean instead of stopping
// the program. The casts give the lambda a single return type.
void predictIntra8(Plane& plane, int x, int y, int mode, Neighbours have) {
    const int flat = dc(plane, x, y, 8, have);
    fill(plane, x, y, 8, [&](int r, int c) {
        if (mode == 2) return int(plane.at(x + c, y - 1));
        if (mode == 4) return int(plane.at(x - 1, y + r));
        return flat;
    });
}

// The mode numbers differ from those of the smaller blocks: here 0 copies from above, 1 from the
// left, and 2 is the mean. Mode 3 needs both sides and the corner.
void predictIntra16(Plane& plane, int x, int y, int mode, Neighbours have) {
    const int flat = dc(plane, x, y, 16, have);
    switch (mode) {
        case 0:
            fill(plane, x, y, 16, [&](int, int c) { return plane.at(x + c, y - 1); });
            break;
        case 1:
            fill(plane, x, y, 16, [&](int r, int) { return plane.at(x - 1, y + r); });
            break;
        case 2:
            fill(plane, x, y, 16, [&](int, int) { return flat; });
            break;
        case 3: {
            int h = 0, v = 0;
            for (int i = 1; i <= 8; ++i) {
                // Compares samples at equal distance from the eighth one, weighted by that
                // distance. At i = 8 the lower one is the corner.
                h += i * (plane.at(x + 7 + i, y - 1) - plane.at(x + 7 - i, y - 1));
                v += i * (plane.at(x - 1, y + 7 + i) - plane.at(x - 1, y + 7 - i));
            }
            // Slopes in 1/32 of a sample. If the row above rises by 1 from sample to sample, h is
            // 2 · 204 = 408, and b is (102 · 5) >> 4 = 31, nearly 32.
            const int b = ((h >> 2) * 5) >> 4, c = ((v >> 2) * 5) >> 4;
            // The two end samples stand for the middle of the block at 32 times their mean, which
            // is why 7 steps of each slope are taken off below.
            const int a = 16 * (plane.at(x + 15, y - 1) + plane.at(x - 1, y + 15));
            fill(plane, x, y, 16, [&](int row, int col) {
                return clipSample((a - 7 * (b + c) + 16 + b * col + c * row) >> 5);
            });
            break;
        }
        default:
            std::abort();
    }
}

// Each 4 × 4 quarter gets one value. The upper right prefers the samples above and the lower left
// those beside it, each turning to the other side if its own is missing; the other two quarters
// average both sides. Without neighbours all are 128.
void predictIntraChroma(Plane& plane, int x, int y, Neighbours have) {
    const auto above = [&](int half) { return (sumAbove(plane, x + 4 * half, y, 4) + 2) >> 2; };
    const auto left = [&](int half) { return (sumLeft(plane, x, y + 4 * half, 4) + 2) >> 2; };
    int flat[2][2];  // by row and column
    flat[0][0] = dc(plane, x, y, 4, have);
    flat[0][1] = have.above ? above(1) : have.left ? left(0) : 128;
    flat[1][0] = have.left ? left(1) : have.above ? above(0) : 128;
    if (have.above && have.left)
        flat[1][1] = (sumAbove(plane, x + 4, y, 4) + sumLeft(plane, x, y + 4, 4) + 4) >> 3;
    else
        flat[1][1] = have.above ? above(1) : have.left ? left(1) : 128;
    fill(plane, x, y, 8, [&](int r, int c) { return flat[r / 4][c / 4]; });
}

// ---- transforms

namespace {

template <int N>
void transformLine(int* d, int step);

template <>
void transformLine<4>(int* d, int step) {
    // All inputs are read before the first is overwritten, as the line is transformed in place.
    // The step is 1 for a row and the block's size for a column.
    const int x0 = d[0], x1 = d[step], x2 = d[2 * step], x3 = d[3 * step];
    const int a = x0 + x2, b = x0 - x2, c = (x1 >> 1) - x3, e = x1 + (x3 >> 1);
    d[0] = a + e;
    d[step] = b + c;
    d[2 * step] = b - c;
    d[3 * step] = a - e;
}

template <>
void transformLine<8>(int* d, int step) {
    int x[8];
    for (int i = 0; i < 8; ++i) x[i] = d[i * step];
    const int a0 = x[0] + x[4], a4 = x[0] - x[4], a2 = (x[2] >> 1) - x[6], a6 = x[2] + (x[6] >> 1);
    const int b0 = a0 + a6, b2 = a4 + a2, b4 = a4 - a2, b6 = a0 - a6;
    const int a1 = x[5] - x[3] - x[7] - (x[7] >> 1), a3 = x[1] + x[7] - x[3] - (x[3] >> 1);
    const int a5 = x[7] - x[1] + x[5] + (x[5] >> 1), a7 = x[3] + x[5] + x[1] + (x[1] >> 1);
    const int b1 = a1 + (a7 >> 2), b7 = a7 - (a1 >> 2), b3 = a3 + (a5 >> 2), b5 = (a3 >> 2) - a5;
    // The even inputs make b0, b2, b4 and b6, the odd ones the rest. Outputs i and 7 − i are the
    // sum and the difference of the same pair.
    const int y[8] = {b0 + b7, b2 + b5, b4 + b3, b6 + b1, b6 - b1, b4 - b3, b2 - b5, b0 - b7};
    for (int i = 0; i < 8; ++i) d[i * step] = y[i];
}

}  // namespace

// Rows come before columns, and since the halvings inside round down, swapping them can change
// results. The output is still 64 times the sample differences; addDifferences scales it down.
template <int N>
Block<N> inverseTransform(Block<N> values) {
    for (int y = 0; y < N; ++y) transformLine<N>(&values[N * y], 1);
    for (int x = 0; x < N; ++x) transformLine<N>(&values[x], N);
    return values;
}

template <int N>
std::array<double, std::size_t(N) * N> forwardTransform(const Block<N>& differences) {
    // What one coefficient alone looks like; these pictures stand at right angles to each other.
    constexpr int kUnit = 1024;
    // Built once for each N, at the first call. A pass loses at most three bits to shifts, so with
    // 1024 both passes are exact and the patterns carry no rounding error.
    static const auto kPatterns = [] {
        std::array<Block<N>, std::size_t(N) * N> patterns;
        for (int k = 0; k < N * N; ++k) {
            Block<N> one{};
            one[k] = kUnit;
            patterns[k] = inverseTransform<N>(one);
        }
        return patterns;
    }();
    std::array<double, std::size_t(N) * N> coefficients;
    for (int k = 0; k < N * N; ++k) {
        double product = 0, square = 0;
        for (int i = 0; i < N * N; ++i) {
            product += double(differences[i]) * kPatterns[k][i];
            square += double(kPatterns[k][i]) * kPatterns[k][i];
        }
        // Projects the differences onto the pattern, with 64 to match the scale of
        // inverseTransform. A 4 × 4 block of ones gives 64 for the first coefficient and 0 for the
        // others.
        coefficients[k] = 64 * kUnit * product / square;
    }
    return coefficients;
}

template <int N>
void addDifferences(Plane& plane, int x, int y, const Block<N>& coefficients) {
    const Block<N> differences = inverseTransform<N>(coefficients);
    fill(plane, x, y, N, [&](int r, int c) {
        // The prediction is scaled up to join the sum before the one rounding. With 100 in the
        // plane, −32 leaves 100 and −33 gives 6399 >> 6 = 99.
        return clipSample((differences[c + N * r] + 32 + 64 * plane.at(x + c, y + r)) >> 6);
    });
}

// The template bodies stand only in this file, so another size used elsewhere would need its own
// line here to link.
template Block<4> inverseTransform<4>(Block<4>);
template Block<8> inverseTransform<8>(Block<8>);
template std::array<double, 16> forwardTransform<4>(const Block<4>&);
template std::array<double, 64> forwardTransform<8>(const Block<8>&);
template void addDifferences<4>(Plane&, int, int, const Block<4>&);
template void addDifferences<8>(Plane&, int, int, const Block<8>&);

// ---- quantisers

template <>
int dequantise<4>(int level, int quantiser, int x, int y) {
    static constexpr int kFactors[6][3] = {{10, 13, 16}, {11, 14, 18}, {13, 16, 20},
                                           {14, 18, 23}, {16, 20, 25}, {18, 23, 29}};
    const int qp = quantiser + 12;
    // The column is the number of odd frequencies, and the factor doubles every six quantisers.
    // Level 3 at x = 1, y = 0 with quantiser 20 has qp 32, so 3 · (16 << 5) = 1536. The quantiser
    // may go down to −12.
    return level * (kFactors[qp % 6][x % 2 + y % 2] << (qp / 6));
}

template <>
int dequantise<8>(int level, int quantiser, int x, int y) {
    // For frequencies 0 and 4, odd ones, 2 and 6.
    static constexpr int kFactors[6][3][3] = {
        {{20, 19, 25}, {19, 18, 24}, {25, 24, 32}}, {{22, 21, 28}, {21, 19, 26}, {28, 26, 35}},
        {{26, 24, 33}, {24, 23, 31}, {33, 31, 42}}, {{28, 26, 35}, {26, 25, 33}, {35, 33, 45}},
        {{32, 30, 40}, {30, 28, 38}, {40, 38, 51}}, {{36, 34, 46}, {34, 32, 43}, {46, 43, 58}}};
    const auto kind = [](int frequency) { return frequency % 2 ? 1 : frequency % 4 ? 2 : 0; };
    const int qp = quantiser + 12, shift = qp / 6 - 2;
    const int product = level * kFactors[qp % 6][kind(x)][kind(y)];
    // Below quantiser 0 the shift is negative and the product is rounded instead. Level 1 at
    // frequency 0 with quantiser −6 gives (20 + 1) >> 1 = 10.
    return shift >= 0 ? product * (1 << shift) : (product + (1 << (-shift - 1))) >> -shift;
}

// Chroma follows luma up to quantiser 17 and then falls behind: 18 gives 17, and 39, the last one
// in the table, gives 27.
int chromaQuantiser(int quantiser) {
    static constexpr int kFrom30[22] = {29, 30, 31, 32, 32, 33, 34, 34, 35, 35, 36,
                                        36, 37, 37, 37, 38, 38, 38, 39, 39, 39, 39};
    const int qp = quantiser + 12;
    return (qp < 30 ? qp : kFrom30[qp - 30]) - 12;
}

// The sign matrix is symmetric and its rows are at right angles, so the same function goes both
// ways; applying it twice gives 16 times the input.
Block<4> hadamard(const Block<4>& values) {
    static constexpr int kSigns[4][4] = {{1, 1, 1, 1}, {1, 1, -1, -1}, {1, -1, -1, 1}, {1, -1, 1, -1}};
    Block<4> result{};
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 4; ++x)
            for (int v = 0; v < 4; ++v)
                for (int u = 0; u < 4; ++u)
                    result[x + 4 * y] += kSigns[x][u] * kSigns[y][v] * values[u + 4 * v];
    return result;
}

int dequantiseLumaDc(int transformed, int quantiser) {
    static constexpr int kFactors[6] = {16, 18, 20, 22, 25, 28};
    // Must not be negative, so the quantiser starts at −8 here. The shift below rounds down: at
    // −7, an input of 1 becomes 4 but −1 becomes −5.
    const int q = quantiser + 8;
    return (transformed * (kFactors[q % 6] << (q / 6))) >> 2;
}

// ---- loop filter

namespace {

// No difference is below 0, so the zeros at indexes 0 to 3 switch the filter off there.
constexpr int kAlpha[40] = {0,  0,  0,   0,   4,   4,   5,   6,   7,   8,   9,   10, 12, 13,
                            15, 17, 20,  22,  25,  28,  32,  36,  40,  45,  50,  56, 63, 71,
                            80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr int kBeta[40] = {0, 0, 0,  0,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,
                           9, 9, 10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// The columns are for strengths 1 to 3; strength 4 does without a limit.
constexpr int kClip[40][3] = {
    {0, 0, 0},  {0, 0, 0},  {0, 0, 0},   {0, 0, 0},   {0, 0, 0},   {0, 0, 1},    {0, 0, 1},    {0, 0, 1},
    {0, 0, 1},  {0, 1, 1},  {0, 1, 1},   {1, 1, 1},   {1, 1, 1},   {1, 1, 1},    {1, 1, 1},    {1, 1, 2},
    {1, 1, 2},  {1, 1, 2},  {1, 1, 2},   {1, 2, 3},   {1, 2, 3},   {2, 2, 3},    {2, 2, 4},    {2, 3, 4},
    {2, 3, 4},  {3, 3, 5},  {3, 4, 6},   {3, 4, 6},   {4, 5, 7},   {4, 5, 8},    {4, 6, 9},    {5, 7, 10},
    {6, 8, 11}, {6, 8, 13}, {7, 10, 14}, {8, 11, 16}, {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};
// Not quite the table that chroma is quantised by.
constexpr int kChromaIndexFrom18[22] = {17, 18, 19, 20, 20, 21, 22, 22, 23, 23, 24,
                                        24, 25, 25, 26, 26, 26, 27, 27, 27, 28, 28};

// One line of samples across an edge: p3 p2 p1 p0 | q0 q1 q2 q3.
struct Line {
    Plane& plane;
    // The position of q0, the first sample right of the edge or below it.
    int x, y;
    bool upright;  // the edge is
    std::uint8_t& q(int i) { return upright ? plane.at(x + i, y) : plane.at(x, y + i); }
    std::uint8_t& p(int i) { return q(-1 - i); }
};

void filterLine(Line line, int strength, int index, bool chroma) {
    const int alpha = kAlpha[index], beta = kBeta[index];
    // Taken as copies, because the formulas below need the old values after p(0) and q(0) have
    // been replaced.
    const int p0 = line.p(0), p1 = line.p(1), q0 = line.q(0), q1 = line.q(1);
    // A step as large as alpha or beta is taken for picture content and stays. The test for
    // strength 0 also protects the index strength − 1 further down.
    if (strength == 0 || std::abs(p0 - q0) >= alpha || std::abs(p1 - p0) >= beta || std::abs(q1 - q0) >= beta)
        return;
    if (chroma && strength == 4) {
        line.p(0) = std::uint8_t((2 * p1 + p0 + q1 + 2) >> 2);
        line.q(0) = std::uint8_t((2 * q1 + q0 + p1 + 2) >> 2);
        return;
    }
    const int p2 = chroma ? 0 : line.p(2), q2 = chroma ? 0 : line.q(2);
    const bool smoothP = !chroma && std::abs(p2 - p0) < beta, smoothQ = !chroma && std::abs(q2 - q0) < beta;
    if (strength == 4) {
        // Only a small step lets three samples on a side change; otherwise just the nearest one
        // does. At index 20 alpha is 32, so the step must be below 10.
        const bool close = std::abs(p0 - q0) < (alpha >> 2) + 2;
        const int p3 = line.p(3), q3 = line.q(3);
        if (smoothP && close) {
            line.p(0) = std::uint8_t((p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3);
            line.p(1) = std::uint8_t((p2 + p1 + p0 + q0 + 2) >> 2);
            line.p(2) = std::uint8_t((2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3);
        } else {
            line.p(0) = std::uint8_t((2 * p1 + p0 + q1 + 2) >> 2);
        }
        if (smoothQ && close) {
            line.q(0) = std::uint8_t((p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3);
            line.q(1) = std::uint8_t((p0 + q0 + q1 + q2 + 2) >> 2);
            line.q(2) = std::uint8_t((2 * q3 + 3 * q2 + q1 + q0 + p0 + 4) >> 3);
        } else {
            line.q(0) = std::uint8_t((2 * q1 + q0 + p1 + 2) >> 2);
        }
        return;
    }
    const int clip = kClip[index][strength - 1];
    // The flags add 1 for each smooth side. At index 20 and strength 3, clip is 3 and two smooth
    // sides make it 5. Luma 60 60 60 | 70 70 70 then has delta 34 >> 3 = 4 and becomes 60 62 64 |
    // 66 67 70.
    const int most = chroma ? clip + 1 : clip + smoothP + smoothQ;
    const int delta = std::clamp(((q0 - p0) * 4 + (p1 - q1) + 4) >> 3, -most, most);
    line.p(0) = std::uint8_t(clipSample(p0 + delta));
    line.q(0) = std::uint8_t(clipSample(q0 - delta));
    const auto corrected = [&](int far, int near) {
        // Moves at most as far as halfway between the outer sample and the mean at the edge, so it
        // cannot leave the sample range.
        return std::uint8_t(near + std::clamp((far + ((p0 + q0 + 1) >> 1) - 2 * near) >> 1, -clip, clip));
    };
    if (smoothP) line.p(1) = corrected(p2, p1);
    if (smoothQ) line.q(1) = corrected(q2, q1);
}

// Four quarters are one whole luma sample. Both lists are compared whether used or not, so
// whatever stands in an unused one counts too.
bool farApart(const FilterInfo& a, int blockA, const FilterInfo& b, int blockB) {
    for (int list = 0; list < 2; ++list) {
        const Vector v = a.vectors[list][blockA], w = b.vectors[list][blockB];
        if (std::abs(v.x - w.x) >= 4 || std::abs(v.y - w.y) >= 4) return true;
    }
    return false;
}

}  // namespace

// Expects macroblocks in rows from the top left. With bigBlocks, the odd edges are left alone, as
// they run through the middle of 8 × 8 blocks.
void loopFilter(Picture& picture, const std::vector<FilterInfo>& macroblocks, bool bigBlocks) {
    const int columns = picture[0].width / 16, rows = picture[0].height / 16;

    const auto filterEdge = [&](int mbX, int mbY, bool upright, int edge) {
        const FilterInfo& here = macroblocks[std::size_t(mbY) * columns + mbX];
        // Edge 0 is shared with the macroblock on the left or above, the others lie within this
        // one. Both sides decide the strength, but only this side's quantiser picks the
        // thresholds.
        const FilterInfo& there =
            edge > 0 ? here : macroblocks[std::size_t(mbY - !upright) * columns + mbX - upright];
        const int chromaIndex =
            here.quantiser < 18 ? here.quantiser : kChromaIndexFrom18[here.quantiser - 18];
        for (int segment = 0; segment < 4; ++segment) {
            const auto block = [&](int e) { return upright ? e + 4 * segment : segment + 4 * e; };
            // Across edge 0, block p is in the last column or row of the neighbour: for an upright
            // edge and segment 2, q is 8 and p is 11.
            const int q = block(edge), p = block((edge + 3) % 4);
            int strength = 0;
            if (here.intra || there.intra)
                strength = edge == 0 ? 4 : 3;
            else if ((here.codedBlocks >> q & 1) || (there.codedBlocks >> p & 1))
                strength = 2;
            else if (edge == 0 && farApart(here, q, there, p))
                strength = 1;
            if (bigBlocks && edge % 2) strength = 0;

            for (int i = 0; i < 4; ++i) {
                const int across = 4 * edge, along = 4 * segment + i;
                const int x = 16 * mbX + (upright ? across : along),
                          y = 16 * mbY + (upright ? along : across);
                filterLine({picture[0], x, y, upright}, strength, here.quantiser, false);
                // Chroma has edges at 0 and 4 only, from luma's 0 and 8, and half as many lines,
                // so each luma strength covers two chroma lines. The p below is a plane and hides
                // the block number.
                if (edge % 2 || along % 2) continue;
                for (int p = 1; p < 3; ++p)
                    filterLine({picture[p], x / 2, y / 2, upright}, strength, chromaIndex, true);
            }
        }
    };

    for (int mbY = 0; mbY < rows; ++mbY)
        for (int mbX = 0; mbX < columns; ++mbX) {
            // A negative quantiser keeps a macroblock's own edges unfiltered and out of the
            // tables. Its samples can still change when the next one on the right or below filters
            // the shared edge.
            if (macroblocks[std::size_t(mbY) * columns + mbX].quantiser < 0) continue;
            // Upright edges go first, then level ones, and each works on what earlier edges left,
            // so the order affects the result. Edge 0 is skipped at the picture's left and top,
            // where there is no neighbour.
            for (const bool upright : {true, false})
                for (int edge = 0; edge < 4; ++edge)
                    if (edge > 0 || (upright ? mbX : mbY) > 0) filterEdge(mbX, mbY, upright, edge);
        }
}

}  // namespace h26ltest
