#include "desktop/records/DiskRecordList.h"

#include <QDebug>
#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <string_view>
#include <tuple>
#include <utility>

#include "desktop/base/KWFileFind.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/NamingRuleParser.h"
#include "infra/Records/DiskRecord.h"
#include "infra/Utils/PackedTime.h"

using namespace KW_SOFT_BASE;

namespace {

// The folders of the partitions that a search met: few, for any number of records.
class PartitionFolders {
public:
    // The record must outlive this object.
    std::shared_ptr<const std::wstring> of(const _FILE_INFO& record) {
        auto& folder = folders_[{record.devicePath, record.partitionName}];
        if (!folder) {
            const std::string path = std::string("/mnt/") + record.devicePath + "/" + record.partitionName;
            folder = std::make_shared<const std::wstring>(
                CKWStreamConvert(path.c_str(), CodePage::System).ToWString());
        }
        return folder;
    }

private:
    std::map<std::pair<std::string_view, std::string_view>, std::shared_ptr<const std::wstring>> folders_;
};

// All 0 for what no clock shows: recorders leave times out, and disks damage them.
CKWDateTime unpack(_QZTIME packed) {
    const SP_TIME time = Quzon::Infra::unpackTime(packed);
    const bool isDay = (std::chrono::year(time.year) / time.month / time.day).ok();
    if (!isDay || time.hour > 23 || time.minute > 59 || time.second > 59) return {};
    return {time.year, time.month, time.day, time.hour, time.minute, time.second};
}

// Of a time that isn't known, as little as possible is left out: the record may have begun ever so early, and
// have gone on ever so long.
void setTimes(RecordRow& row, const CKWDateTime& start, const CKWDateTime& end) {
    row.isStartKnown = start != CKWDateTime{};
    row.isEndKnown = end > start;
    row.end = row.isEndKnown ? end : CKWDateTime{2037, 12, 31, 23, 59, 59};
    row.start = row.isStartKnown ? start : row.isEndKnown ? end : CKWDateTime{1970, 1, 1};
}

// Recorders count the first types from 0.
ENUM_RECORDTYPES_EX typeOf(const _FILE_INFO& record) {
    return CheckRecordType(record.type <= RecordType::Snapshot ? record.type + 1 : record.type);
}

RecordRow describe(const _FILE_INFO& record, PartitionFolders& folders) {
    RecordRow row;
    row.channel = record.channel + 1;
    row.type = typeOf(record);
    setTimes(row, unpack(record.startTime), unpack(record.endTime));
    row.kibibytes = record.kibibytes;
    row.location = folders.of(record);
    row.diskType = record.type;
    row.firstCluster = record.firstCluster;
    return row;
}

RecordRow describe(const CKWFileFind& file, const CNamingRuleParser& parser, const CKWDateTime& now) {
    RecordRow row;
    if (const auto name = parser.Parse(file.GetFileName())) {
        if (name->channel > 0) row.channel = name->channel;
        row.recorder = name->device;
        row.streamKind = name->extraStream ? StreamKind::Extra : StreamKind::Main;
        setTimes(row, name->start, name->end);
    } else {
        setTimes(row, {}, {});
        row.start = now;  // below those that have a date
    }
    static const CNamingRuleParser avi({L".avi"});
    if (avi.IsAcceptedExtension(file.GetFileExt())) row.fileKind = VEXO_OBJECT_AVI;
    row.kibibytes = file.GetLength() / 1024;
    row.location = std::make_shared<const std::wstring>(file.GetFilePath());
    return row;
}

// Also of years that no time value holds.
std::int64_t clockSeconds(const CKWDateTime& time) {
    return Quzon::Infra::toSeconds({time.year, time.month, time.day, time.hour, time.minute, time.second});
}

// Nobody noted an end where the power went or the clock was set back: the record went on until the next one
// of its camera at most. When clocks are set back, that one may begin in the same second.
void limitEnds(std::vector<RecordRow>& rows) {
    struct Next {
        CKWDateTime start;
        std::optional<CKWDateTime> later;  // the first start behind that one
    };
    std::map<std::tuple<std::wstring_view, int, StreamKind>, Next> next;
    for (RecordRow& row : rows | std::views::reverse) {
        if (!row.isStartKnown) continue;
        Next& behind =
            next.try_emplace({row.recorder, row.channel, row.streamKind}, Next{row.start, {}}).first->second;
        if (row.start != behind.start) behind = {row.start, behind.start};
        if (!row.isEndKnown && behind.later) row.end = *behind.later;
    }
}

// Places are sorted instead of the rows, which are large.
struct Place {
    std::int64_t start;
    int channel;
    std::size_t index;
};

}  // namespace

void CDiskRecordList::SetDiskRecords(std::span<const _FILE_INFO> records) {
    Clear();
    records_.reserve(records.size());
    PartitionFolders folders;
    unsigned long long kibibytes = 0;
    for (const _FILE_INFO& record : records) {
        records_.push_back(describe(record, folders));
        kibibytes += record.kibibytes;
    }
    qInfo("Search Record, SizeOfAll :%llu", kibibytes);
}

bool CDiskRecordList::ScanLocalFolder(const std::wstring& folder) {
    if (folder.empty()) return false;
    CKWFileFind find;
    int found = find.FindAll(folder);
    if (!found) return false;

    Clear();
    const CNamingRuleParser parser;
    CKWDateTime now;
    GetLocalDateTime(&now);
    constexpr unsigned int kNoRecord =
        FileAttribute::Hidden | FileAttribute::System | FileAttribute::Folder | FileAttribute::Temporary;
    for (; found; found = find.FindNextFile()) {
        if (!find.MatchesMask(kNoRecord) && parser.IsAcceptedExtension(find.GetFileExt()))
            records_.push_back(describe(find, parser, now));
    }
    return true;
}

std::vector<RecordRow> CDiskRecordList::BuildRows() const {
    std::vector<Place> places;
    places.reserve(records_.size());
    for (const RecordRow& record : records_)
        places.push_back({clockSeconds(record.start), record.channel, places.size()});
    std::ranges::sort(places, {}, [](const Place& place) { return std::tuple(place.start, place.index); });

    std::vector<RecordRow> rows;
    rows.reserve(places.size());
    const auto isGap = [](const Place& a, const Place& b) { return b.start - a.start > 2; };
    int group = 0;
    for (auto first = places.begin(); first != places.end(); ++group) {
        auto end = std::adjacent_find(first, places.end(), isGap);
        if (end != places.end()) ++end;
        std::sort(first, end, [](const Place& a, const Place& b) {
            return std::tie(a.channel, a.start, a.index) < std::tie(b.channel, b.start, b.index);
        });
        for (; first != end; ++first) rows.emplace_back(records_[first->index]).group = group;
    }
    limitEnds(rows);
    return rows;
}
