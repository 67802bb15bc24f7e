#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

namespace platform {

// How many frames of sound have been heard: what the card told last, and on from there. A card can stand
// still: nothing is plugged in, or its sound server is suspended or hangs. Whoever keeps to the sound shall
// not stand still with it, so that after `patience` time alone counts until the card plays again. Times are
// microseconds. Its owner guards it.
class HeardFrames {
public:
    HeardFrames(int rate, std::int64_t patience) : rate_(rate), patience_(patience) {}

    // So many more are to be heard.
    void Write(std::int64_t frames, std::int64_t now) {
        if (At(now) == written_) Begin(written_, now);  // there was nothing to hear
        written_ += frames;
    }
    // Counts from 0 again, with nothing to hear.
    void Reset(std::int64_t now) {
        NoteStanding(now);
        written_ = 0;
        Begin(0, now);
    }
    void Hold(bool on, std::int64_t now) {
        NoteStanding(now);
        Begin(At(now), now);
        isHeld_ = on;
    }

    // The card begins to play what it was `given`.
    void Start(std::int64_t given, std::int64_t now) {
        Begin(At(now), now);
        given_ = given;
        plays_ = true;
    }
    // It has played so much of it. Also where it is held: it tells where it stopped.
    void Tell(std::int64_t heard, std::int64_t given, std::int64_t now) {
        given_ = given;
        if (std::exchange(told_, heard) == heard) return;
        heard_ = heard;
        since_ = now;
        plays_ = !isHeld_;
    }

    std::int64_t At(std::int64_t now) const {
        if (isHeld_) return heard_;
        const std::int64_t passed = FramesIn(now - since_);
        const std::int64_t played = stands_ ? passed : std::min(passed, Known()) + std::max(Guess(now), Zero);
        return std::min(written_, heard_ + played);
    }

    // Whether time alone counts.
    bool StandsStill(std::int64_t now) {
        NoteStanding(now);
        return stands_;
    }
    void EndStanding(std::int64_t now) {
        Begin(At(now), now);
        stands_ = false;
        distrustedUntil_ = now + kDistrust;
    }

private:
    static constexpr std::int64_t Zero = 0;
    // Who stood still often stumbles when it begins again: for a while nobody waits for it as long as before.
    static constexpr std::int64_t kDistrust = 5'000'000;

    void Begin(std::int64_t heard, std::int64_t now) {
        heard_ = told_ = given_ = heard;
        since_ = now;
        plays_ = false;
    }
    void NoteStanding(std::int64_t now) {
        if (stands_ || isHeld_ || Guess(now) <= 0 || heard_ + Known() >= written_) return;
        Begin(At(now), now);
        stands_ = true;
    }
    std::int64_t FramesIn(std::int64_t time) const { return time * rate_ / 1'000'000; }
    // What the card has and plays without being looked at.
    std::int64_t Known() const { return plays_ ? std::max(given_ - heard_, Zero) : 0; }
    std::int64_t Guess(std::int64_t now) const {
        const std::int64_t patience = since_ < distrustedUntil_ ? patience_ / 5 : patience_;
        return FramesIn(now - since_ - patience) - Known();
    }

    const std::int64_t rate_, patience_;
    std::int64_t written_ = 0;
    std::int64_t heard_ = 0, since_ = 0;  // so many until then
    std::int64_t told_ = 0, given_ = 0;   // what the card said, and what it has
    std::int64_t distrustedUntil_ = std::numeric_limits<std::int64_t>::min();
    bool plays_ = false;
    bool stands_ = false;
    bool isHeld_ = false;
};

}  // namespace platform
