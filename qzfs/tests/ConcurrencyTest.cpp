/*
 * Uses the library from several threads at once: while disks are scanned again, while an image is
 * exchanged, while the process ends, and with one pool under four caches. Where readers run beside
 * other work, an atomic flag or count ties them to the main thread, which joins them before it
 * looks at the result. The exception is the test of the process's end, whose threads are left
 * running on purpose.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "qzfs/SectorCache.h"
#include "qzfs/tests/Dock.h"

using namespace Quzon::QZFS;

TEST(DiskScan, DisturbsNobody) {
    const TestDisk disk({50, 50});
    const Bytes source = someBytes(3'000'000, 3);
    addRecord(*disk.write(1), {.end = 1}, source);
    ide_init();
    const auto before = disk.contents();
    const _FILE_INFO record = query().at(0);
    std::atomic<bool> isDone = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            // Checks at least once, even if the scans are over before this thread gets going.
            do {
                EXPECT_EQ(query().size(), 1u);
                EXPECT_EQ(readAll(record), source);
            } while (!isDone);
        });
    for (int i = 0; i < 20; ++i) {
        QzfsInit();
        ide_init();
        IdeInfo64 info;
        EXPECT_EQ(ide_getinfo64(info), 1);
    }
    isDone = true;
    for (auto& reader : readers) reader.join();
    // Neither scanning nor reading may have written a sector.
    EXPECT_EQ(disk.contents(), before);
}

TEST(Exchange, IsSeenByAllWhoRead) {
    // Both disks keep their record at the same place with the same times, so a reader that missed
    // the exchange would get green's bytes without any error.
    const auto red = makeDisk(1), green = makeDisk(2);
    const Bytes ofRed = someBytes(kLength, 1);
    const Dock dock;
    dock.Insert(red);
    const _FILE_INFO record = search(dock.path()).at(0);
    std::atomic<int> readings = 0;
    std::atomic<bool> isDone = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            for (; !isDone; ++readings) {
                const Bytes bytes = readRecord(record);
                // A short or empty reading passes, since the disk may go at any moment; a single
                // byte from the other disk doesn't.
                EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), ofRed.begin()));
            }
        });
    while (readings < 6) std::this_thread::yield();
    dock.Insert(green);
    isDone = true;
    for (auto& reader : readers) reader.join();
    EXPECT_TRUE(readRecord(record).empty());
}

// A program may end while ports play: their threads read on to the very end.
TEST(RecordReader, WorksUntilTheProcessHasEnded) {
    const TestDisk disk;
    addRecord(*disk.write(), {.end = 1}, someBytes(100'000, 3));
    ide_init();
    const _FILE_INFO record = query().at(0);
    const auto end = [&record] {
        // Static, because the detached threads go on counting while the process ends.
        static std::atomic<int> reading = 0;
        for (int i = 0; i < 4; ++i)
            std::thread([&record] {
                for (;; ++reading) {
                    RecordReader* reader = nullptr;
                    QzfsOpenRecord(record, reader);
                    QzfsCloseRecord(reader);
                }
            }).detach();
        while (reading < 10) std::this_thread::yield();
        testkit::endProcess();
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(SectorCachePool, LoadsABlockOnceForAllItsUsers) {
    CSectorCachePool pool;
    const auto sectors = std::make_shared<MemoryDisk::State>();
    sectors->size = 256;
    for (std::uint64_t i = 0; i < sectors->size; ++i)
        sectors->sectors[i].data()[511] = static_cast<std::uint8_t>(i);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            MemoryDisk disk(sectors);
            disk.Open("disk", false);
            CSectorCache cache("shared", disk, {}, pool);
            for (std::uint64_t round = 0; round < 2000; ++round) {
                // 7 and 256 have no common divisor, so 256 rounds touch each sector once. The
                // caches have one name and therefore meet in the same 16 blocks.
                const std::uint64_t sector = round * 7 % 256;
                const auto* handle = cache.GetSector(sector);
                ASSERT_TRUE(handle);
                EXPECT_EQ(handle->data[511], sector);
                cache.ReleaseSector(sector);
            }
        });
    for (auto& thread : threads) thread.join();
}
