// Program and transport streams of ffmpeg through the whole player, against the pictures that it makes of
// them.

#include <gtest/gtest.h>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Sums = GraphPlayer::Sums;
using testkit::inputClip;

// 25 pictures a second for 4 seconds make 100 pictures; kFastPicture gets the same 100 from 50 a
// second in 2 seconds.
constexpr char kPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";
constexpr char kFastPicture[] =
    "-f lavfi -i testsrc2=size=160x120:rate=50:duration=2 -pix_fmt yuv420p -threads 1 ";
constexpr char kX264[] = "-c:v libx264 -preset ultrafast -g 25 ";

class ProgramStreamPlay : public ::testing::Test {
protected:
    // Call this before any expectation: it writes the clip and takes the sums from that same file.
    // Path stays the same between calls, so sums belong to the latest clip only.
    void make(const std::string& arguments) {
        testkit::makeWithFfmpeg(arguments, path);
        sums = testkit::pictureSums(path);
    }

    // Must stay declared before path, which is built from it.
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip";
    Sums sums;
};

TEST_F(ProgramStreamPlay, ShowsEveryPictureInBothDirections) {
    // The tone goes in front of the picture because kPicture ends in output options, which ffmpeg
    // would otherwise apply to the next input.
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
        expectStepsFindTheirPicture(path, sums);
    }
}

TEST_F(ProgramStreamPlay, KeepsItsPaceWherePicturesAreMissing) {
    for (const char* codec : {"-c:v libx264 -preset ultrafast -bf 2 -f mpegts", "-c:v mpeg2video -f vob"}) {
        SCOPED_TRACE(codec);
        // Keeps pictures 0 to 19 and 51 to 99, so 31 are missing: picture 19 stands at 0.76 s and
        // the next one at 2.04 s. Without vfr ffmpeg could fill the gap with repeated pictures.
        // The backslash keeps the comma from ending the filter.
        make(kPicture + std::string("-vf 'select=lt(n\\,20)+gt(n\\,50)' -fps_mode vfr ") + codec);
        expectPaceOverGap(path, sums);
    }
}

TEST_F(ProgramStreamPlay, PlaysWhatIsPushed) {
    for (const std::string& arguments :
         {inputClip("tone.aac") + kPicture + kX264 + "-bf 2 -c:a copy -f mpegts",
          inputClip("tone.aac") + kPicture + "-c:v mpeg2video -bf 2 -c:a mp2 -f vob"}) {
        SCOPED_TRACE(arguments);
        make(arguments);
        // The player gets the bytes of the clip from memory here, not its path.
        expectPushedPictures(testkit::readFile(path), sums);
    }
}

}  // namespace
