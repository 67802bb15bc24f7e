#pragma once

#include <algorithm>
#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// Whether a frame is worth decoding or recording, and how many frames went missing before it. Frame numbers
// come from outside: they may jump and start anew. One thread at a time uses the object.
class CCheckFrame {
public:
    // -1 for a frame without payload, else 0. There is one kind of check, 1.
    static int CheckFrame(const SP_FRAME_INFO* frame, int /*kind*/ = 1) {
        return frame && frame->payload && frame->payloadLength > 0 ? 0 : -1;
    }

    void SetDecodedFrame(int number) { decoded_ = number; }
    void SetShownFrame(int number) { shown_ = number; }
    void Reset() { decoded_ = shown_ = kNone; }

    // How many frames further on this one is than the last decoded one, at least 1.
    int GetFrameGap(int number) const { return distance(decoded_, number, INT32_MAX); }
    // How many frame intervals this picture stays on the screen: those of the pictures missing before it are
    // its own, up to 25.
    int GetIntervalFactor(int number) const { return distance(shown_, number, 25); }

private:
    static constexpr int kNone = -1;

    static int distance(int from, int to, std::int64_t most) {
        if (from == kNone) return 1;
        return static_cast<int>(std::clamp<std::int64_t>(std::int64_t{to} - from, 1, most));
    }

    int decoded_ = kNone;
    int shown_ = kNone;
};

}  // namespace qzplay
