#pragma once

#include <cstdint>
#include <optional>

#include "qzplay/Src/FileSource/IKWDataCallback.h"
#include "qzplay/Src/PlayGraph/PictureCache.h"

namespace qzplay {

// Which decoded pictures are shown. After a jump, and in backward play, the decoder also gets frames that
// others need; their pictures come out, too, some of them later than those behind them. Knows no threads.
class CPictureChoice {
public:
    // A frame in the decoder. They are counted as they go in.
    struct Frame {
        std::int64_t sequence = -1;
        PictureId id;
        int subType = 0;
        int direction = PlayDirection::Forward;
        int mode = FrameMode::Play;
    };

    // Play goes on with the first frame that the source means to be shown, or not before this one.
    void Begin(std::optional<PictureId> from);
    // The pictures of the frame that is in the decoder under this sequence, or of all those behind, are
    // shown.
    void BeginWith(std::int64_t sequence) { first_ = sequence; }
    // Pictures that were decoded before are shown again.
    void GoOn() { playing_ = true; }
    // The next group of backward play begins.
    void BeginGroup() { group_ = {}; }

    void OnDecoding(const Frame& frame);
    // The picture of this frame has come out: whether it is shown.
    bool IsShown(const Frame& frame);

    // A picture has been shown since the jump.
    bool IsPlaying() const { return playing_; }
    // The frame with which play goes on has gone into the decoder.
    bool HasFirst() const { return first_ >= 0; }
    // What was left out before the first picture isn't missing.
    bool IsFirst(std::int64_t sequence) const { return sequence == first_ || sequence == group_.first; }
    // In backward play, whether frames with this mode are of no use any more. `isWhole`: the decoder has had
    // every frame of the group so far.
    bool HasLeftGroup(int mode, bool isWhole);

private:
    struct Group {
        std::int64_t first = -1;  // the frame with which it begins, once that has come
        bool begun = false;       // its picture has come out
        bool ended = false;       // that of the frame behind it has, or is not to be expected
    };
    static bool HasReached(std::int64_t first, const Frame& frame);
    bool IsInGroup(const Frame& frame);

    std::optional<PictureId> from_;
    std::int64_t first_ = -1;
    bool playing_ = false;
    Group group_;
};

}  // namespace qzplay
