/*
 * Answers questions about play from what other parts of the port hold, and changes none of it.
 * QueryInfo and GetTimeInfo first take one copy of the playing frame's record, so that the values
 * drawn from it belong to one frame although play goes on meanwhile. QueryInfo then picks a record
 * by type and leaves the room check and the copying to answer().
 */
#include "qzplay/Src/PlayGraph/PlayInfo.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"

namespace qzplay {
namespace {

// Copies a record out if there is room for it.
template <typename Record>
int answer(const Record& record, void* buffer, int size, int* returned) {
    // The cast keeps the comparison signed, so a negative size is refused rather than taken for a
    // huge one. More room than needed is fine: a stamp, an int of 4 bytes, is refused at size 3
    // and fills the first 4 bytes at size 16.
    if (!buffer || size < static_cast<int>(sizeof record)) return failWith(VEXO_ERROR_ARGUMENT);
    std::memcpy(buffer, &record, sizeof record);
    if (returned) *returned = static_cast<int>(sizeof record);
    return 1;
}

}  // namespace

int CPlayInfo::QueryInfo(int type, void* buffer, int size, int* returned) const {
    const FrameNode playing = playMethod_.GetPlayingFrameRecord();
    const SP_FRAME_INFO& frame = playing.frame;
    const SP_TIME& time = frame.time;
    const int stamp = static_cast<int>(frame.timeStamp);
    switch (type) {
        case VEXO_QUERY_TIME:
            return answer(std::array{time.year, time.month, time.day, time.hour, time.minute, time.second},
                          buffer, size, returned);
        case VEXO_QUERY_FRAME_RATE:
            return answer(frame.frameRate, buffer, size, returned);
        case VEXO_QUERY_FRAME:
            return answer(VEXO_FRAME_STATE{stamp, frame.number, frame.width, frame.height, frame.frameRate,
                                           frame.encodeType},
                          buffer, size, returned);
        case VEXO_QUERY_FRAME_NUMBER:
            return answer(frame.number, buffer, size, returned);
        case VEXO_QUERY_TIME_EX:
            return answer(VEXO_TIME_STATE{{time.year, time.month, time.day, time.hour, time.minute,
                                           time.second, time.millisecond},
                                          stamp,
                                          frame.number},
                          buffer, size, returned);
        case VEXO_QUERY_SECONDS:
            // answer() copies and reports the size of the type it is given, so the cast settles
            // what the caller gets: 4 bytes.
            return answer(static_cast<std::int32_t>(ToCallersSeconds(SecondsOf(time))), buffer, size,
                          returned);
        case VEXO_QUERY_PLAYED_FRAMES:
            return answer(position_.GetPlayedFrames(), buffer, size, returned);
        case VEXO_QUERY_TIME_STAMP:
            return answer(stamp, buffer, size, returned);
        default:
            return failWith(VEXO_ERROR_ARGUMENT);
    }
}

int CPlayInfo::GetRealFrameBitRate(double* bitRate) const {
    if (!bitRate) return failWith(VEXO_ERROR_ARGUMENT);
    *bitRate = playMethod_.GetBitRate();
    return 1;
}

int CPlayInfo::GetPictureSize(int* width, int* height) const {
    if (!width || !height) return failWith(VEXO_ERROR_ARGUMENT);
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return 0;
    *width = shown->picture().widths[0];
    *height = shown->picture().heights[0];
    return 1;
}

int CPlayInfo::GetTimeInfo(TimeInfo* info) const {
    const FrameNode playing = playMethod_.GetPlayingFrameRecord();
    const SP_TIME& time = playing.frame.time;
    *info = {};
    // An absolute time of 0 means there is none; the date in the frame then stands in.
    info->current = playing.absoluteTime != 0 ? playing.absoluteTime : SecondsOf(time);
    info->isPaused = state_.paused;
    info->isPlaying = playMethod_.IsStarted() != 0;
    info->isAtEnd = playMethod_.IsAtEnd() != 0;
    info->openMode = state_.openMode;
    // A stream, or a file whose times aren't known, has no range to compare with, so its current
    // time is accepted.
    if (!state_.isFile() || !fileSource_.GetShownTimes(&info->first, &info->last)) return 1;
    // Both ends belong to the file: with 100 to 200, a current time of 200 gives 1 and 201 gives
    // -1.
    return info->current >= info->first && info->current <= info->last ? 1 : -1;
}

}  // namespace qzplay
