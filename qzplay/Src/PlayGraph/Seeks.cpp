#include "qzplay/Src/PlayGraph/Seeks.h"

#include <utility>

#include "platform/clock.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace qzplay {
namespace {

// After that a seek that still shows nothing gives way to the next one.
constexpr std::int64_t kPatience = 500'000;  // µs

}  // namespace

int CSeeks::Seek(Ask ask) {
    if (!playMethod_.IsStarted()) return ask() > 0;
    {
        const std::lock_guard lock(mutex_);
        if (underWay_ && platform::microseconds() - began_ < kPatience) {
            next_ = std::move(ask);
            return 1;
        }
    }
    return SeekNow([this] { return AskForNewest(); }, std::move(ask));
}

int CSeeks::SeekNow(const Ask& ask, Ask again) {
    {
        const std::lock_guard lock(mutex_);
        current_ = std::move(again);
        next_ = nullptr;
    }
    return Go({}, ask, true);
}

int CSeeks::Jump(const CJumpAgreement::Jump& jump, const Ask& ask) {
    Forget();
    return Go(jump, ask, false);
}

int CSeeks::Go(const CJumpAgreement::Jump& jump, const Ask& ask, bool isSought) {
    jumps_.Expect(jump);
    playMethod_.ClearQueue();
    if (isSought) Begin(true);
    if (jumps_.AskFor(ask) > 0) return 1;
    Forget();
    return 0;
}

// Two threads can carry out a seek at once, the play timer's an older one.
int CSeeks::AskForNewest() {
    Ask newest;
    {
        const std::lock_guard lock(mutex_);
        newest = current_;
    }
    return newest ? newest() : 0;
}

// Called once the queue is empty: only then can OnShown tell a picture from before that is still being shown.
void CSeeks::Begin(bool isAwaited) {
    const std::lock_guard lock(mutex_);
    awaited_ = isAwaited;
    underWay_ = !state_.isFile() || !fileSource_.IsSoundOnly();
    began_ = platform::microseconds();
}

void CSeeks::OnShowing() {
    const std::lock_guard lock(mutex_);
    awaited_ = awaited_ && playMethod_.IsPresentingOld();
}

// Whoever drags sees this picture, or the end, and now wants the newest one.
void CSeeks::OnShown() {
    {
        const std::lock_guard lock(mutex_);
        if (!underWay_ || playMethod_.IsPresentingOld()) return;
        underWay_ = awaited_ = next_ != nullptr;
        if (!underWay_) {
            // Who paused while the picture was being shown has asked for it once more: the next one would
            // come.
            playMethod_.ForgetStepsOfPresented();
            return;
        }
        current_ = std::exchange(next_, nullptr);
        began_ = platform::microseconds();
    }
    Go(
        {}, [this] { return AskForNewest(); }, true);
}

bool CSeeks::IsAwaited() const {
    const std::lock_guard lock(mutex_);
    return awaited_ || next_;
}

bool CSeeks::IsUnderWay() const {
    const std::lock_guard lock(mutex_);
    return underWay_;
}

bool CSeeks::ShowWhilePaused() {
    const std::lock_guard lock(mutex_);
    if (underWay_) playMethod_.SetStepCount(1);
    return underWay_;
}

void CSeeks::Forget() {
    const std::lock_guard lock(mutex_);
    underWay_ = awaited_ = false;
    current_ = next_ = nullptr;
}

CSeeks::Ask CSeeks::TakeNewest() {
    const std::lock_guard lock(mutex_);
    if (!underWay_) return nullptr;
    if (next_) current_ = std::exchange(next_, nullptr);
    began_ = platform::microseconds();
    return current_;
}

}  // namespace qzplay
