#pragma once

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Headers of any length: they describe the picture, and those of key frames have a text.
class CHBStreamV30 : public CHeaderStream {
public:
    CHBStreamV30();
    static std::size_t Detect(Bytes data);

protected:
    void TakePayload(const CLogicData& input, HeaderedFrame& header, SP_FRAME_INFO& frame) override;
};

}  // namespace Quzon::StreamParser
