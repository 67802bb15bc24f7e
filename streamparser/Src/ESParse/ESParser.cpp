/*
 * Holds what the codecs have in common: a table that leads from a codec number to its parser and
 * its format reader, the way from a format into the frame record, and the search for a codec in
 * bare start codes. CreateESParser and FindVideoFormat both go through FindCodec. JPEG and FLV
 * pictures have no parser, so their headers are read right here. DetectVideoCodec and BehindSlices
 * walk the units of a payload and give no answer until enough bytes are there. Apart from a
 * parser's flag for its one log line, nothing is kept between calls.
 */
#include "streamparser/Src/ESParse/ESParser.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/H265ESParser.h"
#include "streamparser/Src/ESParse/MPEG2ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"
#include "streamparser/Src/ESParse/SvacESParser.h"
#include "streamparser/Src/Tools/ParserLog.h"

namespace Quzon::StreamParser {

int VideoFormat::FrameRate() const {
    constexpr std::uint64_t kHighest = 1000;  // more is no rate but damage
    // The order of the tests matters: per is known not to be 0 before it divides.
    if (rate == 0 || per == 0 || rate / per > kHighest) return 0;
    // Rounds to the nearest whole rate: 30000/1001 gives (30000 + 500) / 1001 = 30. One frame in
    // five seconds would give 0, which means unknown, so it is raised to 1.
    return static_cast<int>(std::max<std::uint64_t>(1, (rate + per / 2) / per));
}

void FillFormat(const VideoFormat& format, SP_FRAME_INFO& frame) {
    frame.width = format.width;
    frame.height = format.height;
    frame.interlace = format.interlaced ? ScanMode::Interlaced : ScanMode::Progressive;
    frame.bitDepth = format.bitDepth;
    if (const int rate = format.FrameRate()) frame.frameRate = rate;
}

void EndInLastBlocks(int width, int height, SP_FRAME_INFO& frame) {
    if (!isH264(frame.encodeType)) return;
    const auto end = [](int seen, int& coded) {
        constexpr int kBlock = 16;
        // Takes the container's size only if it ends in the same block as the coded one. With 1088
        // coded, 1080 is taken, since 1079 / 16 and 1087 / 16 are both 67; 1072 gives 66 and is
        // refused.
        if (seen > 0 && seen < coded && (seen - 1) / kBlock == (coded - 1) / kBlock) coded = seen;
    };
    end(width, frame.width);
    end(height, frame.height);
}

void CESParser::LogFault(const char* fault) {
    if (faultLogged_) return;
    faultLogged_ = true;
    PARSER_LOG(".\\Src\\ESParse\\ESParser", Infra::LogLevel::Warn, "%s\n", fault);
}

std::int64_t ContinueCount(std::int64_t last, std::uint32_t low, int bits) {
    const std::int64_t range = std::int64_t{1} << bits;
    // The mask gives the way forward from the last number, and half the range or more is read as a
    // step back. With 8 bits and 250 as the last, 4 is 10 ahead and gives 260, while 240 is 246
    // ahead, so -10, and gives 240.
    const std::int64_t difference = (low - last) & (range - 1);
    return last + (difference >= range / 2 ? difference - range : difference);
}

namespace {

struct Codec {
    int encodeType;
    std::unique_ptr<CESParser> (*createParser)();          // null: its frames need none
    std::optional<VideoFormat> (*findFormat)(Bytes data);  // null: containers know the size better
};

// A constructor has no address, so this gives the constant table a plain function to point to.
template <typename Parser>
std::unique_ptr<CESParser> Create() {
    return std::make_unique<Parser>();
}

constexpr Codec kCodecs[] = {
    {VideoCodec::H264, Create<CH264ESParser>, FindH264Format},
    {VideoCodec::H265, Create<CH265ESParser>, FindH265Format},
    {VideoCodec::MPEG4, Create<CMPEG4ESParser>, FindMpeg4Format},
    {VideoCodec::MPEG2, Create<CMPEG2ESParser>, FindMpeg2Format},
    {VideoCodec::SVAC, Create<CSvacESParser>, nullptr},
    {VideoCodec::MJPEG, nullptr, ReadJpegFormat},
    {VideoCodec::FLV1, nullptr, ReadSorensonFormat},
};

const Codec* FindCodec(int encodeType) {
    // Whatever number isH264 accepts shares the one H.264 entry of the table.
    const int type = isH264(encodeType) ? VideoCodec::H264 : encodeType;
    const auto found = std::ranges::find(kCodecs, type, &Codec::encodeType);
    return found == std::end(kCodecs) ? nullptr : found;
}

}  // namespace

std::unique_ptr<CESParser> CreateESParser(int encodeType) {
    const Codec* codec = FindCodec(encodeType);
    return codec && codec->createParser ? codec->createParser() : nullptr;
}

std::optional<VideoFormat> FindVideoFormat(int encodeType, Bytes data) {
    const Codec* codec = FindCodec(encodeType);
    return codec && codec->findFormat ? codec->findFormat(data) : std::nullopt;
}

std::optional<VideoFormat> ReadJpegFormat(Bytes picture) {
    Infra::ByteReader reader(picture);
    if (reader.be<std::uint16_t>() != 0xFFD8) return std::nullopt;
    while (reader.ok()) {
        // Looks for the next FF byte, so stray bytes between two segments are passed over.
        if (reader.u8() != 0xFF) continue;
        std::uint8_t marker = 0xFF;
        while (marker == 0xFF) marker = reader.u8();                                     // fill bytes
        if (marker == 0 || marker == 1 || (marker >= 0xD0 && marker <= 0xD8)) continue;  // without a length
        // The length counts its own two bytes: a segment of length 16 has 14 more to skip.
        const std::size_t length = reader.be<std::uint16_t>();
        // Frame headers are C0 to CF, but for the tables among them.
        if (marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) {
            VideoFormat format;
            format.bitDepth = reader.u8();
            format.height = reader.be<std::uint16_t>();
            format.width = reader.be<std::uint16_t>();
            if (!reader.ok() || format.width == 0 || format.height == 0) return std::nullopt;
            return format;
        }
        // A length below 2 can't even cover itself, and length - 2 would wrap around to a huge
        // skip.
        if (marker == 0xD9 || marker == 0xDA || length < 2)
            return std::nullopt;  // no header before the picture
        reader.skip(length - 2);
    }
    return std::nullopt;
}

std::optional<VideoFormat> ReadSorensonFormat(Bytes picture) {
    constexpr std::pair<int, int> kSizes[] = {{352, 288}, {176, 144}, {128, 96}, {320, 240}, {160, 120}};
    CBitReader bits(picture);
    const bool begins = bits.GetBits(17) == 1;
    bits.SkipBits(5 + 8);  // version, time
    const std::uint32_t size = bits.GetBits(3);
    VideoFormat format;
    // 0 and 1 announce a size written out in 8 or 16 bits a side, 2 to 6 choose from the table, so
    // 3 is 176 x 144. 7 leaves both sides 0 and ends in no format.
    if (size < 2) {
        const int length = size == 0 ? 8 : 16;
        format.width = static_cast<int>(bits.GetBits(length));
        format.height = static_cast<int>(bits.GetBits(length));
    } else if (size - 2 < std::size(kSizes)) {
        std::tie(format.width, format.height) = kSizes[size - 2];
    }
    if (!begins || !bits.Ok() || format.width == 0 || format.height == 0) return std::nullopt;
    return format;
}

namespace {

// What a unit shows, and how much of it that takes from its code on.
struct Clue {
    int codec;
    std::size_t bytes;
};

// Wants a unit that begins with its code, behind the 00 00 01. The clue's byte count may exceed
// the unit's size; the caller takes that as a call for more data, whatever codec stands beside it.
Clue JudgeUnit(Bytes unit) {
    const auto codeAt = [&](std::size_t at) {
        return at + 4 <= unit.size() && FindStartCode(unit.subspan(at, 3)) == 0 ? unit[at + 3] : -1;
    };
    const int code = unit[0];
    if (code == Mpeg4Code::Sound) {
        constexpr std::size_t kHeader = 5;
        if (unit.size() < kHeader) return {DetectedCodec::None, kHeader};
        // A talk has no pictures: its frames follow each other.
        const std::size_t next = kHeader + Infra::getLe<std::uint16_t>(&unit[3]);
        return {codeAt(next) == Mpeg4Code::Sound ? DetectedCodec::MPEG4 : DetectedCodec::None, next + 4};
    }
    if (code < Mpeg4Code::FirstLayer) {
        // An object is its code alone, a picture or slice of the others is more.
        const int next = codeAt(1);
        if (unit.size() < 5) return {DetectedCodec::None, 5};
        if (next >= Mpeg4Code::FirstLayer && next <= Mpeg4Code::LastLayer) return {DetectedCodec::MPEG4, 5};
    }
    if (code == Mpeg2Code::Sequence) {
        // Others use this code as well. Here the next one stands right behind the header and its tables, each
        // of which a bit before it announces.
        constexpr std::size_t kHeader = 9, kTable = 64;
        // The flag for the second table is the last bit before it, wherever that is: in the
        // header's last byte, or in the last byte of the first table. With both tables the next
        // code is expected at 9 + 64 + 64 = 137.
        std::size_t next = kHeader;
        if (unit.size() >= next && (unit[next - 1] & 2)) next += kTable;
        if (unit.size() >= next && (unit[next - 1] & 1)) next += kTable;
        return {codeAt(next) >= 0 ? DetectedCodec::MPEG2 : DetectedCodec::None, next + 4};
    }
    if (code == Mpeg4Code::Sequence || code == Mpeg4Code::Picture) return {DetectedCodec::MPEG4, 1};
    if (code == Mpeg2Code::Extension || code == Mpeg2Code::GroupOfPictures) return {DetectedCodec::MPEG2, 1};
    if (code & 0x80) return {DetectedCodec::None, 1};  // no unit of the others
    const int h264 = code & 0x1F;
    // Both numbers are odd, so an even code goes on to the H.265 test: 0x67 gives 7 and is H.264,
    // while 0x42 gives 2 here and 33 there.
    if (h264 == 1 || h264 == 7) return {DetectedCodec::H264, 1};
    // An odd byte here is no unit of the base layer, but one of H.264. The next one tells slices of SVAC.
    const int h265 = code >> 1 & 0x3F;
    if (code % 2 == 0 && h265 >= 32 && h265 <= 34)
        return {unit.size() > 1 && (unit[1] & 0xF8) == 0 ? DetectedCodec::H265 : DetectedCodec::None, 2};
    return {DetectedCodec::None, 1};
}

}  // namespace

int DetectVideoCodec(Bytes payload, std::size_t* certain) {
    std::size_t judged = 0;  // it can take more to pass a unit than to know the one behind it
    for (Bytes unit = payload; NextUnit(unit);) {
        const Clue clue = JudgeUnit(unit);
        // Judging a unit that is cut short could give an answer that more data would change, so
        // the search ends without one.
        if (clue.bytes > unit.size()) break;
        // The unit's offset in the payload plus what its clue took. The maximum is needed because
        // a clue may look past the start of the following unit.
        judged = std::max(judged, payload.size() - unit.size() + clue.bytes);
        if (clue.codec == DetectedCodec::None) continue;
        if (certain) *certain = judged;
        return clue.codec;
    }
    return DetectedCodec::None;
}

Bytes BehindSlices(Bytes payload) {
    const auto isMpeg = [](int code) { return code == Mpeg2Code::Picture || code > Mpeg2Code::LastSlice; };
    for (Bytes unit = payload; NextUnit(unit);) {
        // Each unit is judged together with the one behind it, so the last one of the payload
        // stays undecided.
        Bytes next = unit;
        if (!NextUnit(next)) break;
        const int code = unit[0], second = next[0];
        if (code <= Mpeg2Code::LastSlice && isMpeg(second)) continue;
        if (code <= Mpeg2Code::LastSlice && second == code + 1) {
            // 0x67 and 0x68 count up by one just as two slices do, so a third unit decides: 0x69
            // means slices, 0x65 means that the sets begin here. The mask drops the two reference
            // bits, so 0x27 counts as well.
            const bool isSets = (code & 0x9F) == H264Unit::Sps;  // and those of pictures follow
            if (!isSets) continue;
            if (!NextUnit(next)) break;
            if (next[0] == second + 1 || isMpeg(next[0])) continue;
        }
        // The unit begins behind its start code; 3 more bytes bring that code back into the
        // result.
        return payload.last(unit.size() + 3);
    }
    return {};
}

}  // namespace Quzon::StreamParser
