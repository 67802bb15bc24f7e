#pragma once

#include <optional>
#include <vector>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"

namespace Quzon::StreamParser {

// Puts a frame together again out of the stretch of a file that a CPacketTrail told: from the packet with its
// first byte on, those of the same stream. Its bytes hold until the next Begin.
class CFrameJoiner {
public:
    void Begin(const SP_INDEX_INFO& index, const SP_FRAME_INFO& frame);
    bool IsWhole() const { return missing_ == 0; }
    // Whether the packet has a part of the frame.
    bool Add(int id, const StreamPacket& packet);
    void End(SP_FRAME_INFO& frame) const;

private:
    std::int64_t start_ = 0;  // in the file
    std::size_t missing_ = 0;
    bool sharesPacket_ = false;
    std::optional<int> id_;
    std::vector<std::uint8_t> payload_, packets_;
};

}  // namespace Quzon::StreamParser
