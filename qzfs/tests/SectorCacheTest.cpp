/*
 * Tests the cache that keeps sectors in blocks of 16, taken from a pool that several caches can
 * share. GetSector holds a block until ReleaseSector, which can also mark it as changed. Changed
 * blocks reach the disk with Flush or at once on request, and those that fail stay for the next
 * try. WatchedDisk stands below and notes the runs that arrive.
 */
#include "qzfs/SectorCache.h"

#include <gtest/gtest.h>

#include "qzfs/tests/TestDisk.h"

using namespace Quzon::QZFS;

namespace {

// Notes the runs that are written, and fails some of them.
class WatchedDisk final : public IFileOperator {
public:
    std::string written;
    // Compared with the first sector of a run only, so it has to name the start of a block.
    std::set<std::uint64_t> failing;
    int reads = 0;

private:
    bool DoOpen(const std::string&) override { return true; }
    std::unique_ptr<IFileOperator> DoReopen() const override { return nullptr; }
    void DoClose() override {}
    std::uint64_t DoSize() const override { return 1000; }
    std::size_t DoRead(std::uint64_t first, std::span<std::uint8_t> buffer) override {
        ++reads;
        if (failing.contains(first)) return 0;
        // Every byte of a sector is the low byte of its number, so data shows which sector it came
        // from.
        for (std::size_t i = 0; i < buffer.size(); ++i)
            buffer[i] = static_cast<std::uint8_t>(first + i / kSectorSize);
        return buffer.size() / kSectorSize;
    }
    std::size_t DoWrite(std::uint64_t first, Data data) override {
        if (failing.contains(first)) return 0;
        written += std::to_string(first) + "+" + std::to_string(data.size() / kSectorSize) + " ";
        return data.size() / kSectorSize;
    }
    bool DoClear(std::uint64_t, std::uint64_t) override { return false; }
    bool DoSync() override { return true; }
};

struct SectorCacheTest : testing::Test {
    SectorCacheTest() { disk.Open("disk", true); }
    void change(std::uint64_t sector) {
        ASSERT_TRUE(cache.GetSector(sector)) << sector;
        EXPECT_TRUE(cache.ReleaseSector(sector, true));
    }
    CSectorCachePool pool;
    WatchedDisk disk;
    std::vector<int> errors;
    // Last, as it uses the pool, the disk and the errors: it is built after them and destroyed
    // before them.
    CSectorCache cache{"disk", disk, [this](int error) { errors.push_back(error); }, pool};
};

}  // namespace

TEST_F(SectorCacheTest, GivesOneHandleForOneSector) {
    const auto* first = cache.GetSector(17);
    ASSERT_TRUE(first);
    // 17 lies in the block 16 to 31, one sector or 512 bytes from its start.
    EXPECT_EQ(first->block->first, 16u);
    EXPECT_EQ(first->data, first->block->memory + 512);
    EXPECT_EQ(first->data[0], 17);
    EXPECT_EQ(cache.GetSector(17), first);
    EXPECT_TRUE(cache.ReleaseSector(17));
    EXPECT_EQ(first->block->uses, 1);
    EXPECT_TRUE(cache.ReleaseSector(17));
    EXPECT_FALSE(cache.ReleaseSector(17));
    // In the same block as 17, so it needs no second read.
    EXPECT_TRUE(cache.GetSector(30));
    EXPECT_EQ(disk.reads, 1);
    EXPECT_FALSE(cache.GetSector(1000));
    EXPECT_TRUE(cache.GetSector(999)) << "in a block that the disk's end cuts short";
}

TEST_F(SectorCacheTest, WritesWhatChangedWithTheNextFlush) {
    // These fall into blocks 32, 0, 16 and 96. The flush sorts them and writes each block whole,
    // though only one sector changed.
    for (const std::uint64_t sector : {40, 1, 18, 100}) change(sector);
    EXPECT_EQ(disk.written, "");
    EXPECT_TRUE(cache.Flush());
    EXPECT_EQ(disk.written, "0+16 16+16 32+16 96+16 ");
    EXPECT_TRUE(cache.Flush());
    EXPECT_TRUE(cache.GetSector(1));
    EXPECT_TRUE(cache.ReleaseSector(1, true, true));
    EXPECT_EQ(disk.written, "0+16 16+16 32+16 96+16 0+16 ");
    EXPECT_TRUE(cache.FlushAndDrop());
    EXPECT_FALSE(pool.Holds("disk"));
}

TEST_F(SectorCacheTest, KeepsWhatCouldNotBeWritten) {
    change(1);
    change(50);
    // 0 makes writing the block of sector 1 fail, 64 makes a read fail. The block at 48 must be
    // written all the same, and not again by the second flush.
    disk.failing = {0, 64};
    EXPECT_FALSE(cache.Flush());
    EXPECT_EQ(disk.written, "48+16 ");
    EXPECT_FALSE(cache.GetSector(64));
    EXPECT_EQ(errors, (std::vector<int>{CSectorCache::WriteFailed, CSectorCache::ReadFailed}));
    disk.failing.clear();
    EXPECT_TRUE(cache.Flush());
    EXPECT_EQ(disk.written, "48+16 0+16 ");
}

TEST_F(SectorCacheTest, HasNoRoomWhileEveryBlockIsInUse) {
    CSectorCache other("other", disk, {}, pool);
    // One cache takes up to 1000 / 16 = 62 blocks and "rest" whatever remains, so together they
    // must use up the pool.
    const std::uint64_t blocks = CSectorCachePool::kLeastBytes / CSectorCachePool::kBlockBytes;
    std::uint64_t taken = 0;
    while (taken < 1000 / 16 && cache.GetSector(taken * 16)) ++taken;
    std::vector<CSectorCachePool::Block*> rest;
    while (auto* block = pool.Take("rest", rest.size() * 16)) rest.push_back(block);
    EXPECT_EQ(taken + rest.size(), blocks);
    EXPECT_FALSE(other.GetSector(0));
    EXPECT_FALSE(pool.SetSize(4 << 20));
    // One free block is enough, and it may go to a cache that didn't have it before.
    pool.Release(rest.front());
    EXPECT_TRUE(other.GetSector(0));
}
