#include "streampackage/Src/tool/MuxClock.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kMillisecond = 1000, kSecond = 1'000'000;
constexpr std::int64_t kCoarse = kSecond / 100;  // more than time stamps are rounded by
constexpr std::int64_t kMostAhead = 16;          // pictures; codecs allow no more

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
    if (order_.Count() == 0) ahead_ = std::max(format ? format->reordered : 0, frame.heldBack);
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

PictureTimes CMuxClock::NextPicture(const SGFrameInfo& frame) {
    if (isKeySubType(frame.subType)) LearnRate(frame);
    CountMissing(frame);
    std::int64_t place = order_.NumberOf(frame.encodeType, payloadOf(frame));
    const std::int64_t came = order_.Count() - 1;
    const bool isByDisplay = TellsDisplay(frame, place);
    const std::int64_t late = Follow(pictures_, frame, PictureTime(isByDisplay ? place : came));
    hasHole_ = hasHole_ || (!isByDisplay && late > 2 * (PictureTime(came + 1) - PictureTime(came)));
    const std::int64_t skipped = SkippedBefore(place, came);
    if (!isByDisplay) place += skipped;

    const std::int64_t display = PictureTime(place) + pictures_.moved;
    std::int64_t decoding = PictureTime(came - ahead_) + pictures_.moved;
    if (isByDisplay) decoding = std::min(decoding, NextShown(display));
    lastDecoding_ = std::max(decoding, lastDecoding_ + 1);
    return {lastDecoding_, std::max(lastDecoding_, display)};
}

// Headers count the order in a few bits: up to the next key frame, what comes behind a hole can seem to be
// from before it, or from before all. How many pictures later it is shown, where no stamp tells that.
std::int64_t CMuxClock::SkippedBefore(std::int64_t place, std::int64_t came) {
    const std::int64_t early = came - place - ahead_;
    const bool isBeforeAll = place < 0 && latest_ > 0;
    if (hasHole_ || skipped_ > 0 || isBeforeAll) return skipped_ = early > 0 ? std::max(skipped_, early) : 0;
    // Where the headers told too few, the first pictures are decoded in a hurry: nothing is shown later for
    // it than its sound is heard.
    if (early > 0) ahead_ = std::min(ahead_ + early, kMostAhead);
    return 0;
}

// Of a film's pictures that wait to be shown. Each is decoded when one of those before it is.
std::int64_t CMuxClock::NextShown(std::int64_t display) {
    waiting_.push(display);
    const std::int64_t next = waiting_.top();
    if (static_cast<std::int64_t>(waiting_.size()) > ahead_) waiting_.pop();
    return next;
}

// Some films tell only when pictures come: one that is shown before others then has a later stamp than they.
// A single stamp can be wrong, and with it seem so of all that are shown before its picture.
bool CMuxClock::TellsDisplay(const SGFrameInfo& picture, std::int64_t place) {
    if (place >= latest_)
        std::tie(latest_, latestStamp_) = std::pair(place, picture.timeStamp);
    else if (picture.timeStamp != latestStamp_)
        stampedAsCome_ =
            std::clamp(stampedAsCome_ + (picture.timeStamp > latestStamp_ ? 1 : -1), -kMostAhead, kMostAhead);
    return picture.IsStampedAsShown() && stampedAsCome_ <= 0;
}

// Without stamps that go on, numbers tell it.
void CMuxClock::CountMissing(const SGFrameInfo& frame) {
    constexpr std::int64_t kMostMissing = 1000;
    const std::int64_t last = std::exchange(number_, frame.number), passed = frame.number - last;
    if (frame.HasTimeStamp() && pictures_.stamp != frame.timeStamp) return;
    if (last != 0 && passed > 1 && passed <= kMostMissing)
        pictures_.moved += PictureTime(rateFrom_ + passed - 1) - rateStart_;
}

std::int64_t CMuxClock::NextSound(const SGFrameInfo& frame, double duration) {
    const std::int64_t counted = std::llround(heard_ * 1000);
    heard_ += duration;
    Follow(sound_, frame, counted);
    return counted + sound_.moved;
}

// How much later the frame comes than it was counted.
std::int64_t CMuxClock::Follow(Track& track, const SGFrameInfo& frame, std::int64_t counted) {
    if (!frame.HasTimeStamp()) return 0;
    std::int64_t step =
        stamp_ ? static_cast<std::int32_t>(frame.timeStamp - *stamp_) * kMillisecond : counted;
    const bool stands = std::exchange(track.stamp, frame.timeStamp) == frame.timeStamp;
    stamp_ = frame.timeStamp;
    if (!frame.IsStampedAsShown()) {
        constexpr std::int64_t kTurn = 65'536 * kMillisecond;  // of callers who count in 16 bits
        if (std::abs(std::abs(step) - kTurn) < kSecond) step -= step < 0 ? -kTurn : kTurn;
        // The clock was set back. This one goes on.
        if (step < -kSecond) step = counted + track.moved - stamped_;
    }
    stamped_ += step;
    const std::int64_t late = stamped_ - counted - track.moved;
    if (stands || std::abs(late) <= kCoarse) return 0;
    track.moved += late;
    return late;
}

}  // namespace Quzon::StreamPackage
