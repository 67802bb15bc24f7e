/*
 * Unpacks a frame whose content is itself a recorder's stream and returns the video payload
 * within. Open picks the reader by stream type; the readers call back OnFrame, which gathers
 * payloads in payload_ and the description in picture_, and Open then copies that description to
 * the outer frame.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/NestedFrame.h"

#include <utility>

#include "streamparser/Src/StreamAnalzyer/Vendor/N264.h"

namespace Quzon::StreamParser {

int CNestedFrame::FindType(Bytes frame) {
    const std::uint32_t mark = CHeaderFields(frame).be32(0);
    if (mark == 0x000001BA) return StreamType::HikPS;
    return mark == 0x01000000 ? int{StreamType::HikPrivate} : 0;
}

std::vector<std::uint8_t> CNestedFrame::Open(int streamType, SP_FRAME_INFO& frame) {
    const Bytes bytes(frame.frame, static_cast<std::size_t>(frame.frameLength));
    picture_ = {};
    payload_.clear();
    switch (streamType) {
        // Gives bare units and no description, so only the codec is set here and OnFrame isn't
        // involved.
        case StreamType::Liyuan:
            frame.encodeType = VideoCodec::H264High;
            return ReadN264(bytes);
        case StreamType::HikPS:
            program_.ParseFrame(frame, *this);
            break;
        case StreamType::HikPrivate:
            Read(private_, bytes);
            break;
        case StreamType::QZAV:
            Read(qzav_, bytes);
            break;
        default:
            break;
    }
    // Without any inner video the description in picture_ is blank and must not overwrite the
    // frame's.
    if (payload_.empty()) return {};
    frame.encodeType = picture_.encodeType;
    frame.subType = picture_.subType;
    frame.interlace = picture_.interlace;
    frame.bitDepth = picture_.bitDepth;
    frame.bPictures = picture_.bPictures;
    // A rate that the outer frame already has is kept, whereas the inner size replaces the outer
    // one when both its numbers are known.
    if (picture_.frameRate && !frame.frameRate) frame.frameRate = picture_.frameRate;
    if (picture_.width && picture_.height) {
        frame.width = picture_.width;
        frame.height = picture_.height;
    }
    return std::exchange(payload_, {});
}

// The frame is the whole input, so it is marked as ended: nothing more will come to complete what
// is inside. Clearing first keeps bytes of the previous frame out.
void CNestedFrame::Read(IStreamAnalzyer& analyser, Bytes frame) {
    input_.Clear();
    input_.InputData(frame.data(), frame.size());
    input_.SetEnded(true);
    analyser.FlushRemainder(input_, *this);
}

int CNestedFrame::OnFrame(SP_FRAME_INFO& frame) {
    if (frame.type != FrameType::Video || frame.status == FrameStatus::Damaged) return ParserResult::Ok;
    // The first picture with data describes them all; payloads of further ones are appended behind
    // it.
    if (payload_.empty()) picture_ = frame;
    payload_.insert(payload_.end(), frame.payload, frame.payload + frame.payloadLength);
    return ParserResult::Ok;
}

}  // namespace Quzon::StreamParser
