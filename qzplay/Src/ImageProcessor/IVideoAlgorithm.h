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
    // Makes the size of its source that of the picture it will write. Most leave it.
    virtual void ChangeSize(int& /*width*/, int& /*height*/) {}
    // Writes into the target, which has memory of its own and is laid out without gaps. Where there is
    // nothing to change, `target = source` hands the source on. `frame` is the picture's number in its
    // record. Below 0: failed, the source goes on.
    virtual int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int frame) = 0;
};

}  // namespace qzplay
