#include "desktop/records/DiskRecordList.h"

#include <QDebug>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <map>
#include <optional>
#include <ranges>
#include <string_view>
#include <system_error>
#include <thread>
#include <tuple>
#include <utility>

#include "desktop/base/KWFileFind.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/NamingRuleParser.h"
#include "desktop/records/ClockChanges.h"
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
    if (CNamingRuleParser({L".avi"}).IsAcceptedExtension(file.GetFileExt())) row.fileKind = VEXO_OBJECT_AVI;
    row.location = std::make_shared<const std::wstring>(file.GetFilePath());
    return row;
}

// Why the size of each file can't be told. A slow share takes its time for each answer, but gives many at
// once.
std::vector<int> askSizes(std::vector<RecordRow>& files) {
    constexpr std::size_t kMostAtOnce = 16;
    std::vector<int> errors(files.size());
    std::atomic<std::size_t> next = 0;
    const auto ask = [&] {
        for (std::size_t i = next++; i < files.size(); i = next++) {
            std::error_code error;
            const auto bytes = std::filesystem::file_size(KW_SOFT_BASE::ToUtf8(*files[i].location), error);
            errors[i] = error.value();
            if (error) continue;
            files[i].bytes = bytes;
            files[i].kibibytes = bytes / 1024;
        }
    };
    std::vector<std::jthread> others;
    try {
        while (others.size() + 1 < std::min(files.size(), kMostAtOnce)) others.emplace_back(ask);
    } catch (const std::system_error&) {
        // The system has no more threads to give: those that there are do it.
    }
    ask();
    others.clear();
    return errors;
}

// What is called like a record may be a folder, or lead nowhere.
bool isNoFile(int error) { return error == EISDIR || error == ENOENT || error == ELOOP || error == ENOTSUP; }

bool holdsFolders(const std::wstring& folder) {
    CKWFileFind find;
    int found = find.FindAll(folder);
    while (found && (find.MatchesMask(FileAttribute::Hidden) || !find.MatchesMask(FileAttribute::Folder)))
        found = find.FindNextFile();
    return found != 0;
}

// Also of years that no time value holds.
std::int64_t clockSeconds(const CKWDateTime& time) {
    return Quzon::Infra::toSeconds({time.year, time.month, time.day, time.hour, time.minute, time.second});
}

// Nobody noted an end where the power went or the clock was set back: the record went on until the next one
// of its camera and type at most. When clocks are set back, that one may begin in the same second.
void limitEnds(std::vector<RecordRow>& rows) {
    struct Next {
        CKWDateTime start;
        std::optional<CKWDateTime> later;  // the first start behind that one
    };
    std::map<std::pair<RecordRow::Camera, int>, Next> next;
    for (RecordRow& row : rows | std::views::reverse) {
        if (!row.isStartKnown) continue;
        Next& behind = next.try_emplace({row.GetCamera(), row.diskType}, Next{row.start, {}}).first->second;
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

FolderFinding CDiskRecordList::ScanLocalFolder(const std::wstring& folder) {
    if (folder.empty()) return {};
    CKWFileFind find;
    int found = find.FindAll(folder);
    FolderFinding finding{find.GetError()};
    if (!found && finding.error) return finding;

    std::vector<RecordRow> files;
    const CNamingRuleParser parser;
    CKWDateTime now;
    GetLocalDateTime(&now);
    for (; found; found = find.FindNextFile()) {
        if (!find.MatchesMask(FileAttribute::Hidden) && parser.IsAcceptedExtension(find.GetFileExt()))
            files.push_back(describe(find, parser, now));
    }

    Clear();
    const std::vector<int> errors = askSizes(files);
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (isNoFile(errors[i])) continue;
        if (errors[i]) finding.error = errors[i];
        records_.push_back(std::move(files[i]));
    }
    finding.hasFolders = records_.empty() && holdsFolders(folder);
    return finding;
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
    FindClockChanges(rows);
    return rows;
}
