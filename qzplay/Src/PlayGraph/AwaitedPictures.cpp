#include "qzplay/Src/PlayGraph/AwaitedPictures.h"

#include <algorithm>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/VideoDecode/IVideoDecode.h"

namespace qzplay {
namespace {

constexpr int kLongestDelay = 64;  // in frames: sound waits no longer for a picture that never comes
constexpr int kDelaysKnown = 25;   // pictures show how long the decoder keeps one back
constexpr int kFarthest = 1000;    // ms between the stamps of neighbours

}  // namespace

void CAwaitedPictures::OnFrame(const SP_FRAME_INFO& frame, int interval, bool isWhole) {
    knowsOrder_ = knowsOrder_ || isWhole;
    const bool isBidirectional = frame.subType == VideoSubType::Bidirectional;
    reorders_ = reorders_ || isBidirectional;
    tellsDisplay_ = tellsDisplay_ || (isBidirectional && interval < 0 && interval > -kFarthest);
}

void CAwaitedPictures::BeginJump() {
    Clear();
    delays_ = longestDelay_ = 0;
}

void CAwaitedPictures::ForgetTries() {
    for (Slot& slot : slots_) slot.isTried = false;
}

CAwaitedPictures::Slot& CAwaitedPictures::Add(const Slot& slot) {
    Slot& added = slots_[static_cast<std::size_t>(slot.frame->index)];
    added = slot;
    added.sequence = next_++;
    forgetInput(added.node.frame);
    return added;
}

CAwaitedPictures::Slot& CAwaitedPictures::Of(const VideoDecodeOutput& output) {
    return slots_[static_cast<std::size_t>(std::clamp(output.poolIndex, 0, CRefFramePool::kCapacity - 1))];
}

CAwaitedPictures::Slot& CAwaitedPictures::OfFailed(const VideoDecodeOutput& output) {
    if (output.poolIndex != kOldestFrame) return Of(output);
    const auto age = [](const Slot& slot) { return static_cast<std::uint64_t>(slot.sequence); };
    return *std::ranges::min_element(slots_, {}, age);
}

const CAwaitedPictures::Slot* CAwaitedPictures::Find(int number) const {
    const auto found = std::ranges::find_if(
        slots_, [=](const Slot& slot) { return slot.sequence >= 0 && slot.node.number == number; });
    return found == slots_.end() ? nullptr : &*found;
}

void CAwaitedPictures::OnPicture(const Slot& slot, bool isLive) {
    // Behind a lost key frame of a live stream some come later than ever: the next time sound won't wait for
    // them.
    const int delay = static_cast<int>(Newest() - slot.sequence);
    if (!isLive || delay <= LongestDelay()) longestDelay_ = std::max(longestDelay_, delay);
    ++delays_;
    // What was decoded before it and isn't out won't come: its time has passed.
    if (slot.node.frame.subType != VideoSubType::Bidirectional) ForgetBefore(slot.sequence);
}

// Frames may count their time in the order in which they stand in the file: where B pictures are among them,
// that goes up and down. What comes out gets the earliest time that is still due. Those further apart are no
// neighbours: a camera that connects again begins anew.
void CAwaitedPictures::TakeStamp(Slot& slot) {
    if (!reorders_ || tellsDisplay_) return;
    SP_FRAME_INFO& frame = slot.node.frame;
    const double farthest = std::max<double>(kFarthest, 16'000 / frameRateOf(frame));
    for (Slot& other : slots_) {
        const int later = other.sequence < 0 ? 0 : StampDifference(other.node.frame, frame);
        if (later >= 0 || later < -farthest) continue;
        std::swap(other.node.frame.timeStamp, frame.timeStamp);
        std::swap(other.node.frame.time, frame.time);
    }
}

// In frames: pictures that the decoder keeps back for longer than all before them won't come.
int CAwaitedPictures::LongestDelay() const {
    return delays_ < kDelaysKnown ? kLongestDelay : std::min(longestDelay_ + 2, kLongestDelay);
}

// Pictures of earlier frames are not to be expected any more.
void CAwaitedPictures::ForgetBefore(std::int64_t sequence) {
    for (Slot& slot : slots_)
        if (slot.sequence < sequence) slot.sequence = -1;
}

}  // namespace qzplay
