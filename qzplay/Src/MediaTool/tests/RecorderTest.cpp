/*
 * Feeds made-up pictures, made-up sound and test clips to a CRecorder and checks the files it
 * leaves, by their bytes or by what a decoder gets from them. The fixture is also the recorder's
 * listener: questions go to Ask, which notes them in asked_ and gives answer_, while written bytes
 * and finished files gather in told_ and done_. A recording goes through Open, the writes and
 * Close, and its results are read after that. Nothing empties these fields between two recordings
 * of one test, so tests do that where they count anew.
 */
#include "qzplay/Src/MediaTool/Recorder.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/KWStreamParser.h"
#include "qzplay/Src/MediaTool/tests/RecordingInput.h"
#include "qzplay/include/vexo.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "streamparser/Src/ParserMethod/StreamParser.h"
#include "testkit/HeadersOnce.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

using Bytes = std::vector<std::uint8_t>;

class RecorderTest : public testing::Test, protected IRecordEventListener {
protected:
    static void SetUpTestSuite() { Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Fatal); }

    std::optional<std::string> OnFrameRateChange() override { return Ask("rate"); }
    std::optional<std::string> OnPictureSizeChange() override { return Ask("size"); }
    std::optional<std::string> OnTimeJump() override { return Ask("time"); }
    // Questions are joined without a separator, so one asked twice gives "sizesize" and fails the
    // comparison. An empty optional lets the recording go on in the same file, a path starts
    // another file there, and an empty string ends the recording.
    std::optional<std::string> Ask(const char* change) {
        asked_ += change;
        return answer_;
    }
    void OnDataWritten(const std::uint8_t* data, int length, std::int64_t position) override {
        EXPECT_TRUE(recorder_.IsCalling());
        // Bytes may be told again for an earlier position, as when a header is completed at the
        // end. So told_ only grows, and old bytes are replaced: 10 bytes at 0 after 100 bytes
        // leave 100.
        told_.resize(std::max(told_.size(), static_cast<std::size_t>(position + length)));
        std::copy_n(data, length, told_.begin() + position);
    }
    void OnFileDone(const std::string& path, std::int64_t size) override {
        // The key is the name without its folder. A file that is done twice counts once, with its
        // last size.
        done_[std::filesystem::path(path).filename()] = size;
    }

    // A picture that begins with its number; every fourth one is a key frame.
    SP_FRAME_INFO Picture(int number, std::size_t length, int width = 64, int rate = 25) {
        // The frame points into bytes_, so it is valid until the next call of Picture; each one
        // must be written before another is made.
        bytes_.assign(length, static_cast<std::uint8_t>(number));
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.subType = number % 4 == 0 ? VideoSubType::Key : VideoSubType::Predicted;
        frame.encodeType = VideoCodec::H264;
        frame.number = number;
        frame.width = width;
        frame.height = 48;
        frame.frameRate = rate;
        frame.frame = frame.payload = bytes_.data();
        frame.frameLength = frame.payloadLength = static_cast<int>(length);
        return frame;
    }
    std::string Path(const char* name) const { return (folder_ / name).string(); }
    // As a port takes the frames out of a stream.
    template <typename OnFrame>
    static void Play(const Bytes& stream, OnFrame onFrame) {
        // Needs CKWStreamParser::Startup, which the tests call before. The flush comes after all
        // input, so that the last frame, with nothing behind it, is given too. The callback gets
        // the frame itself and may change it.
        const int parser = SP_CreateStreamParser(0);
        SP_InputData(parser, stream.data(), static_cast<int>(stream.size()));
        SP_FlushBuffer(parser);
        for (SP_FRAME_INFO frame; SP_GetOneFrame(parser, &frame) == ParserResult::Ok;) onFrame(frame);
        SP_Destroy(parser);
    }
    int Open(int type, const std::string& path, const std::string& source = {}) {
        // This shared_ptr has no owner behind it and just points to the fixture, so the recorder
        // can hold and drop it without deleting the test.
        return recorder_.Open({type, path, source, {}},
                              std::shared_ptr<IRecordEventListener>(std::shared_ptr<void>(), this));
    }

    testkit::TempFolder folder_;
    CRecorder recorder_;
    Bytes bytes_, told_;
    std::map<std::string, std::int64_t> done_;
    std::string asked_;
    std::optional<std::string> answer_;
};

TEST_F(RecorderTest, CutsAtKeyFramesAndLosesNothing) {
    constexpr std::size_t kLength = 300'000;
    // Four pictures make 1,200,000 bytes, beyond a segment of 1, so each key frame starts a file:
    // pictures 0 to 3, 4 to 7, and 8 and 9.
    ASSERT_EQ(recorder_.SetSegmentSize(1), 1);
    ASSERT_EQ(Open(RecordType::Stream, Path("a.b/door")), 0) << "there is no such folder";
    std::filesystem::create_directory(folder_ / "a.b");
    // The dot belongs to the folder; the numbers of the files must still go behind "door".
    ASSERT_EQ(Open(RecordType::Stream, Path("a.b/door")), 1);
    EXPECT_EQ(recorder_.SetSegmentSize(2), 0) << "while it records";
    Bytes all;
    for (int number = 0; number < 10; ++number) {
        EXPECT_EQ(recorder_.Write(Picture(number, kLength)), IDataRecorder::Written);
        all.insert(all.end(), bytes_.begin(), bytes_.end());
    }
    ASSERT_EQ(recorder_.Close(), 1);
    ASSERT_EQ(done_.size(), 3u);
    Bytes parts;
    // The map goes by name, which is the order of recording as long as the numbers have one digit.
    for (const auto& [name, size] : done_) {
        const Bytes part = testkit::readFile(folder_ / "a.b" / name);
        EXPECT_EQ(static_cast<std::int64_t>(part.size()), size) << name;
        ASSERT_FALSE(part.empty());
        EXPECT_EQ(part[0] % 4, 0) << name << " begins with a key frame";
        parts.insert(parts.end(), part.begin(), part.end());
    }
    // Compared with == in EXPECT_TRUE, since EXPECT_EQ would print millions of bytes when it
    // fails.
    EXPECT_TRUE(parts == all);

    done_.clear();
    // The same path is recorded to again; the new file must take a number that no earlier file
    // has.
    ASSERT_EQ(Open(RecordType::Stream, Path("a.b/door")), 1);
    recorder_.Write(Picture(0, kLength));
    EXPECT_EQ(recorder_.Close(), 1);
    EXPECT_EQ(done_.size(), 1u);
    EXPECT_FALSE(done_.contains("door_2")) << "the recording before must stay";
    EXPECT_FALSE(done_.contains("door_4")) << "the recording before must stay";
}

// Also where the stream told the headers of its pictures in the first one alone.
TEST_F(RecorderTest, EachFilePlaysWithoutTheOthers) {
    const Bytes stream = testkit::withHeadersOnce(testkit::readFile(testkit::clip("plain.zav")));
    ASSERT_EQ(CKWStreamParser::Startup(), 1);
    const int parser = SP_CreateStreamParser(0);
    ASSERT_EQ(recorder_.SetSegmentSize(1), 1);
    ASSERT_EQ(Open(RecordType::Stream, Path("door.zav")), 1);
    // The clip is repeated until 3 MiB have gone in, enough for several segments of 1. There is no
    // flush between the rounds, because each continues the same stream.
    for (std::size_t size = 0; size < 3 << 20; size += stream.size()) {
        SP_InputData(parser, stream.data(), static_cast<int>(stream.size()));
        for (SP_FRAME_INFO frame; SP_GetOneFrame(parser, &frame) == ParserResult::Ok;) recorder_.Write(frame);
    }
    SP_Destroy(parser);
    ASSERT_EQ(recorder_.Close(), 1);
    ASSERT_GE(done_.size(), 2u);
    for (const auto& [name, size] : done_) {
        const Bytes part = testkit::readFile(folder_ / name.c_str());
        // The start code and first byte of an H.264 sequence header: the low five bits of 0x67 are
        // 7. It must stand within the first 100 bytes, although the stream has it just once per
        // round; if it is absent, the distance is the size of the whole file.
        const std::vector<std::uint8_t> sequence = {0, 0, 1, 0x67};
        EXPECT_LT(std::ranges::search(part, sequence).begin() - part.begin(), 100) << name;
    }
}

// Players need what such streams tell of themselves, and then the headers of the pictures: here all of that
// came once, at the beginning.
TEST_F(RecorderTest, PartsOfPacketStreamsPlayAlone) {
    constexpr std::size_t kPacket = 188;
    ASSERT_EQ(CKWStreamParser::Startup(), 1);
    const auto pictures = testkit::pictureSums(testkit::clip("plain.h264"));
    // All but the first one become what nobody reads.
    const auto keepFirst = [](Bytes& stream, std::uint8_t code, std::uint8_t other) {
        // The search goes on one byte behind each match, so the first unit stays as it is. Only
        // the byte with the type is replaced: lengths and positions in the stream don't change.
        const Bytes unit = {0, 0, 1, code};
        auto at = std::search(stream.begin(), stream.end(), unit.begin(), unit.end());
        while (at != stream.end() &&
               (at = std::search(at + 1, stream.end(), unit.begin(), unit.end())) != stream.end())
            at[3] = other;
    };
    for (const char* name : {"once.ts", "once.mpg", "map.mpg"}) {
        const bool hasMap = name == std::string("map.mpg");
        testkit::makeWithFfmpeg(
            "-fflags +genpts -r 25 -i " + testkit::quoted(testkit::clip("plain.h264")) + " -c copy",
            folder_ / (hasMap ? "raw.h264" : name));
        // This one is made by the recorder itself, because its program streams carry a map, the
        // unit 0xBC; ffmpeg just supplies the bare pictures.
        if (hasMap) {
            ASSERT_EQ(Open(RecordType::PS, Path(name)), 1);
            Play(testkit::readFile(folder_ / "raw.h264"),
                 [&](const SP_FRAME_INFO& frame) { recorder_.Write(frame); });
            ASSERT_EQ(recorder_.Close(), 1);
        }
        Bytes stream = testkit::readFile(folder_ / name);
        // In H.264, 0x67 and 0x68 begin the sequence and picture headers, and a unit of type 12 is
        // filler. 0xBC begins the map of a program stream, and 0xBF a private stream.
        keepFirst(stream, 0x67, 12);
        keepFirst(stream, 0x68, 12);
        keepFirst(stream, 0xBC, 0xBF);
        // Bytes 1 and 2 of a transport packet hold its 13-bit PID. Behind the first ten packets,
        // those whose PID doesn't begin with 1, such as the tables, get 0x1FFF, the PID of empty
        // packets. A table with 0x40 0x00 there becomes 0x1F 0xFF. The other two streams skip the
        // loop.
        for (std::size_t at = 10 * kPacket; name == std::string("once.ts") && at < stream.size();
             at += kPacket)
            if (stream[at + 1] != 0x41 && stream[at + 1] != 0x01)
                stream[at + 1] = 0x1F, stream[at + 2] = 0xFF;
        for (const int type : {RecordType::Stream, RecordType::Frames}) {
            SCOPED_TRACE(testing::Message() << name << ", type " << type);
            done_.clear();
            int keys = 0;
            std::size_t middle = 0;
            Play(stream, [&](const SP_FRAME_INFO& frame) {
                // The recorder is shown the key frames before it is opened, since the headers
                // stand in the first one and the recording begins at the third.
                if (isKeyFrame(frame) && ++keys <= 3) recorder_.NoteKeyFrame(frame);
                if (isKeyFrame(frame) && keys == 3) {
                    // ASSERT returns from the lambda alone, so the frames behind it still come;
                    // the count of finished files below catches the failure.
                    ASSERT_EQ(Open(type, Path("part")), 1);
                    // 1000 bytes into the stream behind the beginning of the third key frame, so
                    // the raw bytes start at no frame's beginning.
                    middle = static_cast<std::size_t>(frame.framePosition) + 1000;
                }
                if (keys >= 3 && type == RecordType::Frames) recorder_.Write(frame);
            });
            if (type == RecordType::Stream) recorder_.WriteData(std::span(stream).subspan(middle));
            ASSERT_EQ(recorder_.Close(), 1);
            ASSERT_EQ(done_.size(), 1u);
            auto shown = testkit::pictureSums(folder_ / done_.begin()->first.c_str());
            // Bytes begin anywhere, and play with the next key frame.
            const std::size_t count = type == RecordType::Frames ? 50 : 25;
            ASSERT_GE(shown.size(), count);
            // What a decoder makes of the broken beginning may stand in front, and isn't compared.
            if (type == RecordType::Stream) shown.erase(shown.begin(), shown.end() - 25);
            EXPECT_EQ(shown,
                      std::vector(pictures.end() - static_cast<std::ptrdiff_t>(count), pictures.end()));
        }
    }
}

TEST_F(RecorderTest, FollowsAStreamThatChanges) {
    const std::string next = Path("next.zav");
    const struct {
        const char* name;
        std::optional<std::string> answer;
        int width, rate;
        const char* asked;
        std::size_t files;
        int written;       // pictures behind the change
        int pause = 0;     // seconds before it
        int stamped = -1;  // what time stamps say of that, if anything else
    } cases[] = {
        {"nobody decides", {}, 128, 25, "size", 1, 4},
        {"another file", next, 128, 25, "size", 2, 4},
        {"another rate", next, 64, 30, "rate", 2, 4},
        {"no further", "", 128, 25, "size", 1, 0},
        {"no change", "", 64, 25, "", 1, 4},
        {"a pause", next, 64, 25, "time", 2, 4, 70},
        {"a short pause", next, 64, 25, "", 1, 4, 50},
        {"a clock set back", next, 64, 25, "time", 2, 4, -30, 0},
        {"stamps that begin anew", next, 64, 25, "time", 2, 4, 30, 0},
    };
    for (const auto& [name, answer, width, rate, asked, files, written, pause, stamped] : cases) {
        SCOPED_TRACE(name);
        answer_ = answer;
        asked_.clear();
        done_.clear();
        ASSERT_EQ(Open(RecordType::ZAV, Path("first.zav")), 1);
        int count = 0;
        // Pictures 4 to 15 have key frames at 4, 8 and 12, and the change comes with 8. So 8
        // pictures lie behind it, in two groups of four, which is why the count is compared with
        // twice the number in the table.
        for (int number = 4; number < 16; ++number) {
            const bool isBehind = number >= 8;
            SP_FRAME_INFO picture = isBehind ? Picture(number, 100, width, rate) : Picture(number, 100);
            const std::int64_t start = Quzon::Infra::toSeconds({2024, 3, 15, 9, 0, 0, 0});
            // Only the pictures' date carries the whole pause; the stamps below may tell something
            // else.
            picture.time = Quzon::Infra::toTime(start + (isBehind ? pause : 0)).value();
            const int moved = stamped < 0 ? pause : stamped;
            // Stamps keep 16 bits. After a pause of 70 s picture 8 has 70,320, which becomes 4784
            // and looks like 4.5 s behind picture 7 at 280, so the pause shows in the date alone.
            picture.timeStamp = static_cast<std::uint16_t>(number * 40 + (isBehind ? moved * 1000 : 0));
            const int result = recorder_.Write(picture);
            count += isBehind && result == IDataRecorder::Written;
        }
        EXPECT_EQ(recorder_.Close(), 1);
        EXPECT_EQ(asked_, asked) << "once, not at every key frame";
        EXPECT_EQ(done_.size(), files);
        // With an empty string as answer nothing behind the change is written. In "no change" the
        // same answer has no effect, because nobody asks.
        EXPECT_EQ(count, 2 * written);
    }
}

// Streams can't tell the rate of their first pictures, and it is one for the whole file.
TEST_F(RecorderTest, AwaitsTheRateOfTheFirstPictures) {
    constexpr int kUnknown = 60, kPictures = 200;
    ASSERT_EQ(Open(RecordType::AVI, Path("film.avi")), 1);
    for (int number = 0; number < kPictures; ++number) {
        // The first 60 pictures claim 25 per second, while their stamps are 20 ms apart and say
        // 50. The recorder must correct the rate without asking for another file.
        SP_FRAME_INFO frame = Picture(number, 100, 64, number < kUnknown ? 25 : 50);
        frame.streamType = StreamType::TS;
        frame.timeStamp = static_cast<std::uint32_t>(number * 20);
        frame.isRateNew = number < kUnknown;
        EXPECT_EQ(recorder_.Write(frame), IDataRecorder::Written);
    }
    ASSERT_EQ(recorder_.Close(), 1);
    EXPECT_EQ(asked_, "");
    const Bytes film = testkit::readFile(folder_ / "film.avi");
    constexpr std::size_t kInterval = 32, kCount = 48;  // in the header of the file
    // An AVI file tells its interval in microseconds: 1,000,000 / 50 = 20,000.
    EXPECT_EQ(Quzon::Infra::getLe<std::uint32_t>(&film[kInterval]), 20'000u);
    EXPECT_EQ(Quzon::Infra::getLe<std::uint32_t>(&film[kCount]), std::uint32_t{kPictures});
}

// In a record each frame begins with "QZAV", its type, and 16 bytes further on its time stamp.
TEST_F(RecorderTest, PutsEncodedSoundBesideItsPictures) {
    constexpr int kInterval = 40, kFrames = 100;
    ASSERT_EQ(Open(RecordType::ZAV, Path("sound.zav")), 1);
    for (int number = 0; number < kFrames; ++number) {
        SP_FRAME_INFO frame = Picture(number, 100);
        frame.timeStamp = static_cast<std::uint32_t>(number * kInterval + 1);
        EXPECT_EQ(recorder_.Write(frame), IDataRecorder::Written);
        // The picture's frame is used again for the sound, so both have the same stamp. The
        // decoded samples go along, from which the recorder encodes anew.
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::G711a;
        // 40 ms at 8 samples a ms and 2 bytes a sample: 640 bytes.
        Bytes samples(2 * 8 * kInterval);
        AudioDecodeOutput sound = decodedSound(samples);
        EXPECT_EQ(recorder_.Write(frame, nullptr, &sound), IDataRecorder::Written);
    }
    ASSERT_EQ(recorder_.Close(), 1);

    const Bytes file = testkit::readFile(folder_ / "sound.zav");
    const std::string magic = "QZAV";
    int pictures = 0, sounds = 0, shown = 0;
    for (auto at = file.begin(); (at = std::search(at, file.end(), magic.begin(), magic.end())) != file.end();
         ++at) {
        const int stamp = at[20] | at[21] << 8;
        // 0xF0 marks sound. A picture just sets the time that the next sound is measured against.
        if (at[4] != 0xF0) {
            ++pictures;
            shown = stamp;
            continue;
        }
        // 1024 samples at 8 kHz last 128 ms, so the stamps run 1, 129, 257, although the sound
        // came in pieces of 40 ms.
        EXPECT_EQ(stamp, 1 + 128 * sounds++) << "each lasts 1024 samples";
        EXPECT_LT(std::abs(stamp - shown), 128);
    }
    EXPECT_EQ(pictures, kFrames);
    // 4000 ms of sound fill 31.25 frames; rounding up gives 32, as the rest must not be dropped at
    // the end.
    EXPECT_EQ(sounds, (kFrames * kInterval + 127) / 128);
}

// A piece of sound comes when all of it has been recorded, behind pictures that are shown while it is heard.
TEST_F(RecorderTest, LosesNoSoundBetweenTwoFiles) {
    constexpr int kPictures = 60, kInterval = 40, kPiece = 128;  // ms
    constexpr std::size_t kSamples = 8 * kPiece;
    ASSERT_EQ(recorder_.SetSegmentSize(1), 1);
    for (const auto& [type, name] : {std::pair{int{RecordType::AVI}, "avi"}, {RecordType::ASF, "asf"}}) {
        SCOPED_TRACE(name);
        done_.clear();
        ASSERT_EQ(Open(type, Path(name)), 1);
        Bytes all, samples(2 * kSamples);
        std::uint16_t sample = 0;
        // heard is the time up to which sound was given. The first piece, 0 to 128 ms, comes with
        // picture 4 at 160 ms but is stamped 0, so a cut at a key frame may fall between a piece
        // and its pictures.
        for (int number = 0, heard = 0; number < kPictures; ++number) {
            SP_FRAME_INFO frame = Picture(number, 100'000);
            frame.timeStamp = static_cast<std::uint32_t>(number * kInterval);
            recorder_.Write(frame);
            for (; heard + kPiece <= number * kInterval; heard += kPiece) {
                // Samples count up, and the 18 pieces hold 18,432 of them, so no value comes
                // twice: any gap, repeat or swap changes the result.
                for (std::size_t i = 0; i < kSamples; ++i) Quzon::Infra::putLe(&samples[2 * i], sample++);
                all.insert(all.end(), samples.begin(), samples.end());
                frame.type = FrameType::Audio;
                frame.encodeType = AudioCodec::G711a;
                frame.timeStamp = static_cast<std::uint32_t>(heard);
                AudioDecodeOutput sound = decodedSound(samples);
                recorder_.Write(frame, nullptr, &sound);
            }
        }
        ASSERT_EQ(recorder_.Close(), 1);
        ASSERT_GE(done_.size(), 4u);
        Bytes recorded;
        // Numbers may have gaps, so the loop counts the files it found, not the numbers it tried.
        // It ends when that reaches the size of done_, so each name there must be the base name
        // and a number.
        for (int i = 1, found = 0; found < std::ssize(done_); ++i) {
            const std::string file = name + ("_" + std::to_string(i));
            if (!done_.contains(file)) continue;
            ++found;
            const Bytes sound = testkit::outputOf(
                "ffmpeg -v quiet -i " + testkit::quoted(folder_ / file.c_str()) + " -map 0:a -f s16le -");
            EXPECT_GT(sound.size(), 0u) << file;
            recorded.insert(recorded.end(), sound.begin(), sound.end());
        }
        // The sound of all files, joined in the order of their numbers, must equal the input byte
        // for byte, across the cuts too.
        EXPECT_TRUE(recorded == all) << recorded.size() << " of " << all.size();
    }
}

TEST_F(RecorderTest, LosesNoFrameOfSoundBetweenTwoFiles) {
    ASSERT_EQ(CKWStreamParser::Startup(), 1);
    const Bytes stream = testkit::readFile(testkit::clip("h265.zav"));
    answer_ = Path("second.mp4");
    ASSERT_EQ(Open(RecordType::MP4, Path("first.mp4")), 1);
    int keys = 0;
    Bytes all, recorded;
    Play(stream, [&](SP_FRAME_INFO& frame) {
        keys += isKeyFrame(frame);
        // Another width from the third key frame on makes the recorder ask, and answer_ sends it
        // to second.mp4.
        if (keys > 2) frame.width = 1;  // the next file
        if (frame.type == FrameType::Audio) {
            constexpr std::uint32_t kLate = 200;
            const bool isHeard = frame.timeStamp >= kLate;  // not before the first picture
            // Sound is moved 200 ms ahead of the pictures. A frame stamped 100 would then lie
            // before the first picture, so it isn't expected in a file; one stamped 240 is
            // expected at 40.
            frame.timeStamp -= kLate;
            if (isHeard) all.insert(all.end(), frame.payload, frame.payload + frame.payloadLength);
        }
        recorder_.Write(frame);
    });
    ASSERT_EQ(recorder_.Close(), 1);
    EXPECT_EQ(done_.size(), 2u);
    for (const char* name : {"first.mp4", "second.mp4"}) {
        // The AAC frames are copied, not decoded, and written with ADTS headers, as they have in
        // the clip. Without -ignore_editlist ffmpeg could hide frames that are in the file but
        // aren't to be played.
        const Bytes sound =
            testkit::outputOf("ffmpeg -v quiet -ignore_editlist 1 -i " + testkit::quoted(folder_ / name) +
                              " -map 0:a -c copy -f adts -");
        recorded.insert(recorded.end(), sound.begin(), sound.end());
    }
    EXPECT_TRUE(recorded == all) << recorded.size() << " of " << all.size();
}

// Players go by the first table of a stream, also when its sound begins seconds later.
TEST_F(RecorderTest, StreamsNameTheirSoundAtOnce) {
    const Bytes sound = testkit::readFile(testkit::clip("tone.aac")),
                video = testkit::readFile(testkit::clip("plain.h264"));
    const auto pictures = testkit::probe("plain.h264").frames;
    // The first bytes of the table that names the streams: table 2 in a transport stream, the map
    // 0xBC in a program stream.
    for (const auto& [type, map] :
         {std::pair{int{RecordType::TS}, Bytes{2, 0xB0}}, {RecordType::PS, {0, 0, 1, 0xBC}}}) {
        for (const int silence : {0, 7, INT32_MAX}) {  // seconds
            SCOPED_TRACE(testing::Message() << "type " << type << ", sound after " << silence);
            ASSERT_EQ(Open(type, Path("stream")), 1);
            std::span<const std::uint8_t> rest = sound, one;
            for (int number = 0; number < 300; ++number) {
                // The clip starts again when its pictures are used up. Kind and bytes come from
                // the clip, while frame.frame stays the one made-up byte, so the recorder has to
                // use the payload.
                const auto& picture = pictures[static_cast<std::size_t>(number) % pictures.size()];
                SP_FRAME_INFO frame = Picture(number, 1);
                frame.subType = picture.kind == 'I' ? VideoSubType::Key : VideoSubType::Predicted;
                frame.payload = &video[picture.position];
                frame.payloadLength = static_cast<int>(picture.size);
                frame.timeStamp = static_cast<std::uint32_t>(number * 40);
                EXPECT_EQ(recorder_.Write(frame), IDataRecorder::Written);
                // With 25 pictures a second, a silence of 7 lets the sound begin with picture 175.
                // After that one AAC frame goes behind each picture, as long as the clip has any.
                if (number / 25 < silence || !Quzon::StreamParser::TakeAudioFrame(rest, AudioCodec::AAC, one))
                    continue;
                frame.type = FrameType::Audio;
                frame.encodeType = AudioCodec::AAC;
                frame.payload = one.data();
                frame.payloadLength = static_cast<int>(one.size());
                EXPECT_EQ(recorder_.Write(frame), IDataRecorder::Written);
            }
            ASSERT_EQ(recorder_.Close(), 1);
            const Bytes stream = testkit::readFile(folder_ / "stream");
            const auto table = std::search(stream.begin(), stream.end(), map.begin(), map.end());
            // In H.264 and AAC streams the types are 0x1B and 0x0F. Both tables have 12 bytes
            // before the first entry if they carry no descriptors.
            constexpr int kPicture = 0x1B, kAac = 0x0F, kEntries = 12;
            ASSERT_GT(stream.end() - table, 100);
            EXPECT_EQ(table[kEntries], kPicture);
            // An entry is a type, a PID of 2 bytes and a length of 2 bytes in a transport stream,
            // 5 in all; a program stream has an id of one byte instead, which makes 4.
            const int next = type == RecordType::TS ? 5 : 4;
            // The first table must name sound that comes 7 s later, but none where no sound ever
            // comes.
            EXPECT_EQ(table[kEntries + next] == kAac, silence < 10);
        }
    }
}

// Decoders need the frame before the first one that is heard.
// Program and transport streams tell when their sound was made: it may begin before the pictures, and stand
// alone.
TEST_F(RecorderTest, StreamsKeepSoundWithoutPictures) {
    constexpr int kPieces = 100, kPiece = 40;
    for (const int type : {RecordType::TS, RecordType::PS}) {
        for (const bool hasPictures : {true, false}) {
            SCOPED_TRACE(testing::Message() << type << (hasPictures ? " with" : " without") << " pictures");
            ASSERT_EQ(Open(type, Path("sound")), 1);
            Bytes samples(2 * 8 * kPiece);
            const Bytes picture = testkit::readFile(testkit::clip("plain.h264"));
            for (int piece = 0; piece < kPieces; ++piece) {
                // The number is a multiple of four, so each picture is a key frame.
                SP_FRAME_INFO frame = Picture(4 * piece, 1);
                frame.payload = picture.data();
                frame.payloadLength = 700;
                frame.timeStamp = static_cast<std::uint32_t>(piece * kPiece + 1);
                // Pictures begin with piece 50, 2 s after the sound.
                if (hasPictures && piece >= kPieces / 2) {
                    EXPECT_EQ(recorder_.Write(frame), IDataRecorder::Written);
                }
                frame.type = FrameType::Audio;
                frame.encodeType = AudioCodec::G711a;
                AudioDecodeOutput sound = decodedSound(samples);
                EXPECT_EQ(recorder_.Write(frame, nullptr, &sound), IDataRecorder::Written);
            }
            EXPECT_EQ(recorder_.Close(), 1);
            const Bytes heard = testkit::outputOf("ffmpeg -v fatal -i " + testkit::quoted(folder_ / "sound") +
                                                  " -map 0:a -ar 8000 -f s16le -");
            // 8000 samples a second with 2 bytes each are 16 bytes a ms, so 64,000 bytes are the
            // 4000 ms that went in. The sound from before the pictures must be among them.
            EXPECT_NEAR(static_cast<double>(heard.size()) / 16, kPieces * kPiece, 300);
        }
    }
}

TEST_F(RecorderTest, EncodedSoundIsNotFadedIn) {
    ASSERT_EQ(CKWStreamParser::Startup(), 1);
    answer_ = Path("second.mp4");
    ASSERT_EQ(Open(RecordType::MP4, Path("first.mp4")), 1);
    int keys = 0, sample = 0;
    Play(testkit::readFile(testkit::clip("plain.zav")), [&](SP_FRAME_INFO& frame) {
        keys += isKeyFrame(frame);
        if (keys > 2) frame.width = 1;  // the next file
        // Each byte of the clip's sound stands for one sample of 2 bytes.
        Bytes samples(frame.type == FrameType::Audio ? 2 * static_cast<std::size_t>(frame.payloadLength) : 0);
        for (std::size_t i = 0; i < samples.size(); i += 2)
            Quzon::Infra::putLe(&samples[i],
                                static_cast<std::uint16_t>(std::lround(10'000 * std::sin(0.3 * sample++))));
        AudioDecodeOutput sound = decodedSound(samples);
        recorder_.Write(frame, nullptr, frame.type == FrameType::Audio ? &sound : nullptr);
    });
    ASSERT_EQ(recorder_.Close(), 1);
    ASSERT_EQ(done_.size(), 2u);
    for (const char* name : {"first.mp4", "second.mp4"}) {
        const Bytes sound = testkit::outputOf("ffmpeg -v quiet -i " + testkit::quoted(folder_ / name) +
                                              " -map 0:a -f s16le -");
        // The mean square of 256 samples, about 12 periods of the tone. A steady tone of 10,000
        // has about 50,000,000 wherever it is measured. at() throws if the file has fewer samples
        // than that.
        const auto powerFrom = [&](std::size_t begin) {
            double sum = 0;
            for (std::size_t i = begin; i < begin + 256; ++i)
                sum += std::pow(
                    static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(&sound.at(2 * i))), 2);
            return sum / 256;
        };
        // An encoder that starts without earlier samples would make the beginning quieter than the
        // sound one second later, so the second file shows whether it got those from before the
        // cut.
        EXPECT_NEAR(powerFrom(0) / powerFrom(8000), 1, 0.1) << name;
    }
}

TEST_F(RecorderTest, SaysWhenSomethingIsMissing) {
    const auto lastError = [] { return CKWLastErrorInfo::GetErrorCode(); };
    EXPECT_EQ(Open(1'000, Path("x")), 0);
    EXPECT_EQ(lastError(), VEXO_ERROR_RECORD_OPEN);

    // Recording to "source" would number its first file source_1, which is the very file that is
    // read. Open must refuse before it empties that.
    testkit::writeFile(folder_ / "source_1", Bytes(10));
    EXPECT_EQ(Open(RecordType::Frames, Path("source"), Path("source_1")), 0);
    EXPECT_EQ(testkit::readFile(folder_ / "source_1").size(), 10u) << "what is recorded must stay";

    ASSERT_EQ(Open(RecordType::ZAV, Path("empty.zav")), 1);
    // Picture 1 is no key frame. It is left out, so Close finds a recording without any picture.
    EXPECT_EQ(recorder_.Write(Picture(1, 100)), IDataRecorder::LeftOut) << "nothing could decode it";
    EXPECT_EQ(recorder_.Close(), 0);
    EXPECT_EQ(lastError(), VEXO_ERROR_NO_FRAME);

    ASSERT_EQ(Open(RecordType::ZAV, Path("locked.zav")), 1);
    recorder_.Write(Picture(0, 100));
    // Miss after a picture makes Close fail with the general error; without any picture, below,
    // the missing pictures are what is reported.
    recorder_.Miss();
    EXPECT_EQ(recorder_.Close(), 0);
    EXPECT_EQ(lastError(), VEXO_ERROR_FAILED);
    ASSERT_EQ(Open(RecordType::ZAV, Path("locked.zav")), 1);
    recorder_.Miss();
    EXPECT_EQ(recorder_.Close(), 0);
    EXPECT_EQ(lastError(), VEXO_ERROR_NO_FRAME);

    // A limit on the size of files stands in for a full disk.
    rlimit before{};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
    // A write beyond the limit raises SIGXFSZ, which ends the process by default; when it is
    // ignored, the write just fails.
    const auto onSignal = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard one stays, so that the process may raise the soft
    // limit again.
    const rlimit limit{10'000, before.rlim_max};
    told_.clear();
    ASSERT_EQ(Open(RecordType::Frames, Path("full")), 1);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    // Up to the restoring of the limit only EXPECT is used, since ASSERT would return and leave it
    // to the tests that follow.
    EXPECT_EQ(recorder_.Write(Picture(0, 8'000)), IDataRecorder::Written);
    // 2000 of its 8000 bytes still fit, and told_ holds them too: 10,000 at the end, the same as
    // the limit.
    EXPECT_EQ(recorder_.Write(Picture(1, 8'000)), IDataRecorder::Lost);
    EXPECT_EQ(recorder_.Write(Picture(2, 1)), IDataRecorder::Lost) << "behind a gap";
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, onSignal);
    // One lost write spoils the recording for good, since later pictures would stand behind a gap.
    EXPECT_EQ(recorder_.Write(Picture(3, 1)), IDataRecorder::Lost) << "also when there is room again";
    EXPECT_EQ(recorder_.Close(), 0);
    EXPECT_EQ(lastError(), VEXO_ERROR_WRITE);
    EXPECT_EQ(told_.size(), 10'000u);
}

// What is recorded from a file reaches the new one in large pieces.
TEST_F(RecorderTest, WritesACopyAsItWritesAStream) {
    testkit::writeFile(folder_ / "source", Bytes(10));
    // Both rounds write the same pictures, and only the second names a source. The two files must
    // be equal.
    for (const auto& [name, source] : {std::pair{"stream.avi", ""}, {"copy.avi", "source"}}) {
        told_.clear();
        ASSERT_EQ(Open(RecordType::AVI, Path(name), *source ? Path(source) : ""), 1);
        for (int number = 0; number < 30; ++number) {
            // The odd length needs a byte of padding in an AVI file, and picture 7 is twenty times
            // as large as the others, so pieces of different sizes pass through the buffer.
            const std::size_t length = number == 7 ? 600'000 : 30'001;
            EXPECT_EQ(recorder_.Write(Picture(number, length)), IDataRecorder::Written);
        }
        ASSERT_EQ(recorder_.Close(), 1);
        EXPECT_EQ(told_.size(), static_cast<std::size_t>(done_[name]));
        EXPECT_TRUE(told_ == testkit::readFile(folder_ / name)) << name;
    }
    EXPECT_TRUE(testkit::readFile(folder_ / "copy.avi") == testkit::readFile(folder_ / "stream.avi"));

    rlimit before{};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
    const auto onSignal = std::signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{10'000, before.rlim_max};
    ASSERT_EQ(Open(RecordType::AVI, Path("full.avi"), Path("source")), 1);
    // The result isn't checked here: the picture may still wait in memory, and the limit set next
    // meets it when Close writes it.
    recorder_.Write(Picture(0, 8'000));
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    EXPECT_EQ(recorder_.Close(), 0) << "only now it turns out that the disk is full";
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, onSignal);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_WRITE);
}

}  // namespace
}  // namespace qzplay
