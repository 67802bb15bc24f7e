#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// How fast play could be with all pictures, by what it takes to read and decode them. What the speed is, and
// who holds play back, says nothing about that: while pictures wait for room, no time passes here.
class CPossibleSpeed {
public:
    // Any thread may ask. 0 while nobody knows.
    float Get() const { return speed_; }
    void Forget() { speed_ = 0; }

    // The source's thread tells of each frame that it has decoded. Times are µs: now, and all that it has
    // waited so far.
    void OnDecoded(const SP_FRAME_INFO& frame, std::int64_t now, std::int64_t waited);
    // Those that come next are no neighbours: play gets elsewhere, or leaves out some.
    void Break() { last_.reset(); }
    // The same; what was measured until here counts, however short it was.
    void End();

private:
    std::atomic<float> speed_ = 0;
    std::optional<SP_FRAME_INFO> last_;
    double played_ = 0;  // ms that the frames are shown at speed 1
    std::int64_t began_ = 0, worked_ = 0, waited_ = 0;
};

}  // namespace qzplay
