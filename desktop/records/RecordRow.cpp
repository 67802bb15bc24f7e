/*
 * Turns a row into the path by which its record is played, and into the texts that stand for its
 * moments and its channel. The name of an undated file is cut out of that same path.
 */
#include "desktop/records/RecordRow.h"

#include <cwchar>
#include <iterator>

using KW_SOFT_BASE::CKWDateTime;

std::wstring RecordRow::GetPath() const {
    if (!location) return {};
    if (!IsOnRecorderDisk()) return *location;
    // Without a noted end the start stands in for it, so the name says 09.00.00-09.00.00.
    const CKWDateTime begun = GetNotedStart(), ended = isEndKnown ? end : begun;
    wchar_t name[160];
    std::swprintf(name, std::size(name), L"/%4d-%02d-%02d/%03d/%02d.%02d.%02d-%02d.%02d.%02d/%d/%u/%u.zav",
                  begun.year, begun.month, begun.day, channel, begun.hour, begun.minute, begun.second,
                  ended.hour, ended.minute, ended.second, diskType, static_cast<std::uint32_t>(kibibytes),
                  firstCluster);
    return *location + name;
}

bool IsUndated(const RecordRow& record, std::uint32_t start) {
    constexpr std::uint32_t kDay = 86'400;
    const std::uint32_t today = KW_SOFT_BASE::GetTodayStartTime();
    // The day before counts too, so a start taken from today's date still matches once midnight
    // has passed.
    return !record.isStartKnown && !record.IsOnRecorderDisk() && (start == today || start == today - kDay);
}

std::wstring NameMoment(const RecordRow& record, std::uint32_t start, std::uint32_t time) {
    if (!IsUndated(record, start)) return CKWDateTime::FromTime(time).ToDigits();
    // Without a slash rfind gives npos, and npos + 1 is 0: the whole path is the name then.
    const std::wstring path = record.GetPath(), name = path.substr(path.rfind(L'/') + 1);
    return name.substr(0, name.rfind(L'.'));
}

std::wstring DescribeChannel(int channel) { return channel > 0 ? std::to_wstring(channel) : std::wstring(); }

std::wstring DescribeTime(const CKWDateTime& time) {
    if (time == CKWDateTime{}) return {};
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%4d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return text;
}
