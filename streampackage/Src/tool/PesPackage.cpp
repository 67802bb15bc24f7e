/*
 * Turns each frame into finished packets and hands these out at once. InputData checks the frame,
 * asks NextTimes for its times, lets the derived muxer fill out_ through PutPicture or PutSound,
 * and delivers the result at the place where the stream ends so far. Pictures and sound go through
 * the same clock, start and offset, which keeps them in step.
 */
#include "streampackage/Src/tool/PesPackage.h"

#include <algorithm>

#include "streampackage/Src/tool/AudioTool.h"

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
    // The clock has moved on even if the format then refuses the frame.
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
    const bool isPicture = frame.type == FrameType::Video;
    const std::int64_t heard = isPicture ? 0 : clock_.NextSound(frame, GetAudioFrameDuration(frame));
    const PictureTimes times = isPicture ? clock_.NextPicture(frame) : PictureTimes{heard, heard};
    if (!start_) {
        start_ = StartTime(frame);
        // Decoding can lie before 0 where pictures are reordered. With -80'000 µs the first
        // picture is decoded at *start_ and shown at 0 µs, 7200 ticks later.
        offset_ = times.decoding;
    }
    const auto ticksOf = [this](std::int64_t microseconds) {
        // A µs is 9/100 of a tick, so 40'000 µs make 3600. What would lie before 0 is held there.
        return std::max<std::int64_t>(*start_ + (microseconds - offset_) * 9 / 100, 0);
    };
    const std::int64_t display = ticksOf(times.display);
    if (!isPicture) return {display, display};
    // Pictures that fall on the same tick are put one apart. From -1 the first one can still have
    // 0.
    lastDecoding_ = std::max(ticksOf(times.decoding), lastDecoding_ + 1);
    return {std::max(display, lastDecoding_), lastDecoding_};
}

}  // namespace Quzon::StreamPackage
