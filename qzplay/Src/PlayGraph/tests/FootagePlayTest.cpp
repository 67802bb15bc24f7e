// What cameras, phones and other people's encoders write, through the whole player, against the pictures that
// ffmpeg makes of it.

#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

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
         {"b-pictures.264", "b-pyramid.mp4", "camera.mov", "segment.ts", "opens-grey.avi", "packed.avi",
          "packed-two-b.avi", "all-b.ts", "all-b.h265", "hevc-copied.ts", "no-keys.3gp"}) {
        const Path path = testkit::footage(name);
        // Skipping returns from the test, so the first file that isn't there also ends it for the
        // names behind it.
        if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
        SCOPED_TRACE(name);
        expectPicturesInBothDirections(path, testkit::pictureSums(path));
    }
}

// Also where all pictures between two key frames are written like B pictures.
TEST(FootagePlay, TimesGoOnEvenly) {
    for (const auto& [name, rate] :
         {std::pair{"all-b.ts", 30}, {"all-b.h265", 30}, {"hevc-copied.ts", 25}, {"packed-two-b.avi", 25}}) {
        const Path path = testkit::footage(name);
        if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
        SCOPED_TRACE(name);
        expectEvenPace(path, rate);
    }
}

// In another order text is unreadable. Colours aren't compared: they are converted.
TEST(FootagePlay, PutsFieldsIntoTheirPlaces) {
    const Path path = testkit::footage("fields.avi");
    if (!std::filesystem::exists(path)) GTEST_SKIP() << path;
    // `-vsync 0` hands each picture through once, with none doubled or dropped, and extractplanes
    // leaves the luma alone: width * height bytes a picture.
    const auto luma = testkit::outputOf("ffmpeg -v error -i " + testkit::quoted(path) +
                                        " -vsync 0 -vf extractplanes=y -f rawvideo -");
    // Static, because the callback is a plain function that can't capture; cleared in case the
    // test is repeated in one process.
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
    // Compared as a truth value, so that a failure doesn't print the bytes of all pictures.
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
    // Each sum of ffmpeg has to turn up among the shown ones in the same order, while others in
    // between are passed over. With sums A C D and A B C D shown, B is skipped and `next` reaches
    // the end.
    auto next = sums.begin();
    for (const std::string& sum : shown)
        if (next != sums.end() && sum == *next) ++next;
    EXPECT_EQ(next, sums.end()) << next - sums.begin();
}

// An AVI file of MPEG-4 as DivX and Xvid pack it: the first B picture of a row stands in the frame before its
// own, each further one in the place of the one before, and a few bytes in that of the last, or none.
std::vector<std::uint8_t> pack(std::span<const std::uint8_t> file, std::vector<std::uint8_t> standIn) {
    using Quzon::Infra::getLe, Quzon::Infra::putLe;
    constexpr std::uint8_t kPicture[]{0, 0, 1, 0xB6};
    // The length, 4 + 13 = 17, is given because the text begins with zeros, where it would end
    // otherwise. It is written in two pieces because the D would be read as one more digit of the
    // hexadecimal number before it.
    constexpr std::string_view kMark(
        "\0\0\1\xB2"
        "DivX503b1393p",
        17);
    // All up to the list of frames is copied as it is. An index behind the frames is left out, as
    // it wouldn't fit the repacked ones.
    const auto begin = std::ranges::search(file, std::string_view("movi")).end();
    std::vector<std::uint8_t> packed(file.begin(), begin);
    const auto put = [&](std::vector<std::uint8_t> frame) {
        constexpr std::string_view kName("00dc");
        packed.insert(packed.end(), kName.begin(), kName.end());
        packed.resize(packed.size() + 4);
        // The length is written before the frame is padded to an even size: 7 bytes are told as 7
        // and take 8. An empty frame becomes a chunk of length 0.
        putLe(&packed[packed.size() - 4], static_cast<std::uint32_t>(frame.size()));
        frame.resize(frame.size() + frame.size() % 2);
        packed.insert(packed.end(), frame.begin(), frame.end());
    };
    std::vector<std::uint8_t> waiting;  // for the first B picture behind it
    bool isRow = false;
    const auto endRow = [&] {
        if (std::exchange(isRow, false))
            put(standIn);
        else if (!waiting.empty())
            put(std::exchange(waiting, {}));
    };
    // Goes on while a chunk's name begins with 0, and the index ends it. So something has to stand
    // behind the last frame.
    for (auto rest = file.subspan(static_cast<std::size_t>(begin - file.begin())); rest[0] == '0';) {
        const std::size_t length = getLe<std::uint32_t>(&rest[4]);
        std::vector<std::uint8_t> frame(&rest[8], &rest[8 + length]);
        rest = rest.subspan(8 + length + length % 2);
        const auto picture = std::ranges::search(frame, kPicture);
        // In MPEG-4 the two top bits behind the start code tell the kind: 0 is a key picture, 1 a
        // predicted one, 2 a B picture. The start code has to be in every frame.
        const int kind = picture.end()[0] >> 6;
        if (kind == 2) {
            frame.insert(frame.begin(), waiting.begin(), waiting.end());
            waiting.clear();
            put(frame);
            isRow = true;
            continue;
        }
        endRow();
        // Inserting makes `picture` invalid, so nothing may use it from here on.
        if (kind == 0) frame.insert(picture.begin(), kMark.begin(), kMark.end());
        waiting = std::move(frame);
    }
    endRow();
    return packed;
}

TEST(PackedPictures, ComeOneByOne) {
    const testkit::TempFolder folder;
    for (const char* row : {"1", "2", "4"}) {
        testkit::makeWithFfmpeg(
            testkit::inputClip("plain.h264") + "-c:v mpeg4 -g 24 -q:v 4 -threads 1 -bf " + row,
            folder / "clip.avi");
        const auto clip = testkit::readFile(folder / "clip.avi");
        testkit::writeFile(folder / "packed.avi", pack(clip, {0, 0, 1, 0xB6, 0x51, 0x4F}));
        testkit::writeFile(folder / "emptied.avi", pack(clip, {}));
        testkit::makeWithFfmpeg("-i " + testkit::quoted(folder / "packed.avi") + " -c copy",
                                folder / "packed.mp4");
        const Sums sums = testkit::pictureSums(folder / "clip.avi");
        for (const char* name : {"packed.avi", "emptied.avi", "packed.mp4"}) {
            SCOPED_TRACE(std::string(name) + " with rows of " + row);
            expectPicturesInBothDirections(folder / name, sums);
            expectSeeksFindTheirPicture(folder / name, sums);
        }
    }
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
    // The first name is the clip that gets changed and played, the second the untouched stream
    // whose pictures are expected of it.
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
    // Adds up the lengths of the first two frames, the second being found by the first one's.
    // Nothing more is pushed, so a player that holds a picture back until others come runs into
    // the time limit.
    for (int i = 0; i < 2; ++i)
        length += Quzon::Infra::getLe<std::uint32_t>(&record[length + Quzon::Qzav::At::TotalLength]);
    ASSERT_EQ(player.stream.InputData(record.data(), static_cast<int>(length)), 1);
    EXPECT_TRUE(testkit::waitFor([] { return pictures > 0; }));
}

// H.264 codes whole blocks. What its headers don't tell the container does.
TEST(UncroppedPictures, EndWhereTheContainerSays) {
    const testkit::TempFolder folder;
    for (const char* name : {"clip.mp4", "clip.avi", "clip.asf"}) {
        SCOPED_TRACE(name);
        // The stream is copied, and just its cropping at the bottom is set to 0. A picture of 1080
        // rows, for example, is coded as 68 blocks of 16, so 1088 rows would come out unless the
        // container's height counts.
        testkit::makeWithFfmpeg(
            testkit::inputClip("camera.h264") + "-frames:v 100 -c copy -bsf:v h264_metadata=crop_bottom=0",
            folder / name);
        expectPicturesInBothDirections(folder / name, testkit::pictureSums(folder / name));
    }
    const auto record = testkit::readFile(testkit::clip("opengroups4.zav"));
    testkit::writeFile(folder / "record.zav", testkit::withoutDelay(record, false));
    expectPicturesInBothDirections(folder / "record.zav",
                                   testkit::pictureSums(testkit::clip("opengroups.h264")));
}

}  // namespace
