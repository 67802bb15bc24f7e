/*
 * Fills surfaces with known colours, sends them through Blitter and looks at the bytes that come
 * out. yuv builds a source of one colour, pixel finds a place in a packed target, and expectNear
 * forgives small rounding differences. Other tests count how many bytes of a target have changed,
 * which bytesOf predicts for a part, or check that parts and sizes which can't exist are refused.
 */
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
    // The memsets fill whole pitches, padding included, and round the chroma rows up for odd
    // heights. planes[1] is U and planes[2] is V.
    std::memset(pixels.planes[0], y, static_cast<std::size_t>(pixels.pitches[0]) * height);
    std::memset(pixels.planes[1], u, static_cast<std::size_t>(pixels.pitches[1]) * ((height + 1) / 2));
    std::memset(pixels.planes[2], v, static_cast<std::size_t>(pixels.pitches[2]) * ((height + 1) / 2));
    return surface;
}

const std::uint8_t* pixel(const Pixels& pixels, int x, int y, int bytes) {
    return pixels.planes[0] + std::ptrdiff_t{pixels.pitches[0]} * y + x * bytes;
}

// How many bytes a part takes in all planes. YV12 and NV12 have two chroma samples for four
// pixels, so 18 by 12 pixels make 216 + 108 = 324; P010 has two bytes a sample. Exact for even
// sizes only.
std::size_t bytesOf(PixelFormat format, int width, int height) {
    const std::size_t pixels = static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
    switch (format) {
        case PixelFormat::BGRA:
        case PixelFormat::ARGB:
            return pixels * 4;
        case PixelFormat::BGR24:
        case PixelFormat::RGB24:
            return pixels * 3;
        case PixelFormat::YV12:
        case PixelFormat::NV12:
            return pixels * 3 / 2;
        case PixelFormat::P010:
            return pixels * 3;
        case PixelFormat::Grey:
            return pixels;
        default:
            return pixels * 2;
    }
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
             // For the first red, (81 - 16) * 255 / 219 is 75.7 and (240 - 128) * 255 / 224 is
             // 127.5, so the red channel comes to 75.7 + 1.402 * 127.5 = 254.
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

TEST(Blitter, ConvertsBetweenRangesAndMatricesAlone) {
    struct Case {
        const char* name;
        int y, u, v;
        bool full, bt709;
        std::vector<int> want;  // in the full range of BT.601
    };
    for (const Case& c : {
             // For red, luma 81 becomes 76 in the full range, U becomes 128 - 38 * 255 / 224 = 85,
             // and V 255.5, which is held at 255.
             Case{"white", 235, 128, 128, false, false, {255, 128, 128}},
             Case{"red", 81, 90, 240, false, false, {76, 85, 255}},
             Case{"red of high definition", 63, 102, 240, false, true, {76, 85, 255}},
             Case{"no change", 76, 85, 255, true, false, {76, 85, 255}},
         }) {
        SCOPED_TRACE(c.name);
        // Same size on both sides, so nothing is scaled; 63 leaves a last column without a partner
        // for its chroma.
        for (const int width : {64, 63}) {
            const auto source = yuv(width, 48, c.y, c.u, c.v);
            const auto target = Surface::create(PixelFormat::YV12, width, 48);
            Pixels in = source->pixels(), out = target->pixels();
            in.fullRange = c.full;
            in.bt709 = c.bt709;
            out.fullRange = true;
            ASSERT_TRUE(Blitter().blit(in, whole(in), out, whole(out)));
            // Chroma column 10 belongs to luma column 20.
            const std::uint8_t got[] = {out.planes[0][20], out.planes[1][10], out.planes[2][10]};
            expectNear(got, c.want);
        }
    }
}

// Every format into every other, from a part of the same size and from a larger one.
TEST(Blitter, ChangesNothingOutsideTheTargetPart) {
    // Counts on Grey being the last format and the values running from 0 without gaps; a format
    // added after it would not be tested.
    constexpr int kFormats = static_cast<int>(PixelFormat::Grey) + 1;
    constexpr std::uint8_t kOld = 7;
    constexpr int kTop = 10, kRows = 12, kHeight = 40;
    for (int pair = 0; pair < kFormats * kFormats; ++pair) {
        const auto source = Surface::create(static_cast<PixelFormat>(pair / kFormats), 400, kHeight);
        const auto target = Surface::create(static_cast<PixelFormat>(pair % kFormats), 400, kHeight);
        // One memset reaches all planes, since they lie in one block that begins at planes[0].
        std::memset(source->pixels().planes[0], 120, source->size());
        const auto* first = target->pixels().planes[0];
        for (const int width : {2, 18, 48, 64, 94, 390}) {
            const Rect part{10, kTop, 10 + width, kTop + kRows};
            for (const Rect from : {part, Rect{0, 0, 400, kHeight}}) {
                SCOPED_TRACE(testing::Message() << "formats " << pair / kFormats << " to " << pair % kFormats
                                                << ", width " << width << " from " << from.width());
                std::memset(target->pixels().planes[0], kOld, target->size());
                Blitter blitter;
                ASSERT_TRUE(blitter.blit(source->pixels(), from, target->pixels(), part));
                // Counts what no longer is 7 in the whole surface, padding included. It relies on
                // no converted byte coming out as 7.
                const auto changed = target->size() - static_cast<std::size_t>(
                                                          std::count(first, first + target->size(), kOld));
                EXPECT_EQ(changed, bytesOf(target->format(), width, kRows));
            }
        }
    }
}

TEST(Blitter, ShowsThePartOfTheSourceThatWasAskedFor) {
    const auto source = yuv(200, 100, 16, 128, 128);
    const Pixels& in = source->pixels();
    // A white field on black. The part asked for is just this field, so a sample taken from
    // outside it would darken the edges of the target.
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
    // In turn: starts left of the picture, ends right of it, ends one row below it, has no width,
    // has its sides the wrong way round.
    for (const Rect part : {Rect{-2, 0, 62, 64}, Rect{0, 0, 66, 64}, Rect{0, 2, 64, 65}, Rect{10, 10, 10, 20},
                            Rect{20, 10, 10, 20}}) {
        EXPECT_FALSE(blitter.blit(source->pixels(), part, target->pixels(), all));
        EXPECT_FALSE(blitter.blit(source->pixels(), all, target->pixels(), part));
    }
}

TEST(Surface, RefusesSizesThatAreNone) {
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 0, 10), nullptr);
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 10, -1), nullptr);
    // Both sides are positive, but four bytes for each of 2^40 pixels make 4 TiB.
    EXPECT_EQ(Surface::create(PixelFormat::BGRA, 1 << 20, 1 << 20), nullptr);
}

}  // namespace
}  // namespace platform
