/*
 * Groups H.264 units into frames and keeps a running description of the pending one. BeginUnit
 * first decides from the start of a unit whether that frame ends, and only then adds the unit's
 * slice to the description. EndUnit gives whole parameter sets to the parser, ahead of the slice
 * headers that are read after them. TakeDescription hands the description over and clears it, so
 * the next frame starts empty.
 */
#include "streamparser/Src/StreamAnalzyer/Raw/RawH264Stream.h"

namespace Quzon::StreamParser {

void CRawH264Stream::BeginUnit(std::size_t start, Bytes unit) {
    if (!CH264ESParser::IsUnitHeader(unit[0])) return;
    const int type = unit[0] & 0x1F;
    std::optional<H264SliceHeader> slice;
    if (type == H264Unit::Slice || type == H264Unit::IdrSlice) slice = parser_.ReadSliceHeader(unit);
    if (HasPicture()) {
        const bool isLone = pending_.structure != PictureStructure::Frame;
        const bool isHeader = type >= H264Unit::Sei && type <= H264Unit::AccessUnit;
        if (isHeader && isLone) {
            // The other field can have headers of its own.
            if (pending_.field == 0) pending_.field = start - FrameStart();
        } else if (isHeader || (slice && !Continues(*slice))) {
            // Headers noted behind a lone field turn out to belong to the next frame, so the cut
            // goes back to where they began: a frame at 100 with field 400 ends at 500, even if
            // this slice starts at 560.
            const bool hasEnded = pending_.field > 0;
            EndFrame(hasEnded ? FrameStart() + pending_.field : start,
                     isLone && !hasEnded ? FrameStatus::Incomplete : FrameStatus::Ok);
        }
    }
    if (!Pending() && (type == H264Unit::Sps || type == H264Unit::IdrSlice)) StartFrame(start);
    if (!slice || !Pending()) return;
    // The slice joined the frame, so headers noted before it lie inside and are no place to cut.
    pending_.field = 0;
    pending_.structure |= slice->structure;
    pending_.frameNumber = slice->frameNumber;
    pending_.subTypes |= 1u << slice->subType;
    if (slice->sps) pending_.format = slice->sps->format;
}

bool CRawH264Stream::Continues(const H264SliceHeader& slice) const {
    if (slice.firstMacroblock != 0) return true;
    // With one bit for each field, the XOR gives Frame only if the slice brings exactly the
    // missing field; the same field twice gives 0.
    const bool otherField = (pending_.structure ^ slice.structure) == PictureStructure::Frame;
    return otherField && slice.frameNumber == pending_.frameNumber;
}

void CRawH264Stream::EndUnit(Bytes unit) {
    if (!CH264ESParser::IsUnitHeader(unit[0])) return;
    const int type = unit[0] & 0x1F;
    if (type == H264Unit::Sps) parser_.AddSps(unit);
    if (type == H264Unit::Pps) parser_.AddPps(unit);
}

void CRawH264Stream::TakeDescription(SP_FRAME_INFO& frame) {
    const auto has = [this](int subType) { return (pending_.subTypes >> subType & 1) != 0; };
    frame.streamType = StreamType::H264;
    frame.encodeType = VideoCodec::H264High;
    // Slices may differ in type: one key slice makes the whole frame Key, whatever the others are.
    frame.subType = has(VideoSubType::Key)             ? VideoSubType::Key
                    : has(VideoSubType::Bidirectional) ? VideoSubType::Bidirectional
                                                       : VideoSubType::Predicted;
    FillFormat(pending_.format, frame);
    pending_ = {};
}

}  // namespace Quzon::StreamParser
