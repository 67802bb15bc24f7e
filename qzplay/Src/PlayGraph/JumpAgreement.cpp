/*
 * Settles between the threads that want a jump and the one that carries it out when old frames
 * stop and new ones count. Expect announces a jump and makes the play method refuse frames, AskFor
 * then places the request, and Begin hands out the latest jump. Each Expect needs its AskFor, or
 * the count stays above 0 and Begin never lifts the refusal.
 */
#include "qzplay/Src/PlayGraph/JumpAgreement.h"

#include <chrono>

namespace qzplay {
namespace {
constexpr std::chrono::milliseconds kRest{150}, kLookAgain{5};
constexpr int kUsualQueue = 3;
}  // namespace

void CJumpAgreement::Expect(const Jump& jump) {
    {
        const std::lock_guard lock(mutex_);
        next_ = jump;
        ++unasked_;
        SetExpected(true);
    }
    Wake();
}

int CJumpAgreement::AskFor(const Ask& ask) {
    int result = 0;
    {
        const std::lock_guard lock(mutex_);
        --unasked_;
        // Runs with the mutex held, so Begin can't come between request and result, and ask must
        // not call back into this object.
        result = ask();
        if (result <= 0) SetExpected(false);
    }
    changed_.notify_all();
    return result;
}

// Callers hold the mutex.
void CJumpAgreement::SetExpected(bool expected) {
    isExpected_ = expected;
    playMethod_.RefuseFrames(expected);
}

void CJumpAgreement::Wake() {
    {
        const std::lock_guard lock(mutex_);
        isAwake_ = true;
    }
    changed_.notify_all();
}

void CJumpAgreement::Forget() {
    const std::lock_guard lock(mutex_);
    next_ = {};
    SetExpected(false);
}

CJumpAgreement::Jump CJumpAgreement::Begin() {
    const std::lock_guard lock(mutex_);
    hasEnded_ = false;                      // first, for HasEnded
    if (unasked_ == 0) SetExpected(false);  // else an earlier jump begins
    isAwake_ = !state_.paused || !next_.showWhilePaused;
    return next_;
}

bool CJumpAgreement::CanGoOn() const {
    const std::lock_guard lock(mutex_);
    return !next_.from && !hasEnded_;
}

void CJumpAgreement::WaitUntilAsked() {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kRest, [this] { return unasked_ == 0; });
}

void CJumpAgreement::Rest(bool drains) {
    std::unique_lock lock(mutex_);
    if (!isAwake_) changed_.wait_for(lock, kRest, [this] { return isAwake_; });
    // Set even when the time ran out, so later rests don't wait again until Begin clears it.
    isAwake_ = true;
    const auto isDrained = [this] {
        return isExpected_ || !playMethod_.IsStarted() || playMethod_.GetQueuedVideoCount() < kUsualQueue;
    };
    while (drains && !isDrained()) changed_.wait_for(lock, kLookAgain);
}

}  // namespace qzplay
