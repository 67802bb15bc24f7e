#include "qzplay/Src/PlayGraph/PlayPosition.h"

#include <algorithm>
#include <memory>
#include <thread>
#include <utility>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/LocalDateTime.h"
#include "qzplay/Src/FileSource/FileStreamSource.h"
#include "qzplay/Src/NetSource/NetStreamSource.h"

namespace qzplay {
namespace {

using namespace std::chrono_literals;

constexpr auto kLongestStep = 5s;   // a step is given up when nothing has come for so long
constexpr auto kStreamStep = 50ms;  // or so long, where a stream has no more
constexpr auto kLookAgain = 1ms;

template <typename Ready>
bool waitUntil(std::chrono::milliseconds time, Ready isReady) {
    const auto end = std::chrono::steady_clock::now() + time;
    while (!isReady()) {
        if (std::chrono::steady_clock::now() >= end) return false;
        std::this_thread::sleep_for(kLookAgain);
    }
    return true;
}

}  // namespace

CPlayPosition::CPlayPosition(const Stages& stages)
    : state_(stages.state),
      seeks_(stages.seeks),
      jumps_(stages.jumps),
      frames_(stages.frames),
      playMethod_(stages.playMethod),
      audioRender_(stages.audioRender),
      cache_(stages.cache),
      pipeline_(stages.pipeline),
      fileSource_(stages.fileSource),
      netSource_(stages.netSource) {}

void CPlayPosition::Reset() {
    seeks_.Forget();
    reached_.reset();
    turnedForward_ = false;
    askedTime_ = -1;
}

int CPlayPosition::Pause(int paused) {
    if (!paused && std::exchange(turnedForward_, false))
        SetPlayDirection(PlayDirection::Backward);
    else if (!paused)
        GoOnFromShown();
    const bool wasPaused = state_.paused.exchange(paused != 0);
    jumps_.Wake();
    playMethod_.SetPause(paused);
    audioRender_.Pause(paused != 0);
    if (paused && !wasPaused) KeepToShown();
    return 1;
}

// ---- Seeks ----

int CPlayPosition::Seek(CSeeks::Ask ask) {
    reached_.reset();
    return seeks_.Seek(std::move(ask));
}

int CPlayPosition::SetPlayPos(float position) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    const int whole = fileSource_.GetFileTimeMs();
    // As long as the index grows, seconds are all that is known of the length.
    const bool isKnown =
        fileSource_.IsIndexReady() || (whole > 0 && position < 1 && !fileSource_.IsSoundOnly());
    if (!isKnown) return Seek([=, this] { return fileSource_.SetPlayPos(position); });
    if (whole <= 0) return failWith(VEXO_ERROR_POSITION);
    return SetPlayedTimeEx(static_cast<int>(whole * double{position > 0 ? std::min(position, 1.0F) : 0}));
}

int CPlayPosition::SetPlayedTimeEx(int milliseconds) {
    if (!state_.isFile()) {
        if (state_.openMode != OpenMode::FileStream) return failWith(VEXO_ERROR_NO_FILE);
        if (!netSource_.HoldsTime(milliseconds)) return failWith(VEXO_ERROR_POSITION);
        playMethod_.SetPlayedTime(milliseconds);
        return Seek([=, this] { return netSource_.SeekByTime(milliseconds); });
    }
    askedTime_ = milliseconds;
    const auto find = [&] {
        const auto found = cache_.FindAt(milliseconds);
        return found && fileSource_.Counted(found->node).time == found->node.time ? found : nullptr;
    };
    // From a picture at hand play would go on with the sound of its own time.
    if (!fileSource_.HasSoundAlone(milliseconds) && ShowFromCache(find)) return 1;
    return Seek([=, this] { return fileSource_.SeekByTime(milliseconds); });
}

int CPlayPosition::SetCurrentFrameNum(int number) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (fileSource_.IsIndexReady() && fileSource_.GetTotalFrames() <= 0) return failWith(VEXO_ERROR_POSITION);
    const auto isWanted = [=, this](const DecodedPicture& picture) {
        return fileSource_.Counted(picture.node).number == number;
    };
    if (ShowFromCache([&] { return cache_.Find(isWanted); })) return 1;
    return Seek([=, this] { return fileSource_.SeekByFrame(number); });
}

int CPlayPosition::SetPlayedAbsTime(const VEXO_TIME* time) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!time || time->month < 1 || time->month > 12 || time->day < 1 || time->day > 31)
        return failWith(VEXO_ERROR_ARGUMENT);
    const LocalDateTime wanted{time->year, time->month, time->day, time->hour, time->minute, time->second};
    std::uint32_t first = 0, last = 0;
    if (fileSource_.GetFileTime(&first, &last) && first == 0) return failWith(VEXO_ERROR_POSITION);
    return Seek([=, this] {
        if (state_.seeksShown) return fileSource_.SeekShownAt(wanted.ToTime());
        fileSource_.SeekByAbsTime(wanted);
        return 1;
    });
}

int CPlayPosition::SeekToShown(int on) {
    state_.seeksShown = on != 0;
    return 1;
}

int CPlayPosition::SetPlayPosByFileOffset(std::int64_t offset) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (offset > fileSource_.GetFileSize()) return failWith(VEXO_ERROR_POSITION);
    return Seek([=, this] { return fileSource_.SetPlayPosByFileOffset(offset); });
}

int CPlayPosition::HasPart(const FilePart& part) const {
    if (part.isAll()) return 1;
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!fileSource_.IsIndexReady()) return failWith(VEXO_ERROR_NO_INDEX);
    return fileSource_.IsPart(part) ? 1 : failWith(VEXO_ERROR_ARGUMENT);
}

int CPlayPosition::PlayPart(const FilePart& part) {
    const auto choose = [=, this] { return fileSource_.SetPlayRange(part); };
    if (!playMethod_.IsStarted() || !fileSource_.IsPart(part)) return choose();
    reached_.reset();
    // Who turns play round before the first picture of the part is shown seeks again, but chooses nothing.
    return seeks_.SeekNow(choose, [=, this] { return fileSource_.SeekToPart(part); });
}

// ---- Single steps ----

// As long as frames of the file come, what is awaited is on its way: a long group takes its time. That a file
// has no pictures at all may show only now. Of a stream nothing may ever come again.
template <typename Ready>
bool CPlayPosition::WaitForFrames(Ready isReady) const {
    const auto end = std::chrono::steady_clock::now() + kLongestStep;
    const auto isOver = [&] { return isReady() || (state_.isFile() && fileSource_.IsSoundOnly()); };
    const auto goesOn = [&](unsigned before) {
        return state_.isFile() ? frames_.Dealt() != before
                               : netSource_.HasMore() && std::chrono::steady_clock::now() < end;
    };
    unsigned before = 0;
    do {
        before = frames_.Dealt();
        if (waitUntil(state_.isFile() ? kLongestStep : kStreamStep, isOver)) return true;
    } while (goesOn(before));
    return false;
}

// While paused, what was decoded already is shown at once.
template <typename Find>
bool CPlayPosition::ShowFromCache(Find find) {
    if (!state_.paused || playMethod_.GetDirection() != PlayDirection::Forward || seeks_.IsUnderWay())
        return false;
    const auto picture = playMethod_.GetLastFrame() ? find() : nullptr;
    const auto before = picture ? ShowPicture(picture) : nullptr;
    if (!before) return false;
    if (!reached_) reached_ = idOf(before->node);
    return true;
}

// Null when it failed, else the picture that was on the screen.
std::shared_ptr<const ShownPicture> CPlayPosition::ShowPicture(const CPictureCache::Picture& picture) {
    DecodedPicture copy = *picture;
    if (!pipeline_.Process(copy)) return nullptr;
    return playMethod_.ShowPicture(Lend(std::make_shared<const DecodedPicture>(std::move(copy))),
                                   picture->node);
}

int CPlayPosition::StepTo(const CPictureCache::Picture& picture) {
    if (!ShowPicture(picture)) return 0;
    playMethod_.WaitUntilShown();
    return 1;
}

// Play has just been paused. What was sought still comes, and so does the first picture of a file; else the
// picture on the screen is where it is, although it may have left out others behind that.
void CPlayPosition::KeepToShown() {
    if (seeks_.ShowWhilePaused()) return;
    const bool isBeforeFirst =
        state_.isFile() && !fileSource_.IsSoundOnly() && playMethod_.GetPlayingFrameRecord().number < 0;
    if (isBeforeFirst) {
        playMethod_.SetStepCount(1);
        return;
    }
    const bool isAhead = playMethod_.IsAheadOfShown() || frames_.LeavesOut();
    const auto shown = isAhead ? playMethod_.GetLastFrame() : nullptr;
    // A recording or a check of the frames goes on from where it is.
    if (!shown || HoldsGroup(shown->node) || frames_.ShowsNothing()) return;
    GoBackTo(shown->node, false);
}

void CPlayPosition::GoBackTo(const FrameNode& shown, bool showWhilePaused) {
    reached_.reset();
    const CJumpAgreement::Jump jump{idOf(shown), showWhilePaused};
    if (state_.isFile())
        seeks_.Jump(jump, [&] { return fileSource_.SeekToPicture(shown); });
    else if (netSource_.HoldsFrame(shown.number))
        seeks_.Jump(jump, [&] { return netSource_.SeekByFrame(shown.number); });
}

void CPlayPosition::ShowAgain() {
    if (!state_.paused) return;
    if (const CSeeks::Ask sought = seeks_.TakeNewest()) {  // its picture may have passed the pipeline already
        Seek(sought);
        return;
    }
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return;
    const auto isShown = [&](const DecodedPicture& picture) {
        return idOf(picture.node) == idOf(shown->node);
    };
    if (!ShowFromCache([&] { return cache_.Find(isShown); })) GoBackTo(shown->node, true);
}

// Whether the picture that a step waits for can come. Where a step is refused, play goes on as it was.
bool CPlayPosition::CanStep() const {
    const bool isAwaited = playMethod_.IsPresentingHere() || fileSource_.WaitsForThisThread(false) ||
                           netSource_.WaitsForThisThread();
    if (isAwaited || frames_.ShowsNothing()) return failWith(VEXO_ERROR_STATE) != 0;
    return !state_.isFile() || !fileSource_.IsSoundOnly() || failWith(VEXO_ERROR_NO_FRAME) != 0;
}

// Steps go on from the picture that was sought, although it may still be on its way. False when it doesn't
// come.
bool CPlayPosition::PauseToStep() {
    const bool wasPaused = state_.paused.exchange(true);
    playMethod_.SetPause(1);
    audioRender_.Pause(true);
    // The picture that was sought may be just the one that is being shown.
    waitUntil(kLongestStep, [this] { return !playMethod_.IsPresenting(); });
    if (!wasPaused) KeepToShown();
    return WaitForFrames([this] { return !seeks_.IsUnderWay(); }) || !state_.isFile() ||
           failWith(VEXO_ERROR_NO_FRAME) != 0;
}

int CPlayPosition::ShowNextOfQueue() {
    if (!playMethod_.IsStarted()) return failWith(VEXO_ERROR_NO_FRAME);
    const auto last = playMethod_.IsAtEnd() ? playMethod_.GetLastFrame() : nullptr;
    const PictureId before = idOf(last ? last->node : playMethod_.GetPlayingFrameRecord());
    bool isShown = false;
    jumps_.Wake();
    WaitForFrames([&] {
        // After a jump the queue can begin with the picture that is shown already.
        isShown = playMethod_.PlayOneFrame() && idOf(playMethod_.GetPlayingFrameRecord()) != before;
        return isShown || (jumps_.HasEnded() && playMethod_.GetQueuedVideoCount() == 0);
    });
    return isShown || failWith(VEXO_ERROR_NO_FRAME);
}

// Behind the last picture sound can go on for long. It isn't left out for a picture that never comes.
bool CPlayPosition::EndsWithSound() const {
    if (!state_.isFile() || !fileSource_.IsIndexReady() || !fileSource_.HasSoundAlone(INT32_MAX))
        return false;
    const auto shown = playMethod_.GetLastFrame();
    return shown && fileSource_.Counted(shown->node).number == fileSource_.GetFrameAt(INT32_MAX);
}

int CPlayPosition::OneByOne() {
    if (!CanStep() || !PauseToStep()) return 0;
    if (playMethod_.GetDirection() != PlayDirection::Forward) {
        turnedForward_ = Turn(PlayDirection::Forward, false);
        if (!turnedForward_) return 0;
    }
    if (reached_) {
        const auto shown = playMethod_.GetLastFrame();
        if (const auto next = shown ? cache_.After(idOf(shown->node)) : nullptr) {
            if (idOf(next->node) == *reached_) reached_.reset();
            return StepTo(next);
        }
        GoOnFromShown();
    }
    if (EndsWithSound()) return failWith(VEXO_ERROR_NO_FRAME);
    audioRender_.ClearBuffer();  // it holds what the pictures leave behind now
    return ShowNextOfQueue();
}

int CPlayPosition::OneByOneBack() {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!CanStep() || !PauseToStep()) return 0;
    if (playMethod_.GetDirection() != PlayDirection::Forward) return ShowNextOfQueue();
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return 0;
    const PictureId id = idOf(shown->node);
    if (const auto before = cache_.Before(id)) {
        if (!reached_) reached_ = id;
        return StepTo(before);
    }
    const auto before = DecodeBefore(shown->node);
    if (!before) return failWith(VEXO_ERROR_NO_FRAME);
    reached_ = id;
    return StepTo(before);
}

// Decodes the picture before the one that is shown. The queue then begins with the latter.
CPictureCache::Picture CPlayPosition::DecodeBefore(const FrameNode& shown) {
    const bool beginsGroup = isKeyFrame(shown.frame);
    if (beginsGroup && shown.number <= 0) return nullptr;
    reached_.reset();
    const auto decode = [&] {
        seeks_.Jump({idOf(shown), false}, [&] { return fileSource_.SeekToPicture(shown, beginsGroup); });
    };
    return cache_.DecodeBefore(idOf(shown), decode, kLongestStep);
}

// Brings the queue back to the picture that is shown: its sound comes with it.
void CPlayPosition::GoOnFromShown() {
    if (!std::exchange(reached_, std::nullopt)) return;
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return;
    seeks_.Jump({idOf(shown->node), false, true}, [&] { return fileSource_.SeekToPicture(shown->node); });
}

int CPlayPosition::SetPlayDirection(int direction) {
    if (state_.isFile() && !fileSource_.IsIndexReady()) return failWith(VEXO_ERROR_NO_INDEX);
    if (state_.openMode == OpenMode::RealTimeStream) return failWith(VEXO_ERROR_NO_FILE);
    // A single step has turned round already.
    if (direction == PlayDirection::Forward && std::exchange(turnedForward_, false)) return 1;
    return Turn(direction, true);
}

bool CPlayPosition::Turn(int direction, bool showWhilePaused) {
    auto shown = playMethod_.GetLastFrame();
    if (!shown) return false;
    if (direction == playMethod_.GetDirection()) return failWith(VEXO_ERROR_STATE) != 0;
    const bool canGo =
        state_.isFile() || direction == PlayDirection::Forward || netSource_.HoldsFrame(shown->node.number);
    if (!canGo) return failWith(VEXO_ERROR_POSITION) != 0;
    reached_.reset();
    turnedForward_ = false;
    // Play turns round where a seek leads that is still on its way.
    const CSeeks::Ask sought = state_.isFile() ? seeks_.TakeNewest() : nullptr;
    if (!sought) seeks_.Forget();
    // That seek may have shown its picture just now.
    if (auto newest = playMethod_.GetLastFrame()) shown = std::move(newest);
    const FrameNode& node = shown->node;
    jumps_.Expect({{}, showWhilePaused});
    frames_.Decoder().SetInt32(PropertyId::ReversePlay, direction);
    playMethod_.SetDirection(direction);
    // While paused the turn shows a picture, after which a seek can show another one. And a pause may come
    // before that picture.
    if (state_.isFile() && showWhilePaused) seeks_.Begin(sought != nullptr);
    const int result = jumps_.AskFor([&] {
        if (!state_.isFile()) return netSource_.SetDirection(direction, node.number);
        const int number = fileSource_.Counted(node).number;
        const int turned = fileSource_.SetDirection(direction, number, node.frame.number);
        if (turned > 0 && sought) sought();
        return turned;
    });
    if (result <= 0) seeks_.Forget();
    return result > 0;
}

// ---- Questions ----

float CPlayPosition::GetPlayPos() const {
    if (!state_.isFile()) return static_cast<float>(failWith(VEXO_ERROR_NO_FILE));
    const int whole = fileSource_.GetFileTimeMs();
    const int time = fileSource_.Counted(playMethod_.GetPlayingFrameRecord()).time;
    if (whole <= 0) return static_cast<float>(failWith(VEXO_ERROR_POSITION));
    return std::clamp(static_cast<float>(time) / static_cast<float>(whole), 0.0F, 1.0F);
}

int CPlayPosition::GetPlayedTime() const { return roundedSeconds(GetPlayedTimeEx()); }

int CPlayPosition::GetPlayedTimeEx() const {
    if (!state_.isFile()) return static_cast<int>(playMethod_.GetPlayedTime());
    const FrameNode reached = fileSource_.Counted(playMethod_.GetPlayingFrameRecord());
    const int time = std::max(reached.time, 0), asked = askedTime_;
    const auto isShownThen = [&] {  // an index without single pictures can't tell
        return asked - time < state_.frameInterval() / 1000 ||
               (reached.entry >= 0 && fileSource_.GetFrameAt(asked) == reached.number);
    };
    return asked >= time && isShownThen() ? asked : time;
}

int CPlayPosition::GetPlayedFrames() const {
    return (state_.isFile() ? fileSource_.Counted(playMethod_.GetPlayingFrameRecord()).number
                            : playMethod_.GetPlayedFrameIndex()) +
           1;
}

int CPlayPosition::GetCurrentFrameNum() const {
    if (!state_.isFile()) return playMethod_.GetLastFrameNumber();
    // The end counts all pictures. Where B pictures are among them the last one of the file isn't the one
    // that stands there.
    const auto last = fileSource_.Reorders() && playMethod_.IsAtEnd() ? playMethod_.GetLastFrame() : nullptr;
    return fileSource_.Counted(last ? last->node : playMethod_.GetPlayingFrameRecord()).number;
}

}  // namespace qzplay
