#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "desktop/playback/ExportBatch.h"
#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"

class CAppConfig;

// What the user takes along as files: snapshots, whole records, or what lies between two marks on the time
// line. Times are seconds since 1970.
class CTakeAlong final : private CPlaybackPart {
public:
    // What plays is the controller's. `isFree` is false, and has told the user why, while any work goes on;
    // `goOn` is called whenever something that others wait for has ended.
    CTakeAlong(std::weak_ptr<IPlaybackSurroundings> surroundings, std::shared_ptr<CCommonPlayLogic> playLogic,
               const CAppConfig& settings, const PlayWindows& windows, std::function<bool()> isFree,
               std::function<void()> goOn);

    // ---- The range to cut out ----

    enum CutState { CUT_IDLE = 0, CUT_MARKS = 1, CUT_RUNNING = 2 };
    void SetCutState(CutState state);
    CutState GetCutState() const { return cutState_; }
    bool IsCutting() const { return cutState_ == CUT_RUNNING; }
    // The cut button: shows the marks, or hides them again.
    void SelectCutTimeRange();
    // The next press of the cut button shows them where they were.
    void HideCutMarks();
    // The user has moved the left (0) or the right mark (1).
    void SetCutMark(std::uint32_t time, int which);
    // Out of the chosen window or out of all, into files that the user names.
    void CutRecord(int single);

    // ---- Whole records ----

    // The folder ends with '/'. Like a cut it returns when the user has closed the list of the files, and it
    // is busy until the last of them has ended.
    void DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows);
    // Ends cuts as well. Nothing is left of a file that isn't finished.
    void StopDownload();
    // Cuts or whole records.
    bool IsExporting() const { return exports_.IsRunning(); }

    // ---- What a window shows ----

    // Into the folder of the settings, named after the moment on the time line.
    void SnapPicture(int window);

    // ---- For the controller: what plays, and what the play logic answers ----

    // All windows have one position on the time line, or each its own.
    void SetInStep(bool on) { isInStep_ = on; }
    void SetAppClosing() { isAppClosing_ = true; }
    void OnStarted();
    // Records play that didn't before, or no longer, or another window was chosen.
    void OnTimesChanged();
    void OnReady() { exports_.OnReady(); }
    void OnPercent(int index, int value);
    void OnNamed(int index, const std::wstring& path);
    void OnStopped();

private:
    const PlayWindow* FindCutRange() const;
    bool AreMarksHeld(const PlayWindow& range) const;  // by the records that play, with something of this one
    CExportBatch::File GetCut(const PlayWindow& window) const;
    // These tell the user why not.
    bool ChooseFile(CExportBatch::File& file);
    bool ChooseFolder(std::vector<CExportBatch::File>& files);
    bool CanWriteTo(const std::wstring& path) const;
    bool HasRoom(const std::wstring& folder, std::uint64_t bytes, const wchar_t* refusal) const;
    // The records that the files come from have names for people.
    void StartExports(std::vector<CExportBatch::File> files, const std::vector<std::wstring>& records,
                      const wchar_t* title);

    const CAppConfig& settings_;
    const PlayWindows& windows_;
    const std::function<bool()> isFree_;
    const std::function<void()> goOn_;
    bool isInStep_ = false;
    bool isAppClosing_ = false;
    CutState cutState_ = CUT_IDLE;
    std::array<std::uint32_t, 2> cutMarks_{};
    CExportBatch exports_;
    std::set<std::wstring> snapshots_;  // all that were asked for: the file may come later
};
