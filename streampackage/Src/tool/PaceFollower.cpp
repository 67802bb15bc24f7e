#include "streampackage/Src/tool/PaceFollower.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "infra/Records/FrameTime.h"

namespace Quzon::StreamPackage {

namespace {

// So far, or so many pictures, the time stamps of B pictures go up and down.
constexpr std::int64_t kReordered = 500'000, kReorderedPictures = 8;
constexpr int kDecisive = 32;  // pictures, by which B pictures have come

// How long after `last` a picture is shown in the file, in ms. A recorder's pause of more than a minute takes
// no time there.
double PassedInFile(const SP_FRAME_INFO& last, const SP_FRAME_INFO& picture, CBurstTime& bursts) {
    constexpr int kJitter = 200, kLongest = 60'000;
    const int step = StampDifference(picture.timeStamp, last.timeStamp);
    if (step < 0 && step > -kJitter) return step;
    const double passed = bursts.After(last, picture, shownAfter(last, picture));
    const bool isPause = passed > kLongest && longestHoleIn(picture.streamType) == 0;
    return isPause ? 1000 / frameRateOf(picture) : passed;
}

}  // namespace

CPaceFollower::Result CPaceFollower::Follow(const SGFrameInfo& frame, const PictureTimes& counted,
                                            std::int64_t interval, std::int64_t ahead) {
    SP_FRAME_INFO picture = frame;
    forgetInput(picture);
    if (!last_) first_ = lastCounted_ = counted;
    // Not every recorder says so.
    if (counted.display < std::exchange(lastCounted_, counted).display)
        picture.subType = VideoSubType::Bidirectional;
    const auto passedInFile = [&] {
        return frame.isSteady ? static_cast<std::int32_t>(frame.timeStamp - last_->timeStamp)
                              : PassedInFile(*last_, picture, bursts_);
    };
    const double passed = last_ ? passedInFile() * 1000 : 0;
    // Or there are none. Pictures of a burst are shown together.
    const bool stands = last_ && last_->timeStamp == picture.timeStamp && passed > 0;
    last_ = picture;
    isReordered_ = isReordered_ || counted.display != counted.decoding;
    hasDisplayStamps_ = hasDisplayStamps_ || (passed < 0 && picture.subType == VideoSubType::Bidirectional);
    shown_ += passed;

    // Where B pictures are among them, recorders stamp them as they come, most others as they are shown.
    const std::int64_t byOrder = counted.display - first_.display,
                       byFile = counted.decoding - first_.decoding;
    const auto lateOf = [&](std::int64_t time) { return std::llround(shown_) - time - followed_; };
    // The first ones can't tell.
    const bool isUndecided = pictures_++ < kDecisive;
    const bool isByOrder =
        hasDisplayStamps_ || (isUndecided && std::abs(lateOf(byOrder)) <= std::abs(lateOf(byFile)));
    const std::int64_t time = isByOrder ? byOrder : byFile;
    const std::int64_t limit = isReordered_ && !hasDisplayStamps_
                                   ? std::max(kReordered, kReorderedPictures * interval)
                                   : interval / 4;
    if (stands)
        shown_ = static_cast<double>(time + followed_);
    else if (const std::int64_t late = lateOf(time); std::abs(late) > limit)
        followed_ += late;
    else
        followed_ += drift_.Next(std::llround(shown_), late);

    const std::int64_t display = counted.display + followed_;
    const std::int64_t decoding = DecodingOf(counted.decoding + followed_, display, ahead);
    return {{decoding, std::max(decoding, display)}, first_.display + time + followed_};
}

std::int64_t CPaceFollower::DecodingOf(std::int64_t counted, std::int64_t display, std::int64_t ahead) {
    waiting_.push_back(display);
    std::ranges::push_heap(waiting_, std::greater());
    std::int64_t decoding = counted;
    if (std::ssize(waiting_) > ahead) {
        if (hasDisplayStamps_) decoding = std::min(decoding, waiting_.front());
        std::ranges::pop_heap(waiting_, std::greater());
        waiting_.pop_back();
    }
    return lastDecoding_ = std::max(decoding, lastDecoding_ + 1);
}

}  // namespace Quzon::StreamPackage
