#pragma once

#include <cstdint>

#include "infra/Records/FrameNode.h"

namespace qzplay {

// What the file source of a port tells about its file besides the frames. The calls come on several threads
// of the source, which hold no lock meanwhile. None of them may close the source.
class IKWFileSourceListener {
public:
    virtual ~IKWFileSourceListener() = default;

    // 1: frames can be found by number and time from now on. 0: there is no index, but what was found of the
    // file plays.
    virtual void OnIndexFinished(int result) = 0;
    // When the recording begins and ends, in seconds since 1970 on the recorder's clock. Without dates the
    // start is 0 and the end the length in seconds.
    virtual void OnFileTime(std::uint32_t start, std::uint32_t end) = 0;
    // One frame of the index with its bytes, after StartFrameDetect.
    virtual void OnFramePosition(const FrameNode& frame, bool isLast) = 0;
    // From 0 to 1.
    virtual void OnIndexProgress(float progress) = 0;
    // How much of the file or play range was delivered; 100 at its end, -1 for a place that can't be read.
    // Places that the index has found are told once, when the file has been played to its end.
    virtual void OnPercent(int percent) = 0;
};

}  // namespace qzplay
