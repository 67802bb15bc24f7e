#pragma once

#include "streamparser/Src/ESParse/MPEG2ESParser.h"
#include "streamparser/Src/ESParse/MPEG4ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/StreamParseBase.h"

namespace Quzon::StreamParser {

// MPEG-2 and MPEG-4 video without a container: headers and one picture make a frame. The first start code
// behind the picture that may begin a frame ends it.
class CRawMPEGStream : public CStreamParseBase {
public:
    void Reset() override;

protected:
    CRawMPEGStream(int encodeType, std::uint8_t pictureCode)
        : CStreamParseBase(Codes::ZeroZeroOne),
          parser_(CreateESParser(encodeType)),
          pictureCode_(pictureCode) {}

    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    // What the format's own headers add to what the parser found.
    virtual void ReadHeaders(Bytes /*headers*/, SP_FRAME_INFO& /*frame*/) {}
    // Whether a picture goes on the frame before it.
    virtual bool IsOtherField(Bytes /*frame*/, Bytes /*picture*/) const { return false; }
    // Codes that end a frame even before its picture.
    virtual bool IsForeignCode(std::uint8_t /*code*/) const { return false; }

private:
    // Nothing while it is not in the input yet.
    std::optional<std::size_t> FindPictureEnd(const CLogicData& input, std::size_t start);

    const std::unique_ptr<CESParser> parser_;
    const std::uint8_t pictureCode_;
    CFrameHelper keyFrame_;
    int number_ = 0;
    // How far the frame at an offset was searched.
    struct {
        std::int64_t frame = -1;
        std::int64_t from = 0;
        bool picture = false;
        bool otherField = false;
    } search_;
};

// The two fields of a frame are handed out together.
class CRawMPEG2Stream : public CRawMPEGStream {
public:
    CRawMPEG2Stream() : CRawMPEGStream(VideoCodec::MPEG2, Mpeg2Code::Picture) {}
    int GetStreamType() const override { return StreamType::MPEG2; }

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool IsOtherField(Bytes frame, Bytes picture) const override;
};

// Recorders put sound frames of their own, 00 00 01 F0, between the pictures. Early recorders made their
// header longer at times, which only the start code behind the sound tells.
class CRawMPEG4Stream : public CRawMPEGStream {
public:
    explicit CRawMPEG4Stream(bool isLegacy = false)
        : CRawMPEGStream(VideoCodec::MPEG4, Mpeg4Code::Picture), isLegacy_(isLegacy) {}
    int GetStreamType() const override { return StreamType::MPEG4; }

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool IsForeignCode(std::uint8_t code) const override;
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    void CheckFrame(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    void ReadHeaders(Bytes headers, SP_FRAME_INFO& frame) override;

private:
    bool BuildSound(const CLogicData& input, std::size_t start, SP_FRAME_INFO& frame);

    const bool isLegacy_;
    int soundNumber_ = 0;
};

}  // namespace Quzon::StreamParser
