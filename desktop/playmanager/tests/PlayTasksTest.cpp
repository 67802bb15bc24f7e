// What the play logic makes of requests and events, in an order that the test chooses.

#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/TimerManager.h"
#include "desktop/base/standin/StandInIndex.h"
#include "desktop/base/standin/StandInLoops.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/playmanager/PlayManager.h"
#include "desktop/vexomodule/standin/StandInPlayModule.h"
#include "testkit/Testkit.h"

namespace {

using namespace LumaplayBase;
using VEXO_MODULE::CStandInPlayer;

// Puts the answers of the play logic into one text, a line each as name, result and value, so that
// a test compares their order along with their content. Pictures and the player's handle are kept
// apart, since they are no part of that text.
struct Page : ICommonPlayLogicRet {
    std::string told;
    PlayHandle player = 0;  // of the last event
    std::vector<int> pictures;
    std::shared_ptr<void> token;  // as long as the last picture is being drawn

    // Maps run in ascending order of windows, so the text is the same each time: windows that play
    // come first with a plus, then the failed ones with a minus. The values in the maps are left
    // out.
    void Task_Play_Ret(int result, std::map<int, int> playing, std::map<int, int> failed) override {
        told += "play " + std::to_string(result);
        for (const auto& [window, value] : playing) told += " +" + std::to_string(window);
        for (const auto& [window, value] : failed) told += " -" + std::to_string(window);
        told += "\n";
    }
    void Task_Stop_Ret(int result, int window) override { Answer("stop", result, window); }
    // The speed is cut to a whole number, so 4.0 reads as 4, while 0.5 would read as 0.
    void Task_SetPlaySpeed_Ret(int result, float speed) override {
        Answer("speed", result, static_cast<int>(speed));
    }
    void Task_OneStepPlay_Ret(int result, int forward) override { Answer("step", result, forward); }
    void Task_Seek_Ret(int result, int window) override { Answer("seek", result, window); }
    void Task_Pause_Ret(int result, int pause) override { Answer("pause", result, pause); }
    void Task_SnapPicure_Ret(int result, int window) override { Answer("snap", result, window); }
    void Task_SetFisheyeParameter_Ret(int result) override { Answer("fisheye", result, 0); }

    void OnFileRefFinished(int, int, PlayHandle handle) override { player = handle; }
    // The time stands first and the window second: "position 20 3" is second 20 in window 3.
    // Window -1 stands for the group.
    void OnPlayPositionChanged(int window, std::uint32_t time, PlayHandle) override {
        Answer("position", static_cast<int>(time), window);
    }
    // Here too the window comes last, so "moment 0 1" says 0 about window 1.
    void OnMomentChanged(int window, int isShown, PlayHandle) override { Answer("moment", isShown, window); }
    // Keeping the token tells the sender that the picture is still in use. A test that wants the
    // next picture has to let go of it first.
    void OnDDRenderSubWinExFE(PlayHandle, RENDER_VIDEOINFO shown, std::shared_ptr<void> until,
                              RENDER_VIDEOINFO) override {
        // The offset is the pitch of the picture that arrives, so the marked byte is found even if
        // its rows are spaced differently from those sent.
        pictures.push_back(shown.picture.planes[2][shown.picture.pitches[2]]);  // in the second row
        token = until;
    }

private:
    void Answer(const char* name, int result, int value) {
        told += std::string(name) + " " + std::to_string(result) + " " + std::to_string(value) + "\n";
    }
};

class PlayTasks : public testing::Test {
protected:
    // The page is registered before any request, so that even the first answer reaches it. The
    // members below are already built when this body runs.
    PlayTasks() { Ask(&CCommonPlayLogic::Task_RegisterFeedBackObject, page); }

    // Carries it out, with all that follows.
    template <typename Method, typename... Arguments>
    void Ask(Method method, Arguments... arguments) {
        // The arguments are owned by this call and moved into the task, so nothing of the caller's
        // has to live until the loop runs. Tests that need to stop halfway post for themselves and
        // run single loops.
        KW_POST_TASK(ML_PLAY, logic, method, PAGE_MAIN, std::move(arguments)...);
        loops.RunAll();
    }
    // Paths go to windows in ascending order of window: with windows 0 and 1, the first path
    // belongs to 0. A window without a path is counted as failed.
    void Play(std::map<int, int> windows, std::vector<std::wstring> paths) {
        Ask(&CCommonPlayLogic::Task_Play, std::move(windows), std::vector<VEXO_OBJECT_TYPE>(),
            std::move(paths));
    }
    // Empties the text as it hands it over, so each check sees just what came since the last one.
    std::string Told() { return std::exchange(page->told, {}); }
    // The place counts the players that exist now, not the windows, and shifts when an earlier
    // player goes. A place without a player throws instead of reading past the end.
    CStandInPlayer& Player(std::size_t place = 0) { return *module->players.at(place); }

    // Members are built in this order and destroyed in reverse. The loops therefore exist before
    // the module and the logic and outlive them, and the module is there when the logic is made
    // from it.
    CStandInLoops loops;
    std::shared_ptr<VEXO_MODULE::CStandInPlayModule> module =
        std::make_shared<VEXO_MODULE::CStandInPlayModule>();
    std::shared_ptr<CCommonPlayLogic> logic = CreatePlayLogic(module);
    std::shared_ptr<Page> page = std::make_shared<Page>();
};

TEST_F(PlayTasks, KeepPlayersOnlyWhereRecordsPlay) {
    // The module asks this with the name of a call and the path of the record; false makes that
    // call fail.
    module->permits = [&](const std::string& call, const std::string& path) {
        EXPECT_TRUE(path != "next" || module->players.size() == 1) << "who played there before is still open";
        // The two fail at different points: "missing" is refused at whatever is asked first, while
        // "damaged" opens and is refused when it is to play. Neither may leave a player behind.
        return path != "missing" && !(call == "Play" && path == "damaged");
    };
    Play({{0, 7}, {1, 7}, {2, 7}, {3, 7}}, {L"first", L"missing", L"damaged"});
    // Window 3 fails because there are three paths for four windows. One window that plays is
    // enough for result 1.
    EXPECT_EQ(Told(), "play 1 +0 -1 -2 -3\n");
    // Ends the test here if it fails, since the next lines need that one player.
    ASSERT_EQ(module->players.size(), 1u);
    // The handle is not in the answer to the request, so the page learns it from an event.
    Player().listener.OnFileRefFinished(1);
    loops.RunAll();
    EXPECT_EQ(logic->GetWinIDByHandle(PAGE_MAIN, page->player), 0);

    Play({{0, 8}}, {L"next"});
    EXPECT_EQ(Player().path, "next");
    // The old handle must not lead to window 0, although a new record plays there.
    EXPECT_EQ(logic->GetWinIDByHandle(PAGE_MAIN, page->player), -1);
    Ask(&CCommonPlayLogic::Task_Stop, 0);
    // The second stop finds nothing playing and is answered with 0.
    Ask(&CCommonPlayLogic::Task_Stop, 0);
    EXPECT_EQ(Told(), "play 1 +0\nstop 1 0\nstop 0 0\n");
    EXPECT_TRUE(module->players.empty());
}

TEST_F(PlayTasks, TellThatADiskIsGone) {
    module->permits = [&](const std::string& call, const std::string& path) {
        // Marks the newest player, the one now being opened, as one whose record is gone. The mark
        // alone refuses nothing: the first record on that disk still plays.
        if (call == "Open" && path.starts_with("/mnt"))
            module->players.back()->record = VEXO_MODULE::RECORD_GONE;
        return !path.ends_with("gone");
    };
    Play({{0, 7}, {1, 7}}, {L"/home/gone", L"first"});
    Play({{0, 7}, {1, 7}, {2, 7}},
         {L"/mnt/PhysicalDrive0/first", L"/mnt/PhysicalDrive0/gone", L"/mnt/PhysicalDrive0/gone"});
    // A refused record without the mark leaves the result at 1. With the mark it becomes -1, even
    // though window 0 plays.
    EXPECT_EQ(Told(), "play 1 +1 -0\nplay -1 +0 -1 -2\n");
}

// Whoever wants one moment sees no other before.
TEST_F(PlayTasks, RecordsGoWhereTheyBeginBeforeTheyPlay) {
    std::vector<std::uint32_t> times;
    module->permits = [&](const std::string& call, const std::string&) {
        // Notes where the player stands at the very moment it is told to play, so a jump made
        // after that would show up as 0.
        if (call == "Play") times.push_back(Player().time);
        return true;
    };
    // Asked before anything plays in window 0. The start holds for one record: "a" begins at 500
    // and "b" at 0 again.
    Ask(&CCommonPlayLogic::Task_PlayFrom, 0, 500u);
    Play({{0, 0}}, {L"a"});
    Play({{0, 0}}, {L"b"});
    EXPECT_EQ(times, (std::vector<std::uint32_t>{500, 0}));
}

TEST_F(PlayTasks, SpeedHoldsForLaterRecords) {
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 4.0F);
    // A refused speed must not replace the one that holds, so the later player gets 4 and not -2.
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, -2.0F);
    Play({{0, 0}}, {L"a"});
    EXPECT_EQ(Told(), "speed 1 4\nspeed 0 -2\nplay 1 +0\n");
    EXPECT_EQ(Player().speed, 4);
}

TEST_F(PlayTasks, KeyFramesAloneKeepToTheSpeedOnASlowComputer) {
    const auto manager = std::make_shared<CPlayManager>(module);
    // The order of creation matters: the slow one is Player(0) and the fast one Player(1) in the
    // checks below.
    const PlayHandle slow = manager->CreatePlayObject(), fast = manager->CreatePlayObject();
    manager->Open(slow, 1, "slow");
    manager->Open(fast, 2, "fast");
    // Who shows key frames alone when the first one could be as fast as that.
    const auto at = [&](float possible) {
        // Sets what the first player could manage, lets the timer judge once, and returns the
        // outcome for both. What was decided earlier counts as well, so the calls below depend on
        // their order.
        Player(0).possibleSpeed = possible;
        manager->Task_OnTimer();
        return std::pair(Player(0).keyFramesOnly, Player(1).keyFramesOnly);
    };
    const std::pair nobody(false, false), first(true, false), both(true, true);
    // Far above any speed used here, so the second player never falls short by itself.
    Player(1).possibleSpeed = 20;
    EXPECT_EQ(at(0.5F), nobody) << "at normal speed";
    manager->SetPace(8);
    EXPECT_EQ(at(0), nobody) << "nobody knows yet";
    // At a pace of 8, a possible 7 does not yet start key frames, but 6 does.
    EXPECT_EQ(at(7), nobody) << "nearly enough";
    EXPECT_EQ(at(6), first);
    // The same 7 that started nothing before does not end it either. Only the full 8 brings back
    // the other frames, which keeps the picture from switching to and fro.
    EXPECT_EQ(at(7), first) << "it would soon be too slow again";
    EXPECT_EQ(at(8), nobody) << "the shortage has passed";
    EXPECT_EQ(at(4), first);
    // Setting the same pace again must not reset the decision; no timer runs in between that could
    // restore it.
    manager->SetPace(8);
    EXPECT_TRUE(Player(0).keyFramesOnly) << "that is no other speed";
    manager->SetPace(4);
    EXPECT_EQ(at(4), nobody);
    manager->SetGroupSyn(1);
    // In step, 3 of 4 is too slow for the first player, and the second follows although it could
    // do 20.
    EXPECT_EQ(at(3), both) << "who is in step waits for the slow one";
    EXPECT_EQ(at(4), nobody);

    EXPECT_EQ(at(3), both);
    // With the slow player gone the fast one moves up to place 0, so Player(1) below is the new
    // one.
    manager->DestroyPlayObject(slow);
    const PlayHandle next = manager->CreatePlayObject();
    manager->Open(next, 1, "next");
    // Asked directly, without waiting for the timer: the new record in window 1 takes over what
    // was decided for that window.
    manager->KeepPace(next);
    EXPECT_TRUE(Player(1).keyFramesOnly) << "in the same window";
}

TEST_F(PlayTasks, TracksHoldForLaterRecords) {
    Play({{0, 0}}, {L"a"});
    Ask(&CCommonPlayLogic::Task_ShowTrace, 5);
    // This player is created after the request and still has to get the 5; the 0 further down must
    // reach both.
    Play({{1, 0}}, {L"b"});
    for (const CStandInPlayer* player : module->players) EXPECT_EQ(player->tracks, 5);
    Ask(&CCommonPlayLogic::Task_ShowTrace, 0);
    for (const CStandInPlayer* player : module->players) EXPECT_EQ(player->tracks, 0);
}

TEST_F(PlayTasks, EveryPlayerGetsTheViewOfAFisheye) {
    const auto ask = [&] {
        Ask(&CCommonPlayLogic::Task_SetFisheyeParameter, VEXO_MODULE::FISHEYE_MOUNT_FLOOR,
            VEXO_MODULE::FISHEYE_CALIBRATMODE{10}, 640, 480);
        return Told();
    };
    EXPECT_EQ(ask(), "fisheye 1 0\n");  // nobody refuses
    Play({{0, 0}, {1, 0}}, {L"a", L"b"});
    // Drops the answer to the play request, so that the next check sees the fisheye alone.
    Told();
    // The first player refuses. The second must get its view all the same, though the answer as a
    // whole is then 0.
    module->permits = [](const std::string& call, const std::string& path) {
        return call != "SetFisheyeParameter" || path != "a";
    };
    EXPECT_EQ(ask(), "fisheye 0 0\n");
    // Still zeros, so the view asked for before anything played was not kept for later records,
    // unlike speed and tracks.
    EXPECT_EQ(Player(0).fisheye, (std::array<int, 4>{}));
    EXPECT_EQ(Player(1).fisheye, (std::array<int, 4>{3, 10, 640, 480}));
}

// A folder that hangs holds up the snapshots alone.
TEST_F(PlayTasks, SnapshotsAreSavedAside) {
    const testkit::TempFolder folder;
    Play({{0, 0}}, {L"a"});
    Player().time = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 2}.ToTime();
    // Posts without running a loop, so that several snapshots are waiting at once.
    const auto snap = [&](int window, const char* name) {
        KW_POST_TASK(ML_PLAY, logic, &CCommonPlayLogic::Task_SnapPicure, PAGE_MAIN, window,
                     testkit::wide(folder / name), VEXO_MODULE::PM_IMAGE_JPEG);
    };
    // The player stands at 09:00:02, and the time in a name is replaced by that. Both timed names
    // thus become 20240315090002_17, and the second gets [1] instead of overwriting the first. A
    // name without a time stays as it is.
    for (const char* name : {"20240315090000_17.jpg", "20240315090001_17.jpg", "door.jpg"}) snap(0, name);
    snap(1, "none.jpg");
    KW_POST_TASK(ML_PLAY, logic, &CCommonPlayLogic::Task_Pause, PAGE_MAIN, 1);
    // Runs the play and main loops alone. The pause, posted last, is already answered, while the
    // snapshots have neither answered nor written a file.
    loops.Run(ML_PLAY);
    loops.Run(ML_MAIN);
    const std::string told = Told();
    EXPECT_NE(told.find("pause 1 1"), std::string::npos);
    EXPECT_EQ(told.find("snap"), std::string::npos);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    loops.RunAll();
    EXPECT_EQ(Told(), "snap 1 0\nsnap 1 0\nsnap 1 0\nsnap 0 1\n");
    for (const char* name : {"20240315090002_17.jpg", "20240315090002_17[1].jpg", "door.jpg"})
        EXPECT_EQ(testkit::readFile(folder / name).size(), 3u) << name;
    // Window 1 plays nothing, so its snapshot is answered with 0 and leaves no empty file.
    EXPECT_FALSE(std::filesystem::exists(folder / "none.jpg"));
}

TEST_F(PlayTasks, StepsWaitForNoIndex) {
    Play({{0, 0}, {1, 0}}, {L"a", L"b"});
    // One window in the group of requests has no finished index; the step is answered with 1
    // nonetheless.
    Player(1).indexFinished = 0;
    Ask(&CCommonPlayLogic::Task_OneStepPlay, 1);
    Player(1).indexFinished = 1;
    Ask(&CCommonPlayLogic::Task_OneStepPlay, 0);
    EXPECT_EQ(Told(), "play 1 +0 +1\nstep 1 1\nstep 1 0\n");
    // One step forward and one back cancel out.
    EXPECT_EQ(Player(0).steps, 0);
}

TEST_F(PlayTasks, IndexIsThereTheNextTime) {
    const testkit::TempFolder folder;
    const std::wstring record = testkit::wide(folder / "a.zav");
    testkit::writeFile(folder / "a.zav", std::array<std::uint8_t, 5>{});
    Play({{0, 0}}, {record});
    const std::vector<std::uint8_t> index = StandInIndex(7);
    Player().index = index;
    // Brings the handle to the page, which the request to save needs.
    Player().listener.OnFileRefFinished(1);
    loops.RunAll();
    Ask(&CCommonPlayLogic::Task_SaveRef, page->player, record);

    // When the record is opened again the new player must already hold the index, so it has to be
    // handed over before opening, not after.
    module->permits = [&](const std::string& call, const std::string&) {
        EXPECT_TRUE(call != "Open" || Player().index == index);
        return true;
    };
    // Removes the first player, so that Player() in the check above means the new one and not the
    // one that was given its index by hand.
    Ask(&CCommonPlayLogic::Task_Stop, 0);
    Play({{0, 0}}, {record});
    // Removed by its own path, so that no index stays behind for a later run.
    std::filesystem::remove(KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(record)));
}

TEST_F(PlayTasks, PicturesComeOneAtATimeAndTheNewestFollows) {
    Play({{0, 0}}, {L"a"});
    std::vector<std::uint8_t> bytes(1000);
    const auto show = [&](std::uint8_t number) {
        // Planes with gaps, in a size that halves to fractions.
        const platform::Pixels picture{.format = platform::PixelFormat::YV12,
                                       .width = 15,
                                       .height = 5,
                                       .planes = {&bytes[0], &bytes[200], &bytes[400]},
                                       .pitches = {20, 10, 11}};
        // Byte 411 is 400 + 11, the start of the second row in the third plane, which is the byte
        // the page reads.
        bytes[411] = number;
        Player().listener.DDrawRenderFE(picture);
    };
    // Three pictures before any loop runs become one, the newest.
    for (const std::uint8_t number : {1, 2, 3}) show(number);
    loops.RunAll();
    EXPECT_EQ(page->pictures, (std::vector<int>{3}));
    // The page still holds the token of picture 3, so neither of these is delivered. Letting go
    // brings 5 at once, and 4 is dropped.
    for (const std::uint8_t number : {4, 5}) show(number);
    loops.RunAll();
    EXPECT_EQ(page->pictures, (std::vector<int>{3}));
    page->token.reset();
    loops.RunAll();
    EXPECT_EQ(page->pictures, (std::vector<int>{3, 5}));

    // The page has to be free here, or a held token would keep 6 and 7 back and the test would
    // prove nothing about StopDisplay.
    page->token.reset();
    show(6);
    // Comes between a picture that is waiting and one that arrives later; neither may be shown.
    logic->StopDisplay(0);
    show(7);
    loops.RunAll();
    EXPECT_EQ(page->pictures, (std::vector<int>{3, 5}));
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which end where memory does
TEST_F(PlayTasks, PicturesWithoutMemoryAreLeftOut) {
    Play({{0, 0}}, {L"a"});
    std::array<std::uint8_t, 100> bytes{};
    // A side of 1 << 30 means 2^60 bytes for the first plane alone, which cannot be had. The small
    // picture afterwards must still arrive, so the failure may not block the display.
    for (const int side : {1 << 30, 2}) {
        const platform::Pixels picture{.format = platform::PixelFormat::YV12,
                                       .width = side,
                                       .height = side,
                                       .planes = {bytes.data(), bytes.data(), bytes.data()},
                                       .pitches = {2, 1, 1}};
        Player().listener.DDrawRenderFE(picture);
        loops.RunAll();
        EXPECT_EQ(page->pictures.size(), side == 2 ? 1u : 0u);
    }
}
#endif

TEST_F(PlayTasks, WindowsLeaveTheirGroupBeforeTheyClose) {
    const std::map<int, int> windows{{0, 0}, {1, 0}, {2, 0}};
    // Two paths for three windows: window 2 stays empty and must not become a member of the group.
    Play(windows, {L"a", L"b"});
    // There is no group in step yet, so this is answered with 0 and no position. The same request
    // after Task_GroupSyn succeeds and tells position 60.
    Ask(&CCommonPlayLogic::Task_GroupSeek, windows, 50u);
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    Ask(&CCommonPlayLogic::Task_GroupSeek, windows, 60u);
    Ask(&CCommonPlayLogic::Task_GroupPause, 1);
    Ask(&CCommonPlayLogic::Task_GroupPlaySpeed, 2.0F);
    EXPECT_EQ(Told(),
              "play 1 +0 +1 -2\nseek 0 0\nseek 1 0\nposition 60 -1\npause 1 1\nposition 60 -1\nspeed 1 2\n");
    const auto& group = *module->groups.at(0);
    EXPECT_EQ(group.members.size(), 2u);
    EXPECT_EQ(group.time, 60u);
    // Stopping one window takes just that one out of the group; the other stays a member until the
    // group is dissolved.
    Ask(&CCommonPlayLogic::Task_Stop, 1);
    EXPECT_EQ(group.members, (std::vector<VEXO_MODULE::CVexoModule*>{&Player()}));
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 0);
    EXPECT_TRUE(group.members.empty());
    EXPECT_FALSE(group.open);
}

TEST_F(PlayTasks, PositionsAreThoseOfWindowsOrTheirGroup) {
    const auto manager = std::make_shared<CPlayManager>(module);
    const PlayHandle player = manager->CreatePlayObject();
    manager->SetRenderToken(player, page);
    manager->Open(player, 3, "a");
    manager->CreateGroup();
    manager->SetListener(page);
    for (const int inStep : {0, 1}) {
        manager->SetGroupSyn(inStep);
        // Time 0 means that no position is known, so the first run of the timer tells nothing.
        Player().time = module->groups.at(0)->time = 0;  // none yet
        manager->Task_OnTimer();
        Player().time = 20;
        // Different from the player's 20, so the text shows whose time was taken: the window's own
        // when alone, the group's when in step.
        module->groups.at(0)->time = 30;
        manager->Task_OnTimer();
    }
    loops.RunAll();
    EXPECT_EQ(Told(), "position 20 3\nposition 30 -1\n");
    // A handle that belongs to no player is answered with 502.
    EXPECT_EQ(manager->GetPlayPort(player + 1'000), 502);
}

TEST_F(PlayTasks, AnotherSecondIsToldWithItsFirstPicture) {
    // There is one timer for the whole process, so the interval changed here is set to 1001 again
    // at the end, or later tests would run with it.
    auto& timer = *KW_SOFT_BASE::CTimerManager::GetInstance();
    timer.SetInterval(~0u);  // never
    const std::map<int, int> windows{{0, 0}};
    Play(windows, {L"a"});
    std::array<std::uint8_t, 100> bytes{};
    const platform::Pixels picture{.format = platform::PixelFormat::YV12,
                                   .width = 2,
                                   .height = 2,
                                   .planes = {bytes.data(), bytes.data(), bytes.data()},
                                   .pitches = {2, 1, 1}};
    const auto show = [&](std::vector<std::uint32_t> times) {
        for (const std::uint32_t time : times) {
            Player().time = time;
            Player().listener.DDrawRenderFE(picture);
            loops.RunAll();
        }
        return Told();
    };
    // A position is told when the second differs from the last one told, also when it goes back
    // from 21 to 20.
    EXPECT_EQ(show({20, 20, 21, 21, 20}), "play 1 +0\nposition 20 0\nposition 21 0\nposition 20 0\n");
    // However many come before the play loop has time for them, it hears of one.
    for (std::uint32_t time = 30; time < 90; ++time) {
        Player().time = time;
        Player().listener.DDrawRenderFE(picture);
    }
    loops.RunAll();
    EXPECT_EQ(Told(), "position 89 0\n");
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    module->groups.at(0)->time = 21;
    EXPECT_EQ(show({21, 21}), "position 21 -1\n");
    timer.SetInterval(1001);
}

TEST_F(PlayTasks, TellNoPositionOnTheWay) {
    auto& timer = *KW_SOFT_BASE::CTimerManager::GetInstance();
    timer.SetInterval(~0u);  // never
    const std::map<int, int> windows{{0, 0}, {1, 0}};
    Play({{0, 0}}, {L"a"});
    Player().time = 20;
    // Sound is the trigger here instead of a picture; both lead to the same check for a new
    // second.
    const auto play = [&](bool isSeeking) {
        Player().isSeeking = isSeeking;
        Player().listener.OnSound();
        loops.RunAll();
        return Told();
    };
    EXPECT_EQ(play(false), "play 1 +0\nposition 20 0\n");
    // Seeks to the very second that was told last, the case in which comparing seconds alone would
    // keep silent after arrival.
    Ask(&CCommonPlayLogic::Task_Seek, 0, 20u);
    EXPECT_TRUE(logic->IsSeeking(0));
    EXPECT_EQ(play(true), "seek 1 0\n");
    Ask(&CCommonPlayLogic::Task_Pause, 1);
    EXPECT_EQ(Told(), "pause 1 1\n");
    // The seek makes the last told second count as unknown, so 20 is told again on arrival, and
    // after that not a second time.
    EXPECT_EQ(play(false), "position 20 0\n") << "the second of before";
    EXPECT_EQ(play(false), "");
    // A refused seek never leaves, so the position is told right away, where the player still is.
    module->permits = [](const std::string& call, const std::string&) { return call != "Seek"; };
    Ask(&CCommonPlayLogic::Task_Seek, 0, 30u);
    EXPECT_EQ(Told(), "seek 0 0\nposition 20 0\n") << "it stays";

    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    module->groups.at(0)->time = 21;
    // While a member is on its way the group's position is told, but not whether that member has
    // the moment. That follows with the first check after it has arrived.
    Player().isSeeking = true;
    Ask(&CCommonPlayLogic::Task_GroupSeek, windows, 60u);
    EXPECT_EQ(Told(), "seek 1 0\nposition 60 -1\n") << "whether that is its moment shows when it is there";
    Player().isSeeking = false;
    Ask(&CCommonPlayLogic::Task_GroupPause, 1);
    EXPECT_EQ(Told(), "pause 1 1\nposition 60 -1\nmoment 0 0\n");
    timer.SetInterval(1001);
}

TEST_F(PlayTasks, TellTheTimeOfThePicturesInStep) {
    const std::map<int, int> windows{{0, 0}, {1, 0}, {2, 0}};
    Play(windows, {L"a", L"b", L"c"});
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    module->groups.at(0)->time = 50;
    struct Case {
        const char* name;
        std::array<std::uint32_t, 3> times;
        const char* told;
    };
    Told();
    // The group stands at 50. Players close to it count, and the slowest of them gives the
    // position: 51 and 51 give 51, 51 and 50 give 50. The one at 90 is left out, and if all are at
    // 90 the group's own 50 is told.
    for (const Case& c : {Case{"where the slowest is now", {51, 51, 90}, "pause 1 1\nposition 51 -1\n"},
                          Case{"one goes ahead", {51, 50, 90}, "pause 1 1\nposition 50 -1\n"},
                          Case{"none is there yet", {90, 90, 90}, "pause 1 1\nposition 50 -1\n"}}) {
        SCOPED_TRACE(c.name);
        for (int i = 0; i < 3; ++i) Player(i).time = c.times[static_cast<std::size_t>(i)];
        Ask(&CCommonPlayLogic::Task_GroupPause, 1);
        const std::string told = Told();
        // Cuts off the lines about moments. Without any, find returns npos and the whole text is
        // kept.
        EXPECT_EQ(told.substr(0, told.find("moment")), c.told);
    }
}

TEST_F(PlayTasks, TellWhoHasNothingOfTheGroupsMoment) {
    const std::map<int, int> windows{{0, 0}, {1, 0}};
    Play(windows, {L"a", L"b"});
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    Player(0).time = 50;
    Player(1).time = 90;
    Ask(&CCommonPlayLogic::Task_GroupSeek, windows, 50u);
    Ask(&CCommonPlayLogic::Task_GroupPause, 1);
    // Window 1 stands at 90 while the group is at 50, so it is told with 0. The pause does not
    // repeat that, because only changes are told.
    EXPECT_EQ(Told(), "play 1 +0 +1\nseek 1 0\nposition 50 -1\nmoment 0 1\npause 1 1\nposition 50 -1\n");
    // Now the roles are swapped: window 0 at 50 loses the moment and window 1 at 90 gains it.
    module->groups.at(0)->time = 90;
    Ask(&CCommonPlayLogic::Task_GroupPause, 1);
    EXPECT_EQ(Told(), "pause 1 1\nposition 90 -1\nmoment 0 0\nmoment 1 1\n");
    // Both cameras took their last pictures at 50 and 30, and the next ones will come at 110.
    for (int i = 0; i < 2; ++i) Player(i).hasPictureAt = [](std::uint32_t time) { return time < 110; };
    module->groups.at(0)->time = 100;
    Player(1).time = 110;
    Ask(&CCommonPlayLogic::Task_GroupPause, 1);
    // Window 0 shows its last picture, which holds until 110, so it counts as 1 at moment 100.
    // Window 1 has a picture for 100 too, but already stands at 110, and is told with 2.
    EXPECT_EQ(Told(), "pause 1 1\nposition 100 -1\nmoment 1 0\nmoment 2 1\n");
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 0);
    // Outside the group window 1 goes back from 2 to 1. Window 0 is already at 1, so nothing is
    // told about it.
    EXPECT_EQ(Told(), "moment 1 1\n");
}

}  // namespace
