#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "platform/event.h"
#include "platform/thread.h"

// Locks, events and threads for callers that go by numbers: 1 is success, 0 failure. The play library and the
// desktop program each know them by names of their own (CKWMutex, CKWEvent, CKWThread).

namespace platform::numbered {

// Whoever holds it may lock it again; each lock needs its own unlock.
class Mutex {
public:
    virtual ~Mutex() = default;

    void Lock() { mutex_.lock(); }
    // 0 when another thread holds it.
    int TryLock() { return mutex_.try_lock(); }
    void Unlock() { mutex_.unlock(); }

private:
    std::recursive_mutex mutex_;
};

// Holds a mutex as long as it lives, or until it is told to let go.
class [[nodiscard]] AutoMutexLock {
public:
    explicit AutoMutexLock(Mutex& mutex) : mutex_(&mutex) { mutex.Lock(); }
    AutoMutexLock(const AutoMutexLock&) = delete;
    AutoMutexLock& operator=(const AutoMutexLock&) = delete;
    ~AutoMutexLock() { Unlock(); }

    void Unlock() {
        if (mutex_) mutex_->Unlock();
        mutex_ = nullptr;
    }

private:
    Mutex* mutex_;  // null when it was let go
};

// An Event that is created later. Any thread may set, reset and wait; creating and closing belong to the
// owner, and nobody may wait meanwhile.
class Event {
public:
    virtual ~Event() = default;

    // Mind the order of the two.
    int KWCreateEvent(int initialState, int manualReset) {
        using enum platform::Event::Reset;
        event_ = std::make_unique<platform::Event>(manualReset ? manual : automatic, initialState != 0);
        return 1;
    }
    int Set() {
        if (event_) event_->set();
        return event_ != nullptr;
    }
    int Reset() {
        if (event_) event_->reset();
        return event_ != nullptr;
    }
    // A WaitResult: Failed when there is no event.
    int Wait(std::uint32_t milliseconds) {
        if (!event_) return WaitResult::Failed;
        return event_->wait(milliseconds) ? WaitResult::Signalled : WaitResult::TimedOut;
    }
    // 1 also when there was none.
    int Close() {
        event_.reset();
        return 1;
    }

private:
    std::unique_ptr<platform::Event> event_;
};

class Thread {
public:
    using Routine = unsigned int (*)(void* argument);

    virtual ~Thread() = default;

    // 1 also when a thread is still registered here: nothing is started then. Every thread gets the system's
    // own stack size and runs at once, so the two numbers must be 0.
    int CreateThread(unsigned int stackSize, Routine routine, void* argument, unsigned int creationFlags,
                     unsigned int* threadId) {
        if (thread_.started()) return 1;
        if (stackSize != 0 || creationFlags != 0 || !routine) return 0;
        if (!thread_.start([routine, argument] { routine(argument); })) return 0;
        if (threadId) *threadId = thread_.id();
        return 1;
    }
    // A WaitResult: after TimedOut the thread can be joined again, Failed says that there is none.
    int Join(std::uint32_t milliseconds) {
        if (!thread_.started()) return WaitResult::Failed;
        return thread_.join(milliseconds) ? WaitResult::Signalled : WaitResult::TimedOut;
    }

private:
    platform::Thread thread_;
};

}  // namespace platform::numbered
