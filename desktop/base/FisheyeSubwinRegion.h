#pragma once

#include <array>
#include <cstdint>

// One of the views that a fisheye's picture is flattened into, as it lies on the round picture.
struct FISHEYE_SUBWIN_REGION {
    struct Point {
        std::int32_t x = 0;
        std::int32_t y = 0;
    };

    std::uint32_t colour = 0;  // red in the low byte, then green and blue
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;
    std::array<Point, 160> outline{};  // 0, 0 ends a line; the next point begins another
    std::int32_t reserved = 0;
};
