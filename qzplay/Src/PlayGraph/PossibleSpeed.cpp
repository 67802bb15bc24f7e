/*
 * Measures how much play time is decoded per unit of working time, in stretches of about a second,
 * and publishes the quotient as the possible speed.
 */
#include "qzplay/Src/PlayGraph/PossibleSpeed.h"

#include <algorithm>
#include <utility>

#include "qzplay/Src/Common/PlayedAfter.h"

namespace qzplay {

// All ports try at the same time, for they share the processors.
void CPossibleSpeed::BeginGroup(bool keysAlone, std::int64_t now) {
    constexpr std::int64_t kEvery = 8'000'000, kLong = 2'000'000;
    const bool isUnknown = speed_ == 0;
    // With key frames alone, groups are tried while the speed is unknown, then in the first 2 s of
    // every 8 s of the clock.
    const bool tries = (isUnknown || now % kEvery < kLong) && keysAlone;
    if (std::exchange(isTrying_, tries) && (isUnknown || !tries)) End();
}

void CPossibleSpeed::OnDecoded(const SP_FRAME_INFO& frame, std::int64_t now, std::int64_t waited) {
    constexpr std::int64_t kMeasured = 1'000'000;
    if (!last_) {
        began_ = now;
        waited_ = waited;
        played_ = 0;
    } else {
        played_ += playedAfter(*last_, frame);
        worked_ = (now - began_) - (waited - waited_);
    }
    last_ = frame;
    if (now - began_ < kMeasured) return;
    End();
    OnDecoded(frame, now, waited);
}

void CPossibleSpeed::End() {
    // For example, 1000 ms of pictures decoded in 250,000 µs of work give 1000 * 1000 / 250,000 =
    // 4.
    if (last_ && played_ > 0)
        speed_ = static_cast<float>(played_ * 1000 / static_cast<double>(std::max<std::int64_t>(worked_, 1)));
    Break();
}

void CPossibleSpeed::BeginJump() {
    isTrying_ = false;
    Break();
}

}  // namespace qzplay
