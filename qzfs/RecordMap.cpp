#include "qzfs/RecordMap.h"

#include <algorithm>

namespace Quzon::QZFS {
namespace {

// So far apart two clusters of a record may lie to be found without their link: 2 MiB of the table.
constexpr std::uint32_t kWidestGap = 65536;

class ChainReader {
public:
    ChainReader(const PartitionAreas& areas, std::uint32_t first, std::uint32_t kibibytes,
                const ReadClusterEntry& entryOf)
        : areas_(areas), first_(first), bytes_(std::uint64_t{kibibytes} * 1024), entryOf_(entryOf) {}

    RecordMap read() {
        if (!follow()) gather();
        RecordMap map;
        for (const std::uint32_t cluster : clusters_)
            add(map, cluster, cluster == clusters_.back() ? lastBytes(map.length) : areas_.clusterBytes());
        map.isWhole = (map.length + 1023) / 1024 == bytes_ / 1024;
        return map;
    }

private:
    std::optional<ClusterEntry> ownEntry(std::uint32_t cluster) const {
        const auto entry = entryOf_(cluster);
        return entry && entry->first == first_ ? entry : std::nullopt;
    }

    // An empty record has a cluster, too.
    std::uint64_t expected() const {
        return std::max<std::uint64_t>(1, (bytes_ + areas_.clusterBytes() - 1) / areas_.clusterBytes());
    }

    // By the links, as long as they are sound. Chains only run forward: no damage can make a circle.
    bool follow() {
        for (std::uint32_t at = first_;;) {
            const auto entry = ownEntry(at);
            if (!entry) return false;
            clusters_.push_back(at);
            if (entry->next == ClusterEntry::kLast) return clusters_.size() == expected();
            if (entry->next <= at || entry->next >= areas_.clusters) return false;
            at = entry->next;
        }
    }

    // By the clusters that name the record.
    void gather() {
        clusters_ = {first_};
        std::vector<std::uint32_t> unnamed, skipped;
        for (std::uint32_t at = first_ + 1; at < areas_.clusters && clusters_.size() < expected(); ++at) {
            if (at - clusters_.back() > kWidestGap) break;
            const auto entry = entryOf_(at);
            if (entry && entry->first == first_) {
                clusters_.push_back(at);
                unnamed.insert(unnamed.end(), skipped.begin(), skipped.end());
                skipped.clear();
            } else if (!entry || !areas_.holdsRecords(entry->first) || entry->first > at) {
                skipped.push_back(at);
            }
        }
        // Clusters in between that name nobody are its own when just as many are missing.
        if (clusters_.size() + unnamed.size() != expected()) return;
        clusters_.insert(clusters_.end(), unnamed.begin(), unnamed.end());
        std::ranges::sort(clusters_);
    }

    std::uint64_t lastBytes(std::uint64_t before) const {
        const auto entry = ownEntry(clusters_.back());
        const bool isKnown =
            entry && entry->next == ClusterEntry::kLast && entry->usedBytes <= areas_.clusterBytes();
        const bool fits = isKnown && (before + entry->usedBytes + 1023) / 1024 == bytes_ / 1024;
        // With nothing missing before it, the size of the record tells that of its end.
        if (!fits && clusters_.size() == expected() && bytes_ >= before) return bytes_ - before;
        return isKnown ? entry->usedBytes : areas_.clusterBytes();
    }

    void add(RecordMap& map, std::uint32_t cluster, std::uint64_t bytes) const {
        const std::uint64_t sector = areas_.sectorOf(cluster);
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
};

}  // namespace

RecordMap mapRecord(const PartitionAreas& areas, std::uint32_t firstCluster, std::uint32_t kibibytes,
                    const ReadClusterEntry& entryOf) {
    return ChainReader(areas, firstCluster, kibibytes, entryOf).read();
}

}  // namespace Quzon::QZFS
