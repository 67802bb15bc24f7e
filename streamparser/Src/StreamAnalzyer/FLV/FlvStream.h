#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FLV/FlvTag.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

namespace Quzon::StreamParser {

// FLV. A frame is its whole tag; the codecData beside it is what the tag was completed with.
class CFlvStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    void Reset() override { pace_.Reset(); }
    int GetStreamType() const override { return StreamType::FLV; }

private:
    // The payload stays empty where the tag has no frame, or none that could be decoded.
    void ReadTag(const FlvTag& tag, Bytes data, SP_FRAME_INFO& frame);
    void ReadScript(Bytes data);
    void ReadPicture(const FlvTag& tag, Bytes data, SP_FRAME_INFO& frame);
    void HoldHeaders(SP_FRAME_INFO& key);
    void ReadSound(Bytes data, SP_FRAME_INFO& frame);
    void FillPayload(const FlvBody& body, const std::vector<std::uint8_t>& header, SP_FRAME_INFO& frame);
    std::uint32_t TimeOfDisplay(const FlvTag& tag, int composition);
    void Describe(const FlvBody& body, SP_FRAME_INFO& picture);
    void SetFormat(const VideoFormat& format);

    CFrameBuffers buffers_;

    int encodeType_ = 0;  // of the pictures so far
    std::unique_ptr<CESParser> parser_;
    std::vector<std::uint8_t> pictureHeader_, soundHeader_;
    VideoFormat format_;  // of the last key frame
    VideoFormat script_;  // the rate that the file tells apart
    CPicturePace pace_;
    int sounds_ = 0;
    bool isTimeWrong_ = false;
};

}  // namespace Quzon::StreamParser
