// What is due, and when the next tick is wanted.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\PlayMethod"};

using Kind = PlayFrameEntry::Kind;

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kTick = 4 * kMillisecond;
constexpr std::int64_t kRefresh = 100 * kMillisecond;
constexpr std::int64_t kLongest = 80'000 * kMillisecond;  // so long a picture stays at most
constexpr std::int64_t kLongestLive = 1'000 * kMillisecond;
constexpr std::int64_t kLeastShown = 3 * kMillisecond;  // at high speeds pictures in between are left out
constexpr std::chrono::seconds kLongestShow{5};         // somebody waits for a picture, but not for ever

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

// Whether `isReady` came true in time. It doesn't count while the timer still presents something.
template <typename Ready>
bool CPlayMethod::WaitForTimer(std::unique_lock<std::mutex>& lock, Ready isReady) {
    return shown_.wait_for(lock, kLongestShow,
                           [&] { return !IsPresenting() && (terms_.stopped || isReady()); });
}

std::int64_t CPlayMethod::OnVideoTick() {
    if (!BeginPresenting()) return clock_.Now() + kTick;
    ShowTaken();
    bool bySound = false, refresh = false;
    {
        std::lock_guard lock(mutex_);
        bySound = terms_.syncType == SyncType::Sound;
        refresh = screen_.isOutdated && clock_.Now() < pace_.Due();
    }
    if (refresh) ShowLastAgain();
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
        HeedNextPicture(now);
        pace_.Look(now, sound_.LeadTime());
        const bool gathers = sound_.IsGathering();
        if (sound_.Gathers(now)) return now + kTick;
        if (gathers && queue_.taken && !terms_.paused) {
            // The picture on the screen has its time now, with its sound. That must not run out before the
            // next one brings more.
            pace_.WaitUntil(now);
            pace_.GoOn(std::max<std::int64_t>(DisplayTime(*queue_.taken) - 2 * kTick, 0));
            sound_.Begin();
        }
        soundOnly = now < pace_.Due() && HasSomethingToPlay();
        if (soundOnly && !sound_.IsDue()) return pace_.Due();
    }
    if (soundOnly) {
        const Played played = PlayFrames(0, false, true);
        std::lock_guard lock(mutex_);
        if (pace_.IsRestarting()) return now;
        return played.wait > 0 ? std::min(pace_.Due(), now + played.wait) : pace_.Due();
    }
    for (int thrown = 0;; thrown = 1) {
        const Played played = PlayStep(thrown);
        now = clock_.Now();
        std::lock_guard lock(mutex_);
        if (!played.any && played.wait <= 0) return Idle(now);
        if (!played.any || played.isEarly) {
            pace_.WaitUntil(now + played.wait);
            return pace_.Due();
        }
        if (pace_.IsRestarting()) return now;
        if (played.wait <= 0) {
            pace_.WaitUntil(now);
            return HasSomethingToPlay() ? now + kTick : Idle(now);
        }
        // While the picture was drawn another speed may have been chosen.
        const bool hasSpeed = played.speed > 0 && queue_.taken;
        const double factor = hasSpeed ? played.speed / SpeedOf(*queue_.taken) : 1;
        pace_.GoOn(static_cast<std::int64_t>(static_cast<double>(played.wait) * factor), played.isNewest);
        HeedNextPicture(now);  // it may have come while this one was drawn
        if (now < pace_.Due())
            return sound_.HasSoundOfPicture() ? now : pace_.Due();  // its sound came while it was drawn
    }
}

// The sync clock knows what is due. When drawing took longer than a picture may stay, those are left out that
// were due meanwhile.
std::int64_t CPlayMethod::PaceBySound() {
    std::int64_t now = clock_.Now();
    {
        std::lock_guard lock(mutex_);
        pace_.Look(now, 0);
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
    pace_.Rest();
    if (!screen_.last) return kNoTick;
    return screen_.isOutdated ? now : std::max(screen_.presentedAt + kRefresh, now);
}

bool CPlayMethod::HasSomethingToPlay() const {
    if (queue_.main.empty() || terms_.stopped) return false;
    return terms_.paused ? steps_ > 0 && HasStep() : !sound_.WaitsForPicture();
}

// Sound alone is no step, nor does one lead over it to the end when there are no pictures at all.
bool CPlayMethod::HasStep() const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    return waiting.videos > 0 || (waiting.ends > 0 && (waiting.audios == 0 || memory_.pool.HasFrameSize()));
}

CPlayMethod::Played CPlayMethod::PlayStep(int thrown) {
    const std::int64_t now = clock_.Now();
    bool playing = false, stepping = false, refresh = false;
    {
        std::lock_guard lock(mutex_);
        playing = HasSomethingToPlay();
        stepping = playing && terms_.paused;
        refresh = !playing && screen_.last && (screen_.isOutdated || now - screen_.presentedAt >= kRefresh);
        if (playing && !terms_.paused && changed_ && !seeking_) {
            syncClock_.Reset();
            changed_ = false;
        }
    }
    if (playing) return PlayFrames(stepping ? 0 : thrown, stepping);
    if (refresh) ShowLastAgain();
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
    const std::int64_t asked = clock_.Now();
    pass.soundQueued = SoundInOutput();
    {
        std::lock_guard lock(mutex_);
        pass.generation = queue_.passed = queue_.generation;
        sound_.BeginPass(pass);
        Collect(pass);
        sound_.OnCollected(pass.entries.total().audios > 0);
        queue_.inPlay = pass.entries.total();
    }
    if (pass.turned) QZ_LOG(kLog, LogLevel::Debug, "direction changed, discard old frames.\n");
    if (pass.isCleared) {
        QZ_LOG(kLog, LogLevel::Debug, "Enter AutoClearAudioFrame.m_nPort:%d,nDelayTime:%d\n", port_,
               static_cast<int>(pass.backlog));
    }
    ThrowAll(pass.leftOut);
    Played played;
    played.any = pass.ended || !pass.entries.empty() || !pass.leftOut.empty();
    for (PlayFrameEntry& entry : pass.entries) {
        if (entry.kind == Kind::Audio) {
            PlayAudio(entry, pass);
        } else {
            played.shown = PlayVideo(entry, pass);
        }
    }
    played.wait = pass.wait;
    played.isNewest = pass.isNewest;
    played.speed = pass.speed;
    played.isEarly = pass.isEarly;
    if (render.owns_lock()) render.unlock();
    // Decoding may wait for what has just left the queue.
    const bool isAwaited = pass.entries.total().inBlocks > 0 || pass.ledBySound;
    const std::int64_t soundTime = pass.entries.total().soundTime;
    pass.entries = {};  // their memory comes free before they count as played
    {
        std::lock_guard lock(mutex_);
        queue_.inPlay = {};
        screen_.isComing = false;
        sound_.EndPass(pass, asked, soundTime);
    }
    if (isAwaited) memory_.pool.Wake();
    if (pass.ended) listener_->OnPlayEnd();
    return played;
}

// Takes the first picture and all sound up to the next group of pictures. Behind that it takes only the sound
// that is heard next: else the output would run dry there.
void CPlayMethod::Collect(Pass& pass) {
    for (auto next = queue_.main.begin(); next != queue_.main.end();) {
        const auto entry = next++;
        if (entry->direction != terms_.direction) {
            pass.turned = true;
            pass.leftOut.Take(entry, queue_.main);
        } else if (pass.soundOnly && !pass.begins && !sound_.HasSoundOfPicture()) {
            return;
        } else if (entry->kind == Kind::End) {
            if (entry == queue_.main.begin() && pass.entries.empty()) CollectEnd(pass);
            return;
        } else if (entry->kind == Kind::Audio) {
            if (!CollectSound(pass, entry)) return;
        } else if (pass.begins && sound_.Heard().leads) {
            return;  // behind it sound waits for the picture
        } else if (!pass.picture && !pass.begins && !pass.isEarly) {
            if (terms_.syncType == SyncType::Sound && !IsDueBySound(pass, *entry)) return;
            if (const std::int64_t early = sound_.TimeUntilHeard(pass, *entry)) {
                pass.isEarly = true;
                pass.wait = std::min(early, kRefresh);
                continue;
            }
            NoteLateness(*entry);
            pass.picture = &*entry;
            screen_.isComing = true;
            pass.entries.Take(entry, queue_.main);
            queue_.taken = *entry;
            pace_.Begin(static_cast<std::int64_t>(entry->node.soughtAfter * double{kMillisecond} /
                                                  double{SpeedOf(*entry)}));
            pass.isNewest = queue_.main.total().videos == 0;
            pass.isLast = pass.isNewest && queue_.main.total().ends > 0;
            if (sound_.OnPicture(*entry)) {
                // The picture has just come, and isn't late: only the sound was handed out early.
                pace_.WaitUntil(std::max(pace_.Due(), clock_.Now()));
                pass.thrown = 0;
            }
            if (terms_.syncType == SyncType::Sound) return;
        } else if (queue_.main.total().audios == 0) {
            return;
        } else if (isKeySubType(entry->node.frame.subType)) {
            pass.isBehindGroup = true;
        }
    }
}

// What the output still has is heard before that is told. Whoever asks learns it at once.
void CPlayMethod::CollectEnd(Pass& pass) {
    sound_.OnEnd(pass);
    progress_.ReachEnd(queue_.main.front().node);
    if (pass.soundQueued > 0 && !pass.stepping && terms_.KeepsSoundWithPictures()) {
        pass.wait = pass.soundQueued;
        return;
    }
    pass.ended = true;
    PlayFrameList reached;
    reached.Take(queue_.main.begin(), queue_.main);
}

bool CPlayMethod::IsDueBySound(Pass& pass, const PlayFrameEntry& entry) {
    const SP_FRAME_INFO& frame = entry.node.frame;
    const bool force = pass.thrown || pass.stepping || frame.skipInReverse;
    const std::int64_t sinceLast = queue_.taken ? stayUntil(*queue_.taken, entry) : entry.interval;
    pass.wait =
        syncClock_.ShowOrWait(clock_.Now(), frame.timeStamp,
                              static_cast<int>(std::min(sinceLast, LongestStay())), SpeedOf(entry), force);
    return pass.wait == 0;
}

// The last picture was shown before the next one came, which tells how long it stays.
void CPlayMethod::HeedNextPicture(std::int64_t now) {
    const auto next = queue_.NextPicture();
    if (!pace_.IsGuess() || !queue_.taken || next == queue_.main.end()) return;
    const int stays = queue_.CountStay(*queue_.taken, *next);
    progress_.Correct(*queue_.taken, stays);
    queue_.taken->interval = stays;
    pace_.GoOnInstead(DisplayTime(*queue_.taken), now);
}

// Where pictures of a live stream are missing, the last one before them can come late: the decoder has waited
// for them, too.
void CPlayMethod::NoteLateness(const PlayFrameEntry& next) {
    screen_.late = 0;
    if (!terms_.IsLive() || !screen_.last || !queue_.taken) return;
    const int apart = StampDifference(next.node.frame.timeStamp, queue_.taken->node.frame.timeStamp);
    screen_.lastStay = apart * kMillisecond;
    const std::int64_t late = clock_.Now() - screen_.shownAt - screen_.lastStay;
    // What comes later than that comes behind a pause of the stream.
    if (apart > 0 && late > screen_.lastStay && late < kLongestLive) screen_.late = late;
}

bool CPlayMethod::IsPresentingOld() const {
    std::lock_guard lock(mutex_);
    return queue_.passed != queue_.generation;
}

// True when the picture was shown, false when it was left out.
bool CPlayMethod::PlayVideo(PlayFrameEntry& entry, Pass& pass) {
    SP_FRAME_INFO& frame = entry.node.frame;
    const bool hasPicture = entry.picture.get() != nullptr;
    int thrown = pass.thrown && !pass.isNewest;
    {
        std::lock_guard lock(mutex_);
        if (pass.generation != queue_.generation) return false;
        const std::int64_t now = clock_.Now();
        const std::int64_t stays = DisplayTime(entry);
        const bool catchesUp = terms_.IsLive() && std::abs(frame.catchUp) > 1e-6F;
        if (terms_.syncType != SyncType::Sound) pass.wait = catchesUp ? 0 : sound_.StayOf(pass, frame, stays);
        pass.speed = SpeedOf(entry);
        const bool isShort = stays < kLeastShown && !entry.node.hasPassed;
        if (isShort && now - screen_.shownAt < kLeastShown) thrown = 1;
        screen_.presentedAt = now;
        progress_.atEnd = false;
        if (hasPicture) {
            progress_.Count(entry, terms_.speed);
            steps_ = std::max(steps_ - 1, 0);
        }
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
        if (terms_.paused) {
            thrown = 0;  // play pauses at this picture
        } else if (pass.generation == queue_.generation) {
            progress_.Reach(entry.node);
            screen_.isPassed = true;
        }
    }
    if (!thrown) return Show(entry, pass);
    VideoDecodeOutput picture = *entry.picture.get();
    listener_->OnPlayVideo(&picture, &frame, 1);
    return false;
}

// False as long as a step looks for a picture.
bool CPlayMethod::PassOver(const PlayFrameEntry& entry, Pass& pass) {
    std::lock_guard lock(mutex_);
    if (pass.generation != queue_.generation) return false;
    if (pass.stepping) pass.wait = 0;
    if (!progress_.PassOver(entry.node, pass.stepping)) return false;
    if (pass.stepping) steps_ = std::max(steps_ - 1, 0);
    return true;
}

bool CPlayMethod::Show(PlayFrameEntry& entry, const Pass& pass) {
    entry.picture.MarkShown();
    // The picture is kept for the whole call, whatever Clear does meanwhile.
    auto shown = std::make_shared<const ShownPicture>(ShownPicture{std::move(entry.picture), entry.node});
    auto last = shown;
    bool isNew = true;
    {
        std::lock_guard lock(mutex_);
        if (pass.generation != queue_.generation) return false;
        isNew = !entry.node.isOnScreen || !screen_.last;
        if (isNew) screen_.Put(last);
        screen_.isComing = false;
        shown_.notify_all();
        screen_.taken.reset();
        progress_.Reach(entry.node);  // with it: who sees that play is there may step or turn round at once
        progress_.ForgetMissing();
    }
    const std::int64_t before = clock_.Now();
    last.reset();
    {
        std::lock_guard lock(mutex_);
        screen_.shownAt = clock_.Now();
        // With the last picture can go all the memory of a decoder that is closed: no picture is late for
        // that.
        if (screen_.shownAt - before > kTick) pace_.Excuse(screen_.shownAt - before);
    }
    if (!isNew) return true;
    VideoDecodeOutput picture = shown->picture();
    listener_->OnPlayVideo(&picture, &entry.node.frame, 0);
    return true;
}

// Where play goes over from all pictures to key frames alone, or back, those in the queue hold up nothing.
float CPlayMethod::SpeedOf(const PlayFrameRecord& entry) const {
    const bool current = terms_.keyFrameOnly ? entry.keyFrameOnly || entry.direction != PlayDirection::Forward
                                             : !entry.keyFrameOnly;
    return current ? terms_.speed : std::max(terms_.speed, entry.speed);
}

// A live picture isn't held back for one that came long before it.
std::int64_t CPlayMethod::LongestStay() const { return terms_.IsLive() ? kLongestLive : kLongest; }

std::int64_t CPlayMethod::DisplayTime(const PlayFrameRecord& entry) const {
    const std::int64_t time = std::min(
        static_cast<std::int64_t>(static_cast<double>(entry.interval) / SpeedOf(entry)), LongestStay());
    if (screen_.late == 0) return time;
    // A gap behind it makes up for that: else play would stay as much behind.
    return std::clamp(entry.interval - screen_.late, std::min(screen_.lastStay, time), time);
}

int CPlayMethod::PlayOneFrame() {
    StepOverSound();
    std::unique_lock lock(mutex_);
    if (terms_.stopped || !HasStep()) return 0;
    steps_ = 1;
    pace_.Restart();
    clock_.WakeVideo(timerId_);
    WaitForTimer(lock, [this] { return steps_ == 0 || !HasStep(); });
    return std::exchange(steps_, 0) == 0;
}

// The sound before the next picture is left out, however long pictures are missing. A source that waits for
// it to be played goes on.
void CPlayMethod::StepOverSound() {
    PlayFrameList sound;
    {
        std::lock_guard lock(mutex_);
        const PlayFrameList::Total& waiting = queue_.main.total();
        if (terms_.stopped || (waiting.videos == 0 && waiting.soundTime <= kSoundAhead)) return;
        while (!queue_.main.empty() && queue_.main.front().kind == Kind::Audio)
            sound.Take(queue_.main.begin(), queue_.main);
    }
    if (sound.empty()) return;
    ThrowAll(sound);
    memory_.pool.Wake();
}

std::shared_ptr<const ShownPicture> CPlayMethod::ShowPicture(const VideoDecodeOutput& picture,
                                                             const FrameNode& node) {
    HeldPicture held(memory_, picture);
    held.MarkShown();
    auto shown = std::make_shared<const ShownPicture>(ShownPicture{std::move(held), node});
    {
        std::unique_lock lock(mutex_);
        if (!IsPresentingHere()) shown_.wait_for(lock, kLongestShow, [this] { return !screen_.isComing; });
        if (terms_.stopped) return nullptr;
        screen_.Put(shown);
        screen_.taken = queue_.generation;
        progress_.Reach(node);
        sound_.OnOtherPicture();
    }
    clock_.WakeVideo(timerId_);
    return shown;
}

void CPlayMethod::WaitUntilShown() {
    std::unique_lock lock(mutex_);
    WaitForTimer(lock, [this] { return !screen_.taken; });
}

void CPlayMethod::ShowTaken() {
    std::shared_ptr<const ShownPicture> shown;
    {
        std::lock_guard lock(mutex_);
        if (!screen_.taken) return;
        queue_.passed = *std::exchange(screen_.taken, std::nullopt);
        screen_.presentedAt = clock_.Now();
        shown = screen_.last;
    }
    VideoDecodeOutput picture = shown->picture();
    SP_FRAME_INFO frame = shown->node.frame;
    listener_->OnPlayVideo(&picture, &frame, 0);
}

bool CPlayMethod::RefreshSoon() {
    {
        std::lock_guard lock(mutex_);
        if (!screen_.last) return false;
        screen_.isOutdated = true;
    }
    clock_.WakeVideo(timerId_);
    return true;
}

void CPlayMethod::ShowLastAgain() {
    std::shared_ptr<const ShownPicture> last;
    {
        std::lock_guard lock(mutex_);
        if (screen_.taken) return;  // the timer is about to show another one
        last = screen_.last;
        screen_.presentedAt = clock_.Now();
        screen_.isOutdated = false;
    }
    if (!last) return;
    VideoDecodeOutput picture = last->picture();
    SP_FRAME_INFO frame = last->node.frame;
    listener_->OnRefreshVideo(&picture, &frame);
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
