/*
 * Checks how a partition table is written, read back, chosen between its two copies and wiped, on
 * disks kept in memory. Each call to writerOf makes a new writer over the same shared state, so
 * what a test reads comes from the stored sectors and not from an earlier writer. Apart from the
 * refused lists, the tests start from diskWithTwo, then look at its sectors or change them
 * directly. A changed sector is sound again only after Seal, save for versions 2 and 3, which have
 * no checksum. The count of writes shows whether reading also repaired something.
 */
#include "qzfs/PartitionTable.h"

#include <gtest/gtest.h>

#include <cstring>

#include "qzfs/tests/TestDisk.h"

using namespace Quzon::QZFS;

namespace {

constexpr std::uint64_t kSectors = 100'000;

std::shared_ptr<MemoryDisk::State> emptyDisk() {
    auto disk = std::make_shared<MemoryDisk::State>();
    disk->size = kSectors;
    return disk;
}

CPartitionTableWriter writerOf(const std::shared_ptr<MemoryDisk::State>& disk) {
    return CPartitionTableWriter("disk", std::make_unique<MemoryDisk>(disk));
}

// The result and the partitions: "0: 0+500 1000+200".
std::string readTable(const std::shared_ptr<MemoryDisk::State>& disk) {
    // The digit is 0 for a table that could be used, 1 where something was refused and 2 where
    // neither copy could be read. Partitions can follow a 1, so both are compared at once.
    std::vector<PartitionDescriptor> partitions;
    std::string text = std::to_string(writerOf(disk).ReadPartitionTable(partitions)) + ":";
    for (const auto& part : partitions)
        text += " " + std::to_string(part.start) + "+" + std::to_string(part.size);
    return text;
}

std::shared_ptr<MemoryDisk::State> diskWithTwo() {
    auto disk = emptyDisk();
    // EXPECT and not ASSERT, which returns without a value and so doesn't compile in a function
    // that returns one.
    EXPECT_TRUE(writerOf(disk).WritePartitionTable({{0, 500}, {1000, 200}}));
    // Counts from zero again, so that tests see only writes made after the table was there.
    disk->writes = 0;
    return disk;
}

}  // namespace

TEST(PartitionTable, ComesBackAsItWasWritten) {
    const auto disk = diskWithTwo();
    EXPECT_EQ(writerOf(disk).CheckDiskSignature(), CPartitionTableWriter::Sound);
    EXPECT_EQ(readTable(disk), "0: 0+500 1000+200");
    // The table is at sector 30 with a copy at 62, and the second partition has it 30 sectors from
    // its own start: 1000 + 30 = 1030.
    EXPECT_EQ(disk->sectors[30], disk->sectors[62]);
    EXPECT_EQ(disk->sectors[30], disk->sectors[1030]);
    EXPECT_TRUE(HasSignature(disk->sectors[1000]));
    EXPECT_EQ(disk->writes, 0);
}

TEST(PartitionTable, RefusesListsThatCannotBe) {
    const auto disk = emptyDisk();
    // In turn: no partition, five where each begins at the end of the one before, so that only
    // their number is wrong, an overlap in sector 499, and a size of zero.
    const std::vector<PartitionDescriptor> lists[] = {
        {},
        {{0, 10}, {10, 10}, {20, 10}, {30, 10}, {40, 10}},
        {{0, 500}, {499, 10}},
        {{0, 0}},
    };
    for (const auto& list : lists) EXPECT_FALSE(writerOf(disk).WritePartitionTable(list)) << list.size();
    EXPECT_EQ(disk->writes, 0);
}

TEST(PartitionTable, TakesTheSoundCopyAndRestoresTheOther) {
    struct Case {
        const char* name;
        void (*spoil)(MemoryDisk::State&);
        const char* want;
        int writes;
    };
    // One sound copy is enough, and the other is rewritten only if it could be read and was not
    // sound. If both are sound but differ, sector 30 wins and 62 stays as it is.
    for (const Case& c :
         {Case{"mark lost", [](auto& disk) { disk.sectors[30].set(table::kMark, 0); }, "0: 0+500 1000+200",
               1},
          Case{"size changed", [](auto& disk) { disk.sectors[30].set(table::kSize, 7); }, "0: 0+500 1000+200",
               1},
          Case{"copy lost", [](auto& disk) { disk.sectors.erase(62); }, "0: 0+500 1000+200", 1},
          Case{"unreadable: may hold anything", [](auto& disk) { disk.unreadable = {30}; },
               "0: 0+500 1000+200", 0},
          Case{"both sound, but different",
               [](auto& disk) {
                   // Sealed after the change, so the copy has a right checksum and a wrong size.
                   // In "size changed" the same 7 without Seal makes the sector unsound.
                   disk.sectors[62].set(table::kSize, 7);
                   disk.sectors[62].Seal();
               },
               "0: 0+500 1000+200", 0},
          Case{"both lost, nothing to go by",
               [](auto& disk) {
                   disk.sectors[30].set(table::kMark, 0);
                   disk.sectors[62].set(table::kMark, 0);
               },
               "1:", 0},
          Case{"both unreadable",
               [](auto& disk) {
                   disk.unreadable = {30, 62};
               },
               "2:", 0}}) {
        SCOPED_TRACE(c.name);
        const auto disk = diskWithTwo();
        const auto before = disk->sectors;
        c.spoil(*disk);
        EXPECT_EQ(readTable(disk), c.want);
        EXPECT_EQ(disk->writes, c.writes);
        // A repair must bring back the very sectors from before the damage, not just a table that
        // reads the same.
        EXPECT_TRUE(c.writes == 0 || disk->sectors == before);
    }
}

TEST(PartitionTable, ReadsWhatOlderRecordersWrote) {
    struct Case {
        const char* name;
        std::uint32_t version;
        // Where this is false the checksum is left from before the change, which versions 2 and 3
        // must ignore and version 4 must not.
        bool isSealed;
        void (*change)(Sector&);
        const char* want;
    };
    const auto none = [](Sector&) {};
    // Without sizes the places must follow from the superblocks, 34 sectors after each start: 34 -
    // 34 = 0 and 1034 - 34 = 1000. The first partition then reaches to the second, and the old end
    // of 2 stands for sector 8192, as 1000 + 7192 shows.
    const auto legacy = [](Sector& sector) {
        for (const std::size_t i : {0, 1}) {
            sector.set(table::kSize.Entry(i, table::kEntrySize), 0);
            sector.set(table::kSuperblock.Entry(i, table::kEntrySize), i == 0 ? 34 : 1034);
        }
        sector.set(table::kOldEnd.Entry(1, table::kEntrySize), 2);
    };
    for (const Case& c :
         {Case{"version 2 has no checksum", 2, false, none, "0: 0+500 1000+200"},
          Case{"version 3 has none, either", 3, false, none, "0: 0+500 1000+200"},
          Case{"version 4 has one", 4, false, [](Sector& sector) { sector.set(table::kSize, 501); }, "1:"},
          Case{"from the future", 5, true, none, "1:"},
          Case{"no sizes but superblocks", 2, false, legacy, "0: 0+1000 1000+7192"},
          Case{"superblock before the disk", 2, false,
               [](Sector& sector) {
                   sector.set(table::kSize, 0);
                   // 3 is less than 34, so the start would lie before sector 0.
                   sector.set(table::kSuperblock, 3);
               },
               "1:"},
          Case{"first partition elsewhere", 4, true, [](Sector& sector) { sector.set(table::kStart, 5); },
               "1:"}}) {
        SCOPED_TRACE(c.name);
        const auto disk = diskWithTwo();
        Sector& sector = disk->sectors[30];
        sector.set(table::kVersion, c.version);
        c.change(sector);
        if (c.isSealed) sector.Seal();
        disk->sectors[62] = sector;
        EXPECT_EQ(readTable(disk), c.want);
        disk->sectors.erase(62);  // older disks may keep something else there
        readTable(disk);
        // Counts both reads. Only a sealed version 4 gets its copy back, even when its partitions
        // are refused: soundness of the sector and sense of the list are separate checks.
        EXPECT_EQ(disk->writes, c.isSealed && c.version == 4 ? 1 : 0);
    }
}

TEST(PartitionTable, FollowsTheExtendedList) {
    const auto disk = diskWithTwo();
    Sector list;
    list.set(extended::kMagic, extended::kMagicValue);
    list.set(extended::kStart, 2000);
    list.set(extended::kSize, 30);
    list.set(extended::kCount, 1);
    list.Seal();
    disk->sectors[8] = list;
    disk->sectors[30].set(table::kExtended, 8);
    disk->sectors[30].Seal();
    disk->sectors[62] = disk->sectors[30];
    EXPECT_EQ(readTable(disk), "0: 0+500 1000+200 2000+30");
    // Made up to have the same records many times.
    Sector& made = disk->sectors[8];
    for (std::size_t i = 1; i < extended::kMostEntries; ++i) {
        // Start plus size wraps around here: 1001 + (2^64 - 1) gives 1000. Such entries are passed
        // over with result 1, while entry 5 among them is still taken.
        made.set(extended::kStart.Entry(i, extended::kEntrySize), i == 5 ? 3000 : 1000 + i);
        made.set(extended::kSize.Entry(i, extended::kEntrySize), i == 5 ? 10 : ~0ull);
    }
    made.set(extended::kCount, extended::kMostEntries);
    made.Seal();
    EXPECT_EQ(readTable(disk), "1: 0+500 1000+200 2000+30 3000+10");
    // A wrong count drops the whole list, even 2000+30 and 3000+10, which were taken before. Seal
    // makes sure that the count is the reason and not the checksum.
    disk->sectors[8].set(extended::kCount, 31);
    disk->sectors[8].Seal();
    EXPECT_EQ(readTable(disk), "1: 0+500 1000+200") << "the others are still there";
}

TEST(PartitionTable, IsGoneAfterCleaning) {
    const auto disk = diskWithTwo();
    EXPECT_TRUE(writerOf(disk).WriteWindowsCleanMarker());
    EXPECT_EQ(writerOf(disk).CheckDiskSignature(), CPartitionTableWriter::Invalid);
    const std::string text(disk->sectors[1].get(Text{0, 100}));
    int date = 0, hour = 0, rest = 0;
    // Month and day are read as one number of four digits. The starred fields are skipped and not
    // counted, so a full match gives 3.
    EXPECT_EQ(std::sscanf(text.c_str(), "WINDOWS CLEAN QZFS4.1 KEY WORDS - 20%*2d-%4d %2d:%*2d:%2d", &date,
                          &hour, &rest),
              3)
        << text;
    // sscanf also takes numbers without their leading zeros, so the length is checked as well.
    EXPECT_EQ(text.size(), std::strlen("WINDOWS CLEAN QZFS4.1 KEY WORDS - 2024-0315 09:07:05"));
}
