#pragma once

#include <cstdint>

namespace codecs {

// How large the pictures of a stream may be. A few bytes can ask for some that take minutes and gigabytes:
// who knows better what to expect says so.
struct PictureLimit {
    int width = 16384;
    int height = 16384;

    // For a stream that was said to have this size. It may mean the smaller one of two layers, and leave out
    // what is only there to fill the last blocks.
    static constexpr PictureLimit around(int width, int height) {
        const auto limit = [](int side) { return 2 * ((side + 15) / 16 * 16); };
        return {limit(width), limit(height)};
    }

    constexpr bool allows(int wantedWidth, int wantedHeight) const {
        constexpr std::int64_t kMostPixels = 1 << 26;  // twice the 8K of the largest cameras
        return wantedWidth <= width && wantedHeight <= height &&
               std::int64_t{wantedWidth} * wantedHeight <= kMostPixels;
    }
};

}  // namespace codecs
