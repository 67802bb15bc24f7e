/*
 * Decides which record opens, plays or closes in which window, and posts the work to the play
 * logic. A choice of the user goes through Play into waiting_, and from there through OpenWaiting
 * to Open once its windows are free; what follows by itself goes straight to Open. Close only
 * marks an entry of windows_ as closing; Forget takes it out later. OnSecond is the clock: it
 * gives up on answers that are overdue and calls Continue, which looks again for what can go on.
 */
#include "desktop/playback/PlayManagerUILogic.h"

#include <QtDebug>
#include <algorithm>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/LangText.h"
#include "desktop/playback/PlaybackSurroundings.h"

using namespace LumaplayBase;
using State = PlayWindow::State;

// The play logic is given a shared pointer to the finished controller, which a constructor could
// not provide yet. That is why registering happens here, ahead of the first task about sound.
std::shared_ptr<CPlayManagerUILogic> CPlayManagerUILogic::CreateInstance(
    std::weak_ptr<IPlaybackSurroundings> surroundings, std::shared_ptr<CCommonPlayLogic> playLogic,
    const CAppConfig& settings) {
    const std::shared_ptr<CPlayManagerUILogic> controller(
        new CPlayManagerUILogic(std::move(surroundings), std::move(playLogic), settings));
    KW_POST_TASK(ML_PLAY, controller->playLogic_, &CCommonPlayLogic::Task_RegisterFeedBackObject, PAGE_MAIN,
                 controller);
    controller->ChangeAudio(0, -1);  // the first window has the focus
    return controller;
}

// The parts are given this object's own windows_ and inStep_ and lambdas that hold this, so the
// controller must stay at its address while they live. The check they get is CheckBusy, which also
// tells the user why something can't begin.
CPlayManagerUILogic::CPlayManagerUILogic(std::weak_ptr<IPlaybackSurroundings> surroundings,
                                         std::shared_ptr<CCommonPlayLogic> playLogic,
                                         const CAppConfig& settings)
    : CPlaybackPart(surroundings, playLogic),
      inStep_(surroundings, settings),
      recordChoice_(surroundings, windows_),
      disks_(surroundings, playLogic, windows_, [this] { return CheckBusy() == BUSY_NONE; }),
      fisheye_(surroundings, playLogic, windows_),
      takeAlong_(
          surroundings, playLogic, settings, windows_, inStep_, [this] { return CheckBusy() == BUSY_NONE; },
          [this] { Continue(); }) {}

// ---- What it does now ----

bool CPlayManagerUILogic::IsClosingFiles() const {
    return std::ranges::any_of(windows_,
                               [](const auto& each) { return each.second.state == State::closing; });
}

// A choice that still waits counts as opening too. A window counts only while its answer is due:
// one that never answers stops holding up seeks and the play button after a while.
bool CPlayManagerUILogic::IsOpening() const {
    return !waiting_.empty() || std::ranges::any_of(windows_, [this](const auto& each) {
        return each.second.state == State::opening && each.second.answer.IsDue(second_);
    });
}

// When several kinds of work run at once, the first one found here is the one the user is told
// about.
CPlayManagerUILogic::Busy CPlayManagerUILogic::GetOtherWork() const {
    if (disks_.IsBusy()) return BUSY_SEARCHING;
    if (takeAlong_.IsCutting()) return BUSY_CUTTING;
    if (takeAlong_.IsExporting()) return BUSY_DOWNLOADING;
    if (Records().IsFiltering()) return BUSY_FILTERING;
    return BUSY_NONE;
}

// What opens by itself is in nobody's way: a record that the user chooses meanwhile follows it.
CPlayManagerUILogic::Busy CPlayManagerUILogic::CheckBusy(int milliseconds) {
    const bool isChosen = !waiting_.empty() || std::ranges::any_of(windows_, [](const auto& each) {
        return each.second.state == State::opening && each.second.isUsersChoice;
    });
    // Closing goes before opening, and both before other work, so there is one message at most. As
    // the message is shown here, callers just return when the result is not BUSY_NONE.
    const Busy busy = IsClosingFiles()          ? BUSY_CLOSING
                      : isChosen && IsOpening() ? BUSY_OPENING
                                                : GetOtherWork();
    switch (busy) {
        case BUSY_CLOSING:
            Around().ShowNotificationModal(GetLangText(L"Closing file now..."), milliseconds);
            break;
        case BUSY_OPENING:
            Refuse(GetLangText(L"Opening file now..."));
            break;
        case BUSY_SEARCHING:
            Refuse(GetLangText(L"Searching record now, wait please..."));
            break;
        case BUSY_DOWNLOADING:
            Refuse(GetLangText(L"Downloading now, wait please..."));
            break;
        case BUSY_CUTTING:
            Refuse(GetLangText(L"Cutting record now, wait please..."));
            break;
        case BUSY_FILTERING:
            Refuse(GetLangText(L"Filtering record now, wait please..."));
            break;
        default:
            break;
    }
    return busy;
}

// True also means that the window has an entry in windows_; Seek and PlayAdjacentRecords rely on
// that when they call at() afterwards.
bool CPlayManagerUILogic::IsWindowPlaying(int window) const {
    const auto found = windows_.find(window);
    return found != windows_.end() && found->second.state == State::playing;
}

std::vector<ChosenRecord> CPlayManagerUILogic::GetPlayingRecords() const {
    std::vector<ChosenRecord> records;
    for (const auto& [id, window] : windows_)
        if (window.state == State::playing) records.push_back(window.chosen);
    return records;
}

// ---- Play ----

int CPlayManagerUILogic::PlaySelectedRecords(int firstWindow, const std::vector<ChosenRecord>& records,
                                             int closeAllInGroup, int streamFilter) {
    if (CheckBusy() != BUSY_NONE) return -1;
    if (records.empty()) {
        Refuse(GetLangText(L"No record found!"));
        return -1;
    }
    // A single record without a path refuses the whole choice, before anything that plays is
    // touched.
    if (std::ranges::any_of(records, &std::wstring::empty, &ChosenRecord::path)) {
        Refuse(GetLangText(L"Records mismatch..."));
        return -1;
    }
    PlayChoice choice;
    if (isInStep_) {
        // In step only the first record counts: inStep_ finds the others and their windows itself,
        // and firstWindow has no effect.
        if (!inStep_.Begin(records.front(), streamFilter)) return -2;
        choice = inStep_.GetRecords();
        // A target left from the records before must not move the new ones. Only when a record
        // begins at a chosen time does the group get a seek to the common moment.
        groupSeek_ = {};
        if (std::ranges::any_of(choice, [](const auto& each) { return each.second.startAt != 0; }))
            groupSeek_.wanted = inStep_.GetTime();
    } else {
        // Records fill windows one after the other: three records from window 2 on go to 2, 3 and
        // 4.
        for (const ChosenRecord& chosen : records) choice.emplace(firstWindow++, chosen);
    }
    // Beside records of one moment, other windows would show another one.
    Play(std::move(choice), isInStep_ ? closeAllInGroup != 0 : records.front().moment != 0);
    return 1;
}

int CPlayManagerUILogic::PlayRecordFromTime(int window, ChosenRecord record, std::uint32_t time) {
    if (CheckBusy() != BUSY_NONE) return -1;
    if (record.path.empty()) {
        Refuse(GetLangText(L"No record found!"));
        return -1;
    }
    record.startAt = time;
    // In step the start time travels in the record, from which inStep_ begins; the window asked
    // for is dropped, since the group has its own places.
    if (isInStep_) return PlaySelectedRecords(0, {std::move(record)}, 1, 0);
    Play({{window, std::move(record)}}, false);
    return 1;
}

void CPlayManagerUILogic::PlayAdjacentRecords(int group, int next) {
    if (CheckBusy() != BUSY_NONE) return;
    const int step = next ? 1 : -1;
    // Without lock step the group flag has no effect, and the step is taken in the focused window
    // alone.
    if (group && isInStep_) return GoToGroup(step);
    const int focus = Windows().GetFocusWindow();
    if (!IsWindowPlaying(focus)) return Refuse(GetLangText(L"No record is playing in this subWindow..."));
    if (IsLeft(windows_.at(focus))) return Refuse(GetLangText(L"Records mismatch..."));
    const ChosenRecord& playing = windows_.at(focus).chosen;
    const ChosenRecord record = recordChoice_.FindAdjacent(playing, step);
    // Set only after the call, because Play resets the flag. GoOn reads it later: when the earlier
    // record ends without having played, it tries the one before that, instead of going forward
    // again.
    if (!record.path.empty())
        isGoingBack_ = PlaySelectedRecords(focus, {record}, 1, 0) == 1 && !next;
    else
        Refuse(next ? GetLangText(L"Already the last one...") : GetLangText(L"Already the first one..."));
}

// The play logic closes the player that a window has before it opens the next record there.
void CPlayManagerUILogic::Play(PlayChoice choice, bool closesAll) {
    takeAlong_.HideCutMarks();
    takeAlong_.OnRecordsChosen();
    for (auto& [id, window] : windows_) {
        // A record that moves to another window must leave its old one: if window 1 plays the file
        // now chosen for window 0, window 1 closes even when closesAll is false.
        const bool isChosen = std::ranges::any_of(
            choice, [&window = window](const auto& each) { return each.second.path == window.chosen.path; });
        if (!choice.contains(id) && (closesAll || isChosen)) Close(id, window);
    }
    incomplete_.clear();
    encrypted_.clear();
    isDoubtTold_ = false;
    isGoingBack_ = false;
    // Filled before Pause(0), which calls Continue itself and may already open the choice. The
    // Continue below then finds nothing waiting.
    waiting_ = std::move(choice);
    waitingSince_.Ask(second_);
    if (isPaused_) Pause(0);
    Around().StopSlicePreview();
    Continue();
}

void CPlayManagerUILogic::OpenWaiting() {
    // Only windows that the choice needs can hold it up, and only while their answers are due.
    // Another window that is still closing does not matter here.
    const bool isInTheWay = std::ranges::any_of(waiting_, [this](const auto& each) {
        const auto found = windows_.find(each.first);
        return found != windows_.end() && found->second.answer.IsDue(second_);
    });
    if (waiting_.empty() || isInTheWay || Around().HasSlicePlayers()) return;
    // Emptied before Open, so that a later Continue can't open the same choice twice.
    const PlayChoice choice = std::exchange(waiting_, {});
    Windows().LeaveDragMode();
    Windows().SelectLayoutForCount(isInStep_ ? inStep_.GetWindowCount() : static_cast<int>(choice.size()),
                                   isInStep_);
    Open(choice, true);
}

void CPlayManagerUILogic::Open(PlayChoice choice, bool isUsersChoice) {
    std::map<int, int> requests;
    std::vector<VEXO_OBJECT_TYPE> kinds;
    std::vector<std::wstring> paths;
    // All windows opened together share one request number, which GetPlayingWindows later hands
    // out with their ids.
    ++lastRequest_;
    for (auto& [id, chosen] : choice) {
        requests.emplace(id, lastRequest_);
        // Kinds and paths carry no window ids, so their order has to match that of requests, which
        // is sorted by window.
        kinds.push_back(chosen.record.fileKind);
        paths.push_back(chosen.path);
        // Posted ahead of Task_Play, so that the start time is there before the record opens.
        if (chosen.startAt != 0)
            KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_PlayFrom, PAGE_MAIN, id,
                         chosen.startAt);
        PlayWindow window;
        window.view.since = window.moved = quarter_;
        if (const auto found = windows_.find(id); found != windows_.end()) {
            Leave(id, found->second);
            window.view = Inherit(found->second.view);
            // Records that follow by themselves take along the rows played before them: after rows
            // 4 and 5, the window with the next record holds both in before. A choice of the user
            // starts with an empty set.
            if (!isUsersChoice && !isInStep_) {
                window.before = std::move(found->second.before);
                window.before.insert(found->second.chosen.row);
            }
        }
        window.chosen = std::move(chosen);
        window.request = lastRequest_;
        window.olderPlayers = std::max(newestPlayer_, playLogic_->GetPlayer(PAGE_MAIN, id));
        window.isUsersChoice = isUsersChoice;
        window.answer.Ask(second_);
        windows_.insert_or_assign(id, std::move(window));
    }
    const auto isOpen = [](const auto& each) { return each.second.state != State::closing; };
    // Counted after the new windows are in the map, with closing ones left out. Records that
    // follow by themselves don't change the answer.
    if (isUsersChoice) recordChoice_.SetSideBySide(std::ranges::count_if(windows_, isOpen) > 1);
    qDebug("+++++   KW_POST_TASK -> Task_Play");
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_Play, PAGE_MAIN, requests, kinds, paths);
}

// ---- Close ----

void CPlayManagerUILogic::CloseChannel(int window) {
    const auto found = windows_.find(window);
    if (found == windows_.end()) return;
    inStep_.LeaveOut(found->second.chosen);
    takeAlong_.OnWindowClosed(window);
    Close(window, found->second);
}

void CPlayManagerUILogic::CloseAllChannel() {
    // Both states are read before the loop below, which sets every window to closing and would
    // make them useless.
    const bool wasClosing = IsClosingFiles();
    const bool hasOthers =
        std::ranges::any_of(windows_, [](const auto& each) { return each.second.state != State::closing; });
    // Cleared first, or the waiting choice would open as soon as the windows are free.
    waiting_.clear();
    inStep_.End();
    for (auto& [id, window] : windows_) Close(id, window);
    takeAlong_.OnRecordsChosen();
    if (hasOthers) {
        takeAlong_.HideCutMarks();
    } else if (wasClosing) {
        Refuse(GetLangText(L"Closing file now..."));
    } else {
        // Nothing was open, so no answer will come that could lead to this call through Continue.
        Around().ContinueClose();
    }
}

// Harmless when repeated. The entry stays in windows_ until Forget or a new record replaces it, so
// callers may close windows while they loop over the map.
void CPlayManagerUILogic::Close(int id, PlayWindow& window) {
    if (window.state == State::closing) return;
    Records().SetRecordHighlight(window.chosen, false);
    window.state = State::closing;
    window.answer.Ask(second_);
    qDebug("+++++  CloseChannel StopDisplay, WinID:%d", id);
    playLogic_->StopDisplay(id);
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_Stop, PAGE_MAIN, id);
}

// Its record is over for this window, whatever follows.
void CPlayManagerUILogic::Leave(int id, const PlayWindow& window) {
    // Close has already taken the highlight off a closing window.
    if (window.state != State::closing) Records().SetRecordHighlight(window.chosen, false);
    Around().ClearTrack(id);
    fisheye_.OnClosed(id);
}

// The window must have an entry, since an empty node has no mapped value. It is out of the map
// before the others are told, so they see only what remains. Never call this while looping over
// windows_.
void CPlayManagerUILogic::Forget(int id) {
    const PlayWindow window = std::move(windows_.extract(id).mapped());
    Windows().SetWindowVideo(id, false);
    TimeLine().RemoveChannel(id);
    Leave(id, window);
    takeAlong_.OnTimesChanged();
}

// While a record opens, its answer will tell.
void CPlayManagerUILogic::ShowPlayState() {
    const bool plays =
        std::ranges::any_of(windows_, [](const auto& each) { return each.second.state == State::playing; });
    if (!IsOpening()) PlayBar().SetPlayPauseState(plays && !isPaused_);
}

// ---- What comes next ----

void CPlayManagerUILogic::OnSecond() {
    // Read before the clock moves on, because a passing second alone can end the opening.
    const bool wasOpening = IsOpening();
    ++second_;
    disks_.OnSecond();
    std::vector<int> unanswered;
    for (const auto& [id, window] : windows_)
        if (window.state == State::closing && !window.answer.IsDue(second_)) unanswered.push_back(id);
    // Collected first, as Forget erases from the map that the loop above walks through.
    for (const int id : unanswered) Forget(id);
    Continue();
    // The choice gets a last chance in Continue before it is given up.
    if (!waitingSince_.IsDue(second_)) waiting_.clear();
    // ShowPlayState does nothing while a record opens, so it has to be called again when the
    // opening ends without an answer.
    if (!unanswered.empty() || (wasOpening && !IsOpening())) ShowPlayState();
}

// The user's choice comes first, then what follows by itself, and seeks last, as PostSeeks holds
// them back while anything opens or closes. ContinueClose is called only at the change from busy
// to rest, not with every call at rest.
void CPlayManagerUILogic::Continue() {
    OpenWaiting();
    isInStep_ ? GoOnInStep() : GoOn();
    PostSeeks();
    const bool wasAtRest = std::exchange(wasAtRest_, IsAtRest());
    if (wasAtRest_ && !wasAtRest) Around().ContinueClose();
}

// What ends while a range is cut out stays until that is over; what ends by a step, until play goes on: its
// last picture is one that people look at.
void CPlayManagerUILogic::GoOn() {
    if (takeAlong_.IsCutting() || isPaused_) return;
    CRecordChoice::Ended ended;
    for (const auto& [id, window] : windows_) {
        if (!window.hasEnded || window.answer.IsDue(second_) || waiting_.contains(id)) continue;
        // Opened as the user's choice again, so the same test applies to the record before, and so
        // on back until one plays or none is left. Returning at once matters, because Open changes
        // the map of this loop.
        if (isGoingBack_ && window.isUsersChoice && !window.hasPlayed)
            if (const ChosenRecord before = recordChoice_.FindAdjacent(window.chosen, -1);
                !before.path.empty())
                return Open({{id, before}}, true);
        ended.emplace_back(id, window.chosen);
    }
    if (ended.empty()) return;
    const bool goesOn = MayGoOn() && !PlayBar().IsReverseChecked();
    PlayChoice next = goesOn ? recordChoice_.FindNext(ended) : PlayChoice();
    // Only windows without a successor are closed. If 0 and 1 have ended and just 1 has a next
    // record, 0 closes and 1 is taken over by Open.
    for (const auto& [id, chosen] : ended)
        if (!next.contains(id)) Close(id, windows_.at(id));
    if (next.empty()) return;
    qInfo("Auto Play Next Record!");
    Open(std::move(next), false);
}
