// The play logic over the play library, with a loop of its own for each thread. A worker loop stands in the
// GUI's place, so that the race detector can follow.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWDateTime.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/KWThreadEx.h"
#include "desktop/playmanager/CommonPlayLogic.h"
#include "desktop/playmanager/PlayManager.h"
#include "desktop/vexomodule/PlayModule.h"
#include "infra/Utils/Checksum.h"
#include "qzplay/Src/FileSource/tests/RecordDisk.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

using namespace LumaplayBase;
using namespace std::chrono_literals;

std::wstring clip(const char* name) { return testkit::wide(testkit::clip(name)); }

// A second of a record takes 50 s at this speed, so one of 4 s lasts for 200 s.
constexpr float kSlow = 1.0F / 50;

// When the records were made.
const std::uint32_t kStart = KW_SOFT_BASE::CKWDateTime{2024, 3, 15, 9, 0, 0}.ToTime();

// The checksum of a picture's three planes, the first in full size and the other two at half the
// width and height. A picture of 352 x 288 gives 101376 + 2 * 25344 = 152064 bytes. The result is
// compared with testkit::pictureSums, so the order of planes and rows matters.
std::string sumOf(const platform::Pixels& picture) {
    std::vector<std::uint8_t> bytes;
    for (int i = 0; i < 3; ++i) {
        const int width = picture.width / (i ? 2 : 1), height = picture.height / (i ? 2 : 1);
        for (int y = 0; y < height; ++y) {
            // Rows lie a pitch apart, which can be more than the width. Copying row by row keeps
            // the bytes between them out of the sum, as they aren't part of the picture.
            const std::uint8_t* const row = picture.planes[i] + std::ptrdiff_t{picture.pitches[i]} * y;
            bytes.insert(bytes.end(), row, row + width);
        }
    }
    return Quzon::Infra::md5Hex(bytes);
}

// Notes what the play logic tells.
class Page : public ICommonPlayLogicRet {
public:
    // What was told about one window. `indexed` and `ended` add up over all records played there,
    // so tests that play several compare them with a count.
    struct Window {
        std::string picture;
        int pictures = 0;
        std::uint32_t start = 0, end = 0, position = 0;
        int indexed = 0, ended = 0;
    };
    // All that was told so far. Nothing resets it between records, so a test that waits for
    // something new first notes the old count.
    struct Told {
        std::map<int, Window> windows;
        std::map<int, int> playing, failed;
        std::map<std::string, int> answers;
        int result = 0;  // of the last answer
        std::vector<std::string> events;

        // Looks the name up without adding it: the object is const here, and an entry of 0 would
        // spoil the comparison of whole maps.
        int Count(const char* answer) const {
            const auto found = answers.find(answer);
            return found == answers.end() ? 0 : found->second;
        }
    };

    explicit Page(std::shared_ptr<CCommonPlayLogic> logic) : logic_(std::move(logic)) {}

    // Until it holds. A machine can be very slow.
    bool WaitFor(const std::function<bool(const Told&)>& condition) {
        // The condition runs with the lock held, at first and after each change. It must use the
        // Told it is given: calling Get from it would lock the same mutex twice. False means that
        // 200 s went by without it becoming true.
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, 200s, [&] { return condition(told_); });
    }
    // Returns a copy, so the test can look at it while the loops go on telling.
    Told Get() {
        const std::lock_guard lock(mutex_);
        return told_;
    }
    // Holds up the GUI thread for as long as the test has this lock.
    std::mutex gui;
    // Posted to ML_MAIN while the test holds `gui`, it blocks that loop, and with it all answers
    // and events queued behind it, until the test lets go.
    void Task_Stall() { const std::lock_guard lock(gui); }

private:
    // Changes what was told under the lock and wakes the waiting test after releasing it, so that
    // the test doesn't wake just to wait for the mutex.
    template <typename Change>
    void Note(Change change) {
        {
            const std::lock_guard lock(mutex_);
            change(told_);
        }
        changed_.notify_all();
    }
    // Counts the answer under its name. `result` keeps the newest one alone, whatever was asked.
    void Answer(const char* name, int result) {
        Note([=](Told& told) {
            ++told.answers[name];
            told.result = result;
        });
    }

    // The event names a player, not a window, so the window is asked from the logic. A player that
    // this logic doesn't know is filed under -1. The checksum is made before Note takes the lock,
    // as it goes over the whole picture.
    void OnDDRenderSubWinExFE(PlayHandle player, RENDER_VIDEOINFO picture, std::shared_ptr<void>,
                              RENDER_VIDEOINFO) override {
        const int window = logic_->GetWinIDByHandle(PAGE_MAIN, player);
        const std::string sum = sumOf(picture.picture);
        Note([&](Told& told) {
            told.windows[window].picture = sum;
            ++told.windows[window].pictures;
        });
    }
    void OnFileRefFinished(int window, int indexCreated, PlayHandle) override {
        Note([=](Told& told) { told.windows[window].indexed += indexCreated; });
    }
    void OnFileEnd(int window, PlayHandle) override {
        Note([=](Told& told) {
            ++told.windows[window].ended;
            told.events.push_back("end");
        });
    }
    void OnDeviceError(int, PlayHandle) override {
        Note([=](Told& told) { told.events.push_back("device"); });
    }
    void OnRecordIncomplete(int, PlayHandle) override {
        Note([=](Told& told) { told.events.push_back("incomplete"); });
    }
    void OnPlayTimeInfoChanged(int window, std::uint32_t start, std::uint32_t end, PlayHandle) override {
        Note([=](Told& told) {
            told.windows[window].start = start;
            told.windows[window].end = end;
        });
    }
    void OnPlayPositionChanged(int window, std::uint32_t time, PlayHandle) override {
        Note([=](Told& told) { told.windows[window].position = time; });
    }
    void OnShowPasswordBox(PlayHandle) override {
        Note([=](Told& told) { told.events.push_back("password"); });
    }
    void OnSeekSuccess(int, PlayHandle) override {
        Note([=](Told& told) { told.events.push_back("sought"); });
    }

    void Task_Play_Ret(int result, std::map<int, int> playing, std::map<int, int> failed) override {
        // The maps are noted before the answer is counted. Play waits for that count, so once it
        // returns both maps belong to the new answer.
        Note([&](Told& told) {
            told.playing = playing;
            told.failed = failed;
        });
        Answer("play", result);
    }
    void Task_Stop_Ret(int result, int) override { Answer("stop", result); }
    void Task_SetPlaySpeed_Ret(int result, float) override { Answer("speed", result); }
    void Task_MutePlay_Ret(int result, int) override { Answer("mute", result); }
    void Task_Pause_Ret(int result, int) override { Answer("pause", result); }
    void Task_SnapPicure_Ret(int result, int) override { Answer("snap", result); }
    void Task_OneStepPlay_Ret(int result, int) override { Answer("step", result); }
    void Task_Seek_Ret(int result, int) override { Answer("seek", result); }

    const std::shared_ptr<CCommonPlayLogic> logic_;
    std::mutex mutex_;
    std::condition_variable changed_;
    Told told_;
};

// Each test gets a fresh play logic, a page and four loops with threads of their own. The test's
// thread asks on ML_PLAY and then waits for the page to be told. At the end the port must be free
// again, so a player left open fails the test that left it.
class PlayLogic : public testing::Test {
protected:
    PlayLogic() {
        ::setenv("VAULTINE_SOUND", "virtual", 1);  // nobody shall hear the tests
        // The loops have to be registered before the first Ask below, which posts to one of them.
        for (const int id : {ML_MAIN, ML_PLAY, ML_EXPORT, ML_INDEX}) {
            const auto thread = CKWThreadEx_Qt::Create({LoopKind::Worker, 0});
            EXPECT_EQ(thread->Start(), 0);
            CKWMessageLoopManager::GetInstance()->RegisterLoop(thread->GetLoop(), id);
        }
        Ask(&CCommonPlayLogic::Task_RegisterFeedBackObject, page);
    }
    // The loops stop first, so that no task still uses the page or the logic. The page holds a
    // pointer to the logic, so both are let go before the ports are looked at.
    ~PlayLogic() override {
        EXPECT_TRUE(CKWMessageLoopManager::GetInstance()->StopAllLoops(200'000));
        page.reset();
        logic.reset();
        EXPECT_TRUE(arePortsFree());
    }

    // Fills in the page and posts the call, so requests run in the order in which they were asked,
    // later than this returns. The arguments are taken by value because the caller's own may be
    // gone by then.
    template <typename Method, typename... Arguments>
    void Ask(Method method, Arguments... arguments) {
        KW_POST_TASK(ML_PLAY, logic, method, PAGE_MAIN, std::move(arguments)...);
    }
    // Plays them in the windows from 0 on, so slowly that none ends before the test wants it to.
    void Play(std::vector<std::wstring> records) {
        // Asked before playing, so that the records begin slowly. The speed stays until a test
        // asks for another one, which they do when they want to reach the end.
        Ask(&CCommonPlayLogic::Task_SetPlaySpeed, kSlow);
        std::map<int, int> windows;
        for (int i = 0; i < static_cast<int>(records.size()); ++i) windows[i] = 70 + i;
        const std::vector<VEXO_OBJECT_TYPE> kinds(records.size(), VEXO_OBJECT_ZAV);
        // The count from before, so that a second Play in a test waits for its own answer and not
        // for the first one's. The maps tell which windows play: a record that can't be opened
        // doesn't fail this wait.
        const int played = page->Get().Count("play");
        Ask(&CCommonPlayLogic::Task_Play, windows, kinds, std::move(records));
        // A failed assertion here leaves Play but not the test that called it.
        ASSERT_TRUE(page->WaitFor([=](const Page::Told& told) { return told.Count("play") > played; }));
    }
    // Takes a free port and gives it straight back. Being handed 101, the port of a test's first
    // player, shows that this one is closed.
    static bool arePortsFree() {
        int port = 0;
        return VEXO_GetFreePort(&port) && VEXO_CloseFile(port) && port == 101;
    }

    // Made before the page, which needs it in its constructor, and before the constructor's body
    // starts the loops.
    std::shared_ptr<CCommonPlayLogic> logic = CreatePlayLogic(VEXO_MODULE::CreatePlayModule());
    std::shared_ptr<Page> page = std::make_shared<Page>(logic);
};

using Told = Page::Told;

// Plays three coded forms side by side, with a record that doesn't exist among them, and compares
// each shown picture with those of the bare streams. It seeks while paused, steps forwards and
// backwards, and then lets all three run to their ends.
TEST_F(PlayLogic, ShowsRecordsPictureByPicture) {
    Play({clip("plain.zav"), clip("bframes.zav"), L"/missing.zav", clip("h265.zav")});
    // Window 2 is left out, as its record can't be opened: it has to turn up in `failed` with its
    // value 72 and not disturb the others.
    const std::map<int, std::vector<std::string>> pictures{
        {0, testkit::pictureSums(testkit::clip("plain.h264"))},
        {1, testkit::pictureSums(testkit::clip("bframes.h264"))},
        {3, testkit::pictureSums(testkit::clip("plain.h265"))}};
    const Told answer = page->Get();
    EXPECT_EQ(answer.playing, (std::map<int, int>{{0, 70}, {1, 71}, {3, 73}}));
    EXPECT_EQ(answer.failed, (std::map<int, int>{{2, 72}}));
    // Waits until the condition holds for all three windows at the same moment. A window of which
    // nothing was told yet counts as not ready.
    const auto all = [&](auto condition) {
        return page->WaitFor([&](const Told& told) {
            for (const auto& [window, sums] : pictures)
                if (!told.windows.count(window) || !condition(told.windows.at(window), sums)) return false;
            return true;
        });
    };
    ASSERT_TRUE(all([](const Page::Window& window, const auto&) { return window.indexed && window.start; }));

    // Paused first, so that the sought picture stays on show and each step moves by one picture.
    Ask(&CCommonPlayLogic::Task_Pause, 1);
    for (const auto& [window, sums] : pictures) {
        EXPECT_EQ(page->Get().windows[window].start, kStart);
        Ask(&CCommonPlayLogic::Task_Seek, window, kStart + 2);
    }
    // The records have 25 pictures a second, so second 2 begins with picture 50. `isShown` refers
    // to this variable, and so it follows the steps below.
    std::size_t shown = 50;
    const auto isShown = [&](const Page::Window& window, const auto& sums) {
        return window.picture == sums.at(shown);
    };
    ASSERT_TRUE(all(isShown));
    for (const int forward : {1, 1, 1, 0, 0, 0, 0, 1}) {
        Ask(&CCommonPlayLogic::Task_OneStepPlay, forward);
        // The steps lead over 51, 52, 53, 52, 51, 50 and 49 back to 50. Adding -1 to an unsigned
        // number wraps round and comes out as one less.
        shown += forward ? 1 : -1;
        ASSERT_TRUE(all(isShown)) << shown;
        // Whole seconds: picture 53 lies in second 2, and picture 49 is the one that takes the
        // position back to second 1.
        const std::uint32_t time = kStart + static_cast<std::uint32_t>(shown / 25);
        EXPECT_TRUE(all([=](const Page::Window& window, const auto&) { return window.position == time; }));
    }

    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 4.0F);
    Ask(&CCommonPlayLogic::Task_Pause, 0);
    ASSERT_TRUE(all([](const Page::Window& window, const auto&) { return window.ended > 0; }));
    for (const auto& [window, sums] : pictures) Ask(&CCommonPlayLogic::Task_Stop, window);
    ASSERT_TRUE(page->WaitFor([](const Told& told) { return told.Count("stop") == 3; }));
    // Looked at after the stops were answered, so an end that was told twice by then would show.
    for (const auto& [window, sums] : pictures) EXPECT_EQ(page->Get().windows[window].ended, 1);
}

TEST_F(PlayLogic, StopsWhileTheGuiIsBusy) {
    Play({clip("longgroup.zav")});
    ASSERT_TRUE(page->WaitFor([](const Told& told) { return told.windows.count(0); }));
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 0.5F);
    // Locked before Task_Stall is posted, so that the main loop is sure to block on it.
    std::unique_lock busy(page->gui);
    KW_POST_TASK(ML_MAIN, page, &Page::Task_Stall);
    const int before = page->Get().windows[0].pictures;
    const int played = VEXO_GetPlayedFrames(101);
    while (VEXO_GetPlayedFrames(101) < played + 3) std::this_thread::sleep_for(1ms);  // one waits by now

    Ask(&CCommonPlayLogic::Task_Stop, 0);
    // Waits up to 20,000 * 10 ms = 200 s for the port. The player has to close while the main loop
    // is still blocked; a stop that waited for that loop would never get here.
    for (int i = 0; !arePortsFree(); ++i) {
        ASSERT_LT(i, 20'000);
        std::this_thread::sleep_for(10ms);
    }
    // The stop is done but can't be told yet, because its answer has to pass through the blocked
    // loop.
    EXPECT_EQ(page->Get().Count("stop"), 0);
    busy.unlock();
    ASSERT_TRUE(page->WaitFor([](const Told& told) { return told.Count("stop") > 0; }));
    // One picture may have been on its way when the loop stalled. More would mean that pictures
    // are still shown after the stop.
    EXPECT_LE(page->Get().windows[0].pictures, before + 1);
}

// A bare stream carries no dates, so its time starts at midnight of the current day. The record
// lasts 4 s, and seeking to second 2 has to show picture 2 * 25 = 50.
TEST_F(PlayLogic, CountsFromMidnightWithoutDates) {
    const std::uint32_t before = KW_SOFT_BASE::GetTodayStartTime();
    Play({clip("plain.h264")});
    ASSERT_TRUE(page->WaitFor([](const Told& told) {
        return told.windows.count(0) && told.windows.at(0).indexed && told.windows.at(0).end;
    }));
    const Page::Window window = page->Get().windows[0];
    const auto start = KW_SOFT_BASE::CKWDateTime::FromTime(window.start);
    // Not an exact comparison: `before` was read earlier, and the day may change before the record
    // is opened.
    EXPECT_GE(window.start, before);
    EXPECT_EQ(start.hour + start.minute + start.second, 0);
    EXPECT_EQ(window.end, window.start + 4);

    Ask(&CCommonPlayLogic::Task_Pause, 1);
    Ask(&CCommonPlayLogic::Task_Seek, 0, window.start + 2);
    const std::string wanted = testkit::pictureSums(testkit::clip("plain.h264")).at(50);
    EXPECT_TRUE(page->WaitFor([&](const Told& told) { return told.windows.at(0).picture == wanted; }));
    // Picture 51 still lies in second 2, so the position must not move on.
    Ask(&CCommonPlayLogic::Task_OneStepPlay, 1);
    EXPECT_TRUE(
        page->WaitFor([&](const Told& told) { return told.windows.at(0).position == window.start + 2; }));
}

// Nobody gives a password, and the record plays on to its end all the same. Comparing the whole
// list shows that the question comes once, and before the end.
TEST_F(PlayLogic, AsksForThePasswordOnce) {
    Play({clip("encrypted.zav")});
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 1.0F);
    ASSERT_TRUE(
        page->WaitFor([](const Told& told) { return !told.events.empty() && told.events.back() == "end"; }));
    EXPECT_EQ(page->Get().events, (std::vector<std::string>{"password", "end"}));
}

// Makes a record whose frames are all in place but whose video can't be decoded. It must be
// reported as incomplete, once, and still reach its end.
TEST_F(PlayLogic, TellsWhenNothingOfARecordCanBeShown) {
    std::vector<std::uint8_t> record = testkit::readFile(testkit::clip("plain.zav"));
    const std::array<std::uint8_t, 3> startCode{0, 0, 1};
    // Goes from one start code to the next. The step after each hit moves on by a byte, or the
    // search would find the same one again.
    for (auto at = record.begin();
         (at = std::search(at, record.end(), startCode.begin(), startCode.end())) != record.end(); ++at) {
        constexpr std::uint8_t kUnknownUnit = 0x7F;
        // Changes the byte behind the start code when it lies between 0x41 and 0x68, and leaves
        // others alone. The first check keeps at[3] inside the record when a start code stands at
        // its very end. The size stays the same.
        if (record.end() - at > 3 && at[3] > 0x40 && at[3] < 0x69) at[3] = kUnknownUnit;
    }
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "a.zav", record);
    Play({testkit::wide(folder / "a.zav")});
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 4.0F);
    ASSERT_TRUE(
        page->WaitFor([](const Told& told) { return !told.events.empty() && told.events.back() == "end"; }));
    EXPECT_EQ(page->Get().events, (std::vector<std::string>{"incomplete", "end"}));
}

// A frame that is missing at the end is no news: recorders that lose their power leave such records.
TEST_F(PlayLogic, TellsWhenACopyBrokeOff) {
    using KW_SOFT_BASE::CKWDateTime;
    // Each case cuts a good record, may add zeros, and gives it a name that tells a time span. A
    // record is to be called incomplete when half of it is gone, but not when it is merely shorter
    // than its name tells, or when just the last frame is damaged.
    const std::vector<std::uint8_t> record = testkit::readFile(testkit::clip("plain.zav"));
    const testkit::TempFolder folder;
    struct Case {
        const char* name;
        std::uint32_t seconds;  // that the name tells, an hour later where the camera has another clock
        // How many bytes of the record are kept, and how many zeros follow them.
        std::size_t bytes, zeros;
        bool isIncomplete;
    };
    for (const Case& c : {Case{"recorded less than the name tells", 10, record.size(), 0, false},
                          {"half", 10, record.size() / 2, 0, true},
                          {"half, with another clock", 3610, record.size() / 2, 0, true},
                          {"no last frame, with another clock", 3604, record.size() - 20, 0, false},
                          {"half, and zeros", 10, record.size() / 2, record.size() / 2, true},
                          {"no last frame", 4, record.size() - 20, 0, false},
                          {"zeros in the last frame", 4, record.size() - 20, 5000, false}}) {
        SCOPED_TRACE(c.name);
        std::vector<std::uint8_t> copy = record;
        // Two steps, because the first cuts and the second appends zero bytes. A single resize to
        // the sum would keep the record's own bytes there.
        copy.resize(c.bytes);
        copy.resize(c.bytes + c.zeros);
        // The start is rounded down to a full hour after kStart: 10 s give a name from 9:00:00 to
        // 9:00:10, and 3610 s one from 10:00:00 to 10:00:10. The second doesn't match the times in
        // the record, which begins at 9:00:00.
        const std::wstring name = L"shop_ch1_" +
                                  CKWDateTime::FromTime(kStart + c.seconds / 3600 * 3600).ToDigits() + L"_" +
                                  CKWDateTime::FromTime(kStart + c.seconds).ToDigits() + L".zav";
        const std::filesystem::path file = folder.path() / name;
        testkit::writeFile(file, copy);
        // The page keeps the events of earlier cases, so each case counts from here.
        const std::size_t before = page->Get().events.size();
        Play({testkit::wide(file)});
        Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 4.0F);
        ASSERT_TRUE(page->WaitFor([before](const Told& told) {
            return told.events.size() > before && told.events.back() == "end";
        }));
        // Two events are "incomplete" and "end"; a single one is the end alone.
        EXPECT_EQ(page->Get().events.size() - before, c.isIncomplete ? 2u : 1u);
        // The window is stopped before the next case, and the wait needs the number of stops so
        // far, as for the events above.
        const int stopped = page->Get().Count("stop");
        Ask(&CCommonPlayLogic::Task_Stop, 0);
        ASSERT_TRUE(page->WaitFor([stopped](const Told& told) { return told.Count("stop") > stopped; }));
    }
}

// Plays a record from a disk image and takes the image away in the middle of it. The loss must be
// told as a fault of the device, before the end and not as an incomplete record.
TEST_F(PlayLogic, TellsThatTheDiskIsGoneBeforeTheEnd) {
    const qzplay::RecordDisk disk(testkit::readFile(testkit::clip("longgroup.zav")));
    ::setenv("VAULTINE_DISKS", disk.disk.path().c_str(), 1);
    // Looks for disks again, now that the variable above names the image.
    ASSERT_EQ(VEXO_InitDisk(), 1);
    _FILE_INFO record{};
    std::uint32_t count = 1;
    ASSERT_EQ(
        VEXO_QueryFileList(-1, 0, UINT32_MAX, &count, reinterpret_cast<VEXO_FILE_INFO*>(&record), 0, 0, 0),
        0);
    Play({testkit::wide(std::filesystem::path(qzplay::pathOf(record)))});
    // The disk goes after the index is made and a picture was shown, so the loss hits a record
    // that is well under way.
    ASSERT_TRUE(page->WaitFor([](const Told& told) {
        return told.windows.count(0) && told.windows.at(0).indexed && told.windows.at(0).pictures;
    }));
    // Emptied before it is removed: removing takes away the name alone, and whoever has the file
    // open could read on.
    std::filesystem::resize_file(disk.disk.path(), 0);
    std::filesystem::remove(disk.disk.path());
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 4.0F);
    ASSERT_TRUE(
        page->WaitFor([](const Told& told) { return !told.events.empty() && told.events.back() == "end"; }));
    EXPECT_EQ(page->Get().events, (std::vector<std::string>{"device", "end"}));
    ::unsetenv("VAULTINE_DISKS");
    // Once the variable is gone, looks for disks again, so that later tests in this process don't
    // meet the removed image.
    VEXO_InitDisk();
}

// Three cameras show parts of the same pictures, beginning 0, 3 and 20 seconds after kStart. In a
// group they must show the same moment, paused as well as playing backwards, and afterwards each
// plays for itself again.
TEST_F(PlayLogic, GroupShowsTheSameSecondInAllWindows) {
    Play({clip("camera1.zav"), clip("camera2.zav"), clip("camera3.zav")});
    const std::map<int, int> windows{{0, 70}, {1, 71}, {2, 72}};
    const auto pictures = testkit::pictureSums(testkit::clip("camera.h264"));
    const auto allShow = [&](int second) {
        return page->WaitFor([&](const Told& told) {
            for (const auto& [window, start] : {std::pair{0, 0}, {1, 3}, {2, 20}}) {
                // The picture is counted from the camera's own start. Second 25 means pictures
                // 625, 550 and 125; at second 10 the third camera hasn't begun, and -250 is raised
                // to 0, its first picture. 749 is the last of 30 s.
                const int number = std::clamp((second - start) * 25, 0, 749);
                if (told.windows.at(window).picture != pictures.at(static_cast<std::size_t>(number)))
                    return false;
            }
            return true;
        });
    };
    // The group is formed after all three have an index and a picture, so `at` in the checks above
    // finds an entry for each window.
    ASSERT_TRUE(page->WaitFor([&](const Told& told) {
        return std::ranges::all_of(windows, [&](const auto& window) {
            const auto found = told.windows.find(window.first);
            return found != told.windows.end() && found->second.indexed && found->second.pictures;
        });
    }));
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 1);
    // Turned backwards here, so that after the last seek to second 28 the position has to fall.
    Ask(&CCommonPlayLogic::Task_GroupPlayDirection, 0);
    for (const int second : {25, 10, 28}) {
        SCOPED_TRACE(second);
        Ask(&CCommonPlayLogic::Task_GroupSeek, windows, kStart + static_cast<std::uint32_t>(second));
        Ask(&CCommonPlayLogic::Task_GroupPause, 1);
        EXPECT_TRUE(allShow(second));
    }

    Ask(&CCommonPlayLogic::Task_GroupPlaySpeed, 1.0F);
    Ask(&CCommonPlayLogic::Task_GroupPause, 0);
    EXPECT_TRUE(page->WaitFor([](const Told& told) {
        // The group's position is told under window -1, one for all. That it falls below second 28
        // shows that the group really plays backwards.
        const auto common = told.windows.find(-1);
        return common != told.windows.end() && common->second.position < kStart + 28;
    }));
    // Alone again, each turns round and plays to its end. At that speed a slow computer shows key frames
    // alone.
    Ask(&CCommonPlayLogic::Task_GroupSyn, windows, 0);
    Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 16.0F);
    Ask(&CCommonPlayLogic::Task_SetPlayDirection, 1);
    EXPECT_TRUE(page->WaitFor([&](const Told& told) {
        return std::ranges::all_of(windows, [&](const auto& each) {
            const Page::Window& window = told.windows.at(each.first);
            // 749 is the very last picture and 725 = 29 * 25 the first one of the last second.
            return window.ended && (window.picture == pictures.at(749) || window.picture == pictures.at(725));
        });
    }));
}

// The slice preview has players of its own, and pauses each when it shows what was sought.
TEST_F(PlayLogic, TellsWhenTheSoughtPictureIsShown) {
    // Uses a CPlayManager directly, beside the page's own logic. Events arrive under window 5,
    // with which the player is opened, but its pictures under -1, since the page asks its own
    // logic for the window and that one doesn't know this player.
    const auto manager = std::make_shared<CPlayManager>(VEXO_MODULE::CreatePlayModule());
    const PlayHandle player = manager->CreatePlayObject();
    manager->SetRenderToken(player, page);
    ASSERT_TRUE(manager->Open(player, 5, testkit::clip("plain.zav").string()) && manager->Play(player, 5) &&
                manager->SetSpeed(player, kSlow));
    ASSERT_TRUE(
        page->WaitFor([](const Told& told) { return told.windows.count(5) && told.windows.at(5).indexed; }));
    const auto pictures = testkit::pictureSums(testkit::clip("plain.h264"));
    std::size_t seeks = 0;
    // Jumps forwards and backwards, and to the very beginning. The pictures wanted are 25, 75, 0
    // and 50.
    for (const std::uint32_t second : {1, 3, 0, 2}) {
        SCOPED_TRACE(second);
        ASSERT_TRUE(manager->SeekByTimeAccurate(player, kStart + second));
        // One more event than before. Waiting for it in each round keeps one seek's news from
        // being taken for the next one's.
        ASSERT_TRUE(page->WaitFor([&](const Told& told) { return told.events.size() > seeks; }));
        ++seeks;
        // Play goes on between the event and this question, so a later time is right, too, but an
        // earlier one isn't.
        EXPECT_GE(manager->GetCurrentPlayTime(player), kStart + second);
        manager->Pause(player);
        // Play may have moved on before the pause, so this goes back to the exact picture. No
        // event may follow, or the final list would be longer than the number of accurate seeks.
        manager->SeekByTime(player, kStart + second);  // isn't told
        EXPECT_TRUE(page->WaitFor(
            [&](const Told& told) { return told.windows.at(-1).picture == pictures.at(25 * second); }));
        manager->Resume(player);
    }
    manager->DestroyPlayObject(player);
    EXPECT_EQ(page->Get().events, std::vector<std::string>(seeks, "sought"));
}

// The loudest sample of each file in the folder. Samples begin after 44 bytes of WAV header and
// have 16 bits, low byte first: the bytes 00 and F0 make -4096, a peak of 4096. Files come in no
// fixed order, which doesn't matter where there is just one.
std::vector<int> peaksOf(const std::filesystem::path& folder) {
    std::vector<int> peaks;
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        const auto bytes = testkit::readFile(file);
        int peak = 0;
        for (std::size_t at = 44; at + 1 < bytes.size(); at += 2)
            peak = std::max(peak, std::abs(static_cast<std::int16_t>(bytes[at] | bytes[at + 1] << 8)));
        peaks.push_back(peak);
    }
    return peaks;
}

// Both windows play a record with sound, but just window 1 is opened for it. A volume of 50 leaves
// the tone as recorded, at 4096; 0 silences it and 100 doubles it to 8192. The peak may be off by
// 256.
TEST_F(PlayLogic, OneWindowIsHeardAsLoudAsItIsSet) {
    constexpr int kRecorded = 4096;  // what ffmpeg's tone has
    for (const int volume : {50, 0, 100}) {
        SCOPED_TRACE(volume);
        const testkit::TempFolder folder;
        ::setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
        // Set before the window has a player, so the volume has to last until the record is
        // opened.
        Ask(&CCommonPlayLogic::Task_SetPlayVolume, volume, 1);
        Play({clip("plain.zav"), clip("plain.zav")});
        Ask(&CCommonPlayLogic::Task_OpenAudio, 1);
        Ask(&CCommonPlayLogic::Task_SetPlaySpeed, 1.0F);
        const auto isHeard = [&] {
            std::error_code none;
            // Where the file doesn't exist, file_size gives the largest number there is. Adding 1
            // wraps it to 0, which isn't above 4097, so it counts as not heard yet.
            return std::filesystem::file_size(folder / "heard.wav", none) + 1 >
                   4096 + 1;  // -1: there is none yet
        };
        // Gives up after 200 s without failing here. The checks on the file decide then.
        for (int i = 0; i < 20'000 && !isHeard(); ++i) std::this_thread::sleep_for(10ms);
        const int stops = page->Get().Count("stop");
        for (const int window : {0, 1}) Ask(&CCommonPlayLogic::Task_Stop, window);
        ASSERT_TRUE(page->WaitFor([&](const Told& told) { return told.Count("stop") == stops + 2; }));
        ASSERT_TRUE(arePortsFree());
        const auto peaks = peaksOf(folder.path());
        // A second file would mean that sound was opened more than once, as for window 0.
        ASSERT_EQ(peaks.size(), 1u);
        EXPECT_NEAR(peaks[0], kRecorded * volume / 50, kRecorded / 16);
    }
}

// The window that is heard stays so when the next record follows there.
TEST_F(PlayLogic, RecordsAreHeardFromTheirFirstToTheirLastSample) {
    // Sound is opened once, before the first record, and has to go on with the second. Both are
    // then compared with the tone that they hold, so a sample lost at either end shows.
    const testkit::TempFolder folder;
    ::setenv("VAULTINE_SOUND", ("virtual:" + (folder / "heard.wav").string()).c_str(), 1);
    Ask(&CCommonPlayLogic::Task_OpenAudio, 0);
    for (const int played : {1, 2}) {
        // Asked directly and not through Play, which would slow the records down. The second round
        // starts when the first record has ended, without a stop in between.
        Ask(&CCommonPlayLogic::Task_Play, std::map<int, int>{{0, played}}, std::vector<VEXO_OBJECT_TYPE>{},
            std::vector{clip("plain.zav")});
        ASSERT_TRUE(page->WaitFor([&](const Told& told) {
            const auto window = told.windows.find(0);
            return window != told.windows.end() && window->second.ended == played;
        }));
    }
    Ask(&CCommonPlayLogic::Task_Stop, 0);
    ASSERT_TRUE(page->WaitFor([](const Told& told) { return told.Count("stop") == 1; }));
    // The second record has its sound in a file of its own, heard-2.wav.
    for (const char* const name : {"heard.wav", "heard-2.wav"}) {
        const auto file = testkit::readFile(folder / name);
        std::size_t samples = 0;  // silence isn't from the record
        // Counts the samples that aren't zero. A-law has one byte for each sample and none that
        // stands for zero, so their number must equal the size of the tone's file.
        for (std::size_t at = 44; at + 1 < file.size(); at += 2) samples += file[at] || file[at + 1];
        EXPECT_EQ(samples, testkit::readFile(testkit::clip("tone.alaw")).size()) << name;
    }
}

// An index is kept on a loop of its own, while its player closes and another one takes the port.
TEST_F(PlayLogic, KeepsNoIndexOfAnotherRecord) {
    // Two records take turns in window 0, and each round asks to keep the index under a path of
    // its own, then at once opens the other record. An index taken from the wrong player would
    // have the other record's size.
    const std::wstring records[] = {clip("plain.zav"), clip("numbers.zav")};
    const auto pathOf = [](int i) { return L"/mnt/PhysicalDrive0/PlayLogicTest/" + std::to_wstring(i); };
    constexpr int kRounds = 12;
    for (int i = 0; i < kRounds; ++i) {
        Play({records[i % 2]});
        ASSERT_TRUE(page->WaitFor([i](const Told& told) {
            // The count of indexes grows over the rounds, so in round i the new record is ready
            // when it is above i.
            const auto window = told.windows.find(0);
            return window != told.windows.end() && window->second.indexed > i;
        }));
        Ask(&CCommonPlayLogic::Task_SaveRef, logic->GetPlayer(PAGE_MAIN, 0), pathOf(i));
    }
    Ask(&CCommonPlayLogic::Task_Stop, 0);
    ASSERT_TRUE(page->WaitFor([](const Told& told) { return told.Count("stop") == 1; }));
    // Ends the loop that writes the indexes before their files are read below.
    ASSERT_TRUE(CKWMessageLoopManager::GetInstance()->StopAllLoops(200'000));
    std::set<std::size_t> sizes[2];
    for (int i = 0; i < kRounds; ++i) {
        std::vector<std::uint8_t> index;
        // Even rounds belong to the first record and odd ones to the second. An index that wasn't
        // kept is passed over.
        if (LoadIndexFile(pathOf(i), &index)) sizes[i % 2].insert(index.size());
        std::filesystem::remove(KW_SOFT_BASE::ToUtf8(BuildIndexFilePath(pathOf(i))));
    }
    // At most one size for each record. None is allowed, too, as a player may have closed before
    // its index could be kept.
    EXPECT_LE(sizes[0].size(), 1u);
    EXPECT_LE(sizes[1].size(), 1u);
}

// Whatever is asked, in whatever state, while the GUI thread stalls now and then.
TEST_F(PlayLogic, AnswersEveryRequestOnce) {
    // Sends 200 random steps and counts in `asked` how many answers of each kind are due. Where a
    // step has no answer, as with the direction or the volume, it isn't counted. At the end the
    // page's counts must match exactly.
    const std::wstring records[] = {clip("plain.zav"), clip("h265.zav"), clip("bframes.zav"),
                                    clip("encrypted.zav"), L"/missing.zav"};
    // A fixed seed gives the same numbers on each run, though the threads may still meet
    // differently.
    std::mt19937 random(7);
    const auto upTo = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most + 1)); };
    std::map<std::string, int> asked;
    const testkit::TempFolder folder;
    for (int i = 0; i < 200; ++i) {
        const int window = upTo(3);
        std::map<int, int> windows;
        // The limit is drawn anew on each round and the same window may come up twice, so there
        // are between one and four windows.
        for (int each = 0; each <= upTo(3); ++each) windows[upTo(3)] = each;
        switch (upTo(16)) {
            case 0:
            case 1: {
                std::vector<std::wstring> paths;
                for (std::size_t each = 0; each < windows.size(); ++each) paths.push_back(records[upTo(4)]);
                Ask(&CCommonPlayLogic::Task_Play, windows, std::vector<VEXO_OBJECT_TYPE>{}, paths);
                ++asked["play"];
                break;
            }
            case 2:
                // Called straight from the test's thread, while the request below waits its turn
                // on ML_PLAY.
                logic->StopDisplay(window);
                Ask(&CCommonPlayLogic::Task_Stop, window);
                ++asked["stop"];
                break;
            case 3:
                Ask(&CCommonPlayLogic::Task_Pause, upTo(1));
                ++asked["pause"];
                break;
            case 4:
                // Speeds from -2 to 8, so zero and negative ones are asked for as well and must be
                // answered.
                Ask(&CCommonPlayLogic::Task_SetPlaySpeed, static_cast<float>(upTo(10) - 2));
                ++asked["speed"];
                break;
            case 5:
                Ask(&CCommonPlayLogic::Task_SetPlayDirection, upTo(1));
                break;
            case 6:
                Ask(&CCommonPlayLogic::Task_OneStepPlay, upTo(1));
                ++asked["step"];
                break;
            case 7:
                Ask(&CCommonPlayLogic::Task_Seek, window, kStart + static_cast<std::uint32_t>(upTo(5)));
                ++asked["seek"];
                break;
            case 8:
                Ask(&CCommonPlayLogic::Task_SeekRelativePos, window, static_cast<float>(upTo(10)) / 10);
                ++asked["seek"];
                break;
            case 9:
                Ask(&CCommonPlayLogic::Task_OpenAudio, window);
                Ask(&CCommonPlayLogic::Task_SetPlayVolume, upTo(100), window);
                break;
            case 10:
                Ask(&CCommonPlayLogic::Task_MutePlay, upTo(1), window);
                ++asked["mute"];
                break;
            case 11:
                Ask(&CCommonPlayLogic::Task_GroupSyn, windows, upTo(1));
                // The group's pause is answered like that of a single window, and so is its seek
                // below; both count under the same names.
                Ask(&CCommonPlayLogic::Task_GroupPause, upTo(1));
                ++asked["pause"];
                break;
            case 12:
                Ask(&CCommonPlayLogic::Task_GroupSeek, windows, kStart);
                ++asked["seek"];
                break;
            case 13: {
                // Holds up the main loop for up to 30 ms while the other loops go on. The lock
                // goes at the end of this block, so the next step finds the loop free again.
                const std::lock_guard busy(page->gui);
                KW_POST_TASK(ML_MAIN, page, &Page::Task_Stall);
                std::this_thread::sleep_for(30ms);
                break;
            }
            case 14:
                Ask(&CCommonPlayLogic::Task_SnapPicure, window, testkit::wide(folder / "picture.jpg"),
                    VEXO_MODULE::PM_IMAGE_JPEG);
                ++asked["snap"];
                break;
            default:
                std::this_thread::sleep_for(std::chrono::milliseconds(upTo(20)));
                break;
        }
    }
    // Stops all four windows, whether or not something plays there: each stop is answered, and the
    // port can be free afterwards.
    for (int window = 0; window < 4; ++window) Ask(&CCommonPlayLogic::Task_Stop, window);
    asked["stop"] += 4;
    // Compares whole maps, so an answer of a kind that wasn't asked for counts as wrong, too.
    EXPECT_TRUE(page->WaitFor([&](const Told& told) { return told.answers == asked; }));
    EXPECT_TRUE(arePortsFree());
}

}  // namespace
