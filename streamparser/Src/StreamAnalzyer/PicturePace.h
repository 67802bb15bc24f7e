#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

// How much later one time is than the other, either way round the end of 33 bits.
std::int64_t PassedSince(std::int64_t time, std::int64_t since);

// Pictures a second: rate/per, or 0/0.
using PictureRate = std::pair<std::uint16_t, std::uint16_t>;

// Rate and numbers of the pictures in a container with time stamps, which alone tell when they are shown. One
// belongs to one video stream.
class CPicturePace {
public:
    // What the last sequence header says of the rate.
    void SetTold(const VideoFormat& told) { told_ = told; }
    // Whoever has looked ahead knows it before the first picture.
    void SetUsual(const PictureRate& usual) { usual_ = usual; }
    // Known after three seconds in which each picture had its time.
    const PictureRate& Usual() const { return usual_; }
    // Wants every picture with its time stamp. `hasTime`: that isn't a guess.
    void Fill(SP_FRAME_INFO& picture, bool hasTime);
    // The input goes on somewhere else.
    void Reset();

private:
    void Learn(std::int64_t time, bool isUsual);

    VideoFormat told_;
    PictureRate usual_;
    std::vector<std::int64_t> times_;  // of the last pictures, in ms
    CFrameRateEstimator estimator_;
    double measured_ = 0;
    int pictures_ = 0;
};

}  // namespace Quzon::StreamParser
