#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// Which frames are left out when play is faster than decoding can be.
namespace DecodeMode {
enum : int {
    Everything = 0,
    KeyFramesWhenFast = 1,
    KeyFrames = 2,
    Adaptive = 3,  // the ends of groups, as many as it takes to keep up
    AdaptiveToo = 4,
};
}

// The source's thread asks about frames before it decodes them, presentation about pictures that it may
// leave out. Any thread may call.
class CFrameDropping {
public:
    struct Play {
        float speed = 1;
        double frameRate = 25;
        bool hasHardware = false;
        // What of the data to come is here already; a file has it all.
        bool isFile = true;
        std::int64_t sourceBytes = 0;
        std::int64_t mostSourceBytes = 0;
        std::int64_t now = 0;  // µs
    };

    int Mode() const;
    void SetMode(int mode);
    void Reset();

    // Whether the frame needs no decoding. `lastDecoded` is the number of the last one that got it.
    bool Skips(const SP_FRAME_INFO& frame, int lastDecoded, const Play& play);
    // Whether only key frames are decoded at the moment.
    bool KeyFramesOnly() const;
    // The mode or the speed was changed. True when that ends a time of key frames alone, as far as the next
    // frames are like the last one. The source may have asked about some of these already.
    bool EndsKeyFramesOnly(float speed);
    // For a decoded picture: 0 for no opinion, else `thrown` tells whether it may be left out.
    int ThrowDeepAdaption(const SP_FRAME_INFO& frame, std::int64_t now, int& thrown);

private:
    bool DecodesKeyFramesOnly(double rate) const;
    bool TooFastForAll(const SP_FRAME_INFO& frame, const Play& play) const;
    bool SkipsAllButKeys(const SP_FRAME_INFO& frame, int lastDecoded, const Play& play);
    bool ThrowFrameDetailAdaption(const SP_FRAME_INFO& frame, const Play& play);
    void Measure(std::int64_t now);
    void BeginGroup(const Play& play);
    bool SkipsSingle(const Play& play) const;
    void DropMore(const Play& play);
    void DropLess();
    bool SkipsInGroup(const SP_FRAME_INFO& frame, float speed);

    mutable std::mutex mutex_;  // guards all below
    int mode_ = DecodeMode::Everything;
    bool keyFramesOnly_ = false;
    bool wereKeyFramesOnly_ = false;  // and nobody has been told that this is over
    // Of the last frame.
    std::int64_t pixels_ = 0;
    double frameRate_ = 0;

    struct Adaption {
        float speed = 0;         // for which it was measured
        std::int64_t start = 0;  // of the measurement
        double stampTime = 0;    // µs of play delivered since then
        bool dropping = false;
        int budget = 0;  // frames at the end of each group
        int groupSize = 0;
        int count = 0;  // frames of the group so far
        std::array<int, 2> mustShow{-1, -1};
        std::int64_t lastShown = 0;
    } adaption_;
};

}  // namespace qzplay
