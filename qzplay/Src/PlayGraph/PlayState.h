#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/Common/PlayModes.h"

namespace qzplay {

// What the threads of a port tell each other while it plays: exported functions, the source, presentation.
struct PlayState {
    explicit PlayState(int number) : port(number) {}

    const int port;
    std::atomic<int> openMode = OpenMode::RealTimeStream;
    std::atomic<bool> paused = false;
    std::atomic<float> speed = 1;
    std::atomic<int> intervalFactor = 1;  // a picture also has the time of those missing before it
    // Seeks by the recorder's clock lead to the picture that the camera had then, not to the next one.
    std::atomic<bool> seeksShown = false;

    // Of the last frame that came.
    std::atomic<int> frameRate = 25;
    std::atomic<double> exactRate = 25;
    std::atomic<int> encodeType = 0;
    std::atomic<int> audioChannels = 0;

    bool isFile() const { return openMode == OpenMode::File; }
    int frameInterval() const { return static_cast<int>(1e6 / exactRate); }  // µs
};

// As callers get times: nothing lasts less than a second.
inline int roundedSeconds(std::int64_t milliseconds) {
    return static_cast<int>(std::max<std::int64_t>((milliseconds + 500) / 1000, 1));
}

}  // namespace qzplay
