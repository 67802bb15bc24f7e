#include "streampackage/Src/tool/StreamClock.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "infra/Records/FrameTime.h"
#include "streampackage/Src/tool/AudioTool.h"

namespace Quzon::StreamPackage {

namespace {

constexpr std::int64_t kSecond = 1'000'000;
constexpr std::int64_t kSoundLimit = kSecond / 10;     // pieces of sound come in bursts
constexpr std::int64_t kReorderedLimit = kSecond / 2;  // or so many pictures
constexpr std::int64_t kReorderedPictures = 8;
constexpr int kMostMissing = 1000;

// In µs.
std::int64_t StampStep(const SGFrameInfo& frame, std::uint32_t from) {
    const int step = frame.isSteady ? static_cast<std::int32_t>(frame.timeStamp - from)
                                    : StampDifference(frame.timeStamp, from);
    return step * std::int64_t{1000};
}

}  // namespace

void CStreamClock::Follow(Track& track, const SGFrameInfo& frame, std::int64_t counted, std::int64_t limit) {
    const bool hasBegun = std::exchange(track.hasBegun, true);
    if (!frame.HasTimeStamp()) return;
    // What came before the first time stamp had time 0, or none.
    stamped_ = stamp_ ? stamped_ + StampStep(frame, *stamp_) : counted;
    stamp_ = frame.timeStamp;
    const std::int64_t longestBack = std::max(limit, kReorderedLimit);
    const bool isSetBack = track.stamp && StampStep(frame, *track.stamp) < -longestBack;
    const bool stands = std::exchange(track.stamp, frame.timeStamp) == frame.timeStamp;
    std::int64_t late = stamped_ - counted - track.moved;
    // The recorder's clock was set, or a pause was too long for 16 bits. The stream's own goes on.
    if (isSetBack && late < -longestBack) {
        stamped_ -= late;
        late = 0;
    }
    if (stands) return;
    track.latest = std::max(track.latest, stamped_);
    if (!hasBegun || std::abs(late) > limit)
        track.moved += late;
    else if (&track == &sound_ ||
             longestHoleIn(frame.streamType) == 0)  // others were counted by their stamps
        track.moved += track.drift.Next(track.latest, late);
}

std::int64_t CStreamClock::TicksOf(std::int64_t microseconds) const {
    return std::max<std::int64_t>(start_.value_or(0) + (microseconds - offset_) * 9 / 100, 0);
}

CStreamClock::Times CStreamClock::NextPicture(const SGFrameInfo& frame) {
    // What comes from a container has time stamps that tell when pictures are shown, also B pictures.
    const bool isFromContainer = longestHoleIn(frame.streamType) > 0;
    const PictureTimes counted = isFromContainer ? clock_.NextPicture(frame) : clock_.CountPicture(frame);
    const auto [rate, per] = clock_.Rate();
    const auto interval = static_cast<std::int64_t>(kSecond * per / rate);
    isReordered_ = isReordered_ || counted.display != counted.decoding;

    // Without stamps that go on, numbers tell what is missing.
    const int last = std::exchange(number_, frame.number);
    const std::int64_t passed = std::int64_t{frame.number} - last;
    const bool isStamped = frame.HasTimeStamp() && pictures_.stamp != frame.timeStamp;
    if (!isStamped && last != 0 && passed > 1 && passed <= kMostMissing)
        pictures_.moved += (passed - 1) * interval;

    const std::int64_t limit =
        isReordered_ ? std::max(kReorderedLimit, kReorderedPictures * interval) : interval / 4;
    // Most recorders stamp B pictures as they come, others as they are shown.
    if (!std::exchange(hasAhead_, true)) ahead_ = counted.display - counted.decoding;
    const std::int64_t back = pictures_.stamp ? StampStep(frame, *pictures_.stamp) : 0;
    areShown_ = areShown_ || isFromContainer || (isReordered_ && back < 0 && back > -limit);
    Follow(pictures_, frame, areShown_ ? counted.display : counted.decoding + ahead_, limit);
    const std::int64_t display = counted.display + pictures_.moved;
    const std::int64_t decoding = display - counted.display + counted.decoding;
    if (!std::exchange(hasOffset_, true)) offset_ = decoding;
    Times times;
    times.decoding = lastDecoding_ = std::max(TicksOf(decoding), lastDecoding_ + 1);
    times.display = std::max(TicksOf(display), times.decoding);
    return times;
}

std::int64_t CStreamClock::NextSound(const SGFrameInfo& frame) {
    const std::int64_t counted = std::llround(heard_ * 1000);
    const double duration = GetAudioFrameDuration(frame);
    heard_ += duration;
    Follow(sound_, frame, counted, duration > 0 ? kSoundLimit : 0);
    const std::int64_t time = counted + sound_.moved;
    if (!std::exchange(hasOffset_, true)) offset_ = time;
    return TicksOf(time);
}

}  // namespace Quzon::StreamPackage
