/*
 * Turns frames of N264 behind a short header into plain units and hands on those that hold a
 * picture. The format at the top tells how a header is known, and the base class cuts the stream
 * by it; TakePayload then converts each frame and describes it.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/StarStreamEx.h"

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/N264.h"

namespace Quzon::StreamParser {

namespace {

constexpr HeaderFormat kStarEx{.streamType = StreamType::StarEx,
                               .longestHeader = 16,
                               .begins = [](std::uint32_t marker) { return marker == 0xFFFFFFFF; },
                               .read = [](const CHeaderFields& h) -> std::optional<HeaderedFrame> {
                                   // The first unit stands behind its length.
                                   if ((h.u8(4) != 1 && h.u8(4) != 3) || h.be32(12) != 1) return {};
                                   // Sixteen bytes are looked at, but only 8 are header: the
                                   // length at 8 and the start code 00 00 00 01 at 12 belong to
                                   // the first unit.
                                   return HeaderedFrame{.header = 8, .encodeType = VideoCodec::H264High};
                               },
                               .proves = [](const CHeaderFields&) -> std::size_t { return 16; }};

}  // namespace

CStarStreamEx::CStarStreamEx() : CHeaderStream(kStarEx) {}

std::size_t CStarStreamEx::Detect(Bytes data) { return CHeaderStream::Detect(kStarEx, data); }

void CStarStreamEx::TakePayload(const CLogicData&, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    const Bytes units = buffers_.Push(ReadN264({frame.frame, static_cast<std::size_t>(frame.frameLength)}));
    // Units without a picture are not handed out; the null pointer says so.
    if (!CH264ESParser().HasPicture(units)) {
        frame.frame = nullptr;
        return;
    }
    // The payload lies in buffers_ and not in the input, while frame.frame still points at the
    // original bytes.
    frame.payload = units.data();
    frame.payloadLength = static_cast<int>(units.size());
    Describe(header, frame);
}

}  // namespace Quzon::StreamParser
