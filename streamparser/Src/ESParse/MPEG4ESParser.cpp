#include "streamparser/Src/ESParse/MPEG4ESParser.h"

#include <algorithm>
#include <bit>

#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

namespace {

bool IsLayer(Bytes unit) { return unit[0] >= Mpeg4Code::FirstLayer && unit[0] <= Mpeg4Code::LastLayer; }

int SubTypeOf(std::uint8_t picture) {
    switch (picture >> 6) {
        case 0:
            return VideoSubType::Key;
        case 2:
            return VideoSubType::Bidirectional;
        default:
            return VideoSubType::Predicted;
    }
}

bool ReadTiming(CBitReader& bits, VideoFormat& format) {
    const std::uint32_t resolution = bits.GetBits(16);
    if (resolution == 0) return false;
    bits.GetBit();
    if (bits.GetBit()) {  // a fixed number of ticks a picture
        format.rate = resolution;
        format.per = bits.GetBits(std::max(1, static_cast<int>(std::bit_width(resolution - 1))));
    } else if (resolution <= 120) {
        format.rate = resolution;
    } else if (resolution % 1000 == 0 && resolution <= 60000) {
        // Finer clocks without a fixed step count 1000 or 1001 ticks a picture.
        format.rate = resolution;
        format.per = 1000;
    }
    return true;
}

}  // namespace

std::optional<VideoFormat> ReadMpeg4Layer(Bytes unit) {
    constexpr std::uint32_t kStudio = 14;  // types 14 and 15 have a header of their own
    CBitReader bits(unit);
    VideoFormat format;
    bits.GetBits(9);  // code, random access
    const std::uint32_t type = bits.GetBits(8);
    if (type == kStudio || type == kStudio + 1) return std::nullopt;
    if (bits.GetBit()) bits.GetBits(7);  // version, priority
    if (bits.GetBits(4) == 15) {
        format.aspectWidth = static_cast<int>(bits.GetBits(8));
        format.aspectHeight = static_cast<int>(bits.GetBits(8));
    }
    if (bits.GetBit()) {  // chroma format, low delay, buffer sizes
        bits.GetBits(3);
        if (bits.GetBit()) bits.SkipBits(79);
    }
    if (bits.GetBits(2) != 0) return std::nullopt;
    bits.GetBit();
    if (!ReadTiming(bits, format)) return std::nullopt;
    bits.GetBit();
    format.width = static_cast<int>(bits.GetBits(13));
    bits.GetBit();
    format.height = static_cast<int>(bits.GetBits(13));
    bits.GetBit();
    format.interlaced = bits.GetBit();
    if (!bits.Ok() || format.width == 0 || format.height == 0) return std::nullopt;
    return format;
}

std::optional<VideoFormat> FindMpeg4Format(Bytes data) {
    while (NextUnit(data))
        if (IsLayer(data))
            if (const auto format = ReadMpeg4Layer(data)) return format;
    return std::nullopt;
}

int CMPEG4ESParser::ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) {
    while (NextUnit(data)) {
        if (IsLayer(data))
            if (const auto format = ReadMpeg4Layer(data)) format_ = format;
        if (data[0] != Mpeg4Code::Picture || data.size() < 2) continue;
        frame.subType = SubTypeOf(data[1]);
        frame.fieldFlags = 0;
        if (format_) FillFormat(*format_, frame);
        return 0;
    }
    return -1;
}

int CMPEG4ESParser::GetFrameType(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg4Code::Picture && data.size() > 1) return SubTypeOf(data[1]);
    return -1;
}

bool CMPEG4ESParser::HasPicture(Bytes data) const {
    while (NextUnit(data))
        if (data[0] == Mpeg4Code::Picture) return true;
    return false;
}

bool CMPEG4ESParser::IsFrameStart(Bytes data) const {
    // A picture lies in one unit: whatever has a code of its own opens a new one.
    return NextUnit(data) &&
           (IsLayer(data) || data[0] < Mpeg4Code::FirstLayer || data[0] >= Mpeg4Code::Sequence);
}

}  // namespace Quzon::StreamParser
