/*
 * Builds small test pictures in memory. quarters paints the planes from four colours, pictureOf
 * copies them into shared memory and points the picture's planes into it, and plain is quarters
 * with one colour four times. Width and height have to be even, since the two colour planes have
 * half of each.
 */
#pragma once

#include <cstring>
#include <vector>

#include "desktop/base/RenderVideoInfo.h"

// Pictures as a player hands them over.

// Of planes that stand one behind the other: Y, U, V.
inline RENDER_VIDEOINFO pictureOf(const std::vector<std::uint8_t>& planes, int width, int height) {
    const std::size_t luma = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
    const std::shared_ptr<std::uint8_t[]> memory(new std::uint8_t[planes.size() + 64]());
    std::memcpy(memory.get(), planes.data(), planes.size());
    RENDER_VIDEOINFO info;
    // Shares ownership with the array, so the bare pointers of the planes hold as long as a copy
    // of memory lives.
    info.memory = std::shared_ptr<const std::uint8_t>(memory, memory.get());
    // At 320 x 240, U starts at 76800 and V at 76800 * 5 / 4 = 96000.
    info.picture = {platform::PixelFormat::YV12,
                    width,
                    height,
                    {memory.get(), memory.get() + luma, memory.get() + luma * 5 / 4},
                    {width, width / 2, width / 2}};
    return info;
}

struct Yuv {
    std::uint8_t y, u, v;
};
inline constexpr Yuv kRed{81, 90, 240}, kGreen{145, 54, 34}, kBlue{41, 240, 110}, kWhite{235, 128, 128};

// Upper left, upper right, lower left, lower right.
inline RENDER_VIDEOINFO quarters(const Yuv (&colours)[4], int width = 320, int height = 240) {
    const auto pixels = static_cast<std::size_t>(width * height);
    std::vector<std::uint8_t> planes(pixels * 3 / 2);
    const auto paint = [&](std::size_t plane, int w, int h, std::uint8_t Yuv::*sample) {
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x)
                planes[plane + static_cast<std::size_t>(y * w + x)] =
                    colours[(y >= h / 2) * 2 + (x >= w / 2)].*sample;
    };
    paint(0, width, height, &Yuv::y);
    paint(pixels, width / 2, height / 2, &Yuv::u);
    paint(pixels * 5 / 4, width / 2, height / 2, &Yuv::v);
    return pictureOf(planes, width, height);
}

inline RENDER_VIDEOINFO plain(Yuv colour) { return quarters({colour, colour, colour, colour}, 64, 48); }
