#include "desktop/records/CameraRecords.h"

#include <algorithm>
#include <compare>
#include <iterator>
#include <map>
#include <numeric>
#include <set>
#include <tuple>
#include <utility>

#include "desktop/records/CameraPlan.h"
#include "desktop/records/ClockChanges.h"

namespace {

struct File {
    RecordRow::Camera camera;
    std::uint32_t start, end;  // 0: nobody noted it
    VEXO_OBJECT_TYPE kind;
    std::uint64_t bytes;
    int row;
    auto operator<=>(const File&) const = default;
};

}  // namespace

// Files of one format, time and size are copies. Where there are two records with the same times, as in the
// night in which clocks are set back, each may be there in both formats: the larger one is so in both. An AVI
// file is named by its first picture, which may be a little later than the record.
std::vector<int> FindOriginals(std::span<const RecordRow> rows, int chosen) {
    std::vector<int> originals(rows.size());
    std::iota(originals.begin(), originals.end(), 0);
    std::vector<File> files;
    for (const int row : originals) {
        const RecordRow& file = rows[static_cast<std::size_t>(row)];
        if (file.bytes != 0 && file.isStartKnown)
            files.push_back({file.GetCamera(), file.start.ToTime(), file.GetNotedEnd().ToTime(),
                             file.fileKind, file.bytes, row});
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

// Of both hours that had this time, where the clock was set back.
std::vector<int> GetRecordsAtTime(std::span<const RecordRow> rows, const KW_SOFT_BASE::CKWDateTime& time) {
    constexpr std::size_t kMostWindows = 16;
    const std::vector<int> originals = FindOriginals(rows);
    std::map<RecordRow::Camera, std::vector<TimedRecord>> cameras;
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
