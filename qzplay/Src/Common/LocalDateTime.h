#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// What the clock of a recorder showed, converted to and from the 32-bit seconds since 1970 by which the
// library compares dates. They are counted on that clock, in no time zone.
struct LocalDateTime {
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;

    void FromTime(std::int64_t seconds);
    void Set(int newYear, int newMonth, int newDay, int newHour, int newMinute, int newSecond);
    // Years after 2037 count as 2037. -1 for what 32 bits can't hold.
    std::int32_t ToTime() const;
};

// 0 for dates before 1970 and those that can't be held. The 30th of February is the 1st or 2nd of March.
std::int32_t MakeTime(int year, int month, int day, int hour, int minute, int second);

void TimeToDateTimeMs(SP_TIME* time, std::int64_t seconds);

// The same for the records of the demultiplexers and of callers, SP_TIME and VEXO_TIME.
template <typename Time>
std::uint32_t SecondsOf(const Time& time) {
    return static_cast<std::uint32_t>(
        MakeTime(time.year, time.month, time.day, time.hour, time.minute, time.second));
}
template <typename Time>
Time TimeAt(std::uint32_t seconds) {
    LocalDateTime time;
    time.FromTime(seconds);
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, 0};
}

// Callers get and give other seconds, those that `localtime` turns into the date. 0 stays 0: no date. Only
// here does a time zone matter, and for an hour a year two dates have the same number: callers are better
// told dates by their fields.
std::uint32_t ToCallersSeconds(std::uint32_t seconds);
std::uint32_t FromCallersSeconds(std::uint32_t seconds);

}  // namespace qzplay
