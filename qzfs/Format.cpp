/*
 * Computes the layout of partitions and formats them. LayOut fills a superblock without touching a
 * device; FormatPartition then clears the tables and writes the sectors that stand twice.
 * WriteFormat does so for each partition, between erasing the old signature and writing the new
 * partition table. If a step fails, the later ones are left out, so the table isn't written for a
 * format that broke off.
 */
#include "qzfs/Format.h"

#include "qzfs/PartitionTable.h"

namespace Quzon::QZFS {
namespace {

// Small clusters waste little on short records.
std::uint32_t ClusterSectorsFor(std::uint64_t sectors) {
    constexpr std::uint32_t kLargest = 1 << 20;
    // Doubles at most fourteen times, as 64 * 2^14 is 1 << 20. There it stops, even if the
    // clusters are still too many.
    std::uint32_t clusterSectors = 64;
    while (sectors / clusterSectors > kMostClusters && clusterSectors < kLargest) clusterSectors *= 2;
    return clusterSectors;
}

bool FormatPartition(IFileOperator& device, const PartitionDescriptor& partition) {
    using namespace superblock;
    Sector sector;
    if (!LayOut(partition, sector)) return false;
    // The sectors around the superblock and its copy are empty.
    for (const std::uint64_t at : {kSector, kCopy})
        if (!device.Clear(partition.start + at - 2, 8)) return false;
    // If the format breaks off, this mark remains, and IsOfPartition refuses the superblock.
    sector.set(kMark, kFormattingMark);
    if (!WriteSuperblock(device, sector)) return false;

    const std::uint64_t entries = sector.get(kEntryTable), data = sector.get(kDataArea);
    if (!device.Clear(partition.start + entries, data - entries) ||
        !device.Clear(partition.start + data + reserved::kRing, reserved::kRingSectors) ||
        !device.Clear(partition.start + data + reserved::kLog, reserved::kLogSectors) ||
        !device.Clear(partition.start + data + reserved::kAreaTable, reserved::kAreaTableSectors))
        return false;
    Sector table;
    table.set(areas::kMagic, areas::kMagicText);
    if (!WriteAreaTable(device, partition.start + sector.get(kAreaTable), table)) return false;

    sector.set(kMark, kSoundMark);
    return WriteSuperblock(device, sector);
}

bool WriteTwice(IFileOperator& device, std::uint64_t at, std::uint64_t copy, Sector& sector) {
    // Sealed once and written twice, so both sectors are equal, as CheckMirrors expects.
    sector.Seal();
    return device.Write(at, sector.Bytes()) && device.Write(copy, sector.Bytes());
}

}  // namespace

bool LayOut(const PartitionDescriptor& partition, Sector& superblock) {
    // A mount without a superblock calls this again and must get the layout used for formatting.
    // Another choice of cluster size would hide the records of existing disks then.
    std::uint32_t entrySectors = 0, stateSectors = 0;
    const std::uint32_t clusterSectors = ClusterSectorsFor(partition.size);
    // The product needs 64 bits: 4096 clusters of 1 << 20 sectors make 2^32.
    return QzfsComputeLayout(clusterSectors, partition.size, partition.start, superblock, entrySectors,
                             stateSectors) &&
           std::uint64_t{superblock.get(superblock::kReservedClusters)} * clusterSectors >=
               reserved::kNamedAreas;
}

bool CanFormat(const PartitionDescriptor& partition) {
    Sector superblock;
    return LayOut(partition, superblock);
}

bool WriteSuperblock(IFileOperator& device, Sector& superblock) {
    const std::uint64_t start = superblock.get(superblock::kStart);
    return WriteTwice(device, start + superblock::kSector, start + superblock::kCopy, superblock);
}

bool WriteAreaTable(IFileOperator& device, std::uint64_t at, Sector& table) {
    return WriteTwice(device, at, at + areas::kCopyDistance, table);
}

bool WriteFormat(const std::string& device, const std::vector<PartitionDescriptor>& partitions) {
    CPartitionTableWriter table(device);
    const auto file = CreateFileOperator(OperatorKind::Disk);
    if (!table.EraseSignature() || !file->Open(device, true)) return false;
    for (const PartitionDescriptor& partition : partitions)
        if (!FormatPartition(*file, partition)) return false;
    // What was written must have reached the disk before the table points to it.
    return file->Sync() && table.WritePartitionTable(partitions);
}

}  // namespace Quzon::QZFS
