#pragma once

#include <array>
#include <cstdint>

#include "infra/Records/FrameNode.h"
#include "infra/Records/Picture.h"
#include "qzplay/Src/PlayMethod/RefFramePool.h"

namespace qzplay {

// The frames whose pictures are still in the decoder: in which order these come out, with which time stamps,
// and from when on one is not to be expected any more. Knows neither threads nor the port.
class CAwaitedPictures {
public:
    // A frame that the decoder has. Its picture comes out under the same pool index.
    struct Slot {
        FrameNode node;
        RefFrame* frame = nullptr;
        int direction = 0;
        int mode = 0;
        int intervals = 1;           // how long its picture stays
        bool isBehindGap = false;    // pictures before it were left out
        bool isTried = false;        // it is decoded to see how long that takes, and not shown
        std::int64_t sequence = -1;  // counted as they go in; -1 once its picture has come out
    };

    // Nobody knows yet how the pictures of this stream come.
    void BeginStream() { reorders_ = tellsDisplay_ = knowsOrder_ = false; }
    // Each frame of the stream, decoded or not, so many ms after the one before. `isWhole`: the decoder has
    // had every frame of its group so far.
    void OnFrame(const SP_FRAME_INFO& frame, int interval, bool isWhole);
    // Somebody else has found that out.
    void Reorder() { reorders_ = true; }
    // Pictures come out in another order than they went in.
    bool AreReordered() const { return reorders_; }
    // They come out as they went in, which the frame behind a key frame tells.
    bool AreInOrder() const { return knowsOrder_ && !reorders_; }

    // The decoder was emptied.
    void Clear() { ForgetBefore(next_); }
    // The same, and play gets elsewhere.
    void BeginJump();
    // Those that are in the decoder are shown after all.
    void ForgetTries();

    // The frame goes into the decoder. Its payload isn't kept.
    Slot& Add(const Slot& slot);
    // Whose picture this is.
    Slot& Of(const VideoDecodeOutput& output);
    // The frame that failed in a decoder that goes on. Some decoders can only name the oldest one.
    Slot& OfFailed(const VideoDecodeOutput& output);
    // By its number in the file; null when it isn't in the decoder.
    const Slot* Find(int number) const;
    // Its picture has come out. The slot counts until its owner clears the sequence.
    void OnPicture(const Slot& slot, bool isLive);
    // Before that the frame gets the time of its picture's turn, which may have been that of another one.
    void TakeStamp(Slot& slot);

    // The frame that went in last, and the one up to which no picture is to be expected any more.
    std::int64_t Newest() const { return next_ - 1; }
    std::int64_t Overdue() const { return Newest() - LongestDelay(); }

private:
    int LongestDelay() const;
    void ForgetBefore(std::int64_t sequence);

    std::array<Slot, CRefFramePool::kCapacity> slots_;
    std::int64_t next_ = 0;
    int delays_ = 0, longestDelay_ = 0;  // of pictures that came out since the jump, in frames

    bool reorders_ = false;
    bool tellsDisplay_ = false;  // frames tell when they are shown, not when they are decoded
    bool knowsOrder_ = false;    // a frame has come behind a key frame
};

}  // namespace qzplay
