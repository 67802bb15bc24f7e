#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/Src/tool/PaceFollower.h"
#include "streampackage/Src/tool/StampLag.h"
#include "streamparser/Src/ESParse/DisplayOrder.h"

namespace Quzon::StreamPackage {

// Pictures a second, exactly: first/second, by a key frame and what its headers say. 0 where neither tells.
std::pair<std::uint64_t, std::uint64_t> RateOf(const SGFrameInfo& key,
                                               const std::optional<StreamParser::VideoFormat>& format);

// The clock of a muxer, for containers that tell the time of each frame. It counts pictures at their exact
// rate and sound by its length, so that nothing drifts; what the stream says of the order of its pictures
// decides when they are shown. The frames' own time stamps, which are coarse, count where pictures keep
// another pace than the rate tells, and where sound or pictures lag behind the other for good: a record with
// a hole in its sound stays in step.
//
// Frames come in the order in which they are packed, each once.
class CMuxClock {
public:
    PictureTimes NextPicture(const SGFrameInfo& frame);
    // By the rate alone, for a clock that has its own way with time stamps.
    PictureTimes CountPicture(const SGFrameInfo& frame);
    // `duration`: of the frame's sound in ms, as GetAudioFrameDuration tells it.
    std::int64_t NextSound(const SGFrameInfo& frame, double duration);

    // Pictures a second, exactly: first/second. Known from the first one on.
    std::pair<std::uint64_t, std::uint64_t> Rate() const { return {rate_, per_}; }

private:
    struct Track {
        bool hasBegun = false;
        std::int64_t moved = 0;   // µs that were added to what was counted
        std::int64_t offset = 0;  // of the time stamps before what was counted, in µs
        std::int64_t lag = 0;     // the least since it began to lag behind the other track
        std::int64_t lagsSince = -1;
        std::int64_t last = 0;  // when the last frame came, by its time stamp, in µs
    };

    void LearnRate(const SGFrameInfo& frame);
    std::int64_t PictureTime(std::int64_t number) const;
    // What is added to the counted time.
    std::int64_t KeepInStep(Track& track, const Track& other, const SGFrameInfo& frame, std::int64_t counted);

    std::uint64_t rate_ = 25, per_ = 1;  // pictures a second
    std::int64_t rateFrom_ = 0;          // the picture from which the rate holds, and its time
    std::int64_t rateStart_ = 0;

    StreamParser::CDisplayOrder order_;
    std::int64_t ahead_ = 0;  // so many pictures are decoded before the first one is shown

    CPaceFollower pace_;
    double heard_ = 0;  // ms
    Track pictures_, sound_;
    CStampLag soundLag_;
    std::optional<std::uint32_t> stamp_;  // the last one, of either track
    std::int64_t stamped_ = 0;            // ms since the first one
};

}  // namespace Quzon::StreamPackage
