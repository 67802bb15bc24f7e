/*
 * Translates one mouse event over a fisheye picture into a command with its target and amounts.
 * BuildEptzParam takes the wheel first and then sorts drags by region: kinds that the calibration
 * doesn't allow go to MoveOther, a picture without a chosen view to SteerWhole, a single view to
 * MoveRegion. The trails keep the last point of a drag between events, so a handler has to follow
 * its trail exactly once for each event that it uses.
 */
#include "desktop/playback/FisheyeDrag.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

namespace {

using Param = FISHEYE_EPTZPARAM;

constexpr int kWallMount = 2;
constexpr int kWindow = 8191;
// A degree has 128 steps: 11520 for a right angle, 46080 for the circle.
constexpr int kRightAngle = 90 * 128, kFullCircle = 360 * 128;
constexpr int kMovePause = 40;  // ms

// A window can have no size yet.
int share(std::int64_t distance, int whole, int length) {
    // The distance comes in 64 bits so that the product can't overflow. Dragging 100 of 400 pixels
    // with kRightAngle gives 100 * 11520 / 400 = 2880.
    return length > 0 ? static_cast<int>(distance * whole / length) : 0;
}
int widthOf(const FISHEYE_EPTZ_INFO& gesture) { return gesture.right - gesture.left; }
int heightOf(const FISHEYE_EPTZ_INFO& gesture) { return gesture.bottom - gesture.top; }

// Clockwise from straight up.
float bearing(int right, int up) {
    // With the arguments in this order, up is zero and right a quarter turn. The left half comes
    // out negative: straight left is -90 degrees and becomes 270.
    const float angle = std::atan2(static_cast<float>(right), static_cast<float>(up));
    return angle < 0 ? angle + 2 * std::numbers::pi_v<float> : angle;
}

}  // namespace

CFisheyeDrag::Point CFisheyeDrag::Trail::Follow(const FISHEYE_EPTZ_INFO& gesture) {
    const Point pressed{gesture.pressX, gesture.pressY};
    // A new press point starts a new drag. Pressed at x 10 and moved to 15, then 22, the trail
    // returns 10 and then 15, so the second event counts 7.
    const Point before = pressed == press ? last : pressed;
    press = pressed;
    last = {gesture.currentX, gesture.currentY};
    return before;
}

bool CFisheyeDrag::IsRegionAllowed(int regionKind, int calibration) {
    // Kind -1 is steered by its subRegion alone, whatever the calibration; BuildEptzParam takes
    // the target from there.
    if (regionKind == -1) return true;
    switch (calibration) {
        case 4:
            return regionKind == 1;
        case 5:
            return regionKind == 0 || regionKind == 1;
        case 12:
            return regionKind == 6;
        case 13:
        case 14:
            return regionKind == 4;
        case 19:
        case 21:
            return false;
        default:
            return regionKind == 0;
    }
}

void CFisheyeDrag::Tilt(Trail& trail, const FISHEYE_EPTZ_INFO& gesture, Param& param) {
    const int distance = gesture.currentY - trail.Follow(gesture).y;
    param.command = distance <= 0 ? Param::TILT_UP : Param::TILT_DOWN;
    param.value = share(std::abs(distance), kRightAngle, heightOf(gesture));
}

void CFisheyeDrag::Rotate(Trail& trail, const FISHEYE_EPTZ_INFO& gesture, Param& param) {
    constexpr float kCircle = 2 * std::numbers::pi_v<float>;
    const Point before = trail.Follow(gesture);
    const float from = bearing(before.x - gesture.centreX, gesture.centreY - before.y);
    const float to = bearing(gesture.currentX - gesture.centreX, gesture.centreY - gesture.currentY);
    float turned = to - from;
    // From 350 to 10 degrees the difference is -340; with a full circle added it is the 20 that
    // the mouse really turned, about 2560 steps.
    if (to <= kCircle / 4 && from >= kCircle * 3 / 4) turned += kCircle;  // across straight up
    if (from <= kCircle / 4 && to >= kCircle * 3 / 4) turned -= kCircle;
    param.command = Param::ROTATE;
    param.value = static_cast<int>(turned * kFullCircle / kCircle);
}

void CFisheyeDrag::SteerWhole(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount, Param& param) {
    param.target = gesture.regionKind;
    switch (calibration) {
        case 3:
        case 8:
        case 11:
        case 14:
            return Tilt(tilt_, gesture, param);
        case 4:
        case 5:
        case 12: {
            const int distance = gesture.currentX - pan_.Follow(gesture).x;
            param.command = distance < 0 ? Param::PAN_LEFT : Param::PAN_RIGHT;
            param.value = share(std::abs(distance), kFullCircle, heightOf(gesture));
            return;
        }
        case 7:
        case 9:
        case 10:
        case 13:
        case 19:
            return Rotate(rotation_, gesture, param);
        case 21:
            return mount == kWallMount ? Tilt(mixedTilt_, gesture, param)
                                       : Rotate(mixedRotation_, gesture, param);
        // Clears the target set above as well, so the command stays at its default.
        default:
            param = {};
    }
}

bool CFisheyeDrag::MoveRegion(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount, std::int64_t now,
                              Param& param) {
    int scale = 1, aside = 0, down = 0;
    switch (calibration) {
        case 4:
        case 12:
            // Returns before the trail is followed, so no distance is lost: of moves at 0, 20 and
            // 45 ms the second is dropped, and the third covers the way from the first.
            if (now - movedAt_ < kMovePause) return false;
            movedAt_ = now;
            param.value = 1;
            break;
        case 7:
        case 9:
        case 10:
        case 13:
        case 19:
            break;
        case 8:
        case 11:
        case 14:
            param.value = 1;
            // The offsets are added even without movement. 30 of 300 pixels across give 30 * 16382
            // / 300 = 1638, and x becomes 1688.
            scale = 2, aside = 50, down = 25;
            break;
        case 21:
            param.value = mount == kWallMount;
            break;
        default:
            return true;
    }
    const Point before = region_.Follow(gesture);
    param.command = Param::MOVE_REGION;
    param.target = gesture.subRegion;
    param.x = share(gesture.currentX - before.x, kWindow * scale, widthOf(gesture)) + aside;
    param.y = share(gesture.currentY - before.y, kWindow * scale, heightOf(gesture)) + down;
    return true;
}

void CFisheyeDrag::MoveOther(const FISHEYE_EPTZ_INFO& gesture, int calibration, Param& param) {
    // Leaves 4, 7 to 14, 19 and 21; for the others the param stays empty.
    const bool isKnown = calibration >= 4 && calibration <= 21 && calibration != 5 && calibration != 6 &&
                         (calibration < 15 || calibration > 18) && calibration != 20;
    if (!isKnown) return;
    param.command = Param::MOVE_REGION;
    param.target = gesture.regionKind;
    if (calibration == 8 || calibration == 11 || calibration == 14) {
        const Point before = region_.Follow(gesture);
        param.value = 2;
        param.x = share(gesture.currentX - before.x, 5 * kWindow, widthOf(gesture));
        param.y = share(gesture.currentY - before.y, 5 * kWindow, heightOf(gesture));
        return;
    }
    // Measured from the press point, not the last event: 200 of 400 pixels give 4095, and a fifth
    // of that is 819. The clamp matters only beyond five times the window's length.
    const auto fifth = [](int distance, int length) {
        return std::clamp(share(distance, kWindow, length) / 5, -kWindow, kWindow);
    };
    param.value = 18;
    param.x = fifth(gesture.currentX - gesture.pressX, widthOf(gesture));
    param.y = fifth(gesture.currentY - gesture.pressY, heightOf(gesture));
}

bool CFisheyeDrag::BuildEptzParam(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount,
                                  std::int64_t now, Param& param) {
    param = {};
    const bool isAllowed = IsRegionAllowed(gesture.regionKind, calibration);
    if (gesture.wheel != 0) {
        // The wheel needs a single view where the region is allowed, and exactly one step.
        if ((isAllowed && gesture.subRegion < 0) || std::abs(gesture.wheel) != 1) return false;
        param.command = gesture.wheel == 1 ? Param::ZOOM_IN : Param::ZOOM_OUT;
        param.target = gesture.regionKind;
        param.value = 4;
    } else if (!isAllowed) {
        MoveOther(gesture, calibration, param);
    } else if (gesture.subRegion < 0) {
        SteerWhole(gesture, calibration, mount, param);
    } else if (!MoveRegion(gesture, calibration, mount, now, param)) {
        return false;
    }
    // Replaces the -1 that the handlers copied from the gesture: view 3 stays 3, and no view
    // becomes 0.
    if (gesture.regionKind == -1) param.target = std::max(gesture.subRegion, 0);
    return true;
}
