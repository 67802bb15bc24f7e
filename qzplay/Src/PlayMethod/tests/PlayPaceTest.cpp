/*
 * Checks the arithmetic of time without a screen or a running clock, with moments passed in by
 * hand. A PlayPace keeps the moment at which the next picture is due: GoOn adds a stay,
 * GoOnInstead corrects one that was guessed, and pauses, changes of speed and seeks shift or void
 * what is left of it. The stays themselves come from stayUntil, which compares two neighbouring
 * records, and from the queue's CountStay, which is given such pairs in turn.
 */
#include "qzplay/Src/PlayMethod/PlayPace.h"

#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "qzplay/Src/PlayMethod/PlayQueue.h"

namespace qzplay {
namespace {

// Times are in microseconds, as are the stays that are compared with them.
constexpr std::int64_t kMs = 1'000;

TEST(PlayPace, TellsWhenTheNextPictureIsDue) {
    // A case changes the pace that the loop below has set up, then names the present and the
    // moment expected. "late pictures catch up", for instance, adds a second stay: 1000 + 40 + 40
    // = 1080 ms, which holds even at 1900. At 90 seconds so much lateness is forgiven and the
    // present counts.
    const struct {
        const char* name;
        std::function<void(PlayPace&)> play;  // behind a picture that was due at 1000 ms and stays for 40
        std::int64_t now, want;               // ms
    } cases[] = {
        {"in time", [](PlayPace&) {}, 1'040, 1'040},
        {"late pictures catch up", [](PlayPace& pace) { pace.GoOn(40 * kMs); }, 1'900, 1'080},
        {"but not for ever", [](PlayPace&) {}, 90'000, 90'000},
        {"what wasn't there isn't late", [](PlayPace& pace) { pace.Rest(); }, 1'900, 1'900},
        {"a seek leads elsewhere", [](PlayPace& pace) { pace.Restart(); }, 1'010, 1'010},
        {"the next one stays away for long",
         [](PlayPace& pace) {
             pace.Rest();
             // The stay is counted from when the picture was due and not from now: 1000 + 1000 =
             // 2000 ms, which is still ahead at 1900.
             pace.GoOnInstead(1'000 * kMs, 1'900 * kMs);
         },
         1'900, 2'000},
        {"it is due sooner than thought", [](PlayPace& pace) { pace.GoOnInstead(20 * kMs, 1'015 * kMs); },
         1'015, 1'020},
        {"… and comes too late for that", [](PlayPace& pace) { pace.GoOnInstead(20 * kMs, 1'030 * kMs); },
         1'030, 1'030},
        {"at half the speed from the middle on", [](PlayPace& pace) { pace.Stretch(1'020 * kMs, 2); }, 1'020,
         1'060},
        {"play paused in the middle",
         [](PlayPace& pace) {
             // At 1020 ms half of the 40 ms is left. Neither Rest nor a look at the clock during
             // the pause may use it up, so play goes on at 5000 and the picture is due at 5020.
             pace.Pause(1'020 * kMs);
             pace.Rest();
             pace.Look(1'900 * kMs, 0);
             pace.Resume(5'000 * kMs);
         },
         5'000, 5'020},
        {"… and told only then how long the picture stays",
         [](PlayPace& pace) {
             pace.Pause(1'020 * kMs);
             // The longer stay replaces the guess of 40 ms. Of its 10'000 ms, 20 had passed before
             // the pause, so 9'980 are left and 5000 + 9980 = 14'980.
             pace.GoOnInstead(10'000 * kMs, 1'030 * kMs);
             pace.Resume(5'000 * kMs);
         },
         5'000, 14'980},
        {"… and chose half the speed",
         [](PlayPace& pace) {
             pace.Pause(1'020 * kMs);
             // Stretches the 20 ms that were left at the pause to 40. The moment given lies within
             // the pause and takes nothing away.
             pace.Stretch(3'000 * kMs, 2);
             pace.Resume(5'000 * kMs);
         },
         5'000, 5'040},
        {"… and another picture",
         [](PlayPace& pace) {
             pace.Pause(1'020 * kMs);
             // Voids the 20 ms that were left, so the new picture is due as soon as play goes on.
             pace.Restart();
             pace.Resume(5'000 * kMs);
         },
         5'000, 5'000},
        {"drawing took long for once", [](PlayPace& pace) { pace.Excuse(70 * kMs); }, 1'100, 1'110},
    };
    for (const auto& c : cases) {
        PlayPace pace;
        pace.WaitUntil(1'000 * kMs);
        // The stay is marked as a guess, which the cases with GoOnInstead then correct.
        pace.GoOn(40 * kMs, true);
        c.play(pace);
        // Due is asked after Look has been told the present, since lateness is judged there.
        pace.Look(c.now * kMs, 0);
        EXPECT_EQ(pace.Due(), c.want * kMs) << c.name;
    }
}

TEST(PlayPace, APictureThatWasSoughtLaterHasLessTime) {
    for (const bool isGuess : {false, true}) {
        // The pairs are the time passed and the time left of a stay of 10 ms. With 4 passed, 6 are
        // left. With 30 passed nothing would be left, and the picture gets its full 10 ms.
        for (const auto& [passed, left] : {std::pair(0, 10), {4, 6}, {30, 10}}) {
            PlayPace pace;
            pace.WaitUntil(1'000 * kMs);
            pace.Begin(passed * kMs);
            pace.GoOn((isGuess ? 1 : 10) * kMs, isGuess);
            // The corrected stay must still allow for the time passed: 1000 - 4 + 10 = 1006 ms,
            // whatever the guess of 1 ms had said.
            if (isGuess) pace.GoOnInstead(10 * kMs, 1'001 * kMs);
            EXPECT_EQ(pace.Due(), (1'000 + left) * kMs) << passed;
            // The picture counts as begun before it was due, by the time that had passed, even
            // where its stay wasn't shortened.
            EXPECT_EQ(pace.Begun(), (1'000 - passed) * kMs) << passed;
        }
    }
}

TEST(PlayPace, APictureStaysUntilTheNextOneIsDue) {
    struct Case {
        const char* name;
        int streamType;
        std::uint32_t next;  // ms behind the first one
        int want;            // ms
        int inFile = 0;      // how many pictures further that is
    };
    // A container's times are believed even over a hole of 9 seconds. For QZAV the stay of 30
    // seconds is cut to 1 when nothing tells of pictures between, but 8 seconds stand where the
    // file position moved on by 200 or 100.
    for (const Case& c :
         {Case{"a container", StreamType::MP4, 33, 33}, Case{"with a hole", StreamType::MP4, 9'000, 9'000},
          Case{"a recorder that slows down", StreamType::QZAV, 1'000, 1'000},
          Case{"of which many are missing", StreamType::QZAV, 30'000, 1'000},
          Case{"key frames alone", StreamType::QZAV, 8'000, 8'000, 200},
          Case{"of a recorder that takes half as many", StreamType::QZAV, 8'000, 8'000, 100},
          Case{"with a pause between them", StreamType::QZAV, 30'000, 4'920, 50}}) {
        for (const int direction : {PlayDirection::Forward, PlayDirection::Backward}) {
            PlayFrameRecord first, second;
            for (PlayFrameRecord* record : {&first, &second}) {
                record->direction = direction;
                record->node.frame.type = FrameType::Video;
                record->node.frame.streamType = c.streamType;
            }
            second.node.frame.timeStamp = c.next;
            // Frame numbers go on at 25 a second: 8'000 ms are 200 numbers, and 30'000 are 750.
            // Set beside the 50 of the last case, that tells a pause from pictures left out.
            second.node.frame.number = static_cast<int>(c.next / 40);
            second.node.number = first.node.number + c.inFile;
            // Backward, the later picture is shown first. Swapping the records must give the same
            // stay, and not a negative one.
            if (direction == PlayDirection::Backward) std::swap(first, second);
            EXPECT_EQ(stayUntil(first, second), c.want * kMs) << c.name << ' ' << direction;
        }
    }
}

// The last picture of a group and the next key frame, with three B pictures shown before them.
TEST(PlayPace, LivePicturesWithoutTimesFollowEachOtherAtTheirRate) {
    PlayFrameRecord last, key;
    for (PlayFrameRecord* record : {&last, &key}) {
        record->node.frame.type = FrameType::Video;
        record->node.frame.streamType = StreamType::H264;
        record->node.frame.frameRate = 25;
        record->interval = 40 * kMs;
        record->isLive = true;
    }
    // The numbers are 4 apart because the B pictures 98 to 100 lie between them. Counted as a gap
    // that would be 160 ms; the rate of 25 a second asks for 40.
    last.node.frame.number = last.node.number = 97;
    key.node.frame.number = key.node.number = 101;
    EXPECT_EQ(stayUntil(last, key), 40 * kMs);
}

// A record without its key: nothing brings its pictures into their order.
TEST(PlayQueue, PicturesInTheOrderOfTheFileTakeNoLonger) {
    const auto pictureAt = [](std::uint32_t stamp, int subType) {
        PlayFrameRecord picture;
        picture.node.frame.type = FrameType::Video;
        picture.node.frame.streamType = StreamType::QZAV;
        picture.node.frame.subType = subType;
        picture.node.frame.frameRate = 25;
        picture.node.frame.timeStamp = stamp;
        picture.interval = 40'000;
        return picture;
    };
    PlayQueue queue;
    std::int64_t time = 0;
    PlayFrameRecord last = pictureAt(0, VideoSubType::Key);
    // Ten groups of three pictures have the times 120, 40, 80, then 240, 160, 200 and so on, which
    // span 1200 ms. Adding up the leaps ahead alone would give 160 + 9 * 200 = 1960 ms, far beyond
    // the 80 ms allowed here.
    for (std::uint32_t group = 0; group < 10; ++group)
        for (const auto& [stamp, subType] : {std::pair(120U, int{VideoSubType::Predicted}),
                                             {40U, int{VideoSubType::Bidirectional}},
                                             {80U, int{VideoSubType::Bidirectional}}}) {
            const PlayFrameRecord next = pictureAt(120 * group + stamp, subType);
            // One queue sees all thirty pairs in turn, the last of one group with the first of the
            // next among them.
            time += queue.CountStay(last, next);
            last = next;
        }
    EXPECT_NEAR(static_cast<double>(time), 1'200'000, 80'000);
}

}  // namespace
}  // namespace qzplay
