// Sound: with the pictures in one queue, alone, or ahead of them on a tick of its own.

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using Kind = PlayFrameEntry::Kind;

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kTick = 8 * kMillisecond;
constexpr std::int64_t kReady = 150 * kMillisecond;
constexpr std::int64_t kLongestWaitForPicture = 1'000 * kMillisecond;
constexpr std::int64_t kMostQueued = 2'000 * kMillisecond;  // the time of a very slow picture
constexpr std::int64_t kInStep = 40 * kMillisecond;  // nobody notices that much between sound and picture
constexpr int kDrift = 15;                           // ms between them that pictures make up for

bool IsNormal(float speed) { return std::abs(speed - 1) < 1e-6F; }

}  // namespace

// At the start and after a seek sound and picture begin together, unless the picture takes too long.
bool CPlayMethod::SoundWaitsForPicture() const {
    const PlayFrameList::Total& waiting = main_.total();
    return !lastShown_ && waiting.videos == 0 && waiting.ends == 0 &&
           waiting.soundTime < kLongestWaitForPicture && memory_.pool.HasFrameSize();
}

// Sound can come just after its picture was shown. It isn't late as long as it doesn't wait for the next one.
bool CPlayMethod::HasSoundOfPicture() const {
    return lastShown_ && !paused_ && !soundAlone_ && !main_.empty() && main_.front().kind == Kind::Audio &&
           soundOfPicture_ < nextDue_ - lastPresented_;
}

std::int64_t CPlayMethod::SoundInOutput() const {
    AudioDecodeOutput last;
    {
        std::lock_guard lock(mutex_);
        if (main_.total().audios == 0 && !hasLastAudio_) return -1;
        last = lastAudio_;
    }
    return listener_->GetAudioRenderDelay(&last) * kMillisecond;
}

int CPlayMethod::HeardStamp(std::int64_t soundQueued) const {
    if (!hasLastAudio_ || !soundStampsRun_ || soundQueued <= 0) return -1;
    const std::int64_t behind = soundQueued - SoundTime(lastAudio_);
    return static_cast<std::uint16_t>(lastAudioStamp_ - behind / kMillisecond);
}

// Pictures follow the sound that is heard. Pauses and steps would part them for good, and a sound card has a
// clock of its own. A real-time stream has its speed for that.
std::int64_t CPlayMethod::KeepToSound(const Pass& pass, const SP_FRAME_INFO& picture,
                                      std::int64_t stays) const {
    if (pass.heardStamp < 0 || openMode_ == OpenMode::RealTimeStream ||
        direction_ != PlayDirection::Forward || !IsNormal(speed_))
        return stays;
    // Where pictures are missing the next one has their time, too. Here that has passed with the sound.
    if (clock_.Now() - lastShownAt_ > stays)
        stays = std::min(stays, static_cast<std::int64_t>(1e6 / frameRateOf(picture)));
    const std::int64_t late = std::max<std::int64_t>(clock_.Now() - nextDue_, 0);
    const std::int64_t ahead =
        StampDifference(picture.timeStamp, static_cast<std::uint32_t>(pass.heardStamp)) + late / kMillisecond;
    if (std::abs(ahead) <= kDrift || std::abs(ahead) >= kStampsUnrelated) return stays;
    return std::max(stays + ahead * kMillisecond, stays / 2);
}

// A real-time stream that catches up leaves its sound behind.
int CPlayMethod::SpeedUpOf(const Pass& pass) const {
    if (openMode_ != OpenMode::RealTimeStream || pass.heardStamp < 0 || !pass.picture) return 0;
    const int behind =
        StampDifference(pass.picture->node.frame.timeStamp, static_cast<std::uint32_t>(pass.heardStamp));
    if (behind <= kDrift || behind >= kStampsUnrelated) return 0;
    return behind * kMillisecond > kInStep ? 2 : 1;
}

// False when the pass ends here.
bool CPlayMethod::CollectSound(Pass& pass, PlayFrameList::Iterator entry) {
    if ((pass.picture || pass.soundOnly) && IsEarly(pass, *entry)) return false;
    const bool hasPictures = pass.picture || pass.soundOnly || main_.total().videos > 0 ||
                             (lastShown_ && openMode_ == OpenMode::RealTimeStream);
    std::int64_t time = SoundTime(entry->sound.get());
    if (const std::int64_t most = MostQueued(pass, *entry); pass.soundQueued > most) {
        pass.wait = pass.soundQueued - most;
        return false;
    }
    if (hasPictures) {
        pass.entries.Take(entry, main_);
        if (pass.soundQueued >= 0) pass.soundQueued += time;
        soundOfPicture_ += time;
        return true;
    }
    // Several channels bring a piece each for the same time.
    const SP_FRAME_INFO& frame = entry->node.frame;
    if (frame.channelCount > 0 && frame.channelIndex < 32) channels_ |= 1U << frame.channelIndex;
    if ((channels_ & 3) == 3 && frame.channelCount > 0) time /= frame.channelCount;
    if (!lastShown_ && !soundAlone_) nextDue_ -= kSoundLead;
    soundAlone_ = pass.ledBySound = true;
    pass.wait = time;
    const std::int64_t backlog = time * main_.total().audios;
    pass.entries.Take(entry, main_);
    if (backlog > audioClearTime_ * kMillisecond) AutoClearAudioFrame(pass, backlog);
    return false;
}

// After a pause in the stream or a time at another speed the output is empty, and what the queue holds would
// be heard before its picture. Stamps that don't count on, or not from the same time, say nothing.
bool CPlayMethod::IsEarly(const Pass& pass, const PlayFrameEntry& sound) const {
    const std::uint32_t stamp = sound.node.frame.timeStamp;
    if (pass.soundQueued < 0 || !hasLastAudio_ || !IsNormal(speed_)) return false;
    if (static_cast<int>(stamp) == lastAudioStamp_) return false;
    const SP_FRAME_INFO& picture = pass.picture ? pass.picture->node.frame : lastShown_->node.frame;
    const std::int64_t ahead = StampDifference(stamp, picture.timeStamp) * kMillisecond;
    return ahead - pass.soundQueued > kInStep && ahead < kStampsUnrelated * kMillisecond;
}

// How much sound may wait in the output before this piece. Where pictures are missing the last one stays
// until the sound before the next one is nearly played.
std::int64_t CPlayMethod::MostQueued(const Pass& pass, const PlayFrameEntry& sound) const {
    if (openMode_ == OpenMode::RealTimeStream || !IsNormal(speed_))
        return std::numeric_limits<std::int64_t>::max();
    const bool isInGap =
        !pass.picture && !pass.soundOnly && lastShown_ &&
        StampDifference(sound.node.frame.timeStamp, lastShown_->node.frame.timeStamp) * kMillisecond >
            kMostQueued;
    return isInGap ? kSoundLead : kMostQueued;
}

// A real-time talk must not fall behind: what has piled up goes, but for the end.
void CPlayMethod::AutoClearAudioFrame(Pass& pass, std::int64_t delay) {
    if (!IsTalkPort() || openMode_ != OpenMode::RealTimeStream) return;
    pass.backlog = delay;
    for (auto next = main_.begin(); next != main_.end();) {
        const auto entry = next++;
        if (entry->kind != Kind::End) pass.leftOut.Take(entry, main_);
    }
}

void CPlayMethod::PlayAudio(PlayFrameEntry& entry, unsigned generation, bool silent, bool leads,
                            int speedUp) {
    {
        std::lock_guard lock(mutex_);
        silent = silent || generation != generation_;
    }
    const AudioDecodeOutput& held = entry.sound.get();
    AudioDecodeOutput sound = held;
    sound.speedUp = speedUp;
    listener_->OnPlayAudio(&sound, &entry.node.frame, silent);
    std::lock_guard lock(mutex_);
    if (silent || generation != generation_) return;  // play is elsewhere by now
    lastAudio_ = held;
    lastAudio_.pcm = nullptr;
    const int stamp = static_cast<int>(entry.node.frame.timeStamp);
    soundStampsRun_ = hasLastAudio_ && stamp != lastAudioStamp_;
    lastAudioStamp_ = stamp;
    hasLastAudio_ = true;
    if (!leads || lastShown_) return;
    playing_ = entry.node;
    playedTime_ += SoundTime(held);
    atEnd_ = false;
}

std::int64_t CPlayMethod::OnAudioTick() {
    soundPlayer_ = std::this_thread::get_id();
    const std::int64_t next = PlayStreamSound();
    soundPlayer_ = std::thread::id();
    return next;
}

std::int64_t CPlayMethod::PlayStreamSound() {
    for (;;) {
        AudioDecodeOutput next;
        unsigned generation = 0;
        {
            std::lock_guard lock(mutex_);
            if (!HasStreamSound()) return kNoTick;
            next = streamAudio_.front().sound.get();
            generation = generation_;
        }
        const int delay = listener_->GetAudioRenderDelay(&next);
        PlayFrameList taken;
        auto decision = PlaySyncClock::Sound::Render;
        {
            std::lock_guard lock(mutex_);
            if (generation != generation_ || streamAudio_.empty()) continue;
            const PlayFrameEntry& entry = streamAudio_.front();
            const std::int64_t now = clock_.Now();
            const std::uint32_t stamp = entry.node.frame.timeStamp;
            if (entry.kind == Kind::Audio && IsNormal(speed_))
                decision = syncClock_.Decide(now, stamp, delay);
            if (decision == PlaySyncClock::Sound::Hold) return now + kTick;
            taken.Take(streamAudio_.begin(), streamAudio_);
            if (entry.kind == Kind::Audio && decision == PlaySyncClock::Sound::Render) {
                syncClock_.Rendered(now, stamp, SoundTime(next), delay);
            }
        }
        if (taken.front().kind == Kind::End) {
            listener_->OnPlayEnd();
        } else if (decision == PlaySyncClock::Sound::Render) {
            PlayAudio(taken.front(), generation, false, true);
        }
        memory_.pool.Wake();  // a source that waits for sound to be played
    }
}

bool CPlayMethod::HasStreamSound() {
    const PlayFrameList::Total& waiting = streamAudio_.total();
    if (syncType_ != SyncType::Sound || stopped_ || paused_ || streamAudio_.empty()) return false;
    soundReady_ =
        soundReady_ || openMode_ == OpenMode::File || waiting.ends > 0 || waiting.soundTime >= kReady;
    return soundReady_;
}

}  // namespace qzplay
