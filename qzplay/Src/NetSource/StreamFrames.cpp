/*
 * Keeps the frames of a pushed stream in the order they came, with a running number for pictures
 * and a time made from their stamps. frames_ holds the data and order_ decides which place is read
 * next; both grow and shrink together, so that a place in one finds its frame in the other. The
 * class has no lock of its own.
 */
#include "qzplay/Src/NetSource/StreamFrames.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qzplay/Src/Common/PlayedAfter.h"

namespace qzplay {

void CStreamFrames::Add(const SP_FRAME_INFO& frame, std::vector<std::uint8_t> bytes, bool all) {
    const bool isPicture = frame.type == FrameType::Video;
    // After a gap pictures can't be decoded before a key frame, so they are passed over without
    // number or time.
    if (!all && isPicture && needsKey_ && !isKeyFrame(frame)) return;

    AddToTime(frame);
    // Copies the totals before this frame is added to them, so they tell what lies before it.
    auto added = std::make_shared<StreamFrame>(newest_);
    // The exchange runs for pictures only; a sound must not use up the mark. The first picture of
    // all follows no gap.
    added->startsAnew = isPicture && std::exchange(needsKey_, false) && pictures_ > 0;
    added->node.frame = frame;
    if (frame.payload) added->node.headerLength = static_cast<int>(frame.payload - frame.frame);
    added->node.length = frame.frameLength;
    added->node.absoluteTime = dates_.Read(frame.time);
    added->node.number = isPicture ? pictures_++ : -1;
    added->node.time = static_cast<int>(std::max<std::int64_t>(time_, 0) / 1000);
    added->bytes = std::move(bytes);
    newest_.bytesBefore += static_cast<std::int64_t>(added->bytes.size());
    newest_.soundsBefore += frame.type == FrameType::Audio;
    order_.Add(frame.type, frame.subType);
    frames_.push_back(std::move(added));
}

void CStreamFrames::LeaveOut() {
    needsKey_ = true;
    clock_ = {};  // no time passes for it
}

void CStreamFrames::AddEnd() {
    auto end = std::make_shared<StreamFrame>(newest_);
    end->isEnd = true;
    end->node.number = pictures_ - 1;
    end->node.time = static_cast<int>(newest_.time / 1000);
    order_.Add(FrameType::None, 0);
    frames_.push_back(std::move(end));
}

// Pictures tell the time, sound does as long as there are none.
void CStreamFrames::AddToTime(const SP_FRAME_INFO& frame) {
    const bool tells =
        frame.type == FrameType::Video || (frame.type == FrameType::Audio && clock_.type != FrameType::Video);
    if (!tells) return;
    // Time passes only between two frames of the same kind. The first one, or the first picture
    // after sound, just sets the clock.
    if (clock_.type == frame.type)
        time_ += std::llround(bursts_.After(clock_, frame, playedAfter(clock_, frame)) * 1000);
    clock_ = frame;
    forgetInput(clock_);
    // Pictures may come in another order than they are shown, so time_ can step back while the
    // newest time must not.
    newest_.time = std::max(newest_.time, time_);
}

// The picture count and time_ stay, so numbers aren't given twice.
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

// Of the pictures that don't lie behind the target the last one, as they are counted or shown.
CStreamFrames::Place CStreamFrames::Find(int target, int kind) const {
    if (target > (kind == SeekKind::Frame ? pictures_ - 1 : newest_.time / 1000)) return kNone;
    const auto valueOf = [&](Place place) {
        const FrameNode& node = At(place)->node;
        return kind == SeekKind::Frame ? node.number : node.time;
    };
    Place found = kNone;
    // With times of 0, 120, 40 and 80 ms as stored and a target of 100, the search from the back
    // finds 80, passes 40 and 120 and stops at the key frame 0.
    for (Place place = order_.End(); place-- > order_.Begin();) {
        if (!order_.IsPicture(place)) continue;
        const bool isBetter = found == kNone || valueOf(place) > valueOf(found);
        if (valueOf(place) <= target && isBetter) found = place;
        // All that stands before a key frame is shown before what follows it.
        if (found != kNone && isKeyFrame(At(place)->node.frame)) break;
    }
    return found;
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
    // Backward, the frames stored earlier are those still to be played.
    if (Direction() == PlayDirection::Backward) return;
    while (order_.Reached() > order_.Begin() && Oldest().bytesBefore - frames_.front()->bytesBefore > bytes) {
        const auto count = static_cast<std::ptrdiff_t>(order_.ForgetGroup());
        // As many frames go as order_ has forgotten, or places would point to the wrong ones.
        frames_.erase(frames_.begin(), frames_.begin() + count);
    }
}

}  // namespace qzplay
