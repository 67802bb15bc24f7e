#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

#include "qzplay/Src/FileSource/FrameQueue.h"
#include "qzplay/Src/PlayGraph/FramePath.h"
#include "qzplay/Src/PlayGraph/Seeks.h"
#include "qzplay/include/vexo.h"

namespace qzplay {

// Where a port is, and how it gets elsewhere: seeks, single steps, the other direction, a pause. Exported
// functions call it one at a time, under the port's mutex; questions, which are const, may come at any
// moment. Results are theirs: mostly 1, or 0 and a last error.
class CPlayPosition {
public:
    struct Stages {
        PlayState& state;
        CSeeks& seeks;
        CJumpAgreement& jumps;
        CFramePath& frames;
        CPlayMethod& playMethod;
        CAudioRender& audioRender;
        const CPictureCache& cache;
        const CPicturePipeline& pipeline;
        CFileStreamSource& fileSource;
        CNetStreamSource& netSource;
    };
    explicit CPlayPosition(const Stages& stages);
    // Nothing plays any more, or yet.
    void Reset();

    int Pause(int paused);
    int SetPlayDirection(int direction);
    // Both pause play and return when the picture stands on the screen.
    int OneByOne();
    int OneByOneBack();

    // The pipeline has been changed: while paused, the picture on the screen goes through it again, and so do
    // those behind it. Streams that play live can't go back.
    void ShowAgain();

    // The queue is ahead of the picture on the screen, and goes on from that again. Nobody has sought it.
    void GoBackTo(const FrameNode& shown, bool showWhilePaused);

    // Seeks return at once, as CSeeks has them.
    int SetPlayPos(float position);
    int SetPlayedTimeEx(int milliseconds);
    int SetCurrentFrameNum(int number);
    int SetPlayedAbsTime(const VEXO_TIME* time);
    // Whether that leads to the picture that the camera had then, and not to the next one.
    int SeekToShown(int on);
    int SetPlayPosByFileOffset(std::int64_t offset);
    // Plays a part of the file and tells the progress of that.
    int PlayPart(const FilePart& part);
    // Whether there is such a part: whoever asks first changes nothing for one that is refused.
    int HasPart(const FilePart& part) const;

    // What was sought last is still to come.
    bool IsSeeking() const { return seeks_.IsAwaited(); }
    float GetPlayPos() const;
    int GetPlayedTime() const;  // s
    int GetPlayedTimeEx() const;
    int GetPlayedFrames() const;
    int GetCurrentFrameNum() const;

private:
    bool CanStep() const;
    bool PauseToStep();
    int ShowNextOfQueue();
    bool EndsWithSound() const;
    template <typename Ready>
    bool WaitForFrames(Ready isReady) const;
    CPictureCache::Picture DecodeBefore(const FrameNode& shown);
    int StepTo(const CPictureCache::Picture& picture);
    template <typename Find>
    bool ShowFromCache(Find find);
    std::shared_ptr<const ShownPicture> ShowPicture(const CPictureCache::Picture& picture);
    void KeepToShown();
    void GoOnFromShown();
    int Seek(CSeeks::Ask ask);
    bool Turn(int direction, bool showWhilePaused);

    PlayState& state_;
    CSeeks& seeks_;
    CJumpAgreement& jumps_;
    CFramePath& frames_;
    CPlayMethod& playMethod_;
    CAudioRender& audioRender_;
    const CPictureCache& cache_;
    const CPicturePipeline& pipeline_;
    CFileStreamSource& fileSource_;
    CNetStreamSource& netSource_;

    std::atomic<int> askedTime_ = -1;  // ms in the file: told as the time of the picture that was found there
    // While paused a picture of the cache can stand on the screen, although play has reached another one:
    // this.
    std::optional<PictureId> reached_;
    // Backward play was turned round for a single step.
    bool turnedForward_ = false;
};

}  // namespace qzplay
