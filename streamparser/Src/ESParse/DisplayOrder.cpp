#include "streamparser/Src/ESParse/DisplayOrder.h"

#include <algorithm>
#include <cmath>

namespace Quzon::StreamParser {

namespace {

// More pictures are never missing in one place; it is another count.
constexpr std::int64_t kMostMissing = 1000;
// Pictures that may stand before the first one of a stream in its own count.
constexpr std::int64_t kMostLeading = 16;

}  // namespace

std::int64_t CDisplayOrder::NumberOf(int encodeType, Bytes picture) {
    const std::int64_t number = Find(encodeType, picture);
    latest_ = std::max(latest_, number);
    ++count_;
    return number;
}

std::int64_t CDisplayOrder::Find(int encodeType, Bytes picture) {
    if (encodeType != encodeType_) {
        encodeType_ = encodeType;
        parser_ = CreateESParser(encodeType_);
        sequence_.reset();
    }
    const auto place = parser_ ? parser_->GetDisplayPlace(picture) : std::nullopt;
    if (!place) return count_;
    if (place->step == 2 && place->count % 2 != 0) countsFrames_ = true;
    const std::int64_t step = countsFrames_ ? 1 : place->step;
    const auto numberOf = [&](std::int64_t count) {
        return std::llround(static_cast<double>(count) / static_cast<double>(step));
    };
    std::int64_t number = sequenceStart_ + numberOf(place->count - firstCount_);
    if (sequence_ != place->sequence || number > latest_ + kMostMissing || number < latest_ - kMostMissing) {
        // A recording may begin in the middle of a sequence.
        const std::int64_t leading = numberOf(place->count);
        firstCount_ = leading >= 0 && leading <= kMostLeading ? 0 : place->count;
        sequence_ = place->sequence;
        sequenceStart_ = count_ = std::max(count_, latest_ + 1);
        number = sequenceStart_ + numberOf(place->count - firstCount_);
    } else if (number > latest_) {
        // All that is shown before the one that came last has come, or will never come.
        count_ = std::max(count_, latest_ + 1);
    }
    return number;
}

}  // namespace Quzon::StreamParser
