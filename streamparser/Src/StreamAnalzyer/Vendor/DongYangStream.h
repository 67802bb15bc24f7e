#pragma once

#include "streamparser/Src/StreamAnalzyer/MPEG-2/VideoStream.h"

namespace Quzon::StreamParser {

// H.264 with four bytes before each start code: the length of the unit and something else. No mark tells
// where they stand, and the length has 16 bits, which is too few for large units: the next start code counts.
class CDongYangStream : public IStreamAnalzyer, private IFrameCallBack {
public:
    CDongYangStream();
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override { return StreamType::DongYang; }
    static std::size_t Detect(Bytes data);

private:
    int OnFrame(SP_FRAME_INFO& frame) override;

    IFrameCallBack* callback_ = nullptr;  // while ParseData runs
    CVideoStream video_;
    std::size_t open_ = 0;      // the start code of the open unit
    std::size_t searched_ = 0;  // no start code but that of the open unit begins before
};

}  // namespace Quzon::StreamParser
