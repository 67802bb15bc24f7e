#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"
#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

// Pictures, cut by the analysers of bare streams where there is one for the codec.
class CVideoStream final : public CElementaryStream, private IFrameCallBack {
public:
    CVideoStream(IFrameCallBack& callback, FrameBytes bytes) : CElementaryStream(callback, bytes) {}

    void SetCodec(int encodeType) override;
    void Add(const StreamPacket& packet) override;
    void End() override;
    void Reset() override;

private:
    // How frames are cut.
    enum class Cut {
        Unknown,
        Headers,     // where the codec says
        TimeStamps,  // a packet with a time stamp begins one
        Markers      // that packets carry
    };
    int OnFrame(SP_FRAME_INFO& frame) override;
    void FindCodec();
    void CutByHeaders();
    void AddMarked(const StreamPacket& packet);
    void EndMarked();
    void HandOut(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end);
    void FillRate(SP_FRAME_INFO& frame, bool hasTime);
    void Number(SP_FRAME_INFO& frame, const std::optional<PesTimes>& times);

    Cut cut_ = Cut::Unknown;
    int encodeType_ = 0;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    std::int64_t analysed_ = 0;  // so far the analyser has seen the payload
    int markedSubType_ = 0;
    bool isOpen_ = false;  // a packet that can begin a frame has come

    VideoFormat told_;  // by the last sequence header
    CFrameRateEstimator estimator_;
    double measured_ = 0;
    int pictures_ = 0;
    int number_ = 0;   // of the last one, with those that are missing
    double due_ = -1;  // when the next one would be decoded, 90 kHz
};

}  // namespace Quzon::StreamParser
