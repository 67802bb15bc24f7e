#include "desktop/playback/RecorderDisks.h"

#include <QtDebug>
#include <algorithm>
#include <utility>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/CommonPlayLogic.h"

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

CRecorderDisks::CRecorderDisks(std::weak_ptr<IPlaybackSurroundings> surroundings,
                               std::shared_ptr<CCommonPlayLogic> playLogic, const PlayWindows& windows,
                               std::function<bool()> isFree)
    : CPlaybackPart(std::move(surroundings), std::move(playLogic)),
      windows_(windows),
      isFree_(std::move(isFree)) {}

// The tables of a failing disk can take minutes. Nothing else shows that they are being read.
void CRecorderDisks::OnSecond() {
    const bool wasBusy = IsBusy();
    ++second_;
    if (wasBusy && !IsBusy())
        Around().ShowNotification(GetLangText(L"Searching record now, wait please..."), 0);
}

void CRecorderDisks::GetExternDiskNum(CountTarget target) {
    if (target == COUNT_FOR_FORMAT && !CanFormat()) return;
    countTarget_ = target;
    ++countRequest_;
    answer_.Ask(second_);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GetExternDiskNum, PAGE_MAIN, countRequest_);
}

// Each count numbers the disks anew, so only the newest one tells which disk a number erases.
void CRecorderDisks::OnCounted(VEXO_MODULE::EXTERN_DISKS found, int request) {
    if (request != countRequest_) return;
    qInfo("GetExternDiskNum:%zu", found.disks.size());
    answer_.Clear();
    const bool areOthers = found.disks != disks_;
    disks_ = std::move(found.disks);
    if (areOthers || countTarget_ != COUNT_FOR_FORMAT) Records().SetExternDisks(disks_);
    if (countTarget_ == COUNT_FOR_FORMAT && !disks_.empty()) Around().ShowFormatDialog(disks_);
    if (countTarget_ != COUNT_AFTER_FORMAT && disks_.empty())
        Refuse(DescribeFailure(found.unreadable).c_str());
}

void CRecorderDisks::SearchDiskRecord(int disk) {
    searchedDisk_ = disk;
    RemoveDiskIndexFiles();
    answer_.Ask(second_);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SearchDiskRecord, PAGE_MAIN, disk);
}

// One whose cable was loose for a moment comes back under another name.
void CRecorderDisks::OnFound(int disk, VEXO_MODULE::EXTERN_DISK now) {
    if (disk != searchedDisk_ || disk < 0 || disk >= std::ssize(disks_)) return;
    VEXO_MODULE::EXTERN_DISK& known = disks_[static_cast<std::size_t>(disk)];
    const bool hasMoved = known.device != now.device;
    known = std::move(now);
    if (hasMoved) Records().SetExternDisks(disks_);
}

void CRecorderDisks::OnSearched(bool isRead, const std::vector<_FILE_INFO>& videos,
                                const std::vector<_FILE_INFO>& snapshots) {
    if (!Records().SetDiskRecords(videos, snapshots)) return;
    answer_.Clear();
    if (!isRead) return TellDiskGone();
    const auto disk = static_cast<std::size_t>(searchedDisk_);
    const bool isWhole = disk < disks_.size() && disks_[disk].recordsKnown;
    const bool hasEnd = disk < disks_.size() && disks_[disk].hasEnd;
    const bool isEmpty = videos.empty() && snapshots.empty();
    if (isEmpty)
        Refuse(isWhole ? GetLangText(L"The extern disk has no record...")
                       : GetLangText(L"The records of the extern disk can't be read..."));
    else if (!isWhole)
        Refuse(GetLangText(L"Some records of the extern disk may be missing..."));
    else if (!hasEnd)
        Refuse(GetLangText(L"The end of the extern disk can't be reached..."));
}

void CRecorderDisks::TellDiskGone() {
    Records().ClearRecordList();
    Refuse(GetLangText(L"Failed to connect to the device..."));
}

bool CRecorderDisks::CanFormat() {
    if (!isFree_()) return false;
    if (windows_.empty() && !Around().HasSlicePlayers()) return true;
    Refuse(GetLangText(L"Please close all records before formatting..."));
    return false;
}

void CRecorderDisks::FormatDisk(const VEXO_MODULE::EXTERN_DISK& disk) {
    if (!CanFormat()) return;
    const auto found = std::ranges::find(disks_, disk);
    if (found == disks_.end()) return Refuse(GetLangText(L"FormatFai"));
    answer_.Ask(second_);
    isErasing_ = true;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_FormatDisk, PAGE_MAIN,
                 static_cast<int>(found - disks_.begin()));
}

void CRecorderDisks::OnFormatted(int result) {
    isErasing_ = false;
    Records().ClearRecordList();
    GetExternDiskNum(COUNT_AFTER_FORMAT);
    Refuse(result == VEXO_MODULE::DISK_ERASED        ? GetLangText(L"FormatSuc")
           : result == VEXO_MODULE::DISK_HALF_ERASED ? GetLangText(L"FormatBrokenOff")
                                                     : GetLangText(L"FormatFai"));
}
