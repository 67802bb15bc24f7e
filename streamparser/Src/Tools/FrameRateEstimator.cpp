#include "streamparser/Src/Tools/FrameRateEstimator.h"

namespace Quzon::StreamParser {

float CFrameRateEstimator::InputFrame(const SP_FRAME_INFO& frame) {
    const std::int64_t stamp = frame.timeStamp;
    if (lastNumber_ >= 0) {
        // A B picture is shown before the one that it follows in the stream.
        const bool isEarlier = frame.subType == VideoSubType::Bidirectional;
        const bool follows = frame.number == lastNumber_ + 1;
        if (!follows || (stamp < lastStamp_ && !isEarlier)) Restart(stamp);
        if (!isEarlier && stamps_.size() >= 3) Measure();
    }
    stamps_.insert(stamp);
    lastNumber_ = frame.number;
    lastStamp_ = stamp;
    return rate_;
}

void CFrameRateEstimator::Restart(std::int64_t stamp) {
    stamps_.clear();
    reference_ = stamp;
    frames_ = 0;
    elapsed_ = 0;
}

void CFrameRateEstimator::Measure() {
    constexpr int kJump = 10;  // so many steps at once are a gap
    for (const std::int64_t stamp : stamps_) {
        if (reference_ < 0) reference_ = stamp;
        ++frames_;
        const std::int64_t step = stamp - reference_;
        const bool jump = step_ != 0 && step > kJump * step_;
        reference_ = stamp;
        step_ = step;
        if (jump) continue;
        elapsed_ += step;
        if (elapsed_ < 1000) continue;
        const float rate = static_cast<float>(frames_) * 1000 / static_cast<float>(elapsed_);
        const int whole = static_cast<int>(rate);
        frames_ = 0;
        elapsed_ = 0;
        if (whole == 0) {
            rate_ = rate + 1;
            continue;
        }
        rate_ = whole_ == 0 ? rate : rate + rate * fraction_ / static_cast<float>(whole_);
        whole_ = whole;
        fraction_ = rate - static_cast<float>(whole);
    }
    stamps_.clear();
}

}  // namespace Quzon::StreamParser
