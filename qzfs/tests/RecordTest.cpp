/*
 * Writes records to made-up disks and looks for them again through the query, reader, scan and
 * erase functions. A test opens a PartitionWriter, adds records, closes or destroys the writer,
 * and then calls ide_init, since the mounted disks don't show what was added until they are
 * scanned again. Queries then give _FILE_INFO entries, which serve to open a reader or to find the
 * record before. The list of drives and the device manager are shared by the whole process, so
 * tests that set their own drives empty the list at the end.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>

#include "platform/drivelist.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/PartitionTable.h"
#include "qzfs/tests/MadeUpDisk.h"
#include "qzfs/tests/TestDisk.h"

using namespace Quzon::QZFS;

namespace {

std::string starts(const std::vector<_FILE_INFO>& records) {
    std::string text;
    for (const _FILE_INFO& record : records) text += std::to_string(record.startTime) + " ";
    return text;
}

}  // namespace

TEST(Records, AHundredThousandComeBackInOrder) {
    const TestDisk disk({50, 50});
    constexpr std::uint32_t kEach = 50'000;
    // Only starts that divide by 97 have data, 1000 bytes made from the start itself, so that a
    // record's content can be worked out again from its time.
    const auto dataOf = [](std::uint32_t start) { return someBytes(start % 97 == 0 ? 1000 : 0, start); };
    for (const std::uint32_t part : {0, 1}) {
        const auto partition = disk.write(static_cast<int>(part));
        ASSERT_TRUE(partition);
        // Not in the order of time.
        for (std::uint32_t i = 0; i < kEach; ++i) {
            // 7919 and 50,000 have no common factor, so every start comes once: even ones in
            // partition 0, odd ones in partition 1. For i = 7, 55,433 % 50,000 = 5433 gives 10,866
            // and 10,867. The product stays below 2^32, as 49,999 * 7919 is about 396 million.
            const _QZTIME start = 2 * (i * 7919 % kEach) + part;
            addRecord(*partition, {.channel = static_cast<std::uint8_t>(i), .start = start, .end = start + 5},
                      dataOf(start));
        }
        EXPECT_TRUE(partition->Close());
    }
    ide_init();
    // Room for one more than there should be, so that a surplus record would show.
    const auto records = query({.end = 0xFFFFFFFF}, 2 * kEach + 1);
    ASSERT_EQ(records.size(), 2 * kEach);
    for (std::uint32_t i = 0; i < records.size(); ++i) {
        // The starts from both partitions must merge into 0, 1, 2 and so on without a gap, so a
        // record's place is also its time.
        ASSERT_EQ(records[i].startTime, i);
        ASSERT_TRUE(i % 7 != 0 || readAll(records[i]) == dataOf(i));
    }
    // The record of 4998 ends at 5003, just where the query starts, and still counts. The limit of
    // 10 then stops the list at 5007, long before the end of the query.
    const auto page = query({.start = 5003, .end = 6000}, 10);
    EXPECT_EQ(starts(page), "4998 4999 5000 5001 5002 5003 5004 5005 5006 5007 ");
}

TEST(Records, AreFoundByTimeTypeAndChannel) {
    const TestDisk disk({50, 50});
    const auto first = disk.write(0), second = disk.write(1);
    const auto add = [](PartitionWriter& partition, int channel, int type, _QZTIME start, _QZTIME end) {
        addRecord(partition,
                  {static_cast<std::uint8_t>(channel), static_cast<std::uint8_t>(type), 0, start, end}, {});
    };
    // The arguments are channel, type, start and end. The records overlap across both partitions,
    // and two of them start at 200, to test the order on equal times.
    add(*first, 0, 0, 100, 200);
    add(*second, 1, 1, 150, 160);
    add(*first, 2, 5, 200, 300);
    add(*second, 3, 0, 200, 210);
    add(*first, 255, 16, 50, 400);
    add(*second, 4, 0, 2000, 10);  // its clock was set back
    first->Close();
    second->Close();
    ide_init();

    std::bitset<256> channels;
    channels.set(2).set(255);
    struct Case {
        const char* name;
        QueryCondition condition;
        const char* want;
    };
    // A record matches if it starts before the query's end and ends no earlier than its start. For
    // 170 to 200 that leaves 50-400 and 100-200: 150-160 is over, and those from 200 begin too
    // late.
    for (const Case& c :
         {Case{"all", {.end = 1000}, "50 100 150 200 200 "},
          Case{"the end is not included", {.start = 170, .end = 200}, "50 100 "},
          Case{"one that ends with the start is", {.start = 200, .end = 201}, "50 100 200 200 "},
          Case{"one that is over is not", {.start = 301, .end = 1000}, "50 "},
          Case{"by type", {.recordType = RecordType::Snapshot, .end = 1000}, "200 "},
          Case{"type 0 is a type", {.recordType = 0, .end = 1000}, "100 200 "},
          Case{"by channel", {.end = 1000, .channels = channels}, "50 200 "},
          Case{"by partition", {.end = 1000, .partitions = {disk.partition(1)}}, "150 200 "},
          Case{"without some types", {.end = 1000, .excludedTypes = {{1, 5}, {16, 1}}}, "100 200 "},
          Case{"none", {.start = 401, .end = 1000}, ""},
          Case{"one that ends before it starts", {.start = 1900, .end = 2100}, "2000 "}})
        EXPECT_EQ(starts(query(c.condition)), c.want) << c.name;

    // Gives 50, 100, 200 and 200, so index 2 is the first of the two that start together.
    const auto both = query({.start = 200, .end = 201});
    EXPECT_EQ(both[2].channel, 2) << "on equal times the earlier partition comes first";
    std::uint32_t count = 0;
    // With no room and no buffer the result is 5, as many as match. It is 0 when everything fits,
    // as in DescribeThemselves.
    EXPECT_EQ(QueryRecords({.end = 1000}, count, nullptr), 5);
}

// On another partition, too. Those of other channels don't count, nor do snapshots.
TEST(Records, KnowTheOneBeforeThem) {
    const TestDisk disk({50, 50});
    const auto first = disk.write(0), second = disk.write(1);
    const auto add = [](PartitionWriter& partition, int channel, int type, _QZTIME start) {
        addRecord(partition,
                  {static_cast<std::uint8_t>(channel), static_cast<std::uint8_t>(type), 0, start, start + 10},
                  someBytes(100, start));
    };
    // Of channel 3 the walk must pass 500, 200 and 100. The 300 belongs to channel 4 and the 400
    // is a snapshot, while type 1 at 200 counts like type 0.
    add(*first, 3, 0, 100);
    add(*second, 3, 1, 200);
    add(*second, 4, 0, 300);
    add(*first, 3, RecordType::Snapshot, 400);
    add(*first, 3, 0, 500);
    // A second record with the same channel and time. The walk must tell the two apart, or it
    // would skip one or never get past them.
    add(*first, 3, 0, 500);
    EXPECT_TRUE(first->Close() && second->Close());
    ide_init();
    // The last in the list, one of the two from 500. In the loop the same variable is both the
    // question and the answer, so FindRecordBefore has to allow that.
    _FILE_INFO record = query().back();
    std::string starts;
    while (FindRecordBefore(record, record)) starts += std::to_string(record.startTime) + ' ';
    EXPECT_EQ(starts, "500 200 100 ");
    // Time and channel alone don't identify a record: with a first cluster that fits none, nothing
    // is found, not even an earlier record.
    record.firstCluster = 12345;
    EXPECT_FALSE(FindRecordBefore(record, record));
    EXPECT_FALSE(FindRecordBefore({}, record));
}

TEST(Records, DescribeThemselves) {
    const TestDisk disk;
    auto partition = disk.write();
    addRecord(*partition, {.channel = 7, .type = 5, .flags = 0x81, .start = 10, .end = 20},
              someBytes(1025, 1));
    // Destroying the writer does here what Close does elsewhere, and must come before ide_init.
    partition.reset();
    ide_init();
    std::vector<_FILE_INFO> records(2);
    // A pattern that shows which bytes the query writes: unused fields and entries beyond the
    // count have to keep their 0xEE.
    std::memset(records.data(), 0xEE, records.size() * sizeof(_FILE_INFO));
    // Room on the way in, number of records on the way out.
    std::uint32_t count = 2;
    EXPECT_EQ(QueryRecords({.end = 1000}, count, records.data()), 0);
    EXPECT_EQ(count, 1u);
    const _FILE_INFO& record = records[0];
    EXPECT_EQ(record.channel, 7);
    EXPECT_EQ(record.type, 5);
    EXPECT_EQ(record.isProtected, 1);
    EXPECT_EQ(record.flags, 0x81);
    // Rounded up: 1025 bytes are one more than a KiB.
    EXPECT_EQ(record.kibibytes, 2u);
    EXPECT_EQ(record.devicePath, disk.name());
    EXPECT_EQ(record.partitionName, disk.partition(0));
    EXPECT_EQ(record.unused[0], 0xEE);
    EXPECT_EQ(records[1].type, 0xEE);
}

TEST(Records, WrittenSideBySideAreReadOneByOne) {
    const TestDisk disk;
    constexpr std::size_t kCluster = 32768;
    // Nothing, a single byte, one sector, just a cluster and one byte more, and two long ones,
    // with and without a partly filled end.
    const std::size_t sizes[] = {0, 1, 512, kCluster, kCluster + 1, 40 * kCluster, 33 * kCluster + 1000};
    std::vector<Bytes> sources;
    {
        const auto partition = disk.write();
        // Declared after the partition and so destroyed before it, as the records still refer to
        // their writer.
        std::vector<std::unique_ptr<PartitionWriter::Record>> open;
        for (const std::size_t size : sizes) {
            const auto number = static_cast<std::uint32_t>(sources.size());
            sources.push_back(someBytes(size, number));
            // The start is the record's number, so the query returns the records in the order of
            // the sources.
            open.push_back(std::make_unique<PartitionWriter::Record>(
                *partition, PartitionWriter::About{.start = number, .end = 99}));
        }
        // 10,000 is no multiple of a sector, and every fourth piece or so crosses a cluster border
        // (32,768 / 10,000 = 3.3). As the records take turns, their clusters end up mixed on the
        // disk.
        for (std::size_t at = 0; at < 40 * kCluster; at += 10'000)
            for (std::size_t i = 0; i < open.size(); ++i) {
                // A record that is already complete gets empty writes, which must succeed and add
                // nothing.
                const std::size_t size = at < sizes[i] ? std::min<std::size_t>(10'000, sizes[i] - at) : 0;
                // For an empty piece the offset is set to 0, as at may be far beyond the end of a
                // short source.
                ASSERT_TRUE(open[i]->Write({sources[i].data() + at * (size > 0), size}));
            }
        for (const auto& record : open) ASSERT_TRUE(record->Finish());
    }
    ide_init();
    const auto records = query();
    ASSERT_EQ(records.size(), sources.size());
    for (std::size_t i = 0; i < records.size(); ++i) EXPECT_EQ(readAll(records[i]), sources[i]) << sizes[i];
}

TEST(RecordReader, ServesAnyPositionAndSize) {
    const TestDisk disk;
    const Bytes source = someBytes(1'500'001, 3);
    // The writer is a temporary and gone at the end of this statement, so the record is complete
    // before the scan.
    addRecord(*disk.write(), {.end = 1}, source);
    ide_init();
    _FILE_INFO record = query().at(0);
    RecordReader* reader = nullptr;
    ASSERT_EQ(QzfsOpenRecord(record, reader), QzfsCode::Ok);
    QzfsRecordInfo info;
    EXPECT_EQ(QzfsGetRecordInfo(reader, info), QzfsCode::Ok);
    EXPECT_EQ(info.length, source.size());
    EXPECT_TRUE(info.isWhole);

    struct Case {
        std::uint64_t position;
        std::uint32_t size, want;
        int code;
    };
    Bytes buffer(2'000'000);
    // A read that reaches the end is cut short without an error: from 1,499,999 only 2 bytes are
    // left of 1,500,001. EndOfRecord comes only when there is nothing at all to read. With ~0 as
    // the position, adding the size would overflow, so the bounds check has to manage without that
    // sum.
    for (const Case& c :
         {Case{0, 76, 76, 0}, Case{76, 300'000, 300'000, 0}, Case{1'000'000, 10, 10, 0}, Case{511, 2, 2, 0},
          Case{0, 2'000'000, 1'500'001, 0}, Case{1'499'999, 1'000'000, 2, 0}, Case{1'500'000, 100, 1, 0},
          Case{1'500'001, 100, 0, QzfsCode::EndOfRecord}, Case{~0ull, 100, 0, QzfsCode::EndOfRecord},
          Case{262'144, 262'144, 262'144, 0}}) {
        SCOPED_TRACE(std::to_string(c.position) + "+" + std::to_string(c.size));
        std::uint32_t read = 0;
        std::uint64_t position = 0;
        // Seeking takes any position, even beyond the end, and leaves it to the read to report
        // that.
        EXPECT_EQ(QzfsSeekRecord(reader, c.position), QzfsCode::Ok);
        EXPECT_EQ(QzfsReadRecord(reader, c.size, buffer.data(), read), c.code);
        ASSERT_EQ(read, c.want);
        EXPECT_TRUE(read == 0 || std::equal(buffer.begin(), buffer.begin() + read,
                                            source.begin() + static_cast<long>(c.position)));
        EXPECT_EQ(QzfsTellRecord(reader, position), QzfsCode::Ok);
        // The position moves by what was read, not by what was asked for, and stays put at the
        // end.
        EXPECT_EQ(position, c.position + c.want);
    }
    EXPECT_EQ(QzfsCloseRecord(reader), QzfsCode::Ok);
    EXPECT_EQ(QzfsCloseRecord(reader), QzfsCode::UnknownHandle);
    EXPECT_EQ(QzfsSeekRecord(nullptr, 0), QzfsCode::UnknownHandle);

    // The next cluster still belongs to this long record, but only the first one names it.
    ++record.firstCluster;
    EXPECT_EQ(QzfsOpenRecord(record, reader), QzfsCode::NotFound) << "inside a record";
    EXPECT_FALSE(reader);
    // Leaves no terminating zero, so the name must be compared within the size of its field.
    std::memset(record.partitionName, 'x', sizeof record.partitionName);
    EXPECT_EQ(QzfsOpenRecord(record, reader), QzfsCode::NotFound);
}

TEST(DiskScan, FindsDisksWhereverTheyBegin) {
    const testkit::TempFolder folder;
    const auto place = [&](const char* name, std::initializer_list<std::uint8_t> types, std::size_t recorder,
                           const char* signature) {
        Bytes disk(4000 * kSectorSize);
        // The partition table of a PC's boot sector: entries of 16 bytes from 446, with the type
        // at 4, the first sector at 8 and the length at 12. The sector ends in 55 AA.
        std::size_t entry = 446;
        for (const std::uint8_t type : types) {
            disk[entry + 4] = type;
            // The first partition begins at sector 1000, the second at 16 * 10 + 1000 = 1160.
            Quzon::Infra::putLe<std::uint32_t>(&disk[entry + 8],
                                               static_cast<std::uint32_t>(entry - 446) * 10 + 1000);
            Quzon::Infra::putLe<std::uint32_t>(&disk[entry + 12], 100);
            entry += 16;
        }
        if (types.size() > 0) disk[510] = 0x55, disk[511] = 0xAA;
        std::memcpy(&disk[recorder * kSectorSize], signature, std::strlen(signature));
        testkit::writeFile(folder / name, disk);
        return std::string(folder / name);
    };
    // Four of the seven are listed: both whole disks and the two whose partition begins with the
    // signature. In "a PC's" the signature is at 1100, just behind the partition's sectors 1000 to
    // 1099.
    platform::driveList().setSources(
        {{place("foreign", {}, 0, "NTFS"), place("whole", {}, 0, "QZFS9"),
          place("second partition", {7, 7}, 1160, "QZFS4.1"), place("only partition", {7}, 1000, "QZFS4.1"),
          place("a PC's", {7}, 1100, "QZFS4.1"), folder / "missing",
          place("whole with partitions", {7, 7}, 0, "QZFS4.1")},
         {},
         {}});
    EXPECT_EQ(ide_init(), 1);
    IdeInfo64 info;
    EXPECT_EQ(ide_getinfo64(info), 4);
    // One bit for each listed disk: 1 + 2 + 4 + 8.
    EXPECT_EQ(info.mask, 15u);
    EXPECT_EQ(info.sectors[0], 4000u);
    EXPECT_EQ(info.sectors[1], 100u) << "the partition's own length";
    EXPECT_EQ(info.sectors[2], 100u);
    char path[32];
    EXPECT_TRUE(GetDevicePathByIndex(1, path, sizeof path));
    // Drives that aren't recorders get no index, so index 1 is the drive at place 2, after
    // "foreign" and "whole".
    EXPECT_EQ(path, platform::driveList().scan().at(2).name);
    EXPECT_FALSE(GetDevicePathByIndex(4, path, sizeof path));
    EXPECT_FALSE(GetDevicePathByIndex(1, path, 31));

    DiskDevice device(path);
    ASSERT_EQ(device.Open(), 0);
    Bytes sectors(2 * kSectorSize);
    std::size_t done = 0;
    // Sectors count from where the recorder begins, so this reads sector 1160 of the file.
    EXPECT_EQ(device.Read(0, sectors, done), 0);
    EXPECT_EQ(std::memcmp(sectors.data(), "QZFS", 4), 0);
    // Only sector 99 is left of the partition's 100. The read fails, but done still tells that one
    // sector arrived.
    EXPECT_EQ(device.Read(99, sectors, done), -7);
    EXPECT_EQ(done, 1u);
    // Sectors 97 and 98 are the last pair that may be written; the next line would touch 99.
    EXPECT_EQ(device.Write(97, sectors, done), 0);
    EXPECT_EQ(device.Write(98, sectors, done), -1) << "the last sector is never written";
    platform::driveList().setSources({{}, {}, {}});
    ide_init();
    EXPECT_EQ(ide_getinfo64(info), 0);
}

TEST(DiskScan, SeesRecordsThatAnotherProgramAdded) {
    const TestDisk disk;
    EXPECT_TRUE(query().empty());
    // Each round opens a writer of its own, which must learn from the disk where the one before
    // left off.
    for (const _QZTIME start : {1, 2})
        addRecord(*disk.write(), {.start = start, .end = 2}, someBytes(10, start));
    EXPECT_TRUE(query().empty());
    ide_init();
    const auto records = query();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(readAll(records[0]), someBytes(10, 1)) << "the second must not overwrite the first";
}

TEST(DeviceManager, ErasesNoDiskThatIsRead) {
    const TestDisk disk;
    addRecord(*disk.write(), {.end = 1}, someBytes(1000, 1));
    ide_init();
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    RecordReader* reader = nullptr;
    ASSERT_EQ(QzfsOpenRecord(query().at(0), reader), 0);
    // An open reader blocks both erasing and deleting, until QzfsCloseRecord below lets go of the
    // disk.
    EXPECT_EQ(manager.EraseForWindows(disk.name()), CQZFSDeviceManager::Busy);
    EXPECT_EQ(manager.DeleteDisk(disk.name()), CQZFSDeviceManager::Busy);
    EXPECT_EQ(manager.EraseForWindows("none"), CQZFSDeviceManager::Unknown);
    // Deleting a disk that isn't there is done already, whereas erasing one is an error.
    EXPECT_EQ(manager.DeleteDisk("none"), CQZFSDeviceManager::Done);
    QzfsCloseRecord(reader);
    EXPECT_EQ(FormatDiskByIndex(0), EraseResult::Done);
    EXPECT_EQ(FormatDiskByIndex(1), EraseResult::Refused);
    EXPECT_TRUE(query().empty());
    IdeInfo64 info;
    ide_init();
    EXPECT_EQ(ide_getinfo64(info), 0);
    // Sector 1 holds the clean marker, and nothing else is left below 4096. Data further on stays,
    // as only the front is wiped.
    const auto left = disk.contents();
    EXPECT_EQ(left.begin()->first, 1u);
    EXPECT_GE(std::next(left.begin())->first, 4096u);
}

TEST(DeviceManager, TellsWhetherADiskThatWasNotErasedHasLostSomething) {
    struct Case {
        const char* name;
        bool hasSignature;
        // The limit on the file in bytes: 0 lets no write through, 64 KiB lets only the first 128
        // sectors be written.
        rlim_t written;
        EraseResult result;
        std::size_t records;
    };
    for (const Case& c : {Case{"write protected", true, 0, EraseResult::Refused, 1},
                          Case{"write protected, initialised by a PC", false, 0, EraseResult::Refused, 1},
                          Case{"breaks off", true, 64 * 1024, EraseResult::BrokenOff, 0}}) {
        SCOPED_TRACE(c.name);
        const TestDisk disk;
        addRecord(*disk.write(), {.end = 1}, someBytes(1000, 1));
        int error = 0;
        // Wipes sector 0 where the case has no signature. The disk must still be found with its
        // record.
        EXPECT_TRUE(c.hasSignature || platform::Drive::open(disk.path(), error)->clear(0, 1));
        ide_init();
        // A write beyond the limit raises SIGXFSZ, which ends the process by default. Ignored, it
        // leaves the write to fail with an error.
        std::signal(SIGXFSZ, SIG_IGN);
        rlimit before{};
        getrlimit(RLIMIT_FSIZE, &before);
        // Only the soft limit is lowered. With the hard one kept, the process may raise it again
        // afterwards.
        const rlimit few{c.written, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &few);  // root doesn't feel write protection
        const EraseResult result = FormatDiskByIndex(0);
        // Lifted before the checks, as the limit holds for every file that the process writes, a
        // test log included.
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_EQ(result, c.result);
        EXPECT_EQ(query().size(), c.records);
    }
}

// Whoever makes up a disk could give it 34 partitions whose index is full.
TEST(DeviceManager, ListsNoMoreRecordsThanADiskCanHave) {
    // Each partition has the ring at 128, then the area table, then a sector of entry table and a
    // sector of data for every cluster. That is why kSize adds 2 * kClusters.
    constexpr std::uint32_t kRing = 128, kAreaTable = kRing + reserved::kRingSectors,
                            kEntries = kAreaTable + reserved::kAreaTableSectors,
                            kClusters = superblock::kRingEntries + 1;
    constexpr std::uint64_t kSize = kEntries + 2 * kClusters, kPartitions = 5;
    Bytes ring(superblock::kRingEntries * IndexEntry::kSize);
    // Entry 0 stays empty, so a full ring holds kRingEntries - 1 records. Record i has cluster i
    // to itself.
    for (std::uint32_t i = 1; i < superblock::kRingEntries; ++i)
        IndexEntry{.start = i, .end = i, .firstCluster = i, .mark = IndexEntry::kValid}.Write(
            &ring[i * IndexEntry::kSize]);

    const testkit::TempFolder folder;
    testkit::writeFile(folder / "disk", {});
    // Growing the empty file fills it with zeros, so only the sectors that matter need writing.
    std::filesystem::resize_file(folder / "disk", kPartitions * kSize * kSectorSize);
    const auto disk = CreateFileOperator(OperatorKind::File);
    ASSERT_TRUE(disk->Open(folder / "disk", true));
    std::vector<PartitionDescriptor> partitions;
    for (std::uint64_t start = 0; start < kPartitions * kSize; start += kSize) {
        const PartitionAreas areas{.start = start,
                                   .clusterSectors = 1,
                                   .firstCluster = 1,
                                   .clusters = kClusters,
                                   .entryTable = kEntries,
                                   .dataArea = kEntries + kClusters,
                                   .ring = kRing,
                                   .ringEntries = superblock::kRingEntries,
                                   .areaTable = kAreaTable};
        partitions.push_back({start, kSize});
        EXPECT_TRUE(disk->Write(start + superblock::kSector, MakeSuperblock(areas).Bytes()) &&
                    disk->Write(start + kAreaTable, MakeAreaTable().Bytes()) &&
                    disk->Write(start + kRing, ring));
    }
    // A table takes no more than four partitions, so the fifth goes into an extended list at
    // sector 8.
    Sector last;
    last.set(extended::kMagic, extended::kMagicValue);
    last.set(extended::kStart, partitions.back().start);
    last.set(extended::kSize, kSize);
    last.set(extended::kCount, 1);
    last.Seal();
    partitions.pop_back();
    CPartitionTableWriter writer(folder / "disk", CreateFileOperator(OperatorKind::File));
    ASSERT_TRUE(writer.WritePartitionTable(partitions));
    Sector table;
    // Reads back what the writer made, adds the link to the list and seals it again. Both copies
    // get the same sector, or they would differ.
    disk->Read(table::kSector, table.Bytes());
    table.set(table::kExtended, 8);
    table.Seal();
    EXPECT_TRUE(disk->Write(8, last.Bytes()) && disk->Write(table::kSector, table.Bytes()) &&
                disk->Write(table::kCopy, table.Bytes()));

    platform::driveList().setSources({{folder / "disk"}, {}, {}});
    ide_init();
    std::size_t records = 0, mounted = 0;
    for (const auto& partition : CQZFSDeviceManager::Instance().MountedPartitions()) {
        records += partition->GetIndex().Records().size();
        ++mounted;
    }
    EXPECT_EQ(mounted, kPartitions);
    // All five partitions are mounted, but the records stop at what four full rings hold.
    EXPECT_EQ(records, 4 * (superblock::kRingEntries - 1));
    char path[32];
    EXPECT_TRUE(GetDevicePathByIndex(0, path, sizeof path));
    EXPECT_EQ(QzfsGetListedRecords(path), ListedRecords::Some);
    platform::driveList().setSources({{}, {}, {}});
    ide_init();
}

TEST(DeviceManager, ChecksAPartitionListBeforeAnythingElse) {
    const TestDisk disk;
    const CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    constexpr std::uint64_t sectors = TestDisk::kSectors;
    struct Case {
        const char* name;
        std::vector<std::uint32_t> percents;
        std::uint64_t sectors;
        std::string device;
        int want;
    };
    // The cases with "none" show the order of the checks: a bad list gives BadPartitions although
    // the disk is unknown too, and only a good list gets as far as Unknown.
    for (const Case& c :
         {Case{"fits", {40, 60}, sectors, disk.name(), CQZFSDeviceManager::Done},
          Case{"five", {20, 20, 20, 20, 20}, sectors, "none", CQZFSDeviceManager::BadPartitions},
          Case{"99", {50, 49}, sectors, "none", CQZFSDeviceManager::BadPartitions},
          Case{"an empty one", {100, 0}, sectors, "none", CQZFSDeviceManager::BadPartitions},
          Case{"unknown disk", {100}, sectors, "none", CQZFSDeviceManager::Unknown},
          Case{"another size", {100}, sectors - 1, disk.name(), CQZFSDeviceManager::BadPartitions}})
        EXPECT_EQ(manager.SetPartitionList(c.device, DivideDisk(c.sectors, c.percents)), c.want) << c.name;
    const auto parts = DivideDisk(sectors, {40, 60});
    EXPECT_EQ(parts[1].partition.start, parts[0].partition.size);
    // The partitions follow each other without a gap and leave the disk's last sector free.
    EXPECT_EQ(parts[1].partition.start + parts[1].partition.size, sectors - 1);
}

TEST(RevAreas, AreListedAndReadWithinTheirBounds) {
    const TestDisk disk;
    const Bytes channels = someBytes(3 * kSectorSize, 1), tags = someBytes(kSectorSize, 2);
    {
        const auto partition = disk.write();
        EXPECT_TRUE(partition->AddArea("chinfo", channels));
        EXPECT_TRUE(partition->AddArea("Tagex", tags));
        EXPECT_FALSE(partition->AddArea("a name that is too long", tags));
        EXPECT_FALSE(partition->AddArea("too big", Bytes(100 << 20)));
    }
    ide_init();
    std::vector<NamedArea> areas;
    EXPECT_EQ(QzfsListRevAreas(disk.partition(0), areas), QzfsCode::Ok);
    ASSERT_EQ(areas.size(), 2u);
    RevArea* area = nullptr;
    EXPECT_EQ(QzfsOpenRevArea(disk.partition(0), "none", area), QzfsCode::NotFound);
    ASSERT_EQ(QzfsOpenRevArea(disk.partition(0), "chinfo", area), QzfsCode::Ok);
    Bytes buffer(channels.size());
    EXPECT_EQ(QzfsReadRevArea(area, areas[0].start, areas[0].sectors, buffer), QzfsCode::Ok);
    EXPECT_EQ(buffer, channels);
    EXPECT_EQ(QzfsReadRevArea(area, areas[0].start, areas[0].sectors + 1, buffer), QzfsCode::Failed);
    // A single sector would fit the buffer, but it belongs to the other area: a handle reads only
    // within the area it was opened for.
    EXPECT_EQ(QzfsReadRevArea(area, areas[1].start, 1, buffer), QzfsCode::Failed);
    EXPECT_EQ(QzfsCloseRevArea(area), QzfsCode::Ok);
    EXPECT_EQ(QzfsReadRevArea(area, 0, 0, buffer), QzfsCode::UnknownHandle);
}
