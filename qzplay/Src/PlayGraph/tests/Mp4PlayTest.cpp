// MP4 and QuickTime files of ffmpeg through the whole player, against the pictures that it makes of them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Sums = GraphPlayer::Sums;

// Has ffmpeg make a clip for a test and keeps the sums of its pictures, which the player's are
// compared with. A test calls make before it uses either.
class Mp4Play : public ::testing::Test {
protected:
    // With four seconds of pictures and sound.
    void make(const std::string& arguments) {
        // The arguments stand behind both inputs, so they apply to the output. 25 pictures a
        // second for four seconds make 100.
        testkit::makeWithFfmpeg(testkit::inputClip("tone.aac") +
                                    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p "
                                    "-threads 1 " +
                                    arguments,
                                path);
        sums = testkit::pictureSums(path);
    }

    // Must be declared before the path, which is made from it.
    const testkit::TempFolder folder;
    // The ending makes ffmpeg write QuickTime, unless the arguments ask for MP4 with "-f mp4".
    const std::filesystem::path path = folder / "clip.mov";
    Sums sums;
};

TEST_F(Mp4Play, ShowsEveryPictureInBothDirections) {
    // Bidirectional pictures come in another order than they are shown in, and with open groups
    // some of them also need the group before. Backward play has to get both right.
    for (const char* arguments :
         {"-c:v libx264 -preset ultrafast -bf 2 -g 25 -c:a copy -f mp4",
          "-c:v libx264 -preset veryfast -bf 3 -g 25 -x264-params open-gop=1 -c:a pcm_alaw",
          "-c:v libx265 -preset ultrafast -x265-params log-level=none:keyint=25 -c:a copy -f mp4",
          "-c:v mpeg4 -bf 2 -g 12 -c:a copy", "-c:v mpeg2video -bf 2 -g 12 -c:a copy"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPicturesInBothDirections(path, sums);
    }
}

TEST_F(Mp4Play, SeeksFindTheirPicture) {
    // Key frames are 25 apart, so a seek to a picture between them has to decode its way there
    // from the one before.
    make("-c:v libx264 -preset ultrafast -bf 0 -g 25 -c:a copy -f mp4");
    expectSeeksFindTheirPicture(path, sums);
    GraphPlayer player;
    player.open(path);
    EXPECT_EQ(player.index.GetFileTime(), 4);
    EXPECT_EQ(player.position.PlayPart({1, 2, SeekKind::Time}), 1)
        << "counted from its beginning, as its time is told";
}

}  // namespace
