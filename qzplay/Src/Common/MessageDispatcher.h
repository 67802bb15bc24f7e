#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

namespace qzplay {

// What a port tells about its play. Times are in microseconds.
namespace StatisticKind {
enum : int {
    InputInterval = 1,  // between two pushes of data
    StampInterval = 3,  // between the time stamps of two pictures
    DecodeTime = 4,
    ShowInterval = 5,  // between two shown pictures
    RenderTime = 6,
    DecodeError = 1000,  // the value is the decoder's result
};
}

using StatisticCallback = void (*)(int port, int kind, int value, std::intptr_t user);

// Hands the statistics of all ports to their callers' functions, on one thread of its own: whoever reports
// never waits for a caller. Where a caller is too slow the oldest reports are lost.
class MessageDispatcher {
public:
    static constexpr std::size_t kMostWaiting = 1024;

    static MessageDispatcher& GetInstance();

    MessageDispatcher() = default;
    MessageDispatcher(const MessageDispatcher&) = delete;
    MessageDispatcher& operator=(const MessageDispatcher&) = delete;

    // One function a port; null takes it away. When this returns, the function before runs no more and never
    // will, unless it is the one that calls. 0, or -1 when there is no thread to be had.
    int RegisterStatisticCallback(int port, StatisticCallback function, std::intptr_t user);

    // Any thread, as often as it likes: costs next to nothing while nobody listens to this port.
    void Report(int port, int kind, int value);

    // Ends the thread; reports that still wait are lost.
    void Stop();

private:
    struct Message {
        int port, kind, value;
    };
    struct Listener {
        StatisticCallback function;
        std::intptr_t user;
    };
    void run(std::stop_token stop);

    std::mutex mutex_;
    std::condition_variable_any changed_;  // a message came, or a call has ended
    std::map<int, Listener> listeners_;
    std::deque<Message> waiting_;
    std::optional<int> calling_;  // the port whose function runs
    std::uint64_t callsEnded_ = 0;
    std::thread::id caller_;
    std::jthread thread_;
};

}  // namespace qzplay
