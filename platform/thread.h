#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

#include "platform/event.h"

namespace platform {

// A thread that can be joined with a time-out. One thread at a time uses the object.
//
// Whoever destroys it without joining lets the thread run on: std::jthread is the better choice wherever
// the owner can wait.
class Thread {
public:
    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    ~Thread();

    // False when the system has no thread to give, or when one was started and not joined yet.
    bool start(std::function<void()> body);
    bool started() const { return thread_.joinable(); }
    // False when the time ran out: the thread can be joined again. Nothing started counts as ended.
    bool join(std::uint32_t milliseconds = kForever);
    // As threadId() on that thread; 0 when nothing is started.
    std::uint32_t id() const;

private:
    struct Shared;
    std::shared_ptr<Shared> shared_;  // with the thread, which may outlive this object
    std::thread thread_;
};

// The number by which the system knows the calling thread: it stands in every line of the log.
std::uint32_t threadId();

// Processors that this process may use, at least 1.
int processorCount();

}  // namespace platform
