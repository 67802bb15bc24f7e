// Files of ffmpeg in each container through the whole player, against the pictures that it makes of them.

#include <gtest/gtest.h>

#include <ostream>
#include <string>
#include <vector>

#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Path = std::filesystem::path;
using Sums = GraphPlayer::Sums;

using Check = void (*)(const Path& path, const Sums& sums);
// In both directions.
constexpr Check kPlay = [](const Path& path, const Sums& sums) {
    // Wrapped because the function takes the sums by value, to reverse them for the way back, and
    // so does not have the type of Check.
    expectPicturesInBothDirections(path, sums);
};
// Wrapped because a function pointer does not carry the default targets. The highest of them is
// 99, so the clip needs at least 100 pictures.
constexpr Check kSeeks = [](const Path& path, const Sums& sums) { expectSeeksFindTheirPicture(path, sums); };
constexpr Check kSteps = expectStepsFindTheirPicture;
constexpr Check kGap = expectPaceOverGap;
constexpr Check kPushed = [](const Path& path, const Sums& sums) {
    expectPushedPictures(testkit::readFile(path), sums);
};
constexpr Check kPushedInAnyPieces = [](const Path& path, const Sums& sums) {
    // With pieces of one byte a border falls between any two bytes of the stream, so nothing in it
    // may be expected to arrive whole. Pieces of 7 and 4096 put the borders elsewhere.
    for (const std::size_t piece : {1, 7, 4096}) {
        SCOPED_TRACE(piece);
        expectPushedPictures(testkit::readFile(path), sums, piece);
    }
};
constexpr Check kTime = [](const Path& path, const Sums&) {
    GraphPlayer player;
    player.open(path);
    EXPECT_EQ(player.index.GetFileTime(), 4);
    // Asked for right after opening, without play() before it.
    EXPECT_EQ(player.position.PlayPart({1, 2, SeekKind::Time}), 1)
        << "counted from its beginning, as its time is told";
};

struct File {
    // Becomes the last part of the test's name, so googletest wants it unique and made of letters,
    // digits and underscores.
    const char* test;
    // Ffmpeg picks the container by the extension unless the arguments name one with -f, as they
    // do for the clips called just clip.
    const char* name;
    std::string arguments;  // for ffmpeg
    std::vector<Check> checks;
};
// Googletest finds this by the type of its argument and prints the name instead of the bytes of
// the structure.
void PrintTo(const File& file, std::ostream* out) { *out << file.test; }

std::vector<File> files() {
    const auto source = [](const std::string& options) {
        // Ends in options for the output and a blank, so encoder options can be appended directly,
        // while any further input has to stand in front, as in heard.
        return "-f lavfi -i " + options + " -pix_fmt yuv420p -threads 1 ";
    };
    const std::string picture = source("testsrc2=size=160x120:rate=25:duration=4");
    const std::string fast = source("testsrc2=size=160x120:rate=50:duration=2");
    const std::string black = source("color=black:size=160x120:rate=25:duration=4");
    // Leaves out pictures 20 to 50, and vfr keeps ffmpeg from filling the hole with copies. From
    // picture 19 to 51 are 1280 ms, of which the player keeps 25 pictures or 1000 ms. So 3960 ms
    // from first to last shrink to 3680, just above the 3600 that kGap asks for.
    const std::string gap = picture + "-vf 'select=lt(n\\,20)+gt(n\\,50)' -fps_mode vfr ";
    const std::string heard = testkit::inputClip("tone.aac") + picture;
    // A key frame every 25 pictures puts the begin of a group at picture 50, which kSteps crosses
    // both ways. The ultrafast preset makes no B pictures, so clips that need them ask with -bf.
    const std::string x264 = "-c:v libx264 -preset ultrafast -g 25 ";
    const std::string x265 = "-c:v libx265 -preset ultrafast -x265-params log-level=none:keyint=25 ";
    // In an open group, B pictures shown before the key frame may refer to the group before it, so
    // they cannot be decoded from their own group alone.
    const std::string openGroups = "-bf 3 -x264-params open-gop=1 ";
    // kSeeks looks for picture n at n * 40 + 10 ms, so 70 is sought at 2810 ms. That fits 25
    // pictures a second only, which is why TsMpeg2, with 50, has kPlay alone.
    return {
        {"AsfWmv2", "clip.asf", picture + "-c:v wmv2 -g 12", {kPlay, kSeeks, kTime}},
        {"AsfMsMpeg4", "clip.asf", picture + "-c:v msmpeg4 -g 30", {kPlay}},
        {"AsfMpeg4", "clip.asf", picture + "-c:v mpeg4 -bf 2 -g 25", {kPlay}},
        {"AsfH264", "clip.asf", picture + "-c:v libx264 -bf 0 -g 25", {kSeeks, kTime}},
        {"AsfH264WithSound", "clip.asf", heard + x264 + "-bf 2 -c:a aac", {kPlay}},
        {"AsfTinyKeyFrames", "clip.asf", black + "-c:v libx264 -g 25", {kPlay}},

        {"AviWmv2", "clip.avi", picture + "-c:v wmv2 -g 12", {kPlay, kSeeks}},
        {"AviH264WithSound", "clip.avi", heard + x264 + "-bf 2 -c:a aac", {kPlay}},
        {"AviEmptyChunks", "clip.avi", testkit::inputClip("plain.h264") + "-c copy", {kSeeks, kGap}},
        {"AviGap", "clip.avi", gap + "-c:v mpeg4", {kGap}},

        {"FlvFlv1", "clip.flv", picture, {kSeeks, kSteps}},
        {"FlvFlv1WithPcm", "clip.flv", testkit::inputClip("pcm_s16le.wav") + picture + "-c:a copy", {kPlay}},
        {"FlvH264", "clip.flv", picture + x264 + "-bf 0", {kSeeks, kSteps}},
        {"FlvH264WithAac", "clip.flv", heard + x264 + "-bf 2 -c:a copy", {kPlay, kPushedInAnyPieces}},
        {"FlvH264WithALaw",
         "clip.flv",
         testkit::inputClip("pcm_alaw.wav") + picture + x264 + openGroups + "-c:a copy",
         {kPlay}},
        {"FlvGap", "clip.flv", gap + x264 + "-bf 2", {kGap}},

        {"Mp4H264", "clip.mov", heard + x264 + "-bf 0 -c:a copy -f mp4", {kSeeks, kTime}},
        {"Mp4H264WithB", "clip.mov", heard + x264 + "-bf 2 -c:a copy -f mp4", {kPlay}},
        {"Mp4H265", "clip.mov", heard + x265 + "-c:a copy -f mp4", {kPlay}},
        {"MovH264",
         "clip.mov",
         heard + "-c:v libx264 -preset veryfast -g 25 " + openGroups + "-c:a pcm_alaw",
         {kPlay}},
        {"MovMpeg4", "clip.mov", heard + "-c:v mpeg4 -bf 2 -g 12 -c:a copy", {kPlay}},
        {"MovMpeg2", "clip.mov", heard + "-c:v mpeg2video -bf 2 -g 12 -c:a copy", {kPlay}},

        {"TsH264", "clip", picture + x264 + "-bf 0 -f mpegts", {kSeeks, kSteps}},
        {"TsH264WithSound", "clip", heard + x264 + "-bf 2 -c:a copy -f mpegts", {kPlay, kPushed}},
        {"TsH264OpenGroups", "clip", picture + x264 + openGroups + "-f mpegts", {kPlay}},
        {"TsMpeg2", "clip", fast + "-c:v mpeg2video -bf 2 -g 25 -f mpegts", {kPlay}},
        {"TsGap", "clip", gap + "-c:v libx264 -preset ultrafast -bf 2 -f mpegts", {kGap}},

        {"PsMpeg1", "clip", picture + "-c:v mpeg1video -g 12 -f mpeg", {kPlay}},
        {"PsMpeg2", "clip", picture + "-c:v mpeg2video -g 12 -f vob", {kSeeks, kSteps}},
        {"PsMpeg2WithSound", "clip", heard + "-c:v mpeg2video -bf 2 -g 12 -c:a mp2 -f vob", {kPlay, kPushed}},
        {"PsGap", "clip", gap + "-c:v mpeg2video -f vob", {kGap}},
    };
}

class ContainerPlay : public ::testing::TestWithParam<File> {};

TEST_P(ContainerPlay, ShowsThePicturesOfFfmpeg) {
    const File& file = GetParam();
    SCOPED_TRACE(file.arguments);
    const testkit::TempFolder folder;
    const Path path = folder / file.name;
    testkit::makeWithFfmpeg(file.arguments, path);
    const Sums sums = testkit::pictureSums(path);
    // Each check makes players of its own. A failed ASSERT leaves only the function it stands in,
    // so the checks behind it still run.
    for (const Check check : file.checks) check(path, sums);
}
INSTANTIATE_TEST_SUITE_P(Ffmpeg, ContainerPlay, ::testing::ValuesIn(files()),
                         [](const auto& file) { return file.param.test; });

}  // namespace

// FFmpeg leaves the first zero of each picture to the packet before.
TEST(CopiedContainer, PicturesKeepTheirTimes) {
    const testkit::TempFolder folder;
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 -c:v libx265 "
        "-preset ultrafast -x265-params log-level=none:keyint=25:bframes=3",
        folder / "clip.ts");
    // Copying puts the same coded pictures into new packets without encoding them again. The loop
    // checks both files, so a failure in copy.ts alone points to the packets and not to the
    // pictures.
    testkit::makeWithFfmpeg("-i " + testkit::quoted(folder / "clip.ts") + " -c copy", folder / "copy.ts");
    for (const char* name : {"clip.ts", "copy.ts"}) {
        SCOPED_TRACE(name);
        expectEvenPace(folder / name);
        expectSeeksFindTheirPicture(folder / name, testkit::pictureSums(folder / name));
    }
}

// Its stamps begin anew. Pictures that are still in the decoder keep theirs, and so do all behind them.
TEST(PushedContainer, ACameraThatConnectsAgainKeepsItsStamps) {
    const testkit::TempFolder folder;
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:rate=25:duration=3 -threads 1 -c:v libx264 -bf 2 -g 25",
        folder / "clip.ts");
    const auto stream = testkit::readFile(folder / "clip.ts");
    GraphPlayer player;
    ASSERT_EQ(player.stream.SetOpenMode(OpenMode::FileStream), 1);
    // Both rounds are pushed whole and without a second try, unlike in expectPushedPictures, so
    // the port has to take the clip twice at once.
    ASSERT_EQ(player.graph.OpenStream(4'000'000), 1);
    player.play();
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(player.stream.InputData(stream.data(), static_cast<int>(stream.size())), 1);
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);
    ASSERT_TRUE(player.waitForEnd());
    const auto stamps = player.stamps();
    // But for the one that the joint may cost.
    ASSERT_GE(stamps.size(), 148U);
    // Each round has 75 pictures, so the last of the first round is stamps[74], compared with the
    // very last at i = 1. Counting from the back, a picture lost at the begin of the second round
    // shifts nothing. The first five of a round are left out.
    for (std::size_t i = 1; i <= 70; ++i) EXPECT_EQ(stamps[stamps.size() - i], stamps[75 - i]) << i;
}

// Backward play decodes each key frame twice, once without the group before it. The B picture between the two
// lacks that, and never comes out.
TEST(BackwardContainer, PicturesKeepTheirTimeWhereGroupsAreOpen) {
    const testkit::TempFolder folder;
    const std::string picture =
        "-f lavfi -i testsrc2=size=160x120:rate=25:duration=4 -pix_fmt yuv420p -threads 1 ";
    // The group lengths 12 and 26 are even, and a single B picture stands between two others, so
    // one comes right before each key frame: picture 25 needs both 24 and 26. The scene threshold
    // and b-adapt=0 keep the encoders from breaking this pattern.
    for (const std::string codec :
         {"-c:v mpeg2video -bf 1 -g 12 -sc_threshold 1000000000 -f vob",
          "-c:v libx264 -preset veryfast -bf 1 -g 26 -x264-params open-gop=1:b-adapt=0 -f mp4",
          "-c:v libx265 -preset ultrafast -x265-params log-level=none:keyint=26:bframes=1:b-adapt=0 -f "
          "mp4"}) {
        SCOPED_TRACE(codec);
        testkit::makeWithFfmpeg(picture + codec, folder / "clip");
        GraphPlayer player;
        player.open(folder / "clip");
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        // Drops what forward play has left, so that the stamps below are those of backward play
        // alone.
        player.take();
        EXPECT_EQ(player.position.SetPlayDirection(1), 1);
        // Forward play has already reached its end. Waiting for a new picture first makes sure
        // that the end awaited next is that of backward play.
        ASSERT_TRUE(player.waitForPictures(1));
        ASSERT_TRUE(player.waitForEnd());
        const auto stamps = player.stamps();
        // Four seconds of 25. A key frame shown from both its decodings would make more, a B
        // picture missing from both would make fewer.
        ASSERT_EQ(stamps.size(), 100U);
        for (std::size_t i = 1; i < stamps.size(); ++i) EXPECT_EQ(stamps[i - 1] - stamps[i], 40) << i;
    }
}
