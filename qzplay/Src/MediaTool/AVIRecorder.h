#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qzplay/Src/AudioRender/PcmResample.h"
#include "qzplay/Src/MediaTool/SamplesRecorder.h"
#include "streampackage/Src/tool/MuxClock.h"
#include "streampackage/Src/tool/StampLag.h"

namespace qzplay {

// AVI has no time stamps, so whatever is missing from sound or pictures would put all the rest out of step.
// The recorder compares the stamps of both and fills up what lags for good: with silence, or with empty
// pictures, which let the last one stay. These also stand between pictures that come more slowly than the
// rate of the file tells.
class CAVIRecorder final : public CSamplesRecorder {
public:
    using CSamplesRecorder::CSamplesRecorder;

private:
    // All times in ms since the first picture.
    struct Track {
        double length = 0;  // of what stands in the file
        double lag = 0;     // how much later frames come than they stand there, without the jitter
        double last = 0;    // when the last one came
        bool hasBegun = false;

        void Add(double time);
    };

    Result WritePicture(const SP_FRAME_INFO& frame, const SGFrameInfo& picture) override;
    Result WriteSamples(const SP_FRAME_INFO& frame, const SGFrameInfo& samples) override;

    double TimeOf(const SP_FRAME_INFO& frame);
    double MissingOf(const Track& track, const Track& other) const;
    // How long the last picture has to stay before this one, whatever the sound does.
    double StayOf(const Quzon::StreamPackage::PictureTimes& picture);
    Result FillPictures(SGFrameInfo picture, double time);
    Result FillSound(SGFrameInfo sound, double time);
    void Stretch(SGFrameInfo& samples);

    Track pictures_{.hasBegun = true}, sound_;  // the first picture may still be in its decoder
    double interval_ = 40;                      // of the pictures
    Quzon::StreamPackage::CMuxClock clock_;
    std::optional<double> due_;  // when the last one was, by that clock
    double late_ = 0;            // how much later pictures are due than they stand in the file
    double time_ = 0;
    std::optional<std::uint32_t> stamp_;  // of the last frame
    std::vector<std::uint8_t> silence_;
    Quzon::StreamPackage::CStampLag soundLag_;
    CPcmResample stretcher_;
    double stretch_ = 0;  // ms by which the next sound has to last longer
    bool isStretching_ = false;
};

}  // namespace qzplay
