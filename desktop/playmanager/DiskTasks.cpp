#include "desktop/playmanager/DiskTasks.h"

// There are no disks yet: every request is answered so.

CDiskTasks::CDiskTasks(VEXO_MODULE::CPlayModule&, const CPageAnswers& answers) : answers_(answers) {}

CDiskTasks::~CDiskTasks() = default;

void CDiskTasks::Task_GetExternDiskNum(PAGE_INDEX page, int target) {
    answers_.Post(page, &ICommonPlayLogicRet::Task_GetExternDiskNum_Ret, VEXO_MODULE::EXTERN_DISKS{}, target);
}

void CDiskTasks::Task_SearchDiskRecord(PAGE_INDEX page, int) {
    answers_.Post(page, &ICommonPlayLogicRet::Task_SearchDiskRecord_Ret, std::vector<_FILE_INFO>{},
                  std::vector<_FILE_INFO>{});
}

void CDiskTasks::Task_FormatDisk(PAGE_INDEX page, int) {
    answers_.Post(page, &ICommonPlayLogicRet::Task_FormatDisk_Ret, 0);
}

void CDiskTasks::Task_DownloadRecord(PAGE_INDEX page, const std::wstring&, const std::wstring&, std::uint32_t,
                                     std::uint32_t, int, int index) {
    answers_.Post(page, &ICommonPlayLogicRet::Task_DownloadPercent_Ret, index,
                  int{VEXO_MODULE::DOWNLOAD_NOT_WRITTEN});
}

void CDiskTasks::Task_DoDownload(PAGE_INDEX) {}

void CDiskTasks::Task_StopDownload(PAGE_INDEX page) {
    answers_.Post(page, &ICommonPlayLogicRet::Task_StopDownload_Ret, 0);
}
