#pragma once

#include <memory>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "desktop/base/ExportResult.h"
#include "desktop/snapshots/SnapshotList.h"

namespace VEXO_MODULE {
class CPlayModule;
}

// A picture that shall become a file.
struct SnapshotFile {
    std::size_t picture;  // its place in the list
    std::string target;
};

// What became of some pictures of a download.
struct SnapshotProgress {
    struct Picture {
        std::size_t place;  // in the list
        VEXO_MODULE::DOWNLOAD_RESULT result;
        std::string file;  // that it is now, where there is one
    };
    std::shared_ptr<const SnapshotList> list;
    std::vector<Picture> pictures{};
    bool isLast = false;  // nothing more comes of this download
};

// The one who has snapshots listed and copied. Its answers come on the GUI thread.
class ISnapshotTasksRet {
public:
    virtual ~ISnapshotTasksRet() = default;
    // Doesn't come after a stop.
    virtual void Task_ReadSnapshotList_Ret(std::shared_ptr<const SnapshotList> list) = 0;
    // Comes several times for each download.
    virtual void Task_DownloadScreenshotFiles_Ret(const SnapshotProgress& progress) = 0;
};

// Reads snapshots off a recorder disk, beside the GUI thread. The tasks are posted to ML_HELPER:
//   KW_POST_TASK(ML_HELPER, tasks, &CSnapshotTasks::Task_ReadSnapshotList, list, 0, stop.get_token());
class CSnapshotTasks : public std::enable_shared_from_this<CSnapshotTasks> {
public:
    CSnapshotTasks(std::shared_ptr<VEXO_MODULE::CPlayModule> module, std::weak_ptr<ISnapshotTasksRet> asker)
        : module_(std::move(module)), asker_(std::move(asker)) {}

    // Fills the list from this container on. Each has a task of its own, so that others come in between.
    void Task_ReadSnapshotList(std::shared_ptr<SnapshotList> list, std::size_t container,
                               std::stop_token stop);
    // Files appear when they are complete, beside older ones of their names. They are told of when they have
    // reached their disk, many at once. A stop leaves out those that remain. The disk can't be erased
    // meanwhile.
    void Task_DownloadScreenshotFiles(std::shared_ptr<const SnapshotList> list,
                                      const std::vector<SnapshotFile>& files, std::stop_token stop);

private:
    std::shared_ptr<qzplay::IFileImpl> Open(const SnapshotList& list, std::size_t container) const;
    void AnswerList(std::shared_ptr<const SnapshotList> list, std::stop_token stop);
    void AnswerProgress(const SnapshotProgress& progress);

    const std::shared_ptr<VEXO_MODULE::CPlayModule> module_;
    // The asker is looked up on the GUI thread alone, so that windows never end on another one.
    const std::weak_ptr<ISnapshotTasksRet> asker_;
};
