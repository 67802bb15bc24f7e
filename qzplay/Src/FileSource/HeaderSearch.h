#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "infra/Records/FrameNode.h"
#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/FileSource/RecordFrames.h"

// Recorders may tell the headers of pictures only once, where a stream begins or its pictures change. Whoever
// begins to read behind that finds them here.
//
// They are looked for where the pictures got the codec and the size that they have, which each key frame
// tells. Looking into all key frames in between would take a disk many seconds.

namespace qzplay {

// What a key frame says of the pictures behind it.
struct KeyHeaders {
    int encodeType = 0, width = 0, height = 0;
    bool isWhole = false;                 // nothing is missing, as far as it can be read, in:
    std::vector<std::uint8_t> headers{};  // with start codes

    KeyHeaders() = default;
    explicit KeyHeaders(const SP_FRAME_INFO& key);
    // To a stream of the demux library, or a file that it doesn't index yet.
    void GiveTo(int handle) const;
    bool HasFormatOf(const KeyHeaders& other) const {
        return encodeType == other.encodeType && width == other.width && height == other.height;
    }
};

// Where the frames of a record begin whose index begins with this one. In a part that was cut out of another
// record, keys and headers stand before it, and the index doesn't know of them.
std::int64_t BeginOf(const CFileAccessor& record, const FrameNode& first);

// For a record on a recorder disk whose first key frame lacks them: the channel's records before it have
// them. Nothing for all others, and where they can't be found.
std::optional<KeyHeaders> FindHeadersBefore(const char* record, const CRecordFrames::GoesOn& goesOn,
                                            const CKeyRing* keys = nullptr);

// The same within a record, for one whose index was made elsewhere. What was found is remembered.
class CHeaderSearch {
public:
    CHeaderSearch(const CFrameQueue& index, CFileAccessor& record, const CKeyRing& keys)
        : index_(index), record_(record), keys_(keys) {}

    // For the key frame of an entry that lacks them; null where they can't be found. Holds until the next
    // call.
    const KeyHeaders* Find(const FrameNode& entry, const KeyHeaders& key,
                           const CRecordFrames::GoesOn& goesOn);
    // Another record follows.
    void Clear() {
        first_.reset();
        changed_ = {};
    }

private:
    struct Changed {
        std::int64_t begin = -1, end = -1;  // positions of the first and last key frame for which they hold
        std::optional<KeyHeaders> key{};
    };
    std::optional<KeyHeaders> Read(std::int64_t position, const CRecordFrames::GoesOn& goesOn) const;
    std::optional<KeyHeaders> ReadFirst(const FrameNode& first, const CRecordFrames::GoesOn& goesOn) const;

    const CFrameQueue& index_;
    CFileAccessor& record_;
    const CKeyRing& keys_;
    std::optional<KeyHeaders> first_;  // of the record
    Changed changed_;                  // found behind a change
};

}  // namespace qzplay
