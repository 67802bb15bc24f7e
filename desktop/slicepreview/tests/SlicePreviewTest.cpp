// The slice preview over players that play nothing and tell what the test says.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <random>
#include <set>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/slicepreview/SlicePreviewSurroundings.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"
#include "testkit/Testkit.h"

namespace {

using LumaplayBase::ML_MAIN;
using LumaplayBase::ML_PLAY;
using VEXO_MODULE::CStandInPlayer;

// Keeps what the preview shows and says, so that a test can look at it afterwards. Its windows are
// numbered from 0 to windowCount - 1, and a test may change the count between two calls.
struct Page : ISlicePreviewSurroundings {
    int windowCount = 4;
    // These hold what is switched on at the moment, not a history. Switching on twice leaves one
    // entry, and expectIdle relies on both being empty once all is switched off.
    std::set<int> videos, highlights;
    std::vector<std::uint32_t> range;
    bool plays = false;
    // A count and not a flag: a second closing would show as 2.
    int closed = 0;
    std::wstring notice;
    std::string pictures;

    std::vector<int> GetWindows() const override {
        std::vector<int> windows(static_cast<std::size_t>(windowCount));
        std::iota(windows.begin(), windows.end(), 0);
        return windows;
    }
    void SetWindowVideo(int window, bool on) override { set(videos, window, on); }
    void ShowSliceRange(std::uint32_t start, std::uint32_t end) override { range = {start, end}; }
    void HideSliceRange() override { range.clear(); }
    void SetRecordHighlight(const ChosenRecord& record, bool on) override { set(highlights, record.row, on); }
    void SetPlayPauseState(bool playing) override { plays = playing; }
    // Answers are strung together in the order in which they come, so a lost, doubled or swapped
    // one changes the string.
    void OnPictureSaved(int result) override { pictures += result ? "saved " : "none "; }
    void OnSlicePreviewClosed() override { ++closed; }
    void ShowNotificationModal(const wchar_t* text, int) override { notice = text; }

private:
    static void set(std::set<int>& in, int value, bool on) {
        if (on)
            in.insert(value);
        else
            in.erase(value);
    }
};

// Members are built from top to bottom and destroyed the other way round: preview is made from
// page and module and must stand below them, and loops goes last. The preview gets the page as a
// weak pointer, so page is what keeps it alive here.
struct World {
    static constexpr std::uint32_t kStart = 1000, kEnd = 1999;

    CStandInLoops loops;
    std::shared_ptr<Page> page = std::make_shared<Page>();
    std::shared_ptr<VEXO_MODULE::CStandInPlayModule> module =
        std::make_shared<VEXO_MODULE::CStandInPlayModule>();
    std::shared_ptr<CSlicePreviewUILogic> preview = CSlicePreviewUILogic::CreateInstance(page, module);

    void choose(int row = 0) {
        preview->SelectSliceRecord({row, {}, L"record " + std::to_wstring(row)});
        loops.RunAll();
    }
    // The module's first player is the one for the chosen record; those of the slices follow from
    // place 1 on. It may be called only after choose has made that player, as front() of an empty
    // list is undefined.
    CStandInPlayer& record() { return *module->players.front(); }
    static void tellTimes(CStandInPlayer& player, std::uint32_t start = kStart, std::uint32_t end = kEnd) {
        player.start = start;
        player.end = end;
        player.listener.OnFileTimeDone(start, end);
    }
    static void tellIndex(CStandInPlayer& player, int created = 1) {
        // The three numbers are put there even when created is 0, so a failure is told by the
        // argument alone.
        player.index = {1, 2, 3};
        player.listener.OnFileRefFinished(created);
    }
    static void showPicture(CStandInPlayer& player) {
        // One buffer serves all three planes. A YV12 picture of 2 x 2 has two rows of luma at a
        // pitch of 2, which is 4 bytes, and a single row in each chroma plane. Being static, the
        // buffer is still there if a plane is read after the call.
        static std::array<std::uint8_t, 4> bytes{};
        platform::Pixels picture{.format = platform::PixelFormat::YV12, .width = 2, .height = 2};
        for (int i = 0; i < 3; ++i) {
            picture.planes[i] = bytes.data();
            picture.pitches[i] = 2;
        }
        player.isSeeking = false;
        player.listener.DDrawRenderFE(picture);
    }
    void load() {
        tellTimes(record());
        tellIndex(record());
        loops.RunAll();
    }
    // From the choice to the last picture.
    void prepare() {
        // The tasks have to run before the loop below, as they make the players of the slices. The
        // size is read anew on each pass: where a test lets the slices fail, fewer players may be
        // left to tell.
        choose();
        load();
        preview->DoPreview();
        loops.RunAll();
        for (std::size_t i = 1; i < module->players.size(); ++i) {
            tellTimes(*module->players[i]);
            showPicture(*module->players[i]);
        }
        loops.RunAll();
    }
    std::vector<std::uint32_t> starts() const {
        std::vector<std::uint32_t> times;
        // Place 0 is left out, as it is the record's own player. Without slices the result is
        // empty.
        for (std::size_t i = 1; i < module->players.size(); ++i) times.push_back(module->players[i]->time);
        return times;
    }
    // Closing is finished by tasks, so the loops must have run before. How often the end was told
    // is not looked at here; that is for the test to compare.
    void expectIdle() {
        EXPECT_FALSE(preview->HasPlayers() || preview->HasSliceRecord() || preview->IsPreviewing());
        EXPECT_TRUE(module->players.empty());
        EXPECT_TRUE(page->videos.empty() && page->highlights.empty() && page->range.empty());
        EXPECT_FALSE(page->plays);
    }
};

TEST(SlicePreview, IsSlicedAnewForOtherWindows) {
    World world;
    world.page->windowCount = 1;
    world.prepare();
    EXPECT_EQ(world.starts(), std::vector{World::kStart});
    world.page->windowCount = 3;
    world.preview->DoPreview();
    world.loops.RunAll();
    // The record lasts 1999 - 1000 = 999 seconds, so three windows are 999 / 3 = 333 seconds
    // apart.
    EXPECT_EQ(world.starts(), (std::vector{1000u, 1333u, 1666u}));
    // None of the new slices has had a picture yet, so no window counts as showing video, not even
    // the one that showed the old slice. The stop below thus meets a preview that is half
    // prepared.
    EXPECT_TRUE(world.page->videos.empty());
    world.preview->StopPreview();
    world.loops.RunAll();
    world.expectIdle();
}

TEST(SlicePreview, EachWindowBeginsAtItsSlice) {
    // The step is the range divided by the windows in whole seconds: (1200 - 1100) / 3 = 33,
    // whichever mark comes first. Marks outside are drawn in to the record, so 500 to 5000 becomes
    // 1000 to 1999 with a step of 333. One second for two windows gives a step of 0, and both
    // begin at 1100.
    static constexpr struct {
        const char* name;
        std::uint32_t left, right;
        int windows;
        std::array<std::uint32_t, 3> starts;
    } cases[] = {{"whole seconds", 1100, 1200, 3, {1100, 1133, 1166}},
                 {"marks passed each other", 1200, 1100, 3, {1100, 1133, 1166}},
                 {"marks outside the record", 500, 5000, 3, {1000, 1333, 1666}},
                 {"one window", 1100, 1200, 1, {1100}},
                 {"less than a second for each", 1100, 1101, 2, {1100, 1100}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        World world;
        world.choose();
        world.load();
        EXPECT_EQ(world.page->range, (std::vector{World::kStart, World::kEnd}));
        world.preview->SetSliceBound(each.left, 0);
        world.preview->SetSliceBound(each.right, 1);
        // Changed only after loading: slices laid out for the four windows of that time would give
        // other starts.
        world.page->windowCount = each.windows;
        world.preview->DoPreview();
        world.preview->DoPreview();  // once more changes nothing
        world.loops.RunAll();
        // Rows with fewer windows leave zeros at the end of their array, so only the first entries
        // are compared.
        EXPECT_EQ(world.starts(), std::vector(each.starts.begin(), each.starts.begin() + each.windows));
        // Only the record's player was told an index, so the slices must have got theirs from it.
        for (const CStandInPlayer* const player : world.module->players) EXPECT_EQ(player->index.size(), 3U);
    }
}

TEST(SlicePreview, SavesWhatAWindowShows) {
    World world;
    world.prepare();
    const testkit::TempFolder folder;
    const int window = world.page->GetWindows().back();
    // Nothing has played yet, so the position is still the start of the slice.
    EXPECT_EQ(world.preview->GetPosition(window), world.preview->GetSliceStart(window)->time);
    world.preview->SnapPicture(window, testkit::wide(folder / "1.jpg"), VEXO_MODULE::PM_IMAGE_JPEG);
    world.loops.RunAll();
    EXPECT_TRUE(std::filesystem::exists(folder / "1.jpg"));
    // No loop runs between this call and the check: for a window without a slice the answer has to
    // come before SnapPicture returns.
    world.preview->SnapPicture(99, L"/2.jpg", VEXO_MODULE::PM_IMAGE_JPEG);  // shows nothing
    EXPECT_EQ(world.page->pictures, "saved none ");
}

TEST(SlicePreview, ButtonWaitsForTheRecord) {
    World world;
    world.choose();
    // Pressed before the record has told its times. The press is remembered: the slices open once
    // both times and index are there, without a second one.
    world.preview->DoPreview();
    world.loops.RunAll();
    EXPECT_EQ(world.module->players.size(), 1U);
    World::tellTimes(world.record());
    world.loops.RunAll();
    EXPECT_EQ(world.module->players.size(), 1U);
    World::tellIndex(world.record());
    world.loops.RunAll();
    EXPECT_EQ(world.starts(), (std::vector<std::uint32_t>{1000, 1249, 1498, 1747}));
}

TEST(SlicePreview, PlaysAndGoesOnBehindTheEnd) {
    World world;
    world.prepare();
    EXPECT_EQ(world.page->videos.size(), 4U);
    EXPECT_FALSE(world.preview->HasSliceRecord());
    // Goes over all five players, the record's own included, so 4 means that one of them stays
    // still.
    const auto arePlaying = [&] {
        return std::count_if(world.module->players.begin(), world.module->players.end(),
                             [](const auto* player) { return player->state == CStandInPlayer::playing; });
    };
    EXPECT_EQ(arePlaying(), 0);
    world.preview->Pause(1);
    world.loops.RunAll();
    EXPECT_EQ(arePlaying(), 4);
    EXPECT_TRUE(world.page->plays);

    for (std::size_t i = 1; i < 5; ++i) world.module->players[i]->listener.OnFileEnd();
    world.loops.RunAll();
    // Here each share is multiplied before it is divided: 999 * 2 / 4 = 499 and 999 * 3 / 4 = 749.
    // The slices were first laid out with a step already rounded to 249, which gave 1498 and 1747.
    EXPECT_EQ(world.starts(), (std::vector<std::uint32_t>{1000, 1249, 1499, 1749}));
    world.preview->Pause(0);
    world.loops.RunAll();
    EXPECT_EQ(arePlaying(), 0);

    // Still the start that was first laid out, not the 1499 from which the slice went on.
    EXPECT_EQ(world.preview->GetSliceStart(2)->time, 1498U);
    EXPECT_FALSE(world.preview->GetSliceStart(4));
    world.preview->StopPreview();
    world.preview->StopPreview();
    world.loops.RunAll();
    EXPECT_EQ(world.page->closed, 1);
    world.expectIdle();
}

TEST(SlicePreview, SaysOnceWhyItEnds) {
    RecordRow big;
    // Counted in kibibytes, 4 << 20 is exactly 4 GiB, so a record that just reaches the limit is
    // refused already.
    big.kibibytes = std::uint64_t{4} << 20;
    // Refuses one kind of call as soon as the module has that many players, the asking one
    // included. The record's player comes first, so 1 hits the record itself, while 2 spares it
    // and hits the slices.
    const auto refuse = [](World& world, const char* call, std::size_t players) {
        world.module->permits = [&world, call, players](const std::string& asked, const std::string&) {
            return asked != call || world.module->players.size() < players;
        };
    };
    const struct {
        const wchar_t* notice;
        std::function<void(World&)> happen;
    } cases[] = {
        {L"Select one record in list to slice by right click please...",
         [](World& world) { world.preview->DoPreview(); }},
        {L"The file is bigger than 4G.It can not be previewed!",
         [&](World& world) {
             world.preview->SelectSliceRecord({0, big, L"big.zav"});
         }},
        {L"Open the video file unsuccessfully!",
         [&](World& world) {
             refuse(world, "Open", 1);
             world.choose();
         }},
        {L"The file index was created failed!",
         [](World& world) {
             world.choose();
             // The times were never told: a failed index ends the preview even while the record is
             // loading.
             World::tellIndex(world.record(), 0);
         }},
        {L"Select wrong time,SlicePreview is Closing!",
         [](World& world) {
             world.choose();
             world.load();
             // Both marks, 2009 and 2019, lie behind the end at 1999, so drawing them in leaves
             // nothing of the range.
             world.preview->SetSliceBound(World::kEnd + 10, 0);
             world.preview->SetSliceBound(World::kEnd + 20, 1);
             world.preview->DoPreview();
         }},
        {L"Can not enable frame by frame preview.",
         [&](World& world) {
             refuse(world, "Open", 2);
             world.prepare();
         }},
        {L"Can not enable frame by frame preview.",
         [&](World& world) {
             refuse(world, "Seek", 2);
             world.prepare();
         }},
        {L"Can not enable frame by frame preview.",
         [](World& world) {
             world.prepare();
             world.module->players.back()->record = VEXO_MODULE::RECORD_GONE;
             world.module->players.back()->listener.OnFileEnd();
         }},
        {L"Can not enable frame by frame preview.",
         [](World& world) {
             world.prepare();
             // A record that is gone ends the preview at once; an incomplete one gets another go.
             // This player shows no picture between its two ends, so the second is final.
             world.module->players.back()->record = VEXO_MODULE::RECORD_INCOMPLETE;
             world.module->players.back()->listener.OnFileEnd();
             world.loops.RunAll();
             EXPECT_TRUE(world.preview->IsPreviewing());          // what there is begins again
             world.module->players.back()->listener.OnFileEnd();  // and now there is nothing
         }},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.notice));
        World world;
        each.happen(world);
        world.loops.RunAll();
        EXPECT_EQ(world.page->notice, each.notice);
        world.expectIdle();
    }
}

// Whatever was asked and told, and in whichever order: it can be stopped, and the next record is previewed.
TEST(SlicePreview, ComesToRestWhateverHappens) {
    for (unsigned seed = 0; seed < 1000; ++seed) {
        SCOPED_TRACE(seed);
        // The steps and the refusals draw from this one generator, so the seed in a failure's
        // trace is enough to draw the same numbers again. It stands above world, whose module
        // calls it through permits.
        std::mt19937 random(seed);
        const auto below = [&random](std::size_t limit) { return random() % limit; };
        World world;
        CSlicePreviewUILogic& preview = *world.preview;
        world.module->permits = [&](const auto&, const auto&) { return below(60) != 0; };
        for (int step = 0; step < 200; ++step) {
            auto& players = world.module->players;
            // Picked anew in each step, as the step before may have closed players.
            CStandInPlayer* const player = players.empty() ? nullptr : players[below(players.size())];
            switch (below(24)) {
                case 0:
                    preview.SelectSliceRecord({static_cast<int>(below(3)), {}, L"record"});
                    break;
                case 1:
                    // From 900 to 2099, so marks also fall on either side of the record and pass
                    // each other.
                    preview.SetSliceBound(static_cast<std::uint32_t>(900 + below(1200)),
                                          static_cast<int>(below(2)));
                    break;
                case 2:
                    world.page->windowCount = static_cast<int>(1 + below(9));
                    break;
                case 3:
                case 4:
                    preview.DoPreview();
                    break;
                case 5:
                    preview.Pause(static_cast<int>(below(2)));
                    break;
                case 6:
                    if (below(4) == 0) preview.StopPreview();
                    break;
                case 7:
                    if (player && below(10) == 0) player->listener.OnFileEnd();
                    break;
                case 8:
                    if (player && below(20) == 0) player->record = VEXO_MODULE::RECORD_INCOMPLETE;
                    break;
                case 9:
                case 10:
                    if (player) World::tellTimes(*player);
                    break;
                case 11:
                case 12:
                    if (player) World::tellIndex(*player, below(20) != 0);
                    break;
                case 13:
                case 14:
                case 15:
                    if (player) World::showPicture(*player);
                    break;
                // A third of the steps, 16 to 23, run a single task of one loop. Requests and
                // events therefore often meet a preview that still has work waiting.
                default:
                    world.loops.RunOne(below(2) ? ML_MAIN : ML_PLAY);
                    break;
            }
        }
        preview.StopPreview();
        world.loops.RunAll();
        world.expectIdle();

        // Refusals end here, because prepare needs its calls to succeed. The closings of the
        // random steps are forgotten, so that exactly one can be expected below.
        world.module->permits = nullptr;
        world.page->closed = 0;
        // Relies on expectIdle having found no players: only then is the first one that of the new
        // record. The number of windows is whatever the steps left.
        world.prepare();
        EXPECT_EQ(static_cast<int>(world.page->videos.size()), world.page->windowCount);
        preview.StopPreview();
        world.loops.RunAll();
        EXPECT_EQ(world.page->closed, 1);
        // The first bad seed is enough; those after it would only bury its messages.
        if (testing::Test::HasFailure()) return;
    }
}

}  // namespace
