#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "desktop/vexomodule/FileSystemModule.h"

namespace VEXO_MODULE {

// Where the bytes of a record go. What it makes of them takes its name only when it is complete: what is
// given up leaves nothing behind, and older files stay as they were.
//
// One thread writes. Any other may discard, also while the writer waits for a slow disk.
class IExportTarget {
public:
    virtual ~IExportTarget() = default;

    // Begins beside `path`. False when it can't be written there, when the disk has no room for so many
    // bytes, and after a Discard.
    virtual bool Create(const std::string& path, std::int64_t bytes) = 0;
    virtual bool Write(std::span<const std::uint8_t> bytes) = 0;
    // After one of these was false: DOWNLOAD_NOT_WRITTEN, DOWNLOAD_NO_ROOM or DOWNLOAD_TOO_LARGE.
    virtual DOWNLOAD_RESULT WhyNotWritten() = 0;
    // DOWNLOAD_DONE when all has reached its disk and has its name; DOWNLOAD_INCOMPLETE when some of the
    // record was of no use. Only what is whole may replace an older file, and only when that is allowed.
    virtual DOWNLOAD_RESULT Finish(bool mayReplace) = 0;
    // What the file is called then: as Create was told, or "door[1].avi", when that name was taken. For
    // people: where there are several, the names of the others follow.
    virtual const std::string& GetPath() const = 0;
    // Gives back the room, too.
    virtual void GiveUp() = 0;

    // Any thread; waits for the folder alone. Does nothing to what was finished.
    virtual void Discard() = 0;
};

}  // namespace VEXO_MODULE
