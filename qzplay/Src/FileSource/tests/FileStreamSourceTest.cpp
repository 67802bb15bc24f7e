#include "qzplay/Src/FileSource/FileStreamSource.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/FileSource/tests/Player.h"
#include "qzplay/Src/FileSource/tests/RecordDisk.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

using namespace qzplay;

namespace {

using Frames = std::vector<Player::Frame>;

// The record has 100 pictures, a key frame each second, and as many pieces of sound.
const std::filesystem::path kRecord = testkit::clip("plain.zav");

Frames pictures(const Frames& frames) {
    Frames found;
    std::ranges::copy_if(frames, std::back_inserter(found),
                         [](const auto& f) { return f.type == FrameType::Video; });
    return found;
}

std::vector<int> numbers(const Frames& frames) {
    std::vector<int> found;
    for (const auto& frame : pictures(frames)) found.push_back(frame.number);
    return found;
}

Frames playWhole(const std::string& path) {
    Player player;
    EXPECT_TRUE(player.open(path));
    EXPECT_EQ(player.source.Start(), 1);
    return player.playToEnd();
}

std::vector<int> range(int from, int to) {
    std::vector<int> all;
    for (int i = from; i <= to; ++i) all.push_back(i);
    return all;
}

}  // namespace

TEST(FileStreamSource, PlaysAFileToItsEnd) {
    Player player;
    EXPECT_EQ(player.source.Start(), -1);  // nothing is open
    ASSERT_TRUE(player.open(kRecord));
    ASSERT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.source.Start(), -1);
    const Frames frames = player.playToEnd();
    EXPECT_EQ(frames.size(), 200u);
    EXPECT_EQ(numbers(frames), range(0, 99));
    EXPECT_EQ(frames.back().time, 99 * 40);

    EXPECT_EQ(player.end.number, 99);
    EXPECT_EQ(player.end.time, 99 * 40);
    const auto size = static_cast<std::int64_t>(std::filesystem::file_size(kRecord));
    EXPECT_EQ(player.end.position, size);
    EXPECT_EQ(player.rawBytes, size);
    EXPECT_EQ(player.percents, std::vector<int>{100});

    EXPECT_EQ(player.indexResult, 1);
    EXPECT_EQ(player.source.GetTotalFrames(), 100);
    EXPECT_EQ(player.source.GetFileTimeMs(), 99 * 40);
    const auto start = static_cast<std::uint32_t>(MakeTime(2024, 3, 15, 9, 0, 0));
    ASSERT_EQ(player.times.size(), 1u);
    EXPECT_EQ(player.times[0], (std::pair{start, start + 3}));

    // Stopped and started, it begins anew.
    EXPECT_EQ(player.source.Stop(), 0);
    EXPECT_EQ(player.source.Stop(), -1);
    EXPECT_EQ(player.source.Start(), 1);
    EXPECT_EQ(player.playToEnd(), frames);
}

TEST(FileStreamSource, PlaysTheSameFromARecorderDisk) {
    const RecordDisk disk(testkit::readFile(kRecord));
    EXPECT_EQ(playWhole(disk.path), playWhole(kRecord));
}

TEST(FileStreamSource, RefusesWhatIsNoFile) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "empty", {});
    Player player;
    EXPECT_EQ(player.source.SetSourcePath((folder / "missing").c_str()), 0);
    EXPECT_EQ(player.source.SetSourcePath(nullptr), 0);
    EXPECT_EQ(player.source.Open(), 0);
    EXPECT_EQ(player.source.SetSourcePath((folder / "empty").c_str()), 0);
    EXPECT_EQ(CKWLastErrorInfo::GetErrorCode(), VEXO_ERROR_FAILED);
}
