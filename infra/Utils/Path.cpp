#include "infra/Utils/Path.h"

#include <algorithm>

namespace Quzon::Infra {

std::string pathForLog(std::string_view path) {
    // Any address counts, not only a storage server's: a mistyped one holds the same password.
    const auto colon = std::min(path.find(":/"), path.find(":\\"));
    if (colon == path.npos) return std::string(path);
    const auto login = std::min(path.find_first_not_of("/\\", colon + 1), path.size());
    // A password may hold an at sign itself.
    const auto host = path.rfind('@');
    const bool hasHost = host != path.npos && host >= login;
    if (!hasHost && login - colon < 3) return std::string(path);  // "C:/x"
    // Without an at sign nobody can tell where the login ends.
    return std::string(path.substr(0, login)) + "***" + std::string(hasHost ? path.substr(host) : "");
}

bool isDiskRecord(std::string_view path) {
    constexpr std::string_view kDisk = "/mnt/PhysicalDrive";
    if (!path.starts_with(kDisk)) return false;
    path.remove_prefix(kDisk.size());
    const auto end = path.find_first_not_of("0123456789");
    return end != 0 && end != std::string_view::npos && path[end] == '/';
}

}  // namespace Quzon::Infra
