// Recorder disks as a whole: counted, searched and erased.

#include <QtDebug>
#include <algorithm>
#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;

namespace {

// On Linux nothing goes wrong more often than a drive that this user may not read.
std::wstring DescribeFailure(const std::vector<VEXO_MODULE::UNREADABLE_DRIVE>& drives) {
    std::wstring text = GetLangText(L"Get extern disk info failed...");
    for (const auto& [name, reason] : drives) {
        const KW_SOFT_BASE::CKWStreamConvert wide(name.c_str(), KW_SOFT_BASE::CodePage::Utf8);
        text += L"\n" + wide.ToWString() + L": " + reason;
    }
    return text;
}

}  // namespace

void CPlayManagerUILogic::GetExternDiskNum(CountTarget target) {
    if (target == COUNT_FOR_FORMAT && !CanFormat()) return;
    countTarget_ = target;
    countRequest_ = ++lastRequest_;
    diskAnswer_.Ask(second_);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GetExternDiskNum, PAGE_MAIN, countRequest_);
}

// Each count numbers the disks anew, so only the newest one tells which disk a number erases.
void CPlayManagerUILogic::Task_GetExternDiskNum_Ret(VEXO_MODULE::EXTERN_DISKS found, int request) {
    if (request != countRequest_) return;
    qInfo("GetExternDiskNum:%zu", found.disks.size());
    diskAnswer_.Clear();
    const bool areOthers = found.disks != disks_;
    disks_ = std::move(found.disks);
    if (areOthers || countTarget_ != COUNT_FOR_FORMAT) Around().SetExternDisks(disks_);
    if (countTarget_ == COUNT_FOR_FORMAT && !disks_.empty()) Around().ShowFormatDialog(disks_);
    if (countTarget_ != COUNT_AFTER_FORMAT && disks_.empty())
        Refuse(DescribeFailure(found.unreadable).c_str());
}

void CPlayManagerUILogic::SearchDiskRecord(int disk) {
    searchedDisk_ = disk;
    diskAnswer_.Ask(second_);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SearchDiskRecord, PAGE_MAIN, disk);
}

void CPlayManagerUILogic::Task_SearchDiskRecord_Ret(int result, std::vector<_FILE_INFO> videos,
                                                    std::vector<_FILE_INFO> snapshots) {
    Around().SetDiskRecords(videos, snapshots);
    diskAnswer_.Clear();
    if (!result) return TellDiskGone();
    if (!videos.empty() || !snapshots.empty()) return;
    const auto disk = static_cast<std::size_t>(searchedDisk_);
    const bool isEmpty = disk < disks_.size() && disks_[disk].recordsKnown;
    Refuse(isEmpty ? GetLangText(L"The extern disk has no record...")
                   : GetLangText(L"The records of the extern disk can't be read..."));
}

// What was listed of it can't be played, and the next search looks for disks.
void CPlayManagerUILogic::TellDiskGone() {
    Around().ClearRecordList();
    Refuse(GetLangText(L"Failed to connect to the device..."));
}

bool CPlayManagerUILogic::CanFormat() {
    if (CheckBusy() != BUSY_NONE) return false;
    if (IsAtRest() && !Around().HasSlicePlayers()) return true;
    Refuse(GetLangText(L"Please close all records before formatting..."));
    return false;
}

void CPlayManagerUILogic::FormatDisk(const VEXO_MODULE::EXTERN_DISK& disk) {
    if (!CanFormat()) return;
    const auto found = std::ranges::find(disks_, disk);
    if (found == disks_.end()) return Refuse(GetLangText(L"FormatFai"));
    diskAnswer_.Ask(second_);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_FormatDisk, PAGE_MAIN,
                 static_cast<int>(found - disks_.begin()));
}

void CPlayManagerUILogic::Task_FormatDisk_Ret(int result) {
    Around().ClearRecordList();
    GetExternDiskNum(COUNT_AFTER_FORMAT);
    Refuse(result ? GetLangText(L"FormatSuc") : GetLangText(L"FormatFai"));
}
