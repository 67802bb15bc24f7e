#include "platform/surface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace platform {
namespace {

// One colour everywhere: luma, U, V.
std::unique_ptr<Surface> yuv(int width, int height, int y, int u, int v) {
    auto surface = Surface::create(PixelFormat::YV12, width, height);
    const Pixels& pixels = surface->pixels();
    std::memset(pixels.planes[0], y, static_cast<std::size_t>(pixels.pitches[0]) * height);
    std::memset(pixels.planes[1], u, static_cast<std::size_t>(pixels.pitches[1]) * ((height + 1) / 2));
    std::memset(pixels.planes[2], v, static_cast<std::size_t>(pixels.pitches[2]) * ((height + 1) / 2));
    return surface;
}

const std::uint8_t* pixel(const Pixels& pixels, int x, int y, int bytes) {
    return pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * y + x * bytes;
}

void expectNear(const std::uint8_t* got, std::vector<int> want) {
    for (std::size_t i = 0; i < want.size(); ++i) EXPECT_NEAR(got[i], want[i], 3) << "channel " << i;
}

TEST(Blitter, ColoursFollowRangeAndMatrix) {
    struct Case {
        const char* name;
        int y, u, v;
        bool full, bt709;
        std::vector<int> bgra;
    };
    for (const Case& c : {
             Case{"red", 81, 90, 240, false, false, {0, 0, 255, 255}},
             Case{"limited white", 235, 128, 128, false, false, {255, 255, 255, 255}},
             Case{"full white", 255, 128, 128, true, false, {255, 255, 255, 255}},
             Case{"full grey", 100, 128, 128, true, false, {100, 100, 100, 255}},
             Case{"red of high definition", 63, 102, 240, false, true, {0, 0, 255, 255}},
         }) {
        SCOPED_TRACE(c.name);
        const auto source = yuv(64, 48, c.y, c.u, c.v);
        Pixels in = source->pixels();
        in.fullRange = c.full;
        in.bt709 = c.bt709;
        for (const int width : {64, 101}) {  // converted alone, and scaled
            const auto target = Surface::create(PixelFormat::BGRA, width, 48);
            Blitter blitter;
            ASSERT_TRUE(blitter.blit(in, whole(in), target->pixels(), whole(target->pixels())));
            expectNear(pixel(target->pixels(), width / 2, 24, 4), c.bgra);
        }
    }
}

TEST(Blitter, ChangesNothingOutsideTheTargetPart) {
    const auto source = yuv(320, 240, 120, 100, 150);
    for (const PixelFormat format :
         {PixelFormat::BGRA, PixelFormat::BGR24, PixelFormat::YV12, PixelFormat::YUY2, PixelFormat::UYVY,
          PixelFormat::P010, PixelFormat::NV12}) {
        const int bytes = format == PixelFormat::BGRA                                  ? 4
                          : format == PixelFormat::BGR24                               ? 3
                          : format == PixelFormat::YV12 || format == PixelFormat::NV12 ? 1
                                                                                       : 2;
        for (const int width : {2, 18, 33, 47, 100, 161, 320}) {
            SCOPED_TRACE(testing::Message() << "format " << static_cast<int>(format) << " width " << width);
            const auto target = Surface::create(format, 400, 300);
            const Pixels& out = target->pixels();
            std::memset(out.planes[0], 7, static_cast<std::size_t>(out.pitches[0]) * 300);
            const Rect part{10, 20, 10 + width, 120};
            Blitter blitter;
            ASSERT_TRUE(blitter.blit(source->pixels(), {0, 0, 320, 240}, out, part));
            int outside = 0, untouched = 0;
            for (int y = 0; y < 300; ++y) {
                for (int x = 0; x < 400; ++x) {
                    const std::uint8_t* at = pixel(out, x, y, bytes);
                    const bool old = std::all_of(at, at + bytes, [](int byte) { return byte == 7; });
                    const bool inside = x >= part.left && x < part.right && y >= part.top && y < part.bottom;
                    outside += !inside && !old;
                    untouched += inside && old;
                }
            }
            // Packed pixels come in pairs.
            const bool pairs = format == PixelFormat::YUY2 || format == PixelFormat::UYVY;
            EXPECT_LE(outside, pairs && width % 2 ? 100 : 0);
            EXPECT_EQ(untouched, 0);
        }
    }
}

TEST(Blitter, ShowsThePartOfTheSourceThatWasAskedFor) {
    const auto source = yuv(200, 100, 16, 128, 128);
    const Pixels& in = source->pixels();
    for (int y = 40; y < 60; ++y)
        std::memset(in.planes[0] + std::ptrdiff_t{in.pitches[0]} * y + 100, 235, 50);
    const auto target = Surface::create(PixelFormat::BGRA, 75, 30);
    Blitter blitter;
    ASSERT_TRUE(blitter.blit(in, {100, 40, 150, 60}, target->pixels(), {0, 0, 75, 30}));
    for (const int x : {0, 37, 74}) {
        for (const int y : {0, 15, 29}) expectNear(pixel(target->pixels(), x, y, 4), {255, 255, 255, 255});
    }
}

TEST(Blitter, RefusesPartsThatAreNotThere) {
    const auto source = yuv(64, 64, 16, 128, 128);
    const auto target = Surface::create(PixelFormat::BGRA, 64, 64);
    const Rect all{0, 0, 64, 64};
    Blitter blitter;
    for (const Rect part : {Rect{-2, 0, 62, 64}, Rect{0, 0, 66, 64}, Rect{0, 2, 64, 65}, Rect{10, 10, 10, 20},
                            Rect{20, 10, 10, 20}}) {
        EXPECT_FALSE(blitter.blit(source->pixels(), part, target->pixels(), all));
        EXPECT_FALSE(blitter.blit(source->pixels(), all, target->pixels(), part));
    }
}

TEST(Surface, RefusesSizesThatAreNone) {
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 0, 10), nullptr);
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 10, -1), nullptr);
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 1 << 20, 1 << 20), nullptr);
}

}  // namespace
}  // namespace platform
