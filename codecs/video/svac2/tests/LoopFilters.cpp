/*
 * Filters a picture in three ways: across block edges, by offsets chosen from each sample's class,
 * and with ten symmetric taps. deblock changes the planes in place, one unit at a time;
 * deblockPlane notes the kind and level of the edges and then sends them through filterEdge.
 * applyOffsets and applyLoopFilter walk over the whole picture and read from a copy of the plane,
 * so their units do not see each other's results. Both get their bounds from areaOf and shift them
 * by four samples where units meet. Rows, columns and units are counted in blocks of 8 luma
 * samples.
 */
#include "codecs/video/svac2/tests/LoopFilters.h"

#include <cstdlib>

namespace svac2test {
namespace {

// ---- Deblocking

struct Thresholds {
    // Greatest step over the edge itself that is still filtered; a larger one is taken for picture
    // content.
    int edge;
    // Greatest difference between neighbours on the same side of the edge.
    int inner;
    // Above this difference next to the edge, just the two samples touching it are changed.
    int variance;
};

// Sharpness lowers inner, which also lowers edge. Level 32 gives inner 32, edge 100 and variance 2
// at sharpness 0, but inner min(32 >> 2, 4) = 4 and edge 72 at sharpness 5. inner is at least 1.
Thresholds thresholdsOf(int level, int sharpness) {
    int inner = level >> ((sharpness > 0) + (sharpness > 4));
    if (sharpness > 0) inner = std::min(inner, 9 - sharpness);
    inner = std::max(inner, 1);
    return {2 * (level + 2) + inner, inner, level >> 4};
}

// The segment replaces or shifts the picture's level first, then the deltas for reference and mode
// are added. The level is clamped to 0 to 63 after both steps, and 0 turns the block's edges off.
int levelOf(const Block& block, const PictureParameters& parameters) {
    int level = parameters.deblocking;
    const Segmentation& segments = parameters.segmentation;
    if (segments.enabled && segments.has[block.segment][Segmentation::deblocking]) {
        const int value = segments.values[block.segment][Segmentation::deblocking];
        level = std::clamp(segments.absolute ? value : level + value, 0, 63);
    }
    if (!parameters.deblockingDeltas) return level;
    // Comes from the picture's level, not the segment's: deltas count once below 32 and twice from
    // 32 on.
    const int scale = 1 << (parameters.deblocking >> 5);
    const int reference = block.references[0];
    int delta = parameters.referenceDeltas[reference];
    // Mode deltas apply to references above 0: entry 0 for zeroMode, entry 1 for the other modes.
    if (reference > 0) delta += parameters.modeDeltas[block.mode() != zeroMode];
    return std::clamp(level + delta * scale, 0, 63);
}

// Across an edge: p3 … p0, q0 … q3 are `step` apart.
void filterEdge(std::uint8_t* q0, int step, bool eight, const Thresholds& limit) {
    const auto at = [&](int i) -> std::uint8_t& { return q0[i * step]; };
    // The eight samples are copied before anything is written, so no result feeds into the next.
    const int p3 = at(-4), p2 = at(-3), p1 = at(-2), p0 = at(-1), q = at(0), q1 = at(1), q2 = at(2),
              q3 = at(3);
    const auto within = [](int a, int b, int most) { return std::abs(a - b) <= most; };
    const int inner = limit.inner;
    if (!within(p3, p2, inner) || !within(p2, p1, inner) || !within(p1, p0, inner) || !within(q1, q, inner) ||
        !within(q2, q1, inner) || !within(q3, q2, inner) ||
        std::abs(p0 - q) * 2 + std::abs(p1 - q1) / 2 > limit.edge) {
        return;
    }
    // Both sides are flat within 1, so the wide filter replaces three samples on each side. The
    // weights of each line add up to 8, with the outermost samples repeated where the window would
    // go beyond them.
    if (eight && within(p1, p0, 1) && within(p2, p0, 1) && within(p3, p0, 1) && within(q1, q, 1) &&
        within(q2, q, 1) && within(q3, q, 1)) {
        at(-3) = (3 * p3 + 2 * p2 + p1 + p0 + q + 4) >> 3;
        at(-2) = (2 * p3 + p2 + 2 * p1 + p0 + q + q1 + 4) >> 3;
        at(-1) = (p3 + p2 + p1 + 2 * p0 + q + q1 + q2 + 4) >> 3;
        at(0) = (p2 + p1 + p0 + 2 * q + q1 + q2 + q3 + 4) >> 3;
        at(1) = (p1 + p0 + q + 2 * q1 + q2 + 2 * q3 + 4) >> 3;
        at(2) = (p0 + q + q1 + 2 * q2 + 3 * q3 + 4) >> 3;
        return;
    }
    const auto cut = [](int value) { return std::clamp(value, -128, 127); };
    const bool varied = !within(p1, p0, limit.variance) || !within(q1, q, limit.variance);
    // With p at 100 and q at 110 throughout and the wide filter not chosen, f is 30 and f1 and f2
    // are 4. The samples become 102, 104 | 106, 108, an even ramp.
    const int f = cut((varied ? cut(p1 - q1) : 0) + 3 * (q - p0));
    const int f1 = cut(f + 4) >> 3;
    const int f2 = cut(f + 3) >> 3;
    // Moving by 128 makes the signed clamp act as a clamp to 0 to 255.
    at(0) = cut(q - 128 - f1) + 128;
    at(-1) = cut(p0 - 128 + f2) + 128;
    if (varied) return;
    const int u = (f1 + 1) >> 1;
    at(1) = cut(q1 - 128 - u) + 128;
    at(-2) = cut(p1 - 128 + u) + 128;
}

enum Edge : char { none, four, eight };

// One row of 8x8 samples of the plane.
struct EdgeRow {
    std::array<Edge, 18> columns{};  // the left edges of its blocks
    std::array<Edge, 18> rows{};     // the upper ones
    std::array<int, 18> levels{};
};

// Kind of the edge at a place counted in 8 samples of the plane from the start of the unit.
// Transform 2 has edges at even places and 3 at every fourth. Transform 0 gets the wide filter at
// every fourth place and the narrow one elsewhere; edges between multiples of 8 samples are not
// filtered.
Edge edgeAt(int transform, int place) {
    switch (transform) {
        case 0:
            return place % 4 == 0 ? eight : four;
        case 1:
            return eight;
        case 2:
            return place % 2 == 0 ? eight : none;
        default:
            return place % 4 == 0 ? eight : none;
    }
}

void deblockPlane(Picture& picture, int number, const BlockGrid& blocks, const PictureParameters& parameters,
                  const Tile& tile, int unit, int row, int column) {
    Plane& plane = picture.planes[number];
    const int across = number > 0;
    const int down = number > 0 && !picture.tallChroma;
    // The window starts 8 plane samples left of the unit. Place 0 is the last column of the unit
    // before, whose row edges were left over, and place 1 is the first of this unit.
    const int first = column - 1;
    const int left = (8 >> across) * (first - across);
    const int top = (8 >> down) * row;
    // Distance between two rows in memory, the step for filtering across row edges.
    const int width = plane.width + Plane::room;

    const auto filter = [&](int r, int place, bool rowEdge, Edge edge, int level) {
        if (edge == none) return;
        const Thresholds limit = thresholdsOf(level, parameters.sharpness);
        for (int i = 0; i < 8; ++i) {
            const int x = left + 8 * place + (rowEdge ? i : 0);
            const int y = top + 8 * r + (rowEdge ? 0 : i);
            filterEdge(&plane.at(x, y), rowEdge ? width : 1, edge == eight, limit);
        }
    };

    std::vector<EdgeRow> edges;
    for (int r = 0; r < unit && row + r < blocks.rows; r += 1 << down) {
        EdgeRow& current = edges.emplace_back();
        for (int c = 0; c < unit + (1 << across) && first + c < blocks.columns + (1 << across);
             c += 1 << across) {
            const Block* block = blocks.at(row + r, first + c - across);
            if (block == nullptr) continue;
            // Column inside the block's own unit. Place 0 belongs to the unit before, so it counts
            // as that unit's last one.
            const int within = (c == 0 ? unit : c) - (1 << across);
            // Skipped inter blocks have no residual, so their inner transform edges are left alone
            // and just the block's own edges count.
            const bool plain = block->skipped && block->inter();
            const bool leftEdge = blockWidths[block->size] == 1 || (within & (block->width() - 1)) == 0;
            const bool topEdge = blockHeights[block->size] == 1 || (r & (block->height() - 1)) == 0;
            int transform = block->transform;
            if (number > 0) {
                const int size =
                    sizeOf(blockWidths[block->size] >> across, blockHeights[block->size] >> down);
                // Chroma blocks may be too small for the luma transform, so it is capped by the
                // largest one that fits; below 8x8 it is 0.
                transform = block->size < block8 || size == noBlock
                                ? 0
                                : std::min(transform, largestTransforms[size]);
            }
            const int level = levelOf(*block, parameters);
            const int place = c >> across;
            current.levels[place] = level;
            if (level == 0) continue;
            if (!plain || leftEdge) current.columns[place] = edgeAt(transform, within >> across);
            if (!plain || topEdge) current.rows[place] = edgeAt(transform, r >> down);
        }
        // This edge was within the window of the unit before.
        current.columns[0] = none;
        // Where the picture goes on far enough to the right, the row edges of the last column are
        // left to the next unit, which finds them at its place 0.
        if (first + unit + (1 << across) < blocks.columns) current.rows[unit >> across] = none;
        if (r == 0 && row == tile.top) current.rows.fill(none);
        const int place = static_cast<int>(edges.size()) - 1;
        // The leftover row edges are filtered at once, before this unit's left edge changes the
        // same samples. They are then cleared so that the loop below does not filter them again.
        filter(place, 0, true, current.rows[0], current.levels[0]);
        current.rows[0] = none;
        if (column == tile.left) current.columns[1] = none;
    }
    const int count = static_cast<int>(edges.size());
    // All column edges of the unit come before its row edges. The row pass reads what the column
    // pass wrote, so the order shapes the result.
    for (const bool rowEdges : {false, true}) {
        for (int r = 0; r < count; ++r) {
            const auto& kinds = rowEdges ? edges[r].rows : edges[r].columns;
            for (int place = 0; place < 18; ++place)
                filter(r, place, rowEdges, kinds[place], edges[r].levels[place]);
        }
    }
}

// ---- What both later filters share: an LCU in samples of a plane

struct Area {
    int left;
    int top;
    int right;
    int bottom;

    bool holds(int x, int y) const { return x >= left && x < right && y >= top && y < bottom; }
};

// Takes bounds in luma samples, cuts them at the picture and scales them for the plane. An odd
// rest is rounded down: from left 64 in a picture 99 wide, chroma runs from 32 to 32 + (35 >> 1) =
// 49.
Area areaOf(const Picture& picture, int plane, int left, int top, int right, int bottom) {
    const int across = plane > 0;
    const int down = plane > 0 && !picture.tallChroma;
    const int width = std::min(right, picture.width()) - left;
    const int height = std::min(bottom, picture.height()) - top;
    return {left >> across, top >> down, (left >> across) + (width >> across),
            (top >> down) + (height >> down)};
}

void offsetUnit(Plane& plane, const Plane& before, const OffsetParameters& offsets, Area region,
                const Area& tile) {
    constexpr int steps[4][2] = {{-1, 0}, {0, -1}, {-1, -1}, {1, -1}};
    const auto sign = [](int value) { return (value > 0) - (value < 0); };
    for (int y = region.top; y < region.bottom; ++y) {
        for (int x = region.left; x < region.right; ++x) {
            const int sample = before.at(x, y);
            // From type 4 on the class is the sample's band of 8 values, 0 to 31.
            int kind = sample >> 3;
            if (offsets.type < 4) {
                const auto [dx, dy] = steps[offsets.type];
                // Both neighbours must lie in the tile, otherwise the sample stays as it was.
                if (!tile.holds(x + dx, y + dy) || !tile.holds(x - dx, y - dy)) continue;
                // Compares the sample with two opposite neighbours: 0 is a low point, 2 flat or on
                // a slope, 4 a peak. 50 between 60 and 55 gives 2 - 1 - 1 = 0.
                kind =
                    2 + sign(sample - before.at(x + dx, y + dy)) + sign(sample - before.at(x - dx, y - dy));
            }
            plane.at(x, y) = static_cast<std::uint8_t>(std::clamp(sample + offsets.offsets[kind], 0, 255));
        }
    }
}

// Filters the unit's columns over rows moved up by 4, except at the top and bottom of the picture.
// Reads above or below these rows repeat the first or last one. Sideways the bounds leave room for
// the full reach of 4 samples, except at the sides of the picture.
void filterUnit(Plane& plane, const Plane& before, const Taps& taps, const Area& unit, bool first, bool last,
                bool upper, bool lower) {
    const int top = upper ? unit.top : unit.top - 4;
    const int bottom = lower ? unit.bottom : unit.bottom - 4;
    const int left = first ? unit.left : unit.left - 4;
    const int right = std::min(last ? unit.right - 1 : unit.right + 3, plane.width - 1);
    for (int y = top; y < bottom; ++y) {
        for (int x = unit.left; x < unit.right; ++x) {
            const auto at = [&](int dy, int dx) {
                return before.at(std::clamp(x + dx, left, right), std::clamp(y + dy, top, bottom - 1));
            };
            // Nine taps serve two opposite samples each and the tenth the middle one. A flat area
            // keeps its value if twice the nine plus the tenth make 64.
            const int sum = taps[0] * (at(-3, 0) + at(3, 0)) + taps[1] * (at(-2, 0) + at(2, 0)) +
                            taps[2] * (at(-1, -1) + at(1, 1)) + taps[3] * (at(-1, 0) + at(1, 0)) +
                            taps[4] * (at(-1, 1) + at(1, -1)) + taps[5] * (at(0, -3) + at(0, 3)) +
                            taps[6] * (at(0, -2) + at(0, 2)) + taps[7] * (at(0, -1) + at(0, 1)) +
                            taps[8] * (at(0, -4) + at(0, 4)) + taps[9] * at(0, 0);
            plane.at(x, y) = static_cast<std::uint8_t>(std::clamp((sum + 32) >> 6, 0, 255));
        }
    }
}

// The picture is cut into four by four regions of whole LCUs.
int regionOf(int column, int row, int columns, int rows) {
    // Neighbouring numbers are neighbouring regions, and 15 lies next to 0.
    constexpr int numbers[4][4] = {{0, 1, 4, 5}, {15, 2, 3, 6}, {14, 11, 10, 7}, {13, 12, 9, 8}};
    const auto part = [](int place, int count) {
        // The last part takes what is left over: 10 columns give size 2 and parts of 2, 2, 2 and
        // 4. With fewer than 3, everything falls into part 3.
        const int size = (count + 1) / 4;
        return size == 0 ? 3 : std::min(place / size, 3);
    };
    return numbers[part(row, rows)][part(column, columns)];
}

}  // namespace

// Works on the output of earlier calls. Calls must go from left to right, since a unit leaves row
// edges to the one on its right.
void deblock(Picture& picture, const BlockGrid& blocks, const PictureParameters& parameters, const Tile& tile,
             int unit, int row, int column) {
    if (parameters.deblocking == 0) return;
    for (int plane = 0; plane < 3; ++plane) {
        deblockPlane(picture, plane, blocks, parameters, tile, unit, row, column);
    }
}

void applyOffsets(Picture& picture, const PictureParameters& parameters, const FilterPlan& plan) {
    if (plan.unitColumns == 1) return;  // decoders never get to such units
    const int side = 8 * plan.unit;
    for (int number = 0; number < 3; ++number) {
        if (!parameters.offsets[number]) continue;
        Plane& plane = picture.planes[number];
        // Classes must come from samples without offsets, also those of units already done.
        const Plane before = plane;
        for (const Tile& tile : plan.tiles) {
            const Area all =
                areaOf(picture, number, 8 * tile.left, 8 * tile.top, 8 * tile.right, 8 * tile.bottom);
            for (int row = tile.top; row < tile.bottom; row += plan.unit) {
                for (int column = tile.left; column < tile.right; column += plan.unit) {
                    // Counts units across the picture, which relies on tiles starting at whole
                    // units.
                    const int index = row / plan.unit * plan.unitColumns + column / plan.unit;
                    const OffsetParameters& offsets = plan.offsets[number][index];
                    if (!offsets.on) continue;
                    // Four samples up and to the left, but whole at the edges of the tile.
                    Area region =
                        areaOf(picture, number, 8 * column, 8 * row, 8 * column + side, 8 * row + side);
                    // The four samples count in the plane's own size. A unit gives up on the right
                    // and below what its neighbours take on the left and above, so the regions
                    // meet without overlap.
                    if (column != tile.left) region.left -= 4;
                    if (row != tile.top) region.top -= 4;
                    if (column + plan.unit < tile.right) region.right -= 4;
                    if (row + plan.unit < tile.bottom) region.bottom -= 4;
                    offsetUnit(plane, before, offsets, region, all);
                }
            }
        }
    }
}

void applyLoopFilter(Picture& picture, const PictureParameters& parameters, const FilterPlan& plan) {
    const int side = 8 * plan.unit;
    const int columns = plan.unitColumns;
    const int rows = (picture.height() + side - 1) / side;
    for (int number = 0; number < 3; ++number) {
        if (!parameters.loopFilter[number]) continue;
        Plane& plane = picture.planes[number];
        // The taps must see unfiltered neighbours; otherwise the result would depend on the order
        // of the units.
        const Plane before = plane;
        for (int row = 0; row < rows; ++row) {
            for (int column = 0; column < columns; ++column) {
                if (!plan.loopFilter[number][row * columns + column]) continue;
                // Chroma has one set of taps per plane. Luma picks its set by region, and several
                // regions may share one.
                const Taps& taps =
                    number > 0
                        ? parameters.chromaTaps[number - 1]
                        : parameters.lumaTaps[parameters.setOfRegion[regionOf(column, row, columns, rows)]];
                const Area unit =
                    areaOf(picture, number, side * column, side * row, side * (column + 1), side * (row + 1));
                filterUnit(plane, before, taps, unit, column == 0, column == columns - 1, row == 0,
                           row == rows - 1);
            }
        }
    }
}

}  // namespace svac2test
