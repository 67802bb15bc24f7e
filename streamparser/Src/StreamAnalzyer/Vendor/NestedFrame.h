#pragma once

#include <vector>

#include "streamparser/Src/StreamAnalzyer/MPEG-2/HikPsStream.h"
#include "streamparser/Src/StreamAnalzyer/QZAV/QZAVStream.h"
#include "streamparser/Src/StreamAnalzyer/Vendor/HikPrivateStream.h"

namespace Quzon::StreamParser {

// Some recorders leave the frames of another maker's encoder as they are: each is a small stream of that
// make. This takes the picture out.
class CNestedFrame : private IFrameCallBack {
public:
    // Which of two makes a frame is by its first bytes, a StreamType; 0 for neither.
    static int FindType(Bytes frame);

    // The picture in frame.frame, which is a stream of this type; empty when there is none. Fills in what the
    // inner stream says about it; times and numbers stay those of the container.
    std::vector<std::uint8_t> Open(int streamType, SP_FRAME_INFO& frame);

private:
    int OnFrame(SP_FRAME_INFO& frame) override;
    void Read(IStreamAnalzyer& analyser, Bytes frame);

    CHikPsStream program_;
    CHikPrivateStream private_;
    CQZAVStream qzav_;
    CLogicData input_;  // of these two

    SP_FRAME_INFO picture_;
    std::vector<std::uint8_t> payload_;
};

}  // namespace Quzon::StreamParser
