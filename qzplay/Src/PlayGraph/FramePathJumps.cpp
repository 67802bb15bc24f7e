// How play gets elsewhere: what was on its way is dropped, and the picture that was sought comes as soon as
// it can.

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/PlayGraph/FramePath.h"

namespace qzplay {

// The flag is handed over and cleared in one go, so only the first rest after QueueAgain waits for
// the queue to drain.
void CFramePath::Rest() { jumps_.Rest(std::exchange(queuedAgain_, false)); }

void CFramePath::Restart() {
    // Comes first because BeginJump takes the agreed jump further down and must find an empty one,
    // with no picture to start from.
    jumps_.Forget();
    awaited_.BeginStream();
    sound_.BeginStream();
    decoder_.BeginStream();
    recorder_.NoteKeyFrame({});  // none of this stream has come
    BeginJump();
    possibleSpeed_.Forget();
    // Has to follow BeginJump, which sets the count to 0: a new stream starts as if the hurry
    // after a jump were over.
    framesSinceJump_ = kFramesInHurry;
}

void CFramePath::BeginJump() {
    decoder_.Flush();
    held_.clear();
    positions_.clear();
    awaited_.BeginJump();
    isWhole_ = false;
    gap_.Close();
    leavesOut_ = false;
    lastNumber_ = -1;
    lastPicture_ = {};
    framesSinceJump_ = 0;
    sound_.BeginJump(awaited_.Newest());
    check_.Reset();
    cache_.Break();
    possibleSpeed_.BeginJump();
    const int direction = playMethod_.GetDirection();
    if (std::exchange(direction_, direction) != direction) playMethod_.SetPoolForDirection();
    StartAfterJump();
}

// Leaves the decoder and the held frames in place, so that GoOn can continue with them; BeginJump
// has dropped both before it gets here.
void CFramePath::StartAfterJump() {
    const CJumpAgreement::Jump jump = jumps_.Begin();
    awaited_.ForgetTries();
    for (HeldFrame& held : held_) held.isTried = false;
    sound_.Clear();
    choice_.Begin(jump.from);
    onScreen_ = jump.isOnScreen ? jump.from : std::nullopt;
    queuedAgain_ = false;
    playMethod_.ClearQueue();
    playMethod_.ForgetSteps();
    audioRender_.ClearBuffer();
    if (state_.paused && jump.showWhilePaused) playMethod_.SetStepCount(1);
}

void CFramePath::Hold(const FrameNode& node, int mode, bool isTried) {
    constexpr std::size_t kMostHeld = 8;
    jumps_.WaitUntilAsked();
    // A ninth frame leaves a hole in the group, so it isn't held and GoOn refuses, unless it is a
    // stream's key frame, which starts the list anew.
    if (held_.size() == kMostHeld) isWhole_ = false;
    if (!isWhole_ && isKeyFrame(node.frame) && !state_.isFile()) {
        held_.clear();  // streams can refuse a jump: the frames that follow would lack this one
        isWhole_ = true;
    }
    if (!isWhole_) return;
    HeldFrame& held = held_.emplace_back(HeldFrame{node, mode, isTried, {}, {}});
    const SP_FRAME_INFO& frame = node.frame;
    held.payload.assign(frame.payload, frame.payload + frame.payloadLength);
    held.codecData.assign(frame.codecData, frame.codecData + frame.codecDataLength);
    forgetInput(held.node.frame);
}

void CFramePath::DecodeHeld() {
    // Emptied before the first frame is decoded, while the list taken out keeps the bytes alive
    // until the loop ends.
    for (HeldFrame& held : std::exchange(held_, {})) {
        held.node.frame.payload = held.payload.data();
        held.node.frame.payloadLength = static_cast<int>(held.payload.size());
        held.node.frame.codecData = held.codecData.data();
        held.node.frame.codecDataLength = static_cast<int>(held.codecData.size());
        DecodeFrame(direction_, held.node, held.mode, held.isTried);
    }
}

// A picture that came out just before is still at hand, with those behind it.
bool CFramePath::QueueAgain(int number) {
    // With the key frame at 40, number 200 allows 160 / 8 = 20 pictures, while number 70 gives 3,
    // which is raised to 12.
    const int most = std::max((number - lastKey_) / 8, 12);
    std::vector<CPictureCache::Picture> pictures;
    auto next = cache_.Find([=](const DecodedPicture& picture) { return picture.node.number == number; });
    for (bool isNewest = false; !isNewest; next = cache_.After(idOf(next->node))) {
        // A picture missing from the cache, or one too many, ends this before anything has been
        // changed, and GoOn returns false.
        if (!next || static_cast<int>(pictures.size()) == most) return false;
        pictures.push_back(next);
        isNewest = idOf(next->node) == newest_;
    }
    StartAfterJump();
    choice_.GoOn();
    queuedAgain_ = true;
    for (const auto& picture : pictures) {
        DecodedPicture copy = *picture;
        if (!pipeline_.Process(copy)) continue;
        const int interval = copy.interval;
        VideoDecodeOutput lent = Lend(std::make_shared<const DecodedPicture>(std::move(copy)));
        if (playMethod_.AddVideoFrame(PlayDirection::Forward, &lent, picture->node, interval, 0) < 0)
            TakeBack(lent);
    }
    return true;
}

bool CFramePath::GoOn(int number) {
    if (!isWhole_ || !jumps_.CanGoOn() || decoder_.NeedsKeyFrame()) return false;
    const Slot* const inside = awaited_.Find(number);
    // Sound that has come with them is gone.
    if (number <= lastNumber_ && sound_.HasCome() && audioRender_.IsOpen()) return false;
    // The decoder has had this frame and its picture is no longer awaited, so only the cache can
    // still give it.
    if (number <= lastNumber_ && !inside) return QueueAgain(number);
    StartAfterJump();
    if (inside) choice_.BeginWith(inside->sequence);
    // With 101 to 105 held and 104 sought, 101 to 103 are only decoded, as later pictures may need
    // them, and 104 and 105 are played.
    for (HeldFrame& held : held_) held.mode = held.node.number < number ? FrameMode::Decode : FrameMode::Play;
    DecodeHeld();
    HurryFirstPicture();
    return true;
}

}  // namespace qzplay
