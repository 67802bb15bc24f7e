#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "streamparser/Src/FileAnalzyer/FormatTable.h"
#include "streamparser/Src/FileAnalzyer/IFileAnalzyer.h"
#include "streamparser/Src/FileAnalzyer/PackedFrames.h"

namespace Quzon::StreamParser {

// The frames of a file in the order in which they were found. The indexing thread adds while another one
// reads. A day of video has millions of frames, so that they are packed, and what they have in common, such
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
    IndexedFrame Describe(std::size_t entry, const CPackedFrames::Frame& frame) const;

    mutable std::mutex mutex_;
    CPackedFrames frames_;
    CFormatTable formats_;
};

}  // namespace Quzon::StreamParser
