#include "qzplay/Src/MediaTool/AVIRecorder.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qzplay {

namespace {

constexpr double kSecond = 1000;

double IntervalOf(const std::pair<std::uint64_t, std::uint64_t>& rate) {
    return std::clamp(kSecond * static_cast<double>(rate.second) / static_cast<double>(rate.first), 1.0,
                      60 * kSecond);
}

}  // namespace

IDataRecorder::Result CAVIRecorder::WritePicture(const SGFrameInfo& frame) {
    SGFrameInfo picture = frame;
    const double due = static_cast<double>(clock_.NextPicture(frame).decoding) / kSecond;
    if (pictures_ == 0) {
        told_ = rate_ = clock_.Rate();
        begin_ = due;
        learnsRate_ = !frame.IsStampedAsShown();
    }
    learnsRate_ = learnsRate_ && MissingBefore(due) <= 1;
    if (learnsRate_ && LearnRate(due - begin_)) picture.rateOfFile = rate_;
    for (int left = MissingBefore(due); left > 0; --left, ++pictures_) {
        SGFrameInfo empty = frame;
        forgetInput(empty);
        if (Put(empty) == Lost) return Lost;
    }
    ++pictures_;
    ++came_;
    return Put(picture);
}

// Recorders tell a whole rate, and some cameras are a little faster. What they show in the first seconds, or
// up to a hole, holds for the whole file: later on pictures can come faster because the night is over.
bool CAVIRecorder::LearnRate(double passed) {
    constexpr double kFirstSeconds = 10'000, kNoticed = 60;
    constexpr std::uint64_t kParts = 2;  // most cameras keep a whole or a half one
    learnsRate_ = passed <= kFirstSeconds;
    // Where pictures are far apart, jitter is larger than that, but less than one of them.
    const double interval = IntervalOf(told_);
    const bool isFaster = passed > 0 && came_ * interval - passed > std::max(kNoticed, interval);
    const double kept = std::min(kSecond * came_ / passed, kSecond);
    const Rate rate = isFaster ? Rate(std::llround(std::ceil(kParts * kept - 0.1)), kParts) : told_;
    return std::exchange(rate_, rate) != rate;
}

int CAVIRecorder::MissingBefore(double due) {
    constexpr double kLongest = 60'000;  // before a picture: stamps can be damaged
    const double interval = IntervalOf(rate_), place = pictures_ * interval;
    const double late = due - begin_ - place;
    // A little more than half of one: that can come from a clock that isn't true. Without sound nobody
    // notices more.
    const double least = hasSound_ ? 0.15 : 0.45;
    const auto missing =
        static_cast<int>(std::lround(std::max(std::min(late, kLongest) / interval - least, 0.0)));
    // Players show pictures as much later than they stand there as they are decoded earlier.
    behind_ = place + missing * interval - due;
    return missing;
}

IDataRecorder::Result CAVIRecorder::WriteSamples(const SGFrameInfo& samples) {
    hasSound_ = true;
    SGFrameInfo piece = samples;
    const auto all = sound_.Add(samples, DueOf(samples), behind_);
    const auto most = static_cast<std::size_t>(samples.sampleRate * blockOf(samples));  // a second
    for (auto rest = all; !rest.empty(); rest = rest.subspan(static_cast<std::size_t>(piece.payloadLength))) {
        piece.payload = rest.data();
        piece.payloadLength = static_cast<int>(std::min(rest.size(), most));
        if (Put(piece) == Lost) return Lost;
    }
    return Written;
}

}  // namespace qzplay
