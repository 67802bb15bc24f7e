#pragma once

#include <mutex>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/ImageProcessor/VideoAlgorithmProc.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// What becomes of a port's pictures on their way from the play queue to the windows. Picture files are taken
// before that.
//
// Exported functions change the algorithms on any thread. Pictures come from the one that shows them.
class CPictureEffects {
public:
    explicit CPictureEffects(int port) : port_(port) {}

    CVideoAlgorithmProc& Algorithms() { return algorithms_; }
    // Makes another picture of the same source, while it dewarps fisheye pictures.
    CVideoAlgorithmProc& SecondAlgorithms() { return secondAlgorithms_; }
    // The function names the regions, for each picture that is due and for one that stays.
    void StartMosaic(VEXO_MosaicCallBack function, std::intptr_t user);
    // Once so many more pictures were due: those behind them bring it along.
    void EndMosaicAfter(int pictures);
    bool StopMosaic();  // false when there was none

    // The next one to be processed is due, not shown once more.
    void OnDue();

    // The picture to show. It stands until the next call.
    const VideoDecodeOutput& Process(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame);
    // The other picture that came of it, or null.
    const VideoDecodeOutput* Second() const { return last_.second ? &*last_.second : nullptr; }
    // The picture shown last, once more. Null when this is another one.
    const VideoDecodeOutput* Last(const VideoDecodeOutput& picture, const SP_FRAME_INFO& frame) const;
    // Whether that would look different now.
    bool HaveChanged(const SP_FRAME_INFO& frame);

private:
    void SetMosaicFunction(VEXO_MosaicCallBack function, std::intptr_t user);
    bool AskForRegions(int frame);
    unsigned Version() const { return algorithms_.Version() + secondAlgorithms_.Version(); }

    const int port_;
    CVideoAlgorithmProc algorithms_, secondAlgorithms_;
    struct {
        mutable std::mutex mutex;
        VEXO_MosaicCallBack function = nullptr;
        std::intptr_t user = 0;
        std::optional<int> left;  // pictures; none: it stays
    } mosaic_;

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
