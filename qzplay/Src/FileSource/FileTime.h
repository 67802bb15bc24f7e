#pragma once

#include <atomic>
#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/FileSource/KeyRing.h"

namespace qzplay {

// Seconds since 1970 of a frame's date, 0 when it has none. Keeps the last answer: one a second is new.
// One thread at a time uses the object.
class CDateReader {
public:
    std::uint32_t Read(const SP_TIME& time);

private:
    SP_TIME last_;
    std::uint32_t seconds_ = 0;
};

struct FileTime {
    std::uint32_t start = 0, end = 0;  // seconds since 1970; 0 when a look at the file didn't tell
    int streamType = 0;                // StreamType
    bool isFirstSeen = false;          // then its first picture has no date when `start` is 0
};
// When the recording in a file begins and ends, from the dates of its first and last pictures: reads a little
// at both ends. What takes longer, or can't be read, is left to whoever reads the whole file.
FileTime LookForFileTime(const char* path, const CKeyRing& keys, const std::atomic<bool>& stopped);

}  // namespace qzplay
