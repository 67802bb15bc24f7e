// How sound leaves the play method. SoundPace tells when. With SyncType::Sound it has a queue and a tick of
// its own (PlayStreamSound), and the sync clock tells pictures what is heard.

#include <cmath>

#include "qzplay/Src/PlayMethod/PlayMethod.h"

namespace qzplay {
namespace {

using Kind = PlayFrameEntry::Kind;

// These count microseconds, so kTick is 8'000 and kReady 150'000, while the listener gives its
// delays in milliseconds.
constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kTick = 8 * kMillisecond;
constexpr std::int64_t kReady = 150 * kMillisecond;

bool IsNormal(float speed) { return std::abs(speed - 1) < 1e-6F; }

}  // namespace

bool CPlayMethod::IsSoundShort() const {
    AudioDecodeOutput last;
    {
        // The lock covers only the copying of the last sound heard. The listener is asked after it
        // is released, so a callback that takes long or comes back into the play method doesn't
        // meet mutex_ held here.
        std::lock_guard lock(mutex_);
        if (!sound_.MayBeShort()) return false;
        last = sound_.Heard().last;
    }
    const int delay = listener_->GetAudioRenderDelay(&last);
    // A negative delay counts as unknown and so not as short.
    return delay >= 0 && delay * kMillisecond < SoundPace::kShort;
}

bool CPlayMethod::LeadBySound() {
    std::lock_guard lock(mutex_);
    return sound_.Lead();
}

std::int64_t CPlayMethod::SoundInOutput() const {
    AudioDecodeOutput last;
    {
        std::lock_guard lock(mutex_);
        // Without a waiting sound and without one heard there is nothing to ask about. A negative
        // delay from the listener also stays negative when scaled, -1 becoming -1000, so -1 isn't
        // the only negative result.
        if (queue_.main.total().audios == 0 && !sound_.Heard().isKnown) return -1;
        last = sound_.Heard().last;
    }
    return listener_->GetAudioRenderDelay(&last) * kMillisecond;
}

int CPlayMethod::GetWaitForSound() const {
    std::lock_guard lock(mutex_);
    return sound_.TimeBehindPictures();
}

// False when the pass ends here.
bool CPlayMethod::CollectSound(Pass& pass, PlayFrameList::Iterator entry) {
    using Use = SoundPace::Use;
    // Wait leaves the entry in the queue and ends the pass, LeaveOut moves it to the frames that
    // aren't played and lets the pass go on, and PlayAlone takes it as the last entry of the pass.
    // No lock is taken here, so the caller has to hold mutex_.
    const Use use = sound_.UseOf(pass, entry);
    if (use == Use::Wait) return false;
    (use == Use::LeaveOut ? pass.leftOut : pass.entries).Take(entry, queue_.main);
    if (use != Use::PlayAlone) return true;
    // The sound just taken is already in pass.entries, so clearing the queue doesn't touch it.
    // With audioClearTime at 500, a backlog of 500'000 stays and 500'001 goes.
    if (pass.backlog > terms_.audioClearTime * kMillisecond) AutoClearAudioFrame(pass);
    return false;
}

// A real-time talk must not fall behind: what has piled up goes, but for the end.
void CPlayMethod::AutoClearAudioFrame(Pass& pass) {
    if (!IsTalkPort() || !terms_.IsLive()) return;
    pass.isCleared = true;
    for (auto next = queue_.main.begin(); next != queue_.main.end();) {
        // Take moves the entry to another list, so the iterator has to step on before that.
        const auto entry = next++;
        if (entry->kind != Kind::End) pass.leftOut.Take(entry, queue_.main);
    }
}

void CPlayMethod::PlayAudio(PlayFrameEntry& entry, const Pass& pass) {
    bool silent = pass.stepping;
    {
        std::lock_guard lock(mutex_);
        // A generation that has moved on means the queue was dropped after this pass was
        // collected. The listener still gets the sound then, but marked silent.
        silent = silent || pass.generation != queue_.generation;
        // Sound moves the progress only when it leads and no picture is on the screen; otherwise
        // its time would be added to that of the pictures.
        if (!silent && pass.ledBySound && !screen_.last) {
            progress_.Reach(entry.node);
            progress_.time += SoundTime(entry.sound.get());
        }
    }
    const AudioDecodeOutput& held = entry.sound.get();
    // The tempo is set on a copy, so that OnPlayed below gets the sound as it was queued.
    AudioDecodeOutput sound = held;
    sound.tempo = pass.tempo;
    listener_->OnPlayAudio(&sound, &entry.node.frame, silent);
    std::lock_guard lock(mutex_);
    if (silent || pass.generation != queue_.generation) return;  // play is elsewhere by now
    sound_.OnPlayed(held, entry.node.frame);
}

std::int64_t CPlayMethod::OnAudioTick() {
    // The id is set only while the tick runs. The default id put back afterwards belongs to no
    // running thread.
    soundPlayer_ = std::this_thread::get_id();
    const std::int64_t next = PlayStreamSound();
    soundPlayer_ = std::thread::id();
    return next;
}

std::int64_t CPlayMethod::PlayStreamSound() {
    for (;;) {
        AudioDecodeOutput next;
        Pass pass;
        pass.ledBySound = true;
        {
            std::lock_guard lock(mutex_);
            if (!HasStreamSound()) return kNoTick;
            // The sound is copied because the listener is asked for its delay without the lock,
            // during which the queue may change.
            next = queue_.streamSound.front().sound.get();
            pass.generation = queue_.generation;
            pass.tempo = terms_.SoundSpeed();
        }
        const int delay = listener_->GetAudioRenderDelay(&next);
        PlayFrameList taken;
        auto decision = PlaySyncClock::Sound::Render;
        {
            std::lock_guard lock(mutex_);
            // The delay was asked for a sound that may be gone by now, so the round begins anew.
            if (pass.generation != queue_.generation || queue_.streamSound.empty()) continue;
            const PlayFrameEntry& entry = queue_.streamSound.front();
            const std::int64_t now = clock_.Now();
            const std::uint32_t stamp = entry.node.frame.timeStamp;
            // At another speed the sync clock isn't asked, and the sound is rendered at once.
            if (entry.kind == Kind::Audio && IsNormal(terms_.speed))
                decision = syncClock_.Decide(now, stamp, delay);
            // The end waits as long as the output still holds sound, and is looked at again 8 ms
            // later.
            const bool isEnd = entry.kind == Kind::End && delay > 0 && terms_.KeepsSoundWithPictures();
            if (decision == PlaySyncClock::Sound::Hold || isEnd) return now + kTick;
            // `entry` is still read after this, which relies on Take moving the element and not
            // copying it.
            taken.Take(queue_.streamSound.begin(), queue_.streamSound);
            if (entry.kind == Kind::Audio && decision == PlaySyncClock::Sound::Render) {
                syncClock_.Rendered(now, stamp, SoundTime(next), delay);
            }
        }
        if (taken.front().kind == Kind::End) {
            listener_->OnPlayEnd();
        } else if (decision == PlaySyncClock::Sound::Render) {
            PlayAudio(taken.front(), pass);
        }
        memory_.pool.Wake();  // a source that waits for sound to be played
    }
}

bool CPlayMethod::HasStreamSound() {
    const PlayFrameList::Total& waiting = queue_.streamSound.total();
    if (terms_.syncType != SyncType::Sound || terms_.stopped || terms_.paused || queue_.streamSound.empty())
        return false;
    // Once ready, the stream stays so here: 140 ms of live sound don't start it, 150 do, and a
    // later fall to 10 ms doesn't stop it. A file, or an end that is already waiting, needs no
    // such reserve.
    isStreamReady_ = isStreamReady_ || terms_.openMode == OpenMode::File || waiting.ends > 0 ||
                     waiting.soundTime >= kReady;
    return isStreamReady_;
}

}  // namespace qzplay
