#pragma once

#include <optional>

#include "infra/Records/FrameRecord.h"

namespace qzplay {

// A gap in what the decoder gets: play was too fast for some frames, or they aren't whole. Pictures that
// build on them would be broken ones, which nobody may take for what was recorded. Tells how far that
// reaches.
//
// Wants every frame from the gap on, in the order of the stream. Knows no threads.
class CFrameGap {
public:
    enum class Use {
        Show,
        Decode,   // its picture isn't whole, but it helps those to come
        LeaveOut  // nothing needs it
    };

    // The next frames follow one that was left out and on which others build.
    void Open();
    // The same where frames of the stream couldn't be had, nobody knows which.
    void LoseFrames();
    // Decoding begins anew, with a key frame.
    void Close() { *this = {}; }

    // One with a hole opens a gap by itself where others build on it. What is there of it can help, too.
    //
    // `isCopied`: frames go into a file as they are. There no picture can be decoded without being seen.
    Use UseOf(const SP_FRAME_INFO& frame, bool isCopied = false);
    bool IsOpen() const { return state_ != State::Closed; }
    // Pictures between the frame that was asked about last and the one shown before it can still be had.
    bool LeftOutBefore() const { return leftOutBefore_; }
    // Frames weren't whole.
    bool IsDamage() const { return isDamage_; }

private:
    enum class State {
        Closed,
        Open,
        Recovering,  // the encoder renews its picture bit by bit
        Layer,       // only frames of higher layers lack something
        Closing      // those that are shown before the first whole one still do
    };

    Use Lose(const SP_FRAME_INFO& frame, bool isCopied);
    bool IsOver(const SP_FRAME_INFO& frame, bool isCopied);
    bool IsTooLong(const SP_FRAME_INFO& frame);

    State state_ = State::Closed;
    bool isDamage_ = false;
    bool leftOutBefore_ = false;
    bool lacksKey_ = false;              // that of the group, too
    int layer_ = 0;                      // of the lost frame
    int left_ = 0;                       // reference pictures up to a whole one
    double length_ = 0;                  // ms
    std::optional<SP_FRAME_INFO> last_;  // picture, without its bytes
};

}  // namespace qzplay
