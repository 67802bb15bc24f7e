// Whole records through the whole player, against the pictures that ffmpeg makes of them.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Common/MessageDispatcher.h"
#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "testkit/RecordFrames.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Sums = GraphPlayer::Sums;

// Takes its list by value and turns that copy round, so a caller's own sums keep their order and a
// temporary can be handed in directly.
Sums reversed(Sums sums) {
    std::ranges::reverse(sums);
    return sums;
}

// What a port that has come to its end shows on the way back to the beginning.
Sums playBack(GraphPlayer& player) {
    // The checks here are EXPECT and not ASSERT because the function returns a value, and gtest's
    // ASSERT macros need one that returns void. Callers may come while forward play is still
    // running, as this waits for its end first.
    EXPECT_TRUE(player.waitForEnd());
    // Throws away what forward play has shown, so that the list returned below holds the way back
    // alone.
    player.take();
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    // The port still stands at the end of forward play. A first picture shows that it has left
    // that end, before the next wait looks for the new one.
    EXPECT_TRUE(player.waitForPictures(1));
    EXPECT_TRUE(player.waitForEnd());
    return player.take();
}

TEST(PlayGraph, ShowsEveryPictureOfARecord) {
    // The first element is spelled out as std::pair because the type of the list is deduced from
    // it. The bare braces behind it then take that type.
    for (const auto& [record, clip] : {std::pair{"plain.zav", "plain.h264"},
                                       {"h265.zav", "plain.h265"},
                                       {"bframes.zav", "bframes.h264"},
                                       {"svac.zav", "svac.y4m"},
                                       {"svac.svac", "svac.y4m"},
                                       {"bframes.m4v", "bframes.m4v"}}) {
        SCOPED_TRACE(record);
        GraphPlayer player;
        player.open(testkit::clip(record));
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.take(), testkit::pictureSums(testkit::clip(clip)));
        // An exact comparison of floats is meant: at the end of a record the position has to be
        // the whole of it, not nearly so.
        EXPECT_EQ(player.position.GetPlayPos(), 1.0F);
    }
}

// A record of pictures alone, 25 a second, from a recorder that counts their time as they come.
std::vector<std::uint8_t> stampedAsTheyCome(std::vector<std::uint8_t> record) {
    // Counts every frame of the record, from 0. The frames are views into the copy that came in by
    // value, so what is written to them changes the record that is returned.
    int number = 0;
    for (const auto frame : testkit::framesOf(record)) {
        // The stamp is in milliseconds, 40 to a picture: number 30 gets 1200. It has 16 bits here
        // and would wrap from picture 1639 on, far behind the 100 pictures that are stamped.
        Quzon::Infra::putLe(&frame[Quzon::Qzav::At::TimeStamp], static_cast<std::uint16_t>(number * 40));
        // The number goes up here, after the stamp has used it, so both belong to the same
        // picture. Pictures 0 to 24 get second 0, 25 to 49 second 1. The seconds aren't carried
        // into minutes, so this is good for less than 1500 pictures.
        testkit::setDate(frame, {2024, 3, 15, 9, 0, number++ / 25, 0});
    }
    return record;
}

// By their stamps pictures keep to the sound, wherever B pictures stand in the file.
TEST(PlayGraph, PicturesComeOutWithTheTimeOfTheirTurn) {
    // Static, because the callback must be a plain function pointer and its lambda can't capture
    // anything.
    static std::vector<std::pair<int, int>> times;  // stamps and seconds
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "record.zav",
                       stampedAsTheyCome(testkit::readFile(testkit::clip("bframes.zav"))));
    for (const std::filesystem::path& record : {testkit::clip("bframes.zav"), folder / "record.zav"}) {
        SCOPED_TRACE(record);
        // The list outlives a pass of the loop, so the pictures of the record before have to go
        // first.
        times.clear();
        GraphPlayer player;
        player.set(CallBack::VisibleDecode,
                   [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME* frame, intptr_t) {
                       times.emplace_back(frame->timeStamp, frame->time.second);
                   });
        player.open(record);
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // The callback writes to the list without a lock. Play is stopped before the test reads
        // it.
        player.graph.Stop();
        // An ASSERT, as the loop below reaches for 100 elements. Picture 30, for example, must
        // have come with stamp 1200 and second 1.
        ASSERT_EQ(times.size(), 100u);
        for (int i = 0; i < 100; ++i)
            EXPECT_EQ(times[static_cast<std::size_t>(i)], (std::pair{i * 40, i / 25})) << i;
    }
}

// Groups that need the one before them, and one that memory doesn't hold at once.
TEST(PlayGraph, PlaysEveryPictureBackward) {
    for (const auto& [record, clip] : {std::pair{"plain.zav", "plain.h264"},
                                       {"bframes.zav", "bframes.h264"},
                                       {"opengroups.zav", "bframes.h265"},
                                       {"opengroups4.zav", "opengroups.h264"},
                                       {"longgroup.zav", "longgroup.h264"},
                                       {"svac.zav", "svac.y4m"},
                                       {"svac.svac", "svac.y4m"},
                                       {"bframes.m4v", "bframes.m4v"}}) {
        SCOPED_TRACE(record);
        GraphPlayer player;
        player.open(testkit::clip(record));
        player.play();
        // playBack waits for the end of forward play itself, so nothing has to be awaited here.
        // The sums of the reference clip are in the order of the screen and only need turning
        // round.
        EXPECT_EQ(playBack(player), reversed(testkit::pictureSums(testkit::clip(clip))));
    }
}

// Also where other ports leave no room for a group of pictures, or for hardly more than one picture.
class PlayGraphSteps : public testing::TestWithParam<std::size_t> {};
// The numbers say how many other picture caches exist beside that of the player while the test
// runs.
INSTANTIATE_TEST_SUITE_P(Besides, PlayGraphSteps, testing::Values(0, 300, 5'000));

TEST_P(PlayGraphSteps, ShowTheNeighbours) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    // Declared before the player and therefore destroyed after it: the other caches, with a
    // picture in each, are there for as long as the player lives.
    std::vector<CPictureCache> others(GetParam());
    for (CPictureCache& other : others) other.Add(std::make_shared<DecodedPicture>());
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    // Play must be well beyond picture 20 before it pauses, or the first loop of steps back would
    // have little or nothing to do.
    ASSERT_TRUE(player.waitForPictures(60));
    player.pause();
    int at = player.position.GetCurrentFrameNum();
    // The test keeps its own count in at and moves it by one with each step that succeeds. Both
    // the picture and the number that the player tells are then compared with this count, so they
    // can't be wrong together unnoticed.
    const auto step = [&](int direction) {
        const int before = at;
        ASSERT_EQ(direction > 0 ? player.position.OneByOne() : player.position.OneByOneBack(), 1) << before;
        at += direction;
        EXPECT_EQ(player.last(), sums[static_cast<std::size_t>(at)]) << before << " to " << at;
        EXPECT_EQ(player.position.GetCurrentFrameNum(), at);
    };
    while (at > 20) step(-1);  // over the beginning of two groups
    while (at < 80) step(1);
    while (at > 70) step(-1);
    // The pictures of the steps go, so that the next list begins with what play shows.
    player.take();
    player.position.Pause(0);
    ASSERT_TRUE(player.waitForPictures(10));
    const Sums on = player.take();
    // The loops end with at at 70, so 71 comes next. At most 29 pictures are left from there, so
    // the comparison can't run past the end of sums, however many more than ten have come.
    EXPECT_TRUE(std::equal(on.begin(), on.end(), sums.begin() + 71)) << "play goes on behind the last step";
}

TEST(PlayGraph, ShowsTheFirstPictureThoughPausedBeforeIt) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    // There is no wait between play and this pause, so it can take effect before anything has been
    // shown.
    player.position.Pause(1);
    EXPECT_TRUE(player.waitForPictures(1));
}

// Fast play leaves out pictures, also some behind the last one that it shows. However long it takes to get
// back to that, nobody has sought it.
TEST(PlayGraph, PausesAtThePictureThatIsShown) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    // How many pictures may still be shown before the pause. The display callback counts it down,
    // the function on the clock looks at it and the test sets it, hence an atomic, and static for
    // the sake of the plain function pointer.
    static std::atomic<int> picturesLeft;
    static std::atomic<bool> isPaused;
    GraphPlayer player;
    // Runs on the player's clock and returns the time of its next call, 700 microseconds later.
    // Once the wanted number of pictures is out it holds the player first and pauses then, so that
    // the test can look before the player has gone back to the shown picture. isPaused is set last
    // and tells the test that both are done.
    player.clock.callAt(player.clock.Now(), [&] {
        if (picturesLeft == 0 && !isPaused) {
            player.hold();
            player.position.Pause(1);
            isPaused = true;
        }
        return player.clock.Now() + 700;
    });
    player.set(CallBack::Display, [](int, const unsigned char*, int, int, int, int, int, intptr_t) {
        // Stops at zero, so pictures that come between the last wanted one and the pause don't
        // take the count below it.
        if (picturesLeft > 0) --picturesLeft;
    });
    player.open(testkit::clip("plain.zav"));
    for (int pictures = 1; pictures < 9; ++pictures) {
        SCOPED_TRACE(pictures);
        // The count has to be set before the flag is cleared. The other way round, the function on
        // the clock could find no pictures left and no pause yet, and would pause before this
        // round has shown anything.
        picturesLeft = pictures;
        isPaused = false;
        player.play();
        player.graph.SetPlaySpeed(64);
        ASSERT_TRUE(player.waitFor([] { return isPaused.load(); }));
        // The player is still held here, so its way back to the shown picture isn't over. It must
        // not look like a seek to a caller.
        EXPECT_FALSE(player.position.IsSeeking());
        player.release();
        // The place of the picture in the clip. A picture that isn't in the clip gets 100, which
        // the next check refuses. That check also leaves room for the step to at + 1.
        const auto at = std::ranges::find(sums, player.last()) - sums.begin();
        ASSERT_LT(at, 90);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), at);
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_EQ(std::ranges::find(sums, player.last()) - sums.begin(), at + 1);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), at + 1);
        // Each round plays anew from a stopped graph, so the next one counts its pictures from a
        // fresh start.
        player.graph.Stop();
    }
}

// While paused every picture counts, and one that lacks those it was predicted from is never shown.
TEST(PlayGraph, StepsFindWhatWasLeftOut) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    // A sum that isn't among those of the clip gets the number behind the last one, 100. The check
    // for broken pictures at the end of the loop relies on this.
    const auto numberOf = [&](const std::string& sum) { return std::ranges::find(sums, sum) - sums.begin(); };
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.graph.Get<CFrameDropping>().SetMode(DecodeMode::KeyFrames);
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    player.pause();
    // From 10 play goes forward and meets the key frame 25. From 90 there is none ahead, as the
    // next would be 100, so play is turned round and meets 75.
    for (const int from : {10, 90}) {
        SCOPED_TRACE(from);
        ASSERT_EQ(player.position.SetCurrentFrameNum(from), 1);
        // Neither 10 nor 90 is a key frame. They must appear all the same, though the player was
        // told to decode key frames alone.
        ASSERT_TRUE(player.waitForLast(sums[static_cast<std::size_t>(from)]));
        if (from == 90) {
            ASSERT_EQ(player.position.SetPlayDirection(PlayDirection::Backward), 1);
        }
        player.position.Pause(0);
        // Goes on until play has shown a key frame. The steps below then ask for its neighbours,
        // which this mode had left out.
        ASSERT_TRUE(player.waitForLastOf([&](const std::string& sum) { return numberOf(sum) % 25 == 0; }));
        player.pause();
        const auto at = numberOf(player.last());
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_EQ(numberOf(player.last()), at + 1);
        EXPECT_EQ(player.position.OneByOneBack(), 1);
        EXPECT_EQ(numberOf(player.last()), at);
        // Picture 65 by its time, 2600 milliseconds. It lies between the key frames 50 and 75, so
        // it too needs pictures that play alone would skip.
        ASSERT_EQ(player.position.SetPlayedTimeEx(65 * 40), 1);
        EXPECT_TRUE(player.waitForLast(sums[65]));
        // Nothing was taken since the start of the round, so this looks at the pictures of seeks,
        // play and steps alike.
        for (const std::string& sum : player.take()) EXPECT_LT(numberOf(sum), 100) << "a broken picture";
    }
}

// Each of them stands for the pictures between it and the next. When all are wanted again, play goes on
// behind the one that is shown.
TEST(PlayGraph, KeyFramesAlonePassInTime) {
    // The groups of this record are twice as long as those of the plain one. A key frame therefore
    // stands for 50 pictures of 40 milliseconds, or two seconds.
    constexpr int kGroup = 50;
    for (const int direction : {PlayDirection::Forward, PlayDirection::Backward}) {
        SCOPED_TRACE(direction);
        // Switches between the test and the function that governs the clock, which reads them on
        // another thread. They are declared before the player, so they are still there while it is
        // being destroyed.
        std::atomic<bool> isFast = false, shallRest = false, rests = false, endsAtOther = false;
        GraphPlayer player;
        const auto isAtKey = [&] { return player.position.GetCurrentFrameNum() % kGroup == 0; };
        // Time stands still until enough is decoded, while the test looks, and in the end at the first
        // picture that is no key frame.
        player.clock.waitAlwaysFor([&] {
            // The answer to shallRest: once rests is true, the clock has seen the request and time
            // stands still. The result of this function says whether time may pass.
            rests = shallRest.load();
            return !rests && (!isFast || player.graph.Get<CPlayMethod>().IsDecodedAhead()) &&
                   (!endsAtOther || isAtKey());
        });
        player.open(testkit::clip("numbers.zav"));
        player.play();
        ASSERT_EQ(player.position.SetCurrentFrameNum(100 * kGroup), 1);
        // Play runs on after the seek and may be past the key frame by the time the test looks, so
        // a later number will do as well.
        ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() >= 100 * kGroup; }));
        if (direction == PlayDirection::Backward) {
            ASSERT_EQ(player.position.SetPlayDirection(direction), 1);
        }
        player.graph.SetDecodeMode(DecodeMode::KeyFrames);
        player.graph.SetPlaySpeed(64);
        // The condition on decoding ahead is switched on only when play has come to a key frame in
        // the new mode.
        ASSERT_TRUE(player.waitFor(isAtKey));
        isFast = true;
        player.take();
        ASSERT_TRUE(player.waitForPictures(61));  // the first ones may have been queued before
        const auto times = player.times();
        // The 40 gaps between picture 20 and picture 60 are averaged. Two seconds at 64 times the
        // speed make 2,000,000 / 64 = 31,250 microseconds for each gap, give or take 1,000.
        EXPECT_NEAR(static_cast<double>(times[60] - times[20]) / 40, 2e6 / 64, 1'000);

        shallRest = true;
        // The number below may be read only when time has stopped. Otherwise another key frame
        // could come between reading it and the change of the mode.
        EXPECT_TRUE(player.waitFor([&] { return rests.load(); }));
        const int shown = player.position.GetCurrentFrameNum();
        player.graph.SetDecodeMode(DecodeMode::Everything);
        player.graph.SetPlaySpeed(1);
        // Set before time is let go again. In the other order play could run past the first
        // picture that is no key frame, and the number checked below would be some later one.
        endsAtOther = true;
        isFast = shallRest = false;
        EXPECT_TRUE(player.waitFor([&] { return !isAtKey(); }));
        // If key frame 5050 is shown, forward play must go on with 5051 and backward play with
        // 5049. It may neither repeat the key frame nor jump to the next group.
        const int next = direction == PlayDirection::Forward ? shown + 1 : shown - 1;
        EXPECT_EQ(player.position.GetCurrentFrameNum(), next);
        // Lets time pass again, which otherwise would stand still at this picture while the player
        // is taken down.
        endsAtOther = false;
    }
}

// Others are decoded, too, to see whether there is time for them, but not shown.
TEST(PlayGraph, KeyFramesAloneLeaveTimeToTryTheOthers) {
    GraphPlayer player;
    static std::atomic<int> others;
    // The counter is static, so a second run of the test in the same process would begin with the
    // old value.
    others = 0;
    player.set(CallBack::VisibleDecode,
               [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t user) {
                   // The user value that comes with a callback is the player that set it.
                   if (reinterpret_cast<GraphPlayer*>(user)->position.GetCurrentFrameNum() % 50 != 0)
                       ++others;
               });
    player.open(testkit::clip("numbers.zav"));
    player.graph.SetDecodeMode(DecodeMode::KeyFrames);
    player.graph.SetPlaySpeed(4);
    player.play();
    const CFramePath& frames = player.graph.Get<CFramePath>();
    // A possible speed other than zero means that other pictures have been tried by now. Without
    // this wait the count of zero below could just mean that there was no trial yet.
    EXPECT_TRUE(player.waitFor([&] { return frames.PossibleSpeed() != 0; }));
    EXPECT_TRUE(player.waitForPictures(5));
    EXPECT_EQ(others, 0);
}

// Play of key frames alone is held up at another picture, which it decodes only to see how long that takes.
class TryingPlayer : public GraphPlayer {
public:
    // A picture in the middle of the second group, 25 to 49, so no key frame. Callbacks see it as
    // number 36, while positions and sums count from 0.
    static constexpr int kTried = 35;  // groups have 25, and the stream counts from 1

    // Leaves play standing at the tried picture: the demux callback stops at it, tells so with
    // hasStopped_ and waits for goesOn_. A test can therefore do its part at a moment that would
    // be hard to hit otherwise. hasStopped_ also lets the same picture pass when it is read a
    // second time.
    TryingPlayer() {
        set(CallBack::Demux, [](int, const unsigned char*, int, VEXO_DEMUX_INFO* frame,
                                const VEXO_DEMUX_INFO_EX*, intptr_t user) {
            auto& self = *reinterpret_cast<TryingPlayer*>(user);
            if (frame->number != kTried + 1 || self.hasStopped_) return;
            self.note([&] { self.hasStopped_ = true; });
            self.waitFor([&] { return self.goesOn_; });
        });
        open(testkit::clip("plain.zav"));
        graph.SetDecodeMode(DecodeMode::KeyFrames);
        graph.SetPlaySpeed(4);
        play();
        // The constructor returns only when the callback has stopped or the wait has failed. It
        // can't use ASSERT, which would have to return from the constructor.
        EXPECT_TRUE(waitFor([this] { return hasStopped_; }));
    }
    // The callback uses the two flags of this class, which are gone before the destructor of the
    // base class runs. Play has to end while they still exist.
    ~TryingPlayer() { graph.Stop(); }
    // Releases the callback. Whatever should happen while the picture is being tried must be done
    // before this call.
    void goOn() {
        note([this] { goesOn_ = true; });
    }

private:
    bool hasStopped_ = false, goesOn_ = false;
};

TEST(PlayGraph, FilmsHaveThePicturesThatPlayOnlyTries) {
    const testkit::TempFolder folder;
    const auto film = folder / "film.avi";
    TryingPlayer player;
    auto& recording = player.graph.Get<CPlayRecording>();
    // Recording begins while picture 35 is held. The film can't begin in the middle of that group,
    // so it holds the pictures from key frame 50 to 99, which makes 50.
    ASSERT_EQ(recording.Start(film.c_str(), VEXO_RECORD_AVI_MPEG4, {}), 1);
    player.goOn();
    ASSERT_TRUE(player.waitForEnd());
    // The film is read as a whole below, so the recording has to be over first.
    EXPECT_EQ(recording.Stop(), 1);
    EXPECT_EQ(testkit::pictureSums(film).size(), 50u) << "from the next key frame on";
}

TEST(PlayGraph, SeeksShowThePictureThatPlayOnlyTries) {
    TryingPlayer player;
    // The target is the very picture that the source is holding for a trial. It must now be shown
    // and not just be decoded and dropped.
    ASSERT_EQ(player.position.SetCurrentFrameNum(TryingPlayer::kTried), 1);
    // Gives the player a tick of its clock with the seek before the list is emptied, so that the
    // first picture after goOn is the sought one and not one from before.
    player.clock.waitForTick();
    player.take();
    player.goOn();
    ASSERT_TRUE(player.waitForPictures(1));
    // The sums count from 0 like SetCurrentFrameNum, so the same number serves for both.
    EXPECT_EQ(player.take().front(), testkit::pictureSums(testkit::clip("plain.h264"))[TryingPlayer::kTried]);
}

// What goes into a file isn't there for the pictures behind it.
TEST(PlayGraph, ShowsNoBrokenPictureBehindARecording) {
    const Sums sums = testkit::pictureSums(testkit::clip("camera.h264"));
    const testkit::TempFolder folder;
    // first is the number of the first frame read after the callback was set. isInsideGroup is 0
    // at the beginning, 1 while the source is held and 2 when it has been let go.
    static std::atomic<int> first, isInsideGroup;
    first = -1;
    isInsideGroup = 0;
    GraphPlayer player;
    auto& recording = player.graph.Get<CPlayRecording>();
    player.open(testkit::clip("camera1.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    // Play pauses before the recording starts, and the callback is set during the pause, so the
    // count of first begins with the recording.
    player.pause();
    ASSERT_EQ(recording.Start((folder / "copy.zav").c_str(), VEXO_RECORD_ZAV, {}), 1);
    player.set(CallBack::Demux, [](int, const unsigned char*, int, VEXO_DEMUX_INFO* frame,
                                   const VEXO_DEMUX_INFO_EX*, intptr_t) {
        if (first < 0) first = frame->number;
        // Lets at least 30 frames go into the file, and then holds at a number that leaves 10 when
        // divided by 25. If first is 7, frames from 37 on are possible and 60 is the one. This is
        // the middle of a group, with no key frame near.
        if (isInsideGroup != 0 || frame->number < first + 30 || frame->number % 25 != 10) return;
        isInsideGroup = 1;
        // Blocks the source for as long as the value is 1. The store of 2 and the notification
        // below end this.
        isInsideGroup.wait(1);
    });
    player.position.Pause(0);
    ASSERT_TRUE(player.waitFor([] { return isInsideGroup == 1; }));
    // The recording ends while the source stands inside a group. The pictures behind this place
    // need earlier ones that went into the file without being decoded for the screen.
    EXPECT_EQ(recording.Stop(), 1);
    // 2 and not 0, since 0 would let the callback hold the source again at the next such frame.
    // The notification is needed because a waiting thread need not notice the new value by itself.
    isInsideGroup = 2;
    isInsideGroup.notify_all();
    ASSERT_TRUE(player.waitForPictures(100));
    // A picture that was decoded without those it needs has a sum that the whole clip doesn't
    // contain.
    for (const std::string& sum : player.take()) EXPECT_NE(std::ranges::find(sums, sum), sums.end());
}

TEST(PlayGraph, TheNumberAtTheEndIsThatOfThePicture) {
    // With B pictures the order in the file is not that on the screen, so the last frame of the
    // file need not be the last picture shown. The plain clip serves as the simple case.
    for (const char* const name : {"plain", "bframes"}) {
        SCOPED_TRACE(name);
        GraphPlayer player;
        player.open(testkit::clip((std::string(name) + ".zav").c_str()));
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        player.pause();
        const std::string last = player.last();
        const int number = player.position.GetCurrentFrameNum();
        // Leads away from the end first. Otherwise the last picture would still be the one shown,
        // and the wait below would prove nothing about the number.
        ASSERT_EQ(player.position.SetCurrentFrameNum(20), 1);
        ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == 20; }));
        ASSERT_EQ(player.position.SetCurrentFrameNum(number), 1);
        EXPECT_TRUE(player.waitForLast(last));
    }
}

TEST(PlayGraph, StepsEndWithTheFile) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    // There is no picture behind the last one, so the step fails and leaves its reason in the last
    // error. The failure must not spoil the step back that follows.
    EXPECT_EQ(player.position.OneByOne(), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_NO_FRAME);
    EXPECT_EQ(player.position.OneByOneBack(), 1);
    // The clip has 100 pictures. Number 99 was shown at the end, so one step back leads to 98.
    EXPECT_EQ(player.last(), testkit::pictureSums(testkit::clip("plain.h264"))[98]);
    player.position.SetCurrentFrameNum(0);
    ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == 0; }));
    // The same limit at the other side: picture 0 has nothing before it.
    EXPECT_EQ(player.position.OneByOneBack(), 0);
}

TEST(PlayGraph, AStepForwardInBackwardPlayIsNoTurn) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    // In the first pass play is turned forward after the step, in the second it isn't. Both begin
    // with a pause and a seek to 50, as the pass before leaves the player running.
    for (const int next : {0, 1}) {
        player.position.Pause(1);
        player.position.SetCurrentFrameNum(50);
        ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == 50; }));
        // The direction is backward when the step forward comes. The step must go from 50 to 51
        // and leave that direction as it is.
        EXPECT_EQ(player.position.SetPlayDirection(1), 1);
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), 51);
        // Whoever turns round now goes on forward, who doesn't goes back.
        EXPECT_TRUE(next == 1 || player.position.SetPlayDirection(0) == 1);
        const int at = player.position.GetCurrentFrameNum();
        player.take();
        player.position.Pause(0);
        ASSERT_TRUE(player.waitForPictures(5));
        // After the turn the number must have grown beyond 51. Without it play goes back from
        // there, so it must not have grown.
        EXPECT_EQ(player.position.GetCurrentFrameNum() > at, next == 0);
    }
}

TEST(PlayGraph, StepsGoOnFromWhatWasSought) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    player.pause();
    // No seek is awaited, so each step comes while play may still be on its way and has to count
    // from the target. For 70 the step leads to 71. Then (99 - 70) * 40 = 1160 milliseconds is
    // picture 29, and the step back leads to 28, which is 98 - 70.
    for (const int target : {70, 20, 45, 30}) {
        player.position.SetCurrentFrameNum(target);
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), target + 1);
        player.position.SetPlayedTimeEx((99 - target) * 40);
        EXPECT_EQ(player.position.OneByOneBack(), 1);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), 98 - target);
    }
}

TEST(PlayGraph, AStepWaitsForAsLongAsALongGroupTakes) {
    GraphPlayer player;
    // Slows down the reading by five milliseconds of real time for each frame. On the way to a
    // picture deep in a long group this adds up, for example to 2.5 seconds for 500 frames, and
    // the step has to wait that long.
    player.set(CallBack::Demux,
               [](int, const unsigned char*, int, VEXO_DEMUX_INFO*, const VEXO_DEMUX_INFO_EX*, intptr_t) {
                   std::this_thread::sleep_for(std::chrono::milliseconds(5));
               });
    player.open(testkit::clip("longgroup.zav"));
    player.play();
    player.position.SetCurrentFrameNum(500);
    EXPECT_EQ(player.position.OneByOneBack(), 1);
    EXPECT_EQ(player.position.GetCurrentFrameNum(), 499);
}

TEST(PlayGraph, StepsForwardStayForwardOverSeeks) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    player.pause();
    player.position.SetCurrentFrameNum(20);
    ASSERT_EQ(player.position.OneByOne(), 1);
    // The turn comes between two steps forward while play is paused. Neither the next step nor
    // those after the seeks may take it as a reason to go back.
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    ASSERT_EQ(player.position.OneByOne(), 1);
    // The range leads over key frame 50, so a target may be the beginning of a group or lie near
    // the end of one.
    for (int from = 30; from < 60; ++from) {
        player.position.SetCurrentFrameNum(from);
        // Here the seek is awaited, unlike in the test before, so the step begins from a picture
        // that has arrived.
        ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == from; }));
        ASSERT_EQ(player.position.OneByOne(), 1);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), from + 1);
    }
}

TEST(PlayGraph, AStepForwardFollowsBackwardPlayToTheBeginning) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(20));
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    // Looks for picture 0 before it waits for the end. The step below therefore starts where
    // backward play has really ended, and has to lead to 1 though the direction is still backward.
    ASSERT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == 0; }));
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(player.position.OneByOne(), 1);
    EXPECT_EQ(player.position.GetCurrentFrameNum(), 1);
}

TEST(PlayGraph, TurnsRoundWhereASeekLeads) {
    Sums before = testkit::pictureSums(testkit::clip("plain.h264"));
    // Keeps pictures 0 to 69 although play turns at 75. What is shown right at the turn is left
    // open, and the run down from 69 has to be complete.
    before.resize(70);
    std::ranges::reverse(before);
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(5));
    EXPECT_EQ(player.position.SetPlayedTimeEx(75 * 40), 1);
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    // The last element is picture 0. Play has shown at least five pictures before, so the one from
    // its beginning can't end this wait.
    ASSERT_TRUE(player.waitForLast(before.back()));
    const Sums shown = player.take();
    ASSERT_GE(shown.size(), before.size());
    // Compares from the end, because the list begins with the pictures of forward play. The check
    // above makes sure that it is long enough.
    EXPECT_TRUE(std::equal(before.rbegin(), before.rend(), shown.rbegin()));
}

TEST(PlayGraph, SeeksFindEveryPicture) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));  // it would still come after a pause
    // From here on only seeks bring pictures, so each picture in the list can be put down to one
    // of them.
    player.pause();
    std::vector<int> targets(sums.size());
    std::iota(targets.begin(), targets.end(), 0);
    // A fixed seed, so that a failure can be repeated with the same order of jumps.
    std::ranges::shuffle(targets, std::mt19937(7));
    // Adds a run forward in uneven steps: 0, 1, 3, 7, 15, 22, 27, 28, 30 and so on. Short steps
    // stay within a group, longer ones lead into the next.
    for (int target = 0; target < 100; target += 1 + target % 9) targets.push_back(target);  // a slow drag
    for (const int target : targets) {
        player.take();
        // Odd targets are sought by number and even ones by time. The extra 10 milliseconds lie
        // within the picture: for 2 the time is 90, between its beginning at 80 and that of
        // picture 3 at 120.
        ASSERT_EQ(target % 2 ? player.position.SetCurrentFrameNum(target)
                             : player.position.SetPlayedTimeEx(target * 40 + 10),
                  1);
        ASSERT_TRUE(player.waitForPictures(1)) << target;
        // The list must hold the sought picture and nothing else, so a picture shown on the way to
        // it would fail here too.
        EXPECT_EQ(player.take(), Sums{sums[static_cast<std::size_t>(target)]}) << target;
        EXPECT_EQ(player.position.GetCurrentFrameNum(), target);
    }
}

// A function of the caller's that takes its time holds up no seek, also where the picture is still at hand.
TEST(PlayGraph, ShowsPicturesOnThreadsOfItsOwn) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(30));
    // Play has shown some thirty pictures by now, so those just before the present one can be
    // expected still to be at hand.
    player.pause();
    static std::thread::id caller;
    static std::atomic<bool> isHere;
    static std::atomic<int> calls;
    caller = std::this_thread::get_id();
    isHere = false;
    calls = 0;
    player.set(CallBack::Display, [](int, const unsigned char*, int, int, int, int, int, intptr_t) {
        // Stays true once a single call has come on the thread of the test, whatever calls follow.
        isHere = isHere || std::this_thread::get_id() == caller;
        ++calls;
    });
    const int at = player.position.GetCurrentFrameNum();
    EXPECT_EQ(player.position.SetCurrentFrameNum(at - 3), 1);
    // There is no wait before this check: the number of a picture at hand must be right as soon as
    // the seek returns.
    EXPECT_EQ(player.position.GetCurrentFrameNum(), at - 3) << "at once";
    EXPECT_EQ(player.position.OneByOneBack(), 1);
    EXPECT_EQ(player.position.OneByOne(), 1);
    while (player.position.GetCurrentFrameNum() < at + 3) ASSERT_EQ(player.position.OneByOne(), 1);
    // One seek, one step back, one step forward and six more steps from at - 3 to at + 3 make nine
    // moves. The test is content with seven calls for them.
    EXPECT_GE(calls, 7);
    EXPECT_FALSE(isHere);
}

TEST(PlayGraph, DraggingShowsPicturesOnTheWayAndEndsAtTheLastOne) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    player.position.Pause(1);
    std::size_t onTheWay = 0;
    // Positive steps drag from 0 upward, negative ones from 99 downward. Each ends close to where
    // the next one may have to begin or at the other side of the record.
    for (const int step : {1, 7, -1, -9, 3}) {
        SCOPED_TRACE(step);
        const int from = step > 0 ? 0 : 99;
        int target = from;
        player.take();
        for (; target >= 0 && target < 100; target += step) {
            EXPECT_EQ(player.position.SetCurrentFrameNum(target), 1);
            // Real time, so that the player can get some pictures out between two targets.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        // The loop leaves target one step outside the record, so the last one sought is a step
        // back from it. With 7 it ends at 105 and the last was 98, with -9 it ends at -9 and the
        // last was 0.
        const std::string& last = sums[static_cast<std::size_t>(target - step)];
        ASSERT_TRUE(player.waitForLast(last));
        // Nothing comes after it.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        EXPECT_EQ(player.last(), last);
        EXPECT_EQ(player.position.GetCurrentFrameNum(), target - step);
        // The last picture of a drag is the one it ends at. All others in the list were shown on
        // the way.
        onTheWay += player.take().size() - 1;
    }
    EXPECT_GT(onTheWay, 0U);  // not each time: what takes too long gives way to the newest one
}

TEST(PlayGraph, ASoughtPictureComesAlthoughPlayPauses) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    for (const int target : {70, 20, 45}) {
        // While the player is held it can't act on any of the calls below. On release it finds
        // them all at once: play was let go, sought twice and paused again. The second target
        // counts, and the pause must not swallow it.
        player.hold();
        player.position.Pause(0);
        player.position.SetCurrentFrameNum(5);
        player.position.SetCurrentFrameNum(target);
        player.position.Pause(1);
        player.release();
        EXPECT_TRUE(player.waitForLast(sums[static_cast<std::size_t>(target)]));
        EXPECT_TRUE(player.waitFor([&] { return player.position.GetCurrentFrameNum() == target; }));
    }
}

// Whoever gets the picture needs no later call to know. Nor does who gets sound of a record that has none.
TEST(PlayGraph, ASeekIsOverWithThePictureThatItLedTo) {
    struct Player : GraphPlayer {
        // The callback writes to the list below, which is destroyed before the base class is. So
        // play has to end here.
        ~Player() { graph.Stop(); }
        std::vector<std::pair<int, bool>> told;  // where play was, and whether it was on its way
    };
    const auto whole = testkit::readFile(testkit::clip("plain.zav"));
    // Everything in the record that is no picture, in its old order, becomes a record of its own.
    std::vector<std::uint8_t> sound;
    for (const auto frame : testkit::framesOf(whole))
        if (!testkit::isPicture(frame)) sound.insert(sound.end(), frame.begin(), frame.end());
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "sound.zav", sound);
    for (const auto& path : {testkit::clip("plain.zav"), folder / "sound.zav"}) {
        SCOPED_TRACE(path);
        Player player;
        player.set(CallBack::VisibleDecode,
                   [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t user) {
                       // The user value is a pointer to the base class, so it is read as such
                       // first and then cast down to the derived player.
                       auto& self = static_cast<Player&>(*reinterpret_cast<GraphPlayer*>(user));
                       const int time = self.graph.Get<CPlayMethod>().GetPlayingFrameRecord().time;
                       // note guards the list, since the test looks at it from its own thread in
                       // waitFor.
                       self.note([&] { self.told.emplace_back(time / 1000, self.position.IsSeeking()); });
                   });
        player.open(path);
        player.play();
        ASSERT_TRUE(player.waitFor([&] { return !player.told.empty(); }));
        // Held and paused, the player adds nothing new, so the list can be emptied and then holds
        // what comes after the seeks alone.
        player.hold();
        player.pause();
        player.note([&] { player.told.clear(); });
        // Two seeks without a picture between them. The second replaces the first, so play is on
        // its way until it reaches second 3.
        for (const int second : {1, 3}) {
            const VEXO_TIME time{2024, 3, 15, 9, 0, second, 0};
            const bool hasPictures = path == testkit::clip("plain.zav");  // without them there are no dates
            EXPECT_EQ(hasPictures ? player.position.SetPlayedAbsTime(&time)
                                  : player.position.SetPlayedTimeEx(second * 1000),
                      1);
            EXPECT_TRUE(player.position.IsSeeking());
        }
        player.position.Pause(0);
        player.release();
        // The first frame that is told as no longer seeking ends the wait. The list is read
        // without note below, so the graph stops before that.
        ASSERT_TRUE(player.waitFor([&] { return !player.told.empty() && !player.told.back().second; }));
        player.graph.Stop();
        // Frames of any other second that come out on the way must still be told as seeking, and
        // those of second 3 as arrived.
        for (const auto& [second, isSeeking] : player.told) EXPECT_EQ(isSeeking, second != 3);
    }
}

// The seek comes while a picture from before is being shown, the pause before the sought one is decoded.
TEST(PlayGraph, APictureFromBeforeEndsNoSeek) {
    // What the callbacks share with the test. Their user value points to this stage and not to the
    // player, which is why the test has a set function of its own.
    struct Stage {
        GraphPlayer player;
        bool isSought = false, isReading = false, isPaused = false;
    } stage;
    GraphPlayer& player = stage.player;
    // Function is deduced from the id alone. type_identity_t keeps the second parameter out of the
    // deduction, so that a lambda without captures can be converted to the pointer type that the
    // id asks for.
    const auto set = [&]<typename Function>(CallBackId<Function> id,
                                            std::type_identity_t<Function> function) {
        player.graph.Properties().SetCallBack(id.number, reinterpret_cast<AnyFunction>(function),
                                              reinterpret_cast<std::intptr_t>(&stage));
    };
    set(CallBack::Display, [](int, const unsigned char*, int, int, int, int, int, intptr_t user) {
        Stage& on = *reinterpret_cast<Stage*>(user);
        // The exchange makes this happen once, with the first picture. The seek thus comes from
        // inside the display callback, while that picture is being shown.
        if (!std::exchange(on.isSought, true)) on.player.position.SetCurrentFrameNum(70);
    });
    set(CallBack::Demux,
        [](int, const unsigned char*, int, VEXO_DEMUX_INFO* frame, const VEXO_DEMUX_INFO_EX*, intptr_t user) {
            Stage& on = *reinterpret_cast<Stage*>(user);
            // Other frames pass, and so do the first ones of the file. From number 50 on the
            // source waits here, so the sought picture can't be decoded before the test has
            // paused.
            if (frame->type != 1 || frame->number < 50) return;
            on.player.note([&] { on.isReading = true; });
            on.player.waitFor([&] { return on.isPaused; });
        });
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitFor([&] { return stage.isReading; }));
    // Lets 0.2 seconds of the player's clock go by, the time of five pictures, while the source is
    // held. If the picture from before could end the seek, it would have done so before the pause.
    const std::int64_t now = player.clock.Now();
    ASSERT_TRUE(player.waitFor([&] { return player.clock.Now() > now + 200'000; }));
    player.position.Pause(1);
    player.note([&] { stage.isPaused = true; });
    EXPECT_TRUE(player.waitForLast(testkit::pictureSums(testkit::clip("plain.h264"))[70]));
}

// Play pauses before the source has turned round. What is sought then is still at hand.
TEST(PlayGraph, APictureSoughtAfterATurnStays) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(30));
    ASSERT_EQ(player.position.SetPlayDirection(1), 1);
    // The list wasn't emptied since the start, so these are 35 in all: the way forward and a few
    // pictures of the way back.
    ASSERT_TRUE(player.waitForPictures(35));
    // Both turn and pause come while the player is held, so the source has not followed the second
    // turn when the next picture is sought.
    player.hold();
    ASSERT_EQ(player.position.SetPlayDirection(0), 1);
    // A turn is not a seek, even if the player has to go to another place for it.
    EXPECT_FALSE(player.position.IsSeeking());
    player.position.Pause(1);
    player.take();
    player.position.SetCurrentFrameNum(10);
    player.release();
    EXPECT_TRUE(player.waitForLast(sums[10]));
    // The picture of the turn comes before the sought one or not at all.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_EQ(player.last(), sums[10]);
}

// The step back had gone to another place for itself.
TEST(PlayGraph, ShowsWhereAPartBeginsWhilePaused) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    player.position.Pause(1);
    // Picture 75 begins a group, so the step back to 74 needs the whole group before it, from 50
    // on.
    player.position.SetCurrentFrameNum(75);
    ASSERT_TRUE(player.waitForLast(sums[75]));
    ASSERT_EQ(player.position.OneByOneBack(), 1);
    CPlayInfo::TimeInfo times;
    ASSERT_EQ(player.info.GetTimeInfo(&times), 1);
    // One second behind the beginning of the record. At 25 pictures a second this is picture 25,
    // which has to appear although play is paused and the source was last somewhere else.
    const std::uint32_t begin = times.first + 1;
    ASSERT_EQ(player.position.PlayPart({begin, begin + 1, SeekKind::AbsTime}), 1);
    EXPECT_TRUE(player.waitForLast(sums[25]));
}

TEST(PlayGraph, DecodesEnoughAheadToKeepTheSoundGoing) {
    GraphPlayer player;
    player.open(testkit::clip("plain.zav"));
    player.play();
    player.position.Pause(1);
    player.position.SetCurrentFrameNum(40);
    // Value 3 is the number of decoded pictures that wait to be shown. It has to reach four even
    // while a pause keeps any of them from being used up.
    EXPECT_TRUE(player.waitFor([&] { return player.stream.GetBufferValue(3) >= 4; }));
}

// Some pictures are shown before the key frame that they follow in the file.
void findTheWayInOpenGroups(const char* record, const char* clip) {
    const Sums sums = testkit::pictureSums(testkit::clip(clip));
    // The place on the screen, from 0. A sum that the clip doesn't contain gets the place behind
    // the last picture.
    const auto placeOf = [&](const std::string& sum) {
        return static_cast<int>(std::ranges::find(sums, sum) - sums.begin());
    };
    GraphPlayer player;
    player.open(testkit::clip(record));
    player.play();
    player.position.Pause(1);
    const auto goTo = [&](int number) {
        player.take();
        player.position.SetCurrentFrameNum(number);
        // Numbers are those of the file, places those on the screen.
        return player.waitForLastOf([&](const auto& sum) { return std::abs(placeOf(sum) - number) <= 3; });
    };
    // Each target is one before the last, so every group is entered from its end and left over its
    // beginning.
    for (int target = 95; target > 0; --target) ASSERT_TRUE(goTo(target)) << target;
    for (int from = 22; from < 32; ++from) {  // over the beginning of a group
        SCOPED_TRACE(from);
        ASSERT_TRUE(goTo(from));
        // Counts down from the place of the present picture to 0, filled from the back: at place 3
        // the list is 3, 2, 1, 0. The present picture belongs to it, as backward play shows it
        // once more.
        std::vector<int> expected(static_cast<std::size_t>(placeOf(player.last())) + 1);
        std::iota(expected.rbegin(), expected.rend(), 0);
        // Comes after the present picture was looked up and before the turn, so the list begins
        // with what the turn brings.
        player.take();
        player.position.SetPlayDirection(1);
        player.position.Pause(0);
        ASSERT_TRUE(player.waitForPictures(1));
        ASSERT_TRUE(player.waitForEnd());
        std::vector<int> shown;
        for (const std::string& sum : player.take()) shown.push_back(placeOf(sum));
        EXPECT_EQ(shown, expected);
        // Back to a paused player in forward direction, as goTo found it in the first round.
        player.position.Pause(1);
        player.position.SetPlayDirection(0);
    }
}

TEST(PlayGraph, FindsItsWayInOpenGroups) {
    findTheWayInOpenGroups("opengroups.zav", "bframes.h265");
    findTheWayInOpenGroups("opengroups4.zav", "opengroups.h264");
    findTheWayInOpenGroups("svac.zav", "svac.y4m");
}

// The decoder gets along with fewer threads when the next group begins, but the picture needs both groups.
TEST(PlayGraph, FindsWhatLeadsAnOpenGroupBehindALongOne) {
    const Sums sums = testkit::pictureSums(testkit::clip("longopengroups.h264"));
    GraphPlayer player;
    player.open(testkit::clip("longopengroups.zav"));
    player.play();
    player.position.Pause(1);
    VEXO_FRAME_POSITION key{};
    // Asks for the key frame that leads to the last frame of the file, which is the beginning of
    // the last group. The check below makes sure that the group before it, or those before it, are
    // long enough for this test.
    ASSERT_EQ(player.index.GetKeyFramePos(player.index.GetFileTotalFrames() - 1, 1, &key), 1);
    ASSERT_GE(key.number, 250);
    // The two frames right behind the key frame in the file. On the screen they may stand before
    // it and need pictures of the group before as well.
    for (int target = key.number + 1; target < key.number + 3; ++target) {
        // Goes back to the beginning each time, so that the way to the target doesn't start from
        // where the last one ended.
        player.position.SetCurrentFrameNum(0);
        ASSERT_TRUE(player.waitForLast(sums[0]));
        player.position.SetCurrentFrameNum(target);
        EXPECT_TRUE(player.waitForLastOf([&](const auto& sum) {
            // Compares a place on the screen with a number in the file, which lie up to three
            // apart here.
            return std::abs(std::ranges::find(sums, sum) - sums.begin() - target) <= 3;
        }));
        EXPECT_EQ(player.position.GetCurrentFrameNum(), target);
    }
}

// Cuts a record into its frames by the length that each one carries in its head. The record must
// begin with a frame and hold whole ones: the loop gets on by that length alone, so it may be
// neither zero nor more than is left. The frames are views and are good for as long as the bytes
// of the record stay where they are.
std::vector<std::span<const std::uint8_t>> framesOf(std::span<const std::uint8_t> record) {
    std::vector<std::span<const std::uint8_t>> frames;
    while (!record.empty()) {
        frames.push_back(
            record.first(Quzon::Infra::getLe<std::uint32_t>(&record[Quzon::Qzav::At::TotalLength])));
        record = record.subspan(frames.back().size());
    }
    return frames;
}
bool isSound(std::span<const std::uint8_t> frame) {
    return frame[Quzon::Qzav::At::Kind] == Quzon::Qzav::Kind::Audio;
}

TEST(PlayGraph, TheLastOfManySeeksCountsForSoundAlone) {
    const testkit::TempFolder folder;
    const auto record = testkit::readFile(testkit::clip("plain.zav"));
    // A record of sound without any picture, so no picture can decide when a seek is over.
    std::vector<std::uint8_t> sound;
    for (const auto& frame : framesOf(record))
        if (isSound(frame)) sound.insert(sound.end(), frame.begin(), frame.end());
    testkit::writeFile(folder / "sound.zav", sound);
    static std::atomic<int> firstHeard;
    static std::atomic<bool> holdsSource;
    GraphPlayer player;
    player.set(CallBack::Audio, [](int, const unsigned char*, int, int stamp, int, intptr_t) {
        // The stamp is stored only while firstHeard is -1, so it is that of the first sound after
        // a reset. A failed exchange overwrites none, which is why each call has a fresh one.
        int none = -1;
        firstHeard.compare_exchange_strong(none, stamp);
    });
    player.set(CallBack::Percent, [](int, int, intptr_t) {  // after each piece that was read
        // The exchange clears the flag, so the source sleeps once for each time the test sets it.
        if (holdsSource.exchange(false)) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    });
    player.open(folder / "sound.zav");
    player.play();
    player.position.PlayPart({});
    player.pause();
    player.position.SetPlayedTimeEx(0);
    // Two seconds are queued, and the source waits with the next piece. That must not be heard any more.
    ASSERT_TRUE(player.waitFor([&] { return player.stream.GetBufferValue(4) > 50; }));
    // Reset while play is paused and the queue is full. A stamp other than that of the last seek
    // would then come from the queue, from the piece the source is holding or from a seek that was
    // overtaken.
    firstHeard = -1;
    holdsSource = true;
    // Four seeks follow each other without a wait, to and fro. Of these the last alone, to 2000
    // milliseconds, may be heard.
    for (const int time : {3'000, 500, 3'500, 2'000}) player.position.SetPlayedTimeEx(time);
    player.position.Pause(0);
    EXPECT_TRUE(player.waitFor([] { return firstHeard >= 0; }));
    EXPECT_EQ(firstHeard, 2'000);

    player.position.Pause(1);
    player.position.SetPlayedTimeEx(1'000);
    EXPECT_TRUE(player.waitFor([&] { return player.position.GetPlayedTimeEx() == 1'000; }))
        << "before it plays";
}

// Long after a seek the decoder gets along with fewer threads.
TEST(PlayGraph, LosesNoPictureOfOpenGroupsAfterASeek) {
    const Sums sums = testkit::pictureSums(testkit::clip("opengroups.h264"));
    GraphPlayer player;
    player.open(testkit::clip("opengroups4.zav"));
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    for (const int target : {0, 25, 50}) {
        player.take();
        player.position.SetCurrentFrameNum(target);
        // The player stood at its end before the seek, so a first picture is awaited before the
        // new end.
        ASSERT_TRUE(player.waitForPictures(1));
        ASSERT_TRUE(player.waitForEnd());
        const Sums shown = player.take();
        ASSERT_LE(shown.size(), sums.size());
        // Compared from the end, since the first picture shown need not have the place on the
        // screen that its number in the file suggests. What follows must be the rest of the clip
        // without a gap.
        EXPECT_TRUE(std::equal(shown.rbegin(), shown.rend(), sums.rbegin())) << target;
    }
}

// Nor does the decoder get more threads, where a seek leads on within the group.
TEST(PlayGraph, LosesNoPictureOfOpenGroupsAfterGoingOn) {
    const Sums sums = testkit::pictureSums(testkit::clip("longopengroups.h264"));
    GraphPlayer player;
    player.open(testkit::clip("longopengroups.zav"));
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    // Play has just begun, and the target lies ahead in the same long group, so the player can
    // read on to it without starting anew.
    player.position.SetCurrentFrameNum(100);
    ASSERT_TRUE(player.waitForEnd());
    const Sums shown = player.take();
    ASSERT_GE(shown.size(), 150U);
    // Looks at the last 150 pictures, which come after the seek, and leaves open what was shown
    // before it.
    EXPECT_TRUE(std::equal(shown.end() - 150, shown.end(), sums.end() - 150));
}

// Pieces of any size, again and again while the port is full.
void push(CStreamInput& input, const std::vector<std::uint8_t>& stream) {
    // The pieces take no notice of where frames begin, so the player has to put them together. A
    // stream of 12,000 bytes goes in as 5,000, 5,000 and 2,000.
    constexpr std::size_t kPiece = 5'000;
    for (std::size_t at = 0; at < stream.size();) {
        const std::size_t length = std::min(kPiece, stream.size() - at);
        if (input.InputData(stream.data() + at, static_cast<int>(length)) == 1) {
            at += length;
        } else {
            // A full buffer is the one reason to try the same piece again. Any other error ends
            // this function, or the loop would go on with a piece that is never taken.
            ASSERT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_BUFFER_FULL);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
}

TEST(PlayGraph, PlaysWhatIsPushed) {
    const auto stream = testkit::readFile(testkit::clip("plain.zav"));
    for (const int mode : {OpenMode::RealTimeStream, OpenMode::FileStream}) {
        SCOPED_TRACE(mode);
        GraphPlayer player;
        // The mode is chosen before the stream is opened.
        ASSERT_EQ(player.stream.SetOpenMode(mode), 1);
        ASSERT_EQ(player.graph.OpenStream(100'000), 1);
        player.play();
        push(player.stream, stream);
        // With 0 this says that nothing more will be pushed, so play can use up what it has and
        // come to its end. With 1, as in another test below, it throws the contents away.
        player.graph.Properties().SetInt32(PropertyId::Flush, 0);
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.take(), testkit::pictureSums(testkit::clip("plain.h264")));
        player.graph.Stop();
        player.graph.CloseStream();
    }
}

TEST(PlayGraph, GoesBackOverOpenGroupsInWhatWasPushed) {
    GraphPlayer player;
    player.stream.SetOpenMode(OpenMode::FileStream);
    ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
    player.play();
    push(player.stream, testkit::readFile(testkit::clip("opengroups4.zav")));
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);
    // Nothing is pushed a second time, so the way back has to come from what the player has kept
    // of the stream.
    EXPECT_EQ(playBack(player), reversed(testkit::pictureSums(testkit::clip("opengroups.h264"))));
}

// A sender whose clock is wrong: play takes its speed, and neither falls behind nor runs dry.
TEST(PlayGraph, KeepsItsDelayToAnySender) {
    constexpr std::size_t kGathered = 4;   // pictures before play begins
    constexpr std::size_t kMostAhead = 4;  // decoded ones that wait to be shown
    const auto record = testkit::readFile(testkit::clip("plain.zav"));
    auto frames = framesOf(record);
    // The same record three times over makes 300 pictures. The views stay good, as the record
    // outlives them.
    for (int i = 0; i < 2; ++i) std::ranges::copy(framesOf(record), std::back_inserter(frames));
    // At 0.8 a picture is sent every 50,000 microseconds, at 1.2 every 33,333, while the stamps in
    // the record say 40,000 both times.
    for (const double rate : {0.8, 1.2}) {
        SCOPED_TRACE(rate);
        GraphPlayer player;
        ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
        std::vector<std::int64_t> sent;
        auto next = frames.begin();
        const auto send = [&] {
            // One frame goes in at least, then all sound up to the next picture. The time noted
            // behind the loop is thus one for each picture, and sent[i] belongs to picture i.
            do {  // a picture with its sound
                EXPECT_EQ(player.stream.InputData(next->data(), static_cast<int>(next->size())), 1);
            } while (++next != frames.end() && isSound(*next));
            sent.push_back(player.clock.Now());
        };
        player.clock.callAt(player.clock.Now(), [&] {
            // At once: play begins all the same when they take long to come, and this clock doesn't show
            // that.
            while (sent.size() < kGathered - 1) send();
            // With the loop above, the first call sends four pictures at once. Every later call
            // sends one, as enough have been sent by then.
            send();
            const std::size_t shown = player.times().size();
            // Enough is decoded when four pictures wait, or when all that were sent are either
            // shown or waiting. The function stays until then, so a slow machine doesn't make the
            // times on this clock any worse.
            const auto isDecoded = [&] {
                const auto waiting = static_cast<std::size_t>(player.stream.GetBufferValue(3));
                return waiting >= kMostAhead || shown + waiting == sent.size();
            };
            while (!isDecoded()) std::this_thread::yield();
            return next == frames.end() ? kNoTick
                                        : player.clock.Now() + static_cast<std::int64_t>(40'000 / rate);
        });
        player.play();
        ASSERT_TRUE(player.waitForPictures(300));
        const auto shown = player.times();
        // The delay from sending to showing may be 280,000 microseconds, or seven pictures. The
        // gap between two pictures may be 50,000, which is what the slower sender takes, so play
        // neither stalls nor lets a growing queue hold it back.
        for (std::size_t i = 1; i < 290; ++i) {  // the last ones come when nothing more is sent
            EXPECT_LE(shown[i] - sent[i], 280'000) << i;
            EXPECT_LE(shown[i] - shown[i - 1], 50'000) << i;
        }
    }
}

TEST(PlayGraph, GoesBackInWhatWasPushed) {
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    GraphPlayer player;
    player.stream.SetOpenMode(OpenMode::FileStream);
    ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
    player.play();
    push(player.stream, testkit::readFile(testkit::clip("plain.zav")));
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);

    // What isn't there changes nothing.
    ASSERT_TRUE(player.waitForPictures(10));
    // One minute lies far beyond the four seconds that were pushed. The seek has to fail, and the
    // complete list at the end of the play shows that it left no trace.
    EXPECT_EQ(player.position.SetPlayedTimeEx(60'000), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_POSITION);
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(player.take(), sums);

    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    ASSERT_TRUE(player.waitForPictures(sums.size()));
    EXPECT_EQ(player.take(), reversed(sums));
    EXPECT_EQ(player.position.SetPlayDirection(0), 1);
    // Turning forward at the beginning may bring pictures before the seek is made. Some may still
    // follow, so the comparison below uses the end of the list.
    player.take();
    EXPECT_EQ(player.position.SetPlayedTimeEx(2'600), 1);
    ASSERT_TRUE(player.waitForPictures(35));
    ASSERT_TRUE(player.waitForEnd());
    const Sums on = player.take();
    // 2600 milliseconds is picture 65, so 35 pictures are left up to 99. The wait for 35 makes
    // sure that the list has as many.
    EXPECT_TRUE(std::equal(sums.begin() + 65, sums.end(), on.end() - 35));
}

TEST(PlayGraph, ShowsNothingOldOnceTheStreamIsFlushed) {
    const auto stream = testkit::readFile(testkit::clip("plain.zav"));
    GraphPlayer player;
    player.stream.SetOpenMode(OpenMode::FileStream);
    ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
    player.play();
    player.pause();
    push(player.stream, stream);
    const auto hasPictures = [&] { return player.stream.GetBufferValue(3) > 2; };
    ASSERT_TRUE(player.waitFor(hasPictures));
    // A step during the pause takes a picture out of the queue. The queue is then awaited once
    // more, so the flush has decoded pictures to throw away after the player has been stepping.
    ASSERT_EQ(player.position.OneByOne(), 1);
    ASSERT_TRUE(player.waitFor(hasPictures));
    player.take();
    EXPECT_EQ(player.graph.Properties().SetInt32(PropertyId::Flush, 1), 1);
    // Checked without a wait: the decoded pictures must be gone when the call returns.
    EXPECT_EQ(player.stream.GetBufferValue(3), 0);
    player.position.Pause(0);
    push(player.stream, stream);
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);
    ASSERT_TRUE(player.waitForEnd());
    // The same stream is pushed a second time and has to appear exactly once. A picture left over
    // from the first time would stand in front and make the lists differ.
    EXPECT_EQ(player.take(), testkit::pictureSums(testkit::clip("plain.h264")));
}

// The first pictures of an open group would need the one before.
TEST(PlayGraph, ShowsNoBrokenPictureOnceTheSourceIsCleared) {
    const auto stream = testkit::readFile(testkit::clip("opengroups4.zav"));
    // A third of the bytes, wherever that falls, so the first part may end and the last part may
    // begin inside a frame or a group.
    const auto part = static_cast<std::ptrdiff_t>(stream.size() / 3);
    const Sums sums = testkit::pictureSums(testkit::clip("opengroups.h264"));
    GraphPlayer player;
    player.stream.SetOpenMode(OpenMode::FileStream);
    ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
    player.play();
    push(player.stream, {stream.begin(), stream.begin() + part});
    ASSERT_TRUE(player.waitForPictures(50));
    player.graph.Get<CNetStreamSource>().ClearBuffer();
    push(player.stream, {stream.end() - part, stream.end()});
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);
    ASSERT_TRUE(player.waitForEnd());
    const Sums shown = player.take();
    // The end of the stream must be reached. How many pictures are lost around the gap is left
    // open, as long as none of those shown is unknown to the clip.
    EXPECT_EQ(shown.back(), sums.back());
    for (std::size_t i = 0; i < shown.size(); ++i)
        EXPECT_NE(std::ranges::find(sums, shown[i]), sums.end()) << i << " of " << shown.size();
}

TEST(PlayGraph, PlaysEncryptedRecordsWithTheirKeyAlone) {
    static int refused;
    const auto key = testkit::readFile(testkit::clip("record.key"));
    for (const bool hasKey : {true, false}) {
        SCOPED_TRACE(hasKey);
        refused = 0;
        GraphPlayer player;
        player.set(CallBack::DigitalSign, [](int, int, int, intptr_t) { ++refused; });
        // The key is set before the record is opened, so it is there for the first frame.
        if (hasKey) player.graph.Get<CPlayKeys>().SetSecurityKey(key.data(), static_cast<int>(key.size()));
        player.open(testkit::clip("encrypted.zav"));
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.take(), hasKey ? testkit::pictureSums(testkit::clip("plain.h264")) : Sums{});
        // Without the key every frame is refused once. A hundred of the 200 are the pictures, the
        // others are sound.
        EXPECT_EQ(refused, hasKey ? 0 : 200) << "pictures and sound";
    }
}

// Without a picture, too, a record takes as long as it is.
TEST(PlayGraph, TimePassesThoughNothingIsDecoded) {
    const testkit::TempFolder folder;
    auto record = testkit::readFile(testkit::clip("plain.zav"));
    constexpr std::uint8_t kCodec[] = {0x81, 0, VideoCodec::H264Other, 25};
    // Each match gets another codec in its third byte. It then no longer fits the pattern, so the
    // next search can start at the same place and finds the one behind it.
    for (auto found = record.begin();; found[2] = VideoCodec::SVAC2) {
        found = std::search(found, record.end(), std::begin(kCodec), std::end(kCodec));
        if (found == record.end()) break;
    }
    testkit::writeFile(folder / "unknown.zav", record);
    const std::vector<std::uint8_t> wrongKey(32, 'x');
    const struct {
        const char* name;
        std::filesystem::path record;
        bool hasKey;
    } cases[] = {{"without its key", testkit::clip("encrypted.zav"), false},
                 {"with a wrong key", testkit::clip("encrypted.zav"), true},
                 {"in a codec that nothing here knows", folder / "unknown.zav", false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GraphPlayer player;
        if (c.hasKey)
            player.graph.Get<CPlayKeys>().SetSecurityKey(wrongKey.data(), static_cast<int>(wrongKey.size()));
        player.open(c.record);
        const std::int64_t start = player.clock.Now();
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // The record has 100 pictures of 40 milliseconds, four seconds in all. The check allows a
        // tenth less, in microseconds of the player's clock.
        EXPECT_GE(player.clock.Now() - start, 3'900'000);
        EXPECT_EQ(player.position.GetPlayPos(), 1.0F);
    }
}

TEST(PlayGraph, AKeyThatComesLaterHelpsAtOnce) {
    const auto key = testkit::readFile(testkit::clip("record.key"));
    GraphPlayer player;
    // Comes once, after a second of play without the key. Returning kNoTick keeps the clock from
    // calling it again.
    player.clock.callAt(player.clock.Now() + 1'000'000, [&] {
        player.graph.Get<CPlayKeys>().SetSecurityKey(key.data(), static_cast<int>(key.size()));
        return kNoTick;
    });
    player.open(testkit::clip("encrypted.zav"));
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264")), shown = player.take();
    ASSERT_GE(shown.size(), 25U);
    // Compares the last 25 pictures, which is the last group. How soon after the key the first
    // pictures come is left open.
    EXPECT_TRUE(std::equal(shown.rbegin(), shown.rbegin() + 25, sums.rbegin()));
}

// Its frames hold nothing to test a key with, and a wrong one would make noise of the sound. Only pictures
// that are encrypted, too, can tell.
TEST(PlayGraph, SoundIsSilentWithAWrongKey) {
    const testkit::TempFolder folder;
    const auto plain = testkit::readFile(testkit::clip("plain.zav")),
               encrypted = testkit::readFile(testkit::clip("encrypted.zav"));
    const auto pictures = framesOf(plain), sounds = framesOf(encrypted);
    // The two records are put together frame by frame, so the same index has to mean the same
    // frame in both.
    ASSERT_EQ(pictures.size(), sounds.size());
    std::vector<std::uint8_t> mixed;
    for (std::size_t i = 0; i < sounds.size(); ++i) {
        // Sound comes from the encrypted record and everything else from the plain one. In the
        // mixed record there are therefore no encrypted pictures that could tell whether the key
        // is right.
        const auto& frame = isSound(sounds[i]) ? sounds[i] : pictures[i];
        mixed.insert(mixed.end(), frame.begin(), frame.end());
    }
    testkit::writeFile(folder / "mixed.zav", mixed);
    const auto key = testkit::readFile(testkit::clip("record.key"));
    const std::vector<std::uint8_t> wrongKey(key.size(), 'x');
    // Counts samples, not calls. A sample is silent when it is zero and loud otherwise.
    struct Heard {
        std::atomic<std::size_t> loud = 0, silent = 0;
    };
    static Heard heard;
    const struct {
        std::filesystem::path record;
        bool isRight;
    } cases[] = {{testkit::clip("encrypted.zav"), true},
                 {testkit::clip("encrypted.zav"), false},
                 {folder / "mixed.zav", true}};
    for (const auto& [record, isRight] : cases) {
        SCOPED_TRACE(record.string() + (isRight ? ", the right key" : ", a wrong key"));
        heard.loud = heard.silent = 0;
        GraphPlayer player;
        player.set(CallBack::Audio, [](int, const unsigned char* pcm, int size, int, int, intptr_t) {
            // Samples have 16 bits, so the loop goes in pairs of bytes, and one byte other than
            // zero makes a sample loud. The conditional yields one of the two counters itself,
            // which is then raised.
            for (int i = 0; i + 1 < size; i += 2) ++(pcm[i] || pcm[i + 1] ? heard.loud : heard.silent);
        });
        const auto& used = isRight ? key : wrongKey;
        player.graph.Get<CPlayKeys>().SetSecurityKey(used.data(), static_cast<int>(used.size()));
        player.open(record);
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // A-law takes one byte for a sample, so the size of the file is the number of samples. All
        // of them must be heard, also with a wrong key, when they have to be zero.
        const std::size_t all = testkit::readFile(testkit::clip("tone.alaw")).size();
        EXPECT_EQ(heard.loud, isRight ? all : 0);
        EXPECT_EQ(heard.silent, isRight ? 0 : all);
    }
}

// A record of a car that counts its positions, one before each picture.
std::vector<std::uint8_t> recordOfACar(const char* clip) {
    std::vector<std::uint8_t> record;
    SGCallbacks callbacks;
    // The output of the muxer is appended to the same bytes as the copied frames, so the order of
    // the calls below decides the order in the record.
    callbacks.user = &record;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        auto& bytes = *static_cast<std::vector<std::uint8_t>*>(user);
        bytes.insert(bytes.end(), output->data, output->data + output->length);
    };
    const SGHandle muxer = SG_CreateHandle(SGContainer::ZAV, &callbacks);
    const auto pictures = testkit::readFile(testkit::clip(clip));
    std::uint32_t position = 0;
    for (const auto& bytes : framesOf(pictures)) {
        SGFrameInfo frame;
        frame.type = FrameType::Data;
        frame.subType = 10;
        // Points to the counter itself, so each data frame carries the value at the time of the
        // call. The first picture is preceded by 0 and the counter goes up after that. Sound is
        // copied without a position.
        frame.payload = reinterpret_cast<const std::uint8_t*>(&position);
        frame.payloadLength = sizeof position;
        if (!isSound(bytes)) {
            SG_InputFrame(muxer, &frame);
            ++position;
        }
        record.insert(record.end(), bytes.begin(), bytes.end());
    }
    SG_DestroyHandle(muxer);
    return record;
}

TEST(PlayGraph, PositionsComeInTheDirectionOfPlay) {
    const testkit::TempFolder folder;
    static std::vector<std::uint32_t> positions;
    for (const char* clip : {"plain.zav", "opengroups.zav", "longgroup.zav"}) {
        SCOPED_TRACE(clip);
        testkit::writeFile(folder / "car.zav", recordOfACar(clip));
        positions.clear();
        GraphPlayer player;
        player.set(CallBack::GPS, [](const unsigned char* data, int, intptr_t) {
            positions.push_back(Quzon::Infra::getLe<std::uint32_t>(data));
        });
        player.open(folder / "car.zav");
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // Takes the positions of forward play and leaves an empty list for the way back.
        std::vector<std::uint32_t> expected = std::exchange(positions, {});
        EXPECT_TRUE(std::ranges::is_sorted(expected));
        std::ranges::reverse(expected);
        expected.pop_back();  // it stands before the first group
        // The pictures it returns aren't needed here. It is called for the positions that come in
        // while the player goes back.
        playBack(player);
        player.graph.Stop();
        EXPECT_EQ(positions, expected);
    }
}

TEST(PlayGraph, TellsOfDamageAndPlaysOn) {
    const testkit::TempFolder folder;
    auto damaged = testkit::readFile(testkit::clip("plain.zav"));
    int frame = 0;
    // The picture count goes up only for frames that aren't sound, because the first condition is
    // checked before it. Pictures 2, 7, 12 and so on up to 97 are hit, 20 of the 100. The damage
    // is 20 bytes in the middle of a frame, so its head and its length stay as they were.
    for (const auto& bytes : framesOf(damaged))
        if (!isSound(bytes) && frame++ % 5 == 2)
            std::fill_n(damaged.begin() + (bytes.data() - damaged.data()) + bytes.size() / 2, 20,
                        std::uint8_t{0x55});
    testkit::writeFile(folder / "damaged.zav", damaged);
    static std::atomic<int> errors;
    // The dispatcher is shared by the whole process. The callback would outlive this test, so it
    // is taken out again at the end.
    auto& statistics = MessageDispatcher::GetInstance();
    statistics.RegisterStatisticCallback(
        5,
        [](int, int kind, int value, intptr_t) { errors += kind == StatisticKind::DecodeError && value < 0; },
        0);
    const std::vector<std::uint8_t> wrongKey(32, 'x');
    for (const auto& record : {folder / "damaged.zav", testkit::clip("encrypted.zav")}) {
        SCOPED_TRACE(record);
        errors = 0;
        GraphPlayer player;
        // The key is set for both records. The damaged one isn't encrypted and has to play as if
        // there were none.
        player.graph.Get<CPlayKeys>().SetSecurityKey(wrongKey.data(), static_cast<int>(wrongKey.size()));
        player.open(record);
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // The errors may be told after the last picture, so they are awaited. Of the 20 damaged
        // pictures at least ten have to be noticed.
        EXPECT_TRUE(player.waitFor([] { return errors >= 10; }));
        // Damage inside a picture doesn't take it away, so all 100 are shown. With the wrong key
        // there is nothing to show.
        EXPECT_EQ(player.take().size(), record.filename() == "damaged.zav" ? 100U : 0U);
    }
    statistics.RegisterStatisticCallback(5, nullptr, 0);
}

TEST(PlayGraph, PlaysWhatIsWholeOfADamagedRecord) {
    const testkit::TempFolder folder;
    auto record = testkit::readFile(testkit::clip("plain.zav"));
    const Sums sums = testkit::pictureSums(testkit::clip("plain.h264"));
    // The second group of pictures loses a part in its middle, the last one its end.
    std::fill_n(record.begin() + static_cast<std::ptrdiff_t>(record.size() * 3 / 8), 3'000,
                std::uint8_t{0x55});
    // Each of the four groups is taken as about a quarter of the bytes. 3/8 is then the middle of
    // the second one, and cutting at 7/8 leaves about half of the last.
    record.resize(record.size() * 7 / 8);
    testkit::writeFile(folder / "damaged.zav", record);
    GraphPlayer player;
    player.open(folder / "damaged.zav");
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const Sums shown = player.take();
    // Some pictures of the second group and the end of the last may be missing, but not more than
    // that. The checks below rely on a list of this length.
    EXPECT_GT(shown.size(), 80U);
    EXPECT_TRUE(std::equal(sums.begin(), sums.begin() + 25, shown.begin()));
    // Looks for pictures 50 to 79 in one unbroken run, the third group and the beginning of the
    // last. The search returns a range of 30 if it finds them and an empty one if not.
    EXPECT_TRUE(std::ranges::search(shown, std::span(sums).subspan(50, 30)).size() == 30)
        << "whole groups behind the damage";
}

}  // namespace
