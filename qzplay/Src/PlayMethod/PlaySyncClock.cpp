/*
 * Decides when a picture is due and whether a piece of sound is rendered, held or dropped.
 * ShowOrWait moves base_ on from picture to picture, and AdjustToSound stretches or shortens that
 * step by what Rendered last noted. Decide changes nothing, so Rendered has to follow for a piece
 * that goes to the output, or the lead falls behind.
 */
#include "qzplay/Src/PlayMethod/PlaySyncClock.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "infra/Records/FrameTime.h"

namespace qzplay {
namespace {

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kMostLate = 100 * kMillisecond;  // then pictures begin anew instead of catching up
constexpr std::int64_t kMostSoundAhead = 100 * kMillisecond;

}  // namespace

void PlaySyncClock::Reset() {
    const bool soundOff = soundOff_;
    *this = {};
    soundOff_ = soundOff;
}

void PlaySyncClock::SetSoundOff(bool off) {
    soundOff_ = off;
    soundStarted_ = false;
}

std::int64_t PlaySyncClock::ShowOrWait(std::int64_t now, std::uint32_t stamp, int sinceLast, float speed,
                                       bool force) {
    auto frameTime = static_cast<std::int64_t>(static_cast<double>(sinceLast) / speed);
    // Stamps can be set against the clock just at speed 1, where a millisecond of stamp is a
    // millisecond heard.
    if (std::abs(speed - 1) < 1e-6F) frameTime = AdjustToSound(frameTime, stamp);
    if (started_ && !force && now < base_ + frameTime) return base_ + frameTime - now;
    base_ += frameTime;
    // With base_ 1,000,000 and a step of 40,000, a picture taken at 1,045,000 leaves base_ at
    // 1,040,000, so the delay doesn't add up. Taken at 1,200,000 it is too late, and base_ becomes
    // that time.
    if (!started_ || base_ < now - kMostLate) base_ = now;
    started_ = true;
    lastStamp_ = stamp;
    frameTime_ = frameTime;
    return 0;
}

std::int64_t PlaySyncClock::AdjustToSound(std::int64_t frameTime, std::uint32_t stamp) const {
    if (!soundStarted_ || !started_ || soundOff_) return frameTime;
    const std::int64_t heard = (base_ + frameTime - heardAt_) / kMillisecond;  // after heardStamp_
    const std::int64_t ahead = StampDifference(stamp, heardStamp_) - heard;
    if (std::abs(ahead) >= kStampsUnrelated) return frameTime;
    const std::int64_t offset = ahead * kMillisecond;
    const std::int64_t tolerance = std::clamp(frameTime, 40 * kMillisecond, 100 * kMillisecond);
    if (std::abs(offset) < tolerance) return frameTime;
    // With a step of 40,000, a picture 100 ms ahead of the sound waits 80,000, and one 60 ms
    // behind comes at once. Being 30 ms off changes nothing.
    if (offset > 0 && frameTime <= 100 * kMillisecond) return 2 * frameTime;
    return std::max<std::int64_t>(frameTime + offset, 0);
}

PlaySyncClock::Sound PlaySyncClock::Decide(std::int64_t now, std::uint32_t stamp, int delay) const {
    if (soundOff_) return delay * kMillisecond >= kMostSoundAhead ? Sound::Hold : Sound::Render;
    if (!soundStarted_) {
        const int behind = started_ ? StampDifference(lastStamp_, stamp) : 0;
        return behind > 100 && behind < kStampsUnrelated ? Sound::Drop : Sound::Render;
    }
    return soundLead_ - (now - soundStart_) >= kMostSoundAhead ? Sound::Hold : Sound::Render;
}

void PlaySyncClock::Rendered(std::int64_t now, std::uint32_t stamp, std::int64_t duration, int delay) {
    const std::int64_t queued = std::max(delay, 0) * kMillisecond;
    // The output may have run dry since: what it missed can't be made up for.
    if (!soundStarted_ || soundLead_ < now - soundStart_) {
        soundStart_ = now;
        soundLead_ = queued;
    }
    soundStarted_ = true;
    soundLead_ += duration;
    heardStamp_ = stamp;
    heardAt_ = now + queued;
}

void PlaySyncClock::ReduceLead(std::int64_t time) {
    if (soundLead_ > time) soundLead_ -= time;
}

}  // namespace qzplay
