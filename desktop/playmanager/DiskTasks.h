#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "desktop/playmanager/PageAnswers.h"

namespace VEXO_MODULE {
class CPlayModule;
}

// What the play logic is asked of recorder disks: to count, search and erase them, and to copy records off.
// CommonPlayLogic.h tells what each request does. The play logic owns this object and passes on the requests
// of pages that it knows, all on ML_PLAY; both arguments of the constructor outlive it.
class CDiskTasks : private VEXO_MODULE::IFileSystemModuleListener {
public:
    CDiskTasks(VEXO_MODULE::CPlayModule& module, const CPageAnswers& answers);
    ~CDiskTasks() override;
    CDiskTasks(const CDiskTasks&) = delete;
    CDiskTasks& operator=(const CDiskTasks&) = delete;

    void Task_GetExternDiskNum(PAGE_INDEX page, int target);
    void Task_SearchDiskRecord(PAGE_INDEX page, int disk);
    void Task_FormatDisk(PAGE_INDEX page, int disk);

    void Task_DownloadRecord(PAGE_INDEX page, const std::wstring& destination, const std::wstring& source,
                             std::uint32_t start, std::uint32_t end, int format, int index, bool mayReplace);
    void Task_DoDownload(PAGE_INDEX page);
    void Task_StopDownload(PAGE_INDEX page);

private:
    // These run on the module's threads.
    void OnDownloadPercent(int index, int value) override;
    void OnDownloadName(int index, const std::string& path) override;
    void FileRefDone() override;

    const CPageAnswers& answers_;
    const std::unique_ptr<VEXO_MODULE::CFileSystemModule> disks_;
};
