#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FormatTable.h"
#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"

namespace Quzon::StreamParser {

// The frames of a file in the order in which they were found. The indexing thread adds while another one
// reads. A day of video has millions of frames, so that an entry is small: what frames have in common, such
// as codec and picture size, is kept once.
class CIndexList {
public:
    // Appends the frame and tells its number in `index`. BadArgument for a frame that cannot be played
    // (status other than 0, 4, 8 and 13).
    int AddFrame(SP_INDEX_INFO& index, const SP_FRAME_INFO& frame);

    // Empty without any frame, OutOfRange for a number that the index doesn't have. The record tells what it
    // did when it was added, but for pointers and encryption keys.
    int GetFrameByIndex(std::int64_t entry, SP_INDEX_INFO& index, SP_FRAME_INFO& frame) const;
    // The first key frame from `begin` on and before `end`; `end` when there is none.
    std::int64_t FindKeyFrame(std::int64_t begin, std::int64_t end) const;
    std::int64_t GetCount(int filter) const;
    std::vector<IndexedFrame> GetIndexInfo(int filter, std::size_t max) const;

private:
    struct Entry {
        std::int64_t frameOffset, payloadOffset;
        std::int32_t frameLength, payloadLength;
        std::int32_t number;
        std::uint32_t timeStamp;
        std::uint32_t encryptionOffset, encryptionLength;
        std::uint64_t time;    // packed
        std::uint32_t format;  // in formats_
        std::int16_t subType;
        std::uint8_t type, status;
    };
    static_assert(sizeof(Entry) <= 64);

    IndexedFrame Read(std::size_t entry) const;

    mutable std::mutex mutex_;
    std::deque<Entry> entries_;
    CFormatTable formats_;
};

}  // namespace Quzon::StreamParser
