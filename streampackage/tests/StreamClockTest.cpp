/*
 * Runs of pictures go through a fresh clock of 90,000 ticks a second, and the display time of each
 * is compared with a table in milliseconds. The runs cover steady stamps, pauses, jumps back,
 * wrapped stamps and stamps that tell nothing. As no picture depends on another, display and
 * decoding times must be equal.
 */
#include "streampackage/Src/tool/StreamClock.h"

#include <gtest/gtest.h>

#include <vector>

using namespace Quzon::StreamPackage;

// Pictures that claim to be 25 a second, each of which stands alone.
TEST(StreamClock, FollowsTheTimeStamps) {
    struct Step {
        std::uint32_t stamp, number;
        std::int64_t display;  // ms
    };
    struct Case {
        const char* name;
        std::vector<Step> steps;
    };
    const std::uint8_t picture[16] = {};
    // A jump back counts as one picture of 40 ms. From 65500 to 4 it is a wrap of 16 bits instead:
    // 65536 - 65500 + 4 = 40. Where all stamps are 0 the numbers count, so 10 to 12 gives 80 ms.
    for (const Case& c : {Case{"as told", {{1, 1, 0}, {41, 2, 40}, {82, 3, 80}, {119, 4, 120}}},
                          Case{"half the rate", {{1, 1, 0}, {81, 2, 80}, {161, 3, 160}, {241, 4, 240}}},
                          Case{"twice the rate", {{1, 1, 0}, {21, 2, 20}, {41, 3, 40}, {61, 4, 60}}},
                          Case{"a pause", {{1, 1, 0}, {41, 2, 40}, {10'041, 3, 10'040}, {10'081, 4, 10'080}}},
                          Case{"set back", {{9'001, 1, 0}, {9'041, 2, 40}, {1, 3, 80}, {41, 4, 120}}},
                          Case{"stamps of 16 bits", {{65'500, 1, 0}, {4, 2, 40}, {44, 3, 80}}},
                          Case{"stamps that stand still", {{5, 1, 0}, {5, 2, 40}, {5, 2, 80}, {5, 1, 120}}},
                          Case{"without stamps, one missing", {{0, 10, 0}, {0, 12, 80}, {0, 13, 120}}}}) {
        SCOPED_TRACE(c.name);
        CStreamClock clock;
        clock.Start(90'000);
        for (const Step& step : c.steps) {
            SGFrameInfo frame;
            frame.payload = picture;
            frame.payloadLength = sizeof(picture);
            frame.type = FrameType::Video;
            frame.encodeType = VideoCodec::MJPEG;
            frame.subType = VideoSubType::KeyJpeg;
            frame.frameRate = 25;
            frame.timeStamp = step.stamp;
            frame.number = step.number;
            const auto times = clock.NextPicture(frame);
            EXPECT_EQ(times.display, times.decoding);
            // The clock starts at 1000 ms, not at 0. The 3 ms of slack allow for stamps slightly
            // off the beat, such as 119 - 1 = 118 for 120.
            EXPECT_NEAR(static_cast<double>(times.display) / 90 - 1000, static_cast<double>(step.display), 3);
        }
    }
}
