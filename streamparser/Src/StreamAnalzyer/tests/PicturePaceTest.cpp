/*
 * Feeds pictures 1001 / 30 ms apart, with some left out, and checks that the rate is new for the
 * first 90 and then stays 30000 / 1001.
 */
#include "streamparser/Src/StreamAnalzyer/PicturePace.h"

#include <gtest/gtest.h>

using namespace Quzon::StreamParser;

// Whatever a single second says: 30 or 31 pictures, or fewer where some are missing.
TEST(PicturePace, KeepsTheRateThatTheFirstSecondsTell) {
    CPicturePace pace;
    for (int i = 0; i < 600; ++i) {
        if (i % 97 == 96) continue;
        SP_FRAME_INFO picture;
        picture.type = FrameType::Video;
        picture.timeStamp = static_cast<std::uint32_t>(i * 1001 / 30);
        pace.Fill(picture, true);
        // Picture 90 stands at 90 * 1001 / 30 = 3003 ms.
        EXPECT_EQ(picture.isRateNew, i < 90) << i;
        if (picture.isRateNew) continue;
        EXPECT_EQ(picture.frameRate, 30) << i;
        EXPECT_EQ(picture.rateNumerator, 30000) << i;
        EXPECT_EQ(picture.rateDenominator, 1001) << i;
    }
}
