/*
 * Chooses the play speed from how much waits, under one lock with the times and the memory of
 * whether play is catching up. That memory keeps the speed from flipping around the fast limit.
 */
#include "qzplay/Src/PlayGraph/StreamPace.h"

#include <algorithm>
#include <cstdint>

namespace qzplay {
namespace {
constexpr int kMillisecond = 1'000;
constexpr int kLevel = 40 * kMillisecond;
constexpr int kMostLevels = 1'000;
}  // namespace

CStreamPace::Times CStreamPace::GetTimes() const {
    const std::lock_guard lock(mutex_);
    return times_;
}

void CStreamPace::SetTimes(const Times& times) {
    const std::lock_guard lock(mutex_);
    times_ = times;
}

bool CStreamPace::IsValid(const Times& t) {
    if (t.start > 100'000 * kMillisecond || t.fast > 200'000 * kMillisecond) return false;
    if (t.fast < t.start || t.slow >= t.fast) return false;
    return t.failed <= 0 || (t.fast < t.failed && t.slow < t.failed);
}

CStreamPace::Times CStreamPace::ForLevel(int level) {
    // At least 1 µs, or slow would equal fast at level 0. Level 3 gives 120,000 for start and
    // fast, and 960,000 for failed.
    const int delay = std::max(std::clamp(level, 0, kMostLevels) * kLevel, 1);
    return {.start = delay, .slow = 0, .fast = delay, .failed = 8 * delay};
}

std::optional<float> CStreamPace::SpeedFor(int waiting, int frameInterval) {
    const std::lock_guard lock(mutex_);
    if (times_.start == 0 && times_.fast == Times{}.fast) return 4.0F;  // as soon as it comes
    const std::int64_t fast = std::max(times_.fast, frameInterval);
    // This replaces the failed time that was set.
    times_.failed = static_cast<int>(std::min<std::int64_t>(8 * fast, INT32_MAX));
    if (waiting > fast) {
        catchesUp_ = true;
        return waiting > 2 * fast ? 1.5F : 1.2F;
    }
    // Hysteresis: with fast at 240,000, play that hurried at 300,000 keeps its speed until 120,000
    // or less waits.
    if (waiting >= times_.slow && catchesUp_ && waiting > fast / 2) return std::nullopt;
    catchesUp_ = false;
    return waiting < times_.slow ? 0.8F : 1.0F;
}

}  // namespace qzplay
