#include "desktop/records/CameraRecords.h"

#include <algorithm>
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

// Files of one format and size are copies. Where there are two records with the same times, as in the night
// in which clocks are set back, each may be there in both formats: the larger one is so in both.
std::vector<int> FindOriginals(std::span<const RecordRow> rows, int chosen) {
    std::vector<int> originals(rows.size()), files;
    std::iota(originals.begin(), originals.end(), 0);
    const auto rowOf = [&](int file) -> const RecordRow& { return rows[static_cast<std::size_t>(file)]; };
    for (const int file : originals)
        if (rowOf(file).bytes != 0 && rowOf(file).isStartKnown) files.push_back(file);
    const auto timesOf = [&](int file) {
        const RecordRow& row = rowOf(file);
        return std::tuple(CameraOf(row), row.start, row.GetNotedEnd());
    };
    std::ranges::sort(files, {}, [&](int file) {
        return std::tuple(timesOf(file), rowOf(file).fileKind, rowOf(file).bytes, file);
    });
    for (auto first = files.begin(); first != files.end();) {
        const auto last =
            std::find_if(first, files.end(), [&](int file) { return timesOf(file) != timesOf(*first); });
        std::vector<int> records;  // by the size of the first format
        std::size_t place = 0;
        for (auto file = first; file != last; ++file) {
            if (file != first) {
                const RecordRow &row = rowOf(*file), &before = rowOf(*std::prev(file));
                place = row.fileKind != before.fileKind ? 0 : place + (row.bytes != before.bytes);
            }
            if (place == records.size()) records.push_back(*file);
            originals[static_cast<std::size_t>(*file)] = records[place];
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
