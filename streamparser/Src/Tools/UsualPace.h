#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace Quzon::StreamParser {

// So many pictures one after the other last as long as each other.
struct PictureRun {
    std::uint64_t duration = 0;  // of each, in any unit
    std::uint64_t count = 0;
};

// pictures/duration is their rate.
struct PicturePaceSum {
    std::uint64_t pictures = 0, duration = 0;
};
// The pace that pictures keep where they come without a pause, and the faster one where they have several:
// in files that know nothing but a rate others can stay longer, but none shorter. No pictures where there are
// too few.
PicturePaceSum UsualPace(std::vector<PictureRun> runs);

// How many pictures a second are shown by these times, in ms and any order, as one of the rates that there
// are: rate/per. 0/0 where there are too few.
std::pair<std::uint16_t, std::uint16_t> UsualRate(std::vector<std::int64_t> times);

}  // namespace Quzon::StreamParser
