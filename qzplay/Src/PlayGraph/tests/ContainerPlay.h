#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <initializer_list>
#include <span>

#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"
#include "testkit/Testkit.h"

// What the files of every container must do in the player, beside the pictures that ffmpeg makes of them.
namespace qzplay {

inline void expectPicturesInBothDirections(const std::filesystem::path& path, GraphPlayer::Sums sums) {
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(player.take(), sums);
    EXPECT_EQ(player.position.SetPlayDirection(1), 1);
    ASSERT_TRUE(player.waitForPictures(1));
    ASSERT_TRUE(player.waitForEnd());
    std::ranges::reverse(sums);
    EXPECT_EQ(player.take(), sums);
}

// The time of each picture, forward, in a file of so many a second.
inline void expectEvenPace(const std::filesystem::path& path, double rate = 25) {
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const auto stamps = player.stamps();
    for (std::size_t i = 1; i < stamps.size(); ++i)
        EXPECT_NEAR(stamps[i] - stamps[i - 1], 1000 / rate, 2) << i;
}

// By time, while paused, in a file of 25 pictures a second.
inline void expectSeeksFindTheirPicture(const std::filesystem::path& path, const GraphPlayer::Sums& sums,
                                        std::initializer_list<std::size_t> targets = {70, 3, 99, 40}) {
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    player.pause();
    for (const std::size_t target : targets) {
        player.take();
        ASSERT_EQ(player.position.SetPlayedTimeEx(static_cast<int>(target * 40 + 10)), 1);
        ASSERT_TRUE(player.waitForPictures(1)) << target;
        EXPECT_EQ(player.take(), GraphPlayer::Sums{sums[target]}) << target;
    }
}

// While paused, over the begin of a group at the 50th picture.
inline void expectStepsFindTheirPicture(const std::filesystem::path& path, const GraphPlayer::Sums& sums) {
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForPictures(1));
    player.pause();
    ASSERT_EQ(player.position.SetCurrentFrameNum(47), 1);
    ASSERT_TRUE(player.waitForLast(sums[47]));
    for (const std::size_t next : {48, 49, 50, 51}) {
        EXPECT_EQ(player.position.OneByOne(), 1);
        EXPECT_TRUE(player.waitForLast(sums[next])) << next;
    }
    for (const std::size_t next : {50, 49, 48, 47, 46}) {
        EXPECT_EQ(player.position.OneByOneBack(), 1);
        EXPECT_TRUE(player.waitForLast(sums[next])) << next;
    }
}

// Four seconds, of which more than one has no pictures.
inline void expectPaceOverGap(const std::filesystem::path& path, const GraphPlayer::Sums& sums) {
    GraphPlayer player;
    player.open(path);
    player.play();
    ASSERT_TRUE(player.waitForEnd());
    const auto times = player.times();
    EXPECT_GE(times.back() - times.front(), 3'600'000);  // the longest gap counts as 25 pictures
    EXPECT_EQ(player.index.GetFileTime(), 4);
    EXPECT_EQ(player.take(), sums);
}

// A stream that someone else reads.
inline void expectPushedPictures(std::span<const std::uint8_t> stream, const GraphPlayer::Sums& sums,
                                 std::size_t piece = 5'000) {
    GraphPlayer player;
    ASSERT_EQ(player.stream.SetOpenMode(OpenMode::FileStream), 1);
    ASSERT_EQ(player.graph.OpenStream(1'000'000), 1);
    player.play();
    for (std::size_t at = 0; at < stream.size();) {
        const std::size_t length = std::min(piece, stream.size() - at);
        if (player.stream.InputData(&stream[at], static_cast<int>(length)) == 1)
            at += length;
        else
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the port is full
    }
    player.graph.Properties().SetInt32(PropertyId::Flush, 0);
    ASSERT_TRUE(player.waitForEnd());
    EXPECT_EQ(player.take(), sums);
}

}  // namespace qzplay
