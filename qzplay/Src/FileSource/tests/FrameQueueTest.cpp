/*
 * Checks, mostly by comparing short strings, in which order CFrameQueue gives out the frames of a
 * recording, and whether each is to be shown or just decoded, when play starts, seeks, turns round
 * or keeps to a range. It also checks how key frames are found and how gaps in the clock are
 * judged. fill() turns letters into index entries and next() turns what comes out back into
 * places, so an expected string can be read against the letters. As next() moves the queue's
 * reading place, the calls within a test build on one another. One test does the like for
 * CRawAudioManager.
 */
#include "qzplay/Src/FileSource/FrameQueue.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "qzplay/Src/FileSource/RawAudioManager.h"

using namespace qzplay;

namespace {

// K key frame, P predicted, R predicted from the key frame alone, B bidirectional, A sound, D data. Each
// frame is 100 bytes long, each picture 500 ms, so that two make a second on the clock; a '.' is a minute
// without recording, a '<' a clock that is set back by a minute.
void fill(CFrameQueue& queue, std::string_view frames, std::uint32_t clock = 1000) {
    // Place and time start from zero on each call, so a queue that is filled twice holds the same
    // places twice.
    std::int64_t position = 0;
    int time = 0;
    for (const char kind : frames) {
        // Neither sign adds an entry or moves the time, just the clock: in "KPP.KPPP" the second K
        // is place 3 at 1500 ms, and its second is 1060 + 1 = 1061.
        if (kind == '.') clock += 60;
        if (kind == '<') clock -= 60;
        if (kind == '.' || kind == '<') continue;
        FrameIndex entry;
        entry.position = position;
        entry.length = 100;
        entry.headerLength = 32;
        position += 100;
        entry.type = kind == 'A' ? FrameType::Audio : kind == 'D' ? FrameType::Data : FrameType::Video;
        // Sound and data end up with Key as well, so the subtype alone doesn't tell a key frame;
        // the type has to be looked at too.
        entry.subType = kind == 'P'   ? VideoSubType::Predicted
                        : kind == 'R' ? VideoSubType::ReferencePredicted
                        : kind == 'B' ? VideoSubType::Bidirectional
                                      : VideoSubType::Key;
        entry.time = time;
        entry.absoluteTime = clock == 0 ? 0 : clock + static_cast<std::uint32_t>(time / 1000);
        // Sound and data take up no time and so carry that of the picture after them.
        if (entry.type == FrameType::Video) time += 500;
        queue.PushBack(entry);
    }
}

// What comes next, as "place" or, by mode, "(place)" and "[place]".
std::string next(CFrameQueue& queue, int most = 100) {
    std::string all;
    FrameNode entry;
    int mode = 0;
    // The limit is tested before Next() is called, so the queue stays right behind the last frame
    // listed and a test can stop in mid-group.
    while (most-- > 0 && queue.Next(entry, mode)) {
        if (!all.empty()) all += ' ';
        // A place counts sound and data too, unlike a picture's number: in "KAPA" the P is place 2
        // but picture 1.
        const std::string place = std::to_string(entry.position / 100);
        all += mode == FrameMode::Decode   ? "(" + place + ")"
               : mode == FrameMode::Target ? "[" + place + "]"
                                           : place;
    }
    return all;
}

}  // namespace

TEST(FrameQueue, BeginsWithTheFirstKeyFrame) {
    CFrameQueue queue;
    fill(queue, "PADAPKAP");
    // Pictures and sound before the key frame at 5 are left out, but the data frame at 2 still
    // comes.
    EXPECT_EQ(next(queue), "2 5 6 7");
    EXPECT_EQ(queue.FrameCount(), 2);
    EXPECT_EQ(next(queue), "");
    queue.Clear();
    EXPECT_EQ(queue.Count(), 0u);
    fill(queue, "KP");
    EXPECT_EQ(next(queue), "0 1");
}

TEST(FrameQueue, GoesWhereItIsSent) {
    constexpr int forward = PlayDirection::Forward, backward = PlayDirection::Backward;
    struct Case {
        const char* name;
        const char* frames;
        int direction, kind;
        // The unit goes by the kind: a picture's number from 0, milliseconds, a byte position or a
        // second on the clock. 2400 ms finds the picture at 2000, byte 250 the frame from 200 to
        // 299, and a second the first picture in it.
        std::int64_t target;
        // What the target needs is decoded unseen before it. An R needs just its key frame, so
        // picture 8 of "KPPRPPRPPK" takes 0, 6 and 7. A B right behind a key frame is shown before
        // it and also needs the group in front, so decoding starts one group earlier.
        const char* order;
    };
    // Backward, the last group comes first, but each is read in decoding order. Its pictures are
    // in play mode even ahead of the target, as they are shown after it. Groups with R pictures
    // come in parts, each led by the key frame: "KPRPRPKP" gives 4 5, then 2 3, with (0) before
    // each.
    for (const Case& c : {
             Case{"to a key frame", "KPPKPP", forward, SeekKind::Frame, 3, "[3] 4 5"},
             Case{"into a group", "KPPKPP", forward, SeekKind::Frame, 4, "(3) [4] 5"},
             Case{"sound is no picture", "KAPAKAPAPA", forward, SeekKind::Frame, 3, "(4) (5) [6] 7 8 9"},
             Case{"the short way", "KPPRPPRPPK", forward, SeekKind::Frame, 8, "(0) (6) (7) [8] 9"},
             Case{"to the short way itself", "KPPRPP", forward, SeekKind::Frame, 3, "(0) [3] 4 5"},
             Case{"beyond the end", "KPPKPPA", forward, SeekKind::Frame, 99, "(3) (4) [5] 6"},
             Case{"before the start", "KPP", forward, SeekKind::Frame, -5, "[0] 1 2"},
             Case{"to a time", "KPPKPP", forward, SeekKind::Time, 2400, "(3) [4] 5"},
             Case{"to a place", "KPPKPP", forward, SeekKind::Position, 250, "(0) (1) [2] 3 4 5"},
             Case{"to a second", "KPPPKPPP", forward, SeekKind::AbsTime, 1003, "(4) (5) [6] 7"},
             Case{"into a gap", "KPP.KPPP", forward, SeekKind::AbsTime, 1030, "[3] 4 5 6"},
             Case{"to a second beyond the end", "KPP", forward, SeekKind::AbsTime, 9999, "(0) (1) [2]"},
             Case{"to a second before the start", "KPP", forward, SeekKind::AbsTime, 5, "[0] 1 2"},
             Case{"to a second that begins in the group before", "KPPPPKPP", forward, SeekKind::AbsTime, 1002,
                  "(0) (1) (2) (3) [4] 5 6 7"},
             Case{"behind a clock set back", "KPPPKP<PPKPPP", forward, SeekKind::AbsTime, 943,
                  "(4) (5) [6] 7 8 9 10 11"},
             Case{"before a clock set back", "KPPPKP<KPPP", forward, SeekKind::AbsTime, 1001,
                  "(0) (1) [2] 3 4 5 6 7 8 9"},
             Case{"several groups a second", "KKKKKK", forward, SeekKind::AbsTime, 1002, "[4] 5"},
             Case{"to one shown before its key frame", "KPPKBABPB", forward, SeekKind::Frame, 5,
                  "(0) (1) (2) (3) (4) (5) [6] 7 8"},
             Case{"to one shown behind it", "KPPKBBPB", forward, SeekKind::Frame, 7, "(3) (4) (5) (6) [7]"},
             Case{"back with all that is shown before", "KPKPBABAPB", backward, SeekKind::Frame, 3,
                  "2 [3] 4 5 6 0 1"},
             Case{"back", "KPPKAPPKP", backward, SeekKind::Frame, 5, "3 4 5 [6] 0 1 2"},
             Case{"back from a key frame", "KPPKPP", backward, SeekKind::Frame, 3, "[3] 0 1 2"},
             Case{"back all the way", "KPKP", backward, SeekKind::Frame, 99, "2 [3] 0 1"},
             Case{"back over what needs both groups", "KPPKBBPPB", backward, SeekKind::Frame, 7,
                  "3 4 5 6 [7] 8 0 1 2 (3) 4 5"},
             Case{"back from what needs both groups", "KPPKBBPB", backward, SeekKind::Frame, 4,
                  "0 1 2 3 [4] 5"},
             Case{"back the short way", "KPRPRPKP", backward, SeekKind::Frame, 7,
                  "6 [7] (0) 4 5 (0) 2 3 0 1"},
         }) {
        SCOPED_TRACE(c.name);
        CFrameQueue queue;
        fill(queue, c.frames);
        // A refused seek ends the whole test here, so the cases behind it don't run.
        ASSERT_TRUE(queue.Seek(c.direction, c.target, c.kind));
        EXPECT_EQ(next(queue), c.order);
    }
}

TEST(FrameQueue, RefusesWhatItCannotFind) {
    CFrameQueue queue;
    EXPECT_FALSE(queue.Seek(PlayDirection::Forward, 0, SeekKind::Frame));
    fill(queue, "KPKP", 0);
    EXPECT_FALSE(queue.Seek(PlayDirection::Forward, 1000, SeekKind::AbsTime));  // no frame has a date
    // The refused seek has left no target behind: play begins at the first frame in plain play
    // mode.
    EXPECT_EQ(next(queue, 1), "0");
}

TEST(FrameQueue, TurnsRoundAndGrows) {
    CFrameQueue queue;
    fill(queue, "KPPKP");
    EXPECT_TRUE(queue.Reaches(4, SeekKind::Frame));
    EXPECT_FALSE(queue.Reaches(5, SeekKind::Frame));
    EXPECT_EQ(next(queue, 4), "0 1 2 3");
    queue.Seek(PlayDirection::Backward, 3, SeekKind::Frame);
    EXPECT_EQ(next(queue, 2), "[3] 0");
    queue.Seek(PlayDirection::Forward, 4, SeekKind::Frame);
    EXPECT_EQ(next(queue), "(3) [4]");
    fill(queue, "PKP");
    // The queue had run out, yet it goes on with what was added. The leading P is kept this time,
    // because its group has already begun.
    EXPECT_EQ(next(queue), "0 1 2");
    queue.Rewind();
    EXPECT_EQ(next(queue, 2), "0 1");
}

// What memory can't hold at once comes in parts, and each picture is shown in one of them.
TEST(FrameQueue, ReadsLongGroupsInParts) {
    CFrameQueue queue;
    fill(queue, "K" + std::string(99, 'P') + "KP");
    queue.Seek(PlayDirection::Backward, 101, SeekKind::Frame);
    EXPECT_EQ(next(queue, 2), "100 [101]");
    EXPECT_TRUE(queue.HasReadGroup());
    next(queue, 100);
    EXPECT_TRUE(queue.HasReadGroup());
    // The answer is given once for each group read to its end; asking takes it back, so the second
    // call in a row says no.
    EXPECT_FALSE(queue.HasReadGroup());
    // Asks for the first 80 of the group's 100 pictures, numbers 0 to 79, in parts from the back.
    queue.ReadGroupAgain(80, false);
    std::vector<int> shown;
    FrameNode entry;
    int mode = 0;
    // Each part is decoded from the key frame on, so the run up to it comes again and again;
    // counting play mode alone leaves each picture once.
    while (queue.Next(entry, mode))
        if (mode == FrameMode::Play) shown.push_back(entry.number);
    EXPECT_EQ(shown.front(), 63);
    // The first part is 63 to 79, 17 pictures, so index 17 is the start of the second, 45 to 62,
    // with 18.
    EXPECT_EQ(shown[17], 45) << "the next part is a little longer";
    EXPECT_EQ(std::set(shown.begin(), shown.end()).size(), 80U);
    EXPECT_EQ(shown.size(), 80U);
    EXPECT_EQ(shown.back(), 5);
}

TEST(FrameQueue, ReadsAgainUpToABidirectionalPicture) {
    CFrameQueue queue;
    fill(queue, "KPBBPBB");
    queue.Seek(PlayDirection::Backward, 6, SeekKind::Frame);
    EXPECT_EQ(next(queue, 7), "0 1 2 3 4 5 [6]");
    queue.ReadGroupAgain(3, false);
    // Place 3 is not among the three asked for, but is shown between 2 and 1, so it is still
    // decoded. Nothing from 4 on is read.
    EXPECT_EQ(next(queue), "0 1 2 (3)") << "the one at 1 is shown after it";
}

TEST(FrameQueue, PlaysARange) {
    CFrameQueue queue;
    fill(queue, "KPPPKPPPKPPP");  // two seconds each
    EXPECT_FALSE(queue.SetRange({2000, 2001, SeekKind::AbsTime}));
    EXPECT_FALSE(queue.SetRange({10, 999, SeekKind::AbsTime}));
    const auto range = queue.SetRange({1003, 1003, SeekKind::AbsTime});
    ASSERT_TRUE(range);
    EXPECT_EQ(range->begin, 400);
    // The range is widened to whole groups and its end is exclusive: second 1003 lies in places 4
    // to 7, bytes 400 up to 800.
    EXPECT_EQ(range->end, 800);
    CFrameQueue setBack;
    fill(setBack, "KPPPKP<KPPPKP");
    // The last picture is at 940 + 5 = 945, so comparing with the end of the recording alone would
    // wrongly refuse 1001.
    EXPECT_TRUE(setBack.SetRange({1001, 1001, SeekKind::AbsTime})) << "later than the last picture";
    queue.Seek(PlayDirection::Forward, 1003, SeekKind::AbsTime);
    // Play stops at 7 because the range set above still holds; Rewind() then lifts it, and all
    // twelve frames come.
    EXPECT_EQ(next(queue), "(4) (5) [6] 7");
    queue.Rewind();
    EXPECT_EQ(next(queue), "0 1 2 3 4 5 6 7 8 9 10 11");
    queue.Rewind();
    EXPECT_EQ(next(queue, 1), "0");
    ASSERT_TRUE(queue.SetRange({1000, 1001, SeekKind::AbsTime}));
    queue.GoOnTo(0);
    EXPECT_EQ(next(queue), "1 2 3") << "also when decoding goes on";

    for (const std::uint32_t clock : {1000U, 0U}) {  // the second one has no dates
        CFrameQueue whole;
        fill(whole, "KPPPPPPAPPPPPP", clock);
        // Without dates the range goes by play time, but in seconds, while Seek() takes
        // milliseconds: 2 there is 2000 here.
        const int kind = clock != 0 ? SeekKind::AbsTime : SeekKind::Time;
        EXPECT_FALSE(whole.SetRange({clock + 7, clock + 9, kind}));
        ASSERT_TRUE(whole.SetRange({clock + 2, clock + 3, kind}));
        whole.Seek(PlayDirection::Forward, clock != 0 ? clock + 2 : 2000, kind);
        EXPECT_EQ(next(whole), "(0) (1) (2) (3) [4] 5 6 7 8") << "not to the end of its group";
        // Place 13 is at 6000 ms, so 1006 is the last second covered, although the range ends at
        // 1003. With clock 0 nothing is covered, and clock - 1 wraps round to the largest value.
        EXPECT_EQ(whole.Covers(clock + 6), clock != 0);
        EXPECT_FALSE(whole.Covers(clock + 7));
        EXPECT_FALSE(whole.Covers(clock - 1));
    }
}

TEST(FrameQueue, FindsKeyFrames) {
    CFrameQueue queue;
    fill(queue, "KPPP.KPPP.KP");
    struct Case {
        const char* name;
        std::int64_t value;
        int kind;
        // The key frame before may be the one asked for, the one after has to be later; in the
        // last group both are 8. Byte positions are refused, and so is a second before the
        // recording, even for the key frame after it.
        std::int64_t before, after;  // places, -1 when refused
    };
    for (const Case& c :
         {Case{"a key frame", 4, SeekKind::Frame, 4, 8}, Case{"between", 7, SeekKind::Frame, 4, 8},
          Case{"in the last group", 9, SeekKind::Frame, 8, 8},
          Case{"beyond the end", 99, SeekKind::Frame, 8, 8}, Case{"by time", 3900, SeekKind::Time, 4, 8},
          Case{"by place", 400, SeekKind::Position, -1, -1},
          Case{"before the first second", 999, SeekKind::AbsTime, -1, -1},
          Case{"the first second", 1000, SeekKind::AbsTime, 0, 4},
          Case{"in a gap", 1030, SeekKind::AbsTime, 0, 4}}) {
        SCOPED_TRACE(c.name);
        for (const bool isNext : {false, true}) {
            FrameNode entry;
            const bool isFound =
                c.kind == SeekKind::AbsTime
                    ? queue.GetKeyFrameByAbsTime(static_cast<std::uint32_t>(c.value), isNext, entry)
                    : queue.GetKeyFrame(c.value, c.kind, isNext, entry);
            EXPECT_EQ(isFound ? entry.position / 100 : -1, isNext ? c.after : c.before);
        }
    }
}

TEST(RawAudioManager, TakesFilesWithoutPictures) {
    CRawAudioManager sound;
    FrameIndex entry;
    entry.type = FrameType::Audio;
    for (int i = 0; i < 10; ++i) {
        entry.time = i * 20;
        entry.position = i * 100;
        sound.PushBack(entry);
    }
    EXPECT_FALSE(sound.IsActive(false));  // a picture may still come
    EXPECT_TRUE(sound.IsActive(true));
    EXPECT_EQ(sound.LastTime(), 180);
    FrameNode node;
    ASSERT_TRUE(sound.Seek(95, SeekKind::Time));
    ASSERT_TRUE(sound.Next(node));
    // The sounds are 20 ms apart, so 95 ms finds the one at 80, number 4.
    EXPECT_EQ(node.number, 4);
    entry.type = FrameType::Video;
    sound.PushBack(entry);
    // A single picture ends the sound-only play, even after it has begun.
    EXPECT_FALSE(sound.IsActive(true));
    EXPECT_FALSE(sound.Next(node));
}

TEST(FrameQueue, KnowsPausesOfTheRecording) {
    CFrameQueue paused;
    fill(paused, "KPPPPPPP.KPPPPPPP");  // from 1000 to 1003, then from 1064 on
    for (const std::uint32_t second : {1003, 1064, 1067}) EXPECT_TRUE(paused.Covers(second)) << second;
    for (const std::uint32_t second : {1004, 1030, 1063}) EXPECT_FALSE(paused.Covers(second)) << second;
    CFrameQueue slow;
    fill(slow, "K.K.K.K.K");  // a picture a minute
    // A minute between pictures is a pause where they are otherwise half a second apart, but not
    // where each one is a minute from the next.
    EXPECT_TRUE(slow.Covers(1090));
}

TEST(FrameQueue, KnowsWhichPictureTheCameraHad) {
    const struct {
        const char* name;
        const char* frames;
        std::uint32_t second;
        // The second whose picture was on screen, or empty if there was none. At a picture a
        // minute, 1100 still has the one from 1060. Right behind the end at 1003.5 the answer is
        // 1004, the second asked for, though no picture bears it.
        std::optional<std::uint32_t> want;
    } cases[] = {
        {"that second's", "KPPPPPPP", 1002, 1002},     {"before the first one", "KPPPPPPP", 999, {}},
        {"in a pause", "KPPPPPPP.KPPPPPPP", 1030, {}}, {"behind it", "KPPPPPPP.KPPPPPPP", 1065, 1065},
        {"behind the end", "KPPPPPPP", 1010, {}},      {"a picture a minute", "K.K.K.K.K", 1100, 1060},
        {"just behind it", "KPPPPPPP", 1004, 1004},    {"its last one", "K.K.K.K.K", 1290, 1242},
        {"not for ever", "K.K.K.K.K", 2000, {}},       {"a clock that was set back", "K.K<K.K", 1010, {}},
    };
    for (const auto& c : cases) {
        CFrameQueue queue;
        fill(queue, c.frames);
        EXPECT_EQ(queue.GetShownAt(c.second), c.want) << c.name;
    }
}
