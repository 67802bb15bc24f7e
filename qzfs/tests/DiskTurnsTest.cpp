/*
 * Checks how waiting readers are given their turns at a disk. The first test puts waiting lists
 * straight to the function that chooses; the second lets eight threads compete for real turns,
 * after one long turn has made the disk count as slow.
 */
#include "qzfs/DiskTurns.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace Quzon::QZFS;

TEST(DiskTurns, FollowTheHeadOverTheDisk) {
    using enum CDiskTurns::Reader;
    struct Case {
        const char* name;
        std::vector<CDiskTurns::Waiting> waiting;
        CDiskTurns::Reader kind;
        std::optional<std::size_t> next;
    };
    for (const Case& c : {
             Case{"the next one ahead", {{900, Plays}, {300, Plays}, {200, Plays}}, Plays, 1},
             Case{"where the last one ended", {{900, Plays}, {250, Plays}}, Plays, 1},
             Case{"from the beginning again", {{200, Plays}, {100, Plays}}, Plays, 1},
             Case{"of its kind", {{300, ReadsAll}, {400, Plays}}, Plays, 1},
             Case{"none of its kind", {{300, ReadsAll}}, Plays, std::nullopt},
             Case{"passed by for too long", {{300, ReadsAll}, {100, ReadsAll, 64}}, ReadsAll, 1},
         }) {
        SCOPED_TRACE(c.name);
        // The last reading ended at 250. Of 900, 300 and 200 the next is 300; with just 200 and
        // 100 left, it starts over at 100. In the last case 100 wins over 300 although it lies
        // behind, because of its third value.
        EXPECT_EQ(CDiskTurns::ChooseNext(c.waiting, c.kind, 250), c.next);
    }
}

// All come to their turn, and once the disk has shown that it takes time, one by one.
TEST(DiskTurns, AreTakenOneByOne) {
    CDiskTurns turns;
    EXPECT_FALSE(turns.IsSlow());
    {
        const CDiskTurns::Turn first(turns, 0, CDiskTurns::Reader::Plays);
        std::this_thread::sleep_for(std::chrono::milliseconds(6));
    }
    // Without this the count of simultaneous readers below would say nothing, so the test stops
    // here.
    ASSERT_TRUE(turns.IsSlow());
    std::atomic<int> reading = 0, most = 0, done = 0;
    {
        std::vector<std::jthread> readers;
        for (int reader = 0; reader < 8; ++reader)
            readers.emplace_back([&, reader] {
                for (std::uint64_t i = 0; i < 50; ++i) {
                    CDiskTurns::Turn turn(turns, i * 100, static_cast<CDiskTurns::Reader>(reader % 3));
                    // Counted up and down again while the turn is held, so a value above 1 means
                    // that two turns overlapped.
                    most = std::max<int>(most, ++reading);
                    turn.SetEnd(i * 100 + 50);
                    ++done;
                    --reading;
                }
            });
    }
    // Eight readers with 50 turns each; the threads were joined at the end of the block above.
    EXPECT_EQ(done, 400);
    EXPECT_EQ(most, 1);
}
