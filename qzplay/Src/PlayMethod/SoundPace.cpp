#include "qzplay/Src/PlayMethod/SoundPace.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/Common/PlayedAfter.h"
#include "qzplay/Src/PlayMethod/PlaySyncClock.h"

namespace qzplay {
namespace {

using Kind = PlayFrameEntry::Kind;

constexpr std::int64_t kMillisecond = 1'000;
constexpr std::int64_t kSoundLead = 200 * kMillisecond;  // queued in the output, so that it never runs dry
constexpr std::int64_t kLongestWaitForPicture = 1'000 * kMillisecond;
constexpr std::int64_t kMostQueued = 2'000 * kMillisecond;  // the time of a very slow picture
constexpr std::int64_t kInStep = 40 * kMillisecond;  // nobody notices that much between sound and picture
constexpr std::int64_t kMostBehind = 400 * kMillisecond;
constexpr float kHurry = 1'000 * kMillisecond;                // in which sound gets back to its pictures
constexpr std::int64_t kLongestStand = 4'000 * kMillisecond;  // of a picture that waits for sound
constexpr float kSlowest = 0.9F;
constexpr int kMostPicturesAhead = 12;
constexpr int kManyPictures = 4;  // that wait: more don't always fit, however short their time is
constexpr int kDrift = 15;        // ms between them that pictures make up for

std::int64_t TimeAt(float speed, std::int64_t time) {
    return static_cast<std::int64_t>(static_cast<double>(time) / speed);
}

}  // namespace

int SoundPace::HeardWithoutPicture() const {
    constexpr int kUsual = 1000;
    if (terms_.paused || progress_.atEnd) return heard_.behindPicture;
    if (!heard_.isKnown || !queue_.taken || !terms_.KeepsSoundWithPictures()) return 0;
    const int passed = static_cast<int>(heardAfter(progress_.frame.frame, heard_.frame)) +
                       heard_.HeardOfLast(clock_.Now(), terms_.speed);
    return passed > (heard_.leads ? 0 : kUsual) ? passed : 0;
}

FrameNode SoundPace::Reached() const {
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

void SoundPace::Pause(std::int64_t now) {
    heard_.behindPicture = HeardWithoutPicture();
    heard_.pausedAt = now;
}

void SoundPace::Resume(std::int64_t now, bool hasOutput) {
    if (hasOutput && HasUnheardPicture()) heard_.gathersSince = now;
    heard_.endsAt += now - heard_.pausedAt;
}

// Play goes on from a picture that was shown while it paused: that has its time now, with its sound.
bool SoundPace::HasUnheardPicture() const {
    return queue_.taken && heard_.ofPicture == 0 && terms_.KeepsSoundWithPictures() && !queue_.main.empty() &&
           queue_.main.front().kind == Kind::Audio;
}

void SoundPace::OnAudibleSpeed() {
    heard_.isAlone = false;  // it is handed out early again: its output is empty
}

void SoundPace::OnArrival(const SP_FRAME_INFO& sound, const PlayFrameRecord* newest) {
    const bool stampsRun = std::exchange(heard_.arrivedStamp, sound.timeStamp) != sound.timeStamp;
    if (!terms_.IsLive() || !newest || !stampsRun) return;
    const int late = StampDifference(newest->node.frame.timeStamp, sound.timeStamp);
    const bool isLate = late * kMillisecond > kInStep && late < kStampsUnrelated;
    heard_.arrivesLate = std::max(isLate ? late * kMillisecond : 0, heard_.arrivesLate - kMillisecond);
    if (isLate) pool_.RaiseDisplayBufferCount(kMostPicturesAhead);
}

int SoundPace::TimeBehindPictures() const {
    if (!heard_.hasOutput || !queue_.taken) return 0;
    constexpr std::int64_t kElsewhere = 3;  // on the screen, and with the decoder
    const std::int64_t room = (kMostPicturesAhead - kElsewhere) * queue_.taken->interval;
    return static_cast<int>(std::min(heard_.arrivesLate, room));
}

bool SoundPace::MayBeShort() const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    const bool arePicturesLate =
        waiting.videos < 2 || (waiting.videos < kManyPictures && waiting.videoTime < kShort);
    return heard_.hasOutput && heard_.isKnown && !terms_.paused && !terms_.stopped && arePicturesLate &&
           waiting.soundTime < kShort && terms_.KeepsSoundWithPictures();
}

bool SoundPace::Lead() {
    if (heard_.leads || !heard_.isKnown) return false;
    heard_.leads = true;
    // While it leads there is time to decode for what comes behind.
    pool_.RaiseDisplayBufferCount(kMostPicturesAhead);
    return true;
}

bool SoundPace::WaitsForPicture() const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    return !screen_.last && waiting.videos == 0 && waiting.ends == 0 &&
           waiting.soundTime < kLongestWaitForPicture && pool_.HasFrameSize();
}

bool SoundPace::Gathers(std::int64_t now) {
    if (!heard_.gathersSince) return false;
    const PlayFrameList::Total& waiting = queue_.main.total();
    const bool mayWait = !terms_.paused && terms_.KeepsSoundWithPictures() && waiting.ends == 0 &&
                         waiting.soundTime < kSoundLead && waiting.videoTime <= kSoundLead &&
                         now - *heard_.gathersSince < kLongestStand;
    if (mayWait && (!pool_.IsAwaited() || MakeRoom())) return true;
    heard_.gathersSince.reset();
    return false;
}

// Where sound is heard, so many pictures wait that one behind them can take longer to decode now and then.
// False when they did before.
bool SoundPace::MakeRoom() {
    if (!heard_.hasOutput || !queue_.taken || !terms_.KeepsSoundWithPictures()) return false;
    const PlayFrameList::Total& waiting = queue_.main.total();
    const std::int64_t stays = queue_.taken->interval;
    // Where stamps jitter, one alone can stay much longer than the others.
    const std::int64_t mean = (stays + waiting.videoTime) / (1 + waiting.videos);
    const std::int64_t pictures = kSoundLead / std::max(std::min(stays, mean), kMillisecond);
    return pool_.RaiseDisplayBufferCount(
        static_cast<int>(std::min<std::int64_t>(pictures + 2, kMostPicturesAhead)));
}

bool SoundPace::HasSoundOfPicture() const {
    return screen_.last && !terms_.paused && !heard_.isAlone && !queue_.main.empty() &&
           queue_.main.front().kind == Kind::Audio && heard_.ofPicture < pace_.Due() - pace_.Begun();
}

std::int64_t SoundPace::LeadTime() const { return heard_.isAlone ? kSoundLead : 0; }

void SoundPace::BeginPass(Pass& pass) {
    pass.begins = pass.soundOnly && (heard_.begins || heard_.leads);
    heard_.hasOutput = pass.soundQueued >= 0;
    pass.heardStamp = heard_.StampHeard(pass.soundQueued, terms_.SoundSpeed());
}

SoundPace::Use SoundPace::UseOf(Pass& pass, PlayFrameList::ConstIterator entry) {
    if (pass.stepping && pass.picture) return Use::Wait;  // it is heard when play goes on from there
    if ((pass.picture || (pass.soundOnly && screen_.last)) && IsEarly(pass, entry)) return Use::Wait;
    if (pass.isEarly && pass.soundQueued > kSoundLead) return Use::Wait;
    if (IsTooLittleToBegin(pass, *entry) && !pass.begins && !heard_.begins) {
        if (!heard_.gathersSince) heard_.gathersSince = clock_.Now();
        return Use::Wait;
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
        if (!late || (-*late * kMillisecond > untilNext && !runsDry)) return Use::Wait;
    }
    const bool hasPictures = pass.picture || pass.soundOnly || heard_.leads ||
                             queue_.main.total().videos > 0 || (screen_.last && terms_.IsLive());
    if (const std::int64_t most = MostQueued(pass, *entry); pass.soundQueued > most) {
        pass.wait = pass.soundQueued - most;
        pass.isEarly = heard_.leads;
        return Use::Wait;
    }
    if (hasPictures) {
        if (!terms_.IsLive()) AllowForLateness(entry->node.frame.timeStamp, late.value_or(0));
        if (!KeepToPictures(pass, late)) return Use::LeaveOut;
        const std::int64_t time = TimeAt(pass.tempo, SoundTime(entry->sound.get()));
        if (pass.soundQueued >= 0) pass.soundQueued += time;
        heard_.ofPicture += time;
        return Use::Play;
    }
    if (!screen_.last && !heard_.isAlone && terms_.SoundKeepsUp()) pace_.Excuse(-kSoundLead);
    heard_.isAlone = pass.ledBySound = true;
    const std::int64_t time = heard_.TimeOf(*entry);
    pass.backlog = time * queue_.main.total().audios;
    pass.tempo = terms_.SoundSpeed();
    pass.wait = TimeAt(terms_.speed, time);
    if (pass.soundQueued >= 0) pass.soundQueued += TimeAt(pass.tempo, time);
    return Use::PlayAlone;
}

// After a pause in the stream or a time at another speed the output is empty, and what the queue holds would
// be heard before its picture. Stamps that don't count on, or not from the same time, say nothing.
bool SoundPace::IsEarly(const Pass& pass, PlayFrameList::ConstIterator sound) const {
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
bool SoundPace::CatchesUp(PlayFrameList::ConstIterator sound, std::int64_t late) const {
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

// The output is empty, and would be so again at once. Where sound breaks off in the file it isn't late, nor
// where pictures are waiting.
bool SoundPace::IsTooLittleToBegin(const Pass& pass, const PlayFrameEntry& sound) const {
    const PlayFrameList::Total& waiting = queue_.main.total();
    if (pass.soundQueued != 0 || pass.stepping || !terms_.KeepsSoundWithPictures() ||
        !(pass.picture || screen_.last) || waiting.ends > 0 || waiting.soundTime >= kSoundLead)
        return false;
    const int after =
        StampDifference(sound.node.frame.timeStamp, static_cast<std::uint32_t>(heard_.lastStamp));
    return !heard_.isKnown || (waiting.videos <= 1 && after * kMillisecond <= 2 * SoundTime(heard_.last));
}

// How much later than this piece the picture is with which it leaves the queue, in ms. Nothing when their
// stamps don't count from the same time.
std::optional<int> SoundPace::LatenessOf(const Pass& pass, const PlayFrameEntry& sound) const {
    if (!pass.picture && !screen_.last) return std::nullopt;
    const SP_FRAME_INFO& picture = pass.picture ? pass.picture->node.frame : screen_.last->node.frame;
    const int late = StampDifference(picture.timeStamp, sound.node.frame.timeStamp);
    return std::abs(late) < kStampsUnrelated ? std::optional(late) : std::nullopt;
}

// How much sound may wait in the output before this piece. Where pictures are missing the last one stays
// until the sound before the next one is nearly played.
std::int64_t SoundPace::MostQueued(const Pass& pass, const PlayFrameEntry& sound) const {
    if (terms_.IsLive() || !terms_.SoundKeepsUp()) return std::numeric_limits<std::int64_t>::max();
    const bool isInGap = !pass.picture && !pass.soundOnly && screen_.last &&
                         heardAfter(screen_.last->node.frame, sound.node.frame) * kMillisecond > kMostQueued;
    return isInGap ? kSoundLead : kMostQueued;
}

// Program and transport streams bring pictures up to a second before they are due, and sound just in time.
// More pictures wait for it from now on. What that doesn't make up for they stay ahead: sound that stands
// behind them in the queue would never come if they waited for it. Sound from before the picture with which
// play began says nothing: its own pictures are missing.
void SoundPace::AllowForLateness(std::uint32_t stamp, int late) {
    constexpr int kTolerated = kInStep / kMillisecond;
    if (heard_.begin && StampDifference(stamp, *heard_.begin) >= 0) heard_.begin.reset();
    const bool isLate = !heard_.begin && late > kTolerated;
    heard_.comesLate = std::max(isLate ? late + kTolerated : 0, heard_.comesLate - 1);
    if (isLate) pool_.RaiseDisplayBufferCount(kMostPicturesAhead);
}

// In a real-time stream sound follows the pictures, for these don't wait. What is too far behind them is left
// out until they are in step again. False: it is left out.
bool SoundPace::KeepToPictures(Pass& pass, std::optional<int> late) {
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

std::int64_t SoundPace::TimeUntilHeard(const Pass& pass, const PlayFrameEntry& picture) const {
    if (!(heard_.leads || HasSoundBefore(picture)) || pass.heardStamp < 0 || pass.stepping ||
        !terms_.KeepsSoundWithPictures())
        return 0;
    const int apart =
        StampDifference(picture.node.frame.timeStamp, static_cast<std::uint32_t>(pass.heardStamp));
    const std::int64_t ahead = TimeAt(terms_.speed, (apart - heard_.comesLate) * kMillisecond);
    return ahead > kDrift * kMillisecond && ahead <= 2 * kLongestStand ? ahead : 0;
}

// Whether sound has gone on where the recorder left out pictures before this one. Without it nobody waits for
// them.
bool SoundPace::HasSoundBefore(const PlayFrameEntry& picture) const {
    if (!heard_.isKnown || !queue_.taken) return false;
    const SP_FRAME_INFO& last = queue_.taken->node.frame;
    const std::int64_t stays = queue_.taken->interval / kMillisecond;
    return shownAfter(last, picture.node.frame) > static_cast<double>(stays + kInStep / kMillisecond) &&
           heardAfter(last, heard_.frame) > static_cast<double>(stays);
}

bool SoundPace::OnPicture(const PlayFrameRecord& picture) {
    if (isKeySubType(picture.node.frame.subType)) heard_.leads = false;
    heard_.ofPicture = heard_.behindPicture = heard_.pictureAt = 0;
    if (!heard_.isKnown && !heard_.begin) heard_.begin = picture.node.frame.timeStamp;
    return std::exchange(heard_.isAlone, false);
}

void SoundPace::OnEnd(const Pass& pass) {
    if (pass.soundQueued < 0) heard_.endsAt = clock_.Now();  // nobody waits for what isn't heard
    heard_.behindPicture = HeardWithoutPicture();
}

void SoundPace::OnCollected(bool hasSound) {
    if (hasSound) heard_.begins = false;
    if (hasSound || heard_.isKnown) MakeRoom();
}

// Pictures follow the sound that is heard. Pauses and steps would part them for good, and a sound card has a
// clock of its own. A real-time stream has its speed for that.
std::int64_t SoundPace::StayOf(const Pass& pass, const SP_FRAME_INFO& picture, std::int64_t stays) const {
    if (pass.heardStamp < 0 || !terms_.KeepsSoundWithPictures()) return stays;
    const std::int64_t late = std::max<std::int64_t>(clock_.Now() - pace_.Due(), 0);
    const int apart = StampDifference(picture.timeStamp, static_cast<std::uint32_t>(pass.heardStamp));
    const std::int64_t ahead = TimeAt(terms_.speed, (apart - heard_.comesLate) * kMillisecond) + late;
    if (std::abs(ahead) <= kDrift * kMillisecond || std::abs(apart) >= kStampsUnrelated) return stays;
    return std::max(stays + ahead, stays / 2);
}

void SoundPace::OnPlayed(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame) {
    heard_.Add(sound, frame);
    // Dates are whole seconds.
    const SP_FRAME_INFO& picture = progress_.frame.frame;
    if (const auto seconds = secondsBetween(picture.time, heard_.frame.time)) {
        const double at = static_cast<double>(*seconds) * 1000 - heardAfter(picture, heard_.frame);
        heard_.pictureAt = static_cast<int>(std::clamp<double>(at, heard_.pictureAt, 999));
    }
}

void SoundPace::EndPass(const Pass& pass, std::int64_t asked, std::int64_t played) {
    if (played > 0) heard_.endsAt = EndOfSound(asked, pass.soundQueued, played);
}

// When all sound is heard that the output has now, the last piece included. Without an output it is given out
// at once, and its time passes all the same.
std::int64_t SoundPace::EndOfSound(std::int64_t now, std::int64_t queued, std::int64_t added) const {
    if (queued >= 0) return now + queued;
    if (!terms_.SoundKeepsUp()) return now;
    return std::clamp(heard_.endsAt, now, now + kMostQueued) + TimeAt(terms_.speed, added);
}

}  // namespace qzplay
