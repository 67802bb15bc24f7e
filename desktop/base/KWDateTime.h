#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace KW_SOFT_BASE {

// A date and time as a clock showed them, that of a recorder or of this computer, in no time zone. Time
// values are seconds since 1970 on that same clock, in 32 bits without a sign: mind differences. Every day
// has 86,400.
struct CKWDateTime {
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;

    static CKWDateTime FromTime(std::uint32_t time);
    // Searches on recorder disks end with 2037, so later years count as that one. 0 for times before 1970.
    std::uint32_t ToTime() const;
    // 0 for a year outside 1900 to 3000, a month that doesn't exist and numbers below 0. Day 0 is the last
    // one of the month before. Times before 1970 wrap around.
    static std::uint32_t MakeTime(int year, int month, int day, int hour, int minute, int second);
    // "20240315090000", as names of files have it.
    std::wstring ToDigits() const;

    auto operator<=>(const CKWDateTime&) const = default;
};

void GetLocalDateTime(CKWDateTime* dateTime);
// The time value of the last midnight.
std::uint32_t GetTodayStartTime();
// For what users type: the years from 1970 to 3000, and up to 31 days in any month.
bool IsValidDate(int year, int month, int day);

}  // namespace KW_SOFT_BASE
