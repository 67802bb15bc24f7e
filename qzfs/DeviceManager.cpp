/*
 * Keeps the known disks with their partitions, and mounts, checks, erases and formats them.
 * AddDisk reads a disk's signature and table and files it with a fingerprint, the sectors by which
 * CheckDisk later sees a change; MountPartition builds on that entry. Methods copy what they need
 * under mutex_ and let go of it while they read or write a disk, so those that store a result
 * afterwards must expect the entry to have changed. Each disk has a token, `readers`, that
 * UsePartition hands out and that makes Release refuse. Erasing and formatting go through Release
 * first, and ReadAgain files the disk anew after a format or a failed erasure.
 */
#include "qzfs/DeviceManager.h"

#include <algorithm>
#include <numeric>

#include "qzfs/Format.h"
#include "qzfs/PartitionTable.h"

namespace Quzon::QZFS {
namespace {

// As many as the partitions hold that a format makes. A disk that was made up could have eight times as many,
// and fill the memory of all who list them.
constexpr std::size_t kMostRecords = table::kEntries * superblock::kRingEntries;

// A sound signature leaves two states, by the table alone. Without one, both must be invalid for
// Foreign or both unreadable for Unreadable; mixtures are Other. An invalid signature beside a
// sound table is Other, for instance, and hasSoundTable tells that case apart.
CQZFSDeviceManager::DiskState StateOf(int signature, int table) {
    using State = CQZFSDeviceManager::DiskState;
    if (signature == CPartitionTableWriter::Sound)
        return table == CPartitionTableWriter::Sound ? State::Sound : State::TableDamaged;
    if (signature == CPartitionTableWriter::Invalid && table == CPartitionTableWriter::Invalid)
        return State::Foreign;
    if (signature == CPartitionTableWriter::Unreadable && table == CPartitionTableWriter::Unreadable)
        return State::Unreadable;
    return State::Other;
}

// Where the superblocks stand among the sectors below.
constexpr std::size_t kFirstSuperblock = 3, kSectorsOfPartition = 2;

// The sectors that change when somebody else formats a disk or adds something to it; zeros if unreadable.
std::vector<Sector> FingerprintOf(IFileOperator& device,
                                  const std::map<std::string, PartitionDescriptor>& partitions) {
    // The order is fixed: three sectors of the disk, then two for each partition in the order of
    // the map. CheckDisk compares whole lists, and GetMarks and ForgetFingerprint find a
    // superblock by its place: 3 for the first partition, 5 for the second.
    std::vector<Sector> sectors;
    const auto add = [&](std::uint64_t at) {
        Sector sector;
        device.Read(at, sector.Bytes());
        sectors.push_back(sector);
    };
    for (const std::uint64_t at : {std::uint64_t{0}, table::kSector, table::kCopy}) add(at);
    for (const auto& [name, partition] : partitions) {
        add(partition.start + superblock::kSector);
        // sectors.back() is the superblock added just above, which tells where the area table
        // begins, counted from the partition's start.
        add(partition.start + sectors.back().get(superblock::kAreaTable));
    }
    return sectors;
}

// The next one comes from the disk itself.
void ForgetFingerprint(const IFileOperator& device,
                       const std::map<std::string, PartitionDescriptor>& partitions,
                       const std::vector<Sector>& fingerprint) {
    // From sector 0 through the table's copy in one go, which spans the sectors between them as
    // well.
    device.Forget(0, table::kCopy + 1);
    std::size_t place = kFirstSuperblock;
    for (const auto& [name, partition] : partitions) {
        device.Forget(partition.start + superblock::kSector, 1);
        // The place comes from the remembered superblock, so nothing has to be read here. If the
        // superblock has changed since and names another place, it differs by itself, and
        // CheckDisk tells Changed anyway.
        device.Forget(partition.start + fingerprint.at(place).get(superblock::kAreaTable), 1);
        place += kSectorsOfPartition;
    }
}

}  // namespace

std::vector<PartitionShare> DivideDisk(std::uint64_t sectors, const std::vector<std::uint32_t>& percents) {
    constexpr std::uint64_t kAlignment = 2048;
    // Leaves out the last sector; a size of 0 must not wrap.
    const std::uint64_t usable = sectors > 0 ? sectors - 1 : 0;
    std::vector<PartitionShare> shares;
    std::uint64_t start = 0, percent = 0;
    for (const std::uint32_t share : percents) {
        percent += share;
        // Divided first: a disk's size times 100 is still far from 64 bits, a made-up one may not be.
        const std::uint64_t end = percent >= 100 ? usable : usable / 100 * percent / kAlignment * kAlignment;
        // A share too small for one step of 2048 sectors gets size 0, which SetPartitionList
        // refuses.
        shares.push_back({share, {start, end > start ? end - start : 0}});
        start = std::max(start, end);
    }
    return shares;
}

CQZFSDeviceManager& CQZFSDeviceManager::Instance() {
    // Never destroyed: records may still be read while the process ends.
    static CQZFSDeviceManager& manager = *new CQZFSDeviceManager;
    return manager;
}

int CQZFSDeviceManager::AddDisk(const std::string& device) {
    {
        std::lock_guard lock(mutex_);
        if (disks_.contains(device)) return Done;
    }
    // Read without the lock, as a failing disk can take long and would hold up all other callers.
    const auto file = CreateFileOperator(OperatorKind::Disk);
    if (!file->Open(device, false)) return NotOpened;
    Disk disk;
    disk.sectors = file->Sectors();
    if (disk.sectors == 0) return ProbeFailed;

    CPartitionTableWriter reader(device);
    const int signature = reader.CheckDiskSignature();
    if (signature == CPartitionTableWriter::NotOpened) return NotOpened;
    std::vector<PartitionDescriptor> partitions;
    // The table is read even when the signature is bad, because the partitions can still be found
    // by it.
    const int table = reader.ReadPartitionTable(partitions);
    disk.state = StateOf(signature, table);
    disk.hasSoundTable = table == CPartitionTableWriter::Sound;
    for (std::size_t i = 0; i < partitions.size(); ++i)
        disk.partitions[device + "-" + std::to_string(i)] = partitions[i];
    disk.fingerprint = FingerprintOf(*file, disk.partitions);

    std::lock_guard lock(mutex_);
    // If another thread added the same disk meanwhile, its entry stays and this one is dropped.
    disks_.emplace(device, std::move(disk));
    return Done;
}

std::vector<Sector> CQZFSDeviceManager::GetFingerprint(const std::string& device) const {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    return disk == disks_.end() ? std::vector<Sector>{} : disk->second.fingerprint;
}

DiskMarks CQZFSDeviceManager::GetMarks(const std::string& device) const {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    if (disk == disks_.end()) return {};
    // Superblocks come first and the disk's sector 0 last. Sectors of zeros are left out: that is
    // how an unreadable one is remembered, and it would tell nothing about the disk.
    DiskMarks marks;
    const auto add = [&](std::uint64_t at, const Sector& sector) {
        if (sector != Sector{}) marks.push_back({at, sector});
    };
    std::size_t place = kFirstSuperblock;
    for (const auto& [name, partition] : disk->second.partitions) {
        const Sector& sector = disk->second.fingerprint.at(place);
        add(partition.start + superblock::kSector, sector);
        // Its copy tells the same where one begins to fail.
        if (IsCurrentLayout(sector)) add(partition.start + superblock::kCopy, sector);
        place += kSectorsOfPartition;
    }
    add(0, disk->second.fingerprint.at(0));
    return marks;
}

int CQZFSDeviceManager::CheckDisk(const std::string& device, bool isAnew) {
    std::map<std::string, PartitionDescriptor> partitions;
    std::vector<Sector> fingerprint;
    {
        std::lock_guard lock(mutex_);
        const auto disk = disks_.find(device);
        if (disk == disks_.end()) return Unknown;
        partitions = disk->second.partitions;
        fingerprint = disk->second.fingerprint;
    }
    // Works on copies from here on, so the disk may be deleted meanwhile without harm to this
    // comparison.
    const auto file = CreateFileOperator(OperatorKind::Disk);
    if (!file->Open(device, false)) return NotOpened;
    if (isAnew) ForgetFingerprint(*file, partitions, fingerprint);
    return FingerprintOf(*file, partitions) == fingerprint ? Done : Changed;
}

// Forgets the disk's partitions, unless one of them is being read from. Called under the lock.
int CQZFSDeviceManager::Release(const std::string& device) {
    const auto disk = disks_.find(device);
    if (disk == disks_.end()) return Unknown;
    // The entry itself holds one reference, so more than one means that a PartitionUse is out. New
    // ones are handed out under the same lock, so none can appear between this test and the
    // erasing below.
    if (disk->second.readers.use_count() > 1) return Busy;
    for (const auto& [name, partition] : disk->second.partitions) mounted_.erase(name);
    // The entry stays, with no partitions but its old fingerprint. Until the disk is added anew,
    // MountPartition answers Unknown for its partitions.
    disk->second.partitions.clear();
    return Done;
}

int CQZFSDeviceManager::DeleteDisk(const std::string& device, bool isGone) {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    if (disk == disks_.end()) return Done;
    // A fresh token has no other holders, so Release can't answer Busy. Those who still read keep
    // the old token and their partition until they let go.
    if (isGone) disk->second.readers = std::make_shared<char>();
    if (Release(device) == Busy) return Busy;
    disks_.erase(disk);
    return Done;
}

int CQZFSDeviceManager::GetPartitionNames(const std::string& device, std::set<std::string>& names) const {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    if (disk == disks_.end()) return Unknown;
    for (const auto& [name, partition] : disk->second.partitions) names.insert(name);
    return Done;
}

std::optional<CQZFSDeviceManager::DiskState> CQZFSDeviceManager::GetDiskState(
    const std::string& device) const {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    return disk == disks_.end() ? std::nullopt : std::optional(disk->second.state);
}

bool CQZFSDeviceManager::HasSoundTable(const std::string& device) const {
    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    return disk != disks_.end() && disk->second.hasSoundTable;
}

int CQZFSDeviceManager::MountPartition(const std::string& name) {
    // "PhysicalDrive1-0" gives the disk "PhysicalDrive1" and, for Mount below, the place "0". The
    // last dash counts, as a device path may contain others. A name without a dash ends as Unknown
    // before the place is cut out.
    const std::string device = name.substr(0, name.rfind('-'));
    std::map<std::string, PartitionDescriptor> partitions;
    std::size_t records = superblock::kRingEntries;  // with the most that this one can have
    {
        std::lock_guard lock(mutex_);
        const auto disk = disks_.find(device);
        if (disk == disks_.end() || !disk->second.partitions.contains(name)) return Unknown;
        if (mounted_.contains(name)) return Done;
        partitions = disk->second.partitions;
        // Only partitions of the same disk count. With three others mounted and full, the sum is
        // four times kRingEntries, which is still within kMostRecords.
        for (const auto& [each, other] : mounted_)
            if (partitions.contains(each)) records += other->GetIndex().Records().size();
    }
    const PartitionDescriptor partition = partitions.at(name);
    auto mounted = std::make_shared<CDriverParam>();
    const int result = mounted->Mount(device, name, name.substr(device.size() + 1), partition.start,
                                      partition.size, records <= kMostRecords);
    if (result != 0) return result;

    // Mounting may have restored a damaged sector.
    const auto file = mounted->OpenDevice();
    if (!file) return NotOpened;
    // Read anew, or CheckDisk would take the restored sector for a change made by somebody else.
    // The whole disk is read, not just this partition, since the fingerprint is replaced as one.
    auto fingerprint = FingerprintOf(*file, partitions);

    std::lock_guard lock(mutex_);
    const auto disk = disks_.find(device);
    // The disk may have been erased meanwhile.
    if (disk == disks_.end() || !disk->second.partitions.contains(name)) return Unknown;
    disk->second.fingerprint = std::move(fingerprint);
    // When two threads mounted the same partition at once, the first one stays and this one is
    // dropped.
    mounted_.emplace(name, std::move(mounted));
    return Done;
}

int CQZFSDeviceManager::EraseForWindows(const std::string& device) {
    // Taken before anything is written, to tell below whether a failed erasure left the disk as it
    // was.
    const std::vector<Sector> before = GetFingerprint(device);
    {
        std::lock_guard lock(mutex_);
        const int result = Release(device);
        if (result != Done) return result;
    }
    // On success the disk isn't read again: it stays known, without partitions.
    if (CPartitionTableWriter(device).WriteWindowsCleanMarker()) return Done;
    // A disk that refuses to be written is as it was.
    return ReadAgain(device) == Done && GetFingerprint(device) == before ? WriteFailed : BrokenOff;
}

int CQZFSDeviceManager::ReadAgain(const std::string& device) {
    // Both callers have been through Release, so nobody reads from the disk and it can't be Busy
    // here. Were the old entry still there, AddDisk would leave it as it is.
    DeleteDisk(device);
    if (const int result = AddDisk(device); result != Done) return result;
    std::set<std::string> names;
    GetPartitionNames(device, names);
    // Mounts all partitions, also those that weren't mounted before. One that fails is passed over
    // and doesn't change the result.
    for (const auto& name : names) MountPartition(name);
    return Done;
}

// Only checks and stores nothing. The caller's places must be those that DivideDisk makes from the
// same percents and the size known since AddDisk.
int CQZFSDeviceManager::SetPartitionList(const std::string& device,
                                         const std::vector<PartitionShare>& partitions) const {
    const auto percents = [&] {
        std::vector<std::uint32_t> all;
        for (const auto& share : partitions) all.push_back(share.percent);
        return all;
    }();
    const bool isComplete = std::ranges::all_of(partitions, [](const PartitionShare& share) {
        return share.percent != 0 && share.partition.size != 0;
    });
    // Added up in 64 bits, so that huge percents can't wrap around to 100.
    if (partitions.empty() || partitions.size() > table::kEntries || !isComplete ||
        std::accumulate(percents.begin(), percents.end(), std::uint64_t{0}) != 100)
        return BadPartitions;

    std::uint64_t sectors = 0;
    {
        std::lock_guard lock(mutex_);
        const auto disk = disks_.find(device);
        if (disk == disks_.end()) return Unknown;
        sectors = disk->second.sectors;
    }
    return std::ranges::equal(partitions, DivideDisk(sectors, percents), {}, &PartitionShare::partition,
                              &PartitionShare::partition)
               ? Done
               : BadPartitions;
}

int CQZFSDeviceManager::FormatDisk(const std::string& device, const std::vector<PartitionShare>& partitions) {
    if (const int result = SetPartitionList(device, partitions); result != Done) return result;
    std::vector<PartitionDescriptor> descriptors;
    for (const auto& share : partitions) descriptors.push_back(share.partition);
    // Tested before Release, so that a refusal leaves the partitions mounted.
    for (const auto& partition : descriptors)
        if (!CanFormat(partition)) return BadPartitions;
    {
        std::lock_guard lock(mutex_);
        const int result = Release(device);
        if (result != Done) return result;
    }
    const bool isFormatted = WriteFormat(device, descriptors);
    const int result = ReadAgain(device);
    return isFormatted ? result : WriteFailed;
}

std::vector<std::shared_ptr<CDriverParam>> CQZFSDeviceManager::MountedPartitions(
    const std::vector<std::string>& names) const {
    std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<CDriverParam>> found;
    // The map is walked, not the names, so the result is in the map's order, a name given twice
    // yields one entry and names that aren't mounted are skipped. These pointers carry no token:
    // they keep the objects alive but don't stop Release.
    for (const auto& [name, partition] : mounted_)
        if (names.empty() || std::ranges::find(names, name) != names.end()) found.push_back(partition);
    return found;
}

PartitionUse CQZFSDeviceManager::UsePartition(const std::string& name) const {
    std::lock_guard lock(mutex_);
    const auto partition = mounted_.find(name);
    if (partition == mounted_.end()) return {};
    // The token belongs to the whole disk, so reading one partition keeps all of them from being
    // released. The disk is sure to be found: partitions are mounted only while their disk is
    // known, and Release takes them out before the disk goes.
    return {partition->second, disks_.at(partition->second->Device()).readers};
}

}  // namespace Quzon::QZFS
