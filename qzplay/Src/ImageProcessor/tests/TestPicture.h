/*
 * Supplies 4:2:0 pictures for tests by letting the ffmpeg program draw one and copying its raw
 * output into an Owned. The plane pointers of an Owned lead into its own vector, so they have to
 * be set again when it is copied.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "testkit/Testkit.h"

namespace qzplay {

// A planar 4:2:0 picture with its memory.
struct Owned : VideoDecodeOutput {
    Owned(int width, int height) : memory(sizeI420(width, height)) {
        placeI420(memory.data(), width, height, *this);
        kind = PictureKind::Memory;
    }
    Owned(const Owned& other) : VideoDecodeOutput(other), memory(other.memory) {
        // The copied base still points into the other picture's memory.
        placeI420(memory.data(), widths[0], heights[0], *this);
    }
    Owned& operator=(const Owned&) = delete;
    std::vector<std::uint8_t> memory;
};

// Makes a picture with ffmpeg: a moving test picture, filtered.
inline Owned peer(int width, int height, const std::string& filter, int outWidth, int outHeight) {
    const std::string size = std::to_string(width) + "x" + std::to_string(height);
    const auto bytes =
        testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i testsrc2=size=" + size +
                          ",format=yuv420p -frames:v 1 -vf '" + filter + "' -pix_fmt yuv420p -f rawvideo -");
    Owned picture(outWidth, outHeight);
    EXPECT_EQ(bytes.size(), picture.memory.size());
    // When ffmpeg is missing or fails, the sizes differ; taking the smaller one keeps the copy
    // inside both buffers while the test goes on.
    std::copy_n(bytes.begin(), std::min(bytes.size(), picture.memory.size()), picture.memory.begin());
    return picture;
}
inline Owned testPicture(int width = 350, int height = 286) {
    return peer(width, height, "null", width, height);
}

}  // namespace qzplay
