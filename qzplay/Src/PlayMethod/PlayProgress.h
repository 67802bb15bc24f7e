#pragma once

#include <cstdint>

#include "qzplay/Src/PlayMethod/PlayFrameList.h"

namespace qzplay {

// How far play is. Its owner guards it.
struct PlayProgress {
    FrameNode frame;  // that play has reached
    bool atEnd = false;
    int index = -1;
    std::int64_t time = 0;  // microseconds
    double bitRate = 0;     // units of 1024 bits a second

    void Reach(const FrameNode& node);
    void ReachEnd(const FrameNode& end);
    // The time of a picture has come, at this speed.
    void Count(const PlayFrameEntry& picture, float speed);
    // A picture stays for another time than it was counted with.
    void Correct(const PlayFrameRecord& counted, int interval);
    // The time of a picture has come that could not be decoded. A step looks for the next one that there is:
    // false as long as it does.
    bool PassOver(const FrameNode& node, bool isStep);
    // Another picture was found, or play gets elsewhere.
    void ForgetMissing() { missing_ = {}; }

private:
    void CountBits(const PlayFrameEntry& picture, float speed);

    struct {
        int count = 0;
        FrameNode first;
    } missing_;  // pictures that the step under way has passed over
    struct {
        double seconds = 0;
        std::int64_t bytes = 0;
    } group_;  // so far
};

}  // namespace qzplay
