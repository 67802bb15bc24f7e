#include "streampackage/Src/tool/PesPackage.h"

namespace Quzon::StreamPackage {

namespace {

bool IsPicture(int subType) {
    return isKeySubType(subType) || subType == VideoSubType::Predicted ||
           subType == VideoSubType::Bidirectional || subType == VideoSubType::ReferencePredicted;
}

}  // namespace

int CPesPackage::InputData(const SGFrameInfo& frame) {
    if (const int refused = CheckFrame(frame)) return refused;
    const bool isPicture = frame.type == FrameType::Video;
    hasKey_ = hasKey_ || (isPicture && isKeySubType(frame.subType));
    // Nothing could decode what comes before the first key frame.
    if (isPicture && (!hasKey_ || !IsPicture(frame.subType))) return SGResult::Unsupported;
    if (!clock_.HasStarted()) clock_.Start(StartTime(frame));
    const Times times = NextTimes(frame);
    out_.Clear();
    if (!(isPicture ? PutPicture(frame, times) : PutSound(frame, times))) return SGResult::Unsupported;

    SGFrameDescription description = DescribeFrame(frame);
    description.presentationTime = times.display / 90;
    description.decodingTime = times.decoding / 90;
    // Where the receiver took less, the next frame takes the place.
    if (Deliver(out_.Bytes(), SGSeek::FromStart, length_, &description) != out_.Length())
        return SGResult::Failure;
    length_ += static_cast<std::int64_t>(out_.Length());
    return SGResult::Ok;
}

CPesPackage::Times CPesPackage::NextTimes(const SGFrameInfo& frame) {
    if (frame.type == FrameType::Video) return clock_.NextPicture(frame);
    const std::int64_t time = clock_.NextSound(frame);
    return {time, time};
}

}  // namespace Quzon::StreamPackage
