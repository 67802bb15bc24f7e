/*
 * Adds a timed join to std::thread. The body's thread and the Thread object share a small state:
 * the thread first publishes its number there, runs the body and sets an event last, while id()
 * and join() wait for these.
 */
#include "platform/thread.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <system_error>
#include <utility>

namespace platform {

struct Thread::Shared {
    std::atomic<std::uint32_t> id = 0;
    Event ended{Event::Reset::manual};
};

Thread::~Thread() {
    // Destroying a std::thread that is still joinable would terminate the program.
    if (thread_.joinable()) thread_.detach();
}

bool Thread::start(std::function<void()> body) {
    if (started()) return false;
    auto shared = std::make_shared<Shared>();
    try {
        thread_ = std::thread([shared, body = std::move(body)] {
            shared->id = threadId();
            shared->id.notify_all();
            body();
            shared->ended.set();
        });
    } catch (const std::system_error&) {
        return false;
    }
    shared_ = std::move(shared);
    return true;
}

bool Thread::join(std::uint32_t milliseconds) {
    if (!started()) return true;
    // std::thread can't wait for a limited time, so the event does. Once it is set only the
    // thread's last steps remain, and the join below is short.
    if (!shared_->ended.wait(milliseconds)) return false;
    thread_.join();
    return true;
}

std::uint32_t Thread::id() const {
    if (!started()) return 0;
    shared_->id.wait(0);  // a new thread tells its number first of all
    return shared_->id;
}

std::uint32_t threadId() { return static_cast<std::uint32_t>(::gettid()); }

int processorCount() {
    cpu_set_t set;
    if (::sched_getaffinity(0, sizeof set, &set) == 0) return std::max(CPU_COUNT(&set), 1);
    // More processors than the set holds.
    return std::max(static_cast<int>(::sysconf(_SC_NPROCESSORS_ONLN)), 1);
}

}  // namespace platform
