#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// The stream of another maker in frames of its own. A marked one brings the header that tells which; what
// comes before it can't be read.
class CSsavStream : public CHeaderStream, private IFrameCallBack {
public:
    CSsavStream();
    void Reset() override;
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
    void EndParse(const CLogicData& input) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override;

private:
    int OnFrame(SP_FRAME_INFO& frame) override;

    bool isMarked_ = false;
    std::unique_ptr<IStreamAnalzyer> inner_;
    CLogicData innerInput_;
    bool isInnerAhead_ = false;  // it goes on before anyone takes the frames that it gives now
    // Where the inner stream lies in the outer one.
    struct Piece {
        std::int64_t inner, outer;
    };
    std::deque<Piece> pieces_;
};

}  // namespace Quzon::StreamParser
