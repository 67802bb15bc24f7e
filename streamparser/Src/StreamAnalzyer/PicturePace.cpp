#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "streamparser/Src/Tools/ParseTools.h"
#include "streamparser/Src/Tools/UsualPace.h"

namespace Quzon::StreamParser {

std::int64_t PassedSince(std::int64_t time, std::int64_t since) {
    constexpr std::int64_t kTurn = std::int64_t{1} << 33;
    const std::int64_t passed = (time - since) & (kTurn - 1);
    return passed < kTurn / 2 ? passed : passed - kTurn;
}

void CPicturePace::Reset() {
    estimator_ = {};
    measured_ = 0;
    times_.clear();
}

// The headers are exact. But some encoders write any rate there, or none.
void CPicturePace::Fill(SP_FRAME_INFO& picture, bool hasTime) {
    constexpr double kAsTold = 1.5;   // the first second is measured up to a picture too fast
    constexpr double kMissing = 0.8;  // a part of the usual pictures
    picture.number = ++pictures_;     // where one has no time of its own the estimator begins anew
    if (hasTime) measured_ = estimator_.InputFrame(picture);
    const auto usual = [this] { return usual_.second > 0 ? double(usual_.first) / usual_.second : 0; };
    const auto keepsUsual = [&] {
        return usual() > 0 &&
               (measured_ < 1 || (measured_ > kMissing * usual() && measured_ < usual() + kAsTold));
    };
    if (hasTime)
        Learn(picture.timeStamp, keepsUsual());
    else
        times_.clear();
    picture.isRateNew = usual() == 0 && !times_.empty();
    const bool isUsual = keepsUsual();
    const double rate = isUsual ? usual() : measured_;
    const double told = told_.FrameRate() > 0 ? static_cast<double>(told_.rate) / told_.per : 0;
    if (told > 0 && (rate < 1 || std::abs(rate - told) < kAsTold)) {
        picture.frameRate = told_.FrameRate();
        std::tie(picture.rateNumerator, picture.rateDenominator) = FitFraction(told_.rate, told_.per);
        return;
    }
    picture.frameRate = rate < 1 ? 25 : static_cast<int>(std::lround(rate));
    const auto exact = static_cast<std::uint32_t>(std::lround(rate * 100));
    if (exact >= 100)
        std::tie(picture.rateNumerator, picture.rateDenominator) = isUsual ? usual_ : FitFraction(exact, 100);
}

// A single second tells too little: its rate would change all the time.
void CPicturePace::Learn(std::int64_t time, bool isUsual) {
    constexpr std::int64_t kLongEnough = 3000;
    if (!times_.empty() && std::abs(time - times_.front()) > 2 * kLongEnough) times_.clear();
    times_.push_back(time);
    if (time - times_.front() < kLongEnough) return;
    const PictureRate rate = UsualRate(std::exchange(times_, {}));
    if (!isUsual && rate.second > 0) usual_ = rate;
}

}  // namespace Quzon::StreamParser
