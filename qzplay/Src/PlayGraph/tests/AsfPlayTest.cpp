// ASF files through the whole player, against the pictures that ffmpeg makes of them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

// 4 s at 25 pictures a second make 100 pictures.
const std::string kPicture =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";

class AsfPlay : public ::testing::Test {
protected:
    // Each call replaces the clip and its sums together, so a test can go through several
    // encodings in one folder.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        sums = testkit::pictureSums(path);
    }

    const testkit::TempFolder folder;
    // Built from the folder, which must therefore be declared before it.
    const std::filesystem::path path = folder / "clip.asf";
    GraphPlayer::Sums sums;
};

}  // namespace

TEST_F(AsfPlay, ShowsEveryPictureInBothDirections) {
    // The codecs differ in how far key frames are apart, 12 to 30 pictures, which matters for play
    // backwards. With -bf 2 pictures are stored in another order than they are shown, and one clip
    // has sound between them.
    for (const std::string& arguments :
         {kPicture + "-c:v wmv2 -g 12", kPicture + "-c:v msmpeg4 -g 30", kPicture + "-c:v mpeg4 -bf 2 -g 25",
          testkit::inputClip("tone.aac") + kPicture + "-c:v libx264 -preset ultrafast -bf 2 -g 25 -c:a aac",
          // Whose key frames are tiny.
          std::string("-f lavfi -i color=black:size=160x120:rate=25:duration=4 -pix_fmt yuv420p -c:v libx264 "
                      "-g 25")}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPicturesInBothDirections(path, sums);
    }
}

TEST_F(AsfPlay, SeeksFindTheirPicture) {
    for (const std::string& arguments :
         {kPicture + "-c:v wmv2 -g 12", kPicture + "-c:v libx264 -bf 0 -g 25"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectSeeksFindTheirPicture(path, sums);
        // A fresh player, so that the length comes from opening the file and not from the seeks
        // before.
        GraphPlayer player;
        player.open(path);
        EXPECT_EQ(player.index.GetFileTime(), 4);
    }
}
