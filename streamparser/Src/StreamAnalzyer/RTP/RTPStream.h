#pragma once

#include <memory>

#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPacket.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPictures.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RtpSound.h"

namespace Quzon::StreamParser {

// RTP packets of a video and an audio medium. Each input is one packet. What the media are no packet tells:
// the parameters do, which have the names that CStreamAnalyzer::SetRtpParam sets.
class CRTPStream : public IStreamAnalzyer {
public:
    int ParseData(CLogicData& input, IFrameCallBack& callback) override;
    // What has no end yet never gets one.
    int FlushRemainder(CLogicData&, IFrameCallBack&) override { return ParserResult::Ok; }
    void Reset() override;
    int GetStreamType() const override { return StreamType::RTP; }
    bool GetParam(std::string_view name, std::int64_t& value) const override;
    // A new codec begins its medium anew.
    bool SetParam(std::string_view name, std::int64_t value) override;

private:
    SP_RTP_PARAM options_;
    std::unique_ptr<CRtpPictures> pictures_;
    std::unique_ptr<CRtpSound> sound_;
    CRtpMemory pictureMemory_, soundMemory_;  // each medium counts by itself
};

}  // namespace Quzon::StreamParser
