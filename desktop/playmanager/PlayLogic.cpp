/*
 * Carries out what pages ask for. A task looks its page up with Find, drops the request when there
 * is none, acts on the page's windows or on the manager, and in many cases posts the outcome to
 * the page's listener through answers_. A record comes to play through PlayRecord, which empties
 * the window, makes a new player and hands it the index, start time, sound, speed and trace that
 * were kept for it. Speed, trace and group are shared by the pages, while volume, mute and the
 * heard window belong to one page. The calls at the end come from the GUI thread, which is why
 * Find locks.
 */
#include "desktop/playmanager/PlayLogic.h"

#include <QDebug>
#include <algorithm>
#include <utility>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/TimerManager.h"
#include "desktop/playmanager/SnapshotFile.h"
#include "infra/Utils/Path.h"

using Answers = ICommonPlayLogicRet;
using KW_SOFT_BASE::ToUtf8;

std::shared_ptr<CCommonPlayLogic> CreatePlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module) {
    return std::make_shared<CPlayLogic>(std::move(module));
}

CPlayLogic::CPlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module)
    : module_(std::move(module)),
      manager_(std::make_shared<CPlayManager>(module_)),
      disks_(*module_, answers_) {}

// The caller shares the page, so it stays whole to the end of his work even when it is registered
// anew meanwhile.
std::shared_ptr<CPlayLogic::Page> CPlayLogic::Find(PAGE_INDEX page) const {
    const std::lock_guard lock(mutex_);
    const auto found = pages_.find(page);
    return found == pages_.end() ? nullptr : found->second;
}

void CPlayLogic::Task_RegisterFeedBackObject(PAGE_INDEX page, std::shared_ptr<ICommonPlayLogicRet> listener) {
    answers_.Register(page, std::move(listener));
    auto anew = std::make_shared<Page>(manager_);
    const std::lock_guard lock(mutex_);
    // After the swap the old page, if any, is in anew, which was made before the lock and so goes
    // after it. Ending the old players, which can take time, thus keeps nobody waiting in Find.
    pages_[page].swap(anew);
}

// ---- Records in windows ----

void CPlayLogic::Task_Play(PAGE_INDEX page, std::map<int, int> windows, std::vector<VEXO_OBJECT_TYPE>,
                           std::vector<std::wstring> paths) {
    const auto on = Find(page);
    if (!on) return;
    std::map<int, int> playing, failed;
    std::optional<bool> isDiskGone;
    auto path = paths.begin();
    for (const auto& [window, value] : windows) {
        // Paths go to windows in ascending order of their numbers. With windows 2 and 5 and a
        // single path, 2 gets it, while 5 counts as failed without being touched: what plays there
        // goes on.
        const bool plays = path != paths.end() && PlayRecord(page, *on, window, *path++, isDiskGone);
        (plays ? playing : failed).emplace(window, value);
    }
    // The answer is -1 when the disk of a failed record has gone, even if other windows play; else
    // 1 when at least one plays and 0 when none does. The values that came with the windows go
    // back unchanged.
    answers_.Post(page, &Answers::Task_Play_Ret, isDiskGone.value_or(false) ? -1 : int{!playing.empty()},
                  playing, failed);
}

void CPlayLogic::Task_PlayFrom(PAGE_INDEX page, int window, std::uint32_t time) {
    // Kept until a record is opened in this window. A second call before that replaces the time.
    if (const auto on = Find(page)) on->starts[window] = time;
}

bool CPlayLogic::PlayRecord(PAGE_INDEX page, Page& on, int window, const std::wstring& path,
                            std::optional<bool>& isDiskGone) {
    {
        const auto index = CPlayManager::FindIndex(path);  // the window may play this very record
        CloseWindow(on, window);
        on.info.CreatePlayer(window, answers_.Listener(page));
        // The index has to be there before the record is opened, or the whole record would be read
        // to make one.
        if (!index.empty()) on.windows.SetRefValue(window, index);
    }
    // Both read the disk, which can take its time.
    qDebug("++++  CCommonPlayLogic::Task_Play, Open, WinID:%d", window);
    // Taken out of the map whether opening succeeds or not, so a start time counts for one attempt
    // and can't move a later record.
    const auto start = on.starts.extract(window);
    const bool isOpen = on.windows.OpenFile(window, ToUtf8(path)) != 0;
    if (isOpen && start) on.windows.SeekByTime(window, start.mapped());
    // Before it plays, so that its first words aren't lost.
    if (isOpen && window == on.info.heard && !on.info.isMute) BeHeard(on, window);
    const bool plays = isOpen && on.windows.Play(window);
    // The test is whether there is an answer yet, not what it says: after false as after true,
    // further failures in the same Task_Play don't look for the disk again.
    if (!isOpen && !isDiskGone && Quzon::Infra::isDiskRecord(ToUtf8(path)))
        isDiskGone = on.windows.IsDiskGone(window);
    qDebug("++++  CCommonPlayLogic::Task_Play, Play  Over, WinID:%d", window);
    if (plays) {
        // A new player knows nothing of what was set before. It goes on with key frames alone if
        // this window was too slow for more, and gets the speed chosen last, so that it runs like
        // the windows beside it.
        manager_->KeepPace(on.info.GetHandle(window));
        on.windows.SetSpeed(window, speed_);
    } else {
        // Leaves the window without a player, so that lookups give 0 for it rather than a player
        // with no record.
        on.info.DestroyPlayer(window);
    }
    if (trace_ != 0) on.windows.OpenIVSTrack(window, trace_);
    return plays;
}

// Out of the group first: its port can play another record as soon as it is closed.
int CPlayLogic::CloseWindow(Page& page, int window) {
    const PlayHandle player = page.info.GetHandle(window);
    if (player == 0) return 0;
    // The manager finds the player by its handle, which works only until DestroyPlayer below;
    // after that it could no longer be taken out of the group.
    if (isInStep_) manager_->GroupPlay_DelFromPlayGroup(group_, player);
    qDebug("++++ CCommonPlayLogic::Task_Stop  Stop Begin , WinID:%d", window);
    page.info.DestroyPlayer(window);
    qDebug("++++ CCommonPlayLogic::Task_Stop  Close End , WinID:%d", window);
    return 1;
}

void CPlayLogic::Task_Stop(PAGE_INDEX page, int window) {
    if (const auto on = Find(page))
        answers_.Post(page, &Answers::Task_Stop_Ret, CloseWindow(*on, window), window);
}

void CPlayLogic::Task_Pause(PAGE_INDEX page, int pause) {
    const auto on = Find(page);
    if (!on) return;
    answers_.Post(page, &Answers::Task_Pause_Ret, pause ? on->windows.Pause() : on->windows.Resume(), pause);
    // Positions come about once a second otherwise. Asking now shows at once where the pictures
    // stopped.
    if (pause) manager_->Task_OnTimer();
}

// The faster records play, the more often they tell where: the time line keeps up with the pictures.
void CPlayLogic::KeepSpeed(float speed) {
    constexpr float kSecond = 1001, kMostOften = 50;  // ms
    speed_ = speed;
    // The interval is a second divided by the speed, within 50 to 1001 ms. Speed 4 gives 1001 / 4
    // = 250.25, cut to 250; speed 32 would give 31 and is held at 50; at 0.5 the divisor is raised
    // to 1, so it stays at 1001.
    KW_SOFT_BASE::CTimerManager::GetInstance()->SetInterval(
        static_cast<std::uint32_t>(std::clamp(kSecond / std::max(speed, 1.f), kMostOften, kSecond)));
}

void CPlayLogic::Task_SetPlaySpeed(PAGE_INDEX page, float speed) {
    const auto on = Find(page);
    if (!on) return;
    // Must come before the players get the speed, since it lets them show all pictures again. Zero
    // or less changes nothing and is answered with 0.
    if (speed > 0) manager_->SetPace(speed);
    const int result = speed > 0 && on->windows.SetAllSpeed(speed);
    // Only a speed that was accepted is kept, because PlayRecord gives it to players made later.
    if (result) KeepSpeed(speed);
    answers_.Post(page, &Answers::Task_SetPlaySpeed_Ret, result, speed);
}

void CPlayLogic::Task_SetPlayDirection(PAGE_INDEX page, int forward) {
    if (const auto on = Find(page)) forward ? on->windows.PlayAllForward() : on->windows.PlayAllBackward();
}

void CPlayLogic::Task_OneStepPlay(PAGE_INDEX page, int forward) {
    const auto on = Find(page);
    if (!on) return;
    const int result = forward ? on->windows.StepAllForward() : on->windows.StepAllBackward();
    answers_.Post(page, &Answers::Task_OneStepPlay_Ret, result, forward);
}

void CPlayLogic::Task_Seek(PAGE_INDEX page, int window, std::uint32_t time) {
    const auto on = Find(page);
    if (!on) return;
    answers_.Post(page, &Answers::Task_Seek_Ret, on->windows.SeekByTime(window, time), window);
    manager_->Task_OnTimer();
}

void CPlayLogic::Task_SeekRelativePos(PAGE_INDEX page, int window, float position) {
    if (const auto on = Find(page))
        answers_.Post(page, &Answers::Task_Seek_Ret, on->windows.SeekByPercent(position, window), window);
}

// ---- Sound ----

// Never louder than it shall be, not even for a moment.
int CPlayLogic::BeHeard(Page& page, int window) {
    // When the volume can't be set, the second call is skipped and the window stays silent. The
    // result is 1 only if both succeed.
    return page.windows.AdjustWaveAudio(window, page.info.volume) && page.windows.OpenAudio(window);
}

void CPlayLogic::Task_OpenAudio(PAGE_INDEX page, int window) {
    const auto on = Find(page);
    if (!on) return;
    // Remembered even when the page is mute or nothing plays in the window: PlayRecord turns the
    // sound on when a record opens there later.
    on->info.heard = window;
    if (!on->info.isMute) BeHeard(*on, window);
}

void CPlayLogic::Task_CloseAudio(PAGE_INDEX page, int window) {
    const auto on = Find(page);
    if (!on) return;
    // Closing the sound of another window leaves the choice of the heard one as it is.
    if (on->info.heard == window) on->info.heard = -1;
    on->windows.CloseAudio(window);
}

void CPlayLogic::Task_MutePlay(PAGE_INDEX page, int mute, int window) {
    const auto on = Find(page);
    if (!on) return;
    on->info.isMute = mute != 0;
    int result = 1;
    // With window -1 just the flag of the page changes, which decides whether records opened later
    // are heard, and the answer is 1.
    if (window != -1) result = mute ? on->windows.CloseAudio(window) : BeHeard(*on, window);
    answers_.Post(page, &Answers::Task_MutePlay_Ret, result, window);
}

void CPlayLogic::Task_SetPlayVolume(PAGE_INDEX page, int volume, int window) {
    const auto on = Find(page);
    if (!on) return;
    // Kept for the page, not for the window: BeHeard uses it for whichever window is heard next.
    on->info.volume = volume;
    on->windows.AdjustWaveAudio(window, volume);
}

// ---- What is kept and drawn ----

void CPlayLogic::Task_SnapPicure(PAGE_INDEX page, int window, std::wstring path,
                                 VEXO_MODULE::PM_IMAGE_TYPE type) {
    const auto on = Find(page);
    if (!on) return;
    const std::weak_ptr<Answers> listener = answers_.Listener(page);
    // The picture is taken now, and the answer follows when saving is done. The listener is held
    // weakly, so a save under way doesn't keep it alive.
    SaveSnapshot(std::move(path), on->windows.CatchPicture(window, type), [=](int result) {
        KW_POST_TASK(LumaplayBase::ML_MAIN, listener.lock(), &Answers::Task_SnapPicure_Ret, result, window);
    });
}

void CPlayLogic::Task_SaveRef(PAGE_INDEX page, PlayHandle player, std::wstring path) {
    if (Find(page)) manager_->KeepIndex(player, path);
}

void CPlayLogic::Task_ShowTrace(PAGE_INDEX page, int value) {
    const auto on = Find(page);
    if (!on) return;
    // One value for all pages. PlayRecord turns the same traces on in windows that get a record
    // later, until 0 is set.
    trace_ = value;
    value != 0 ? on->windows.OpenAllIVSTrack(value) : on->windows.CloseAllIVSTrack();
}

void CPlayLogic::Task_SetFisheyeParameter(PAGE_INDEX page, VEXO_MODULE::FISHEYE_MOUNTMODE mount,
                                          VEXO_MODULE::FISHEYE_CALIBRATMODE mode, int width, int height) {
    if (const auto on = Find(page))
        answers_.Post(page, &Answers::Task_SetFisheyeParameter_Ret,
                      on->windows.SetFisheyeParameter(mount, mode, width, height));
}

void CPlayLogic::Task_SetFisheyeEptzParam(PAGE_INDEX page, int window, FISHEYE_EPTZPARAM param) {
    if (const auto on = Find(page)) on->windows.SetFisheyeEptzParam(window, param);
}

// ---- Windows in step ----

void CPlayLogic::Task_GroupSyn(PAGE_INDEX page, std::map<int, int> windows, int on) {
    const auto wanted = Find(page);
    if (!wanted || (!on && !isInStep_)) return;
    // Made at the first need and then used again: groups stay with the manager, so a new one each
    // time would pile up.
    if (group_ == 0) group_ = manager_->CreateGroup();
    if (!isInStep_) {
        isInStep_ = manager_->GroupPlay_Open(group_) != 0;
        // Without an open group nothing else has changed yet, and players go on singly.
        if (!isInStep_) return;
        // Set only when the group is opened. A page that adds windows while it is open doesn't
        // take the common position over.
        manager_->SetListener(answers_.Listener(page));
    }
    for (const auto& [window, value] : windows) {
        // A window without a player gives 0, for which the manager finds nobody, so it is passed
        // over.
        const PlayHandle player = wanted->info.GetHandle(window);
        if (on)
            manager_->GroupPlay_AddToPlayGroup(group_, player);
        else
            manager_->GroupPlay_DelFromPlayGroup(group_, player);
    }
    manager_->SetGroupSyn(on);
    if (on) {
        // Members may have come with another speed, so the group gets the one chosen last.
        manager_->GroupPlay_SetPlaySpeed(group_, speed_);
    } else {
        // Switching off ends the group as a whole: closing it takes out players that weren't named
        // in windows too. The next switching on opens it again.
        manager_->GroupPlay_Close(group_);
        isInStep_ = false;
    }
}

void CPlayLogic::Task_GroupPause(PAGE_INDEX page, int pause) {
    if (!Find(page)) return;
    // When nothing is in step the answer is 0, but it is still posted, so the page isn't left
    // waiting.
    const int result =
        isInStep_ && (pause ? manager_->GroupPlay_Pause(group_) : manager_->GroupPlay_Resume(group_));
    answers_.Post(page, &Answers::Task_Pause_Ret, result, pause);
    if (pause) manager_->Task_OnTimer();
}

void CPlayLogic::Task_GroupSeek(PAGE_INDEX page, std::map<int, int>, std::uint32_t time) {
    if (!Find(page)) return;
    // The whole group moves, whatever windows were named, so the answer has no window of its own
    // to tell and carries 0.
    answers_.Post(page, &Answers::Task_Seek_Ret, int{isInStep_ && manager_->GroupPlay_Seek(group_, time)}, 0);
    manager_->Task_OnTimer();
}

void CPlayLogic::Task_GroupPlaySpeed(PAGE_INDEX page, float speed) {
    if (!Find(page)) return;
    if (isInStep_) manager_->SetPace(speed);
    const int result = isInStep_ && manager_->GroupPlay_SetPlaySpeed(group_, speed);
    // Records opened later get this speed as well, and positions are told at the rate that fits
    // it.
    if (result) KeepSpeed(speed);
    answers_.Post(page, &Answers::Task_SetPlaySpeed_Ret, result, speed);
}

void CPlayLogic::Task_GroupPlayDirection(PAGE_INDEX page, int forward) {
    if (!Find(page) || !isInStep_) return;
    forward ? manager_->GroupPlay_PlayForward(group_) : manager_->GroupPlay_PlayBackward(group_);
}

// ---- Disks ----

void CPlayLogic::Task_GetExternDiskNum(PAGE_INDEX page, int target) {
    // CDiskTasks does the work and the answering. Here and in the tasks below just the page is
    // checked, and a request from one that isn't registered ends without an answer.
    if (Find(page)) disks_.Task_GetExternDiskNum(page, target);
}

void CPlayLogic::Task_SearchDiskRecord(PAGE_INDEX page, int disk) {
    if (Find(page)) disks_.Task_SearchDiskRecord(page, disk);
}

void CPlayLogic::Task_FormatDisk(PAGE_INDEX page, int disk) {
    if (Find(page)) disks_.Task_FormatDisk(page, disk);
}

void CPlayLogic::Task_DownloadRecord(PAGE_INDEX page, std::wstring destination, std::wstring source,
                                     std::uint32_t start, std::uint32_t end, int format, int index,
                                     bool mayReplace) {
    if (Find(page))
        disks_.Task_DownloadRecord(page, destination, source, start, end, format, index, mayReplace);
}

void CPlayLogic::Task_DoDownload(PAGE_INDEX page) {
    if (Find(page)) disks_.Task_DoDownload(page);
}

void CPlayLogic::Task_StopDownload(PAGE_INDEX page) {
    if (Find(page)) disks_.Task_StopDownload(page);
}

// ---- Called by the GUI thread directly ----

void CPlayLogic::StopDisplay(int window) {
    // Windows given without a page are those of PAGE_MAIN. The shared page lasts through the call
    // even if ML_PLAY replaces it now.
    if (const auto page = Find(PAGE_MAIN)) page->windows.StopDisplay(window);
}

int CPlayLogic::GetWinIDByHandle(PAGE_INDEX page, PlayHandle player) {
    const auto on = Find(page);
    // An unknown page and an unknown player both give -1, which is no window.
    return on ? on->info.GetWindow(player) : -1;
}

PlayHandle CPlayLogic::GetPlayer(PAGE_INDEX page, int window) {
    const auto on = Find(page);
    return on ? on->info.GetHandle(window) : 0;
}

int CPlayLogic::IsSeeking(int window) {
    const auto page = Find(PAGE_MAIN);
    return page && page->windows.IsSeeking(window);
}

int CPlayLogic::HasPictureAt(int window, std::uint32_t time) {
    const auto page = Find(PAGE_MAIN);
    return page ? page->windows.HasPictureAt(window, time) : 0;
}
