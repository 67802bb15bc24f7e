#include "desktop/records/CameraRecords.h"

#include <algorithm>
#include <compare>
#include <iterator>
#include <numeric>
#include <string_view>
#include <tuple>
#include <utility>

#include "desktop/records/CameraPlan.h"

namespace {

struct File {
    std::tuple<std::wstring_view, int, StreamKind> camera;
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
