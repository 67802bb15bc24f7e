/*
 * Checks that pools of frames and pictures reuse what comes back, hand out nothing of an earlier
 * size, and may be gone before their frames are. Dropping a handle is what gives a frame back, so
 * each step of taking and dropping matters for what a later take may find. The last test also
 * writes the margins around the planes.
 */
#include <gtest/gtest.h>

#include <optional>

#include "codecs/video/svac/Frame.h"

namespace codecs::svac {
namespace {

TEST(SvacFramePool, TakesFramesBackUntilTheFormatChanges) {
    FramePool pool;
    const FrameFormat format{1920, 1088, Chroma::Yuv420, 8};
    auto first = pool.take(format), second = pool.take(format);
    // Addresses are noted while the handles live, since equal addresses later are the proof of
    // reuse.
    const Frame *const firstAt = first.get(), *const secondAt = second.get();
    first = nullptr;
    second = nullptr;
    first = pool.take(format);
    second = pool.take(format);
    EXPECT_EQ(first.get(), firstAt);
    EXPECT_EQ(second.get(), secondAt);

    const auto other = pool.take({640, 368, Chroma::Yuv422, 10});
    first = nullptr;  // no longer wanted
    EXPECT_EQ(pool.take({640, 368, Chroma::Yuv422, 10})->format(), other->format());
}

// The picture on the screen comes back last, when those of the new size are idle already.
TEST(PicturePool, GivesOutNoPictureOfTheSizeBefore) {
    PicturePool pool;
    auto shown = pool.take({32, 32});
    // Leaves one picture of the new size idle, so the old one comes back to a pool that already
    // holds something. Two takes follow, because the second would meet a wrongly kept 32 x 32
    // picture.
    pool.take({64, 64}).reset();
    shown.reset();
    const auto first = pool.take({64, 64}), second = pool.take({64, 64});
    EXPECT_EQ(first->width(), 64);
    EXPECT_EQ(second->width(), 64);
}

TEST(SvacFramePool, FramesOutliveItWithAllTheirSamples) {
    for (const FrameFormat& format :
         {FrameFormat{48, 32, Chroma::None, 8}, FrameFormat{48, 32, Chroma::Yuv420, 10},
          FrameFormat{48, 32, Chroma::Yuv422, 8}}) {
        std::optional<FramePool> pool(std::in_place);
        const auto frame = pool->take(format);
        pool.reset();
        for (int i = 0; i < frame->planeCount(); ++i) {
            const Plane& plane = frame->plane(i);
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(plane.data) % 32, 0u);
            EXPECT_EQ(plane.stride % 32, 0);
            const int bytes = plane.width * format.sampleSize();
            for (int y = -4; y < plane.height + 4; ++y)  // what kernels may read, too
                for (int x = -32; x < bytes + 32; ++x) *plane.at(x, y) = static_cast<std::uint8_t>(i);
        }
        // Reading starts after all planes and margins are written, so a margin reaching into
        // another plane would show as a wrong first or last byte.
        for (int i = 0; i < frame->planeCount(); ++i) {
            const Plane& plane = frame->plane(i);
            EXPECT_EQ(*plane.at(0, 0), i);
            EXPECT_EQ(*plane.at(plane.width * format.sampleSize() - 1, plane.height - 1), i);
        }
    }
}

}  // namespace
}  // namespace codecs::svac
