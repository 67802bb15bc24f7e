#include "platform/drivelist.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <string_view>

#include "platform/mounts.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

// The paths of a list such as "/a:/b": a colon that belongs to a name stands behind a backslash.
std::vector<std::string> splitPaths(std::string_view list) {
    std::vector<std::string> paths(1);
    for (std::size_t i = 0; i < list.size(); ++i) {
        if (list[i] == ':')
            paths.emplace_back();
        else
            paths.back() += list[i += list.substr(i).starts_with("\\:")];
    }
    std::erase(paths, "");
    return paths;
}

DriveSources sourcesOfTheSystem() {
    const char* listed = std::getenv("VAULTINE_DISKS");
    DriveSources sources;
    sources.images = splitPaths(listed ? listed : "");
    return sources;
}

// The first line of a small text file, without the blanks that pad it.
std::string firstLine(const fs::path& path) {
    std::string line;
    std::getline(std::ifstream(path) >> std::ws, line);
    line.erase(line.find_last_not_of(" \t\r") + 1);
    return line;
}

// Counts what the system has found behind a device, be it a whole disk or a partition.
std::string sequenceOf(std::uint32_t major, std::uint32_t minor) {
    const fs::path device = "/sys/dev/block/" + std::to_string(major) + ':' + std::to_string(minor);
    return firstLine(device / "diskseq") + firstLine(device / ".." / "diskseq");
}

DriveEntry imageEntry(const std::string& path) {
    struct statx status {};
    const bool isThere = ::statx(AT_FDCWD, path.c_str(), 0, STATX_INO | STATX_BTIME, &status) == 0;
    // A new file often gets the number of one that was deleted: only the time of its birth tells them apart.
    std::ostringstream identity;
    identity << status.stx_dev_major << ':' << status.stx_dev_minor << ':' << status.stx_ino << ':'
             << status.stx_btime.tv_sec << ':' << status.stx_btime.tv_nsec;
    if (S_ISBLK(status.stx_mode)) identity << ':' << sequenceOf(status.stx_rdev_major, status.stx_rdev_minor);
    const std::string name = fs::path(path).filename();
    return {-1, {}, path, name.empty() ? path : name, isThere ? identity.str() : path, true};
}

// Whether a disk or partition is too small for records: a card reader without a card, the boot area of a
// flash chip, or what Windows reserves when it "initialises" a disk, which is 128 MiB at most.
bool isSmall(const fs::path& folder) {
    std::uint64_t sectors = 0;
    std::istringstream(firstLine(folder / "size")) >> sectors;
    return sectors <= (128 << 20) / 512;
}

// `folder` is that of a disk below /sys/block, where each of its partitions has one, too.
DriveUse useOf(const fs::path& folder, const std::string& device, const std::set<std::string>& mounted) {
    const auto isOwn = [&](const fs::path& part) {
        std::error_code error;
        const fs::directory_iterator holders(part / "holders", error);
        return holders != fs::directory_iterator() ||
               mounted.contains(fs::path(device).replace_filename(part.filename()));
    };
    if (isOwn(folder)) return DriveUse::Own;
    DriveUse use = DriveUse::None;
    std::error_code error;
    for (const auto& part : fs::directory_iterator(folder, error)) {
        if (!fs::exists(part.path() / "partition", error)) continue;
        if (isOwn(part.path())) return DriveUse::Own;
        if (!isSmall(part.path())) use = DriveUse::Partitions;
    }
    return use;
}

constexpr const char* kOpticalType = "5";  // as SCSI numbers its devices

std::vector<DriveEntry> disksOf(const DriveSources& sources) {
    std::vector<DriveEntry> disks;
    const std::set<std::string> mounted = mountedDevices(sources.mountTable.c_str());
    std::error_code error;
    for (const auto& folder : fs::directory_iterator(sources.blockFolder, error)) {
        const std::string name = folder.path().filename();
        const fs::path device = folder.path() / "device";
        // Without a device behind it, it is a loop device, a RAM disk or an array of other disks.
        if (!fs::exists(device, error) || firstLine(device / "type") == kOpticalType) continue;
        if (firstLine(folder.path() / "hidden") == "1") continue;  // one of several ways to another one
        const std::string model = firstLine(device / "model");
        const std::string path = sources.deviceFolder + "/" + name;
        disks.push_back({.number = -1,
                         .name = {},
                         .device = path,
                         .model = model.empty() ? name : model,
                         .identity = name + ":" + firstLine(folder.path() / "diskseq") + ":" +
                                     firstLine(folder.path() / "size"),
                         .use = useOf(folder.path(), path, mounted),
                         .isSmall = isSmall(folder.path())});
    }
    // sdb stands before sdaa.
    std::ranges::sort(disks, [](const DriveEntry& a, const DriveEntry& b) {
        return std::pair(a.device.size(), a.device) < std::pair(b.device.size(), b.device);
    });
    return disks;
}

// Where links lead. What isn't there stays as it is.
std::string withoutLinks(const std::string& path) {
    std::error_code error;
    const fs::path found = fs::canonical(path, error);
    return error ? path : found.string();
}

std::vector<DriveEntry> candidates(const DriveSources& sources) {
    std::vector<DriveEntry> all;
    const auto add = [&](DriveEntry entry) {
        if (std::ranges::find(all, entry.identity, &DriveEntry::identity) == all.end())
            all.push_back(std::move(entry));
    };
    auto disks = sources.blockFolder.empty() ? std::vector<DriveEntry>{} : disksOf(sources);
    for (const auto& image : sources.images) {
        // The name of a disk may stand among the images, and it has several. It is still the same disk.
        const auto disk = std::ranges::find(disks, withoutLinks(image),
                                            [](const DriveEntry& each) { return withoutLinks(each.device); });
        if (disk != disks.end()) disk->isNamed = true;
        add(disk != disks.end() ? *disk : imageEntry(image));
    }
    for (auto& disk : disks) add(std::move(disk));
    return all;
}

void setNumber(DriveEntry& drive, int number) {
    drive.number = number;
    drive.name = "PhysicalDrive" + std::to_string(number);
}

}  // namespace

void DriveList::setSources(DriveSources sources) {
    std::lock_guard lock(mutex_);
    sources_ = std::move(sources);
}

std::vector<DriveEntry> DriveList::scan() {
    std::lock_guard lock(mutex_);
    std::vector<DriveEntry> found = candidates(sources_ ? *sources_ : sourcesOfTheSystem());
    std::size_t room = kMostDrives;
    for (auto& drive : found) {
        const auto known = std::ranges::find(drives_, drive.identity, &DriveEntry::identity);
        if (known == drives_.end()) continue;
        setNumber(drive, known->number);
        --room;
    }
    for (auto& drive : found) {
        if (drive.number >= 0 || room == 0) continue;
        setNumber(drive, next_++);
        --room;
    }
    std::erase_if(found, [](const DriveEntry& drive) { return drive.number < 0; });
    std::ranges::sort(found, {}, &DriveEntry::number);
    return drives_ = std::move(found);
}

std::optional<DriveEntry> DriveList::renumber(const std::string& name) {
    std::lock_guard lock(mutex_);
    const auto drive = std::ranges::find(drives_, name, &DriveEntry::name);
    if (drive == drives_.end()) return std::nullopt;
    setNumber(*drive, next_++);
    std::rotate(drive, drive + 1, drives_.end());
    return drives_.back();
}

std::optional<DriveEntry> DriveList::find(const std::string& name) const {
    std::lock_guard lock(mutex_);
    const auto drive = std::ranges::find(drives_, name, &DriveEntry::name);
    return drive == drives_.end() ? std::nullopt : std::optional(*drive);
}

DriveList& driveList() {
    // Never destroyed: disks may still be read while the process ends.
    static DriveList& list = *new DriveList;
    return list;
}

}  // namespace platform
