// Recorder disks that somebody made up: partition table, superblock and record tables under changes, all
// sealed with the right checksums. Mounted, listed, and some records read.

#include <algorithm>
#include <cstdlib>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/ByteReader.h"
#include "qzfs/PartitionTable.h"
#include "qzfs/RecordReader.h"
#include "qzfs/tests/MadeUpDisk.h"
#include "qzfs/tests/MemoryDisk.h"

using namespace Quzon::QZFS;

namespace {

constexpr std::uint64_t kSectors = 40'000;
// Sizes are small to keep an input cheap. The 200 clusters of 8 sectors end before the ring at
// 2000, so no area runs into another on the unchanged disk.
constexpr PartitionAreas kAreas{.start = 0,
                                .clusterSectors = 8,
                                .firstCluster = 2,
                                .clusters = 200,
                                .entryTable = 100,
                                .dataArea = 200,
                                .ring = 2000,
                                .ringEntries = 1000,
                                .areaTable = 20'000};

// Three records of ten clusters each, which take turns.
MemoryDisk::State makeDisk() {
    MemoryDisk::State disk;
    disk.size = kSectors;
    // The writer wants a shared state, but this one is a local variable: the empty deleter keeps
    // the pointer from freeing it. The writer is gone at the end of the statement, before the
    // state is returned.
    CPartitionTableWriter("disk", std::make_unique<MemoryDisk>(
                                      std::shared_ptr<MemoryDisk::State>(&disk, [](MemoryDisk::State*) {})))
        .WritePartitionTable({{0, kSectors}});
    disk.sectors[superblock::kSector] = MakeSuperblock(kAreas);
    disk.sectors[kAreas.areaTable] = MakeAreaTable();
    constexpr std::uint32_t kRecords = 3, kLength = 10;
    // For i = 4 the cluster is 6, its record begins at 3 and the next cluster is 9. From i = 27 on
    // no cluster follows, so the entry gets the end mark. A record's first entry alone carries its
    // size, 10 * 8 / 2 = 40 KiB, and its index number.
    for (std::uint32_t i = 0; i < kRecords * kLength; ++i) {
        const std::uint32_t cluster = kAreas.firstCluster + i, first = kAreas.firstCluster + i % kRecords;
        const bool isHead = cluster == first;
        const ClusterEntry entry{
            .next = i + kRecords < kRecords * kLength ? cluster + kRecords : ClusterEntry::kLast,
            .first = first,
            .start = i % kRecords,
            .end = 100,
            .usedBytes = kAreas.clusterSectors * kSectorSize,
            .kibibytes = isHead ? kLength * kAreas.clusterSectors / 2 : 0,
            .indexNumber = isHead ? 1 + i : 0};
        entry.Write(disk.sectors[kAreas.entryTable + cluster / ClusterEntry::kPerSector].data() +
                    cluster % ClusterEntry::kPerSector * ClusterEntry::kSize);
        // The three records stand in slots 1 to 3 of the ring, as their index numbers say; slot 0
        // stays empty.
        if (isHead)
            IndexEntry{.start = i, .end = 100, .firstCluster = cluster, .mark = IndexEntry::kValid}.Write(
                disk.sectors[kAreas.ring].data() + (1 + i) * IndexEntry::kSize);
    }
    return disk;
}

void look(const std::shared_ptr<MemoryDisk::State>& disk) {
    std::vector<PartitionDescriptor> partitions;
    // The result isn't looked at: whatever partitions come out of a spoilt table are mounted all
    // the same.
    CPartitionTableWriter("disk", std::make_unique<MemoryDisk>(disk)).ReadPartitionTable(partitions);
    for (const PartitionDescriptor& place : partitions) {
        const auto partition = std::make_shared<CDriverParam>(std::make_unique<MemoryDisk>(disk));
        partition->Mount("disk", "disk-0", "0", place.start, place.size);
        const auto records = partition->GetIndex().Records();
        // No change to the disk may make the list as long as the ring or longer. Aborting is how
        // the fuzzer learns of a failure.
        if (records.size() >= superblock::kRingEntries) std::abort();
        // Eight records and 1 MiB of each bound the time and memory that one input can take,
        // whatever length a record claims.
        for (const RecordEntry& record : records.first(std::min<std::size_t>(records.size(), 8))) {
            const auto reader = RecordReader::Open({partition, nullptr}, record.firstCluster);
            if (!reader) continue;
            std::vector<std::uint8_t> bytes(std::min<std::uint64_t>(reader->Length(), 1 << 20));
            std::size_t done = 0;
            reader->Read(bytes, done);
        }
    }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::None);
    return 0;
}

// Each change is a byte for the sector, two for the place in it, and four for what stands there then.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Made once and copied for each input, so that no change carries over to the next and a
    // failure can be repeated from its input alone.
    static const MemoryDisk::State sound = makeDisk();
    constexpr std::uint64_t kPlaces[] = {
        table::kSector,        8,           superblock::kSector, kAreas.entryTable,
        kAreas.entryTable + 1, kAreas.ring, superblock::kSector, kAreas.areaTable};
    const auto disk = std::make_shared<MemoryDisk::State>(sound);
    Quzon::Infra::ByteReader reader({data, size});
    // One change takes 1 + 2 + 4 bytes; a shorter rest is ignored.
    while (reader.left() >= 7) {
        const std::uint64_t place = kPlaces[reader.u8() % std::size(kPlaces)];
        // The place is 508 at most, so the four bytes still end within the sector.
        const std::size_t at = reader.le<std::uint16_t>() % (kSectorSize - 3);
        Sector& sector = disk->sectors[place];
        sector.set(Field<std::uint32_t>{at}, reader.le<std::uint32_t>());
    }
    // Sealing comes after all changes, or the checksums would turn the sector away before its
    // fields are looked at.
    for (const std::uint64_t sealed :
         {table::kSector, std::uint64_t{8}, superblock::kSector, std::uint64_t{kAreas.areaTable}})
        disk->sectors[sealed].Seal();
    // The copies get the same changes, as a sound copy could otherwise take the place of the
    // changed sector.
    disk->sectors[table::kCopy] = disk->sectors[table::kSector];
    disk->sectors[superblock::kCopy] = disk->sectors[superblock::kSector];
    look(disk);
    return 0;
}
