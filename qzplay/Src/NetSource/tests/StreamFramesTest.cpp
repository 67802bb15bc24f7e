/*
 * Checks in which order and mode CStreamFrames delivers frames, and what it still holds. Streams
 * are spelled as strings: add turns each letter into a frame, and take writes what Next delivers
 * back into a string, so the expected order can be read directly. Pictures are numbered from 0 as
 * they are added; those left out before a key frame don't count.
 */
#include "qzplay/Src/NetSource/StreamFrames.h"

#include <gtest/gtest.h>

#include <string>

using namespace qzplay;

namespace {

// 'I', 'P', 'B' and 'R', which is predicted from the key frame alone, are pictures of 25 a second, 's' is
// sound; each takes 10 bytes. Stamps run on over all calls.
class Stream {
public:
    CStreamFrames frames;

    void add(const std::string& kinds, int frameRate = 25) {
        for (const char kind : kinds) {
            SP_FRAME_INFO frame;
            frame.type = kind == 's' ? FrameType::Audio : FrameType::Video;
            frame.subType = kind == 'I'   ? VideoSubType::Key
                            : kind == 'B' ? VideoSubType::Bidirectional
                            : kind == 'R' ? VideoSubType::ReferencePredicted
                                          : VideoSubType::Predicted;
            frame.frameRate = frameRate;
            frame.timeStamp = stamp;
            // Sound gets the stamp of the picture behind it. Stamps wrap at 16 bits: 65'500 + 40
            // gives 4.
            if (kind != 's') stamp = (stamp + 40) & 0xffff;
            frames.Add(frame, std::vector<std::uint8_t>(10));
        }
    }
    // The numbers of the pictures that come next, 's' for sound and '|' for the stream's end; '~' stands
    // before pictures that are only decoded, '>' before the one that was sought.
    std::string take(std::size_t most = 100) {
        std::string taken;
        int mode = 0;
        // Counts frames, not characters: ~0 is one, and so is the mark of an end.
        for (; most > 0; --most) {
            const StreamFramePtr frame = frames.Next(mode);
            if (!frame) break;
            if (mode != FrameMode::Play) taken += mode == FrameMode::Decode ? "~" : ">";
            taken += frame->isEnd                                 ? "|"
                     : frame->node.frame.type == FrameType::Audio ? "s"
                                                                  : std::to_string(frame->node.number);
        }
        return taken;
    }

    std::uint32_t stamp = 65'500;  // soon begins anew
};

}  // namespace

TEST(StreamFrames, TellsWhatWaits) {
    Stream stream;
    stream.add("PsIsPPs");  // joined within a group of pictures
    // The first P is left out. Six frames of 10 bytes wait, with two steps of 40'000 µs from
    // picture 0 to 2.
    EXPECT_EQ(stream.frames.WaitingBytes(), 60);
    EXPECT_EQ(stream.frames.WaitingTime(), 80'000);
    EXPECT_EQ(stream.frames.WaitingSounds(), 3);
    EXPECT_EQ(stream.take(4), "s0s1");
    EXPECT_EQ(stream.frames.WaitingBytes(), 20);
    EXPECT_EQ(stream.frames.WaitingTime(), 0);
    EXPECT_EQ(stream.frames.WaitingSounds(), 1);

    stream.frames.Clear();
    // Numbers run on after Clear: both leading P are dropped uncounted, and the key frame is 3.
    stream.add("PPIP");
    EXPECT_EQ(stream.take(), "34");
    EXPECT_EQ(stream.frames.WaitingBytes(), 0);
}

// Stamps that wrap still give the step: 9 + 65'536 - 65'500 is 45 ms. Where they jump too far or
// are equal, the frame rate gives it, as 1000 / 20 = 50 ms, and without a rate 25 a second are
// taken.
TEST(StreamFrames, CountsTimeAsPlayTakesIt) {
    struct Case {
        const char* name;
        int frameRate;
        std::uint32_t stamps[2];
        int want;
    };
    for (const Case& c :
         {Case{"by the stamps", 25, {65'500, 9}, 45'000},
          Case{"a recorder's clock was set", 25, {100, 9000}, 40'000},
          Case{"… back", 20, {9000, 100}, 50'000}, Case{"slow pictures", 1, {0, 1000}, 1'000'000},
          Case{"no stamps", 50, {0, 0}, 20'000}, Case{"nothing known", 0, {0, 0}, 40'000}}) {
        SCOPED_TRACE(c.name);
        Stream stream;
        for (const std::uint32_t stamp : c.stamps) {
            stream.stamp = stamp;
            stream.add("I", c.frameRate);
        }
        EXPECT_EQ(stream.frames.WaitingTime(), c.want);
    }
}

TEST(StreamFrames, GoesBackByGroups) {
    Stream stream;
    stream.add("IPPIPsPIPP");
    stream.take(8);
    EXPECT_FALSE(stream.frames.Seek(PlayDirection::Backward, 9, SeekKind::Frame));
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Backward, 4, SeekKind::Frame));
    EXPECT_EQ(stream.take(), "3>4012");
    EXPECT_FALSE(stream.frames.HasNext());
    stream.add("I");
    // New frames come at the far end, where backward play doesn't go.
    EXPECT_FALSE(stream.frames.HasNext());
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Forward, 1, SeekKind::Frame));
    EXPECT_EQ(stream.take(), "~0>1234s56789");

    // Picture 5 is shown from 200 to 239 ms. Those up to 9 reach to 399, so 400 isn't held.
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Forward, 5 * 40 + 39, SeekKind::Time));
    EXPECT_EQ(stream.take(4), "~3~4~s>5");
    EXPECT_FALSE(stream.frames.Seek(PlayDirection::Forward, 10 * 40, SeekKind::Time));
}

TEST(StreamFrames, GoesBackOverWhatNeedsTwoGroups) {
    Stream stream;
    stream.add("IPPIBsBPB");
    stream.take();
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Backward, 7, SeekKind::Frame));
    EXPECT_EQ(stream.take(6), "34s56>7");
    EXPECT_TRUE(stream.frames.HasReadGroup());
    stream.frames.ReadGroupAgain(6);
    // Picture 6 is just decoded this time; 3, 4, 5 and 7, shown before it, come again. B pictures
    // 4 and 5 also need the group before, so after 0 to 2 key frame 3 is decoded once more for
    // them.
    EXPECT_EQ(stream.take(), "34s5~67012~34s5");

    // Those behind the key frame are shown before it.
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Forward, 5, SeekKind::Frame));
    EXPECT_EQ(stream.take(), "~0~1~2~3~4~s>567");
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Backward, 4, SeekKind::Frame));
    EXPECT_EQ(stream.take(), "0123>4s5");
}

TEST(StreamFrames, TakesTheShortWay) {
    Stream stream;
    stream.add("IPPRPP");
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Forward, 4, SeekKind::Frame));
    // R needs just the key frame, so 1 and 2 are skipped on the way to 4.
    EXPECT_EQ(stream.take(), "~0~3>45");
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Backward, 4, SeekKind::Frame));
    EXPECT_EQ(stream.take(), "~03>4012");
}

TEST(StreamFrames, KeepsWholeGroupsWithinItsRoom) {
    Stream stream;
    stream.add("IPPIPPIPPPPPP");
    stream.take(8);
    // 80 bytes were played. Without the group 0 to 2 there are 50, which fit.
    stream.frames.KeepPlayed(50);
    EXPECT_FALSE(stream.frames.Seek(PlayDirection::Forward, 2, SeekKind::Frame));
    ASSERT_TRUE(stream.frames.Seek(PlayDirection::Forward, 3, SeekKind::Frame));
    EXPECT_EQ(stream.take(), ">3456789101112");

    // Nothing of an endless group can be kept.
    stream.frames.KeepPlayed(50);
    // 100 bytes were behind play. Dropping 3 to 5 leaves 70, still too many, so the unfinished
    // group went too. Play itself goes on at 13, but a seek finds nothing to begin with before key
    // frame 15.
    EXPECT_FALSE(stream.frames.Seek(PlayDirection::Forward, 7, SeekKind::Frame));
    stream.add("PPIP");
    EXPECT_EQ(stream.take(), "13141516");
    EXPECT_FALSE(stream.frames.Seek(PlayDirection::Forward, 14, SeekKind::Frame));
    EXPECT_TRUE(stream.frames.Seek(PlayDirection::Forward, 16, SeekKind::Frame));
}

TEST(StreamFrames, EndsForATime) {
    Stream stream;
    stream.add("IP");
    stream.frames.AddEnd();
    EXPECT_TRUE(stream.frames.HasEnded());
    stream.add("P");
    EXPECT_FALSE(stream.frames.HasEnded());
    // The mark keeps its place, and the P behind it needs no new key frame, unlike after Clear.
    EXPECT_EQ(stream.take(), "01|2");
}
