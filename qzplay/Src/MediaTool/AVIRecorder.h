#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "qzplay/Src/MediaTool/SamplesRecorder.h"
#include "qzplay/Src/MediaTool/SoundLine.h"
#include "streampackage/Src/tool/MuxClock.h"

namespace qzplay {

// AVI has no time stamps: pictures follow each other at the rate of the file, and sound at its own. Where a
// picture is due later than it would stand there, empty ones come before it, which let the last one stay.
// Where pictures come faster than that, sound follows them.
//
// The rate is that of the record, unless the first seconds show a higher one. They are written at once: the
// head of the file is, too, when it is known.
class CAVIRecorder final : public CSamplesRecorder {
public:
    using CSamplesRecorder::CSamplesRecorder;

private:
    Result WritePicture(const SGFrameInfo& frame) override;
    Result WriteSamples(const SGFrameInfo& samples) override;
    bool LearnRate(double passed);
    int MissingBefore(double due);

    using Rate = std::pair<std::uint64_t, std::uint64_t>;  // as clock_ tells it

    Quzon::StreamPackage::CMuxClock clock_;
    Rate told_, rate_;  // of the record, and of the file
    bool learnsRate_ = false;
    int came_ = 0;       // pictures
    int pictures_ = 0;   // in the file, with the empty ones
    double begin_ = 0;   // when the first one is decoded; all times in ms
    double behind_ = 0;  // so much later the last one stands there than it is due
    bool hasSound_ = false;
    CSoundLine sound_{CSoundLine::Clock::followed};
};

}  // namespace qzplay
