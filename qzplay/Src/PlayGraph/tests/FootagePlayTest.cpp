// What cameras, phones and other people's encoders write, through the whole player, against the pictures that
// ffmpeg makes of it.

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "testkit/Testkit.h"
#include "testkit/UntoldDelay.h"

namespace {

using namespace qzplay;
using Path = std::filesystem::path;
using Sums = GraphPlayer::Sums;

TEST(FootagePlay, ShowsThePicturesOfFfmpeg) {
    for (const char* name :
         {"b-pictures.264", "b-pyramid.mp4", "camera.mov", "segment.ts", "opens-grey.avi"}) {
        const Path path = testkit::footage(name);
        if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
        SCOPED_TRACE(name);
        expectPicturesInBothDirections(path, testkit::pictureSums(path));
    }
}

// In another order text is unreadable. Colours aren't compared: they are converted.
TEST(FootagePlay, PutsFieldsIntoTheirPlaces) {
    const Path path = testkit::footage("fields.avi");
    if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
    const auto luma = testkit::outputOf("ffmpeg -v error -i " + testkit::quoted(path) +
                                        " -vsync 0 -vf extractplanes=y -f rawvideo -");
    static std::vector<std::uint8_t> shown;
    shown.clear();
    GraphPlayer player;
    player.set(CallBack::VisibleDec,
               [](int, const unsigned char* data, int, const VEXO_FRAME_INFO* info, intptr_t, int) {
                   if (info->type == VEXO_DATA_I420)
                       shown.insert(shown.end(), data, data + std::ptrdiff_t{info->width} * info->height);
               });
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    player.graph.Stop();
    EXPECT_EQ(shown.size(), luma.size());
    EXPECT_TRUE(shown == luma);
}

// ffmpeg leaves out the second one, which lacks a reference.
TEST(FootagePlay, ShowsAllBehindADamagedPicture) {
    const Path path = testkit::footage("with-sound.mp4");
    if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const Sums shown = player.take(), sums = testkit::pictureSums(path);
    EXPECT_EQ(shown.size(), 456U);
    auto next = sums.begin();
    for (const std::string& sum : shown)
        if (next != sums.end() && sum == *next) ++next;
    EXPECT_EQ(next, sums.end()) << next - sums.begin();
}

// H.264 with B pictures that only themselves tell how many are to be held back.
class UntoldDelay : public testing::Test {
protected:
    Path make(const char* clip) {
        testkit::writeFile(folder_ / clip, testkit::withoutDelay(testkit::readFile(testkit::clip(clip))));
        return folder_ / clip;
    }

private:
    const testkit::TempFolder folder_;
};

TEST_F(UntoldDelay, CostsNoPicture) {
    for (const auto& [clip, stream] : {std::pair{"bframes.h264", "bframes.h264"},
                                       {"bframes.zav", "bframes.h264"},
                                       {"opengroups.h264", "opengroups.h264"},
                                       {"opengroups4.zav", "opengroups.h264"}}) {
        SCOPED_TRACE(clip);
        const Path path = make(clip);
        const Sums sums = testkit::pictureSums(testkit::clip(stream));
        expectPicturesInBothDirections(path, sums);
        expectSeeksFindTheirPicture(path, sums);
        expectPushedPictures(testkit::readFile(path), sums);
    }
}

TEST_F(UntoldDelay, HidesNoPictureFromSteps) {
    expectStepsFindTheirPicture(make("bframes.zav"), testkit::pictureSums(testkit::clip("bframes.h264")));
}

TEST_F(UntoldDelay, KeepsNoLivePictureBack) {
    const auto record = testkit::readFile(make("bframes.zav"));
    GraphPlayer player;
    static std::atomic<int> pictures;
    pictures = 0;
    player.set(CallBack::VisibleDecode,
               [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t) { ++pictures; });
    ASSERT_EQ(player.graph.OpenStream(4'000'000), 1);
    player.play();
    std::size_t length = 0;
    for (int i = 0; i < 2; ++i)
        length += Quzon::Infra::getLe<std::uint32_t>(&record[length + Quzon::Qzav::At::TotalLength]);
    ASSERT_EQ(player.stream.InputData(record.data(), static_cast<int>(length)), 1);
    EXPECT_TRUE(testkit::waitFor([] { return pictures > 0; }));
}

}  // namespace
