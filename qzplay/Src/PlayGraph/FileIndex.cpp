/*
 * Answers a caller's questions about length, dates, frame count and key frames of an open file
 * from the file source. Each method first makes sure that the port plays a file and otherwise ends
 * with VEXO_ERROR_NO_FILE. The four searches for key frames share FindKeyFrame, which also demands
 * a finished index and writes the result only on success.
 */
#include "qzplay/Src/PlayGraph/FileIndex.h"

#include <algorithm>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace qzplay {

VEXO_FRAME_POSITION CallersPosition(const FrameNode& frame, bool isLast) {
    return {frame.position, frame.length, frame.number, frame.time, ToCallersSeconds(frame.absoluteTime),
            isLast};
}

int CFileIndex::GetFileTime() const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    const int whole = fileSource_.GetFileTimeMs();
    // A length that isn't above 0 is passed on only once the index is ready. Before that the
    // answer is 0, without an error.
    return whole > 0 || fileSource_.IsIndexReady() ? roundedSeconds(whole) : 0;
}

int CFileIndex::GetFrameDate(int number, VEXO_TIME* time) const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    // -1 is let through to the file source, while anything below it is an argument error.
    if (!time || number < -1) return failWith(VEXO_ERROR_ARGUMENT);
    const std::uint32_t seconds = fileSource_.GetFrameDate(number);
    // 0 seconds stand for a frame without a date, so time stays untouched.
    if (seconds == 0) return failWith(VEXO_ERROR_POSITION);
    *time = TimeAt<VEXO_TIME>(seconds);
    return 1;
}

int CFileIndex::GetFileTotalFrames() const {
    // A negative count from the file source becomes 0, so it can't be taken for a real number of
    // frames.
    return state_.isFile() ? std::max(fileSource_.GetTotalFrames(), 0) : failWith(VEXO_ERROR_NO_FILE);
}

// The pointer is tested before find runs, so a search that changes something through its captures
// doesn't start without a place for its result.
template <typename Find>
int CFileIndex::FindKeyFrame(VEXO_FRAME_POSITION* position, Find find) const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!fileSource_.IsIndexReady()) return failWith(VEXO_ERROR_NO_INDEX);
    if (!position) return failWith(VEXO_ERROR_ARGUMENT);
    FrameNode node;
    if (!find(node)) return failWith(VEXO_ERROR_FAILED);
    *position = CallersPosition(node, false);
    return 1;
}

// time is input and output: the moment to search for, then the moment of the key frame found. If
// the search fails it keeps its value.
template <typename Find>
int CFileIndex::FindKeyFrameAt(VEXO_TIME* time, VEXO_FRAME_POSITION* position, Find find) const {
    if (!time) return failWith(VEXO_ERROR_ARGUMENT);
    return FindKeyFrame(position, [&](FrameNode& node) {
        // find is a pointer to a method of the file source, which lets both searches by time share
        // this code.
        if (!(fileSource_.*find)(SecondsOf(*time), &node)) return false;
        *time = TimeAt<VEXO_TIME>(node.absoluteTime);
        return true;
    });
}

int CFileIndex::GetKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrame(position,
                        [&](FrameNode& node) { return fileSource_.GetKeyFramePos(value, kind, &node); });
}

int CFileIndex::GetNextKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrame(position,
                        [&](FrameNode& node) { return fileSource_.GetNextKeyFramePos(value, kind, &node); });
}

int CFileIndex::GetKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrameAt(time, position, &CFileStreamSource::GetKeyFramePosByAbsTime);
}

int CFileIndex::GetNextKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrameAt(time, position, &CFileStreamSource::GetNextKeyFramePosByAbsTime);
}

int CFileIndex::GetRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetIndexData(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CFileIndex::GetShortRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetShortIndexData(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CFileIndex::GetIRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetKeyFrameList(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CFileIndex::StartFileFrameDetect() {
    return state_.isFile() ? fileSource_.StartFrameDetect() : failWith(VEXO_ERROR_NO_FILE);
}

}  // namespace qzplay
