#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace platform {

// A disk of this computer or a disk image.
struct DriveEntry {
    int number;            // 0 to 31, the same as long as the drive is there
    std::string name;      // "PhysicalDrive" and the number
    std::string device;    // what to open
    std::string model;     // never empty
    std::string identity;  // another one when another disk or file stands behind the same path
    bool isNamed = false;  // it stands among the images
};

// Where drives are looked for.
struct DriveSources {
    std::vector<std::string> images;
    std::string blockFolder = "/sys/block";  // empty: image files only
    std::string deviceFolder = "/dev";
};

// Numbers the computer's drives and keeps the numbers over all scans. Any thread may call.
class DriveList {
public:
    static constexpr int kMostDrives = 32;

    // From now on these are searched. Until then it is the system's disks and before them the image files
    // that the environment variable VAULTINE_DISKS lists, separated by ':'. A colon in a name is "\:" there.
    void setSources(DriveSources sources);

    // Images come first, then disks, each in a stable order; a new drive takes the lowest free number. Opens
    // nothing. An image that is listed counts as a drive even if it can't be opened.
    std::vector<DriveEntry> scan();
    // By name, as the last scan had it.
    std::optional<DriveEntry> find(const std::string& name) const;

private:
    mutable std::mutex mutex_;
    std::optional<DriveSources> sources_;
    std::vector<DriveEntry> drives_;  // by number
};

// The one list of the process.
DriveList& driveList();

}  // namespace platform
