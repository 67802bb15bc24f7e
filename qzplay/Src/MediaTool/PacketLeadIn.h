#pragma once

#include <cstdint>
#include <vector>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// As LeadInOf, for key frames of program and transport streams: the tables of the stream, the headers that
// the frame lacks, and its beginning where that came in a packet with the picture before it. Ids and times
// are those of the frame's own packets.
std::vector<std::uint8_t> TransportLeadIn(const SP_FRAME_INFO& key, bool isNext);
std::vector<std::uint8_t> ProgramLeadIn(const SP_FRAME_INFO& key, bool isNext);

}  // namespace qzplay
