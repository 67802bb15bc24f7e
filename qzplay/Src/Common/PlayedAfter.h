#pragma once

#include <algorithm>

#include "infra/Records/FrameTime.h"

namespace qzplay {

// How long after `last` play shows this picture, in ms: as shownAfter, but nobody waits for what a recorder
// left out. Its pauses, and pictures that are missing, pass within the time of 25 pictures, or a second.
// Those that play itself leaves out have their time: `leftOut` tells how many of them lie between the two.
inline double playedAfter(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture, int leftOut = 0) {
    const double after = shownAfter(last, picture);
    if (isFilm(picture.streamType)) return after;
    // Without stamps numbers count, which go up and down around B pictures.
    const auto isB = [](const SP_FRAME_INFO& frame) { return frame.subType == VideoSubType::Bidirectional; };
    const bool hasB = isB(last) || isB(picture);
    if (hasB && StampDifference(picture, last) == 0) return 1000 / frameRateOf(picture);
    // Recorders often take fewer pictures than the rate tells.
    const double ofLeftOut = 2 * 1000 / frameRateOf(picture) * leftOut;
    return std::min(after, std::max(25'000 / frameRateOf(picture), 1000.0) + ofLeftOut);
}

// How long after a picture this sound is heard, in ms; less than 0 for sound from just before it. Frames of
// two kinds can well have equal stamps.
inline double heardAfter(const SP_FRAME_INFO& picture, const SP_FRAME_INFO& sound) {
    constexpr int kJustBefore = 1000, kTurn = 65'536;
    const int byStamps = StampDifference(sound, picture);
    const double after = shownAfter(picture, sound);
    return byStamps <= 0 && byStamps > -kJustBefore && after < kTurn / 2.0 ? byStamps : after;
}

// When this sound is heard, for the index of a file: in ms, as `time`, at which the picture before it is
// shown. Where neither dates nor the stamps of a container tell more, that is the same.
inline double timeOfSound(const SP_FRAME_INFO& sound, const SP_FRAME_INFO& picture, double time) {
    const bool isTold = isFilm(sound.streamType) || secondsBetween(picture.time, sound.time);
    return time + (isTold ? std::max(heardAfter(picture, sound), 0.0) : 0);
}

}  // namespace qzplay
