#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/unfinishedfile.h"

struct FileToFinish {
    platform::UnfinishedFile* file;
    std::string path;  // all in one folder
};

// Gives files that belong together their names: "door.avi", "door_2.avi" and so on. Nothing that is there is
// replaced, but for the first one where that is allowed: when a name is taken, all go on to the next number,
// "door[1].avi" and "door[1]_2.avi". What the first one is called now; empty when it can't be done, and then
// none of them is there.
std::string FinishFiles(std::span<const FileToFinish> files, bool mayReplace,
                        platform::UnfinishedFile::Wait wait);

// The same for a small file, of which there may be thousands: nobody waits until it has reached its disk.
std::string FinishSmallFile(platform::UnfinishedFile& file, const std::string& path);
// All of it at once: writes these bytes.
std::string SaveSmallFile(const std::string& path, std::span<const std::uint8_t> bytes);
