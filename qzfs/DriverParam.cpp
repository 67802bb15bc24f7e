/*
 * Mounts one partition of a disk and maps its records for those who read them. Mount opens the
 * device, gets a superblock through Load, fills its gaps in Correct, compares mirrored sectors
 * when the disk reports damage, and reads the record tables. What proves wrong on the way is added
 * to damage_, and the mount goes on with what is left. OpenRecord builds on areas_, index_ and
 * cache_, so it gives null until LoadTables has succeeded. The map of a whole record is shared
 * through a weak pointer, while callers get device handles of their own.
 */
#include "qzfs/DriverParam.h"

#include <algorithm>
#include <array>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzfs/Format.h"
#include "qzfs/PartitionTable.h"

namespace Quzon::QZFS {
namespace {

using namespace Infra;
constexpr LogSource kSource{"VEXOSDK", "Src\\QZFS\\DriverParam"};

// Superblocks of older disks name no copy: there, the sector may hold anything.
constexpr MirroredSector kSuperblock{
    0, superblock::kSector, superblock::kCopy, superblock::kMark,
    [](const Sector& sound) { return sound.get(superblock::kCopySector) == superblock::kCopy; }};

// The places in kSuperblock count from the partition's start, which reads need added. All three
// must move together, or one partition would be judged by the sectors of another.
MirroredSector From(std::uint64_t start, MirroredSector where) {
    where.signature += start;
    where.primary += start;
    where.copy += start;
    return where;
}

// Tells a superblock of this partition from a whole one that belongs elsewhere. The start must
// match exactly, while the partition may be larger than its clusters need.
bool IsOfPartition(const Sector& sector, const PartitionDescriptor& partition) {
    const std::uint32_t clusters = sector.get(superblock::kClusters);
    const std::uint32_t clusterSectors = sector.get(superblock::kClusterSectors);
    // Dividing can't overflow as a product could, but the check for zero must come before it. With
    // 1000 sectors and 64 per cluster, 15 whole clusters fit: a superblock that claims 16 is
    // refused.
    return sector.get(superblock::kMark) == kSoundMark && sector.get(superblock::kStart) == partition.start &&
           clusters != 0 && clusterSectors != 0 && partition.size / clusterSectors >= clusters;
}

// Reads cluster entries one after the other. Sixteen neighbours share a sector: the last one stays at hand.
// Bad pages that the mount has met aren't tried again. Others may be readable the next time.
class EntryReader {
public:
    EntryReader(const PartitionAreas& areas, CSectorCache& cache, IFileOperator& device, BadPages badPages)
        : areas_(areas),
          cache_(cache),
          device_(device),
          badPages_(std::move(badPages)),
          mostBadPages_(badPages_.Count() + kMostNew) {}

    // Null means that the entry's sector couldn't be read. Whether the entry makes sense is for
    // the caller to judge.
    std::optional<ClusterEntry> operator()(std::uint32_t cluster) {
        const std::uint64_t sector = areas_.EntrySectorOf(cluster);
        // A failure is remembered as well: the other entries of an unreadable sector come back
        // empty without another try.
        if (sector != current_) isReadable_ = Read(current_ = sector);
        if (!isReadable_) return std::nullopt;
        // Cluster 35 is entry 3 of its sector, as 35 % 16 = 3.
        return ClusterEntry::Read(sector_.data() + cluster % ClusterEntry::kPerSector * ClusterEntry::kSize);
    }

private:
    // So many tries are enough: a record whose entries are lost is pieced together without them.
    static constexpr std::size_t kMostNew = 8;

    // Uses the shared cache while the block has no known bad page, and reads the sector alone
    // otherwise. Once the limit is reached, sound sectors are refused too, so that a failing disk
    // doesn't hold up OpenRecord, which keeps its lock meanwhile.
    bool Read(std::uint64_t sector) {
        constexpr std::uint64_t kBlock = CSectorCachePool::kBlockSectors;
        if (badPages_.Holds(sector) || badPages_.Count() >= mostBadPages_) return false;
        const std::uint64_t block = sector / kBlock * kBlock;
        if (badPages_.CountBefore(block, kBlock) == kBlock) {
            if (const auto* handle = cache_.GetSector(sector)) {
                // Copied before the release, since the handle's data belongs to the cache.
                std::copy_n(handle->data, kSectorSize, sector_.data());
                return cache_.ReleaseSector(sector);
            }
            FindBadPages(block, kBlock);  // one of them must not hide its neighbours
        }
        // FindBadPages may just have added the page of this very sector. If not, the sector is
        // read past the cache.
        return !badPages_.Holds(sector) && device_.Read(sector, sector_.Bytes());
    }

    // Tries the block page by page. The data is dropped: what counts is whether the read succeeds.
    void FindBadPages(std::uint64_t first, std::uint64_t sectors) {
        std::array<std::uint8_t, BadPages::kSectors * kSectorSize> page;
        for (const std::uint64_t end = first + sectors; first < end; first += BadPages::kSectors)
            if (!device_.Read(first, page)) badPages_.Add(first);
    }

    const PartitionAreas& areas_;
    CSectorCache& cache_;
    IFileOperator& device_;
    BadPages badPages_;
    // Computed from badPages_, so it must stay declared after it. If the mount knew 3 bad pages,
    // the limit is 11.
    const std::size_t mostBadPages_;
    std::uint64_t current_ = 0;  // no table begins there
    bool isReadable_ = false;
    Sector sector_;
};

// The first entry without a name ends the list. One that reaches beyond the partition is skipped,
// and those behind it still count.
std::vector<NamedArea> ReadNamedAreas(const Sector& sector, std::uint64_t partitionSectors) {
    std::vector<NamedArea> found;
    for (std::size_t i = 0; i < areas::kMostEntries; ++i) {
        const std::size_t shift = i * areas::kEntrySize;
        const std::string_view name = sector.get(Text{areas::kName.at + shift, areas::kName.size});
        const std::uint64_t start = sector.get(areas::kStart.Entry(i, areas::kEntrySize));
        const std::uint64_t sectors = sector.get(areas::kSectors.Entry(i, areas::kEntrySize));
        if (name.empty()) break;
        // Compared by subtraction, so that a damaged value can't wrap round. In a partition of
        // 1000 sectors, a start of 900 leaves room for 100, and an area of 200 is left out.
        if (start <= partitionSectors && sectors <= partitionSectors - start)
            found.push_back({std::string(name), start, sectors});
    }
    return found;
}

}  // namespace

bool CDriverParam::MayBeWritten(std::uint64_t start, std::uint64_t size) {
    constexpr std::uint64_t kEnd = 0x200000000;
    // The start is compared first, so the subtraction can't go below zero. From 0x1FFFFFF00 on,
    // 0x100 sectors end exactly at the limit and may be written; 0x101 may not.
    return start == 0 || (start <= kEnd && size <= kEnd - start);
}

int CDriverParam::Mount(const std::string& device, const std::string& partition, const std::string& sequence,
                        std::uint64_t start, std::uint64_t size, bool listsRecords) {
    if (file_->IsOpen()) return 7;
    if (!file_->Open(device, MayBeWritten(start, size))) return 1;
    device_ = device;
    name_ = partition;
    sequence_ = sequence;
    identifier_ = NewIdentifier();
    cache_ = std::make_unique<CSectorCache>(identifier_ + "_" + name_, *file_);

    // A device that is too short is reported, yet mounted. If it has 1000 sectors, a partition of
    // 200 from sector 900 on misses 100, counted from sector 1000.
    const std::uint64_t sectors = file_->Sectors();
    if (start > sectors || size > sectors - start)
        damage_.push_back(
            {sectors, start + size - sectors, "missing: the disk or its copy ends before", true});

    const PartitionDescriptor descriptor{start, size};
    // Load decides which superblock counts, Correct completes it, and LoadTables relies on both.
    // When records aren't to be listed, areas_ stays empty and OpenRecord gives null.
    if (Load(descriptor)) {
        Correct();
        QZ_LOG(kSource, LogLevel::Info, "The qzfs version is : %s\n",
               IsCurrentLayout(superblock_) ? "qzfs_v3" : "qzfs_v2");
        // A rebuilt superblock is left out: lastError_ still tells why the one on the disk was
        // refused, and errorFlag_ stays Damaged.
        if (errorFlag_ != Sound && lastError_ == None) CheckMirrors();
        if (listsRecords)
            LoadTables(descriptor);
        else
            damage_.push_back({start, 0, "the disk has too many records: none of these is listed"});
    }
    Log("Mount");
    for (const Damage& damage : damage_)
        QZ_LOG(kSource, LogLevel::Error, "dev:%s, part:%s, sector %llu: %s\n", device_.c_str(), name_.c_str(),
               static_cast<unsigned long long>(damage.sector), damage.what.c_str());
    return 0;
}

void CDriverParam::Log(const char* what) const {
    constexpr int kDriverType = 38;
    QZ_LOG(kSource, LogLevel::Info,
           "%s, dev:%s, part:%s,uuid:%s, sque:%s, Type: %d, error_flag %u, totol cluster %u, current_cluster "
           "%u, "
           "this:%p\n",
           what, device_.c_str(), name_.c_str(), identifier_.c_str(), sequence_.c_str(), kDriverType,
           errorFlag_, superblock_.get(superblock::kClusters), superblock_.get(superblock::kLastCluster),
           static_cast<const void*>(this));
}

// Takes the mirrored superblock if it fits the partition, else the copy, else one that Rebuild
// computes. It returns true after a rebuild too, but lastError_ and the entry in damage_ remain.
bool CDriverParam::Load(const PartitionDescriptor& partition) {
    auto found = ReadMirroredSector(*file_, From(partition.start, kSuperblock));
    if (found && !IsOfPartition(*found, partition)) {
        // Both may be whole, and one of them left over from somewhere else.
        Sector copy;
        // The copy is read directly, because ReadMirroredSector may have been content with a whole
        // primary that belongs to another partition.
        const bool isRead = file_->Read(partition.start + superblock::kCopy, copy.Bytes());
        if (isRead && IsOfPartition(copy, partition)) found = copy;
    }
    lastError_ = !found ? ReadFailed : IsOfPartition(*found, partition) ? None : NoMatch;
    if (lastError_ != None) {
        damage_.push_back({partition.start + superblock::kSector, 1,
                           found ? "the superblock is damaged" : "the superblock can't be read"});
        return Rebuild(partition);
    }
    superblock_ = *found;
    errorFlag_ = superblock_.get(superblock::kErrorFlag);
    return true;
}

// Where everything lies follows from the size of a partition that this program formatted: its records are
// found without a superblock.
bool CDriverParam::Rebuild(const PartitionDescriptor& partition) {
    // Works on a local block: superblock_ changes only when an area table with the right magic
    // stands where the computed layout expects it. Without this proof, a partition laid out
    // otherwise would be read at the wrong places.
    Sector block;
    if (!LayOut(partition, block)) return false;
    block.set(superblock::kIdentifier, "");
    block.set(superblock::kRestoreState, 0);  // the tables tell what is in use
    const auto places = CheckAreas(block, partition);
    if (!places || !ReadAreaTable(*places)) return false;
    superblock_ = block;
    return true;
}

// Older superblocks leave out what later ones name. None of this goes back to the disk.
void CDriverParam::Correct() {
    using namespace superblock;
    // The fixed areas are known by their distance from the data area. Adding it gives positions
    // from the partition's start.
    const std::uint32_t data = superblock_.get(kDataArea);
    superblock_.set(kDirty, 0);
    if (superblock_.get(kBoundarySector) == 0)
        superblock_.set(kBoundarySector, superblock_.get(kOwnSector) + 4);
    // Some superblocks hold 0 here, others the bare distance from the data area. Either becomes
    // the full position.
    const std::uint32_t log = superblock_.get(kLog);
    if (log == 0 || log == reserved::kLog) {
        superblock_.set(kLog, data + reserved::kLog);
        superblock_.set(kLogSectors, reserved::kLogSectors);
    }
    if (superblock_.get(kAreaTable) == 0 && superblock_.get(kAreaTableSectors) == 0) {
        superblock_.set(kAreaTable, data + reserved::kAreaTable);
        superblock_.set(kAreaTableSectors, reserved::kAreaTableSectors);
    }
}

// The recorder has marked the partition as damaged: it is if one of its sectors still differs from its copy.
void CDriverParam::CheckMirrors() {
    // Starts from sound and lets the first pair that differs decide. A superblock that names no
    // copy leaves nothing to compare.
    errorFlag_ = Sound;
    if (superblock_.get(superblock::kCopySector) != superblock::kCopy) return;
    const std::uint64_t start = superblock_.get(superblock::kStart);
    for (const auto& [primary, copy] : {std::pair(superblock::kSector, superblock::kCopy),
                                        std::pair(superblock::kBoundaries, superblock::kBoundariesCopy)}) {
        // A sector that can't be read counts as different from its copy.
        Sector a, b;
        if (file_->Read(start + primary, a.Bytes()) && file_->Read(start + copy, b.Bytes()) && a == b)
            continue;
        QZ_LOG(kSource, LogLevel::Error, "dev:%s, discovery phy sector %llu\n", device_.c_str(),
               static_cast<unsigned long long>(start + primary));
        damage_.push_back({start + primary, 1, "the sector and its copy differ"});
        errorFlag_ = Damaged;
        return;
    }
}

// A sealed table wins at once, be it the primary or the copy. Failing that, one that has at least
// the magic is used; if both do, the copy replaces the primary.
std::optional<Sector> CDriverParam::ReadAreaTable(const PartitionAreas& places) {
    std::optional<Sector> marked;
    for (const std::uint32_t distance : {0u, areas::kCopyDistance}) {
        Sector sector;
        if (!file_->Read(places.start + places.areaTable + distance, sector.Bytes())) continue;
        if (sector.get(areas::kMagic) != areas::kMagicText) continue;
        if (sector.IsSealed()) return sector;
        marked = sector;
    }
    return marked;
}

void CDriverParam::LoadTables(const PartitionDescriptor& partition) {
    const auto places = CheckAreas(superblock_, partition);
    const auto table = places ? ReadAreaTable(*places) : std::nullopt;
    if (!table) {
        damage_.push_back({partition.start, 0,
                           "the record tables are of unknown make or can't be read: no record is listed"});
        return;
    }
    // From here on OpenRecord can find records. The return above leaves areas_ empty.
    areas_ = places;
    namedAreas_ = ReadNamedAreas(*table, partition.size);
    // Here the flag decides about the log lines alone: the index is loaded in either case.
    const bool isRestored = superblock_.get(superblock::kRestoreState) == superblock::kRestored;
    if (!isRestored) Log("be_restore");
    index_ = RecordIndex::Load(*file_, *places, superblock_);
    // In memory the superblock now follows the tables, and the log line below prints the new last
    // cluster.
    superblock_.set(superblock::kLastCluster, index_.LastCluster());
    superblock_.set(superblock::kRingTail, index_.NextIndexNumber());
    if (!isRestored) Log("af_restore");
    damage_.insert(damage_.end(), index_.GetDamage().begin(), index_.GetDamage().end());
}

std::unique_ptr<IFileOperator> CDriverParam::OpenRecord(std::uint32_t firstCluster,
                                                        std::shared_ptr<const RecordMap>& map) {
    // Held through the whole search, so that callers who want the same whole record at once share
    // one map. It also keeps the cache to one thread at a time.
    std::lock_guard lock(cacheMutex_);
    if (!areas_ || !areas_->HoldsRecords(firstCluster)) return nullptr;
    // This adds an empty entry if there is none. Unless a whole map is stored in it, erase_if
    // below removes it again, since an empty weak pointer counts as expired.
    auto& known = maps_[firstCluster];
    map = known.lock();
    if (!map) map = FindRecord(firstCluster);
    // What was missing may be found the next time.
    if (map && map->isWhole) known = map;
    std::erase_if(maps_, [](const auto& entry) { return entry.second.expired(); });
    return map && map->device ? map->device->Reopen() : nullptr;
}

// Null when there is no such record.
std::shared_ptr<const RecordMap> CDriverParam::FindRecord(std::uint32_t firstCluster) {
    EntryReader entryOf(*areas_, *cache_, *file_, index_.GetBadPages());
    const auto head = entryOf(firstCluster);
    // The first entry of a record names its own cluster as the first. If it doesn't, or can't be
    // read, the size comes from the index; a cluster that begins no record there either gives
    // null.
    const bool isSizeKnown = head && head->first == firstCluster;
    std::uint32_t kibibytes = head ? head->kibibytes : 0;
    if (!isSizeKnown) {
        // Its own entry is damaged, if there is such a record at all.
        const auto record = std::ranges::find(index_.Records(), firstCluster, &RecordEntry::firstCluster);
        if (record == index_.Records().end()) return nullptr;
        kibibytes = record->kibibytes;
    }
    // Passed by reference, so that one reader, with its sector at hand and its bad pages, serves
    // the whole search.
    RecordMap map = MapRecord(*areas_, firstCluster, kibibytes, std::ref(entryOf));
    // A map that rests on the size from the index doesn't count as whole, so OpenRecord won't keep
    // it for the next caller.
    map.isWhole = map.isWhole && isSizeKnown;
    // Readers of this map get handles made of this one. They learn from each other what fails from
    // now on, while older failures are tried once more. Without the handle OpenRecord gives null.
    if (auto device = file_->Reopen()) {
        device->AskAnew();
        map.device = std::move(device);
    }
    if (!map.isWhole)
        QZ_LOG(kSource, LogLevel::Error,
               "dev:%s, part:%s, record %u may not be whole: found %llu of %u KiB\n", device_.c_str(),
               name_.c_str(), firstCluster, static_cast<unsigned long long>(map.length / 1024), kibibytes);
    return std::make_shared<const RecordMap>(std::move(map));
}

}  // namespace Quzon::QZFS
