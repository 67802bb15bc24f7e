#pragma once

#include <set>
#include <string>
#include <vector>

namespace platform {

// The folders of sticks and disks that were plugged in or mounted by hand, each once. `table` is a list of
// the kind that the system keeps. The folders themselves are asked nothing, and network folders are left out:
// one whose computer is gone would never answer.
std::vector<std::string> mountedDisks(const char* table = "/proc/self/mounts");
// What is mounted anywhere, as the system calls it: "/dev/sda1".
std::set<std::string> mountedDevices(const char* table = "/proc/self/mounts");

}  // namespace platform
