/*
 * Drives the controller with long random sequences of clicks, player events and answers, and
 * checks that it ends in a sound state. Chance picks each step from a seeded generator, so a
 * failing seed can be run again. Honest runs deliver answers in any order and compare the page
 * with the players along the way. The other runs also lose answers and let time jump, so they
 * check only that the controller comes to rest, plays again and closes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "desktop/playback/tests/PlaybackWorld.h"

// Whatever the answers do, the controller comes to rest and its windows can be used again.

namespace {

using Answers = ICommonPlayLogicRet;

// Somebody who clicks everywhere, players that tell what happens to them whenever they like, and answers that
// come when and as often as chance will have it.
class Chance {
public:
    Chance(unsigned seed, bool isHonest) : random_(seed), isHonest_(isHonest) {}

    void Step(PlaybackWorld& world) {
        // Half of the steps move tasks and answers along; clicks and events get a quarter each.
        switch (Below(4)) {
            case 0:
                return Click(world);
            case 1:
                return Happen(world);
            default:
                return Move(world);
        }
    }

private:
    // Gives 0 to count - 1, so count must be at least 1. All chance comes from this one generator:
    // an added or removed draw changes what every seed does from there on.
    int Below(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

    void Click(PlaybackWorld& world) {
        CPlayManagerUILogic& controller = *world.controller;
        // The list has 24 rows, so 24 to 29 ask for records that do not exist. All three are drawn
        // even where a case needs fewer.
        const int window = Below(kWindows), row = Below(30), on = Below(2);
        const auto time = static_cast<std::uint32_t>(100 + Below(100));
        switch (Below(17)) {
            case 0:
                world.Choose(0, {0, 1, 2, 3});
                break;
            case 1:
                world.Choose(window, {row}, on);
                break;
            case 2:
                world.Choose(0, {row, row + 1}, on);
                break;
            case 3:
                controller.PlayRecordFromTime(window, ChooseRecord(world.page->rows, row), time);
                break;
            case 4:
                controller.PlayAdjacentRecords(on, Below(2));
                break;
            case 5:
                controller.CloseChannel(window);
                break;
            case 6:
                // Damped to one in three, as closing everything too often would leave few players
                // to test.
                if (Below(3) == 0) controller.CloseAllChannel();
                break;
            case 7:
                controller.Pause(on);
                world.page->isPlayShown = !on;  // as the button shows by itself
                break;
            case 8:
                controller.OneStepPlay(on);
                break;
            case 9:
                controller.SetPlaySpeed(4);
                break;
            case 10:
                // With on at 1 the controller is not asked and the box is just cleared; otherwise
                // it is checked only if the controller returns 0.
                world.page->isReverse = !on && controller.SetPlayDirection(0) == 0;
                break;
            case 11:
                if (Below(3) == 0) controller.SetSynPlay(on);
                break;
            case 12:
                world.page->SetFocusWindow(window);
                break;
            case 13:
                controller.GetTakeAlong().SelectCutTimeRange();
                break;
            case 14:
                // A search is started only while the controller reports that it is not busy; the
                // replacing of rows in Happen keeps the same rule.
                if (controller.CheckBusy() == CPlayManagerUILogic::BUSY_NONE)
                    controller.GetDisks().SearchDiskRecord(0);
                break;
            // Takes both 15 and 16, so seeking is twice as likely as any other click.
            default:
                controller.Seek(window, time);
                break;
        }
    }

    void Happen(PlaybackWorld& world) {
        const int window = Below(kWindows);
        switch (Below(12)) {
            case 0:
                if (controller(world).CheckBusy() == CPlayManagerUILogic::BUSY_NONE)
                    world.ReplaceRows(Below(2) ? L"disk/" : L"other/");
                return;
            case 1:
                // Each time this comes up the filter is set anew, on in one of eight, so it seldom
                // stays on for long.
                world.page->isFiltering = Below(8) == 0;
                return;
            case 2:
                world.page->hasSlices = true;
                // Chooses files by the last character of their path: '3' fails disk/3, disk/13 and
                // disk/23. Values from 10 to 19 give characters that are no digits, so half of the
                // draws make nothing fail.
                world.logic->fails = [digit = static_cast<wchar_t>(L'0' + Below(20))](const auto& path) {
                    return path.back() == digit;
                };
                return;
            case 3:
                world.page->hasSlices = false;
                return controller(world).StartPendingPlay();
            default:
                break;
        }
        // Tell would throw for a window without a player.
        if (!world.logic->players.contains(window)) return;
        switch (Below(5)) {
            case 0:
                return world.End(window);
            case 1:
                return world.Tell(window, &Answers::OnFileRefFinished, Below(2));
            case 2:
                return world.Tell(window, &Answers::OnPlayPositionChanged, std::uint32_t{150});
            default:
                return world.Times(window, 100, 200 + static_cast<std::uint32_t>(window));
        }
    }

    void Move(PlaybackWorld& world) {
        auto& answers = world.logic->answers;
        if (!answers.empty() && Below(2)) {
            // Any answer may come next, not just the oldest, so answers overtake each other.
            const auto any = static_cast<std::size_t>(Below(static_cast<int>(answers.size())));
            if (isHonest_ || Below(4)) return world.logic->Deliver(any, !isHonest_ && Below(4) == 0);
            // Reached only in runs that are not honest, for one in four of the answers picked: it
            // is lost for good, and a task runs instead.
            answers.erase(answers.begin() + static_cast<std::ptrdiff_t>(any));
        }
        // Up to 19 seconds pass at once. Honest runs skip this, so that no wait is given up while
        // its answer is still on the way.
        if (!isHonest_ && Below(10) == 0) world.Seconds(Below(20));
        // A single task from one of the two loops, so that their work interleaves differently with
        // each seed.
        world.loops.RunOne(Below(2) ? LumaplayBase::ML_MAIN : LumaplayBase::ML_PLAY);
    }

    static CPlayManagerUILogic& controller(PlaybackWorld& world) { return *world.controller; }

    static constexpr int kWindows = 4;
    std::mt19937 random_;
    bool isHonest_;
};

// As the last request wanted it.
bool IsPaused(const CStandInPlayLogic& logic) {
    // Searched from the end, with the last character as the flag. Without such a request nothing
    // is paused. This needs the whole log, so Requests() must not be called in these tests.
    const auto last = std::find_if(logic.requests.rbegin(), logic.requests.rend(), [](const auto& each) {
        return each.starts_with("Task_Pause") || each.starts_with("Task_GroupPause");
    });
    return last != logic.requests.rend() && last->back() == '1';
}

// What the user sees is what plays.
void expectTruth(PlaybackWorld& world) {
    // A play may be held back while there are slice players; it is let go here, so that nothing is
    // pending when the comparison begins.
    world.page->hasSlices = false;
    world.controller->StartPendingPlay();
    world.Settle();
    // What had ended is gone a second later, and each window shows its player.
    for (int quarter = 0; quarter < 8; ++quarter) {
        world.controller->OnQuarterSecond();
        // Settled after each tick, so that what one tick asks for is done before the next.
        world.Settle();
    }
    // Players have always told their times by then.
    std::set<int> playing, rows;
    for (const auto& [window, player] : world.logic->players) {
        playing.insert(window);
        world.Times(window, 100, 200);
    }
    world.loops.RunAll();
    // Despite its name this set holds windows: those that have a record on the time line.
    for (const auto& [window, times] : world.page->times) rows.insert(window);
    EXPECT_EQ(world.page->videos, playing);
    EXPECT_EQ(rows, playing);
    // Compared by path, because the rows may have been replaced since a file was opened. A record
    // that plays in two windows counts once.
    std::set<std::wstring> paths, highlighted;
    for (const auto& [window, player] : world.logic->players) paths.insert(player.path);
    for (const int row : world.page->highlights) {
        const std::wstring path = world.page->rows.at(static_cast<std::size_t>(row)).GetPath();
        highlighted.insert(path);
    }
    // A playing file whose record has left the list cannot be highlighted, so it is not expected
    // to be.
    std::erase_if(paths, [&](const std::wstring& path) {
        return std::ranges::none_of(world.page->rows,
                                    [&](const RecordRow& row) { return row.GetPath() == path; });
    });
    EXPECT_EQ(highlighted, paths);
    // With no player there is nothing the button would have to agree with.
    if (!playing.empty()) {
        EXPECT_EQ(world.page->isPlayShown, !IsPaused(*world.logic));
    }
    EXPECT_FALSE(world.controller->IsClosingFiles());
    EXPECT_FALSE(world.controller->IsOpening());
    EXPECT_FALSE(world.controller->IsSpeedChanging());
}

TEST(PlaybackRandomAnswers, ShowsWhatPlaysWhenAllAreTold) {
    // Stops after the first seed that fails; the trace names it.
    for (unsigned seed = 0; seed < 1000 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        PlaybackWorld world;
        Chance chance(seed, true);
        for (int step = 0; step < 200; ++step) {
            chance.Step(world);
            // Checks after steps 40, 80, 120, 160 and 200. Each check also settles the world, so
            // the next stretch begins at rest but with its windows as they were.
            if (step % 40 == 39) expectTruth(world);
        }
    }
}

TEST(PlaybackRandomAnswers, ComesToRestWhateverTheyDo) {
    for (unsigned seed = 0; seed < 2000 && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        PlaybackWorld world;
        Chance chance(seed, false);
        for (int step = 0; step < 150; ++step) chance.Step(world);
        // Takes away what chance may have left set, so that the plays below are hindered by
        // neither the page nor failing files.
        world.page->isFiltering = world.page->isReverse = false;
        world.logic->fails = [](const auto&) { return false; };

        // A close may have to be given up, then the play behind it, then its group, then the next one.
        world.loops.RunAll();
        // Seconds delivers no answers and runs no tasks, so the controller has to stop being busy
        // by its ticks alone.
        world.Seconds(150);
        EXPECT_EQ(world.controller->CheckBusy(), CPlayManagerUILogic::BUSY_NONE);
        EXPECT_FALSE(world.controller->IsSpeedChanging());

        // Some answers still come, others never.
        if (seed % 2) world.logic->answers.clear();
        world.controller->SetSynPlay(0);
        world.controller->CloseAllChannel();
        world.Settle();
        EXPECT_EQ(world.Playing(), "");
        EXPECT_TRUE(world.controller->IsAtRest());

        world.page->hasSlices = false;
        world.ReplaceRows(L"disk/");
        // Rows 8 to 11 are group 2, one camera for each window, and their paths end in the numbers
        // expected below.
        for (int window = 0; window < 4; ++window) world.Play(window, {window + 8});
        EXPECT_EQ(world.Playing(), "0:8 1:9 2:10 3:11");
        world.Seconds(1);
        EXPECT_EQ(world.page->videos, (std::set{0, 1, 2, 3}));

        // Earlier steps may have counted already. The closing flag is set before the channels are
        // closed, and more than one call to go on is accepted.
        world.page->rests = 0;
        world.controller->SetAppClosing();
        world.controller->CloseAllChannel();
        world.Settle();
        EXPECT_GT(world.page->rests, 0);
    }
}

}  // namespace
