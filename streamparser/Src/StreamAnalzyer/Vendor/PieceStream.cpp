/*
 * Reads two kinds of stream in which a picture may be spread over several headers, and hands it on
 * as one frame. TakePayload looks at the header of a frame and either describes the frame or marks
 * it as a piece with TakePiece. DeliverFrame takes that mark off again, gathers the payloads of
 * the pieces and passes a frame on with the last of them. The mark belongs to one frame only, so
 * TakePayload has to run before DeliverFrame for the same frame.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/PieceStream.h"

#include <utility>

#include "streamparser/Src/StreamAnalzyer/Vendor/N264.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

namespace {

constexpr const char* kSource = ".\\Src\\StreamAnalzyer\\Vendor\\PieceStream";

constexpr HeaderFormat kH3c{
    .streamType = StreamType::H3c,
    .longestHeader = 24,
    .begins = [](std::uint32_t marker) { return marker == 0x57130000; },
    .follows = [](std::uint32_t marker) { return marker == 0x57130000 || marker == 0x58130000; },
    .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
        constexpr int kSound = 0, kPicture = 6;
        // Only these two kinds give a frame; any other value in byte 17 refuses the header.
        if (h.u8(17) != kSound && h.u8(17) != kPicture) return {};
        const bool isSound = h.u8(17) == kSound;
        return HeaderedFrame{.header = 24,
                             .payload = h.le16(18),
                             .type = isSound ? FrameType::Audio : FrameType::Video,
                             .encodeType = isSound ? 0 : int{VideoCodec::H264}};
    },
    .standsAlone = true,
    .proves = [](const CHeaderFields&) -> std::size_t { return 24; }};

constexpr std::uint32_t kLiyuanStart = 0x4E574A4B, kLiyuanEnd = 0x6E776A6B;

namespace LiyuanKind {
enum : int { MPEG4 = 0x10, N264 = 0x40, Raw = 0x51, RawToo = 0x52, Pieces = 0x62 };
}

constexpr HeaderFormat kLiyuan{.streamType = StreamType::Liyuan,
                               .longestHeader = 16,
                               .begins = [](std::uint32_t marker) { return marker == kLiyuanStart; },
                               .follows = [](std::uint32_t marker) { return marker == kLiyuanEnd; },
                               .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
                                   // Any kind but these five refuses the header, even behind the
                                   // right marker.
                                   switch (h.u8(11)) {
                                       case LiyuanKind::MPEG4:
                                       case LiyuanKind::N264:
                                       case LiyuanKind::Raw:
                                       case LiyuanKind::RawToo:
                                       case LiyuanKind::Pieces:
                                           return HeaderedFrame{.header = 16, .payload = h.le32(4)};
                                       default:
                                           return {};
                                   }
                               },
                               .proves = [](const CHeaderFields&) -> std::size_t { return 16; }};

}  // namespace

int CPieceStream::DeliverFrame(SP_FRAME_INFO& frame) {
    // Without a mark from TakePayload the frame is complete in itself and goes straight on.
    if (!piece_) return CHeaderStream::DeliverFrame(frame);
    const Piece piece = *std::exchange(piece_, std::nullopt);
    // An empty heldFrom_ means that no picture is open, so this piece is the first one and its
    // position begins the stretch.
    if (!heldFrom_) {
        heldFrom_ = frame.framePosition;
        joined_.clear();
    }
    joined_.insert(joined_.end(), frame.payload, frame.payload + frame.payloadLength);
    if (!piece.isLast) return ParserResult::Ok;
    SP_FRAME_INFO picture = frame;
    // With the first piece at 1000 and the last at 5000, 800 bytes long, this is 4000: the frame
    // then begins at 1000 and has 4800 bytes. Moving the pointer back needs the bytes since the
    // first piece to lie right in front of it in memory.
    const std::int64_t before = frame.framePosition - *std::exchange(heldFrom_, std::nullopt);
    picture.frame -= before;
    picture.frameLength += static_cast<int>(before);
    picture.framePosition -= before;
    picture.payloadPosition = picture.framePosition;
    // The joined bytes go to buffers_, since the payload handed on points at them; joined_ is left
    // empty for the next picture.
    const auto payload = buffers_.Push(std::exchange(joined_, {}));
    picture.payload = payload.data();
    picture.payloadLength = static_cast<int>(payload.size());
    // The header is the one of the last piece; those of the earlier pieces are dropped.
    Describe(piece.header, picture);
    return CHeaderStream::DeliverFrame(picture);
}

CH3cStream::CH3cStream() : CPieceStream(kH3c) {}

std::size_t CH3cStream::Detect(Bytes data) { return CHeaderStream::Detect(kH3c, data); }

void CH3cStream::TakePayload(const CLogicData&, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    if (header.type == FrameType::Video) {
        // The top bit of byte 12 in the header marks the last piece.
        TakePiece(header, (frame.frame[12] & 0x80) != 0);
        return;
    }
    // The payload of sound is the whole frame with its header.
    frame.payload = frame.frame;
    frame.payloadLength = frame.frameLength;
    Describe(header, frame);
}

CLiyuanStream::CLiyuanStream() : CPieceStream(kLiyuan) {}

std::size_t CLiyuanStream::Detect(Bytes data) { return CHeaderStream::Detect(kLiyuan, data); }

// Finds rate and number for the header. A frame of kind N264 with 25 at offset 12 and 7 in byte 9
// gets rate 25 and number 7; with 1000 at offset 12 the places stay as they are, so the rate is 7
// and the number 1000.
void CLiyuanStream::ReadRate(const CHeaderFields& fields, HeaderedFrame& header) {
    constexpr int kHighestRate = 50;
    const int kind = fields.u8(11);
    header.frameRate = fields.u8(9);
    header.number = static_cast<int>(fields.le32(12));
    if (kind == LiyuanKind::N264 && *header.number <= kHighestRate && *header.number >= 0) {
        // Another make: the places are the other way round, and the number has one byte.
        header.frameRate = *header.number;
        // A number of one byte starts again after 255. Each 0 counts a round, so that 255 in round
        // 0 is followed by 256 instead of 0.
        if (fields.u8(9) == 0) ++rounds_;
        header.number = fields.u8(9) + 256 * rounds_;
    }
    if (header.frameRate <= kHighestRate) return;
    header.frameRate = 25;
    // The rate is replaced for each such frame, but the warning comes once for each object.
    if (!std::exchange(rateLogged_, true))
        PARSER_LOG(kSource, Infra::LogLevel::Warn, "frame rate is more than 50, modify to 25.\n");
}

void CLiyuanStream::TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    const CHeaderFields fields({frame.frame, kLiyuan.longestHeader});
    TakeEndMark(input, kLiyuanEnd, frame);
    // TakePiece copies the header, so rate and number have to be in it before that.
    ReadRate(fields, header);
    const Bytes payload = payloadOf(frame);
    switch (fields.u8(11)) {
        case LiyuanKind::Pieces:
            // A piece without a picture, such as parameter sets, is held and joined in front of
            // the next; the one that has the picture ends it.
            TakePiece(header, parser_.HasPicture(payload));
            return;
        case LiyuanKind::N264: {
            // ReadN264 gives new bytes, which buffers_ has to keep because the payload points at
            // them from here on.
            const auto units = buffers_.Push(ReadN264(payload));
            frame.payload = units.data();
            frame.payloadLength = static_cast<int>(units.size());
            header.encodeType = VideoCodec::H264High;
            break;
        }
        case LiyuanKind::MPEG4:
            header.encodeType = VideoCodec::MPEG4;
            break;
        // The raw kinds keep their payload and the encodeType that the header came with.
        default:
            break;
    }
    Describe(header, frame);
}

}  // namespace Quzon::StreamParser
