/*
 * Tells for each frame behind a gap whether it can be shown, only helps the decoder or is of no
 * use. A lost reference frame opens the gap fully, while the loss of one that isn't a reference
 * touches only higher layers. A new group, a completed recovery or a minute of pictures ends it;
 * after a full gap, bidirectional frames are still left out until another kind comes.
 */
#include "qzplay/Src/PlayGraph/FrameGap.h"

#include <algorithm>

#include "infra/Records/FrameTime.h"
#include "streamparser/Src/ESParse/PictureNeeds.h"

namespace qzplay {

using Quzon::StreamParser::FindPictureUse;
using Quzon::StreamParser::FindRecoveryPoint;

namespace {

// Their decoders go on with what there is, and pictures may be renewed bit by bit: then they need all that
// came since the damage.
bool canBeRenewed(const SP_FRAME_INFO& frame) {
    return isH264(frame.encodeType) || frame.encodeType == VideoCodec::H265;
}

}  // namespace

void CFrameGap::Open() {
    state_ = State::Open;
    length_ = 0;
    last_.reset();
}

void CFrameGap::LoseFrames() {
    Open();
    // The key frame may be among them, so the mere beginning of a group won't end this gap.
    isDamage_ = lacksKey_ = true;
}

CFrameGap::Use CFrameGap::UseOf(const SP_FRAME_INFO& frame, bool isCopied) {
    leftOutBefore_ = false;
    if (frame.hasHole) return Lose(frame, isCopied);
    if (state_ == State::Closed) return Use::Show;
    const bool isFirst = state_ != State::Closing;
    if (isFirst && IsOver(frame, isCopied)) {
        if (state_ == State::Layer) {
            Close();
        } else {
            state_ = State::Closing;
            leftOutBefore_ = !isDamage_;
        }
        return Use::Show;
    }
    if (!isFirst && frame.subType != VideoSubType::Bidirectional) {
        Close();
        return Use::Show;
    }
    const bool helps = state_ == State::Recovering || (isDamage_ && state_ == State::Open);
    return helps && !isCopied && canBeRenewed(frame) ? Use::Decode : Use::LeaveOut;
}

CFrameGap::Use CFrameGap::Lose(const SP_FRAME_INFO& frame, bool isCopied) {
    const auto use = FindPictureUse(frame.encodeType, payloadOf(frame));
    if (!use.isReference) {
        if (state_ == State::Closed) {
            state_ = State::Layer;
            layer_ = use.layer;
        }
        return Use::LeaveOut;
    }
    // Begins anew even in the middle of recovering, and the minute of IsTooLong with it.
    Open();
    isDamage_ = true;
    lacksKey_ = lacksKey_ || isKeyFrame(frame);
    return !isCopied && canBeRenewed(frame) && frame.payload ? Use::Decode : Use::LeaveOut;
}

bool CFrameGap::IsOver(const SP_FRAME_INFO& frame, bool isCopied) {
    lacksKey_ = lacksKey_ && !isKeyFrame(frame);
    if ((beginsGroup(frame.subType) && !lacksKey_) || IsTooLong(frame)) return true;
    const auto use = FindPictureUse(frame.encodeType, payloadOf(frame));
    if (state_ == State::Layer) return use.layer <= layer_;
    if (isCopied) return false;
    // A recovery point of 3 is reached with the third reference picture after it: 3, 2, 1, 0.
    if (state_ == State::Recovering && use.isReference && --left_ <= 0) return true;
    if (const auto pictures = FindRecoveryPoint(frame.encodeType, payloadOf(frame))) {
        // A later recovery point can shorten the count but not extend it.
        left_ = state_ == State::Recovering ? std::min(left_, *pictures) : *pictures;
        state_ = State::Recovering;
        return left_ == 0;
    }
    return false;
}

// Encoders that tell nothing of it renew their pictures, too, and nobody shall miss the rest of a record.
bool CFrameGap::IsTooLong(const SP_FRAME_INFO& frame) {
    constexpr double kMinute = 60'000;
    if (last_) length_ += std::max(shownAfter(*last_, frame), 0.0);
    last_ = frame;
    forgetInput(*last_);
    return length_ >= kMinute;
}

}  // namespace qzplay
