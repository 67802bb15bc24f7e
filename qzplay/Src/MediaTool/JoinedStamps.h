#pragma once

#include <cstdint>
#include <optional>

#include "infra/Records/FrameTime.h"

namespace qzplay {

// Time stamps for streams that have one clock from their beginning to their end: where those of a recording
// go back, as behind a new start of its recorder, they go on without a hole. Sound can still come of the time
// before, or be ahead: it goes by what the pictures made of that clock, and the other way around.
class CJoinedStamps {
public:
    // Of each frame of pictures and sound in turn.
    std::uint32_t Next(const SP_FRAME_INFO& frame) {
        Track& track = frame.type == FrameType::Audio ? sound_ : pictures_;
        if (track.last && IsJoin(*track.last, frame)) {
            if (++track.clock > clock_) {
                clock_ = track.clock;
                added_ = track.last->timeStamp + track.added + StepOf(frame) - frame.timeStamp;
            }
            track.added = added_;
        }
        track.last = frame;
        forgetInput(*track.last);
        const std::uint32_t stamp = frame.timeStamp + track.added;
        const bool isWide = longestHoleIn(frame.streamType) > 0 || frame.timeStamp > UINT16_MAX;
        return isWide ? stamp : stamp & UINT16_MAX;
    }

private:
    struct Track {
        std::optional<SP_FRAME_INFO> last;  // without its bytes
        int clock = 0;                      // the one that it goes by, counted
        std::uint32_t added = 0;            // to its stamps
    };

    static std::uint32_t StepOf(const SP_FRAME_INFO& frame) {
        return static_cast<std::uint32_t>(1000 / frameRateOf(frame));
    }
    // B pictures can go back by some others. What dates say counts, too: a jump ahead can be one back that
    // was too long for 16 bits.
    static bool IsJoin(const SP_FRAME_INFO& last, const SP_FRAME_INFO& frame) {
        constexpr double kSecond = 1000;
        const double step = StampDifference(frame, last);
        const double farthestBack = std::max(kSecond / 2, 8 * kSecond / frameRateOf(frame));
        const bool isDated = secondsBetween(last.time, frame.time).has_value();
        return step < -farthestBack ||
               (isDated && step > kSecond && step - shownAfter(last, frame) > kSecond);
    }

    Track pictures_, sound_;
    int clock_ = 0;  // the newest one
    std::uint32_t added_ = 0;
};

}  // namespace qzplay
