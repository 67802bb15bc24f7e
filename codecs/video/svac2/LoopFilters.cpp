#include "codecs/video/svac2/LoopFilters.h"

#include <algorithm>
#include <cstring>

#include "codecs/processor/Lanes.h"

namespace codecs::svac2 {

void LoopFilters::begin(const PictureState& picture, bool /*isNew*/) {
    const PictureHeader& header = picture.header;
    if (header.deblocking.level != 0) setLevels(header);
    const auto reserve = [&](Planes& planes) {
        for (std::size_t i = 0; i < planes.size(); ++i) {
            const Plane& plane = picture.frame->plane(static_cast<int>(i));
            planes[i].resize(static_cast<std::size_t>(plane.width) * plane.height);
        }
    };
    if (header.hasAnySao()) reserve(deblocked_);
    if (header.hasAnyAlf()) reserve(offset_);
}

// ---- Deblocking ----

void LoopFilters::setLevels(const PictureHeader& header) {
    const DeblockingParameters& parameters = header.deblocking;
    const int sharpness = parameters.sharpness;
    if (sharpness != sharpness_) {
        for (int level = 0; level < 64; ++level) {
            int inside = level >> ((sharpness > 0) + (sharpness > 4));
            if (sharpness > 0) inside = std::min(inside, 9 - sharpness);
            inside = std::max(inside, 1);
            limits_[static_cast<std::size_t>(level)] = {static_cast<std::uint8_t>(2 * (level + 2) + inside),
                                                        static_cast<std::uint8_t>(inside),
                                                        static_cast<std::uint8_t>(level >> 4)};
        }
        sharpness_ = sharpness;
    }
    const auto limited = [](int level) { return static_cast<std::uint8_t>(std::clamp(level, 0, 63)); };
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
                int delta = 0;
                if (parameters.hasDeltas)
                    delta = parameters.referenceDeltas[kind] + (kind > 0 ? parameters.modeDeltas[isNew] : 0);
                levels[kind][isNew] = limited(level + delta * scale);
            }
    }
}

namespace {

enum EdgeKind : std::uint8_t { NoEdge, Narrow, Wide };

// Of a unit of 8x8 samples.
struct Unit {
    std::uint8_t level = 0;
    EdgeKind left = NoEdge, top = NoEdge;
};

// What a transform of that size makes of the edge in front of a unit, which counts from the edge of the LCU.
EdgeKind edgeOf(int transform, int place) {
    switch (transform) {
        case Transform4x4:
            return place % 4 == 0 ? Wide : Narrow;
        case Transform8x8:
            return Wide;
        case Transform16x16:
            return place % 2 == 0 ? Wide : NoEdge;
        default:
            return place % 4 == 0 ? Wide : NoEdge;
    }
}

Lanes kept(Lanes value) { return clampLanes(value, allLanes(-128), allLanes(127)); }

// Eight lines across an edge side by side: all their first samples, then all their second ones, and so on.
// False: all stay as they are.
bool smooth(Lanes (&samples)[8], int edge, int inside, int variance, bool isWide) {
    const auto [p3, p2, p1, p0, q0, q1, q2, q3] = samples;
    const auto areNear = [](Lanes a, Lanes b, int limit) { return distance(a, b) <= allLanes(limit); };
    const Lanes isEven = areNear(p3, p2, inside) & areNear(p2, p1, inside) & areNear(p1, p0, inside) &
                         areNear(q1, q0, inside) & areNear(q2, q1, inside) & areNear(q3, q2, inside) &
                         (2 * distance(p0, q0) + distance(p1, q1) / 2 <= allLanes(edge));
    if (!isAny(isEven)) return false;

    const Lanes isVaried = ~(areNear(p1, p0, variance) & areNear(q1, q0, variance));
    const Lanes change = kept((kept(p1 - q1) & isVaried) + 3 * (q0 - p0)) & isEven;
    const Lanes down = kept(change + 4) >> 3, up = kept(change + 3) >> 3;
    const Lanes outer = ((down + 1) >> 1) & ~isVaried;
    samples[2] = kept(p1 - 128 + outer) + 128;
    samples[3] = kept(p0 - 128 + up) + 128;
    samples[4] = kept(q0 - 128 - down) + 128;
    samples[5] = kept(q1 - 128 - outer) + 128;
    if (!isWide) return true;

    const Lanes isFlat = isEven & areNear(p1, p0, 1) & areNear(p2, p0, 1) & areNear(p3, p0, 1) &
                         areNear(q1, q0, 1) & areNear(q2, q0, 1) & areNear(q3, q0, 1);
    if (!isAny(isFlat)) return true;
    const auto set = [&](int at, Lanes sum) { samples[at] = isFlat ? (sum + 4) >> 3 : samples[at]; };
    set(1, 3 * p3 + 2 * p2 + p1 + p0 + q0);
    set(2, 2 * p3 + p2 + 2 * p1 + p0 + q0 + q1);
    set(3, p3 + p2 + p1 + 2 * p0 + q0 + q1 + q2);
    set(4, p2 + p1 + p0 + 2 * q0 + q1 + q2 + q3);
    set(5, p1 + p0 + q0 + 2 * q1 + q2 + 2 * q3);
    set(6, p0 + q0 + q1 + 2 * q2 + 3 * q3);
    return true;
}

// An edge eight samples long, upright or not: `at` is four samples in front of it.
void smoothEdge(std::uint8_t* at, std::ptrdiff_t stride, bool isUpright, const EdgeLimits& limits,
                bool isWide) {
    Lanes rows[8];
    for (int i = 0; i < 8; ++i) rows[i] = loadLanes(at + i * stride);
    if (isUpright) transpose(rows);
    if (!smooth(rows, limits.edge, limits.inside, limits.variance, isWide)) return;
    if (isUpright) transpose(rows);
    for (int i = 0; i < 8; ++i) storeLanes(rows[i], at + i * stride);
}

}  // namespace

void LoopFilters::deblock(const PictureState& picture, int lcuRow, int lcuColumn) {
    for (int plane = 0; plane < 3; ++plane) deblockPlane(picture, plane, lcuRow, lcuColumn);
}

// A window begins one unit left of the LCU: what is above and below that unit waited for its right edge.
void LoopFilters::deblockPlane(const PictureState& picture, int plane, int lcuRow, int lcuColumn) {
    const int shiftX = picture.shiftX(plane), shiftY = picture.shiftY(plane);
    const int stepX = 1 << shiftX, stepY = 1 << shiftY, size = picture.lcuSize();
    const int firstRow = lcuRow * size, firstColumn = lcuColumn * size;
    const int rows = (std::min(size, picture.rows - firstRow) + stepY - 1) >> shiftY;
    const int columns = size / stepX + 1;
    Unit units[16][17];

    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            Unit& unit = units[y][x];
            const int row = y * stepY, column = (x - 1) * stepX;  // from the LCU on
            if (firstColumn + column >= picture.columns) continue;
            const ModeInfo* const info = picture.modes.at(firstRow + row, firstColumn + column);
            if (!info) continue;
            const bool isNew = info->mode == ModeNearest || info->mode == ModeNear || info->mode == ModeNew;
            unit.level = levels_[info->segment]
                                [static_cast<std::size_t>(std::max<int>(info->references[0], 0))][isNew];
            if (unit.level == 0) continue;
            int transform = info->transform;
            if (plane > 0)
                transform =
                    info->hasParts()
                        ? int{Transform4x4}
                        : std::min<int>(transform, largestTransform(planeSize(info->size, shiftX, shiftY)));
            const int within = column < 0 ? size - stepX : column;
            const bool isPlain = info->isSkipped && info->isInter();
            const bool isLeftEdge = widthIn4(info->size) == 1 || (within & (widthIn8(info->size) - 1)) == 0;
            const bool isTopEdge = heightIn4(info->size) == 1 || (row & (heightIn8(info->size) - 1)) == 0;
            if (!isPlain || isLeftEdge) unit.left = edgeOf(transform, within >> shiftX);
            if (!isPlain || isTopEdge) unit.top = edgeOf(transform, y);
        }

    const Plane& samples = picture.frame->plane(plane);
    std::uint8_t* const origin = samples.at((firstColumn * 8 >> shiftX) - 8, firstRow * 8 >> shiftY);
    const auto smooth = versionFor<smoothEdge>(picture.processor);
    // The left or the upper edge of a unit.
    const auto filter = [&](int y, int x, EdgeKind kind, bool isLeft) {
        if (kind == NoEdge) return;
        std::uint8_t* const at = origin + 8 * (y * samples.stride + x) - 4 * (isLeft ? 1 : samples.stride);
        smooth(at, samples.stride, isLeft, limits_[units[y][x].level], kind == Wide);
    };
    const int firstTop = picture.beginsTileRow[static_cast<std::size_t>(lcuRow)] ? 1 : 0;
    const int firstLeft = picture.beginsTileColumn[static_cast<std::size_t>(lcuColumn)] ? 2 : 1;
    // The last unit has its upper edge smoothed by the next window, if there is one.
    const bool hasNext = firstColumn + size + stepX - 1 < picture.columns;
    const int topEnd = hasNext ? columns - 1 : columns;
    for (int y = firstTop; y < rows; ++y) filter(y, 0, units[y][0].top, false);
    for (int y = 0; y < rows; ++y)
        for (int x = firstLeft; x < columns; ++x) filter(y, x, units[y][x].left, true);
    for (int y = firstTop; y < rows; ++y)
        for (int x = 1; x < topEnd; ++x) filter(y, x, units[y][x].top, false);
}

// ---- Sample adaptive offset ----

namespace {

struct Rectangle {
    int left, top, right, bottom;  // the end isn't included
};

Rectangle lcuIn(const PictureState& picture, int plane, int lcuRow, int lcuColumn) {
    const int side = 8 * picture.lcuSize(), shiftX = picture.shiftX(plane), shiftY = picture.shiftY(plane);
    const Plane& samples = picture.frame->plane(plane);
    return {lcuColumn * side >> shiftX, lcuRow * side >> shiftY,
            std::min((lcuColumn + 1) * side >> shiftX, samples.width),
            std::min((lcuRow + 1) * side >> shiftY, samples.height)};
}

void copy(const Plane& from, std::vector<std::uint8_t>& to, const Rectangle& part) {
    const int width = std::min(part.right, from.width) - part.left;
    for (int y = part.top; y < std::min(part.bottom, from.height) && width > 0; ++y)
        std::memcpy(&to[static_cast<std::size_t>(y) * from.width + part.left], from.at(part.left, y),
                    static_cast<std::size_t>(width));
}

int signOf(int value) { return (value > 0) - (value < 0); }

}  // namespace

void LoopFilters::addOffsets(const PictureState& picture, int lcuRow, int lcuColumn) {
    const auto row = static_cast<std::size_t>(lcuRow), column = static_cast<std::size_t>(lcuColumn);
    const bool hasLeft = !picture.beginsTileColumn[column], hasRight = !picture.beginsTileColumn[column + 1];
    const bool hasAbove = !picture.beginsTileRow[row], hasBelow = !picture.beginsTileRow[row + 1];
    const auto lcu = static_cast<std::size_t>(picture.lcuIndex(lcuRow, lcuColumn));
    for (std::size_t i = 0; i < 3; ++i) {
        if (!picture.header.hasSao[i]) continue;
        const Plane& plane = picture.frame->plane(static_cast<int>(i));
        Rectangle part = lcuIn(picture, static_cast<int>(i), lcuRow, lcuColumn);
        constexpr int kDelay = 4;  // what deblocking of the next LCUs still changes
        if (hasLeft) part.left -= kDelay;
        if (hasAbove) part.top -= kDelay;
        if (hasRight) part.right -= kDelay;
        if (hasBelow) part.bottom -= kDelay;
        // With the neighbours that aren't changed yet. Those that are were copied before.
        copy(plane, deblocked_[i], {part.left, part.top, part.right + hasRight, part.bottom + hasBelow});
        const SaoParameters& sao = picture.sao[i][lcu];
        if (!sao.isOn) continue;

        const std::ptrdiff_t stride = plane.width;
        const std::uint8_t* const before = deblocked_[i].data();
        if (sao.type == SaoParameters::Bands) {
            for (int y = part.top; y < part.bottom; ++y)
                for (int x = part.left; x < part.right; ++x) {
                    const int sample = before[y * stride + x];
                    *plane.at(x, y) = static_cast<std::uint8_t>(
                        std::clamp(sample + sao.offsets[static_cast<std::size_t>(sample >> 3)], 0, 255));
                }
            continue;
        }
        constexpr int kAcross[4] = {1, 0, 1, -1}, kDown[4] = {0, 1, 1, 1};
        const int across = kAcross[sao.type], down = kDown[sao.type];
        // Samples at the edge of a tile keep their value where they lack a neighbour.
        const int top = part.top + (down && !hasAbove), bottom = part.bottom - (down && !hasBelow);
        const int left = part.left + (across && !hasLeft), right = part.right - (across && !hasRight);
        const std::ptrdiff_t next = down * stride + across;
        for (int y = top; y < bottom; ++y) {
            const std::uint8_t* __restrict from = before + y * stride;
            std::uint8_t* __restrict to = plane.at(0, y);
            for (int x = left; x < right; ++x) {
                const int sample = from[x];
                const int kind = 2 + signOf(sample - from[x - next]) + signOf(sample - from[x + next]);
                to[x] = static_cast<std::uint8_t>(
                    std::clamp(sample + sao.offsets[static_cast<std::size_t>(kind)], 0, 255));
            }
        }
    }
}

// ---- Adaptive loop filter ----

namespace {

// The picture is divided into 4x4 regions, which are counted so that neighbours follow each other.
int regionOf(const PictureState& picture, int lcuRow, int lcuColumn) {
    constexpr int kRegions[4][4] = {{0, 1, 4, 5}, {15, 2, 3, 6}, {14, 11, 10, 7}, {13, 12, 9, 8}};
    const auto part = [](int place, int count) {
        const int size = (count + 1) / 4;
        return size == 0 ? 3 : std::min(place / size, 3);
    };
    return kRegions[part(lcuRow, picture.lcuRows)][part(lcuColumn, picture.lcuColumns)];
}

// A part of a plane with a border of samples that the filter may look at: the last one it may use goes on.
class Bordered {
public:
    static constexpr int kAcross = 4, kDown = 3;

    Bordered(const std::uint8_t* plane, std::ptrdiff_t stride, const Rectangle& part, int first, int last) {
        const int width = part.right - part.left, height = part.bottom - part.top;
        for (int y = -kDown; y < height + kDown; ++y) {
            const std::uint8_t* const row =
                plane + std::clamp(part.top + y, part.top, part.bottom - 1) * stride;
            std::uint8_t* const to = samples_ + (y + kDown) * kStride;
            for (int x = 0; x < kAcross; ++x) {
                to[x] = row[std::max(part.left - kAcross + x, first)];
                to[kAcross + width + x] = row[std::min(part.right + x, last)];
            }
            std::memcpy(to + kAcross, row + part.left, static_cast<std::size_t>(width));
        }
    }
    const std::uint8_t* row(int y) const { return samples_ + (y + kDown) * kStride + kAcross; }
    static constexpr std::ptrdiff_t kStride = 128 + 2 * kAcross;

private:
    std::uint8_t samples_[(128 + 4 + 2 * kDown) * kStride];
};

}  // namespace

void LoopFilters::adapt(const PictureState& picture, int lcuRow, int lcuColumn) {
    const auto lcu = static_cast<std::size_t>(picture.lcuIndex(lcuRow, lcuColumn));
    const AlfParameters& alf = picture.header.alf;
    const bool hasLeft = lcuColumn > 0, hasRight = lcuColumn < picture.lcuColumns - 1;
    const bool hasAbove = lcuRow > 0, hasBelow = lcuRow < picture.lcuRows - 1;
    for (std::size_t i = 0; i < 3; ++i) {
        const Plane& plane = picture.frame->plane(static_cast<int>(i));
        Rectangle part = lcuIn(picture, static_cast<int>(i), lcuRow, lcuColumn);
        constexpr int kBeside = 4;
        copy(plane, offset_[i], {part.left, part.top, part.right + kBeside, part.bottom});
        if (!alf.isOn[i] || !picture.alf[i][lcu] || part.left >= part.right) continue;
        if (hasAbove) part.top -= kBeside;
        if (hasBelow) part.bottom -= kBeside;
        if (part.top >= part.bottom) continue;

        const AlfCoefficients& c = i > 0 ? alf.chroma[i - 1]
                                         : alf.luma[alf.filterOfRegion[static_cast<std::size_t>(
                                               regionOf(picture, lcuRow, lcuColumn))]];
        const int last = std::min(hasRight ? part.right + kBeside : part.right, plane.width) - 1;
        const Bordered before(offset_[i].data(), plane.width, part, hasLeft ? part.left - kBeside : part.left,
                              last);
        constexpr std::ptrdiff_t s = Bordered::kStride;
        for (int y = 0; y < part.bottom - part.top; ++y) {
            const std::uint8_t* __restrict r = before.row(y);
            std::uint8_t* __restrict to = plane.at(part.left, part.top + y);
            for (int x = 0; x < part.right - part.left; ++x, ++r) {
                const int sum = c[0] * (r[-3 * s] + r[3 * s]) + c[1] * (r[-2 * s] + r[2 * s]) +
                                c[2] * (r[-s - 1] + r[s + 1]) + c[3] * (r[-s] + r[s]) +
                                c[4] * (r[-s + 1] + r[s - 1]) + c[5] * (r[-3] + r[3]) +
                                c[6] * (r[-2] + r[2]) + c[7] * (r[-1] + r[1]) + c[8] * (r[-4] + r[4]) +
                                c[9] * r[0];
                to[x] = static_cast<std::uint8_t>(std::clamp((sum + 32) >> 6, 0, 255));
            }
        }
    }
}

}  // namespace codecs::svac2
