#pragma once

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// The codes behind 00 00 01 in MPEG-1 and MPEG-2 video streams; 0x01 to 0xAF are slices.
namespace Mpeg2Code {
enum : int { Picture = 0x00, LastSlice = 0xAF, Sequence = 0xB3, Extension = 0xB5, GroupOfPictures = 0xB8 };
}

std::optional<VideoFormat> FindMpeg2Format(Bytes data);
// How the first picture in the data is coded: 1 and 2 the fields, 3 a frame, 0 not told.
int FindMpeg2Structure(Bytes data);

class CMPEG2ESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::MPEG2; }
    std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) override;
    // A sequence header counts as well: pictures follow it.
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override { return HasPicture(data); }

private:
    struct Picture {
        int subType = -1;
        int structure = 0;  // 1 and 2 the fields, 3 a frame, 0 not told
        bool progressive = false;
    };
    // Reads the headers up to the first slice of the next picture.
    std::optional<Picture> NextPicture(Bytes& rest);

    std::optional<VideoFormat> format_;
    DisplayPlace place_;
};

}  // namespace Quzon::StreamParser
