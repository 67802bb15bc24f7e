// Records that the user takes along as files: whole ones of a recorder disk, or what lies between the marks.

#include <QtDebug>
#include <algorithm>
#include <cwchar>
#include <filesystem>
#include <iterator>
#include <memory>
#include <system_error>
#include <utility>

#include "desktop/base/AppConfig.h"
#include "desktop/base/LangText.h"
#include "desktop/base/TargetFolder.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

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

}  // namespace

// ---- Whole records ----

void CPlayManagerUILogic::DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows) {
    if (!CanWriteTo(folder)) return;
    std::vector<CExportBatch::File> files;
    for (const RecordRow& row : rows)
        files.push_back({row.GetPath(), folder + L"ExternDisk_ch" + std::to_wstring(row.channel) +
                                            NameTimes(row.GetNotedStart(), row.GetNotedEnd()) +
                                            GetSuffix(settings_)});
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
            files.push_back(GetCut(window));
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

// Its target is only a name yet, without a folder.
CExportBatch::File CPlayManagerUILogic::GetCut(const PlayWindow& window) const {
    const Seconds cut = FitMarks({cutMarks_[0], cutMarks_[1]}, {window.start, window.end});
    return {window.chosen.path,
            L"Cut" + std::to_wstring(std::max(window.chosen.record.channel, 0)) +
                NameTimes(CKWDateTime::FromTime(cut.start), CKWDateTime::FromTime(cut.end)) +
                GetSuffix(settings_),
            cut.start, cut.end};
}

bool CPlayManagerUILogic::ChooseFile(CExportBatch::File& file) {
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

bool CPlayManagerUILogic::ChooseFolder(std::vector<CExportBatch::File>& files) {
    const std::wstring folder = Around().AskForFolder();
    if (!CanWriteTo(folder)) return false;
    for (auto& file : files) file.target.insert(0, folder);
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
    if (!exports_.IsExporting(index)) return;
    exports_.OnPercent(value);
    Around().SetExportPercent(index, value);
}

void CPlayManagerUILogic::Task_DownloadName_Ret(int index, std::wstring path) {
    if (exports_.IsExporting(index)) Around().SetExportName(index, path);
}

void CPlayManagerUILogic::Task_StopDownload_Ret(int) {
    if (!exports_.OnStopped()) return;
    qInfo("++++++  All  StopDownload");
    SetCutState(CUT_IDLE);
    if (exports_.IsDiskGone()) Around().ClearRecordList();
    Continue();
}
