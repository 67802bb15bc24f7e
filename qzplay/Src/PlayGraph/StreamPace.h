#pragma once

#include <mutex>
#include <optional>

namespace qzplay {

// Keeps a real-time stream a set time behind its sender: plays slower before it runs dry, and faster when too
// much waits. Times are in µs. Any thread may call.
class CStreamPace {
public:
    struct Times {
        int start = 120'000;     // so much must wait before play begins
        int slow = 80'000;       // with less it slows down
        int fast = 240'000;      // with more it hurries
        int failed = 1'920'000;  // with more nothing is taken any more; 0: never
    };

    Times GetTimes() const;
    void SetTimes(const Times& times);
    // Whether play can keep to these.
    static bool IsValid(const Times& times);
    // As the caller of a level wants it: 40 ms of delay a level.
    static Times ForLevel(int level);

    // The speed to play at from now on; nothing when it stays. `waiting` is all that has come and isn't
    // shown.
    std::optional<float> SpeedFor(int waiting, int frameInterval);

private:
    mutable std::mutex mutex_;
    Times times_;
    bool catchesUp_ = false;
};

}  // namespace qzplay
