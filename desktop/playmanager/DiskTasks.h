#pragma once

#include <cstdint>
#include <string>

#include "desktop/playmanager/PageAnswers.h"

namespace VEXO_MODULE {
class CPlayModule;
}

// What the play logic is asked of recorder disks: to count, search and erase them, and to copy records off.
// CommonPlayLogic.h tells what each request does. The play logic owns this object and passes on the requests
// of pages that it knows, all on ML_PLAY; both arguments of the constructor outlive it.
class CDiskTasks {
public:
    CDiskTasks(VEXO_MODULE::CPlayModule& module, const CPageAnswers& answers);
    ~CDiskTasks();
    CDiskTasks(const CDiskTasks&) = delete;
    CDiskTasks& operator=(const CDiskTasks&) = delete;

    void Task_GetExternDiskNum(PAGE_INDEX page, int target);
    void Task_SearchDiskRecord(PAGE_INDEX page, int disk);
    void Task_FormatDisk(PAGE_INDEX page, int disk);

    void Task_DownloadRecord(PAGE_INDEX page, const std::wstring& destination, const std::wstring& source,
                             std::uint32_t start, std::uint32_t end, int format, int index);
    void Task_DoDownload(PAGE_INDEX page);
    void Task_StopDownload(PAGE_INDEX page);

private:
    const CPageAnswers& answers_;
};
