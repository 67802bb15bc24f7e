/*
 * Reads a table of mounts entry by entry and gathers folders or devices from it. readMounts parses
 * the table and passes on entries whose device lies under /dev/; the two public functions differ
 * in what their visitors keep. A table that can't be opened gives an empty result.
 */
#include "platform/mounts.h"

#include <mntent.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string_view>

namespace platform {
namespace {

// The rest of the tree belongs to the system.
bool isForMedia(std::string_view folder) {
    return std::ranges::any_of(std::initializer_list<std::string_view>{"/media", "/run/media", "/mnt"},
                               [folder](std::string_view top) {
                                   // The character after the match must be '/' or the end:
                                   // "/mnt/a" belongs to "/mnt", "/mnt2" doesn't.
                                   return folder.starts_with(top) &&
                                          (folder.size() == top.size() || folder[top.size()] == '/');
                               });
}

// Calls `visit` with each device and the folder where it is mounted.
template <typename Visit>
void readMounts(const char* table, Visit visit) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(::setmntent(table, "re"), ::endmntent);
    mntent entry;
    char line[8192];
    while (file && ::getmntent_r(file.get(), &entry, line, sizeof line)) {
        const std::string_view device = entry.mnt_fsname;
        // Both views point into `line`, which the next entry overwrites, so a visitor has to copy
        // what it keeps.
        if (device.starts_with("/dev/")) visit(device, std::string_view(entry.mnt_dir));
    }
}

}  // namespace

std::vector<std::string> mountedDisks(const char* table) {
    std::vector<std::string> folders;
    readMounts(table, [&](std::string_view, std::string_view folder) {
        if (isForMedia(folder) && std::ranges::find(folders, folder) == folders.end())
            folders.emplace_back(folder);
    });
    return folders;
}

std::set<std::string> mountedDevices(const char* table) {
    std::set<std::string> devices;
    readMounts(table, [&](std::string_view device, std::string_view) { devices.emplace(device); });
    return devices;
}

}  // namespace platform
