#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "infra/Records/BurstTime.h"
#include "infra/Records/FrameNode.h"
#include "qzplay/Src/FileSource/FileTime.h"
#include "qzplay/Src/FileSource/ReadingOrder.h"
#include "qzplay/Src/FileSource/SeekKind.h"

namespace qzplay {

// One frame of a pushed stream with its bytes. Whoever plays it may decrypt them in place, and notes that in
// the record: it can be played again.
struct StreamFrame {
    FrameNode node;                   // pictures are counted from the first one of the stream
    std::vector<std::uint8_t> bytes;  // all that the record leads to
    bool isEnd = false;               // no frame: the stream ended here for a time
    bool startsAnew = false;          // what came before was dropped: it can't be decoded with that

    std::int64_t time = 0;  // µs after the first frame at which play shows it
    // Sums of all frames before this one.
    std::int64_t bytesBefore = 0;
    std::int64_t soundsBefore = 0;
};
using StreamFramePtr = std::shared_ptr<StreamFrame>;

// The frames that wait for play and, so that play can go back, whole groups of those that were played. Knows
// no threads: whoever owns it locks.
class CStreamFrames {
public:
    // `bytes`: all that the record leads to. Pictures before the first key frame can't be decoded and are
    // left out, unless all frames are wanted.
    void Add(const SP_FRAME_INFO& frame, std::vector<std::uint8_t> bytes, bool all = false);
    // A frame has come that nobody will have: the next picture is a key frame.
    void LeaveOut();
    void AddEnd();
    // Forgets all frames. The next picture will be a key frame.
    void Clear();

    bool HasNext() const { return order_.HasNext(); }
    // The next frame to deliver, with its FrameMode, in the order that IKWDataCallback tells. Null when there
    // is none, or none yet.
    StreamFramePtr Next(int& mode);
    int Direction() const { return order_.Direction(); }
    // In backward play: whether the last frame ended its group, or a part of it.
    bool HasReadGroup() { return order_.HasReadGroup(); }
    // There was no room for what is shown before this picture of the group: it comes again.
    void ReadGroupAgain(int number);

    // Whether there is a picture with this number, or for this time, and all that it takes to decode it. By
    // Frame or Time.
    bool Holds(int target, int kind) const;
    // Goes to the picture, as CReadingOrder does it. False when it is not held.
    bool Seek(int direction, int target, int kind);
    // Plays forward from the oldest picture held, or from the next one that comes.
    void Restart();

    // Forgets the oldest of what forward play has left behind, as long as that is more. Groups are kept whole
    // as far as possible.
    void KeepPlayed(std::int64_t bytes);

    // What the frames add up to that forward play has before it.
    std::int64_t WaitingBytes() const { return newest_.bytesBefore - Oldest().bytesBefore; }
    std::int64_t WaitingTime() const { return newest_.time - Oldest().time; }
    int WaitingSounds() const { return static_cast<int>(newest_.soundsBefore - Oldest().soundsBefore); }
    // Nothing came since AddEnd.
    bool HasEnded() const { return !frames_.empty() && frames_.back()->isEnd; }

private:
    using Place = CReadingOrder::Place;
    static constexpr Place kNone = CReadingOrder::kNone;

    const StreamFramePtr& At(Place place) const { return frames_[place - order_.Begin()]; }
    // The oldest frame that play has before it.
    const StreamFrame& Oldest() const {
        return order_.Reached() < order_.End() ? *At(order_.Reached()) : newest_;
    }
    Place Find(int target, int kind) const;
    void AddToTime(const SP_FRAME_INFO& frame);

    std::deque<StreamFramePtr> frames_;
    CReadingOrder order_;

    StreamFrame newest_;  // what the next frame has before it
    bool needsKey_ = true;
    int pictures_ = 0;
    CBurstTime bursts_;
    SP_FRAME_INFO clock_;    // the last frame that told the time, without its bytes
    std::int64_t time_ = 0;  // of the same
    CDateReader dates_;
};

}  // namespace qzplay
