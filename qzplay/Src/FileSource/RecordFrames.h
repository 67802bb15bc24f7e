#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/FileSource/FileAccessor.h"
#include "qzplay/Src/FileSource/KeyRing.h"

namespace qzplay {

// The frames of a record from a place on, one after the other. What can't be read is passed over. Moves in
// the file; that must stay as long as this does.
class CRecordFrames {
public:
    // Asked now and then: false ends it.
    using GoesOn = std::function<bool()>;

    CRecordFrames(CFileAccessor& file, std::int64_t begin, const GoesOn& goesOn,
                  const CKeyRing* keys = nullptr);
    ~CRecordFrames();
    CRecordFrames(const CRecordFrames&) = delete;
    CRecordFrames& operator=(const CRecordFrames&) = delete;

    // The stream of the demux library that they come from.
    int Handle() const { return handle_; }

    // Its positions are those in the file; its bytes hold until the next call. False at the end, and after a
    // stop.
    bool Next(SP_FRAME_INFO& frame);
    bool NextKey(SP_FRAME_INFO& frame);
    // The same, but gives up where it takes long until there is one: records can have sound alone, or nothing
    // that can be read.
    bool FirstKey(SP_FRAME_INFO& frame);
    bool HasGap() const { return hasGap_; }
    // Once there is no next frame: the record has no more, either.
    bool HasEnded() const { return at_ >= end_; }

private:
    bool Feed();

    CFileAccessor& file_;
    const std::int64_t begin_;
    std::int64_t at_, end_ = 0, givesUpAt_ = INT64_MAX;
    const GoesOn goesOn_;
    const int handle_;
    std::vector<std::uint8_t> piece_;
    std::int64_t holeEnd_ = 0;
    bool hasGap_ = false;
};

// Where they begin in a record, which may have a header.
std::int64_t FirstFrameOf(CFileAccessor& record);

}  // namespace qzplay
