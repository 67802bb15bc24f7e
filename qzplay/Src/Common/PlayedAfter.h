#pragma once

#include <algorithm>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// How long after `last` play shows this picture, in ms: as shownAfter, but nobody waits for what a recorder
// left out. Its pauses, and pictures that are missing, pass within the time of 25 pictures, or a second.
inline double playedAfter(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture) {
    const double after = shownAfter(last, picture);
    if (longestHoleIn(picture.streamType) > 0) return after;
    return std::min(after, std::max(25'000 / frameRateOf(picture), 1000.0));
}

// How much later this frame's time stamp is, in ms. Recorders count with 16 bits.
inline int stampDifference(const SP_FRAME_INFO& frame, const SP_FRAME_INFO& from) {
    return longestHoleIn(frame.streamType) > 0 ? static_cast<std::int32_t>(frame.timeStamp - from.timeStamp)
                                               : StampDifference(frame.timeStamp, from.timeStamp);
}

}  // namespace qzplay
