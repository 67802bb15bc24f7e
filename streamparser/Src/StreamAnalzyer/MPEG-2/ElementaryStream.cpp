/*
 * Holds what picture and sound streams of a container share: joining payloads, cutting frames out
 * by offset and giving them a time. Append puts the bytes into payload_ and notes the packet in
 * trail_ at the same offset, so both are cleared together. Describe later takes a frame's two
 * offsets, finds its bytes in the one and its packets in the other, and moves time_ on, so frames
 * have to be described once and in order.
 */
#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"

#include <algorithm>

#include "infra/Records/ParserRecord.h"
#include "streamparser/Src/StreamAnalzyer/FrameHelper.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/SoundStream.h"
#include "streamparser/Src/StreamAnalzyer/MPEG-2/VideoStream.h"

namespace Quzon::StreamParser {

StreamTrack CreateTrack(int id, bool isVideo, IFrameCallBack& callback, FrameBytes bytes) {
    if (isVideo) return {id, true, 0, std::make_unique<CVideoStream>(callback, bytes)};
    return {id, false, 0, std::make_unique<CSoundStream>(callback, bytes)};
}

void TellChannel(const std::vector<StreamTrack>& tracks, const StreamTrack& track, SP_FRAME_INFO& sound) {
    const auto count = std::ranges::count(tracks, false, &StreamTrack::isVideo);
    TellSoundTrack(sound, track.channel, static_cast<int>(count));
}

PictureRate LearnedRateOf(const std::vector<StreamTrack>& tracks) {
    const auto pictures = std::ranges::find(tracks, true, &StreamTrack::isVideo);
    // The first video track speaks for all; without one the rate is a default PictureRate.
    return pictures == tracks.end() ? PictureRate() : pictures->stream->LearnedRate();
}

void TellTables(CFrameBuffers& buffers, Bytes tables, SP_FRAME_INFO& key) {
    const Bytes kept = buffers.Push(tables);
    key.tables = kept.data();
    key.tablesLength = static_cast<int>(kept.size());
}

void CElementaryStream::BeginInput(std::size_t length) {
    payload_.Prepare(length);
    trail_.Reserve(length);
}

void CElementaryStream::Reset() {
    payload_.Clear();
    trail_.Clear();
    time_.reset();
}

bool CElementaryStream::Append(const StreamPacket& packet) {
    if (packet.payload.empty()) return true;
    // Read before InputData adds to the size: it is the offset of the first new byte.
    const std::int64_t begin = payload_.Offset(payload_.Size());
    if (payload_.InputData(packet.payload.data(), packet.payload.size()) == ParserResult::Ok) {
        trail_.Add(packet, begin);
        return true;
    }
    Reset();
    return false;
}

Bytes CElementaryStream::PayloadBetween(std::int64_t begin, std::int64_t end) const {
    // Offsets count on over the stream, GetData wants an index: with Offset(0) at 1000, 1200 to
    // 1500 gives 300 bytes from index 200.
    return payload_.GetData(static_cast<std::size_t>(begin - payload_.Offset(0)),
                            static_cast<std::size_t>(end - begin));
}

std::optional<PesTimes> CElementaryStream::Describe(SP_FRAME_INFO& frame, std::int64_t begin,
                                                    std::int64_t end) {
    const Bytes payload = PayloadBetween(begin, end);
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    const auto times = trail_.Place(begin, end, frame);
    time_ = TimeOf(times);
    // 90 ticks are a millisecond: 93600 gives 1040.
    frame.timeStamp = static_cast<std::uint32_t>(*time_ / 90);
    return times;
}

// Some writers put 0 where they know no time.
std::int64_t CElementaryStream::TimeOf(const std::optional<PesTimes>& times) const {
    // The first frame has nothing to count on from, so no interval is added.
    if (!time_) return times ? times->display : 0;
    const bool isTold = times && times->display != 0;
    // With time_ at 90000 and an interval of 3600, a frame without a stamp gets 93600.
    return *time_ + (isTold ? PassedSince(times->display, *time_) : interval_);
}

}  // namespace Quzon::StreamParser
