#include "desktop/records/RecordRow.h"

#include <algorithm>
#include <cwchar>

using KW_SOFT_BASE::CKWDateTime;

std::wstring RecordRow::GetPath() const {
    if (!location) return {};
    if (!IsOnRecorderDisk()) return *location;
    const CKWDateTime begun = GetNotedStart(), ended = GetNotedEnd();
    wchar_t name[160];
    std::swprintf(name, std::size(name), L"/%4d-%02d-%02d/%03d/%02d.%02d.%02d-%02d.%02d.%02d/%d/%u/%u.zav",
                  begun.year, begun.month, begun.day, channel, begun.hour, begun.minute, begun.second,
                  ended.hour, ended.minute, ended.second, diskType, static_cast<std::uint32_t>(kibibytes),
                  firstCluster);
    return *location + name;
}

std::wstring DescribeChannel(int channel) { return channel > 0 ? std::to_wstring(channel) : std::wstring(); }

std::wstring DescribeTime(const CKWDateTime& time) {
    if (time == CKWDateTime{}) return {};
    wchar_t text[64];
    std::swprintf(text, std::size(text), L"%4d-%02d-%02d %02d:%02d:%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return text;
}

std::vector<int> GetRecordsAtTime(std::span<const RecordRow> rows, const CKWDateTime& time) {
    constexpr std::size_t kMostWindows = 16;
    constexpr std::uint32_t kOverlap = 2;  // seconds that both files of a change may hold
    std::vector<int> places;
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].isStartKnown && rows[i].start <= time && time <= rows[i].end)
            places.push_back(static_cast<int>(i));
    const auto isFollowed = [&](int place) {
        const RecordRow& ending = rows[static_cast<std::size_t>(place)];
        return std::ranges::any_of(places, [&](int other) {
            const RecordRow& row = rows[static_cast<std::size_t>(other)];
            return row.IsOfCamera(ending) && row.start > ending.start &&
                   ending.end.ToTime() <= row.start.ToTime() + kOverlap;
        });
    };
    std::vector<int> found;
    for (auto place = places.begin(); place != places.end() && found.size() < kMostWindows; ++place)
        if (!isFollowed(*place)) found.push_back(*place);
    return found;
}
