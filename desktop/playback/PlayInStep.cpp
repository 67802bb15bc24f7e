// Several cameras in lock step, each in the window that the settings give it.

#include <algorithm>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlayManagerUILogic.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;
using State = PlayWindow::State;

namespace {

// Quarters of a second for which the last picture of a record stays: a second, and less at a higher speed.
int GetLastTime(float speed) { return 1 + static_cast<int>(3 / std::max(speed, 1.F)); }

}  // namespace

void CPlayManagerUILogic::SetSynPlay(int on) {
    const bool wasInStep = std::exchange(isInStep_, on != 0);
    takeAlong_.SetInStep(isInStep_);
    groupSeek_ = {};
    inStep_.End();
    TimeLine().ShowCommonPosition(isInStep_);
    if (on) {
        if (!wasInStep) CloseAllChannel();
        return;
    }
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_GroupSyn, PAGE_MAIN, GetPlayingWindows(), 0);
    Continue();  // nobody is left whom records that have ended could wait for
}

std::map<int, int> CPlayManagerUILogic::GetPlayingWindows() const {
    std::map<int, int> playing;
    for (const auto& [id, window] : windows_)
        if (window.state == State::playing) playing.emplace(id, window.request);
    return playing;
}

void CPlayManagerUILogic::GoToGroup(int step) {
    if (!inStep_.IsOn()) return Refuse(GetLangText(L"No record is playing in this subWindow..."));
    if (std::ranges::any_of(windows_, [this](const auto& each) { return IsLeft(each.second); }))
        return Refuse(GetLangText(L"Records mismatch..."));
    if (!inStep_.GoToGroup(step))
        return Refuse(step > 0 ? GetLangText(L"Already the last one...")
                               : GetLangText(L"Already the first one..."));
    takeAlong_.OnRecordsChosen();
    PlayBar().UncheckReverse();
    PostDirection(1);
    if (isPaused_) Pause(0);
    JumpInStep();
    ShowPlayState();
}

// To the common moment, which was chosen anew. Players don't tell of it until they are there.
void CPlayManagerUILogic::JumpInStep() {
    groupSeek_.wanted = inStep_.GetTime();
    TimeLine().SetPosition(-1, inStep_.GetTime());
    Continue();
}

// At a high speed the last player can end long after all have told where they were, and a short record can be
// opened when the others have passed it. It would wait for them for ever.
void CPlayManagerUILogic::EndPassed(bool isBackward) {
    std::uint32_t reached = inStep_.GetTime();
    for (const auto& [id, window] : windows_)
        if (window.hasEnded && !window.lasts && window.view.newest.time != 0)
            reached = isBackward ? std::min(reached, window.view.newest.time)
                                 : std::max(reached, window.view.newest.time);
    const int patience = GetLastTime(speed_) + static_cast<int>(4 / std::min(speed_, 1.F));
    for (auto& [id, window] : windows_)
        window.hasEnded |= window.HasTimes() &&
                           (isBackward ? reached < window.start : reached > window.end) &&
                           quarter_ - window.moved > patience;
    if (std::ranges::all_of(windows_, [](const auto& each) { return each.second.hasEnded; }))
        inStep_.Pass(reached);
}

// Players don't wait for what slow cameras left out, and come to the end long before the others. Until these
// are there the last picture counts. That of any other camera is over a few seconds later, however long its
// record should have been.
bool CPlayManagerUILogic::HasLast(int id, const PlayWindow& window, bool isBackward) const {
    constexpr std::uint32_t kFew = 3;
    const std::uint32_t moment = inStep_.GetTime();
    return moment < window.chosen.record.end.ToTime() &&
           playLogic_->HasPictureAt(id, isBackward ? moment : moment + kFew) > 0;
}

// Windows show what their cameras recorded at the common moment. A record is played to its end, or backward
// to its beginning, unless the user goes elsewhere.
void CPlayManagerUILogic::GoOnInStep() {
    const bool isJump = groupSeek_.wanted.has_value(), isBackward = PlayBar().IsReverseChecked();
    if (!inStep_.IsOn() || IsOpening() || IsClosingFiles() || !MayGoOn()) return;
    if (isPaused_ && !isJump) return;
    if (!isJump) EndPassed(isBackward);
    for (const auto& [id, window] : windows_)
        if (window.hasEnded && !isJump) inStep_.LeaveEnded(id, window.chosen, isBackward ? -speed_ : speed_);
    const bool plays = std::ranges::any_of(windows_, [](const auto& each) { return !each.second.hasEnded; });

    // Opened a little before its time, a record waits for that at its first picture.
    const int soon = static_cast<int>(std::max(speed_, 1.F));
    PlayChoice next = inStep_.GetRecords(isJump ? 0 : isBackward ? -soon : soon);
    const bool isOver = !isJump && !plays && next.empty();
    if (isOver) {
        if (inStep_.GoOn(isBackward)) next = inStep_.GetRecords();
        if (next.empty()) return EndInStep();
    }
    for (auto& [id, window] : windows_) {
        const auto found = next.find(id);
        const bool isSame = found != next.end() && found->second.path == window.chosen.path;
        const bool isInside = isJump && IsLeft(window) && window.Covers(inStep_.GetTime());
        const bool stays = isSame || isInside || !(isJump || isOver || window.hasEnded);
        if (isOver && isSame) groupSeek_.wanted = inStep_.GetTime();
        if (stays && found != next.end()) next.erase(found);
        // All may go on together in a moment.
        const bool isShown = !isJump && !isOver && quarter_ - window.ended < GetLastTime(speed_);
        const bool isDone = !stays && !isShown && found == next.end();
        window.lasts = isDone && !isJump && !isOver && HasLast(id, window, isBackward);
        if (isDone && !window.lasts) Close(id, window);
    }
    if (!next.empty()) Open(std::move(next), false);
}

void CPlayManagerUILogic::EndInStep() {
    inStep_.End();
    for (auto& [id, window] : windows_) Close(id, window);
}
