#pragma once

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// The codes behind 00 00 01 in MPEG-4 Part 2 streams.
namespace Mpeg4Code {
enum : int {
    FirstLayer = 0x20,
    LastLayer = 0x2F,
    Sequence = 0xB0,
    UserData = 0xB2,
    GroupOfPictures = 0xB3,
    Picture = 0xB6,
    Sound = 0xF0,  // frames that recorders put between the pictures
};
}

// A video object layer header, from its code on; nothing unless it describes rectangular pictures.
std::optional<VideoFormat> ReadMpeg4Layer(Bytes unit);
std::optional<VideoFormat> FindMpeg4Format(Bytes data);

class CMPEG4ESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::MPEG4; }
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override;

private:
    std::optional<VideoFormat> format_;
};

}  // namespace Quzon::StreamParser
