/*
 * Converts between calendar fields and system seconds by the time zone rules of the C library, and
 * reads dates from text. localNow gets its fields from fromSystemSeconds and adds the milliseconds
 * itself, since whole seconds carry none.
 */
#include "infra/Utils/PackedTime.h"

#include <chrono>
#include <cstdio>
#include <ctime>

namespace Quzon::Infra {

std::optional<SP_TIME> fromSystemSeconds(std::int64_t seconds) {
    const std::time_t value = seconds;
    std::tm fields{};
    if (!::localtime_r(&value, &fields)) return std::nullopt;
    return SP_TIME{fields.tm_year + 1900,
                   fields.tm_mon + 1,
                   fields.tm_mday,
                   fields.tm_hour,
                   fields.tm_min,
                   fields.tm_sec,
                   0};
}

std::int64_t toSystemSeconds(const SP_TIME& local) {
    std::tm fields{};
    fields.tm_year = local.year - 1900;
    fields.tm_mon = local.month - 1;
    fields.tm_mday = local.day;
    fields.tm_hour = local.hour;
    fields.tm_min = local.minute;
    fields.tm_sec = local.second;
    // mktime rewrites the fields it is given, so the second question needs its own copy, whose
    // tm_isdst of 0 means standard time.
    std::tm standard = fields;
    fields.tm_isdst = -1;
    const std::int64_t seconds = std::mktime(&fields);
    if (fields.tm_isdst <= 0) return seconds;
    // An hour that comes twice is taken for its second pass. Left to itself, the C library decides by what it
    // was asked before.
    const std::int64_t second = std::mktime(&standard);
    // When clocks go back from 3:00 to 2:00, 2:30 also exists in standard time and the later
    // second is returned. A date in the middle of summer comes back with tm_isdst above 0 and
    // keeps the first answer.
    return standard.tm_isdst == 0 ? second : seconds;
}

std::optional<SP_TIME> readTime(const std::string& text) {
    SP_TIME time;
    char between = 0;
    int length = 0;
    const int fields = std::sscanf(text.c_str(), "%4d-%2d-%2d%c%2d:%2d:%2d%n", &time.year, &time.month,
                                   &time.day, &between, &time.hour, &time.minute, &time.second, &length);
    const std::chrono::year_month_day date{std::chrono::year(time.year),
                                           std::chrono::month(static_cast<unsigned>(time.month)),
                                           std::chrono::day(static_cast<unsigned>(time.day))};
    // The lower bound matters because %2d also accepts a sign, as in "-5".
    const auto isBelow = [](int value, int end) { return value >= 0 && value < end; };
    // %n isn't counted among the seven fields; its length exposes text left over behind the
    // seconds.
    if (fields != 7 || static_cast<std::size_t>(length) != text.size() ||
        (between != ' ' && between != 'T') || !date.ok() || !isBelow(time.hour, 24) ||
        !isBelow(time.minute, 60) || !isBelow(time.second, 60))
        return std::nullopt;
    return time;
}

SP_TIME localNow() {
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME, &now);
    SP_TIME time = fromSystemSeconds(now.tv_sec).value_or(SP_TIME{});
    time.millisecond = static_cast<int>(now.tv_nsec / 1'000'000);
    return time;
}

}  // namespace Quzon::Infra
