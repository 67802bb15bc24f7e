#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPacket.h"

namespace Quzon::StreamParser {

// Makes frames of packets with sound: one of each, but for AAC, where a packet has several or a part.
class CRtpSound {
public:
    // Whether sound of this AudioCodec comes in packets that are known.
    static bool Knows(int encodeType);
    explicit CRtpSound(int encodeType) : encodeType_(encodeType) {}

    // The bytes of the frames hold until the next call.
    void Add(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback);
    // The input goes on somewhere else.
    void Reset();

private:
    void AddAac(Bytes payload, const SP_RTP_PARAM& options, IFrameCallBack& callback);
    void AddPlain(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback);
    SP_FRAME_INFO Describe(std::vector<std::uint8_t> data, const SP_RTP_PARAM& options);
    // `duration`: ms of sound in the packet; 0 where that doesn't matter.
    void GoOnTo(const RtpPacket& packet, int sampleRate, double duration);
    void HandOut(SP_FRAME_INFO& frame, double time, IFrameCallBack& callback);

    const int encodeType_;
    CFrameBuffers buffers_;
    std::vector<std::uint8_t> part_;  // of a long frame
    std::optional<std::uint16_t> sequence_;
    bool isDirect_ = false;  // no packet is missing before this one

    std::optional<std::uint32_t> lastTime_;
    double time_ = 0;            // ms, of the packet
    bool hasMpegClock_ = false;  // 90 kHz, whatever the sample rate is
    int number_ = 0;
};

}  // namespace Quzon::StreamParser
