#pragma once

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Frames of N264 behind FF FF FF FF and a byte of 1 or 3; the next one ends them.
class CStarStreamEx : public CHeaderStream {
public:
    CStarStreamEx();
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
};

}  // namespace Quzon::StreamParser
