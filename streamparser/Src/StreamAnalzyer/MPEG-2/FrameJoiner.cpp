/*
 * Collects a frame from packets that are fed in one by one. Begin sets where the payload starts
 * and how much is missing, Add takes packets until IsWhole, and End points the frame at the two
 * buffers held here.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/FrameJoiner.h"

#include <algorithm>

namespace Quzon::StreamParser {

void CFrameJoiner::Begin(const SP_INDEX_INFO& index, const SP_FRAME_INFO& frame) {
    start_ = index.payloadOffset;
    missing_ = static_cast<std::size_t>(std::max(frame.payloadLength, 0));
    sharesPacket_ = frame.sharesPacket;
    id_.reset();
    payload_.clear();
    packets_.clear();
}

bool CFrameJoiner::Add(int id, const StreamPacket& packet) {
    Bytes payload = packet.payload;
    const bool isFirst = !id_;
    if (isFirst) {
        // Start 1000 in a payload at 990 skips 10 bytes; a packet that ends before the start or
        // begins behind it is refused.
        const std::int64_t before = start_ - packet.payloadPosition;
        if (before < 0 || before >= static_cast<std::int64_t>(payload.size())) return false;
        id_ = id;
        payload = payload.subspan(static_cast<std::size_t>(before));
    } else if (id != *id_ || payload.empty()) {
        return false;
    }
    // Where this frame ends within a packet, the next one begins, which takes it.
    if (isFirst ? !sharesPacket_ : payload.size() <= missing_) {
        // Whole packets are kept, though the payload below is cut to what is missing.
        packets_.insert(packets_.end(), packet.headers.begin(), packet.headers.end());
        packets_.insert(packets_.end(), packet.packet.begin(), packet.packet.end());
    }
    payload = payload.first(std::min(payload.size(), missing_));
    payload_.insert(payload_.end(), payload.begin(), payload.end());
    missing_ -= payload.size();
    return true;
}

void CFrameJoiner::End(SP_FRAME_INFO& frame) const {
    frame.payload = payload_.data();
    frame.payloadLength = static_cast<int>(payload_.size());
    // Stays null when the frame has no packet to itself.
    frame.frame = packets_.empty() ? nullptr : packets_.data();
    frame.frameLength = static_cast<int>(packets_.size());
}

}  // namespace Quzon::StreamParser
