#include "streamparser/Src/StreamAnalzyer/MPEG-2/ElementaryStream.h"

#include "infra/Records/ParserRecord.h"

namespace Quzon::StreamParser {

StreamTrack CreateTrack(int id, bool isVideo, IFrameCallBack& callback, FrameBytes bytes) {
    if (isVideo) return {id, true, 0, std::make_unique<CVideoStream>(callback, bytes)};
    return {id, false, 0, std::make_unique<CSoundStream>(callback, bytes)};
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
    const std::int64_t begin = payload_.Offset(payload_.Size());
    if (payload_.InputData(packet.payload.data(), packet.payload.size()) == ParserResult::Ok) {
        trail_.Add(packet, begin);
        return true;
    }
    Reset();
    return false;
}

bool CElementaryStream::Describe(SP_FRAME_INFO& frame, std::int64_t begin, std::int64_t end) {
    const Bytes payload = payload_.GetData(static_cast<std::size_t>(begin - payload_.Offset(0)),
                                           static_cast<std::size_t>(end - begin));
    frame.payload = payload.data();
    frame.payloadLength = static_cast<int>(payload.size());
    const auto pts = trail_.Place(begin, end, frame);
    time_ = TimeOf(pts);
    frame.timeStamp = static_cast<std::uint32_t>(*time_ / 90);
    return pts.has_value();
}

// Some writers put 0 where they know no time.
std::int64_t CElementaryStream::TimeOf(std::optional<std::int64_t> pts) const {
    constexpr std::int64_t kTurn = std::int64_t{1} << 33;
    if (!time_) return pts.value_or(0);
    if (!pts || *pts == 0) return *time_ + interval_;
    const std::int64_t passed = (*pts - *time_) & (kTurn - 1);
    return *time_ + (passed < kTurn / 2 ? passed : passed - kTurn);
}

}  // namespace Quzon::StreamParser
