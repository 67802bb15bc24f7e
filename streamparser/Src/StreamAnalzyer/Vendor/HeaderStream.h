#pragma once

#include <optional>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderFields.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

// The VideoCodec that the units of a picture show; 0 when they don't.
int FindEncodeType(Bytes picture);

// What a header tells of its frame. Zero: nothing, and the payload tells it, or the last key frame.
struct HeaderedFrame {
    std::size_t header = 0;                    // how long it is
    std::optional<std::int64_t> payload = {};  // so many bytes follow; nothing: all up to the next marker
    int type = FrameType::Video;
    std::optional<int> subType = {};
    int encodeType = 0;
    int width = 0, height = 0, frameRate = 0;
    int sampleRate = 8000;
    std::optional<std::uint32_t> timeStamp = {};
    std::optional<int> number = {};
    SP_TIME time = {};
};

// How a recorder puts its frames behind headers: all that one format differs in from the next.
struct HeaderFormat {
    int streamType;
    std::size_t longestHeader;
    // Windows as CStreamParseBase has them.
    bool (*begins)(std::uint32_t marker);
    // What may stand behind a frame, where that is more than what begins one.
    bool (*follows)(std::uint32_t marker) = nullptr;
    // Nothing when no frame has such a header. A marker that comes by chance counts only with a start code
    // behind the header.
    std::optional<HeaderedFrame> (*read)(const CHeaderFields& header);
    // Nothing is expected behind a frame. What is no frame is stepped over eight bytes at a time.
    bool standsAlone = false;
    // How many bytes of a header at the very beginning of a stream prove its format; 0 when it takes the next
    // one, too. Null: it always does.
    std::size_t (*proves)(const CHeaderFields& header) = nullptr;

    bool MayFollow(std::uint32_t marker) const { return follows ? follows(marker) : begins(marker); }
};

// Cuts the streams of all recorders that put a header with a marker before each frame.
class CHeaderStream : public CStreamParseBase {
public:
    explicit CHeaderStream(const HeaderFormat& format) : format_(&format) {}
    int GetStreamType() const override { return format_->streamType; }

    // As Format::detect.
    static std::size_t Detect(const HeaderFormat& format, Bytes data);

protected:
    bool IsStartCode(std::uint32_t window) override { return format_->begins(window); }
    bool IsNextStartCode(std::uint32_t window) override { return format_->MayFollow(window); }
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    bool FindFrameEnd(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    // What was only read has no bytes.
    int DeliverFrame(SP_FRAME_INFO& frame) override {
        return frame.frame ? CStreamParseBase::DeliverFrame(frame) : int{ParserResult::Ok};
    }
    // A frame is whole: its bytes and its payload are there. Pieces and wrapped streams are taken here.
    virtual void TakePayload(const CLogicData& /*input*/, HeaderedFrame& header, SP_FRAME_INFO& frame) {
        Describe(header, frame);
    }
    void Describe(const HeaderedFrame& header, SP_FRAME_INFO& frame);
    // Adds the mark behind the payload to the frame, where one stands there.
    static void TakeEndMark(const CLogicData& input, std::uint32_t mark, SP_FRAME_INFO& frame);
    // Steps over a header that belongs to no frame. False while it isn't all there.
    static bool PassHeader(const CLogicData& input, std::size_t start, std::size_t length,
                           SP_FRAME_INFO& frame);

    const HeaderFormat* format_;

private:
    static std::size_t DetectAtStart(const HeaderFormat& format, Bytes data);
    std::optional<std::size_t> FindNextHeader(const CLogicData& input, std::size_t start, std::size_t from);

    std::unique_ptr<CESParser> parser_;
    int encodeType_ = 0;  // of the pictures; 0 until one tells it
    CFrameHelper keyFrame_;
    CFrameRateEstimator rate_;
    int pictures_ = 0, sounds_ = 0;
    std::uint32_t timeStamp_ = 0;  // of the last frame that tells one
    // How far the next header was searched for the frame at an offset.
    struct {
        std::int64_t frame = -1;
        std::int64_t from = 0;
    } search_;
};

// A format for which the table says all.
template <const HeaderFormat& kFormat>
class CStreamOf : public CHeaderStream {
public:
    CStreamOf() : CHeaderStream(kFormat) {}
    static std::size_t Detect(Bytes data) { return CHeaderStream::Detect(kFormat, data); }
};

}  // namespace Quzon::StreamParser
