#pragma once

#include <cstdint>

#include "qzplay/Src/Common/FrameIndex.h"

namespace qzplay {

// By what a place in a file is sought.
namespace SeekKind {
enum : int {
    Frame = 1,     // number of a picture, counted through the file
    Time = 2,      // ms after the first picture
    AbsTime = 3,   // seconds since 1970 on the recorder's clock
    Position = 4,  // bytes into the file
};
}

inline std::int64_t ValueOf(const FrameIndex& entry, int kind) {
    switch (kind) {
        case SeekKind::Frame:
            return entry.number;
        case SeekKind::Time:
            return entry.time;
        case SeekKind::AbsTime:
            return entry.absoluteTime;
        default:
            return entry.position;
    }
}

}  // namespace qzplay
