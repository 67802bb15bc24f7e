#pragma once

#include <cstdint>
#include <optional>

#include "streampackage/Src/tool/MuxClock.h"

namespace Quzon::StreamPackage {

// The clock of program and transport streams, in their 90 kHz. It counts like CMuxClock, so that pictures and
// sound come evenly, but goes after the frames' time stamps: a pause of a recording stays one, and a rate
// that isn't true does no harm. Where pictures come in another order than they are shown, their stamps may go
// up and down; then only more than that counts.
class CStreamClock {
public:
    struct Times {
        std::int64_t display = 0;
        std::int64_t decoding = 0;  // never later, and each after the one before
    };

    // When the first frame is decoded, or heard.
    void Start(std::int64_t time) { start_ = time; }
    bool HasStarted() const { return start_.has_value(); }

    Times NextPicture(const SGFrameInfo& frame);
    std::int64_t NextSound(const SGFrameInfo& frame);

private:
    struct Track {
        std::optional<std::uint32_t> stamp;  // the last one
        std::int64_t moved = 0;              // µs added to what was counted
        std::int64_t latest = INT64_MIN;     // µs, of its stamps
        CStampDrift drift;
        bool hasBegun = false;
    };
    // Lets `counted` µs follow the frame's time stamp where they are further apart than `limit`.
    void Follow(Track& track, const SGFrameInfo& frame, std::int64_t counted, std::int64_t limit);
    std::int64_t TicksOf(std::int64_t microseconds) const;

    std::optional<std::int64_t> start_;
    std::int64_t offset_ = 0;  // µs, of the start in what is counted
    bool hasOffset_ = false;
    std::int64_t ahead_ = 0;  // how long before the first picture is shown it is decoded
    bool hasAhead_ = false;
    CMuxClock clock_;
    Track pictures_, sound_;
    double heard_ = 0;  // ms

    std::optional<std::uint32_t> stamp_;  // of the last frame of either track
    std::int64_t stamped_ = 0;            // µs since the first one
    int number_ = 0;                      // of the last picture
    std::int64_t lastDecoding_ = -1;
    bool isReordered_ = false;  // pictures come in another order than they are shown …
    bool areShown_ = false;     // … and their time stamps tell when that is
};

}  // namespace Quzon::StreamPackage
