/*
 * Runs one look at a time that counts, each with its own Check, which the thread shares with
 * CEndCheck. Begin puts a new Check in place of the old one and stops that; an old look may still
 * run on, but has nobody left to tell.
 */
#include "desktop/vexomodule/EndCheck.h"

#include <list>
#include <utility>

#include "platform/thread.h"

namespace VEXO_MODULE {
namespace {

// All that look. The process ends only when they have, but for one that hangs.
class Threads {
public:
    ~Threads() {
        constexpr int kPatience = 1000;  // ms
        for (platform::Thread& thread : threads_) thread.join(kPatience);
    }
    bool Start(std::function<void()> body) {
        const std::lock_guard lock(mutex_);
        // Threads that have ended are cleared away here without waiting, so the list doesn't grow
        // with every look.
        threads_.remove_if([](platform::Thread& thread) { return thread.join(0); });
        return threads_.emplace_back().start(std::move(body));
    }

private:
    std::mutex mutex_;
    std::list<platform::Thread> threads_;
};

}  // namespace

struct CEndCheck::Check {
    std::atomic<bool> isStopped = false;
    std::mutex mutex;  // held while it tells
    Tell tell;
};

void CEndCheck::Begin(Look look, Tell tell) {
    const auto check = std::make_shared<Check>();
    check->tell = std::move(tell);
    auto before = check;
    {
        const std::lock_guard lock(mutex_);
        check_.swap(before);
    }
    // Outside the lock, because Stop may have to wait for a tell that is running.
    Stop(before);
    const auto run = [check, look = std::move(look)] {
        const RECORD_STATE state = look(check->isStopped);
        const std::lock_guard lock(check->mutex);
        if (check->tell) check->tell(state);
    };
    static Threads threads;
    // If no thread can be started, the look runs right here, and Begin returns after it.
    if (!threads.Start(run)) run();
}

std::shared_ptr<CEndCheck::Check> CEndCheck::Current() const {
    const std::lock_guard lock(mutex_);
    return check_;
}

void CEndCheck::Stop(const std::shared_ptr<Check>& check) {
    if (!check) return;
    // The flag lets the look end early; the mutex then waits for a tell in progress. A tell that
    // stopped its own check would lock itself out.
    check->isStopped = true;
    const std::lock_guard lock(check->mutex);
    check->tell = nullptr;
}

}  // namespace VEXO_MODULE
