#include "desktop/vexomodule/ClockSpan.h"

#include <algorithm>

#include "desktop/vexomodule/LibraryTime.h"

namespace VEXO_MODULE {

ClockSpan FindClockSpan(int port, ClockSpan ends) {
    // The latest key frame up to a time; that becomes its own. False when all are later.
    const auto findKey = [port](std::uint32_t& time, VEXO_FRAME_POSITION& key) {
        VEXO_TIME date = LibraryTime(time);
        const bool isThere = VEXO_GetKeyFramePosByAbsTime(port, &date, &key) != 0;
        if (isThere) time = FromLibraryTime(date);
        return isThere;
    };
    if (ends.start == 0 || ends.end == 0) return ends;  // no dates
    ClockSpan span = ends;
    // Where the last picture is earlier than the first one, the end that is told is only reckoned.
    if (VEXO_TIME last{}; VEXO_GetFrameDate(port, VEXO_GetFileTotalFrames(port) - 1, &last))
        if (const std::uint32_t end = FromLibraryTime(last); end < ends.start) span.end = end;
    VEXO_FRAME_POSITION key{}, next{};
    for (std::uint32_t before = 0, time = 0; before + 1 < span.start;) {
        time = time == 0 ? span.start - 1 : before + (span.start - before) / 2;
        if (std::uint32_t found = time; findKey(found, key))
            span.start = found;
        else
            before = time;
    }
    constexpr std::uint32_t kLastYear = 4'000'000'000;
    std::uint32_t latest = kLastYear;
    if (!findKey(latest, key)) return span;
    VEXO_TIME date = LibraryTime(latest);
    VEXO_GetNextKeyFramePosByAbsTime(port, &date, &next);
    // The last picture before the clock was set back.
    if (next.number > key.number && VEXO_GetFrameDate(port, next.number - 1, &date))
        latest = std::max(latest, FromLibraryTime(date));
    span.end = std::max(span.end, latest);
    return span;
}

}  // namespace VEXO_MODULE
