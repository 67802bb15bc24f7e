/*
 * Cuts SVAC units into frames, with picture_ gathering what the slices of the pending one say. A
 * slice that continues the picture is joined to it; any other unit ends the frame, and a slice
 * among those opens the next picture.
 */
#include "streamparser/Src/StreamAnalzyer/Raw/RawSvacStream.h"

namespace Quzon::StreamParser {

void CRawSvacStream::BeginUnit(std::size_t start, Bytes unit) {
    if (!SvacUnit::IsHeader(unit[0])) return;
    const auto slice = parser_.ReadSliceHeader(unit);
    // Where encryption hides the distance, each slice of the smaller layer counts as a picture.
    const auto continues = [&] {
        // Reads picture_, so it may be called only while there is one, as the test below makes
        // sure.
        return slice && (slice->distance ? slice->distance == picture_->distance
                                         : SvacUnit::TypeOf(unit[0]) >= SvacUnit::LargerSlice);
    };
    if (picture_ && !continues()) EndFrame(start, FrameStatus::Ok);
    if (!Pending()) StartFrame(start);
    // If EndFrame ran above, TakeDescription has emptied picture_, so the slice opens a new
    // picture instead of joining the old one.
    if (picture_ && slice)
        picture_->Join(*slice);
    else if (slice)
        picture_ = slice;
}

void CRawSvacStream::TakeDescription(SP_FRAME_INFO& frame) {
    frame.streamType = StreamType::SVAC;
    frame.encodeType = VideoCodec::SVAC;
    if (picture_) frame.subType = picture_->subType;
    if (const auto& format = parser_.Format()) FillFormat(*format, frame);
    picture_.reset();
}

}  // namespace Quzon::StreamParser
