#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "infra/Records/BurstTime.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streampackage/Src/tool/StampLag.h"

namespace Quzon::StreamPackage {

// When a picture is decoded and when it is shown, in µs after the first one was shown. It is never shown
// before it is decoded. Where pictures are shown in another order than they come, the first ones are decoded
// before 0.
struct PictureTimes {
    std::int64_t decoding = 0;
    std::int64_t display = 0;
};

// Lets pictures that were counted by their rate follow their own time stamps where these keep another pace:
// cameras need longer for each picture in the dark. Smaller differences are the stamps' coarseness.
class CPaceFollower {
public:
    struct Result {
        PictureTimes times;
        std::int64_t stamped = 0;  // what the time stamp stands for, in the same count
    };
    // Of each picture in turn. `interval`: µs to the next one, by the rate. `ahead`: so many are decoded
    // before the first one is shown.
    Result Follow(const SGFrameInfo& frame, const PictureTimes& counted, std::int64_t interval,
                  std::int64_t ahead);

private:
    // The decoder gets pictures in their order, each in time.
    std::int64_t DecodingOf(std::int64_t counted, std::int64_t display, std::int64_t ahead);

    std::optional<SP_FRAME_INFO> last_;  // without its bytes
    PictureTimes first_, lastCounted_;   // as they were counted
    CBurstTime bursts_;
    double shown_ = 0;           // µs from the first one to the last, by their own times
    std::int64_t followed_ = 0;  // µs that were added to the count
    CStampDrift drift_;
    int pictures_ = 0;
    bool isReordered_ = false;           // pictures come in another order than they are shown …
    bool hasDisplayStamps_ = false;      // … and their time stamps tell when that is
    std::vector<std::int64_t> waiting_;  // times at which pictures are shown, a heap with the earliest on top
    std::int64_t lastDecoding_ = INT64_MIN;
};

}  // namespace Quzon::StreamPackage
