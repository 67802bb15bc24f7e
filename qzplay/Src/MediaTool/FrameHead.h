#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "infra/Records/FrameRecord.h"
#include "infra/Records/QzavFrame.h"

namespace qzplay {

// The beginning of a frame: there its recorder tells more than the record has fields for. Whoever encodes a
// frame anew gives it to the muxer of ZAV records again.
using FrameHead = std::vector<std::uint8_t>;

// The payload doesn't tell where it ends: that can stand elsewhere, decrypted or with headers of the stream.
inline FrameHead headOf(const SP_FRAME_INFO& frame) {
    constexpr int kMost = Quzon::Qzav::kHeaderSize + Quzon::Qzav::kMaxExtension;
    return frame.frame ? FrameHead(frame.frame, frame.frame + std::clamp(frame.frameLength, 0, kMost))
                       : FrameHead();
}
inline void setHead(SP_FRAME_INFO& frame, const FrameHead& head) {
    frame.frame = head.data();
    frame.frameLength = static_cast<int>(head.size());
}

}  // namespace qzplay
