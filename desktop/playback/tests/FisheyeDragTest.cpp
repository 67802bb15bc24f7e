// What a drag or the wheel over the views of a fisheye becomes.

#include <gtest/gtest.h>

#include "desktop/playback/FisheyeDrag.h"

namespace {

using Param = FISHEYE_EPTZPARAM;

struct Point {
    int x, y;
};

// In a window of 400 x 200, whose middle is that of the circle.
FISHEYE_EPTZ_INFO gesture(int kind, int region, Point press, Point current, int wheel = 0) {
    // The last four numbers are left, top, right and bottom, and the pair before the press point
    // is the middle of the circle.
    return {kind, region, 200, 100, press.x, press.y, current.x, current.y, wheel, 0, 0, 400, 200};
}

TEST(FisheyeDrag, BecomesWhatThePlayerIsTold) {
    // Amounts follow from the share of the window that was crossed. Panning 20 of 400 pixels gives
    // 4608, tilting 20 of 200 gives 1152, and a quarter turn round the middle gives 11520, also
    // across the top. A steered view that isn't on a wall moves by 8192 for a whole window, so a
    // tenth gives 819.
    const struct Case {
        const char* name;
        int calibration, mount;
        FISHEYE_EPTZ_INFO gesture;
        bool isSent;
        // The target is the region if there is one, else the kind, and 0 where both are -1.
        int command, target, value, x, y;
    } cases[] = {
        {"wheel over a view", 7, 1, gesture(-1, 2, {9, 9}, {9, 9}, 1), true, Param::ZOOM_IN, 2, 4, 0, 0},
        {"wheel backward", 7, 1, gesture(-1, 2, {9, 9}, {9, 9}, -1), true, Param::ZOOM_OUT, 2, 4, 0, 0},
        {"wheel over a panorama", 4, 1, gesture(-1, -1, {9, 9}, {9, 9}, 1), false, 0, 0, 0, 0, 0},
        {"wheel over a kind that isn't steered", 19, 1, gesture(3, -1, {9, 9}, {9, 9}, 1), true, 1, 3, 4, 0,
         0},
        {"tilt", 3, 2, gesture(-1, -1, {9, 50}, {9, 70}), true, Param::TILT_DOWN, 0, 1152, 0, 0},
        {"tilt up", 11, 2, gesture(-1, -1, {9, 50}, {9, 30}), true, Param::TILT_UP, 0, 1152, 0, 0},
        {"pan", 4, 1, gesture(-1, -1, {50, 9}, {30, 9}), true, Param::PAN_LEFT, 0, 4608, 0, 0},
        {"pan a kind", 12, 1, gesture(6, -1, {50, 9}, {60, 9}), true, Param::PAN_RIGHT, 6, 2304, 0, 0},
        {"rotate", 10, 1, gesture(-1, -1, {200, 50}, {250, 100}), true, Param::ROTATE, 0, 11520, 0, 0},
        {"rotate across straight up", 10, 1, gesture(-1, -1, {150, 50}, {250, 50}), true, 13, 0, 11520, 0, 0},
        {"rotate back", 10, 1, gesture(-1, -1, {250, 50}, {150, 50}), true, 13, 0, -11520, 0, 0},
        {"mixed on a wall", 21, 2, gesture(-1, -1, {9, 50}, {9, 70}), true, Param::TILT_DOWN, 0, 1152, 0, 0},
        {"mixed elsewhere", 21, 3, gesture(-1, -1, {200, 50}, {250, 100}), true, 13, 0, 11520, 0, 0},
        {"a view", 7, 1, gesture(-1, 3, {10, 10}, {50, 30}), true, Param::MOVE_REGION, 3, 0, 819, 819},
        {"a view below a panorama", 12, 1, gesture(-1, 1, {10, 10}, {50, 30}), true, 32, 1, 1, 819, 819},
        {"a view on a wall", 8, 2, gesture(-1, 1, {10, 10}, {50, 30}), true, 32, 1, 1, 1688, 1663},
        {"a kind that isn't steered", 7, 1, gesture(2, -1, {0, 0}, {400, -200}), true, 32, 2, 18, 1638,
         -1638},
        {"such a kind, far away", 7, 1, gesture(2, -1, {0, 0}, {4000, 0}), true, 32, 2, 18, 8191, 0},
        {"such a kind on a wall", 8, 2, gesture(2, -1, {10, 0}, {50, 0}), true, 32, 2, 2, 4095, 0},
        {"the round picture", 1, 1, gesture(-1, -1, {10, 10}, {50, 30}), true, 0, 0, 0, 0, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // A drag remembers where and when it last sent something, so each case needs a new one.
        // Where nothing is sent param is not read, as it starts without values.
        CFisheyeDrag drag;
        Param param;
        EXPECT_EQ(drag.BuildEptzParam(c.gesture, c.calibration, c.mount, 1000, param), c.isSent);
        if (!c.isSent) continue;
        EXPECT_EQ(param.command, c.command);
        EXPECT_EQ(param.target, c.target);
        EXPECT_NEAR(param.value, c.value, 1);
        EXPECT_EQ(param.x, c.x);
        EXPECT_EQ(param.y, c.y);
    }
}

TEST(FisheyeDrag, GoesOnFromWhereItWas) {
    CFisheyeDrag drag;
    Param param;
    // Returns pixels: in a window 400 wide one pixel of panning is worth 230.4.
    const auto pan = [&](Point press, Point current) {
        EXPECT_TRUE(drag.BuildEptzParam(gesture(-1, -1, press, current), 4, 1, 0, param));
        return param.value / 230.4;
    };
    EXPECT_EQ(pan({10, 10}, {20, 10}), 10);
    // Counted from the last point, 20, and not from the press at 10. The next call has another
    // press point and starts anew; going on from 25 it would give 35.
    EXPECT_EQ(pan({10, 10}, {25, 10}), 5);
    EXPECT_EQ(pan({50, 10}, {60, 10}), 10) << "another drag";

    // Below a panorama views follow 25 times a second, and lose no way.
    const auto move = [&](int x, int now) {
        return drag.BuildEptzParam(gesture(-1, 0, {10, 10}, {x, 10}), 12, 1, now, param) ? param.x : -1;
    };
    EXPECT_EQ(move(50, 1000), 819);
    EXPECT_EQ(move(70, 1039), -1);
    // 40 ms after the last move that was sent the next may go out. It covers 50 to 90, so the 20
    // pixels that were held back at 1039 are in it.
    EXPECT_EQ(move(90, 1040), 819);
}

TEST(FisheyeDrag, WindowsCanHaveNoSize) {
    CFisheyeDrag drag;
    Param param;
    for (const int calibration : {3, 4, 7, 8}) {
        for (const int region : {-1, 0}) {
            FISHEYE_EPTZ_INFO info = gesture(-1, region, {1, 1}, {50, 60});
            // Left and top are 0 too, so width and height are zero and can't be divided by. Only
            // the answer is checked, not the amounts.
            info.right = info.bottom = 0;
            EXPECT_TRUE(drag.BuildEptzParam(info, calibration, 1, 1000, param));
        }
    }
}

}  // namespace
