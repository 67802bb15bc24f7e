// Recordings through the exported functions alone, as callers make them.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "infra/Records/QzavFrame.h"
#include "infra/Utils/ByteReader.h"
#include "qzplay/include/vexo.h"
#include "testkit/HeadersOnce.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

std::string clip(const char* name) { return testkit::clip(name).string(); }

using testkit::waitFor;

// Where this picture of a record begins, counted from 0.
Bytes::const_iterator beginOfPicture(const Bytes& record, int number) {
    namespace Qzav = Quzon::Qzav;
    // Goes from frame to frame by the length that each one tells. Sound already satisfies the
    // first half of the condition, so the count isn't lowered for it. For number 1 the first
    // picture lowers it to 0, and the next picture ends the loop. The record has to begin with a
    // frame and hold more than that many pictures.
    auto frame = record.begin();
    while (frame[Qzav::At::Kind] == Qzav::Kind::Audio || number-- > 0)
        frame +=
            static_cast<std::ptrdiff_t>(Quzon::Infra::getLe<std::uint32_t>(&frame[Qzav::At::TotalLength]));
    return frame;
}

// Recordings run on kPort: it is opened, the recording is started, a clip is played or pushed, and
// the recording is stopped before the port is closed. What was written is then judged by sums of
// its pictures, by ffprobe, or by the library itself, which reads it back.
class RecordExports : public testing::Test {
protected:
    static constexpr int kPort = 3;

    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }
    // An ASSERT that fails leaves a test with its port open, and the next test uses the same one.
    // Both ways of opening are closed, as it isn't known here which was used.
    void TearDown() override {
        VEXO_CloseFile(kPort);
        VEXO_CloseStream(kPort);
    }

    // Plays a whole file without a window, as fast as it goes.
    static bool playToEnd(int port) {
        // Atomic, because the function may be called on another thread while this one waits. The
        // file has to be open already.
        std::atomic<bool> hasEnded = false;
        VEXO_SetFileEndCallBack(
            port, [](int, intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; },
            reinterpret_cast<intptr_t>(&hasEnded));
        return VEXO_Play(port, 0) && waitFor([&] { return hasEnded.load(); });
    }
    static bool push(int port, const Bytes& stream) {
        constexpr std::size_t kPiece = 10'000;
        // A stream of 25'000 bytes goes in as 10'000, 10'000 and 5'000.
        for (std::size_t at = 0; at < stream.size(); at += kPiece) {
            const int length = static_cast<int>(std::min(kPiece, stream.size() - at));
            // The port may refuse a piece for now, so the same one is offered until it is taken or
            // the wait gives up.
            if (!waitFor([&] { return VEXO_InputData(port, &stream[at], length) == 1; })) return false;
        }
        // When this succeeds, the source buffer is empty. Tests that start or stop a recording
        // right after a push count on it, as it settles which part of the stream came before.
        return waitFor([=] { return VEXO_GetSourceBufferRemain(port) == 0; });
    }

    // Plays it to its end while it is recorded. What the stop answers.
    static int record(const std::string& source, bool isPushed, const std::function<int()>& start) {
        // The same clip can go in both ways, as a file or pushed through a stream with a buffer of
        // 1'000'000 bytes.
        if (isPushed) {
            EXPECT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 1'000'000), 1);
            EXPECT_EQ(VEXO_SetStreamOpenMode(kPort, 1), 1);
        } else {
            EXPECT_EQ(VEXO_OpenFile(kPort, source.c_str()), 1);
        }
        // Called between opening and playing, so start can also set a key, an angle or functions
        // on the open port, and the recording can have the first picture.
        EXPECT_EQ(start(), 1) << VEXO_GetLastErrorEx();
        EXPECT_TRUE(isPushed ? VEXO_Play(kPort, 0) && push(kPort, testkit::readFile(source))
                             : playToEnd(kPort));
        // Handed back unjudged, since some tests want the stop to fail.
        const int result = VEXO_StopDataRecord(kPort);
        EXPECT_EQ(isPushed ? VEXO_CloseStream(kPort) : VEXO_CloseFile(kPort), 1);
        return result;
    }

    // Waits for the index, which it gives back.
    static Bytes openIndexed(const std::string& path) {
        std::atomic<bool> isIndexed = false;
        // Registered before the file is opened, or an index that is ready at once could be missed.
        VEXO_SetFileRefCallBackEx(
            kPort, [](int, int, intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; },
            reinterpret_cast<intptr_t>(&isIndexed));
        EXPECT_EQ(VEXO_OpenFile(kPort, path.c_str()), 1);
        EXPECT_TRUE(waitFor([&] { return isIndexed.load(); }));
        int size = 0;
        // The first call has no buffer and asks for the size, the second one fetches that many
        // bytes. The port stays open for the caller.
        EXPECT_EQ(VEXO_GetRefValue(kPort, nullptr, &size), 1);
        Bytes index(static_cast<std::size_t>(size));
        EXPECT_EQ(VEXO_GetRefValue(kPort, index.data(), &size), 1);
        return index;
    }
    // All pictures that this library plays of a file, as AVI has them for others.
    std::vector<std::string> shownOf(const std::string& path, const Bytes& index = {}) const {
        const std::string copy = (folder_ / "shown.avi").string();
        // The index is given before record opens the file. With an empty one none is set.
        if (!index.empty()) {
            EXPECT_EQ(VEXO_SetRefValue(kPort, index.data(), static_cast<int>(index.size())), 1);
        }
        EXPECT_EQ(record(path, false, [&] { return VEXO_StartAVIConvert(kPort, copy.c_str(), nullptr, 0); }),
                  1);
        VEXO_CloseFile(kPort);
        return testkit::pictureSums(copy);
    }

    struct Frames {
        Bytes pictures;
        std::vector<int> stamps;
        std::vector<int> dates;  // seconds of the day
        // Two files count as equal when bytes, stamps and dates all agree, in the same order.
        bool operator==(const Frames&) const = default;
    };
    static Frames framesOf(const std::string& path) {
        // A port of its own, so that reading back doesn't touch what a test has set on kPort.
        constexpr int kReader = 4;
        Frames frames;
        EXPECT_EQ(VEXO_OpenFile(kReader, path.c_str()), 1) << path;
        VEXO_SetDemuxCallBack(
            kReader,
            [](int, const unsigned char* data, int length, VEXO_DEMUX_INFO* info,
               const VEXO_DEMUX_INFO_EX* more, intptr_t user) {
                auto& all = *reinterpret_cast<Frames*>(user);
                info->drop = 1;
                if (info->type != 1) return;
                all.pictures.insert(all.pictures.end(), data, data + length);
                all.stamps.push_back(info->timeStamp);
                // 02:00:01 becomes 7201. The day itself is left out.
                all.dates.push_back((more->time.hour * 60 + more->time.minute) * 60 + more->time.second);
            },
            reinterpret_cast<intptr_t>(&frames));
        EXPECT_TRUE(playToEnd(kReader)) << path;
        VEXO_CloseFile(kReader);
        return frames;
    }

    testkit::TempFolder folder_;
};

TEST_F(RecordExports, KeepAPushedStreamByteForByte) {
    const Bytes stream = testkit::readFile(clip("plain.zav"));
    for (const int type : {VEXO_RECORD_STREAM, VEXO_RECORD_FRAMES}) {
        SCOPED_TRACE(type);
        // Nothing here makes the folder "new", so the start of the recording has to.
        const std::string path = (folder_ / "new" / "copy.zav").string();
        ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 1'000'000), 1);
        ASSERT_EQ(VEXO_SetStreamOpenMode(kPort, 1), 1);
        ASSERT_EQ(VEXO_StartDataRecord(kPort, path.c_str(), type), 1) << VEXO_GetLastErrorEx();
        ASSERT_EQ(VEXO_Play(kPort, 0), 1);
        ASSERT_TRUE(push(kPort, stream));
        // Bytes of the caller go into the file as well. They come behind all that was pushed,
        // because push has waited for the buffer to empty.
        EXPECT_EQ(VEXO_WriteData(kPort, "end", 3), 1);
        EXPECT_EQ(VEXO_StopDataRecord(kPort), 1) << VEXO_GetLastErrorEx();
        EXPECT_EQ(VEXO_CloseStream(kPort), 1);
        // The recording of frames puts _1 in front of the ending, so copy.zav becomes copy_1.zav.
        Bytes copy =
            testkit::readFile(folder_ / "new" / (type == VEXO_RECORD_STREAM ? "copy.zav" : "copy_1.zav"));
        ASSERT_EQ(copy.size(), stream.size() + 3);
        // Without the 3 bytes of the caller, the rest must be the stream itself.
        copy.resize(stream.size());
        EXPECT_TRUE(copy == stream);
    }
}

TEST_F(RecordExports, WriteARecordWithPicturesAndDatesOfTheSource) {
    const std::string path = (folder_ / "copy.zav").string();
    for (const char* source : {"plain.zav", "encrypted.zav"}) {
        SCOPED_TRACE(source);
        const Bytes key = testkit::readFile(clip("record.key"));
        EXPECT_EQ(record(clip(source), false,
                         [&] {
                             // The key belongs to the open port and has to be there before play.
                             // The plain source gets it as well and must come out the same.
                             VEXO_SetSecurityKey(kPort, key.data(), static_cast<int>(key.size()));
                             return VEXO_StartDataRecord(kPort, path.c_str(), VEXO_RECORD_ZAV);
                         }),
                  1);
        const Frames copy = framesOf(path);
        EXPECT_EQ(copy.stamps.size(), 100u);
        // The copy of the encrypted source is compared with the plain record, too. framesOf sets
        // no key, so the copy has to be readable without one.
        EXPECT_TRUE(copy == framesOf(clip("plain.zav")));
    }
}

// Recorders go on when the computer's time zone leaves an hour out or goes through it twice.
TEST_F(RecordExports, KeepTheRecordersClockInEveryNight) {
    const std::string path = (folder_ / "copy.zav").string();
    for (const auto& night : testkit::kNights) {
        const char* const source = night.record;
        SCOPED_TRACE(source);
        EXPECT_EQ(record(clip(source), false,
                         [&] { return VEXO_StartDataRecord(kPort, path.c_str(), VEXO_RECORD_ZAV); }),
                  1);
        const Frames copy = framesOf(path);
        EXPECT_TRUE(copy == framesOf(clip(source)));
        ASSERT_EQ(copy.dates.size(), 100u);
        // The records begin at 01:59:58, which is 7198 s, and go on by a second with every 25
        // pictures: picture 50 is at 7200, or 02:00:00, and picture 99 at 7201. These plain
        // numbers also catch an error in reading that would be the same on both sides of the
        // comparison above.
        for (int picture = 0; picture < 100; ++picture)
            EXPECT_EQ(copy.dates[static_cast<std::size_t>(picture)], 2 * 3600 - 2 + picture / 25);
    }
}

// Decoded to one byte a sample at 8000 Hz, so 32000 bytes are 4 s.
double secondsOfSound(const std::string& path) {
    return static_cast<double>(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                                 " -f u8 -ac 1 -ar 8000 -")
                                   .size()) /
           8000;
}

TEST_F(RecordExports, ConvertToAviWithEveryPicture) {
    const std::string path = (folder_ / "copy.avi").string();
    const struct {
        const char *source, *pictures;
        bool hasSound;
        bool isPushed;
    } cases[] = {{"plain.zav", "plain.h264", true, false},
                 {"plain.zav", "plain.h264", true, true},
                 {"bframes.zav", "bframes.h264", false, false},
                 {"h265.zav", "plain.h265", true, false}};
    for (const auto& [source, pictures, hasSound, isPushed] : cases) {
        SCOPED_TRACE(source);
        EXPECT_EQ(record(clip(source), isPushed,
                         [&] { return VEXO_StartAVIConvert(kPort, path.c_str(), nullptr, 0); }),
                  1);
        // Equal lists mean that no picture is lost, doubled, out of order or changed. Pictures
        // that were encoded anew would not pass.
        EXPECT_EQ(testkit::pictureSums(path), testkit::pictureSums(clip(pictures)));
        if (hasSound) {
            EXPECT_NEAR(secondsOfSound(path), 4, 0.1);
        }
    }
}

TEST_F(RecordExports, WriteFilesOfAllKindsWithEveryPicture) {
    // The name has no ending, so the type alone has to decide what is written.
    const std::string path = (folder_ / "copy").string();
    const struct {
        // Null where the pictures are encoded anew. Their sums can't be expected to agree then,
        // and the count of 100 is checked instead.
        const char *source, *pictures;
        int type;
        const char* codecs;
    } cases[] = {{"bframes.zav", "bframes.h264", VEXO_RECORD_MP4, "h264\n"},
                 {"plain.zav", "plain.h264", VEXO_RECORD_MP4, "h264\naac\n"},
                 {"h265.zav", "plain.h265", VEXO_RECORD_MP4, "hevc\naac\n"},
                 {"opengroups4.zav", "opengroups.h264", VEXO_RECORD_MP4_SPLIT, "h264\n"},
                 // These are listed with their programme, too.
                 {"h265.zav", "plain.h265", VEXO_RECORD_TS, "hevc\naac\n\nhevc\naac\n"},
                 {"bframes.zav", "bframes.h264", VEXO_RECORD_PS, "h264\n"},
                 {"bframes.zav", nullptr, VEXO_RECORD_MP4_MPEG4, "mpeg4\n"}};
    for (const auto& [source, pictures, type, codecs] : cases) {
        SCOPED_TRACE(source);
        EXPECT_EQ(
            record(clip(source), false, [&] { return VEXO_StartDataRecord(kPort, path.c_str(), type); }), 1);
        const Bytes told =
            testkit::outputOf("ffprobe -v error -show_entries stream=codec_name -of csv=p=0 " + path);
        EXPECT_EQ(std::string(told.begin(), told.end()), codecs);
        const auto sums = testkit::pictureSums(path);
        if (pictures)
            EXPECT_EQ(sums, testkit::pictureSums(clip(pictures)));
        else
            EXPECT_EQ(sums.size(), 100u);
    }
}

TEST_F(RecordExports, WriteAsfFilesWithEveryPictureAndTheSound) {
    const std::string path = (folder_ / "copy.asf").string();
    const std::string mpeg2 = (folder_ / "source.avi").string();
    // The MPEG-2 pictures are copied into an AVI file as they are. The codec expected in the ASF
    // file is mpeg4, so this source has to be encoded anew.
    testkit::makeWithFfmpeg(testkit::inputClip("plain.m2v") + "-c copy", mpeg2);
    const struct {
        std::string source;
        const char *pictures, *codecs;
    } cases[] = {{clip("plain.zav"), "plain.h264", "h264\npcm_s16le\n"},
                 {clip("bframes.zav"), "bframes.h264", "h264\n"},
                 {mpeg2, nullptr, "mpeg4\n"}};
    for (const auto& [source, pictures, codecs] : cases) {
        SCOPED_TRACE(source);
        EXPECT_EQ(
            record(source, false, [&] { return VEXO_StartDataRecord(kPort, path.c_str(), VEXO_RECORD_ASF); }),
            1);
        const Bytes told =
            testkit::outputOf("ffprobe -v error -show_entries stream=codec_name -of csv=p=0 " + path);
        EXPECT_EQ(std::string(told.begin(), told.end()), codecs);
        const auto sums = testkit::pictureSums(path);
        if (pictures)
            EXPECT_EQ(sums, testkit::pictureSums(clip(pictures)));
        else
            EXPECT_EQ(sums.size(), 100u);
    }
    // The loop leaves the copy of another source at this path, so the one with sound is written
    // once more.
    EXPECT_EQ(record(clip("plain.zav"), false,
                     [&] { return VEXO_StartDataRecord(kPort, path.c_str(), VEXO_RECORD_ASF); }),
              1);
    EXPECT_NEAR(secondsOfSound(path), 4, 0.1);
}

TEST_F(RecordExports, ConvertWhatIsThereOfAStreamWithAHole) {
    const Bytes whole = testkit::readFile(clip("plain.zav"));
    Bytes joined = whole;  // the numbers of the frames jump where one ends
    joined.insert(joined.end(), whole.begin(), whole.end());
    const std::string source = (folder_ / "joined.zav").string(), path = (folder_ / "copy.avi").string();
    testkit::writeFile(source, joined);
    EXPECT_EQ(record(source, true, [&] { return VEXO_StartAVIConvert(kPort, path.c_str(), nullptr, 0); }), 1);
    // Each half has 100 pictures, and the jump between them must not cost one. The bound is open
    // upwards, which leaves free how the hole is treated.
    EXPECT_GE(testkit::pictureSums(path).size(), 200u);
}

// All pictures, small and grey.
Bytes lookOf(const std::string& path) {
    // Each picture becomes 40 by 30 bytes, 1200 in all, whatever its size was, so pictures of
    // different sizes can be compared byte by byte.
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                             " -an -vsync 0 -vf scale=40:30:flags=area -f rawvideo -pix_fmt gray -");
}

TEST_F(RecordExports, EncodePicturesOfAnotherSize) {
    const std::string path = (folder_ / "small.avi").string();
    for (const auto& [source, pictures, isPushed] : {std::tuple{"plain.zav", "plain.h264", false},
                                                     {"plain.zav", "plain.h264", true},
                                                     {"bframes.zav", "bframes.h264", false}}) {
        SCOPED_TRACE(source);
        // Both sides are odd, and the file has to keep them exactly, without rounding to even
        // numbers.
        EXPECT_EQ(record(clip(source), isPushed,
                         [&] { return VEXO_StartAVIResizeConvert(kPort, path.c_str(), 201, 151); }),
                  1);
        const Bytes size = testkit::outputOf(
            "ffprobe -v error -select_streams v -of csv=p=0 -show_entries "
            "stream=codec_name,width,height " +
            testkit::quoted(path));
        EXPECT_EQ(std::string(size.begin(), size.end()), "mpeg4,201,151\n");
        const Bytes small = lookOf(path), whole = lookOf(clip(pictures));
        // At 1200 bytes a picture, equal sizes mean equal counts. The loop below needs this as
        // well, since it reads both with one index.
        ASSERT_EQ(small.size(), whole.size()) << "every picture, also the last ones";
        double difference = 0;
        // The bytes become int before they are subtracted, so 10 - 12 is -2 and not 254.
        for (std::size_t i = 0; i < small.size(); ++i) difference += std::abs(small[i] - whole[i]);
        // The mean difference of a pixel, where 255 is the most. Pictures that were scaled and
        // encoded can't be expected to agree exactly.
        EXPECT_LT(difference / static_cast<double>(small.size()), 4);
    }
}

// Keeps the shape of the last picture, written as ffprobe writes its ratio, so that both can be
// compared with the same text.
void noteShape(int, const VEXO_DECODE_INFO* picture, const VEXO_DECODE_FRAME*, intptr_t user) {
    *reinterpret_cast<std::string*>(user) =
        std::to_string(picture->shapeWidth) + ':' + std::to_string(picture->shapeHeight) + '\n';
}

// Cameras for television have pixels that aren't square. The shape is the same on the screen and in the file.
TEST_F(RecordExports, EncodedPicturesKeepTheirShape) {
    const std::string source = (folder_ / "source").string(), path = (folder_ / "copy").string();
    const auto start = [&](int type) { return VEXO_StartDataRecord(kPort, path.c_str(), type); };
    const auto resize = [&](int width, int height) {
        return VEXO_StartAVIResizeConvert(kPort, path.c_str(), width, height);
    };
    std::string shown;
    const struct {
        const char* codec;
        std::function<int()> start;
        // The shape is the width times the pixel's ratio, by the height: 704 * 12 / (576 * 11) is
        // 4:3, and with 16/11 it is 16:9.
        const char* pixel = "12/11";
        // Quarter turns. One or three swap the sides, so 16:9 becomes 9:16, and two leave the
        // shape as it is.
        int rightAngles = 0;
        const char* shape = "4:3\n";
    } cases[] = {
        {"libx264 -preset ultrafast -f mp4", [&] { return start(VEXO_RECORD_AVI_MPEG4); }},
        {"libx264 -preset ultrafast -f mp4", [&] { return start(VEXO_RECORD_MP4_MPEG4); }},
        {"libx264 -preset ultrafast -f mp4", [&] { return resize(352, 288); }},
        {"libx264 -preset ultrafast -f mp4", [&] { return resize(320, 240); }},
        {"libx265 -preset ultrafast -x265-params log-level=none -f mp4",
         [&] { return start(VEXO_RECORD_MP4_SPLIT_MPEG4); }},
        {"mpeg2video -f mpegts", [&] { return start(VEXO_RECORD_AVI); }},
        {"mpeg4 -f avi", [&] { return start(VEXO_RECORD_AVI_MPEG4); }},
        {"mpeg4 -f avi", [&] { return start(VEXO_RECORD_AVI_MPEG4); }, "16/11", 1, "9:16\n"},
        {"libx264 -preset ultrafast -f mp4", [&] { return resize(320, 240); }, "16/11", 3, "9:16\n"},
        {"libx264 -preset ultrafast -f mp4", [&] { return resize(320, 240); }, "16/11", 2, "16:9\n"}};
    for (const auto& [codec, way, pixel, rightAngles, wanted] : cases) {
        SCOPED_TRACE(codec);

        testkit::makeWithFfmpeg("-y -f lavfi -i testsrc2=size=704x576:rate=25:duration=1,setsar=" +
                                    std::string(pixel) + " -pix_fmt yuv420p -c:v " + codec,
                                source);
        // If no picture came this time, the shape of the case before could pass for this one.
        shown.clear();
        EXPECT_EQ(record(source, false,
                         [&, &way = way, angle = rightAngles] {
                             // Set in each case, also as 0, so that no angle of an earlier case is
                             // left.
                             VEXO_SetRotateAngle(kPort, angle);
                             VEXO_SetDecodeCallBack(kPort, noteShape, reinterpret_cast<intptr_t>(&shown));
                             return way();
                         }),
                  1);
        const Bytes shape = testkit::outputOf(
            "ffprobe -v error -select_streams v -show_entries stream=display_aspect_ratio -of csv=p=0 " +
            testkit::quoted(path));
        EXPECT_EQ(std::string(shape.begin(), shape.end()), wanted);
        EXPECT_EQ(shown, wanted);
    }
}

// From there on every picture is in the file, and none that had been on its way to the screen.
TEST_F(RecordExports, BeginWhilePlayIsUnderWay) {
    const std::string path = (folder_ / "rest.avi").string();
    std::atomic<int> shown = 0;
    std::atomic<bool> hasEnded = false;
    ASSERT_EQ(VEXO_OpenFile(kPort, clip("bframes.zav").c_str()), 1);
    VEXO_SetVisibleDecodeCallBack(
        kPort,
        [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t user) {
            ++*reinterpret_cast<std::atomic<int>*>(user);
        },
        reinterpret_cast<intptr_t>(&shown));
    VEXO_SetFileEndCallBack(
        kPort, [](int, intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; },
        reinterpret_cast<intptr_t>(&hasEnded));
    ASSERT_EQ(VEXO_Play(kPort, static_cast<uintptr_t>(-1)), 1);
    // Makes sure that play is under way when the recording starts.
    ASSERT_TRUE(waitFor([&] { return shown > 0; }));
    ASSERT_EQ(VEXO_StartAVIConvert(kPort, path.c_str(), nullptr, 0), 1);
    ASSERT_TRUE(waitFor([&] { return hasEnded.load(); }));
    const int result = VEXO_StopAVIConvert(kPort);
    // The clip may have ended before the recording got a picture. That depends on the speed of the
    // machine, so it is no failure.
    if (result == 0 && VEXO_GetLastErrorEx() == VEXO_ERROR_NO_FRAME) GTEST_SKIP() << "play was too far";
    EXPECT_EQ(result, 1);
    const auto rest = testkit::pictureSums(path), all = testkit::pictureSums(clip("bframes.h264"));
    // The comparison steps through the whole of rest and must not run past the beginning of the
    // clip.
    ASSERT_LE(rest.size(), all.size());
    // Read from the back: a recording of 60 pictures has to be the last 60 of the 100.
    EXPECT_TRUE(std::equal(rest.rbegin(), rest.rend(), all.rbegin()));
}

TEST_F(RecordExports, PlayGoesOnBehindARecording) {
    const Bytes stream = testkit::readFile(clip("plain.zav"));
    // Counted in bytes, so it may lie within a frame. The port then gets the two pieces of that
    // frame on either side of the stop.
    const auto middle = stream.begin() + static_cast<std::ptrdiff_t>(stream.size() / 2);
    ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 1'000'000), 1);
    ASSERT_EQ(VEXO_SetStreamOpenMode(kPort, 1), 1);
    ASSERT_EQ(VEXO_StartDataRecord(kPort, (folder_ / "copy.zav").c_str(), VEXO_RECORD_ZAV), 1);
    std::atomic<int> shown = 0;
    VEXO_SetVisibleDecodeCallBack(
        kPort,
        [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t user) {
            ++*reinterpret_cast<std::atomic<int>*>(user);
        },
        reinterpret_cast<intptr_t>(&shown));
    ASSERT_EQ(VEXO_Play(kPort, 0), 1);
    ASSERT_TRUE(push(kPort, Bytes(stream.begin(), middle)));
    // No picture goes to the screen while the recording runs. After the stop the same play has to
    // show them, without being started again.
    EXPECT_EQ(shown, 0);
    EXPECT_EQ(VEXO_StopDataRecord(kPort), 1);
    ASSERT_TRUE(push(kPort, Bytes(middle, stream.end())));
    EXPECT_TRUE(waitFor([&] { return shown > 10; }));
}

TEST_F(RecordExports, HaveFunctionsOfTheirOwnAndEndForNoneThatFails) {
    const std::string path = (folder_ / "copy.zav").string();
    // Static, because a lambda that is passed as a function pointer can't capture. It is set to 0
    // on a line of its own, as a repeated test would find the old count.
    static std::atomic<int> heard;
    heard = 0;
    const auto hear = [](int, const unsigned char*, int, int64_t, intptr_t) { ++heard; };
    // The first recording is under way when two more starts fail: one names a folder where a file
    // is wanted, the other asks for a size that is refused. Neither may end the first recording or
    // take its function away, which the count of calls and the 100 pictures show afterwards.
    const auto start = [&] {
        EXPECT_EQ(VEXO_StartDataRecordEx(kPort, path.c_str(), VEXO_RECORD_ZAV, hear, 0), 1);
        heard = 0;
        EXPECT_EQ(VEXO_StartDataRecordEx(kPort, folder_.path().c_str(), VEXO_RECORD_ZAV, nullptr, 0), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_RECORD_OPEN);
        EXPECT_EQ(VEXO_StartAVIResizeConvert(kPort, (path + "2").c_str(), 8192, 4096), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_ARGUMENT);
        return 1;
    };
    EXPECT_EQ(record(clip("plain.zav"), false, start), 1);
    EXPECT_GT(heard, 0);
    EXPECT_EQ(framesOf(path).stamps.size(), 100u);

    ASSERT_EQ(VEXO_OpenFile(kPort, clip("plain.zav").c_str()), 1);
    ASSERT_EQ(VEXO_StartDataRecordEx(kPort, path.c_str(), VEXO_RECORD_ZAV, hear, 0), 1);
    VEXO_StopDataRecord(kPort);
    heard = 0;
    // This start names no function, and the one of the recording before must not be called for it.
    ASSERT_EQ(VEXO_StartDataRecord(kPort, path.c_str(), VEXO_RECORD_ZAV), 1);
    EXPECT_TRUE(playToEnd(kPort));
    EXPECT_EQ(VEXO_StopDataRecord(kPort), 1);
    EXPECT_EQ(heard, 0) << "of the recording after its own";
}

TEST_F(RecordExports, ConvertAPartFromItsKeyFrameOn) {
    const std::string path = (folder_ / "part.avi").string();
    std::atomic<uint32_t> start = 0;
    // Registered before record opens the file, so that the times can't be missed.
    VEXO_SetFileTimeDoneCallBack(
        kPort,
        [](int, uint32_t from, uint32_t, intptr_t user) {
            *reinterpret_cast<std::atomic<uint32_t>*>(user) = from;
        },
        reinterpret_cast<intptr_t>(&start));
    std::atomic<bool> isIndexed = false;
    VEXO_SetFileRefCallBackEx(
        kPort, [](int, int, intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; },
        reinterpret_cast<intptr_t>(&isIndexed));
    EXPECT_EQ(record(clip("plain.zav"), false,
                     [&] {
                         EXPECT_TRUE(waitFor([&] { return start != 0 && isIndexed; }));
                         // 2 s after the start is picture 50 at 25 a second, which is where the
                         // comparison below begins. The part that is asked for lasts 1 s.
                         const int from = static_cast<int>(start) + 2;
                         // The part has to be set before the conversion starts, and && keeps that
                         // order. It also makes the answer 1 if both succeed.
                         return VEXO_SetPercentCallBack(kPort, from, from + 1, nullptr, 0) &&
                                VEXO_StartAVIConvert(kPort, path.c_str(), nullptr, 0);
                     }),
              1);
    const auto part = testkit::pictureSums(path), all = testkit::pictureSums(clip("plain.h264"));
    // 1 s is 25 pictures. Up to 50 may come, a bound that also keeps the comparison within the 100
    // of the clip.
    ASSERT_GE(part.size(), 25u);
    ASSERT_LE(part.size(), 50u);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), all.begin() + 50));
}

// Of a stream that tells the headers of its pictures once, in all formats.
TEST_F(RecordExports, PlayAloneWhereverTheyBegin) {
    constexpr int kPrepared = -1;  // no type
    const Bytes stream = testkit::withHeadersOnce(testkit::readFile(clip("plain.zav")));
    // The first picture of the second half. The headers were told before it, so a recording from
    // here on has to get them from what came earlier.
    const auto middle = beginOfPicture(stream, 50);
    const auto all = testkit::pictureSums(clip("plain.h264"));
    const std::vector rest(all.begin() + 50, all.end());
    const std::string source = (folder_ / "source.zav").string(), copy = (folder_ / "copy").string();
    testkit::writeFile(source, stream);
    for (const int type : {kPrepared, int{VEXO_RECORD_STREAM}, int{VEXO_RECORD_FRAMES}, int{VEXO_RECORD_AVI},
                           int{VEXO_RECORD_ASF}, int{VEXO_RECORD_ZAV}, int{VEXO_RECORD_MP4},
                           int{VEXO_RECORD_MP4_SPLIT}, int{VEXO_RECORD_TS}, int{VEXO_RECORD_PS}}) {
        for (const bool isPushed : {true, false}) {
            SCOPED_TRACE(testing::Message() << "type " << type << (isPushed ? ", pushed" : ", from a file"));
            const auto start = [&] {
                return type == kPrepared ? VEXO_StartPrepareRecord(kPort, copy.c_str())
                                         : VEXO_StartDataRecord(kPort, copy.c_str(), type);
            };
            // The first half goes in before the recording starts, so the port must have kept the
            // headers from it.
            if (isPushed) {
                ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 1'000'000), 1);
                ASSERT_EQ(VEXO_SetStreamOpenMode(kPort, 1), 1);
                ASSERT_EQ(VEXO_Play(kPort, 0), 1);
                ASSERT_TRUE(push(kPort, Bytes(stream.begin(), middle)));
                ASSERT_EQ(start(), 1);
                ASSERT_TRUE(push(kPort, Bytes(middle, stream.end())));
            } else {
                // Leaves the port open with its index ready, so that picture 50 can be set as the
                // place to begin.
                openIndexed(source);
                ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, 50), 1);
                ASSERT_EQ(start(), 1);
                ASSERT_TRUE(playToEnd(kPort));
            }
            EXPECT_EQ(type == kPrepared ? VEXO_StopPrepareRecord(kPort) : VEXO_StopDataRecord(kPort), 1);
            EXPECT_EQ(isPushed ? VEXO_CloseStream(kPort) : VEXO_CloseFile(kPort), 1);
            // kPrepared is -1 and falls under the first comparison, along with the recorded
            // stream.
            const bool isRaw = type <= VEXO_RECORD_STREAM || type == VEXO_RECORD_FRAMES;
            const std::string file = type == VEXO_RECORD_FRAMES ? copy + "_1" : copy;
            // Raw files and ZAV are played by the library, which turns them into AVI for the sums.
            // The other types are read as they are.
            if (isRaw || type == VEXO_RECORD_ZAV)
                EXPECT_EQ(shownOf(file), rest);
            else
                EXPECT_EQ(testkit::pictureSums(file), rest);
            if (!isRaw) continue;
            const Bytes bytes = testkit::readFile(file);
            // Compared from the back: the file has to end with the stream from picture 50 on,
            // while something may stand in front of it, such as the headers.
            EXPECT_TRUE(std::equal(stream.rbegin(), std::reverse_iterator(middle), bytes.rbegin()))
                << "as it was recorded";
        }
    }
    // Its index, which comes back, doesn't know of the headers.
    const Bytes index = openIndexed(copy + "_1");
    VEXO_CloseFile(kPort);
    EXPECT_EQ(shownOf(copy + "_1", index), rest);
}

// Nobody can decode pictures whose headers stood in a part that is gone.
TEST_F(RecordExports, TellWhenNothingCame) {
    for (int type = VEXO_RECORD_STREAM; type <= VEXO_RECORD_ZAV; ++type) {
        SCOPED_TRACE(type);
        ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 0), 1);
        // The start succeeds though no byte has come. Whether a recording stays empty can't be
        // known before the stop.
        ASSERT_EQ(VEXO_StartDataRecord(kPort, (folder_ / "empty").c_str(), type), 1);
        EXPECT_EQ(VEXO_StopDataRecord(kPort), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_NO_FRAME);
        ASSERT_EQ(VEXO_CloseStream(kPort), 1);
    }
}

TEST_F(RecordExports, TellWhenHeadersAreMissing) {
    const Bytes stream = testkit::withHeadersOnce(testkit::readFile(clip("plain.zav")));
    const std::string source = (folder_ / "source.zav").string(), copy = (folder_ / "copy").string();
    // Without the first 50 pictures, the headers that were told once are gone, too.
    testkit::writeFile(source, Bytes(beginOfPicture(stream, 50), stream.end()));
    for (const int type : {VEXO_RECORD_AVI, VEXO_RECORD_MP4, VEXO_RECORD_ZAV}) {
        EXPECT_EQ(record(source, false, [&] { return VEXO_StartDataRecord(kPort, copy.c_str(), type); }), 0);
        // Pictures did come, so the error is another one than for an empty recording. It is read
        // after record has closed the port and has to last that long.
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_FAILED);
    }
}

// The last seconds before the start belong to it.
TEST_F(RecordExports, PlayAloneFromBeforeTheirStart) {
    const Bytes stream = testkit::withHeadersOnce(testkit::readFile(clip("camera1.zav")));
    const auto all = testkit::pictureSums(clip("camera.h264"));
    const std::string copy = (folder_ / "copy.zav").string();
    ASSERT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 1'000'000), 1);
    ASSERT_EQ(VEXO_SetStreamOpenMode(kPort, 1), 1);
    // Set before play, as the port has to keep the last 2 s from then on to have them at the
    // start.
    ASSERT_EQ(VEXO_SetupPrepareTime(kPort, 2, folder_.path().c_str()), 1);
    ASSERT_EQ(VEXO_Play(kPort, 0), 1);
    const auto middle = beginOfPicture(stream, 250);
    ASSERT_TRUE(push(kPort, Bytes(stream.begin(), middle)));
    ASSERT_EQ(VEXO_StartPrepareRecord(kPort, copy.c_str()), 1);
    ASSERT_TRUE(push(kPort, Bytes(middle, stream.end())));
    EXPECT_EQ(VEXO_StopPrepareRecord(kPort), 1);
    VEXO_CloseStream(kPort);
    const auto shown = shownOf(copy);
    ASSERT_GE(all.size(), shown.size());
    // The recording is started at picture 250, and at least 50 pictures before it are wanted, so
    // the copy has to begin at picture 200 or earlier. The next check makes sure that it isn't
    // simply everything that was pushed.
    EXPECT_GE(shown.size(), all.size() - 200);
    EXPECT_LT(shown.size(), all.size());
    EXPECT_TRUE(std::equal(shown.rbegin(), shown.rend(), all.rbegin()));
}

TEST_F(RecordExports, PlayUpToWhereTheProcessWasKilled) {
    // Each process that is killed runs this test from its start, with a folder of its own.
    constexpr char kShared[] = "KILLED_RECORDINGS";
    ::setenv(kShared, folder_.path().c_str(), 0);
    // The 0 above leaves a value that is already set. A process started for the checks below so
    // takes over the folder of this one and writes to where this one looks.
    const std::string folder = ::getenv(kShared), avi = folder + "/half.avi", zav = folder + "/half.zav";
    // Kills itself only when all calls went well. Otherwise it returns, and the check for the
    // signal fails. SIGKILL can't be caught, so nothing gets to finish the file.
    const auto recordHalf = [](const std::string& path, int type) {
        Bytes stream = testkit::readFile(clip("plain.zav"));
        stream.resize(stream.size() / 2);
        if (VEXO_OpenStream(kPort, nullptr, 0, 1'000'000) && VEXO_SetStreamOpenMode(kPort, 1) &&
            VEXO_StartDataRecord(kPort, path.c_str(), type) && VEXO_Play(kPort, 0) && push(kPort, stream))
            ::raise(SIGKILL);
    };
    EXPECT_EXIT(recordHalf(avi, VEXO_RECORD_AVI), testing::KilledBySignal(SIGKILL), "");
    EXPECT_EXIT(recordHalf(zav, VEXO_RECORD_ZAV), testing::KilledBySignal(SIGKILL), "");
    ::unsetenv(kShared);

    const auto sums = testkit::pictureSums(avi), allSums = testkit::pictureSums(clip("plain.h264"));
    // Half the clip is about 50 pictures. 25 have to be in the file, and the rest may have been
    // lost with the process.
    ASSERT_GE(sums.size(), 25u);
    ASSERT_LT(sums.size(), allSums.size());
    EXPECT_TRUE(std::equal(sums.begin(), sums.end(), allSums.begin()));
    const Bytes pictures = framesOf(zav).pictures, allPictures = framesOf(clip("plain.zav")).pictures;
    // Counted in bytes here: a quarter of all is about half of what went in.
    ASSERT_GE(pictures.size(), allPictures.size() / 4);
    ASSERT_LT(pictures.size(), allPictures.size());
    EXPECT_TRUE(std::equal(pictures.begin(), pictures.end(), allPictures.begin()));
}

}  // namespace
