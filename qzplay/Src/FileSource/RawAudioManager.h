#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>

#include "qzplay/Src/Common/FrameIndex.h"

namespace qzplay {

// The index of a file that holds nothing but sound. Takes entries until the first picture shows that it isn't
// one. The indexing thread adds while the read thread takes; any thread may call.
class CRawAudioManager {
public:
    void PushBack(const FrameIndex& entry);
    // The file has an index from elsewhere, which only files with pictures have.
    void Deactivate();
    void Clear();

    // Whether this is such a file for all that is known: `isWhole` when no entry will follow.
    bool IsActive(bool isWhole) const;
    int LastTime() const;  // ms

    // False when there is none, or none yet.
    bool Next(FrameNode& entry);
    // By SeekKind; a Frame is a piece of sound here. False when it is empty.
    bool Seek(std::int64_t target, int kind);
    void Rewind();

private:
    mutable std::mutex mutex_;
    std::deque<FrameIndex> entries_;
    std::size_t next_ = 0;
    bool active_ = true;
};

}  // namespace qzplay
