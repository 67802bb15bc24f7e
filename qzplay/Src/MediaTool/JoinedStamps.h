#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>

#include "infra/Records/FrameTime.h"

namespace qzplay {

// One clock from the beginning of a stream to its end, in 32 bits. Where that of a recorder was set, or it
// paused for long, the stamps go on without a hole; shorter ones last as long as dates and stamps say. Sound
// can still come of the time before, or be ahead: it goes by what the pictures made of the new clock, and the
// other way around. Where the two count from different moments, they go on side by side as they come.
class CJoinedStamps {
public:
    // Of each frame of pictures and sound in turn.
    std::uint32_t Next(const SP_FRAME_INFO& frame) {
        const bool isSound = frame.type == FrameType::Audio;
        Track &track = isSound ? sound_ : pictures_, &other = isSound ? pictures_ : sound_;
        if (track.last && GoesOn(*track.last, frame))
            track.time += StampDifference(frame, *track.last);
        else if (track.last || other.last)
            Join(track, other, frame);
        else
            track.time = frame.timeStamp;
        latest_ = std::max(latest_, track.time);
        track.last = frame;
        forgetInput(*track.last);
        return static_cast<std::uint32_t>(track.time);
    }

private:
    static constexpr int kSideBySide = 2000;  // ms

    struct Track {
        std::optional<SP_FRAME_INFO> last;  // without its bytes
        std::int64_t time = 0;              // of that one
        int clock = 0;                      // the one that it goes by, counted
    };

    // B pictures can go back by some others. Only recorders set their clock, and date what they record.
    static bool GoesOn(const SP_FRAME_INFO& last, const SP_FRAME_INFO& frame) {
        const double step = StampDifference(frame, last);
        const double farthestBack = std::max(500.0, 8 * 1000 / frameRateOf(frame));
        if (step <= 0 && step >= -farthestBack) return true;
        const bool isRecorded =
            !isFilm(frame.streamType) && secondsBetween(last.time, frame.time).has_value();
        return (step > 0 || !isRecorded) && shownAfter(last, frame) == step;
    }

    // Whether sound and pictures that lie so far apart count from the same moment. In films they do. Some
    // recorders keep a clock for each, but date all frames by one.
    static bool ShareClock(const SP_FRAME_INFO& other, const SP_FRAME_INFO& frame, std::int64_t apart) {
        if (isFilm(frame.streamType) || std::abs(apart) <= kSideBySide) return true;
        const auto dated = secondsBetween(other.time, frame.time);
        return dated && std::abs(apart - *dated * 1000) <= kSideBySide;
    }

    void Join(Track& track, const Track& other, const SP_FRAME_INFO& frame) {
        constexpr int kLongestHole = 60'000;
        const std::int64_t apart = other.last ? StampDifference(frame, *other.last) : 0;
        const bool isTold = other.last && ShareClock(*other.last, frame, apart);
        const std::int64_t beside = other.time + (isTold ? apart : 0);
        const bool wasAway = other.last && std::abs(apart) <= kSideBySide && beside >= track.time;
        if (!track.last || other.clock > track.clock || wasAway) {
            track.time = beside;
            track.clock = other.clock;
            return;
        }
        double passed = shownAfter(*track.last, frame);
        if (passed > kLongestHole && !isFilm(frame.streamType)) passed = 1000 / frameRateOf(frame);
        track.time = std::max(track.time + static_cast<std::int64_t>(passed), latest_);
        ++track.clock;
    }

    Track pictures_, sound_;
    std::int64_t latest_ = 0;  // time of all frames so far
};

}  // namespace qzplay
