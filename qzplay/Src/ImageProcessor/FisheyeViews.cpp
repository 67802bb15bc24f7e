/*
 * Turns a mode number into a list of views, divides the output among them and keeps their angles
 * within what the camera can see. A table gives the rows of each mode, and creating and placing
 * views both walk it in the same order, so a list has to be placed with the mode that it was made
 * for. New views have empty places; they are placed first and limited afterwards, since the height
 * of a wall panorama comes from its place. Angles are in 128ths of a degree throughout.
 */
#include "qzplay/Src/ImageProcessor/FisheyeViews.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace qzplay {
namespace {

// Rows from above: panoramas, then flat views.
struct Arrangement {
    int calibration;
    int panoramas;
    int rows;
    int columns;
};
// {12, 1, 2, 2}, for example, is a panorama above two rows of two flat views, five views in all.
constexpr Arrangement kArrangements[] = {
    {3, 1, 0, 0},  {4, 1, 0, 0},  {5, 2, 0, 0},  {7, 0, 2, 2},  {8, 0, 2, 2},  {9, 0, 1, 2},  {10, 1, 1, 3},
    {11, 1, 1, 3}, {12, 1, 2, 2}, {13, 0, 3, 3}, {14, 1, 2, 4}, {19, 0, 1, 1}, {21, 1, 1, 2},
};
constexpr Arrangement kAsRecorded{1, 0, 0, 0};
// Accepted as modes, but without an arrangement, so they get no views.
constexpr int kFirstInSpace = 26, kLastInSpace = 30;

constexpr int kFlatAngle = 80 * kDegree;
constexpr int kSmallestAngle = 10 * kDegree, kLargestAngle = 110 * kDegree;
// Below a camera on the ceiling a panorama would only show its own middle, pulled wide.
constexpr int kAroundAxis = 75 * kDegree;
constexpr int kOnWall = 150 * kDegree;

const Arrangement& arrangementOf(int calibration) {
    // An unknown mode gets the entry of mode 1. IsFisheyeMode notices that by comparing the
    // numbers.
    const auto* const found = std::ranges::find(kArrangements, calibration, &Arrangement::calibration);
    return found == std::end(kArrangements) ? kAsRecorded : *found;
}

// Of the horizon; the other way round for a camera on the floor.
int downward(int mount, int angle) {
    return mount == VEXO_MOUNT_FLOOR ? angle : mount == VEXO_MOUNT_CEILING ? -angle : 0;
}

}  // namespace

bool IsFisheyeMode(int mount, int calibration) {
    return mount >= VEXO_MOUNT_CEILING && mount <= VEXO_MOUNT_FLOOR &&
           (arrangementOf(calibration).calibration == calibration ||
            (calibration >= kFirstInSpace && calibration <= kLastInSpace));
}

std::vector<VEXO_FISHEYE_VIEW> FisheyeViews(int mount, int calibration) {
    const Arrangement& rows = arrangementOf(calibration);
    const bool isOnWall = mount == VEXO_MOUNT_WALL;
    std::vector<VEXO_FISHEYE_VIEW> views;
    // The panoramas share the whole round, or half of it on a wall. Two on a ceiling get 180
    // degrees each, with pans of -90 and 90. The maximum avoids dividing by 0 where there are
    // none.
    const int part = (isOnWall ? 180 : 360) * kDegree / std::max(rows.panoramas, 1);
    for (int i = 0; i < rows.panoramas; ++i)
        views.push_back({.panorama = 1,
                         .place = {},
                         .pan = part * (2 * i - rows.panoramas + 1) / 2,
                         .tilt = downward(mount, kAroundAxis / 2),
                         .angle = part});
    const int count = rows.rows * rows.columns;
    for (int i = 0; i < count; ++i) {
        const int column = i % rows.columns, row = i / rows.columns;
        VEXO_FISHEYE_VIEW view{.panorama = 0, .place = {}, .pan = 0, .tilt = 0, .angle = kFlatAngle};
        if (isOnWall) {
            // Spread evenly about the middle: two columns look to -35 and 35 degrees, and two rows
            // to 25 and -25.
            view.pan = 140 * kDegree * (2 * column - rows.columns + 1) / (2 * rows.columns);
            view.tilt = 50 * kDegree * (rows.rows - 1 - 2 * row) / 2;
        } else {
            // Evenly around the axis: four views get 0, 90, 180 and 270 degrees, the last of which
            // LimitView turns into -90.
            view.pan = 360 * kDegree * i / count;
            view.tilt = downward(mount, 45 * kDegree);
        }
        views.push_back(view);
    }
    return views;
}

void PlaceViews(int calibration, int width, int height, std::vector<VEXO_FISHEYE_VIEW>& views) {
    const Arrangement& arrangement = arrangementOf(calibration);
    const int rows = arrangement.panoramas + arrangement.rows;
    const auto at = [](int whole, int part, int parts) {
        // Neighbours compute their common edge alike, so no gap is left. Three rows of 1024 have
        // edges at 0, 340, 682 and 1024; the last is the whole size, without rounding.
        return part == parts ? whole : whole * part / parts & ~1;
    };
    auto view = views.begin();
    for (int row = 0; row < rows; ++row) {
        const int columns = row < arrangement.panoramas ? 1 : arrangement.columns;
        for (int column = 0; column < columns; ++column, ++view)
            view->place = {at(width, column, columns), at(height, row, rows), at(width, column + 1, columns),
                           at(height, row + 1, rows)};
    }
}

int PanoramaHeight(int mount, const VEXO_FISHEYE_VIEW& panorama) {
    if (mount != VEXO_MOUNT_WALL) return kAroundAxis;
    // At least 1, so that a panorama without a place doesn't divide by 0.
    const int width = std::max(panorama.place.right - panorama.place.left, 1);
    const std::int64_t height = panorama.place.bottom - panorama.place.top;
    // On a wall, degrees are as large upward as sideways: 180 degrees over 1280 by 512 pixels make
    // 72 in height.
    return static_cast<int>(std::min<std::int64_t>(panorama.angle * height / width, kOnWall));
}

void LimitView(int mount, VEXO_FISHEYE_VIEW& view) {
    constexpr int kRight = 90 * kDegree, kRound = 360 * kDegree;
    if (!view.panorama) view.angle = std::clamp(view.angle, kSmallestAngle, kLargestAngle);
    // Limits hold for the edges of a panorama but for the middle of a flat view. On a ceiling a
    // panorama is 75 degrees high, so its tilt stays between -52.5 and -37.5.
    const int half = view.panorama ? PanoramaHeight(mount, view) / 2 : 0;
    const int lowest = mount == VEXO_MOUNT_FLOOR ? 0 : -kRight;
    const int highest = mount == VEXO_MOUNT_CEILING ? 0 : kRight;
    view.tilt = std::clamp(view.tilt, lowest + half, highest - half);
    if (mount == VEXO_MOUNT_WALL) {
        // A wall panorama of 180 degrees leaves 0 here and can't be panned at all.
        const int sideways = kRight - (view.panorama ? view.angle / 2 : 0);
        view.pan = std::clamp(view.pan, -sideways, sideways);
    } else {
        // Brings the pan into -180 up to, but not including, 180 degrees. The remainder of a
        // negative number is negative, hence the added round: -190 becomes -10, 350 and then 170.
        view.pan = ((view.pan + kRound / 2) % kRound + kRound) % kRound - kRound / 2;
    }
}

}  // namespace qzplay
