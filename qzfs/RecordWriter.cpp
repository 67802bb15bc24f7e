/*
 * Adds records and named areas behind what a partition already holds. Open clears the restore
 * state in the superblock, and Close sets it again once the cached entries are flushed; in
 * between, the last cluster and the ring's tail move on in memory only. A record's bytes go out
 * cluster by cluster, while the entry of each cluster waits until its successor is known. Finish
 * ends the chain and enters the record in the ring.
 */
#include "qzfs/RecordWriter.h"

#include <algorithm>

#include "qzfs/Format.h"

namespace Quzon::QZFS {
namespace {

// Filled up with zeros: one byte more than a sector becomes two sectors, and no data stays empty.
std::vector<std::uint8_t> WholeSectors(std::span<const std::uint8_t> data) {
    std::vector<std::uint8_t> padded(data.begin(), data.end());
    padded.resize((data.size() + kSectorSize - 1) / kSectorSize * kSectorSize);
    return padded;
}

}  // namespace

std::unique_ptr<PartitionWriter> PartitionWriter::Open(const CDriverParam& partition) {
    if (!partition.GetAreas()) return nullptr;
    const std::uint64_t start = partition.GetAreas()->start;
    // SectorOf(clusters) is the sector just behind the last cluster, so the difference is the size
    // up to there.
    const std::uint64_t size = partition.GetAreas()->SectorOf(partition.GetAreas()->clusters) - start;
    // Others may have added records since the partition was mounted.
    CDriverParam current;
    auto file = CreateFileOperator(OperatorKind::Disk);
    if (current.Mount(partition.Device(), partition.Name(), "", start, size) != 0 || !current.GetAreas() ||
        current.GetErrorFlag() != CDriverParam::Sound || !file->Open(partition.Device(), true))
        return nullptr;
    std::unique_ptr<PartitionWriter> writer(new PartitionWriter(std::move(file), current));
    // This goes to the disk before anything else is changed: without a successful Close, the
    // superblock there doesn't claim to be restored. If even this write fails, isOpen_ is false
    // and Close does nothing.
    writer->superblock_.set(superblock::kRestoreState, 0);
    writer->isOpen_ = WriteSuperblock(*writer->file_, writer->superblock_);
    return writer->isOpen_ ? std::move(writer) : nullptr;
}

// The cache gets *file_, as the parameter is empty after the move. file_ therefore has to be
// declared before cache_.
PartitionWriter::PartitionWriter(std::unique_ptr<IFileOperator> file, const CDriverParam& partition)
    : file_(std::move(file)),
      cache_(NewIdentifier(), *file_),
      areas_(*partition.GetAreas()),
      superblock_(partition.GetSuperblock()),
      namedAreas_(partition.GetNamedAreas()) {}

bool PartitionWriter::Close() {
    if (!isOpen_) return true;
    // Cleared first, so a Close that fails isn't tried again: a second call just returns true.
    isOpen_ = false;
    // Entries go before the superblock, which otherwise would tell of a finished state while some
    // of them were still only in the cache.
    if (!cache_.Flush()) return false;
    superblock_.set(superblock::kRestoreState, superblock::kRestored);
    superblock_.set(superblock::kLastWritten, superblock_.get(superblock::kLastCluster));
    superblock_.set(superblock::kLastWrittenToo, superblock_.get(superblock::kLastCluster));
    return WriteSuperblock(*file_, superblock_) && file_->Sync();
}

// On a partition without records the last cluster may lie below the first usable one: with 0 and 3
// the next is 3, with 7 and 3 it is 8.
std::uint32_t PartitionWriter::NextCluster() const {
    return std::max(superblock_.get(superblock::kLastCluster) + 1, areas_.firstCluster);
}

std::uint64_t PartitionWriter::FreeBytes() const {
    // The minimum keeps the difference from wrapping when the partition is full. What a record
    // still holds back in memory isn't taken off yet.
    return (areas_.clusters - std::min(NextCluster(), areas_.clusters)) * areas_.ClusterBytes();
}

std::uint32_t PartitionWriter::TakeCluster() {
    const std::uint32_t cluster = NextCluster();
    // 0 can stand for a full partition, as the next cluster is at least 1. A cluster once taken
    // isn't given back, even if writing to it fails.
    if (cluster >= areas_.clusters) return 0;
    superblock_.set(superblock::kLastCluster, cluster);
    return cluster;
}

// Changes one entry within its sector, so that its neighbours keep their bytes. Cluster entries
// and ring entries both go this way.
bool PartitionWriter::Put(std::uint64_t sector, std::size_t offset, const auto& entry) {
    const auto* handle = cache_.GetSector(sector);
    if (!handle && cache_.Flush()) handle = cache_.GetSector(sector);  // everything in the cache was waiting
    if (!handle) return false;
    entry.Write(handle->data + offset);
    return cache_.ReleaseSector(sector, true);
}

bool PartitionWriter::Record::Write(std::span<const std::uint8_t> data) {
    const std::size_t clusterBytes = partition_.areas_.ClusterBytes();
    while (!data.empty()) {
        // A full cluster waits until more comes: the last one is written by Finish.
        if (pending_.size() == clusterBytes && !WriteCluster()) return false;
        const auto part = data.first(std::min(data.size(), clusterBytes - pending_.size()));
        pending_.insert(pending_.end(), part.begin(), part.end());
        data = data.subspan(part.size());
    }
    return true;
}

bool PartitionWriter::Record::WriteCluster() {
    const std::uint32_t cluster = partition_.TakeCluster();
    if (cluster == 0 || !partition_.file_->Write(partition_.areas_.SectorOf(cluster), WholeSectors(pending_)))
        return false;
    // last_ is 0 until the record has its first cluster, which then names the whole chain. For a
    // later one, the entry of the cluster before it can now be linked to it.
    if (last_ == 0)
        head_.first = cluster;
    else if (!PutLast(cluster))
        return false;
    // Only now, as PutLast has needed the number and the bytes of the cluster before.
    last_ = cluster;
    lastBytes_ = static_cast<std::uint32_t>(pending_.size());
    written_ += pending_.size();
    pending_.clear();
    return true;
}

// The entry of the last cluster, once it is known what follows it.
bool PartitionWriter::Record::PutLast(std::uint32_t next) {
    ClusterEntry entry{.next = next,
                       .first = head_.first,
                       .start = about_.start,
                       .end = about_.end,
                       .usedBytes = lastBytes_,
                       .channel = about_.channel,
                       .type = about_.type,
                       .flags = about_.flags};
    // The head's entry stays in memory until Finish, which alone knows the size and the ring
    // number. For clusters 7, 8 and 9, writing 8 fills head_, writing 9 puts the entry of 8, and
    // Finish puts those of 9 and then 7.
    if (last_ == head_.first) {
        head_ = entry;
        return true;
    }
    return partition_.Put(partition_.areas_.EntrySectorOf(last_),
                          last_ % ClusterEntry::kPerSector * ClusterEntry::kSize, entry);
}

bool PartitionWriter::Record::Finish() {
    Sector& superblock = partition_.superblock_;
    const std::uint32_t number = superblock.get(superblock::kRingTail);
    // A full ring is noticed before the last cluster is written. The order matters: WriteCluster
    // links the cluster before, then PutLast ends the chain at the new one.
    if (number >= partition_.areas_.ringEntries || !WriteCluster() || !PutLast(ClusterEntry::kLast))
        return false;
    // Set after PutLast, which replaces all of head_ when the record has a single cluster. The
    // size is rounded up: 1,025 bytes give 2.
    head_.kibibytes = static_cast<std::uint32_t>((written_ + 1023) / 1024);
    head_.indexNumber = number;
    const IndexEntry index{about_.start, about_.end,   head_.first,       about_.channel,
                           about_.type,  about_.flags, IndexEntry::kValid};
    const PartitionAreas& areas = partition_.areas_;
    constexpr std::uint32_t kPerSector = kSectorSize / IndexEntry::kSize;
    if (!partition_.Put(areas.EntrySectorOf(head_.first),
                        head_.first % ClusterEntry::kPerSector * ClusterEntry::kSize, head_) ||
        !partition_.Put(areas.start + areas.ring + number / kPerSector,
                        number % kPerSector * IndexEntry::kSize, index))
        return false;
    // The tail moves on only after both entries were put, so after a failure the next record gets
    // the same number.
    superblock.set(superblock::kRingTail, number + 1);
    return true;
}

bool PartitionWriter::AddArea(const std::string& name, std::span<const std::uint8_t> data) {
    // A name has to be shorter than its field, so at least one byte behind it is left over.
    if (name.empty() || name.size() >= areas::kName.size || namedAreas_.size() >= areas::kMostEntries)
        return false;
    std::uint64_t start = areas_.dataArea + reserved::kNamedAreas;
    // Behind the area that reaches furthest; gaps aren't filled. With areas at 100 of 20 sectors
    // and at 150 of 10, the next begins at 160.
    for (const NamedArea& area : namedAreas_) start = std::max(start, area.start + area.sectors);
    const auto padded = WholeSectors(data);
    const std::uint64_t sectors = padded.size() / kSectorSize;
    // Named areas have to end before the first cluster that records may use. The product is
    // widened first, as it may not fit into 32 bits.
    const std::uint64_t end = areas_.dataArea + std::uint64_t{areas_.firstCluster} * areas_.clusterSectors;
    if (start + sectors > end || !file_->Write(areas_.start + start, padded)) return false;
    namedAreas_.push_back({name, start, sectors});

    // The table is built anew from the whole list, and written after the data, so that it doesn't
    // name an area whose data failed to get there.
    Sector table;
    table.set(areas::kMagic, areas::kMagicText);
    for (std::size_t i = 0; i < namedAreas_.size(); ++i) {
        table.set(Text{areas::kName.at + i * areas::kEntrySize, areas::kName.size}, namedAreas_[i].name);
        table.set(areas::kStart.Entry(i, areas::kEntrySize), namedAreas_[i].start);
        table.set(areas::kSectors.Entry(i, areas::kEntrySize), namedAreas_[i].sectors);
    }
    return WriteAreaTable(*file_, areas_.start + areas_.areaTable, table);
}

}  // namespace Quzon::QZFS
