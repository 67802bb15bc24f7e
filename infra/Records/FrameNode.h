#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"

// One frame on its way from a source through the play engine: its place in the file and the record that the
// demultiplexer filled. A pushed frame has no place in a file.
struct FrameNode {
    std::int64_t position = -1;
    int headerLength = 0;
    int length = 0;                  // in the file
    std::uint32_t absoluteTime = 0;  // seconds since 1970 on the recorder's clock; 0 unknown
    int number = -1;                 // counted through the whole file
    int time = -1;                   // ms after the file's first frame
    int entry = -1;                  // its number in the index of the demux library, which reads it back
    bool isBehindHole = false;       // pictures before it couldn't be had: it may build on them
    int soughtAfter = 0;             // ms: so much later is the moment for which it was sought
    bool hasPassed = false;          // play was sent to a moment behind it that has sound alone
    bool isOnScreen = false;         // play goes on from it: it has its time and its sound again
    SP_FRAME_INFO frame;
};
