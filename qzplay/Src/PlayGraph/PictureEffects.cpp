/*
 * Runs a port's pictures through its algorithms before they are shown and remembers source,
 * result, regions and version of the last one. Process fills that memory, Last hands the stored
 * result out again for the same source, and HaveChanged compares it with the present state. Only
 * the mosaic function has a mutex here; the memory has none and belongs to the thread that shows
 * the pictures.
 */
#include "qzplay/Src/PlayGraph/PictureEffects.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "qzplay/Src/ImageProcessor/VideoMosaic.h"

namespace qzplay {

void CPictureEffects::SetMosaicFunction(VEXO_MosaicCallBack function, std::intptr_t user) {
    const std::lock_guard lock(mosaic_.mutex);
    mosaic_.function = function;
    mosaic_.user = user;
}

void CPictureEffects::StartMosaic(VEXO_MosaicCallBack function, std::intptr_t user) {
    SetMosaicFunction(function, user);
    algorithms_.Start(std::make_unique<CVideoMosaic>());  // or the one that is there goes on
}

bool CPictureEffects::StopMosaic() {
    SetMosaicFunction(nullptr, 0);
    return algorithms_.Stop(AlgorithmType::Mosaic) >= 0;
}

// Callers hold no lock: the function may use its port. True when the answer is another one than before.
bool CPictureEffects::AskForRegions(int frame) {
    VEXO_MosaicCallBack function = nullptr;
    std::intptr_t user = 0;
    {
        // Copied out, so that the function runs without this mutex: it may start or stop the
        // mosaic itself, which locks it again.
        const std::lock_guard lock(mosaic_.mutex);
        function = mosaic_.function;
        user = mosaic_.user;
    }
    if (!function) return false;
    VEXO_MOSAIC regions{};
    function(port_, frame, &regions, user);
    // Compared byte by byte, so the zeroed start matters: what the function leaves alone is equal
    // each time.
    if (std::memcmp(&regions, &last_.regions, sizeof regions) == 0) return false;
    last_.regions = regions;
    return true;
}

const VideoDecodeOutput& CPictureEffects::Process(const VideoDecodeOutput& picture,
                                                  const SP_FRAME_INFO& frame) {
    AskForRegions(frame.number);
    algorithms_.SetParams<CVideoMosaic>([this](CVideoMosaic& mosaic) { mosaic.SetRegions(last_.regions); });
    hidden_ = {};
    // True for a picture that went through the pipeline before its mosaic was set.
    const bool isOpen = pipeline_.LacksMosaic(picture);
    if (isOpen) {
        hidden_.node.frame = frame;
        hidden_.picture = picture;
        if (!pipeline_.Hide(hidden_)) hidden_ = {};  // no memory: better no picture
    }
    const VideoDecodeOutput& source = isOpen ? hidden_.picture : picture;
    last_.source = picture;
    // The planes stay those of the caller's picture, by which Last recognises it. The flag comes
    // from the hidden one, or HaveChanged would find the mosaic lacking each time.
    last_.source.hasMosaic = source.hasMosaic;
    last_.number = frame.number;
    last_.version = Version();  // before: who changes something now gets another picture
    last_.picture = algorithms_.Process(source, frame.number);
    last_.second.reset();
    if (secondAlgorithms_.IsStart(AlgorithmType::Fisheye))
        last_.second = secondAlgorithms_.Process(source, frame.number);
    return last_.picture;
}

const VideoDecodeOutput* CPictureEffects::Last(const VideoDecodeOutput& picture,
                                               const SP_FRAME_INFO& frame) const {
    const VideoDecodeOutput& source = last_.source;
    // The number alone isn't enough: the planes and their layout must be the same, too.
    const bool isSame = last_.number == frame.number && std::ranges::equal(source.planes, picture.planes) &&
                        std::ranges::equal(source.strides, picture.strides) &&
                        std::ranges::equal(source.heights, picture.heights);
    return isSame ? &last_.picture : nullptr;
}

bool CPictureEffects::HaveChanged(const SP_FRAME_INFO& frame) {
    // AskForRegions stores the new regions, so a change of them is told only once: the caller has
    // to make the picture again then.
    return AskForRegions(frame.number) || last_.version != Version() || pipeline_.LacksMosaic(last_.source);
}

}  // namespace qzplay
