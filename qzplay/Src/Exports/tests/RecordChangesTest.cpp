// Somebody changes a camera, and its recorder goes on with the same record. Whatever that is saved as has all
// of it, or says that it hasn't.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "infra/Utils/PackedTime.h"
#include "qzplay/include/vexo.h"
#include "streampackage/Src/Package.h"
#include "streamparser/Src/ESParse/AudioFrame.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr int kPort = 6;
// 50 pictures at 40 ms fill the 2000 ms of a part. Two parts make the 100 pictures and 4 s of
// sound that the tests below look for.
constexpr int kInterval = 40, kPictures = 50;  // of a part; ms

// Two seconds of a record.
struct Part {
    // It has to hold at least 50 pictures, as Write takes that many from it.
    const char* pictures;  // a clip of 25 a second
    int codec;
    const char* sound;  // as ffmpeg names its codec, and with what
    int soundCodec, sampleRate, channels;
    // May be negative. The clock keeps the jump for the parts after it, too.
    int clockSet = 0;  // s by which the recorder's clock jumps before it
};

struct Content {
    std::size_t pictures = 0;
    double sound = 0;  // s
};

// Write builds a record in which one part follows another, Save plays it through the library while
// it is recorded as another type, and ContentOf counts what ffmpeg can decode of the result.
class RecordChanges : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }

    void Write(const std::vector<Part>& parts, const std::string& path) {
        // The muxer gives its bytes out through this function. The pointer leads to a member,
        // which outlives the muxer.
        const SGCallbacks callbacks{.user = &record_, .output = [](SGOutputInfo* output, void* user) {
                                        auto& record = *static_cast<Bytes*>(user);
                                        record.insert(record.end(), output->data,
                                                      output->data + output->length);
                                    }};
        record_.clear();
        // One muxer takes all parts, so the change comes in the middle of a record. The handle is
        // destroyed also where an ASSERT below leaves early.
        const std::unique_ptr<Quzon::StreamPackage::CPackage, int (*)(SGHandle)> muxer(
            SG_CreateHandle(SGContainer::ZAV, &callbacks), SG_DestroyHandle);
        // In ms. From nine o'clock even the jump of an hour back stays within the day: 9:00:02
        // becomes 8:00:02.
        std::int64_t clock = Quzon::Infra::toSeconds({2024, 3, 15, 9, 0, 0}) * 1000;
        int pictures = 0, sounds = 0;
        for (const Part& part : parts) {
            clock += part.clockSet * 1000;
            const Bytes video = testkit::readFile(testkit::clip(part.pictures)), sound = SoundOf(part);
            const testkit::Probe probe = testkit::probe(part.pictures);
            // Both are views: rest is the sound not yet taken and one the piece just cut off, so
            // sound has to live as long as they do.
            std::span<const std::uint8_t> rest = sound, one;
            double heard = 0;
            for (int i = 0; i < kPictures; ++i) {
                const testkit::ProbedFrame& picture = probe.frames[static_cast<std::size_t>(i)];
                SGFrameInfo frame;
                frame.type = FrameType::Video;
                frame.subType = picture.kind == 'I'   ? VideoSubType::Key
                                : picture.kind == 'B' ? VideoSubType::Bidirectional
                                                      : VideoSubType::Predicted;
                frame.encodeType = part.codec;
                frame.width = picture.width;
                frame.height = picture.height;
                frame.frameRate = 1000 / kInterval;
                Stamp(frame, clock + i * kInterval, ++pictures);
                frame.payload = &video[picture.position];
                // A picture reaches up to where the next one begins, and the last one of the clip
                // to the end of the file.
                frame.payloadLength = static_cast<int>(
                    (i + 1u < probe.frames.size() ? probe.frames[static_cast<std::size_t>(i) + 1].position
                                                  : video.size()) -
                    picture.position);
                ASSERT_EQ(SG_InputFrame(muxer.get(), &frame), SGResult::Ok);
                // Sound is added until it has caught up with the picture. A-law pieces last 40 ms,
                // so one goes with each picture. AAC at 16000 Hz has 64 ms a piece: those at 0 and
                // 64 ms go with pictures 0 and 2. Without sound the loop ends at once.
                for (; heard <= i * kInterval && TakeSound(part, rest, one);) {
                    SGFrameInfo piece;
                    piece.type = FrameType::Audio;
                    piece.encodeType = part.soundCodec;
                    piece.sampleRate = part.sampleRate;
                    piece.channels = part.channels;
                    piece.bitsPerSample = part.soundCodec == AudioCodec::G711a ? 8 : 16;
                    // Rounded for the stamp alone, while heard keeps its fraction. At 48000 Hz an
                    // AAC piece lasts 21.33 ms, and cut-off thirds would add up.
                    Stamp(piece, clock + std::llround(heard), ++sounds);
                    piece.payload = one.data();
                    piece.payloadLength = static_cast<int>(one.size());
                    ASSERT_EQ(SG_InputFrame(muxer.get(), &piece), SGResult::Ok);
                    // Samples of one channel. A-law has a byte for each, so 640 bytes in stereo
                    // are 320 samples. The other codecs have a fixed count in a piece.
                    const double samples = part.soundCodec == AudioCodec::G711a ? one.size() / part.channels
                                           : part.soundCodec == AudioCodec::AAC ? 1024
                                                                                : 1152;
                    heard += samples * 1000 / part.sampleRate;
                }
            }
            clock += kPictures * kInterval;
        }
        testkit::writeFile(path, record_);
    }

    static void Stamp(SGFrameInfo& frame, std::int64_t time, int number) {
        // 16 bits wrap after 65.536 s. An hour set back looks here like 4480 ms ahead, so
        // wallClock is what shows that jump.
        frame.timeStamp = static_cast<std::uint16_t>(time);
        frame.isStamped = true;
        frame.wallClock = time / 1000;
        frame.number = number;
    }
    static Bytes SoundOf(const Part& part) {
        if (!part.sound) return {};
        // 2.1 s are a little more than a part needs, so that the sound doesn't run out before the
        // last picture.
        return testkit::outputOf("ffmpeg -nostdin -v error -f lavfi -i sine=frequency=440:duration=2.1 -ar " +
                                 std::to_string(part.sampleRate) + " -ac " + std::to_string(part.channels) +
                                 " " + part.sound + " -");
    }
    static bool TakeSound(const Part& part, std::span<const std::uint8_t>& rest,
                          std::span<const std::uint8_t>& one) {
        if (part.soundCodec != AudioCodec::G711a)
            return Quzon::StreamParser::TakeAudioFrame(rest, part.soundCodec, one);
        // One byte a sample: 8000 Hz in mono give 320 bytes for 40 ms, 16000 Hz or stereo 640. A
        // rest that is shorter is not used.
        const auto length = static_cast<std::size_t>(part.sampleRate * part.channels * kInterval / 1000);
        if (rest.size() < length) return false;
        one = rest.first(length);
        rest = rest.subspan(length);
        return true;
    }

    // As ffmpeg plays it.
    Content ContentOf(const std::string& path) const {
        const auto pictures = folder_ / "pictures", sound = folder_ / "sound";
        // The names are the same in each call, so a file of an earlier one must not be left to be
        // counted.
        std::filesystem::remove(pictures);
        std::filesystem::remove(sound);
        // 8 by 8 grey pixels make 64 bytes a picture, and the sound has 8000 bytes a second: 6400
        // and 32000 bytes for two whole parts. With -vsync 0 ffmpeg neither doubles nor drops
        // pictures to keep a rate. What could be decoded counts even if ffmpeg ends with an error.
        testkit::outputOf("ffmpeg -y -nostdin -v fatal -i " + testkit::quoted(path) +
                          " -map 0:v -vsync 0 -vf scale=8:8 -f rawvideo -pix_fmt gray " +
                          testkit::quoted(pictures) + " -map 0:a -f u8 -ac 1 -ar 8000 " +
                          testkit::quoted(sound) + " || true");
        return {std::filesystem::file_size(pictures) / 64,
                static_cast<double>(std::filesystem::file_size(sound)) / 8000};
    }

    // What the stop answers.
    static int Save(const std::string& source, const std::function<int()>& start) {
        std::atomic<bool> hasEnded = false;
        EXPECT_EQ(VEXO_OpenFile(kPort, source.c_str()), 1);
        // Recording starts before play, so that the first picture can be in it, and stops before
        // the file is closed.
        EXPECT_EQ(start(), 1);
        // A plain function pointer is wanted, so the lambda can't capture and gets the address of
        // the flag as a number. The flag is atomic because the call may come from another thread.
        VEXO_SetFileEndCallBack(
            kPort, [](int, intptr_t user) { *reinterpret_cast<std::atomic<bool>*>(user) = true; },
            reinterpret_cast<intptr_t>(&hasEnded));
        EXPECT_TRUE(VEXO_Play(kPort, 0) && testkit::waitFor([&] { return hasEnded.load(); }));
        const int result = VEXO_StopDataRecord(kPort);
        VEXO_CloseFile(kPort);
        return result;
    }
    static int Save(const std::string& source, const std::string& path, int type) {
        return Save(source, [&] { return VEXO_StartDataRecord(kPort, path.c_str(), type); });
    }

    Bytes record_;
    testkit::TempFolder folder_;
};

constexpr Part kPlain{"plain.h264", VideoCodec::H264, "-c:a pcm_alaw -f alaw", AudioCodec::G711a, 8000, 1};

constexpr Part with(Part part, int codec, const char* pictures) {
    part.codec = codec;
    part.pictures = pictures;
    return part;
}
constexpr Part heard(int codec, int sampleRate, int channels) {
    Part part = kPlain;
    part.soundCodec = codec;
    part.sampleRate = sampleRate;
    part.channels = channels;
    if (codec == AudioCodec::AAC) part.sound = "-c:a aac -f adts";
    if (codec == AudioCodec::MP2) part.sound = "-c:a mp2 -f mp2";
    return part;
}
constexpr Part later(int seconds) {
    Part part = kPlain;
    part.clockSet = seconds;
    return part;
}
constexpr Part silent() {
    Part part = kPlain;
    // The codec stays A-law, for which TakeSound finds too few bytes in the empty sound and
    // answers false.
    part.sound = nullptr;
    return part;
}

TEST_F(RecordChanges, AreSavedWholeOrTold) {
    constexpr Part kH265 = with(kPlain, VideoCodec::H265, "plain.h265");
    constexpr int kOfMp4 = 1, kOfOneCodec = 2;  // files that can't hold it
    const struct {
        const char* name;
        std::vector<Part> parts;
        // 0 if all types have to hold the change.
        int toldBy = 0;
        double sound = 4;
    } cases[] = {
        {"H.265", {kPlain, kH265}, kOfOneCodec},
        {"from H.265", {kH265, kPlain}, kOfOneCodec},
        {"size", {kPlain, with(kPlain, VideoCodec::H264, "opengroups.h264")}},
        {"another rate of sound", {kPlain, heard(AudioCodec::G711a, 16000, 1)}},
        {"stereo", {kPlain, heard(AudioCodec::G711a, 8000, 2)}},
        {"to AAC", {kPlain, heard(AudioCodec::AAC, 16000, 1)}},
        {"from AAC", {heard(AudioCodec::AAC, 16000, 1), kPlain}},
        {"another AAC", {heard(AudioCodec::AAC, 16000, 1), heard(AudioCodec::AAC, 48000, 2)}},
        {"from MPEG audio", {heard(AudioCodec::MP2, 16000, 1), kPlain}, kOfMp4},
        {"the clock is set ahead", {kPlain, later(7)}},
        {"it is set back", {kPlain, later(-3)}},
        {"it is set far back", {kPlain, later(-3600)}},
        {"sound begins", {silent(), kPlain}, 0, 2},
    };
    const std::string source = (folder_ / "record.zav").string(), path = (folder_ / "copy").string(),
                      again = (folder_ / "again.avi").string();
    for (const auto& [name, parts, toldBy, sound] : cases) {
        Write(parts, source);
        for (const int type : {VEXO_RECORD_AVI, VEXO_RECORD_ASF, VEXO_RECORD_MP4, VEXO_RECORD_TS,
                               VEXO_RECORD_PS, VEXO_RECORD_ZAV, VEXO_RECORD_AVI_MPEG4}) {
            SCOPED_TRACE(testing::Message() << name << ", type " << type);
            const bool isMp4 = type == VEXO_RECORD_MP4;
            const bool hasOneCodec = isMp4 || type == VEXO_RECORD_AVI || type == VEXO_RECORD_ASF;
            // Where a file can't hold the change, the stop has to answer 0. Save still wants 1
            // from the start, which comes before the change is played.
            const bool isTold = (toldBy == kOfMp4 && isMp4) || (toldBy == kOfOneCodec && hasOneCodec);
            EXPECT_EQ(Save(source, path, type), isTold ? 0 : 1);
            if (isTold) {
                EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_FAILED);
                continue;
            }
            // ZAV isn't shown to ffmpeg. Its empty content leads into the branch below, where the
            // library plays the copy itself and encodes it as AVI for the count.
            Content found = type == VEXO_RECORD_ZAV ? Content() : ContentOf(path);
            if (found.pictures < 2 * kPictures || found.sound < sound - 0.1) {
                ASSERT_TRUE(type == VEXO_RECORD_TS || type == VEXO_RECORD_PS || type == VEXO_RECORD_ZAV)
                    << "ffmpeg follows all others";
                EXPECT_EQ(Save(path, again, VEXO_RECORD_AVI_MPEG4), 1);
                found = ContentOf(again);
            }
            EXPECT_EQ(found.pictures, 2 * kPictures);
            EXPECT_GE(found.sound, sound - 0.1);
            // A clock set ahead by 7 s may lengthen the sound, so up to 11.2 s pass. One set back
            // adds nothing to the 4.2.
            EXPECT_LE(found.sound, 4.2 + std::max(parts.back().clockSet, 0));
        }
    }
}

// The decoder still holds pictures of the old clock when the first ones of the new clock come.
TEST_F(RecordChanges, LastAsLongWhereTheClockIsSetBackAmongBPictures) {
    const std::string source = (folder_ / "record.zav").string(), path = (folder_ / "copy.mp4").string();
    const Part first = with(kPlain, VideoCodec::H264, "opengroups.h264");
    Part second = first;
    // The second part begins at 8:59:42, 20 s before the end of the first.
    second.clockSet = -20;
    Write({first, second}, source);
    EXPECT_EQ(Save(source, path, VEXO_RECORD_MP4_MPEG4), 1);
    const Bytes seconds = testkit::outputOf("ffprobe -v error -show_entries format=duration -of csv=p=0 " +
                                            testkit::quoted(path));
    // The jump must not show in the length: two parts of 2 s stay 4 s.
    EXPECT_NEAR(std::stod(std::string(seconds.begin(), seconds.end())), 4, 0.2);
}

// The caller of a conversion gets another file for the pictures of the other codec.
TEST_F(RecordChanges, GoOnInAnotherFileForAnotherCodec) {
    const std::string source = (folder_ / "record.zav").string(), path = (folder_ / "first.avi").string();
    // Static, so that the lambda can use it without capturing. It is set apart from its
    // declaration, because a repeated test has another folder.
    static std::string next;
    next = (folder_ / "next.avi").string();
    Write({kPlain, with(kPlain, VideoCodec::H265, "plain.h265")}, source);
    const auto askForNext = [](int, int change, intptr_t, int* newFile, char* name) {
        EXPECT_EQ(change, VEXO_CONVERT_PICTURE_SIZE);
        *newFile = 1;
        next.copy(name, 511);
    };
    EXPECT_EQ(Save(source, [&] { return VEXO_StartAVIConvert(kPort, path.c_str(), askForNext, 0); }), 1);
    for (const std::string& file : {path, next}) {
        EXPECT_EQ(ContentOf(file).pictures, kPictures);
        EXPECT_NEAR(ContentOf(file).sound, 2, 0.1);
    }
}

}  // namespace
