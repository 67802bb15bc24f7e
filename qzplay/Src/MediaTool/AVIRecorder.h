#pragma once

#include <cstdint>
#include <vector>

#include "qzplay/Src/MediaTool/SamplesRecorder.h"

namespace qzplay {

// AVI has no time stamps, so whatever is missing from sound or pictures would put all the rest out of step.
// The recorder compares the stamps of both and fills up what lags for good: with silence, or with empty
// pictures, which let the last one stay.
class CAVIRecorder final : public CSamplesRecorder {
public:
    CAVIRecorder(CRecordFile& file, bool encodesAll, PictureSize size)
        : CSamplesRecorder({.container = SGContainer::AVI, .encodesAll = encodesAll, .size = size}, file) {}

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
    Result FillPictures(SGFrameInfo picture, double time);
    Result FillSound(SGFrameInfo sound, double time);

    Track pictures_, sound_;
    double interval_ = 40;  // of the pictures
    double time_ = 0;
    std::uint32_t stamp_ = 0;
    std::vector<std::uint8_t> silence_;
};

}  // namespace qzplay
