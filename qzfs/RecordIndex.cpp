#include "qzfs/RecordIndex.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "infra/Utils/PackedTime.h"

namespace Quzon::QZFS {
namespace {

constexpr std::size_t kRunSectors = 2048;  // 1 MiB
constexpr const char* kRingUnreadable = "index ring can't be read";
constexpr const char* kTableUnreadable = "cluster table can't be read";

bool IsPlausible(_QZTIME start, _QZTIME end) {
    const auto isTime = [](_QZTIME packed) {
        const SP_TIME time = Infra::unpackTime(packed);
        return time.month >= 1 && time.month <= 12 && time.day >= 1 && time.hour < 24 && time.minute < 60 &&
               time.second < 60;
    };
    return isTime(start) && isTime(end) && start <= end;
}

bool IsEmpty(const std::uint8_t* bytes) {
    return std::all_of(bytes, bytes + IndexEntry::kSize, [](std::uint8_t byte) { return byte == 0; });
}

// Reads what can be read of a damaged disk. Each bad place takes a disk seconds: at first only the page
// around it is given up, after many of them the rest of the run.
class SalvagingReader {
public:
    explicit SalvagingReader(IFileOperator& device) : device_(device) {}

    // What can't be read becomes zeros and is noted as damage.
    void Read(std::uint64_t first, std::span<std::uint8_t> buffer, const char* what) {
        while (true) {
            const std::uint64_t untried = badPages_.CountBefore(first, buffer.size() / kSectorSize);
            std::size_t done = 0;
            const bool isRead = device_.Read(first, buffer.first(untried * kSectorSize), &done);
            first += done;
            buffer = buffer.subspan(done * kSectorSize);
            if (buffer.empty()) return;
            if (!isRead) badPages_.Add(first);
            const std::size_t left = buffer.size() / kSectorSize;
            const std::size_t lost = badPages_.Count() < kMostBadPages
                                         ? std::min(left, BadPages::kSectors - first % BadPages::kSectors)
                                         : left;
            std::ranges::fill(buffer.first(lost * kSectorSize), std::uint8_t{0});
            Note({first, lost, what});
            first += lost;
            buffer = buffer.subspan(lost * kSectorSize);
        }
    }
    void Forget(const char* what) {
        std::erase_if(damage_, [&](const Damage& damage) { return damage.what == what; });
    }
    std::vector<Damage>& GetDamage() { return damage_; }
    BadPages& GetBadPages() { return badPages_; }

private:
    static constexpr std::size_t kMostNotes = 1000, kMostBadPages = 64;

    void Note(const Damage& lost) {
        Damage* last = damage_.empty() ? nullptr : &damage_.back();
        if (last && last->what == lost.what && last->sector + last->sectors == lost.sector)
            last->sectors += lost.sectors;
        else if (damage_.size() < kMostNotes)
            damage_.push_back(lost);
    }

    IFileOperator& device_;
    BadPages badPages_;
    std::vector<Damage> damage_;
};

}  // namespace

class IndexLoader {
public:
    IndexLoader(IFileOperator& device, const PartitionAreas& areas, const Sector& superblock)
        : device_(device), disk_(device), areas_(areas), superblock_(superblock) {}

    RecordIndex Load() {
        const bool wasRestored = superblock_.get(superblock::kRestoreState) == superblock::kRestored;
        index_.lastCluster_ = superblock_.get(superblock::kLastCluster);
        ReadRing();
        ReadHeads();
        if (!wasRestored || isDoubtful_ || !disk_.GetDamage().empty()) SearchClusters();
        if (!wasRestored) index_.lastCluster_ = std::max(index_.lastCluster_, highestUsed_);
        Finish();
        return std::move(index_);
    }

private:
    struct Found {
        RecordEntry record;
        bool isConfirmed;  // by the record's first cluster
    };
    struct Doubtful {
        Found* found;
        std::uint32_t clusters = 0, lastBytes = 0;
        std::optional<RecordEntry> other;  // what wasn't believed about it
    };

    void ReadRing() {
        std::vector<std::uint8_t> ring(std::size_t{areas_.ringEntries} * IndexEntry::kSize / kSectorSize *
                                       kSectorSize);
        disk_.Read(areas_.start + areas_.ring, ring, kRingUnreadable);
        for (std::uint32_t i = 1; i < ring.size() / IndexEntry::kSize; ++i) {
            const std::uint8_t* bytes = &ring[i * IndexEntry::kSize];
            const IndexEntry entry = IndexEntry::Read(bytes);
            if (entry.mark == IndexEntry::kValid && areas_.HoldsRecords(entry.firstCluster))
                found_.push_back({{entry.start, entry.end, entry.firstCluster, 0, i, entry.channel,
                                   entry.type, entry.flags},
                                  false});
            else if (!IsEmpty(bytes))
                isDoubtful_ = true;
        }
        if (found_.size() < Written()) isDoubtful_ = true;
    }

    // How many records there are, as the superblock tells.
    std::size_t Written() const {
        const std::uint32_t head = superblock_.get(superblock::kRingHead),
                            tail = superblock_.get(superblock::kRingTail);
        return tail > head ? tail - head : 0;
    }

    // The records' sizes stand in the cluster table. It is read in the order of the disk, and what lies
    // between two entries is read, too, when that is quicker than to skip it.
    void ReadHeads() {
        constexpr std::uint64_t kWorthSkipping = 256;
        std::vector<Found*> order;
        for (Found& found : found_) order.push_back(&found);
        std::ranges::sort(order, {}, [](const Found* found) { return found->record.firstCluster; });
        const auto sectorOf = [&](const Found* found) {
            return areas_.EntrySectorOf(found->record.firstCluster);
        };
        std::vector<std::uint8_t> buffer;
        for (auto at = order.begin(); at != order.end();) {
            const std::uint64_t first = sectorOf(*at);
            std::uint64_t end = first + 1;
            auto next = at;
            for (; next != order.end() && sectorOf(*next) < end + kWorthSkipping &&
                   sectorOf(*next) < first + kRunSectors;
                 ++next)
                end = sectorOf(*next) + 1;
            buffer.resize((end - first) * kSectorSize);
            disk_.Read(first, buffer, kTableUnreadable);
            for (; at != next; ++at) {
                const std::uint32_t cluster = (*at)->record.firstCluster;
                Confirm(**at, ClusterEntry::Read(
                                  &buffer[(sectorOf(*at) - first) * kSectorSize +
                                          cluster % ClusterEntry::kPerSector * ClusterEntry::kSize]));
            }
        }
    }

    void Confirm(Found& found, const ClusterEntry& head) {
        RecordEntry& record = found.record;
        found.isConfirmed = head.first == record.firstCluster && head.indexNumber == record.indexNumber &&
                            head.start == record.start && head.end == record.end &&
                            head.channel == record.channel && head.type == record.type &&
                            head.flags == record.flags;
        if (found.isConfirmed)
            record.kibibytes = head.kibibytes;
        else
            isDoubtful_ = true;
    }

    // Goes through all clusters for records that the ring has lost or tells otherwise.
    void SearchClusters() {
        std::unordered_map<std::uint32_t, Found*> byNumber;
        for (Found& found : found_) {
            byNumber[found.record.indexNumber] = &found;
            heads_.insert(found.record.firstCluster);
            if (!found.isConfirmed) doubtful_[found.record.firstCluster].found = &found;
        }
        std::vector<RecordEntry> lost;
        std::size_t tooMany = 0;
        ForEachCluster([&](std::uint32_t cluster, const ClusterEntry& entry) {
            if (entry.first != 0) highestUsed_ = cluster;
            const bool isHead =
                entry.first == cluster && entry.indexNumber != 0 && entry.indexNumber < areas_.ringEntries;
            if (isHead) heads_.insert(cluster);
            Measure(cluster, entry);
            if (!isHead) return;
            const RecordEntry head{entry.start,       entry.end,     cluster,    entry.kibibytes,
                                   entry.indexNumber, entry.channel, entry.type, entry.flags};
            const auto known = byNumber.find(entry.indexNumber);
            const auto here = doubtful_.find(cluster);
            const bool isKnown = known != byNumber.end();
            if (isKnown && !known->second->isConfirmed)
                Settle(*known->second, head);
            else if (isKnown && known->second->record.firstCluster == cluster)
                return;  // as the ring tells it
            else if (here != doubtful_.end() && !here->second.found->isConfirmed)
                Settle(*here->second.found, head);  // the number in its first cluster is damaged
            else if (!isKnown && lost.size() < areas_.ringEntries)
                lost.push_back(head);
            else if (!isKnown)
                ++tooMany;
        });
        EndRun(true);
        for (const RecordEntry& record : lost) found_.push_back({record, true});
        const std::size_t repeated = LeaveOutRepeated();
        tooMany += LeaveOutSurplus();
        for (Found& found : found_)
            if (!found.isConfirmed) EstimateSize(found.record);
        Tell(lost.size(), "records are missing in the index and were found by their clusters");
        Tell(settled_, "records are told differently by the index and their clusters");
        Tell(repeated, "entries of the index name a record that another one names");
        Tell(tooMany, "records are more than the index can hold: they were left out");
        Tell(std::max(Written(), found_.size()) - found_.size(), "records are lost");
    }

    // A cluster begins one record, however many entries name it: the one that it confirms, if there is any.
    std::size_t LeaveOutRepeated() {
        std::ranges::sort(found_, {}, [](const Found& found) {
            return std::tuple(found.record.firstCluster, !found.isConfirmed, found.record.indexNumber);
        });
        const auto repeated = std::unique(found_.begin(), found_.end(), [](const Found& a, const Found& b) {
            return a.record.firstCluster == b.record.firstCluster;
        });
        const auto count = static_cast<std::size_t>(found_.end() - repeated);
        found_.erase(repeated, found_.end());
        return count;
    }

    // A table that was made up can have a record in every cluster. The ring's entry 0 is never used.
    std::size_t LeaveOutSurplus() {
        const std::size_t most = std::max(areas_.ringEntries, 1u) - 1;
        if (found_.size() <= most) return 0;
        std::stable_partition(found_.begin(), found_.end(),
                              [](const Found& found) { return found.isConfirmed; });
        const std::size_t count = found_.size() - most;
        found_.erase(found_.end() - static_cast<std::ptrdiff_t>(count), found_.end());
        return count;
    }

    // Counts the clusters of doubtful records. Where the entries of a first cluster and of some behind it are
    // lost, all of them belong to that record, unless another one was being written there at the same time.
    void Measure(std::uint32_t cluster, const ClusterEntry& entry) {
        const auto begins = doubtful_.find(cluster);
        if (entry.first <= cluster && heads_.contains(entry.first)) {
            const auto own = doubtful_.find(entry.first);
            EndRun(entry.first == cluster || (own != doubtful_.end() && run_ == &own->second));
            if (own == doubtful_.end()) return;
            Doubtful& record = own->second;
            ++record.clusters;
            record.lastBytes = entry.usedBytes;
            if (record.other && IsAbout(entry, *record.other)) record.found->record = *record.other;
        } else if (begins != doubtful_.end()) {
            EndRun(true);
            run_ = &begins->second;
            runLength_ = 1;
        } else if (cluster <= index_.lastCluster_) {
            ++runLength_;
        }
    }
    void EndRun(bool isAlone) {
        if (run_) run_->clusters += isAlone ? runLength_ : 1;
        run_ = nullptr;
    }

    void ForEachCluster(const auto& visit) {
        disk_.Forget(kTableUnreadable);  // all of it is read again
        std::vector<std::uint8_t> buffer(kRunSectors * kSectorSize);
        constexpr std::uint32_t kPerRun = kRunSectors * ClusterEntry::kPerSector;
        std::uint32_t run = areas_.firstCluster / kPerRun * kPerRun;
        while (run < areas_.clusters && areas_.EntrySectorOf(run) < device_.Sectors()) {
            const std::uint32_t count = std::min(kPerRun, areas_.clusters - run);
            const std::size_t sectors = (count + ClusterEntry::kPerSector - 1) / ClusterEntry::kPerSector;
            disk_.Read(areas_.EntrySectorOf(run), std::span(buffer).first(sectors * kSectorSize),
                       kTableUnreadable);
            for (std::uint32_t i = 0; i < count; ++i)
                if (run + i >= areas_.firstCluster)
                    visit(run + i, ClusterEntry::Read(&buffer[i * ClusterEntry::kSize]));
            run += count;
        }
    }

    // The ring and a record's first cluster disagree: whichever makes sense is right. If both do, the
    // clusters that follow tell.
    void Settle(Found& found, const RecordEntry& head) {
        ++settled_;
        RecordEntry other = head;
        other.indexNumber = found.record.indexNumber;
        found.record.kibibytes = head.kibibytes;
        found.isConfirmed = true;
        const bool isSame = found.record.firstCluster == head.firstCluster;
        if (!isSame || !IsPlausible(found.record.start, found.record.end)) std::swap(found.record, other);
        if (isSame) doubtful_[head.firstCluster].other = other;
    }
    static bool IsAbout(const ClusterEntry& entry, const RecordEntry& record) {
        return entry.start == record.start && entry.end == record.end && entry.channel == record.channel &&
               entry.type == record.type && entry.flags == record.flags;
    }

    // For a record whose first cluster's entry is lost.
    void EstimateSize(RecordEntry& record) {
        ++settled_;
        const Doubtful& size = doubtful_[record.firstCluster];
        const std::uint64_t last = size.lastBytes > 0
                                       ? std::min<std::uint64_t>(size.lastBytes, areas_.ClusterBytes())
                                       : areas_.ClusterBytes();
        const std::uint64_t bytes = (std::max(size.clusters, 1u) - 1) * areas_.ClusterBytes() + last;
        record.kibibytes = static_cast<std::uint32_t>((bytes + 1023) / 1024);
    }

    void Tell(std::size_t count, const char* what) {
        if (count > 0)
            disk_.GetDamage().push_back({areas_.start + areas_.ring, 0, std::to_string(count) + " " + what});
    }

    void Finish() {
        index_.damage_ = std::move(disk_.GetDamage());
        index_.badPages_ = std::move(disk_.GetBadPages());
        std::ranges::sort(found_, {}, [](const Found& found) {
            return std::pair(found.record.start, found.record.indexNumber);
        });
        index_.nextIndexNumber_ = std::max(superblock_.get(superblock::kRingTail), 1u);
        _QZTIME latest = 0;
        for (const Found& found : found_) {
            index_.records_.push_back(found.record);
            index_.latestEnds_.push_back(latest = std::max(latest, found.record.LatestTime()));
            index_.nextIndexNumber_ = std::max(index_.nextIndexNumber_, found.record.indexNumber + 1);
        }
    }

    const IFileOperator& device_;
    SalvagingReader disk_;
    const PartitionAreas& areas_;
    const Sector& superblock_;
    RecordIndex index_;
    std::vector<Found> found_;
    bool isDoubtful_ = false;
    // Records that their first cluster doesn't confirm, by that cluster.
    std::unordered_map<std::uint32_t, Doubtful> doubtful_;
    std::unordered_set<std::uint32_t> heads_;
    Doubtful* run_ = nullptr;  // whose first cluster's entry was lost just now
    std::uint32_t runLength_ = 0;
    std::size_t settled_ = 0;
    std::uint32_t highestUsed_ = 0;
};

RecordIndex RecordIndex::Load(IFileOperator& device, const PartitionAreas& areas, const Sector& superblock) {
    return IndexLoader(device, areas, superblock).Load();
}

std::size_t RecordIndex::FirstUntil(_QZTIME time) const {
    return static_cast<std::size_t>(std::ranges::lower_bound(latestEnds_, time) - latestEnds_.begin());
}

}  // namespace Quzon::QZFS
