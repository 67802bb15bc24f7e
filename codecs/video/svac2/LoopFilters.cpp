/*
 * Runs the three in-loop filters on a decoded frame, one LCU at a time and in place. begin
 * prepares the tables and side buffers of a picture before the other calls. deblock smooths the
 * edges of blocks and transforms, addOffsets copies its result to deblocked_ and writes corrected
 * samples back, and adapt does the same through offset_ with a ten-tap filter. The two copies
 * exist because a filter must see neighbours as they were before it changed them. As an LCU leans
 * on copies made by those left of and above it, each stage relies on LCUs coming in raster order.
 */
#include "codecs/video/svac2/LoopFilters.h"

#include <algorithm>
#include <cstring>

#include "codecs/Lanes.h"

namespace codecs::svac2 {

// With a level of 0 the tables keep what an earlier picture left in them, so levels_ then says
// nothing about this picture. The side buffers are only sized here. Their contents are filled LCU
// by LCU in addOffsets and adapt.
void LoopFilters::begin(const PictureState& picture, bool /*isNew*/) {
    const PictureHeader& header = picture.header;
    if (header.deblocking.level != 0) setLevels(header);
    const auto reserve = [&](Planes& planes) {
        for (std::size_t i = 0; i < planes.size(); ++i) {
            const Plane& plane = picture.frame->plane(static_cast<int>(i));
            constexpr std::size_t kBehind = 32;  // sixteen samples are read at once
            planes[i].resize(static_cast<std::size_t>(plane.width) * plane.height + kBehind);
        }
    };
    if (header.hasAnySao()) reserve(deblocked_);
    if (header.hasAnyAlf()) reserve(offset_);
}

// ---- Deblocking ----

void LoopFilters::setLevels(const PictureHeader& header) {
    const DeblockingParameters& parameters = header.deblocking;
    const int sharpness = parameters.sharpness;
    // The limits depend on the sharpness alone, so the 64 entries are rebuilt only when it
    // changes, while levels_ is worked out for each picture that is deblocked.
    if (sharpness != sharpness_) {
        for (int level = 0; level < 64; ++level) {
            // Level 40 with sharpness 5 is shifted by 2 to 10, then capped at 9 - 5 = 4. Its edge
            // limit is 2 * 42 + 4 = 88 and its variance limit 40 >> 4 = 2.
            int inside = level >> ((sharpness > 0) + (sharpness > 4));
            if (sharpness > 0) inside = std::min(inside, 9 - sharpness);
            inside = std::max(inside, 1);
            constexpr std::uint64_t kEach = 0x0101010101010101;
            // Multiplying by kEach repeats a value in all eight bytes. The largest one, 2 * 65 +
            // 63 = 193 for level 63 and sharpness 0, still fits a byte, so nothing carries into
            // the next.
            limits_[static_cast<std::size_t>(level)] = {kEach * (2 * (level + 2) + inside), kEach * inside,
                                                        kEach * (level >> 4)};
        }
        sharpness_ = sharpness;
    }
    const auto limited = [](int level) { return static_cast<std::uint8_t>(std::clamp(level, 0, 63)); };
    // From level 32 on the deltas count double. The level of the picture decides this, even for a
    // segment that has its own.
    const int scale = 1 << (parameters.level >> 5);
    for (int segment = 0; segment < 8; ++segment) {
        auto& levels = levels_[static_cast<std::size_t>(segment)];
        int level = parameters.level;
        if (header.segmentation.has(segment, Segmentation::FilterLevel)) {
            const int value = header.segmentation.value(segment, Segmentation::FilterLevel);
            level = limited(header.segmentation.isAbsolute ? value : level + value);
        }
        for (std::size_t kind = 0; kind < 6; ++kind)
            for (std::size_t isNew = 0; isNew < 2; ++isNew) {
                // Kind 0 gets no mode delta. For level 40, a reference delta of 1 and a mode delta
                // of -2, the result is 40 + (1 - 2) * 2 = 38.
                int delta = 0;
                if (parameters.hasDeltas)
                    delta = parameters.referenceDeltas[kind] + (kind > 0 ? parameters.modeDeltas[isNew] : 0);
                levels[kind][isNew] = limited(level + delta * scale);
            }
    }
}

namespace {

enum EdgeKind : std::uint8_t { NoEdge, Narrow, Wide };

// What a transform makes of the edges in front of units of 8x8 samples, counted from the edge of the LCU.
constexpr EdgeKind kEdges[4][4] = {{Wide, Narrow, Narrow, Narrow},
                                   {Wide, Wide, Wide, Wide},
                                   {Wide, NoEdge, Wide, NoEdge},
                                   {Wide, NoEdge, NoEdge, NoEdge}};

// Eight samples long.
struct Edge {
    int at;  // the place behind it, from the beginning of the window on
    std::uint8_t level;
    std::uint64_t isWide;  // all bits or none
};

// A fixed list that is filled without branches and then read in pairs by smoothEdges.
class Edges {
public:
    void add(int at, std::uint8_t level, EdgeKind kind) {
        edges_[count_] = {at, level, kind == Wide ? ~std::uint64_t{0} : 0};
        // An entry is always written, but the count moves on only for a real edge, so the next
        // call overwrites a NoEdge entry.
        count_ += kind != NoEdge ? 1 : 0;
    }
    const Edge* begin() const { return edges_; }
    const Edge* end() const { return edges_ + count_; }

private:
    // A window has at most 16 rows of 17 units. The extra entry takes the write of a NoEdge that
    // comes after a full list.
    Edge edges_[16 * 17 + 1];
    std::size_t count_ = 0;
};

Samples loadSamples(const std::uint8_t* from) {
    Samples samples;
    std::memcpy(&samples, from, sizeof samples);
    return samples;
}

// The first value fills lanes 0 to 7 and the second lanes 8 to 15. smoothEdges relies on this when
// it stores the halves to their own edges.
Samples joined(std::uint64_t first, std::uint64_t second) {
    using Words __attribute__((vector_size(16))) = std::uint64_t;
    return reinterpret_cast<Samples>(Words{first, second});
}

struct PairLimits {
    Samples edge, inside, variance, isWide;
};

Samples largest(Samples a, Samples b) { return a > b ? a : b; }
template <typename... Others>
Samples largest(Samples a, Samples b, Others... others) {
    return largest(largest(a, b), others...);
}
// Taking the smaller from the larger keeps the unsigned difference from wrapping below 0.
Samples distance(Samples a, Samples b) { return largest(a, b) - (a > b ? b : a); }

// Sixteen lines across edges side by side: all their first samples, then all their second ones, and so on.
// False: all stay as they are.
bool smooth(Samples (&samples)[8], const PairLimits& limits) {
    // These are copies, so the wide filter further down still works from the unfiltered samples
    // after samples has been changed.
    const auto [p3, p2, p1, p0, q0, q1, q2, q3] = samples;
    const Samples step = distance(p0, q0), nearest = largest(distance(p1, p0), distance(q1, q0));
    const Samples others = largest(distance(p3, p2), distance(p2, p1), distance(q2, q1), distance(q3, q2));
    // A lane is all ones where the lines on both sides are calm and the step across the edge is
    // small enough to come from coding. A larger step is taken for picture content and kept.
    const auto isEven = (largest(nearest, others) <= limits.inside) &
                        (added(added(step, step), distance(p1, q1) >> 1) <= limits.edge);
    if (!isAny(reinterpret_cast<Lanes>(isEven))) return false;

    const auto isVaried = nearest > limits.variance;
    // Flipping the top bit maps 0..255 to -128..127, so that differences can be handled as signed
    // bytes. The same flip leads back.
    const auto centred = [](Samples values) { return reinterpret_cast<Changes>(values ^ 128); };
    const Changes slope = subtracted(centred(q0), centred(p0));
    // With p1 = p0 = 100 and q0 = q1 = 108 nothing is varied, so change is 3 * 8 = 24. Then down
    // and up are both 3 and outer is 2, which turns 100 100 108 108 into 102 103 105 106.
    Changes change = subtracted(centred(p1), centred(q1)) & isVaried;
    for (int i = 0; i < 3; ++i) change = added(change, slope);
    // A cleared lane needs no selection afterwards: for a change of 0, down, up and outer all
    // round to 0 and the samples keep their values.
    change &= isEven;
    const Changes down = added(change, Changes{} + 4) >> 3;
    const Changes up = added(change, Changes{} + 3) >> 3;
    // Only calm lanes have their outer samples moved. In varied ones p1 and q1 have already gone
    // into the change itself.
    const Changes outer = ((down + 1) >> 1) & ~isVaried;
    const auto set = [&](int at, Changes value) { samples[at] = reinterpret_cast<Samples>(value) ^ 128; };
    set(2, added(centred(p1), outer));
    set(3, added(centred(p0), up));
    set(4, subtracted(centred(q0), down));
    set(5, subtracted(centred(q1), outer));

    // The wide filter needs all four samples on each side to be within 1 of the one at the edge.
    // The step across the edge itself may be larger.
    const Samples fromEdge =
        largest(nearest, distance(p2, p0), distance(p3, p0), distance(q2, q0), distance(q3, q0));
    const auto isFlat = (fromEdge <= 1) & isEven & reinterpret_cast<Changes>(limits.isWide);
    if (!isAny(reinterpret_cast<Lanes>(isFlat))) return true;
    Lanes means[2][6];
    for (int half = 0; half < 2; ++half) {
        const auto wide = [half](Samples values) { return widened(values, half == 1); };
        const Lanes a = wide(p3), b = wide(p2), c = wide(p1), d = wide(p0), e = wide(q0), f = wide(q1),
                    g = wide(q2), h = wide(q3);
        Lanes(&mean)[6] = means[half];
        // Each sum has weights of 8 in total plus 4 for rounding, and the next one follows by
        // dropping two samples and adding two. It stays within 8 * 255 + 4 = 2044, hence the
        // 16-bit lanes. Four samples of 100 before four of 108 become 100 101 102 103 105 106 107
        // 108.
        mean[0] = 3 * a + 2 * b + c + d + e + 4;
        mean[1] = mean[0] - a - b + c + f;
        mean[2] = mean[1] - a - c + d + g;
        mean[3] = mean[2] - a - d + e + h;
        mean[4] = mean[3] - b - e + f + h;
        mean[5] = mean[4] - c - f + g + h;
    }
    // Lanes that aren't flat keep what the narrow filter gave them. The outermost samples, 0 and
    // 7, are never changed.
    for (int i = 0; i < 6; ++i)
        samples[i + 1] = isFlat ? narrowed(means[0][i] >> 3, means[1][i] >> 3) : samples[i + 1];
    return true;
}

// Rows of both become columns.
void transposeBoth(Samples (&rows)[8]) {
    transpose(rows);
    Samples columns[8];
    for (int i = 0; i < 4; ++i) {
        // After the shuffle each vector holds one column of the first edge in its low half and the
        // same column of the second in its high half. A second call turns columns back into rows.
        columns[2 * i] = __builtin_shufflevector(rows[i], rows[i + 4], 0, 1, 2, 3, 4, 5, 6, 7, 16, 17, 18, 19,
                                                 20, 21, 22, 23);
        columns[2 * i + 1] = __builtin_shufflevector(rows[i], rows[i + 4], 8, 9, 10, 11, 12, 13, 14, 15, 24,
                                                     25, 26, 27, 28, 29, 30, 31);
    }
    std::copy_n(columns, 8, rows);
}

// Edges that don't reach each other's samples, all of them upright or not.
void smoothEdges(std::uint8_t* window, std::ptrdiff_t stride, bool isUpright, const Edges& edges,
                 const std::array<EdgeLimits, 64>& limits) {
    // Four samples in front of the edge are read and four behind it. For an upright edge they lie
    // within a row, otherwise in successive rows.
    const std::ptrdiff_t toStart = -4 * (isUpright ? 1 : stride);
    for (const Edge* edge = edges.begin(); edge < edges.end(); edge += 2) {
        // The last one may be alone: it is its own neighbour.
        const Edge &one = edge[0], &other = edge + 1 < edges.end() ? edge[1] : one;
        const EdgeLimits &a = limits[one.level], &b = limits[other.level];
        const PairLimits pair{joined(a.edge, b.edge), joined(a.inside, b.inside),
                              joined(a.variance, b.variance), joined(one.isWide, other.isWide)};
        std::uint8_t *const first = window + one.at + toStart, *const second = window + other.at + toStart;
        Samples rows[8];
        for (int i = 0; i < 8; ++i) {
            std::uint64_t halves[2];
            std::memcpy(&halves[0], first + i * stride, 8);
            std::memcpy(&halves[1], second + i * stride, 8);
            rows[i] = joined(halves[0], halves[1]);
        }
        if (isUpright) transposeBoth(rows);
        // Nothing has changed for this pair, so transposing back and storing are saved.
        if (!smooth(rows, pair)) continue;
        if (isUpright) transposeBoth(rows);
        for (int i = 0; i < 8; ++i) {
            std::memcpy(first + i * stride, &rows[i], 8);
            std::memcpy(second + i * stride, reinterpret_cast<const std::uint8_t*>(&rows[i]) + 8, 8);
        }
    }
}

}  // namespace

// Both chroma planes share one list of edges, while luma needs its own because its shifts and
// transforms may differ.
void LoopFilters::deblock(const PictureState& picture, int lcuRow, int lcuColumn) {
    deblockPlanes(picture, 0, 0, lcuRow, lcuColumn);
    deblockPlanes(picture, 1, 2, lcuRow, lcuColumn);
}

// The level comes from the segment, the first reference and whether the mode is one of three. The
// last two results are masks: a unit whose position has one of their bits set lies inside the
// block and gets no edge there.
LoopFilters::BlockEdges LoopFilters::edgesOf(const ModeInfo& info, int shiftX, int shiftY) const {
    const bool isNew = info.mode == ModeNearest || info.mode == ModeNear || info.mode == ModeNew;
    // An inter block without residual has no transform edges inside. If it is 32 samples wide its
    // mask is 4 - 1 = 3, so only columns 0, 4, 8 and so on count. Other blocks get a mask of 0,
    // which leaves the choice to kEdges.
    const bool isPlain = info.isSkipped && info.isInter();
    TransformSize transform = info.transform;
    if (shiftX > 0)
        transform = info.hasParts()
                        ? Transform4x4
                        : std::min(transform, largestTransform(planeSize(info.size, shiftX, shiftY)));
    return {levels_[info.segment][static_cast<std::size_t>(std::max<int>(info.references[0], 0))][isNew],
            transform, isPlain ? widthIn8(info.size) - 1 : 0, isPlain ? heightIn8(info.size) - 1 : 0};
}

// Planes whose blocks are alike. A window begins one unit left of the LCU: what is above and below that unit
// waited for its right edge.
void LoopFilters::deblockPlanes(const PictureState& picture, int firstPlane, int lastPlane, int lcuRow,
                                int lcuColumn) {
    const int shiftX = picture.shiftX(firstPlane), shiftY = picture.shiftY(firstPlane);
    const int stepX = 1 << shiftX, stepY = 1 << shiftY, size = picture.lcuSize();
    const int firstRow = lcuRow * size, firstColumn = lcuColumn * size;
    const int rows = (std::min(size, picture.rows - firstRow) + stepY - 1) >> shiftY;
    const int columns = size / stepX + 1;
    const int stride = static_cast<int>(picture.frame->plane(firstPlane).stride);

    // Edges on the border of a tile are left out: the first row of units loses its upper edges,
    // and the LCU's first column its left ones. Otherwise x starts at 1, since the left edge of
    // unit 0 belonged to the window before.
    const int firstTop = picture.beginsTileRow[static_cast<std::size_t>(lcuRow)] ? 1 : 0;
    const int firstLeft = picture.beginsTileColumn[static_cast<std::size_t>(lcuColumn)] ? 2 : 1;
    // The last unit has its upper edge smoothed by the next window, if there is one.
    const bool hasNext = firstColumn + size + stepX - 1 < picture.columns;
    const int topEnd = hasNext ? columns - 1 : columns;

    Edges before, left, top;  // in this order; the first ones are those above the unit left of the LCU
    const ModeInfo* last = nullptr;
    BlockEdges block{};
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            const int row = y * stepY, column = (x - 1) * stepX;  // from the LCU on
            if (firstColumn + column >= picture.columns) break;
            const ModeInfo* const info = picture.modes.at(firstRow + row, firstColumn + column);
            if (!info) continue;
            // Neighbouring units often share their ModeInfo, so its edges are worked out again
            // only when the pointer changes.
            if (info != last) block = edgesOf(*info, shiftX, shiftY);
            last = info;
            // An edge takes its level from the block behind it, so a level of 0 drops the left and
            // upper edges of this unit but not those of the units after it.
            if (block.level == 0) continue;
            const int within = column < 0 ? size - stepX : column, at = 8 * (y * stride + x);
            if (x >= firstLeft && (within & block.columns) == 0)
                left.add(at, block.level, kEdges[block.transform][within >> shiftX & 3]);
            if (y >= firstTop && x < topEnd && (row & block.rows) == 0)
                (x == 0 ? before : top).add(at, block.level, kEdges[block.transform][y & 3]);
        }

    // Edges across and upright ones share samples where they cross, and each pass reads what the
    // one before it wrote. Changing the order of the three passes changes the picture.
    const auto smooth = platform::versionFor<smoothEdges>(picture.processor);
    for (int i = firstPlane; i <= lastPlane; ++i) {
        const Plane& plane = picture.frame->plane(i);
        std::uint8_t* const window = plane.at((firstColumn * 8 >> shiftX) - 8, firstRow * 8 >> shiftY);
        smooth(window, stride, false, before, limits_);
        smooth(window, stride, true, left, limits_);
        smooth(window, stride, false, top, limits_);
    }
}

// ---- Sample adaptive offset ----

namespace {

struct Rectangle {
    int left, top, right, bottom;  // the end isn't included
};

// In samples of the plane, cut off at its right and lower ends. With LCUs of 128 samples and a
// chroma shift of 1, LCU column 1 spans 64 to 128.
Rectangle lcuIn(const PictureState& picture, int plane, int lcuRow, int lcuColumn) {
    const int side = 8 * picture.lcuSize(), shiftX = picture.shiftX(plane), shiftY = picture.shiftY(plane);
    const Plane& samples = picture.frame->plane(plane);
    return {lcuColumn * side >> shiftX, lcuRow * side >> shiftY,
            std::min((lcuColumn + 1) * side >> shiftX, samples.width),
            std::min((lcuRow + 1) * side >> shiftY, samples.height)};
}

// The copy has rows of exactly from.width samples, whatever the stride of the plane. The right and
// lower ends are cut to the plane here, so callers may ask for more, but left and top must lie
// inside it.
void copy(const Plane& from, std::vector<std::uint8_t>& to, const Rectangle& part) {
    const int width = std::min(part.right, from.width) - part.left;
    for (int y = part.top; y < std::min(part.bottom, from.height) && width > 0; ++y)
        std::memcpy(&to[static_cast<std::size_t>(y) * from.width + part.left], from.at(part.left, y),
                    static_cast<std::size_t>(width));
}

// Samples that a filter has to change, and what they were before.
struct Area {
    const std::uint8_t* from;
    std::ptrdiff_t fromStride;
    std::uint8_t* to;
    std::ptrdiff_t toStride;
    int width, height;
};

// Sixteen samples at a time get what `offsetsAt` gives for their place.
template <typename OffsetsAt>
void addOffsetsTo(const Area& area, OffsetsAt offsetsAt) {
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; x += 16) {
            const std::uint8_t* const from = area.from + y * area.fromStride + x;
            std::uint8_t* const to = area.to + y * area.toStride + x;
            // The offsets are signed, so the samples are moved to the signed range first: 200
            // becomes 72, an offset of 5 makes it 77, and flipping back gives 205.
            const auto centred = reinterpret_cast<Changes>(loadSamples(from) ^ 128);
            const Samples samples = reinterpret_cast<Samples>(added(centred, offsetsAt(from))) ^ 128;
            // Reading beyond the area is harmless, but writing there would change samples that
            // belong to another LCU, so the last group stores only what is left of the width.
            if (area.width - x >= 16)
                std::memcpy(to, &samples, 16);
            else
                std::memcpy(to, &samples, static_cast<std::size_t>(area.width - x));
        }
}

using Offsets = std::array<std::int8_t, 32>;

void addBandOffsets(const Area& area, const Offsets& offsets) {
    struct {
        Samples number;
        Changes offset;
    } bands[32];
    int count = 0;  // four at most aren't 0
    for (std::size_t i = 0; i < offsets.size(); ++i)
        if (offsets[i] != 0)
            bands[count++] = {Samples{} + static_cast<std::uint8_t>(i), Changes{} + offsets[i]};
    addOffsetsTo(area, [&](const std::uint8_t* at) {
        // A band is eight values wide: a sample of 77 is in band 9 and gets offsets[9].
        const Samples number = loadSamples(at) >> 3;
        Changes sum{};
        // Band numbers are distinct, so at most one matches a sample and OR can stand in for a
        // sum.
        for (int i = 0; i < count; ++i) sum |= (number == bands[i].number) & bands[i].offset;
        return sum;
    });
}

// By how a sample differs from its two neighbours, `next` to both sides.
void addEdgeOffsets(const Area& area, std::ptrdiff_t next, const Offsets& offsets) {
    const Changes valley = Changes{} + offsets[0], inner = Changes{} + offsets[1],
                  outer = Changes{} + offsets[3], peak = Changes{} + offsets[4];
    addOffsetsTo(area, [&](const std::uint8_t* at) {
        const Samples sample = loadSamples(at), one = loadSamples(at - next), other = loadSamples(at + next);
        // A true comparison is -1. A sample of 10 between 12 and 12 gives -2, between 12 and 10 it
        // gives -1, and between 12 and 8 the two cancel to 0. No offset is added for 0, so
        // offsets[2] isn't used.
        const Changes height = (sample < one) - (sample > one) + (sample < other) - (sample > other);
        return ((height == -2) & valley) | ((height == -1) & inner) | ((height == 1) & outer) |
               ((height == 2) & peak);
    });
}

}  // namespace

void LoopFilters::addOffsets(const PictureState& picture, int lcuRow, int lcuColumn) {
    const auto row = static_cast<std::size_t>(lcuRow), column = static_cast<std::size_t>(lcuColumn);
    // These ask for neighbours in the same tile. The flags are read one place past the LCU, so
    // they need an entry behind the last row and column too.
    const bool hasLeft = !picture.beginsTileColumn[column], hasRight = !picture.beginsTileColumn[column + 1];
    const bool hasAbove = !picture.beginsTileRow[row], hasBelow = !picture.beginsTileRow[row + 1];
    const auto lcu = static_cast<std::size_t>(picture.lcuIndex(lcuRow, lcuColumn));
    for (std::size_t i = 0; i < 3; ++i) {
        if (!picture.header.hasSao[i]) continue;
        const Plane& plane = picture.frame->plane(static_cast<int>(i));
        Rectangle part = lcuIn(picture, static_cast<int>(i), lcuRow, lcuColumn);
        // The area moves up and left by four, except at tile borders, where deblock leaves the
        // edges out. An edge changes at most three samples on each side, so the one further sample
        // copied as a neighbour isn't changed by it either. With neighbours on all sides, luma
        // columns 128 to 256 become 124 to 252.
        constexpr int kDelay = 4;  // what deblocking of the next LCUs still changes
        if (hasLeft) part.left -= kDelay;
        if (hasAbove) part.top -= kDelay;
        if (hasRight) part.right -= kDelay;
        if (hasBelow) part.bottom -= kDelay;
        // With the neighbours that aren't changed yet. Those that are were copied before.
        copy(plane, deblocked_[i], {part.left, part.top, part.right + hasRight, part.bottom + hasBelow});
        const SaoParameters& sao = picture.sao[i][lcu];
        // The copy comes before this test because the LCUs to the right and below read their
        // neighbours from it even if this one stays as it is.
        if (!sao.isOn) continue;

        const bool isBands = sao.type == SaoParameters::Bands;
        // The step to one neighbour; the other lies the opposite way. For type 3 it is one row
        // down and one sample left, so the two are below left and above right.
        constexpr int kAcross[5] = {1, 0, 1, -1, 0}, kDown[5] = {0, 1, 1, 1, 0};
        const int across = kAcross[sao.type], down = kDown[sao.type];
        // Samples at the edge of a tile keep their value where they lack a neighbour.
        if (across != 0 && !hasLeft) ++part.left;
        if (across != 0 && !hasRight) --part.right;
        if (down != 0 && !hasAbove) ++part.top;
        if (down != 0 && !hasBelow) --part.bottom;
        const std::ptrdiff_t stride = plane.width;
        const Area area{deblocked_[i].data() + part.top * stride + part.left,
                        stride,
                        plane.at(part.left, part.top),
                        plane.stride,
                        part.right - part.left,
                        part.bottom - part.top};
        if (isBands)
            platform::versionFor<addBandOffsets>(picture.processor)(area, sao.offsets);
        else
            platform::versionFor<addEdgeOffsets>(picture.processor)(area, down * stride + across,
                                                                    sao.offsets);
    }
}

// ---- Adaptive loop filter ----

namespace {

// The picture is divided into 4x4 regions, which are counted so that neighbours follow each other.
int regionOf(const PictureState& picture, int lcuRow, int lcuColumn) {
    constexpr int kRegions[4][4] = {{0, 1, 4, 5}, {15, 2, 3, 6}, {14, 11, 10, 7}, {13, 12, 9, 8}};
    const auto part = [](int place, int count) {
        // The last region takes the remainder: ten LCUs give a size of 2 and the parts 0-1, 2-3,
        // 4-5 and 6-9. With fewer than three the size is 0, and all of them fall into part 3.
        const int size = (count + 1) / 4;
        return size == 0 ? 3 : std::min(place / size, 3);
    };
    return kRegions[part(lcuRow, picture.lcuRows)][part(lcuColumn, picture.lcuColumns)];
}

// A part of a plane with a border of samples that the filter may look at: the last one it may use goes on.
class Bordered {
public:
    static constexpr int kAcross = 4, kDown = 3;

    // Upwards and downwards the part's own first and last rows are repeated at once. To the sides
    // real samples are used as far as first and last, both included, and only then repeated.
    Bordered(const std::uint8_t* plane, std::ptrdiff_t stride, const Rectangle& part, int first, int last) {
        const int width = part.right - part.left, height = part.bottom - part.top;
        for (int y = -kDown; y < height + kDown; ++y) {
            const std::uint8_t* const row =
                plane + std::clamp(part.top + y, part.top, part.bottom - 1) * stride;
            std::int16_t* const to = samples_ + (y + kDown) * kStride;
            for (int x = 0; x < kAcross; ++x) {
                to[x] = row[std::max(part.left - kAcross + x, first)];
                to[kAcross + width + x] = row[std::min(part.right + x, last)];
            }
            std::copy_n(row + part.left, width, to + kAcross);
            // For a full width of 128 these zeros land on the beginning of the next row, which is
            // written afterwards. Rows must therefore be filled from top to bottom.
            std::fill_n(to + 2 * kAcross + width, kBehind, std::int16_t{0});
        }
    }
    const std::int16_t* row(int y) const { return samples_ + (y + kDown) * kStride + kAcross; }
    static constexpr std::ptrdiff_t kStride = 128 + 2 * kAcross;

private:
    static constexpr int kBehind = 8;  // as many are read at once
    // The height allows for four more rows than an LCU has, as adapt moves the upper end up by
    // four and leaves the lower one in place in the last LCU row.
    std::int16_t samples_[(128 + 4 + 2 * kDown) * kStride + kBehind];
};

// The filter is symmetric: nine coefficients each weigh a pair of opposite samples, and the tenth
// the sample itself.
void adaptTo(const Bordered& before, const AlfCoefficients& coefficients, std::uint8_t* to,
             std::ptrdiff_t stride, int width, int height) {
    constexpr std::ptrdiff_t s = Bordered::kStride;
    Lanes factors[5];
    for (int i = 0; i < 5; ++i)
        for (int lane = 0; lane < 8; ++lane)
            factors[i][lane] = coefficients[static_cast<std::size_t>(2 * i + lane % 2)];
    for (int y = 0; y < height; ++y, to += stride)
        for (int x = 0; x < width; x += 8) {
            const std::int16_t* const r = before.row(y) + x;
            const auto both = [r](std::ptrdiff_t way) { return loadLanes(r - way) + loadLanes(r + way); };
            const Lanes sums[10] = {both(3 * s), both(2 * s), both(s + 1), both(s), both(s - 1),
                                    both(3),     both(2),     both(1),     both(4), loadLanes(r)};
            // Coefficients count in 64ths, and 32 rounds. If only the last one is set, to 64, a
            // sample v gives (64 * v + 32) >> 6 = v.
            WideLanes first = WideLanes{} + 32, second = first;
            for (int i = 0; i < 5; ++i) {
                first += addPairs(firstInTurn(sums[2 * i], sums[2 * i + 1]), factors[i]);
                second += addPairs(secondInTurn(sums[2 * i], sums[2 * i + 1]), factors[i]);
            }
            const Lanes result = narrowed(first >> 6, second >> 6);
            const Samples samples = narrowed(result, result);
            if (width - x >= 8)
                std::memcpy(to + x, &samples, 8);
            else
                std::memcpy(to + x, &samples, static_cast<std::size_t>(width - x));
        }
}

}  // namespace

// Neighbours are those in the picture, not in the tile, so this filter looks across tile borders
// where the other two don't.
void LoopFilters::adapt(const PictureState& picture, int lcuRow, int lcuColumn) {
    const auto lcu = static_cast<std::size_t>(picture.lcuIndex(lcuRow, lcuColumn));
    const AlfParameters& alf = picture.header.alf;
    const bool hasLeft = lcuColumn > 0, hasRight = lcuColumn < picture.lcuColumns - 1;
    const bool hasAbove = lcuRow > 0, hasBelow = lcuRow < picture.lcuRows - 1;
    for (std::size_t i = 0; i < 3; ++i) {
        const Plane& plane = picture.frame->plane(static_cast<int>(i));
        Rectangle part = lcuIn(picture, static_cast<int>(i), lcuRow, lcuColumn);
        constexpr int kBeside = 4;
        // Copied even if the filter is off here, since LCUs to the right and below take their
        // borders from it. The four columns beyond the right end are fetched now, before the next
        // LCU changes them.
        copy(plane, offset_[i], {part.left, part.top, part.right + kBeside, part.bottom});
        if (!alf.isOn[i] || !picture.alf[i][lcu] || part.left >= part.right) continue;
        // The area moves up by four rows, which come from the copy made with the LCU above and
        // aren't read from the plane again. They get the coefficients and the switch of this LCU,
        // not of the one they lie in.
        if (hasAbove) part.top -= kBeside;
        if (hasBelow) part.bottom -= kBeside;
        if (part.top >= part.bottom) continue;

        const AlfCoefficients& c = i > 0 ? alf.chroma[i - 1]
                                         : alf.luma[alf.filterOfRegion[static_cast<std::size_t>(
                                               regionOf(picture, lcuRow, lcuColumn))]];
        // The last column the filter may use: up to four samples into the next LCU, but not beyond
        // the plane.
        const int last = std::min(hasRight ? part.right + kBeside : part.right, plane.width) - 1;
        const Bordered before(offset_[i].data(), plane.width, part, hasLeft ? part.left - kBeside : part.left,
                              last);
        platform::versionFor<adaptTo>(picture.processor)(before, c, plane.at(part.left, part.top),
                                                         plane.stride, part.right - part.left,
                                                         part.bottom - part.top);
    }
}

}  // namespace codecs::svac2
