#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/FrameRecord.h"

// Dates and times as frames and disks carry them: what the clock of a recorder showed, in no time zone.
// Fields from outside are taken as they stand; a month of 0 or an hour of 31 is the reader's to judge.
//
// There are two ways to count seconds since 1970. toSeconds and toTime count on the recorder's own clock,
// where every day has 24 hours: the same everywhere, forth and back. Everything that tells or compares
// recorded dates does that. The functions with "system" in their names take the time zone of this computer
// into account. They are for what the operating system counts, and for seconds of the same kind in files and
// in interfaces.

namespace Quzon::Infra {

constexpr SP_TIME unpackTime(_QZTIME packed) {
    const auto bits = [packed](int from, int count) {
        return static_cast<int>(packed >> from & ((1u << count) - 1));
    };
    return {2000 + bits(26, 6), bits(22, 4), bits(17, 5), bits(12, 5), bits(6, 6), bits(0, 6), 0};
}

// Years wrap after 2063.
constexpr _QZTIME packTime(const SP_TIME& time) {
    const auto bits = [](int value, int from, int count) {
        return (static_cast<_QZTIME>(value) & ((1u << count) - 1)) << from;
    };
    return bits(time.year - 2000, 26, 6) | bits(time.month, 22, 4) | bits(time.day, 17, 5) |
           bits(time.hour, 12, 5) | bits(time.minute, 6, 6) | bits(time.second, 0, 6);
}

// "2024-03-15 09:07:05", or with a 'T' in between. Nothing for what is no date and time.
std::optional<SP_TIME> readTime(const std::string& text);

// ---- The recorder's clock ----

// Fields may lie beyond their ends: the 30th of February is the 1st or 2nd of March.
constexpr std::int64_t toSeconds(const SP_TIME& time) {
    constexpr auto quotient = [](std::int64_t value, std::int64_t by) {
        return value / by - (value % by < 0 ? 1 : 0);
    };
    // Years that begin with March have the leap day at their end.
    constexpr std::int64_t kMarch = 3, kDaysUntil1970 = 719'468;
    const std::int64_t months = std::int64_t{time.year} * 12 + time.month - kMarch;
    const std::int64_t year = quotient(months, 12), month = months - year * 12;
    const std::int64_t days = year * 365 + quotient(year, 4) - quotient(year, 100) + quotient(year, 400) +
                              (month * 153 + 2) / 5 + time.day - 1 - kDaysUntil1970;
    return ((days * 24 + time.hour) * 60 + time.minute) * 60 + time.second;
}

// Nothing beyond the years that a calendar of the standard library knows, which go from -32767 to 32767.
constexpr std::optional<SP_TIME> toTime(std::int64_t seconds) {
    using namespace std::chrono;
    constexpr int kLastYear = static_cast<int>(year::max());
    if (seconds < toSeconds({-kLastYear, 1, 1}) || seconds >= toSeconds({kLastYear + 1, 1, 1}))
        return std::nullopt;
    const sys_seconds time{std::chrono::seconds(seconds)};
    const sys_days midnight = floor<days>(time);
    const year_month_day date(midnight);
    const hh_mm_ss clock(time - midnight);
    return SP_TIME{static_cast<int>(date.year()),
                   static_cast<int>(static_cast<unsigned>(date.month())),
                   static_cast<int>(static_cast<unsigned>(date.day())),
                   static_cast<int>(clock.hours().count()),
                   static_cast<int>(clock.minutes().count()),
                   static_cast<int>(clock.seconds().count()),
                   0};
}

// ---- The clock and the time zone of this computer ----

SP_TIME localNow();

// What a clock showed here that many seconds after 1970 began in Greenwich, and back. Nothing when the year
// is beyond an int. In the nights in which summer time begins and ends, an hour is missing or comes twice: a
// date in the first is taken for an hour later, in the other for its second pass.
std::optional<SP_TIME> fromSystemSeconds(std::int64_t seconds);
std::int64_t toSystemSeconds(const SP_TIME& local);

}  // namespace Quzon::Infra
