// What the play logic answers and what happens in the windows.

#include <QtDebug>
#include <algorithm>
#include <ranges>

#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"
#include "desktop/records/RecordType.h"

using namespace LumaplayBase;
using State = PlayWindow::State;

// ---- Answers ----

void CPlayManagerUILogic::Task_Play_Ret(int result, std::map<int, int> playing, std::map<int, int> failed) {
    qDebug("+++++  Task_Play_Ret , bSec:%d", result);
    // An answer counts only while its window is still opening with the same request. If window 2
    // was asked with request 7 and then again with 8, the pair {2, 7} is dropped and {2, 8} stays.
    // What remains is surely in windows_, so at() finds it below.
    const auto isOther = [this](const auto& each) {
        const auto found = windows_.find(each.first);
        return found == windows_.end() || found->second.state != State::opening ||
               found->second.request != each.second;
    };
    std::erase_if(playing, isOther);
    std::erase_if(failed, isOther);
    if (playing.empty() && failed.empty()) return;
    bool isRefused = false;
    for (const auto& [id, request] : failed) {
        PlayWindow& window = windows_.at(id);
        // LeaveOut comes before Forget, while the window still holds its record. After Forget the
        // reference must not be used again, hence the continue.
        inStep_.LeaveOut(window.chosen);
        if (window.chosen.record.kibibytes != 0) {
            isRefused = true;
            Forget(id);
            continue;
        }
        // An empty record is over at once, and the next one follows.
        window.state = State::playing;
        window.answer.Clear();
        window.hasEnded = true;
        TellIncomplete(window.chosen);
    }
    // Each started window is marked as playing before ShowStarted runs, since that posts the list
    // of playing windows and updates what is shown for the whole group.
    for (const auto& [id, request] : playing) {
        windows_.at(id).state = State::playing;
        windows_.at(id).answer.Clear();
    }
    if (!playing.empty()) ShowStarted(playing);
    ShowPlayState();
    // Comes after the states are set, so that the empty records marked as ended above are seen and
    // can be followed by the next.
    Continue();
    TellDoubtful();
    if (isRefused && result < 0) return disks_.TellDiskGone();
    if (isRefused) Refuse(GetLangText(L"Failed to open the record!Please check the disk..."));
}

// Needs at least one entry, as it reads the first and the last, and each id must be in windows_.
void CPlayManagerUILogic::ShowStarted(const std::map<int, int>& started) {
    for (const auto& [id, request] : started) {
        PlayWindow& window = windows_.at(id);
        if (window.isUsersChoice && window.view.kind == PlayView::empty && !window.view.isElsewhere)
            SetView(id, window.view, PlayView::loading);
        Records().SetRecordHighlight(window.chosen, true);
        ShowTimes(id, window);
    }
    // The first window speaks for the whole batch: it decides whether focus, direction and speed
    // are treated as a new choice of the user.
    const bool isUsersChoice = windows_.at(started.begin()->first).isUsersChoice;
    const int focus = Windows().GetFocusWindow();
    // The highest started window gets the focus, but never one beyond the layout: with windows 0
    // to 5 started and four shown, it is window 3.
    if (isUsersChoice)
        Windows().SetFocusWindow(std::min(started.rbegin()->first, Windows().GetWindowCount() - 1));
    // A window that gets the focus is heard by that.
    if (focus == Windows().GetFocusWindow() && started.contains(focus)) ChangeAudio(focus, -1);

    if (isInStep_)
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GroupSyn, PAGE_MAIN, GetPlayingWindows(),
                     1);
    // Nobody else is disturbed by a record that follows another.
    if (isUsersChoice || started.size() == windows_.size()) {
        if (isUsersChoice) PlayBar().UncheckReverse();
        // A new choice of the user starts forward. Records that merely follow keep the direction,
        // and get here only when no other window is playing along.
        PostDirection(isUsersChoice || !isBackward_);
        SetPlaySpeed(PlayBar().ReadSliderSpeed());
    }
    // Play may have been paused before these windows started; they must stand still like the rest.
    if (isPaused_) Pause(1);
    takeAlong_.OnStarted();
}

void CPlayManagerUILogic::Task_Stop_Ret(int, int window) {
    const auto found = windows_.find(window);
    // Only a window that is closing waits for this answer. One that has been opened again since
    // must not be forgotten by a late one.
    if (found == windows_.end() || found->second.state != State::closing) return;
    Forget(window);
    Continue();
    ShowPlayState();
}

void CPlayManagerUILogic::Task_SetPlaySpeed_Ret(int result, float speed) {
    // An answer for an earlier speed must not end the wait for the latest one.
    if (speed == speed_) speedAnswer_.Clear();
    if (!result && speed < 0) PlayBar().ShowNormalSpeed();
}

// Some records can't go back before they have been read.
void CPlayManagerUILogic::Task_OneStepPlay_Ret(int result, int forward) {
    if (result) return;
    qDebug("++++  Task_OneStepPlay_Ret : Failed to play single frame...");
    // Going back can fail for lack of an index only where there is something to go back to. A
    // window still at the start of its record does not call for the message.
    const auto lacksIndex = [](const auto& each) {
        const PlayWindow& window = each.second;
        return !window.isIndexed && window.view.newest.time > window.start;
    };
    if (!forward && std::ranges::any_of(windows_, lacksIndex))
        Refuse(GetLangText(L"Exist records have not create reference,wait please..."));
}

void CPlayManagerUILogic::Task_Seek_Ret(int result, int window) {
    qDebug("+++++  CPlayManagerUILogic::Task_Seek_Ret, bSec:%d, WinID:%d", result, window);
    const auto found = windows_.find(window);
    // An answer that no seek of this window is waiting for is taken as that of the common seek, if
    // the windows are in step; otherwise it is dropped.
    const bool isWindows = found != windows_.end() && found->second.seek.answer.IsDue(second_);
    if (!isWindows && !isInStep_) return;
    PlaySeek& seek = isWindows ? found->second.seek : groupSeek_;
    seek.answer.Clear();
    Continue();
}

void CPlayManagerUILogic::Task_GetExternDiskNum_Ret(VEXO_MODULE::EXTERN_DISKS found, int request) {
    disks_.OnCounted(std::move(found), request);
}

void CPlayManagerUILogic::Task_SearchDiskRecord_Ret(int result, std::vector<_FILE_INFO> videos,
                                                    std::vector<_FILE_INFO> snapshots) {
    disks_.OnSearched(result != 0, videos, snapshots);
}

void CPlayManagerUILogic::Task_DiskFound_Ret(int disk, VEXO_MODULE::EXTERN_DISK now) {
    disks_.OnFound(disk, std::move(now));
}

void CPlayManagerUILogic::Task_FormatDisk_Ret(int result) { disks_.OnFormatted(result); }

void CPlayManagerUILogic::Task_SetFisheyeParameter_Ret(int result) {
    if (!result) Refuse(GetLangText(L"Lack of memory,please decrease playing video!"));
}

void CPlayManagerUILogic::Task_SnapPicure_Ret(int result, int) { takeAlong_.OnPictureSaved(result); }

void CPlayManagerUILogic::DownloadFile_RefDone_Ret() { takeAlong_.OnReady(); }
void CPlayManagerUILogic::Task_DownloadPercent_Ret(int index, int value) {
    takeAlong_.OnPercent(index, value);
}
void CPlayManagerUILogic::Task_DownloadName_Ret(int index, std::wstring path) {
    takeAlong_.OnNamed(index, path);
}
void CPlayManagerUILogic::Task_StopDownload_Ret(int) { takeAlong_.OnStopped(); }

// ---- Events ----

std::pair<const int, PlayWindow>* CPlayManagerUILogic::FindPlayer(PlayHandle player) {
    const auto found = windows_.find(playLogic_->GetWinIDByHandle(PAGE_MAIN, player));
    // Noted even when the event itself is dropped below. Handles are compared by size: with
    // olderPlayers at 12, an event of player 12 is left over from an earlier record, and one of 13
    // belongs to the present record.
    newestPlayer_ = std::max(newestPlayer_, player);
    const bool isHere = found != windows_.end() && found->second.state != State::closing &&
                        player > found->second.olderPlayers;
    // Points into the map itself, so it must not be used once the entry has been removed.
    return isHere ? &*found : nullptr;
}

void CPlayManagerUILogic::OnFileRefFinished(int id, int indexCreated, PlayHandle player) {
    qDebug("+++++ OnFileRefFinished , nWinID: %d, bIndexCreated: %d ", id, indexCreated);
    auto* const found = FindPlayer(player);
    if (!found) return;
    PlayWindow& window = found->second;
    if (indexCreated) {
        window.isIndexed = true;
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SaveRef, PAGE_MAIN, player,
                     window.chosen.path);
    }
    window.chosen.startAt = 0;
    PostSeeks();
}

void CPlayManagerUILogic::OnFileEnd(int, PlayHandle player) {
    auto* const found = FindPlayer(player);
    // Going backward in step, play should arrive at the start of a record. An event from a window
    // that is nearer to the end is therefore not taken as the end of its play.
    if (!found || (isInStep_ && isBackward_ && found->second.IsNearerToEnd())) return;
    found->second.hasEnded = true;
    found->second.ended = quarter_;
    Continue();
}

void CPlayManagerUILogic::OnPlayTimeInfoChanged(int, std::uint32_t start, std::uint32_t end,
                                                PlayHandle player) {
    auto* const found = FindPlayer(player);
    if (!found) return;
    // Times that make no sense are told and dropped; the window keeps those it had.
    if (end == 0 || end < start) return Around().ShowNotification(GetLangText(L"Wrong Play Time!"), 3000);
    // A start of 0 means times without a date, which are laid on today: 0 to 600 becomes midnight
    // to midnight plus 600. The start and the end must be moved alike.
    const std::uint32_t day = start == 0 ? KW_SOFT_BASE::GetTodayStartTime() : 0;
    // Set by the first times alone, since end is 0 only until then. A later report may move start,
    // but begin stays.
    if (found->second.end == 0) found->second.begin = start + day;
    found->second.start = start + day;
    found->second.end = end + day;
    // A window still opening gets its row later, from ShowStarted.
    if (found->second.state == State::playing) ShowTimes(found->first, found->second);
    PostSeeks();
}

void CPlayManagerUILogic::ShowTimes(int id, PlayWindow& window) {
    if (window.end == 0) return;
    // The flag is read and set in one step, so the jumps below happen once for each row. Later
    // reports of times refresh the row without pulling the handle back to startAt.
    const bool isNew = !std::exchange(window.hasRow, true);
    TimeLine().SetChannelRecord(id, window.chosen.record, window.start, window.end);
    if (isNew && window.chosen.startAt > window.start) TimeLine().SetPosition(id, window.chosen.startAt);
    // With a start of 1000, a startAt of 0 shows 1000 and a startAt of 1500 shows 1500.
    if (isNew && window.isUsersChoice) TimeLine().ShowTime(id, std::max(window.start, window.chosen.startAt));
    takeAlong_.OnTimesChanged();
}

void CPlayManagerUILogic::OnPlayPositionChanged(int id, std::uint32_t time, PlayHandle player) {
    const bool isGroup = player == 0;
    auto* const found = isGroup ? nullptr : FindPlayer(player);
    // Player 0 stands for the whole group and counts only in step. Past this line a single window
    // has been found and is playing, so the next line may use it.
    if (time == 0 || (isGroup ? !isInStep_ : !found || found->second.state != State::playing)) return;
    // During a seek the reported time may still be that of the old place, and would throw the
    // handle back.
    if ((isInStep_ ? groupSeek_ : found->second.seek).IsAsked(second_)) return;
    if (isGroup && !inStep_.Follow(time, second_, isBackward_ ? -speed_ : speed_)) return;
    if (found && !HasMoment(found->first, found->second, time)) return;
    if (found) found->second.hasPlayed = true;
    TimeLine().SetPosition(isGroup ? -1 : id, time);
    if (!isGroup) return;
    Continue();
    TellDoubtful();
}

void CPlayManagerUILogic::OnShowPasswordBox(PlayHandle player) {
    const auto* const found = FindPlayer(player);
    if (!found) return;
    // A copy, because closing the channel may remove the entry that found points to.
    const ChosenRecord record = found->second.chosen;
    CloseChannel(found->first);
    const bool isCameraKnown = record.record.channel >= 0;  // names of files may not tell it
    const auto isOfCamera = [&](const ChosenRecord& told) { return told.record.IsOfCamera(record.record); };
    // One notice for each known camera is enough. A channel below 0 is no known camera, so such a
    // record is told each time.
    if (isCameraKnown && std::ranges::any_of(encrypted_, isOfCamera)) return;
    encrypted_.push_back(record);
    std::ranges::stable_sort(encrypted_, {}, [](const ChosenRecord& told) { return told.record.channel; });
    TellUnplayable();
}

void CPlayManagerUILogic::OnDeviceError(int, PlayHandle player) {
    if (FindPlayer(player)) disks_.TellDiskGone();
}

void CPlayManagerUILogic::OnRecordIncomplete(int, PlayHandle player) {
    if (const auto* const found = FindPlayer(player)) TellIncomplete(found->second.chosen);
}

void CPlayManagerUILogic::TellIncomplete(const ChosenRecord& record) {
    const std::wstring ended = NameRecord(record);
    // Taking the name out and adding it at the end keeps each name once and the newest last, which
    // the reversed list in TellUnplayable relies on. With eight names it shows the eighth down to
    // the third.
    std::erase(incomplete_, ended);  // another window may have played it before
    incomplete_.push_back(ended);
    TellUnplayable();
}

// Play goes on, so that more can follow before the user has read of this. All are named, up to what the
// notice has room for: at most one encrypted record for each window, and the newest of the others.
void CPlayManagerUILogic::TellUnplayable() {
    constexpr std::size_t kMostNames = 6;
    std::wstring text;
    if (!encrypted_.empty()) text = GetLangText(L"Don't support playing encrypted video!");
    for (const ChosenRecord& record : encrypted_) text += L'\n' + NameRecord(record);
    if (!encrypted_.empty() && !incomplete_.empty()) text += L"\n\n";
    if (!incomplete_.empty()) text += GetLangText(L"Incomplete records:");
    if (incomplete_.size() > kMostNames) text += L"\n…";
    for (const std::wstring& name : incomplete_ | std::views::reverse | std::views::take(kMostNames))
        text += L'\n' + name;
    Refuse(text.c_str());
}

// Once is enough: a folder can be like that all day.
void CPlayManagerUILogic::TellDoubtful() {
    // The flag is tested last, so it is used up only when there really is a doubt to tell.
    if (isInStep_ && inStep_.IsDoubtful() && !std::exchange(isDoubtTold_, true))
        Refuse(GetLangText(L"Several records of this time."));
}

void CPlayManagerUILogic::OnGPSInfo(int window, VEXO_MODULE::VideoGPS gps) {
    if (IsWindowPlaying(window)) Around().AddTrackPoint(window, gps);
}

void CPlayManagerUILogic::OnFishEyeStart(int, PlayHandle player) {
    // The window is the one found by the player's handle, not the number that comes with the
    // event, and late events of older players are dropped.
    if (const auto* const found = FindPlayer(player)) fisheye_.OnStarted(found->first);
}

void CPlayManagerUILogic::OnGetFeRegion(PlayHandle player, std::vector<FISHEYE_SUBWIN_REGION> regions,
                                        int width, int height) {
    if (const auto* const found = FindPlayer(player))
        fisheye_.OnRegions(found->first, std::move(regions), width, height);
}
