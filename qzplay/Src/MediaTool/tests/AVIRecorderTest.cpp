// Sound and picture stay together where the stream has holes or keeps another pace than it says.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "infra/Infra3/PrintLog.h"
#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/MediaTool/tests/RecordingInput.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

constexpr int kPictures = 1'500;  // a minute
constexpr int kInterval = 40, kPiece = 40;
// 320 samples, which are 640 bytes at 16 bits.
constexpr int kSampleRate = 8'000, kSamples = kSampleRate * kPiece / 1000;

// Where a frame stands in an AVI file, in ms.
struct Places {
    double picture = -1;  // the one picture that has a payload of its own length
    double click = -1;    // the first sound that isn't silence
    int pictures = 0;
    // In ms, summed over the sound chunks read so far.
    double soundLength = 0;
};

// Walks through the chunks of the file. They carry no times, so a picture's place is the number of
// pictures before it times the interval, and a sound's place is the length of all sound before it.
Places readPlaces(const std::filesystem::path& path) {
    constexpr std::uint32_t kMarked = 77;
    Places places;
    const auto bytes = testkit::readFile(path);
    const auto length = [&](std::size_t at) {
        // Sizes and numbers in AVI are little-endian.
        return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 | bytes[at + 3] << 24;
    };
    const auto isAt = [&](std::size_t at, const char* name) {
        return std::equal(name, name + 4, bytes.begin() + static_cast<std::ptrdiff_t>(at));
    };
    std::size_t at = 0;
    while (!isAt(at, "avih")) ++at;
    // The first field behind the name and size of the header is the length of a picture in µs:
    // 40000 becomes 40 ms.
    const double interval = length(at + 8) / 1000.0;
    while (!isAt(at, "movi")) ++at;
    // Skips the name of the list and goes on until a chunk is neither picture nor sound, or the
    // bytes end.
    for (at += 4; at + 8 <= bytes.size() && (isAt(at, "00dc") || isAt(at, "01wb"));) {
        const auto size = static_cast<std::size_t>(length(at + 4));
        if (isAt(at, "00dc")) {
            // Video chunks of other sizes count as well, since each of them takes up one interval.
            if (size == kMarked) places.picture = places.pictures * interval;
            ++places.pictures;
        } else {
            // The first byte is enough, because the test fills a whole piece with the same value.
            // The length is taken before this chunk is added, so it is where the chunk begins.
            if (places.click < 0 && bytes[at + 8] != 0) places.click = places.soundLength;
            // One channel of 16 bits: 640 bytes * 500 / 8000 are 40 ms.
            places.soundLength += static_cast<double>(size) * 500 / kSampleRate;
        }
        // Eight bytes of name and size, then the content, padded to an even length: the marked
        // picture of 77 bytes takes up 86.
        at += 8 + size + size % 2;
    }
    return places;
}

// Writes a stream for each case, in which one picture of unusual length and the first audible
// piece of sound belong to the same moment. In the file they have to stand together again,
// whatever was missing or ran at another pace.
TEST(AVIRecorder, KeepsSoundAndPictureTogether) {
    Quzon::Infra::setLogLevel(Quzon::Infra::LogLevel::Fatal);
    struct Case {
        const char* name;
        // Asked with the number of the picture or piece; where it says no, the time passes but
        // nothing is written.
        std::function<bool(int)> hasPicture, hasSound;
        // The stamp of a picture in ms, before the offset that all stamps get.
        std::function<double(int)> pictureTime;
        // Where set, the file has to hold exactly as many pictures and as much sound as were
        // written. Otherwise the marked picture has to stand at its time in the stream.
        bool addsNothing = false;
    };
    const auto always = [](int) { return true; };
    const auto onTime = [](int number) { return number * double{kInterval}; };
    // Numbers 500 to 574 are 75 frames of 40 ms, thus 3 s. The cases that change their pace have
    // no jump: at picture 500 both formulas give 40000 ms, at picture 700 both give 28000.
    const Case cases[] = {
        {"as it says", always, always, onTime, true},
        {"3 s of sound missing", always, [](int n) { return n < 500 || n >= 575; }, onTime},
        {"3 s of pictures missing", [](int n) { return n < 500 || n >= 575; }, always, onTime},
        {"a pause in both", [](int n) { return n < 500 || n >= 700; },
         [](int n) { return n < 500 || n >= 700; }, onTime, true},
        {"pictures 1 % slower", always, always, [](int n) { return n * kInterval * 1.01; }},
        {"pictures 1 % faster", always, always, [](int n) { return n * kInterval * 0.99; }},
        {"4 % faster", always, always, [](int n) { return n * kInterval * 0.96; }},
        {"slower, and faster in the morning", always, always,
         [](int n) { return n < 500 ? n * 2.0 * kInterval : (n + 500) * double{kInterval}; }},
        {"jitter", always, always, [](int n) { return n * kInterval + ((n * 7919 + 60) % 121 - 60); }, true},
        {"sound begins late", always, [](int n) { return n >= 250; }, onTime},
        {"no sound", always, [](int) { return false; }, [](int n) { return n * kInterval * 1.01; }},
        {"no sound, slower in the dark", always, [](int) { return false; },
         [](int n) { return n < 700 ? n * double{kInterval} : (n - 560.0) * 5 * kInterval; }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        const testkit::TempFolder folder;
        const auto path = folder / "record.avi";
        CRecorder recorder;
        ASSERT_EQ(recorder.Open({RecordType::AVI, path.string(), {}, {}}, std::make_shared<NoEvents>()), 1);
        // Close to the end, so that a wrong pace has added up: at 1 % the picture is 580 ms off,
        // well beyond the 200 allowed.
        constexpr int kMark = kPictures - 50;
        const double markTime = c.pictureTime(kMark);
        int pictures = 0, sounds = 0;
        bool hasClicked = false;
        // Pictures and sound go in by time, a picture first where both are due at once. Both
        // counters also move on for frames that are left out, or the loop would stand still.
        for (int picture = 0, sound = 0; picture < kPictures;) {
            const double time = c.pictureTime(picture), heard = sound * double{kPiece};
            SP_FRAME_INFO frame;
            frame.type = time <= heard ? FrameType::Video : FrameType::Audio;
            // Only 16 bits are kept. On time, the last picture is at 59960 + 10000 = 69960 and
            // gets the stamp 4424, so the recorder has to get over a wrap as well.
            frame.timeStamp = static_cast<std::uint16_t>(std::lround(std::min(time, heard) + 10'000));
            // The 77 has to be the same as kMarked in readPlaces.
            std::vector<std::uint8_t> bytes(picture == kMark ? 77 : 100, 1);
            frame.payload = bytes.data();
            frame.payloadLength = static_cast<int>(bytes.size());
            if (frame.type == FrameType::Video) {
                frame.encodeType = VideoCodec::H264;
                frame.subType = picture % 25 == 0 ? VideoSubType::Key : VideoSubType::Predicted;
                // Says 25 a second in each case, also where pictureTime keeps another pace.
                frame.frameRate = 1000 / kInterval;
                frame.width = frame.height = 64;
                if (c.hasPicture(picture++)) {
                    ++pictures;
                    EXPECT_EQ(recorder.Write(frame), IDataRecorder::Written);
                }
                continue;
            }
            // The piece that begins nearest to the marked picture: for 58580 ms it is the one at
            // 58560.
            const bool clicks = !hasClicked && heard + kPiece / 2 >= markTime;
            std::vector<std::uint8_t> samples(kSamples * 2, clicks ? 99 : 0);
            AudioDecodeOutput decoded = decodedSound(samples);
            if (!c.hasSound(sound++)) continue;
            // Set only behind the check above: if the piece was left out, the next one that is
            // written clicks instead.
            hasClicked = hasClicked || clicks;
            ++sounds;
            EXPECT_EQ(recorder.Write(frame, nullptr, &decoded), IDataRecorder::Written);
        }
        ASSERT_EQ(recorder.Close(), 1);
        const Places places = readPlaces(path);
        // It would still be -1 if the marked picture weren't in the file.
        EXPECT_GE(places.picture, 0);
        if (hasClicked) {
            // Without sound nothing clicks, and there is nothing to compare.
            EXPECT_NEAR(places.click, places.picture, 200);
        }
        if (!c.addsNothing) {
            // Holes have to be filled for this: with 3 s missing and nothing in their place, all
            // behind them would come 3 s early.
            EXPECT_NEAR(places.picture, markTime, 200);
        }
        if (!c.addsNothing) continue;
        EXPECT_EQ(places.pictures, pictures);
        // Nothing was cut off, and no silence was put in.
        EXPECT_EQ(places.soundLength, sounds * kPiece);
    }
}

// Where the first pictures came late, all behind them seem to be faster.
TEST(AVIRecorder, KeepsTheRateOfItsRecordWhereTheFirstPicturesCameLate) {
    constexpr int kRate = 8, kLate = 80;
    const testkit::TempFolder folder;
    const auto path = folder / "record.avi";
    CRecorder recorder;
    ASSERT_EQ(recorder.Open({RecordType::AVI, path.string(), {}, {}}, std::make_shared<NoEvents>()), 1);
    for (int picture = 0; picture < 30 * kRate; ++picture) {
        std::vector<std::uint8_t> bytes(100, 1);
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        // Picture 7 is stamped 955 and picture 8 is stamped 1000: a step of 45 ms between steps of
        // 125.
        frame.timeStamp = static_cast<std::uint16_t>(picture * 1000 / kRate + (picture < kRate ? kLate : 0));
        frame.payload = bytes.data();
        frame.payloadLength = static_cast<int>(bytes.size());
        frame.encodeType = VideoCodec::H264;
        frame.subType = picture == 0 ? VideoSubType::Key : VideoSubType::Predicted;
        frame.frameRate = kRate;
        frame.width = frame.height = 64;
        EXPECT_EQ(recorder.Write(frame), IDataRecorder::Written);
    }
    ASSERT_EQ(recorder.Close(), 1);
    // All 240 and no more: none was repeated or dropped to make up for the late start.
    EXPECT_EQ(readPlaces(path).pictures, 30 * kRate);
}

// Sound of 7984 samples a second that says it has 8000. Of each packet ffprobe tells when it is heard.
TEST(Recorder, KeepsSoundOfASlowClockWithItsPictures) {
    // 15000 pictures, and as many pieces of sound.
    constexpr int kMinutes = 10, kFrames = kMinutes * 60 * 1000 / kInterval;
    // 8000 / 1.002 are about 7984 samples a second. An AAC frame has 1024 samples, which are 128
    // ms at 8000.
    constexpr double kSlower = 1.002, kAacFrame = 128;
    for (const int type :
         {RecordType::AVI, RecordType::ASF, RecordType::MP4, RecordType::TS, RecordType::PS}) {
        SCOPED_TRACE(type);
        const testkit::TempFolder folder;
        const std::string path = (folder / "record").string();
        CRecorder recorder;
        ASSERT_EQ(recorder.Open({type, path, {}, {}}, std::make_shared<NoEvents>()), 1);
        const auto picture = testkit::readFile(testkit::clip("plain.h264"));
        std::vector<std::uint8_t> samples(kSamples * 2);
        for (int i = 0; i < kFrames; ++i) {
            SP_FRAME_INFO frame;
            frame.type = FrameType::Video;
            frame.encodeType = VideoCodec::H264;
            frame.subType = VideoSubType::Key;
            frame.frameRate = 1000 / kInterval;
            frame.width = frame.height = 64;
            frame.payload = picture.data();
            frame.payloadLength = 200;
            // In ten minutes the 16 bits wrap nine times.
            frame.timeStamp = static_cast<std::uint16_t>(i * kInterval);
            ASSERT_EQ(recorder.Write(frame), IDataRecorder::Written);
            // Each piece comes 0.08 ms later against its picture than the one before, which makes
            // 1.2 s at the end.
            const double heard = i * kPiece * kSlower;
            frame.type = FrameType::Audio;
            frame.encodeType = AudioCodec::G711a;
            frame.timeStamp = static_cast<std::uint16_t>(std::lround(heard));
            AudioDecodeOutput decoded = decodedSound(samples);
            ASSERT_EQ(recorder.Write(frame, nullptr, &decoded), IDataRecorder::Written);
        }
        ASSERT_EQ(recorder.Close(), 1);
        const auto told = testkit::outputOf(
            "ffprobe -v fatal -select_streams a -show_entries packet=pts_time,size -of csv=p=0 " +
            testkit::quoted(path));
        std::istringstream lines(std::string(told.begin(), told.end()));
        double first = 0, sent = 0, earliest = 0, latest = 0;
        // AVI and ASF are taken to have one piece of 40 ms in a packet, the others one AAC frame.
        const bool isAac = type != RecordType::AVI && type != RecordType::ASF;
        int packets = 0;
        for (std::string line; std::getline(lines, line);) {
            if (line.find(',') == std::string::npos) continue;
            const double time = std::stod(line) * 1000;
            if (packets++ == 0) first = time;
            // When the packet was heard in the stream, less when the file plays it; above 0 the
            // file is early. After 128000 ms of samples 128256 ms have passed, so a packet at
            // 128000 would be 256 early.
            const double early = sent * kSlower - (time - first);
            earliest = std::max(earliest, early);
            latest = std::min(latest, early);
            sent += isAac ? kAacFrame : kPiece;
        }
        // Without packets both limits would stay 0 and the checks below would pass.
        EXPECT_GT(packets, 1000);
        EXPECT_LE(earliest, 40);
        EXPECT_GE(latest, -40);
    }
}

// 25 a second are told, and slightly more or fewer come. Most recorders stamp them as they come, some as they
// are shown.
TEST(Recorder, ShowsBPicturesInTheirOrderAndInTime) {
    constexpr int kRounds = 15;
    const auto clip = testkit::readFile(testkit::clip("bframes.h264"));
    const auto order = testkit::displayOrder("bframes.h264");
    const auto probed = testkit::probe("bframes.h264").frames;
    const int count = static_cast<int>(probed.size());
    // Pictures are numbered as they are coded, and this gives the place at which one is shown.
    // Each round of the clip is complete in itself: if it had 50 pictures, number 103 would be
    // shown at 100 plus the place of picture 3.
    const auto shownAs = [&](int picture) {
        const auto place =
            std::ranges::find(order, probed[static_cast<std::size_t>(picture % count)].position);
        return picture / count * count + static_cast<int>(place - order.begin());
    };
    // 25 a second would be 40 ms. A file that kept to that would be off by 0.2 ms more with each
    // picture, and by over 40 ms after 200.
    for (const int type : {RecordType::MP4, RecordType::TS})
        for (const double interval : {39.8, 40.2})
            for (const bool isStampedAsItComes : {true, false}) {
                SCOPED_TRACE(testing::Message()
                             << type << ", " << interval << " ms, as they come: " << isStampedAsItComes);
                const testkit::TempFolder folder;
                const std::string path = (folder / "record").string();
                CRecorder recorder;
                ASSERT_EQ(recorder.Open({type, path, {}, {}}, std::make_shared<NoEvents>()), 1);
                for (int i = 0; i < kRounds * count; ++i) {
                    const testkit::ProbedFrame& picture = probed[static_cast<std::size_t>(i % count)];
                    SP_FRAME_INFO frame;
                    frame.type = FrameType::Video;
                    frame.streamType = StreamType::QZAV;
                    frame.encodeType = VideoCodec::H264;
                    frame.subType = picture.kind == 'I'   ? VideoSubType::Key
                                    : picture.kind == 'B' ? VideoSubType::Bidirectional
                                                          : VideoSubType::Predicted;
                    frame.frameRate = 25;
                    frame.width = frame.height = 64;
                    frame.number = i + 1;
                    frame.payload = &clip[picture.position];
                    frame.payloadLength = picture.size;
                    // Stamped as they are shown, the times of B pictures go back behind those of
                    // pictures that came before them.
                    frame.timeStamp = static_cast<std::uint16_t>(
                        std::lround((isStampedAsItComes ? i : shownAs(i)) * interval));
                    ASSERT_EQ(recorder.Write(frame), IDataRecorder::Written);
                }
                ASSERT_EQ(recorder.Close(), 1);
                const auto told = testkit::outputOf(
                    "ffprobe -v fatal -select_streams v -show_entries packet=pts_time "
                    "-of default=nw=1:nk=1 " +
                    testkit::quoted(path));
                std::istringstream times(std::string(told.begin(), told.end()));
                double first = 0;
                int pictures = 0;
                for (double time; times >> time; ++pictures) {
                    if (pictures == 0) first = time;
                    // Packets are listed in the order of the file, which is that of coding, so
                    // each is compared with the place where it is shown.
                    ASSERT_NEAR((time - first) * 1000, shownAs(pictures) * interval,
                                isStampedAsItComes ? 40 : 80);
                }
                // The loop above also ends without a failure if there are too few.
                EXPECT_EQ(pictures, kRounds * count);
            }
}

// Where pictures are encoded anew and the stream has B pictures, the decoder gives the first one late.
TEST(AVIRecorder, SoundWaitsForItsPicture) {
    constexpr int kFrames = 50, kLate = 8;
    const testkit::TempFolder folder;
    CRecorder recorder;
    const std::string path = (folder / "record.avi").string();
    ASSERT_EQ(recorder.Open({RecordType::AVIEncoded, path, {}, {}}, std::make_shared<NoEvents>()), 1);
    std::vector<std::uint8_t> plane, samples(kSamples * 2);
    const VideoDecodeOutput picture = decodedPicture(plane);
    AudioDecodeOutput decoded = decodedSound(samples);
    // The last eight rounds have no sound and only bring the pictures that are still owed.
    for (int i = 0; i < kFrames + kLate; ++i) {
        SP_FRAME_INFO frame;
        frame.payload = plane.data();
        frame.payloadLength = 100;
        frame.timeStamp = static_cast<std::uint32_t>(i * kInterval);
        frame.type = FrameType::Video;
        frame.encodeType = VideoCodec::H264;
        frame.subType = i % 25 == 0 ? VideoSubType::Key : VideoSubType::Predicted;
        frame.frameRate = 1000 / kInterval;
        if (i < kFrames) {
            // Asked at the time of the coded picture; the decoded one is written eight rounds
            // later, behind sound that is up to 320 ms newer.
            EXPECT_TRUE(recorder.NeedsPicture(frame));
            SP_FRAME_INFO sound = frame;
            sound.type = FrameType::Audio;
            // Only the very first sample is audible, so the click marks the beginning of the
            // sound.
            samples[0] = i == 0 ? 99 : 0;
            EXPECT_EQ(recorder.Write(sound, nullptr, &decoded), IDataRecorder::Written);
        }
        // Back to the picture's own stamp: round 8 writes the one of 0 ms. In the rounds before,
        // the number wraps below 0, but nothing is written with it.
        frame.timeStamp -= kLate * kInterval;
        if (i >= kLate) {
            EXPECT_EQ(recorder.Write(frame, &picture), IDataRecorder::Written);
        }
    }
    ASSERT_EQ(recorder.Close(), 1);
    const Places places = readPlaces(path);
    // The first sound was neither dropped nor put behind silence while its picture was still to
    // come.
    EXPECT_EQ(places.click, 0);
    EXPECT_EQ(places.pictures, kFrames);
    EXPECT_EQ(places.soundLength, kFrames * kPiece);
}

// What was cut out of a stream whose sound comes 3 s behind its pictures begins with that of the time before.
TEST(AVIRecorder, BeginsWithTheSoundOfItsPictures) {
    constexpr int kBehind = 3000, kClick = 1000, kPicturesOfCut = 150;
    const testkit::TempFolder folder;
    const std::string path = (folder / "record.avi").string();
    CRecorder recorder;
    ASSERT_EQ(recorder.Open({RecordType::AVI, path, {}, {}}, std::make_shared<NoEvents>()), 1);
    const std::vector<std::uint8_t> picture(100, 1);
    for (int i = 0; i < kPicturesOfCut; ++i) {
        SP_FRAME_INFO frame;
        frame.type = FrameType::Video;
        frame.streamType = StreamType::TS;
        frame.encodeType = VideoCodec::H264;
        frame.subType = i == 0 ? VideoSubType::Key : VideoSubType::Predicted;
        frame.frameRate = 1000 / kInterval;
        frame.timeStamp = static_cast<std::uint32_t>(10'000 + i * kInterval);
        frame.payload = picture.data();
        frame.payloadLength = static_cast<int>(picture.size());
        // Results aren't checked here: the first 75 pieces of sound are stamped earlier than the
        // first picture.
        recorder.Write(frame);
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::G711a;
        frame.timeStamp -= kBehind;
        // This is round 100. Its sound is stamped 11000, like picture 25, which came 3 s before.
        std::vector<std::uint8_t> samples(kSamples * 2, i * kInterval - kBehind == kClick ? 99 : 0);
        AudioDecodeOutput decoded = decodedSound(samples);
        recorder.Write(frame, nullptr, &decoded);
    }
    ASSERT_EQ(recorder.Close(), 1);
    // Counted from the first picture. If the 3 s of sound before it were in the file, the click
    // would be at 4000.
    EXPECT_NEAR(readPlaces(path).click, kClick, kInterval);
}

}  // namespace
}  // namespace qzplay
