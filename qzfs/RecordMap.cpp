#include "qzfs/RecordMap.h"

#include <algorithm>
#include <map>

namespace Quzon::QZFS {
namespace {

// So far apart two clusters of a record may lie to be found without their link: 2 MiB of the table.
constexpr std::uint32_t kWidestGap = 65536;

// So many other records are looked up to see whether a cluster is theirs. Each lies elsewhere in the table:
// on a disk that was made for it, there would be hours of seeking.
constexpr std::size_t kMostLookedUp = 500;

class ChainReader {
public:
    ChainReader(const PartitionAreas& areas, std::uint32_t first, std::uint32_t kibibytes,
                const ReadClusterEntry& entryOf)
        : areas_(areas), first_(first), bytes_(std::uint64_t{kibibytes} * 1024), entryOf_(entryOf) {}

    RecordMap Read() {
        if (!Follow()) Gather();
        RecordMap map;
        for (const std::uint32_t cluster : clusters_)
            Add(map, cluster, cluster == clusters_.back() ? LastBytes(map.length) : areas_.ClusterBytes());
        map.isWhole = isSizeSure_ && (map.length + 1023) / 1024 == bytes_ / 1024;
        map.isLengthExact = isLengthExact_;
        return map;
    }

private:
    std::optional<ClusterEntry> OwnEntry(std::uint32_t cluster) const {
        const auto entry = entryOf_(cluster);
        return entry && entry->first == first_ ? entry : std::nullopt;
    }

    // Whether a cluster's entry is sound enough to name some record. Behind too many lookups each is
    // believed.
    bool IsNamed(std::uint32_t cluster, const std::optional<ClusterEntry>& entry) {
        if (!entry || !areas_.HoldsRecords(entry->first) || entry->first > cluster) return false;
        const auto known = isHead_.find(entry->first);
        if (known != isHead_.end()) return known->second;
        if (entry->first == cluster || isHead_.size() >= kMostLookedUp) return true;
        const auto head = entryOf_(entry->first);
        return isHead_[entry->first] = head && head->first == entry->first;
    }

    // An empty record has a cluster, too.
    std::uint64_t Expected() const {
        return std::max<std::uint64_t>(1, (bytes_ + areas_.ClusterBytes() - 1) / areas_.ClusterBytes());
    }

    // By the links, as long as they are sound. Chains only run forward: no damage can make a circle.
    bool Follow() {
        for (std::uint32_t at = first_;;) {
            const auto entry = entryOf_(at);
            if (!entry || !(entry->first == first_ || IsLinkedIn(at, *entry))) return false;
            clusters_.push_back(at);
            // A longer chain than the record's size allows is its own all the same: then the size is damaged.
            if (entry->next == ClusterEntry::kLast) return clusters_.size() >= Expected();
            if (entry->next <= at || entry->next >= areas_.clusters) return false;
            at = entry->next;
        }
    }

    // A cluster between two of the record belongs to it, whatever its own entry names.
    bool IsLinkedIn(std::uint32_t cluster, const ClusterEntry& entry) const {
        if (cluster == first_) return false;
        if (entry.next == ClusterEntry::kLast) return clusters_.size() + 1 == Expected();
        return entry.next > cluster && entry.next < areas_.clusters && OwnEntry(entry.next);
    }

    // By the clusters that name the record.
    void Gather() {
        clusters_ = {first_};
        std::vector<std::uint32_t> between, behind;  // clusters that name nobody
        for (std::uint32_t at = first_ + 1; at < areas_.clusters && clusters_.size() < Expected(); ++at) {
            if (at - clusters_.back() > kWidestGap) break;
            const auto entry = entryOf_(at);
            if (entry && entry->first == first_) {
                clusters_.push_back(at);
                between.insert(between.end(), behind.begin(), behind.end());
                behind.clear();
            } else if (!IsNamed(at, entry)) {
                behind.push_back(at);
            }
        }
        // Those in between are its own when just as many are missing, and so may be those behind it.
        const std::size_t found = clusters_.size() + between.size();
        if (found > Expected()) return;
        behind.resize(std::min(behind.size(), Expected() - found));
        if (found + behind.size() != Expected() || !(behind.empty() || GoesOn(found, behind.back()))) return;
        clusters_.insert(clusters_.end(), between.begin(), between.end());
        clusters_.insert(clusters_.end(), behind.begin(), behind.end());
        std::ranges::sort(clusters_);
    }

    // Whether the record went on up to `end`, over clusters that name nobody: it doesn't end before them, and
    // until there it had the disk to itself.
    bool GoesOn(std::size_t found, std::uint32_t end) const {
        const auto last = OwnEntry(clusters_.back());
        const bool isAlone = clusters_.back() - first_ + 1 == found && end - first_ + 1 == Expected();
        return isAlone && !(last && last->next == ClusterEntry::kLast);
    }

    // The entry of the last cluster tells to the byte where the record ends, its size to the KiB. Where they
    // differ, the longer one loses nothing.
    std::uint64_t LastBytes(std::uint64_t before) {
        const auto entry = OwnEntry(clusters_.back());
        const bool isKnown = entry && entry->usedBytes <= areas_.ClusterBytes();
        if (isKnown && (before + entry->usedBytes + 1023) / 1024 == bytes_ / 1024) return entry->usedBytes;
        const std::uint64_t bySize = clusters_.size() == Expected() && bytes_ >= before ? bytes_ - before : 0;
        const std::uint64_t byEntry = isKnown && entry->next == ClusterEntry::kLast ? entry->usedBytes : 0;
        isSizeSure_ = bySize > 0 && !isKnown;
        isLengthExact_ = byEntry > 0 && byEntry >= bySize;
        return std::max(bySize, byEntry) > 0 ? std::max(bySize, byEntry) : areas_.ClusterBytes();
    }

    void Add(RecordMap& map, std::uint32_t cluster, std::uint64_t bytes) const {
        const std::uint64_t sector = areas_.SectorOf(cluster);
        RecordExtent* last = map.extents.empty() ? nullptr : &map.extents.back();
        if (last && last->sector * kSectorSize + last->bytes == sector * kSectorSize)
            last->bytes += bytes;
        else if (bytes > 0)
            map.extents.push_back({map.length, sector, bytes});
        map.length += bytes;
    }

    const PartitionAreas& areas_;
    const std::uint32_t first_;
    const std::uint64_t bytes_;  // of the record, rounded up to KiB
    const ReadClusterEntry& entryOf_;
    std::vector<std::uint32_t> clusters_;
    std::map<std::uint32_t, bool> isHead_;  // of another record, as far as that was looked up
    bool isSizeSure_ = true, isLengthExact_ = true;
};

}  // namespace

RecordMap MapRecord(const PartitionAreas& areas, std::uint32_t firstCluster, std::uint32_t kibibytes,
                    const ReadClusterEntry& entryOf) {
    return ChainReader(areas, firstCluster, kibibytes, entryOf).Read();
}

}  // namespace Quzon::QZFS
