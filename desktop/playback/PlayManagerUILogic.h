#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "desktop/playback/FisheyeControl.h"
#include "desktop/playback/PlayWindow.h"
#include "desktop/playback/PlaybackPart.h"
#include "desktop/playback/RecordChoice.h"
#include "desktop/playback/RecorderDisks.h"
#include "desktop/playback/RecordsInStep.h"
#include "desktop/playback/TakeAlong.h"
#include "desktop/playmanager/CommonPlayLogic.h"

class CAppConfig;
class IPlaybackSurroundings;

// The playback controller: it knows which record plays in which window, turns what the user does into
// requests to the play logic, and shows the answers. What can't be done now it refuses, and says why.
//
//   controller_ = CPlayManagerUILogic::CreateInstance(weak_from_this(), playLogic, settings);
//   controller_->OnQuarterSecond();  // and OnSecond, as often as they say, from then on
//
// Windows and rows are those of PlaybackSurroundings.h, times are seconds since 1970. It belongs to the GUI
// thread. Answers may come late, twice, in another order or never.
class CPlayManagerUILogic : public ICommonPlayLogicRet, private CPlaybackPart {
public:
    // Registers itself for the answers and events of the main page. The settings must outlive it.
    static std::shared_ptr<CPlayManagerUILogic> CreateInstance(
        std::weak_ptr<IPlaybackSurroundings> surroundings, std::shared_ptr<CCommonPlayLogic> playLogic,
        const CAppConfig& settings);

    // Its parts.
    const CRecordChoice& GetRecordChoice() const { return recordChoice_; }
    CRecorderDisks& GetDisks() { return disks_; }
    CFisheyeControl& GetFisheye() { return fisheye_; }
    CTakeAlong& GetTakeAlong() { return takeAlong_; }

    // Time passes. Without this call, requests that nobody answers are waited for for ever.
    void OnSecond();
    // Nor do windows stop showing what is over.
    void OnQuarterSecond();

    // ---- What it does now ----

    enum Busy {
        BUSY_NONE,
        BUSY_CLOSING,
        BUSY_OPENING,
        BUSY_SEARCHING,
        BUSY_DOWNLOADING,
        BUSY_CUTTING,
        BUSY_FILTERING
    };
    // Whoever wants to play something or change the rows asks first. A reason is also shown, for so long.
    Busy CheckBusy(int milliseconds = 0);

    bool IsClosingFiles() const;
    bool IsOpening() const;
    bool IsSpeedChanging() const { return speedAnswer_.IsDue(second_); }
    // No window has a player or is about to get one, and no files are written.
    bool IsAtRest() const { return windows_.empty() && waiting_.empty() && !takeAlong_.IsExporting(); }
    bool IsWindowPlaying(int window) const;
    // In the order of their windows.
    std::vector<ChosenRecord> GetPlayingRecords() const;

    // The program is closing. What plays must be closed as well.
    void SetAppClosing() {
        isAppClosing_ = true;
        takeAlong_.SetAppClosing();
    }
    bool IsAppClosing() const { return isAppClosing_; }

    // ---- Play and close ----

    // Plays records in windows from this one on; all others close when these were chosen for one moment. In
    // step all cameras that have a window play from the beginning of the first record on, `closeAllInGroup`
    // closes windows without one, and a stream filter other than 0 takes only records of that StreamKind. 1
    // when they will play, -1 when busy or there is nothing to play, -2 when none has a window.
    int PlaySelectedRecords(int firstWindow, const std::vector<ChosenRecord>& records, int closeAllInGroup,
                            int streamFilter);
    // From this time on; 0 is the record's beginning.
    int PlayRecordFromTime(int window, ChosenRecord record, std::uint32_t time);
    int PlayRecordInWindow(int window, const ChosenRecord& record) {
        return PlayRecordFromTime(window, record, 0);
    }
    // The slice preview has closed its players: what waited for that begins.
    void StartPendingPlay() { Continue(); }
    // The record after or before that of the chosen window; in step, where a group of the list begins.
    void PlayAdjacentRecords(int group, int next);

    // Also while it opens. The window stays empty, and so do all after CloseAllChannel.
    void CloseChannel(int window);
    void CloseAllChannel();

    // ---- What plays: pause, steps, speed and direction are for all windows ----

    void Pause(int pause);
    void OneStepPlay(int forward);
    // May come as often as the mouse moves: the newest counts.
    void Seek(int window, std::uint32_t time);
    void SetPlaySpeed(float speed);
    // -1 when it is refused.
    int SetPlayDirection(int forward);
    void SetPlayVolume(int volume, int window);
    void MutePlay(int mute);
    // The sound moves from the old window to the new one; -1 is none.
    void ChangeAudio(int newWindow, int oldWindow);

    // All windows in step, each with the channel that the settings give it. Turned on, it closes all.
    void SetSynPlay(int on);
    bool IsInStep() const { return isInStep_; }

    // ---- How pictures are shown, in all windows ----

    // Lines of the video analysis, by the bits of the setting; 0 is none.
    void ShowTrace(int value);

    // ---- Answers and events of the play logic ----

    void Task_Play_Ret(int result, std::map<int, int> playing, std::map<int, int> failed) override;
    void Task_Stop_Ret(int result, int window) override;
    void Task_SetPlaySpeed_Ret(int result, float speed) override;
    void Task_OneStepPlay_Ret(int result, int forward) override;
    void Task_Seek_Ret(int result, int window) override;
    void Task_SnapPicure_Ret(int result, int window) override;
    void Task_SetFisheyeParameter_Ret(int result) override;
    void Task_GetExternDiskNum_Ret(VEXO_MODULE::EXTERN_DISKS found, int request) override;
    void Task_SearchDiskRecord_Ret(int result, std::vector<_FILE_INFO> videos,
                                   std::vector<_FILE_INFO> snapshots) override;
    void Task_DiskFound_Ret(int disk, VEXO_MODULE::EXTERN_DISK now) override;
    void Task_FormatDisk_Ret(int result) override;
    void DownloadFile_RefDone_Ret() override;
    void Task_DownloadPercent_Ret(int index, int value) override;
    void Task_DownloadName_Ret(int index, std::wstring path) override;
    void Task_StopDownload_Ret(int result) override;
    void OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture, std::shared_ptr<void> token,
                              RENDER_VIDEOINFO overview) override;
    void OnFileRefFinished(int window, int indexCreated, PlayHandle player) override;
    void OnFileEnd(int window, PlayHandle player) override;
    void OnPlayTimeInfoChanged(int window, std::uint32_t start, std::uint32_t end,
                               PlayHandle player) override;
    void OnPlayPositionChanged(int window, std::uint32_t time, PlayHandle player) override;
    void OnMomentChanged(int window, int moment, PlayHandle player) override;
    void OnShowPasswordBox(PlayHandle player) override;
    void OnDeviceError(int window, PlayHandle player) override;
    void OnRecordIncomplete(int window, PlayHandle player) override;
    void OnGPSInfo(int window, VEXO_MODULE::VideoGPS gps) override;
    void OnFishEyeStart(int window, PlayHandle player) override;
    void OnGetFeRegion(PlayHandle player, std::vector<FISHEYE_SUBWIN_REGION> regions, int width,
                       int height) override;

private:
    CPlayManagerUILogic(std::weak_ptr<IPlaybackSurroundings> surroundings,
                        std::shared_ptr<CCommonPlayLogic> playLogic, const CAppConfig& settings);

    // Other work than opening and closing, which nothing may begin to play beside.
    Busy GetOtherWork() const;
    // What plays goes on to its next record while files are written, too.
    bool MayGoOn() const { return GetOtherWork() == BUSY_NONE || GetOtherWork() == BUSY_DOWNLOADING; }

    // Closes what is in the way. The new records begin when that is done.
    void Play(PlayChoice choice, bool closesAll);
    void Open(PlayChoice choice, bool isUsersChoice);
    void Close(int window, PlayWindow& state);
    void Leave(int window, const PlayWindow& state);
    void Forget(int window);  // it has no player any more
    void ShowPlayState();

    // Whatever could be waiting for something is looked at here, after all that may have ended it.
    void Continue();
    void OpenWaiting();
    void GoOn();
    void GoOnInStep();
    void EndPassed(bool isBackward);
    bool HasLast(int id, const PlayWindow& window, bool isBackward) const;
    void EndInStep();
    void GoToGroup(int step);
    void JumpInStep();
    void PostSeeks();

    std::map<int, int> GetPlayingWindows() const;

    void ShowStarted(const std::map<int, int>& started);
    void ShowTimes(int window, PlayWindow& state);
    void TellIncomplete(const ChosenRecord& record);
    void TellUnplayable();
    void TellDoubtful();
    void SetView(int window, PlayView& view, PlayView::Kind kind);
    static PlayView Inherit(const PlayView& view);
    bool HasMoment(int window, PlayWindow& state, std::uint32_t shown);
    PlayView::Kind GetDueView(int window, const PlayWindow& state) const;
    // The window whose player this is now, or null: events of older players come late.
    std::pair<const int, PlayWindow>* FindPlayer(PlayHandle player);
    // The browser lists another place now: the record plays to its end, and nothing follows it.
    bool IsLeft(const PlayWindow& window) const { return !recordChoice_.IsListed(window.chosen); }
    void PostSpeed();
    void PostDirection(int forward);

    int second_ = 0, quarter_ = 0;
    PlayWindows windows_;
    int lastRequest_ = 0;
    PlayHandle newestPlayer_ = 0;
    PlayChoice waiting_;  // until its windows are empty and the slice preview has closed
    PendingAnswer waitingSince_;
    bool isGoingBack_ = false;  // the user has chosen the previous record
    bool wasAtRest_ = true;
    bool isAppClosing_ = false;
    std::vector<std::wstring> incomplete_;  // records that ended early since the user has chosen some
    std::vector<ChosenRecord> encrypted_;   // the first of each camera since then
    bool isDoubtTold_ = false;              // the same

    bool isPaused_ = false, isBackward_ = false;
    int trace_ = 0;  // as the play logic was told
    float speed_ = 1;
    PendingAnswer speedAnswer_;

    bool isInStep_ = false;
    PlaySeek groupSeek_;
    CRecordsInStep inStep_;

    CRecordChoice recordChoice_;
    CRecorderDisks disks_;
    CFisheyeControl fisheye_;
    CTakeAlong takeAlong_;
};
