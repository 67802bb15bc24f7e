/*
 * Carries out the disk and export requests on ML_PLAY by handing them to one file system module,
 * and turns what comes back into answers posted to ML_MAIN. Return values are answered at once, to
 * the page that asked. Progress, file names and the ready signal of an export arrive later through
 * the listener overrides, on the module's threads. Both ways share only the page answers, whose
 * lock lets them be used from either side.
 */
#include "desktop/playmanager/DiskTasks.h"

#include <QDebug>
#include <utility>
#include <vector>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/playmanager/PlayManager.h"
#include "desktop/vexomodule/PlayModule.h"

using Answers = ICommonPlayLogicRet;
using KW_SOFT_BASE::ToUtf8;

namespace {

// Neither videos nor snapshots.
bool IsOther(const _FILE_INFO& record) { return record.type == 7 || record.type == 8; }

}  // namespace

// The module gets this object as its listener, so answers_ has to be set first; the order of the
// members in the header sees to that.
CDiskTasks::CDiskTasks(VEXO_MODULE::CPlayModule& module, const CPageAnswers& answers)
    : answers_(answers), disks_(module.CreateFileSystem(*this)) {}

CDiskTasks::~CDiskTasks() = default;

// ---- Disks ----

void CDiskTasks::Task_GetExternDiskNum(PAGE_INDEX page, int target) {
    VEXO_MODULE::EXTERN_DISKS found = disks_->InitDisk();
    qInfo("###Read disk number: %zu ###", found.disks.size());
    answers_.Post(page, &Answers::Task_GetExternDiskNum_Ret, std::move(found), target);
}

void CDiskTasks::Task_SearchDiskRecord(PAGE_INDEX page, int disk) {
    std::vector<_FILE_INFO> videos, snapshots;
    const auto now = disks_->FileListSearch(disk, &videos);
    // Posted before the lists, so the page knows the disk when its records arrive. Without a disk
    // only the second answer goes out, with result 0.
    if (now)
        answers_.Post(page, &Answers::Task_DiskFound_Ret, disk, *now);
    else
        qCritical("###Selected Disk Index is out of Disk num ###");
    qInfo("###Read file number from disk: %zu ###", videos.size());
    // Snapshots are copied out before they are erased. Of a snapshot, a type 7 and a video, one
    // lands in each list and the type 7 in neither.
    std::erase_if(videos, [&](const _FILE_INFO& record) {
        if (record.type == RecordType::Snapshot) snapshots.push_back(record);
        return record.type == RecordType::Snapshot || IsOther(record);
    });
    qInfo("###Filter video number from disk: %zu ###", videos.size());
    qInfo("###Filter screenshot number from disk: %zu ###", snapshots.size());
    answers_.Post(page, &Answers::Task_SearchDiskRecord_Ret, int{now.has_value()}, std::move(videos),
                  std::move(snapshots));
}

void CDiskTasks::Task_FormatDisk(PAGE_INDEX page, int disk) {
    answers_.Post(page, &Answers::Task_FormatDisk_Ret, disks_->FormatDisk(disk));
}

// ---- Records taken along ----

// A cut is spared the search by the index of a player; a whole record needs none.
void CDiskTasks::Task_DownloadRecord(PAGE_INDEX page, const std::wstring& destination,
                                     const std::wstring& source, std::uint32_t start, std::uint32_t end,
                                     int format, int index, bool mayReplace) {
    // Only 0 and 0 mean the whole record: 0 to 60 is already a cut.
    const bool isCut = start != 0 || end != 0;
    const auto refValue = isCut ? CPlayManager::FindIndex(source) : CPlayManager::Bytes();
    // A refused start is told as a value in place of a percentage, under the same index.
    if (!disks_->RecordDownloadStartEx(index, ToUtf8(source), ToUtf8(destination), start, end, format,
                                       refValue, mayReplace))
        answers_.Post(page, &Answers::Task_DownloadPercent_Ret, index,
                      int{VEXO_MODULE::DOWNLOAD_NOT_WRITTEN});
}

void CDiskTasks::Task_DoDownload(PAGE_INDEX) { disks_->DoDownload(); }

void CDiskTasks::Task_StopDownload(PAGE_INDEX page) {
    qDebug("++++  Task_StopDownload");
    const int result = disks_->RecordDownloadStop();
    qDebug("++++  Task_StopDownload,  Res:%d", result);
    answers_.Post(page, &Answers::Task_StopDownload_Ret, result);
}

// The callback names no page, so PAGE_MAIN gets it.
void CDiskTasks::OnDownloadPercent(int index, int value) {
    answers_.Post(PAGE_MAIN, &Answers::Task_DownloadPercent_Ret, index, value);
}

void CDiskTasks::OnDownloadName(int index, const std::string& path) {
    answers_.Post(PAGE_MAIN, &Answers::Task_DownloadName_Ret, index, KW_SOFT_BASE::FromUtf8(path));
}

void CDiskTasks::FileRefDone() {
    qDebug("++++++   FileRefDone");
    answers_.Post(PAGE_MAIN, &Answers::DownloadFile_RefDone_Ret);
}
