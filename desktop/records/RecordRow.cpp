#include "desktop/records/RecordRow.h"

#include <algorithm>
#include <cwchar>
#include <map>
#include <set>
#include <utility>

#include "desktop/records/CameraPlan.h"
#include "desktop/records/CameraRecords.h"
#include "desktop/records/ClockChanges.h"

using KW_SOFT_BASE::CKWDateTime;

std::wstring RecordRow::GetPath() const {
    if (!location) return {};
    if (!IsOnRecorderDisk()) return *location;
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
    return !record.isStartKnown && !record.IsOnRecorderDisk() && (start == today || start == today - kDay);
}

std::wstring NameMoment(const RecordRow& record, std::uint32_t start, std::uint32_t time) {
    if (!IsUndated(record, start)) return CKWDateTime::FromTime(time).ToDigits();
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

// Of both hours that had this time, where the clock was set back.
std::vector<int> GetRecordsAtTime(std::span<const RecordRow> rows, const CKWDateTime& time) {
    constexpr std::size_t kMostWindows = 16;
    const std::vector<int> originals = FindOriginals(rows);
    std::map<std::tuple<std::wstring_view, int, StreamKind>, std::vector<TimedRecord>> cameras;
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].isStartKnown && originals[i] == static_cast<int>(i))
            cameras[rows[i].GetCamera()].push_back(GetTimes(rows[i], i));
    const std::vector<std::uint32_t> moments = RecorderClock(rows).Find(time.ToTime());
    std::set<int> found;
    for (auto& [camera, records] : cameras) {
        const CameraPlan plan(std::move(records));
        for (const std::uint32_t real : moments)
            for (const std::size_t row : plan.GetAll(real)) found.insert(static_cast<int>(row));
    }
    std::vector<int> places(found.begin(), found.end());
    places.resize(std::min(places.size(), kMostWindows));
    return places;
}
