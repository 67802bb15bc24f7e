#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/drive.h"
#include "platform/drivelist.h"
#include "qzfs/DiskTurns.h"
#include "qzfs/DiskWatch.h"

// The recorder disks among the computer's drives. A disk is named by its device path, "PhysicalDrive3". A
// name stands for one disk as long as the program runs: what goes by it never reaches another, whatever is
// plugged in and out. A disk that comes back has another name.
//
// Any thread may call. A scan changes nothing for disks that are still there: who reads from one reads on.
namespace Quzon::QZFS {

struct IdeInfo64 {
    std::int32_t count = 0;
    std::uint32_t reserved4 = 0;
    std::uint32_t mask = 0;  // bit n: disk index n is in use
    std::uint32_t reserved12 = 0;
    std::array<std::uint64_t, 32> sectors{};  // by disk index
};
static_assert(sizeof(IdeInfo64) == 272);

// Looks for recorder disks and mounts their partitions. A disk's index is its place in the order of the
// drives' numbers. 1 when the scan ran to its end.
int ide_init();
// What the last scan found; returns the number of disks.
int ide_getinfo64(IdeInfo64& info);

// The drive of a disk, and its whole size, which a PC may share. Nothing when there is no such disk.
struct DiskDrive {
    platform::DriveEntry entry;
    std::uint64_t sectors;
};
std::optional<DiskDrive> GetDriveByIndex(std::int64_t index);

// The index of the disk that has this name, or had it before it was unplugged and came back. Nothing when it
// isn't there.
std::optional<int> FindIndexOfDisk(const std::string& path);

// A drive on which the last scan found no recorder disk.
constexpr int kPartitionedByPc = -1;  // a recorder's disk once: a PC has made partitions over it
struct OtherDrive {
    platform::DriveEntry entry;
    int error;          // why it couldn't be looked into, as errno tells it; 0 when it could; or the above
    std::string group;  // whose members may read it, when it is the right that is missing
};
std::vector<OtherDrive> GetOtherDrives();

// False when there is no such disk or the buffer has less than 32 bytes.
bool GetDevicePathByIndex(std::int64_t index, char* buffer, std::size_t size);
// Gives the disk back to the PC: it counts as empty then, though its records stay until something is written
// over them. Forbidden: this user may not write to it. BrokenOff: some of its lists may be lost.
enum class EraseResult { Done, Refused, Forbidden, BrokenOff };
EraseResult FormatDiskByIndex(std::int64_t index);

// Sectors of one recorder disk, counted from where the recorder's own area begins: on a disk with a PC
// partition table that is a partition. A drive that isn't known as a recorder disk is taken whole.
//
// Results: 0 done, -1 refused, -7 not open or failed, or another disk has taken its place. One thread at a
// time uses the object.
class DiskDevice {
public:
    // What belongs to all who use one disk.
    struct Shared {
        CDiskTurns turns;
        CDiskWatch watch;
    };

    explicit DiskDevice(std::string path) : path_(std::move(path)) {}

    int Open();
    // The same disk with a handle of its own; null when it is gone, whatever has taken its path.
    std::unique_ptr<DiskDevice> Reopen() const;
    int Close();
    bool IsOpen() const { return drive_ != nullptr; }
    // As Drive has it.
    void AskAnew() { drive_->askAnew(); }
    std::uint64_t Sectors() const { return sectors_; }

    // `done` becomes the number of sectors moved, also after a failure. `isPatient`: others may read first.
    int Read(std::uint64_t first, std::span<std::uint8_t> buffer, std::size_t& done, bool isPatient = false);
    // As CDiskTurns has it.
    bool IsSlow() const { return shared_ && shared_->turns.IsSlow(); }
    void Forget(std::uint64_t first, std::uint64_t count) const;
    // The last sector of a disk is never written: a write that reaches it is refused as a whole.
    int Write(std::uint64_t first, std::span<const std::uint8_t> data, std::size_t& done);
    int Clear(std::uint64_t first, std::uint64_t count);
    int Sync();

private:
    bool MayWrite(std::uint64_t first, std::uint64_t count) const {
        return first < sectors_ && count < sectors_ - first;
    }
    bool MayWriteNow();
    void OnWritten(std::uint64_t first, std::uint64_t count);

    const std::string path_;
    std::unique_ptr<platform::Drive> drive_;
    std::shared_ptr<Shared> shared_;  // null while nobody knows the disk
    std::uint64_t start_ = 0, sectors_ = 0;
    bool isWritten_ = false;
};

}  // namespace Quzon::QZFS
