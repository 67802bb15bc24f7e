#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <queue>
#include <utility>
#include <vector>

#include "streampackage/Src/StreamPackageAPI.h"
#include "streamparser/Src/ESParse/DisplayOrder.h"

namespace Quzon::StreamPackage {

// Pictures a second, exactly: first/second, by a key frame and what its headers say. 0 where neither tells.
std::pair<std::uint64_t, std::uint64_t> RateOf(const SGFrameInfo& key,
                                               const std::optional<StreamParser::VideoFormat>& format);

// When a picture is decoded and when it is shown, in µs after the first one was shown. It is never shown
// before it is decoded. Where pictures are shown in another order than they come, the first ones are decoded
// before 0.
struct PictureTimes {
    std::int64_t decoding = 0;
    std::int64_t display = 0;
};

// The clock of a muxer, for containers that tell the time of each frame. It counts pictures at their exact
// rate and sound by its length, so that nothing drifts, and follows the frames' time stamps where they differ
// by more than their coarseness. What the stream says of the order of its pictures decides when each of a
// recorder's is shown, and when each of a film's is decoded.
//
// Frames come in the order in which they are packed, each once.
class CMuxClock {
public:
    PictureTimes NextPicture(const SGFrameInfo& frame);
    // `duration`: of the frame's sound in ms, as GetAudioFrameDuration tells it.
    std::int64_t NextSound(const SGFrameInfo& frame, double duration);

    // Pictures a second, exactly: first/second. Known from the first one on.
    std::pair<std::uint64_t, std::uint64_t> Rate() const { return {rate_, per_}; }

private:
    struct Track {
        std::optional<std::uint32_t> stamp;  // the last one
        std::int64_t moved = 0;              // µs that were added to what was counted
    };

    void LearnRate(const SGFrameInfo& frame);
    std::int64_t PictureTime(std::int64_t number) const;
    void CountMissing(const SGFrameInfo& frame);
    bool TellsDisplay(const SGFrameInfo& picture, std::int64_t place);
    std::int64_t SkippedBefore(std::int64_t place, std::int64_t came);
    std::int64_t NextShown(std::int64_t display);
    std::int64_t Follow(Track& track, const SGFrameInfo& frame, std::int64_t counted);

    std::uint64_t rate_ = 25, per_ = 1;  // pictures a second
    std::int64_t rateFrom_ = 0;          // the picture from which the rate holds, and its time
    std::int64_t rateStart_ = 0;

    StreamParser::CDisplayOrder order_;
    std::int64_t ahead_ = 0;    // so many pictures are decoded before the first one is shown
    bool hasHole_ = false;      // in a recording …
    std::int64_t skipped_ = 0;  // … which the order counts as so many too few
    std::priority_queue<std::int64_t, std::vector<std::int64_t>, std::greater<>> waiting_;  // display times
    std::int64_t lastDecoding_ = INT64_MIN;

    std::int64_t latest_ = 0;  // place of the picture that is shown last, and its stamp
    std::uint32_t latestStamp_ = 0;
    std::int64_t stampedAsCome_ = 0;  // more pictures seem so than stamped as shown
    int number_ = 0;                  // of the last picture, as the frame told it

    double heard_ = 0;  // ms
    Track pictures_, sound_;
    std::optional<std::uint32_t> stamp_;  // the last one, of either track
    std::int64_t stamped_ = 0;            // µs since the first one
};

}  // namespace Quzon::StreamPackage
