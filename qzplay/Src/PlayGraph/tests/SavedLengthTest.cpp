// Films of others, saved: they last as long as before, with every picture and without silence between.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "testkit/Testkit.h"
#include "testkit/UntoldDelay.h"

namespace {

using namespace qzplay;

// Plays films through a GraphPlayer while its recording writes them to another file, then measures
// that file with ffprobe and ffmpeg instead of the player. save() does the first half, and
// readSaved() gathers packets and sound into one Saved. The tests compare this with known counts
// and lengths, or read the times of showing themselves. The last test needs only the result of
// save() and the last error.
struct Saved {
    int pictures = 0;  // without empty ones
    double length = 0;
    double silence = 0;
};
// The length is the latest time of decoding plus `interval`, the time that the caller gives one
// picture, as the lines say nothing of how long a packet lasts. With a last packet at 0.96 and an
// interval of 0.04 it is 1.
Saved readSaved(const std::filesystem::path& path, double interval) {
    Saved saved;
    const auto told = testkit::outputOf(
        "ffprobe -v fatal -select_streams v -show_entries "
        "packet=dts_time,size -of csv=p=0 " +
        testkit::quoted(path));
    std::istringstream lines(std::string(told.begin(), told.end()));
    for (std::string line; std::getline(lines, line);) {
        const std::size_t comma = line.find(',');
        // Packets without a time are told as N/A, on which std::stod would throw.
        if (comma == std::string::npos || line[0] == 'N') continue;
        // std::stod stops at the comma, so the whole line can be given to it. Empty packets count
        // here too: they hold the film without being pictures.
        saved.length = std::max(saved.length, std::stod(line) + interval);
        saved.pictures += std::stoi(line.substr(comma + 1)) > 0;
    }
    // The question mark makes sound optional, and `|| true` lets the command succeed where there
    // is none. Then no sample is read and silence stays 0.
    const auto sound = testkit::outputOf("ffmpeg -v fatal -i " + testkit::quoted(path) +
                                         " -map 0:a? -ac 1 -ar 8000 -f s8 - || true");
    constexpr int kPause = 8 * 30;  // no tone is silent for so long
    int silent = 0;
    for (const std::uint8_t sample : sound) {
        silent = std::abs(static_cast<std::int8_t>(sample)) < 2 ? silent + 1 : 0;
        // The sample that completes a pause adds its whole 30 ms, and each later one its own
        // 1/8000 s. A run of 400 quiet samples gives 0.03 + 160 / 8000 = 0.05 s, one of 239
        // nothing.
        if (silent >= kPause) saved.silence += silent == kPause ? kPause / 8000.0 : 1 / 8000.0;
    }
    return saved;
}

// Recording starts before play, so that the first picture is in it, and stops only after the end.
// The result is that of Stop() alone; a failed start or a missing end is reported here.
bool save(const std::filesystem::path& path, int type, const std::filesystem::path& to) {
    GraphPlayer player;
    player.open(path);
    auto& recording = player.graph.Get<CPlayRecording>();
    EXPECT_EQ(recording.Start(to.c_str(), type, {}), 1);
    player.play();
    EXPECT_TRUE(player.waitForEnd());
    return recording.Stop() == 1;
}

TEST(SavedLength, IsThatOfFilmsOfOthers) {
    struct Case {
        const char* name;
        int pictures;
        double length;
    };
    const testkit::TempFolder folder;
    for (const Case& c :
         {Case{"phone-a.3gp", 74, 4.93}, Case{"phone-b.3gp", 1050, 70}, Case{"b-pyramid.mp4", 25, 1},
          Case{"camera.mov", 30, 1.02}, Case{"with-sound.mp4", 456, 15.18}, Case{"segment.ts", 299, 9.98},
          Case{"small-objects.asf", 108, 14.2}, Case{"opens-grey.avi", 130, 5.2}, Case{"packed.avi", 50, 2},
          Case{"packed-two-b.avi", 164, 6.56}, Case{"all-b.ts", 360, 12}, Case{"hevc-copied.ts", 150, 6},
          Case{"no-keys.3gp", 263, 35.66}, Case{"camcorder.mts", 36, 1.44}}) {
        const auto film = testkit::footage(c.name);
        // The skip returns from the whole test, so the films after a missing one aren't tried
        // either.
        if (!exists(film)) GTEST_SKIP() << film << " is missing";
        SCOPED_TRACE(c.name);
        const auto record = folder / "record", saved = folder / "saved.avi";
        save(film, RecordType::ZAV, record);
        // Each film is saved as AVI twice: directly, and from the record just made of it. Both
        // have to give the same numbers.
        for (const auto& source : {film, record}) {
            // Records don't believe a jump of their stamps that their dates don't have.
            if (source == record && c.name == std::string("small-objects.asf")) continue;
            save(source, RecordType::AVI, saved);
            // The interval is that of 25 pictures a second, whatever the film has. At the 15 a
            // second of phone-b.3gp it is 0.027 s too short, well within the 0.2 allowed below.
            const Saved found = readSaved(saved, 0.04);
            EXPECT_EQ(found.pictures, c.pictures) << source;
            EXPECT_NEAR(found.length, c.length, 0.2) << source;
        }
    }
}

// Bare streams with B pictures. Many headers don't tell how much earlier the first ones have to be decoded.
TEST(SavedLength, PicturesComeEvenlyFromTheFirstToTheLast) {
    const testkit::TempFolder folder;
    const auto untold = folder / "untold.h264", last = folder / "last.h265", saved = folder / "saved";
    const std::string pictures = "-f lavfi -i testsrc2=size=160x120:rate=25:duration=3 -threads 1 ";
    testkit::makeWithFfmpeg(pictures + "-pix_fmt yuv420p -c:v libx264 -bf 3 -g 50 -x264-params b-pyramid=2",
                            untold);
    testkit::writeFile(untold, testkit::withoutDelay(testkit::readFile(untold)));
    testkit::makeWithFfmpeg(
        pictures + "-c:v libx265 -x265-params log-level=none:keyint=50:bframes=3:b-adapt=0", last);
    for (const auto& film : {untold, last}) {
        for (const int type : {RecordType::MP4, RecordType::TS}) {
            SCOPED_TRACE(film.string() + " as " + std::to_string(type));
            EXPECT_TRUE(save(film, type, saved));
            const auto told = testkit::outputOf(
                "ffprobe -v fatal -select_streams v -show_entries packet=pts_time -of default=nw=1:nk=1 " +
                testkit::quoted(saved));
            std::istringstream lines(std::string(told.begin(), told.end()));
            // Reading ends at the first word that isn't a number. A packet without a time thus
            // leaves fewer than the 75 that three seconds at 25 a second need.
            std::vector<double> times{std::istream_iterator<double>(lines), {}};
            // Packets come in the order of decoding, where a B picture follows a later one that it
            // needs. Unsorted, some differences would be negative.
            std::ranges::sort(times);
            ASSERT_EQ(times.size(), 75U);
            for (std::size_t i = 1; i < times.size(); ++i)
                EXPECT_NEAR(times[i] - times[i - 1], 0.04, 0.001) << i;
        }
    }
}

// Two seconds without a picture, and ten in each other one.
TEST(SavedLength, HoldsAPause) {
    const testkit::TempFolder folder;
    const auto film = folder / "film.mp4", other = folder / "film.asf";
    const std::string sound = " -c:a pcm_s16le ";
    // The filter drops pictures 1 to 19 of 120, which leaves 101: one at 0 s, the next at 2 s.
    // Passthrough keeps ffmpeg from filling the gap with copies, and the tone goes on through it.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:rate=10 -f lavfi -i sine=f=300:r=8000 "
        "-vf select='not(between(n\\,1\\,19))' -fps_mode passthrough -pix_fmt yuv420p -threads 1 "
        "-c:v libx264 -preset ultrafast -bf 0 -t 12 -c:a aac",
        film);
    testkit::makeWithFfmpeg(
        "-i " + testkit::quoted(film) + " -fps_mode passthrough -c:v msmpeg4 -threads 1" + sound, other);
    for (const auto& path : {film, other}) {
        for (const int type : {RecordType::AVI, RecordType::MP4}) {
            SCOPED_TRACE(path.string() + " as " + std::to_string(type));
            const auto to = folder / "saved";
            EXPECT_TRUE(save(path, type, to));
            // The last picture begins at 11.9 s and lasts 0.1, which makes 12.
            const Saved saved = readSaved(to, 0.1);
            EXPECT_EQ(saved.pictures, 101);
            EXPECT_NEAR(saved.length, 12, 0.15);
            EXPECT_LT(saved.silence, 0.3);
        }
    }
}

// Play reads the first one alone, and says so.
TEST(SavedLength, FragmentsThatAreMissingAreTold) {
    const testkit::TempFolder folder;
    const auto film = folder / "film.mp4";
    // A fragment begins at each key picture, and there is one at least every 12 pictures, so two
    // seconds give several.
    testkit::makeWithFfmpeg(
        "-f lavfi -i testsrc2=size=160x120:duration=2 -pix_fmt yuv420p -threads 1 "
        "-c:v libx264 -preset ultrafast -g 12 -movflags frag_keyframe",
        film);
    for (const int type : {RecordType::AVI, RecordType::MP4, RecordType::TS, RecordType::ZAV}) {
        // Start() and the end of play are still expected to succeed inside save(): only Stop()
        // tells of the loss.
        EXPECT_FALSE(save(film, type, folder / "saved")) << type;
        // The player is gone by now, so the error has to outlast it.
        EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_FAILED);
    }
}

}  // namespace
