#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "infra/Records/FrameRecord.h"
#include "qzplay/Src/MediaTool/StampLag.h"

namespace qzplay {

// Recorders stamp frames when they come. Over a weak network these stall and then come all at once, and some
// recorders count whole seconds. This tells when frames were made, which is what a file has to show: each
// follows the one before at its pace. Where more time passes than a burst makes up for, there is a hole:
// frames are missing, or the recording paused.
//
// Only what comes behind a stall tells which of the two it was. Frames wait for that, and so do those behind
// them; at the beginning all wait for a second. Whoever asks keeps their bytes.
class CSteadyStamps {
public:
    // Whether sound may come before the first picture: most files begin with that.
    explicit CSteadyStamps(bool mayBeginWithSound) : mayBeginWithSound_(mayBeginWithSound) {}
    CSteadyStamps(const CSteadyStamps&) = delete;
    CSteadyStamps& operator=(const CSteadyStamps&) = delete;

    // Each frame of pictures and sound in the order in which it comes, stamped by one clock: see
    // CJoinedStamps. `duration`: ms, as far as the frame tells.
    void Add(const SP_FRAME_INFO& frame, double duration);

    // The next frame whose time is known. Those of a type keep their order. Time stamps begin with that of
    // the first one and go on in 32 bits.
    struct Steady {
        int type = 0;  // FrameType
        std::uint32_t timeStamp = 0;
    };
    std::optional<Steady> Next();

    // All that were added so far wait no longer.
    void Judge();

private:
    struct Waiting {
        double time;  // by its stamp, in ms
        double duration;
        double flow;
    };
    struct Track {
        std::uint32_t firstStamp = 0;
        std::optional<double> time;  // of the last frame
        std::deque<double> steps;    // between the last stamps
        std::deque<Waiting> waiting;
        double counted = 0;           // when the first of them is due by those before it
        std::optional<double> level;  // so much later frames come that nothing keeps
        double jitter = 0;            // on average above that
        double latest = 0;            // time of those that don't wait any more
        CStampLag early;
        std::deque<double> made;  // when those were made that Next will tell
    };

    double PaceOf(double told);
    void Settle(Track& track);
    bool FindLevel(Track& track, double lowest) const;

    const bool mayBeginWithSound_;
    Track pictures_, sound_;
    double slower_ = 1;  // so many times as long as told pictures last, where none were missing
    std::optional<std::uint32_t> firstStamp_;  // from which all times count
    double time_ = 0;                          // of the last frame
    double flow_ = 0;                          // ms in which frames came
    std::uint32_t startStamp_ = 0;
    int grain_ = 0;  // ms: all stamps are multiples of it, but for the first
    bool isJudged_ = false;
    std::optional<double> start_;  // when the first frame was made
};

}  // namespace qzplay
