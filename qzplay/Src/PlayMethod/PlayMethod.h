#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "qzplay/Src/PlayMethod/PlayPace.h"
#include "qzplay/Src/PlayMethod/PlayProgress.h"
#include "qzplay/Src/PlayMethod/PlayQueue.h"
#include "qzplay/Src/PlayMethod/PlayScreen.h"
#include "qzplay/Src/PlayMethod/PlaySyncClock.h"
#include "qzplay/Src/PlayMethod/PlayTerms.h"
#include "qzplay/Src/PlayMethod/PlayTimer.h"
#include "qzplay/Src/PlayMethod/SoundPace.h"

// The presentation queue of a port. Decoders push pictures and sound as fast as they can; the play method
// tells its listener which of them to show and when, from their intervals, the speed, the direction and the
// pause.

namespace qzplay {

// What the play method tells the port's play graph: on the threads of the play timer, or on that of the
// caller who drops frames. No call is made under a lock that a listener could need, but
// while an SVAC stream plays (GetVideoKind) Clear waits for the picture that is being shown.
//
// A listener may stop the play method from any of these calls, but not destroy it.
class IPlayMethod {
public:
    virtual ~IPlayMethod() = default;
    // A picture is due, or with `thrown` was left out. Valid during the call.
    virtual void OnPlayVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame, int thrown) = 0;
    // The last picture once more: every 100 ms while nothing else comes, and for RefreshSoon.
    virtual void OnRefreshVideo(VideoDecodeOutput* picture, SP_FRAME_INFO* frame) = 0;
    // Sound is due. A `silent` piece belongs to a single step or was left out.
    virtual void OnPlayAudio(AudioDecodeOutput* sound, SP_FRAME_INFO* frame, int silent) = 0;
    // The time of a picture has come that could not be decoded.
    virtual void OnPlayNothing() {}
    // The end marker was reached and the last picture had its time.
    virtual void OnPlayEnd() = 0;
    // Milliseconds of sound that the output still has to play, negative without an output.
    virtual int GetAudioRenderDelay(AudioDecodeOutput* sound) = 0;
    // The decoder gets its picture back: exactly once for each that AddVideoFrame took.
    virtual void ReleaseVideoBuffer(VideoDecodeOutput* picture, int shown) = 0;
    // 0, or a decision in `thrown` whether to leave this picture out.
    virtual int ThrowDeepAdaption(SP_FRAME_INFO* frame, int* thrown) = 0;
    virtual int GetDecoderType() = 0;  // 3: pictures stay in the decoder's own memory
    virtual int GetVideoKind() = 0;    // a VideoCodec
};

// Decoding threads add frames and borrow picture memory; the play timer ticks; exported functions control.
// All of them may call at once.
class CPlayMethod : public IPlayTimer, public IGetRefFrame {
public:
    CPlayMethod(int port, IPlayMethod* listener, IPlayClock& clock = CPlayTimer::GetInstance(),
                BlockBudget& budget = BlockBudget::OfMachine());
    ~CPlayMethod() override;

    // How many ports play at the moment: those that pause don't count.
    static int Playing() { return playing_; }

    // 1, or -1 when the timer takes no more ports.
    int Start();
    // Frees waiting decoders first, drops all frames and forgets the position. -1 when it wasn't started.
    int Stop();
    // Waits until no other thread calls the listener. Stop waits for that itself, but not for the call from
    // which it was called.
    void WaitForCalls() const;
    int IsStarted() const;
    // Drops all frames, the one on the screen included: each is reported as thrown.
    int Clear();
    // The same, but the picture on the screen stays until the next one comes.
    void ClearQueue() { Drop(false); }

    // Queues a picture; without one the entry only keeps its time. `interval` is in microseconds at speed 1,
    // 0 for a picture that has had its time: play goes on with what is behind it. A marker stands for the end
    // of the data. -1 leaves the picture with the caller; 1 takes it, and the caller doesn't touch it any
    // more. Files and file streams wait here while many entries without one are queued: nothing else would
    // hold them up.
    //
    // Backwards it may wait until a picture was shown: call it under no lock that the listener needs. A
    // picture that is being decoded while Clear runs still comes after it.
    int AddVideoFrame(int direction, const VideoDecodeOutput* picture, const FrameNode& node, int interval,
                      int marker);
    // Whether the sound that is heard breaks off soon, for pictures are late.
    bool IsSoundShort() const;
    // For that the rest of a group is left out: the next picture comes when its sound is heard. False as long
    // as that is so for another one.
    bool LeadBySound();
    // While the source is on its way to another place nothing is taken: it would be shown or heard first.
    void RefuseFrames(bool refuse);
    // The group of pictures that was added backward is complete, and can be shown. When there was no room for
    // all of it, the result is the oldest one that there is.
    std::optional<FrameNode> EndGroup();
    // Copies the samples. -1 backwards, where sound isn't played. Files and file streams wait here while two
    // seconds of sound are queued and no picture.
    int AddAudioFrame(int direction, const FrameNode& node, const AudioDecodeOutput* sound, int marker);

    // The pictures of the port's decoders (IGetRefFrame). GetRefFrame waits while the port is too far ahead
    // of presentation, and is null once it has stopped.
    int SetFrameSize(int width, int height) override { return memory_.pool.SetFrameSize(width, height); }
    RefFrame* GetRefFrame(const void* inUse, int allocate) override;
    void ReleaseAllRefs() override { memory_.pool.ReleaseAllRefs(); }

    void SetPause(int paused);
    int SetPlaySpeed(float speed);
    // Queued frames of the other direction are dropped.
    void SetDirection(int direction);
    int GetDirection() const;
    // Sizes the picture pool for the direction. Flush the decoder first.
    void SetPoolForDirection();
    // That many pictures are still shown while paused. 0 for a count of 0 or less.
    int SetStepCount(int count);
    void ForgetSteps();
    // While paused: returns when the play timer has shown the next picture. 0 when there is none yet, or when
    // that takes too long.
    int PlayOneFrame();
    // While paused: takes this picture for the one on the screen, where the play timer shows it at once. What
    // waits in the queue stays there. Returns the one that was there before.
    std::shared_ptr<const ShownPicture> ShowPicture(const VideoDecodeOutput& picture, const FrameNode& node);
    // Waits until the play timer has shown that picture, unless it takes too long.
    void WaitUntilShown();
    // Whether the calling thread is inside a call to the listener that shows or plays something: whoever
    // waits for one would wait for itself there.
    bool IsPresentingHere() const { return presenter_ == std::this_thread::get_id(); }
    bool IsPresenting() const { return presenter_ != std::thread::id(); }  // on any thread
    // Within such a call: whether the queue was dropped since what is being shown left it.
    bool IsPresentingOld() const;
    // Within such a call: forgets steps that were asked for until now. Where the queue was dropped since,
    // they are for what comes into it, and stay.
    void ForgetStepsOfPresented();
    // Has the play timer show the last picture again at once, unless another one is due. False when there is
    // none.
    bool RefreshSoon();

    void SetOpenMode(int mode);
    // A SyncType. 0 for the ports of the real-time talk, which take no other.
    int SetAVSyncType(int type);
    int IsRealTimeDefaultSync() const;
    // On while the graph decodes key frames alone.
    void SetKeyFrameOnly(int on);
    void SetDisplayBufferCount(int count) { memory_.pool.SetDisplayBufferCount(count); }
    // How much sound a real-time talk may queue, in milliseconds.
    void SetAudioClearTime(int milliseconds);
    void SetAudioClockOff(int off);
    // Sound of a real-time stream comes 2 ms (kind 1) or 10 ms (kind 2) earlier.
    void ReduceAudioLead(int kind);
    // Whether more sound waits than a real-time stream may be behind; `sourceCount` pieces are still
    // undecoded.
    int IsStreamAudioBacklogged(const AudioDecodeOutput& sound, int sourceCount);

    // Whether decoding waits until more is played, or has come to the end and play has not.
    bool IsDecodedAhead() const;
    // How long it has waited for that so far, in µs.
    std::int64_t GetWaited() const { return memory_.pool.Waited(); }

    void SetPlayedTime(std::int64_t milliseconds);
    std::int64_t GetPlayedTime() const;
    void SetPlayedFrameIndex(int index);
    int GetPlayedFrameIndex() const;
    int GetLastFrameNumber() const;
    int GetQueuedAudioCount() const;
    int GetQueuedVideoCount() const;
    int GetQueuedVideoDuration() const;  // microseconds
    // How long pictures of a real-time stream have to wait here so that their sound comes in time, in
    // microseconds.
    int GetWaitForSound() const;
    double GetBitRate() const;  // units of 1024 bits a second
    int IsAtEnd() const;

    // The picture on the screen; null and error 15 when there is none.
    std::shared_ptr<const ShownPicture> GetLastFrame() const;
    // Whether pictures behind that one were left out, for want of time.
    bool IsAheadOfShown() const;
    // The frame that play has reached.
    FrameNode GetPlayingFrameRecord() const;
    // How far play is behind the beginning of that picture, in ms of the recording.
    int GetTimeInPicture() const;
    // 0 when no sound was played yet. The samples are gone.
    int GetLastAudio(AudioDecodeOutput* sound, int* timeStamp) const;

    std::int64_t OnVideoTick() override;
    std::int64_t OnAudioTick() override;

private:
    // One round over the queue: what is due leaves it under the lock and is played without.
    struct Pass : SoundPace::Pass {
        int thrown = 0;  // the picture is late, or only a step in between
        unsigned generation = 0;
        PlayFrameList entries;
        PlayFrameList leftOut;
        bool turned = false;     // some of these belong to the other direction
        bool isCleared = false;  // some are of a talk, whose queue was dropped for its backlog
        bool isNewest = false;   // no other one could be shown instead, and it may be the last
        bool isLast = false;     // it stays on the screen, however late it is
        bool ended = false;
        float speed = 0;  // for which `wait` holds; 0: for any
    };
    struct Played {
        bool any = false;       // something left the queue
        bool shown = false;     // a picture
        bool isNewest = false;  // … with no other behind it
        bool isEarly = false;   // the next one waits for its sound
        std::int64_t wait = 0;
        float speed = 0;
    };

    bool IsTalkPort() const { return port_ == 99 || port_ == 100; }
    void Drop(bool withShown);
    void CountPlaying();

    // PlayMethodAdd.cpp
    bool IsFirstOfStream();
    bool Accept(PlayFrameEntry& entry) const;
    bool Hold(PlayFrameEntry& entry, const VideoDecodeOutput& picture);
    int AddBackward(PlayFrameList& added, const VideoDecodeOutput* picture);
    int TakeBlock(std::size_t bytes, bool borrowed);
    bool HasBlocksToShow() const;
    bool MakeRoom(unsigned generation, bool comesFree);
    void WaitForSoundToPlay();
    void WaitForMissingToPass();
    template <typename MayGoOn>
    void WaitToAdd(MayGoOn mayGoOn);
    void WakeIfWanted();

    // PlayMethodPresent.cpp
    bool BeginPresenting();
    void EndPresenting();
    template <typename Ready>
    bool WaitForTimer(std::unique_lock<std::mutex>& lock, Ready isReady);
    void ShowTaken();
    void StepOverSound();
    std::int64_t PaceByIntervals();
    std::int64_t PaceBySound();
    std::int64_t Idle(std::int64_t now);
    bool HasSomethingToPlay() const;
    bool HasStep() const;
    Played PlayStep(int thrown);
    Played PlayFrames(int thrown, bool stepping, bool soundOnly = false);
    void Collect(Pass& pass);
    void CollectEnd(Pass& pass);
    bool IsDueBySound(Pass& pass, const PlayFrameEntry& entry);
    bool PlayVideo(PlayFrameEntry& entry, Pass& pass);
    bool PassOver(const PlayFrameEntry& entry, Pass& pass);
    bool Show(PlayFrameEntry& entry, const Pass& pass);
    void ShowLastAgain();
    void ThrowAll(PlayFrameList& entries);
    float SpeedOf(const PlayFrameRecord& entry) const;
    std::int64_t LongestStay() const;  // of a picture, in microseconds
    std::int64_t DisplayTime(const PlayFrameRecord& entry) const;
    void HeedNextPicture(std::int64_t now);
    void NoteLateness(const PlayFrameEntry& next);

    // PlayMethodSound.cpp
    static constexpr std::int64_t kSoundAhead = 2'000'000;  // for so much without a picture sources wait
    std::int64_t SoundInOutput() const;
    bool CollectSound(Pass& pass, PlayFrameList::Iterator entry);
    void AutoClearAudioFrame(Pass& pass);
    void PlayAudio(PlayFrameEntry& entry, const Pass& pass);
    bool HasStreamSound();
    std::int64_t PlayStreamSound();

    const int port_;
    IPlayMethod* const listener_;
    IPlayClock& clock_;
    PlayMemory memory_;

    static inline std::atomic<int> playing_ = 0;
    std::atomic<int> timerId_{-1};
    std::atomic<std::thread::id> presenter_;  // one thread at a time; a second one is turned away
    std::atomic<std::thread::id> soundPlayer_;
    // Held during a pass over an SVAC stream, and by Clear. Taken before mutex_.
    std::recursive_mutex render_;

    // For everything below; never held during a call to the listener.
    mutable std::mutex mutex_;
    std::condition_variable shown_;  // a picture was, or the timer found none to show
    PlayQueue queue_;
    PlayScreen screen_;
    PlayProgress progress_;
    PlayTerms terms_;
    int steps_ = 0;             // that are still to be shown while paused
    bool isCounted_ = false;    // among those that play
    bool seenPicture_ = false;  // of a stream, since the start

    // When the next frame is due.
    PlayPace pace_;
    SoundPace sound_;

    // The same with SyncType::Sound.
    PlaySyncClock syncClock_;
    bool changed_ = false;             // the clock has to begin anew
    bool seeking_ = false;             // … but not before the queue is dropped
    bool isStreamReady_ = false;       // enough sound was queued to begin with
    bool isStreamBacklogged_ = false;  // it is further behind than it may be
};

}  // namespace qzplay
