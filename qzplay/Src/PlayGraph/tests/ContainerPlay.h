#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <initializer_list>

#include "qzplay/Src/PlayGraph/tests/GraphPlayer.h"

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

}  // namespace qzplay
