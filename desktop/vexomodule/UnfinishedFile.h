#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <string>

#include "platform/file.h"

namespace VEXO_MODULE {

// A file that takes its name only when it is complete. What is given up leaves nothing behind, and an older
// file of that name stays as it was.
//
// One thread writes. Any other may discard the file, also while the writer waits for a slow disk.
class CUnfinishedFile {
public:
    CUnfinishedFile() = default;
    CUnfinishedFile(const CUnfinishedFile&) = delete;
    CUnfinishedFile& operator=(const CUnfinishedFile&) = delete;
    ~CUnfinishedFile() { Discard(); }

    // Begins beside `path`. False when it can't be written there, when the disk has no room for so many
    // bytes, and after a Discard.
    bool Create(const std::string& path, std::int64_t bytes);
    bool Write(std::span<const std::uint8_t> bytes);
    // True when the whole file has reached its disk, and has its name.
    bool Finish();
    // Gives back the room, too.
    void GiveUp();

    // Any thread. Does nothing to a file that was finished.
    void Discard();

private:
    bool CreateBeside(const std::string& path);

    // Of the writer.
    platform::File file_;
    std::string path_;
    std::int64_t syncing_ = 0, synced_ = 0;  // so far

    // Also held while the file gets a name or loses it, so that a discarded one never comes back. That moves
    // no data.
    std::mutex mutex_;
    bool isDiscarded_ = false;
    std::string unfinished_;  // empty when there is nothing to remove
};

}  // namespace VEXO_MODULE
