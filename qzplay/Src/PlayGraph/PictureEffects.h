#pragma once

#include <mutex>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/ImageProcessor/VideoAlgorithmProc.h"
#include "qzplay/Src/PlayGraph/PicturePipeline.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// What becomes of a port's pictures on their way from the play queue to the windows. Picture files are taken
// before that.
//
// Exported functions change the algorithms on any thread. Pictures come from the one that shows them.
class CPictureEffects {
public:
    CPictureEffects(int port, const CPicturePipeline& pipeline) : port_(port), pipeline_(pipeline) {}

    CVideoAlgorithmProc& Algorithms() { return algorithms_; }
    // Makes another picture of the same source, while it dewarps fisheye pictures.
    CVideoAlgorithmProc& SecondAlgorithms() { return secondAlgorithms_; }
    // The function names the regions, for each picture that is due and for one that stays.
    void StartMosaic(VEXO_MosaicCallBack function, std::intptr_t user);
    bool StopMosaic();  // false when there was none

    // The picture to show. It stands until the next call.
    const VideoDecodeOutput& Process(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame);
    // The other picture that came of it, or null.
    const VideoDecodeOutput* Second() const { return last_.second ? &*last_.second : nullptr; }
    // The picture shown last, once more. Null when this is another one.
    const VideoDecodeOutput* Last(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame) const;
    // Whether the picture shown last would look different now.
    bool HaveChanged(const SP_FRAME_INFO& frame);

private:
    void SetMosaicFunction(VEXO_MosaicCallBack function, std::intptr_t user);
    bool AskForRegions(int frame);
    unsigned Version() const { return algorithms_.Version() + secondAlgorithms_.Version(); }

    const int port_;
    const CPicturePipeline& pipeline_;
    CVideoAlgorithmProc algorithms_, secondAlgorithms_;
    struct {
        mutable std::mutex mutex;
        VEXO_MosaicCallBack function = nullptr;
        std::intptr_t user = 0;
    } mosaic_;
    DecodedPicture hidden_;  // where the pipeline's own mosaic came too late for the last one

    struct {
        VideoDecodeOutput source;
        int number = -1;
        unsigned version = 0;
        VEXO_MOSAIC regions{};
        VideoDecodeOutput picture;
        std::optional<VideoDecodeOutput> second;
    } last_;
};

}  // namespace qzplay
