#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "qzfs/DiskWatch.h"
#include "qzfs/DriverParam.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// A partition's share of a disk in percent, and where that puts it.
struct PartitionShare {
    std::uint32_t percent;
    PartitionDescriptor partition;
};
// Divides a disk: the partitions fill it but for the last sector, which is never written.
std::vector<PartitionShare> DivideDisk(std::uint64_t sectors, const std::vector<std::uint32_t>& percents);

// A mounted partition that is read from. As long as one of these is held, its disk can't be erased.
struct PartitionUse {
    std::shared_ptr<CDriverParam> partition;  // null when there is none of that name
    std::shared_ptr<const void> holdsDisk;
};

// The recorder disks that are attached, with their partitions. Disks are named by device path
// ("PhysicalDrive1"), partitions by disk and place ("PhysicalDrive1-0"). Any thread may call; no lock is held
// while a disk is read or written.
class CQZFSDeviceManager {
public:
    enum Result : int {
        Done = 0,
        NotOpened = 1,
        ProbeFailed = 2,
        Changed = 3,
        WriteFailed = 4,
        Unknown = 5,
        BadPartitions = 8,
        Busy = 11,
        BrokenOff = 12,  // between the first write and the last
    };
    enum class DiskState { Sound = 0, Other = 1, TableDamaged = 2, Foreign = 3, Unreadable = 4 };

    static CQZFSDeviceManager& Instance();

    // A disk that is known already stays as it is.
    int AddDisk(const std::string& device);
    // Unmounts its partitions. One that is being read from stays, unless it is gone for good.
    int DeleteDisk(const std::string& device, bool isGone = false);
    // Changed when signature, table or a superblock are no longer those that were read. `isAnew`: looks at
    // the disk itself, whatever the system remembers of it.
    int CheckDisk(const std::string& device, bool isAnew = false);
    // By which the disk is known again.
    DiskMarks GetMarks(const std::string& device) const;
    int GetPartitionNames(const std::string& device, std::set<std::string>& names) const;
    int MountPartition(const std::string& name);
    // Nothing for an unknown disk.
    std::optional<DiskState> GetDiskState(const std::string& device) const;
    // Whether its table tells all partitions, with or without the signature: a PC that was asked to
    // "initialise" the disk has overwritten that.
    bool HasSoundTable(const std::string& device) const;

    // Both destroy everything on the disk.
    // With all results of the second but Done and BrokenOff nothing was lost.
    int EraseForWindows(const std::string& device);
    int FormatDisk(const std::string& device, const std::vector<PartitionShare>& partitions);
    // Whether a disk can be formatted so: 1 to 4 partitions as DivideDisk makes them.
    int SetPartitionList(const std::string& device, const std::vector<PartitionShare>& partitions) const;

    // In the order of their names; all that are mounted when none are named.
    std::vector<std::shared_ptr<CDriverParam>> MountedPartitions(
        const std::vector<std::string>& names = {}) const;
    PartitionUse UsePartition(const std::string& name) const;

private:
    struct Disk {
        DiskState state = DiskState::Other;
        bool hasSoundTable = false;
        std::uint64_t sectors = 0;
        std::map<std::string, PartitionDescriptor> partitions;
        std::vector<Sector> fingerprint;
        std::shared_ptr<const void> readers = std::make_shared<char>();
    };

    std::vector<Sector> GetFingerprint(const std::string& device) const;
    int Release(const std::string& device);
    int ReadAgain(const std::string& device);

    mutable std::mutex mutex_;
    std::map<std::string, Disk> disks_;
    std::map<std::string, std::shared_ptr<CDriverParam>> mounted_;
};

}  // namespace Quzon::QZFS
