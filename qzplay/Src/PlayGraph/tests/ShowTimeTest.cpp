// Files whose rate changes: how long they are, what a seek finds and when each picture is shown, beside what
// ffprobe says about it.

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;
using Times = std::vector<std::int64_t>;

// Six seconds that fall from 25 pictures a second to one, or rise from five to 25.
const std::string kFalls = "select='lt(n,50)+not(mod(n,25))'", kRises = "select='not(mod(n,5))+gte(n,75)'";

// When each picture is shown, in ms after the first one. Where only the time of decoding is told, the last
// ones have none; bare streams have nothing but a rate.
Times shownTimes(const std::filesystem::path& path, std::size_t pictures) {
    const auto told = testkit::outputOf(
        "ffprobe -v error -threads 1 -select_streams v -show_entries frame=best_effort_timestamp_time -of "
        "csv=p=0 " +
        testkit::quoted(path));
    std::istringstream lines(std::string(told.begin(), told.end()));
    Times times;
    for (std::string line; std::getline(lines, line);)
        if (std::isdigit(line[0])) times.push_back(std::lround(std::stod(line) * 1000));
    if (times.empty())
        for (std::size_t i = 0; i < pictures; ++i) times.push_back(static_cast<std::int64_t>(i) * 40);
    for (const std::int64_t first = times.at(0); std::int64_t & time : times) time -= first;
    return times;
}

// In seconds. Newer versions of ffprobe say when the last picture of an MP4 file is decoded.
double lengthOf(const std::filesystem::path& path, const Times& shown, std::size_t pictures) {
    const auto told = testkit::outputOf("ffprobe -v error -show_entries format=duration -of csv=p=0 " +
                                        testkit::quoted(path));
    const double length = std::isdigit(told.at(0)) ? std::stod(std::string(told.begin(), told.end()))
                                                   : static_cast<double>(pictures) / 25;
    return std::max(length, static_cast<double>(shown.back()) / 1000);
}

// `source` tells what to expect of the file.
void expectPicturesAtTheirTime(const std::filesystem::path& path, const std::filesystem::path& source) {
    const GraphPlayer::Sums sums = testkit::pictureSums(source);
    const Times told = shownTimes(source, sums.size());
    GraphPlayer player;
    player.awaitDecoder(sums.size());
    player.open(path);
    const auto untold = static_cast<double>(sums.size() - told.size());  // a second each at most
    EXPECT_NEAR(player.index.GetFileTime(), lengthOf(source, told, sums.size()), 1 + untold);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const Times times = player.times();
    ASSERT_EQ(player.take(), sums);
    for (std::size_t i = 0; i < told.size(); ++i)
        ASSERT_NEAR(static_cast<double>(times[i] - times[0]) / 1000, static_cast<double>(told[i]), 30) << i;

    player.pause();
    for (const int target : {100, 1'990, 2'500, 2'999, 3'001, 3'876}) {
        player.take();
        ASSERT_EQ(player.position.SetPlayedTimeEx(target), 1);
        ASSERT_TRUE(player.waitForPictures(1)) << target;
        const auto shown = std::ranges::upper_bound(told, target) - told.begin() - 1;
        const GraphPlayer::Sums found = player.take();
        EXPECT_EQ(std::ranges::find(sums, found.back()) - sums.begin(), shown) << target;
        EXPECT_TRUE(player.waitFor([&] { return player.position.GetPlayedTimeEx() == target; })) << target;
    }
}

TEST(ShowTime, IsThatOfTheFileWhereTheRateChanges) {
    const testkit::TempFolder folder;
    for (const std::string format : {"mp4", "flv", "mpegts", "asf", "avi", "h264"})
        for (const std::string& change : {kFalls, kRises})
            for (const int between : {0, 2}) {
                SCOPED_TRACE(format + " " + change + " " + std::to_string(between));
                const std::filesystem::path path = folder / "clip";
                testkit::makeWithFfmpeg(
                    "-f lavfi -i testsrc2=size=160x120:rate=25:duration=6 -pix_fmt yuv420p -threads 1 -vf " +
                        testkit::quoted(change) + " -fps_mode vfr -c:v libx264 -preset ultrafast -g 25 -bf " +
                        std::to_string(between) + " -f " + format,
                    path);
                expectPicturesAtTheirTime(path, path);
            }
}

// The order of its pictures stands nowhere but in themselves.
TEST(ShowTime, IsToldByPicturesWhereAnMp4FileDoesNot) {
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip", stream = testkit::clip("bframes.h264");
    testkit::makeWithFfmpeg(testkit::inputClip("bframes.h264") + "-c copy -f mp4", path);
    expectPicturesAtTheirTime(path, stream);
}

// A live stream of a camera in the dark, and by day.
TEST(ShowTime, ALiveStreamFallsNotBehindWhereTheRateChanges) {
    const testkit::TempFolder folder;
    const std::filesystem::path path = folder / "clip";
    for (const std::string& change : {kFalls, kRises}) {
        SCOPED_TRACE(change);
        testkit::makeWithFfmpeg(
            "-f lavfi -i testsrc2=size=160x120:rate=25:duration=6 -pix_fmt yuv420p -threads 1 "
            "-vf " +
                testkit::quoted(change) + " -fps_mode vfr -c:v libx264 -preset ultrafast -g 25 -bf 0 -f flv",
            path);
        const auto stream = testkit::readFile(path);
        const auto told = testkit::outputOf(
            "ffprobe -v error -show_entries packet=pts_time,pos -of csv=p=0 " + testkit::quoted(path));
        std::istringstream lines(std::string(told.begin(), told.end()));
        std::vector<std::pair<std::int64_t, std::size_t>> packets;  // µs, place
        for (std::string time, place; std::getline(lines, time, ',') && std::getline(lines, place);)
            packets.emplace_back(std::llround(std::stod(time) * 1e6), std::stoul(place));
        packets.emplace_back(packets.back().first, stream.size());

        constexpr std::size_t kGathered = 4;  // pictures before play begins
        GraphPlayer player;
        ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
        std::vector<std::int64_t> sent;
        std::size_t at = 0;
        const auto send = [&] {
            const std::size_t end = packets[sent.size() + 1].second;
            EXPECT_EQ(player.stream.InputData(&stream[at], static_cast<int>(end - at)), 1);
            at = end;
            sent.push_back(player.clock.Now());
        };
        player.clock.callAt(player.clock.Now(), [&] {
            while (sent.size() < kGathered - 1) send();
            send();
            const auto isDecoded = [&] {
                const auto waiting = static_cast<std::size_t>(player.stream.GetBufferValue(3));
                return waiting >= kGathered || player.times().size() + waiting >= sent.size();
            };
            while (!isDecoded()) std::this_thread::yield();
            if (sent.size() + 1 == packets.size()) return kNoTick;
            return player.clock.Now() + packets[sent.size()].first - packets[sent.size() - 1].first;
        });
        player.play();
        ASSERT_TRUE(player.waitForPictures(packets.size() - 2));
        const auto shown = player.times();
        for (std::size_t i = 0; i < shown.size(); ++i) EXPECT_LE(shown[i] - sent[i], 500'000) << i;
    }
}

}  // namespace
