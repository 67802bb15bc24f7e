// Records of video that nothing but our own decoders knows, through the whole player.

#include <gtest/gtest.h>

#include <algorithm>

#include "codecs/video/h26l/tests/StreamWriter.h"
#include "codecs/video/svac/tests/TestStreams.h"
#include "codecs/video/svac2/tests/StreamWriter.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"
#include "qzplay/Src/PlayGraph/tests/ContainerPlay.h"
#include "streampackage/Src/StreamPackageAPI.h"
#include "streamparser/Src/StreamAnalzyer/tests/VendorStreams.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Bytes = std::vector<std::uint8_t>;
using Sums = GraphPlayer::Sums;

struct Coded {
    Bytes bytes;
    int subType;
};
// A clip as the tests make it: frames stand in the order of coding, sums in the order of display.
// With pictures that are coded out of order, the same index means different pictures in the two.
struct Video {
    int encodeType;
    std::uint32_t width, height;
    std::vector<Coded> frames{};
    Sums sums{};           // of its pictures, in order of display
    bool isSvac2 = false;  // written as SVAC: the muxer doesn't take it
};

// Muxes the frames into memory and writes the file in one go at the end. The muxer hands its
// output to a callback without captures, which finds the buffer through the user pointer, so the
// buffer has to live until the handle is destroyed.
void writeRecord(const Video& video, const std::filesystem::path& path, int container = SGContainer::ZAV) {
    Bytes file;
    SGCallbacks callbacks;
    callbacks.user = &file;
    callbacks.output = [](SGOutputInfo* output, void* user) {
        auto& bytes = *static_cast<Bytes*>(user);
        bytes.insert(bytes.end(), output->data, output->data + output->length);
    };
    const SGHandle muxer = SG_CreateHandle(container, &callbacks);
    SG_CreateHeader(muxer, nullptr);
    for (std::size_t i = 0; i < video.frames.size(); ++i) {
        SGFrameInfo frame;
        frame.type = FrameType::Video;
        frame.subType = video.frames[i].subType;
        frame.encodeType = video.encodeType;
        frame.payload = video.frames[i].bytes.data();
        frame.payloadLength = static_cast<int>(video.frames[i].bytes.size());
        frame.width = video.width;
        frame.height = video.height;
        frame.frameRate = 25;
        // Times follow the order of coding, 40 ms apart to match 25 pictures a second: the first
        // frame gets 40, the 49th 1960.
        frame.timeStamp = static_cast<std::uint32_t>(40 * (i + 1));
        frame.interlace = ScanMode::Progressive;
        EXPECT_EQ(SG_InputFrame(muxer, &frame), SGResult::Ok);
    }
    SG_CreateTailer(muxer);
    SG_DestroyHandle(muxer);
    if (video.isSvac2) {
        constexpr std::uint8_t kSvac[]{0x81, 0, 11, 25}, kSvac2 = 15;
        // Each hit has its third byte changed from 11 to 15. The search then starts again at the
        // same place, where the pattern no longer matches, so it moves on and the loop ends.
        for (auto at = file.begin();
             (at = std::search(at, file.end(), kSvac, std::end(kSvac))) != file.end();)
            at[2] = kSvac2;
    }
    testkit::writeFile(path, file);
}

// Hashes the samples of one plane after the other, row by row and within width and height only, so
// padding in memory can't change the sum. The result is compared with the sums that the player
// takes, so both must cover the same samples in the same order.
template <typename Picture>
std::string sumOf(const Picture& planes) {
    Bytes samples;
    for (const auto& plane : planes)
        for (int y = 0; y < plane.height; ++y)
            for (int x = 0; x < plane.width; ++x)
                samples.push_back(static_cast<std::uint8_t>(plane.at(x, y)));
    return Quzon::Infra::md5Hex(samples);
}

Video svac() {
    const svactest::StreamFormat format{.seekable = true};
    Video video{.encodeType = VideoCodec::SVAC,
                .width = static_cast<std::uint32_t>(16 * format.columns),
                .height = static_cast<std::uint32_t>(16 * format.rows)};
    const auto stream = svactest::randomStream(format, 1, {.pictures = 49, .between = 2, .key = 4});
    for (const auto& unit : stream.units)
        video.frames.push_back({unit.bytes, unit.kind == svactest::PictureKind::i ? VideoSubType::Key
                                            : unit.kind == svactest::PictureKind::p
                                                ? VideoSubType::Predicted
                                                : VideoSubType::Bidirectional});
    // The stream lists its shown pictures apart from its coded units, already in order of display,
    // so they need no sorting as in h26l().
    for (const auto& shown : stream.shown) video.sums.push_back(sumOf(shown.picture.planes));
    return video;
}

Video h26l(int between = 1) {
    const h26ltest::Format format;
    Video video{.encodeType = VideoCodec::H26L,
                .width = static_cast<std::uint32_t>(format.width),
                .height = static_cast<std::uint32_t>(format.height)};
    const auto packets = writeStream({.format = format, .between = between, .intraEvery = 6},
                                     h26ltest::spottedPictures(format, 49, 1));
    // Packets come in order of coding, and each tells its place on display. The sums are therefore
    // sized first and filled by that place; appending them would leave them in order of coding.
    video.sums.resize(packets.size());
    for (const auto& packet : packets) {
        video.frames.push_back({packet.bytes, packet.type == h26ltest::FrameType::Intra ? VideoSubType::Key
                                              : packet.type == h26ltest::FrameType::Predicted
                                                  ? VideoSubType::Predicted
                                                  : VideoSubType::Bidirectional});
        video.sums[packet.shown] = sumOf(packet.picture);
    }
    return video;
}

// Of each four pictures the third and the fourth come the other way round.
Video svac2(bool isReordered) {
    constexpr int kPictures = 49, kKey = 12;
    const svac2test::StreamFormat format{
        .width = 98, .height = 66, .references = 2, .reordered = isReordered};
    Video video{.encodeType = VideoCodec::SVAC,
                .width = static_cast<std::uint32_t>(format.width),
                .height = static_cast<std::uint32_t>(format.height),
                .isSvac2 = true};
    svac2test::StreamWriter writer(format, 1);
    std::vector<std::size_t> shown;
    for (int i = 0; i < kPictures; ++i) {
        // The place on display of the i-th coded picture: 2 gives 3 and 3 gives 2, while 0 and 1
        // stay. The last picture keeps its own place, since i + 1 would lie beyond the end of the
        // sums if the count ever left it third of its four.
        const int number = !isReordered || i == kPictures - 1 ? i
                           : i % 4 == 2                       ? i + 1
                           : i % 4 == 3                       ? i - 1
                                                              : i;
        // Keys fall on 0, 12, 24, 36 and 48. As 12 is a multiple of 4, none of them is among the
        // swapped pictures.
        const bool isKey = i % kKey == 0;
        // A picture shown earlier than its place in the coding, such as the fourth with number 2,
        // counts as bidirectional; the one that overtakes it counts as predicted.
        video.frames.push_back({writer.write(isKey, number), isKey        ? VideoSubType::Key
                                                             : number < i ? VideoSubType::Bidirectional
                                                                          : VideoSubType::Predicted});
        shown.push_back(static_cast<std::size_t>(number));
    }
    video.sums.resize(kPictures);
    // The writer's pictures are indexed by order of coding: with reordering, its picture 2 fills
    // sum 3 and its picture 3 fills sum 2.
    for (std::size_t i = 0; i < shown.size(); ++i) video.sums[shown[i]] = sumOf(writer.pictures()[i]->planes);
    return video;
}

TEST(RareVideoPlay, ShowsEveryPictureInBothDirections) {
    const testkit::TempFolder folder;
    for (const Video& video : {svac(), svac2(false), svac2(true), h26l()}) {
        SCOPED_TRACE(video.encodeType);
        writeRecord(video, folder / "record.zav");
        GraphPlayer player;
        player.open(folder / "record.zav");
        player.play();
        ASSERT_TRUE(player.waitForEnd());
        EXPECT_EQ(player.take(), video.sums);
        EXPECT_EQ(player.position.SetPlayDirection(1), 1);
        // The forward run has already ended. Waiting for a new picture first makes sure that the
        // end awaited next is that of the backward run.
        ASSERT_TRUE(player.waitForPictures(1));
        ASSERT_TRUE(player.waitForEnd());
        Sums backward = player.take();
        // The backward run must show all pictures again, the last one included, so turned round it
        // equals the forward sums.
        std::ranges::reverse(backward);
        EXPECT_EQ(backward, video.sums);
    }
}

TEST(RareVideoPlay, ShowsSvacOfProgramStreams) {
    const testkit::TempFolder folder;
    const Video video = svac();
    writeRecord(video, folder / "record.mpg", SGContainer::PS);
    GraphPlayer player;
    player.open(folder / "record.mpg");
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(player.take(), video.sums);
}

// Nothing else needs the pictures between two others.
TEST(RareVideoPlay, LosesNothingButADamagedPicture) {
    const testkit::TempFolder folder;
    // Each video is copied, since the list's own elements are const and one frame gets damaged
    // below. Both have two pictures between others, so they are coded as 0, 3, 1, 2, 6, 4, 5 and
    // so on.
    for (Video video : {svac(), h26l(2)}) {
        SCOPED_TRACE(video.encodeType);
        video.frames[29].bytes.resize(24);  // shown as the 28th
        writeRecord(video, folder / "record.zav");
        GraphPlayer player;
        player.open(folder / "record.zav");
        player.play();
        ASSERT_TRUE(player.waitForPictures(1));
        player.pause();
        // Frame numbers count in order of coding. Frame 28 is 1 + 3 * 9, coded ahead of the two
        // pictures shown before it, so it is shown as 30; frame 25 is shown as 27 in the same way.
        // Frame 25 must come last, because playing goes on from there.
        for (const auto& [frame, shown] : {std::pair{28, 30}, {25, 27}}) {
            // Drops what was shown before the seek, so that the one sum compared below belongs to
            // the seek alone.
            player.take();
            ASSERT_EQ(player.position.SetCurrentFrameNum(frame), 1);
            ASSERT_TRUE(player.waitForPictures(1));
            EXPECT_EQ(player.take(), Sums{video.sums[static_cast<std::size_t>(shown)]});
        }
        player.position.Pause(0);
        ASSERT_TRUE(player.waitForEnd());
        // Picture 27 was taken after the last seek and 28 is the damaged one, so 29 to 48 remain:
        // 20 pictures.
        EXPECT_EQ(player.take(), Sums(video.sums.begin() + 29, video.sums.end()));
    }
}

// Records don't tell how many pictures stand between two others, and the first of them needs to know.
TEST(RareVideoPlay, KeepsInMindHowGroupsOfH26LLook) {
    const testkit::TempFolder folder;
    const Video video = h26l(2);
    writeRecord(video, folder / "record.zav");
    GraphPlayer player;
    player.open(folder / "record.zav");
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    // The forward run is where the player can learn how the groups look. Its pictures are dropped
    // without a comparison; only the backward run has to match.
    player.take();
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    ASSERT_TRUE(player.waitForPictures(1));
    ASSERT_TRUE(player.waitForEnd());
    Sums backward = player.take();
    std::ranges::reverse(backward);
    EXPECT_EQ(backward, video.sums);
}

// The recorders that wrote this video had their own files for it.
TEST(RareVideoPlay, ShowsH26LOfItsRecorders) {
    const testkit::TempFolder folder;
    const Video video = h26l();
    Bytes file;
    for (const Coded& frame : video.frames) {
        // No muxer is used here: the file is just a header and a coded picture in turn, with the
        // size of the video repeated in each header.
        const Bytes header =
            VendorStreams::hikHeader(false, static_cast<int>(video.width), static_cast<int>(video.height), 1);
        file.insert(file.end(), header.begin(), header.end());
        Bytes block = frame.bytes;
        // Overwrites the first two bytes of the picture, low byte first, with a value that depends
        // on its kind. The length stays the same, and the change is made in a copy because the
        // video is const.
        Quzon::Infra::putLe(block.data(), static_cast<std::uint16_t>(0x1003 + frame.subType));
        file.insert(file.end(), block.begin(), block.end());
    }
    testkit::writeFile(folder / "record", file);
    // The file's name has no extension, so it gives the player no hint of the format.
    expectPicturesInBothDirections(folder / "record", video.sums);
}

}  // namespace
