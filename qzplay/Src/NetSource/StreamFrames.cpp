#include "qzplay/Src/NetSource/StreamFrames.h"

#include <utility>

namespace qzplay {

void CStreamFrames::Add(const SP_FRAME_INFO& frame, std::vector<std::uint8_t> bytes, bool all) {
    const bool isPicture = frame.type == FrameType::Video;
    if (!all && isPicture && needsKey_ && !isKeyFrame(frame)) return;

    newest_.time += TimeSinceLast(frame);
    auto added = std::make_shared<StreamFrame>(newest_);
    added->startsAnew = isPicture && std::exchange(needsKey_, false) && pictures_ > 0;
    added->node.frame = frame;
    if (frame.payload) added->node.headerLength = static_cast<int>(frame.payload - frame.frame);
    added->node.length = frame.frameLength;
    added->node.absoluteTime = dates_.Read(frame.time);
    added->node.number = isPicture ? pictures_++ : -1;
    added->node.time = static_cast<int>(newest_.time / 1000);
    added->bytes = std::move(bytes);
    newest_.bytesBefore += static_cast<std::int64_t>(added->bytes.size());
    newest_.soundsBefore += frame.type == FrameType::Audio;
    order_.Add(frame.type, frame.subType);
    frames_.push_back(std::move(added));
}

void CStreamFrames::AddEnd() {
    auto end = std::make_shared<StreamFrame>(newest_);
    end->isEnd = true;
    end->node.number = pictures_ - 1;
    end->node.time = static_cast<int>(newest_.time / 1000);
    order_.Add(FrameType::None, 0);
    frames_.push_back(std::move(end));
}

// Pictures tell the time, sound does as long as there are none. Play shows a picture for its interval,
// whatever a recorder's clock did meanwhile.
std::int64_t CStreamFrames::TimeSinceLast(const SP_FRAME_INFO& frame) {
    const bool tells =
        frame.type == FrameType::Video || (frame.type == FrameType::Audio && clock_.type != FrameType::Video);
    if (!tells) return 0;
    const bool isFirst = clock_.type != frame.type;
    const bool hasStamps = frame.timeStamp != 0 || clock_.stamp != 0;
    const auto passed = static_cast<std::uint16_t>(frame.timeStamp - clock_.stamp);
    clock_ = {frame.type, frame.timeStamp};
    if (isFirst) return 0;
    const int interval = 1'000'000 / (frame.frameRate > 0 ? frame.frameRate : 25);
    return hasStamps && passed * 1000 <= 3 * interval ? passed * 1000 : interval;
}

void CStreamFrames::Clear() {
    frames_.clear();
    order_.Clear();
    needsKey_ = true;
}

void CStreamFrames::Restart() {
    order_.ReadFrom(order_.Keys().empty() ? order_.End() : order_.Keys().front());
}

StreamFramePtr CStreamFrames::Next(int& mode) {
    const auto place = order_.Next(mode);
    return place ? At(*place) : nullptr;
}

void CStreamFrames::ReadGroupAgain(int number) {
    const Place found = Find(number, SeekKind::Frame);
    if (found != kNone) order_.ReadAgainBefore(found);
}

// The last picture that doesn't lie behind the target: numbers and times only rise.
CStreamFrames::Place CStreamFrames::Find(int target, int kind) const {
    if (target > (kind == SeekKind::Frame ? pictures_ - 1 : newest_.time / 1000)) return kNone;
    for (Place place = order_.End(); place-- > order_.Begin();) {
        const FrameNode& node = At(place)->node;
        if (!order_.IsPicture(place)) continue;
        if ((kind == SeekKind::Frame ? node.number : node.time) <= target) return place;
    }
    return kNone;
}

bool CStreamFrames::Holds(int target, int kind) const {
    const Place found = Find(target, kind);
    return found != kNone && order_.GroupOf(found) != kNone;
}

bool CStreamFrames::Seek(int direction, int target, int kind) {
    const Place found = Find(target, kind);
    return found != kNone && order_.Seek(direction, found);
}

void CStreamFrames::KeepPlayed(std::int64_t bytes) {
    if (Direction() == PlayDirection::Backward) return;
    while (order_.Reached() > order_.Begin() && Oldest().bytesBefore - frames_.front()->bytesBefore > bytes) {
        const auto count = static_cast<std::ptrdiff_t>(order_.ForgetGroup());
        frames_.erase(frames_.begin(), frames_.begin() + count);
    }
}

}  // namespace qzplay
