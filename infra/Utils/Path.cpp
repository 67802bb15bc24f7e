#include "infra/Utils/Path.h"

namespace Quzon::Infra {

std::string pathForLog(std::string_view path) {
    constexpr std::string_view kStorage = "efs://";
    const auto storage = path.find(kStorage);
    if (storage == std::string_view::npos) return std::string(path);
    std::string shown(path.substr(0, storage + kStorage.size()));
    shown += "***";
    // A password may hold an at sign itself. Without any, nobody can tell where the login ends.
    if (const auto host = path.rfind('@'); host != std::string_view::npos && host >= shown.size() - 3)
        shown += path.substr(host);
    return shown;
}

bool isDiskRecord(std::string_view path) {
    constexpr std::string_view kDisk = "/mnt/PhysicalDrive";
    if (!path.starts_with(kDisk)) return false;
    path.remove_prefix(kDisk.size());
    const auto end = path.find_first_not_of("0123456789");
    return end != 0 && end != std::string_view::npos && path[end] == '/';
}

}  // namespace Quzon::Infra
