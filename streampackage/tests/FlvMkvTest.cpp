// Bare streams become FLV and Matroska files, and must be the same to ffmpeg.

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "streampackage/Src/Package.h"
#include "streampackage/tests/Recorded.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Drives the muxers through the SG_ functions and has ffmpeg and ffprobe check the files:
// pictures, sound, times, seeking and duration. Writer creates the handle and the header, put()
// passes on one frame with its recorded time, write() adds the tailer and stores the file, and the
// handle is destroyed with the Writer. expectSame() is the common check for complete files. The
// other tests stretch the times, leave out the tailer, limit the room of the receiver or offer
// frames that don't fit.
struct Writer {
    explicit Writer(int type) {
        const SGCallbacks callbacks = file.callbacks();
        muxer.reset(SG_CreateHandle(type, &callbacks));
        EXPECT_EQ(SG_CreateHeader(muxer.get(), nullptr), SGResult::Ok);
    }
    int put(const SeenFrame& frame) {
        SGFrameInfo info = frameToMux(frame.info, frame.payload);
        info.timeStamp = frame.info.timeStamp;
        return SG_InputFrame(muxer.get(), &info);
    }
    void write(const std::vector<SeenFrame>& frames, const std::filesystem::path& path) {
        // A failure here leaves write() but not the calling test, which then goes on without a
        // stored file.
        for (const SeenFrame& frame : frames) ASSERT_EQ(put(frame), SGResult::Ok);
        ASSERT_EQ(SG_CreateTailer(muxer.get()), SGResult::Ok);
        testkit::writeFile(path, file.bytes);
    }

    // Handles come from SG_CreateHandle and so go back through SG_DestroyHandle, not through
    // delete.
    struct Destroy {
        void operator()(SGHandle handle) const { SG_DestroyHandle(handle); }
    };
    // Comes first so that it outlives the muxer, whose callbacks lead into it.
    MuxedFile file;
    std::unique_ptr<Quzon::StreamPackage::CPackage, Destroy> muxer;
};

// The sound is copied, not decoded, so the comparison is of the very bytes. For AAC, "adts" puts a
// header before each frame again, as in the bare stream.
Bytes soundOf(const std::filesystem::path& path, const std::string& format) {
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                             " -map 0:a -c copy -f " + format + " -");
}

class FlvMkv : public ::testing::Test {
protected:
    // `heard`: the bare sound. `delay`: seconds until the first picture is shown.
    void expectSame(int type, const char* video, const char* sound, const char* heard, double delay) {
        const std::vector<SeenFrame> frames = recorded(video, sound);
        Writer(type).write(frames, path);
        const auto sums = testkit::pictureSums(testkit::clip(video));
        EXPECT_EQ(testkit::pictureSums(path), sums);
        // With -v error, ffmpeg prints nothing unless it finds something wrong while decoding the
        // whole file.
        EXPECT_EQ(told("ffmpeg -nostdin -v error -i " + testkit::quoted(path) + " -f null -"), "");
        // "tone.alaw" gives "alaw"; "tone.aac" gives "adts".
        const std::string format = std::string(heard).ends_with("alaw") ? "alaw" : "adts";
        EXPECT_TRUE(soundOf(path, format) == testkit::readFile(testkit::clip(heard)));
        // The last sound frame, found by searching from the back. The recording must have sound,
        // as the result is used without a check.
        const auto last = std::ranges::find(frames.rbegin(), frames.rend(), int{FrameType::Audio},
                                            [](const SeenFrame& frame) { return frame.info.type; });
        const auto soundTimes = probed(path, "a", "pts_time");
        // The sound has to be shifted by the same delay as the pictures, or the two would drift
        // apart.
        EXPECT_NEAR(soundTimes.front(), delay, 0.001);
        EXPECT_NEAR(soundTimes.back(), delay + last->info.timeStamp / 1000.0, 0.03);
        auto times = probed(path, "v", "pts_time");
        // Packets come in the order of decoding. With B pictures their display times jump back and
        // forth, so they are sorted before being compared with an even step of 1/25 second.
        std::ranges::sort(times);
        for (std::size_t i = 0; i < times.size(); ++i)
            ASSERT_NEAR(times[i], delay + static_cast<double>(i) / 25, 0.001);
        if (std::string(video).ends_with("m4v")) return;  // ffmpeg rounds it in different ways
        // ffmpeg counts -ss from the start time of the file, so the delay doesn't matter: 3
        // seconds at 25 pictures a second is picture 75.
        const std::string first = told("ffmpeg -nostdin -v error -ss 3 -i " + testkit::quoted(path) +
                                       " -map 0:v -frames:v 1 -pix_fmt yuv420p -f md5 -");
        EXPECT_EQ(first, "MD5=" + sums[75] + "\n");
    }

    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "ours";
};

}  // namespace

TEST_F(FlvMkv, PlayersSeeEveryPictureAndHearTheSameInFlv) {
    // FLV stores the time of decoding and an offset to the time of display. With B pictures the
    // first one is shown two pictures late, and 2 / 25 = 0.08 seconds.
    expectSame(SGContainer::FLV, "bframes.h264", "pcm_alaw.wav", "tone.alaw", 0.08);
}
TEST_F(FlvMkv, PlayersSeeEveryPictureAndHearTheSameInLiveFlv) {
    expectSame(SGContainer::FLVLive, "opengroups.h264", "tone.aac", "tone.aac", 0.08);
}
TEST_F(FlvMkv, PlayersSeeEveryPictureAndHearTheSameInMatroska) {
    // Matroska blocks carry the time of display, so nothing has to be delayed.
    expectSame(SGContainer::MKV, "opengroups.h264", "tone.aac", "tone.aac", 0);
}
TEST_F(FlvMkv, PlayersSeeEveryPictureAndHearTheSameInMpeg4) {
    expectSame(SGContainer::MKV, "bframes.m4v", "tone.aac", "tone.aac", 0);
}

TEST_F(FlvMkv, TimesRiseToTheEndOfLongFiles) {
    const auto pictures = Quzon::StreamParser::indexedFrames(testkit::clip("camera.h264"));
    for (const int type : {SGContainer::FLV, SGContainer::MKV}) {
        SCOPED_TRACE(type);
        Writer writer(type);
        // One picture a second makes 20,000,000 milliseconds. The 24 bits of the basic FLV time
        // end at 16,777,215, so the extra byte for the upper bits must be right too.
        for (std::size_t i = 0; i < 20'000; ++i) {
            // Only the first picture is a key frame. Matroska keeps block times in 16 bits
            // relative to their cluster, so new clusters have to begin without waiting for another
            // key frame.
            const SeenFrame& picture = pictures[i == 0 ? 0 : 1];
            SGFrameInfo frame = frameToMux(picture.info, picture.payload);
            // A rate of 1 / 1, so that picture i belongs at second i.
            frame.frameRate = frame.rateNumerator = frame.rateDenominator = 1;
            ASSERT_EQ(SG_InputFrame(writer.muxer.get(), &frame), SGResult::Ok);
        }
        ASSERT_EQ(SG_CreateTailer(writer.muxer.get()), SGResult::Ok);
        testkit::writeFile(path, writer.file.bytes);
        const auto times = probed(path, "v", "pts_time");
        ASSERT_EQ(times.size(), 20'000u);
        for (std::size_t i = 0; i < times.size(); ++i) ASSERT_EQ(times[i], i);
    }
}

// Players stop where the file says that it ends.
TEST_F(FlvMkv, LastAsLongAsSoundThatGoesOnWithoutPictures) {
    std::vector<SeenFrame> frames = recorded("plain.h264", "tone.aac");
    // Pictures end after the first second, while the sound goes on to the fourth. A duration taken
    // from the pictures alone would be near 1 instead of 4.
    std::erase_if(frames, [](const SeenFrame& frame) {
        return frame.info.type == FrameType::Video && frame.info.timeStamp > 1000;
    });
    for (const int type : {SGContainer::FLV, SGContainer::MKV, SGContainer::ASF}) {
        SCOPED_TRACE(type);
        Writer(type).write(frames, path);
        const std::string duration =
            told("ffprobe -v error -show_entries format=duration -of csv=p=0 " + testkit::quoted(path));
        EXPECT_NEAR(std::stod(duration), 4, 0.1);
    }
}

// Cameras need longer for each picture in the dark, whatever rate they tell.
TEST_F(FlvMkv, SilentPicturesKeepTheirTimes) {
    const std::vector<SeenFrame> frames = recorded("plain.h264", "tone.aac");
    for (const int type : {SGContainer::FLV, SGContainer::MKV, SGContainer::ASF, SGContainer::MP4}) {
        SCOPED_TRACE(type);
        Writer writer(type);
        std::vector<double> times;
        // A copy, because its time is changed below.
        for (SeenFrame frame : frames) {
            if (frame.info.type != FrameType::Video) continue;
            // Hides the function told() until the end of this loop; the call for the duration
            // comes after it.
            const std::uint32_t told = frame.info.timeStamp;
            // From 2000 ms on, time runs ten times slower: 2040 becomes 2400, so pictures are 400
            // ms apart instead of 40. There is no jump at 2000 itself.
            frame.info.timeStamp = told < 2000 ? told : 2000 + (told - 2000) * 10;
            times.push_back(frame.info.timeStamp / 1000.0);
            ASSERT_EQ(writer.put(frame), SGResult::Ok);
        }
        ASSERT_EQ(SG_CreateTailer(writer.muxer.get()), SGResult::Ok);
        testkit::writeFile(path, writer.file.bytes);
        const std::vector<double> ours = probed(path, "v", "dts_time");
        ASSERT_EQ(ours.size(), times.size());
        // Measured from the first picture, so that a delay at the start doesn't count.
        for (std::size_t i = 0; i < times.size(); ++i)
            ASSERT_NEAR(ours[i] - ours[0], times[i], 0.011) << "picture " << i;
        const std::string duration =
            told("ffprobe -v error -show_entries format=duration -of csv=p=0 " + testkit::quoted(path));
        // The tolerance is smaller than the 0.4 seconds between the late pictures, so the file may
        // not add such a whole step after the last one.
        EXPECT_NEAR(std::stod(duration), times.back(), 0.1);
    }
}

TEST_F(FlvMkv, PlaysUpToWhereItWasCutOff) {
    const std::vector<SeenFrame> frames = recorded("plain.h264", "tone.aac");
    for (const int type : {SGContainer::FLV, SGContainer::MKV}) {
        SCOPED_TRACE(type);
        Writer writer(type);
        for (const SeenFrame& frame : frames) ASSERT_EQ(writer.put(frame), SGResult::Ok);
        // Without the tailer and with 40 percent gone, the file has to play from what was written
        // along the way.
        writer.file.bytes.resize(writer.file.bytes.size() * 6 / 10);
        testkit::writeFile(path, writer.file.bytes);
        const auto sums = testkit::pictureSums(path),
                   wanted = testkit::pictureSums(testkit::clip("plain.h264"));
        ASSERT_GT(sums.size(), 50u);
        // The last picture may be damaged by the cut and is left out.
        EXPECT_TRUE(std::equal(sums.begin(), sums.end() - 1, wanted.begin()));
        EXPECT_GT(soundOf(path, "adts").size(), testkit::readFile(testkit::clip("tone.aac")).size() / 2);
    }
}

TEST_F(FlvMkv, BeginsWithTheFirstKeyFrame) {
    auto frames = recorded("plain.h264", "tone.aac");
    // The first picture that can't be decoded on its own.
    const auto predicted = std::ranges::find_if(frames, [](const SeenFrame& frame) {
        return frame.info.type == FrameType::Video && !isKeyFrame(frame.info);
    });
    for (const int type : {SGContainer::FLV, SGContainer::FLVLive, SGContainer::MKV}) {
        SCOPED_TRACE(type);
        Writer writer(type);
        // Taken without an error but not written, as no key frame has come yet.
        EXPECT_EQ(writer.put(*predicted), SGResult::Ok);
        EXPECT_TRUE(writer.file.bytes.empty());
        // The failure doesn't end the recording: the same handle takes the key frame next.
        EXPECT_EQ(SG_CreateTailer(writer.muxer.get()), SGResult::Failure) << "there is nothing";
        SeenFrame key = frames.front();
        key.info.subType = VideoSubType::KeyJpeg;  // recordings of nothing but key frames
        EXPECT_EQ(writer.put(key), SGResult::Ok);
        EXPECT_FALSE(writer.file.bytes.empty());
        if (type == SGContainer::FLVLive) {
            // Byte 4 of an FLV file has the flags: 4 for sound and 1 for pictures. No sound has
            // been put in so far, so the live form announces it in advance.
            EXPECT_EQ(writer.file.bytes[4], 5) << "announces sound";
        }
        writer.file.room = 100;
        EXPECT_EQ(writer.put(key), SGResult::Failure) << "the disk is full";
        writer.file.room = SIZE_MAX;
        // Once there is room again, the muxer must go on after the failed write.
        EXPECT_EQ(writer.put(key), SGResult::Ok);
        // The codec may not change within a file.
        key.info.encodeType = VideoCodec::MJPEG;
        EXPECT_EQ(writer.put(key), SGResult::Unsupported);
    }
}

// Players know few rates, and one G.711.
TEST_F(FlvMkv, FlvRefusesSoundThatWouldPlayWrongly) {
    struct Case {
        int codec;
        int rate, channels;
        bool isTaken;
    };
    // No frame is ever put in; the muxer is only asked what it would take.
    const Writer writer(SGContainer::FLV);
    // FLV names uncompressed sound by a few fixed rates. 11000 is close enough to 11025 to be
    // taken, while 48000 is near none of them. G.711 passes only with 8000 and one channel. AAC
    // carries its own description, so its 48000 is no obstacle.
    for (const Case& c :
         {Case{AudioCodec::PCM16Other, 44100, 2, true}, Case{AudioCodec::PCM16Other, 11000, 1, true},
          Case{AudioCodec::PCM16Other, 48000, 2, false}, Case{AudioCodec::G711a, 8000, 1, true},
          Case{AudioCodec::G711a, 16000, 1, false}, Case{AudioCodec::G711uOther, 8000, 2, false},
          Case{AudioCodec::AAC, 48000, 2, true}}) {
        SGFrameInfo frame;
        frame.type = FrameType::Audio;
        frame.encodeType = c.codec;
        frame.sampleRate = c.rate;
        frame.channels = c.channels;
        frame.bitsPerSample = 16;
        EXPECT_EQ(writer.muxer->IsFrameSupported(frame), c.isTaken) << c.codec << " at " << c.rate;
    }
}
