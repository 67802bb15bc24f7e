/*
 * Describes the frame headers of several recorders as constant rows: the markers that begin a
 * frame, those that may follow it, and how the fields become a HeaderedFrame. CHeaderStream works
 * through these rows; where `read` gives no payload length, it searches for the next header
 * instead. Dali and HengYi streams also have a header that belongs to no frame: their classes
 * accept it as a start code, keep what it tells for the frames behind it, and leave the rest to
 * CHeaderStream.
 */
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderFormats.h"

#include <algorithm>

#include "infra/Utils/PackedTime.h"

namespace Quzon::StreamParser {

namespace HeaderFormats {

namespace {

using Header = CHeaderFields;
using Frame = std::optional<HeaderedFrame>;

// Markers are compared as big-endian numbers, so their letters stand here in the order of the
// stream.
constexpr std::uint32_t kListedKey = 0x30306463;    // "00dc"
constexpr std::uint32_t kListedOther = 0x30316463;  // "01dc"

// Lengths count headers in, so that they can be too small: such a frame is refused by its payload.
std::int64_t Less(std::uint32_t length, int counted) { return std::int64_t{length} - counted; }

// Markers that nothing else begins with.
template <std::size_t kLength>
std::size_t Always(const Header&) {
    // The whole header is asked for, not just its marker, so DetectAtStart says no until that many
    // bytes are there.
    return kLength;
}

// These recorders count like computers do. What their clock showed is known only in their time zone, which is
// taken to be that of this computer.
SP_TIME LocalTime(std::uint32_t seconds, int milliseconds) {
    // Seconds that can't be converted leave an empty time, which still gets its milliseconds.
    SP_TIME time = Infra::fromSystemSeconds(seconds).value_or(SP_TIME{});
    time.millisecond = milliseconds;
    return time;
}

}  // namespace

constexpr HeaderFormat kDali264{.streamType = StreamType::Dali,
                                .longestHeader = 24,
                                .begins = [](std::uint32_t marker) { return marker == 0x55AAAA55; },
                                .read = [](const Header& h) -> Frame {
                                    // Byte 14 is 0 or 1 in a header; anything else means that the
                                    // marker stood there by chance.
                                    if (h.u8(14) > 1) return {};
                                    return HeaderedFrame{.header = 24,
                                                         .payload = h.be32(20),
                                                         .encodeType = VideoCodec::H264,
                                                         .timeStamp = h.u8(15) * 10u,
                                                         .time = LocalTime(h.be32(16), h.u8(15) * 10)};
                                },
                                .proves = Always<24>};

// The marker is that of kDali264, so nothing in a frame tells the two apart: CDaliStream changes
// to this row when the text says so. The length has 16 bits here and stands at another place.
constexpr HeaderFormat kDaliMp4{.streamType = StreamType::Dali,
                                .longestHeader = 16,
                                .begins = kDali264.begins,
                                .read = [](const Header& h) -> Frame {
                                    if (h.u8(13) > 1) return {};
                                    return HeaderedFrame{
                                        .header = 16, .payload = h.be16(14), .encodeType = VideoCodec::MPEG4};
                                }};

// The highest bit of the marker is free: 0x10000902 and 0x90000902 both begin a frame.
constexpr HeaderFormat kDvr{
    .streamType = StreamType::Dvr,
    .longestHeader = 16,
    .begins = [](std::uint32_t marker) { return (marker & 0x7FFFFFFF) == 0x10000902; },
    .follows =
        [](std::uint32_t marker) {
            // The last two may stand behind a frame, but `begins` doesn't take them for the
            // beginning of one.
            return (marker & 0x7FFFFFFF) == 0x10000902 || marker == 0x11000902 || marker == 0x11100902;
        },
    .read = [](const Header& h) -> Frame { return HeaderedFrame{.header = 16, .payload = h.le32(4)}; },
    .proves = Always<16>};

constexpr HeaderFormat kHengYi{.streamType = StreamType::HengYi,
                               .longestHeader = 22,
                               .begins = [](std::uint32_t marker) { return marker == 0x000001C7; },
                               .read = [](const Header& h) -> Frame {
                                   constexpr int kSound = 8;
                                   const int kind = h.u8(4);
                                   // Other kinds are refused, which makes BuildFrame give up the
                                   // marker and go on behind it.
                                   if (kind != 1 && kind != 2 && kind != kSound) return {};
                                   return HeaderedFrame{
                                       .header = 22,
                                       .payload = Less(h.le32(14), 4),
                                       .type = kind == kSound ? FrameType::Audio : FrameType::Video};
                               },
                               .proves = Always<22>};

// The length counts 32 of the 44 bytes of the header: 1032 means a payload of 1000 bytes, and the
// next marker stands 1044 bytes behind this one.
constexpr HeaderFormat kHuangHe{
    .streamType = StreamType::HuangHe,
    .longestHeader = 44,
    .begins = [](std::uint32_t marker) { return marker == 0x0000010B || marker == 0x0000010E; },
    .read = [](const Header& h) -> Frame {
        return HeaderedFrame{.header = 44,
                             .payload = Less(h.le32(4), 32),
                             .width = h.le16(22),
                             .height = h.le16(24),
                             .frameRate = h.le16(28),
                             .timeStamp = h.le32(36)};
    },
    // Units of H.264 can begin in the same way.
    .proves = [](const Header& h) -> std::size_t {
        // Size and rate must be there and the rate at most 100. Otherwise the beginning proves
        // nothing, and Detect looks for a frame with another one behind it.
        return h.le16(22) && h.le16(24) && h.le16(28) && h.le16(28) <= 100 ? 44 : 0;
    }};

// The 60 bytes reach to the end of the height, the last field that is read, and not to the end of
// the longer header, which has 88.
constexpr HeaderFormat kLangChi{
    .streamType = StreamType::LangChi,
    .longestHeader = 60,
    .begins = [](std::uint32_t marker) { return marker == 0x000001B3; },
    .read = [](const Header& h) -> Frame {
        constexpr std::uint32_t kSound = 16;
        HeaderedFrame frame{.header = 28, .timeStamp = h.le32(4)};
        // Sound has its length at 24 and pictures have theirs at 20, so the kind must be known
        // first.
        if (h.le32(12) == kSound) {
            frame.type = FrameType::Audio;
            frame.payload = h.le32(24);
            return frame;
        }
        frame.payload = h.le32(20);
        // Without this name it is the payload that stands there.
        if (!h.Has(28, "LAUNCHDIGITAL")) return frame;
        // The 28 bytes that both kinds have and 60 more for the description that begins with the
        // name.
        frame.header = 88;
        // Without this name the codec stays 0, and Describe finds it out.
        if (h.Has(48, "H264")) frame.encodeType = VideoCodec::H264;
        frame.width = h.le16(56);
        frame.height = h.le16(58);
        return frame;
    },
    // MPEG-2 begins in the same way. There its next header or a table without zeros stands here.
    .proves = [](const Header& h) -> std::size_t { return h.le32(12) <= 0xFFFF ? 28 : 0; }};

constexpr HeaderFormat kLvff{
    .streamType = StreamType::Lvff,
    .longestHeader = 20,
    .begins = [](std::uint32_t marker) { return marker == kListedKey; },
    .read = [](const Header& h) -> Frame {
        // Chunks of AVI files have the same name, but their data begins at 8. The start code at 16
        // makes the difference, and longestHeader has four bytes more than the header so that it
        // can be seen.
        if (!h.HasStartCode(16)) return {};
        return HeaderedFrame{
            .header = 16, .payload = Less(h.le32(4), 8), .frameRate = h.le16(14), .timeStamp = h.le32(8)};
    }};

// No length is read, so BuildFrame searches for the next header to find the end of the frame.
constexpr HeaderFormat kMdvrx{
    .streamType = StreamType::Mdvrx,
    .longestHeader = 172,
    .begins = [](std::uint32_t marker) { return marker == kListedKey || marker == kListedOther; },
    .follows =
        [](std::uint32_t marker) {
            return marker == kListedKey || marker == kListedOther || marker == 0x30337762;  // "03wb"
        },
    .read = [](const Header& h) -> Frame {
        const bool isKey = h.be32(0) == kListedKey;
        const std::size_t length = isKey ? 168 : 64;
        // This also guards that search: where the name turns up inside a picture without a start
        // code at the right distance, FindNextHeader passes over it. A key frame has it at 168,
        // another one at 64.
        if (!h.HasStartCode(length)) return {};
        return HeaderedFrame{.header = length,
                             .subType = isKey ? VideoSubType::Key : VideoSubType::Predicted,
                             .encodeType = h.Has(4, "H264") ? int{VideoCodec::H264} : 0};
    }};

// The frame stands alone: BuildFrame doesn't look for a marker behind it, so the checks in `read`
// have to carry the decision.
constexpr HeaderFormat kPu8000{
    .streamType = StreamType::Pu8000,
    .longestHeader = 28,
    .begins = [](std::uint32_t marker) { return marker == 0x01000000; },
    .read = [](const Header& h) -> Frame {
        const int kind = h.u8(21);
        const bool isPicture = kind == 5 || kind == 8 || kind == 23;
        // The marker is little more than zeros, so the number behind it and the kind must fit too.
        if (h.le32(4) != 1 || (kind != 0 && !isPicture)) return {};
        // Sound has no start code, so this can be asked of pictures alone.
        if (isPicture && !h.HasStartCode(24)) return {};
        return HeaderedFrame{
            .header = 24, .payload = h.le32(16), .type = isPicture ? FrameType::Video : FrameType::Audio};
    },
    .standsAlone = true};

constexpr HeaderFormat kSanli{.streamType = StreamType::Sanli,
                              .longestHeader = 32,
                              .begins = [](std::uint32_t marker) { return marker == 0x000D5354; },
                              .read = [](const Header& h) -> Frame {
                                  // Without the 1 at this place the marker isn't taken for a
                                  // header.
                                  if (h.u8(15) != 1) return {};
                                  return HeaderedFrame{.header = 32, .payload = h.le32(4)};
                              },
                              .proves = Always<32>};

namespace {
constexpr std::uint32_t kTdwyPicture = 0x00000002, kTdwySound = 0x0001A000, kTdwyOther = 0x00011600;
}

// "FEOF" may follow a frame but doesn't begin one. Without it in `follows`, the frame before it
// would count as damaged.
constexpr HeaderFormat kTdwy{
    .streamType = StreamType::Tdwy,
    .longestHeader = 36,
    .begins =
        [](std::uint32_t marker) {
            return marker == kTdwyPicture || marker == kTdwySound || marker == kTdwyOther;
        },
    .follows =
        [](std::uint32_t marker) {
            return marker == kTdwyPicture || marker == kTdwySound || marker == kTdwyOther ||
                   marker == 0x46454F46;  // "FEOF"
        },
    .read = [](const Header& h) -> Frame {
        // Sound has no length in the stream: its frames are 4 + 320 = 324 bytes long, and the
        // marker that must follow confirms it.
        if (h.be32(0) == kTdwySound)
            return HeaderedFrame{
                .header = 4, .payload = 320, .type = FrameType::Audio, .encodeType = AudioCodec::G711a};
        // These 48 bytes are passed on without a type, so that the frame before them and the one
        // behind them still fit together.
        if (h.be32(0) == kTdwyOther)
            return HeaderedFrame{.header = 4, .payload = 44, .type = FrameType::None};
        // Three bytes of this marker and a 2 occur easily by chance, so a picture must also have
        // its start code behind the header.
        if (!h.HasStartCode(32)) return {};
        return HeaderedFrame{.header = 32,
                             .payload = h.le32(20),
                             .timeStamp = h.le32(16),
                             .number = static_cast<int>(h.le32(12))};
    }};

// The fourth byte of the marker is shifted out and may have any value.
constexpr HeaderFormat kZwsj{
    .streamType = StreamType::Zwsj,
    .longestHeader = 12,
    .begins = [](std::uint32_t marker) { return marker >> 8 == 0x4A5653; },  // "JVS"
    .follows =
        [](std::uint32_t marker) { return marker >> 8 == 0x4A5653 || marker == 0x534B4950; },  // "SKIP"
    .read = [](const Header& h) -> Frame {
        // "JVS" inside a picture has no start code 8 bytes on and so doesn't end the frame. The
        // length comes from the search for the next header.
        if (!h.HasStartCode(8)) return {};
        return HeaderedFrame{.header = 8};
    }};

}  // namespace HeaderFormats

namespace {

// "DALI", the part that both texts share; the three letters behind it name the codec.
constexpr std::uint32_t kDaliText = 0x44414C49;
constexpr std::size_t kDaliTextLength = 7;
constexpr std::uint32_t kHengYiFile = 0x000001C6;
constexpr std::size_t kHengYiFileHeader = 19;

}  // namespace

// The text has to count as a start code behind a frame as well, or CHeaderStream would call the
// frame before it damaged.
bool CDaliStream::IsStartCode(std::uint32_t window) {
    return window == kDaliText || CHeaderStream::IsStartCode(window);
}

bool CDaliStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const CHeaderFields text(input.GetData(start, kDaliTextLength));
    // A text that isn't whole yet ends up here too. CHeaderStream then waits for more, as both
    // rows need more than these 7 bytes.
    if (!text.Has(0, "DALI")) return CHeaderStream::BuildFrame(input, start, frame);
    // The row stays in force until another text comes. With other letters behind "DALI" it doesn't
    // change.
    if (text.Has(4, "264")) format_ = &HeaderFormats::kDali264;
    if (text.Has(4, "MP4")) format_ = &HeaderFormats::kDaliMp4;
    return PassHeader(input, start, kDaliTextLength, frame);
}

// The text is proof enough. Without it, frames of H.264 are searched for, the make that a new
// CDaliStream expects.
std::size_t CDaliStream::Detect(Bytes data) {
    const CHeaderFields beginning(data);
    if (beginning.Has(0, "DALI264") || beginning.Has(0, "DALIMP4")) return kDaliTextLength;
    return CHeaderStream::Detect(HeaderFormats::kDali264, data);
}

// As with Dali, the header of the file must be accepted behind a frame too, where another file
// begins.
bool CHengYiStream::IsStartCode(std::uint32_t window) {
    return window == kHengYiFile || CHeaderStream::IsStartCode(window);
}

bool CHengYiStream::BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) {
    const CHeaderFields file(input.GetData(start, kHengYiFileHeader));
    // Bytes that are missing read as 0, so a header that isn't whole goes to CHeaderStream, which
    // waits for 22 bytes.
    if (file.be32(0) != kHengYiFile) return CHeaderStream::BuildFrame(input, start, frame);
    // Both rates hold for the frames that follow, until the next header of a file.
    frameRate_ = file.le16(10);
    sampleRate_ = file.le16(12);
    return PassHeader(input, start, kHengYiFileHeader, frame);
}

void CHengYiStream::TakePayload(const CLogicData&, HeaderedFrame& header, SP_FRAME_INFO& frame) {
    // This must come before Describe, which copies the rates into the frame. A rate of 0 leaves
    // the one found in the picture, and a sample rate of 0 leaves the one that the header came
    // with.
    header.frameRate = frameRate_;
    if (sampleRate_) header.sampleRate = sampleRate_;
    Describe(header, frame);
}

std::size_t CHengYiStream::Detect(Bytes data) {
    const bool hasFileHeader = CHeaderFields(data).be32(0) == kHengYiFile && data.size() > kHengYiFileHeader;
    const std::size_t skipped = hasFileHeader ? kHengYiFileHeader : 0;
    const std::size_t certain = CHeaderStream::Detect(HeaderFormats::kHengYi, data.subspan(skipped));
    // The offset counts from behind the file's header: 22 becomes 19 + 22 = 41. A 0 must stay 0,
    // as 19 would pass for a success.
    return certain ? skipped + certain : 0;
}

}  // namespace Quzon::StreamParser
