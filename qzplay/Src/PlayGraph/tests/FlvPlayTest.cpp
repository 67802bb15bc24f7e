// FLV files of ffmpeg through the whole player, against the pictures that it makes of them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using testkit::inputClip;

// Makes 100 pictures. The blanks at the end of both strings matter, since the arguments are joined
// without any. Where no video encoder is named, ffmpeg takes its own choice for FLV.
const std::string kPicture =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";
const std::string kX264 = "-c:v libx264 -preset ultrafast -g 25 ";

class FlvPlay : public ::testing::Test {
protected:
    // Each test calls this before it uses `path` or `sums`; a further call replaces the clip and
    // its sums together.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        sums = testkit::pictureSums(path);
    }

    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.flv";
    GraphPlayer::Sums sums;
};

}  // namespace

TEST_F(FlvPlay, ShowsEveryPictureInBothDirections) {
    for (const std::string& arguments :
         {inputClip("tone.aac") + kPicture + kX264 + "-bf 2 -c:a copy",
          inputClip("pcm_s16le.wav") + kPicture + "-c:a copy",
          inputClip("pcm_alaw.wav") + kPicture + kX264 + "-bf 3 -x264-params open-gop=1 -c:a copy"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPicturesInBothDirections(path, sums);
    }
}

TEST_F(FlvPlay, SeeksAndStepsFindTheirPicture) {
    for (const std::string& arguments : {kPicture, kPicture + kX264 + "-bf 0"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectSeeksFindTheirPicture(path, sums);
        expectStepsFindTheirPicture(path, sums);
    }
}

TEST_F(FlvPlay, KeepsItsPaceWherePicturesAreMissing) {
    // Pictures 20 to 50 are dropped, and with vfr their time stays empty: 19 and 51 are 32 / 25 =
    // 1.28 seconds apart.
    make(kPicture + "-vf 'select=lt(n\\,20)+gt(n\\,50)' -fps_mode vfr " + kX264 + "-bf 2");
    expectPaceOverGap(path, sums);
}

TEST_F(FlvPlay, PlaysWhatIsPushed) {
    make(inputClip("tone.aac") + kPicture + kX264 + "-bf 2 -c:a copy");
    // The header of an FLV tag has 11 bytes, so pieces of 1 and 7 can't hold one whole, while 4096
    // bytes may hold several tags.
    for (const std::size_t piece : {1, 7, 4096}) {
        SCOPED_TRACE(piece);
        expectPushedPictures(testkit::readFile(path), sums, piece);
    }
}
