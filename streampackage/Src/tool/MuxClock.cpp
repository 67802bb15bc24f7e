#include "streampackage/Src/tool/MuxClock.h"

#include <algorithm>
#include <cmath>

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr std::int64_t kOutOfStep = kSecond / 10;
// So long one track must lag behind: pieces of sound come in bursts, stamps of B pictures go up and down.
constexpr std::int64_t kForGood = kSecond;
// More pictures are never missing in one place; it is another count.
constexpr std::int64_t kMostMissing = 1000;
// Pictures that may stand before the first one of a stream in its own count.
constexpr std::int64_t kMostLeading = 16;

}  // namespace

void CMuxClock::LearnRate(const SGFrameInfo& frame) {
    const auto format = StreamParser::FindVideoFormat(frame.encodeType, payloadOf(frame));
    if (format && decoded_ == 0) ahead_ = std::max(format->reordered, 0);
    std::uint64_t rate = static_cast<std::uint64_t>(std::max(frame.frameRate, 0)), per = 1;
    const auto told = static_cast<std::uint64_t>(format ? format->FrameRate() : 0);
    if (frame.rateNumerator != 0 && frame.rateDenominator != 0) {
        rate = frame.rateNumerator;
        per = frame.rateDenominator;
    } else if (told > 0 && (rate == 0 || rate == told)) {  // the recorder rounds, the stream doesn't
        rate = format->rate;
        per = format->per;
    }
    if (rate == 0 || rate * per_ == rate_ * per) return;
    rateStart_ = PictureTime(decoded_);
    rateFrom_ = decoded_;
    rate_ = rate;
    per_ = per;
}

std::int64_t CMuxClock::PictureTime(std::int64_t number) const {
    const double exact = static_cast<double>(number - rateFrom_) * static_cast<double>(per_) * kSecond /
                         static_cast<double>(rate_);
    return rateStart_ + std::llround(exact);
}

std::int64_t CMuxClock::PlaceOf(const SGFrameInfo& frame) {
    if (frame.encodeType != encodeType_) {
        encodeType_ = frame.encodeType;
        parser_ = StreamParser::CreateESParser(encodeType_);
        sequence_.reset();
    }
    const auto place = parser_ ? parser_->GetDisplayPlace(payloadOf(frame)) : std::nullopt;
    if (!place) return decoded_;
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
        sequenceStart_ = decoded_ = std::max(decoded_, latest_ + 1);
        number = sequenceStart_ + numberOf(place->count - firstCount_);
    } else if (number > latest_) {
        // All that is shown before the one that came last has come, or will never come.
        decoded_ = std::max(decoded_, latest_ + 1);
    }
    return number;
}

PictureTimes CMuxClock::NextPicture(const SGFrameInfo& frame) {
    if (isKeySubType(frame.subType)) LearnRate(frame);
    const std::int64_t place = PlaceOf(frame);
    latest_ = std::max(latest_, place);
    const std::int64_t decoding = decoded_++ - ahead_;
    late_ = std::max(late_, decoding - place);
    const std::int64_t moved = KeepInStep(pictures_, sound_, frame, PictureTime(place + late_));
    return {PictureTime(decoding) + moved, PictureTime(place + late_) + moved};
}

std::int64_t CMuxClock::NextSound(const SGFrameInfo& frame, double duration) {
    const std::int64_t counted = std::llround(heard_ * 1000);
    heard_ += duration;
    return counted + KeepInStep(sound_, pictures_, frame, counted);
}

// How much is added to what was counted.
std::int64_t CMuxClock::KeepInStep(Track& track, const Track& other, const SGFrameInfo& frame,
                                   std::int64_t counted) {
    if (frame.timeStamp == 0) return track.moved;  // it has none
    // Stamps may count 16 bits.
    if (stamp_) stamped_ += static_cast<std::int16_t>(frame.timeStamp - *stamp_);
    stamp_ = frame.timeStamp;
    track.offset = stamped_ * 1000 - counted;
    if (!track.hasBegun) {
        track.hasBegun = true;
        // What begins later than the other track is heard or seen later.
        if (other.hasBegun)
            track.moved = std::max<std::int64_t>(track.offset - other.offset + other.moved, 0);
    }
    const std::int64_t lag = (track.offset - track.moved) - (other.offset - other.moved);
    if (!other.hasBegun || lag <= kOutOfStep) {
        track.lagsSince = -1;
        return track.moved;
    }
    if (track.lagsSince < 0) {
        track.lagsSince = stamped_ * 1000;
        track.lag = lag;
    }
    track.lag = std::min(track.lag, lag);
    if (stamped_ * 1000 - track.lagsSince >= kForGood) {
        track.moved += track.lag;
        track.lagsSince = -1;
    }
    return track.moved;
}

}  // namespace Quzon::StreamPackage
