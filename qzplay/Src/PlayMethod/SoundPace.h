#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/PlayMethod/PlayPace.h"
#include "qzplay/Src/PlayMethod/PlayProgress.h"
#include "qzplay/Src/PlayMethod/PlayQueue.h"
#include "qzplay/Src/PlayMethod/PlayScreen.h"
#include "qzplay/Src/PlayMethod/PlayTerms.h"
#include "qzplay/Src/PlayMethod/PlayTimer.h"
#include "qzplay/Src/PlayMethod/PlayedSound.h"

namespace qzplay {

// When sound is due, and who waits for whom: sound or picture. Its owner guards it, and tells it what the
// output still has: it never calls the listener.
//
// A source decodes frames in the order of the file, so that sound comes just behind the pictures of its time.
// Both wait in one queue. A picture that is due takes the sound behind it along to the output (UseOf), which
// has some tenths of a second and its own clock: pictures keep to what is heard (StayOf).
//
// Late pictures shall not tear it. Sound begins with 0.2 s, and the picture on the screen waits for these
// (Gathers). When it runs short the source leaves out the rest of a group of pictures (Lead), and the next
// one waits until its sound is heard (TimeUntilHeard). The end, too, waits for all sound.
//
// Stamps can tell when a frame came, and large pictures hold up what is behind them. Only where sound is
// missing the output falls silent (IsEarly).
//
// Without pictures sound keeps time itself, and is handed out early. Where a camera took none for a while,
// the next one waits until its sound is heard, too. In a live stream nobody waits: sound is shortened or left
// out until it has caught up with its pictures (KeepToPictures).
class SoundPace {
public:
    // A round over the queue, as far as it has come.
    struct Pass {
        bool soundOnly = false;                   // for the picture on the screen
        bool begins = false;                      // … with all that has been gathered
        bool stepping = false;                    // a single step: without sound
        const PlayFrameEntry* picture = nullptr;  // that has left the queue
        bool isBehindGroup = false;               // another group of pictures has begun
        bool isEarly = false;                     // the next picture waits for its sound
        std::int64_t soundQueued = -1;  // in the output and in this pass; negative without an output
        int heardStamp = -1;            // of the sound that is heard now; negative when it isn't known
        bool ledBySound = false;        // no picture tells when it is due
        std::int64_t backlog = 0;       // all sound that waits, where it plays alone
        float tempo = 1;                // as AudioDecodeOutput has it
        std::int64_t wait = 0;          // until the next entry is due
    };
    enum class Use { Wait, Play, PlayAlone, LeaveOut };

    static constexpr std::int64_t kShort = 150'000;  // µs in the output: then sound breaks off soon

    // All that it changes of these are the pace, and for how many pictures the pool has room.
    SoundPace(const PlayTerms& terms, const PlayQueue& queue, const PlayScreen& screen,
              const PlayProgress& progress, PlayPace& pace, CRefFramePool& pool, IPlayClock& clock)
        : terms_(terms),
          queue_(queue),
          screen_(screen),
          progress_(progress),
          pace_(pace),
          pool_(pool),
          clock_(clock) {}

    const PlayedSound& Heard() const { return heard_; }
    // How long sound has gone on behind the picture on the screen where no other one comes, in ms. As long as
    // that is nothing, pictures tell the time.
    int HeardWithoutPicture() const;
    // The frame that play has reached, with the time that sound tells where no picture comes.
    FrameNode Reached() const;

    // Nothing was heard.
    void Reset() { heard_ = {}; }
    // Play gets elsewhere.
    void Forget() { heard_.Forget(); }
    // These two are to be told before the terms change.
    void Pause(std::int64_t now);
    void Resume(std::int64_t now, bool hasOutput);
    // The speed is one again at which sound is heard.
    void OnAudibleSpeed();
    // A picture is shown that didn't come from the queue.
    void OnOtherPicture() { heard_.behindPicture = 0; }

    // In some streams sound stands behind its pictures. Live ones wait for it so many µs, as far as there is
    // memory.
    void OnArrival(const SP_FRAME_INFO& sound, const PlayFrameRecord* newestPicture);
    int TimeBehindPictures() const;

    // Whether sound breaks off soon for late pictures, if the output has less than kShort.
    bool MayBeShort() const;
    // For that pictures are left out, and the next one comes with its sound. False as long as that is so for
    // another one.
    bool Lead();

    // At the start and after a seek sound and picture begin together, unless the picture takes too long.
    bool WaitsForPicture() const;
    // Sound begins with enough to outlast a picture that takes long to decode. Until it is there the picture
    // on the screen stays, unless decoding is so far ahead that no more can come.
    bool Gathers(std::int64_t now);
    bool IsGathering() const { return heard_.gathersSince.has_value(); }
    // There is enough now, and it comes for the picture on the screen.
    void Begin() { heard_.begins = true; }
    // Sound can come just after its picture was shown. It isn't late as long as it doesn't wait for the next
    // one.
    bool HasSoundOfPicture() const;
    // Whether some is due before the next picture.
    bool IsDue() const { return heard_.begins || heard_.leads || HasSoundOfPicture(); }
    // How much earlier than it is due it is handed out now.
    std::int64_t LeadTime() const;

    // A round over the queue, from its beginning to its end.
    void BeginPass(Pass& pass);
    // What becomes of the next sound.
    Use UseOf(Pass& pass, PlayFrameList::ConstIterator entry);
    // How long the next picture waits for its sound, where some were left out before it.
    std::int64_t TimeUntilHeard(const Pass& pass, const PlayFrameEntry& picture) const;
    // This picture has left the queue. True when sound played alone until now.
    bool OnPicture(const PlayFrameRecord& picture);
    // Play is about to reach the end.
    void OnEnd(const Pass& pass);
    // All that is due has left the queue.
    void OnCollected(bool hasSound);
    // How long a picture stays that would stay so long by itself: it keeps to what is heard.
    std::int64_t StayOf(const Pass& pass, const SP_FRAME_INFO& picture, std::int64_t stays) const;
    void OnPlayed(const AudioDecodeOutput& sound, const SP_FRAME_INFO& frame);
    // So much sound was played since the output was asked what it has.
    void EndPass(const Pass& pass, std::int64_t asked, std::int64_t played);

private:
    bool HasUnheardPicture() const;
    bool MakeRoom();
    bool IsEarly(const Pass& pass, PlayFrameList::ConstIterator sound) const;
    bool CatchesUp(PlayFrameList::ConstIterator sound, std::int64_t late) const;
    bool IsTooLittleToBegin(const Pass& pass, const PlayFrameEntry& sound) const;
    std::optional<int> LatenessOf(const Pass& pass, const PlayFrameEntry& sound) const;
    std::int64_t MostQueued(const Pass& pass, const PlayFrameEntry& sound) const;
    void AllowForLateness(std::uint32_t stamp, int late);
    bool KeepToPictures(Pass& pass, std::optional<int> late);
    bool HasSoundBefore(const PlayFrameEntry& picture) const;
    std::int64_t EndOfSound(std::int64_t now, std::int64_t queued, std::int64_t added) const;

    const PlayTerms& terms_;
    const PlayQueue& queue_;
    const PlayScreen& screen_;
    const PlayProgress& progress_;
    PlayPace& pace_;
    CRefFramePool& pool_;
    IPlayClock& clock_;
    PlayedSound heard_;
};

}  // namespace qzplay
