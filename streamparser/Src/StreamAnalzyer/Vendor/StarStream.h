#pragma once

#include <deque>

#include "streamparser/Src/StreamAnalzyer/Vendor/NestedFrame.h"

namespace Quzon::StreamParser {

// An index block tells the lengths of the frames behind it, which have no headers, and how they are coded:
// some are frames of other makers.
class CStarStream : public CStreamParseBase {
public:
    int GetStreamType() const override { return StreamType::Star; }
    void Reset() override;
    static std::size_t Detect(Bytes data);

protected:
    bool IsStartCode(std::uint32_t window) override;
    bool BuildFrame(CLogicData& input, std::size_t start, SP_FRAME_INFO& frame) override;
    int DeliverFrame(SP_FRAME_INFO& frame) override {
        return frame.frame ? CStreamParseBase::DeliverFrame(frame) : int{ParserResult::Ok};
    }

private:
    struct Entry {
        std::uint32_t length = 0, timeStamp = 0;
        int type = 0, subType = 0;
        int encodeType = 0, streamType = 0;
        int width = 0, height = 0, frameRate = 0;
    };
    void ReadIndex(Bytes index);
    bool DescribePicture(SP_FRAME_INFO& frame);

    std::deque<Entry> entries_;  // of the frames still to come
    CNestedFrame nested_;
    CFrameHelper keyFrame_;
    int pictures_ = 0, sounds_ = 0;
};

}  // namespace Quzon::StreamParser
