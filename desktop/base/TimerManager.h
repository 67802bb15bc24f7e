#pragma once

#include <atomic>
#include <cstdint>

namespace KW_SOFT_BASE {

// Lets something that is asked for again and again happen once in an interval at most. Any thread may ask.
class CTimerManager {
public:
    // The gate that the whole program shares.
    static CTimerManager* GetInstance();

    // At first it is a second.
    void SetInterval(std::uint32_t milliseconds) { interval_ = milliseconds; }

    // True when that has passed since the last time.
    bool TryDoTimer();
    // `now` is in milliseconds and may wrap around.
    bool TryDoTimer(std::uint32_t now);

private:
    std::atomic<std::uint32_t> interval_ = 1001;
    std::atomic<std::uint32_t> last_ = 0;
};

}  // namespace KW_SOFT_BASE
