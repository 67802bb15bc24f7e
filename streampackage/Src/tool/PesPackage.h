#pragma once

#include <cstdint>
#include <optional>

#include "streampackage/Src/Package.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/PesWriter.h"

namespace Quzon::StreamPackage {

// The muxers of program and transport streams: each frame leaves as whole packets, handed out at once, and
// what was written so far plays. Pictures begin with a key frame.
class CPesPackage : public CPackage {
public:
    using CPackage::CPackage;
    int InputData(const SGFrameInfo& frame) final;

protected:
    // In their 90 kHz.
    struct Times {
        std::int64_t display = 0;
        std::int64_t decoding = 0;  // never later, and each picture's after the one before
    };

    // When the stream begins that this frame is the first of.
    virtual std::int64_t StartTime(const SGFrameInfo& frame) const = 0;
    virtual Times NextTimes(const SGFrameInfo& frame);
    // Put the frame into out_. False for one that the format can't hold.
    virtual bool PutPicture(const SGFrameInfo& frame, const Times& times) = 0;
    virtual bool PutSound(const SGFrameInfo& frame, const Times& times) = 0;

    BeWriter out_;

private:
    CMuxClock clock_;
    std::optional<std::int64_t> start_;  // of the stream, and how much earlier the clock of the muxer begins
    std::int64_t offset_ = 0;            // µs
    std::int64_t lastDecoding_ = -1;
    std::int64_t length_ = 0;  // of the stream so far
    bool hasKey_ = false;
};

}  // namespace Quzon::StreamPackage
