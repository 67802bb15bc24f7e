#pragma once

#include <cstdint>
#include <set>

#include "infra/Records/FrameRecord.h"

namespace Quzon::StreamParser {

// Tells the frame rate of a video stream whose headers don't, from the time stamps of its frames. One belongs
// to one analyser.
class CFrameRateEstimator {
public:
    // Frames a second, 0 until a second has been seen. Frames that are missing or come with a smaller time
    // stamp start the measurement anew; the last rate holds until there is another.
    float InputFrame(const SP_FRAME_INFO& frame);

private:
    void Measure();
    void Restart(std::int64_t stamp);

    std::multiset<std::int64_t> stamps_;  // not counted yet; pictures of a burst share one
    std::int64_t lastNumber_ = -1;
    std::int64_t lastStamp_ = -1;
    // The second being measured.
    std::int64_t reference_ = -1;
    std::int64_t step_ = 0;
    int frames_ = 0;
    std::int64_t elapsed_ = 0;
    float rate_ = 0;
    // What the whole number of frames of the second before left over: the next second makes up for it.
    int whole_ = 0;
    float fraction_ = 0;
};

}  // namespace Quzon::StreamParser
