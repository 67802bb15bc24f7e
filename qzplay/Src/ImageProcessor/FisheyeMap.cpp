/*
 * Follows each point of a view back through the lens to a place in the round source picture, and
 * fills the view with what is found there. Aim does the costly trigonometry, only for the corners
 * of 8 by 8 cells, and keeps the results. Draw spreads them over the cells in fixed point and
 * mixes neighbouring samples, for luma and chroma from the same corners. Draw relies on the place
 * and positions of the last Aim, so Aim has to come first, with the size of the same source.
 */
#include "qzplay/Src/ImageProcessor/FisheyeMap.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>

#include "qzplay/Src/ImageProcessor/FisheyeViews.h"

namespace qzplay {
namespace {

constexpr int kCell = 8;
constexpr int kOne = 4096;  // a pixel
constexpr int kFractionBits = 12;
constexpr double kPixel = 1.0 / kOne;

double radians(double angle) { return angle / kDegree * std::numbers::pi / 180; }

// A direction, as someone has it who stands there and looks to where pan is 0.
struct Direction {
    double right, up, forward;
};

// Tilts first, about the axis to the right, and then pans about the vertical one. The order
// matters: {0, 0, 1} tilted by 90 degrees becomes {0, 1, 0}, which a pan no longer changes.
Direction turned(const Direction& from, double pan, double tilt) {
    const double up = from.up * std::cos(tilt) + from.forward * std::sin(tilt);
    const double forward = from.forward * std::cos(tilt) - from.up * std::sin(tilt);
    return {from.right * std::cos(pan) + forward * std::sin(pan), up,
            forward * std::cos(pan) - from.right * std::sin(pan)};
}

// Where a point of a view, from 0 to 1 over its place, is to be seen.
class Sight {
public:
    // A flat view is a window at distance 1, so its width is twice the tangent of half its angle:
    // 90 degrees give 2. Its height follows from the shape of its place, which therefore must not
    // be empty. For a panorama both are angles.
    Sight(int mount, const VEXO_FISHEYE_VIEW& view)
        : isPanorama_(view.panorama != 0),
          pan_(radians(view.pan)),
          tilt_(radians(view.tilt)),
          width_(isPanorama_ ? radians(view.angle) : 2 * std::tan(radians(view.angle) / 2)),
          height_(isPanorama_ ? radians(PanoramaHeight(mount, view))
                              : width_ * (view.place.bottom - view.place.top) /
                                    (view.place.right - view.place.left)) {}
    // In a panorama equal steps across are equal angles; in a flat view they are equal steps on
    // the window, which keeps straight lines straight.
    Direction operator()(double x, double y) const {
        const double across = (x - 0.5) * width_, up = (0.5 - y) * height_;
        return isPanorama_ ? turned({0, 0, 1}, pan_ + across, tilt_ + up)
                           : turned({across, up, 1}, pan_, tilt_);
    }

private:
    const bool isPanorama_;
    const double pan_, tilt_, width_, height_;
};

// The circle that a lens draws.
struct Circle {
    double x, y, radius;
    // Measured between the middles of the outermost samples: 640 by 480 gives the middle 319.5,
    // 239.5 and the radius 239.5.
    Circle(int width, int height)
        : x((width - 1) / 2.0), y((height - 1) / 2.0), radius((std::min(width, height) - 1) / 2.0) {}
    bool Holds(double atX, double atY) const {
        return (atX - x) * (atX - x) + (atY - y) * (atY - y) <= radius * radius;
    }
};

// The camera looks down, forward or up; with the upper edge of its picture forward, up or backward.
struct Seen {
    double x, y, distance;  // from the middle of the circle, as part of its radius
};
// The distance from the middle grows evenly with the angle from the axis of the lens: 45 degrees
// give 0.5, and 90 degrees give 1, the edge of the circle.
Seen seen(int mount, const Direction& direction) {
    const double x = direction.right;
    double y = -direction.up, depth = direction.forward;
    if (mount == VEXO_MOUNT_CEILING) {
        y = -direction.forward;
        depth = -direction.up;
    } else if (mount == VEXO_MOUNT_FLOOR) {
        y = direction.forward;
        depth = direction.up;
    }
    const double side = std::hypot(x, y);
    // On the axis there is no side to divide by. Straight ahead is the middle; straight behind
    // gets 2, which lies outside the circle.
    if (side == 0) return {0, 0, depth > 0 ? 0.0 : 2.0};
    const double distance = std::atan2(side, depth) / (std::numbers::pi / 2);
    return {x / side * distance, y / side * distance, distance};
}

// The samples of a cell. Each step is taken for all of them before the next one: that way the compiler takes
// it for many at once.
template <int Side>
struct Samples {
    static constexpr int kCount = Side * Side;

    std::int32_t x[kCount], y[kCount];  // in the plane that they are taken from

    // Evenly between the corners of the cell, which are luma samples. Chroma has half as many samples, each
    // in the middle of four.
    static void Spread(int corner, int right, int below, int across, std::int32_t* __restrict to) {
        constexpr int kShare = kCell / Side;
        // The step is the same for chroma: its samples are two luma pixels apart, but its own unit
        // is twice as large too.
        const int toRight = (right - corner) / kCell, down = (below - corner) / kCell;
        // What the lower edge advances more than the upper one. Without it the fourth corner would
        // be missed, and neighbouring cells wouldn't meet.
        const int twist = (across - below - right + corner) / kCount;
        // The first chroma sample lies half a step in from the corner both ways, and its plane
        // counts from the middle of the first four luma samples. With a corner at 40960 (pixel 10)
        // and steps of 4096 and 0 this is (40960 - 2048 + 2048) / 2 = 20480, chroma sample 5.
        const int first = kShare == 1 ? corner : (corner - kOne / 2 + (toRight + down) / 2) / 2;
        std::int32_t step[Side];
        for (int i = 0; i < Side; ++i) {
            to[i] = first + toRight * i;
            step[i] = down + twist / kShare * i;
        }
        // Each row is the one above plus the step of its column, so the loop needs no
        // multiplication.
        for (int i = Side; i < kCount; ++i) to[i] = to[i - Side] + step[i % Side];
    }

    // Mixes each of its four neighbours. All that is in between fits into 16 bits.
    void Take(const std::uint8_t* plane, int stride, std::uint8_t* __restrict to) const {
        std::uint16_t upper[kCount], lower[kCount];  // the left one in the low byte
        for (int i = 0; i < kCount; ++i) {
            // Reads this sample, the next one and the two below them, so a position has to stay
            // one short of the last column and row.
            const std::uint8_t* const at =
                plane + std::ptrdiff_t{y[i] >> kFractionBits} * stride + (x[i] >> kFractionBits);
            std::memcpy(&upper[i], at, 2);
            std::memcpy(&lower[i], at + stride, 2);
        }
        // Weights have 7 bits. At most the first mix gives (255 * 128 + 32) >> 6 = 510, and the
        // second 510 * 128 + 128 = 65408, just within 16 bits.
        for (int i = 0; i < kCount; ++i) {
            const auto right = static_cast<std::uint16_t>(x[i] >> (kFractionBits - 7) & 127);
            const auto down = static_cast<std::uint16_t>(y[i] >> (kFractionBits - 7) & 127);
            const auto mix = [=](std::uint16_t pair) {
                return static_cast<std::uint16_t>(((pair & 255) * (128 - right) + (pair >> 8) * right + 32) >>
                                                  6);
            };
            to[i] = static_cast<std::uint8_t>(
                static_cast<std::uint16_t>(mix(upper[i]) * (128 - down) + mix(lower[i]) * down + 128) >> 8);
        }
    }
};
// The two bytes copied at once have the left sample in the low byte only in this byte order.
static_assert(std::endian::native == std::endian::little);

}  // namespace

void FisheyeMap::Aim(int mount, const VEXO_FISHEYE_VIEW& view, int sourceWidth, int sourceHeight) {
    const Aimed aim{mount, view, sourceWidth, sourceHeight};
    if (std::memcmp(&aim, &aimed_, sizeof aim) == 0) return;
    aimed_ = aim;
    const int width = view.place.right - view.place.left, height = view.place.bottom - view.place.top;
    // One position more than cells, as each cell needs its right corners too: 100 pixels make 13
    // cells and 14 positions.
    columns_ = (width + kCell - 1) / kCell + 1;
    const int rows = (height + kCell - 1) / kCell + 1;
    positions_.resize(static_cast<std::size_t>(columns_ * rows));
    isWithin_.resize(positions_.size());
    const Sight sight(mount, view);
    const Circle circle(sourceWidth, sourceHeight);
    // Two luma pixels short of the edge, because cells with all corners within are neither tested
    // nor clamped, while sampling still reads the next column and row.
    const double well = 1 - 2 / circle.radius;
    std::size_t i = 0;
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < columns_; ++column, ++i) {
            // The half aims at the middle of a pixel. The last corners may lie beyond the view,
            // where the same formula simply goes on.
            const Seen at = seen(mount, sight((column * kCell + 0.5) / width, (row * kCell + 0.5) / height));
            positions_[i] = {static_cast<std::int32_t>((circle.x + at.x * circle.radius) * kOne),
                             static_cast<std::int32_t>((circle.y + at.y * circle.radius) * kOne)};
            isWithin_[i] = at.distance < well;
        }
    }
}

template <int Share>
void FisheyeMap::DrawPlanes(const VideoDecodeOutput& source, VideoDecodeOutput& target) const {
    // Share 1 draws plane 0 in cells of 8, Share 2 draws planes 1 and 2 in cells of 4. Either way
    // a cell covers the same part of the view and uses the same four positions.
    constexpr int kFirst = Share - 1, kPlanes = Share, kSide = kCell / Share;
    const VEXO_RECT& place = aimed_.view.place;
    const int left = place.left / Share, top = place.top / Share;
    const int width = place.right / Share - left, height = place.bottom / Share - top;
    // The last place from which a right and a lower neighbour can still be read.
    const int mostX = (source.widths[kFirst] - 2) * kOne, mostY = (source.heights[kFirst] - 2) * kOne;
    const Circle circle(source.widths[kFirst], source.heights[kFirst]);
    const std::uint8_t black = Share == 2 ? 128 : source.fullRange ? 0 : 16;

    Samples<kSide> samples;
    std::uint8_t taken[kSide * kSide];
    for (int y = 0; y < height; y += kSide) {
        const std::ptrdiff_t row = std::ptrdiff_t{y / kSide} * columns_;
        for (int x = 0; x < width; x += kSide) {
            const Position* const upper = &positions_[static_cast<std::size_t>(row + x / kSide)];
            const Position* const lower = upper + columns_;
            Samples<kSide>::Spread(upper[0].x, upper[1].x, lower[0].x, lower[1].x, samples.x);
            Samples<kSide>::Spread(upper[0].y, upper[1].y, lower[0].y, lower[1].y, samples.y);
            // A circle holds all that lies between four of its points.
            const std::uint8_t* const within = &isWithin_[static_cast<std::size_t>(row + x / kSide)];
            const bool isWithin = within[0] && within[1] && within[columns_] && within[columns_ + 1];
            bool isSeen[kSide * kSide];
            if (!isWithin) {
                for (int i = 0; i < kSide * kSide; ++i) {
                    // Has to be tested before clamping, which moves outside positions into the
                    // picture.
                    isSeen[i] = circle.Holds(samples.x[i] * kPixel, samples.y[i] * kPixel);
                    samples.x[i] = std::clamp(samples.x[i], 0, mostX);
                    samples.y[i] = std::clamp(samples.y[i], 0, mostY);
                }
            }
            // Cells at the right and lower edges may stick out. They are sampled whole, but only
            // the part inside is written, so that neighbouring views stay intact.
            const int columns = std::min(kSide, width - x), rows = std::min(kSide, height - y);
            for (int plane = kFirst; plane < kFirst + kPlanes; ++plane) {
                samples.Take(source.planes[plane], source.strides[plane], taken);
                if (!isWithin)
                    for (int i = 0; i < kSide * kSide; ++i) taken[i] = isSeen[i] ? taken[i] : black;
                const std::ptrdiff_t stride = target.strides[plane];
                std::uint8_t* to = target.planes[plane] + stride * (top + y) + left + x;
                for (int line = 0; line < rows; ++line, to += stride) {
                    if (columns == kSide)
                        std::memcpy(to, taken + line * kSide, kSide);
                    else
                        std::memcpy(to, taken + line * kSide, static_cast<std::size_t>(columns));
                }
            }
        }
    }
}

void FisheyeMap::Draw(const VideoDecodeOutput& source, VideoDecodeOutput& target) const {
    DrawPlanes<1>(source, target);
    DrawPlanes<2>(source, target);
}

}  // namespace qzplay
