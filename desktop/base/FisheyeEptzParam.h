#pragma once

#include <array>
#include <cstdint>

// How the views of a fisheye's picture are to be turned or zoomed. Angles are in 128ths of a degree,
// distances in 8191ths of the window.
struct FISHEYE_EPTZPARAM {
    enum Command : std::int32_t {
        NONE = 0,
        ZOOM_IN = 1,
        ZOOM_OUT = 2,
        TILT_DOWN = 3,
        TILT_UP = 4,
        PAN_LEFT = 5,
        PAN_RIGHT = 6,
        ROTATE = 13,
        MOVE_REGION = 32
    };
    std::int32_t command = NONE;
    std::int32_t target = 0;  // index of the flat view
    std::int32_t value = 0;
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::array<std::int32_t, 19> reserved{};
};
static_assert(sizeof(FISHEYE_EPTZPARAM) == 96);
