/*
 * Rebuilds the payload of a frame that is read back, as its stored bytes aren't what a decoder
 * takes, and keeps it in the file object.
 */
#include "streamparser/Src/FileAnalzyer/Vendor/VendorFiles.h"

namespace Quzon::StreamParser {

namespace {
void LeadTo(const std::vector<std::uint8_t>& payload, SP_FRAME_INFO& frame) {
    // The frame owns nothing here: the pointer holds until payload_ is next replaced.
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
}
}  // namespace

int CKaerFile::RestoreFrame(const SP_INDEX_INFO&, std::span<std::uint8_t> bytes, SP_FRAME_INFO& frame) {
    payload_ = CKaerStream::Join(bytes);
    LeadTo(payload_, frame);
    return ParserResult::Ok;
}

int CStarFile::RestoreFrame(const SP_INDEX_INFO&, std::span<std::uint8_t>, SP_FRAME_INFO& frame) {
    // Other frames keep the payload they came with.
    if (frame.type != FrameType::Video || frame.streamType == StreamType::Star) return ParserResult::Ok;
    SP_FRAME_INFO opened = frame;  // the index knows better what the frame is
    payload_ = nested_.Open(frame.streamType, opened);
    LeadTo(payload_, frame);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
