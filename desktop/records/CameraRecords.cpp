#include "desktop/records/CameraRecords.h"

#include <algorithm>
#include <compare>
#include <iterator>
#include <map>
#include <numeric>
#include <string_view>
#include <tuple>
#include <utility>

namespace {

std::tuple<std::wstring_view, int, StreamKind> CameraOf(const RecordRow& row) {
    return {row.recorder, row.channel, row.streamKind};
}

}  // namespace

// Files of one format, time and size are copies. Where there are two records with the same times, as in the
// night in which clocks are set back, each may be there in both formats: the larger one is so in both. An AVI
// file is named by its first picture, which may be a little later than the record.
std::vector<int> FindOriginals(std::span<const RecordRow> rows, int chosen) {
    struct File {
        std::tuple<std::wstring_view, int, StreamKind> camera;
        std::uint32_t start, end;  // 0: nobody noted it
        VEXO_OBJECT_TYPE kind;
        std::uint64_t bytes;
        int row;
        auto operator<=>(const File&) const = default;
    };
    std::vector<int> originals(rows.size());
    std::iota(originals.begin(), originals.end(), 0);
    std::vector<File> files;
    for (const int row : originals) {
        const RecordRow& file = rows[static_cast<std::size_t>(row)];
        if (file.bytes != 0 && file.isStartKnown)
            files.push_back({CameraOf(file), file.start.ToTime(), file.GetNotedEnd().ToTime(), file.fileKind,
                             file.bytes, row});
    }
    std::ranges::sort(files);
    const auto whatOf = [](const File& file) { return std::tie(file.start, file.end, file.bytes); };
    for (auto first = files.begin(); first != files.end();) {
        const auto last = std::find_if(first, files.end(), [&](const File& file) {
            return file.camera != first->camera || !IsNear(file.start, first->start) ||
                   !IsNear(file.end, first->end);
        });
        std::ranges::stable_sort(first, last, {}, &File::kind);
        std::vector<int> records;  // of the first format
        std::size_t place = 0;
        for (auto file = first; file != last; ++file) {
            const bool isFirst = file == first || file->kind != std::prev(file)->kind;
            place = isFirst ? 0 : place + (whatOf(*file) != whatOf(*std::prev(file)));
            if (place == records.size()) records.push_back(file->row);
            originals[static_cast<std::size_t>(file->row)] = records[place];
        }
        first = last;
    }
    if (chosen >= 0)
        std::ranges::replace(originals, int{originals[static_cast<std::size_t>(chosen)]}, chosen);
    return originals;
}

std::vector<TimedRecord> GetTimedRecords(std::span<const RecordRow> rows) {
    std::map<std::tuple<std::wstring_view, int, StreamKind>, int> cameras;
    std::map<const std::wstring*, std::uint32_t> starts;  // of partitions: they are written one after another
    std::vector<TimedRecord> records;
    records.reserve(rows.size());
    for (const RecordRow& row : rows) {
        const int camera = cameras.try_emplace(CameraOf(row), static_cast<int>(cameras.size())).first->second;
        const std::uint32_t start = row.start.ToTime();
        records.push_back({camera, start, row.end.ToTime(), row.isEndKnown, -1, row.firstCluster});
        if (!row.IsOnRecorderDisk()) continue;
        std::uint32_t& first = starts.try_emplace(row.location.get(), start).first->second;
        if (row.isStartKnown) first = std::min(first, start);
    }
    std::map<std::pair<std::uint32_t, const std::wstring*>, int> partitions;
    for (const auto& [partition, start] : starts) partitions.try_emplace({start, partition});
    int next = 0;
    for (auto& [partition, number] : partitions) number = next++;
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].IsOnRecorderDisk())
            records[i].partition = partitions.at({starts.at(rows[i].location.get()), rows[i].location.get()});
    return records;
}

ListedHours FindListedHours(std::span<const RecordRow> rows, const std::vector<int>& originals) {
    const std::vector<TimedRecord> all = GetTimedRecords(rows);
    ListedHours listed;
    for (std::size_t i = 0; i < rows.size(); ++i) {
        if (!rows[i].isStartKnown || originals[i] != static_cast<int>(i)) continue;
        listed.rows.push_back(static_cast<int>(i));
        listed.records.push_back(all[i]);
    }
    listed.hours = FindRecordHours(listed.records);
    return listed;
}

void CountClockChanges(std::vector<RecordRow>& rows) {
    if (rows.empty() || !rows.front().IsOnRecorderDisk()) return;
    const ListedHours listed = FindListedHours(rows, FindOriginals(rows));
    if (listed.hours.isGuess) return;
    for (const RecordHours::Span& span : listed.hours.spans)
        rows[static_cast<std::size_t>(listed.rows[span.record])].clockChanges = span.from.stretch;
}
