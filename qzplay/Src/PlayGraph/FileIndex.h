#pragma once

#include <cstdint>

#include "qzplay/Src/PlayGraph/PlayState.h"
#include "qzplay/include/vexo.h"

struct FrameNode;

namespace qzplay {

class CFileStreamSource;

// Where a frame stands, as callers learn it.
VEXO_FRAME_POSITION CallersPosition(const FrameNode& frame, bool isLast);

// What callers get of the index of a file: how long it is, where its key frames are, and the index itself, to
// be kept and given back. Results are those of the exported functions.
class CFileIndex {
public:
    CFileIndex(const PlayState& state, CFileStreamSource& fileSource)
        : state_(state), fileSource_(fileSource) {}

    int GetFileTime() const;                              // s
    int GetFrameDate(int number, VEXO_TIME* time) const;  // -1: the last one
    int GetFileTotalFrames() const;

    int GetKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const;
    int GetNextKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const;
    // `time` becomes that of the key frame.
    int GetKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const;
    int GetNextKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const;

    int GetRefValue(void* data, int* length) const;
    int GetShortRefValue(void* data, int* length) const;
    int GetIRefValue(void* data, int* length) const;

    int StartFileFrameDetect();

private:
    template <typename Find>
    int FindKeyFrame(VEXO_FRAME_POSITION* position, Find find) const;
    template <typename Find>
    int FindKeyFrameAt(VEXO_TIME* time, VEXO_FRAME_POSITION* position, Find find) const;

    const PlayState& state_;
    CFileStreamSource& fileSource_;
};

}  // namespace qzplay
