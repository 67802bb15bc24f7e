#pragma once

#include <cstdint>

#include "desktop/base/FisheyeEptzParam.h"
#include "desktop/videowindow/KWVideoWindow.h"

// Turns what the mouse does over the views of a fisheye's picture into what their player is told. Each kind
// of drag goes on from the point where the last event of its kind was.
class CFisheyeDrag {
public:
    // False when nothing is to be sent. `now` is in ms.
    bool BuildEptzParam(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount, std::int64_t now,
                        FISHEYE_EPTZPARAM& param);
    // Whether this kind of region is steered as a whole.
    static bool IsRegionAllowed(int regionKind, int calibration);

private:
    struct Point {
        int x = 0;
        int y = 0;
        bool operator==(const Point&) const = default;
    };
    // One kind of drag, in all windows.
    struct Trail {
        Point press, last;
        // Where the drag was before this event.
        Point Follow(const FISHEYE_EPTZ_INFO& gesture);
    };

    static void Tilt(Trail& trail, const FISHEYE_EPTZ_INFO& gesture, FISHEYE_EPTZPARAM& param);
    static void Rotate(Trail& trail, const FISHEYE_EPTZ_INFO& gesture, FISHEYE_EPTZPARAM& param);
    void SteerWhole(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount, FISHEYE_EPTZPARAM& param);
    bool MoveRegion(const FISHEYE_EPTZ_INFO& gesture, int calibration, int mount, std::int64_t now,
                    FISHEYE_EPTZPARAM& param);
    void MoveOther(const FISHEYE_EPTZ_INFO& gesture, int calibration, FISHEYE_EPTZPARAM& param);

    Trail tilt_, pan_, rotation_, mixedTilt_, mixedRotation_, region_;
    std::int64_t movedAt_ = 0;
};
