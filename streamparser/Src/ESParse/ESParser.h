#pragma once

#include <memory>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "streamparser/Src/ESParse/BitReader.h"

// What the headers inside a video elementary stream tell: the one module for demultiplexers and muxers.
// Everything here reads frames in start-code form where they lie, bounded by the bytes given; damaged
// headers give less, never a wrong access.

namespace Quzon::StreamParser {

// What a sequence header says about all its pictures, whatever the codec.
struct VideoFormat {
    int width = 0;  // as shown: cropping is taken off
    int height = 0;
    std::uint64_t rate = 0;  // rate/per frames a second; 0 when the header does not tell
    std::uint64_t per = 1;
    bool interlaced = false;  // pictures may be coded as fields
    int bitDepth = 8;
    int aspectWidth = 0;  // of one sample, where the header spells it out
    int aspectHeight = 0;
    int pixelWidth = 1;  // the same, however the header tells it
    int pixelHeight = 1;
    // So many pictures can stand in the stream before one that is shown earlier; -1 when no header tells.
    int reordered = -1;

    // Whole frames a second, at least 1; 0 when the header does not tell.
    int FrameRate() const;
};
// A rate that the header does not tell leaves the record's as it is.
void FillFormat(const VideoFormat& format, SP_FRAME_INFO& frame);
// H.264 codes whole blocks, and some cameras tell only in the container where the picture ends in the last
// ones. Wants the size that the container has.
void EndInLastBlocks(int width, int height, SP_FRAME_INFO& frame);

// Where a picture stands in the order of display, which isn't that of the stream once there are B pictures.
struct DisplayPlace {
    std::int64_t sequence =
        0;                   // counts up where the encoder begins anew: all that came before is shown before
    std::int64_t count = 0;  // from the first picture shown in the sequence on
    int step = 1;            // how much a picture counts with most encoders

    bool IsBefore(const DisplayPlace& other) const {
        return sequence != other.sequence ? sequence < other.sequence : count < other.count;
    }
};

// The number nearest to the last one that ends in these bits: how streams count on with a few bits.
std::int64_t ContinueCount(std::int64_t last, std::uint32_t low, int bits);

// One parser belongs to one stream and one thread. It remembers the parameter sets that it has seen, so
// that frames without any are described as well.
class CESParser {
public:
    virtual ~CESParser() = default;

    // Describes the frame in `data`: sub type, field flags and, once they are known, picture size, frame
    // rate, scan mode and bit depth. Fields that the stream does not tell stay as they are. 0, or -1 when
    // the data holds no picture header that can be read.
    virtual int ParseFrameInfo(Bytes data, SP_FRAME_INFO& frame) = 0;
    // VideoSubType of the first picture; -1 when there is none.
    virtual int GetFrameType(Bytes data) const = 0;
    // Wants every frame once, in the order of the stream. Nothing for data without a picture, or as long as
    // the parameter sets are missing.
    virtual std::optional<DisplayPlace> GetDisplayPlace(Bytes frame) = 0;
    // VideoCodec.
    virtual int GetEncodeType() const = 0;
    // Whether the bytes hold a coded picture.
    virtual bool HasPicture(Bytes data) const = 0;
    // Whether the bytes open a new picture instead of going on with one.
    virtual bool IsFrameStart(Bytes data) const = 0;

protected:
    // Why a parameter set could not be read. A damaged stream would say it again and again: the first one is
    // logged.
    void LogFault(const char* fault);

private:
    bool faultLogged_ = false;
};

// Null for a codec (VideoCodec) whose stream has no parser.
std::unique_ptr<CESParser> CreateESParser(int encodeType);

// Picture size and the like from the sequence headers of a key frame, or from a JPEG picture; nothing when
// the data has none.
std::optional<VideoFormat> FindVideoFormat(int encodeType, Bytes data);
// Size and bit depth of a picture that begins with the JPEG mark.
std::optional<VideoFormat> ReadJpegFormat(Bytes picture);
// Reads the H.263 that FLV files have.
std::optional<VideoFormat> ReadSorensonFormat(Bytes picture);

// Which codec a payload is in, by the first start code that only one of them has; `certain` becomes the
// number of bytes that it took. More data never changes an answer.
namespace DetectedCodec {
enum : int { None = -1, MPEG4 = 0, H264 = 1, H265 = 2, MPEG2 = 3 };
}
int DetectVideoCodec(Bytes payload, std::size_t* certain = nullptr);
// A stream may begin within a picture. The slices of MPEG-2 have the numbers of H.264 units, but they count
// up to the headers of the next picture. Returns what is behind them; nothing as long as that can't be told.
Bytes BehindSlices(Bytes payload);

}  // namespace Quzon::StreamParser
