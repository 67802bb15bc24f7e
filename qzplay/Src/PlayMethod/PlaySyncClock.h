#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

constexpr int kStampsUnrelated = 1'000;  // that far from each other they count from different times

// Paces pictures by their time stamps and by the sound that is heard at the time (AV sync type 1). Times are
// microseconds. Its owner guards it.
class PlaySyncClock {
public:
    enum class Sound { Hold, Drop, Render };

    // After a change of speed or direction, a pause or a seek: the next picture is due at once.
    void Reset();
    // Sound that nobody hears paces nothing.
    void SetSoundOff(bool off);

    // How long until the picture is due that is shown `sinceLast` after the last one at speed 1; 0 is now,
    // and it counts as shown. `force` takes it now in any case.
    std::int64_t ShowOrWait(std::int64_t now, std::uint32_t stamp, int sinceLast, float speed, bool force);
    // Between the last two pictures.
    std::int64_t FrameTime() const { return frameTime_; }

    // `delay` is what the output has queued, in milliseconds.
    Sound Decide(std::int64_t now, std::uint32_t stamp, int delay) const;
    void Rendered(std::int64_t now, std::uint32_t stamp, std::int64_t duration, int delay);
    // Lets sound come that much earlier, where it is further ahead than that.
    void ReduceLead(std::int64_t time);

private:
    std::int64_t AdjustToSound(std::int64_t frameTime, std::uint32_t stamp) const;

    bool soundOff_ = false;

    bool started_ = false;
    std::int64_t base_ = 0;  // when the last picture was due
    std::uint32_t lastStamp_ = 0;
    std::int64_t frameTime_ = 40'000;

    bool soundStarted_ = false;
    std::int64_t soundStart_ = 0;
    std::int64_t soundLead_ = 0;  // sound handed out since then
    // The time at which the sound of that stamp is heard.
    std::uint32_t heardStamp_ = 0;
    std::int64_t heardAt_ = 0;
};

}  // namespace qzplay
