#pragma once

#include <cstdint>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// Local date and time, converted to and from the 32-bit seconds since 1970 that indexes and files hold.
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

}  // namespace qzplay
