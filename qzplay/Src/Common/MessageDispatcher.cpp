/*
 * Passes reports from any thread through one queue to one thread that calls the listeners. The
 * mutex covers the queue, the listeners and the state of the running call, but is open while a
 * listener runs, so a listener may itself report and register.
 */
#include "qzplay/Src/Common/MessageDispatcher.h"

#include <system_error>
#include <utility>

namespace qzplay {

MessageDispatcher& MessageDispatcher::GetInstance() {
    // Ports may still play and report while the process ends, so only the thread goes then.
    static auto& instance = *new MessageDispatcher;
    static const struct AtExit {
        ~AtExit() { instance.Stop(); }
    } atExit;
    return instance;
}

int MessageDispatcher::RegisterStatisticCallback(int port, StatisticCallback function, std::intptr_t user) {
    std::unique_lock lock(mutex_);
    if (function && !thread_.joinable()) {
        try {
            thread_ = std::jthread([this](std::stop_token stop) { run(stop); });
        } catch (const std::system_error&) {
            return -1;
        }
    }
    // Reports meant for the function before must not reach the new one. run relies on this too:
    // each port in the queue has a listener.
    std::erase_if(waiting_, [port](const Message& message) { return message.port == port; });
    if (function) {
        listeners_[port] = {function, user};
    } else {
        listeners_.erase(port);
    }
    if (calling_ == port && caller_ != std::this_thread::get_id()) {
        // Waits for the counter and not for calling_, since the next call for this port may begin
        // before this thread wakes.
        changed_.wait(lock, [this, running = callsEnded_] { return callsEnded_ != running; });
    }
    return 0;
}

void MessageDispatcher::Report(int port, int kind, int value) {
    {
        const std::lock_guard lock(mutex_);
        if (!listeners_.contains(port)) return;
        if (waiting_.size() == kMostWaiting) waiting_.pop_front();
        waiting_.push_back({port, kind, value});
    }
    changed_.notify_all();
}

void MessageDispatcher::Stop() {
    std::jthread thread;
    {
        const std::lock_guard lock(mutex_);
        // Called from another thread, the local object stops and joins this one when the function
        // ends, after the lock is gone, which run needs to finish.
        thread = std::move(thread_);
    }
    // A listener may end the process.
    if (thread.get_id() == std::this_thread::get_id()) thread.detach();
}

void MessageDispatcher::run(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    caller_ = std::this_thread::get_id();
    // With reports in the queue the wait returns true even after a stop, hence the second
    // question.
    while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); }) && !stop.stop_requested()) {
        const Message message = waiting_.front();
        waiting_.pop_front();
        const Listener listener = listeners_.at(message.port);
        calling_ = message.port;
        lock.unlock();
        listener.function(message.port, message.kind, message.value, listener.user);
        lock.lock();
        calling_.reset();
        ++callsEnded_;
        changed_.notify_all();
    }
}

}  // namespace qzplay
