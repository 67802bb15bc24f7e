#pragma once

#include "infra/Records/Picture.h"

namespace qzplay {

// What can happen to pictures between the play queue and the windows, in this order.
namespace AlgorithmType {
enum : int { DeHaze, EdgeEnhance, IVSE, Stable, Fisheye, Split, Mosaic, Count };
}

// One of them. It exists as long as it is switched on, in a CVideoAlgorithmProc that lets one thread in at a
// time. Each class names its place there: static constexpr int kType = AlgorithmType::….
class IVideoAlgorithm {
public:
    virtual ~IVideoAlgorithm() = default;
    // Writes into the target, which has memory of its own and is laid out like the source. Where there is
    // nothing to change, `target = source` hands the source on. `frame` is the picture's number in its
    // record. Below 0: failed, the source goes on.
    virtual int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) = 0;
};

}  // namespace qzplay
