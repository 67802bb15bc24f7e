#include "desktop/playback/TakeAlong.h"

#include <QtDebug>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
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
#include "desktop/playback/RecordsInStep.h"
#include "desktop/playmanager/CommonPlayLogic.h"

using namespace LumaplayBase;
using namespace VEXO_MODULE;
using KW_SOFT_BASE::CKWDateTime;

namespace {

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
                       const PlayWindows& windows, const CRecordsInStep& inStep, std::function<bool()> isFree,
                       std::function<void()> goOn)
    : CPlaybackPart(surroundings, std::move(playLogic)),
      settings_(settings),
      windows_(windows),
      inStep_(inStep),
      isFree_(std::move(isFree)),
      goOn_(std::move(goOn)),
      marks_(std::move(surroundings), windows),
      exports_(playLogic_) {}

// ---- The range to cut out ----

void CTakeAlong::SetCutState(CutState state) {
    cutState_ = state;
    if (state == CUT_IDLE) TimeLine().ShowCutMarks(false);
    if (state != CUT_MARKS) return PlayBar().ShowCutMenuButton(false);
    if (!marks_.HasRecord()) return;
    PlayBar().ShowCutMenuButton(true);
    TimeLine().ShowCutMarks(true);
    marks_.Place();
}

void CTakeAlong::SelectCutTimeRange() {
    if (IsCutting()) return Refuse(GetLangText(L"Cutting record now, wait please..."));
    if (marks_.HasRecord()) return SetCutState(cutState_ == CUT_IDLE ? CUT_MARKS : CUT_IDLE);
    // The slice preview has marks of its own.
    if (!Around().HasSlicePlayers()) SetCutState(CUT_IDLE);
    Refuse(GetLangText(L"No record played..."));
}

void CTakeAlong::HideCutMarks() {
    if (cutState_ == CUT_MARKS) SetCutState(CUT_IDLE);
}

void CTakeAlong::OnStarted() {
    if (cutState_ != CUT_MARKS) return;
    PlayBar().ShowCutMenuButton(true);
    TimeLine().ShowCutMarks(true);
}

void CTakeAlong::OnTimesChanged() {
    if (cutState_ == CUT_MARKS) marks_.Place();
}

// ---- Whole records ----

void CTakeAlong::DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows,
                                std::size_t left) {
    if (!CanWriteTo(folder)) return;
    leftOut_.clear();
    std::vector<CExportBatch::File> files;
    std::vector<std::wstring> names;
    for (const RecordRow& row : rows) {
        names.push_back(NameRecord({-1, row, row.GetPath()}));
        files.push_back({row.GetPath(), folder + L"ExternDisk_ch" + std::to_wstring(row.channel) +
                                            NameTimes(row.GetNotedStart(), row.GetNotedEnd()) +
                                            GetSuffix(settings_)});
    }
    StartExports(std::move(files), names, GetLangText(L"Download"), left);
}

// ---- Cuts ----

void CTakeAlong::CutRecord(int single) {
    if (!isFree_()) return;
    std::vector<CCutMarks::Cut> cuts = marks_.GetCuts();
    if (cuts.empty()) {
        SetCutState(CUT_MARKS);
        return Refuse(GetLangText(L"No record played..."));
    }
    if (cutState_ != CUT_MARKS) return SetCutState(CUT_IDLE);
    if (single)
        std::erase_if(cuts, [focus = Windows().GetFocusWindow()](const CCutMarks::Cut& cut) {
            return cut.window != focus;
        });
    if (cuts.empty()) return Refuse(GetLangText(L"No record played in focus window..."));

    std::vector<CExportBatch::File> files;
    std::vector<std::wstring> names;
    const auto isAvi = [](const CCutMarks::Cut& cut) {
        return cut.record.record.fileKind == VEXO_OBJECT_AVI;
    };
    std::ranges::stable_partition(cuts, std::not_fn(isAvi));
    leftOut_.clear();
    for (const CCutMarks::Cut& cut : cuts) {
        if (isAvi(cut))
            leftOut_.emplace(std::ssize(names), DOWNLOAD_UNCUT_AVI);
        else
            files.push_back(GetFile(cut));
        names.push_back(NameRecord(cut.record));
    }
    if (files.empty()) {
        SetCutState(CUT_IDLE);
        return Refuse(GetLangText(L"This format is not supported by the cut!"));
    }
    for (const ChosenRecord& record : FindUncutRecords(std::move(cuts), !single)) {
        leftOut_.emplace(std::ssize(names), DOWNLOAD_UNCUT);
        names.push_back(NameRecord(record));
    }
    SetCutState(CUT_RUNNING);
    if (single ? ChooseFile(files.front()) : ChooseFolder(files))
        return StartExports(std::move(files), names, GetLangText(L"Cut"));
    SetCutState(CUT_IDLE);
    goOn_();
}

// In step the user watches all cameras that have a window, also those that record nothing at this moment.
std::vector<ChosenRecord> CTakeAlong::FindUncutRecords(std::vector<CCutMarks::Cut> cuts, bool ofAll) const {
    const CutSpan marks = cuts.front().marks;
    for (const ChosenRecord& other : inStep_.GetAll()) {
        const auto isOfCamera = [&other](const CCutMarks::Cut& cut) {
            return cut.record.record.IsOfCamera(other.record);
        };
        if (ofAll && std::ranges::none_of(cuts, isOfCamera))
            cuts.push_back({.record = other, .marks = marks, .piece = {}});
    }
    return FindUncut(Records().GetRecords(), cuts);
}

// Its target is only a name yet, without a folder. The second of the last mark belongs to the cut: where both
// stand in it the name tells the next one, else nobody could read its times.
CExportBatch::File CTakeAlong::GetFile(const CCutMarks::Cut& cut) const {
    const auto [start, end] = cut.piece;
    return {cut.record.path,
            L"Cut" + std::to_wstring(std::max(cut.record.record.channel, 0)) +
                NameTimes(CKWDateTime::FromTime(start), CKWDateTime::FromTime(std::max(end, start + 1))) +
                GetSuffix(settings_),
            start, end};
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
                              const wchar_t* title, std::size_t left) {
    if (isAppClosing_) return SetCutState(CUT_IDLE);
    unsaved_ = files.size();
    exports_.Start(std::move(files), settings_.VideoFormat);
    goOn_();
    Around().ShowExports(title, records, left);
}

void CTakeAlong::StopDownload() { exports_.Stop(); }

// The list is there when the first answer comes.
void CTakeAlong::TellLeftOut() {
    for (const auto& [row, why] : std::exchange(leftOut_, {})) Around().SetExportPercent(row, why);
}

void CTakeAlong::OnReady() {
    TellLeftOut();
    exports_.OnReady();
}

void CTakeAlong::OnPercent(int index, int value) {
    // Also one that was there before it could be stopped.
    if (value >= DOWNLOAD_DONE && IsExporting() && !IsCutting()) Records().SetRecordSaved(index);
    if (!exports_.IsExporting(index)) return;
    TellLeftOut();
    exports_.OnPercent(value);
    if (value >= DOWNLOAD_DONE) --unsaved_;
    Around().SetExportPercent(index, value);
}

void CTakeAlong::OnNamed(int index, const std::wstring& path) {
    if (exports_.IsExporting(index)) Around().SetExportName(index, path);
}

// What was marked is needed again only where some of it wasn't saved.
void CTakeAlong::OnStopped() {
    if (!exports_.OnStopped()) return;
    qInfo("++++++  All  StopDownload");
    if (IsCutting() && unsaved_ == 0) marks_.Release();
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

    const std::wstring name = found == windows_.end()
                                  ? Around().NameSliceMoment(time)
                                  : NameMoment(found->second.chosen.record, found->second.start, time);
    const auto type = settings_.SnapFormat == VEXO_MODULE::PM_IMAGE_JPEG ? VEXO_MODULE::PM_IMAGE_JPEG
                                                                         : VEXO_MODULE::PM_IMAGE_BMP;
    const std::wstring start = folder + name + L'_',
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
    ++unsavedPictures_;
    if (isSlice) return Around().SnapSlice(window, *path, type);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SnapPicure, PAGE_MAIN, window, *path, type);
}

void CTakeAlong::OnPictureSaved(int result) {
    if (unsavedPictures_ > 0 && --unsavedPictures_ == 0) Around().ContinueClose();
    if (!result) Refuse(GetLangText(L"The snapshot could not be saved."));
}
