/*
 * Cuts H.265 units into frames at the first slice of each picture or at the headers before it.
 * Once a picture is pending, either of them ends the frame; headers that come before any picture
 * just gather in it. The slice header kept from the opening slice later supplies sub type and
 * format, and TakeDescription clears it.
 */
#include "streamparser/Src/StreamAnalzyer/Raw/RawH265Stream.h"

namespace Quzon::StreamParser {

void CRawH265Stream::BeginUnit(std::size_t start, Bytes unit) {
    if (!CH265ESParser::IsUnitHeader(unit)) return;
    const int type = H265Unit::TypeOf(unit[0]);
    const bool opensPicture = H265Unit::IsSlice(type) && unit.size() > 2 && (unit[2] & 0x80);
    const bool describesNext =
        (type >= H265Unit::Vps && type <= H265Unit::AccessUnit) || type == H265Unit::PrefixSei;
    if (picture_ && (opensPicture || describesNext)) EndFrame(start, FrameStatus::Ok);
    if (!Pending()) StartFrame(start);
    if (!opensPicture) return;
    picture_ = true;
    // A header that cannot be read still opens a picture, with default values, so that frames are
    // cut all the same.
    slice_ = parser_.ReadSliceHeader(unit).value_or(H265SliceHeader{});
    parser_.GoOnBehind(unit, slice_);
}

void CRawH265Stream::TakeDescription(SP_FRAME_INFO& frame) {
    frame.streamType = StreamType::H265;
    frame.encodeType = VideoCodec::H265;
    frame.subType = slice_.subType;
    if (slice_.sps) FillFormat(slice_.sps->format, frame);
    picture_ = false;
    slice_ = {};
}

}  // namespace Quzon::StreamParser
