#pragma once

#include "streamparser/Src/StreamAnalzyer/MPEG-2/PSStream.h"

namespace Quzon::StreamParser {

class IIndexCallBack;

// The program stream of one maker's recorders, with or without their file header before it. Other recorders
// wrap such a stream into frames of their own: ParseFrame takes it out of one of those.
class CHikPsStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    int FlushRemainder(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override { stream_.Reset(); }
    int GetStreamType() const override { return StreamType::HikPS; }
    bool SetParam(std::string_view name, std::int64_t value) override {
        return stream_.SetParam(name, value);
    }

    // By the header of its files: without one it is a program stream like others.
    static std::size_t Detect(Bytes data);

    // Hands out what a container's frame holds: `frame` leads to it. The bytes hold until the next call.
    int ParseFrame(const SP_FRAME_INFO& frame, IFrameCallBack& callback);
    // The same for the index of a file: there the frame of the container counts, and its place.
    int ParseFrameWithIndex(const SP_INDEX_INFO& index, const SP_FRAME_INFO& frame, IIndexCallBack& callback);

private:
    bool PassHeader(CLogicData& input);

    CPSStream stream_;
    bool isHeaderPassed_ = false;
    CLogicData frame_;  // of the container
};

}  // namespace Quzon::StreamParser
