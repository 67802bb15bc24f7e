#include "infra/Utils/PackedTime.h"

#include <ctime>

namespace Quzon::Infra {

std::optional<SP_TIME> toLocalTime(std::int64_t seconds) {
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

std::int64_t toSeconds(const SP_TIME& local) {
    std::tm fields{};
    fields.tm_year = local.year - 1900;
    fields.tm_mon = local.month - 1;
    fields.tm_mday = local.day;
    fields.tm_hour = local.hour;
    fields.tm_min = local.minute;
    fields.tm_sec = local.second;
    fields.tm_isdst = -1;
    return std::mktime(&fields);
}

SP_TIME localNow() {
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME, &now);
    SP_TIME time = toLocalTime(now.tv_sec).value_or(SP_TIME{});
    time.millisecond = static_cast<int>(now.tv_nsec / 1'000'000);
    return time;
}

}  // namespace Quzon::Infra
