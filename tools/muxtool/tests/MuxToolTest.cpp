// Records that muxtool made while the tests were built, read back as the play library reads them.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct Read {
    Bytes video, sound;                           // the payloads, one behind the other
    // Their payload pointers are of no use once readRecord has returned, as the parser is
    // destroyed by then.
    std::vector<SP_FRAME_INFO> pictures, sounds;  // without their bytes
    // Frames of either kind that are encrypted and were not decrypted, because the key is missing
    // or does not fit.
    int encrypted = 0;
    int refused = 0;
};

// Feeds the whole record in one piece, flushes, and then sorts the frames into pictures and the
// rest. With no key given, encrypted frames still come out, but with their bytes as stored.
Read readRecord(const char* name, const Bytes& key = {}) {
    const Bytes file = testkit::readFile(testkit::clip(name));
    const int handle = SP_CreateStreamParser(0);
    // The key has to be known before the data goes in.
    if (!key.empty()) {
        EXPECT_EQ(SP_StreamEncryptKey(handle, KeyType::Aes, key.data(), static_cast<int>(key.size())), 0);
    }
    EXPECT_EQ(SP_InputData(handle, file.data(), static_cast<int>(file.size())), ParserResult::Ok);
    EXPECT_EQ(SP_FlushBuffer(handle), ParserResult::Ok);
    Read read;
    for (SP_FRAME_INFO frame; SP_GetOneFrame(handle, &frame) == ParserResult::Ok;) {
        const bool picture = frame.type == FrameType::Video;
        if (frame.status != FrameStatus::Ok) ++read.refused;
        if (frame.encryption.method != 0 && !frame.encryption.decrypted) ++read.encrypted;
        // Whatever is not video lands in sound, so a record with other data frames would mix them
        // in here.
        Bytes& to = picture ? read.video : read.sound;
        // Copied at once, as the next call to the parser may reuse the bytes.
        to.insert(to.end(), frame.payload, frame.payload + frame.payloadLength);
        (picture ? read.pictures : read.sounds).push_back(frame);
    }
    EXPECT_EQ(SP_Destroy(handle), 0);
    return read;
}

// Flashes of 25 pictures a second; from 5.3 s on some are lost, up to 6.4 s.
TEST(MuxTool, FramesStallAsOverAWeakNetwork) {
    const Read read = readRecord("stalled.zav"), seconds = readRecord("stalledseconds.zav");
    // At 40 ms a picture, numbers 133 to 159 were due from 5320 to 6360 ms, and these 27 are lost.
    ASSERT_EQ(read.pictures.size(), 300u - 27);
    ASSERT_EQ(seconds.pictures.size(), read.pictures.size());
    const auto stampOf = [](const Read& from, std::size_t picture) {
        return from.pictures[picture].timeStamp;
    };
    // The last picture before the first stall, still at 29 * 40.
    EXPECT_EQ(stampOf(read, 29), 1160u);
    // These were due from 1200 to 3080 ms and all come when the stall ends at 3.1 s. In the record
    // of whole seconds that end is cut down to 3000.
    for (std::size_t picture = 30; picture < 78; ++picture) {
        EXPECT_EQ(stampOf(read, picture), 3100u);
        EXPECT_EQ(stampOf(seconds, picture), 3000u);
    }
    // Due after the stall, so it keeps its own time, 78 * 40.
    EXPECT_EQ(stampOf(read, 78), 3120u);
    // With 27 lost, index 133 is the picture that was number 160. It was due at 6400 ms, the first
    // moment at which nothing is lost, and waits for the end of the stall at 7.2 s.
    EXPECT_EQ(stampOf(read, 133), 7200u);
}

TEST(MuxTool, KeepsEveryByteAndTellsTheTimes) {
    struct Case {
        const char *record, *video, *sound;
        int videoCodec, soundCodec, sampleRate;
    };
    for (const Case& c :
         {Case{"plain.zav", "plain.h264", "tone.alaw", VideoCodec::H264High, AudioCodec::G711a, 8000},
          Case{"h265.zav", "plain.h265", "tone.aac", VideoCodec::H265, AudioCodec::AAC, 48000}}) {
        SCOPED_TRACE(c.record);
        const Read read = readRecord(c.record);
        EXPECT_EQ(read.refused, 0);
        // The payloads in a row must give the input file again, so neither start codes nor ADTS
        // headers may get lost on the way.
        EXPECT_TRUE(read.video == testkit::readFile(testkit::clip(c.video)));
        EXPECT_TRUE(read.sound == testkit::readFile(testkit::clip(c.sound)));
        ASSERT_EQ(read.pictures.size(), 100u);
        for (std::size_t i = 0; i < read.pictures.size(); ++i) {
            const SP_FRAME_INFO& picture = read.pictures[i];
            // Numbers count from 1 and stamps from 0, with 1000 / 25 = 40 ms between pictures.
            EXPECT_EQ(picture.number, static_cast<int>(i + 1));
            EXPECT_EQ(picture.timeStamp, i * 40);
            // Holds because the record starts on a full minute: picture 99 is at 3960 ms, in
            // second 3.
            EXPECT_EQ(picture.time.second, static_cast<int>(i / 25));
            EXPECT_EQ(isKeyFrame(picture), i % 25 == 0);
            EXPECT_EQ(picture.width, 320);
            EXPECT_EQ(picture.height, 240);
            EXPECT_EQ(picture.frameRate, 25);
            EXPECT_EQ(picture.encodeType, c.videoCodec);
        }
        EXPECT_EQ(read.pictures.front().time.hour, 9);
        EXPECT_EQ(read.sounds.front().encodeType, c.soundCodec);
        EXPECT_EQ(read.sounds.front().sampleRate, c.sampleRate);
    }
}

// Each picture has its own time, in whatever order the pictures stand in the file.
TEST(MuxTool, StampsPicturesAsTheyAreShown) {
    const testkit::TempFolder folder;
    const auto video = folder / "nested.h264", record = folder / "nested.zav";
    // Without adaptive B pictures and scene cuts the encoder keeps to one fixed pattern, so the
    // order of the pictures can be written down below.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:rate=25:duration=2 -pix_fmt yuv420p -threads 1"
        " -c:v libx264 -bf 3 -x264-params b-adapt=0:b-pyramid=normal:scenecut=0",
        video);
    const std::string command = testkit::quoted(MUXTOOL) + " --start '2024-03-15 09:00:00' " +
                                testkit::quoted(video) + " " + testkit::quoted(record);
    ASSERT_EQ(std::system(command.c_str()), 0);
    const Read read = readRecord(record.c_str());
    ASSERT_EQ(read.pictures.size(), 50u);
    // The place at which each picture is shown, in the order of the file. Picture 4 stands second
    // because the ones between 0 and 4 are predicted from it; its stamp is 4 * 40 = 160 ms.
    constexpr int kShown[] = {0, 4, 2, 1, 3, 8, 6, 5, 7};
    for (std::size_t i = 0; i < std::size(kShown); ++i)
        EXPECT_EQ(read.pictures[i].timeStamp, static_cast<std::uint32_t>(kShown[i]) * 40) << i;
    // The clock has to follow the stamp of each picture, not its place in the file.
    for (const SP_FRAME_INFO& picture : read.pictures)
        EXPECT_EQ(picture.time.second, static_cast<int>(picture.timeStamp / 1000));
}

TEST(MuxTool, RefusesBareJpegPictures) {
    const testkit::TempFolder folder;
    const auto video = folder / "pictures.mjpeg", record = folder / "pictures.zav";
    testkit::makeWithFfmpeg("-f lavfi -i testsrc=size=640x480:rate=25:duration=8 -pix_fmt yuvj420p", video);
    const std::string command = testkit::quoted(MUXTOOL) + " " + testkit::quoted(video) + " " +
                                testkit::quoted(record) + " 2>/dev/null";
    EXPECT_NE(std::system(command.c_str()), 0);
    // The refusal comes while the video is opened, before any output is created.
    EXPECT_FALSE(std::filesystem::exists(record));
}

TEST(MuxTool, EncryptsWithTheKeyGiven) {
    const Bytes clip = testkit::readFile(testkit::clip("plain.h264"));
    const Read without = readRecord("encrypted.zav");
    // plain.h264 has 100 pictures, so the count also takes in frames that are not video.
    EXPECT_EQ(without.encrypted, 200);
    // Encryption changes the bytes but not their number.
    EXPECT_EQ(without.video.size(), clip.size());
    EXPECT_FALSE(without.video == clip);
    const Read with = readRecord("encrypted.zav", testkit::readFile(testkit::clip("record.key")));
    EXPECT_EQ(with.encrypted, 0);
    EXPECT_TRUE(with.video == clip);
}

TEST(MuxTool, MakesWaveFilesOfSoundAlone) {
    const testkit::TempFolder folder;
    const std::string output = testkit::quoted(folder / "ours.wav");
    // Both rounds write to the same name, so the second also shows that an existing output is
    // replaced.
    for (const std::string format : {"alaw", "mulaw"}) {
        const std::string tone = testkit::quoted(testkit::clip(("tone." + format).c_str()));
        ASSERT_EQ(std::system((testkit::quoted(MUXTOOL) + " --type 16 " + tone + " " + output).c_str()), 0);
        // A checksum of the decoded samples, which leaves differences between the containers out
        // of the comparison.
        const auto sumOf = [](const std::string& input) {
            return testkit::outputOf("ffmpeg -nostdin -v error " + input + " -f md5 -");
        };
        // The raw input has no header, so ffmpeg must be told its format, rate and channels; for
        // our file it has to find them in the header.
        EXPECT_EQ(sumOf("-i " + output), sumOf("-f " + format + " -ar 8000 -ac 1 -i " + tone)) << format;
        const Bytes told = testkit::outputOf(
            "ffprobe -v error -show_entries stream=bit_rate,duration -of csv=p=0 " + output);
        // ffprobe prints the fields in its own order, duration first. 8000 samples of 8 bits make
        // 64000 bits a second.
        EXPECT_EQ(std::string(told.begin(), told.end()), "4.000000,64000\n");
    }
}

TEST(MuxTool, MakesAviFiles) {
    const testkit::TempFolder folder;
    const auto output = folder / "ours.avi";
    const auto run = [&](const char* clip, const std::string& options) {
        const std::string command = testkit::quoted(MUXTOOL) + " --type 2 " + options + " " +
                                    testkit::quoted(testkit::clip(clip)) + " " + testkit::quoted(output);
        return std::system((command + " 2>/dev/null").c_str());
    };
    EXPECT_NE(run("tone.alaw", ""), 0) << "no pictures";
    EXPECT_NE(run("cropped.h264", "--key-file " + testkit::quoted(testkit::clip("record.key"))), 0);
    // Both refusals above come before the output is opened, so not even an empty file may be
    // there.
    EXPECT_FALSE(std::filesystem::exists(output));
    ASSERT_EQ(run("cropped.h264", "--audio " + testkit::quoted(testkit::clip("tone.aac"))), 0);
    EXPECT_EQ(testkit::pictureSums(output), testkit::pictureSums(testkit::clip("cropped.h264")));
    const Bytes told =
        testkit::outputOf("ffprobe -v error -show_entries stream=codec_name,r_frame_rate -of csv=p=0 " +
                          testkit::quoted(output));
    // The rate has to arrive as the exact fraction; rounded to whole pictures it would read 30/1.
    // Sound has no picture rate, hence 0/0.
    EXPECT_EQ(std::string(told.begin(), told.end()), "h264,30000/1001\naac,0/0\n");
}

TEST(MuxTool, MakesMp4Files) {
    const testkit::TempFolder folder;
    const auto output = folder / "ours.mp4";
    const std::string command =
        testkit::quoted(MUXTOOL) + " --type 14 --audio " + testkit::quoted(testkit::clip("tone.aac")) + " " +
        testkit::quoted(testkit::clip("bframes.h264")) + " " + testkit::quoted(output);
    ASSERT_EQ(std::system(command.c_str()), 0);
    EXPECT_EQ(testkit::pictureSums(output), testkit::pictureSums(testkit::clip("bframes.h264")));
    // Copies the sound without decoding it and puts ADTS headers before the frames again, so equal
    // files mean that each frame came through unchanged.
    EXPECT_TRUE(testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(output) +
                                  " -map 0:a -c copy -f adts -") ==
                testkit::readFile(testkit::clip("tone.aac")));
}

TEST(MuxTool, MakesProgramAndTransportStreams) {
    const testkit::TempFolder folder;
    for (const char* type : {"10", "11"}) {
        SCOPED_TRACE(type);
        // The name has no extension: the container follows from --type alone.
        const auto output = folder / "ours";
        // The input is put in unquoted because it may hold options too; callers quote the paths in
        // it.
        const auto run = [&](const std::string& input) {
            const std::string command =
                testkit::quoted(MUXTOOL) + " --type " + type + " " + input + " " + testkit::quoted(output);
            return std::system(command.c_str());
        };
        const std::string tone = testkit::quoted(testkit::clip("tone.aac"));
        ASSERT_EQ(run("--audio " + tone + " " + testkit::quoted(testkit::clip("bframes.h264"))), 0);
        EXPECT_EQ(testkit::pictureSums(output), testkit::pictureSums(testkit::clip("bframes.h264")));
        // Reads the output anew at each call, so the second use below hears the file made from
        // sound alone.
        const auto heard = [&] {
            return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(output) +
                                     " -map 0:a -c copy -f adts -");
        };
        EXPECT_TRUE(heard() == testkit::readFile(testkit::clip("tone.aac")));
        ASSERT_EQ(run(tone), 0);
        EXPECT_TRUE(heard() == testkit::readFile(testkit::clip("tone.aac"))) << "sound alone";
    }
}

TEST(MuxTool, NeverWritesOverItsInput) {
    const testkit::TempFolder folder;
    const Bytes clip = testkit::readFile(testkit::clip("plain.h264"));
    // A name that an unfinished record.zav might well be given while it is written; the input must
    // survive that too.
    const auto input = folder / "record.zav.part";
    testkit::writeFile(input, clip);
    const auto isMade = [&](const std::filesystem::path& output) {
        const std::string command = testkit::quoted(MUXTOOL) + " " + testkit::quoted(input) + " " +
                                    testkit::quoted(output) + " 2>/dev/null";
        return std::system(command.c_str()) == 0;
    };
    // Input and output are the same file here, which refuseToOverwrite turns down.
    EXPECT_FALSE(isMade(input));
    EXPECT_TRUE(isMade(folder / "record.zav"));
    // Checked after both runs, so neither the refused nor the successful one may have touched the
    // input.
    EXPECT_TRUE(testkit::readFile(input) == clip);
}

}  // namespace
