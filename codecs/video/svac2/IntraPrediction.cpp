/*
 * Predicts the samples of one transform block from those around it and writes them straight into
 * the frame. nearOf works out which neighbours are decoded by now, gather copies them into an Edge
 * and fills the gaps, and predict applies the formula of the mode to that line. The frame is both
 * source and target, so a caller must finish a transform block, residual included, before it asks
 * for the next one that borders on it.
 */
#include <algorithm>
#include <cstring>

#include "codecs/video/EdgeCopy.h"
#include "codecs/video/svac2/Prediction.h"

namespace codecs::svac2 {
namespace {

constexpr int kMostSide = 32;

// The samples around a transform block in one line: from below left up to the corner, and on to above right.
class Edge {
public:
    std::uint8_t& above(int i) { return samples_[kCorner + 1 + i]; }
    std::uint8_t& left(int i) { return samples_[kCorner - 1 - i]; }
    std::uint8_t& corner() { return samples_[kCorner]; }
    std::uint8_t corner() const { return samples_[kCorner]; }
    std::uint8_t above(int i) const { return samples_[kCorner + 1 + i]; }
    std::uint8_t left(int i) const { return samples_[kCorner - 1 - i]; }
    // Both count from the corner on.
    const std::uint8_t* toRight() const { return samples_ + kCorner; }

private:
    // The corner sits at index 64, so left(63) falls on 0 and above(63) on 128: each arm has room
    // for twice the largest side.
    static constexpr int kCorner = 2 * kMostSide;
    std::uint8_t samples_[4 * kMostSide + 1];
};

struct Near {  // what is there already
    bool above, left, aboveRight, belowLeft;
};

Near nearOf(const PictureState& picture, const Block& block, const TransformPlace& place) {
    const int shiftX = picture.shiftX(place.plane), shiftY = picture.shiftY(place.plane);
    const int widthLog = kWidthLog[block.size] - shiftX, heightLog = kHeightLog[block.size] - shiftY;
    const int columns = 1 << (widthLog - place.size), lastRow = (1 << (heightLog - place.size)) - 1;
    const int row = place.row >> place.size, column = place.column >> place.size;
    const auto isDecoded = [&](int y, int x) { return picture.modes.at(y, x) != nullptr; };

    Near near{row > 0 || block.hasAbove, column > 0 || block.hasLeft, false, false};
    // Except in the last row, the samples below left still lie beside this block. In the last row
    // they lie further down, where the block may come later in the stream.
    if (block.hasLeft && column == 0)
        near.belowLeft = row < lastRow || isDecoded(block.row + heightIn8(block.size), block.column - 1);
    near.aboveRight = column < columns - 1 || (row == 0 && block.hasAbove &&
                                               isDecoded(block.row - 1, block.column + widthIn8(block.size)));
    // The widest ones are decoded quarter by quarter.
    if (widthLog == 5) {
        const int half = 1 << (4 - place.size);
        const bool isSquare = heightLog == 5;
        // The first column of the right half finds its samples below left in the left half, unless
        // their quarter is still to come. With 32x32 transforms in a square block half is 2: at
        // column 2, rows 0 and 2 have them, rows 1 and 3 don't.
        if (column == columns / 2 && (row < half - 1 || (isSquare && row > half - 1 && row < lastRow)))
            near.belowLeft = true;
        // The last column of the left half looks into the right half, whose upper quarter is done
        // only when the lower left one begins. So below row 0 only row half has samples above
        // right.
        if (row > 0 && column == columns / 2 - 1) near.aboveRight = isSquare && row == half;
    }
    return near;
}

// Missing samples repeat the last one that there is, or are grey.
void gather(const PictureState& picture, const Block& block, const TransformPlace& place, const Near& near,
            Edge& edge) {
    const int size = 4 << place.size;
    const Plane& plane = picture.frame->plane(place.plane);
    const int x0 = (block.column * 8 >> picture.shiftX(place.plane)) + 4 * place.column;
    const int y0 = (block.row * 8 >> picture.shiftY(place.plane)) + 4 * place.row;

    for (int i = 0; i < 2 * size; ++i) edge.left(i) = edge.above(i) = 128;
    edge.corner() = 128;
    if (near.left) {
        const bool isInside = block.row + heightIn8(block.size) <= picture.rows || y0 + size <= plane.height;
        const int last = isInside ? y0 + size - 1 : plane.height - 1;
        for (int i = 0; i < size; ++i) edge.left(i) = *plane.at(x0 - 1, std::min(y0 + i, last));
    }
    const bool hasBelow = near.belowLeft && y0 + size <= plane.height;
    for (int i = size; i < 2 * size; ++i)
        edge.left(i) = hasBelow ? *plane.at(x0 - 1, std::min(y0 + i, plane.height - 1)) : edge.left(size - 1);
    if (!near.above) return;

    // Of the LCU above only this row is still as prediction needs it.
    const bool isOnLcuEdge = place.row == 0 && (block.row & (picture.lcuSize() - 1)) == 0;
    const auto parity = static_cast<std::size_t>((block.row >> picture.lcuLog) - 1) & 1;
    const std::uint8_t* const row =
        isOnLcuEdge ? picture.lastRows[parity][static_cast<std::size_t>(place.plane)].data()
                    : plane.at(0, y0 - 1);
    const int there = near.aboveRight || x0 + size > plane.width ? 2 * size : size;
    // The last sample that may be used. In a plane 100 wide, a block of 16 at x0 = 80 with samples
    // above right gets min(80 + 32, 100) - 1 = 99.
    const int last = std::max(std::min(x0 + there, plane.width) - 1, 0);  // a plane can be empty
    copyWithEdges(row, last + 1, x0, 2 * size, &edge.above(0));
    // Without a left neighbour x0 may be 0, with no sample before it, so the corner keeps its 128.
    if (near.left) edge.corner() = row[x0 - 1];
}

// Steps from row to row along the row above, or from column to column along the left one.
struct Step {
    std::int16_t multiplier, shift;

    struct Distance {
        int whole, part;  // in 1/32
    };
    Distance after(int count) const {
        const int way = multiplier * count;
        const int whole = way >> shift;
        // With {11, 2} and a count of 1, whole is 2 and part is 88 - 64 = 24, which makes 2.75
        // samples. As no multiplier is negative, part stays within 0 to 31.
        return {whole, ((way << 5) >> shift) - 32 * whole};
    }
};
constexpr int kFirstDirection = 3;
constexpr Step kAlongAbove[24] = {{11, 2}, {2, 0}, {11, 3},  {1, 0},  {13, 4}, {5, 3},   {7, 4},   {5, 4},
                                  {3, 4},  {3, 5}, {0, 0},   {3, 5},  {3, 4},  {5, 4},   {7, 4},   {5, 3},
                                  {13, 4}, {1, 0}, {315, 8}, {13, 3}, {9, 2},  {205, 6}, {171, 5}, {171, 4}};
constexpr Step kAlongLeft[23] = {{171, 4}, {171, 5}, {205, 6}, {9, 2},  {13, 3}, {315, 8}, {1, 0}, {13, 4},
                                 {5, 3},   {7, 4},   {5, 4},   {3, 4},  {3, 5},  {0, 0},   {3, 5}, {3, 4},
                                 {5, 4},   {7, 4},   {5, 3},   {13, 4}, {1, 0},  {11, 3},  {2, 0}};
// The index isn't checked here. predict has to deal with the modes below 3 first, as they would
// give a negative one.
const Step& alongAbove(int mode) { return kAlongAbove[mode - kFirstDirection]; }
const Step& alongLeft(int mode) { return kAlongLeft[mode - ModeVertical - 1]; }

// Four samples from `at` on, each `next` further.
std::uint8_t mixed(const std::uint8_t* at, int next, int part) {
    // The weights add up to 128 and none is negative for a part of 0 to 31, so the result stays
    // within 0 to 255. Part 0 weighs 32, 64, 32, 0 and part 16 weighs 16, 48, 48, 16.
    return static_cast<std::uint8_t>(((32 - part) * at[0] + (64 - part) * at[next] +
                                      (32 + part) * at[2 * next] + part * at[3 * next] + 64) >>
                                     7);
}

// Away from the corner: line k of the result lies k + 1 steps along the edge, which is given from the corner
// on, each sample `next` further.
void predictOutward(const std::uint8_t* corner, int next, int size, const Step& step,
                    std::uint8_t (&lines)[kMostSide][kMostSide]) {
    // Behind the end of the edge its last sample goes on.
    std::uint8_t line[2 * kMostSide + 3];
    const int last = 2 * size;
    for (int i = 0; i <= last; ++i) line[i] = corner[i * next];
    // mixed reads three samples past its start, and the furthest start is last - 1, so two more
    // are needed.
    line[last + 1] = line[last + 2] = corner[last * next];
    for (int k = 0; k < size; ++k) {
        const auto [whole, part] = step.after(k + 1);
        const int inside = std::clamp(last - whole, 0, size);
        for (int i = 0; i < inside; ++i) lines[k][i] = mixed(line + whole + i, 1, part);
        std::fill(lines[k] + inside, lines[k] + size, mixed(line + last - 1, 1, part));
    }
}

// Towards the corner and beyond it: samples come from the left as far as that reaches, else from above.
void predictInward(const Edge& edge, int mode, int size, std::uint8_t* to, std::ptrdiff_t stride) {
    const std::uint8_t* const corner = edge.toRight();
    Step::Distance up[kMostSide];
    for (int x = 0; x < size; ++x) up[x] = alongLeft(mode).after(x + 1);
    for (int y = 0; y < size; ++y, to += stride) {
        const auto [whole, part] = alongAbove(mode).after(y + 1);
        int x = 0;
        // whole never shrinks from column to column, so one scan finds where the left edge is no
        // longer reached. Where it equals y, mixed starts at left(1) and runs over the corner to
        // above(0).
        for (; x < size && up[x].whole <= y; ++x)
            to[x] = mixed(corner - 2 - (y - up[x].whole), 1, up[x].part);
        // These columns reach neither edge. The formula below would give corner + 1 for x = whole
        // - 1, and smaller x are held there.
        for (; x < std::min(whole, size); ++x) to[x] = mixed(corner + 1, -1, part);
        for (; x < size; ++x) to[x] = mixed(corner + 2 + x - whole, -1, part);
    }
}

void fill(std::uint8_t* to, std::ptrdiff_t stride, int size, int value) {
    for (int y = 0; y < size; ++y) std::memset(to + y * stride, value, static_cast<std::size_t>(size));
}

void predictPlane(const Edge& edge, int size, std::uint8_t* to, std::ptrdiff_t stride) {
    struct Fit {
        int multiplier, shift;
    };
    // Each pair comes close to one over twice the sum of the squares from 1 to half, which saves a
    // division: for size 4 that is 1 / (2 * (1 + 4)) = 0.1, against 13 / 128 = 0.102.
    const Fit fit = size == 4 ? Fit{13, 7} : size == 8 ? Fit{17, 10} : size == 16 ? Fit{5, 11} : Fit{11, 15};
    const std::uint8_t* const corner = edge.toRight();
    const int half = size / 2;
    int across = 0, down = 0;
    for (int i = 1; i <= half; ++i) {
        across += i * (corner[half + i] - corner[half - i]);
        down += i * (corner[-half - i] - corner[-half + i]);
    }
    const auto slope = [&fit](int sum) {
        return (32 * sum * fit.multiplier + (1 << (fit.shift - 1))) >> fit.shift;
    };
    const int b = slope(across), c = slope(down);
    // In 1/32, with 16 added to round. At x = y = half - 1 the slopes cancel out and leave the
    // mean of the far ends of both edges.
    const int base = 16 * (edge.above(size - 1) + edge.left(size - 1) + 1) - (half - 1) * (b + c);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            to[y * stride + x] = static_cast<std::uint8_t>(std::clamp((base + x * b + y * c) >> 5, 0, 255));
}

int meanOf(const Edge& edge, int size, const Near& near) {
    int sum = 0, count = 0;
    for (int i = 0; i < size; ++i) sum += (near.above ? edge.above(i) : 0) + (near.left ? edge.left(i) : 0);
    count = size * (near.above + near.left);
    return count ? (sum + count / 2) / count : 128;
}

// Of the samples around it.
void predict(const Edge& edge, const Near& near, int mode, int size, std::uint8_t* to,
             std::ptrdiff_t stride) {
    if (mode == ModeDc) {
        fill(to, stride, size, meanOf(edge, size, near));
    } else if (mode == ModePlane) {
        predictPlane(edge, size, to, stride);
    } else if (mode == ModeGradient) {
        const int corner = edge.corner();
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x)
                to[y * stride + x] =
                    static_cast<std::uint8_t>(std::clamp(edge.above(x) + edge.left(y) - corner, 0, 255));
    } else if (mode == ModeVertical) {
        for (int y = 0; y < size; ++y)
            std::memcpy(to + y * stride, edge.toRight() + 1, static_cast<std::size_t>(size));
    } else if (mode == ModeHorizontal) {
        for (int y = 0; y < size; ++y)
            std::memset(to + y * stride, edge.left(y), static_cast<std::size_t>(size));
    } else if (mode > ModeVertical && mode < ModeHorizontal) {
        predictInward(edge, mode, size, to, stride);
    } else {
        // Each line runs along the edge it comes from. Those from the left are columns of the
        // block, so they are transposed below.
        std::uint8_t lines[kMostSide][kMostSide];
        const bool isFromAbove = mode < ModeVertical;
        predictOutward(edge.toRight(), isFromAbove ? 1 : -1, size,
                       isFromAbove ? alongAbove(mode) : alongLeft(mode), lines);
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x) to[y * stride + x] = isFromAbove ? lines[y][x] : lines[x][y];
    }
}

}  // namespace

void predictIntra(const PictureState& picture, const Block& block, const TransformPlace& place, int mode) {
    const Near near = nearOf(picture, block, place);
    Edge edge;
    gather(picture, block, place, near, edge);
    const Plane& plane = picture.frame->plane(place.plane);
    // This has to match x0 and y0 in gather. Block column 4 and transform column 2 in a plane of
    // half width give 16 + 8 = 24.
    std::uint8_t* const to = plane.at((block.column * 8 >> picture.shiftX(place.plane)) + 4 * place.column,
                                      (block.row * 8 >> picture.shiftY(place.plane)) + 4 * place.row);
    platform::versionFor<predict>(picture.processor)(edge, near, mode, 4 << place.size, to, plane.stride);
}

}  // namespace codecs::svac2
