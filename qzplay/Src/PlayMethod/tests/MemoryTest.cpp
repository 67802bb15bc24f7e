/*
 * Checks the limits of two allocators: the frame pool that makes decoding wait for presentation,
 * and the numbered memory blocks that can share one budget. The pool tests use a fixture in which
 * frames are taken and held as for display, so that what comes back next shows when the pool
 * grows, refuses or hands a frame out again. The block tests use up all blocks or the budget, then
 * give some back and ask again.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <thread>
#include <vector>

#include "qzplay/Src/PlayMethod/BlockVirtualMemory.h"
#include "qzplay/Src/PlayMethod/RefFramePool.h"

namespace qzplay {
namespace {

class PoolTest : public testing::Test {
protected:
    void SetUp() override {
        // Init makes five frames and 0 is never handed out, so each test begins with four.
        pool.Init();
        ASSERT_EQ(pool.SetFrameSize(64, 48), 1);
    }
    // As a decoder does whose pictures wait for display.
    int take() {
        // The state stays Free here: only the hold added below keeps the frame from being handed
        // out again.
        RefFrame* frame = pool.GetRefFrame(nullptr, 1);
        if (!frame) return -1;
        pool.ChangeRefCount(frame->index, 1);
        return frame->index;
    }

    CRefFramePool pool;
};

TEST_F(PoolTest, BuffersHaveRoomForBordersAndStayUntilTheSizeChanges) {
    EXPECT_EQ(pool.SetFrameSize(0, 480), -1);
    ASSERT_EQ(pool.SetFrameSize(1920, 1080), 1);
    RefFrame* frame = pool.GetRefFrame(nullptr, 1);
    ASSERT_TRUE(frame);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(frame->planes[0]) % 64, 0u);
    // A row has 2080 bytes for 1920 pixels, and each chroma plane a quarter of the first one's
    // size. The last plane must be writable for 128 bytes more.
    EXPECT_EQ(frame->planes[1] - frame->planes[0], 2080 * 1280);
    EXPECT_EQ(frame->planes[2] - frame->planes[1], 1040 * 640);
    std::memset(frame->planes[2], 0, 1040 * 640 + 128);
    EXPECT_EQ(frame->widths[0], 1952);
    EXPECT_EQ(frame->heights[1], 592);

    std::uint8_t* const first = frame->planes[0];
    EXPECT_EQ(pool.GetRefFrame(nullptr, 1)->planes[0], first);
    ASSERT_EQ(pool.SetFrameSize(640, 480), 1);
    EXPECT_EQ(pool.GetRefFrame(nullptr, 1)->widths[0], 672);
}

TEST_F(PoolTest, GrowsWhileTheDecoderHoldsFramesButNotWhileTheDisplayDoes) {
    for (int i = 0; i < 4; ++i) ASSERT_GT(take(), 0);
    EXPECT_EQ(take(), -1);
    // One null can also mean that the pool has just grown. Only the second shows that it didn't.
    EXPECT_EQ(take(), -1) << "four pictures wait for display, two would be enough";

    pool.SetSyncFlag(1);
    int held = 4;
    // A frame can cost two attempts, one to grow and one to get it: eight more need 16 of these
    // 40.
    for (int attempt = 0; attempt < 40; ++attempt) held += take() > 0;
    EXPECT_EQ(held, 12);

    pool.Init();
    int references = 0;
    // Growing from 5 to 85 frames gives 80 nulls besides the 84 frames, 164 attempts in all.
    for (int attempt = 0; attempt < 200; ++attempt) {
        if (RefFrame* frame = pool.GetRefFrame(nullptr, 0)) {
            *frame->state = RefState::HeldByDecoder;
            ++references;
        }
    }
    EXPECT_EQ(references, CRefFramePool::kCapacity - 1);
}

TEST_F(PoolTest, NeverGivesThePictureThatIsBeingRead) {
    RefFrame* const read = pool.GetRefFrame(nullptr, 1);
    EXPECT_NE(pool.GetRefFrame(read->planes[0] + 100, 1), read);

    // Static, since the lambda below captures nothing, and set apart from its definition so that a
    // repeated run counts from 0 again.
    static int letGo;
    letGo = 0;
    static std::uint8_t picture[100];
    read->borrowed = BorrowedPicture(
        picture, [](void*) { ++letGo; }, picture, picture + 100);
    EXPECT_NE(pool.GetRefFrame(picture + 50, 0), read);
    EXPECT_EQ(letGo, 0);
    // Handing the frame out again is what lets the borrowed picture go, and only once.
    EXPECT_EQ(pool.GetRefFrame(nullptr, 0), read);
    EXPECT_EQ(letGo, 1);
}

// Once there were 76 frames, all held; the smaller pool must get each of them back.
TEST_F(PoolTest, HoldsSurviveASmallerPool) {
    pool.SetDirectionSize(1);
    for (int i = 1; i < 76; ++i) ASSERT_EQ(take(), i);
    pool.SetDirectionSize(0);
    EXPECT_EQ(take(), -1);
    // With 16 frames, 16 is the first index beyond the pool: it takes no new hold, though old ones
    // up to 75 can still be dropped.
    EXPECT_EQ(pool.ChangeRefCount(16, 1), -1);
    EXPECT_EQ(pool.ChangeRefCount(0, 1), -1);
    for (int i = 1; i < 76; ++i) EXPECT_EQ(pool.ChangeRefCount(i, 0), 1) << i;
    EXPECT_EQ(pool.ChangeRefCount(75, 0), -1) << "dropped before";
    for (int i = 1; i < 16; ++i) EXPECT_EQ(take(), i);
}

TEST_F(PoolTest, WaitingEndsWhenAPictureComesBack) {
    for (int i = 0; i < 4; ++i) take();
    RefFrame* frame = nullptr;
    std::thread decoder(
        [&] { pool.WaitUntil([&] { return (frame = pool.GetRefFrame(nullptr, 1)) != nullptr; }); });
    // This may come before or after the thread begins to wait; both end with frame 3, as the other
    // three stay held.
    pool.ChangeRefCount(3, 0);
    decoder.join();
    EXPECT_EQ(frame->index, 3);
}

TEST(BlockMemory, GivesBlocksOneToTheLast) {
    CBlockVirtualMemory blocks;
    blocks.Init(500);
    for (int i = 1; i < 500; ++i) ASSERT_EQ(blocks.Alloc(100), i);
    EXPECT_EQ(blocks.GetFreeCount(), 0);
    EXPECT_EQ(blocks.Alloc(100), -1);
    EXPECT_EQ(blocks.Free(0), -1);
    EXPECT_EQ(blocks.Free(7), 1);
    EXPECT_EQ(blocks.Free(7), -1);
    EXPECT_EQ(blocks.GetFreeCount(), 1);
    EXPECT_EQ(blocks.Map(7), nullptr);
    ASSERT_EQ(blocks.Alloc(5000), 7);
    std::memset(blocks.Map(7), 1, 5000);

    blocks.Clear();
    std::memset(blocks.Map(7), 2, 5000);  // a picture on the screen keeps its block
    for (int i = 1; i < 500; ++i) blocks.Free(i);
}

TEST(BlockMemory, PortsShareABudget) {
    constexpr std::size_t kPicture = 10'000;
    // Declared before both users, so that it is destroyed after them.
    BlockBudget budget(100 * kPicture);
    CBlockVirtualMemory first(budget), second(budget);
    first.Init(500);
    second.Init(500);
    std::vector<int> taken;
    for (int block; (block = first.Alloc(kPicture)) > 0;) taken.push_back(block);
    EXPECT_EQ(taken.size(), 100u);
    int always = 0;
    while (second.Alloc(kPicture) > 0) ++always;
    // Even with the budget used up by the first, the second still gets this many blocks.
    EXPECT_EQ(always, CBlockVirtualMemory::kAlways);

    for (const int block : taken) first.Free(block);
    EXPECT_GT(second.Alloc(kPicture), 0) << "a port must not keep what it doesn't use while others wait";
}

}  // namespace
}  // namespace qzplay
