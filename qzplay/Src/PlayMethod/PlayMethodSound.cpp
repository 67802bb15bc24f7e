// Sound, and who waits for whom.
//
// A source decodes frames in the order of the file, so that sound comes just behind the pictures of its time.
// Both wait in one queue. A picture that is due takes the sound behind it along to the output (CollectSound),
// which has some tenths of a second and its own clock: pictures keep to what is heard (KeepToSound).
//
// Late pictures shall not tear it. Sound begins with 0.2 s, and the picture on the screen waits for these
// (GathersSound). When it runs short the source leaves out the rest of a group of pictures (LeadBySound), and
// the next one waits until its sound is heard (TimeUntilHeard). The end, too, waits for all sound
// (CollectEnd).
//
// Stamps can tell when a frame came, and large pictures hold up what is behind them. Only where sound is
// missing the output falls silent (IsEarly).
//
// Without pictures sound keeps time itself, and is handed out early. Where a camera took none for a while,
// the next one waits until its sound is heard, too. In a live stream nobody waits: sound is shortened or left
// out until it has caught up with its pictures (KeepToPictures). With SyncType::Sound it has a queue and a
// tick of its own (PlayStreamSound), and the sync clock tells pictures what is heard.

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "qzplay/Src/Common/PlayedAfter.h"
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
constexpr std::int64_t kMostBehind = 400 * kMillisecond;
constexpr float kHurry = 1'000 * kMillisecond;                // in which sound gets back to its pictures
constexpr std::int64_t kSoundShort = 150 * kMillisecond;      // then it breaks off soon
constexpr std::int64_t kLongestStand = 4'000 * kMillisecond;  // of a picture that waits for sound
constexpr float kSlowest = 0.9F;
constexpr int kMostPicturesAhead = 12;
constexpr int kManyPictures = 4;  // that wait: more don't always fit, however short their time is
constexpr int kDrift = 15;        // ms between them that pictures make up for

bool IsNormal(float speed) { return std::abs(speed - 1) < 1e-6F; }
std::int64_t TimeAt(float speed, std::int64_t time) {
    return static_cast<std::int64_t>(static_cast<double>(time) / speed);
}

}  // namespace

// At the start and after a seek sound and picture begin together, unless the picture takes too long.
bool CPlayMethod::SoundWaitsForPicture() const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    return !screen_.last && waiting.videos == 0 && waiting.ends == 0 &&
           waiting.soundTime < kLongestWaitForPicture && memory_.pool.HasFrameSize();
}

// The output is empty, and would be so again at once. Where sound breaks off in the file it isn't late, nor
// where pictures are waiting.
bool CPlayMethod::IsTooLittleToBegin(const Pass& pass, const PlayFrameEntry& sound) const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    if (pass.soundQueued != 0 || pass.stepping || !terms_.KeepsSoundWithPictures() ||
        !(pass.picture || screen_.last) || waiting.ends > 0 || waiting.soundTime >= kSoundLead)
        return false;
    const int after =
        StampDifference(sound.node.frame.timeStamp, static_cast<std::uint32_t>(heard_.lastStamp));
    return !heard_.isKnown || (waiting.videos <= 1 && after * kMillisecond <= 2 * SoundTime(heard_.last));
}

// Where sound is heard, so many pictures wait that one behind them can take longer to decode now and then.
// False when they did before.
bool CPlayMethod::MakeRoomForSound() {
    if (!heard_.hasOutput || !queue_.taken || !terms_.KeepsSoundWithPictures()) return false;
    const PlayFrameList::Total& waiting = queue_.main.total();
    const std::int64_t stays = queue_.taken->interval;
    // Where stamps jitter, one alone can stay much longer than the others.
    const std::int64_t mean = (stays + waiting.videoTime) / (1 + waiting.videos);
    const std::int64_t pictures = kSoundLead / std::max(std::min(stays, mean), kMillisecond);
    return memory_.pool.RaiseDisplayBufferCount(
        static_cast<int>(std::min<std::int64_t>(pictures + 2, kMostPicturesAhead)));
}

// Sound begins with enough to outlast a picture that takes long to decode. Until it is there the picture on
// the screen stays, unless decoding is so far ahead that no more can come.
bool CPlayMethod::GathersSound(std::int64_t now) {
    if (!heard_.gathersSince) return false;
    const PlayFrameList::Total& waiting = queue_.main.total();
    const bool mayWait = !terms_.paused && terms_.KeepsSoundWithPictures() && waiting.ends == 0 &&
                         waiting.soundTime < kSoundLead && waiting.videoTime <= kSoundLead &&
                         now - *heard_.gathersSince < kLongestStand;
    if (mayWait && (!memory_.pool.IsAwaited() || MakeRoomForSound())) return true;
    heard_.gathersSince.reset();
    return false;
}

bool CPlayMethod::IsSoundShort() const {
    AudioDecodeOutput last;
    {
        std::lock_guard lock(mutex_);
        const PlayFrameList::Total& waiting = queue_.main.total();
        const bool arePicturesLate =
            waiting.videos < 2 || (waiting.videos < kManyPictures && waiting.videoTime < kSoundShort);
        if (!heard_.hasOutput || !heard_.isKnown || terms_.paused || terms_.stopped || !arePicturesLate ||
            waiting.soundTime >= kSoundShort || !terms_.KeepsSoundWithPictures())
            return false;
        last = heard_.last;
    }
    const int delay = listener_->GetAudioRenderDelay(&last);
    return delay >= 0 && delay * kMillisecond < kSoundShort;
}

bool CPlayMethod::LeadBySound() {
    std::lock_guard lock(mutex_);
    if (heard_.leads || !heard_.isKnown) return false;
    heard_.leads = true;
    // While it leads there is time to decode for what comes behind.
    memory_.pool.RaiseDisplayBufferCount(kMostPicturesAhead);
    return true;
}

// Whether sound has gone on where the recorder left out pictures before this one. Without it nobody waits for
// them.
bool CPlayMethod::HasSoundBefore(const PlayFrameEntry& picture) const {
    if (!heard_.isKnown || !queue_.taken) return false;
    const SP_FRAME_INFO& last = queue_.taken->node.frame;
    const std::int64_t stays = queue_.taken->interval / kMillisecond;
    return shownAfter(last, picture.node.frame) > static_cast<double>(stays + kInStep / kMillisecond) &&
           heardAfter(last, heard_.frame) > static_cast<double>(stays);
}

// How long until the sound is heard that belongs to the first picture behind some that were left out.
std::int64_t CPlayMethod::TimeUntilHeard(const Pass& pass, const PlayFrameEntry& picture) const {
    if (!(heard_.leads || HasSoundBefore(picture)) || pass.heardStamp < 0 || pass.stepping ||
        !terms_.KeepsSoundWithPictures())
        return 0;
    const int apart =
        StampDifference(picture.node.frame.timeStamp, static_cast<std::uint32_t>(pass.heardStamp));
    const std::int64_t ahead = TimeAt(terms_.speed, (apart - heard_.comesLate) * kMillisecond);
    return ahead > kDrift * kMillisecond && ahead <= 2 * kLongestStand ? ahead : 0;
}

// Sound can come just after its picture was shown. It isn't late as long as it doesn't wait for the next one.
bool CPlayMethod::HasSoundOfPicture() const {
    return screen_.last && !terms_.paused && !heard_.isAlone && !queue_.main.empty() &&
           queue_.main.front().kind == Kind::Audio && heard_.ofPicture < pace_.Due() - pace_.Begun();
}

// Play goes on from a picture that was shown while it paused: that has its time now, with its sound.
bool CPlayMethod::HasUnheardPicture() const {
    return queue_.taken && heard_.ofPicture == 0 && terms_.KeepsSoundWithPictures() && !queue_.main.empty() &&
           queue_.main.front().kind == Kind::Audio;
}

std::int64_t CPlayMethod::SoundInOutput() const {
    AudioDecodeOutput last;
    {
        std::lock_guard lock(mutex_);
        if (queue_.main.total().audios == 0 && !heard_.isKnown) return -1;
        last = heard_.last;
    }
    return listener_->GetAudioRenderDelay(&last) * kMillisecond;
}

// When all sound is heard that the output has now, the last piece included. Without an output it is given out
// at once, and its time passes all the same.
std::int64_t CPlayMethod::EndOfSound(std::int64_t now, std::int64_t queued, std::int64_t added) const {
    if (queued >= 0) return now + queued;
    if (!terms_.SoundKeepsUp()) return now;
    return std::clamp(heard_.endsAt, now, now + kMostQueued) + TimeAt(terms_.speed, added);
}

// Pictures follow the sound that is heard. Pauses and steps would part them for good, and a sound card has a
// clock of its own. A real-time stream has its speed for that.
std::int64_t CPlayMethod::KeepToSound(const Pass& pass, const SP_FRAME_INFO& picture,
                                      std::int64_t stays) const {
    if (pass.heardStamp < 0 || !terms_.KeepsSoundWithPictures()) return stays;
    const std::int64_t late = std::max<std::int64_t>(clock_.Now() - pace_.Due(), 0);
    const int apart = StampDifference(picture.timeStamp, static_cast<std::uint32_t>(pass.heardStamp));
    const std::int64_t ahead = TimeAt(terms_.speed, (apart - heard_.comesLate) * kMillisecond) + late;
    if (std::abs(ahead) <= kDrift * kMillisecond || std::abs(apart) >= kStampsUnrelated) return stays;
    return std::max(stays + ahead, stays / 2);
}

// In a real-time stream sound follows the pictures, for these don't wait. What is too far behind them is left
// out until they are in step again. False: it is left out.
bool CPlayMethod::KeepToPictures(Pass& pass, std::optional<int> late) {
    const bool wasLeftOut = std::exchange(heard_.isLeftOut, false);
    pass.tempo = terms_.SoundSpeed();
    if (!terms_.IsLive()) return true;
    pass.tempo = std::max(pass.tempo, 1.0F);  // its pictures are slow only for a moment
    if (pass.heardStamp < 0 || !late) return true;
    // What the stream brings too late is heard late, however little waits.
    const std::int64_t comesLate = std::max<std::int64_t>(heard_.arrivesLate - queue_.PictureTime(), 0);
    const std::int64_t dueIn = std::max<std::int64_t>(comesLate - *late * kMillisecond, 0);
    const std::int64_t behind = pass.soundQueued - TimeAt(terms_.SoundSpeed(), dueIn);
    heard_.isLeftOut = behind > (wasLeftOut ? kInStep : kMostBehind);
    if (std::abs(behind) > kDrift * kMillisecond)
        pass.tempo *= std::max(1 + static_cast<float>(behind) / kHurry, kSlowest);
    return !heard_.isLeftOut;
}

// How much later than this piece the picture is with which it leaves the queue, in ms. Nothing when their
// stamps don't count from the same time.
std::optional<int> CPlayMethod::LatenessOf(const Pass& pass, const PlayFrameEntry& sound) const {
    if (!pass.picture && !screen_.last) return std::nullopt;
    const SP_FRAME_INFO& picture = pass.picture ? pass.picture->node.frame : screen_.last->node.frame;
    const int late = StampDifference(picture.timeStamp, sound.node.frame.timeStamp);
    return std::abs(late) < kStampsUnrelated ? std::optional(late) : std::nullopt;
}

// In some streams sound stands behind its pictures. Live ones wait for it, as far as there is memory.
void CPlayMethod::NoteArrival(const SP_FRAME_INFO& sound) {
    const PlayFrameRecord* const newest = queue_.NewestPicture();
    const bool stampsRun = std::exchange(heard_.arrivedStamp, sound.timeStamp) != sound.timeStamp;
    if (!terms_.IsLive() || !newest || !stampsRun) return;
    const int late = StampDifference(newest->node.frame.timeStamp, sound.timeStamp);
    const bool isLate = late * kMillisecond > kInStep && late < kStampsUnrelated;
    heard_.arrivesLate = std::max(isLate ? late * kMillisecond : 0, heard_.arrivesLate - kMillisecond);
    if (isLate) memory_.pool.RaiseDisplayBufferCount(kMostPicturesAhead);
}

int CPlayMethod::GetWaitForSound() const {
    std::lock_guard lock(mutex_);
    if (!heard_.hasOutput || !queue_.taken) return 0;
    constexpr std::int64_t kElsewhere = 3;  // on the screen, and with the decoder
    const std::int64_t room = (kMostPicturesAhead - kElsewhere) * queue_.taken->interval;
    return static_cast<int>(std::min(heard_.arrivesLate, room));
}

// Program and transport streams bring pictures up to a second before they are due, and sound just in time.
// More pictures wait for it from now on. What that doesn't make up for they stay ahead: sound that stands
// behind them in the queue would never come if they waited for it. Sound from before the picture with which
// play began says nothing: its own pictures are missing.
void CPlayMethod::AllowForLateness(std::uint32_t stamp, int late) {
    constexpr int kTolerated = kInStep / kMillisecond;
    if (heard_.begin && StampDifference(stamp, *heard_.begin) >= 0) heard_.begin.reset();
    const bool isLate = !heard_.begin && late > kTolerated;
    heard_.comesLate = std::max(isLate ? late + kTolerated : 0, heard_.comesLate - 1);
    if (isLate) memory_.pool.RaiseDisplayBufferCount(kMostPicturesAhead);
}

// How long sound has gone on behind the picture on the screen where no other one comes, in ms. As long as
// that is nothing, pictures tell the time.
int CPlayMethod::HeardWithoutPicture() const {
    constexpr int kUsual = 1000;
    if (terms_.paused || progress_.atEnd) return heard_.behindPicture;
    if (!heard_.isKnown || !queue_.taken || !terms_.KeepsSoundWithPictures()) return 0;
    const int passed = static_cast<int>(heardAfter(progress_.frame.frame, heard_.frame)) +
                       heard_.HeardOfLast(clock_.Now(), terms_.speed);
    return passed > (heard_.leads ? 0 : kUsual) ? passed : 0;
}

// False when the pass ends here.
bool CPlayMethod::CollectSound(Pass& pass, PlayFrameList::Iterator entry) {
    if (pass.stepping && pass.picture) return false;  // it is heard when play goes on from there
    if ((pass.picture || pass.soundOnly) && IsEarly(pass, entry)) return false;
    if (pass.isEarly && pass.soundQueued > kSoundLead) return false;
    if (IsTooLittleToBegin(pass, *entry) && !pass.begins && !heard_.begins) {
        if (!heard_.gathersSince) heard_.gathersSince = clock_.Now();
        return false;
    }
    const std::optional<int> late = LatenessOf(pass, *entry);
    heard_.countsWithPictures = heard_.countsWithPictures || late;
    const PlayFrameRecord* const picture = pass.picture   ? pass.picture
                                           : queue_.taken ? &*queue_.taken
                                                          : nullptr;
    if (pass.isBehindGroup && picture) {
        const std::int64_t untilNext = picture->interval + kInStep;
        const bool runsDry =
            terms_.KeepsSoundWithPictures() && pass.soundQueued >= 0 && pass.soundQueued < untilNext;
        if (!late || (-*late * kMillisecond > untilNext && !runsDry)) return false;
    }
    const bool hasPictures = pass.picture || pass.soundOnly || heard_.leads ||
                             queue_.main.total().videos > 0 || (screen_.last && terms_.IsLive());
    if (const std::int64_t most = MostQueued(pass, *entry); pass.soundQueued > most) {
        pass.wait = pass.soundQueued - most;
        pass.isEarly = heard_.leads;
        return false;
    }
    if (hasPictures) {
        if (!terms_.IsLive()) AllowForLateness(entry->node.frame.timeStamp, late.value_or(0));
        if (!KeepToPictures(pass, late)) {
            pass.leftOut.Take(entry, queue_.main);
            return true;
        }
        const std::int64_t time = TimeAt(pass.tempo, SoundTime(entry->sound.get()));
        pass.entries.Take(entry, queue_.main);
        if (pass.soundQueued >= 0) pass.soundQueued += time;
        heard_.ofPicture += time;
        return true;
    }
    if (!screen_.last && !heard_.isAlone && terms_.SoundKeepsUp()) pace_.Excuse(-kSoundLead);
    heard_.isAlone = pass.ledBySound = true;
    const std::int64_t time = heard_.TimeOf(*entry);
    const std::int64_t backlog = time * queue_.main.total().audios;
    pass.tempo = terms_.SoundSpeed();
    pass.wait = TimeAt(terms_.speed, time);
    if (pass.soundQueued >= 0) pass.soundQueued += TimeAt(pass.tempo, time);
    pass.entries.Take(entry, queue_.main);
    if (backlog > terms_.audioClearTime * kMillisecond) AutoClearAudioFrame(pass, backlog);
    return false;
}

// After a pause in the stream or a time at another speed the output is empty, and what the queue holds would
// be heard before its picture. Stamps that don't count on, or not from the same time, say nothing.
bool CPlayMethod::IsEarly(const Pass& pass, PlayFrameList::Iterator sound) {
    const std::uint32_t stamp = sound->node.frame.timeStamp;
    if (pass.soundQueued < 0 || !terms_.SoundKeepsUp()) return false;
    if (heard_.isKnown && static_cast<int>(stamp) == heard_.lastStamp) return false;
    const SP_FRAME_INFO& picture = pass.picture ? pass.picture->node.frame : screen_.last->node.frame;
    const double ahead = heard_.countsWithPictures ? heardAfter(picture, sound->node.frame)
                                                   : StampDifference(stamp, picture.timeStamp);
    // Play may also have got to a time without pictures.
    const bool isFirst = !heard_.isKnown && sound == queue_.main.begin();
    if ((isFirst || !heard_.countsWithPictures) && ahead >= kStampsUnrelated) return false;
    const std::int64_t passed = pass.picture ? 0 : std::max<std::int64_t>(clock_.Now() - pace_.Begun(), 0);
    const std::int64_t early = TimeAt(terms_.speed, static_cast<std::int64_t>(ahead) * kMillisecond) -
                               passed - pass.soundQueued - kInStep;
    return early > 0 && !CatchesUp(sound, early);
}

// Whether this piece was only stamped late, by so much: then more sound follows it than its stamps tell.
bool CPlayMethod::CatchesUp(PlayFrameList::Iterator sound, std::int64_t late) {
    constexpr std::int64_t kLongest = 1'000 * kMillisecond;
    const SP_FRAME_INFO& first = sound->node.frame;
    for (std::int64_t time = 0; sound != queue_.main.end() && time <= kLongest; ++sound) {
        const SP_FRAME_INFO& next = sound->node.frame;
        if (sound->kind != Kind::Audio || next.channelIndex != first.channelIndex) continue;
        if (TimeAt(terms_.speed, time - StampDifference(next, first) * kMillisecond) >= late) return true;
        time += SoundTime(sound->sound.get());
    }
    return false;
}

// How much sound may wait in the output before this piece. Where pictures are missing the last one stays
// until the sound before the next one is nearly played.
std::int64_t CPlayMethod::MostQueued(const Pass& pass, const PlayFrameEntry& sound) const {
    if (terms_.IsLive() || !terms_.SoundKeepsUp()) return std::numeric_limits<std::int64_t>::max();
    const bool isInGap = !pass.picture && !pass.soundOnly && screen_.last &&
                         heardAfter(screen_.last->node.frame, sound.node.frame) * kMillisecond > kMostQueued;
    return isInGap ? kSoundLead : kMostQueued;
}

// A real-time talk must not fall behind: what has piled up goes, but for the end.
void CPlayMethod::AutoClearAudioFrame(Pass& pass, std::int64_t delay) {
    if (!IsTalkPort() || !terms_.IsLive()) return;
    pass.backlog = delay;
    for (auto next = queue_.main.begin(); next != queue_.main.end();) {
        const auto entry = next++;
        if (entry->kind != Kind::End) pass.leftOut.Take(entry, queue_.main);
    }
}

void CPlayMethod::PlayAudio(PlayFrameEntry& entry, const Pass& pass) {
    bool silent = pass.stepping;
    {
        std::lock_guard lock(mutex_);
        silent = silent || pass.generation != queue_.generation;
        if (!silent && pass.ledBySound && !screen_.last) {
            progress_.Reach(entry.node);
            progress_.time += SoundTime(entry.sound.get());
        }
    }
    const AudioDecodeOutput& held = entry.sound.get();
    AudioDecodeOutput sound = held;
    sound.tempo = pass.tempo;
    listener_->OnPlayAudio(&sound, &entry.node.frame, silent);
    std::lock_guard lock(mutex_);
    if (silent || pass.generation != queue_.generation) return;  // play is elsewhere by now
    heard_.Add(held, entry.node.frame);
    // Dates are whole seconds.
    const SP_FRAME_INFO& picture = progress_.frame.frame;
    if (const auto seconds = secondsBetween(picture.time, heard_.frame.time)) {
        const double at = static_cast<double>(*seconds) * 1000 - heardAfter(picture, heard_.frame);
        heard_.pictureAt = static_cast<int>(std::clamp<double>(at, heard_.pictureAt, 999));
    }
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
        Pass pass;
        pass.ledBySound = true;
        {
            std::lock_guard lock(mutex_);
            if (!HasStreamSound()) return kNoTick;
            next = queue_.streamSound.front().sound.get();
            pass.generation = queue_.generation;
            pass.tempo = terms_.SoundSpeed();
        }
        const int delay = listener_->GetAudioRenderDelay(&next);
        PlayFrameList taken;
        auto decision = PlaySyncClock::Sound::Render;
        {
            std::lock_guard lock(mutex_);
            if (pass.generation != queue_.generation || queue_.streamSound.empty()) continue;
            const PlayFrameEntry& entry = queue_.streamSound.front();
            const std::int64_t now = clock_.Now();
            const std::uint32_t stamp = entry.node.frame.timeStamp;
            if (entry.kind == Kind::Audio && IsNormal(terms_.speed))
                decision = syncClock_.Decide(now, stamp, delay);
            const bool isEnd = entry.kind == Kind::End && delay > 0 && terms_.KeepsSoundWithPictures();
            if (decision == PlaySyncClock::Sound::Hold || isEnd) return now + kTick;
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
    heard_.isReady = heard_.isReady || terms_.openMode == OpenMode::File || waiting.ends > 0 ||
                     waiting.soundTime >= kReady;
    return heard_.isReady;
}

}  // namespace qzplay
