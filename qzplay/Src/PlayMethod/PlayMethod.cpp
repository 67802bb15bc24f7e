/*
 * Starts, stops and steers the playback of one port and answers questions about its state. Control
 * calls change the shared state under mutex_, and several then wake the clock so that the timer
 * works by the new terms. Frames to be dropped are moved into local lists under the lock and let
 * go after it, because reporting or releasing them calls the listener. Where both locks are
 * needed, render_ comes before mutex_. timerId_ is negative while nothing is registered.
 */
#include "qzplay/Src/PlayMethod/PlayMethod.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\PlayMethod"};

constexpr int kReverseBlocks = 500;

}  // namespace

// The listener is dereferenced here and may still be called on destruction, so it mustn't be null
// and has to outlive this object.
CPlayMethod::CPlayMethod(int port, IPlayMethod* listener, IPlayClock& clock, BlockBudget& budget)
    : port_(port),
      listener_(listener),
      clock_(clock),
      memory_(*listener, budget),
      sound_(terms_, queue_, screen_, progress_, pace_, memory_.pool, clock_) {
    memory_.pool.Init();
}

CPlayMethod::~CPlayMethod() {
    if (timerId_ >= 0) Stop();
    // Stop may have been called earlier from within a listener call that still runs on another
    // thread.
    WaitForCalls();
}

int CPlayMethod::Start() {
    if (timerId_ >= 0) return 1;
    memory_.blocks.Init(kReverseBlocks);
    {
        std::lock_guard lock(mutex_);
        memory_.pool.SetSyncFlag(terms_.syncType);
        terms_.paused = terms_.keyFrameOnly = changed_ = false;
        steps_ = 0;
        terms_.speed = 1;
        pace_.Restart();
        seenPicture_ = isStreamBacklogged_ = isStreamReady_ = false;
        screen_.lastNumber = 0;
        syncClock_.Reset();
        // Cleared before Register, for a tick may come at once and has to find play running. A
        // failed registration sets it back.
        terms_.stopped = false;
        CountPlaying();
    }
    const int id = clock_.Register(this);
    timerId_ = id;
    if (id >= 0) {
        // Frames may have come before the id was known. A tick may even have stopped play already.
        clock_.WakeVideo(id);
        clock_.WakeAudio(id);
        return 1;
    }
    QZ_LOG(kLog, LogLevel::Error, "m_nTimerID<0\n");
    std::lock_guard lock(mutex_);
    terms_.stopped = true;
    CountPlaying();
    return -1;
}

int CPlayMethod::Stop() {
    // Of several callers only one gets the id and does the work; the others wait for running calls
    // and return -1.
    const int id = timerId_.exchange(-1);
    if (id < 0) {
        QZ_LOG(kLog, LogLevel::Error, "stop failed. invalid timeid:%d\n", id);
        WaitForCalls();
        return -1;
    }
    {
        std::lock_guard lock(mutex_);
        terms_.stopped = true;
        CountPlaying();
    }
    // After `stopped` is set, so that a decoder woken here gives up and doesn't wait again. The
    // clock is unregistered without mutex_, which a running tick may need.
    memory_.pool.Wake();
    clock_.Unregister(id);
    Clear();
    {
        std::lock_guard lock(mutex_);
        progress_ = {};
        sound_.Reset();
        isStreamBacklogged_ = isStreamReady_ = false;
        screen_.presentedAt = 0;
        steps_ = 0;
        terms_.direction = PlayDirection::Forward;
        changed_ = false;
        syncClock_ = {};
    }
    // After the frames are dropped, so that the blocks they freed close at once. One that is still
    // held elsewhere closes when it is freed.
    memory_.blocks.Clear();
    return 1;
}

// The caller holds the mutex.
void CPlayMethod::CountPlaying() {
    const bool plays = !terms_.stopped && !terms_.paused;
    // The counter moves only when the state changes, so repeated calls count a port once. Pausing
    // a stopped port changes nothing.
    if (std::exchange(isCounted_, plays) != plays) playing_ += plays ? 1 : -1;
}

// Polls about once a millisecond until no other thread is presenting. The calling thread is left
// out, or a listener that stops play from its own call would wait for itself.
void CPlayMethod::WaitForCalls() const {
    const auto isElsewhere = [](std::thread::id caller) {
        return caller != std::thread::id() && caller != std::this_thread::get_id();
    };
    while (isElsewhere(presenter_) || isElsewhere(soundPlayer_)) platform::sleep(1);
    const std::lock_guard lock(mutex_);  // who presented may still hold it
}

int CPlayMethod::IsStarted() const {
    std::lock_guard lock(mutex_);
    return !terms_.stopped;
}

int CPlayMethod::Clear() {
    Drop(true);
    return 1;
}

// What is taken out under mutex_ stays in locals and is let go without it. render_ is held
// throughout, so no other thread is in a pass over an SVAC stream meanwhile. Stream sound is only
// destroyed and not given to ThrowAll.
void CPlayMethod::Drop(bool withShown) {
    std::lock_guard render(render_);
    PlayFrameList dropped, droppedSound;
    std::shared_ptr<const ShownPicture> last;
    {
        std::lock_guard lock(mutex_);
        dropped = queue_.Drop();
        droppedSound.Append(queue_.streamSound);
        if (withShown) {
            last = std::move(screen_.last);
            screen_.taken.reset();
        }
        screen_.isPassed = seeking_ = false;
        progress_.ForgetMissing();
        sound_.Forget();
        pace_.Restart();
    }
    ThrowAll(dropped);
    memory_.pool.Wake();
}

void CPlayMethod::SetPause(int paused) {
    const bool isHeard = !paused && SoundInOutput() >= 0;
    {
        std::lock_guard lock(mutex_);
        // Only a real change reaches the pace: a second pause mustn't replace the time of the
        // first.
        if (terms_.paused && !paused) {
            const std::int64_t now = clock_.Now();
            changed_ = true;
            sound_.Resume(now, isHeard);
            pace_.Resume(now);
        }
        if (paused && !terms_.paused) {
            const std::int64_t now = clock_.Now();
            sound_.Pause(now);
            pace_.Pause(now);
        }
        terms_.paused = paused != 0;
        CountPlaying();
        // Pictures behind the one on the screen were left out, so the position goes back to what
        // is really seen.
        if (terms_.paused && screen_.isPassed && screen_.last) progress_.frame = screen_.last->node;
    }
    clock_.WakeVideo(timerId_);
    clock_.WakeAudio(timerId_);
}

int CPlayMethod::SetPlaySpeed(float speed) {
    // Written this way round, the test refuses NaN as well as zero and negative speeds.
    if (!(speed > 0)) return 1;
    {
        std::lock_guard lock(mutex_);
        if (std::abs(speed - terms_.speed) <= 1e-6F) return 1;
        // The picture on the screen stays for the rest of its time at the new speed.
        pace_.Stretch(clock_.Now(), double{terms_.speed} / speed);
        // From speed 1 to 2 the factor above is 0.5: 30 ms left become 15. wasSilent has to be
        // read before the speed changes.
        const bool wasSilent = !terms_.SoundKeepsUp();
        terms_.speed = speed;
        if (wasSilent && terms_.SoundKeepsUp()) sound_.OnAudibleSpeed();
        changed_ = true;
    }
    clock_.WakeVideo(timerId_);
    return 1;
}

void CPlayMethod::SetDirection(int direction) {
    PlayFrameList old;
    {
        std::lock_guard lock(mutex_);
        if (direction == terms_.direction) return;
        terms_.direction = direction;
        changed_ = true;
        pace_.Restart();
        // The old frames go at once: while paused nothing else would drop them, and decoding needs their
        // memory.
        old = queue_.Drop();
    }
    if (!old.empty()) QZ_LOG(kLog, LogLevel::Debug, "direction changed, discard old frames.\n");
    ThrowAll(old);
    memory_.pool.Wake();
    clock_.WakeVideo(timerId_);
}

int CPlayMethod::GetDirection() const {
    std::lock_guard lock(mutex_);
    return terms_.direction;
}

void CPlayMethod::SetPoolForDirection() { memory_.pool.SetDirectionSize(GetDirection()); }

int CPlayMethod::SetStepCount(int count) {
    if (count <= 0) return 0;
    {
        std::lock_guard lock(mutex_);
        // Restarts only when no steps are pending; a new count replaces the old one and isn't
        // added to it.
        if (steps_ == 0 && terms_.paused) pace_.Restart();
        steps_ = count;
    }
    clock_.WakeVideo(timerId_);
    return 1;
}

void CPlayMethod::ForgetSteps() {
    std::lock_guard lock(mutex_);
    steps_ = 0;
}

void CPlayMethod::ForgetStepsOfPresented() {
    std::lock_guard lock(mutex_);
    if (queue_.passed == queue_.generation) steps_ = 0;
}

void CPlayMethod::SetOpenMode(int mode) {
    std::lock_guard lock(mutex_);
    terms_.openMode = mode;
}

int CPlayMethod::SetAVSyncType(int type) {
    // Declared before the lock, so its sound is freed after the mutex is released.
    PlayFrameList dropped;
    std::lock_guard lock(mutex_);
    if (IsTalkPort() && terms_.IsLive()) return 0;
    if (type != terms_.syncType) dropped.Append(queue_.streamSound);
    terms_.syncType = type;
    memory_.pool.SetSyncFlag(type);
    return 1;
}

int CPlayMethod::IsRealTimeDefaultSync() const {
    std::lock_guard lock(mutex_);
    return terms_.IsLive() && terms_.syncType != SyncType::Sound;
}

void CPlayMethod::SetKeyFrameOnly(int on) {
    std::lock_guard lock(mutex_);
    terms_.keyFrameOnly = on != 0;
}

void CPlayMethod::SetAudioClearTime(int milliseconds) {
    std::lock_guard lock(mutex_);
    terms_.audioClearTime = milliseconds;
}

void CPlayMethod::SetAudioClockOff(int off) {
    std::lock_guard lock(mutex_);
    syncClock_.SetSoundOff(off != 0);
}

void CPlayMethod::ReduceAudioLead(int kind) {
    std::lock_guard lock(mutex_);
    if (terms_.syncType == SyncType::Sound && terms_.IsLive())
        syncClock_.ReduceLead(kind == 1 ? 2'000 : 10'000);
}

int CPlayMethod::IsStreamAudioBacklogged(const AudioDecodeOutput& sound, int sourceCount) {
    AudioDecodeOutput piece = sound;
    // Asked before the lock, since this calls the listener.
    const int delay = listener_->GetAudioRenderDelay(&piece);
    std::lock_guard lock(mutex_);
    if (terms_.syncType != SyncType::Sound || !terms_.IsLive()) return 0;
    const std::int64_t waiting =
        delay + (queue_.streamSound.total().soundTime + sourceCount * SoundTime(sound)) / 1000;
    // More than 500 ms sets the mark, and it stays until 250 or less, so it doesn't flicker. With
    // 100 ms in the output, 200,000 µs queued and 15 pieces of 20,000 µs: 100 + 500 = 600,
    // backlogged.
    isStreamBacklogged_ = waiting > (isStreamBacklogged_ ? 250 : 500);
    return isStreamBacklogged_;
}

void CPlayMethod::SetPlayedTime(std::int64_t milliseconds) {
    std::lock_guard lock(mutex_);
    progress_.time = milliseconds * 1000;
    // Drop clears seeking_; until then the clock mustn't begin anew with frames of the old place.
    seeking_ = changed_ = true;
}

std::int64_t CPlayMethod::GetPlayedTime() const {
    std::lock_guard lock(mutex_);
    return progress_.time / 1000;
}

void CPlayMethod::SetPlayedFrameIndex(int index) {
    std::lock_guard lock(mutex_);
    progress_.index = index;
}

int CPlayMethod::GetPlayedFrameIndex() const {
    std::lock_guard lock(mutex_);
    return progress_.index;
}

int CPlayMethod::GetLastFrameNumber() const {
    std::lock_guard lock(mutex_);
    return screen_.lastNumber;
}

int CPlayMethod::GetQueuedAudioCount() const {
    std::lock_guard lock(mutex_);
    return queue_.Sounds();
}

int CPlayMethod::GetQueuedVideoCount() const {
    std::lock_guard lock(mutex_);
    return queue_.Pictures();
}

int CPlayMethod::GetQueuedVideoDuration() const {
    std::lock_guard lock(mutex_);
    return static_cast<int>(queue_.PictureTime());
}

double CPlayMethod::GetBitRate() const {
    std::lock_guard lock(mutex_);
    return progress_.bitRate;
}

int CPlayMethod::IsAtEnd() const {
    std::lock_guard lock(mutex_);
    return progress_.atEnd;
}

bool CPlayMethod::IsDecodedAhead() const {
    if (memory_.pool.IsAwaited()) return true;
    std::lock_guard lock(mutex_);
    // An end marker still in the queue means that decoding is through and play isn't.
    return queue_.main.total().ends > 0;
}

std::shared_ptr<const ShownPicture> CPlayMethod::GetLastFrame() const {
    std::lock_guard lock(mutex_);
    if (!screen_.last) CKWLastErrorInfo::SetErrorCode(VEXO_ERROR_NO_FRAME);
    // The caller shares the picture, so it stays valid after the screen has moved on.
    return screen_.last;
}

bool CPlayMethod::IsAheadOfShown() const {
    std::lock_guard lock(mutex_);
    return screen_.isPassed;
}

FrameNode CPlayMethod::GetPlayingFrameRecord() const {
    std::lock_guard lock(mutex_);
    return sound_.Reached();
}

int CPlayMethod::GetTimeInPicture() const {
    std::lock_guard lock(mutex_);
    // Where sound leads, GetPlayingFrameRecord has told it.
    if (!queue_.taken || terms_.syncType == SyncType::Sound || sound_.HeardWithoutPicture() > 0) return 0;
    const double passed = static_cast<double>(clock_.Now() - pace_.Begun()) * SpeedOf(*queue_.taken);
    // The result is limited to the picture's own time. With an interval of 40,000 µs and
    // soughtAfter 0, 30 ms at speed 0.5 give 15, and 100 ms at speed 1 give 40.
    const double most = queue_.taken->interval + queue_.taken->node.soughtAfter * 1000.0;
    return static_cast<int>(std::clamp(passed, 0.0, most) / 1000);
}

int CPlayMethod::GetLastAudio(AudioDecodeOutput* sound, int* timeStamp) const {
    std::lock_guard lock(mutex_);
    const PlayedSound& heard = sound_.Heard();
    *timeStamp = heard.lastStamp;
    // The time stamp is written in either case, `sound` only with a result of 1.
    if (!heard.isKnown) return 0;
    *sound = heard.last;
    return 1;
}

}  // namespace qzplay
