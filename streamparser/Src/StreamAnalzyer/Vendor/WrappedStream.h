#pragma once

#include "streamparser/Src/StreamAnalzyer/MPEG-2/VideoStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Recorders that put headers into an H.264 stream without regard to where its pictures begin.
class CWrappedStream : public CHeaderStream, private IFrameCallBack {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;

protected:
    explicit CWrappedStream(const HeaderFormat& format);
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override;
    void EndParse(const CLogicData& input) override;
    // Sets the status of pictures that end with the last piece.
    void SetStatus(int status) { status_ = status; }

private:
    int OnFrame(SP_FRAME_INFO& frame) override;

    CVideoStream video_;
    int status_ = FrameStatus::Ok;
};

class CXGZTStream : public CWrappedStream {
public:
    CXGZTStream();
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override;
};

class CCrearoStream : public CWrappedStream {
public:
    CCrearoStream();
    static std::size_t Detect(Bytes data);

protected:
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
};

// A piece of such a stream: `packet` with its headers begins at `position`.
StreamPacket PieceOf(std::int64_t position, Bytes packet, Bytes payload);

}  // namespace Quzon::StreamParser
