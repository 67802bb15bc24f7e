#include "qzfs/DiskDriver.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <set>

#include "infra/Infra3/PrintLog.h"
#include "qzfs/DeviceManager.h"
#include "qzfs/PartitionTable.h"

namespace Quzon::QZFS {
namespace {

using namespace Infra;
constexpr LogSource kSource{"VEXOSDK", "Src\\Common\\DiskDriverIde3"};

struct DiskMapEntry {
    platform::DriveEntry drive;
    // Held as long as the disk is known: meanwhile the system gives its path to no other disk.
    std::shared_ptr<const platform::Drive> handle;
    std::uint64_t start;  // sectors from the start of the drive
    std::uint64_t sectors;
    std::shared_ptr<DiskDevice::Shared> shared = std::make_shared<DiskDevice::Shared>();
};

struct Known {
    std::mutex mutex;
    std::map<std::string, DiskMapEntry> disks;  // by device path
    std::map<std::string, DiskMarks> owners;    // of all names that were ever given
    IdeInfo64 info;
    std::vector<std::string> byIndex;
    std::vector<OtherDrive> others;
    std::set<std::string> logged;  // of these; guarded by `scanning`
};
// Never destroyed: disks may still be read while the process ends.
Known& known = *new Known;

// Sectors to read in one turn, and as many as who looks something up seldom needs.
constexpr std::size_t kMostOfTurn = 4096, kLookUp = 256;

std::mutex scanning;  // held for a whole scan or erase

std::optional<DiskMapEntry> FindDisk(const std::string& path) {
    std::lock_guard lock(known.mutex);
    const auto disk = known.disks.find(path);
    return disk == known.disks.end() ? std::nullopt : std::optional(disk->second);
}

void Forget(const std::string& path) {
    std::lock_guard lock(known.mutex);
    known.disks.erase(path);
}

// Whose members may read the device; empty when the system has no group for that.
std::string ReadersOf(const std::string& device) {
    struct stat status {};
    if (stat(device.c_str(), &status) != 0 || !(status.st_mode & S_IRGRP)) return {};
    group entry{};
    group* found = nullptr;
    char buffer[4096];
    if (getgrgid_r(status.st_gid, &entry, buffer, sizeof buffer, &found) != 0 || !found) return {};
    return found->gr_name;
}

bool IsForbidden(int error) { return error == EACCES || error == EPERM; }

OtherDrive Describe(const platform::DriveEntry& drive, int error) {
    const OtherDrive other{drive, error, IsForbidden(error) ? ReadersOf(drive.device) : ""};
    // Programs scan again and again.
    if (error == 0 || !known.logged.insert(drive.identity).second) return other;
    if (error == kPartitionedByPc)
        QZ_LOG(kSource, LogLevel::Warn, "%s was a recorder's, and a PC has made partitions over it\n",
               drive.device.c_str());
    else
        QZ_LOG(kSource, LogLevel::Error, "%s can't be read: %s\n", drive.device.c_str(),
               std::strerror(error));
    return other;
}

// Whether this name stands for that disk, or for none yet.
bool CanHaveName(const std::string& path, const DiskMarks& marks) {
    std::lock_guard lock(known.mutex);
    const auto owner = known.owners.find(path);
    return owner == known.owners.end() || AreOfOneDisk(owner->second, marks);
}

// By which the disk is known again from now on: for its name, and while it is read.
void SetMarks(const DiskMapEntry& disk, DiskMarks marks) {
    {
        std::lock_guard lock(known.mutex);
        known.owners.insert_or_assign(disk.drive.name, marks);
    }
    for (DiskMark& mark : marks) mark.at += disk.start;
    disk.shared->watch.SetMarks(std::move(marks));
}

// The disk gets another name when its own belongs to one that was in the same drive before.
bool RegisterDisk(DiskMapEntry& disk) {
    const std::string path = disk.drive.name;
    disk.handle->forget(0, disk.handle->sectors());
    {
        std::lock_guard lock(known.mutex);
        known.disks.insert_or_assign(path, disk);
    }
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    const auto failed = [&](const char* step) {
        QZ_LOG(kSource, LogLevel::Warn, "%s failed;\n", step);
        manager.DeleteDisk(path);
        Forget(path);
        return false;
    };
    if (manager.DeleteDisk(path) != CQZFSDeviceManager::Done) return failed("delete disk");
    if (manager.AddDisk(path) != CQZFSDeviceManager::Done) return failed("add disk");
    if (!CanHaveName(path, manager.GetMarks(path))) {
        manager.DeleteDisk(path);
        Forget(path);
        const auto renamed = platform::driveList().renumber(path);
        if (!renamed) return false;
        disk.drive = *renamed;
        return RegisterDisk(disk);
    }
    // A failing disk may read differently a moment later. That is no reason to leave it out.
    const int check = manager.CheckDisk(path);
    if (check != CQZFSDeviceManager::Done && check != CQZFSDeviceManager::Changed)
        return failed("check disk");
    std::set<std::string> names;
    if (manager.GetPartitionNames(path, names) != CQZFSDeviceManager::Done)
        return failed("get partition info");
    for (const std::string& name : names) manager.MountPartition(name);
    SetMarks(disk, manager.GetMarks(path));
    return true;
}

Sector ReadSector(const platform::Drive& drive, std::uint64_t at) {
    Sector sector;
    drive.read(at, sector.Bytes());
    return sector;
}

// A recorder disk may share its drive with a PC: then it is the first partition with the signature.
bool SearchPartitionFromDiskEx(DiskMapEntry& disk, const std::vector<platform::DrivePartition>& partitions) {
    for (const platform::DrivePartition& partition : partitions) {
        if (!HasSignature(ReadSector(*disk.handle, partition.start))) continue;
        disk.start = partition.start;
        disk.sectors = partition.sectors;
        if (RegisterDisk(disk)) return true;
    }
    return false;
}

// Whether only the copy of the first superblock is left. After a format that was cut short, both are alike.
bool HasLostItsBeginning(const platform::Drive& drive) {
    const auto isSuperblock = [&](std::uint64_t at) {
        const Sector sector = ReadSector(drive, at);
        return sector.get(superblock::kMark) == kSoundMark &&
               sector.get(superblock::kOwnSector) == superblock::kSector && sector.IsSealed();
    };
    return isSuperblock(superblock::kCopy) && !isSuperblock(superblock::kSector);
}

// Nothing when it is a recorder disk, else what OtherDrive tells of it.
// `before`: a handle that this disk had.
std::optional<int> Examine(platform::DriveEntry& drive, const platform::Drive* before) {
    int error = 0;
    std::shared_ptr<const platform::Drive> handle = before ? before->reopen(error) : nullptr;
    if (!handle) handle = platform::Drive::open(drive.device, error);
    if (!handle) return error;
    DiskMapEntry disk{drive, handle, 0, handle->sectors()};
    const auto found = [&](bool isRegistered) {
        drive = disk.drive;
        return isRegistered ? std::nullopt : std::optional(EIO);
    };
    handle->forget(0, signature::kBlockSectors);
    Sector first;
    const bool isRead = handle->read(0, first.Bytes()) == 1;
    if (HasSignature(first)) return found(RegisterDisk(disk));
    bool isPartitioned = false;
    for (const std::size_t sectorSize : {std::size_t{512}, std::size_t{4096}}) {
        const auto partitions = platform::readPcPartitions(*handle, sectorSize);
        isPartitioned = isPartitioned || !partitions.empty();
        if (SearchPartitionFromDiskEx(disk, partitions)) return found(true);
    }
    const bool isRecorders = IsSoundTable(ReadSector(*handle, table::kSector)) ||
                             IsSoundTable(ReadSector(*handle, table::kCopy)) || HasLostItsBeginning(*handle);
    // The PC may have its own files there by now: such a disk must not be offered for erasing.
    if (isPartitioned) return isRecorders ? kPartitionedByPc : 0;
    // A PC that was asked to "initialize" the disk has overwritten its first sector, but nothing that counts.
    if (isRecorders) {
        QZ_LOG(kSource, LogLevel::Warn, "%s: its first sector is damaged, what follows is a recorder's\n",
               drive.device.c_str());
        return found(RegisterDisk(disk));
    }
    return isRead || disk.sectors == 0 ? 0 : EIO;
}

// An image that was still being copied has grown since.
bool HasSameSize(const DiskMapEntry& disk) {
    int error = 0;
    const auto now = disk.handle->reopen(error);
    return now && now->sectors() == disk.handle->sectors();
}

// Whether a disk of the last scan is still there as it was. One that is being read from stays in any case.
bool IsUnchanged(const platform::DriveEntry& drive) {
    const auto disk = FindDisk(drive.name);
    if (!disk) return false;
    CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    CDiskWatch& watch = disk->shared->watch;
    if (!watch.IsOtherDisk() && HasSameSize(*disk) &&
        manager.CheckDisk(drive.name, true) == CQZFSDeviceManager::Done)
        return true;
    const bool isGone = !watch.IsSameDiskNow(*disk->handle);
    if (manager.DeleteDisk(drive.name, isGone) == CQZFSDeviceManager::Busy) return true;
    Forget(drive.name);
    return false;
}

void ForgetMissing(const std::vector<platform::DriveEntry>& drives) {
    std::vector<std::string> gone;
    {
        std::lock_guard lock(known.mutex);
        for (const auto& [path, disk] : known.disks)
            if (std::ranges::find(drives, path, &platform::DriveEntry::name) == drives.end())
                gone.push_back(path);
    }
    for (const std::string& path : gone) {
        CQZFSDeviceManager::Instance().DeleteDisk(path, true);
        Forget(path);
    }
}

// A search asks once for each page that can't be read. The next one asks again, and so do all others.
void ForgetFailures(bool keeps) {
    std::lock_guard lock(known.mutex);
    for (const auto& [path, disk] : known.disks) disk.handle->forgetFailures(keeps);
}

void NumberDisks(const std::vector<platform::DriveEntry>& drives) {
    std::lock_guard lock(known.mutex);
    known.info = {};
    known.byIndex.clear();
    for (const platform::DriveEntry& drive : drives) {
        const auto disk = known.disks.find(drive.name);
        if (disk == known.disks.end()) continue;
        const std::size_t index = known.byIndex.size();
        known.info.sectors[index] = disk->second.sectors;
        known.info.mask |= 1u << index;
        known.info.count = static_cast<std::int32_t>(index + 1);
        known.byIndex.push_back(drive.name);
    }
}

}  // namespace

int ide_init() {
    std::lock_guard scan(scanning);
    auto drives = platform::driveList().scan();
    ForgetMissing(drives);
    ForgetFailures(true);
    std::vector<OtherDrive> others;
    for (platform::DriveEntry& drive : drives) {
        const auto before = FindDisk(drive.name);
        const bool isUnchanged = IsUnchanged(drive);
        const bool isSame =
            before && before->drive.identity == drive.identity && !before->shared->watch.IsOtherDisk();
        const auto error =
            isUnchanged ? std::nullopt : Examine(drive, isSame ? before->handle.get() : nullptr);
        // A card reader without a card is no drive, and says so only to those who may read it.
        const bool isNone = error == ENOMEDIUM || (error && IsForbidden(*error) && drive.isSmall);
        if (error && !isNone) others.push_back(Describe(drive, *error));
    }
    std::ranges::sort(drives, {}, &platform::DriveEntry::number);
    NumberDisks(drives);
    ForgetFailures(false);
    std::lock_guard lock(known.mutex);
    known.others = std::move(others);
    return 1;
}

int ide_getinfo64(IdeInfo64& info) {
    std::lock_guard lock(known.mutex);
    info = known.info;
    return info.count;
}

std::optional<DiskDrive> GetDriveByIndex(std::int64_t index) {
    std::lock_guard lock(known.mutex);
    if (index < 0 || index >= static_cast<std::int64_t>(known.byIndex.size())) return std::nullopt;
    const auto disk = known.disks.find(known.byIndex[static_cast<std::size_t>(index)]);
    if (disk == known.disks.end()) return std::nullopt;
    return DiskDrive{disk->second.drive, disk->second.handle->sectors()};
}

std::optional<int> FindIndexOfDisk(const std::string& path) {
    std::lock_guard lock(known.mutex);
    std::optional<int> again;
    const auto owner = known.owners.find(path);
    for (std::size_t i = 0; i < known.byIndex.size(); ++i) {
        const std::string& name = known.byIndex[i];
        const auto index = static_cast<int>(i);
        if (name == path) return index;
        if (owner == known.owners.end() || !AreOfOneDisk(owner->second, known.owners.at(name))) continue;
        if (again) return std::nullopt;  // a disk and its copy: nobody knows which of them it was
        again = index;
    }
    return again;
}

std::vector<OtherDrive> GetOtherDrives() {
    std::lock_guard lock(known.mutex);
    return known.others;
}

bool GetDevicePathByIndex(std::int64_t index, char* buffer, std::size_t size) {
    const auto drive = GetDriveByIndex(index);
    if (!drive || !buffer || size < 32) return false;
    const std::string& path = drive->entry.name;
    std::memcpy(buffer, path.c_str(), path.size() + 1);  // has room for any number
    return true;
}

EraseResult FormatDiskByIndex(std::int64_t index) {
    std::lock_guard scan(scanning);
    char path[32];
    if (!GetDevicePathByIndex(index, path, sizeof path)) return EraseResult::Refused;
    const auto disk = FindDisk(path);
    if (!disk || !disk->shared->watch.IsSameDiskNow(*disk->handle)) return EraseResult::Refused;
    if (faccessat(AT_FDCWD, disk->drive.device.c_str(), W_OK, AT_EACCESS) != 0 && errno == EACCES)
        return EraseResult::Forbidden;
    const int result = CQZFSDeviceManager::Instance().EraseForWindows(path);
    if (result == CQZFSDeviceManager::BrokenOff) return EraseResult::BrokenOff;
    return result == CQZFSDeviceManager::Done ? EraseResult::Done : EraseResult::Refused;
}

int DiskDevice::Open() {
    if (drive_) return -7;
    int error = 0;
    if (const auto disk = FindDisk(path_)) {
        drive_ = disk->handle->reopen(error);
        shared_ = disk->shared;
        start_ = disk->start;
        sectors_ = disk->sectors;
    } else if (const auto drive = platform::driveList().find(path_)) {
        drive_ = platform::Drive::open(drive->device, error);
        start_ = 0;
        sectors_ = drive_ ? drive_->sectors() : 0;
    }
    return drive_ ? 0 : -7;
}

std::unique_ptr<DiskDevice> DiskDevice::Reopen() const {
    int error = 0;
    auto drive = drive_ ? drive_->reopen(error) : nullptr;
    if (!drive || (shared_ && !shared_->watch.IsSameDisk(*drive))) return nullptr;
    auto another = std::make_unique<DiskDevice>(path_);
    another->drive_ = std::move(drive);
    another->shared_ = shared_;
    another->start_ = start_;
    another->sectors_ = sectors_;
    return another;
}

int DiskDevice::Close() {
    drive_.reset();
    return 0;
}

int DiskDevice::Read(std::uint64_t first, std::span<std::uint8_t> buffer, std::size_t& done, bool isPatient) {
    done = 0;
    if (!drive_) return -7;
    const std::size_t count = buffer.size() / platform::Drive::kSectorSize;
    // What lies behind the recorder's partition belongs to somebody else.
    const std::size_t within = first < sectors_ ? std::min<std::uint64_t>(count, sectors_ - first) : 0;
    const auto kind = isPatient          ? CDiskTurns::Reader::ReadsAll
                      : within > kLookUp ? CDiskTurns::Reader::Plays
                                         : CDiskTurns::Reader::LooksUp;
    while (done < within) {
        const std::size_t piece = std::min(within - done, shared_ ? kMostOfTurn : within);
        const std::uint64_t at = start_ + first + done;
        std::optional<CDiskTurns::Turn> turn;
        if (shared_) turn.emplace(shared_->turns, at, kind);
        const std::size_t read = drive_->read(
            at, buffer.subspan(done * platform::Drive::kSectorSize, piece * platform::Drive::kSectorSize));
        if (turn) turn->SetEnd(at + read);
        if (read > 0 && shared_ && !shared_->watch.IsSameDisk(*drive_)) return -7;
        done += read;
        if (read < piece) break;
    }
    return done == count ? 0 : -7;
}

void DiskDevice::Forget(std::uint64_t first, std::uint64_t count) const {
    if (drive_ && first < sectors_) drive_->forget(start_ + first, std::min(count, sectors_ - first));
}

// What is written can't be taken back.
bool DiskDevice::MayWriteNow() {
    if (!shared_) return true;
    if (isWritten_) return shared_->watch.IsSameDisk(*drive_);
    isWritten_ = shared_->watch.IsSameDiskNow(*drive_);
    return isWritten_;
}

void DiskDevice::OnWritten(std::uint64_t first, std::uint64_t count) {
    if (shared_) shared_->watch.ForgetMarks(start_ + first, count);
}

int DiskDevice::Write(std::uint64_t first, std::span<const std::uint8_t> data, std::size_t& done) {
    done = 0;
    if (!drive_) return -7;
    const std::size_t count = data.size() / platform::Drive::kSectorSize;
    if (!MayWrite(first, count)) return -1;
    if (!MayWriteNow()) return -7;
    done = drive_->write(start_ + first, data);
    OnWritten(first, done);
    return done == count ? 0 : -7;
}

int DiskDevice::Clear(std::uint64_t first, std::uint64_t count) {
    if (!drive_) return -7;
    if (!MayWrite(first, count)) return -1;
    if (!MayWriteNow()) return -7;
    const bool isCleared = drive_->clear(start_ + first, count);
    OnWritten(first, count);
    return isCleared ? 0 : -7;
}

int DiskDevice::Sync() { return drive_ && drive_->sync() ? 0 : -7; }

}  // namespace Quzon::QZFS
