#include "desktop/playback/TakeAlong.h"

#include <QtDebug>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <system_error>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ExportFormats.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/base/TargetFolder.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/playmanager/CommonPlayLogic.h"

using namespace LumaplayBase;
using KW_SOFT_BASE::CKWDateTime;

namespace {

// ---- The seconds to cut out ----

struct Seconds {
    std::uint32_t start, end;

    bool Touches(const Seconds& other) const { return start <= other.end && end >= other.start; }
};

// Marks beside a record mean the same time of its own day: the first on which there is something to cut.
// Where no day has any they stay as they are, and the export finds nothing between them.
Seconds FitMarks(const Seconds& marks, const Seconds& record) {
    constexpr std::uint32_t kDay = 86'400;
    Seconds moved = marks;
    const std::uint32_t first = record.start / kDay - marks.end / kDay;  // going back wraps around
    for (const std::uint32_t days : {first, first + 1}) {
        if (moved.Touches(record)) break;
        moved = {marks.start + days * kDay, marks.end + days * kDay};
    }
    if (!moved.Touches(record)) return marks;
    return {std::max(moved.start, record.start), std::min(moved.end, record.end)};
}

// ---- Names ----

// "_20240315090000_20240315100000"
std::wstring NameTimes(const CKWDateTime& start, const CKWDateTime& end) {
    return L'_' + start.ToDigits() + L'_' + end.ToDigits();
}

const wchar_t* GetSuffix(const CAppConfig& settings) {
    return VEXO_MODULE::kExportFormats[settings.VideoFormat].ending;
}

// ---- Snapshots ----

// Tells apart the snapshots of a second.
int GetClockNumber() {
    using namespace std::chrono;
    const auto sinceStart = steady_clock::now().time_since_epoch();
    return static_cast<int>(duration_cast<microseconds>(sinceStart).count() % 10'000);
}

}  // namespace

CTakeAlong::CTakeAlong(std::weak_ptr<IPlaybackSurroundings> surroundings,
                       std::shared_ptr<CCommonPlayLogic> playLogic, const CAppConfig& settings,
                       const PlayWindows& windows, std::function<bool()> isFree, std::function<void()> goOn)
    : CPlaybackPart(std::move(surroundings), std::move(playLogic)),
      settings_(settings),
      windows_(windows),
      isFree_(std::move(isFree)),
      goOn_(std::move(goOn)),
      exports_(playLogic_) {}

// ---- The range to cut out ----

// The chosen window, or the first one whose record has told its times; null when there is none.
const PlayWindow* CTakeAlong::FindCutRange() const {
    const auto chosen = windows_.find(Windows().GetFocusWindow());
    if (chosen != windows_.end() && chosen->second.HasTimes()) return &chosen->second;
    const auto found =
        std::ranges::find_if(windows_, [](const auto& each) { return each.second.HasTimes(); });
    return found == windows_.end() ? nullptr : &found->second;
}

bool CTakeAlong::AreMarksHeld(const PlayWindow& range) const {
    const bool isBeside =
        cutMarks_[1] < range.start || cutMarks_[0] > range.end ||
        (cutMarks_[0] != cutMarks_[1] && (cutMarks_[1] == range.start || cutMarks_[0] == range.end));
    return !isBeside && std::ranges::all_of(cutMarks_, [this](std::uint32_t mark) {
        return std::ranges::any_of(windows_, [mark](const auto& each) {
            return each.second.HasTimes() && each.second.start <= mark && mark <= each.second.end;
        });
    });
}

// Marks come back where they were, and stand around the record anew when they hold nothing of it, or when no
// record holds them any more.
void CTakeAlong::SetCutState(CutState state) {
    cutState_ = state;
    if (state == CUT_IDLE) TimeLine().ShowCutMarks(false);
    if (state != CUT_MARKS) return PlayBar().ShowCutMenuButton(false);
    const PlayWindow* const range = FindCutRange();
    if (!range) return;
    PlayBar().ShowCutMenuButton(true);
    TimeLine().ShowCutMarks(true);
    if (!AreMarksHeld(*range)) cutMarks_ = {range->start, range->end};
    for (const int which : {0, 1}) TimeLine().SetCutMark(which, cutMarks_[which]);
}

void CTakeAlong::SelectCutTimeRange() {
    if (IsCutting()) return Refuse(GetLangText(L"Cutting record now, wait please..."));
    if (FindCutRange()) return SetCutState(cutState_ == CUT_IDLE ? CUT_MARKS : CUT_IDLE);
    // The slice preview has marks of its own.
    if (!Around().HasSlicePlayers()) SetCutState(CUT_IDLE);
    Refuse(GetLangText(L"No record played..."));
}

void CTakeAlong::HideCutMarks() {
    if (cutState_ == CUT_MARKS) SetCutState(CUT_IDLE);
}

void CTakeAlong::SetCutMark(std::uint32_t time, int which) { cutMarks_[which ? 1 : 0] = time; }

void CTakeAlong::OnStarted() {
    if (cutState_ != CUT_MARKS) return;
    PlayBar().ShowCutMenuButton(true);
    TimeLine().ShowCutMarks(true);
}

void CTakeAlong::OnTimesChanged() {
    if (cutState_ != CUT_MARKS) return;
    if (const PlayWindow* const range = FindCutRange(); range && !AreMarksHeld(*range))
        SetCutState(CUT_MARKS);
}

// ---- Whole records ----

void CTakeAlong::DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows) {
    if (!CanWriteTo(folder)) return;
    std::vector<CExportBatch::File> files;
    std::vector<std::wstring> names;
    for (const RecordRow& row : rows) {
        names.push_back(NameRecord({-1, row, row.GetPath()}));
        files.push_back({row.GetPath(), folder + L"ExternDisk_ch" + std::to_wstring(row.channel) +
                                            NameTimes(row.GetNotedStart(), row.GetNotedEnd()) +
                                            GetSuffix(settings_)});
    }
    StartExports(std::move(files), names, GetLangText(L"Download"));
}

// ---- Cuts ----

void CTakeAlong::CutRecord(int single) {
    if (!isFree_()) return;
    if (!FindCutRange()) {
        SetCutState(CUT_MARKS);
        return Refuse(GetLangText(L"No record played..."));
    }
    if (cutState_ != CUT_MARKS) return SetCutState(CUT_IDLE);
    const auto focus = windows_.find(Windows().GetFocusWindow());
    if (single && (focus == windows_.end() || !focus->second.HasTimes()))
        return Refuse(GetLangText(L"No record played in focus window..."));

    std::vector<CExportBatch::File> files;
    std::vector<std::wstring> names;
    for (const auto& [id, window] : windows_) {
        if (!window.HasTimes() || window.chosen.record.fileKind == VEXO_OBJECT_AVI ||
            (single && id != focus->first))
            continue;
        files.push_back(GetCut(window));
        names.push_back(NameRecord(window.chosen));
    }
    if (files.empty()) {
        SetCutState(CUT_IDLE);
        return Refuse(GetLangText(L"This format is not supported by the cut!"));
    }
    SetCutState(CUT_RUNNING);
    if (single ? ChooseFile(files.front()) : ChooseFolder(files))
        return StartExports(std::move(files), names, GetLangText(L"Cut"));
    SetCutState(CUT_IDLE);
    goOn_();
}

// Its target is only a name yet, without a folder. The second of the last mark belongs to the cut: where both
// stand in it the name tells the next one, else nobody could read its times.
CExportBatch::File CTakeAlong::GetCut(const PlayWindow& window) const {
    const Seconds cut = FitMarks({cutMarks_[0], cutMarks_[1]}, {window.start, window.end});
    const std::uint32_t end = std::max(cut.end, cut.start + 1);
    return {window.chosen.path,
            L"Cut" + std::to_wstring(std::max(window.chosen.record.channel, 0)) +
                NameTimes(CKWDateTime::FromTime(cut.start), CKWDateTime::FromTime(end)) +
                GetSuffix(settings_),
            cut.start, cut.end};
}

bool CTakeAlong::ChooseFile(CExportBatch::File& file) {
    file.target = Around().AskForFile(file.target.c_str());
    if (!CanWriteTo(file.target)) return false;
    const auto isThere = std::make_shared<bool>();
    const bool isKnown = Around().RunBeside([=, path = file.target] {
        std::error_code error;
        *isThere = std::filesystem::exists(path, error);
    });
    file.mayReplace = *isThere;  // the user was asked about that one
    return isKnown;
}

bool CTakeAlong::ChooseFolder(std::vector<CExportBatch::File>& files) {
    const std::wstring folder = Around().AskForFolder();
    if (!CanWriteTo(folder)) return false;
    for (auto& file : files) file.target.insert(0, folder);
    return true;
}

// ---- Both ----

// A folder ends with '/'. The path is empty when the user has chosen none.
bool CTakeAlong::CanWriteTo(const std::wstring& path) const {
    constexpr std::size_t kLongest = 199;
    constexpr std::uint64_t kLeastRoom = 100 << 20;
    if (path.empty()) return false;
    if (path.size() - path.ends_with(L'/') > kLongest) {
        Around().ShowMessage(GetLangText(L"The path is too long. Please select again!"));
        return false;
    }
    return HasRoom(path.substr(0, path.rfind(L'/') + 1), kLeastRoom,
                   GetLangText(L"The disk space is less than 100MB, please clean the disk!"));
}

bool CTakeAlong::HasRoom(const std::wstring& folder, std::uint64_t bytes, const wchar_t* refusal) const {
    const auto tried = std::make_shared<TargetFolder>();
    return Around().RunBeside([=] { *tried = TryTargetFolder(folder); }) &&
           CanWriteInto(folder, *tried, bytes, refusal,
                        [this](const wchar_t* text) { Around().ShowMessage(text); });
}

// The program may have been closed while the user chose a target.
void CTakeAlong::StartExports(std::vector<CExportBatch::File> files, const std::vector<std::wstring>& records,
                              const wchar_t* title) {
    if (isAppClosing_) return SetCutState(CUT_IDLE);
    exports_.Start(std::move(files), settings_.VideoFormat);
    goOn_();
    Around().ShowExports(title, records);
}

void CTakeAlong::StopDownload() { exports_.Stop(); }

void CTakeAlong::OnPercent(int index, int value) {
    if (!exports_.IsExporting(index)) return;
    exports_.OnPercent(value);
    Around().SetExportPercent(index, value);
}

void CTakeAlong::OnNamed(int index, const std::wstring& path) {
    if (exports_.IsExporting(index)) Around().SetExportName(index, path);
}

void CTakeAlong::OnStopped() {
    if (!exports_.OnStopped()) return;
    qInfo("++++++  All  StopDownload");
    SetCutState(CUT_IDLE);
    if (exports_.IsDiskGone()) Records().ClearRecordList();
    goOn_();
}

// ---- What a window shows ----

void CTakeAlong::SnapPicture(int window) {
    constexpr std::uint64_t kLeastRoom = 10 << 20;
    std::wstring folder = settings_.SnapPath;
    if (!folder.empty() && !folder.ends_with(L'/')) folder += L'/';
    if (!HasRoom(folder, kLeastRoom,
                 GetLangText(L"There is a few disk space, pertinent operation may be failed!")))
        return;
    // At 64 times its speed a record is far ahead of the time line.
    const auto found = windows_.find(window);
    std::uint32_t time = found == windows_.end() ? 0 : found->second.view.newest.time;
    const bool isSlice = Around().HasSlicePlayers();
    if (time == 0) time = TimeLine().GetPosition(isInStep_ && !isSlice ? -1 : window);
    if (time == 0) {
        CKWDateTime now;
        GetLocalDateTime(&now);
        time = now.ToTime();
    }

    const auto type = settings_.SnapFormat == VEXO_MODULE::PM_IMAGE_JPEG ? VEXO_MODULE::PM_IMAGE_JPEG
                                                                         : VEXO_MODULE::PM_IMAGE_BMP;
    const std::wstring start = folder + CKWDateTime::FromTime(time).ToDigits() + L'_',
                       suffix = type == VEXO_MODULE::PM_IMAGE_JPEG ? L".jpg" : L".bmp";
    const auto path = std::make_shared<std::wstring>();
    const bool isFound = Around().RunBeside([=, taken = snapshots_] {
        std::error_code error;
        int number = GetClockNumber();
        do *path = start + std::to_wstring(number++) + suffix;
        while (taken.contains(*path) || std::filesystem::exists(*path, error));
    });
    if (!isFound) return;
    snapshots_.insert(*path);
    if (isSlice) return Around().SnapSlice(window, *path, type);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SnapPicure, PAGE_MAIN, window, *path, type);
}
