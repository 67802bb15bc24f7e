#pragma once

#include <cstdint>
#include <memory>

#include "platform/surface.h"

// A picture on its way from a player to the windows that show it. Its memory is counted and nobody writes to
// it again: whoever needs the picture later keeps a copy of this record, and copies no pixels.
struct RENDER_VIDEOINFO {
    std::shared_ptr<const std::uint8_t> memory;  // holds all planes; empty: there is no picture
    platform::Pixels picture;                    // libswscale reads past the rows, and there is room for it
    std::uint32_t time = 0;  // when it was recorded, in seconds since 1970; 0: nobody knows
    int placement = 0;  // of a fisheye's overview picture in its window: 1 at the bottom, else half way up

    explicit operator bool() const { return memory != nullptr; }
};
