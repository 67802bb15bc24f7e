// Program and transport streams of ffmpeg through the whole player, against the pictures that it makes of
// them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Sums = GraphPlayer::Sums;
using testkit::inputClip;

constexpr char kPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";
constexpr char kFastPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=50:duration=2 -pix_fmt yuv420p -threads 1 ";
constexpr char kX264[] = "-c:v libx264 -preset ultrafast -g 25 ";

class ProgramStreamPlay : public ::testing::Test {
protected:
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        sums = testkit::pictureSums(path);
    }

    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip";
    Sums sums;
};

TEST_F(ProgramStreamPlay, ShowsEveryPictureInBothDirections) {
    const std::string picture = kPicture, tone = inputClip("tone.aac");
    for (const std::string& arguments : {tone + picture + kX264 + "-bf 2 -c:a copy -f mpegts",
                                         picture + kX264 + "-bf 3 -x264-params open-gop=1 -f mpegts",
                                         std::string(kFastPicture) + "-c:v mpeg2video -bf 2 -g 25 -f mpegts",
                                         tone + picture + "-c:v mpeg2video -bf 2 -g 12 -c:a mp2 -f vob",
                                         picture + "-c:v mpeg1video -g 12 -f mpeg"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPicturesInBothDirections(path, sums);
    }
}

TEST_F(ProgramStreamPlay, SeeksAndStepsFindTheirPicture) {
    for (const std::string& arguments : {std::string(kPicture) + kX264 + "-bf 0 -f mpegts",
                                         std::string(kPicture) + "-c:v mpeg2video -g 12 -f vob"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectSeeksFindTheirPicture(path, sums);

        GraphPlayer player;
        player.open(path);
        player.play();
        ASSERT_TRUE(player.waitForPictures(1));
        player.pause();
        ASSERT_EQ(player.position.SetCurrentFrameNum(47), 1);
        ASSERT_TRUE(player.waitForLast(sums[47]));
        for (const std::size_t next : {48, 49, 50, 51}) {  // into the next group
            EXPECT_EQ(player.position.OneByOne(), 1);
            EXPECT_TRUE(player.waitForLast(sums[next])) << next;
        }
        for (const std::size_t next : {50, 49, 48, 47, 46}) {
            EXPECT_EQ(player.position.OneByOneBack(), 1);
            EXPECT_TRUE(player.waitForLast(sums[next])) << next;
        }
    }
}

TEST_F(ProgramStreamPlay, KeepsItsPaceWherePicturesAreMissing) {
    for (const char* codec : {"-c:v libx264 -preset ultrafast -bf 2 -f mpegts", "-c:v mpeg2video -f vob"}) {
        SCOPED_TRACE(codec);
        make(kPicture + std::string("-vf 'select=lt(n\\,20)+gt(n\\,50)' -fps_mode vfr ") + codec);
        GraphPlayer player;
        player.open(path);
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        const auto times = player.times();
        EXPECT_GE(times.back() - times.front(), 3'600'000);  // the longest gap counts as 25 pictures
        EXPECT_EQ(player.index.GetFileTime(), 4);
        EXPECT_EQ(player.take(), sums);
    }
}

TEST_F(ProgramStreamPlay, PlaysWhatIsPushed) {
    for (const std::string& arguments :
         {inputClip("tone.aac") + kPicture + kX264 + "-bf 2 -c:a copy -f mpegts",
          inputClip("tone.aac") + kPicture + "-c:v mpeg2video -bf 2 -c:a mp2 -f vob"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        const auto stream = testkit::readFile(path);
        GraphPlayer player;
        ASSERT_EQ(player.stream.SetOpenMode(OpenMode::FileStream), 1);
        ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
        player.play();
        constexpr std::size_t kPiece = 5'000;
        for (std::size_t at = 0; at < stream.size();) {
            const std::size_t length = std::min(kPiece, stream.size() - at);
            if (player.stream.InputData(&stream[at], static_cast<int>(length)) == 1)
                at += length;
            else
                std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the port is full
        }
        player.graph.Properties().SetInt32(PropertyId::Flush, 0);
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.take(), sums);
    }
}

}  // namespace
