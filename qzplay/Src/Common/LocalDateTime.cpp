/*
 * Converts dates by the functions of Quzon::Infra and settles what happens where they give nothing
 * or too much: an empty date one way, -1 or 0 the other.
 */
#include "qzplay/Src/Common/LocalDateTime.h"

#include <algorithm>
#include <utility>

#include "infra/Utils/PackedTime.h"

namespace qzplay {

void LocalDateTime::FromTime(std::int64_t seconds) {
    const SP_TIME time = Quzon::Infra::toTime(seconds).value_or(SP_TIME{});
    Set(time.year, time.month, time.day, time.hour, time.minute, time.second);
}

void LocalDateTime::Set(int newYear, int newMonth, int newDay, int newHour, int newMinute, int newSecond) {
    *this = {newYear, newMonth, newDay, newHour, newMinute, newSecond};
}

std::int32_t LocalDateTime::ToTime() const {
    constexpr int lastYear = 2037;  // the last whole one that 32 bits can hold
    // Only the year is limited first: 6 May 2040 counts as 6 May 2037. A huge month can still
    // carry the sum past 32 bits, so the range is checked afterwards.
    const std::int64_t seconds =
        Quzon::Infra::toSeconds({std::min(year, lastYear), month, day, hour, minute, second, 0});
    return std::in_range<std::int32_t>(seconds) ? static_cast<std::int32_t>(seconds) : -1;
}

std::int32_t MakeTime(int year, int month, int day, int hour, int minute, int second) {
    return std::max(LocalDateTime{year, month, day, hour, minute, second}.ToTime(), 0);
}

void TimeToDateTimeMs(SP_TIME* time, std::int64_t seconds) {
    *time = Quzon::Infra::toTime(seconds).value_or(SP_TIME{});
}

// The date on the recorder's clock is the link: the seconds become its fields, and these are
// counted anew by the system. What would be negative becomes 0, no date.
std::uint32_t ToCallersSeconds(std::uint32_t seconds) {
    const auto time = seconds != 0 ? Quzon::Infra::toTime(seconds) : std::nullopt;
    return time ? static_cast<std::uint32_t>(std::max<std::int64_t>(Quzon::Infra::toSystemSeconds(*time), 0))
                : 0;
}

std::uint32_t FromCallersSeconds(std::uint32_t seconds) {
    const auto time = seconds != 0 ? Quzon::Infra::fromSystemSeconds(seconds) : std::nullopt;
    return time ? static_cast<std::uint32_t>(std::max<std::int64_t>(Quzon::Infra::toSeconds(*time), 0)) : 0;
}

}  // namespace qzplay
