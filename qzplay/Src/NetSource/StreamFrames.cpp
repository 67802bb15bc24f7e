#include "qzplay/Src/NetSource/StreamFrames.h"

#include <algorithm>
#include <utility>

namespace qzplay {

void CStreamFrames::Add(const SP_FRAME_INFO& frame, std::vector<std::uint8_t> bytes) {
    const bool isPicture = frame.type == FrameType::Video;
    if (isPicture && needsKey_ && !isKeyFrame(frame)) return;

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
    frames_.push_back(std::move(added));
}

void CStreamFrames::AddEnd() {
    auto end = std::make_shared<StreamFrame>(newest_);
    end->isEnd = true;
    end->node.number = pictures_ - 1;
    end->node.time = static_cast<int>(newest_.time / 1000);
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
    target_ = kNone;
    next_ = group_ = end_ = 0;
    needsKey_ = true;
}

void CStreamFrames::Restart() {
    direction_ = PlayDirection::Forward;
    target_ = kNone;
    next_ = 0;
    while (next_ < frames_.size() && !IsKey(next_)) ++next_;
}

bool CStreamFrames::HasNext() const {
    if (direction_ == PlayDirection::Forward) return next_ < frames_.size();
    return next_ < end_ || (group_ > 0 && GroupOf(group_ - 1) != kNone);
}

StreamFramePtr CStreamFrames::Next(int& mode) {
    if (!HasNext()) return nullptr;
    const bool isBackward = direction_ == PlayDirection::Backward;
    if (isBackward && next_ == end_) {
        const Place behind = std::exchange(group_, GroupOf(group_ - 1));
        ReadBefore(behind);
    }
    const bool isShown = isBackward ? next_ != shown_ : target_ == kNone;
    mode = next_ == target_ ? FrameMode::Target : isShown ? FrameMode::Play : FrameMode::Decode;
    if (mode == FrameMode::Target) target_ = kNone;
    return frames_[next_++];
}

// What is shown before this picture, as far as it belongs to the group: bidirectional ones can follow it.
void CStreamFrames::ReadBefore(Place place) {
    next_ = group_;
    end_ = shown_ = place;
    for (Place next = place; next < frames_.size(); ++next) {
        const SP_FRAME_INFO& frame = frames_[next]->node.frame;
        if (frame.type != FrameType::Video) continue;
        const bool isBidirectional = frame.subType == VideoSubType::Bidirectional;
        if (isBidirectional) end_ = next + 1;
        if (!isBidirectional && next > place) break;
    }
}

void CStreamFrames::ReadGroupAgain(int number) {
    const Place found = Find(number, SeekKind::Frame);
    if (found != kNone && found != shown_ && found > group_) ReadBefore(found);
}

// Where the group begins that the place belongs to; nothing when its key frame is gone.
CStreamFrames::Place CStreamFrames::GroupOf(Place place) const {
    while (!IsKey(place))
        if (place-- == 0) return kNone;
    return place;
}

// Whether it follows its key frame, but is shown before it: then it needs the group before, too.
bool CStreamFrames::IsLeading(Place place) const {
    if (IsKey(place)) return false;
    for (; !IsKey(place); --place) {
        const SP_FRAME_INFO& frame = frames_[place]->node.frame;
        if (frame.type == FrameType::Video && frame.subType != VideoSubType::Bidirectional) return false;
    }
    return true;
}

// The last picture that doesn't lie behind the target: numbers and times only rise.
CStreamFrames::Place CStreamFrames::Find(int target, int kind) const {
    if (target > (kind == SeekKind::Frame ? pictures_ - 1 : newest_.time / 1000)) return kNone;
    for (Place place = frames_.size(); place-- > 0;) {
        const FrameNode& node = frames_[place]->node;
        if (node.frame.type != FrameType::Video) continue;
        if ((kind == SeekKind::Frame ? node.number : node.time) <= target) return place;
    }
    return kNone;
}

bool CStreamFrames::Holds(int target, int kind) const {
    const Place found = Find(target, kind);
    return found != kNone && GroupOf(found) != kNone;
}

bool CStreamFrames::Seek(int direction, int target, int kind) {
    if (!Holds(target, kind)) return false;
    const Place found = Find(target, kind);
    direction_ = direction;
    target_ = found;
    group_ = GroupOf(found);
    if (group_ > 0 && IsLeading(found) && GroupOf(group_ - 1) != kNone) group_ = GroupOf(group_ - 1);
    next_ = group_;
    if (direction == PlayDirection::Backward) {
        ReadBefore(found);
        end_ = std::max(end_, found + 1);
        shown_ = kNone;
    }
    return true;
}

void CStreamFrames::KeepPlayed(std::int64_t bytes) {
    if (direction_ == PlayDirection::Backward) return;
    while (next_ > 0 && Oldest().bytesBefore - frames_.front()->bytesBefore > bytes) {
        Place group = 1;
        while (group < next_ && !IsKey(group)) ++group;
        frames_.erase(frames_.begin(), frames_.begin() + static_cast<std::ptrdiff_t>(group));
        next_ -= group;
        if (target_ != kNone) target_ -= group;
    }
}

}  // namespace qzplay
