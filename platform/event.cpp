#include "platform/event.h"

#include <algorithm>
#include <chrono>

namespace platform {

void Event::set() {
    // Waking up happens under the lock: a released thread may destroy its waiter, and even the event, as soon
    // as it gets the lock.
    std::lock_guard lock(mutex_);
    const auto through = manual_ ? waiters_.size() : std::min<std::size_t>(waiters_.size(), 1);
    for (std::size_t i = 0; i < through; ++i) {
        waiters_[i]->released = true;
        waiters_[i]->woken.notify_one();
    }
    waiters_.erase(waiters_.begin(), waiters_.begin() + static_cast<std::ptrdiff_t>(through));
    if (manual_ || through == 0) set_ = true;
}

void Event::reset() {
    std::lock_guard lock(mutex_);
    set_ = false;
}

bool Event::wait(std::uint32_t milliseconds) {
    std::unique_lock lock(mutex_);
    if (set_) {
        set_ = manual_;
        return true;
    }
    if (milliseconds == 0) return false;

    Waiter self;
    waiters_.push_back(&self);
    const auto released = [&self] { return self.released; };
    if (milliseconds == kForever) {
        self.woken.wait(lock, released);
        return true;
    }
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    if (self.woken.wait_until(lock, end, released)) return true;
    std::erase(waiters_, &self);
    return false;
}

}  // namespace platform
