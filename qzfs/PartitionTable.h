#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// Where a sector and its copy stand, and how to tell that one of them is sound.
struct MirroredSector {
    std::uint64_t signature;  // of the partition; without it, the place may be somebody else's by now
    std::uint64_t primary, copy;
    Field<std::uint32_t> mark;  // kSoundMark
    // Whether the disk that a sound sector describes keeps that copy at all: older ones do not.
    bool (*keepsCopy)(const Sector& sound);
};

// Gives the sound one of the two; the primary when both or neither are. A copy that was read and is damaged
// is overwritten from its sound twin, if the device may be written and still has its signature. This is all
// that reading a disk ever writes. Nothing when neither can be read.
std::optional<Sector> ReadMirroredSector(IFileOperator& device, const MirroredSector& where);

// Signature and partition table of one disk. The owner serialises all calls for a disk.
class CPartitionTableWriter {
public:
    enum : int { Sound = 0, Invalid = 1, Unreadable = 2, NotOpened = 3 };

    explicit CPartitionTableWriter(
        std::string device, std::unique_ptr<IFileOperator> file = CreateFileOperator(OperatorKind::Disk))
        : name_(std::move(device)), device_(std::move(file)) {}

    // Sound when sector 0 has the signature, Invalid when it has not.
    int CheckDiskSignature();
    // Whatever the result, the list holds the partitions that could still be found.
    int ReadPartitionTable(std::vector<PartitionDescriptor>& partitions);

    // All that follows destroys what is on the disk. False when a write failed.
    //
    // A format erases the signature first and writes the table last, so a disk whose format was cut short is
    // not taken for a recorder disk.
    bool EraseSignature();
    // Refuses anything but 1 to 4 partitions that don't overlap.
    bool WritePartitionTable(const std::vector<PartitionDescriptor>& partitions);
    bool WriteWindowsCleanMarker();

private:
    bool IsOpen() { return device_->IsOpen() || device_->Open(name_, true); }
    bool ReadEntries(const Sector& table, std::vector<PartitionDescriptor>& partitions);
    void SearchPartitions(std::vector<PartitionDescriptor>& partitions);
    bool IsValidTableSector(const Sector& sector);
    bool ReadExtendedList(const Sector& table, std::vector<PartitionDescriptor>& partitions);

    const std::string name_;
    const std::unique_ptr<IFileOperator> device_;
};

// Whether sector 0 is that of a recorder disk, of whatever version.
bool HasSignature(const Sector& first);
// Whether this is a partition table as current recorders write it, undamaged.
bool IsSoundTable(const Sector& sector);

}  // namespace Quzon::QZFS
