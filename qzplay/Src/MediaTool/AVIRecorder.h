#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/MediaTool/SamplesRecorder.h"
#include "qzplay/Src/MediaTool/SoundLine.h"
#include "streampackage/Src/tool/MuxClock.h"

namespace qzplay {

// AVI has no time stamps: pictures follow each other at the rate of the file, and sound at its own. Where a
// picture is due later than it would stand there, empty ones come before it, which let the last one stay.
// Where pictures come faster than the rate tells, sound follows them.
class CAVIRecorder final : public CSamplesRecorder {
public:
    using CSamplesRecorder::CSamplesRecorder;

private:
    Result WritePicture(const SGFrameInfo& picture) override;
    Result WriteSamples(const SGFrameInfo& samples) override;
    int MissingBefore(const SGFrameInfo& picture);

    Quzon::StreamPackage::CMuxClock clock_;
    double interval_ = 0;  // of the pictures; all times in ms
    int pictures_ = 0;     // in the file, with the empty ones
    double begin_ = 0;     // when the first one is decoded
    double behind_ = 0;    // so much later the last one stands there than it is due
    bool hasSound_ = false;
    CSoundLine sound_{CSoundLine::Clock::followed};
};

}  // namespace qzplay
