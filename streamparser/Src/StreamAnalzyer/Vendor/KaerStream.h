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
    void CountTime(int timeStamp);
    void MeasureRate();

    const std::unique_ptr<CESParser> parser_;
    CFrameHelper keyFrame_;
    CFrameBuffers buffers_;
    std::size_t next_ = 0;  // behind the blocks of the open frame, which begins where the input does
    int pictures_ = 0, sounds_ = 0;

    // The stamp of the last frame, in ms. The stream counts hundredths of a second, up to 99.
    std::optional<int> lastStamp_;
    std::uint32_t time_ = 0;
    // The rate is how many pictures came in the last second.
    std::uint32_t second_ = 0;
    int picturesInSecond_ = 0, rate_ = 25;
};

}  // namespace Quzon::StreamParser
