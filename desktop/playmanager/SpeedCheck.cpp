#include "desktop/playmanager/SpeedCheck.h"

#include <algorithm>
#include <utility>

void CSpeedCheck::Begin(float speed) {
    *this = {};
    speed_ = speed;
}

// Seconds are long at low speeds: only their first pictures tell the time well. Where no picture comes for a
// while play pauses, seeks, or waits for other windows, and that isn't slow.
bool CSpeedCheck::IsTooSlow(std::uint32_t second, std::int64_t now) {
    constexpr std::int64_t kLongestGap = 100'000, kMeasured = 1'000'000;
    constexpr double kEnough = 0.8;
    if (speed_ <= 1) return false;
    time_ += std::min(now - std::exchange(last_, now), kLongestGap);
    const std::uint32_t before = std::exchange(second_, second);
    if (before == 0 || before == second || (begin_ != 0 && time_ < kMeasured)) return false;
    const auto passed = static_cast<double>(std::max(second, begin_) - std::min(second, begin_));
    const bool isTooSlow = begin_ != 0 && passed * 1e6 < kEnough * speed_ * static_cast<double>(time_);
    begin_ = second;
    time_ = 0;
    if (isTooSlow) speed_ = 0;
    return isTooSlow;
}
