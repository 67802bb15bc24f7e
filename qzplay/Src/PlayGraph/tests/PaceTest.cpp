// What keeps a port in time when it can't decode or show everything.

#include <gtest/gtest.h>

#include <optional>
#include <string>

#include "qzplay/Src/PlayGraph/FrameDropping.h"
#include "qzplay/Src/PlayGraph/PossibleSpeed.h"
#include "qzplay/Src/PlayGraph/StreamPace.h"

namespace {

using namespace qzplay;

// The size matters for the modes that look at the speed: a larger picture reaches the limit
// sooner.
SP_FRAME_INFO picture(int subType, int number, int width = 1280, int height = 720) {
    SP_FRAME_INFO frame;
    frame.type = FrameType::Video;
    frame.subType = subType;
    frame.number = number;
    frame.width = width;
    frame.height = height;
    return frame;
}

TEST(FrameDropping, FixedModesKeepKeyFrames) {
    constexpr int kKey = VideoSubType::Key, kPredicted = VideoSubType::Predicted,
                  kJpeg = VideoSubType::KeyJpeg;
    // Mode 1 still decodes predicted pictures of 1280 x 720 at speed 16 but not at 32, and those
    // of 1920 x 1080 at 4 but not at 8. Mode 2 leaves them out even at speed 1. JPEG pictures are
    // all key frames, so there the distance from the last decoded one decides: 11 is skipped after
    // 10 and decoded after 5.
    const struct {
        int mode;
        float speed;
        SP_FRAME_INFO frame;
        int lastDecoded;
        bool skipped;
    } cases[] = {
        {0, 64, picture(kPredicted, 7), 6, false},
        {1, 16, picture(kPredicted, 7), 6, false},  // 400 a second
        {1, 32, picture(kPredicted, 7), 6, true},
        {1, 32, picture(kKey, 7), 6, false},
        {1, 4, picture(kPredicted, 7, 1920, 1080), 6, false},
        {1, 8, picture(kPredicted, 7, 1920, 1080), 6, true},
        {2, 1, picture(kPredicted, 7), 6, true},
        {2, 1, picture(VideoSubType::ReferencePredicted, 7), 6, false},
        {2, 8, picture(kJpeg, 10), 9, false},  // every fifth
        {2, 8, picture(kJpeg, 11), 10, true},
        {2, 8, picture(kJpeg, 11), 5, false},
    };
    for (const auto& c : cases) {
        // A new one for each case, so that none depends on the mode or speed of the one before.
        CFrameDropping dropping;
        dropping.SetMode(c.mode);
        CFrameDropping::Play play;
        play.speed = c.speed;
        EXPECT_EQ(dropping.Skips(c.frame, c.lastDecoded, play), c.skipped)
            << "mode " << c.mode << " speed " << c.speed << " sub type " << c.frame.subType;
    }
}

// A decoder that needs 10 ms a picture plays 25 a second four times as fast, and is asked for eight times:
// three quarters of that are good enough.
TEST(FrameDropping, AdaptiveModeKeepsUpAndShowsSomething) {
    constexpr std::int64_t kDecoding = 10'000;
    CFrameDropping dropping;
    dropping.SetMode(DecodeMode::Adaptive);
    CFrameDropping::Play play;
    play.speed = 8;
    int decoded = 0, shown = 0;
    std::int64_t lastShown = 0, longestGap = 0, start = 0;
    for (int number = 0; number < 10'000; ++number) {
        // Only the second half is measured, when the adaption has had 5,000 pictures to settle.
        if (number == 5'000) start = play.now;
        const SP_FRAME_INFO frame =
            picture(number % 25 ? VideoSubType::Predicted : VideoSubType::Key, number);
        // A skipped picture takes no time, so skipping is what makes play faster than the decoder.
        if (dropping.Skips(frame, number - 1, play)) continue;
        play.now += kDecoding;
        ++decoded;
        int thrown = 0;
        // A picture thrown here has already been decoded. It has cost its 10 ms and counts as
        // decoded, but not as shown.
        if (dropping.ThrowDeepAdaption(frame, play.now, thrown) && thrown) continue;
        ++shown;
        longestGap = std::max(longestGap, play.now - std::exchange(lastShown, play.now));
    }
    // 5,000 pictures of 40 ms are 200 seconds of recording. Speed 6 means that they pass in about
    // 33 seconds, enough to decode some 3,300 of them.
    const double speed = 5'000 * 40'000.0 / static_cast<double>(play.now - start);
    EXPECT_NEAR(speed, 6, 0.5);
    // At the full speed of 8 the 400 seconds of recording would pass in 50, with time for 5,000
    // pictures. Being content with less must leave more of them.
    EXPECT_GT(decoded, 5'000) << "drops no more than it must";
    // No more than four decoded pictures may pass from one that is shown to the next.
    EXPECT_LE(longestGap, 40'000);
    EXPECT_GT(shown, 1'000);
}

// Who changes the mode or the speed learns it, although the source may have asked for a frame before that.
TEST(FrameDropping, TellsOnceThatKeyFramesAloneHaveEnded) {
    const SP_FRAME_INFO frame = picture(VideoSubType::Predicted, 7);
    for (const int mode : {DecodeMode::KeyFramesWhenFast, DecodeMode::KeyFrames}) {
        for (const bool isSourceFirst : {false, true}) {
            SCOPED_TRACE(std::to_string(mode) + (isSourceFirst ? ", behind the source" : ""));
            CFrameDropping dropping;
            CFrameDropping::Play play;
            dropping.SetMode(mode);
            // Nothing has been left out yet, so there is nothing that could end.
            EXPECT_FALSE(dropping.EndsKeyFramesOnly(1));
            play.speed = 64;
            EXPECT_TRUE(dropping.Skips(frame, 6, play));
            // 32 is still too fast for all pictures of this size, so the first mode keeps to key
            // frames. The second does so at any speed.
            EXPECT_FALSE(dropping.EndsKeyFramesOnly(32));

            play.speed = 1;
            // The speed alone ends it in the mode that depends on it. The other one has to be
            // changed.
            if (mode == DecodeMode::KeyFrames) dropping.SetMode(DecodeMode::Everything);
            // The source's question may be the first to find that all frames are wanted again.
            // That mustn't use up the news for the caller that asks afterwards.
            if (isSourceFirst) {
                EXPECT_FALSE(dropping.Skips(frame, 6, play));
            }
            EXPECT_TRUE(dropping.EndsKeyFramesOnly(1));
            EXPECT_FALSE(dropping.KeyFramesOnly());
            // The answer before has used it up.
            EXPECT_FALSE(dropping.EndsKeyFramesOnly(1));
        }
    }
}

// Reading and decoding a picture takes 10 ms, whoever holds play back, and whatever the recorder's clock
// does.
TEST(PossibleSpeed, IsThatOfReadingAndDecoding) {
    for (const int waits : {0, 30'000, 200'000}) {
        SCOPED_TRACE(waits);
        CPossibleSpeed speed;
        // The waiting time doesn't begin at zero, since only its growth between two pictures may
        // count.
        std::int64_t now = 5'000'000, waited = 100;
        EXPECT_EQ(speed.Get(), 0);
        for (int number = 0; number < 500; ++number) {
            SP_FRAME_INFO frame = picture(VideoSubType::Predicted, number);
            frame.timeStamp = static_cast<std::uint16_t>(number * 40);
            // One field of the recorder's time goes 0, 1, 2 and back to 0, changing every 25
            // pictures, while the time stamps go on evenly by 40 ms.
            frame.time = {2024, 3, 15, 9, number / 25 % 3, 0, 0};
            // The waits go into both clocks, so 10 ms remain for a picture of 40 ms, which is a
            // speed of 4.
            now += 10'000 + waits;
            waited += waits;
            speed.OnDecoded(frame, now, waited);
        }
        EXPECT_NEAR(speed.Get(), 4, 0.01);
        speed.Break();
        EXPECT_NEAR(speed.Get(), 4, 0.01) << "until it is measured anew";
    }
}

TEST(StreamPace, HurriesUntilHalfOfItIsGone) {
    CStreamPace pace;
    // The steps build on each other. Above 240 ms play hurries, and above 480 more so. On the way
    // down 239 and 121 give no new speed, and at 120, half of 240, it is normal again. After that
    // 239 no longer hurries, as it is reached from below.
    const struct {
        int waiting;  // ms
        std::optional<float> speed;
    } steps[] = {{100, 1.0F}, {241, 1.2F}, {481, 1.5F}, {239, {}},
                 {121, {}},   {120, 1.0F}, {239, 1.0F}, {79, 0.8F}};
    for (const auto& [waiting, speed] : steps)
        EXPECT_EQ(pace.SpeedFor(waiting * 1000, 40'000), speed) << waiting;
    EXPECT_EQ(pace.GetTimes().failed, 1'920'000);
    pace.SetTimes({.start = 0});
    EXPECT_EQ(pace.SpeedFor(0, 40'000), 4.0F) << "nothing waits";
}

TEST(StreamPace, RefusesTimesOutOfOrder) {
    // Fields that aren't named keep their defaults, which are valid. A zero for "failed" is
    // accepted as well, so the last two rows are refused for their other values. In the first of
    // them "start" lies below "fast", so it isn't the order of these two that rules it out.
    const struct {
        CStreamPace::Times times;
        bool valid;
    } cases[] = {
        {{}, true},
        {{.start = 240'001}, false},
        {{.slow = 240'000}, false},
        {{.failed = 240'000}, false},
        {{.failed = 0}, true},
        {{.start = 100'000'001, .fast = 150'000'000, .failed = 0}, false},
        {{.fast = 200'000'001, .failed = 0}, false},
    };
    for (const auto& [times, valid] : cases)
        EXPECT_EQ(CStreamPace::IsValid(times), valid)
            << times.start << ' ' << times.fast << ' ' << times.failed;
}

}  // namespace
