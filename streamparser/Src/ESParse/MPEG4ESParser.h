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

struct Mpeg4Layer {
    VideoFormat format;
    std::uint32_t ticks = 0;  // a second, by which pictures tell their time; 0 in studio streams
    bool isSimple = false;    // such objects have no B pictures, but some encoders put them there
};
// A video object layer header, from its code on; nothing unless it describes rectangular pictures.
std::optional<Mpeg4Layer> ReadMpeg4Layer(Bytes unit);
std::optional<VideoFormat> FindMpeg4Format(Bytes data);
// Also one that is packed into the frame of the picture before it.
bool HasMpeg4BPicture(Bytes data);

// DivX and Xvid can put a B picture into the frame before its own, behind the picture there. Each further one
// of a row then comes a frame early as well, and in the last frame something stands in that has no picture.
bool IsMpeg4StandIn(Bytes frame);
// The letter in the headers that says so. Who takes the pictures apart takes it away, too. Nothing where it
// is missing.
std::optional<std::size_t> FindPackedMark(Bytes headers);
// How much of a frame is shown in its place; the rest waits for the next one. `waits`: whether a picture does
// that already. 0: this is its place.
std::size_t FindPackedPicture(Bytes frame, bool waits);

class CMPEG4ESParser : public CESParser {
public:
    int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) override;
    int GetFrameType(Bytes data) const override;
    int GetEncodeType() const override { return VideoCodec::MPEG4; }
    std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) override;
    bool HasPicture(Bytes data) const override;
    bool IsFrameStart(Bytes data) const override;

private:
    std::optional<DisplayPlace> PlaceOf(Bytes picture);

    std::optional<Mpeg4Layer> layer_;
    // Seconds from which pictures count on, and B pictures, which are shown before the last other one.
    std::int64_t second_ = 0, lastSecond_ = 0;
    DisplayPlace place_;      // the latest one shown
    std::int64_t start_ = 0;  // of the sequence, in ticks
    bool hasB_ = false;
    std::int64_t pictures_ = 0;
};

}  // namespace Quzon::StreamParser
