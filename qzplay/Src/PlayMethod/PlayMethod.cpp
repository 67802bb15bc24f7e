#include "qzplay/Src/PlayMethod/PlayMethod.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Infra3/PrintLog.h"
#include "infra/Records/FrameTime.h"
#include "infra/Utils/PackedTime.h"
#include "platform/clock.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/include/vexo.h"

namespace qzplay {
namespace {

using namespace Quzon::Infra;
constexpr LogSource kLog{"VEXOSDK", "Src\\PlayMethod\\PlayMethod"};

constexpr int kReverseBlocks = 500;

}  // namespace

CPlayMethod::CPlayMethod(int port, IPlayMethod* listener, IPlayClock& clock, BlockBudget& budget)
    : port_(port), listener_(listener), clock_(clock), memory_(*listener, budget) {
    memory_.pool.Init();
}

CPlayMethod::~CPlayMethod() {
    if (timerId_ >= 0) Stop();
    WaitForCalls();
}

int CPlayMethod::Start() {
    if (timerId_ >= 0) return 1;
    memory_.blocks.Init(kReverseBlocks);
    {
        std::lock_guard lock(mutex_);
        memory_.pool.SetSyncFlag(syncType_);
        paused_ = keyFrameOnly_ = changed_ = false;
        steps_ = 0;
        speed_ = 1;
        pace_.Restart();
        seenPicture_ = heard_.isBacklogged = heard_.isReady = false;
        screen_.lastNumber = 0;
        syncClock_.Reset();
        stopped_ = false;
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
    stopped_ = true;
    CountPlaying();
    return -1;
}

int CPlayMethod::Stop() {
    const int id = timerId_.exchange(-1);
    if (id < 0) {
        QZ_LOG(kLog, LogLevel::Error, "stop failed. invalid timeid:%d\n", id);
        WaitForCalls();
        return -1;
    }
    {
        std::lock_guard lock(mutex_);
        stopped_ = true;
        CountPlaying();
    }
    memory_.pool.Wake();
    clock_.Unregister(id);
    Clear();
    {
        std::lock_guard lock(mutex_);
        progress_ = {};
        heard_ = {};
        screen_.presentedAt = 0;
        steps_ = 0;
        direction_ = PlayDirection::Forward;
        changed_ = false;
        syncClock_ = {};
    }
    memory_.blocks.Clear();
    return 1;
}

// The caller holds the mutex.
void CPlayMethod::CountPlaying() {
    const bool plays = !stopped_ && !paused_;
    if (std::exchange(isCounted_, plays) != plays) playing_ += plays ? 1 : -1;
}

void CPlayMethod::WaitForCalls() const {
    const auto isElsewhere = [](std::thread::id caller) {
        return caller != std::thread::id() && caller != std::this_thread::get_id();
    };
    while (isElsewhere(presenter_) || isElsewhere(soundPlayer_)) platform::sleep(1);
    const std::lock_guard lock(mutex_);  // who presented may still hold it
}

int CPlayMethod::IsStarted() const {
    std::lock_guard lock(mutex_);
    return !stopped_;
}

int CPlayMethod::Clear() {
    Drop(true);
    return 1;
}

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
        heard_.Forget();
        pace_.Restart();
    }
    ThrowAll(dropped);
    memory_.pool.Wake();
}

void CPlayMethod::SetPause(int paused) {
    const bool isHeard = !paused && SoundInOutput() >= 0;
    {
        std::lock_guard lock(mutex_);
        if (paused_ && isHeard && HasUnheardPicture()) heard_.gathersSince = clock_.Now();
        if (paused_ && !paused) {
            const std::int64_t now = clock_.Now();
            changed_ = true;
            pace_.Resume(now);
            heard_.endsAt += now - heard_.pausedAt;
        }
        if (paused && !paused_) {
            heard_.behindPicture = HeardWithoutPicture();
            heard_.pausedAt = clock_.Now();
            pace_.Pause(heard_.pausedAt);
        }
        paused_ = paused != 0;
        CountPlaying();
        if (paused_ && screen_.isPassed && screen_.last) progress_.frame = screen_.last->node;
    }
    clock_.WakeVideo(timerId_);
    clock_.WakeAudio(timerId_);
}

int CPlayMethod::SetPlaySpeed(float speed) {
    if (!(speed > 0)) return 1;
    {
        std::lock_guard lock(mutex_);
        if (std::abs(speed - speed_) <= 1e-6F) return 1;
        // The picture on the screen stays for the rest of its time at the new speed.
        pace_.Stretch(clock_.Now(), double{speed_} / speed);
        const bool wasSilent = SoundSpeed() != speed_;
        speed_ = speed;
        // Sound that plays alone is handed out early again: its output is empty.
        if (wasSilent && SoundSpeed() == speed_) heard_.isAlone = false;
        changed_ = true;
    }
    clock_.WakeVideo(timerId_);
    return 1;
}

void CPlayMethod::SetDirection(int direction) {
    PlayFrameList old;
    {
        std::lock_guard lock(mutex_);
        if (direction == direction_) return;
        direction_ = direction;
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
    return direction_;
}

void CPlayMethod::SetPoolForDirection() { memory_.pool.SetDirectionSize(GetDirection()); }

int CPlayMethod::SetStepCount(int count) {
    if (count <= 0) return 0;
    {
        std::lock_guard lock(mutex_);
        if (steps_ == 0 && paused_) pace_.Restart();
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
    openMode_ = mode;
}

int CPlayMethod::SetAVSyncType(int type) {
    PlayFrameList dropped;
    std::lock_guard lock(mutex_);
    if (IsTalkPort() && openMode_ == OpenMode::RealTimeStream) return 0;
    if (type != syncType_) dropped.Append(queue_.streamSound);
    syncType_ = type;
    memory_.pool.SetSyncFlag(type);
    return 1;
}

int CPlayMethod::IsRealTimeDefaultSync() const {
    std::lock_guard lock(mutex_);
    return openMode_ == OpenMode::RealTimeStream && syncType_ != SyncType::Sound;
}

void CPlayMethod::SetKeyFrameOnly(int on) {
    std::lock_guard lock(mutex_);
    keyFrameOnly_ = on != 0;
}

void CPlayMethod::SetAudioClearTime(int milliseconds) {
    std::lock_guard lock(mutex_);
    audioClearTime_ = milliseconds;
}

void CPlayMethod::SetAudioClockOff(int off) {
    std::lock_guard lock(mutex_);
    syncClock_.SetSoundOff(off != 0);
}

void CPlayMethod::ReduceAudioLead(int kind) {
    std::lock_guard lock(mutex_);
    if (syncType_ == SyncType::Sound && openMode_ == OpenMode::RealTimeStream)
        syncClock_.ReduceLead(kind == 1 ? 2'000 : 10'000);
}

int CPlayMethod::IsStreamAudioBacklogged(const AudioDecodeOutput& sound, int sourceCount) {
    AudioDecodeOutput piece = sound;
    const int delay = listener_->GetAudioRenderDelay(&piece);
    std::lock_guard lock(mutex_);
    if (syncType_ != SyncType::Sound || openMode_ != OpenMode::RealTimeStream) return 0;
    const std::int64_t waiting =
        delay + (queue_.streamSound.total().soundTime + sourceCount * SoundTime(sound)) / 1000;
    heard_.isBacklogged = waiting > (heard_.isBacklogged ? 250 : 500);
    return heard_.isBacklogged;
}

void CPlayMethod::SetPlayedTime(std::int64_t milliseconds) {
    std::lock_guard lock(mutex_);
    progress_.time = milliseconds * 1000;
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
    return queue_.main.total().ends > 0;
}

std::shared_ptr<const ShownPicture> CPlayMethod::GetLastFrame() const {
    std::lock_guard lock(mutex_);
    if (!screen_.last) CKWLastErrorInfo::SetErrorCode(VEXO_ERROR_NO_FRAME);
    return screen_.last;
}

bool CPlayMethod::IsAheadOfShown() const {
    std::lock_guard lock(mutex_);
    return screen_.isPassed;
}

FrameNode CPlayMethod::GetPlayingFrameRecord() const {
    std::lock_guard lock(mutex_);
    FrameNode playing = progress_.frame;
    const int passed = HeardWithoutPicture();
    if (passed <= 0) return playing;
    if (playing.time >= 0) playing.time += passed;
    const int later = (heard_.pictureAt + passed) / 1000;
    if (playing.absoluteTime != 0) playing.absoluteTime += static_cast<std::uint32_t>(later);
    SP_TIME& date = playing.frame.time;
    if (secondsBetween(date, heard_.frame.time))
        date = *Quzon::Infra::toTime(Quzon::Infra::toSeconds(date) + later);
    return playing;
}

int CPlayMethod::GetTimeInPicture() const {
    std::lock_guard lock(mutex_);
    // Where sound leads, GetPlayingFrameRecord has told it.
    if (!queue_.taken || syncType_ == SyncType::Sound || HeardWithoutPicture() > 0) return 0;
    const double passed = static_cast<double>(clock_.Now() - pace_.Begun()) * SpeedOf(*queue_.taken);
    const double most = queue_.taken->interval + queue_.taken->node.soughtAfter * 1000.0;
    return static_cast<int>(std::clamp(passed, 0.0, most) / 1000);
}

int CPlayMethod::GetLastAudio(AudioDecodeOutput* sound, int* timeStamp) const {
    std::lock_guard lock(mutex_);
    *timeStamp = heard_.lastStamp;
    if (!heard_.isKnown) return 0;
    *sound = heard_.last;
    return 1;
}

}  // namespace qzplay
