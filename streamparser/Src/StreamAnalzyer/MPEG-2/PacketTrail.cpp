/*
 * Notes for each packet where its payload lies in the elementary stream and in the container, and
 * finds with that the place, bytes and times of a frame cut from the stream. Packets are added in
 * the order of the stream and frames placed in the same order, as Place first lets go of what lies
 * before the frame. The offsets kept in packets_ count from the start of the stream, so they stay
 * right when bytes leave stored_.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/PacketTrail.h"

#include <algorithm>
#include <utility>

namespace Quzon::StreamParser {

namespace {
// What lies between the packets of a frame is read with it. More than this is no multiplex but damage.
constexpr std::int64_t kLongestStretch = 4 * std::int64_t{kLargestFrame};
}  // namespace

// Frames point into stored_, so room is made ahead; if it grew in between, their bytes could move.
void CPacketTrail::Reserve(std::size_t length) {
    if (bytes_ == FrameBytes::Packets) stored_.Prepare(length);
}

void CPacketTrail::Add(const StreamPacket& packet, std::int64_t begin) {
    // The stored offset is read before the bytes go in, so it marks the start of this packet
    // together with its headers.
    packets_.push_back({begin, packet.position, packet.payloadPosition, stored_.Offset(stored_.Size()),
                        packet.begins ? packet.begins->times : std::nullopt, packet.begins != nullptr,
                        packet.takesZeroBefore, false});
    end_ = begin + static_cast<std::int64_t>(packet.payload.size());
    if (bytes_ == FrameBytes::Stretch) return;
    if (!packet.headers.empty()) stored_.InputData(packet.headers.data(), packet.headers.size());
    stored_.InputData(packet.packet.data(), packet.packet.size());
}

std::int64_t CPacketTrail::PayloadEnd(std::size_t packet) const {
    // Payloads are taken to follow each other without a gap, so one offset for each packet and
    // end_ for the last are enough.
    return packet + 1 < packets_.size() ? packets_[packet + 1].begin : end_;
}

std::int64_t CPacketTrail::StoredEnd(std::size_t packet) const {
    return packet + 1 < packets_.size() ? packets_[packet + 1].stored : stored_.Offset(stored_.Size());
}

void CPacketTrail::NoteTime(Packet& packet) {
    // Counts once for each packet. A PES packet without times also replaces the older ones, so
    // that they don't reach a frame that isn't theirs.
    if (std::exchange(packet.opensPes, false)) times_ = packet.times;
}

void CPacketTrail::ForgetBefore(std::int64_t begin) {
    // Erasing moves the packets that stay, so it waits until enough are forgotten: of 10'000
    // packets 5'000, of a few 4096, or the whole trail.
    constexpr std::size_t kMostForgotten = 4096;
    while (first_ < packets_.size() && PayloadEnd(first_) <= begin) NoteTime(packets_[first_++]);
    const bool isEmpty = first_ == packets_.size();
    const std::int64_t stored = isEmpty ? stored_.Offset(stored_.Size()) : packets_[first_].stored;
    stored_.Consume(static_cast<std::size_t>(stored - stored_.Offset(0)));
    if (!isEmpty && first_ < std::max(kMostForgotten, packets_.size() / 2)) return;
    packets_.erase(packets_.begin(), packets_.begin() + static_cast<std::ptrdiff_t>(first_));
    first_ = 0;
}

std::optional<PesTimes> CPacketTrail::Place(std::int64_t begin, std::int64_t end, SP_FRAME_INFO& frame) {
    ForgetBefore(begin);
    frame.frame = nullptr;
    frame.frameLength = 0;
    if (first_ == packets_.size()) return std::nullopt;
    Packet& first = packets_[first_];
    NoteTime(first);
    // The frame may begin with the zero left in the packet before: it begins at 999, the next
    // packet at 1000, and it gets that one's time.
    if (first_ + 1 < packets_.size())
        if (Packet& next = packets_[first_ + 1]; next.takesZeroBefore && next.begin == begin + 1)
            NoteTime(next);
    const auto behind =
        std::lower_bound(packets_.begin() + static_cast<std::ptrdiff_t>(first_), packets_.end(), end,
                         [](const Packet& packet, std::int64_t offset) { return packet.begin < offset; });
    // The last packet that begins before the end: with packets at 0, 100 and 200 and an end of
    // 200, the one at 100.
    const auto last = static_cast<std::size_t>(behind - packets_.begin()) - 1;

    frame.framePosition = first.position;
    frame.payloadPosition = first.payloadPosition + begin - first.begin;
    frame.sharesPacket = first.isTaken;
    // The next frame begins in the last packet, unless that ends here.
    const bool takesLast = PayloadEnd(last) <= end || (last == first_ && !first.isTaken);
    const std::size_t from = first_ + (first.isTaken ? 1 : 0), to = last + (takesLast ? 1 : 0);
    // Marked after the lines above, since `first` may be this same packet and they need its old
    // state.
    if (takesLast) packets_[last].isTaken = true;

    if (bytes_ == FrameBytes::Stretch) {
        // From the first packet's start in the container to the end of the last one's payload,
        // with whatever other streams have in between.
        const std::int64_t stretch =
            packets_[last].payloadPosition + PayloadEnd(last) - packets_[last].begin - first.position;
        if (stretch > kLongestStretch) frame.status = FrameStatus::Damaged;
        frame.frameLength = static_cast<int>(std::min(stretch, kLongestStretch));
    } else if (from < to) {
        const auto start = static_cast<std::size_t>(packets_[from].stored - stored_.Offset(0));
        const Bytes bytes =
            stored_.GetData(start, static_cast<std::size_t>(StoredEnd(to - 1) - packets_[from].stored));
        frame.frame = bytes.data();
        frame.frameLength = static_cast<int>(bytes.size());
    }
    return std::exchange(times_, std::nullopt);
}

void CPacketTrail::Clear() {
    // end_ can stay as it is: it is read for a packet that is there, and Add sets it anew.
    packets_.clear();
    first_ = 0;
    stored_.Clear();
    times_.reset();
}

}  // namespace Quzon::StreamParser
