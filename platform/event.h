#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

namespace platform {

constexpr std::uint32_t kForever = 0xFFFFFFFF;

// What waiting for an event or a thread gives where the result is a number.
namespace WaitResult {
enum : int { Signalled = 0, TimedOut = 258, Failed = -1 };
}

// A signal between threads. Any thread may set, reset or wait; nobody may still wait when it is destroyed.
//
// An automatic event lets one thread through and is then unset again; a manual one lets all through until it
// is reset. A thread that waits when `set` is called is let through for certain, in order of arrival, even
// if another thread resets the event or begins to wait before it has woken up.
class Event {
public:
    enum class Reset { automatic, manual };

    explicit Event(Reset reset = Reset::automatic, bool isSet = false)
        : manual_(reset == Reset::manual), set_(isSet) {}
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void set();
    void reset();
    // False when the time ran out. The time is measured by a clock that nobody can set.
    bool wait(std::uint32_t milliseconds = kForever);

private:
    struct Waiter {
        std::condition_variable woken;
        bool released = false;
    };

    const bool manual_;
    std::mutex mutex_;
    bool set_;
    std::vector<Waiter*> waiters_;  // in order of arrival; each lives on its thread's stack
};

}  // namespace platform
