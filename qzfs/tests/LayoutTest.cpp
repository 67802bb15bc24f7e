/*
 * Checks the checksum, the table positions computed from cluster and partition size, and the
 * placing of an extra area, against fixed numbers. The layout tests let QzfsComputeLayout fill a
 * block, which the later calls then read, check or alter.
 */
#include "qzfs/Layout.h"

#include <gtest/gtest.h>

using namespace Quzon::QZFS;

TEST(QzfsLayout, HasTheChecksumOfRecorders) {
    // This is the check value of CRC-32/MPEG-2, which neither reflects bits nor inverts the
    // result; zlib's CRC-32 gives 0xCBF43926 for the same text.
    EXPECT_EQ(QzfsCrc32(reinterpret_cast<const std::uint8_t*>("123456789"), 9), 0x0376E6E7u);
}

TEST(QzfsLayout, FollowsFromClusterAndPartitionSize) {
    struct Case {
        const char* name;
        std::uint32_t clusterSectors;
        std::uint64_t sectors;
        std::uint32_t entries, kinds, states, data, reserved, clusters, kindTable;
    };
    // In the first row (5,000,000 - 16384) / 64 gives 77869 clusters, and 1562 is a fiftieth of
    // the partition's 78125, rounded down. In the second a fiftieth would be 312500, yet 4608 is
    // expected.
    for (const Case& c :
         {Case{"2.4 GB", 64, 5'000'000, 2048, 8192, 14336, 16384, 1562, 77869, 8352},
          Case{"most reserved", 64, 1'000'000'000, 2048, 978944, 1955840, 1986560, 4608, 15593960, 1009408},
          Case{"odd cluster", 96, 5'000'000, 192, 6400, 12544, 12768, 1041, 51950, 6512},
          Case{"no multiple of 32", 48, 5'000'000, 256, 9472, 18688, 19200, 2083, 103766, 9680}}) {
        SCOPED_TRACE(c.name);
        Sector block;
        std::uint32_t entrySectors = 0, stateSectors = 0;
        ASSERT_TRUE(QzfsComputeLayout(c.clusterSectors, c.sectors, 77, block, entrySectors, stateSectors));
        EXPECT_EQ(block.get(superblock::kEntryTable), c.entries);
        EXPECT_EQ(block.get(superblock::kKindTable), c.kinds);
        EXPECT_EQ(block.get(superblock::kStateTable), c.states);
        EXPECT_EQ(block.get(superblock::kDataArea), c.data);
        EXPECT_EQ(block.get(superblock::kReservedClusters), c.reserved);
        EXPECT_EQ(block.get(superblock::kClusters), c.clusters);
        EXPECT_EQ(block.get(superblock::kKinds), c.kindTable);
        EXPECT_EQ(block.get(superblock::kStart), 77u);
        EXPECT_TRUE(IsCurrentLayout(block));
        EXPECT_EQ(CheckAreas(block, {77, c.sectors}).has_value(), c.clusters <= kMostClusters);
        EXPECT_FALSE(CheckAreas(block, {77, c.sectors / 2}));
        block.set(superblock::kIdentifier, "{no closing brace");
        EXPECT_FALSE(IsCurrentLayout(block));
    }
    Sector block;
    std::uint32_t entrySectors = 0, stateSectors = 0;
    EXPECT_FALSE(QzfsComputeLayout(64, 10240, 0, block, entrySectors, stateSectors))
        << "smaller than its tables";
    EXPECT_FALSE(QzfsComputeLayout(1, ~0ull, 0, block, entrySectors, stateSectors));
}

TEST(QzfsLayout, AddsAnExtraAreaOnlyWhereThereIsRoom) {
    Sector block;
    std::uint32_t entrySectors = 0, stateSectors = 0;
    ASSERT_TRUE(QzfsComputeLayout(64, 5'000'000, 0, block, entrySectors, stateSectors));
    const Sector before = block;
    // That is 75795 clusters. One more is refused with 10 and leaves the block untouched.
    const std::uint32_t room = 77869 - 1562 - 512;
    EXPECT_EQ(QzfsAddExtraArea(block, (room + 1) * 64), 10);
    EXPECT_EQ(block, before);
    EXPECT_EQ(QzfsAddExtraArea(block, 100), 0);
    // 100 sectors need two clusters of 64, so 1562 becomes 1564, and the area starts where the
    // reserved clusters ended before: 99968 + 16384 = sector 116352.
    EXPECT_EQ(block.get(superblock::kReservedClusters), 1564u);
    EXPECT_EQ(block.get(superblock::kExtra), 1562u * 64 + 16384);
    EXPECT_EQ(block.get(superblock::kExtraSectors), 100u);
    EXPECT_EQ(block.get(superblock::kExtraClusters), 2u);
}
