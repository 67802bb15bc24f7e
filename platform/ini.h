#pragma once

#include <string>

namespace platform {

// The value of a key in a section of an ini file, at most 63 bytes of it; empty when any of them is missing.
// Upper and lower case are the same in both names, and quotes around the value are no part of it.
std::string iniText(const std::string& path, const std::string& section, const std::string& key);

}  // namespace platform
