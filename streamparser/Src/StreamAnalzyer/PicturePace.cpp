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

void CPicturePace::Reset() {
    estimator_ = {};
    measured_ = 0;
}

// The headers are exact. But some encoders write any rate there, or none.
void CPicturePace::Fill(SP_FRAME_INFO& picture, bool hasTime) {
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

}  // namespace Quzon::StreamParser
