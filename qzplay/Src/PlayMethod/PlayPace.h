#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/PlayMethod/PlayFrameList.h"

namespace qzplay {

// How long a picture stays at speed 1: until the next one in the order of play is due.
int stayUntil(const PlayFrameRecord& picture, const PlayFrameRecord& next);

// When the next frame is due, where each picture says it of the one behind it (AV sync type 0). Times are
// microseconds. Its owner guards it.
class PlayPace {
public:
    // Whatever comes next is due at once: after a seek, a turn or a step.
    void Restart() {
        restarts_ = true;
        pause_.reset();
    }
    bool IsRestarting() const { return restarts_; }
    // There is nothing to play: what comes later isn't late for that.
    void Rest() { rests_ = true; }
    // Whether it is a frame that is awaited, and no time.
    bool AwaitsFrame() const { return restarts_ || rests_ || isGuess_; }

    // The player looks for what is due. What is only heard may come earlier by `lead`.
    void Look(std::int64_t now, std::int64_t lead);
    std::int64_t Due() const { return due_; }

    // The picture that is due leaves the queue to be played. Where somebody sought a moment so long after it,
    // that time has passed already, unless it would have none left.
    void Begin(std::int64_t passed = 0) {
        passed_ = passed;
        begun_ = due_ - passed;
    }
    std::int64_t Begun() const { return begun_; }
    // What was due is played, and the next frame is due so much later. That is a guess as long as there is no
    // next picture.
    void GoOn(std::int64_t time, bool isGuess = false);
    bool IsGuess() const { return isGuess_; }
    // The next picture has come and says when it is due. It isn't late for having come only now.
    void GoOnInstead(std::int64_t time, std::int64_t now);
    void WaitUntil(std::int64_t time);
    // Something took long that makes nothing late.
    void Excuse(std::int64_t time);
    // Between these two no time passes: the picture on the screen stays for the rest of its time.
    void Pause(std::int64_t now) { pause_ = {now, due_}; }
    void Resume(std::int64_t now);
    // What is left of the time is now longer or shorter by this factor.
    void Stretch(std::int64_t now, double factor);

private:
    struct Moment {
        std::int64_t now = 0, due = 0;
    };

    std::int64_t TimeLeft(std::int64_t time) const { return time > passed_ ? time - passed_ : time; }

    std::int64_t begun_ = 0;   // when the last picture was due
    std::int64_t passed_ = 0;  // … which was so long before it came
    std::int64_t due_ = 0;
    std::optional<Moment> pause_;  // when play paused, as long as the picture of then is on the screen
    bool restarts_ = false;
    bool rests_ = false;
    bool isGuess_ = false;
};

}  // namespace qzplay
