#pragma once

#include <cstdint>
#include <memory>

#include "streamparser/Src/ESParse/DisplayOrder.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"
#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

namespace Quzon::StreamParser {

// Pictures, cut by the analysers of bare streams where there is one for the codec.
class CVideoStream final : public CElementaryStream, private IFrameCallBack {
public:
    CVideoStream(IFrameCallBack& callback, FrameBytes bytes) : CElementaryStream(callback, bytes) {}

    void SetCodec(int encodeType) override;
    void Add(const StreamPacket& packet) override;
    void End() override;
    void Reset() override;
    void SetUsualRate(const PictureRate& rate) override { pace_.SetUsual(rate); }
    PictureRate LearnedRate() const override { return pace_.Usual(); }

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

    Cut cut_ = Cut::Unknown;
    int encodeType_ = 0;
    std::unique_ptr<IStreamAnalzyer> analyser_;
    std::int64_t analysed_ = 0;  // so far the analyser has seen the payload
    int markedSubType_ = 0;
    bool isOpen_ = false;  // a packet that can begin a frame has come

    CPicturePace pace_;
    CDisplayOrder order_;
    std::int64_t number_ = -1;  // of the last picture in that order
    double interval_ = 0;       // s, between two
};

}  // namespace Quzon::StreamParser
