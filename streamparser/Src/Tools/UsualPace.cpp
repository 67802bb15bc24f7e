#include "streamparser/Src/Tools/UsualPace.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

#include "streamparser/Src/Tools/ParseTools.h"

namespace Quzon::StreamParser {

PicturePaceSum UsualPace(std::vector<PictureRun> runs) {
    std::ranges::sort(runs, {}, &PictureRun::duration);
    std::uint64_t all = 0;
    for (const PictureRun& run : runs) all += run.count;
    // Whatever a part of them is not longer than.
    const auto longestOf = [&](double part) {
        std::uint64_t count = 0;
        for (const PictureRun& run : runs)
            if ((count += run.count) > static_cast<double>(all) * part)
                return static_cast<double>(run.duration);
        return 0.0;
    };
    const auto sumUpTo = [&](double longest) {
        PicturePaceSum sum;
        for (const PictureRun& run : runs) {
            if (static_cast<double>(run.duration) > longest) break;
            sum.pictures += run.count;
            sum.duration += run.count * run.duration;
        }
        return sum.duration > 0 ? sum : PicturePaceSum{};
    };
    constexpr double kPause = 4, kSame = 1.25, kBurst = 6;
    const double usual = longestOf(0.5), fast = longestOf(0.25);
    // Some come two at a time.
    const bool hasPace = fast > usual / kBurst;
    return sumUpTo(hasPace ? fast * kSame : usual * kPause);
}

std::pair<std::uint16_t, std::uint16_t> UsualRate(std::vector<std::int64_t> times) {
    std::ranges::sort(times);
    std::vector<PictureRun> runs;
    for (std::size_t i = 1; i < times.size(); ++i)
        runs.push_back({static_cast<std::uint64_t>(times[i] - times[i - 1]), 1});
    const PicturePaceSum pace = UsualPace(std::move(runs));
    if (pace.pictures == 0) return {0, 0};
    // Times of whole milliseconds can't tell them.
    const double rate = static_cast<double>(pace.pictures) * 1000 / static_cast<double>(pace.duration);
    const double whole = std::round(rate), slower = whole * 1000 / 1001;
    if (rate < 1 || whole > 600)
        return FitFraction(static_cast<std::uint32_t>(std::clamp(rate, 0.001, 60'000.0) * 1000), 1000);
    const bool isSlower = std::abs(rate - slower) < std::abs(rate - whole) && std::fmod(whole, 6) == 0;
    return {static_cast<std::uint16_t>(isSlower ? whole * 1000 : whole),
            static_cast<std::uint16_t>(isSlower ? 1001 : 1)};
}

}  // namespace Quzon::StreamParser
