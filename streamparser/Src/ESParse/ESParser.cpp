#include "streamparser/Src/ESParse/ESParser.h"

#include <algorithm>

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/ESParse/StartCode.h"

namespace Quzon::StreamParser {

int VideoFormat::FrameRate() const {
    constexpr std::uint64_t kHighest = 1000;  // more is no rate but damage
    if (rate == 0 || per == 0 || rate / per > kHighest) return 0;
    return static_cast<int>(std::max<std::uint64_t>(1, (rate + per / 2) / per));
}

void CESParser::FillFormat(const VideoFormat& format, SP_FRAME_INFO& frame) {
    frame.width = format.width;
    frame.height = format.height;
    frame.interlace = format.interlaced ? ScanMode::Interlaced : ScanMode::Progressive;
    frame.bitDepth = format.bitDepth;
    if (const int rate = format.FrameRate()) frame.frameRate = rate;
}

std::unique_ptr<CESParser> CreateESParser(int encodeType) {
    switch (encodeType) {
        case VideoCodec::H264:
        case VideoCodec::H264High:
        case VideoCodec::H264Other:
            return std::make_unique<CH264ESParser>();
        default:
            return nullptr;
    }
}

std::optional<VideoFormat> FindVideoFormat(int encodeType, Bytes data) {
    switch (encodeType) {
        case VideoCodec::H264:
        case VideoCodec::H264High:
        case VideoCodec::H264Other:
            return FindH264Format(data);
        default:
            return std::nullopt;
    }
}

int DetectVideoCodec(Bytes payload) {
    while (NextUnit(payload)) {
        const int code = payload[0];
        if (code == 0xB0 || code == 0xB6) return DetectedCodec::MPEG4;
        if (code == 0xB3 || code == 0xB5 || code == 0xB8) return DetectedCodec::MPEG2;
        const int h264 = code & 0x1F;
        if (h264 == 1 || h264 == 7) return DetectedCodec::H264;
        const int h265 = code >> 1 & 0x3F;
        if (h265 >= 32 && h265 <= 34) return DetectedCodec::H265;
    }
    return DetectedCodec::None;
}

}  // namespace Quzon::StreamParser
