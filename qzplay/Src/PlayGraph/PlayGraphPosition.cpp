// Where a port is in its file, and how it gets elsewhere: seeks, single steps, the other direction.

#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/PlayGraph/PlayGraph.h"

namespace qzplay {
namespace {

using namespace std::chrono_literals;

// After that a seek that still shows nothing gives way to the next one.
constexpr std::int64_t kPatience = 500'000;  // µs
constexpr auto kLongestStep = 2s;            // in which nothing comes
constexpr auto kStreamStep = 50ms;           // more of a stream may never come
constexpr auto kLookAgain = 1ms;

LocalDateTime localTime(const VEXO_TIME& time) {
    return {time.year, time.month, time.day, time.hour, time.minute, time.second};
}

VEXO_TIME publicTime(std::uint32_t seconds) {
    LocalDateTime time;
    time.FromTime(seconds);
    return {time.year, time.month, time.day, time.hour, time.minute, time.second, 0};
}

int roundedSeconds(std::int64_t milliseconds) {
    return static_cast<int>(std::max<std::int64_t>((milliseconds + 500) / 1000, 1));
}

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

// As long as frames of the file come, what is awaited is on its way: a long group takes its time.
template <typename Ready>
bool CPlayGraph::WaitForFrames(std::chrono::milliseconds time, Ready isReady) const {
    unsigned before = 0;
    do {
        before = frames_.Dealt();
        if (waitUntil(time, isReady)) return true;
    } while (state_.isFile() && frames_.Dealt() != before);
    return false;
}

bool CPlayGraph::HasIndex() const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE) != 0;
    return fileSource_.IsIndexReady() || failWith(VEXO_ERROR_NO_INDEX) != 0;
}

// ---- Seeks ----

int CPlayGraph::SeekTo(Seek seek) {
    reached_.reset();
    if (!playMethod_.IsStarted()) return seek() > 0;
    {
        const std::lock_guard lock(seeks_.mutex);
        if (seeks_.underWay && platform::microseconds() - seeks_.began < kPatience) {
            seeks_.next = std::move(seek);
            return 1;
        }
    }
    SetCurrentSeek(std::move(seek));
    return CarryOut([this] { return AskForNewest(); });
}

int CPlayGraph::CarryOut(const Seek& ask) {
    frames_.ExpectJump({});
    playMethod_.ClearQueue();
    BeginSeek();
    if (frames_.AskForJump(ask) > 0) return 1;
    ForgetSeeks();
    return 0;
}

// Two threads can carry out a seek at once, the play timer's an older one.
int CPlayGraph::AskForNewest() {
    Seek newest;
    {
        const std::lock_guard lock(seeks_.mutex);
        newest = seeks_.current;
    }
    return newest ? newest() : 0;
}

void CPlayGraph::SetCurrentSeek(Seek seek) {
    const std::lock_guard lock(seeks_.mutex);
    seeks_.current = std::move(seek);
    seeks_.next = nullptr;
}

// Once the queue is empty: only then can OnShown tell a picture from before that is still being shown.
void CPlayGraph::BeginSeek() {
    const std::lock_guard lock(seeks_.mutex);
    seeks_.underWay = !state_.isFile() || !fileSource_.IsSoundOnly();
    seeks_.began = platform::microseconds();
}

// On a thread of the play timer: whoever drags sees this picture, or the end, and now wants the newest one.
void CPlayGraph::OnShown() {
    {
        const std::lock_guard lock(seeks_.mutex);
        if (!seeks_.underWay || playMethod_.IsPresentingOld()) return;
        seeks_.underWay = seeks_.next != nullptr;
        if (!seeks_.underWay) return;
        seeks_.current = std::exchange(seeks_.next, nullptr);
        seeks_.began = platform::microseconds();
    }
    CarryOut([this] { return AskForNewest(); });
}

// What is under way would be shown after a newer picture.
bool CPlayGraph::IsSeeking() {
    const std::lock_guard lock(seeks_.mutex);
    return seeks_.underWay;
}

void CPlayGraph::ForgetSeeks() {
    const std::lock_guard lock(seeks_.mutex);
    seeks_.underWay = false;
    seeks_.current = seeks_.next = nullptr;
}

// What was sought last, if it isn't shown yet; it is now under way itself.
CPlayGraph::Seek CPlayGraph::NewestSeek() {
    const std::lock_guard lock(seeks_.mutex);
    if (!seeks_.underWay) return nullptr;
    if (seeks_.next) seeks_.current = std::exchange(seeks_.next, nullptr);
    seeks_.began = platform::microseconds();
    return seeks_.current;
}

int CPlayGraph::SetPlayPos(float position) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!fileSource_.IsIndexReady()) return SeekTo([=, this] { return fileSource_.SetPlayPos(position); });
    const int whole = fileSource_.GetFileTimeMs();
    if (whole <= 0) return failWith(VEXO_ERROR_POSITION);
    return SetPlayedTimeEx(static_cast<int>(whole * double{position > 0 ? std::min(position, 1.0F) : 0}));
}

int CPlayGraph::SetPlayedTimeEx(int milliseconds) {
    if (!state_.isFile()) {
        if (state_.openMode != OpenMode::FileStream) return failWith(VEXO_ERROR_NO_FILE);
        if (!netSource_.HoldsTime(milliseconds)) return failWith(VEXO_ERROR_POSITION);
        playMethod_.SetPlayedTime(milliseconds);
        return SeekTo([=, this] { return netSource_.SeekByTime(milliseconds); });
    }
    askedTime_ = milliseconds;
    const auto isWanted = [=](const DecodedPicture& picture) {
        // An index without single pictures has one time for a whole group.
        return picture.node.entry >= 0 && picture.node.time <= milliseconds &&
               milliseconds < picture.node.time + picture.interval / 1000;
    };
    if (ShowFromCache(isWanted)) return 1;
    return SeekTo([=, this] { return fileSource_.SeekByTime(milliseconds); });
}

int CPlayGraph::SetCurrentFrameNum(int number) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (fileSource_.IsIndexReady() && fileSource_.GetTotalFrames() <= 0) return failWith(VEXO_ERROR_POSITION);
    const auto isWanted = [=](const DecodedPicture& picture) { return picture.node.number == number; };
    if (ShowFromCache(isWanted)) return 1;
    return SeekTo([=, this] { return fileSource_.SeekByFrame(number); });
}

int CPlayGraph::SetPlayedAbsTime(const VEXO_TIME* time) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (!time || time->month < 1 || time->month > 12 || time->day < 1 || time->day > 31)
        return failWith(VEXO_ERROR_ARGUMENT);
    const LocalDateTime wanted = localTime(*time);
    if (fileSource_.IsIndexReady()) {
        return SeekTo([=, this] {
            fileSource_.SeekByAbsTime(wanted);
            return 1;
        });
    }
    std::uint32_t first = 0, last = 0;
    if (!fileSource_.GetFileTime(&first, &last) || first == last) return failWith(VEXO_ERROR_POSITION);
    const double part = (static_cast<double>(wanted.ToTime()) - first) / (last - first);
    return SetPlayPos(static_cast<float>(part));
}

int CPlayGraph::SetPlayPosByFileOffset(std::int64_t offset) {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (offset > fileSource_.GetFileSize()) return failWith(VEXO_ERROR_POSITION);
    return SeekTo([=, this] { return fileSource_.SetPlayPosByFileOffset(offset); });
}

// ---- Single steps ----

// While paused, what was decoded already is shown at once.
template <typename IsWanted>
bool CPlayGraph::ShowFromCache(IsWanted isWanted) {
    if (!state_.paused || playMethod_.GetDirection() != PlayDirection::Forward || IsSeeking()) return false;
    const auto picture = playMethod_.GetLastFrame() ? cache_.Find(isWanted) : nullptr;
    const auto before = picture ? ShowPicture(picture) : nullptr;
    if (!before) return false;
    if (!reached_) reached_ = idOf(before->node);
    return true;
}

// Null when it failed, else the picture that was on the screen.
std::shared_ptr<const ShownPicture> CPlayGraph::ShowPicture(const CPictureCache::Picture& picture) {
    DecodedPicture copy = *picture;
    if (!pipeline_.Process(copy)) return nullptr;
    return playMethod_.ShowPicture(Lend(std::make_shared<const DecodedPicture>(std::move(copy))),
                                   picture->node);
}

int CPlayGraph::StepTo(const CPictureCache::Picture& picture) {
    if (!ShowPicture(picture)) return 0;
    playMethod_.WaitUntilShown();
    return 1;
}

// Play has just been paused. What was sought still comes, and so does the first picture of a file; else the
// picture on the screen is where it is, although it may have left out others behind that.
void CPlayGraph::KeepToShown() {
    const bool isBeforeFirst =
        state_.isFile() && !fileSource_.IsSoundOnly() && playMethod_.GetPlayingFrameRecord().number < 0;
    if (IsSeeking() || isBeforeFirst) {
        playMethod_.SetStepCount(1);
        return;
    }
    const auto shown = playMethod_.IsAheadOfShown() ? playMethod_.GetLastFrame() : nullptr;
    if (!shown || HoldsGroup(shown->node)) return;
    const int number = shown->node.number;
    if (state_.isFile())
        SeekTo([=, this] { return fileSource_.SeekByFrame(number); });
    else if (netSource_.HoldsFrame(number))
        SeekTo([=, this] { return netSource_.SeekByFrame(number); });
}

// Steps go on from the picture that was sought, although it may still be on its way. False if it doesn't
// come.
bool CPlayGraph::PauseToStep() {
    const bool wasPaused = state_.paused.exchange(true);
    playMethod_.SetPause(1);
    audioRender_.Pause(true);
    // It may be the one that is just being shown.
    waitUntil(kLongestStep, [this] { return !playMethod_.IsPresenting(); });
    if (!wasPaused) KeepToShown();
    return WaitForFrames(kLongestStep, [this] { return !IsSeeking(); }) || !state_.isFile() ||
           failWith(VEXO_ERROR_NO_FRAME) != 0;
}

int CPlayGraph::ShowNextOfQueue() {
    if (!playMethod_.IsStarted()) return failWith(VEXO_ERROR_NO_FRAME);
    const PictureId before = idOf(playMethod_.GetPlayingFrameRecord());
    bool isShown = false;
    frames_.Wake();
    const bool hasMore = state_.isFile() || netSource_.HasMore();
    WaitForFrames(hasMore ? kLongestStep : kStreamStep, [&] {
        // After a jump the queue can begin with the picture that is shown already.
        isShown = playMethod_.PlayOneFrame() && idOf(playMethod_.GetPlayingFrameRecord()) != before;
        return isShown || (frames_.HasEnded() && playMethod_.GetQueuedVideoCount() == 0);
    });
    return isShown || failWith(VEXO_ERROR_NO_FRAME);
}

int CPlayGraph::OneByOne() {
    if (playMethod_.IsPresentingHere()) return failWith(VEXO_ERROR_STATE);
    if (!PauseToStep()) return 0;
    if (playMethod_.GetDirection() != PlayDirection::Forward && !TurnForward()) return 0;
    if (reached_) {
        const auto shown = playMethod_.GetLastFrame();
        if (const auto next = shown ? cache_.After(idOf(shown->node)) : nullptr) {
            if (idOf(next->node) == *reached_) reached_.reset();
            return StepTo(next);
        }
        GoOnFromShown();
    }
    audioRender_.ClearBuffer();  // it holds what the pictures leave behind now
    return ShowNextOfQueue();
}

int CPlayGraph::OneByOneBack() {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    if (playMethod_.IsPresentingHere()) return failWith(VEXO_ERROR_STATE);
    if (!PauseToStep()) return 0;
    if (playMethod_.GetDirection() != PlayDirection::Forward) return ShowNextOfQueue();
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return 0;
    const PictureId id = idOf(shown->node);
    if (const auto before = cache_.Before(id)) {
        if (!reached_) reached_ = id;
        return StepTo(before);
    }
    const auto before = DecodeBefore(shown->node);
    return before ? StepTo(before) : failWith(VEXO_ERROR_NO_FRAME);
}

// Play then goes on with the picture that is shown now.
CPictureCache::Picture CPlayGraph::DecodeBefore(const FrameNode& shown) {
    const bool beginsGroup = isKeyFrame(shown.frame);
    if (beginsGroup && shown.number <= 0) return nullptr;
    ForgetSeeks();
    reached_.reset();
    frames_.ExpectJump({idOf(shown), false});
    playMethod_.ClearQueue();
    frames_.AskForJump(
        [&] { return fileSource_.SeekByFrame(beginsGroup ? shown.number - 1 : shown.number); });
    return cache_.WaitForBefore(idOf(shown), kLongestStep);
}

// Brings the queue back to the picture behind the one that is shown, or to that one when the next isn't
// known.
void CPlayGraph::GoOnFromShown() {
    if (!std::exchange(reached_, std::nullopt)) return;
    const auto shown = playMethod_.GetLastFrame();
    if (!shown) return;
    const auto next = cache_.After(idOf(shown->node));
    const FrameNode& from = next ? next->node : shown->node;
    ForgetSeeks();
    frames_.ExpectJump({idOf(from), false});
    playMethod_.ClearQueue();
    frames_.AskForJump([&] { return fileSource_.SeekByFrame(from.number); });
}

// For a step forward in backward play.
bool CPlayGraph::TurnForward() {
    turnedForward_ = Turn(PlayDirection::Forward, false);
    return turnedForward_;
}

int CPlayGraph::SetPlayDirection(int direction) {
    if (state_.isFile() && !HasIndex()) return 0;
    if (state_.openMode == OpenMode::RealTimeStream) return failWith(VEXO_ERROR_NO_FILE);
    // A single step has turned round already.
    if (direction == PlayDirection::Forward && std::exchange(turnedForward_, false)) return 1;
    return Turn(direction, true);
}

bool CPlayGraph::Turn(int direction, bool showWhilePaused) {
    auto shown = playMethod_.GetLastFrame();
    if (!shown) return false;
    if (direction == playMethod_.GetDirection()) return failWith(VEXO_ERROR_STATE) != 0;
    const bool canGo =
        state_.isFile() || direction == PlayDirection::Forward || netSource_.HoldsFrame(shown->node.number);
    if (!canGo) return failWith(VEXO_ERROR_POSITION) != 0;
    reached_.reset();
    turnedForward_ = false;
    // Play turns round where a seek leads that is still on its way.
    const Seek sought = state_.isFile() ? NewestSeek() : nullptr;
    if (!sought) ForgetSeeks();
    // It may have shown its picture just now.
    if (auto newest = playMethod_.GetLastFrame()) shown = std::move(newest);
    const FrameNode& node = shown->node;
    frames_.ExpectJump({{}, showWhilePaused});
    frames_.Decoder().SetInt32(PropertyId::ReversePlay, direction);
    playMethod_.SetDirection(direction);
    // While paused that shows a picture, after which a seek can show another one. And a pause may come first.
    if (state_.isFile() && showWhilePaused) BeginSeek();
    const int result = frames_.AskForJump([&] {
        if (!state_.isFile()) return netSource_.SetDirection(direction, node.number);
        const int turned = fileSource_.SetDirection(direction, node.number, node.frame.number);
        if (turned > 0 && sought) sought();
        return turned;
    });
    if (result <= 0) ForgetSeeks();
    return result > 0;
}

// ---- Questions ----

float CPlayGraph::GetPlayPos() const {
    if (!state_.isFile()) return static_cast<float>(failWith(VEXO_ERROR_NO_FILE));
    const int whole = fileSource_.GetFileTimeMs();
    const int time = playMethod_.GetPlayingFrameRecord().time;
    if (whole <= 0) return static_cast<float>(failWith(VEXO_ERROR_POSITION));
    return std::clamp(static_cast<float>(time) / static_cast<float>(whole), 0.0F, 1.0F);
}

int CPlayGraph::GetFileTime() const {
    if (!state_.isFile()) return failWith(VEXO_ERROR_NO_FILE);
    const int whole = fileSource_.GetFileTimeMs();
    return whole > 0 || fileSource_.IsIndexReady() ? roundedSeconds(whole) : 0;
}

int CPlayGraph::GetPlayedTime() const { return roundedSeconds(GetPlayedTimeEx()); }

int CPlayGraph::GetPlayedTimeEx() const {
    if (!state_.isFile()) return static_cast<int>(playMethod_.GetPlayedTime());
    const int time = std::max(playMethod_.GetPlayingFrameRecord().time, 0);
    const int asked = askedTime_;
    return asked >= time && asked - time < state_.frameInterval() / 1000 ? asked : time;
}

int CPlayGraph::GetPlayedFrames() const {
    return (state_.isFile() ? playMethod_.GetPlayingFrameRecord().number
                            : playMethod_.GetPlayedFrameIndex()) +
           1;
}

int CPlayGraph::GetFileTotalFrames() const {
    return state_.isFile() ? std::max(fileSource_.GetTotalFrames(), 0) : failWith(VEXO_ERROR_NO_FILE);
}

int CPlayGraph::GetCurrentFrameNum() const {
    return state_.isFile() ? playMethod_.GetPlayingFrameRecord().number : playMethod_.GetLastFrameNumber();
}

template <typename Find>
int CPlayGraph::FindKeyFrame(VEXO_FRAME_POSITION* position, Find find) const {
    if (!HasIndex()) return 0;
    if (!position) return failWith(VEXO_ERROR_ARGUMENT);
    FrameNode node;
    if (!find(node)) return failWith(VEXO_ERROR_FAILED);
    *position = {node.position, node.length, node.number, node.time, node.absoluteTime, 0};
    return 1;
}

int CPlayGraph::GetKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrame(position,
                        [&](FrameNode& node) { return fileSource_.GetKeyFramePos(value, kind, &node); });
}

int CPlayGraph::GetNextKeyFramePos(int value, int kind, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrame(position,
                        [&](FrameNode& node) { return fileSource_.GetNextKeyFramePos(value, kind, &node); });
}

int CPlayGraph::GetKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrameAt(time, position, &CFileStreamSource::GetKeyFramePosByAbsTime);
}

int CPlayGraph::GetNextKeyFramePosByAbsTime(VEXO_TIME* time, VEXO_FRAME_POSITION* position) const {
    return FindKeyFrameAt(time, position, &CFileStreamSource::GetNextKeyFramePosByAbsTime);
}

int CPlayGraph::FindKeyFrameAt(VEXO_TIME* time, VEXO_FRAME_POSITION* position,
                               bool (CFileStreamSource::*find)(std::uint32_t, FrameNode*) const) const {
    if (!time) return failWith(VEXO_ERROR_ARGUMENT);
    return FindKeyFrame(position, [&](FrameNode& node) {
        if (!(fileSource_.*find)(static_cast<std::uint32_t>(localTime(*time).ToTime()), &node)) return false;
        *time = publicTime(node.absoluteTime);
        return true;
    });
}

int CPlayGraph::GetRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetIndexData(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CPlayGraph::GetIRefValue(void* data, int* length) const {
    return state_.isFile() ? fileSource_.GetKeyFrameList(data, length) : failWith(VEXO_ERROR_NO_FILE);
}

int CPlayGraph::SetRefValue(const void* data, int length) { return fileSource_.SetIndexData(data, length); }

int CPlayGraph::SetPercentCallBack(int from, int to) {
    const auto begin = static_cast<std::uint32_t>(from), end = static_cast<std::uint32_t>(to);
    const auto choose = [=, this] { return fileSource_.SetPlayRange(begin, end); };
    if (!playMethod_.IsStarted() || !fileSource_.IsPart(begin, end)) return choose();
    LocalDateTime time;
    time.FromTime(begin);
    reached_.reset();
    // Who turns round before its picture is shown seeks again, but chooses nothing.
    SetCurrentSeek([=, this] {
        fileSource_.SeekByAbsTime(time);
        return 1;
    });
    return CarryOut(choose);
}

int CPlayGraph::GetTimeInfo(TimeInfo* info) const {
    const FrameNode playing = playMethod_.GetPlayingFrameRecord();
    const SP_TIME& time = playing.frame.time;
    *info = {};
    info->current = playing.absoluteTime != 0
                        ? playing.absoluteTime
                        : static_cast<std::uint32_t>(
                              MakeTime(time.year, time.month, time.day, time.hour, time.minute, time.second));
    info->isPaused = state_.paused;
    info->isPlaying = playMethod_.IsStarted() != 0;
    info->isAtEnd = playMethod_.IsAtEnd() != 0;
    info->openMode = state_.openMode;
    if (!state_.isFile() || !fileSource_.GetFileTime(&info->first, &info->last)) return 1;
    return info->current >= info->first && info->current <= info->last ? 1 : -1;
}

}  // namespace qzplay
