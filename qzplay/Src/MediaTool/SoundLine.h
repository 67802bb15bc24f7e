#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "qzplay/Src/AudioRender/PcmResample.h"
#include "streampackage/Src/StreamPackageAPI.h"

namespace qzplay {

// Samples as they stand in a file or go to an encoder.
inline int blockOf(const SGFrameInfo& samples) { return samples.channels * samples.bitsPerSample / 8; }
inline double bytesPerMillisecond(const SGFrameInfo& samples) {
    return static_cast<double>(samples.sampleRate) * blockOf(samples) / 1000;
}

// Sound that has no times but its length: what is missing becomes silence, so that all that follows is heard
// in time.
class CSoundLine {
public:
    // Lets the sound last up to 2 % longer or shorter where its clock, or that of the pictures, isn't true.
    // Silence would tick.
    enum class Clock { told, followed };
    explicit CSoundLine(Clock clock) : isFollowed_(clock == Clock::followed) {}

    // What comes before is elsewhere. In ms.
    void Begin(double due) { length_ = end_ = due; }

    // The piece with the silence before it. `due`: when it is to be heard, in ms from the beginning of the
    // line; `moved`: how much of that is the pictures' fault. The bytes hold until the next piece, and as
    // long as those of this one.
    std::span<const std::uint8_t> Add(const SGFrameInfo& samples, double due, double moved = 0);

private:
    std::span<const std::uint8_t> Stretch(const SGFrameInfo& samples, double late);

    const bool isFollowed_;
    double length_ = 0;   // ms, of all that was given out
    double end_ = 0;      // when the last piece ended, by its own time
    double missing_ = 0;  // silence that is still to come
    CPcmResample stretcher_;
    bool hasStretcher_ = false, isOff_ = false;
    std::vector<std::uint8_t> out_;
};

}  // namespace qzplay
