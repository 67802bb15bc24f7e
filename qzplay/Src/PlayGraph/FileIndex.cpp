#include "qzplay/Src/PlayGraph/FileIndex.h"

#include <algorithm>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace qzplay {
namespace {

VEXO_TIME publicTime(std::uint32_t seconds) {
    LocalDateTime time;
    time.FromTime(seconds);
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, 0};
}

}  // namespace

int CFileIndex::GetFileTime() const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    const int whole = fileSource_.GetFileTimeMs();
    return whole > 0 || fileSource_.IsIndexReady() ? roundedSeconds(whole) : 0;
}

int CFileIndex::GetFileTotalFrames() const {
    return state_.isFile() ? std::max(fileSource_.GetTotalFrames(), 0) : failWith(VEXO_ERROR_NO_FILE);
}

template <typename Find>
int CFileIndex::FindKeyFrame(VEXO_FRAME_POSITION* position, Find find) const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!fileSource_.IsIndexReady()) return failWith(VEXO_ERROR_NO_INDEX);
    if (!position) return failWith(VEXO_ERROR_ARGUMENT);
    FrameNode node;
    if (!find(node)) return failWith(VEXO_ERROR_FAILED);
    *position = {node.position, node.length, node.number, node.time, node.absoluteTime, 0};
    return 1;
}

template <typename Find>
int CFileIndex::FindKeyFrameAt(VEXO_TIME* time, VEXO_FRAME_POSITION* position, Find find) const {
    if (!time) return failWith(VEXO_ERROR_ARGUMENT);
    return FindKeyFrame(position, [&](FrameNode& node) {
        const LocalDateTime wanted{time->year, time->month,  time->day,
                                   time->hour, time->minute, time->second};
        if (!(fileSource_.*find)(static_cast<std::uint32_t>(wanted.ToTime()), &node)) return false;
        *time = publicTime(node.absoluteTime);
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

int CFileIndex::GetIRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetKeyFrameList(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CFileIndex::StartFileFrameDetect() {
    return state_.isFile() ? fileSource_.StartFrameDetect() : failWith(VEXO_ERROR_NO_FILE);
}

}  // namespace qzplay
