#pragma once

#include "infra/Records/Picture.h"
#include "platform/surface.h"

namespace qzplay {

// A decoded picture as the blitter takes it. The bytes behind its rows are not free to write on.
inline platform::Pixels pixelsOf(const VideoDecodeOutput& picture,
                                 platform::PixelFormat format = platform::PixelFormat::YV12) {
    platform::Pixels pixels;
    pixels.format = format;
    pixels.width = picture.widths[0];
    pixels.height = picture.heights[0];
    for (int i = 0; i < 3; ++i) {
        pixels.planes[i] = picture.planes[i];
        pixels.pitches[i] = picture.strides[i];
    }
    pixels.fullRange = picture.fullRange;
    pixels.bt709 = picture.bt709;
    return pixels;
}

}  // namespace qzplay
