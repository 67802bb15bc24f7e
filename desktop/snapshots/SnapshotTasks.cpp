/*
 * Searches a recorder disk for its pictures and copies chosen ones into files, as tasks that post
 * their answers to the main loop. Task_ReadSnapshotList handles one container, then posts itself
 * for the next with the same list; only when that is finished does AnswerList hand it to the
 * asker. Task_DownloadScreenshotFiles copies in a single task and posts its progress in portions
 * to AnswerProgress. Tasks hold the object through shared_from_this, so it must belong to a
 * shared_ptr. A stopped search ends without an answer, a stopped download still sends its last
 * one.
 */
#include "desktop/snapshots/SnapshotTasks.h"

#include <QtDebug>
#include <limits>

#include "desktop/base/FinishFiles.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/vexomodule/PlayModule.h"
#include "platform/clock.h"
#include "qzplay/include/FileReader.h"

using namespace LumaplayBase;
using namespace VEXO_MODULE;

namespace {

using Bytes = std::vector<std::uint8_t>;

// The whole picture before any file is begun: a disk that answers late, or never, leaves nothing half done.
bool Read(qzplay::IFileImpl& container, const Quzon::Infra::SnapshotEntry& picture, Bytes& bytes) {
    // A damaged index may claim gigabytes for one picture. 256 MiB bounds the memory, and fits the
    // int that Read takes.
    constexpr std::uint32_t kLargest = 256 << 20;
    VEXO_FileStat stat{};
    if (picture.length == 0 || picture.length > kLargest || !container.GetStat(&stat) ||
        std::int64_t{picture.offset} + picture.length > stat.size || !container.Seek(picture.offset, 0))
        return false;
    bytes.resize(picture.length);
    return container.Read(bytes.data(), static_cast<int>(bytes.size())) == std::ssize(bytes);
}

}  // namespace

std::shared_ptr<qzplay::IFileImpl> CSnapshotTasks::Open(const SnapshotList& list,
                                                        std::size_t container) const {
    constexpr int kRead = 1;
    const std::string path = list.GetContainerPath(container);
    auto reader = module_->CreateFileReader();
    if (reader && reader->OpenEx(path.c_str(), kRead, nullptr)) return reader;
    qWarning("%s: can't be opened", path.c_str());
    return nullptr;
}

// ---- The list ----

void CSnapshotTasks::Task_ReadSnapshotList(std::shared_ptr<SnapshotList> list, std::size_t container,
                                           std::stop_token stop) {
    if (stop.stop_requested()) return;
    if (container == list->containers.size() || list->IsFull()) {
        // Containers are left over here only when the list is full: then there may be more
        // pictures.
        list->isIncomplete = list->isIncomplete || container < list->containers.size();
        list->NumberPictures();
        qInfo("%zu snapshots in %zu records", list->pictures.size(), container);
        KW_POST_TASK(ML_MAIN, shared_from_this(), &CSnapshotTasks::AnswerList, std::move(list), stop);
        return;
    }
    if (const auto file = Open(*list, container))
        ReadSnapshotIndex(*file, static_cast<std::uint32_t>(container), *list, stop);
    else
        list->isIncomplete = true;
    KW_POST_TASK(ML_HELPER, shared_from_this(), &CSnapshotTasks::Task_ReadSnapshotList, std::move(list),
                 container + 1, stop);
}

void CSnapshotTasks::AnswerList(std::shared_ptr<const SnapshotList> list, std::stop_token stop) {
    const auto asker = asker_.lock();
    // The stop may have come while this answer waited in the queue: the list of an older search
    // must not replace that of a newer one.
    if (asker && !stop.stop_requested()) asker->Task_ReadSnapshotList_Ret(std::move(list));
}

// ---- Files ----

void CSnapshotTasks::Task_DownloadScreenshotFiles(std::shared_ptr<const SnapshotList> list,
                                                  const std::vector<SnapshotFile>& files,
                                                  std::stop_token stop) {
    // They wait for the disk together, this long or this many.
    constexpr std::int64_t kMilliseconds = 250;
    constexpr std::size_t kFiles = 100, kBytes = 64 << 20;
    SnapshotProgress progress{list};
    CSmallFiles group;
    std::vector<std::size_t> grouped;  // their places
    std::size_t bytesOfGroup = 0;
    std::int64_t begun = platform::milliseconds();
    const auto answer = [&] {
        // The results come in the order of Add, which is why `grouped` has to grow in step with
        // `group`.
        const auto saved = group.Finish();
        for (std::size_t i = 0; i < saved.size(); ++i)
            progress.pictures.push_back({grouped[i],
                                         saved[i].error == 0 ? DOWNLOAD_DONE : WhyNotWritten(saved[i].error),
                                         saved[i].path});
        KW_POST_TASK(ML_MAIN, shared_from_this(), &CSnapshotTasks::AnswerProgress, progress);
        progress.pictures.clear();
        grouped.clear();
        bytesOfGroup = 0;
        begun = platform::milliseconds();
    };

    std::shared_ptr<qzplay::IFileImpl> reader;
    // No container has this place, so the first picture opens its own.
    std::size_t opened = std::numeric_limits<std::size_t>::max();
    Bytes bytes;
    for (const auto& [place, target] : files) {
        if (stop.stop_requested()) break;
        const SnapshotList::Picture& picture = list->pictures[place];
        // The last one stays open until then: a disk can't be erased while it has open records.
        if (picture.container != opened) reader = Open(*list, opened = picture.container);
        // If the container couldn't be opened, `reader` is null while `opened` holds its place:
        // its next pictures fail at once instead of trying again.
        if (reader && Read(*reader, picture.entry, bytes)) {
            group.Add(target, bytes);
            grouped.push_back(place);
            bytesOfGroup += bytes.size();
        } else {
            progress.pictures.push_back({place, DOWNLOAD_UNREADABLE, {}});
        }
        if (grouped.size() == kFiles || bytesOfGroup >= kBytes ||
            platform::milliseconds() - begun >= kMilliseconds)
            answer();
    }
    // Also reached after a stop or with no files at all: the pictures read by then still become
    // files, and the asker learns that the download has ended.
    progress.isLast = true;
    answer();
}

void CSnapshotTasks::AnswerProgress(const SnapshotProgress& progress) {
    if (const auto asker = asker_.lock()) asker->Task_DownloadScreenshotFiles_Ret(progress);
}
