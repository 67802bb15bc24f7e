#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>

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

// Networks can bring a packet twice, the second time behind others.
class CRtpMemory {
public:
    // Whether this one was here before.
    bool Knows(const RtpPacket& packet) {
        const std::pair seen(packet.sequence, packet.time);
        return std::exchange(last_[packet.sequence % last_.size()], seen) == seen;
    }
    void Reset() { last_ = {}; }

private:
    std::array<std::optional<std::pair<std::uint16_t, std::uint32_t>>, 256> last_;
};

}  // namespace Quzon::StreamParser
