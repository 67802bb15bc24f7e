#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

std::int64_t PassedSince(std::int64_t time, std::int64_t since) {
    constexpr std::int64_t kTurn = std::int64_t{1} << 33;
    const std::int64_t passed = (time - since) & (kTurn - 1);
    return passed < kTurn / 2 ? passed : passed - kTurn;
}

void CPicturePace::Fill(SP_FRAME_INFO& picture, std::optional<std::int64_t> decoding) {
    FillRate(picture, decoding.has_value());
    Number(picture, decoding);
}

void CPicturePace::Reset() {
    estimator_ = {};
    measured_ = 0;
    due_ = -1;
}

// The headers are exact. But some encoders write any rate there, or none.
void CPicturePace::FillRate(SP_FRAME_INFO& picture, bool hasTime) {
    constexpr double kAsTold = 1.5;  // the first second is measured up to a picture too fast
    picture.number = ++pictures_;    // where one has no time of its own the estimator begins anew
    if (hasTime) measured_ = estimator_.InputFrame(picture);
    const double told = told_.FrameRate() > 0 ? static_cast<double>(told_.rate) / told_.per : 0;
    if (told > 0 && (measured_ < 1 || std::abs(measured_ - told) < kAsTold)) {
        picture.frameRate = told_.FrameRate();
        std::tie(picture.rateNumerator, picture.rateDenominator) = FitFraction(told_.rate, told_.per);
    } else {
        picture.frameRate = measured_ < 1 ? 25 : static_cast<int>(std::lround(measured_));
        const auto exact = static_cast<std::uint32_t>(std::lround(measured_ * 100));
        if (exact >= 100) std::tie(picture.rateNumerator, picture.rateDenominator) = FitFraction(exact, 100);
    }
}

// Pictures that are missing have their numbers: play goes by these.
void CPicturePace::Number(SP_FRAME_INFO& picture, std::optional<std::int64_t> decoding) {
    constexpr double kLongestGap = 10 * 90'000;  // beyond that another recording begins
    const double interval = 90'000 / frameRateOf(picture);
    double late = 0;
    if (decoding) {
        late = due_ < 0 ? 0 : static_cast<double>(PassedSince(*decoding, std::llround(due_)));
        if (due_ < 0 || late < -interval || late > kLongestGap) {
            due_ = static_cast<double>(*decoding);
            late = 0;
        }
    }
    const auto missing = std::max(std::lround(late / interval), 0L);
    number_ += 1 + static_cast<int>(missing);
    due_ += (1 + static_cast<double>(missing)) * interval;
    picture.number = number_;
}

}  // namespace Quzon::StreamParser
