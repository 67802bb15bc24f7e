/*
 * Drives the play method with a clock that the tests advance by hand, so that the picture on the
 * screen and its moment can be compared exactly. A Player joins the method, a decoder that queues
 * numbered pictures, a screen that records what is shown, refreshed, thrown out and ended, and the
 * clock. A test sets speed, direction or pause, lets the decoder queue pictures, runs the clock
 * and then reads the screen's records. Hooks such as the screen's draw let something happen in the
 * middle of a drawing. Order matters: pictures are queued for one direction, so the direction is
 * set before the decoder starts.
 */
#include "qzplay/Src/PlayMethod/PlayMethod.h"

#include <gtest/gtest.h>

#include "qzplay/Src/PlayMethod/tests/Player.h"

namespace qzplay {
namespace {

// Counts from first towards last and leaves last out, upward or downward: range(0, 3) is 0, 1, 2
// and range(23, 19) is 23, 22, 21, 20. Equal ends give an empty list.
std::vector<int> range(int first, int last) {
    std::vector<int> numbers;
    for (int i = first; i != last; i += first < last ? 1 : -1) numbers.push_back(i);
    return numbers;
}

// Pictures follow each other without drift at speeds from a sixty-fourth to eight, in both
// directions. Up to speed 8 a picture stays at least 5 ms, and none may be left out.
TEST(PlayMethod, EachPictureComesWhenItIsDue) {
    for (const int direction : {0, 1}) {
        for (const float speed : {1 / 64.F, 1 / 4.F, 1.F, 1.5F, 2.F, 8.F}) {
            SCOPED_TRACE(testing::Message() << (direction ? "back at " : "at ") << speed);
            Player player;
            player.method.SetPlaySpeed(speed);
            player.method.SetDirection(direction);
            // Backward play begins at 999, which leaves room for the hundred pictures down to 900.
            player.decoder.start(direction, direction ? 999 : 0);
            const std::int64_t start = player.clock.Now();
            // Stops just before the 101st picture: at speed 1 they are due at 0, 40, ... 3960 ms,
            // and the one at 4000 ms is kept out by the -1. Without it the count below would be
            // 101.
            player.play(100 * static_cast<std::int64_t>(kInterval / speed) - 1);
            const auto& shown = player.screen.shown;
            ASSERT_EQ(shown.size(), 100u);
            for (int i = 0; i < 100; ++i) {
                EXPECT_EQ(shown[i].number, direction ? 999 - i : i);
                // The stay is cut to a whole number before it is multiplied. At speed 1.5 that is
                // 26'666 µs a picture, so picture 3 is due at 79'998 µs and not at 80'000.
                EXPECT_EQ(shown[i].time - start, i * static_cast<std::int64_t>(kInterval / speed));
            }
            // Played time is that of the material and not of the clock, so it is 100 * 40 ms at
            // any speed, and negative backward. The picture still on the screen is counted in
            // full.
            EXPECT_EQ(player.method.GetPlayedTime(), direction ? -4000 : 4000);
        }
    }
}

// Faster than anybody can look: pictures are left out, but what is shown is what should be seen at the time.
TEST(PlayMethod, LeavesPicturesOutAtHighSpeed) {
    for (const float speed : {16.F, 64.F}) {
        SCOPED_TRACE(speed);
        Player player;
        player.method.SetPlaySpeed(speed);
        const std::int64_t start = player.clock.Now();
        player.play(1000 * kMs - 1);
        // In this second 400 pictures are due at speed 16 and 1600 at speed 64. The bounds allow
        // one drawing in about 3 to 5 ms.
        EXPECT_GT(player.screen.shown.size(), 190u);
        EXPECT_LT(player.screen.shown.size(), 340u);
        for (const auto& [time, number] : player.screen.shown) {
            // The picture shown must be the one due at that moment. At speed 16 a picture stays
            // 2.5 ms, so at 7.6 ms it has to be number 3.
            EXPECT_EQ(number, (time - start) / static_cast<int>(kInterval / speed));
        }
        // Whatever was due is either shown or counted as thrown, at speed 16 together 25 * 16 =
        // 400. A picture that vanished uncounted, or was taken too early, would break the sum.
        EXPECT_EQ(player.screen.shown.size() + player.screen.thrown, 25u * static_cast<unsigned>(speed));
    }
}

TEST(PlayMethod, TheLastPictureStaysAtAnySpeed) {
    // Five lengths in a row let the end fall at different places among the pictures that are left
    // out.
    for (int count = 20; count < 25; ++count) {
        Player player;
        player.method.SetPlaySpeed(64);
        bool ended = false;
        player.clock.run(1000 * kMs, [&] {
            // Feeds the decoder while time runs. When step has no more to give, the end is queued,
            // and ended keeps that from happening twice.
            if (!ended && player.hasRoom() && !player.decoder.step(count)) {
                player.decoder.end(0);
                ended = true;
            }
        });
        EXPECT_GT(player.screen.thrown, 0);
        // With 20 pictures the last one shown must be 19, even though others were thrown out on
        // the way.
        EXPECT_EQ(player.screen.numbers().back(), count - 1);
    }
}

// Whether it is the last one may be known only when it has been played.
TEST(PlayMethod, TheNewestPictureIsShownHoweverLate) {
    // Pictures 1 and 2 are due at 40 and 80 ms, but drawing picture 0 takes until 900 ms. Picture
    // 1 has a newer one behind it and is left out; picture 2 has none and is shown.
    Player player;
    for (int i = 0; i < 3; ++i) player.decoder.add(0, i);
    player.screen.draw = [&] {
        // The hook takes itself away first, so that one drawing is slow and the later ones are
        // not.
        player.screen.draw = nullptr;
        player.clock.spend(900 * kMs);
    };
    player.clock.run(1000 * kMs);
    player.decoder.end(0);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{0, 2}));
}

// It tells how long this one stays, for which there was but a guess.
TEST(PlayMethod, HeedsANextPictureThatComesWhileThisOneIsDrawn) {
    Player player;
    player.decoder.streamType = StreamType::MP4;
    // The guess says 100 ms, while the next picture is 40 ms further on. If the guess were kept
    // after the drawing, picture 1 would come at 100 ms instead of 40.
    player.decoder.interval = 100 * kMs;
    player.screen.draw = [&] {
        player.screen.draw = nullptr;
        player.decoder.add(0, 1);
    };
    player.decoder.add(0, 0);
    const std::int64_t begin = player.clock.Now();
    player.clock.run(200 * kMs);
    EXPECT_EQ(player.screen.shown, (std::vector<Screen::Event>{{begin, 0}, {begin + 40 * kMs, 1}}));
}

TEST(PlayMethod, ANewSpeedHoldsForThePictureOnTheScreen) {
    Player player;
    // At this speed a picture stays 40 * 64 = 2560 ms, so 1280 ms are half of it. The other half
    // lasts 20 ms at speed 1: picture 1 comes 20 ms after the change and picture 2 after 60, while
    // picture 3, due after 100, lies beyond the 70 ms that are played.
    player.method.SetPlaySpeed(1 / 64.F);
    player.play(1280 * kMs);  // half its time
    player.method.SetPlaySpeed(1);
    const std::int64_t changed = player.clock.Now();
    player.play(70 * kMs);
    EXPECT_EQ(player.screen.shown.back(), (Screen::Event{changed + 60 * kMs, 2}));
    EXPECT_EQ(player.screen.shown.size(), 3u);
}

TEST(PlayMethod, APauseShowsStepsAndRepeatsTheLastPicture) {
    Player player;
    // Shows pictures at 0, 40 and 80 ms, so the pause finds picture 2 on the screen.
    player.play(100 * kMs);
    player.method.SetPause(1);
    player.play(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), range(0, 3));
    // One refresh in 100 ms while play pauses. They are recorded apart from the pictures shown,
    // whose list must not grow.
    EXPECT_EQ(player.screen.refreshed.size(), 10u);
    EXPECT_EQ(player.screen.refreshed.back().number, 2);

    player.method.SetStepCount(1);
    // A step takes effect without any time going by.
    player.play(0);
    EXPECT_EQ(player.screen.numbers(), range(0, 4));
    player.play(200 * kMs);
    // Two steps asked for at once show two pictures, 4 and 5, and then play stands still again.
    player.method.SetStepCount(2);
    player.play(200 * kMs);
    EXPECT_EQ(player.screen.numbers(), range(0, 6));
    player.method.SetStepCount(1);
    player.play(200 * kMs);
    EXPECT_EQ(player.method.GetLastFrame()->node.number, 6);

    player.method.SetPause(0);
    const std::int64_t resumed = player.clock.Now();
    // When play goes on, the next picture comes at once; the one reached by a step has no time
    // left to serve.
    player.play(0);
    EXPECT_EQ(player.screen.shown.back(), (Screen::Event{resumed, 7}));
}

TEST(PlayMethod, AGroupIsPlayedBackwardWhenTheOneBeforeItBegins) {
    Player player;
    player.method.SetDirection(1);
    // Backward, a group can be shown when its last picture is known, which the start of the group
    // before it tells. A whole second therefore goes by with nothing on the screen.
    for (const int number : {20, 21, 22, 23}) player.decoder.add(1, number);
    player.clock.run(1000 * kMs);
    EXPECT_TRUE(player.screen.shown.empty());
    // Picture 10 opens another group and so releases 23 down to 20. It is held back itself until
    // the end is queued.
    player.decoder.add(1, 10);
    player.clock.run(1000 * kMs);
    EXPECT_EQ(player.screen.numbers(), range(23, 19));
    player.decoder.end(1);
    // Picture 10 must have its full 40 ms before the end is told: after 39 ms there is none yet,
    // and 1 ms later there is.
    player.clock.run(39 * kMs);
    EXPECT_TRUE(player.screen.ended.empty());
    player.clock.run(1 * kMs);
    EXPECT_EQ(player.screen.shown.back().number, 10);
    EXPECT_EQ(player.screen.ended.size(), 1u);
    EXPECT_TRUE(player.method.IsAtEnd());
}

TEST(PlayMethod, TurningRoundDropsWhatWasQueued) {
    Player player;
    player.decoder.start(0, 50);
    // Pictures 50, 51 and 52 are shown, and those the decoder queued beyond them must not appear
    // after the turn.
    player.play(100 * kMs);
    player.method.SetDirection(1);
    player.decoder.start(1, 51);
    player.play(0);
    // Covers 0, 40 and 80 ms, which is 51, 50 and 49.
    player.play(81 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{50, 51, 52, 51, 50, 49}));
    player.method.SetDirection(0);
    player.decoder.start(0, 50);
    player.play(41 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{50, 51, 52, 51, 50, 49, 50, 51}));
}

// Drawing takes longer than a picture may stay: every other one is left out, and time goes on as it should.
TEST(PlayMethod, SlowDrawingLeavesPicturesOut) {
    Player player;
    // With 50 ms for a drawing and 40 for a picture, the next one to be shown is two further on: 0
    // at 0 ms, 2 at 80, 4 at 160. Up to and including 4000 ms that makes 4000 / 80 + 1 = 51.
    player.screen.draw = [&] { player.clock.spend(50 * kMs); };
    const std::int64_t start = player.clock.Now();
    player.play(4000 * kMs);
    for (const auto& [time, number] : player.screen.shown)
        EXPECT_EQ(time - start, std::int64_t{number} * kInterval);
    EXPECT_EQ(player.screen.shown.size(), 51u);
}

// A decoder that was held up for a second doesn't make the next pictures rush.
TEST(PlayMethod, ASlowChangeLeavesNoPictureOut) {
    Player player;
    player.play(100 * kMs);
    player.method.ClearQueue();
    player.decoder.start(0, 50);
    // Letting go of pictures costs 150 ms. That time must not count as lateness, or pictures
    // behind 50 would be left out to catch up.
    player.screen.letGo = [&] { player.clock.spend(150 * kMs); };
    // Forgets the pictures from before the change, so that the numbers can be checked from 50 on.
    player.screen.shown.clear();
    player.play(500 * kMs);
    for (int number = 50; const Screen::Event& event : player.screen.shown) EXPECT_EQ(event.number, number++);
    // Of the 500 ms, 350 are left after such a delay, which is room for eight whole pictures.
    EXPECT_GE(player.screen.shown.size(), 8u);
}

TEST(PlayMethod, LatePicturesKeepTheirDistance) {
    // Picture 0 waits a second for a successor, and then three come together. They start from the
    // moment they came, at 0, 40 and 80 ms behind it, and don't make up for the lost second.
    Player player(0);
    player.decoder.add(0, 0);
    player.clock.run(1000 * kMs);
    const std::int64_t late = player.clock.Now();
    for (int i = 1; i < 4; ++i) player.decoder.add(0, i);
    player.clock.run(200 * kMs);
    for (int i = 1; i < 4; ++i) {
        EXPECT_EQ(player.screen.shown[i], (Screen::Event{late + (i - 1) * kInterval, i}));
    }
    EXPECT_GE(player.screen.refreshed.size(), 9u);
}

TEST(PlayMethod, TheEndComesAfterTheLastPictureHadItsTime) {
    Player player;
    const std::int64_t start = player.clock.Now();
    // The decoder gives three pictures here and none in the later play, so the end has to come
    // from the queue: at 3 * 40 = 120 ms, when picture 2 has had its time.
    player.play(50 * kMs, 3);
    player.decoder.end(0);
    player.play(1000 * kMs, 0);
    EXPECT_EQ(player.screen.numbers(), range(0, 3));
    EXPECT_EQ(player.screen.ended, std::vector{start + 3 * kInterval});
    EXPECT_TRUE(player.method.IsAtEnd());
    EXPECT_EQ(player.method.GetPlayingFrameRecord().number, 2);
}

// Pictures that can't be decoded: a step goes on to the next one that is there, but not through a whole file.
TEST(PlayMethod, AStepPassesOverWhatIsMissing) {
    for (const bool isFound : {true, false}) {
        SCOPED_TRACE(isFound);
        Player player;
        player.decoder.add(0, 0);
        // Puts picture 0 on the screen before the pause, so that the step starts from a picture
        // that has been shown.
        player.clock.run(0);
        player.method.SetPause(1);
        player.method.SetStepCount(1);
        int next = 1;
        player.clock.run(1000 * kMs, [&] {
            // A picture without output still takes a place in the queue, so this loop ends at ten.
            // As the step uses them up, the next call puts in more.
            while (player.method.GetQueuedVideoCount() < 10) {
                if (isFound && next == 30)
                    player.decoder.add(0, next++);
                else
                    player.method.AddVideoFrame(0, nullptr, player.decoder.node(next++), kInterval, 0);
            }
        });
        EXPECT_EQ(player.screen.shown.size(), isFound ? 2U : 1U);
        // With picture 30 there, the step ends on it. Without it the search gives up, and the
        // record stays at 1, the first one missing.
        EXPECT_EQ(player.method.GetPlayingFrameRecord().number, isFound ? 30 : 1);
        // Shows that the search was given up early: fewer than a hundred numbers were handed out
        // in a whole second.
        EXPECT_LT(next, 100);
    }
}

TEST(PlayMethod, AStreamBeginsWithItsFirstPicture) {
    Player player(0);
    FrameNode late;
    late.frame.catchUp = 1;
    // Frames without a picture that come before the first real one are not queued. The count of 1
    // below is picture 7 alone, which is then shown at once.
    player.method.AddVideoFrame(0, nullptr, late, kInterval, 0);
    player.method.AddVideoFrame(0, nullptr, late, kInterval, 0);
    player.decoder.add(0, 7);
    EXPECT_EQ(player.method.GetQueuedVideoCount(), 1);
    player.clock.run(0);
    EXPECT_EQ(player.screen.numbers(), std::vector{7});
}

TEST(PlayMethod, SeeksShowTheirTargetAtOnce) {
    Player player;
    // Picture 0 would stay for 2560 ms at this speed. After Clear its remaining time is void, and
    // 70 is shown without any time going by.
    player.method.SetPlaySpeed(1 / 64.F);
    player.play(10 * kMs);
    player.method.Clear();
    EXPECT_FALSE(player.method.GetLastFrame());
    player.decoder.add(0, 70);
    player.clock.run(0);
    EXPECT_EQ(player.screen.numbers(), (std::vector{0, 70}));

    player.method.SetPause(1);
    player.method.Clear();
    // The step is asked for after Clear and belongs to what comes next: it shows 30, and 31 has to
    // wait, as play is paused.
    player.method.SetStepCount(1);
    player.decoder.add(0, 30);
    player.decoder.add(0, 31);
    player.clock.run(500 * kMs);
    EXPECT_EQ(player.screen.numbers(), (std::vector{0, 70, 30}));
}

// Whoever hears that a picture is shown forgets steps, and the source may have gone elsewhere just then.
TEST(PlayMethod, AStepForWhatWasSoughtOutlivesThePictureFromBefore) {
    for (const bool isSought : {true, false}) {
        SCOPED_TRACE(isSought);
        Player player;
        player.decoder.add(0, 0);
        // Runs inside the drawing of picture 0: play pauses, perhaps the queue is cleared, a step
        // is asked for, and then the steps of the presented picture are forgotten. After a seek
        // that step belongs to the new place and must survive, so 50 is shown. Without one it is
        // forgotten, and 50 stays in the queue.
        player.screen.draw = [&] {
            player.screen.draw = nullptr;
            player.method.SetPause(1);
            if (isSought) player.method.ClearQueue();
            player.method.SetStepCount(1);
            player.method.ForgetStepsOfPresented();
        };
        player.clock.run(0);
        player.decoder.add(0, 50);
        player.clock.run(10 * kMs);
        EXPECT_EQ(player.screen.numbers(), isSought ? (std::vector{0, 50}) : std::vector{0});
    }
}

// The pictures of a group need more blocks than there are: the oldest give way, and whoever reads the group
// is told.
TEST(PlayMethod, ReversePlayGetsAlongWithLittleMemory) {
    BlockBudget none(0);
    Player player(2, none);
    player.method.SetDirection(1);
    for (int i = 0; i < 40; ++i) {
        ASSERT_EQ(player.decoder.add(1, 1 + i % 9), 1);  // no key frame
    }
    const auto oldest = player.method.EndGroup();
    ASSERT_TRUE(oldest);
    // The newest kAlways pictures are kept, so the oldest of them was added at i = 40 - kAlways
    // and has the number that the loop gave it.
    EXPECT_EQ(oldest->number, 1 + (40 - CBlockVirtualMemory::kAlways) % 9);
    // The answer is given once; a second question about the same group gets nothing.
    EXPECT_FALSE(player.method.EndGroup());
    player.decoder.end(1);
    player.clock.run(10'000 * kMs);
    EXPECT_EQ(player.screen.shown.size(), static_cast<unsigned>(CBlockVirtualMemory::kAlways));
    // Backward play begins with the newest picture, i = 39, whose number is 1 + 39 % 9 = 4.
    EXPECT_EQ(player.screen.shown.front().number, 1 + 39 % 9);
    EXPECT_EQ(player.screen.ended.size(), 1u);
}

TEST(PlayMethod, PicturesThatTheDecoderKeepsArePlayedBackwardToo) {
    for (const bool hardware : {true, false}) {
        Player player;
        if (hardware) player.screen.decoderType = 3;
        player.decoder.ownMemory = !hardware;
        player.method.SetDirection(1);
        // The pool depends on the direction, so it is chosen after SetDirection and before the
        // first picture comes.
        player.method.SetPoolForDirection();
        player.decoder.start(1, 45);
        player.play(20 * kInterval);
        // Twenty intervals, both ends included, show 21 pictures: 45 down to 25.
        EXPECT_EQ(player.screen.numbers(), range(45, 24));
    }
}

TEST(PlayMethod, FramesThatReversePlaySkipsGoStraightBack) {
    Player player;
    player.method.SetDirection(1);
    VideoDecodeOutput picture;
    picture.kind = PictureKind::Memory;
    picture.bufferHandle = 99;
    // Notes the handle as lent out, so that its return can be seen below.
    player.screen.lent[99] = 0;
    FrameNode node;
    node.frame.skipInReverse = true;
    // The frame counts as taken, with 1 as the result, though it is not queued. Its handle must go
    // back within this call, since nothing later would know of it.
    EXPECT_EQ(player.method.AddVideoFrame(1, &picture, node, kInterval, 0), 1);
    EXPECT_TRUE(player.screen.lent.empty());
    EXPECT_EQ(player.method.GetQueuedVideoCount(), 0);
    EXPECT_EQ(player.method.GetQueuedVideoDuration(), 0);
}

TEST(PlayMethod, WithoutStartNothingIsTaken) {
    TestClock clock;
    Screen screen(clock);
    CPlayMethod method(0, &screen, clock);
    // Before Start the calls fail with a plain result instead of waiting for room or reaching for
    // memory. Knowing the frame size doesn't change that for GetRefFrame.
    EXPECT_EQ(method.AddVideoFrame(0, nullptr, {}, kInterval, 0), -1);
    EXPECT_EQ(method.Stop(), -1);
    EXPECT_EQ(method.GetRefFrame(nullptr, 1), nullptr);
    method.SetFrameSize(kWidth, kHeight);
    EXPECT_EQ(method.GetRefFrame(nullptr, 1), nullptr);
    EXPECT_FALSE(method.RefreshSoon());
}

TEST(PlayMethod, CountsThePortsThatPlay) {
    // The count is shared by the whole process, so the test looks at the difference from what it
    // found.
    const int before = CPlayMethod::Playing();
    TestClock clock;
    Screen screen(clock);
    CPlayMethod method(0, &screen, clock);
    const auto playing = [&] { return CPlayMethod::Playing() - before; };
    EXPECT_EQ(playing(), 0);
    // The second round shows that a port can start again after Stop, and that the first round left
    // the count even.
    for (int twice = 0; twice < 2; ++twice) {
        method.Start();
        EXPECT_EQ(playing(), 1);
        method.SetPause(1);
        // A second pause must not take the port off the count again, or it would fall to -1.
        method.SetPause(1);
        EXPECT_EQ(playing(), 0);
        method.SetPause(0);
        EXPECT_EQ(playing(), 1);
        method.Stop();
        EXPECT_EQ(playing(), 0);
        // A stopped port does not count as playing, even when its pause is lifted.
        method.SetPause(0);
        EXPECT_EQ(playing(), 0);
    }
}

// Its source begins anew with another clock, or a part of it never came.
TEST(PlayMethod, ALivePictureIsNotHeldBackForAHoleBeforeIt) {
    for (const int syncType : {SyncType::Intervals, SyncType::Sound}) {
        Player player(OpenMode::RealTimeStream);
        ASSERT_EQ(player.method.SetAVSyncType(syncType), 1);
        player.decoder.streamType = StreamType::TS;
        // From 2 to 200 the times leap by 198 * 40 ms = 7.92 s. Were that kept, 200 would not
        // appear in the second that is run after the last picture.
        for (const int number : {0, 1, 2, 200, 201}) {
            player.decoder.add(0, number);
            player.clock.run(40 * kMs);
        }
        player.clock.run(1'000 * kMs);
        EXPECT_EQ(player.screen.numbers(), (std::vector{0, 1, 2, 200, 201})) << syncType;
    }
}

// A decoder waits for lost pictures before it gives out the last one before them.
TEST(PlayMethod, ALiveStreamIsLevelAgainBehindAHole) {
    Player player(OpenMode::RealTimeStream);
    player.decoder.streamType = StreamType::TS;
    const std::int64_t begin = player.clock.Now();
    const auto comes = [&](int number, std::int64_t time) {
        // Turns a moment after begin into the time that is still to run, as run takes a length and
        // not a moment.
        player.clock.run(begin + time * kMs - player.clock.Now());
        player.decoder.add(0, number);
    };
    for (int number = 0; number < 10; ++number) comes(number, number * 40);
    // Picture 10 belongs at 400 ms and comes 360 late. Picture 25 follows on time at 1000 ms.
    // Counted from the late one, with 15 intervals between them, it would be shown at 760 + 600 =
    // 1360 ms; it must be there by 1040.
    comes(10, 760);
    for (int number = 25; number < 30; ++number) comes(number, number * 40);
    player.clock.run(1'000 * kMs);
    ASSERT_EQ(player.screen.shown.size(), 16u);
    for (const Screen::Event& event : player.screen.shown)
        EXPECT_LE(event.time - begin, (event.number == 10 ? 760 : event.number * 40 + 40) * kMs)
            << event.number;
}

}  // namespace
}  // namespace qzplay
