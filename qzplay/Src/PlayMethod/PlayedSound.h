#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/PlayMethod/PlayFrameList.h"

namespace qzplay {

// What SoundPace knows, and alone changes: what has been heard or is still in the output, and who waits.
struct PlayedSound {
    bool isKnown = false;    // since play got here
    AudioDecodeOutput last;  // without samples
    int lastStamp = 0;
    SP_FRAME_INFO frame;        // that brought it
    std::int64_t endsAt = 0;    // when the output has played all of it, or would have if there were one
    std::int64_t pausedAt = 0;  // play was: that holds the output, too

    // Its stamps were near those of pictures once: however far they lie apart now, that is so much time.
    bool countsWithPictures = false;
    int comesLate = 0;  // ms that pictures have to be ahead of it
    // The stamp of the picture with which play began, as long as no sound of its time has come.
    std::optional<std::uint32_t> begin;

    // It waits until there is enough to begin with, since then.
    std::optional<std::int64_t> gathersSince;
    bool begins = false;  // … and is there, but nothing of it has been played
    bool leads = false;   // pictures were left out for it, and the next one comes with its sound

    int pictureAt = 0;  // when the picture on the screen was taken, in ms of its second: sound tells it
    int behindPicture =
        0;                 // ms by which it has gone on without pictures, as it was when play paused or ended
    bool isAlone = false;  // sound sets the pace, and is handed out early
    std::int64_t ofPicture = 0;      // played since the picture on the screen was
    bool hasOutput = false;          // somebody may hear it
    std::int64_t arrivesLate = 0;    // µs behind its pictures in a live stream, at most and of late
    std::uint32_t arrivedStamp = 0;  // of the last piece that came
    bool isLeftOut = false;          // for being too far behind its pictures

    void Add(const AudioDecodeOutput& sound, const SP_FRAME_INFO& from);
    // Play gets elsewhere.
    void Forget() {
        isKnown = isAlone = begins = leads = false;
        behindPicture = 0;
        begin.reset();
        gathersSince.reset();
    }
    // The stamp of what is heard now at this speed, with so many microseconds still in the output. Negative
    // when the stamps don't tell.
    int StampHeard(std::int64_t queued, float speed) const;
    // How much of the last piece is heard by some time, in ms; less than 0 as long as others are heard before
    // it. That asks the output nothing.
    int HeardOfLast(std::int64_t now, float speed) const;
    // How long the output takes for a piece. Several channels bring one each for the same time.
    std::int64_t TimeOf(const PlayFrameEntry& piece);

private:
    bool stampsRun_ = false;
    unsigned channels_ = 0;  // bit for each one seen
};

}  // namespace qzplay
