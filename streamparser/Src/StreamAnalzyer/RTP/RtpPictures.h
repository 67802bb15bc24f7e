#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/ESParse/ESParser.h"
#include "streamparser/Src/StreamAnalzyer/FrameBuffers.h"
#include "streamparser/Src/StreamAnalzyer/IStreamAnalzyer.h"
#include "streamparser/Src/StreamAnalzyer/PicturePace.h"
#include "streamparser/Src/StreamAnalzyer/RTP/RtpPacket.h"

namespace Quzon::StreamParser {

// Puts the pictures of H.264, H.265 or MPEG-2 together from their packets. A picture ends with the packet
// that says so, or where another time begins.
class CRtpPictures {
public:
    // Whether pictures of this VideoCodec come in packets that are known.
    static bool Knows(int encodeType);
    explicit CRtpPictures(int encodeType);

    // Hands out what the packet ends. The bytes of a picture hold until the next call.
    void Add(const RtpPacket& packet, const SP_RTP_PARAM& options, IFrameCallBack& callback);
    // The input goes on somewhere else.
    void Reset();

private:
    void Clear();
    void Append(Bytes payload);
    void AppendH264(Bytes payload);
    void AppendH265(Bytes payload);
    void AppendUnit(Bytes unit);
    void AppendUnits(Bytes units);
    void AppendFragment(Bytes header, int flags, Bytes fragment);
    void End(const SP_RTP_PARAM& options, IFrameCallBack& callback);
    void HandOut(const SP_RTP_PARAM& options, IFrameCallBack& callback);

    const std::unique_ptr<CESParser> parser_;
    std::vector<std::uint8_t> data_;
    CFrameBuffers handedOut_;                // two pictures end where the last packet of one is missing
    bool hasPicture_ = false;                // there is more than what stands before one
    bool isUnitOpen_ = false;                // its last fragment is still to come
    std::optional<std::uint16_t> sequence_;  // of the last packet
    bool followsGap_ = false;                // packets before the first one of this picture are missing
    bool isDamaged_ = false;                 // some are missing behind it

    std::uint32_t time_ = 0;  // of the picture
    std::optional<std::uint32_t> lastTime_;
    std::int64_t passed_ = 0;  // since the first one was shown, 90 kHz
    int number_ = 0;
    CPicturePace pace_;
};

}  // namespace Quzon::StreamParser
