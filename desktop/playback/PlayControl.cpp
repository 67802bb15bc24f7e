// What the user does with records that play: pause, steps, seeks, speed, direction and sound.

#include <algorithm>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;
using State = PlayWindow::State;

void CPlayManagerUILogic::Pause(int pause) {
    isPaused_ = pause != 0;
    if (!pause) PostSpeed();
    KW_POST_TASK(ML_PLAY, playLogic_,
                 isInStep_ ? &CCommonPlayLogic::Task_GroupPause : &CCommonPlayLogic::Task_Pause, PAGE_MAIN,
                 pause);
    if (!pause) Continue();
}

void CPlayManagerUILogic::OneStepPlay(int forward) {
    if (isInStep_) return Refuse(GetLangText(L"Can not step play while synchronous playing!"));
    if (!forward)
        for (auto& [id, window] : windows_) window.hasEnded = false;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_OneStepPlay, PAGE_MAIN, forward);
}

void CPlayManagerUILogic::SetPlaySpeed(float speed) {
    speed_ = speed;
    speedAnswer_.Ask(second_);
    PostSpeed();
}

void CPlayManagerUILogic::PostSpeed() {
    KW_POST_TASK(ML_PLAY, playLogic_,
                 isInStep_ ? &CCommonPlayLogic::Task_GroupPlaySpeed : &CCommonPlayLogic::Task_SetPlaySpeed,
                 PAGE_MAIN, speed_);
}

int CPlayManagerUILogic::SetPlayDirection(int forward) {
    const bool isIndexed = std::ranges::all_of(windows_, [](const auto& each) {
        return each.second.isIndexed || each.second.state == State::closing;
    });
    if (!forward && !isIndexed) {
        Refuse(GetLangText(L"Exist records have not create reference,wait please..."));
        return -1;
    }
    for (auto& [id, window] : windows_) window.hasEnded = false;
    inStep_.Turn();
    const bool wasBackward = isBackward_;
    PostDirection(forward);
    // Some may have waited for their index: their windows come back to the common moment.
    if (forward && wasBackward && isInStep_) Seek(0, inStep_.GetTime());
    return 0;
}

void CPlayManagerUILogic::PostDirection(int forward) {
    isBackward_ = !forward;
    KW_POST_TASK(
        ML_PLAY, playLogic_,
        isInStep_ ? &CCommonPlayLogic::Task_GroupPlayDirection : &CCommonPlayLogic::Task_SetPlayDirection,
        PAGE_MAIN, forward);
}

// ---- Seeks ----

void CPlayManagerUILogic::Seek(int window, std::uint32_t time) {
    if (isInStep_) {
        if (inStep_.GoTo(time)) JumpInStep();
        return;
    }
    if (!IsWindowPlaying(window)) return;
    windows_.at(window).seek.wanted = time;
    PostSeeks();
}

// Whoever drags on the time line asks with every move. The play logic gets the next one when it has answered.
void CPlayManagerUILogic::PostSeeks() {
    if (IsOpening() || IsClosingFiles()) return;
    // Together they go elsewhere when all can: as soon as they know their times.
    const bool isReady = std::ranges::none_of(windows_, [](const auto& each) {
        const PlayWindow& window = each.second;
        return window.state != State::closing && window.chosen.startAt != 0 && window.end == 0;
    });
    if (isInStep_ && isReady && !windows_.empty() && groupSeek_.Begin(second_)) {
        // Behind the end of a record that is shorter than the list says there is nothing to wait for.
        for (auto& [id, window] : windows_) {
            window.hasEnded = window.end != 0 && groupSeek_.target > window.end;
            window.ended = quarter_;
        }
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GroupSeek, PAGE_MAIN, GetPlayingWindows(),
                     groupSeek_.target);
        // A seek resumes the group.
        if (isPaused_) KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GroupPause, PAGE_MAIN, 1);
    }
    for (auto& [id, window] : windows_) {
        if (window.state != State::playing || !window.seek.Begin(second_)) continue;
        window.hasEnded = false;
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_Seek, PAGE_MAIN, id, window.seek.target);
    }
}

// ---- Sound ----

void CPlayManagerUILogic::SetPlayVolume(int volume, int window) {
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_SetPlayVolume, PAGE_MAIN, volume, window);
}

void CPlayManagerUILogic::MutePlay(int mute) {
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_MutePlay, PAGE_MAIN, mute,
                 Windows().GetFocusWindow());
}

// Also where nothing plays: what begins there later is heard from its first sample, or not at all.
void CPlayManagerUILogic::ChangeAudio(int newWindow, int oldWindow) {
    if (oldWindow >= 0)
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_CloseAudio, PAGE_MAIN, oldWindow);
    if (newWindow >= 0)
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_OpenAudio, PAGE_MAIN, newWindow);
}

// ---- How pictures are shown ----

// The video window asks with every step of a drag.
void CPlayManagerUILogic::ShowTrace(int value) {
    if (std::exchange(trace_, value) != value)
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_ShowTrace, PAGE_MAIN, value);
}
