#include "qzplay/Src/PlayGraph/PictureChoice.h"

namespace qzplay {

void CPictureChoice::Begin(std::optional<PictureId> from) {
    from_ = from;
    first_ = -1;
    playing_ = false;
    group_ = {};
}

void CPictureChoice::OnDecoding(const Frame& frame) {
    if (frame.mode == FrameMode::Decode) return;
    const bool isBehind = !from_ || frame.id == *from_ ||
                          (frame.direction == PlayDirection::Forward && frame.id.place > from_->place);
    if (first_ < 0 && isBehind) first_ = frame.sequence;
    if (group_.first < 0) group_.first = frame.sequence;
}

bool CPictureChoice::IsShown(const Frame& frame) {
    playing_ = playing_ || HasReached(first_, frame);
    return playing_ && (frame.direction == PlayDirection::Forward || IsInGroup(frame));
}

// A damaged frame's picture may never come, but those behind it do. Only bidirectional ones overtake those
// that went in before them.
bool CPictureChoice::HasReached(std::int64_t first, const Frame& frame) {
    const bool isLate = frame.sequence > first && frame.subType != VideoSubType::Bidirectional;
    return first >= 0 && (frame.sequence == first || isLate);
}

// The decoder may have needed frames that lie before or behind.
bool CPictureChoice::IsInGroup(const Frame& frame) {
    group_.begun = group_.begun || HasReached(group_.first, frame);
    if (group_.begun && frame.mode == FrameMode::Decode) group_.ended = true;
    const bool isInside = group_.begun && !group_.ended;
    if (frame.mode == FrameMode::Target) group_.ended = true;
    return isInside;
}

// Frames that follow a group are of no use when it has ended, or when some of it was skipped.
bool CPictureChoice::HasLeftGroup(int mode, bool isWhole) {
    if (mode == FrameMode::Decode && group_.first >= 0 && !isWhole) group_.ended = true;
    return group_.ended;
}

}  // namespace qzplay
