#pragma once

#include <atomic>
#include <cstdint>

namespace KW_SOFT_BASE {

// Lets something that is asked for again and again happen once a second at most. Any thread may ask.
class CTimerManager {
public:
    // The gate that the whole program shares.
    static CTimerManager* GetInstance();

    // True when 1001 ms have passed since the last time.
    bool TryDoTimer();
    // With the time in milliseconds, which may wrap around.
    bool TryDoTimer(std::uint32_t now);

private:
    std::atomic<std::uint32_t> last_ = 0;
};

}  // namespace KW_SOFT_BASE
