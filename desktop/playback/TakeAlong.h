#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "desktop/playback/CutMarks.h"
#include "desktop/playback/ExportBatch.h"
#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"

class CAppConfig;
class CRecordsInStep;

// What the user takes along as files: snapshots, whole records, or what lies between two marks on the time
// line. Times are seconds since 1970.
class CTakeAlong final : private CPlaybackPart {
public:
    // What plays, alone and in step, is the controller's. `isFree` is false, and has told the user why, while
    // any work goes on; `goOn` is called whenever something that others wait for has ended.
    CTakeAlong(std::weak_ptr<IPlaybackSurroundings> surroundings, std::shared_ptr<CCommonPlayLogic> playLogic,
               const CAppConfig& settings, const PlayWindows& windows, const CRecordsInStep& inStep,
               std::function<bool()> isFree, std::function<void()> goOn);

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
    void SetCutMark(std::uint32_t time, int which) { marks_.Drag(time, which); }
    // Out of the chosen window or out of all, into files that the user names. Their list also names what lies
    // between the marks and isn't cut out.
    void CutRecord(int single);

    // ---- Whole records ----

    // The folder ends with '/'; so many other rows are neither ticked nor saved there. Like a cut it returns
    // when the user has closed the list of the files, and it is busy until the last of them has ended.
    void DownloadRecord(const std::wstring& folder, const std::vector<RecordRow>& rows, std::size_t left = 0);
    // Ends cuts as well. Nothing is left of a file that isn't finished.
    void StopDownload();
    // Cuts or whole records.
    bool IsExporting() const { return exports_.IsRunning(); }

    // ---- What a window shows ----

    // Into the folder of the settings, named after the moment on the time line.
    void SnapPicture(int window);
    // Some aren't on their drive yet.
    bool HasUnsavedPictures() const { return unsavedPictures_ > 0; }

    // ---- For the controller: what plays, and what the play logic answers ----

    // All windows have one position on the time line, or each its own.
    void SetInStep(bool on) { isInStep_ = on; }
    void SetAppClosing() { isAppClosing_ = true; }
    void OnStarted();
    // The user has chosen other records, or closed this window: marks don't stay for what played there.
    void OnRecordsChosen() { marks_.Release(); }
    void OnWindowClosed(int window) { marks_.Release(window); }
    // Records play that didn't before, or no longer, or another window was chosen.
    void OnTimesChanged();
    void OnReady();
    void OnPercent(int index, int value);
    void OnNamed(int index, const std::wstring& path);
    void OnStopped();
    void OnPictureSaved(int result);

private:
    CExportBatch::File GetFile(const CCutMarks::Cut& cut) const;
    std::vector<ChosenRecord> FindUncutRecords(std::vector<CCutMarks::Cut> cuts, bool ofAll) const;
    void TellLeftOut();
    // These tell the user why not.
    bool ChooseFile(CExportBatch::File& file);
    bool ChooseFolder(std::vector<CExportBatch::File>& files);
    bool CanWriteTo(const std::wstring& path) const;
    bool HasRoom(const std::wstring& folder, std::uint64_t bytes, const wchar_t* refusal) const;
    // The records that the files come from have names for people.
    void StartExports(std::vector<CExportBatch::File> files, const std::vector<std::wstring>& records,
                      const wchar_t* title, std::size_t left = 0);

    const CAppConfig& settings_;
    const PlayWindows& windows_;
    const CRecordsInStep& inStep_;
    const std::function<bool()> isFree_;
    const std::function<void()> goOn_;
    bool isInStep_ = false;
    bool isAppClosing_ = false;
    CutState cutState_ = CUT_IDLE;
    CCutMarks marks_;
    CExportBatch exports_;
    std::size_t unsaved_ = 0;           // files of the batch that aren't there yet
    std::map<int, int> leftOut_;        // rows of its list that are none, and why
    std::set<std::wstring> snapshots_;  // all that were asked for: the file may come later
    int unsavedPictures_ = 0;
};
