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
                                   return folder.starts_with(top) &&
                                          (folder.size() == top.size() || folder[top.size()] == '/');
                               });
}

}  // namespace

std::vector<std::string> mountedDisks(const char* table) {
    std::vector<std::string> folders;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(::setmntent(table, "re"), ::endmntent);
    mntent entry;
    char line[8192];
    while (file && ::getmntent_r(file.get(), &entry, line, sizeof line)) {
        const std::string_view device = entry.mnt_fsname, folder = entry.mnt_dir;
        if (device.starts_with("/dev/") && isForMedia(folder) &&
            std::ranges::find(folders, folder) == folders.end())
            folders.emplace_back(folder);
    }
    return folders;
}

}  // namespace platform
