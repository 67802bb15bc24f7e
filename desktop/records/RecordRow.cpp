#include "desktop/records/RecordRow.h"

#include <algorithm>
#include <cwchar>
#include <numeric>

using KW_SOFT_BASE::CKWDateTime;

std::wstring RecordRow::GetPath() const {
    if (!location) return {};
    if (diskType < 0) return *location;
    wchar_t name[160];
    std::swprintf(name, std::size(name), L"/%4d-%02d-%02d/%03d/%02d.%02d.%02d-%02d.%02d.%02d/%d/%u/%u.zav",
                  start.year, start.month, start.day, channel, start.hour, start.minute, start.second,
                  end.hour, end.minute, end.second, diskType, static_cast<std::uint32_t>(kibibytes),
                  firstCluster);
    return *location + name;
}

std::vector<int> GetGroupRows(std::span<const RecordRow> rows, int group) {
    const auto found = std::ranges::equal_range(rows, group, {}, &RecordRow::group);
    std::vector<int> places(found.size());
    std::iota(places.begin(), places.end(), static_cast<int>(found.begin() - rows.begin()));
    return places;
}

std::vector<int> GetRecordsAtTime(std::span<const RecordRow> rows, const CKWDateTime& time) {
    constexpr std::size_t kMostWindows = 16;
    std::vector<int> places;
    for (std::size_t i = 0; i < rows.size() && places.size() < kMostWindows; ++i) {
        if (rows[i].start <= time && time <= rows[i].end) places.push_back(static_cast<int>(i));
    }
    return places;
}
