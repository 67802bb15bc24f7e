// Cameras on weak networks: frames stall and then come all at once, and recorders stamp them when they come.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <sstream>
#include <string>
#include <vector>

#include "infra/Utils/PackedTime.h"
#include "qzplay/Src/MediaTool/Recorder.h"
#include "qzplay/Src/MediaTool/tests/RecordingInput.h"
#include "testkit/Testkit.h"

namespace qzplay {
namespace {

constexpr int kSecond = 1000;
constexpr int kLength = 24 * kSecond;
constexpr int kSampleRate = 8'000;
// In ms from the start of each second. It is longer than a piece of 40 ms, so there a beep runs on
// into the next piece.
constexpr int kBeep = 60;

struct Stall {
    // In ms of the camera's time, `to` excluded: what is made at 3700 is no longer part of {3200,
    // 3700}.
    int from, to;
    int lostUntil = 0;  // what was made from its beginning on never came
};
const std::vector<Stall> kStalls = {{3200, 3700}, {6010, 8510}, {11'900, 13'100}, {17'350, 19'050}};

std::vector<Stall> losing(std::vector<Stall> stalls, double part) {
    // With a part of 0.6, {3200, 3700} loses what was made before 3500; with 1, nothing made
    // during the stall comes. This works on a copy, so kStalls stays as it is.
    for (Stall& stall : stalls)
        stall.lostUntil = stall.from + static_cast<int>((stall.to - stall.from) * part);
    return stalls;
}

// A picture or a piece of sound.
struct Made {
    bool isPicture;
    int time, duration, arrival;
};
// `apart`: of what comes at once after a stall. `changes`: when it becomes dark, light, dark and so on.
std::vector<Made> recordWith(const std::vector<Stall>& stalls, int interval, int piece, int apart,
                             const std::vector<int>& changes) {
    std::vector<Made> all;
    const auto addTrack = [&](bool isPicture, int usual) {
        int duration = usual;
        // The step is the duration set inside the loop, and time runs on over what is lost, so
        // losses leave gaps.
        for (int time = 0, last = 0; time + duration <= kLength; time += duration) {
            // An odd number of changes so far means dark: one has passed at 3000, two at 10'000,
            // where it is light again.
            const bool isDark = std::ranges::count_if(changes, [=](int at) { return at <= time; }) % 2 != 0;
            duration = isPicture && isDark ? 2 * usual : usual;
            // Within a track, arrivals are at least `apart` from each other, so a long backlog can
            // also delay what was made after the stall.
            Made made{isPicture, time, duration, std::max(time, last + apart)};
            bool isLost = false;
            for (const Stall& stall : stalls) {
                if (time < stall.from || time >= stall.to) continue;
                isLost = time < stall.lostUntil;
                // With pictures every 40 ms and 1 ms apart, the 13 made from 3200 to 3680 come at
                // 3700 to 3712, and the one of 3720 is on time again.
                made.arrival = std::max(stall.to, last + apart);
            }
            // What is lost must not move `last`, or it would hold up those that do come.
            if (isLost) continue;
            last = made.arrival;
            all.push_back(made);
        }
    };
    addTrack(true, interval);
    addTrack(false, piece);
    // The tracks were added one after the other, but the recorder has to get them mixed, as they
    // arrive. If arrival and time are equal, the picture stays before the sound.
    std::ranges::stable_sort(all, {}, [](const Made& made) { return std::pair(made.arrival, made.time); });
    return all;
}

// The first picture of a second is a flash, and sound beeps there.
void save(const std::vector<Made>& record, int type, int rate, int piece, int grain,
          const std::string& path) {
    // Neither zero nor a full second, while the times expected of the file count from 0.
    constexpr int kBegin = 5'320;  // of the recorder's clock
    CRecorder recorder;
    ASSERT_EQ(recorder.Open({type, path, {}, {}}, std::make_shared<NoEvents>()), 1);
    const auto picture = testkit::readFile(testkit::clip("plain.h264"));
    const std::int64_t start = Quzon::Infra::toSeconds({2024, 3, 15, 9, 0, 0, 0});
    std::vector<std::uint8_t> samples(static_cast<std::size_t>(2 * piece * kSampleRate / kSecond));
    int pictures = 0;
    for (const Made& made : record) {
        const int now = kBegin + made.arrival;
        SP_FRAME_INFO frame;
        frame.streamType = StreamType::QZAV;
        // A grain of 1000 turns 8521 into 8000, a grain of 1 keeps it. The clock stays below
        // 30'000 here, so 16 bits hold it without wrapping.
        frame.timeStamp = static_cast<std::uint16_t>(now / grain * grain);
        frame.time = Quzon::Infra::toTime(start + now / kSecond).value();
        frame.payload = picture.data();
        // The pictures share their bytes and differ in length, by which play() finds the flashes.
        // The clip must therefore have at least 900 bytes.
        frame.payloadLength = made.time % kSecond < made.duration ? 900 : 700;
        if (made.isPicture) {
            frame.type = FrameType::Video;
            frame.encodeType = VideoCodec::H264;
            frame.subType = pictures == 0 ? VideoSubType::Key : VideoSubType::Predicted;
            frame.frameRate = rate;
            frame.width = frame.height = 64;
            // Counts what came, so lost pictures leave no gap in the numbers that could give them
            // away.
            frame.number = ++pictures;
            ASSERT_EQ(recorder.Write(frame), IDataRecorder::Written);
            continue;
        }
        frame.type = FrameType::Audio;
        frame.encodeType = AudioCodec::G711a;
        for (std::size_t i = 0; i < samples.size() / 2; ++i) {
            // The tone follows the camera's time and not the place in the piece, so a beep goes on
            // smoothly from one piece to the next.
            const double time = made.time + static_cast<double>(i) * kSecond / kSampleRate;
            const double tone = std::fmod(time, kSecond) < kBeep ? 20'000 * std::sin(time * 6) : 0;
            const auto sample = static_cast<std::uint16_t>(std::lround(tone));
            // Low byte first; a negative sample has become its two's complement, so -2 is stored
            // as FE FF.
            samples[2 * i] = static_cast<std::uint8_t>(sample);
            samples[2 * i + 1] = static_cast<std::uint8_t>(sample >> 8);
        }
        AudioDecodeOutput decoded = decodedSound(samples);
        ASSERT_EQ(recorder.Write(frame, nullptr, &decoded), IDataRecorder::Written);
    }
    ASSERT_EQ(recorder.Close(), 1);
}

struct Played {
    std::vector<double> flashes, beeps;  // ms
    double pictures = 0, sound = 0;      // how long they last
};
Played play(const std::string& path, int interval) {
    Played played;
    const auto told = testkit::outputOf(
        "ffprobe -v fatal -select_streams v -show_entries packet=dts_time,size -of csv=p=0 " +
        testkit::quoted(path));
    std::istringstream lines(std::string(told.begin(), told.end()));
    for (std::string line; std::getline(lines, line);) {
        const std::size_t comma = line.find(',');
        // Packets without a time are told as N/A, which stod would throw on.
        if (comma == std::string::npos || line[0] == 'N') continue;
        const double time = std::stod(line) * kSecond;
        // Halfway between the 700 and 900 of save(), which leaves room for bytes that a container
        // adds.
        if (std::stoi(line.substr(comma + 1)) > 800) played.flashes.push_back(time);
        played.pictures = std::max(played.pictures, time + interval);
    }
    // The filter fills gaps with silence, also at the beginning, so the place of a sample in the
    // output gives its time in the file.
    const auto bytes = testkit::outputOf("ffmpeg -v fatal -i " + testkit::quoted(path) +
                                         " -vn -af aresample=async=1:first_pts=0 -ar 8000 -ac 1 -f s16le -");
    // When it was last loud. The first beep is caught by beeps.empty(), as its time minus this is
    // below 0.
    double quiet = kSecond;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        const int sample = static_cast<std::int16_t>(bytes[i] | bytes[i + 1] << 8);
        const double time = static_cast<double>(i) * kSecond / 2 / kSampleRate;
        if (std::abs(sample) < 5000) continue;
        // The tone swings through zero within a beep, but for much less than 100 ms, so a beep
        // counts once.
        if (time - quiet > 100 || played.beeps.empty()) played.beeps.push_back(time);
        quiet = time;
    }
    played.sound = static_cast<double>(bytes.size()) * kSecond / 2 / kSampleRate;
    return played;
}

// Those that were recorded, each once at its second.
void expectAt(const std::vector<double>& seen, const std::vector<int>& made, const char* what) {
    // Stops here on a missing or doubled one, since the loop below needs both lists to be equally
    // long.
    ASSERT_EQ(seen.size(), made.size()) << what;
    for (std::size_t i = 0; i < seen.size(); ++i) EXPECT_NEAR(seen[i], made[i], 40) << what;
}

TEST(StalledRecord, LastsAsLongAsItsRecordWithAllInTime) {
    struct Case {
        const char* name;
        std::vector<Stall> stalls;
        int grain = 1;
        int interval = 40, piece = 40;
        int apart = 1;
        std::vector<int> changes = {};
        // With 0 the rate is worked out from the interval and rounded down: 25 for 40 ms, 10 for
        // 100 ms.
        int told = 0;  // pictures a second, where that isn't true
    };
    for (const Case& c :
         {Case{"none", {}}, Case{"none, in seconds", {}, kSecond}, Case{"all came", kStalls},
          Case{"all came, in seconds", kStalls, kSecond}, Case{"all came one by one", kStalls, 1, 40, 40, 15},
          Case{"some were lost", losing(kStalls, 0.6)},
          Case{"some were lost, in seconds", losing(kStalls, 0.6), kSecond},
          Case{"all were lost", losing(kStalls, 1)},
          Case{"all were lost, in seconds", losing(kStalls, 1), kSecond},
          Case{"a slow camera", kStalls, 1, 100, 125},
          Case{"a slow camera, in seconds", kStalls, kSecond, 100, 100},
          Case{"12.5 a second told as 12", {}, 1, 80, 40, 1, {}, 12},
          Case{"they stall", kStalls, 1, 80, 40, 1, {}, 12},
          Case{"16.7 told as 17", kStalls, 1, 60, 40, 1, {}, 17},
          Case{"25 told as 20", kStalls, 1, 40, 40, 1, {}, 20},
          Case{"half the rate in the dark", {}, 1, 40, 40, 1, {3000, 10'000, 13'000, 20'000}}}) {
        const auto record = recordWith(c.stalls, c.interval, c.piece, c.apart, c.changes);
        // What should be found is taken from what came, at the time it was made and not when it
        // arrived. A beep counts if the piece starting right at the second came, so the length of
        // a piece must divide 1000, as 40, 100 and 125 do.
        std::vector<int> flashes, beeps;
        for (const Made& made : record)
            if (made.time % kSecond < (made.isPicture ? made.duration : 1))
                (made.isPicture ? flashes : beeps).push_back(made.time);
        for (const int type : {RecordType::AVI, RecordType::MP4, RecordType::ASF}) {
            SCOPED_TRACE(testing::Message() << c.name << ", type " << type);
            const testkit::TempFolder folder;
            const std::string path = (folder / "record").string();
            save(record, type, c.told > 0 ? c.told : kSecond / c.interval, c.piece, c.grain, path);
            const Played played = play(path, c.interval);
            // The full length is due even where pieces were lost: gaps have to keep their time in
            // the file.
            EXPECT_NEAR(played.pictures, kLength, 100);
            EXPECT_NEAR(played.sound, kLength, 150);
            expectAt(played.flashes, flashes, "flashes");
            expectAt(played.beeps, beeps, "beeps");
        }
    }
}

}  // namespace
}  // namespace qzplay
