#pragma once

#include "infra/Records/FrameRecord.h"

// Whoever adds up the time of pictures asks this for each. Pictures that came in a burst can share a time
// stamp: the next one tells how much time has passed for all of them. The rate helps only where stamps stand
// still for good.
class CBurstTime {
public:
    // Whether the pictures of a burst are all shown at the time of their stamp, or follow each other at their
    // rate until the next stamp. Those of recorders always do that.
    enum class Burst { together, spread };
    CBurstTime() = default;
    explicit CBurstTime(Burst burst) : burst_(burst) {}

    // `after`: what shownAfter says of the two. Returns how much later than `last` the picture is shown, in
    // ms. Defined in FrameTime.h.
    double After(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture, double after);
    // Whether all pictures so far share a time stamp, and only the next ones tell if it ever goes on.
    bool IsFirst() const { return !hasMoved_ && ahead_ > 0 && ahead_ < 1000; }
    bool HasMoved() const { return hasMoved_; }

private:
    double Stand(double interval, bool isContainer);

    Burst burst_ = Burst::together;
    int pictures_ = 0;   // that share the last stamp with the one before them
    double pace_ = 0;    // ms a picture of the last burst took
    double stands_ = 0;  // ms by the rate, since the stamp last moved
    double ahead_ = 0;   // ms by the rate that the next stamps will tell again
    bool hasMoved_ = false;
};
