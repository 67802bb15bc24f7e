#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "desktop/base/KWDateTime.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "desktop/records/ClockChanges.h"

// What users see of the playback controller, case by case. What whatever order of answers does to it stands
// in RandomAnswersTest.cpp.

namespace {

using World = PlaybackWorld;
using Answers = ICommonPlayLogicRet;

// The cases share the list that a world starts with. Rows four apart have the same camera, so 0, 4
// and 8 follow each other, and 0:5 means that row 5 plays in window 0.
TEST(PlaybackController, PlaysAndCloses) {
    RunCases({
        {"nothing chosen",
         [](World& w) {
             // An empty choice is told to the user and goes no further: nothing follows the
             // semicolon, so the logic was asked for nothing.
             w.Play(0, {});
             return w.page->notices + "; " + w.Requests();
         },
         "No record found!; "},
        {"a row that is gone",
         [](World& w) {
             // One bad row spoils the whole choice. Row 0 exists, yet it isn't asked for either.
             w.Play(0, {0, 99});
             return w.page->notices + "; " + w.Requests();
         },
         "Records mismatch...; "},
        {"over another record",
         [](World& w) {
             w.Play(0, {0});
             w.Requests();
             w.Choose(0, {5});
             // Read before Settle, so this holds what goes out while no answer has come: a single
             // request for window 0. Row 5 is seen there only after Settle.
             const std::string before = w.Requests();
             w.Settle();
             return before + "; " + w.Playing();
         },
         "Task_Play 0 2; 0:5"},
        {"leaves other windows, but not the chosen record in another one",
         [](World& w) {
             w.Play(0, {0, 1, 2, 3});
             // Row 1 already plays in window 1. Chosen for window 0, it moves there and leaves
             // window 1 empty, so that no record plays twice; windows 2 and 3 go on.
             w.Play(0, {1});
             return w.Playing();
         },
         "0:1 2:2 3:3"},
        {"plays the same record anew",
         [](World& w) {
             w.Play(0, {0});
             // Emptied here, so that the text comes from the second choice alone. Choosing the row
             // that already plays must still lead to a request. The first 13 characters are just
             // that request, and what follows it doesn't matter here.
             w.Requests();
             w.Play(0, {0});
             return w.Requests().substr(0, 13);
         },
         "Task_Play 0 2"},
        {"closes a window that still opens",
         [](World& w) {
             w.Choose(0, {0});
             // Choose doesn't wait, so this close meets an open that is still unanswered. The late
             // answer mustn't bring the window back or keep the controller from coming to rest.
             w.controller->CloseChannel(0);
             w.Settle();
             return w.Playing() + YesOrNo(w.controller->IsAtRest());
         },
         "yes"},
        {"closes all others while one is closing",
         [](World& w) {
             w.Play(0, {0, 1, 2});
             w.controller->CloseChannel(1);
             // This call finds only window 1 closing and is accepted without a word, so first is
             // empty. The second call finds the close of all under way and gets the notice
             // instead.
             w.controller->CloseAllChannel();
             const std::string first = w.page->notices;
             w.controller->CloseAllChannel();
             w.Settle();
             return first + ";" + w.Playing() + ";" + w.page->notices;
         },
         ";;Closing file now..."},
        {"says what it is busy with",
         [](World& w) {
             w.Choose(0, {0});
             w.controller->CheckBusy();
             w.Settle();
             // Filtering stays on to the end of the case, so the notices also show what comes
             // first: a cut is named although filtering goes on, and a close although both were
             // set.
             w.page->isFiltering = true;
             w.controller->CheckBusy();
             w.controller->GetTakeAlong().SetCutState(CTakeAlong::CUT_RUNNING);
             w.controller->CheckBusy();
             w.controller->CloseChannel(0);
             w.controller->CheckBusy();
             return w.page->notices;
         },
         "Opening file now...|Filtering record now, wait please...|Cutting record now, wait please...|"
         "Closing file now..."},
        {"a record that can't be opened",
         [](World& w) {
             // Failures go by path, so only row 1 can't be opened. Alone it leaves isPlayShown
             // false; beside row 0, which does play, the flag is true. Each of the two attempts
             // gives its own notice.
             w.logic->fails = [](const std::wstring& path) { return path == L"disk/1"; };
             w.Play(0, {1});
             const bool alone = w.page->isPlayShown;
             w.Play(0, {0, 1});
             return w.page->notices + ";" + YesOrNo(alone) + YesOrNo(w.page->isPlayShown) + w.Playing();
         },
         "Failed to open the record!Please check the disk...|"
         "Failed to open the record!Please check the disk...;noyes0:0"},
        {"a record whose disk is gone",
         [](World& w) {
             w.logic->fails = [](const std::wstring& path) { return path == L"disk/1"; };
             // The same failure now counts as the loss of the device. The notice is another one
             // and the whole list is emptied, although row 0 could have been opened.
             w.logic->isDiskGone = true;
             w.Play(0, {0, 1});
             return w.page->notices + ";" + std::to_string(w.page->rows.size());
         },
         "Failed to connect to the device...;0"},
        {"empty records are told and passed, in the direction that was chosen",
         [](World& w) {
             w.logic->fails = [](const std::wstring& path) {
                 return path == L"disk/8" || path == L"disk/12";
             };
             // A size of 0 makes the difference to the failing record above: such a row is named
             // as incomplete and passed, and the search goes on in the same direction, from 4 over
             // 8 and 12 to 16 and back.
             for (const std::size_t row : {8, 12}) w.page->rows[row].kibibytes = 0;
             w.Play(0, {4});
             std::string playing;
             for (const int next : {1, 0}) {
                 w.controller->PlayAdjacentRecords(0, next);
                 w.Settle();
                 playing += w.Playing() + " ";
             }
             w.Tell(0, &Answers::OnPlayPositionChanged, 2100u);
             // The newest name stands first. A step by the user begins the list of names anew, but
             // the end of a record keeps it: from 8, 12 the failure of 8 leaves the order as it
             // is, and that of 12 then gives 12, 8.
             w.End(0);
             w.Settle();
             return playing + w.Playing() + w.page->notices;
         },
         "0:16 0:4 0:16Incomplete records:\n8|Incomplete records:\n12\n8|Incomplete records:\n12|"
         "Incomplete records:\n8\n12|Incomplete records:\n8\n12|Incomplete records:\n12\n8"},
        {"next and previous, without those that play",
         [](World& w) {
             w.page->focus = 1;
             // Nothing plays in the focused window yet, so there is no row to step from, and the
             // user is told so.
             w.controller->PlayAdjacentRecords(0, 1);
             w.Play(0, {0, 1, 2});
             w.page->focus = 1;
             w.controller->PlayAdjacentRecords(0, 1);
             w.Settle();
             w.controller->PlayAdjacentRecords(0, 0);
             w.Settle();
             w.page->focus = 0;
             // Window 1 has gone one step forward and back, so it shows row 1 again. Row 0 has
             // nothing before it: window 0 keeps playing it and only the notice comes.
             w.controller->PlayAdjacentRecords(0, 0);
             w.Settle();
             return w.Playing() + ";" + w.page->notices;
         },
         "0:0 1:1 2:2;No record is playing in this subWindow...|Already the first one..."},
        {"what is no longer listed plays to its end, and the user can still go about in it",
         [](World& w) {
             std::string playing;
             for (const bool isInStep : {false, true}) {
                 w.page->rows = World::MakeRows(6, L"disk/");
                 // In step, the choice of row 0 alone brings the other three cameras of that time,
                 // 0:0 to 3:3, and a seek goes out as one Task_GroupSeek instead of a Task_Seek
                 // for the window.
                 w.controller->SetSynPlay(isInStep);
                 w.Play(0, {0});
                 const auto players = w.logic->players;
                 for (const auto& [window, player] : players) w.Times(window, 1000, 2000);
                 w.Settle();
                 // The list goes while the players run. A step to a neighbour needs the list and
                 // is refused with a notice; the seek below doesn't need it and still reaches the
                 // players.
                 w.page->rows.clear();
                 w.controller->PlayAdjacentRecords(isInStep, 1);
                 w.Requests();
                 w.controller->Seek(0, 1500);
                 playing += w.Requests() + " ";
                 w.Settle();
                 playing += w.Playing() + ";";
                 for (const auto& [window, player] : players) w.End(window);
                 w.Settle();
                 w.Seconds(2);
                 w.Settle();
                 playing += w.Playing() + ";";
             }
             return playing + w.page->notices;
         },
         "Task_Seek 0 1500 0:0;;Task_GroupSeek 1500 0:0 1:1 2:2 3:3;;Records mismatch...|Records "
         "mismatch..."},
        {"from a time, and only in its window",
         [](World& w) {
             w.Play(1, {1});
             w.Requests();
             w.controller->PlayRecordFromTime(0, ChooseRecord(w.page->rows, 0), 500);
             const std::string asked = w.Requests();
             w.Settle();
             // Row 0 is chosen again, this time without a time. The 500 belonged to the play
             // before, so startAt has to be back at 0. Window 1 doesn't appear among the requests
             // at all.
             w.Play(0, {0});
             return asked + "; " + std::to_string(w.logic->players.at(0).startAt);
         },
         "Task_PlayFrom 0 500|Task_Play 0 2; 0"},
        {"waits for the slice preview, too",
         [](World& w) {
             // As long as the page has slices, the play is held back: even after Settle no window
             // plays, and IsOpening stays true. StartPendingPlay lets it go on once they are gone.
             w.page->hasSlices = true;
             w.Choose(0, {0});
             w.Settle();
             const bool busy = w.controller->IsOpening();
             const std::string before = w.Playing();
             w.page->hasSlices = false;
             w.controller->StartPendingPlay();
             w.Settle();
             return YesOrNo(busy) + before + ";" + w.Playing();
         },
         "yes;0:0"},
        {"which a close calls off",
         [](World& w) {
             w.page->hasSlices = true;
             w.Choose(0, {0});
             // The close comes while the play is still held back and drops it. StartPendingPlay
             // then finds nothing to begin, and the controller is at rest.
             w.controller->CloseAllChannel();
             w.page->hasSlices = false;
             w.controller->StartPendingPlay();
             w.Settle();
             return w.Playing() + YesOrNo(w.controller->IsAtRest());
         },
         "yes"},
    });
}

TEST(PlaybackController, GoesOnWithTheNextRecord) {
    RunCases({
        {"in each window whose record ended, not in a closed one",
         [](World& w) {
             w.Play(0, {0, 1, 2, 3});
             w.End(0);
             w.End(2);
             w.loops.RunAll();
             // Windows 0 and 2 are still changing their records here, as RunAll has delivered no
             // answers. The close of window 3 must neither stop them nor be undone by them.
             w.controller->CloseChannel(3);
             w.Settle();
             return w.Playing();
         },
         "0:4 1:1 2:6"},
        {"alone with its camera, and behind the last of that through the list",
         [](World& w) {
             // Row 20 is the last one of its camera. A record that was started alone then goes on
             // with the next row of the list, 21, although that is another camera.
             w.Play(0, {16});
             std::string playing;
             for (int i = 0; i < 2; ++i) {
                 w.End(0);
                 w.Settle();
                 playing += w.Playing() + " ";
             }
             return playing;
         },
         "0:20 0:21 "},
        {"with the camera of the same recorder",
         [](World& w) {
             // Row 4 keeps its channel number but comes from another recorder, so it is another
             // camera. The next row that agrees in both is 8.
             w.page->rows[4].recorder = L"B";
             w.Play(0, {0});
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         "0:8"},
        {"on a disk whose clock was set back with all of the first hour before the second",
         [](World& w) {
             // The first four files last 900 seconds each and reach 7200. Then the clock goes back
             // to 3600, and four files of 1200 seconds cover the same time once more.
             constexpr unsigned kStarts[] = {3600, 4500, 5400, 6300, 3600, 4800, 6000, 7200};  // as they lie
             const auto disk = std::make_shared<std::wstring>(L"disk");
             w.page->rows.clear();
             for (std::uint32_t i = 0; i < 8; ++i) {
                 RecordRow& row = w.page->rows.emplace_back();
                 row.channel = 1;
                 row.kibibytes = 1000;
                 row.start = KW_SOFT_BASE::CKWDateTime::FromTime(kStarts[i]);
                 row.end = KW_SOFT_BASE::CKWDateTime::FromTime(kStarts[i] + (i < 4 ? 900 : 1200));
                 row.location = disk;
                 row.diskType = 0;
                 // Keeps the order in which the files lie, which the sort below takes from the
                 // list.
                 row.firstCluster = i;
             }
             // Sorted by start, the two hours are mixed: files 0 and 4 both start at 3600, 1 at
             // 4500, 5 at 4800. Going by the list alone would give 0415 at the start instead of
             // 0123.
             std::ranges::stable_sort(w.page->rows, {}, &RecordRow::start);
             FindClockChanges(w.page->rows);
             w.Play(0, {0});
             std::string playing;
             for (int i = 0; i < 8; ++i) {
                 // The digit behind the last slash names the file. After the eighth end nothing
                 // follows, so Playing() adds nothing to the digits.
                 const std::wstring& path = w.logic->players.at(0).path;
                 playing += Utf8(path.substr(path.rfind(L'/') + 1, 1));
                 w.End(0);
                 w.Settle();
             }
             return playing + w.Playing();
         },
         "01234567"},
        {"not with an event that was over by then, which the user can go to",
         [](World& w) {
             w.page->rows[1].channel = 1;
             // Row 1 is now an event of the same camera that ends at 1500, while row 0 still runs.
             // The user's step reaches it, but the end of row 0 passes it and leads to 4.
             w.page->rows[1].end = KW_SOFT_BASE::CKWDateTime::FromTime(1500);
             w.Play(0, {0});
             w.controller->PlayAdjacentRecords(0, 1);
             w.Settle();
             const std::string event = w.Playing();
             w.controller->PlayAdjacentRecords(0, 0);
             w.Settle();
             w.End(0);
             w.Settle();
             return event + "; " + w.Playing();
         },
         "0:1; 0:4"},
        {"not with another file of the same record",
         [](World& w) {
             // Rows 0 to 3 now agree in camera and size and count as files of one record. After
             // row 2 the next record is wanted, which begins with row 4, and not row 3.
             for (std::size_t i = 0; i < 8; ++i) {
                 w.page->rows[i].channel = 1;
                 w.page->rows[i].bytes = 1000;
             }
             w.Play(0, {2});
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         "0:4"},
        {"while others are saved",
         [](World& w) {
             w.Play(0, {0});
             w.controller->GetTakeAlong().DownloadRecord(L"/tmp/", {w.page->rows[20]});
             w.End(0);
             // RunAll instead of Settle, so that the export is still under way when IsExporting is
             // asked. Unlike filtering or a cut, it doesn't keep the next record from starting.
             w.loops.RunAll();
             return w.Playing() + YesOrNo(w.controller->GetTakeAlong().IsExporting());
         },
         "0:4yes"},
        {"side by side not with other cameras",
         [](World& w) {
             // Every row gets a camera of its own, so none of the three records has a successor.
             // Beside others a window doesn't take the next row of the list, as a record started
             // alone would.
             for (std::size_t i = 0; i < w.page->rows.size(); ++i)
                 w.page->rows[i].channel = static_cast<int>(i) + 1;
             w.Play(0, {0, 1, 2});
             for (const int window : {2, 0, 1}) w.End(window);
             w.Settle();
             return w.Playing();
         },
         ""},
        {"not behind the last one of a camera",
         [](World& w) {
             // These are the last rows of their cameras. Row 21 ends when nothing plays beside it
             // any more, yet row 22 doesn't follow: records that were started together don't go on
             // through the list.
             w.Play(0, {20, 21, 22, 23});
             for (const int window : {2, 0, 3, 1}) {
                 w.End(window);
                 w.Settle();
             }
             return w.Playing();
         },
         ""},
        {"also when the end comes before the answer to its play",
         [](World& w) {
             w.Choose(0, {0});
             // Sends the play but leaves its answer waiting, so that the end overtakes it. The end
             // mustn't get lost, or the window would stay on a finished record.
             w.loops.RunAll();
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         "0:4"},
        {"not when it was just closed by the user",
         [](World& w) {
             w.Play(0, {0});
             w.controller->CloseChannel(0);
             // The end is reported behind the close, before that is answered. It mustn't be taken
             // for a reason to open row 4.
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         ""},
        {"not at the late end of the record before",
         [](World& w) {
             w.Play(0, {0});
             // The late end carries this handle. Going by the window alone, the controller would
             // take it for the end of row 5 and go on to 9; the handle shows that another player
             // is meant.
             const PlayHandle old = w.Player(0);
             w.Play(0, {5});
             w.logic->Post(&Answers::OnFileEnd, 0, old);
             w.Settle();
             return w.Playing();
         },
         "0:5"},
        {"nor when that one hangs and is still there",
         [](World& w) {
             w.Play(0, {0});
             w.Times(0, 100, 200);
             w.loops.RunAll();
             w.controller->CloseChannel(0);
             // Time passes but the answer to the close isn't delivered, so the old player is still
             // there when row 5 is chosen. The end that follows comes from that player and mustn't
             // move the window on.
             w.Seconds(30);
             w.Choose(0, {5});
             w.End(0);
             // Runs the main loop alone, so that the controller hears of the end before the other
             // loops have done their work for row 5.
             w.loops.Run(LumaplayBase::ML_MAIN);
             w.Settle();
             return w.Playing();
         },
         "0:5"},
        {"not when the window is wanted for another one",
         [](World& w) {
             w.Play(0, {0, 1});
             // The choice comes before the end and isn't carried out yet. The user's row 8 wins
             // over row 4, which would follow row 0 by itself.
             w.Choose(0, {8});
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         "0:8 1:1"},
        {"not before a cut is over, whatever comes of it",
         [](World& w) {
             w.Play(0, {0, 1});
             for (const int window : {0, 1}) w.Times(window, 100, 200);
             w.Settle();
             w.controller->GetTakeAlong().SelectCutTimeRange();
             std::string meanwhile;
             // Called from within CutRecord, when the user is asked something, so row 0 ends in
             // the middle of the cut. It has to stay in its window, as meanwhile shows with 0:0.
             w.page->whenAsked = [&] {
                 w.End(0);
                 w.Settle();
                 meanwhile = w.Playing();
             };
             w.controller->GetTakeAlong().CutRecord(1);
             // With the cut over, the end that was put off takes effect, and window 0 goes on to
             // row 4.
             w.Settle();
             return meanwhile + ";" + w.Playing();
         },
         "0:0 1:1;0:4 1:1"},
        {"not backward",
         [](World& w) {
             w.Play(0, {0});
             // Set on the page alone. An end in this direction mustn't lead to the later row 4;
             // the window is left empty, and with it isPlayShown goes off.
             w.page->isReverse = true;
             w.End(0);
             w.Settle();
             return w.Playing() + YesOrNo(w.page->isPlayShown);
         },
         "no"},
        {"not beside other work, and says nothing",
         [](World& w) {
             w.Play(0, {0});
             // A user who asks for something now would get a notice. Here the controller acts by
             // itself, so it gives up in silence: neither a record nor a notice is left.
             w.page->isFiltering = true;
             w.End(0);
             w.Settle();
             return w.Playing() + w.page->notices;
         },
         ""},
        {"not when the rows are others",
         [](World& w) {
             w.Play(0, {0});
             // The new rows look like the old ones but have other paths. The record that ended
             // isn't among them, so there is no place to go on from, even though a row 4 exists.
             w.page->rows = World::MakeRows(6, L"other/");
             w.End(0);
             w.Settle();
             return w.Playing();
         },
         ""},
        {"while a cut runs the end does nothing",
         [](World& w) {
             w.Play(0, {0});
             w.Requests();
             // The state is set by hand, so no cut ever comes to its end here. That leaves one
             // thing to check: the end leads to no request.
             w.controller->GetTakeAlong().SetCutState(CTakeAlong::CUT_RUNNING);
             w.End(0);
             return w.Requests();
         },
         ""},
        {"focus, sound and the others stay as they are",
         [](World& w) {
             w.Play(0, {0, 1});
             // Takes the focus away from the window whose record ends. The change then needs no
             // audio request and doesn't draw the focus to window 1.
             w.page->SetFocusWindow(0);
             w.Requests();
             w.End(1);
             w.Settle();
             return std::to_string(w.page->focus) + ";" + w.Requests();
         },
         "0;Task_Play 1 2"},
        {"but the chosen window is heard again",
         [](World& w) {
             w.Play(0, {0, 1});
             // The focus hasn't been moved this time and is on window 1, the one that changes its
             // record. Its new player has to be given the sound again.
             w.Requests();
             w.End(1);
             w.Settle();
             return w.Requests();
         },
         "Task_Play 1 2|Task_OpenAudio 1"},
        {"what begins after a pause stands, too",
         [](World& w) {
             w.Play(0, {0, 1});
             w.page->SetFocusWindow(0);
             w.End(1);
             w.loops.RunAll();
             // The pause comes while window 1 is between two records. Requests() then drops what
             // was sent for it, so the Task_Pause in the result is a later one, for the record
             // that has begun since.
             w.controller->Pause(1);
             w.Requests();
             w.Settle();
             return w.Requests() + YesOrNo(w.page->isPlayShown);
         },
         "Task_Pause 1no"},
    });

    // Four cameras change files in the same second: one after the other, or at once with their stops answered
    // in any order.
    std::vector<std::size_t> order{0, 1, 2, 3};
    // The order starts out sorted, and next_permutation reports false when it is back there, so
    // all 24 orders are tried, each with two new worlds.
    do {
        World slow;
        slow.Play(0, {0, 1, 2, 3});
        for (const std::size_t window : order) {
            slow.End(static_cast<int>(window));
            // Each window finishes its change before the next record ends.
            slow.Settle();
        }
        EXPECT_EQ(slow.Playing(), "0:4 1:5 2:6 3:7");

        World world;
        world.Play(0, {0, 1, 2, 3});
        // All four records end before any answer is delivered, so the four changes overlap.
        for (const std::size_t window : order) world.End(static_cast<int>(window));
        world.loops.RunAll();
        std::vector<CStandInPlayLogic::Answer> stops(world.logic->answers.begin(),
                                                     world.logic->answers.end());
        // The indices below go up to 3, so fewer answers must stop the test here.
        ASSERT_EQ(stops.size(), 4u);
        // The answers were copied before. Without this, Settle would deliver them a second time.
        world.logic->answers.clear();
        // Here i counts the answers as they were queued, not the windows: the order 3 0 1 2 posts
        // the fourth one first. Each window must still get the successor of its own record.
        for (const std::size_t i : order) stops[i].post();
        world.Settle();
        EXPECT_EQ(world.Playing(), "0:4 1:5 2:6 3:7");
    } while (std::ranges::next_permutation(order).found);
}

TEST(PlaybackController, SteersWhatPlays) {
    RunCases({
        {"the newest seek follows the answer",
         [](World& w) {
             w.Play(0, {0});
             w.Requests();
             // Only one seek is under way at a time. 100 is sent at once, 200 is replaced by 300
             // while the answer is awaited, and so it is never sent.
             for (const std::uint32_t time : {100, 200, 300}) w.controller->Seek(0, time);
             const std::string first = w.Requests();
             w.Settle();
             return first + "; " + w.Requests();
         },
         "Task_Seek 0 100; Task_Seek 0 300"},
        {"the time line waits for the seek",
         [](World& w) {
             std::string seen;
             const auto tell = [&](std::uint32_t time) {
                 w.Tell(0, &Answers::OnPlayPositionChanged, time);
                 w.loops.RunAll();
                 seen += std::to_string(w.page->places[0]) + " ";
             };
             w.Play(0, {0});
             tell(100);
             w.controller->Seek(0, 900);
             // The seek is unanswered, so this position is still from the old place. It is passed
             // over, and the time line stays at 100 instead of moving on.
             tell(101);
             w.Settle();
             tell(900);
             tell(964);
             // With the seek answered, a position far from 900 is believed, too.
             tell(102);  // it really is there
             // A position of 0 changes nothing, so the last place, 102, is seen twice.
             tell(0);
             return seen;
         },
         "100 100 900 964 102 102 "},
        {"of records chosen for one moment, those that paused then leave their windows empty",
         [](World& w) {
             std::vector<ChosenRecord> records = ChooseRecords(w.page->rows, {0, 1, 2});
             for (ChosenRecord& record : records) record.startAt = record.moment = 500;
             w.controller->PlaySelectedRecords(0, records, 1, 0);
             w.Settle();
             // While a window is in this set, its pictures don't count. 100 is far from the moment
             // 500, yet all three windows stay.
             w.logic->seeking = {0, 1, 2};
             for (const int window : {0, 1, 2}) w.Picture(window, 100);  // on the way
             w.Settle();
             const std::string before = w.Playing();
             w.logic->seeking.clear();
             // Now the first thing that a window shows decides. 500 is the moment itself; 900 lies
             // behind it, whether a picture tells it as in window 1 or only a position as in
             // window 2.
             w.Picture(0, 500);
             w.Picture(1, 900);
             w.Tell(2, &Answers::OnPlayPositionChanged, 900u);
             w.Settle();
             // Window 0 has passed already. It is judged just once, or every record would have to
             // leave as soon as it played on.
             w.Picture(0, 900);  // it plays on
             w.Settle();
             return before + "; " + w.Playing();
         },
         "0:0 1:1 2:2; 0:0"},
        {"when none of them has the moment, that is told once",
         [](World& w) {
             std::vector<ChosenRecord> records = ChooseRecords(w.page->rows, {0, 1});
             for (ChosenRecord& record : records) record.startAt = record.moment = 500;
             w.controller->PlaySelectedRecords(0, records, 1, 0);
             w.Settle();
             w.Picture(0, 900);
             w.Settle();
             // Window 0 is empty by now, but nothing has been said: window 1 may still show the
             // moment. The notice comes when the last one has failed.
             const std::string before = w.Playing() + w.page->notices;
             w.Picture(1, 900);
             w.Settle();
             return before + "; " + w.Playing() + w.page->notices;
         },
         "1:1; No record found!"},
        {"beside them no window shows another moment, and one alone goes on through the list",
         [](World& w) {
             w.Play(0, {0, 1, 2, 3});
             std::vector<ChosenRecord> records = ChooseRecords(w.page->rows, {20});
             for (ChosenRecord& record : records) record.startAt = record.moment = 6500;
             // An empty choice closes nothing: all four windows are still there.
             w.controller->PlaySelectedRecords(0, {}, 1, 0);
             const std::string before = w.Playing();
             // The chosen moment concerns all windows, so those with rows 0 to 3 are emptied
             // although only window 0 is needed. Row 20 is alone then, and its end leads on to 21.
             w.controller->PlaySelectedRecords(0, records, 1, 0);
             w.Settle();
             const std::string alone = w.Playing();
             w.End(0);
             w.Settle();
             return before + "; " + alone + "; " + w.Playing();
         },
         "0:0 1:1 2:2 3:3; 0:20; 0:21"},
        {"a slow camera's last picture counts until the next one is due",
         [](World& w) {
             std::vector<ChosenRecord> records = ChooseRecords(w.page->rows, {0, 1, 2});
             for (ChosenRecord& record : records) record.startAt = record.moment = 500;
             w.controller->PlaySelectedRecords(0, records, 1, 0);
             w.Settle();
             w.logic->hasPicture = {{0, 1}, {1, 0}, {2, -1}};
             for (const int window : {0, 1, 2}) w.Picture(window, 450);
             w.Settle();
             const std::string before = w.Playing();
             // Even a picture behind the moment doesn't decide while the answer is still -1.
             // Window 2 leaves only when the answer has become 0 and it is heard from again.
             w.Picture(2, 510);  // the next one
             w.Settle();
             const std::string unknown = w.Playing();
             w.logic->hasPicture[2] = 0;  // the record had ended
             w.Tell(2, &Answers::OnPlayPositionChanged, 510u);
             w.Settle();
             return before + "; " + unknown + "; " + w.Playing();
         },
         "0:0 2:2; 0:0 2:2; 0:0"},
        {"the time line goes where a seek into a gap has led",
         [](World& w) {
             w.Play(0, {0});
             w.Tell(0, &Answers::OnPlayPositionChanged, 900u);
             w.Settle();
             w.controller->Pause(1);
             // There is nothing at 500. The first picture that comes is from 800, and the time
             // line has to follow it, not the 500 that was asked for or the 900 from before.
             w.controller->Seek(0, 500);
             w.Settle();
             RENDER_VIDEOINFO picture;
             picture.time = 800;
             w.logic->Post(&Answers::OnDDRenderSubWinExFE, w.Player(0), picture, std::shared_ptr<void>(),
                           RENDER_VIDEOINFO{});
             w.Tell(0, &Answers::OnPlayPositionChanged, 800u);
             w.Settle();
             // The place is read after two more seconds, so the timers mustn't have moved it away
             // either.
             w.Seconds(2);
             return std::to_string(w.page->places[0]);
         },
         "800"},
        {"backward only with an index, in every window",
         [](World& w) {
             w.Play(0, {0, 1});
             // Only window 0 has its index yet. The direction is for all windows, so one without
             // an index is enough for a refusal: -1, a notice and no request.
             w.Tell(0, &Answers::OnFileRefFinished, 1);
             w.Settle();
             const int refused = w.controller->SetPlayDirection(0);
             w.Tell(1, &Answers::OnFileRefFinished, 1);
             w.Settle();
             w.Requests();
             // Now both have one. The call returns 0, and a single request goes out for all
             // windows.
             const int done = w.controller->SetPlayDirection(0);
             return std::to_string(refused) + std::to_string(done) + w.Requests() + "; " + w.page->notices;
         },
         "-10Task_SetPlayDirection 0; Exist records have not create reference,wait please..."},
        {"a step back that only an index makes possible",
         [](World& w) {
             w.Play(0, {0});
             w.Times(0, 200, 300);
             // Shows a picture, reports a step that failed behind it and takes the notices away,
             // so each part of the result belongs to one step.
             const auto fail = [&](std::uint32_t shown, int forward) {
                 w.Picture(0, shown);
                 w.logic->Post(&Answers::Task_OneStepPlay_Ret, 0, forward);
                 w.Settle();
                 return std::exchange(w.page->notices, {}) + "; ";
             };
             // The record runs from 200 to 300. A step back fails at 200 because it begins there,
             // and one forward has nothing to do with the index, so both are silent. Only the step
             // back from 250 tells the user to wait.
             const std::string before = fail(200, 0) + fail(250, 1) + fail(250, 0);
             w.Tell(0, &Answers::OnFileRefFinished, 1);
             w.Settle();
             return before + fail(250, 0);
         },
         "; ; Exist records have not create reference,wait please...; ; "},
        {"goes on at the last speed",
         [](World& w) {
             w.controller->SetPlaySpeed(4);
             const bool changing = w.controller->IsSpeedChanging();
             w.Settle();
             // Drops the first Task_SetPlaySpeed. The one in the result is sent again by Pause(0),
             // ahead of the request to go on, so that playing resumes at speed 4.
             w.Requests();
             w.controller->Pause(0);
             return YesOrNo(changing) + YesOrNo(w.controller->IsSpeedChanging()) + w.Requests();
         },
         "yesnoTask_SetPlaySpeed 4|Task_Pause 0"},
        {"wrong times change nothing",
         [](World& w) {
             w.Play(0, {0});
             w.Times(0, 200, 300);
             // The end lies before the start here, and in the next call it is 0. Both are refused
             // with a notice, and the page keeps 200-300.
             w.Times(0, 300, 200);
             w.Times(0, 300, 0);
             w.Settle();
             return w.page->times[0] + " " + w.page->notices;
         },
         "200-300 Wrong Play Time! 3000|Wrong Play Time! 3000"},
        {"times without a day are today's",
         [](World& w) {
             w.Play(0, {0});
             std::uint32_t today;
             do {  // unless midnight is just now
                 // Read before and after the controller has done its sum. If the two differ,
                 // midnight came in between and the round is repeated, since the controller may
                 // have used either day.
                 today = KW_SOFT_BASE::GetTodayStartTime();
                 w.Times(0, 0, 60);
                 w.Settle();
             } while (today != KW_SOFT_BASE::GetTodayStartTime());
             return YesOrNo(w.page->times[0] == std::to_string(today) + "-" + std::to_string(today + 60));
         },
         "yes"},
        {"a lost disk empties the browser, and the record ends",
         [](World& w) {
             w.Play(0, {0});
             // Empties the list, so the end that follows finds no next record and the window stays
             // empty. The loss is told once.
             w.Tell(0, &Answers::OnDeviceError);
             w.End(0);
             w.Settle();
             return std::to_string(w.page->rows.size()) + w.Playing() + w.page->notices;
         },
         "0Failed to connect to the device..."},
        {"an encrypted record gives its window free",
         [](World& w) {
             w.Play(0, {0, 1});
             // The player is named, not the window. Row 0 leaves its window and is named in the
             // notice, while row 1 plays on beside it.
             w.logic->Post(&Answers::OnShowPasswordBox, w.Player(0));
             w.Settle();
             w.Tell(1, &Answers::OnRecordIncomplete);  // the notice before may not have been read
             w.Settle();
             return w.Playing() + w.page->notices;
         },
         "1:1Don't support playing encrypted video!\n0|"
         "Don't support playing encrypted video!\n0\n\nIncomplete records:\n1"},
        {"records that end early are named, and the window goes on",
         [](World& w) {
             // Rows made like this are named by channel and start in the notices. With no known
             // end and all starts alike, going on still follows the list: 20, 21, 22.
             for (RecordRow& row : w.page->rows) {
                 row.diskType = 0;
                 row.start = {2024, 3, 15, 9, 0, 0};
                 row.isEndKnown = false;
             }
             w.Play(0, {20});
             for (int i = 0; i < 2; ++i) {
                 // Comes before the end of the same record. The name is kept when the window goes
                 // on, so the second notice holds both records, the newest first.
                 w.Tell(0, &Answers::OnRecordIncomplete);
                 w.End(0);
                 w.Settle();
             }
             return std::to_string(w.controller->GetRecordChoice().IsRecordPlaying(22)) + w.page->notices;
         },
         "1Incomplete records:\nChannel 1, 2024-03-15 09:00:00|"
         "Incomplete records:\nChannel 2, 2024-03-15 09:00:00\nChannel 1, 2024-03-15 09:00:00"},
        {"the cut button shows and hides the marks",
         [](World& w) {
             std::string seen;
             const auto press = [&] {
                 w.controller->GetTakeAlong().SelectCutTimeRange();
                 seen += std::to_string(w.controller->GetTakeAlong().GetCutState()) +
                         YesOrNo(w.page->areMarksShown);
             };
             // Nothing plays yet, so the button changes neither the state nor the marks and only
             // brings the notice. The two presses after Play turn both on and off again.
             press();
             w.Play(0, {0});
             w.Times(0, 200, 300);
             w.Settle();
             press();
             press();
             return seen + w.page->notices;
         },
         "0no1yes0noNo record played..."},
        {"analysis lines are asked for once",
         [](World& w) {
             // Only a change is sent on. The first 0 is what holds from the start, and the second
             // 5 repeats the one before, so two requests are left of four calls.
             for (const int value : {0, 5, 5, 0}) w.controller->ShowTrace(value);
             return w.Requests();
         },
         "Task_ShowTrace 5|Task_ShowTrace 0"},
        {"a fisheye camera is shown otherwise",
         [](World& w) {
             w.Play(2, {0, 1});
             w.Requests();
             w.controller->GetFisheye().SetFisheyeParameter(VEXO_MODULE::FISHEYE_MOUNT_SIDE,
                                                            VEXO_MODULE::FISHEYE_CALIBRATMODE{3}, 640, 480);
             // The answer is posted by hand. A 0 counts as a failure, which the user is told as a
             // lack of memory.
             w.logic->Post(&Answers::Task_SetFisheyeParameter_Ret, 0);
             return w.Requests() + "; " + w.page->regions + w.page->notices;
         },
         "Task_SetFisheyeParameter 2 3 640 480; 2 3 Lack of memory,please decrease playing video!"},
        {"there is nothing to cut",
         [](World& w) {
             w.controller->GetTakeAlong().CutRecord(1);
             return std::to_string(w.controller->GetTakeAlong().GetCutState()) +
                    YesOrNo(w.page->areMarksShown) + w.page->notices;
         },
         "1noNo record played..."},
        {"a cut runs",
         [](World& w) {
             // Both the button and the cut itself are refused with the same notice. The state must
             // stay at CUT_RUNNING, which prints as 2, or the running cut would be forgotten.
             w.controller->GetTakeAlong().SetCutState(CTakeAlong::CUT_RUNNING);
             w.controller->GetTakeAlong().SelectCutTimeRange();
             w.controller->GetTakeAlong().CutRecord(0);
             return std::to_string(w.controller->GetTakeAlong().GetCutState()) + w.page->notices;
         },
         "2Cutting record now, wait please...|Cutting record now, wait please..."},
    });
}

TEST(PlaybackController, AsksOneThingOfTheDisksAtATime) {
    using Controller = CPlayManagerUILogic;
    // Asks for the disks on behalf of the browser or the format dialog and waits until the page
    // has been told.
    const auto count = [](World& w, CRecorderDisks::CountTarget target) {
        w.controller->GetDisks().GetExternDiskNum(target);
        w.Settle();
    };
    // Takes what the page was told of disks and empties it, but leaves the notices, which
    // therefore pile up over several calls.
    const auto told = [](World& w) { return std::exchange(w.page->disks, "") + w.page->notices; };
    // The first flag brings the command for the drive, as for sdb. The second keeps sda out of the
    // notice about other drives; it is named only when no disk was found at all. A drive without a
    // model, like sdc, is named by its path alone.
    const std::vector<VEXO_MODULE::UNREADABLE_DRIVE> unreadable = {
        {"/dev/sda", L"in use", L"SSD", false, true},
        {"/dev/sdb", L"closed", L"WDC", true},
        {"/dev/sdc", L"broken"}};
    RunCases({
        {"for the browser",
         [&](World& w) {
             w.logic->disks.disks.resize(2);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             return told(w);
         },
         "browser 2|"},
        {"says why there is none",
         [&](World& w) {
             w.logic->disks.unreadable = unreadable;
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             return told(w);
         },
         "browser 0|Get extern disk info failed...\n/dev/sda, SSD: in use\n/dev/sdb, WDC: closed\n"
         "sudo chmod o+r /dev/sdb\n/dev/sdc: broken\n\nThe command is for the recorder's disk alone"},
        {"offers no command for what a shell would take for something else",
         [&](World& w) {
             // The flag asks for a command with each of these, but the user would paste it into a
             // shell. A second command, a substitution, a blank, a way out of /dev and a path
             // outside it must each prevent it.
             for (const char* name : {"/dev/sdb;reboot", "/dev/$(reboot)", "/dev/sd b", "/dev/../a", "/a"})
                 w.logic->disks.unreadable.push_back({name, L"closed", L"WDC", true});
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             return YesOrNo(told(w).find("sudo") != std::string::npos);
         },
         "no"},
        {"names other drives that may hold records, once",
         [&](World& w) {
             w.logic->disks = {{{"a", L"", 1, false}}, unreadable};
             w.logic->videos.resize(1);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             // Taken out, so that the part behind the bar holds what the search adds. The drives
             // were named with the count and aren't named again.
             std::string all = std::exchange(w.page->notices, "");
             w.controller->GetDisks().SearchDiskRecord(0);
             w.Settle();
             return all + '|' + w.page->notices;
         },
         "Other drives can't be read:\n/dev/sdb, WDC: closed\nsudo chmod o+r /dev/sdb\n/dev/sdc: broken\n\n"
         "The command is for the recorder's disk alone|Some records of the extern disk may be missing..."},
        {"names them behind a search that begins at once, whose own notice would hide them",
         [&](World& w) {
             w.logic->disks = {{{"a", L"", 1, false}}, {{"/dev/sdc", L"broken"}}};
             w.logic->videos.resize(1);
             // Makes the page begin a search as soon as it has the count. A later notice takes the
             // place of an earlier one, so the drives are named within the search's own notice.
             w.page->searchesNext = true;
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             return told(w);
         },
         "browser 1|records 1 0|Some records of the extern disk may be missing...\n\n"
         "Other drives can't be read:\n/dev/sdc: broken"},
        {"says which right to erase is missing",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true, L"/dev/sdb"}};
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);
             w.controller->GetDisks().FormatDisk(w.logic->disks.disks.front());
             w.logic->Post(&Answers::Task_FormatDisk_Ret, int{VEXO_MODULE::DISK_FORBIDDEN});
             w.loops.RunAll();
             return w.page->notices;
         },
         "FormatForbidden\n\nThis command allows it:\nsudo chmod o+rw /dev/sdb"},
        {"the format dialog leaves the browser alone, unless the disks are others",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true}};
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);
             // The count is still 1, but the disk has another name. That is enough to tell the
             // browser as well, ahead of the dialog, while the count before it reached the dialog
             // alone.
             w.logic->disks.disks.front().deviceName = "b";
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);
             return told(w);
         },
         "browser 1|dialog 1|browser 1|dialog 1|"},
        {"only the newest count, when a slow disk has been told",
         [&](World& w) {
             w.logic->disks.disks.resize(1);
             w.controller->GetDisks().GetExternDiskNum(CRecorderDisks::COUNT_FOR_FORMAT);
             w.loops.RunAll();
             // Long enough without an answer for the user to be told of the wait. Both answers
             // arrive with the next count, but the one for the dialog is out of date by then and
             // is dropped.
             w.Seconds(31);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             return told(w);
         },
         "browser 1|Searching record now, wait please... 0"},
        {"no format while a record plays",
         [&](World& w) {
             w.logic->disks.disks.resize(1);
             w.Play(0, {0});
             w.Requests();
             // Even the count is refused while a record plays, as is the format itself. Two
             // notices come, and neither a request nor a word to the dialog.
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);
             w.controller->GetDisks().FormatDisk(w.logic->disks.disks.front());
             return w.Requests() + told(w);
         },
         "Please close all records before formatting...|Please close all records before formatting..."},
        {"after a format all is new",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true}};
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);
             // Drops what the count has told, so that the browser 1 in the result comes from the
             // format. The old rows are gone as well.
             w.page->disks.clear();
             w.controller->GetDisks().FormatDisk(w.logic->disks.disks.front());
             w.Settle();
             return std::to_string(w.page->rows.size()) + told(w);
         },
         "0browser 1|FormatSuc"},
        {"busy while a disk is searched, also behind a close",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true}};
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             w.Play(0, {0});
             w.logic->videos.resize(3);
             w.logic->snapshots.resize(2);
             w.controller->CloseAllChannel();
             // The search has to wait for the close. RunAll and Deliver bring the answer to the
             // close alone, so at the check the search has begun but isn't answered yet.
             w.controller->GetDisks().SearchDiskRecord(0);
             w.loops.RunAll();
             w.logic->Deliver();  // of the close
             w.loops.RunAll();
             const bool isBusy = w.controller->CheckBusy() == Controller::BUSY_SEARCHING;
             w.Settle();
             return YesOrNo(isBusy) + YesOrNo(w.controller->CheckBusy() == Controller::BUSY_NONE) + told(w);
         },
         "yesyesbrowser 1|records 3 2|Searching record now, wait please..."},
        {"only what was read is called empty",
         [&](World& w) {
             // The flag tells whether a disk could be read as a whole. Both give no records, but
             // only the first may be called empty; for the second the notice says that it can't be
             // read.
             w.logic->disks.disks = {{"a", L"", 1, true}, {"b", L"", 1, false}};
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             for (const int disk : {0, 1}) {
                 w.controller->GetDisks().SearchDiskRecord(disk);
                 w.Settle();
             }
             return told(w);
         },
         "browser 2|records 0 0|records 0 0|The extern disk has no record...|"
         "The records of the extern disk can't be read..."},
        {"a list that may be too short isn't passed off as whole",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true}, {"b", L"", 1, false}};
             w.logic->videos.resize(1);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             std::string all;
             for (const int disk : {0, 1}) {
                 w.controller->GetDisks().SearchDiskRecord(disk);
                 w.Settle();
                 // The first search adds no notice, which leaves two bars side by side. The second
                 // finds just as many records, but its disk wasn't read as a whole, so the user is
                 // warned.
                 all += told(w) + '|';
             }
             return all;
         },
         "browser 2|records 1 0||records 1 0|Some records of the extern disk may be missing...|"},
        {"records whose rest can't be reached",
         [&](World& w) {
             // The disk itself could be read, as the first flag says. The last one tells that its
             // end is out of reach, which has a notice of its own.
             w.logic->disks.disks = {{"a", L"", 1, true, L"/dev/sdb", false}};
             w.logic->videos.resize(1);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             w.controller->GetDisks().SearchDiskRecord(0);
             w.Settle();
             return told(w);
         },
         "browser 1|records 1 0|The end of the extern disk can't be reached..."},
        {"a disk that has come back elsewhere",
         [&](World& w) {
             w.logic->disks.disks = {{"a", L"", 1, true, L"/dev/sdb"}};
             w.logic->videos.resize(1);
             count(w, CRecorderDisks::COUNT_FOR_BROWSER);
             // The disk changes its name and path between the count and the search. The search has
             // to find that out by itself: the browser gets the new list first and then the
             // records.
             w.logic->disks.disks = {{"b", L"", 1, true, L"/dev/sdc"}};
             w.controller->GetDisks().SearchDiskRecord(0);
             w.Settle();
             // The search has already passed on the new name, so the disks aren't others any more
             // and only the dialog is told.
             count(w, CRecorderDisks::COUNT_FOR_FORMAT);  // knows it by now
             return told(w);
         },
         "browser 1|browser 1|records 1 0|dialog 1|"},
    });
}

}  // namespace
