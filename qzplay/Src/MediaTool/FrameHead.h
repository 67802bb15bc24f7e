#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// What stands before the payload of a frame: there its recorder tells more than the record has fields for.
// Whoever encodes a frame anew gives it to the muxer of ZAV records again.
using FrameHead = std::vector<std::uint8_t>;

inline FrameHead headOf(const SP_FRAME_INFO& frame) {
    const std::uint8_t* const end = frame.frame + std::max(frame.frameLength, 0);
    const bool isInside = frame.frame && frame.payload >= frame.frame && frame.payload <= end;
    return isInside ? FrameHead(frame.frame, frame.payload) : FrameHead();
}
inline void setHead(SP_FRAME_INFO& frame, const FrameHead& head) {
    frame.frame = head.data();
    frame.frameLength = static_cast<int>(head.size());
}

}  // namespace qzplay
