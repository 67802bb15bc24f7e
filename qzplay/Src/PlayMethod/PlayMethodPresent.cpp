// What is due, and when the next tick is wanted.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\PlayMethod"};

using Kind = PlayFrameEntry::Kind;

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kTick = 4 * kMillisecond;
constexpr std::int64_t kRefresh = 100 * kMillisecond;
constexpr std::int64_t kLost = 80'000 * kMillisecond;   // who is later than that begins anew
constexpr std::int64_t kLeastShown = 3 * kMillisecond;  // at high speeds pictures in between are left out
constexpr std::chrono::seconds kLongestShow{2};         // somebody waits for a picture, but not for ever
// A step goes on over so many pictures that can't be decoded: those behind a key frame that is lost.
constexpr int kMostPassedOver = 50;

}  // namespace

bool CPlayMethod::BeginPresenting() {
    std::thread::id nobody;
    return presenter_.compare_exchange_strong(nobody, std::this_thread::get_id());
}

void CPlayMethod::EndPresenting() {
    std::lock_guard lock(mutex_);
    presenter_ = std::thread::id();
    shown_.notify_all();
}

// Whether it was ready in time. Never right while the timer still presents something.
template <typename Ready>
bool CPlayMethod::WaitForTimer(std::unique_lock<std::mutex>& lock, Ready isReady) {
    return shown_.wait_for(lock, kLongestShow, [&] { return !IsPresenting() && (stopped_ || isReady()); });
}

std::int64_t CPlayMethod::OnVideoTick() {
    if (!BeginPresenting()) return clock_.Now() + kTick;
    ShowTaken();
    bool bySound = false;
    {
        std::lock_guard lock(mutex_);
        bySound = syncType_ == SyncType::Sound;
    }
    const std::int64_t next = bySound ? PaceBySound() : PaceByIntervals();
    EndPresenting();
    return next;
}

// Each picture says when the next one is due. A port that is late leaves out what should be gone by now.
std::int64_t CPlayMethod::PaceByIntervals() {
    std::int64_t now = clock_.Now();
    bool soundOnly = false;
    {
        std::lock_guard lock(mutex_);
        // Nothing was due while there was nothing to play.
        if (idle_) nextDue_ = std::max(nextDue_, soundAlone_ ? now - kSoundLead : now);
        if (restartPacing_ || now - nextDue_ > kLost) nextDue_ = now;
        idle_ = restartPacing_ = false;
        soundOnly = now < nextDue_ && HasSomethingToPlay();
        if (soundOnly && !HasSoundOfPicture()) return nextDue_;
    }
    if (soundOnly) {
        PlayFrames(0, false, true);
        std::lock_guard lock(mutex_);
        return restartPacing_ ? now : nextDue_;
    }
    for (int thrown = 0;; thrown = 1) {
        const Played played = PlayStep(thrown);
        now = clock_.Now();
        std::lock_guard lock(mutex_);
        if (!played.any && played.wait > 0) return nextDue_ = now + played.wait;
        if (!played.any) return Idle(now);
        if (restartPacing_) return now;
        if (played.wait <= 0) {
            nextDue_ = now;
            return HasSomethingToPlay() ? now + kTick : Idle(now);
        }
        nextDue_ += played.wait;
        if (now < nextDue_)
            return HasSoundOfPicture() ? now : nextDue_;  // it came while the picture was drawn
    }
}

// The sync clock knows what is due. When drawing took longer than a picture may stay, those are left out that
// were due meanwhile.
std::int64_t CPlayMethod::PaceBySound() {
    std::int64_t now = clock_.Now();
    {
        std::lock_guard lock(mutex_);
        idle_ = restartPacing_ = false;
    }
    const Played played = PlayStep(0);
    const std::int64_t before = std::exchange(now, clock_.Now());
    std::int64_t frameTime = 0;
    {
        std::lock_guard lock(mutex_);
        if (!played.any) return played.wait > 0 ? now + std::min(played.wait, 2 * kTick) : Idle(now);
        frameTime = syncClock_.FrameTime();
    }
    for (std::int64_t late = now - before - frameTime; late > 0;) {
        const std::int64_t start = clock_.Now();
        if (!PlayStep(1).any) break;
        const std::int64_t gained = frameTime - (clock_.Now() - start);
        if (gained <= 0) break;
        late -= gained;
    }
    return clock_.Now();
}

std::int64_t CPlayMethod::Idle(std::int64_t now) {
    if (HasSomethingToPlay()) return now;
    idle_ = true;
    return lastShown_ ? std::max(lastPresented_ + kRefresh, now) : kNoTick;
}

bool CPlayMethod::HasSomethingToPlay() const {
    if (main_.empty() || stopped_) return false;
    return paused_ ? steps_ > 0 && HasStep() : !SoundWaitsForPicture();
}

// Sound alone is no step, nor does one lead over it to the end when there are no pictures at all.
bool CPlayMethod::HasStep() const {
    const PlayFrameList::Total& waiting = main_.total();
    return waiting.videos > 0 || (waiting.ends > 0 && (waiting.audios == 0 || memory_.pool.HasFrameSize()));
}

CPlayMethod::Played CPlayMethod::PlayStep(int thrown) {
    const std::int64_t now = clock_.Now();
    bool playing = false, stepping = false, refresh = false;
    {
        std::lock_guard lock(mutex_);
        playing = HasSomethingToPlay();
        stepping = playing && paused_;
        refresh = !playing && lastShown_ && now - lastPresented_ >= kRefresh;
        if (playing && !paused_ && changed_ && !seeking_) {
            syncClock_.Reset();
            changed_ = false;
        }
    }
    if (playing) return PlayFrames(stepping ? 0 : thrown, stepping);
    if (refresh) ShowLastAgain(0);
    return {};
}

CPlayMethod::Played CPlayMethod::PlayFrames(int thrown, bool stepping, bool soundOnly) {
    std::unique_lock render(render_, std::defer_lock);
    const int kind = listener_->GetVideoKind();
    if (kind == VideoCodec::SVAC || kind == VideoCodec::SVAC2) render.lock();

    Pass pass;
    pass.thrown = thrown;
    pass.stepping = stepping;
    pass.soundOnly = soundOnly;
    pass.soundQueued = SoundInOutput();
    {
        std::lock_guard lock(mutex_);
        pass.generation = passed_ = generation_;
        pass.heardStamp = HeardStamp(pass.soundQueued);
        Collect(pass);
        pass.speedUp = SpeedUpOf(pass);
        inPlay_ = pass.entries.total();
    }
    if (pass.turned) QZ_LOG(kLog, LogLevel::Debug, "direction changed, discard old frames.\n");
    if (pass.backlog > 0) {
        QZ_LOG(kLog, LogLevel::Debug, "Enter AutoClearAudioFrame.m_nPort:%d,nDelayTime:%d\n", port_,
               static_cast<int>(pass.backlog));
    }
    ThrowAll(pass.leftOut);
    Played played;
    played.any = pass.ended || !pass.entries.empty() || !pass.leftOut.empty();
    for (PlayFrameEntry& entry : pass.entries) {
        if (entry.kind == Kind::Audio) {
            PlayAudio(entry, pass.generation, stepping, pass.ledBySound, pass.speedUp);
        } else {
            played.shown = PlayVideo(entry, pass);
        }
    }
    played.wait = pass.wait;
    if (render.owns_lock()) render.unlock();
    // Decoding may wait for what has just left the queue.
    const bool isAwaited = pass.entries.total().inBlocks > 0 || pass.ledBySound;
    pass.entries = {};  // their memory comes free before they count as played
    {
        std::lock_guard lock(mutex_);
        inPlay_ = {};
        isComing_ = false;
    }
    if (isAwaited) memory_.pool.Wake();
    if (pass.ended) listener_->OnPlayEnd();
    return played;
}

// Takes the first picture and all sound up to the next group of pictures.
void CPlayMethod::Collect(Pass& pass) {
    for (auto next = main_.begin(); next != main_.end();) {
        const auto entry = next++;
        if (entry->direction != direction_) {
            pass.turned = true;
            pass.leftOut.Take(entry, main_);
        } else if (pass.soundOnly && !HasSoundOfPicture()) {
            return;
        } else if (entry->kind == Kind::End) {
            if (entry == main_.begin() && pass.entries.empty()) CollectEnd(pass);
            return;
        } else if (entry->kind == Kind::Audio) {
            if (!CollectSound(pass, entry)) return;
        } else if (!pass.picture) {
            if (syncType_ == SyncType::Sound && !IsDueBySound(pass, *entry)) return;
            pass.picture = &*entry;
            isComing_ = true;
            pass.entries.Take(entry, main_);
            soundOfPicture_ = 0;
            pass.isNewest = main_.total().videos == 0;
            pass.isLast = pass.isNewest && main_.total().ends > 0;
            if (soundAlone_) nextDue_ = std::max(nextDue_, clock_.Now());
            soundAlone_ = false;
            if (syncType_ == SyncType::Sound) return;
        } else if (isKeySubType(entry->node.frame.subType) || main_.total().audios == 0) {
            return;
        }
    }
}

void CPlayMethod::CollectEnd(Pass& pass) {
    const FrameNode& end = main_.front().node;
    if (end.position >= 0) playing_.position = end.position;
    if (end.number >= 0) playing_.number = end.number;
    if (end.time >= 0) playing_.time = end.time;
    if (end.absoluteTime != 0) playing_.absoluteTime = end.absoluteTime;
    atEnd_ = pass.ended = true;
    PlayFrameList reached;
    reached.Take(main_.begin(), main_);
}

bool CPlayMethod::IsDueBySound(Pass& pass, const PlayFrameEntry& entry) {
    const SP_FRAME_INFO& frame = entry.node.frame;
    const bool force = pass.thrown || pass.stepping || frame.skipInReverse;
    pass.wait = syncClock_.ShowOrWait(clock_.Now(), frame.timeStamp, entry.interval, SpeedOf(entry), force);
    return pass.wait == 0;
}

bool CPlayMethod::IsPresentingOld() const {
    std::lock_guard lock(mutex_);
    return passed_ != generation_;
}

// True when the picture was shown, false when it was left out.
bool CPlayMethod::PlayVideo(PlayFrameEntry& entry, Pass& pass) {
    SP_FRAME_INFO& frame = entry.node.frame;
    const bool hasPicture = entry.picture.get() != nullptr;
    int thrown = pass.thrown && !pass.isNewest;
    {
        std::lock_guard lock(mutex_);
        if (pass.generation != generation_) return false;
        const std::int64_t now = clock_.Now();
        const std::int64_t stays = DisplayTime(entry);
        const bool catchesUp = openMode_ == OpenMode::RealTimeStream && std::abs(frame.catchUp) > 1e-6F;
        if (syncType_ != SyncType::Sound) pass.wait = catchesUp ? 0 : KeepToSound(pass, frame, stays);
        if (stays < kLeastShown && now - lastShownAt_ < kLeastShown) thrown = 1;
        lastPresented_ = now;
        atEnd_ = false;
        if (hasPicture) CountPlayed(entry);
    }
    if (!hasPicture) {
        if (PassOver(entry, pass)) listener_->OnPlayNothing();
        return false;
    }
    int advice = 0;
    if (pass.stepping || pass.isLast || entry.keyFrameOnly) {
        thrown = 0;
    } else if (listener_->ThrowDeepAdaption(&frame, &advice)) {
        thrown = advice;
    }
    if (thrown) {
        std::lock_guard lock(mutex_);
        if (paused_) {
            thrown = 0;  // play ends with it
        } else if (pass.generation == generation_) {
            playing_ = entry.node;
            isAhead_ = true;
        }
    }
    if (!thrown) return Show(entry, pass);
    VideoDecodeOutput picture = *entry.picture.get();
    listener_->OnPlayVideo(&picture, &frame, 1);
    return false;
}

// A step looks for the next picture that there is. False as long as it does.
bool CPlayMethod::PassOver(const PlayFrameEntry& entry, Pass& pass) {
    std::lock_guard lock(mutex_);
    if (pass.generation != generation_) return false;
    playing_ = entry.node;
    if (pass.stepping) {
        pass.wait = 0;
        if (missing_.count++ == 0) missing_.first = entry.node;
        if (missing_.count < kMostPassedOver) return false;
        playing_ = missing_.first;  // there is none: it has been done with this one
        steps_ = std::max(steps_ - 1, 0);
    }
    missing_ = {};
    return true;
}

bool CPlayMethod::Show(PlayFrameEntry& entry, const Pass& pass) {
    entry.picture.MarkShown();
    // Kept for the whole call, whatever Clear does meanwhile.
    auto shown = std::make_shared<const ShownPicture>(ShownPicture{std::move(entry.picture), entry.node});
    auto last = shown;
    {
        std::lock_guard lock(mutex_);
        if (pass.generation != generation_) return false;
        lastShown_.swap(last);
        isComing_ = false;
        shown_.notify_all();
        taken_.reset();
        missing_ = {};
        isAhead_ = false;
        playing_ = entry.node;  // with it: who sees that play is there may step or turn round at once
        lastFrameNumber_ = entry.node.frame.number;
    }
    const std::int64_t before = clock_.Now();
    last.reset();
    {
        std::lock_guard lock(mutex_);
        lastShownAt_ = clock_.Now();
        // With it can go all the memory of a decoder that is closed: no picture is late for that.
        if (lastShownAt_ - before > kTick) nextDue_ += lastShownAt_ - before;
    }
    VideoDecodeOutput picture = shown->picture();
    listener_->OnPlayVideo(&picture, &entry.node.frame, 0);
    return true;
}

float CPlayMethod::SpeedOf(const PlayFrameEntry& entry) const {
    const bool current =
        keyFrameOnly_ ? entry.keyFrameOnly || entry.direction != PlayDirection::Forward : !entry.keyFrameOnly;
    return current ? speed_ : entry.speed;
}

std::int64_t CPlayMethod::DisplayTime(const PlayFrameEntry& entry) const {
    return std::min(static_cast<std::int64_t>(static_cast<double>(entry.interval) / SpeedOf(entry)), kLost);
}

void CPlayMethod::CountPlayed(const PlayFrameEntry& entry) {
    const int step = entry.direction == PlayDirection::Forward ? 1 : -1;
    playedIndex_ += step;
    playedTime_ += step * std::int64_t{entry.interval};
    if (steps_ > 0) --steps_;

    if (entry.interval <= 0) return;
    const SP_FRAME_INFO& frame = entry.node.frame;
    const double seconds = entry.interval / 1e6 / speed_;
    const bool closesPeriod =
        isKeySubType(frame.subType) || frame.subType == VideoSubType::ReferencePredicted;
    if (closesPeriod && bitRate_.bytes > 0) {
        bitRate_ = {.seconds = 0,
                    .bytes = 0,
                    .value = static_cast<double>(bitRate_.bytes) * 8 / bitRate_.seconds / 1024};
    }
    bitRate_.bytes += frame.frameLength;
    bitRate_.seconds += seconds;
}

int CPlayMethod::PlayOneFrame() {
    std::unique_lock lock(mutex_);
    if (stopped_ || !HasStep()) return 0;
    steps_ = 1;
    restartPacing_ = true;
    clock_.WakeVideo(timerId_);
    WaitForTimer(lock, [this] { return steps_ == 0 || !HasStep(); });
    return std::exchange(steps_, 0) == 0;
}

std::shared_ptr<const ShownPicture> CPlayMethod::ShowPicture(const VideoDecodeOutput& picture,
                                                             const FrameNode& node) {
    HeldPicture held(memory_, picture);
    held.MarkShown();
    auto shown = std::make_shared<const ShownPicture>(ShownPicture{std::move(held), node});
    {
        std::unique_lock lock(mutex_);
        if (!IsPresentingHere()) shown_.wait_for(lock, kLongestShow, [this] { return !isComing_; });
        if (stopped_) return nullptr;
        lastShown_.swap(shown);
        taken_ = generation_;
        isAhead_ = atEnd_ = false;
        playing_ = node;
        lastFrameNumber_ = node.frame.number;
    }
    clock_.WakeVideo(timerId_);
    return shown;
}

void CPlayMethod::WaitUntilShown() {
    std::unique_lock lock(mutex_);
    WaitForTimer(lock, [this] { return !taken_; });
}

void CPlayMethod::ShowTaken() {
    std::shared_ptr<const ShownPicture> shown;
    {
        std::lock_guard lock(mutex_);
        if (!taken_) return;
        passed_ = *std::exchange(taken_, std::nullopt);
        lastPresented_ = clock_.Now();
        shown = lastShown_;
    }
    VideoDecodeOutput picture = shown->picture();
    SP_FRAME_INFO frame = shown->node.frame;
    listener_->OnPlayVideo(&picture, &frame, 0);
}

int CPlayMethod::Refresh(int forced) {
    if (!BeginPresenting()) return 1;  // a picture is being drawn at this moment
    const int result = ShowLastAgain(forced);
    EndPresenting();
    return result;
}

int CPlayMethod::ShowLastAgain(int forced) {
    std::shared_ptr<const ShownPicture> last;
    {
        std::lock_guard lock(mutex_);
        last = lastShown_;
        lastPresented_ = clock_.Now();
    }
    if (!last) return -1;
    VideoDecodeOutput picture = last->picture();
    SP_FRAME_INFO frame = last->node.frame;
    listener_->OnRefreshVideo(&picture, &frame, forced);
    return 1;
}

void CPlayMethod::ThrowAll(PlayFrameList& entries) {
    for (PlayFrameEntry& entry : entries) {
        if (entry.kind == Kind::Audio) {
            AudioDecodeOutput sound = entry.sound.get();
            listener_->OnPlayAudio(&sound, &entry.node.frame, 1);
        } else if (entry.picture.get()) {
            VideoDecodeOutput picture = *entry.picture.get();
            listener_->OnPlayVideo(&picture, &entry.node.frame, 1);
        }
    }
}

}  // namespace qzplay
