#pragma once

#include "qzplay/Src/Common/PlayModes.h"

namespace qzplay {

// What play was asked for, and what that means for its sound. Its owner guards it.
struct PlayTerms {
    bool stopped = true;
    bool refuses = false;  // frames, for the source is on its way to another place
    bool paused = false;
    int direction = PlayDirection::Forward;
    bool keyFrameOnly = false;
    float speed = 1;
    int openMode = OpenMode::RealTimeStream;
    int syncType = SyncType::Intervals;
    int audioClearTime = 400;  // ms of sound that a real-time talk may queue

    bool IsLive() const { return openMode == OpenMode::RealTimeStream; }
    // Sound keeps to the speed of its pictures as long as it can be understood.
    bool SoundKeepsUp() const { return speed >= 0.8F && speed <= 1.5F; }
    float SoundSpeed() const { return SoundKeepsUp() ? speed : 1; }
    // Whether sound and pictures of a recording are to stay together.
    bool KeepsSoundWithPictures() const {
        return !IsLive() && direction == PlayDirection::Forward && SoundKeepsUp();
    }
};

}  // namespace qzplay
