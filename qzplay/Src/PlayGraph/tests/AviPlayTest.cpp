// AVI files of ffmpeg through the whole player, against the pictures that it makes of them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Sums = GraphPlayer::Sums;
using testkit::inputClip;

// A plain array, so one side of each + below has to be a std::string already.
constexpr char kPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";

class AviPlay : public ::testing::Test {
protected:
    // Clip and expected sums are made anew for each encoding, and belong together.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        sums = testkit::pictureSums(path);
    }

    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip.avi";
    Sums sums;
};

TEST_F(AviPlay, ShowsEveryPictureInBothDirections) {
    for (const std::string& arguments :
         {std::string(kPicture) + "-c:v wmv2 -g 12",
          inputClip("tone.aac") + kPicture + "-c:v libx264 -preset ultrafast -bf 2 -g 25 -c:a aac"}) {
        // Names the encoding in a failure, for all of them run in one test.
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPicturesInBothDirections(path, sums);
    }
}

TEST_F(AviPlay, SeeksFindTheirPicture) {
    // Of the second one every other chunk is empty.
    for (const std::string& arguments :
         {std::string(kPicture) + "-c:v wmv2 -g 12", inputClip("plain.h264") + "-c copy"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        expectSeeksFindTheirPicture(path, sums);
    }
}

TEST_F(AviPlay, KeepsItsPaceWherePicturesAreMissing) {
    for (const std::string& arguments :
         {inputClip("plain.h264") + "-c copy",
          kPicture + std::string("-vf 'select=lt(n\\,20)+gt(n\\,50)' -fps_mode vfr -c:v mpeg4")}) {
        // The filter drops pictures 20 to 50, so 69 of 100 are left and 1.28 s lie between 19 and
        // 51. With vfr the gap stays in the file, where a constant rate would fill it with
        // repeated pictures.
        SCOPED_TRACE(arguments);
        make(arguments);
        expectPaceOverGap(path, sums);
    }
}

}  // namespace
