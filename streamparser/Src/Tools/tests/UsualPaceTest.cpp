/*
 * Checks that a usual interval is found from runs of pictures, each an interval in ms and a count,
 * and a usual rate from bare time stamps. Both tests also cover input that tells nothing: no
 * pictures, no time between them, or a single stamp.
 */
#include "streamparser/Src/Tools/UsualPace.h"

#include <gtest/gtest.h>

using namespace Quzon::StreamParser;

TEST(UsualPace, IsThatOfPicturesWithoutAPause) {
    struct Case {
        const char* name;
        std::vector<PictureRun> runs;  // in ms
        double interval;               // 0: none
    };
    for (const Case& c :
         {Case{"all alike", {{40, 100}}, 40}, Case{"rounded", {{33, 50}, {34, 25}}, 100 / 3.0},
          Case{"a pause of 2 s", {{2000, 1}, {100, 99}}, 100},
          Case{"slower at the end", {{40, 100}, {200, 100}}, 40},
          Case{"some missing", {{100, 60}, {200, 30}, {300, 10}}, 100},
          Case{"two at a time", {{1, 50}, {79, 50}}, 40}, Case{"a single one", {{5000, 1}}, 5000},
          Case{"none", {}, 0}, Case{"no time", {{0, 100}}, 0}}) {
        SCOPED_TRACE(c.name);
        const PicturePaceSum pace = UsualPace(c.runs);
        EXPECT_EQ(pace.pictures > 0, c.interval > 0);
        if (pace.pictures == 0) continue;
        // The pace is a sum, so the mean is expected here: for "rounded" 33 * 50 + 34 * 25 = 2500
        // ms over 75 pictures, 33.33 each.
        EXPECT_NEAR(static_cast<double>(pace.duration) / static_cast<double>(pace.pictures), c.interval,
                    0.01);
    }
}

TEST(UsualPace, IsOneOfTheRatesThatThereAre) {
    const std::pair<std::uint16_t, std::uint16_t> none{0, 0}, whole{25, 1}, slower{30000, 1001};
    // Out of order: sorted, the steps are 40 ms but for one of 3000.
    EXPECT_EQ(UsualRate({0, 120, 40, 80, 3120, 3160}), whole);
    std::vector<std::int64_t> times;
    for (int i = 0; i < 300; ++i) times.push_back(i * 1001 / 30);
    EXPECT_EQ(UsualRate(times), slower);
    EXPECT_EQ(UsualRate({40}), none);
}
