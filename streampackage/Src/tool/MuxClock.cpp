#include "streampackage/Src/tool/MuxClock.h"

#include <algorithm>
#include <cmath>

#include "infra/Records/FrameTime.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kMillisecond = 1000, kSecond = 1'000'000;
constexpr std::int64_t kOutOfStep = kSecond / 10;
constexpr std::int64_t kCoarse = kSecond / 100;  // more than steady time stamps round
// So long one track must lag behind: pieces of sound come in bursts, stamps of B pictures go up and down.
constexpr std::int64_t kForGood = kSecond;
constexpr std::int64_t kMostAhead = 16;  // pictures; codecs allow no more

}  // namespace

std::pair<std::uint64_t, std::uint64_t> RateOf(const SGFrameInfo& key,
                                               const std::optional<StreamParser::VideoFormat>& format) {
    if (key.rateNumerator != 0 && key.rateDenominator != 0) return {key.rateNumerator, key.rateDenominator};
    const int told = format ? format->FrameRate() : 0;
    // The recorder rounds, the stream doesn't.
    if (told > 0 && (key.frameRate <= 0 || key.frameRate == told)) return {format->rate, format->per};
    return {static_cast<std::uint64_t>(std::max(key.frameRate, 0)), 1};
}

void CMuxClock::LearnRate(const SGFrameInfo& frame) {
    const auto format = StreamParser::FindVideoFormat(frame.encodeType, payloadOf(frame));
    if (format && order_.Count() == 0) ahead_ = std::max(format->reordered, 0);
    const auto [rate, per] = RateOf(frame, format);
    if (rate == 0 || rate * per_ == rate_ * per) return;
    rateStart_ = PictureTime(order_.Count());
    rateFrom_ = order_.Count();
    rate_ = rate;
    per_ = per;
}

std::int64_t CMuxClock::PictureTime(std::int64_t number) const {
    const double exact = static_cast<double>(number - rateFrom_) * static_cast<double>(per_) * kSecond /
                         static_cast<double>(rate_);
    return rateStart_ + std::llround(exact);
}

PictureTimes CMuxClock::CountPicture(const SGFrameInfo& frame) {
    if (isKeySubType(frame.subType)) LearnRate(frame);
    const std::int64_t place = order_.NumberOf(frame.encodeType, payloadOf(frame));
    // Where the headers told too few, the first pictures are decoded in a hurry: nothing is shown later for
    // it than its sound is heard.
    ahead_ = std::max(ahead_, std::min(order_.Count() - 1 - place, kMostAhead));
    return {PictureTime(order_.Count() - 1 - ahead_), PictureTime(place)};
}

PictureTimes CMuxClock::NextPicture(const SGFrameInfo& frame) {
    const PictureTimes counted = CountPicture(frame);
    const auto interval = static_cast<std::int64_t>(kSecond * per_ / rate_);
    const auto [times, stamped] = pace_.Follow(frame, counted, interval, ahead_);
    const std::int64_t moved = KeepInStep(pictures_, sound_, frame, stamped);
    return {times.decoding + moved, times.display + moved};
}

std::int64_t CMuxClock::NextSound(const SGFrameInfo& frame, double duration) {
    const std::int64_t counted = std::llround(heard_ * 1000);
    heard_ += duration;
    return counted + KeepInStep(sound_, pictures_, frame, counted);
}

// How much is added to what was counted.
std::int64_t CMuxClock::KeepInStep(Track& track, const Track& other, const SGFrameInfo& frame,
                                   std::int64_t counted) {
    if (!frame.HasTimeStamp()) return track.moved;
    // What came before the first time stamp had time 0, or none.
    const auto step = [&] {
        return frame.isSteady ? static_cast<std::int32_t>(frame.timeStamp - *stamp_)
                              : StampDifference(frame.timeStamp, *stamp_);
    };
    stamped_ = stamp_ ? stamped_ + step() : counted / kMillisecond;
    stamp_ = frame.timeStamp;
    const std::int64_t now = stamped_ * kMillisecond;
    track.offset = now - counted;
    if (!track.hasBegun) {
        track.hasBegun = true;
        // What begins later than the other track is heard or seen later.
        if (other.hasBegun)
            track.moved = std::max<std::int64_t>(track.offset - other.offset + other.moved, 0);
    }
    track.last = now;
    std::int64_t lag = (track.offset - track.moved) - (other.offset - other.moved);
    // Sound that is ahead is noticed long before pictures that are.
    if (&track == &sound_ && other.hasBegun) {
        const std::int64_t missing = frame.isSteady ? (lag > kCoarse ? lag : 0) : soundLag_.Next(now, lag);
        track.moved += missing;
        lag -= missing;
    }
    if (!other.hasBegun || lag <= kOutOfStep) {
        track.lagsSince = -1;
        return track.moved;
    }
    if (track.lagsSince < 0) {
        track.lagsSince = now;
        track.lag = lag;
    }
    track.lag = std::min(track.lag, lag);
    // Bursts are shorter than that. Frames that stand side by side tell at once.
    const bool isHole = lag >= kForGood && std::abs(now - other.last) < kForGood;
    if (isHole || now - track.lagsSince >= kForGood) {
        track.moved += track.lag;
        track.lagsSince = -1;
    }
    return track.moved;
}

}  // namespace Quzon::StreamPackage
