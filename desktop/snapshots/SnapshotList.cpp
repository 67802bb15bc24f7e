/*
 * Turns the indexes of snapshot containers into one flat list of pictures, and builds the paths
 * and names under which containers and pictures are known. ReadSnapshotIndex appends the entries
 * of one open container through a CPictureCollector, which rejects what the container has no room
 * for and marks the list as incomplete. Until all containers are read, `number` is a picture's
 * rank within its own container; NumberPictures then replaces it, and GetFileName depends on that.
 * Paths and names are made from the stored records on demand, so they need no disk.
 */
#include "desktop/snapshots/SnapshotList.h"

#include <algorithm>
#include <array>
#include <cwchar>
#include <iterator>
#include <optional>
#include <unordered_map>

#include "desktop/base/KWStreamConvert.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/include/FileReader.h"

using namespace Quzon::Infra;

namespace {

// Recorders number the cameras of snapshots from 64 on. Other numbers are those of their records.
std::uint32_t GetCamera(const _FILE_INFO& container) {
    const auto channel = static_cast<std::uint32_t>(container.channel);
    // Channel 0 gives camera 1, and so does channel 64 (64 - 63): pictures of two records can thus
    // share a camera and a second.
    return channel < 63 ? channel + 1 : channel - 63;
}

std::wstring GetFolder(const _FILE_INFO& container) {
    return KW_SOFT_BASE::FromUtf8(std::string("/mnt/") + container.devicePath + "/" +
                                  container.partitionName);
}

template <typename... Values>
std::wstring Print(const wchar_t* format, const Values&... values) {
    // No format here has more than seven numbers, and %d or %u prints at most 11 characters, so
    // 200 are enough. The result of swprintf isn't looked at: a format with free text would need
    // that.
    wchar_t text[200];
    std::swprintf(text, std::size(text), format, values...);
    return text;
}

std::wstring PrintDay(const SP_TIME& time) {
    return Print(L"/%4d-%02d-%02d/", time.year, time.month, time.day);
}

std::wstring PrintEnd(const _FILE_INFO& container) {
    return Print(L"/%d/%u/%u.jpg", container.type, container.kibibytes, container.firstCluster);
}

std::optional<SnapshotIndex> FindIndex(qzplay::IFileImpl& file) {
    std::array<std::uint8_t, RecordHeader::kSize> start{};
    file.Seek(0, 0);  // it stood where frames would begin
    file.Read(start.data(), static_cast<int>(start.size()));
    const auto header = RecordHeader::Parse(start);
    return header ? SnapshotIndex::Find(*header) : std::nullopt;
}

}  // namespace

std::string SnapshotList::GetContainerPath(std::size_t container) const {
    const _FILE_INFO& record = containers[container];
    const SP_TIME start = unpackTime(record.startTime), end = unpackTime(record.endTime);
    // The plain channel plus one, not GetCamera: channel 64 is "065" here but "001" in the path
    // that the user sees.
    return KW_SOFT_BASE::ToUtf8(GetFolder(record) + PrintDay(start) +
                                Print(L"%03d/%02d.%02d.%02d-%02d.%02d.%02d", record.channel + 1, start.hour,
                                      start.minute, start.second, end.hour, end.minute, end.second) +
                                PrintEnd(record));
}

std::wstring SnapshotList::GetPicturePath(std::size_t picture) const {
    const _FILE_INFO& record = containers[pictures[picture].container];
    const SP_TIME time = unpackTime(pictures[picture].entry.time);
    return GetFolder(record) + PrintDay(time) +
           Print(L"%03u/%02d.%02d.%02d", GetCamera(record), time.hour, time.minute, time.second) +
           PrintEnd(record);
}

std::wstring SnapshotList::GetFileName(std::size_t picture) const {
    const auto& [container, entry, number] = pictures[picture];
    const SP_TIME time = unpackTime(entry.time);
    return Print(L"ExternDisk_ch%u_%4d%02d%02d%02d%02d%02d", GetCamera(containers[container]), time.year,
                 time.month, time.day, time.hour, time.minute, time.second) +
           (number > 0 ? Print(L"[%u].jpg", number) : L".jpg");
}

void SnapshotList::NumberPictures() {
    std::unordered_map<std::uint64_t, std::uint32_t> counts;
    for (Picture& picture : pictures) {
        const std::uint64_t camera = GetCamera(containers[picture.container]);
        // The camera fills the upper 32 bits, the packed second the lower ones. Three pictures
        // with the same key get 0, 1 and 2, in the order of the list.
        picture.number = counts[camera << 32 | picture.entry.time]++;
    }
}

namespace {

// Takes the entries of one container, as long as there can be such pictures.
class CPictureCollector {
public:
    CPictureCollector(SnapshotList& list, std::uint32_t container, std::int64_t size)
        : list_(list), container_(container), size_(size), first_(list.pictures.size()) {}
    // In the order of the index.
    ~CPictureCollector() { std::sort(Begin(), list_.pictures.end(), ByNumber); }
    CPictureCollector(const CPictureCollector&) = delete;
    CPictureCollector& operator=(const CPictureCollector&) = delete;

    // The index ends at `end` at the latest, or where the first picture begins: that is moved then.
    void Add(const SnapshotEntry& entry, std::int64_t& end) {
        const std::int64_t pictureEnd = std::int64_t{entry.offset} + entry.length;
        const bool isFirst = list_.pictures.size() == first_;
        // While none is held, an entry that fits lowers the end to its own offset, whatever length
        // the header claims: with 100 entries of 12 bytes, the first picture stops the index after
        // 1200 bytes.
        if (isFirst && pictureEnd <= size_) end = std::min<std::int64_t>(end, entry.offset);
        if (entry.offset < end || pictureEnd > size_) {
            list_.isIncomplete = true;
            return;
        }
        list_.pictures.push_back({container_, entry, count_++});
        std::push_heap(Begin(), list_.pictures.end(), ByLength);
        total_ += SizeOf(entry);
        // Pictures don't overlap. If they have no room beside each other, the longest one can't be right.
        while (total_ > size_ - end) {
            // The range is a heap with the longest picture in front. In 1000 bytes of room, one
            // picture of 10 bytes and three of 300 make 910; a fourth makes 1210, so one of 300
            // goes.
            std::pop_heap(Begin(), list_.pictures.end(), ByLength);
            total_ -= SizeOf(list_.pictures.back().entry);
            list_.pictures.pop_back();
            list_.isIncomplete = true;
        }
    }

private:
    using Picture = SnapshotList::Picture;
    static bool ByNumber(const Picture& a, const Picture& b) { return a.number < b.number; }
    static bool ByLength(const Picture& a, const Picture& b) { return a.entry.length < b.entry.length; }
    // No picture file is as short as that.
    static std::int64_t SizeOf(const SnapshotEntry& entry) { return std::max(entry.length, 10u); }
    // Computed anew each time, since push_back may move the elements of the vector.
    std::vector<Picture>::iterator Begin() const {
        return list_.pictures.begin() + static_cast<std::ptrdiff_t>(first_);
    }

    SnapshotList& list_;
    const std::uint32_t container_;
    const std::int64_t size_;
    const std::size_t first_;  // of this container
    std::uint32_t count_ = 0;
    std::int64_t total_ = 0;  // bytes of its pictures
};

}  // namespace

void ReadSnapshotIndex(qzplay::IFileImpl& file, std::uint32_t container, SnapshotList& list,
                       const std::stop_token& stop) {
    constexpr std::int64_t kPage = 4096;  // disks lose whole ones
    VEXO_FileStat stat{};
    const auto index = FindIndex(file);
    if (!index || !file.GetStat(&stat)) {
        list.isIncomplete = true;
        return;
    }
    const auto size = static_cast<std::int64_t>(index->EntrySize());
    const std::int64_t begin = index->Offset();
    std::int64_t end = std::min<std::int64_t>(begin + index->Length(), stat.size);
    CPictureCollector pictures(list, container, stat.size);
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(kPage * size));
    for (std::int64_t at = begin; at + size <= end && !stop.stop_requested();) {
        if (list.IsFull()) {
            list.isIncomplete = true;
            return;
        }
        const auto wanted = static_cast<int>(std::min<std::int64_t>(std::ssize(bytes), end - at));
        // A short read counts only its whole entries; the rest is read again from the new `at`.
        const std::int64_t entries = file.Seek(at, 0) ? file.Read(bytes.data(), wanted) / size : 0;
        // Add can lower `end` in the middle of a block, so it is compared again for each entry.
        for (std::int64_t i = 0; i < entries && at + (i + 1) * size <= end; ++i) {
            const SnapshotEntry picture = index->Read(&bytes[static_cast<std::size_t>(i * size)]);
            if (picture.offset == 0) return;
            pictures.Add(picture, end);
        }
        at += entries * size;
        if (entries > 0) continue;
        list.isIncomplete = true;
        const std::int64_t nextPage = (at / kPage + 1) * kPage;
        // Goes on with the first entry that begins on the next page or later. With entries of 12
        // bytes from byte 76 on and `at` at 4096, nextPage is 8192: (8192 - 76 + 11) / 12 * 12 =
        // 8124, so `at` becomes 8200. That is always beyond the old `at`, so the loop comes to its
        // end.
        at = begin + (nextPage - begin + size - 1) / size * size;
    }
}
