#pragma once

#include "streamparser/Src/ESParse/H264ESParser.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Recorders that send a picture in several pieces, each behind a header of its own. `frame` of a picture is
// the stretch of the stream from its first piece to its last.
class CPieceStream : public CHeaderStream {
protected:
    using CHeaderStream::CHeaderStream;
    // The payload is a piece of a picture, which is whole with the last one.
    void TakePiece(const HeaderedFrame& header, bool isLast) { piece_ = {header, isLast}; }
    int DeliverFrame(SP_FRAME_INFO& frame) override;

private:
    struct Piece {
        HeaderedFrame header;
        bool isLast;
    };
    std::optional<Piece> piece_;
    std::vector<std::uint8_t> joined_;
};

// The last piece of a picture says so.
class CH3cStream : public CPieceStream {
public:
    CH3cStream();
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
};

// Several kinds of frames between "NWJK" and "nwjk". One of them brings parameter sets in frames of their
// own.
class CLiyuanStream : public CPieceStream {
public:
    CLiyuanStream();
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;

private:
    void ReadRate(const CHeaderFields& fields, HeaderedFrame& header);

    const CH264ESParser parser_;
    int rounds_ = 0;  // of numbers that have one byte
    bool rateLogged_ = false;
};

}  // namespace Quzon::StreamParser
