#pragma once

#include <string>
#include <string_view>

namespace Quzon::Infra {

// A path or address as logs may show it: "efs://***@host:80/x", without user and password.
std::string pathForLog(std::string_view path);

// Whether the path names a record on a recorder disk, "/mnt/PhysicalDrive0/…". Everything else below /mnt
// is an ordinary file.
bool isDiskRecord(std::string_view path);

}  // namespace Quzon::Infra
