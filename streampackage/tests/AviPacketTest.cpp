// AVI files that ffmpeg made are taken apart, written anew, and must be the same to ffmpeg.
#include "streampackage/Src/avipacket/AviPacket.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "infra/Utils/ByteReader.h"
#include "streampackage/tests/MuxedFile.h"
#include "streamparser/Src/StreamAnalzyer/AVI/AVIStream.h"
#include "streamparser/Src/StreamAnalzyer/tests/FrameList.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Quzon::Infra::getLe;
using Quzon::StreamPackage::CAviPacket;
using testkit::inputClip;

// AVI files go round in a circle here: ffmpeg makes one, CAVIStream takes it apart into frames,
// Writer feeds these to CAviPacket, and the new file is judged by ffmpeg, by the same parser or
// byte by byte. told() joins the error output to the normal one, so that a complaint from ffmpeg
// shows up as a difference in the compared text. framesOf() and payloadsOf() lead from a file back
// to what was put in. A small segment size lets a clip of four seconds behave like a very large
// file.
std::string told(const std::string& command) {
    const Bytes text = testkit::outputOf(command + " 2>&1");
    return {text.begin(), text.end()};
}

std::vector<SeenFrame> framesOf(const Bytes& file) {
    Quzon::StreamParser::CAVIStream stream;
    auto frames = parseInPieces(stream, file, 0);
    // Frames with any other status are dropped, so a file that ends inside a frame yields just the
    // good ones before it.
    std::erase_if(frames, [](const SeenFrame& frame) { return frame.info.status != FrameStatus::Ok; });
    return frames;
}

// The muxer, and the file that it writes.
struct Writer {
    // A segment size below the default makes the muxer start new segments early.
    explicit Writer(std::int64_t segmentSize = CAviPacket::kSegmentSize)
        : muxer(file.callbacks(), segmentSize) {
        EXPECT_EQ(muxer.WriteHeader(nullptr), SGResult::Ok);
    }
    int put(const SP_FRAME_INFO& from, const Bytes& payload) {
        return muxer.InputData(frameToMux(from, payload));
    }
    // Pictures that are missing between two others leave their place.
    void put(const std::vector<SeenFrame>& frames) {
        // The number that the next picture should have. If picture 8 is followed by number 26, the
        // loop puts empty pictures for 9 to 25, which is 17 of them. The comparison that ends the
        // loop counts up as well, so `next` is then 27, ready for the picture after.
        int next = 0;
        for (const SeenFrame& frame : frames) {
            if (frame.info.type == FrameType::Video) {
                while (next++ < frame.info.number) ASSERT_EQ(put(frame.info, {}), SGResult::Ok);
            }
            ASSERT_EQ(put(frame.info, frame.payload), SGResult::Ok);
        }
    }

    // Constructed before the muxer, which takes its callbacks, and destroyed after it.
    MuxedFile file;
    CAviPacket muxer;
};

// Four seconds of pictures and sound.
std::vector<SeenFrame> longClip() {
    return framesOf(testkit::outputOf("ffmpeg -nostdin -v error " + inputClip("plain.h264") +
                                      inputClip("pcm_alaw.wav") + "-c copy -f avi -"));
}

// Only the payloads are kept, so that files can be compared without the other details of their
// frames.
std::vector<Bytes> payloadsOf(const std::vector<SeenFrame>& frames) {
    std::vector<Bytes> payloads;
    for (const SeenFrame& frame : frames) payloads.push_back(frame.payload);
    return payloads;
}
std::vector<Bytes> payloadsOf(const Bytes& file) { return payloadsOf(framesOf(file)); }

// Counts packets without decoding them. The answer ends in a line break, and any error text in it
// would spoil the comparison too.
std::string countedPictures(const std::filesystem::path& path) {
    return told(
        "ffprobe -v error -select_streams v -count_packets -show_entries stream=nb_read_packets -of "
        "csv=p=0 " +
        testkit::quoted(path));
}

}  // namespace

TEST(AviPacket, PlayersSeeAndHearTheSame) {
    const testkit::TempFolder folder;
    const auto path = folder / "theirs.avi", ours = folder / "ours.avi";
    const std::string pictures = "-f lavfi -i testsrc2=size=160x120:rate=30000/1001:duration=1 -threads 1 ";
    // Between them the cases have B pictures, sound that is compressed and sound that is not, one
    // and two channels, and pictures left out in the middle: the filter keeps those below 9 and
    // above 25.
    for (const std::string& arguments :
         {inputClip("bframes.h264") + inputClip("tone.aac") + "-c:v copy -c:a aac",
          inputClip("bframes.h265") + inputClip("pcm_u8.wav") + "-c copy -tag:v HEVC",
          pictures + inputClip("pcm_s16le.wav") + "-c:v mpeg4 -bf 2 -c:a copy",
          pictures + inputClip("pcm_alaw.wav") + "-c:v mjpeg -c:a pcm_alaw -ac 2",
          pictures + inputClip("pcm_mulaw.wav") +
              "-vf 'select=lt(n\\,9)+gt(n\\,25)' -fps_mode vfr -c:v mjpeg -c:a copy"}) {
        SCOPED_TRACE(arguments);
        testkit::makeWithFfmpeg(arguments, path);
        Writer writer;
        writer.put(framesOf(testkit::readFile(path)));
        EXPECT_EQ(writer.muxer.Finish(), SGResult::Ok);
        testkit::writeFile(ours, writer.file.bytes);
        // framemd5 lists times, durations and sizes beside the sums, so both the timing and the
        // content must agree.
        const auto decoded = [](const std::filesystem::path& file) {
            return told("ffmpeg -nostdin -v error -i " + testkit::quoted(file) + " -f framemd5 -");
        };
        EXPECT_EQ(decoded(ours), decoded(path));
        // The next case has ffmpeg make its file under the same name.
        std::filesystem::remove(path);
    }
}

TEST(AviPacket, LaysOutASmallFile) {
    // `key` keeps the default subType, which has to count as a key frame: its index entry below
    // carries the key flag.
    SP_FRAME_INFO key;
    key.type = FrameType::Video;
    key.encodeType = VideoCodec::H264;
    SP_FRAME_INFO next = key, sound = key;
    next.subType = VideoSubType::Predicted;
    sound.type = FrameType::Audio;
    sound.encodeType = AudioCodec::AAC;
    sound.sampleRate = 48000;
    sound.channels = 1;
    // Each ADTS header has 7 bytes, and its length field includes them. The first gives 1 * 8 + 0
    // = 8, which leaves one byte of sound; the second gives 1 * 8 + 1 = 9, which leaves two.
    const Bytes aac{0xFF, 0xF1, 0x4C, 0x40, 1, 0x1F, 0xFC, 'a',  // two frames
                    0xFF, 0xF1, 0x4C, 0x40, 1, 0x3F, 0xFC, 'b', 'c'};

    Writer writer;
    // Both come before the first key frame. They are accepted, but the file holds no more than the
    // 4128 bytes in front of the first chunk.
    for (const auto& [frame, payload] : {std::pair(next, Bytes(9)), std::pair(sound, aac)})
        EXPECT_EQ(writer.put(frame, payload), SGResult::Ok);
    EXPECT_EQ(writer.file.bytes.size(), 4128u) << "nothing could be played yet";
    EXPECT_EQ(writer.put(key, Bytes(5, 'k')), SGResult::Ok);
    // These bytes have no ADTS header. The call succeeds, yet no chunk for them appears in the
    // expected file.
    EXPECT_EQ(writer.put(sound, {1, 2, 3, 4, 5, 6, 7, 8}), SGResult::Ok);
    EXPECT_EQ(writer.put(sound, aac), SGResult::Ok);
    // An empty picture becomes a chunk of length 0 and gets its own index entry, without the key
    // flag.
    EXPECT_EQ(writer.put(next, {}), SGResult::Ok);
    EXPECT_EQ(writer.muxer.Finish(), SGResult::Ok);
    const std::string file(writer.file.bytes.begin(), writer.file.bytes.end());
    using namespace std::string_literals;
    // Chunks of odd length get a pad byte that their length doesn't count. The index has four
    // entries of 16 bytes, so 0x40. Its offsets count from the "movi" mark, 4 bytes before the
    // first chunk: 4, then 4 + 8 + 5 + 1 = 0x12, then 0x12 + 8 + 1 + 1 = 0x1C, then 0x1C + 8 + 2 =
    // 0x26. The suffix s keeps the zeros, at which a plain C string would end.
    EXPECT_EQ(file.substr(4128),
              "00dc\5\0\0\0kkkkk\0"
              "01wb\1\0\0\0a\0"
              "01wb\2\0\0\0bc"
              "00dc\0\0\0\0"
              "idx1\x40\0\0\0"
              "00dc\x10\0\0\0\4\0\0\0\5\0\0\0"
              "01wb\x10\0\0\0\x12\0\0\0\1\0\0\0"
              "01wb\x10\0\0\0\x1C\0\0\0\2\0\0\0"
              "00dc\0\0\0\0\x26\0\0\0\0\0\0\0"s);
    // The RIFF length leaves out its own 8 bytes of mark and length.
    EXPECT_EQ(getLe<std::uint32_t>(&writer.file.bytes[4]), file.size() - 8);
    // These two belong to the index for files with several segments, which a small file does
    // without.
    EXPECT_EQ(file.find("indx"), std::string::npos);
    EXPECT_EQ(file.find("odml"), std::string::npos);
}

TEST(AviPacket, WhatTheReceiverRefusesIsNotInTheFile) {
    const std::vector<SeenFrame> frames = longClip();
    Writer writer;
    writer.put({frames.begin(), frames.begin() + 9});
    const std::size_t length = writer.file.bytes.size();
    writer.file.room = 100;
    // Frame 9 with a false payload of 200 bytes, more than the receiver has room for.
    EXPECT_EQ(writer.put(frames[9].info, Bytes(200)), SGResult::Failure);
    writer.file.room = SIZE_MAX;
    // Frame 9 comes again, now with its true payload. In the end each payload must be there once,
    // with no trace of the refused one.
    writer.put({frames.begin() + 9, frames.end()});
    EXPECT_EQ(writer.muxer.Finish(), SGResult::Ok);
    EXPECT_GT(writer.file.bytes.size(), length);
    EXPECT_TRUE(payloadsOf(writer.file.bytes) == payloadsOf(frames));
}

TEST(AviPacket, LargeFilesHaveSegments) {
    const testkit::TempFolder folder;
    const std::vector<SeenFrame> frames = longClip();
    // Writes the clip with the given segment size, checks that it is complete and returns the sums
    // from second 3 on. Since -ss stands before -i, ffmpeg has to seek in the file to get there.
    const auto lastSecond = [&](std::int64_t segmentSize) {
        Writer writer(segmentSize);
        writer.put(frames);
        EXPECT_EQ(writer.muxer.Finish(), SGResult::Ok);
        EXPECT_TRUE(payloadsOf(writer.file.bytes) == payloadsOf(frames));
        const auto path = folder / "ours.avi";
        testkit::writeFile(path, writer.file.bytes);
        EXPECT_EQ(countedPictures(path), "100\n");
        return told("ffmpeg -nostdin -v error -ss 3 -i " + testkit::quoted(path) + " -map 0:v -f framemd5 -");
    };
    const std::string whole = lastSecond(CAviPacket::kSegmentSize);
    // From second 3 to 4 there are 25 pictures; the other 10 lines are the head of the list.
    EXPECT_EQ(std::ranges::count(whole, '\n'), 25 + 10) << whole;
    EXPECT_EQ(lastSecond(60'000), whole) << "in three segments";
    EXPECT_EQ(lastSecond(2'000), whole) << "in more than the header has room for";
}

TEST(AviPacket, AFileThatWasNeverFinishedPlaysSoFar) {
    const testkit::TempFolder folder;
    const std::vector<SeenFrame> frames = longClip();
    const auto path = folder / "ours.avi";
    // The default keeps the 80 frames in one segment; the small size is there to have the file
    // break off after a change of segment.
    for (const std::int64_t segmentSize : {CAviPacket::kSegmentSize, std::int64_t{30'000}}) {
        Writer writer(segmentSize);
        writer.put({frames.begin(), frames.begin() + 80});
        const std::vector<SeenFrame> written(frames.begin(), frames.begin() + 79);
        // A chunk ends in at most one pad byte, so taking off three bytes reaches into the payload
        // of the last of the 80 frames. The 79 before it must survive.
        writer.file.bytes.resize(writer.file.bytes.size() - 3);
        EXPECT_TRUE(payloadsOf(writer.file.bytes) == payloadsOf(written));
        testkit::writeFile(path, writer.file.bytes);
        const auto pictures = std::ranges::count_if(
            written, [](const SeenFrame& frame) { return frame.info.type == FrameType::Video; });
        EXPECT_EQ(countedPictures(path), std::to_string(pictures) + "\n");
    }
}
