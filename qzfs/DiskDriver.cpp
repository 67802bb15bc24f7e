#include "qzfs/DiskDriver.h"

#include <grp.h>
#include <sys/stat.h>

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
    std::shared_ptr<CDiskTurns> turns = std::make_shared<CDiskTurns>();
};

struct Known {
    std::mutex mutex;
    std::map<std::string, DiskMapEntry> disks;  // by device path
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

OtherDrive Describe(const platform::DriveEntry& drive, int error) {
    const bool isForbidden = error == EACCES || error == EPERM;
    const OtherDrive other{drive, error, isForbidden ? ReadersOf(drive.device) : ""};
    // Programs scan again and again.
    if (error != 0 && known.logged.insert(drive.identity).second)
        QZ_LOG(kSource, LogLevel::Error, "%s can't be read: %s%s%s\n", drive.device.c_str(),
               std::strerror(error), other.group.empty() ? "" : "; it is for the group ",
               other.group.c_str());
    return other;
}

bool RegisterDisk(const DiskMapEntry& disk) {
    const std::string& path = disk.drive.name;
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
    // A failing disk may read differently a moment later. That is no reason to leave it out.
    const int check = manager.CheckDisk(path);
    if (check != CQZFSDeviceManager::Done && check != CQZFSDeviceManager::Changed)
        return failed("check disk");
    std::set<std::string> names;
    if (manager.GetPartitionNames(path, names) != CQZFSDeviceManager::Done)
        return failed("get partition info");
    for (const std::string& name : names) manager.MountPartition(name);
    return true;
}

Sector ReadSector(const platform::Drive& drive, std::uint64_t at) {
    Sector sector;
    drive.read(at, sector.Bytes());
    return sector;
}

// A recorder disk may share its drive with a PC: then it is the first partition with the signature.
bool SearchPartitionFromDiskEx(DiskMapEntry disk, const std::vector<platform::DrivePartition>& partitions) {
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

// Nothing when it is a recorder disk, else the error that hides what it is, or 0.
// `before`: a handle that it had.
std::optional<int> Examine(const platform::DriveEntry& drive, const platform::Drive* before) {
    int error = 0;
    std::shared_ptr<const platform::Drive> handle = before ? before->reopen(error) : nullptr;
    if (!handle) handle = platform::Drive::open(drive.device, error);
    if (!handle) return error;
    const auto found = [](bool isRegistered) { return isRegistered ? std::nullopt : std::optional(EIO); };
    const DiskMapEntry whole{drive, handle, 0, handle->sectors()};
    Sector first;
    const bool isRead = handle->read(0, first.Bytes()) == 1;
    if (HasSignature(first)) return found(RegisterDisk(whole));
    if (const auto partitions = platform::readPcPartitions(*handle); !partitions.empty())
        return SearchPartitionFromDiskEx(whole, partitions) ? std::nullopt : std::optional(0);
    // A PC that was asked to "initialize" the disk has overwritten its first sector, but nothing that counts.
    if (IsSoundTable(ReadSector(*handle, table::kSector)) ||
        IsSoundTable(ReadSector(*handle, table::kCopy)) || HasLostItsBeginning(*handle)) {
        QZ_LOG(kSource, LogLevel::Warn, "%s: its first sector is damaged, what follows is a recorder's\n",
               drive.device.c_str());
        return found(RegisterDisk(whole));
    }
    return isRead || whole.sectors == 0 ? 0 : EIO;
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
    if (disk->drive.identity == drive.identity) {
        if (HasSameSize(*disk) && manager.CheckDisk(drive.name) == CQZFSDeviceManager::Done) return true;
        if (manager.DeleteDisk(drive.name) == CQZFSDeviceManager::Busy) return true;
    } else {
        manager.DeleteDisk(drive.name, true);
    }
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
    const auto drives = platform::driveList().scan();
    ForgetMissing(drives);
    ForgetFailures(true);
    std::vector<OtherDrive> others;
    for (const platform::DriveEntry& drive : drives) {
        const auto before = FindDisk(drive.name);
        const bool isSame = before && before->drive.identity == drive.identity;
        const auto error =
            IsUnchanged(drive) ? std::nullopt : Examine(drive, isSame ? before->handle.get() : nullptr);
        // A card reader without a card is no drive.
        if (error && *error != ENOMEDIUM) others.push_back(Describe(drive, *error));
    }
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

std::vector<OtherDrive> GetOtherDrives() {
    std::lock_guard lock(known.mutex);
    return known.others;
}

bool GetDevicePathByIndex(std::int64_t index, char* buffer, std::size_t size) {
    const auto drive = GetDriveByIndex(index);
    if (!drive || !buffer || size < 32) return false;
    const std::string& path = drive->entry.name;
    std::memcpy(buffer, path.c_str(), path.size() + 1);  // never longer than "PhysicalDrive31"
    return true;
}

EraseResult FormatDiskByIndex(std::int64_t index) {
    std::lock_guard scan(scanning);
    char path[32];
    if (!GetDevicePathByIndex(index, path, sizeof path)) return EraseResult::Refused;
    const int result = CQZFSDeviceManager::Instance().EraseForWindows(path);
    if (result == CQZFSDeviceManager::BrokenOff) return EraseResult::BrokenOff;
    return result == CQZFSDeviceManager::Done ? EraseResult::Done : EraseResult::Refused;
}

int DiskDevice::Open() {
    if (drive_) return -7;
    int error = 0;
    if (const auto disk = FindDisk(path_)) {
        drive_ = disk->handle->reopen(error);
        turns_ = disk->turns;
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
    if (!drive) return nullptr;
    auto another = std::make_unique<DiskDevice>(path_);
    another->drive_ = std::move(drive);
    another->turns_ = turns_;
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
        const std::size_t piece = std::min(within - done, turns_ ? kMostOfTurn : within);
        const std::uint64_t at = start_ + first + done;
        std::optional<CDiskTurns::Turn> turn;
        if (turns_) turn.emplace(*turns_, at, kind);
        const std::size_t read = drive_->read(
            at, buffer.subspan(done * platform::Drive::kSectorSize, piece * platform::Drive::kSectorSize));
        if (turn) turn->SetEnd(at + read);
        done += read;
        if (read < piece) break;
    }
    return done == count ? 0 : -7;
}

int DiskDevice::Write(std::uint64_t first, std::span<const std::uint8_t> data, std::size_t& done) {
    done = 0;
    if (!drive_) return -7;
    const std::size_t count = data.size() / platform::Drive::kSectorSize;
    if (!MayWrite(first, count)) return -1;
    done = drive_->write(start_ + first, data);
    return done == count ? 0 : -7;
}

int DiskDevice::Clear(std::uint64_t first, std::uint64_t count) {
    if (!drive_) return -7;
    if (!MayWrite(first, count)) return -1;
    return drive_->clear(start_ + first, count) ? 0 : -7;
}

int DiskDevice::Sync() { return drive_ && drive_->sync() ? 0 : -7; }

}  // namespace Quzon::QZFS
