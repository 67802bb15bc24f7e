#include "qzplay/Src/FileSource/ReadingOrder.h"

#include <algorithm>

namespace qzplay {

void CReadingOrder::Add(int type, int subType) {
    Kind kind = Kind::Other;
    if (type == FrameType::Video) {
        kind = isKeySubType(subType)                         ? Kind::Key
               : subType == VideoSubType::ReferencePredicted ? Kind::PredictedFromKey
               : subType == VideoSubType::Bidirectional      ? Kind::Bidirectional
                                                             : Kind::Predicted;
    }
    kinds_.push_back(kind);
    if (kind != Kind::Key) return;
    try {
        keys_.push_back(End() - 1);
    } catch (...) {
        kinds_.pop_back();
        throw;
    }
}

void CReadingOrder::Clear() {
    const int direction = direction_;
    *this = {};
    direction_ = direction;
    if (direction == PlayDirection::Backward) end_ = 0;
}

std::size_t CReadingOrder::GroupOf(Place place) const {
    const auto later = std::ranges::upper_bound(keys_, place);
    return later == keys_.begin() ? kNone : static_cast<std::size_t>(later - keys_.begin()) - 1;
}

CReadingOrder::Place CReadingOrder::KeyOf(Place place) const {
    const std::size_t group = GroupOf(place);
    return group == kNone ? kNone : keys_[group];
}

bool CReadingOrder::HasNext() const {
    if (next_ < std::min(end_, End())) return true;
    return direction_ == PlayDirection::Backward && !keys_.empty() && from_ > keys_.front();
}

std::optional<CReadingOrder::Place> CReadingOrder::Next(int& mode) {
    if (!HasNext()) return std::nullopt;
    const bool isBackward = direction_ == PlayDirection::Backward;
    if (isBackward && next_ >= end_) {
        // Others may need less memory by now.
        if (mostPictures_ < kinds_.size()) mostPictures_ += mostPictures_ / 64 + 1;
        ReadBefore(from_, KeyOf(from_ - 1));
    }
    const Place place = next_;
    mode = ModeOf(place);
    Place jump = std::exchange(jumpTo_, kNone);
    if (mode == FrameMode::Target) {
        target_ = kNone;
        jump = std::exchange(behind_, kNone);
    }
    next_ = jump == kNone ? place + 1 : jump;
    hasReadGroup_ = isBackward && next_ >= end_;
    return place;
}

int CReadingOrder::ModeOf(Place place) const {
    if (place == target_) return FrameMode::Target;
    const bool isShown =
        direction_ == PlayDirection::Backward ? place >= from_ && place != shown_ : target_ == kNone;
    return isShown ? FrameMode::Play : FrameMode::Decode;
}

bool CReadingOrder::Seek(int direction, Place place) {
    Place key = KeyOf(place);
    if (key == kNone) return false;
    if (key > keys_.front() && IsLeading(place)) key = KeyOf(key - 1);
    direction_ = direction;
    target_ = place;
    behind_ = kNone;
    hasReadGroup_ = false;
    if (direction == PlayDirection::Backward) {
        shown_ = mostPictures_ = kNone;
        end_ = std::max(place + 1, EndOfShownBefore(place));
        ReadGroup(key);
        return true;
    }
    next_ = key;
    jumpTo_ = kNone;
    KeepRangeAt(place);
    // These are predicted from the key frame alone, so that nothing in between is needed.
    for (; place > key && jumpTo_ == kNone; --place)
        if (KindOf(place) == Kind::PredictedFromKey) jumpTo_ = place;
    return true;
}

void CReadingOrder::ReadFrom(Place place) {
    rangeEnd_ = kNone;
    GoOnFrom(place);
}

void CReadingOrder::GoOnFrom(Place place) {
    direction_ = PlayDirection::Forward;
    next_ = place;
    end_ = target_ = jumpTo_ = behind_ = kNone;
    hasReadGroup_ = false;
}

// Whether it follows its key frame, but is shown before it: then it needs the group before, too.
bool CReadingOrder::IsLeading(Place place) const {
    const Place key = KeyOf(place);
    if (place == key) return false;
    while (place > key && (IsBidirectional(place) || !IsPicture(place))) --place;
    return place == key;
}

bool CReadingOrder::IsInGroup(Place place) const {
    if (direction_ != PlayDirection::Forward || keys_.empty() || next_ <= keys_.front()) return false;
    return GroupOf(place) == GroupOf(next_ - 1) && place < end_ && !IsLeading(place);
}

void CReadingOrder::GoOnTo(Place place) {
    jumpTo_ = behind_ = kNone;
    KeepRangeAt(place);
    target_ = place >= next_ ? place : kNone;
}

void CReadingOrder::KeepRangeAt(Place place) {
    if (place >= rangeEnd_) rangeEnd_ = kNone;
    end_ = rangeEnd_;
}

void CReadingOrder::EndRange() {
    rangeEnd_ = kNone;
    if (direction_ == PlayDirection::Forward) end_ = kNone;
}

// Others that stand before a bidirectional one are shown after it, which only the decoder tells.
CReadingOrder::Place CReadingOrder::EndOfShownBefore(Place place) const {
    constexpr int kMostReordered = 16;
    Place end = place < End() && IsBidirectional(place) ? place + 1 : place;
    int pictures = 0;
    for (Place next = place + 1; next < End() && pictures < kMostReordered; ++next) {
        if (!IsPicture(next)) continue;
        if (!IsBidirectional(next)) break;
        end = next + 1;
        ++pictures;
    }
    return end;
}

void CReadingOrder::ReadBefore(Place place, Place key) {
    target_ = kNone;
    shown_ = place;
    end_ = EndOfShownBefore(place);
    ReadGroup(key);
}

// Up to end_.
void CReadingOrder::ReadGroup(Place key) {
    key_ = next_ = from_ = key;
    jumpTo_ = kNone;
    Place first = kNone;  // of the pictures for which there is room
    std::size_t pictures = 0;
    for (Place place = std::min(end_, shown_); --place > key && jumpTo_ == kNone;) {
        pictures += IsPicture(place);
        if (!IsPicture(place) || IsBidirectional(place)) continue;
        if (pictures > mostPictures_ && first != kNone && from_ == key) from_ = first;
        first = place;
        // It is predicted from the key frame alone.
        if (KindOf(place) == Kind::PredictedFromKey) jumpTo_ = place;
    }
    if (jumpTo_ != kNone) from_ = std::max(from_, jumpTo_);
}

void CReadingOrder::ReadAgainBefore(Place place) {
    if (place == shown_ || place <= key_) return;
    std::size_t pictures = 0;
    for (Place next = place; next < std::min(end_, shown_); ++next) pictures += IsPicture(next);
    // With all of the memory in use, the next part would be ready only after this one was shown.
    mostPictures_ = pictures * 7 / 8;
    ReadBefore(place, key_);
}

std::size_t CReadingOrder::ForgetGroup() {
    const auto later = std::ranges::upper_bound(keys_, begin_);
    const Place end = later == keys_.end() ? next_ : std::min(*later, next_);
    const auto count = static_cast<std::ptrdiff_t>(end - begin_);
    kinds_.erase(kinds_.begin(), kinds_.begin() + count);
    keys_.erase(keys_.begin(), std::ranges::lower_bound(keys_, end));
    begin_ = end;
    return static_cast<std::size_t>(count);
}

}  // namespace qzplay
