/*
 * Converts between calendar fields and 32-bit seconds. Quzon::Infra does the arithmetic, behind
 * two helpers: one drops milliseconds, the other caps the year. ToTime and MakeTime both go
 * through that cap and differ in what becomes of times before 1970.
 */
#include "desktop/base/KWDateTime.h"

#include <algorithm>
#include <cwchar>
#include <iterator>

#include "infra/Utils/PackedTime.h"

namespace KW_SOFT_BASE {
namespace {

std::int64_t toSeconds(const CKWDateTime& time) {
    // With this cap 2040-05-01 gives the value of 2037-05-01. A year such as 3000 would not fit
    // into 32 bits.
    constexpr int lastYear = 2037;
    return Quzon::Infra::toSeconds(
        {std::min(time.year, lastYear), time.month, time.day, time.hour, time.minute, time.second, 0});
}

CKWDateTime withoutMilliseconds(const SP_TIME& time) {
    return {time.year, time.month, time.day, time.hour, time.minute, time.second};
}

}  // namespace

CKWDateTime CKWDateTime::FromTime(std::uint32_t time) {
    return withoutMilliseconds(Quzon::Infra::toTime(time).value_or(SP_TIME{}));
}

std::uint32_t CKWDateTime::ToTime() const {
    // The limit has to come before the cast: -1, the second before 1970, would otherwise turn into
    // 4294967295.
    return static_cast<std::uint32_t>(std::max<std::int64_t>(toSeconds(*this), 0));
}

std::uint32_t CKWDateTime::MakeTime(int year, int month, int day, int hour, int minute, int second) {
    if (year < 1900 || year > 3000 || month < 1 || month > 12) return 0;
    if (std::min({day, hour, minute, second}) < 0) return 0;
    return static_cast<std::uint32_t>(toSeconds({year, month, day, hour, minute, second}));
}

std::wstring CKWDateTime::ToDigits() const {
    wchar_t text[80];
    std::swprintf(text, std::size(text), L"%04d%02d%02d%02d%02d%02d", year, month, day, hour, minute, second);
    return text;
}

void GetLocalDateTime(CKWDateTime* dateTime) { *dateTime = withoutMilliseconds(Quzon::Infra::localNow()); }

std::uint32_t GetTodayStartTime() {
    CKWDateTime now;
    GetLocalDateTime(&now);
    // Hour, minute and second keep their default of 0, which makes it midnight.
    return CKWDateTime{now.year, now.month, now.day}.ToTime();
}

bool IsValidDate(int year, int month, int day) {
    return year >= 1970 && year <= 3000 && month >= 1 && month <= 12 && day >= 1 && day <= 31;
}

}  // namespace KW_SOFT_BASE
