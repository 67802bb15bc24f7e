/*
 * Reads disks that were damaged in a chosen way and checks that the records survive or that the
 * loss is told. The suite makes one sound disk; a test takes a copy in memory, spoils some
 * sectors, and calls read, which goes from the partition table through mounting and the index to
 * the bytes of the records. What comes back is compared with the sources by start time, beside a
 * count of the places told as damaged. The tests after the suite's own work on image files and
 * scan them through the library's calls, save the one of RecordMap, which makes up its cluster
 * entries.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "platform/drive.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/PartitionTable.h"
#include "qzfs/tests/TestDisk.h"

// A sound disk stays as it is; a damaged one gives all that is whole, and says what isn't.

using namespace Quzon::QZFS;

namespace {

constexpr std::size_t kCluster = 32768;

// Two partitions with long and short records, some of them written side by side.
struct Evidence : testing::Test {
    // Each partition gets five records, which begin at 0 to 4 in the first and 5 to 9 in the
    // second. Counted from the first cluster of a partition, record 0 takes cluster 0, the second
    // takes 1 to 21, the third 22, and the last two share 23 to 32 by turns. Many tests rely on
    // this order.
    static void SetUpTestSuite() {
        const TestDisk disk({50, 50});
        sources.clear();
        for (const int part : {0, 1}) {
            const auto partition = disk.write(part);
            for (const std::size_t size : {std::size_t{100}, 20 * kCluster + 7, kCluster})
                add(*partition, {size});
            add(*partition, {5 * kCluster, 5 * kCluster});
        }
        // Taken when both writers are gone, since a partition still open for writing has a
        // superblock that says so.
        sound.sectors = disk.contents();
        sound.size = TestDisk::kSectors;
    }

    // Records of these sizes whose clusters take turns.
    static void add(PartitionWriter& partition, const std::vector<std::size_t>& sizes) {
        std::map<_QZTIME, std::unique_ptr<PartitionWriter::Record>> open;
        for (const std::size_t size : sizes) {
            // The number of records so far serves as start time, which makes it a unique key for
            // the whole disk.
            const auto start = static_cast<_QZTIME>(sources.size());
            sources[start] = someBytes(size, start);
            open[start] = std::make_unique<PartitionWriter::Record>(
                partition, PartitionWriter::About{.channel = 1, .start = start, .end = 1000});
        }
        // The first size sets the number of steps for all, so the sizes of one call must be equal:
        // a longer record would be cut, and a shorter one would be asked for bytes past its end.
        for (std::size_t at = 0; at < sizes.front(); at += kCluster)
            for (const auto& [start, record] : open) {
                const auto rest = std::span(sources[start]).subspan(at);
                EXPECT_TRUE(record->Write(rest.first(std::min(rest.size(), kCluster))));
            }
        for (const auto& [start, record] : open) EXPECT_TRUE(record->Finish());
    }

    static std::shared_ptr<MemoryDisk::State> copy() { return std::make_shared<MemoryDisk::State>(sound); }

    struct Reading {
        std::map<_QZTIME, Bytes> records;
        std::size_t damage = 0;  // places that were told
        // Exact both ways: a record too many, or one found under another start time, counts as
        // incomplete too.
        bool isComplete() const { return records == sources; }
    };

    // Plays the part of a program that opens a disk of unknown state. Mounting has to succeed even
    // on a damaged partition; the damage shows up in the count instead.
    static Reading read(const std::shared_ptr<MemoryDisk::State>& disk) {
        Reading reading;
        std::vector<PartitionDescriptor> partitions;
        CPartitionTableWriter table("disk", std::make_unique<MemoryDisk>(disk));
        if (table.ReadPartitionTable(partitions) != 0) ++reading.damage;
        for (const PartitionDescriptor& place : partitions) {
            const auto partition = std::make_shared<CDriverParam>(std::make_unique<MemoryDisk>(disk));
            EXPECT_EQ(partition->Mount("disk", "disk-0", "0", place.start, place.size), 0);
            reading.damage += partition->GetDamage().size();
            for (const RecordEntry& record : partition->GetIndex().Records()) {
                const auto reader = RecordReader::Open({partition, nullptr}, record.firstCluster);
                // Adds one for a record, whether it can't be opened, has gaps, or has an uncertain
                // length.
                if (!reader || !reader->IsWhole() || !reader->IsLengthExact()) ++reading.damage;
                // A damaged size may claim far more than the disk holds. Such a record is left out
                // here, and the comparison then misses it, rather than filling the memory.
                if (reader && reader->Length() < 100 * kCluster)
                    reading.records[record.start] = readAll(*reader);
            }
        }
        return reading;
    }

    // All sectors but those with the records' own bytes.
    static std::vector<std::uint64_t> tables() {
        std::vector<std::uint64_t> found;
        const auto parts = DivideDisk(TestDisk::kSectors, {50, 50});
        for (const auto& [sector, bytes] : sound.sectors) {
            // Sectors before the second partition count with the first, and so the partition table
            // does too.
            const std::uint64_t start = sector < parts[1].partition.start ? 0 : parts[1].partition.start;
            const Sector& block = sound.sectors.at(start + superblock::kSector);
            const auto areas = CheckAreas(block, parts[start > 0].partition);
            // What lies before a partition's first cluster belongs to its tables.
            if (sector < areas->SectorOf(areas->firstCluster)) found.push_back(sector);
        }
        return found;
    }

    static inline MemoryDisk::State sound;
    static inline std::map<_QZTIME, Bytes> sources;  // by start time
};

// Changes one sector of an image file in place. Checksums aren't renewed: a change that should
// pass for sound has to seal the sector itself.
void edit(const TestDisk& disk, std::uint64_t sector, const std::function<void(Sector&)>& change) {
    int error = 0;
    const auto drive = platform::Drive::open(disk.path(), error);
    Sector bytes;
    drive->read(sector, bytes.Bytes());
    change(bytes);
    drive->write(sector, bytes.Bytes());
}

}  // namespace

// The ground for the other tests: an untouched copy reads complete, tells no damage and isn't
// written to.
TEST_F(Evidence, IsWhatTheTestsTakeItFor) {
    const auto disk = copy();
    const Reading reading = read(disk);
    EXPECT_TRUE(reading.isComplete());
    EXPECT_EQ(reading.damage, 0u);
    EXPECT_EQ(disk->writes, 0);
}

TEST_F(Evidence, OneBadSectorIsNeverSilent) {
    std::size_t complete = 0;
    const auto places = tables();
    for (const std::uint64_t sector : places) {
        const auto disk = copy();
        disk->unreadable = {sector};
        const Reading reading = read(disk);
        // Every record must still be listed. Its bytes may have suffered, but then some damage has
        // to be told.
        EXPECT_EQ(reading.records.size(), sources.size()) << "sector " << sector;
        EXPECT_TRUE(reading.isComplete() || reading.damage > 0) << "sector " << sector;
        EXPECT_EQ(disk->writes, 0);
        complete += reading.isComplete();
    }
    // All but the cluster entries of the records themselves can be lost without any loss.
    EXPECT_GE(complete + 8, places.size());
}

// Each try takes a failing disk seconds.
TEST_F(Evidence, ABadPageOfATableIsTriedOnce) {
    const auto disk = copy();
    const std::uint64_t entries = disk->sectors.at(superblock::kSector).get(superblock::kEntryTable);
    constexpr std::uint64_t kPages = 20;  // all records of the first partition have their entries there
    for (std::uint64_t i = 0; i < kPages * BadPages::kSectors; ++i) disk->unreadable.insert(entries + i);
    EXPECT_EQ(read(disk).records.size(), sources.size());
    // Exactly one failed read for a page: trying again, or going on sector by sector, would raise
    // the number.
    EXPECT_EQ(disk->failures, kPages);
}

TEST_F(Evidence, ADamagedLinkLosesNothing) {
    const auto disk = copy();
    const Sector block = disk->sectors.at(superblock::kSector);
    // The first record has 100 bytes and so takes a single cluster; the second begins right behind
    // it.
    const std::uint32_t first = block.get(superblock::kReservedClusters) + 1;  // of the second record
    const auto change = [&](std::uint32_t cluster, auto&& with) {
        Sector& sector =
            disk->sectors[block.get(superblock::kEntryTable) + cluster / ClusterEntry::kPerSector];
        std::uint8_t* bytes = sector.data() + cluster % ClusterEntry::kPerSector * ClusterEntry::kSize;
        ClusterEntry entry = ClusterEntry::Read(bytes);
        with(entry);
        entry.Write(bytes);
    };
    // All five changes hit clusters of the second record, which runs from first to first + 20. A
    // circle, an early end, an empty entry and a jump from first + 11 to first + 15 each break the
    // chain, while the untouched entries still name the record they belong to.
    change(first + 2, [&](ClusterEntry& entry) { entry.next = first; });  // a circle
    change(first + 5, [](ClusterEntry& entry) { entry.next = ClusterEntry::kLast; });
    change(first + 8, [](ClusterEntry& entry) { entry = {}; });
    change(first + 11, [](ClusterEntry& entry) { entry.next += 3; });
    EXPECT_TRUE(read(disk).isComplete());
    // Here the link is right and the owner is wrong: first + 1 lies within the same record, so the
    // entry points to something that isn't a record at all.
    change(first + 14, [&](ClusterEntry& entry) { entry.first = first + 1; });  // no record begins there
    EXPECT_TRUE(read(disk).isComplete());
}

TEST_F(Evidence, ADamagedTimeIsKnownByTheOtherClusters) {
    const Sector block = sound.sectors.at(superblock::kSector);
    const std::uint32_t first = block.get(superblock::kReservedClusters) + 1;  // of the second record
    const std::uint64_t head = block.get(superblock::kEntryTable) + first / ClusterEntry::kPerSector;
    // The start time stands in the ring and in the record's first cluster entry. One of them is
    // spoilt in each round, so the two contradict each other and the remaining clusters must
    // settle it. The second record has slot 2 of the ring, because slot 0 isn't used.
    for (const auto& [sector, start] :
         {std::pair(std::uint64_t{block.get(superblock::kRing)}, 2 * IndexEntry::kSize),
          std::pair(head, first % ClusterEntry::kPerSector * ClusterEntry::kSize + 8)}) {
        const auto disk = copy();
        disk->sectors[sector].data()[start] ^= 32;
        const Reading reading = read(disk);
        EXPECT_TRUE(reading.isComplete()) << "sector " << sector;
        EXPECT_GT(reading.damage, 0u);
    }
}

TEST_F(Evidence, RecordsWithoutAnyEntryAreToldAsLost) {
    const auto disk = copy();
    const Sector block = disk->sectors.at(superblock::kSector);
    // Takes away the index entries and, with the same blow, the entry of the first record's first
    // cluster. Either loss alone could be made up from the other side.
    disk->sectors.erase(block.get(superblock::kRing));
    disk->sectors.erase(block.get(superblock::kEntryTable) +
                        block.get(superblock::kReservedClusters) / ClusterEntry::kPerSector);
    const Reading reading = read(disk);
    EXPECT_LT(reading.records.size(), sources.size());
    EXPECT_EQ(reading.damage, 2u) << "some were found by their clusters, others not at all";
}

// Whoever makes up a disk would let it list a few records millions of times.
TEST_F(Evidence, ListsEachRecordOnce) {
    const Sector block = sound.sectors.at(superblock::kSector);
    const std::uint32_t first = block.get(superblock::kReservedClusters);
    const std::uint64_t entries = block.get(superblock::kEntryTable);
    // Mounts the first partition alone. Both disks below contradict themselves, so some damage
    // must be told as well.
    const auto list = [](const std::shared_ptr<MemoryDisk::State>& disk) {
        CDriverParam partition(std::make_unique<MemoryDisk>(disk));
        partition.Mount("disk", "disk-0", "0", 0, DivideDisk(TestDisk::kSectors, {50, 50})[0].partition.size);
        EXPECT_FALSE(partition.GetDamage().empty());
        const auto records = partition.GetIndex().Records();
        return std::vector(records.begin(), records.end());
    };
    {
        SCOPED_TRACE("every entry of the index names the second record");
        const auto disk = copy();
        const std::uint32_t ring = block.get(superblock::kRing);
        const IndexEntry known = IndexEntry::Read(&disk->sectors[ring].data()[2 * IndexEntry::kSize]);
        // Fills the ring from end to end with the second record's entry, across all its sectors.
        for (std::uint32_t i = 0; i < superblock::kRingEntries; ++i) {
            const std::size_t at = i * IndexEntry::kSize;
            known.Write(&disk->sectors[ring + at / kSectorSize].data()[at % kSectorSize]);
        }
        const auto records = list(disk);
        // The five records of the partition come out once each and in order of time: the repeated
        // entry adds nothing, and the four that the ring no longer names are found by their
        // clusters.
        EXPECT_EQ(records.size(), sources.size() / 2);
        for (std::size_t i = 0; i < records.size(); ++i) EXPECT_EQ(records[i].start, i);
    }
    {
        SCOPED_TRACE("every cluster begins a record");
        const auto disk = copy();
        constexpr std::uint32_t kEntries = 64;
        disk->sectors.erase(block.get(superblock::kRing));
        // An entry that names its own cluster as the first looks like the beginning of a record,
        // so this makes a thousand of them.
        for (std::uint32_t cluster = first; cluster < first + 1000; ++cluster)
            ClusterEntry{.next = ClusterEntry::kLast, .first = cluster, .indexNumber = 1}.Write(
                &disk->sectors[entries + cluster / ClusterEntry::kPerSector]
                     .data()[cluster % ClusterEntry::kPerSector * ClusterEntry::kSize]);
        // Both copies get the smaller ring and a fitting checksum, so neither can correct the
        // other.
        for (const std::uint64_t sector : {superblock::kSector, superblock::kCopy}) {
            disk->sectors[sector].set(superblock::kRingCount, kEntries);
            disk->sectors[sector].Seal();
        }
        // The ring's size limits the list to 63, one less than its entries, although a thousand
        // beginnings could be found.
        EXPECT_EQ(list(disk).size(), kEntries - 1);
    }
}

// Each reading of the table elsewhere takes a disk some milliseconds.
TEST(RecordMap, LooksFewOtherRecordsUp) {
    // The record owns each hundredth cluster from 100,000 on. Its 2000 clusters of 32 KiB
    // therefore spread over some 200,000, and nearly all those between belong to others.
    constexpr std::uint32_t kFirst = 100'000, kOwn = 2000;
    PartitionAreas areas{};
    areas.clusterSectors = 64;
    areas.firstCluster = 1;
    areas.clusters = kMostClusters;
    std::uint32_t last = 0;
    int jumps = 0;
    // Its links are lost, and each cluster in between names a record somewhere else.
    const ReadClusterEntry entryOf = [&](std::uint32_t cluster) -> std::optional<ClusterEntry> {
        // A jump is a step back, or one further ahead than the entries of a sector reach; reading
        // on in order costs none.
        jumps += cluster < last || cluster > last + ClusterEntry::kPerSector;
        last = cluster;
        const bool isOwn = cluster >= kFirst && (cluster - kFirst) % 100 == 0;
        const bool isOther = cluster > kFirst && !isOwn;
        // Cluster 100,100 names 100,000 and is the record's own. Cluster 100,001 names 7919, as
        // 100,001 * 7919 leaves that rest, and 7919 names itself, so a record does seem to begin
        // there. Looking up each such claim would take a jump or two per cluster, far beyond the
        // limit below.
        return ClusterEntry{.next = 1, .first = isOwn ? kFirst : isOther ? cluster * 7919 % kFirst : cluster};
    };
    const RecordMap all = MapRecord(areas, kFirst, kOwn * 32, entryOf);
    EXPECT_EQ(all.length, kOwn * areas.ClusterBytes());
    EXPECT_LT(jumps, 2000);
    // No disk has room for this size, so the search runs to the last cluster. It must keep all it
    // found on the way and say that the record isn't whole.
    const RecordMap part = MapRecord(areas, kFirst, 0xFFFFFFFF, entryOf);
    EXPECT_EQ(part.length, (kMostClusters - kFirst) / 100 * areas.ClusterBytes());
    EXPECT_FALSE(part.isWhole);
}

TEST_F(Evidence, LostClusterEntriesLoseNoCluster) {
    const Sector block = sound.sectors.at(superblock::kSector);
    const std::uint64_t entries = block.get(superblock::kEntryTable);
    const std::uint32_t first = block.get(superblock::kReservedClusters) + 1;  // of the second record
    const std::uint64_t begin = entries + first / ClusterEntry::kPerSector;
    // The first of these sectors holds the entry of the record's first cluster, with its size; the
    // second is the one after it in the table.
    for (const std::uint64_t sector : {begin, begin + 1}) {
        const auto disk = copy();
        disk->sectors.erase(sector);
        const Reading reading = read(disk);
        const Bytes& record = reading.records.at(1);
        // The record may come out longer than it was, since the exact number of bytes in its last
        // cluster can be lost with the entry. It must begin with all the original bytes, and any
        // surplus must be told.
        ASSERT_GE(record.size(), sources[1].size()) << "sector " << sector;
        EXPECT_TRUE(std::equal(sources[1].begin(), sources[1].end(), record.begin())) << "sector " << sector;
        EXPECT_TRUE(reading.isComplete() || reading.damage > 0) << "sector " << sector;
    }
}

// Neither shortens a record: its size and its last cluster check each other.
TEST_F(Evidence, ADamagedSizeLosesNothingAndIsTold) {
    const Sector block = sound.sectors.at(superblock::kSector);
    const std::uint32_t first = block.get(superblock::kReservedClusters) + 1;
    // The record has 20 clusters of 32 KiB and 7 bytes, a little over 640 KiB. The sizes tried are
    // none at all, much too small, just too small, and far too large.
    for (const std::uint32_t kibibytes : {0u, 100u, 639u, 100'000'000u}) {
        const auto disk = copy();
        Sector& sector = disk->sectors[block.get(superblock::kEntryTable) + first / ClusterEntry::kPerSector];
        std::uint8_t* bytes = sector.data() + first % ClusterEntry::kPerSector * ClusterEntry::kSize;
        ClusterEntry entry = ClusterEntry::Read(bytes);
        entry.kibibytes = kibibytes;
        entry.Write(bytes);
        const Reading reading = read(disk);
        EXPECT_TRUE(reading.isComplete()) << kibibytes;
        EXPECT_GT(reading.damage, 0u) << kibibytes;
    }
}

TEST_F(Evidence, ShuffledBytesHurtOnlyTheirOwnRecords) {
    const auto places = tables();
    // The fixed seed gives the same 150 rounds in each run, so a failure can be repeated by its
    // number.
    std::minstd_rand random(1);
    for (int round = 0; round < 150; ++round) {
        const auto disk = copy();
        std::set<std::uint64_t> spoilt;
        for (int i = 0; i < 1 + round % 5; ++i) {
            const std::uint64_t sector = places[random() % places.size()];
            // The mask is never 0, so each draw really changes the byte it hits.
            disk->sectors[sector].data()[random() % kSectorSize] ^=
                static_cast<std::uint8_t>(1 + random() % 255);
            spoilt.insert(sector);
        }
        const Reading reading = read(disk);
        // One copy of each pair must be sound. For all else, a record's other half makes up.
        const auto isLost = [&](std::uint64_t a, std::uint64_t b) {
            return spoilt.contains(a) && spoilt.contains(b);
        };
        const std::uint64_t second = DivideDisk(TestDisk::kSectors, {50, 50})[1].partition.start;
        // Leaves out rounds that hit both copies of a superblock, 34 and 66 from the partition's
        // start, or both copies of the partition table, 30 and 62.
        if (isLost(34, 66) || isLost(second + 34, second + 66) || isLost(30, 62)) continue;
        std::size_t same = 0;
        // Asks whether the source exists before using the brackets, which would otherwise add an
        // empty one and change the number compared below.
        for (const auto& [start, bytes] : reading.records)
            same += sources.contains(start) && bytes == sources[start];
        // A spoilt sector may cost one record at most: with 3 of them, 7 of the 10 must come out
        // unchanged.
        EXPECT_GE(same + spoilt.size(), sources.size()) << "round " << round;
    }
}

// A checksum keeps accidents out, not lies: whoever makes up a superblock can seal it.
TEST_F(Evidence, ASealedLieHurtsOnlyItsOwnPartition) {
    constexpr std::uint32_t kLies[] = {0, 1, 64, 100'000, 0x7FFFFFFF, 0xFFFFFFFF};
    const std::uint64_t second = DivideDisk(TestDisk::kSectors, {50, 50})[1].partition.start;
    // Goes through the fields before the mark, four bytes at a time, and pairs them with different
    // cluster counts. Field 8 gets 64 with a count of 0, field 24 gets 0 with a count of 1: the
    // count changes after six fields, when the first lie has run through its list.
    for (std::size_t field = 0; field < superblock::kMark.at; field += 4) {
        const auto disk = copy();
        Sector& block = disk->sectors[second + superblock::kSector];
        block.set(Field<std::uint32_t>{field}, kLies[field / 4 % std::size(kLies)]);
        block.set(Field<std::uint32_t>{superblock::kClusters.at}, kLies[field / 24 % std::size(kLies)]);
        block.Seal();
        // The copy tells the same lie with the same checksum, so nothing sound is left to compare
        // with.
        disk->sectors[second + superblock::kCopy] = block;
        const Reading reading = read(disk);
        // Nothing is asked of the second partition but that reading it comes to an end; the five
        // records of the first must be unharmed.
        for (_QZTIME start = 0; start < sources.size() / 2; ++start)
            EXPECT_TRUE(reading.records.contains(start) && reading.records.at(start) == sources[start])
                << "field " << field;
    }
}

TEST_F(Evidence, RestoresASuperblockFromItsSoundCopy) {
    struct Case {
        const char* name;
        bool isProtected;
        int writes;
    };
    for (const Case& c : {Case{"once", false, 1}, Case{"in memory, when the disk refuses", true, 0}}) {
        SCOPED_TRACE(c.name);
        const auto disk = copy();
        disk->isProtected = c.isProtected;
        // Not sealed again, so the checksum no longer fits and the copy at 66 has to serve.
        disk->sectors[34].set(superblock::kClusters, 5);
        EXPECT_TRUE(read(disk).isComplete());
        // The second reading finds the repaired sector and writes nothing more, hence one write in
        // all. On a protected disk both readings have to do with the copy, and the sector stays
        // spoilt.
        EXPECT_TRUE(read(disk).isComplete());
        EXPECT_EQ(disk->writes, c.writes);
        EXPECT_EQ(disk->sectors == sound.sectors, !c.isProtected);
    }
}

TEST_F(Evidence, RecordsAreFoundWithoutASuperblock) {
    const auto disk = copy();
    disk->sectors.erase(superblock::kSector);
    disk->sectors.erase(superblock::kCopy);
    const Reading reading = read(disk);
    EXPECT_TRUE(reading.isComplete());
    EXPECT_GT(reading.damage, 0u);
    // What was worked out without a superblock is used in memory and not put on the disk.
    EXPECT_EQ(disk->writes, 0);
}

TEST_F(Evidence, TakesTheSuperblockThatBelongsToThePartition) {
    const auto disk = copy();
    const std::uint64_t second = DivideDisk(TestDisk::kSectors, {50, 50})[1].partition.start;
    // This sector has a right checksum but describes the other partition, so a checksum alone
    // can't decide. The copy at 66 is the one that fits.
    disk->sectors[34] = disk->sectors[second + 34];
    EXPECT_TRUE(read(disk).isComplete());
    EXPECT_EQ(disk->writes, 0) << "both copies are whole";
}

TEST_F(Evidence, ABadPlaceInARecordIsPassedBySeeking) {
    const auto disk = copy();
    const auto partition = std::make_shared<CDriverParam>(std::make_unique<MemoryDisk>(disk));
    partition->Mount("disk", "disk-0", "0", 0, DivideDisk(TestDisk::kSectors, {50, 50})[0].partition.size);
    const std::uint32_t first = partition->GetIndex().Records()[1].firstCluster;
    // Sector 600 lies in the record's tenth cluster. Counting from the first cluster's sector
    // works because this record was written alone and its clusters follow one another.
    disk->unreadable = {partition->GetAreas()->SectorOf(first) + 600};
    const auto reader = RecordReader::Open({partition, nullptr}, first);
    // Reads in small steps and in one go. The bad place begins at byte 307,200, so steps of 1000
    // end with a piece of 200 bytes, which must be given out before the failure shows.
    for (const std::size_t size : {std::size_t{1000}, sources[1].size()}) {
        Bytes bytes, buffer(size);
        std::size_t done = 0;
        reader->Seek(0);
        while (reader->Read(buffer, done))
            bytes.insert(bytes.end(), buffer.begin(), buffer.begin() + static_cast<long>(done));
        EXPECT_EQ(bytes.size(), 600 * kSectorSize);
        // The position stays at the beginning of the bad sector, which tells the caller what to
        // seek past.
        EXPECT_EQ(reader->Tell(), 600 * kSectorSize);
        // Fills the gap of one sector from the source, so that the whole can be compared once
        // reading has gone on behind it.
        bytes.resize(bytes.size() + kSectorSize);
        std::copy_n(sources[1].begin() + 600 * kSectorSize, kSectorSize, bytes.end() - kSectorSize);
        reader->Seek(601 * kSectorSize);
        while (reader->Tell() < reader->Length() && reader->Read(buffer, done))
            bytes.insert(bytes.end(), buffer.begin(), buffer.begin() + static_cast<long>(done));
        EXPECT_EQ(bytes, sources[1]);
    }
}

TEST_F(Evidence, ACopyThatEndsEarlyStillGivesWhatItHas) {
    const auto disk = copy();
    const auto areas = CheckAreas(disk->sectors.at(superblock::kSector),
                                  DivideDisk(TestDisk::kSectors, {50, 50})[0].partition);
    // Cuts the disk off before the sixth cluster. The first record has the first of them, which
    // leaves four to the second.
    disk->size = areas->SectorOf(areas->firstCluster + 5);
    const Reading reading = read(disk);
    // Records whose clusters lie beyond the end are still listed, as the tables before them are
    // whole.
    EXPECT_EQ(reading.records.size(), sources.size() / 2);
    EXPECT_EQ(reading.records.at(0), sources[0]);
    EXPECT_EQ(reading.records.at(1), Bytes(sources[1].begin(), sources[1].begin() + 4 * kCluster));
    EXPECT_GT(reading.damage, 0u) << "the second partition is missing";
}

TEST_F(Evidence, PartitionsAreFoundWithoutAnyTable) {
    const auto disk = copy();
    // The partition table and its copy both go, so the partitions have to be found by what stands
    // in them.
    disk->sectors.erase(30);
    disk->sectors.erase(62);
    const Reading reading = read(disk);
    EXPECT_TRUE(reading.isComplete());
    EXPECT_GT(reading.damage, 0u);
}

TEST_F(Evidence, AnInterruptedRecordingLeavesTheOthers) {
    const auto disk = copy();
    for (const std::uint64_t sector : {superblock::kSector, superblock::kCopy}) {
        Sector& block = disk->sectors[sector];
        // Puts the superblock into the state of a recording under way, with a ring end and a last
        // cluster that no longer fit the tables. Both copies agree and are sealed, so it isn't
        // taken for damage to one of them.
        block.set(superblock::kRestoreState, 0);
        block.set(superblock::kRingTail, 1);
        block.set(superblock::kLastCluster, 0);
        block.Seal();
    }
    EXPECT_TRUE(read(disk).isComplete());
    CDriverParam partition(std::make_unique<MemoryDisk>(disk));
    partition.Mount("disk", "disk-0", "0", 0, DivideDisk(TestDisk::kSectors, {50, 50})[0].partition.size);
    const Sector block = partition.GetSuperblock(), before = sound.sectors.at(superblock::kSector);
    // Mounting works both values out from the tables again. They are right in memory, while the
    // disk keeps the old ones.
    EXPECT_EQ(block.get(superblock::kLastCluster), before.get(superblock::kLastCluster));
    EXPECT_EQ(block.get(superblock::kRingTail), before.get(superblock::kRingTail));
    EXPECT_EQ(disk->writes, 0);
}

TEST(ForeignDisk, IsMountedButNeverWrittenTo) {
    const TestDisk disk;
    addRecord(*disk.write(), {.end = 1}, someBytes(1000, 1));
    Sector block;
    // The sector is sealed again after the changes, so the disk isn't turned away for a wrong
    // checksum.
    edit(disk, superblock::kSector, [&](Sector& sector) {
        sector.set(superblock::kLastWritten, sector.get(superblock::kLastCluster) + 1);
        sector.set(superblock::kCleared, 1);
        sector.set(superblock::kCopySector, 0);
        sector.set(superblock::kRestoreState, 0);
        sector.Seal();
        block = sector;
    });
    const std::uint64_t areaTable = block.get(superblock::kAreaTable);
    for (const std::uint64_t sector : {superblock::kCopy, areaTable, areaTable + areas::kCopyDistance})
        edit(disk, sector, [](Sector& bytes) { bytes = {}; });
    // Scanned twice, as the second scan meets a disk that is known already; neither may write.
    const auto before = disk.contents();
    ide_init();
    ide_init();
    EXPECT_TRUE(query().empty());
    std::vector<Damage> damage;
    EXPECT_EQ(QzfsGetDamage(disk.partition(0), damage), QzfsCode::Ok);
    // The partition is known well enough to answer for its damage, though it lists no records.
    EXPECT_EQ(damage.size(), 1u);
    EXPECT_FALSE(disk.write()) << "nobody adds records to it";
    EXPECT_EQ(disk.contents(), before);
}

TEST(DiskScan, KnowsADiskThatAPcHasInitialized) {
    const TestDisk disk;
    addRecord(*disk.write(), {.end = 1}, someBytes(1000, 1));
    // Leaves an empty partition table of the PC's kind: the signature in the last two bytes and no
    // entry.
    edit(disk, 0, [](Sector& sector) {
        sector = {};
        sector.set(Field<std::uint16_t>{510}, 0xAA55);
    });
    ide_init();
    ASSERT_EQ(query().size(), 1u);
    EXPECT_EQ(readAll(query()[0]), someBytes(1000, 1));
    // With partitions of its own it is the PC's disk, whatever is left of the recorder's.
    edit(disk, 0, [](Sector& sector) {
        // The first entry of such a table begins at byte 446: its type is at 450, its first sector
        // at 454 and its length at 458.
        sector.set(Field<std::uint8_t>{450}, 7);
        sector.set(Field<std::uint32_t>{454}, 2048);
        sector.set(Field<std::uint32_t>{458}, 4096);
    });
    ide_init();
    EXPECT_TRUE(query().empty());
}

TEST(DiskScan, KnowsADiskThatAPcHasInitializedWithAReservedPartition) {
    const TestDisk disk;
    addRecord(*disk.write(), {.end = 1}, someBytes(1000, 1));
    // Clears what a GUID partition table takes up: sector 0, the header in 1, and 128 entries of
    // 128 bytes in 2 to 33. The recorder's table at 30 goes with it, while its copy at 62 and the
    // superblock at 34 stay.
    for (std::uint64_t sector = 0; sector < 34; ++sector)
        edit(disk, sector, [](Sector& bytes) { bytes = {}; });
    edit(disk, 0, [](Sector& sector) {
        sector.set(Field<std::uint8_t>{450}, 0xEE);
        sector.set(Field<std::uint32_t>{454}, 1);
        sector.set(Field<std::uint32_t>{458}, 0xFFFFFFFF);
        sector.set(Field<std::uint16_t>{510}, 0xAA55);
    });
    edit(disk, 1, [](Sector& sector) {
        sector.set(Text{0, 8}, "EFI PART");
        sector.set(Field<std::uint64_t>{72}, 2);
        sector.set(Field<std::uint32_t>{80}, 128);
        sector.set(Field<std::uint32_t>{84}, 128);
    });
    // The single entry runs from sector 34 to 32,767, both included, and so lies right over the
    // recorder's superblock. Unlike the PC's partition in the test before, it must not hide the
    // records.
    edit(disk, 2, [](Sector& sector) {
        sector.set(Field<std::uint64_t>{0}, 0x4DB80B5CE3C9E316);
        sector.set(Field<std::uint64_t>{8}, 0xAE1502F02DF97D81);
        sector.set(Field<std::uint64_t>{32}, 34);
        sector.set(Field<std::uint64_t>{40}, 32767);
    });
    ide_init();
    ASSERT_EQ(query().size(), 1u);
    EXPECT_EQ(readAll(query()[0]), someBytes(1000, 1));
}

TEST(DiskScan, KnowsADiskThatHasLostItsBeginning) {
    // The record is in the second partition, out of reach of the damage. The first 64 sectors hold
    // both copies of the partition table and the first partition's superblock, whose copy at 66
    // remains.
    const TestDisk disk({50, 50});
    addRecord(*disk.write(1), {.end = 1}, someBytes(1000, 1));
    for (std::uint64_t sector = 0; sector < 64; ++sector)
        edit(disk, sector, [](Sector& bytes) { bytes = {}; });
    ide_init();
    ASSERT_EQ(query().size(), 1u);
    EXPECT_EQ(readAll(query()[0]), someBytes(1000, 1));
}

TEST(DiskScan, SeesThatAnImageHasGrown) {
    const TestDisk disk;
    // The image is first cut to half and then brought back to full size under the same path, so a
    // size remembered from the scan before would show here.
    for (const std::uint64_t sectors : {TestDisk::kSectors / 2, TestDisk::kSectors}) {
        std::filesystem::resize_file(disk.path(), sectors * kSectorSize);
        ide_init();
        IdeInfo64 info;
        EXPECT_EQ(ide_getinfo64(info), 1);
        EXPECT_EQ(info.sectors[0], sectors);
    }
}
