#pragma once

#include <cstdint>
#include <optional>

#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

struct RtpPacket {
    int payloadType = 0;
    bool isLast = false;         // of a picture
    std::uint16_t sequence = 0;  // counts the packets of a medium
    std::uint32_t time = 0;      // in ticks of the medium's clock
    Bytes payload;               // without padding; may be empty
};
// Nothing for data that is no packet.
std::optional<RtpPacket> ReadRtpPacket(Bytes data);

}  // namespace Quzon::StreamParser
