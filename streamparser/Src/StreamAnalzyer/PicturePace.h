#pragma once

#include <cstdint>
#include <optional>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

// How much later one time is than the other, either way round the end of 33 bits.
std::int64_t PassedSince(std::int64_t time, std::int64_t since);

// Rate and numbers of the pictures in a container with time stamps. One belongs to one video stream.
class CPicturePace {
public:
    // What the last sequence header says of the rate.
    void SetTold(const VideoFormat& told) { told_ = told; }
    // Wants every picture with its time stamp. `decoding`: in 90 kHz; nothing for one without a time of its
    // own.
    void Fill(SP_FRAME_INFO& picture, std::optional<std::int64_t> decoding);
    // The rate alone, for times that aren't those of decoding.
    void FillRate(SP_FRAME_INFO& picture, bool hasTime);
    // The input goes on somewhere else.
    void Reset();

private:
    void Number(SP_FRAME_INFO& picture, std::optional<std::int64_t> decoding);

    VideoFormat told_;
    CFrameRateEstimator estimator_;
    double measured_ = 0;
    int pictures_ = 0;
    int number_ = 0;   // of the last one, with those that are missing
    double due_ = -1;  // when the next one would be decoded, 90 kHz
};

}  // namespace Quzon::StreamParser
