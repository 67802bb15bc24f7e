// Bare streams become ASF files, and must be the same to ffmpeg.
#include "streampackage/Src/asfpacket/AsfPacket.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "streampackage/tests/Recorded.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::StreamPackage::CAsfHeader;
using Quzon::StreamPackage::CAsfPacket;

// Feeds recorded pictures and sound to CAsfPacket, which writes into memory, and lets ffmpeg and
// ffprobe judge the result against the source clips. Writer joins the buffer and the muxer: its
// constructor gives the header, put() hands over one frame, and write() sends a whole recording,
// finishes it and stores it on disk. Sums of decoded pictures and the bytes of the undecoded sound
// are then compared. Tests that leave out Finish() look at a recording that stopped halfway.
struct Writer {
    explicit Writer(bool isBroadcast = false) : muxer(file.callbacks(), isBroadcast) {
        EXPECT_EQ(muxer.WriteHeader(nullptr), SGResult::Ok);
    }
    int put(const SeenFrame& frame) {
        SGFrameInfo info = frameToMux(frame.info, frame.payload);
        // Set here in any case, so that the muxer gets the recorded time whatever frameToMux
        // leaves in this field.
        info.timeStamp = frame.info.timeStamp;
        return muxer.InputData(info);
    }
    void write(const std::vector<SeenFrame>& frames, const std::filesystem::path& path) {
        // A failed ASSERT leaves only this method, not the test that called it. The file is then
        // not stored, and the checks after it run without one.
        for (const SeenFrame& frame : frames) ASSERT_EQ(put(frame), SGResult::Ok);
        ASSERT_EQ(muxer.Finish(), SGResult::Ok);
        testkit::writeFile(path, file.bytes);
    }

    // Must stay above the muxer: its callbacks are needed to construct the muxer, and it is
    // destroyed after it.
    MuxedFile file;
    CAsfPacket muxer;
};

Bytes soundOf(const std::vector<SeenFrame>& frames) {
    Bytes sound;
    for (const SeenFrame& frame : frames)
        if (frame.info.type == FrameType::Audio)
            sound.insert(sound.end(), frame.payload.begin(), frame.payload.end());
    return sound;
}

// `decoder` holds options for the input, so it stands before -i and must be empty or end in a
// blank, as "-ss 3 " does. Lines with '#' are the head of the framemd5 list; in the others the sum
// is the last column, 32 digits behind the last blank.
std::vector<std::string> sumsOf(const std::filesystem::path& path, const std::string& decoder) {
    std::istringstream text(told("ffmpeg -nostdin -v error " + decoder + "-i " + testkit::quoted(path) +
                                 " -map 0:v -pix_fmt yuv420p -f framemd5 -vsync 0 -"));
    std::vector<std::string> sums;
    for (std::string line; std::getline(text, line);)
        if (!line.starts_with('#')) sums.push_back(line.substr(line.rfind(' ') + 1, 32));
    return sums;
}

class AsfPacket : public ::testing::Test {
protected:
    // Declared before `path`, which is built from it.
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "ours.asf";
};

}  // namespace

TEST_F(AsfPacket, PlayersSeeEveryPictureAndHearTheSame) {
    struct Case {
        const char *video, *decoder, *sound, *format;
    };
    for (const Case& c :
         {Case{"bframes.h264", "", "pcm_alaw.wav", "alaw"},
          Case{"bframes.h265", "-c:v hevc ", "tone.aac", "adts"},  // ffmpeg doesn't know it here
          Case{"bframes.m4v", testkit::kMpeg4Decoding, "pcm_mulaw.wav", "mulaw"}}) {
        for (const bool isBroadcast : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.video << (isBroadcast ? " as a broadcast" : ""));
            std::vector<SeenFrame> frames = recorded(c.video, c.sound);
            // In a broadcast the sound of time 0 goes ahead of the pictures, so that the muxer has
            // met its format when the first picture comes. The partition is stable, because the
            // frames must otherwise keep their order.
            if (isBroadcast)
                std::ranges::stable_partition(frames, [](const SeenFrame& frame) {
                    return frame.info.type == FrameType::Audio && frame.info.timeStamp == 0;
                });
            Writer(isBroadcast).write(frames, path);
            EXPECT_EQ(sumsOf(path, c.decoder), testkit::pictureSums(testkit::clip(c.video)));
            const Bytes heard = testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                                  " -map 0:a -c copy -f " + c.format + " -");
            const Bytes said = soundOf(frames);
            // Two empty ranges are equal, so without this the comparison from the back would pass
            // for a file with no sound.
            ASSERT_FALSE(heard.empty());
            // What came before the first picture could not be in the file yet.
            EXPECT_TRUE(std::equal(heard.rbegin(), heard.rend(), said.rbegin()));
            // Here nothing may be lost: with equal lengths, the matching end becomes a match of
            // the whole sound.
            if (!isBroadcast) {
                EXPECT_EQ(heard.size(), said.size());
            }
        }
    }
}

// Its first header is the only one, and the sound comes after that.
TEST_F(AsfPacket, BroadcastsTellWhatPlayersNeedForTheirSound) {
    Writer writer(true);
    SGHeaderInfo header;
    header.audioEncodeType = AudioCodec::AAC;
    header.sampleRate = 48000;
    header.bitsPerSample = 16;
    header.channels = 1;
    // The second header call, after the one in the constructor and before any frame. It describes
    // the sound in advance, so the whole of it is expected below, not just its end.
    ASSERT_EQ(writer.muxer.WriteHeader(&header), SGResult::Ok);
    const std::vector<SeenFrame> frames = recorded("plain.h264", "tone.aac");
    writer.write(frames, path);
    EXPECT_EQ(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                " -map 0:a -c copy -f adts -"),
              soundOf(frames));
}

TEST_F(AsfPacket, PlaysUpToWhereItWasCutOff) {
    const std::vector<SeenFrame> frames = recorded("plain.h264", "pcm_alaw.wav");
    Writer writer;
    for (const SeenFrame& frame : frames) ASSERT_EQ(writer.put(frame), SGResult::Ok);
    // Keeps the first 60 percent, and Finish() was never called, so nothing that it would add is
    // there.
    writer.file.bytes.resize(writer.file.bytes.size() * 6 / 10);
    testkit::writeFile(path, writer.file.bytes);
    const auto sums = testkit::pictureSums(path), wanted = testkit::pictureSums(testkit::clip("plain.h264"));
    ASSERT_GT(sums.size(), 40u);
    // The cut may go through the last picture, so that one is not compared. The check for more
    // than 40 before it also keeps end() - 1 valid.
    EXPECT_TRUE(std::equal(sums.begin(), sums.end() - 1, wanted.begin()));
    const Bytes heard = testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(path) +
                                          " -map 0:a -c copy -f alaw -");
    EXPECT_GT(heard.size(), 12'000u);
}

TEST_F(AsfPacket, PlayersFindTheirPictureByTheIndex) {
    Writer().write(recorded("plain.h264", "pcm_alaw.wav"), path);
    const auto all = testkit::pictureSums(path);
    // At 25 pictures a second, 3 seconds in is picture 75, counted from 0.
    EXPECT_EQ(sumsOf(path, "-ss 3 ").front(), all[75]);
    const std::string duration =
        told("ffprobe -v error -show_entries format=duration -of csv=p=0 " + testkit::quoted(path));
    EXPECT_NEAR(std::stod(duration), 4, 0.01);
}

TEST_F(AsfPacket, BeginsWithTheFirstKeyFrame) {
    auto frames = recorded("plain.h264", "pcm_alaw.wav");
    Writer writer;
    const auto second = std::ranges::find_if(frames, [](const SeenFrame& frame) {
        return frame.info.type == FrameType::Video && !isKeyFrame(frame.info);
    });
    // A predicted picture before any key frame is accepted but dropped: the result is Ok and the
    // file stays empty.
    EXPECT_EQ(writer.put(*second), SGResult::Ok);
    EXPECT_TRUE(writer.file.bytes.empty());
    EXPECT_EQ(writer.muxer.Finish(), SGResult::Failure) << "there is nothing";
    // The failed Finish() has not used up the muxer; a key frame still starts the file.
    EXPECT_EQ(writer.put(frames.front()), SGResult::Ok);
    // Behind the header there are only whole packets of the fixed length, even after a single
    // frame.
    EXPECT_EQ((writer.file.bytes.size() - CAsfHeader::kLength) % CAsfHeader::kPacketLength, 0u);
    SeenFrame data = frames.front();
    data.info.type = FrameType::Data;
    EXPECT_EQ(writer.put(data), SGResult::Unsupported);
}
