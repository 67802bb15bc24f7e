#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// How fast play could be with all pictures, by what it takes to read and decode them, and when all are
// decoded to find that out. What the speed is, and who holds play back, says nothing about that: while
// pictures wait for room, no time passes here.
class CPossibleSpeed {
public:
    // Any thread may ask. 0 while nobody knows.
    float Get() const { return speed_; }
    void Forget() { speed_ = 0; }

    // All else is for the source's thread, and times are µs. It tells where a group of pictures begins, and
    // whether key frames alone are shown: then groups are decoded whole now and then, as fast as all of them
    // would have to be. Enough key frames are queued meanwhile.
    void BeginGroup(bool keysAlone, std::int64_t now);
    // This group is one of those.
    bool IsTrying() const { return isTrying_; }
    // Each frame that it has decoded: now, and all that it has waited so far.
    void OnDecoded(const SP_FRAME_INFO& frame, std::int64_t now, std::int64_t waited);
    // Those that come next are no neighbours: play leaves out some.
    void Break() { last_.reset(); }
    // The same, for play gets elsewhere.
    void BeginJump();

private:
    // What was measured until here counts, however short it was.
    void End();

    std::atomic<float> speed_ = 0;
    bool isTrying_ = false;
    std::optional<SP_FRAME_INFO> last_;
    double played_ = 0;  // ms that the frames are shown at speed 1
    std::int64_t began_ = 0, worked_ = 0, waited_ = 0;
};

}  // namespace qzplay
