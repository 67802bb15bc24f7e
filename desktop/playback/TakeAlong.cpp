// Records that the user takes along as files: whole ones of a recorder disk, or what lies between the marks.

#include <QtDebug>
#include <algorithm>
#include <chrono>
#include <cwchar>
#include <iterator>
#include <memory>
#include <set>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/base/TargetFolder.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using KW_SOFT_BASE::CKWDateTime;

namespace {

namespace chrono = std::chrono;

// ---- The seconds to cut out ----

struct Seconds {
    std::uint32_t start, end;

    bool Touches(const Seconds& other) const { return start <= other.end && end >= other.start; }
};

chrono::sys_days GetDay(std::uint32_t time) {
    const CKWDateTime date = CKWDateTime::FromTime(time);
    return chrono::year(date.year) / date.month / date.day;
}

// The same time of a clock on another day: days are not always 24 hours long.
std::uint32_t MoveToDay(std::uint32_t time, chrono::sys_days to) {
    const chrono::year_month_day day = to;
    CKWDateTime date = CKWDateTime::FromTime(time);
    date.year = static_cast<int>(day.year());
    date.month = static_cast<int>(static_cast<unsigned>(day.month()));
    date.day = static_cast<int>(static_cast<unsigned>(day.day()));
    return date.ToTime();
}

// Marks beside a record mean the same time of its own day: the first on which there is something to cut.
// Where no day has any they stay as they are, and the export finds nothing between them.
Seconds FitMarks(const Seconds& marks, const Seconds& record) {
    Seconds moved = marks;
    const chrono::days first = GetDay(record.start) - GetDay(marks.end);
    for (const chrono::days days : {first, first + chrono::days(1)}) {
        if (moved.Touches(record)) break;
        moved = {MoveToDay(marks.start, GetDay(marks.start) + days),
                 MoveToDay(marks.end, GetDay(marks.end) + days)};
    }
    if (!moved.Touches(record)) return marks;
    // In a night that leaves an hour out, the marks can change places.
    const std::uint32_t start = std::max(moved.start, record.start);
    return {start, std::clamp(moved.end, start, record.end)};
}

// ---- Names ----

// "_20240315090000_20240315100000"
std::wstring NameTimes(const CKWDateTime& start, const CKWDateTime& end) {
    std::wstring name;
    for (const CKWDateTime& time : {start, end}) {
        wchar_t text[80];
        std::swprintf(text, std::size(text), L"_%04d%02d%02d%02d%02d%02d", time.year, time.month, time.day,
                      time.hour, time.minute, time.second);
        name += text;
    }
    return name;
}

const wchar_t* GetSuffix(const CAppConfig& settings) {
    constexpr int kAvi = 1;
    return settings.VideoFormat == kAvi ? L".avi" : L".zav";
}

// Records can have the same channel and times, and one that is cut can lie where the files go.
void SetTargets(std::vector<CExportBatch::File>& files, const std::wstring& folder, const wchar_t* suffix) {
    std::set<std::wstring> taken;
    for (const auto& file : files) taken.insert(file.source);
    for (auto& file : files) {
        const std::wstring name = folder + file.target;
        file.target = name + suffix;
        for (int next = 1; !taken.insert(file.target).second; ++next)
            file.target = name + L"[" + std::to_wstring(next) + L"]" + suffix;
    }
}

}  // namespace

// ---- Whole records ----

void CPlayManagerUILogic::DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows) {
    if (!CanWriteTo(folder)) return;
    std::vector<CExportBatch::File> files;
    for (const RecordRow& row : rows)
        files.push_back(
            {row.GetPath(), L"ExternDisk_ch" + std::to_wstring(row.channel) + NameTimes(row.start, row.end)});
    SetTargets(files, folder, GetSuffix(settings_));
    StartExports(std::move(files), GetLangText(L"Download"));
}

// ---- Cuts ----

void CPlayManagerUILogic::CutRecord(int single) {
    if (CheckBusy() != BUSY_NONE) return;
    if (!FindCutRange()) {
        SetCutState(CUT_MARKS);
        return Refuse(GetLangText(L"No record played..."));
    }
    if (cutState_ != CUT_MARKS) return SetCutState(CUT_IDLE);
    const auto focus = windows_.find(Around().GetFocusWindow());
    if (single && (focus == windows_.end() || !focus->second.HasTimes()))
        return Refuse(GetLangText(L"No record played in focus window..."));

    std::vector<CExportBatch::File> files;
    for (const auto& [id, window] : windows_)
        if (window.HasTimes() && window.chosen.record.fileKind != VEXO_OBJECT_AVI &&
            (!single || id == focus->first))
            files.push_back(GetCut(id, window));
    if (files.empty()) {
        SetCutState(CUT_IDLE);
        return Refuse(GetLangText(L"This format is not supported by the cut!"));
    }
    SetCutState(CUT_RUNNING);
    if (single ? ChooseFile(files.front()) : ChooseFolder(files))
        return StartExports(std::move(files), GetLangText(L"Cut"));
    SetCutState(CUT_IDLE);
    Continue();
}

// Its target is only a name yet.
CExportBatch::File CPlayManagerUILogic::GetCut(int id, const PlayWindow& window) const {
    const Seconds cut = FitMarks({cutMarks_[0], cutMarks_[1]}, {window.start, window.end});
    return {window.chosen.path,
            L"Cut" + std::to_wstring(id) +
                NameTimes(CKWDateTime::FromTime(cut.start), CKWDateTime::FromTime(cut.end)),
            cut.start, cut.end};
}

bool CPlayManagerUILogic::ChooseFile(CExportBatch::File& file) {
    file.target = Around().AskForFile((file.target + GetSuffix(settings_)).c_str());
    return CanWriteTo(file.target);
}

bool CPlayManagerUILogic::ChooseFolder(std::vector<CExportBatch::File>& files) {
    const std::wstring folder = Around().AskForFolder();
    if (!CanWriteTo(folder)) return false;
    SetTargets(files, folder, GetSuffix(settings_));
    return true;
}

// ---- Both ----

// A folder ends with '/'. The path is empty when the user has chosen none.
bool CPlayManagerUILogic::CanWriteTo(const std::wstring& path) const {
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

bool CPlayManagerUILogic::HasRoom(const std::wstring& folder, std::uint64_t bytes,
                                  const wchar_t* refusal) const {
    const auto tried = std::make_shared<TargetFolder>();
    return Around().RunBeside([=] { *tried = TryTargetFolder(folder); }) &&
           CanWriteInto(folder, *tried, bytes, refusal,
                        [this](const wchar_t* text) { Around().ShowMessage(text); });
}

// The program may have been closed while the user chose a target.
void CPlayManagerUILogic::StartExports(std::vector<CExportBatch::File> files, const wchar_t* title) {
    if (isAppClosing_) return SetCutState(CUT_IDLE);
    std::vector<std::wstring> names;
    for (const auto& file : files) names.push_back(file.source);
    exports_.Start(std::move(files), settings_.VideoFormat);
    Continue();
    Around().ShowExports(title, names);
}

void CPlayManagerUILogic::StopDownload() { exports_.Stop(); }

void CPlayManagerUILogic::DownloadFile_RefDone_Ret() { exports_.OnReady(); }

void CPlayManagerUILogic::Task_DownloadPercent_Ret(int index, int value) {
    if (exports_.OnPercent(index, value)) Around().SetExportPercent(index, value);
}

void CPlayManagerUILogic::Task_StopDownload_Ret(int) {
    if (!exports_.OnStopped()) return;
    qInfo("++++++  All  StopDownload");
    SetCutState(CUT_IDLE);
    if (exports_.IsDiskGone()) Around().ClearRecordList();
    Continue();
}
