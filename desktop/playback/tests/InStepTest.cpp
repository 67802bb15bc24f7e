// What users see of windows that play in step.

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>

#include "desktop/base/KWDateTime.h"
#include "desktop/playback/tests/PlaybackWorld.h"
#include "desktop/records/ClockChanges.h"

namespace {

using World = PlaybackWorld;
using Answers = ICommonPlayLogicRet;
using KW_SOFT_BASE::CKWDateTime;

// The common time, as the players tell it.
void tell(World& w, std::uint32_t time) {
    // Window -1 stands for the group; the page keeps its place under the same number. Settle lets
    // the message take effect before the caller looks at the result.
    w.logic->Post(&Answers::OnPlayPositionChanged, -1, time, PlayHandle{0});
    w.Settle();
}

// Only row 1 is chosen, yet rows 0 to 3 play in windows 0 to 3, because each camera gets its
// record of that time. The requests up to here are taken out, so that a case which reads them sees
// only what it caused itself.
void playGroup(World& w) {
    w.controller->SetSynPlay(1);
    w.Play(0, {1});
    w.Requests();
}

// Going back, window 1 comes to the end of its record, and window 2 to the beginning. The times are those of
// the first picture and of these two: where the clock was set back, others are earlier than the first.
std::string endBackward(World& w, std::uint32_t first, std::uint32_t atEnd, std::uint32_t atBeginning) {
    playGroup(w);
    for (int window = 0; window < 4; ++window) {
        w.Times(window, first, first + 1000);
        w.Times(window, 1000, 2000);
        w.Tell(window, &Answers::OnFileRefFinished, 1);
    }
    w.Settle();
    // The page is turned only if the controller took the new direction, and each window has
    // reported OnFileRefFinished before it is asked.
    w.page->isReverse = w.controller->SetPlayDirection(0) == 0;
    w.Picture(1, atEnd);
    w.Picture(2, atBeginning);
    // Both windows end in the same way, and only their last pictures tell them apart. With a first
    // picture at 1200, window 2 stands at 1202 and is back at its beginning, so it is closed.
    // Window 1 stands at 1190, which is an earlier time but lies behind the change of the clock,
    // and has to stay.
    for (const int window : {1, 2}) w.End(window);
    w.Settle();
    w.Seconds(2);
    w.Settle();
    return w.Playing();
}

TEST(InStep, DoesWhatTheUserWants) {
    // Each case has a name, an action and the text that the action must return. In these texts
    // "0:3" means that window 0 plays row 3. Unless a case changes the rows, four in succession
    // belong to cameras 1 to 4 and to the same time: rows 0 to 3 from 1000 to 2000, rows 4 to 7
    // from 2000 to 3000.
    RunCases({
        {"each channel in its window",
         [](World& w) {
             // Row 2 is of camera 3, which has no window here, but its time still decides what
             // plays: camera 4 is row 3, camera 2 is row 1 and camera 1 is row 0. Camera 9 has no
             // record, so window 1 stays empty.
             w.settings.windowChannels[4] = {L"4", L"9", L"2", L"1"};
             w.controller->SetSynPlay(1);
             w.Play(0, {2});
             return w.Playing() + " of " + std::to_string(w.page->windowCount);
         },
         "0:3 2:1 3:0 of 4"},
        {"too few channels in the settings",
         [](World& w) {
             w.settings.windowNum = L"9";
             // Eight channels for nine windows. Nothing may play then, so the text begins with the
             // first notice.
             w.settings.windowChannels[9].assign(8, L"1");
             w.controller->SetSynPlay(1);
             w.Play(0, {0});
             return w.Playing() + w.page->notices;
         },
         "Layout config error...|Layout config mismatched..."},
        {"a choice that is refused leaves alone what plays",
         [](World& w) {
             playGroup(w);
             w.settings.windowNum = L"9";  // without channels
             w.Play(0, {8});
             // When the four windows end, rows 4 to 7 follow. The refused choice of row 8 must
             // have replaced neither the players nor the place in the list from which the group
             // goes on.
             for (int window = 0; window < 4; ++window) w.End(window);
             w.Settle();
             return w.Playing();
         },
         "0:4 1:5 2:6 3:7"},
        {"one notice names encrypted records, each camera once until the user chooses again",
         [](World& w) {
             // Lets the player of a window report that its record needs a password. The record is
             // closed, and its row is named in the notice.
             const auto ask = [&w](int window) {
                 w.logic->Post(&Answers::OnShowPasswordBox, w.Player(window));
                 w.Settle();
             };
             playGroup(w);
             ask(2);
             ask(0);
             w.controller->PlayAdjacentRecords(1, 1);
             w.Settle();
             // Window 0 plays row 4 by now, another record of a camera that was already named, so
             // no notice is added. Choosing row 8 forgets the named cameras, and the same window
             // is reported once more.
             ask(0);
             const std::string playing = w.Playing();
             w.Play(0, {8});
             ask(0);
             return playing + w.page->notices;
         },
         "1:5 2:6 3:7Don't support playing encrypted video!\n2|"
         "Don't support playing encrypted video!\n0\n2|Don't support playing encrypted video!\n8"},
        {"nothing was recorded at a moment",
         [](World& w) {
             w.controller->SetSynPlay(1);
             w.Play(0, {});
             return w.Playing() + w.page->notices;
         },
         "No record found!"},
        {"turned on, all are closed and nothing follows",
         [](World& w) {
             // RunAll instead of Settle, so that synchronous play is turned on while the record
             // that follows in window 0 may still be on its way. It must not turn up afterwards.
             w.Play(0, {0, 1});
             w.End(0);
             w.loops.RunAll();
             w.controller->SetSynPlay(1);
             w.Settle();
             return w.Playing();
         },
         ""},
        {"turned off without players",
         [](World& w) {
             w.controller->SetSynPlay(0);
             return w.Requests();
         },
         "Task_GroupSyn 0 0"},
        {"turned off, each goes on by itself",
         [](World& w) {
             playGroup(w);
             w.controller->SetSynPlay(0);
             // Window 2 alone goes on, with row 6. In a group it would have had to wait for the
             // common time.
             w.End(2);
             w.Settle();
             return w.Playing();
         },
         "0:0 1:1 2:6 3:3"},
        {"the group is there before its direction and speed",
         [](World& w) {
             w.controller->SetSynPlay(1);
             w.Choose(0, {0});
             // Handles the choice, and the requests up to there are dropped. What Settle brings
             // about after that is the part whose order matters: the group has to exist before a
             // direction or a speed can be set for it.
             w.loops.RunAll();
             w.Requests();
             w.Settle();
             return w.Requests();
         },
         "Task_CloseAudio 0|Task_OpenAudio 3|Task_GroupSyn 4 1|Task_GroupPlayDirection 1|Task_GroupPlaySpeed "
         "1"},
        {"a seek leaves it paused",
         [](World& w) {
             playGroup(w);
             // The pause is requested once by the user and once more after the seek. The single
             // step adds only a notice and no request.
             w.controller->Pause(1);
             w.controller->Seek(2, 1700);
             w.controller->OneStepPlay(1);
             return w.Requests() + "; " + w.page->notices;
         },
         "Task_GroupPause 1|Task_GroupSeek 1700|Task_GroupPause 1; "
         "Can not step play while synchronous playing!"},
        {"behind the end of records that are shorter than listed time goes on",
         [](World& w) {
             playGroup(w);
             // The list says that these records last until 2000, but the players report 1100 as
             // their end. A seek to 1500 therefore finds no picture, and after a second the next
             // group has to start instead of waiting there.
             for (int window = 0; window < 4; ++window) w.Times(window, 1000, 1100);
             w.Settle();
             w.controller->Seek(2, 1500);
             w.Settle();
             w.Seconds(1);
             w.Settle();
             return w.Playing();
         },
         "0:4 1:5 2:6 3:7"},
        {"at another speed time comes back to what is shown, and from then on goes forward",
         [](World& w) {
             std::string times;
             playGroup(w);
             // Lets seconds pass, sets the speed, reports a time and notes the place that the page
             // then shows for the group.
             const auto follow = [&](int seconds, float speed, std::uint32_t time) {
                 w.Seconds(seconds);
                 w.controller->SetPlaySpeed(speed);
                 w.Settle();
                 tell(w, time);
                 times += std::to_string(w.page->places[-1]) + ' ';
             };
             follow(1, 1, 1001);
             follow(1, 64, 1060);
             // From 1060 back to 1056 is allowed because the speed has just changed. The 1054 in
             // the next step comes at an unchanged speed and is ignored, so 1056 is there twice,
             // until 1062 moves it on.
             follow(1, 1, 1056);
             follow(5, 1, 1054);
             follow(1, 1, 1062);
             return times;
         },
         "1001 1060 1056 1056 1062 "},
        {"from one moment on",
         [](World& w) {
             w.controller->SetSynPlay(1);
             auto records = ChooseRecords(w.page->rows, {4, 5});
             // Only the records of windows 0 and 1 get this moment, yet the player of window 3
             // must begin at 2500 as well, for the group has one time.
             for (ChosenRecord& record : records) record.startAt = 2500;
             w.controller->PlaySelectedRecords(0, records, 1, 0);
             w.Settle();
             return w.Playing() + " at " + std::to_string(w.logic->players.at(3).startAt);
         },
         "0:4 1:5 2:6 3:7 at 2500"},
        {"groups back and forth",
         [](World& w) {
             playGroup(w);
             std::string playing;
             // 1 asks for the next group and 0 for the one before. At the first group the last
             // request changes nothing and adds a notice.
             for (const int next : {1, 1, 0, 0, 0}) {
                 w.controller->PlayAdjacentRecords(1, next);
                 w.Settle();
                 playing += w.Playing() + "|";
             }
             return playing + w.page->notices;
         },
         "0:4 1:5 2:6 3:7|0:8 1:9 2:10 3:11|0:4 1:5 2:6 3:7|0:0 1:1 2:2 3:3|0:0 1:1 2:2 3:3|"
         "Already the first one..."},
        {"the same kind of stream",
         [](World& w) {
             for (std::size_t i = 0; i < w.page->rows.size(); ++i) {
                 // Rows 0 and 1 are the main streams of cameras 1 and 2, rows 2 and 3 their extra
                 // streams of the same time. Choosing row 3 gives both windows the extra stream,
                 // and the next group keeps to it with rows 6 and 7.
                 w.page->rows[i].channel = static_cast<int>(i) % 2 + 1;
                 w.page->rows[i].streamKind = i % 4 < 2 ? StreamKind::Main : StreamKind::Extra;
             }
             w.controller->SetSynPlay(1);
             w.Play(0, {3});
             const std::string playing = w.Playing();
             w.controller->PlayAdjacentRecords(1, 1);
             w.Settle();
             return playing + "; " + w.Playing();
         },
         "0:2 1:3; 0:6 1:7"},
        {"the recorder that was chosen, and another one only for cameras that it lacks",
         [](World& w) {
             for (std::size_t i = 0; i < 8; ++i) {
                 // Eight records of one time, the first four from recorder A and the others from
                 // B. Row 7 is cut off below, so B has nothing of camera 4: choosing row 4 takes
                 // row 3 from A for that window, while choosing row 0 takes nothing from B.
                 w.page->rows[i].start = w.page->rows[0].start;
                 w.page->rows[i].recorder = i >= 4 ? L"B" : L"A";
             }
             w.page->rows.resize(7);
             w.controller->SetSynPlay(1);
             w.Play(0, {4});
             const std::string second = w.Playing();
             w.Play(0, {0});
             return second + "; " + w.Playing();
         },
         "0:4 1:5 2:6 3:3; 0:0 1:1 2:2 3:3"},
        {"a closed window stays empty until the next record of its camera",
         [](World& w) {
             playGroup(w);
             w.controller->CloseChannel(2);
             w.Settle();
             // A common time inside the closed record must not open it again. At 1999 window 2
             // gets row 6, a second before that begins, while the other windows still play their
             // first records.
             tell(w, 1001);
             const std::string before = w.Playing();
             tell(w, 1999);
             return before + "; " + w.Playing();
         },
         "0:0 1:1 3:3; 0:0 1:1 2:6 3:3"},
        {"the last picture of a slow camera stays until its record is over or the next one follows",
         [](World& w) {
             w.page->rows.resize(7);
             playGroup(w);
             w.Times(0, 1000, 1700);  // it stands still for a while, and isn't over
             w.Picture(2, 1990);
             // Windows 2 and 3 still have a picture to show when they end, and window 1 has none.
             w.logic->hasPicture = {{2, 1}, {3, 1}};
             for (const int window : {1, 2, 3}) w.End(window);
             std::string playing;
             // At 1500 window 1 is empty, and windows 2 and 3 keep their last pictures. At 1999
             // the next records replace what windows 0 to 2 showed. Window 3 has no next record,
             // as row 7 was cut off, so it keeps its picture until its own record is over at 2000.
             for (const std::uint32_t time : {1500, 1999, 2000}) {
                 tell(w, time);
                 w.Seconds(5);
                 w.Settle();
                 playing += w.Playing() + "; ";
             }
             return playing;
         },
         "0:0 2:2 3:3; 0:4 1:5 2:6 3:3; 0:4 1:5 2:6; "},
        {"backward a window goes on with the record before, and others stay as they are",
         [](World& w) {
             w.controller->SetSynPlay(1);
             w.Play(0, {5});
             for (int window = 0; window < 4; ++window) {
                 w.Times(window, 2000, 3000);
                 w.Tell(window, &Answers::OnFileRefFinished, 1);
             }
             w.Settle();
             w.page->isReverse = w.controller->SetPlayDirection(0) == 0;
             // Going back, window 2 gets row 2 and starts it at 2000, where that record ends. The
             // others stay with rows 4, 5 and 7, and the direction is kept.
             w.End(2);
             tell(w, 2000);
             return w.Playing() + " at " + std::to_string(w.logic->players.at(2).startAt) +
                    YesOrNo(w.page->isReverse);
         },
         "0:4 1:5 2:2 3:7 at 2000yes"},
        {"backward a record that comes to its end before it can turn round isn't over",
         [](World& w) { return endBackward(w, 1000, 1990, 1002); }, "0:0 1:1 3:3"},
        {"nor where the clock was set back inside it",
         [](World& w) { return endBackward(w, 1200, 1190, 1202); }, "0:0 1:1 3:3"},
        {"backward all end with the last of them",
         [](World& w) {
             playGroup(w);
             w.page->isReverse = true;
             // Three ended windows stay as they are as long as window 2 plays. When that ends too
             // all are closed, since there is no group before the first.
             for (const int window : {0, 1, 3}) w.End(window);
             w.Settle();
             const std::string before = w.Playing();
             w.End(2);
             w.Settle();
             return before + "; " + w.Playing();
         },
         "0:0 1:1 2:2 3:3; "},
        {"while records are saved, the next ones follow",
         [](World& w) {
             playGroup(w);
             w.page->folder = L"/tmp/";
             w.controller->GetTakeAlong().DownloadRecord(L"/tmp/", {w.page->rows[20]});
             // Asked right after the download was started, to prove that saving was under way
             // while the group changed.
             const bool isSaving = w.controller->GetTakeAlong().IsExporting();
             for (int window = 0; window < 4; ++window) w.End(window);
             w.loops.RunAll();
             w.controller->OnSecond();
             w.loops.RunAll();
             return YesOrNo(isSaving) + " " + w.Playing();
         },
         "yes 0:4 1:5 2:6 3:7"},
        {"a record that lies in several files plays once, from the chosen one",
         [](World& w) {
             for (std::size_t i = 0; i < w.page->rows.size(); ++i) {
                 RecordRow& row = w.page->rows[i];  // each twice
                 // Rows 0 and 1 become camera 1 and rows 2 and 3 camera 2, each pair with the same
                 // time and size. Row 3 plays because it was chosen, and camera 1 takes the first
                 // of its pair. Afterwards the next pairs follow and not the second copies, and no
                 // notice appears.
                 row.channel = static_cast<int>(i) % 4 / 2 + 1;
                 row.bytes = 1000;
             }
             w.controller->SetSynPlay(1);
             w.Play(0, {3});
             const std::string first = w.Playing();
             for (int window = 0; window < 2; ++window) w.End(window);
             w.Settle();
             return first + "; " + w.Playing() + w.page->notices;
         },
         "0:0 1:3; 0:4 1:6"},
        {"where records of two recorders have the same names, the chosen one plays, and a notice tells of it",
         [](World& w) {
             for (std::size_t i = 0; i < 2; ++i) {
                 RecordRow& row = w.page->rows[i];
                 row.channel = 1;
                 row.end = CKWDateTime::FromTime(1020);
                 // Same camera, same times, but 1000 and 1001 bytes, so these are different
                 // recordings and not copies. One of them can play, and the user is told; each
                 // choice brings the notice once, and the common time that follows doesn't repeat
                 // it.
                 row.bytes = 1000 + i;
             }
             w.page->rows.resize(4);
             w.controller->SetSynPlay(1);
             w.Play(0, {0});
             std::string playing = w.Playing();
             w.Play(0, {1});
             playing += "; " + w.Playing();
             tell(w, 1001);
             return playing + "; " + w.page->notices;
         },
         "0:0 2:2 3:3; 0:1 2:2 3:3; Several records of this time.|Several records of this time."},
        {"nothing follows in another list",
         [](World& w) {
             playGroup(w);
             // The list is replaced while the group plays. Its next rows would be of other
             // records, so the windows end empty and the controller comes to rest.
             w.page->rows = World::MakeRows(6, L"other/");
             for (int window = 0; window < 4; ++window) w.End(window);
             w.Settle();
             return w.Playing() + YesOrNo(w.controller->IsAtRest());
         },
         "yes"},
        {"a record that can't be opened is left out, and the others play",
         [](World& w) {
             // Only row 1 fails. Its window stays empty for the rest of that record, and at 1999
             // it gets row 5, although the others haven't finished yet.
             w.logic->fails = [](const std::wstring& path) { return path == L"disk/1"; };
             playGroup(w);
             tell(w, 1001);
             w.logic->fails = [](const std::wstring&) { return false; };
             const std::string before = w.Playing();
             tell(w, 1999);
             return before + "; " + w.Playing() + "; " + w.page->notices;
         },
         "0:0 2:2 3:3; 0:0 1:5 2:2 3:3; Failed to open the record!Please check the disk..."},
    });
}

// ---- What a window shows while there is no new picture ----

TEST(PlaybackPictures, TheLastOneStaysForASecondAtMost) {
    struct Step {
        const char* name;
        std::function<void(World&)> act;
        // Six words: the look right after the step, then one for each quarter. A picture that goes
        // stale is there for four of them and gives way at the fourth quarter, when a full second
        // has passed.
        std::string look;  // of window 0, at once and after each of the next five quarters of a second
    };
    // As the steps below use it, 1 says that the window has a picture for the common time, 0 that
    // it has none, and 2 that its next picture is still ahead and must be held back.
    const auto moment = [](int isShown) {
        return [isShown](World& w) { w.Tell(0, &ICommonPlayLogicRet::OnMomentChanged, isShown); };
    };
    const auto picture = [](std::uint32_t time) { return [time](World& w) { w.Picture(0, time); }; };
    // With a picture that it had before, or has found on the way.
    const auto jump = [](std::uint32_t time) {
        return [time](World& w) {
            // The player of window 0 counts as seeking until a later step clears this. A time of 0
            // means that no picture comes along.
            w.logic->seeking = {0};
            if (time != 0) w.Picture(0, time);
        };
    };
    const auto arrive = [](std::uint32_t time, bool isThere = true) {
        return [=](World& w) {
            // The seek is over before the moment and the picture are reported. With isThere false
            // the picture lies behind a gap: it is kept, but shown only when a later moment(1)
            // says that its time has come.
            w.logic->seeking.clear();
            w.Tell(0, &ICommonPlayLogicRet::OnMomentChanged, int{isThere});
            if (time != 0) w.Picture(0, time);
        };
    };
    const std::vector<std::vector<Step>> cases{
        {{"chosen", [](World& w) { w.Play(0, {0}); }, "loading loading loading loading loading loading"},
         {"plays", picture(1500), "1500 1500 1500 1500 1500 1500"},
         {"another record", [](World& w) { w.Play(0, {4}); }, "1500 1500 1500 1500 loading loading"},
         {"plays, too", picture(2000), "2000 2000 2000 2000 2000 2000"},
         {"goes on with the next one", [](World& w) { w.End(0); }, "2000 2000 2000 2000 loading loading"},
         {"closed", [](World& w) { w.controller->CloseChannel(0); }, "empty empty empty empty empty empty"}},
        {{"in step", [](World& w) { playGroup(w); }, "loading loading loading loading loading loading"},
         {"plays", picture(1500), "1500 1500 1500 1500 1500 1500"},
         {"jumps", jump(0), "1500 1500 1500 1500 loading loading"},
         {"on the way", jump(1700), "1700 1700 1700 1700 loading loading"},
         {"is there", arrive(1900), "1900 1900 1900 1900 1900 1900"},
         {"into a gap", jump(0), "1900 1900 1900 1900 loading loading"},
         {"behind which there is a picture", arrive(1800, false), "loading empty empty empty empty empty"},
         {"elsewhere in the gap", jump(0), "empty empty empty empty loading loading"},
         {"where there is nothing either", arrive(1800, false), "loading empty empty empty empty empty"},
         {"until the others come there", moment(1), "1800 1800 1800 1800 1800 1800"},
         {"has nothing more", moment(0), "1800 1800 1800 1800 empty empty"}},
        {{"a slow camera in step", [](World& w) { playGroup(w); },
          "loading loading loading loading loading loading"},
         {"plays", picture(1500), "1500 1500 1500 1500 1500 1500"},
         {"comes to its next picture too early",
          [=](World& w) {
              // The moment has to be reported before the picture, or 1560 would replace 1500 at
              // once.
              moment(2)(w);
              picture(1560)(w);
          },
          "1500 1500 1500 1500 1500 1500"},
         {"which is due", moment(1), "1560 1560 1560 1560 1560 1560"}},
        {{"paused", [](World& w) { w.Play(0, {0}); }, "loading loading loading loading loading loading"},
         {"at a picture", picture(1500), "1500 1500 1500 1500 1500 1500"},
         {"jumps behind the end", jump(0), "1500 1500 1500 1500 loading loading"},
         {"and stays", [](World& w) { w.logic->seeking.clear(); },
          "loading loading loading loading 1500 1500"}},
    };
    for (const auto& steps : cases) {
        // One world for a whole list: each step begins with the picture and the state that the
        // step before it left. A step can't be moved or taken out without changing what the next
        // ones show.
        World world;
        for (const Step& step : steps) {
            SCOPED_TRACE(step.name);
            step.act(world);
            world.Settle();
            std::string looks = world.page->GetLook(0);
            for (int quarter = 0; quarter < 5; ++quarter) {
                world.controller->OnQuarterSecond();
                world.Settle();
                looks += " " + world.page->GetLook(0);
            }
            EXPECT_EQ(looks, step.look);
        }
    }
}

// A disk that fails takes many seconds for the first page of a record.
TEST(PlaybackPictures, SaysThatItLoadsWhileARecordOpens) {
    World world;
    world.logic->fails = [](const std::wstring&) { return true; };
    world.Choose(0, {0});
    // Settle would finish the opening, which fails here. RunAll leaves it pending, so the window
    // is empty at first and says that it loads from the fourth quarter on.
    world.loops.RunAll();
    std::string looks = world.page->GetLook(0);
    for (int quarter = 0; quarter < 5; ++quarter) {
        world.controller->OnQuarterSecond();
        looks += " " + world.page->GetLook(0);
    }
    EXPECT_EQ(looks, "empty empty empty empty loading loading");
    world.Settle();
    EXPECT_EQ(world.page->GetLook(0), "empty") << "when it can't be opened";
}

// ---- Time passes ----

// Players in step, in the place of those that really play: each second the slowest of them goes on, and the
// others keep to it.
class Players {
public:
    explicit Players(World& world) : world_(world) {}

    struct Record {
        int channel;
        std::uint32_t start, end;
        // Where the footage really stops. It can lie before the end in the list, if a file breaks
        // off, or after it, if the end was written by a clock that had been set back.
        std::uint32_t realEnd = 0;  // 0: as the list says
        int type = 0;               // on a disk
    };
    // On a disk they lie in this order.
    void List(const std::vector<Record>& records, bool isOnDisk = false) {
        // Replaces the rows of the page by these records. Everything else in this class counts
        // records in the order given here, while the page counts rows by their start; FindRow
        // leads from the one to the other.
        records_ = records;
        world_.page->rows.clear();
        const auto disk = std::make_shared<std::wstring>(L"disk");
        for (const Record& record : records) {
            RecordRow& row = world_.page->rows.emplace_back();
            row.channel = record.channel;
            row.kibibytes = 1000;
            row.start = CKWDateTime::FromTime(record.start);
            // An end that isn't after the start counts as unknown, and the row gets a date far
            // ahead instead. NoTwoWindowsShowDifferentHours makes such records when a clock goes
            // back by an hour.
            row.isEndKnown = record.end > record.start;
            row.end = row.isEndKnown ? CKWDateTime::FromTime(record.end) : CKWDateTime{2037, 12, 31};
            // The number of the record, which stays with its row when the rows are sorted.
            row.firstCluster = static_cast<std::uint32_t>(world_.page->rows.size() - 1);
            row.diskType = isOnDisk ? record.type : -1;
            // On a disk the rows share one location. Otherwise each record is a file named by its
            // number, which Look reads back from the path of the player.
            row.location = isOnDisk
                               ? disk
                               : std::make_shared<std::wstring>(L"disk/" + std::to_wstring(row.firstCluster));
        }
        // Stable, so that records with the same start keep the order in which they were given. The
        // changes of the clock are looked for last, in rows that are sorted and have their groups.
        std::ranges::stable_sort(world_.page->rows, {}, &RecordRow::start);
        for (int group = 0; RecordRow & row : world_.page->rows) row.group = group++;
        FindClockChanges(world_.page->rows);
    }
    int FindRow(std::size_t record) const {
        const auto found = std::ranges::find(world_.page->rows, record, &RecordRow::firstCluster);
        return static_cast<int>(found - world_.page->rows.begin());
    }

    // False when nothing plays any more.
    bool Second() {
        world_.Settle();
        Look();
        if (playing_.empty()) return false;
        // Behind means later when playing backward, so the code below serves both directions.
        const auto isBehind = [this](std::uint32_t a, std::uint32_t b) {
            return isBackward_ ? a > b : a < b;
        };
        std::optional<std::uint32_t> slowest;
        for (auto& [window, player] : playing_)
            if (!player.hasEnded && (!slowest || isBehind(player.time, *slowest))) slowest = player.time;
        for (auto& [window, player] : playing_) {
            // Only players at the time of the slowest move on. With 1100 and 1102 the first goes
            // to 1101 and the second waits. Slowest can be read here because a player that hasn't
            // ended has set it.
            if (player.hasEnded || isBehind(*slowest, player.time)) continue;
            const Record& record = Get(window);
            player.time += isBackward_ ? -1 : 1;
            // Forward a record is over at its real end if it has one, backward at its start. The
            // player stays in the list, marked as ended, for as long as the logic keeps its window
            // open.
            if (isBackward_ ? player.time > record.start
                            : player.time < (record.realEnd ? record.realEnd : record.end))
                continue;
            player.hasEnded = true;
            world_.End(window);
        }
        // This is the time before the step, so the logic hears the last second of a record even
        // when its player has just ended.
        if (slowest) tell(world_, *slowest);
        world_.Seconds(1);
        return true;
    }

    // "0:3 …": windows with their records.
    std::string Describe() {
        // Windows may have changed since the last second. Look takes that up first, which is why
        // this method can't be const.
        Look();
        std::string text;
        for (const auto& [window, player] : playing_)
            text += (text.empty() ? "" : " ") + std::to_string(window) + ":" + std::to_string(player.record);
        return text;
    }
    // The earliest and the latest of those that play.
    std::pair<std::uint32_t, std::uint32_t> GetTimes() const {
        // If nothing plays this stays at the largest number and 0, and a latest time of 0 is how
        // callers recognize it.
        std::pair<std::uint32_t, std::uint32_t> times{UINT32_MAX, 0};
        for (const auto& [window, player] : playing_) {
            if (player.hasEnded) continue;
            times = {std::min(times.first, player.time), std::max(times.second, player.time)};
        }
        return times;
    }
    // The times of those that play, by their windows.
    std::map<int, std::uint32_t> GetShown() const {
        std::map<int, std::uint32_t> shown;
        for (const auto& [window, player] : playing_)
            if (!player.hasEnded) shown.emplace(window, player.time);
        return shown;
    }
    // Of those that play.
    std::set<std::size_t> GetRecords() const {
        std::set<std::size_t> records;
        for (const auto& [window, player] : playing_)
            if (!player.hasEnded) records.insert(player.record);
        return records;
    }
    const std::set<std::size_t>& Played() const { return played_; }

private:
    struct Player {
        // Tells a player from another one that was opened in the same window since; only the same
        // handle keeps its time.
        PlayHandle handle = 0;
        std::size_t record = 0;
        std::uint32_t time = 0;
        bool hasEnded = false;
    };

    const Record& Get(int window) const { return records_[playing_.at(window).record]; }
    // A real end of 0 or one before the listed end makes no difference here, so a record that
    // breaks off still reports its full length.
    static std::uint32_t LastOf(const Record& record) { return std::max(record.end, record.realEnd); }

    // Brings the list up to date with what the logic asked for and with the players it has now.
    // Second and Describe begin with it, and Second lets the world settle before.
    void Look() {
        // Taken out of the log, so that a seek or a turn takes effect once.
        for (const std::string& request : std::exchange(world_.logic->requests, {})) {
            if (request.starts_with("Task_GroupPlayDirection ")) isBackward_ = request.back() == '0';
            if (!request.starts_with("Task_GroupSeek ")) continue;
            const auto time = static_cast<std::uint32_t>(std::stoul(request.substr(request.find(' '))));
            for (auto& [window, player] : playing_) {
                // A player whose record doesn't reach the time goes to the nearer end of it, and
                // one that had ended plays again. Players opened since the last look aren't in the
                // list yet and get their time below.
                player.time = std::clamp(time, Get(window).start, LastOf(Get(window)));
                player.hasEnded = false;
            }
        }
        // Built anew from the players of the logic, so windows that were closed drop out. Known
        // handles keep their state.
        std::map<int, Player> now;
        for (const auto& [window, player] : world_.logic->players) {
            const auto known = playing_.find(window);
            if (known != playing_.end() && known->second.handle == player.handle) {
                now.insert(*known);
                continue;
            }
            const std::size_t record = std::stoul(Utf8(player.path.substr(player.path.rfind(L'/') + 1)));
            // Starts at the beginning of the record, or later if the logic asked for a later
            // moment.
            now[window] = {player.handle, record, std::max(records_[record].start, player.startAt), false};
            played_.insert(record);
            // A new player reports its range and that its index is complete, as a real one would,
            // before anything else is asked of it.
            world_.Times(window, records_[record].start, LastOf(records_[record]));
            world_.Tell(window, &Answers::OnFileRefFinished, 1);
        }
        playing_ = std::move(now);
    }

    World& world_;
    std::vector<Record> records_;
    std::map<int, Player> playing_;
    std::set<std::size_t> played_;
    bool isBackward_ = false;
};

// All that changes until nothing plays any more, "|" between.
std::string watch(World& world, Players& players) {
    std::string seen, last;
    // Second comes first in the condition, so the last state is examined after everything has
    // ended. The limit stops a group that would play for ever, and the text then tells that it
    // goes on.
    for (int seconds = 0; players.Second() && seconds < 20'000; ++seconds)
        if (const std::string now = players.Describe(); now != last)
            seen += (seen.empty() ? "" : "|") + std::exchange(last, now);
    return seen + "|" + last + (world.controller->IsAtRest() ? "" : " and goes on");
}

TEST(InStep, EveryCameraPlaysWhenItRecorded) {
    struct Case {
        const char* name;
        std::vector<Players::Record> records;
        std::size_t chosen;
        std::string want;
        std::string notice = "";
    };
    for (const Case& c : {
             Case{"each hour, each half hour, now and then",
                  {{2, 900, 1100},
                   {1, 1000, 1400},
                   {2, 1100, 1300},
                   {3, 1150, 1170},
                   {2, 1300, 1500},
                   {1, 1400, 1800}},
                  1,
                  "0:1 1:0|0:1 1:2|0:1 1:2 2:3|0:1 1:2|0:1 1:4|0:5 1:4|0:5|"},
             Case{"one that ends early leaves its window empty, and nobody waits for it",
                  {{1, 1000, 1400, 1100}, {2, 1000, 1400}, {1, 1400, 1500}, {2, 1400, 1500}},
                  1,
                  "0:0 1:1|1:1|0:2 1:3|"},
             Case{"over a time without records",
                  {{1, 1000, 1100}, {2, 1020, 1090}, {2, 9000, 9100}, {1, 9050, 9100}},
                  0,
                  "0:0|0:0 1:1|0:0|1:2|0:3 1:2|"},
             Case{"two records of one hour, beside one who recorded through it",
                  {{1, 3600, 7200}, {2, 3000, 14400}, {1, 7200, 10800}, {1, 7200, 10800}, {1, 10800, 12000}},
                  0,
                  "0:0 1:1|0:2 1:1|0:4 1:1|1:1|",
                  "Several records of this time."},
             Case{"a folder with a shorter and a longer cut of each: the one that was chosen, and then what "
                  "is left",
                  {{1, 1000, 1300}, {2, 1000, 1300}, {1, 1000, 1480}, {2, 1000, 1480}},
                  0,
                  "0:0 1:3|0:2 1:3|"},
             Case{"all cameras change files at once",
                  {{1, 1000, 1100}, {2, 1000, 1100}, {1, 1100, 1200}, {2, 1100, 1200}, {3, 1100, 1200}},
                  0,
                  "0:0 1:1|0:2 1:3 2:4|"},
         }) {
        SCOPED_TRACE(c.name);
        World world;
        Players players(world);
        players.List(c.records);
        world.controller->SetSynPlay(1);
        // The numbers in the expected texts are those of the records in the case, not of rows. In
        // the first case record 1 is chosen at 1000, and record 0, which began at 900, plays
        // beside it from the start: "0:1 1:0".
        world.Play(0, {players.FindRow(c.chosen)});
        EXPECT_EQ(watch(world, players), c.want);
        EXPECT_EQ(world.page->notices, c.notice);
    }
}

// Whatever cameras recorded: time never goes back, all pictures are of the same moment, and none is left out.
TEST(InStep, NothingIsLeftOutAndTimeRunsForward) {
    // A fixed seed makes each run the same, and SCOPED_TRACE names the round that failed. The loop
    // ends with the first failure.
    std::mt19937 random(7);
    const auto below = [&](std::uint32_t count) { return std::uint32_t(random() % count); };
    for (int i = 0; i < 200 && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(i);
        std::vector<Players::Record> records;
        for (int channel = 1; channel <= 4; ++channel) {
            std::uint32_t time = 1000 + below(200);
            for (std::uint32_t count = below(6); count > 0; --count) {
                const std::uint32_t length = 2 + below(200);
                // One record in four breaks off, at the earliest after a second and at the latest
                // at its listed end.
                records.push_back({channel, time, time + length, below(4) ? 0 : time + 1 + below(length)});
                // Half of the records are followed directly by the next one, the others after a
                // gap of less than 300 seconds.
                time += length + (below(2) ? below(300) : 0);
            }
        }
        if (records.empty()) continue;
        // The earliest record has to be number 0, as play starts there and must still reach each
        // of the others.
        std::ranges::sort(records, {}, &Players::Record::start);
        World world;
        Players players(world);
        players.List(records);
        world.controller->SetSynPlay(1);
        world.Play(0, {0});
        std::uint32_t before = 0;
        for (int seconds = 0; players.Second(); ++seconds) {
            ASSERT_LT(seconds, 5000);
            const auto [first, last] = players.GetTimes();
            if (last == 0) continue;  // all have just ended
            EXPECT_GE(first, before);
            // Two seconds of difference are allowed, since a record may be opened shortly before
            // the common time gets to it.
            EXPECT_LE(last, first + 2);
            before = first;
        }
        EXPECT_TRUE(world.controller->IsAtRest());
        // Played is a set, so this means that each record was opened at least once, not that none
        // was opened twice.
        EXPECT_EQ(players.Played().size(), records.size());
    }
}

// Events beside continuous files, and footage that was fetched later: forward and backward each second of a
// camera is seen once, and no window is empty that long.
TEST(InStep, EachSecondIsSeenOnce) {
    std::mt19937 random(11);
    const auto below = [&](std::uint32_t count) { return std::uint32_t(random() % count); };
    for (int i = 0; i < 30 && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(i);
        constexpr std::uint32_t kBegin = 10'000, kEnd = 12'000;
        const bool isOnDisk = below(2);
        // Files last from 200 to 699 seconds. With isByClock all cameras change files at the same
        // times; otherwise the first file of each is shorter by an amount of its own.
        const std::uint32_t file = 200 + below(500), isByClock = below(2);
        std::vector<Players::Record> records;
        for (int channel = 1; channel <= 3; ++channel) {
            const std::uint32_t first = isByClock ? 0 : below(file);
            for (std::uint32_t time = kBegin; time < kEnd;) {
                const std::uint32_t end = std::min(kEnd, time + file - (time == kBegin ? first : 0));
                // One file in six is left out, which makes gaps that only an event may cover.
                if (below(6) != 0) records.push_back({channel, time, end});
                time = end;
            }
            for (std::uint32_t time = kBegin + below(400); time < kEnd; time += 100 + below(400)) {
                // Events last from 20 seconds to 219, and a third of them up to 919, so some go on
                // over a change of files. They never pass the end of the period.
                const std::uint32_t end = std::min(kEnd, time + 20 + below(below(3) ? 200 : 900));
                records.push_back({channel, time, end, 0, 2});
                time = end;
            }
        }
        for (const bool isBackward : {false, true}) {
            SCOPED_TRACE(isBackward);
            World world;
            Players players(world);
            players.List(records, isOnDisk);
            world.controller->SetSynPlay(1);
            const auto begin = std::ranges::min_element(records, {}, &Players::Record::start),
                       end = std::ranges::max_element(records, {}, &Players::Record::end);
            // Forward the record that starts first is chosen, backward the one that ends last.
            // There are events for each camera, so the list isn't empty.
            const auto chosen = static_cast<std::size_t>((isBackward ? end : begin) - records.begin());
            world.Play(0, {players.FindRow(chosen)});
            if (isBackward) {
                // The players have to be known and to have reported their ranges before the seek.
                // It goes to 20 seconds before the end, and some seconds of play there come before
                // the turn.
                players.Second();
                world.controller->Seek(0, end->end - 20);
                for (int seconds = 0; seconds < 3; ++seconds) players.Second();
                EXPECT_EQ(world.controller->SetPlayDirection(0), 0);
                world.page->isReverse = true;
            }
            std::map<int, std::set<std::uint32_t>> seen;  // by windows
            constexpr std::uint32_t kNear = 4;            // seconds: what has just begun is played whole
            for (int seconds = 0; players.Second(); ++seconds) {
                ASSERT_LT(seconds, 5000);
                for (const auto& [window, time] : players.GetShown()) {
                    auto& before = seen[window];
                    // Forward, if 10500 was the latest time so far, 10496 is still tolerated and
                    // 10495 counts as seen again. Backward the same holds from the earliest time.
                    const bool isAgain = !before.empty() && (isBackward ? time > *before.begin() + kNear
                                                                        : time + kNear < *before.rbegin());
                    EXPECT_FALSE(isAgain) << window << ' ' << time << ' ' << players.Describe();
                    before.insert(time);
                }
            }
            EXPECT_TRUE(world.controller->IsAtRest());
            for (const Players::Record& record : records)
                for (std::uint32_t time = record.start; time + kNear < std::min(record.end, end->end - 60);
                     ++time) {
                    const auto& shown = seen[record.channel - 1];
                    // The first time shown from four seconds before this one. If it is more than
                    // four seconds after it, the window was empty or behind for too long.
                    const auto next = shown.lower_bound(time - kNear);
                    EXPECT_TRUE(next != shown.end() && *next <= time + kNear)
                        << record.channel << ' ' << time;
                }
        }
    }
}

// The clock was set back at 03:00, by an hour or by ten minutes. One camera records all the time, one now and
// then, and one began late.
TEST(InStep, NoTwoWindowsShowDifferentHours) {
    for (const auto& [by, endsByNewTime] :
         {std::pair(3600u, false), std::pair(3600u, true), std::pair(600u, false)}) {
        SCOPED_TRACE(by);
        SCOPED_TRACE(endsByNewTime);
        constexpr std::uint32_t kChange = 3 * 3600;
        // With an hour the clock shows 02:00 again, with ten minutes 02:50.
        const std::uint32_t again = kChange - by;
        std::vector<Players::Record> records{
            {1, kChange - 4000, kChange - 2000},
            {2, kChange - 3900, kChange - 3500},
            {1, kChange - 2000, kChange},
            {2, kChange - 1000, kChange - 900},
            {3, kChange - 500, kChange},
            {2, kChange - 300, kChange - 200},
            {1, again, again + 2000},  // from here on the clock shows this time again
            {3, again, again + 2500},
            {2, again + 50, again + 250},
            {2, again + 420, again + 490},
            {1, again + 2000, again + 4000},
            {2, again + 3700, again + 3750},
        };
        constexpr std::size_t kFirstAgain = 6;
        // The end as the recorder wrote it after the change. For a change of an hour that is 7200,
        // before the starts at 8800 and 10300, so List takes these ends for unknown; the real end
        // stays at the change.
        for (Players::Record& each : std::span(records).first(kFirstAgain))
            if (endsByNewTime && each.end == kChange) each.end = again, each.realEnd = kChange;
        World world;
        world.controller->SetSynPlay(1);
        std::mt19937 random(by);
        // Plays from one record in one direction and returns how many different records were
        // opened. The world is shared by the three runs, while the players are made anew for each.
        const auto play = [&](std::size_t from, int forward, bool jumps) {
            Players players(world);
            players.List(records, true);
            world.Play(0, {players.FindRow(from)});
            players.Second();
            if (!forward) world.page->isReverse = world.controller->SetPlayDirection(0) == 0;
            for (int seconds = 1; players.Second() && seconds < 15'000; ++seconds) {
                const std::set<std::size_t> shown = players.GetRecords();
                // The numbers are sorted in the set, so comparing the lowest and the highest is
                // enough: both lie before record 6, or both from there on.
                EXPECT_TRUE(shown.empty() ||
                            (*shown.begin() < kFirstAgain) == (*shown.rbegin() < kFirstAgain))
                    << players.Describe();
                // Every 50 seconds to a moment from 4000 seconds before the change to almost 1000
                // after it. Many of these moments exist twice, and whichever is taken, the windows
                // have to agree.
                if (jumps && seconds % 50 == 0)
                    world.controller->Seek(0, kChange - 4000 + static_cast<std::uint32_t>(random() % 5000));
            }
            return players.Played().size();
        };
        // Without jumps the twelve records are reached from either end. With jumps more than six
        // is enough, which proves that play got to both sides of the change.
        EXPECT_EQ(play(0, 1, false), records.size());
        EXPECT_EQ(play(records.size() - 1, 0, false), records.size());
        EXPECT_GT(play(0, 1, true), kFirstAgain);
        // Times that are there twice because of the clock must not be reported as several records
        // of one time.
        EXPECT_EQ(world.page->notices, "");
    }
}

}  // namespace
