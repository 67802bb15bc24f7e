// Several channels in lock step, each in the window that the settings give it.

#include <algorithm>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;
using State = PlayWindow::State;

void CPlayManagerUILogic::SetSynPlay(int on) {
    const bool wasInStep = std::exchange(isInStep_, on != 0);
    takeAlong_.SetInStep(isInStep_);
    groupSeek_ = {};
    TimeLine().ShowCommonPosition(isInStep_);
    if (on) {
        if (!wasInStep) CloseAllChannel();
        return;
    }
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GroupSyn, PAGE_MAIN, GetPlayingWindows(), 0);
    for (auto& [id, window] : windows_)
        if (window.hasEnded) Close(id, window, true);  // nobody is left whom it could wait for
}

std::map<int, int> CPlayManagerUILogic::GetPlayingWindows() const {
    std::map<int, int> playing;
    for (const auto& [id, window] : windows_)
        if (window.state == State::playing) playing.emplace(id, window.request);
    return playing;
}

// What ends while a range is cut out stays until that is over; what ends by a step, until play goes on: its
// last picture is one that people look at.
void CPlayManagerUILogic::CloseEnded() {
    if (takeAlong_.IsCutting()) return;
    if (isInStep_) return CloseEndedGroup();
    if (isPaused_) return;
    for (auto& [id, window] : windows_)
        if (window.hasEnded && window.state != State::closing) Close(id, window, true);
}

// The group has reached its end with the record that ends last, or backward with the one that begins first.
void CPlayManagerUILogic::CloseEndedGroup() {
    if (IsClosingFiles() || IsOpening()) return;
    const bool isBackward = PlayBar().IsReverseChecked();
    const auto reach = [&](const auto& each) {
        const PlayWindow& window = each.second;
        return isBackward && window.end != 0 ? ~window.start : window.end;
    };
    std::uint32_t farthest = 0;
    for (const auto& each : windows_) farthest = std::max(farthest, reach(each));
    const bool hasEnded = std::ranges::any_of(
        windows_, [&](const auto& each) { return each.second.hasEnded && reach(each) == farthest; });
    if (!hasEnded) return;
    for (auto& [id, window] : windows_) Close(id, window, true);
}
