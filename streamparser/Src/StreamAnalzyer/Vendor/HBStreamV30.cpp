/*
 * Cuts streams whose headers pack their own length, the kind of frame and the codec into one word
 * of bits. The row kHBV30 hands ReadHeader to CHeaderStream, which uses it both to detect the
 * format and to cut frames. Once a frame is cut, TakePayload describes it and goes through the
 * header again for the text of a key frame.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/HBStreamV30.h"

#include <iterator>

#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamParser {

namespace {

constexpr std::size_t kHeader = 16;
constexpr std::size_t kPictureHeader = kHeader + 24;
constexpr int kKeyKind = 1;

int AudioCodecOf(unsigned code) {
    constexpr int kCodecs[] = {AudioCodec::PCM8,    AudioCodec::G711a,      35,
                               AudioCodec::G726_16, AudioCodec::PCM16Other, AudioCodec::G711uOther};
    return code < std::size(kCodecs) ? kCodecs[code] : 0;
}

// Codes 6 to 28 give 0: Describe then takes the codec of the last picture or looks into this one.
int VideoCodecOf(unsigned code) {
    if (code <= 3) return VideoCodec::H264;
    if (code <= 5) return VideoCodec::H265;
    return code == 29 ? int{VideoCodec::MJPEG} : code >= 30 ? int{VideoCodec::MPEG4} : 0;
}

// The comparison comes before the cast, so that a number too large for a signed one becomes 0 and
// not negative.
SP_TIME CalendarTime(std::uint64_t passed) {
    constexpr std::uint64_t kMost = 253'402'300'799;  // the end of the year 9999
    return Infra::toTime(static_cast<std::int64_t>(passed <= kMost ? passed : 0)).value_or(SP_TIME{});
}

// The word 0x00010028, for example, means a header of 40 bytes, kind 1 and codec 0: H.264 with
// subtype 0.
std::optional<HeaderedFrame> ReadHeader(const CHeaderFields& h) {
    const std::uint32_t word = h.le32(4);
    const unsigned codec = word >> 19 & 0x1F;
    const int kind = word >> 16 & 7;
    HeaderedFrame frame{.header = word & 0xFFFF, .payload = h.le32(12) & 0xFFFFFF};
    if (frame.header < kHeader || kind > 4) return {};
    if (kind == 0) {
        frame.encodeType = AudioCodecOf(codec);
        frame.type = frame.encodeType ? FrameType::Audio : FrameType::None;
        return frame;
    }
    if (kind <= 3) frame.subType = kind - kKeyKind;
    frame.encodeType = VideoCodecOf(codec);
    // A shorter header is accepted without size, rate, number and time, since their places already
    // belong to the payload.
    if (frame.header < kPictureHeader) return frame;
    // Sizes are counted in fours: 0x07800000 here gives 480 * 4 = 1920, and 0x3210E in the next
    // word gives a height of 1080 and a rate of 25.
    frame.width = static_cast<int>(h.le32(kHeader) >> 18) * 4;
    frame.height = static_cast<int>(h.le32(kHeader + 4) & 0x1FFF) * 4;
    frame.frameRate = h.le32(kHeader + 4) >> 13 & 0x7F;
    frame.number = static_cast<int>(h.le32(kHeader + 8));
    frame.time = CalendarTime(h.le64(kHeader + 16));
    return frame;
}

constexpr HeaderFormat kHBV30{.streamType = StreamType::HBV30,
                              .longestHeader = kPictureHeader,
                              .begins = [](std::uint32_t marker) { return marker == 0x680062FF; },
                              .read = ReadHeader,
                              .standsAlone = true,
                              .proves = [](const CHeaderFields&) -> std::size_t { return kHeader; }};

// The text among the records behind the description; nothing when there is none.
Bytes FindText(Bytes header) {
    constexpr std::size_t kTextAt = 14;
    const CHeaderFields fields(header);
    std::size_t at = kPictureHeader;
    for (int left = fields.u8(7); left > 0 && at < header.size(); --left) {
        const std::uint32_t word = fields.le32(at);
        const std::size_t length = word & 0x7FF;
        // The length counts the record's own word, so less than 4 can't be true, and 0 would read
        // the same record again.
        if (length < 4 || length > header.size() - at) break;
        if ((word >> 11 & 0x1F) == 0 && length > kTextAt)
            return header.subspan(at + kTextAt, length - kTextAt);
        at += length;
    }
    return {};
}

}  // namespace

CHBStreamV30::CHBStreamV30() : CHeaderStream(kHBV30) {}

std::size_t CHBStreamV30::Detect(Bytes data) { return CHeaderStream::Detect(kHBV30, data); }

void CHBStreamV30::TakePayload(const CLogicData&, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    Describe(header, frame);
    const CHeaderFields fields({frame.frame, header.header});
    if (header.type != FrameType::Video || (fields.u8(6) & 7) != kKeyKind) return;
    const Bytes text = FindText({frame.frame, header.header});
    // The text stays where it is in the input. Its record has at most 2047 bytes, so the length
    // fits 16 bits.
    frame.ext.privateData = text.data();
    frame.ext.privateLength = static_cast<std::uint16_t>(text.size());
}

}  // namespace Quzon::StreamParser
