#pragma once

#include <optional>
#include <vector>

#include "streamparser/Src/StreamAnalzyer/Vendor/HeaderStream.h"

namespace Quzon::StreamParser {

// Blocks without a mark, but for a start code in each. Those with the same number make a frame, which the
// next number ends.
class CKaerStream : public IStreamAnalzyer {
public:
    CKaerStream();
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override;
    int GetStreamType() const override { return StreamType::Kaer; }
    static std::size_t Detect(Bytes data);

    // The payloads of a frame's blocks, one behind the other.
    static std::vector<std::uint8_t> Join(Bytes blocks);

private:
    void HandOut(const CLogicData& input, std::size_t end, IFrameCallBack& callback);
    void MeasureRate(int timeStamp);

    const std::unique_ptr<CESParser> parser_;
    CFrameHelper keyFrame_;
    CFrameBuffers buffers_;
    std::size_t next_ = 0;  // behind the blocks of the open frame, which begins where the input does
    int pictures_ = 0, sounds_ = 0;

    // Time stamps count hundredths of a second, up to 99.
    std::optional<int> lastStamp_;
    int passed_ = 0, passedFrames_ = 0, rate_ = 25;
};

}  // namespace Quzon::StreamParser
