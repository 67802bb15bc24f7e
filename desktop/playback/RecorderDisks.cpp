#include "desktop/playback/RecorderDisks.h"

#include <QtDebug>
#include <algorithm>
#include <functional>
#include <utility>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/CommonPlayLogic.h"

using namespace LumaplayBase;

namespace {

// The command that gives everybody this right, "r" or "rw", on a line of its own. Users copy it into a shell:
// it stands there only for devices, and for names that mean nothing else to a shell.
std::wstring CommandFor(const wchar_t* right, const std::wstring& device) {
    constexpr std::wstring_view kFolder = L"/dev/",
                                kPlain = L"/-_0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const bool isPlain = device.starts_with(kFolder) && device.find_first_not_of(kPlain) == device.npos;
    return isPlain ? std::wstring(L"\nsudo chmod o+") + right + L' ' + device : L"";
}

// On Linux nothing goes wrong more often than a drive that this user may not read.
std::wstring DescribeDrives(std::wstring text, const std::vector<VEXO_MODULE::UNREADABLE_DRIVE>& drives) {
    bool hasCommand = false;
    for (const VEXO_MODULE::UNREADABLE_DRIVE& drive : drives) {
        const std::wstring device = KW_SOFT_BASE::FromUtf8(drive.deviceName);
        const std::wstring command = drive.isForbidden ? CommandFor(L"r", device) : L"";
        // Images are called after their files.
        const std::wstring model = device.ends_with(drive.model) ? L"" : L", " + drive.model;
        text += L'\n' + device + model + L": " + drive.reason + command;
        hasCommand = hasCommand || !command.empty();
    }
    if (hasCommand)
        text += std::wstring(L"\n\n") + GetLangText(L"The command is for the recorder's disk alone");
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
        return Refuse(
            DescribeDrives(GetLangText(L"Get extern disk info failed..."), found.unreadable).c_str());
    if (countTarget_ != COUNT_FOR_BROWSER) return;
    std::erase_if(found.unreadable, std::mem_fn(&VEXO_MODULE::UNREADABLE_DRIVE::isOfPc));
    unreadable_ = std::move(found.unreadable);
    // The browser may have begun to search: that ends with a notice, too.
    if (!IsBusy()) TellWithOthers({});
}

// What seems not to be recorded may lie on a disk that can't be read.
void CRecorderDisks::TellWithOthers(std::wstring text) {
    if (!unreadable_.empty()) {
        if (!text.empty()) text += L"\n\n";
        text = DescribeDrives(text + GetLangText(L"Other drives can't be read:"),
                              std::exchange(unreadable_, {}));
    }
    if (!text.empty()) Refuse(text.c_str());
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
        TellWithOthers(isWhole ? GetLangText(L"The extern disk has no record...")
                               : GetLangText(L"The records of the extern disk can't be read..."));
    else if (!isWhole)
        TellWithOthers(GetLangText(L"Some records of the extern disk may be missing..."));
    else
        TellWithOthers(hasEnd ? L"" : GetLangText(L"The end of the extern disk can't be reached..."));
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
    erasedDevice_ = disk.device;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_FormatDisk, PAGE_MAIN,
                 static_cast<int>(found - disks_.begin()));
}

void CRecorderDisks::OnFormatted(int result) {
    isErasing_ = false;
    Records().ClearRecordList();
    GetExternDiskNum(COUNT_AFTER_FORMAT);
    if (result == VEXO_MODULE::DISK_FORBIDDEN) {
        std::wstring text = GetLangText(L"FormatForbidden");
        if (const std::wstring command = CommandFor(L"rw", erasedDevice_); !command.empty())
            text += std::wstring(L"\n\n") + GetLangText(L"This command allows it:") + command;
        return Refuse(text.c_str());
    }
    Refuse(result == VEXO_MODULE::DISK_ERASED        ? GetLangText(L"FormatSuc")
           : result == VEXO_MODULE::DISK_HALF_ERASED ? GetLangText(L"FormatBrokenOff")
                                                     : GetLangText(L"FormatFai"));
}
