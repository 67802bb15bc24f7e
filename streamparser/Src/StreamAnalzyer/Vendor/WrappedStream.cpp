/*
 * Takes the headers out of an H.264 stream that was cut without regard to its pictures, and puts
 * the pictures together again. Each headered frame is a piece: DeliverFrame gives the video ones
 * to video_, which finds the pictures across them and returns each through OnFrame. Two formats
 * build on this and differ in their headers, end marks and in what they do when these are missing.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/WrappedStream.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::uint32_t kXgztStart = 0x41414141, kXgztEnd = 0xFFFFFFFF;

constexpr HeaderFormat kXgzt{.streamType = StreamType::XGZT,
                             .longestHeader = 72,
                             .begins = [](std::uint32_t marker) { return marker == kXgztStart; },
                             // Whatever stands there, it has to be seen.
                             .follows = [](std::uint32_t) { return true; },
                             .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
                                 // The marker has to stand there twice in a row, which makes a
                                 // chance match less likely.
                                 if (h.be32(4) != kXgztStart) return {};
                                 // Anything but 0 at offset 24 gives a frame of type None, which
                                 // DeliverFrame later drops.
                                 return HeaderedFrame{
                                     .header = 72,
                                     .payload = static_cast<std::int64_t>(h.le64(64)),
                                     .type = h.le32(24) == 0 ? FrameType::Video : FrameType::None};
                             },
                             .proves = [](const CHeaderFields&) -> std::size_t { return 72; }};

constexpr std::uint32_t kCrearoStart = 0x23232323, kCrearoEnd = 0x40404040;
constexpr std::size_t kCrearoHeader = 13;

constexpr HeaderFormat kCrearo{
    .streamType = StreamType::Crearo,
    .longestHeader = kCrearoHeader,
    .begins = [](std::uint32_t marker) { return marker == kCrearoStart; },
    .follows = [](std::uint32_t marker) { return marker == kCrearoStart || marker == kCrearoEnd; },
    .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
        // The length in the header counts 17 bytes more than the payload: 1017 gives 1000. It is
        // widened first, so a value below 17 becomes negative instead of a huge length.
        return HeaderedFrame{.header = kCrearoHeader, .payload = std::int64_t{h.be32(4)} - 17};
    }};

// No packet tells a time.
constexpr PesHeader kNoTimes{};

}  // namespace

// The payload has to lie within the packet, as its position comes from the distance of the
// pointers: 13 bytes into a packet at 500 is 513. The times are a constant that outlives each
// packet.
StreamPacket PieceOf(std::int64_t position, Bytes packet, Bytes payload) {
    return {.headers = {},
            .position = position,
            .packet = packet,
            .payload = payload,
            .payloadPosition = position + (payload.data() - packet.data()),
            .begins = &kNoTimes};
}

CWrappedStream::CWrappedStream(const HeaderFormat& format)
    : CHeaderStream(format), video_(*this, FrameBytes::Packets) {
    video_.SetCodec(VideoCodec::H264High);
}

int CWrappedStream::ParseData(CLogicData& input, IFrameCallBack& callback) {
    // video_ has to hear of the new input before the base class begins to deliver pieces of it.
    video_.BeginInput(input.Size());
    return CHeaderStream::ParseData(input, callback);
}

void CWrappedStream::Reset() {
    CHeaderStream::Reset();
    video_.Reset();
}

void CWrappedStream::TakePayload(const CLogicData&, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    // Nothing else is described here, because a piece need not be a picture.
    frame.type = header.type;
}

int CWrappedStream::DeliverFrame(SP_FRAME_INFO& frame) {
    // Damaged stretches go out as they are and never into a picture. Sound pieces that are not
    // video are swallowed below.
    if (frame.status != FrameStatus::Ok) return CHeaderStream::DeliverFrame(frame);
    if (frame.type == FrameType::Video)
        video_.Add(PieceOf(frame.framePosition, {frame.frame, static_cast<std::size_t>(frame.frameLength)},
                           payloadOf(frame)));
    return ParserResult::Ok;
}

void CWrappedStream::EndParse(const CLogicData& input) {
    // The last picture has nothing behind it that would end it, so it is let out when the input
    // ends.
    if (input.Ended()) video_.End();
}

int CWrappedStream::OnFrame(SP_FRAME_INFO& frame) {
    // Pictures from video_ get the type of the outer stream and the status of the piece they ended
    // with.
    frame.streamType = GetStreamType();
    frame.interlace = ScanMode::Progressive;
    frame.status = status_;
    // The base is called directly: DeliverFrame of this class would add the picture as a piece
    // once more.
    return CStreamParseBase::DeliverFrame(frame);
}

CXGZTStream::CXGZTStream() : CWrappedStream(kXgzt) {}

std::size_t CXGZTStream::Detect(Bytes data) { return CHeaderStream::Detect(kXgzt, data); }

void CXGZTStream::TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    TakeEndMark(input, kXgztEnd, frame);
    CWrappedStream::TakePayload(input, header, frame);
}

int CXGZTStream::DeliverFrame(SP_FRAME_INFO& frame) {
    // This comes before SetStatus, because pictures let out while the piece is added ended with an
    // earlier piece and need the status of that one.
    const int result = CWrappedStream::DeliverFrame(frame);
    // Payload and frame end at the same byte unless an end mark was taken into the frame.
    const bool hasEndMark = frame.payload + frame.payloadLength != frame.frame + frame.frameLength;
    if (frame.type == FrameType::Video) SetStatus(hasEndMark ? FrameStatus::Ok : FrameStatus::Incomplete);
    return result;
}

CCrearoStream::CCrearoStream() : CWrappedStream(kCrearo) {}

std::size_t CCrearoStream::Detect(Bytes data) { return CHeaderStream::Detect(kCrearo, data); }

// Where the length leads to no mark, the next one ends the payload.
bool CCrearoStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const bool isThere = CWrappedStream::BuildFrame(input, start, frame);
    // A good frame is returned at once, and an incomplete one waits while more input may come. The
    // rest, damaged or cut off by the end of the input, is tried by the next mark.
    if (isThere ? frame.status == FrameStatus::Ok : !input.Ended()) return isThere;
    // The search begins behind the header, so the frame's own mark isn't found again.
    const auto end = FindNextStartCode(input, start + kCrearoHeader);
    if (!end) return false;
    // The first try may have filled in fields, so the second begins with an empty frame.
    frame = {};
    // With the start at 100 and the next mark at 613, the payload has 613 - 100 - 13 = 500 bytes.
    if (!TakeFrame(input, start, kCrearoHeader, *end - start - kCrearoHeader, frame)) return false;
    // The default header is enough, since reading a header of this format sets no type either.
    HeaderedFrame header;
    if (frame.status == FrameStatus::Ok) TakePayload(input, header, frame);
    return true;
}

void CCrearoStream::TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    TakeEndMark(input, kCrearoEnd, frame);
    CWrappedStream::TakePayload(input, header, frame);
}

}  // namespace Quzon::StreamParser
