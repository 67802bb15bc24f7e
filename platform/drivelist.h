#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform {

// What this computer has on a disk, as the system tells it without reading the disk.
enum class DriveUse {
    None,
    Partitions,  // a PC's, but not those that a system keeps reserved
    Own,         // it is mounted or part of a volume, as a whole or in parts
};

// A disk of this computer or a disk image.
struct DriveEntry {
    int number;            // of this drive alone: no other one gets it while the program runs
    std::string name;      // "PhysicalDrive" and the number
    std::string device;    // what to open
    std::string model;     // never empty
    std::string identity;  // another one when another disk or file stands behind the same path
    bool isNamed = false;  // it stands among the images
    DriveUse use = DriveUse::None;
    bool isSmall = false;  // too small for records, such as a card reader without a card
};

// Where drives are looked for.
struct DriveSources {
    std::vector<std::string> images;
    std::string blockFolder = "/sys/block";  // empty: image files only
    std::string deviceFolder = "/dev";
    std::string mountTable = "/proc/self/mounts";
};

// Numbers the computer's drives and keeps the numbers over all scans. What was found on a drive is named by
// its number: so one that was pulled out leaves its number to nobody, nor does it get that back. Any thread
// may call.
class DriveList {
public:
    static constexpr std::size_t kMostDrives = 32;  // at once

    // From now on these are searched. Until then it is the system's disks and before them the image files
    // that the environment variable VAULTINE_DISKS lists, separated by ':'. A colon in a name is "\:" there.
    void setSources(DriveSources sources);

    // By number. New drives get theirs in a stable order, images before disks. Opens nothing. An image that
    // is listed counts as a drive even if it can't be opened.
    std::vector<DriveEntry> scan();
    // Another disk stands in the same drive, as docks allow it: it gets a number of its own. Nothing when
    // there is no such drive.
    std::optional<DriveEntry> renumber(const std::string& name);
    // By name, as the last scan had it.
    std::optional<DriveEntry> find(const std::string& name) const;

private:
    mutable std::mutex mutex_;
    std::optional<DriveSources> sources_;
    std::vector<DriveEntry> drives_;  // by number
    int next_ = 0;
};

// The one list of the process.
DriveList& driveList();

}  // namespace platform
