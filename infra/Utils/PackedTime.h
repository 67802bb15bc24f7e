#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/FrameRecord.h"

// Dates and times as frames and disks carry them: always local, without a zone. Fields from outside are
// taken as they stand; a month of 0 or an hour of 31 is the reader's to judge.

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

SP_TIME localNow();

// "2024-03-15 09:07:05", or with a 'T' in between. Nothing for what is no date and time.
std::optional<SP_TIME> readTime(const std::string& text);

// To and from seconds since 1970. Nothing when the year is beyond an int. Whether daylight saving holds on
// that day is the system's to know; an hour that comes twice when it ends counts as standard time.
std::optional<SP_TIME> toLocalTime(std::int64_t seconds);
std::int64_t toSeconds(const SP_TIME& local);

}  // namespace Quzon::Infra
