/*
 * Works out from a path when a record should begin and end, and compares that with the times of
 * its pictures. A recorder's path is tried first, then the naming rule of the file. What can't be
 * found out is 0, and a record with no told end never counts as short.
 */
#include "desktop/vexomodule/ToldSpan.h"

#include <cstdio>

#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/NamingRuleParser.h"

namespace VEXO_MODULE {
namespace {

// How many seconds a record lacks of what is told of it. That may follow another clock than frames: then only
// its length counts.
std::int64_t SecondsMissing(const ClockSpan& told, const ClockSpan& pictures) {
    // Told 100 to 200 and shown 130 to 190, the start lies inside, and 200 - 130 - 60 = 10 seconds
    // are missing.
    const bool isSameClock = told.start <= pictures.start && pictures.start <= told.end;
    return std::int64_t{told.end} - (isSameClock ? pictures.start : told.start) -
           (std::int64_t{pictures.end} - pictures.start);
}

}  // namespace

ClockSpan ToldSpan(const std::string& path) {
    constexpr std::uint32_t kDay = 86'400;
    KW_SOFT_BASE::CKWDateTime start, end;
    const int fields = std::sscanf(path.c_str(), "/mnt/%*[^/]/%*[^/]/%4d-%2d-%2d/%*d/%2d.%2d.%2d-%2d.%2d.%2d",
                                   &start.year, &start.month, &start.day, &start.hour, &start.minute,
                                   &start.second, &end.hour, &end.minute, &end.second);
    if (fields >= 6 && start.ToTime() != 0) {
        end.year = start.year;
        end.month = start.month;
        end.day = start.day;
        ClockSpan span{start.ToTime(), fields == 9 ? end.ToTime() : 0};
        // The path gives a date for the start alone. From 23.50.00 to 00.10.00 the end comes out
        // 85,200 seconds early; one day more makes it 1,200 seconds long.
        if (span.end != 0 && span.end < span.start) span.end += kDay;
        return span;
    }
    const auto name = CNamingRuleParser().Parse(KW_SOFT_BASE::FromUtf8(path.substr(path.rfind('/') + 1)));
    return name ? ClockSpan{name->start.ToTime(), name->end.ToTime()} : ClockSpan();
}

bool IsShorterThanTold(const std::string& path, const ClockSpan& pictures) {
    constexpr std::int64_t kLastFrame = 2;  // seconds
    return pictures.end != 0 && SecondsMissing(ToldSpan(path), pictures) > kLastFrame;
}

}  // namespace VEXO_MODULE
