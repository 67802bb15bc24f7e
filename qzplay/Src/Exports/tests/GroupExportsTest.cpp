// Several records in step, through the exported functions alone.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <functional>
#include <initializer_list>
#include <map>
#include <mutex>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "qzplay/include/vexo.h"
#include "testkit/RecordFrames.h"
#include "testkit/RecordWithSound.h"
#include "testkit/Testkit.h"

namespace {

using namespace std::chrono_literals;

constexpr uintptr_t kNoWindowInTime = static_cast<uintptr_t>(-1);

using testkit::waitFor;

// Seconds are counted from the beginning of the first record.
class PlayGroup : public testing::Test {
protected:
    using Seconds = std::map<int, int>;  // that ports show

    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }  // nobody shall hear the tests
    ~PlayGroup() override {
        EXPECT_EQ(VEXO_ClosePlayGroup(group), 1);
        for (int port = 1; port < 20; ++port) VEXO_CloseFile(port);
    }

    // With its index: seeks then find the very picture. It hardly moves before it is in the group.
    void play(int port, const char* record) {
        static std::atomic<int> indexed;
        indexed = 0;
        VEXO_SetFileRefCallBackEx(
            port, [](int, int, intptr_t) { ++indexed; }, 0);
        VEXO_SetVisibleDecodeCallBack(port, onShown, reinterpret_cast<intptr_t>(this));
        ASSERT_EQ(VEXO_OpenFile(port, testkit::clip(record).c_str()), 1);
        ASSERT_TRUE(waitFor([] { return indexed > 0; }));
        ASSERT_EQ(VEXO_Play(port, kNoWindowInTime), 1);
        ASSERT_EQ(VEXO_SetPlaySpeed(port, 1.0F / 64), 1);
    }
    int seek(int to) const {
        const VEXO_TIME time{2024, 3, 15, 9, 0, to, 0};
        return VEXO_SeekPlayGroup(group, &time);
    }
    int groupSecond() const {
        VEXO_TIME time{};
        return VEXO_QueryGroupPlayingTime(group, &time) ? time.minute * 60 + time.second : -1;
    }

    // Whether the ports show such seconds at any moment after the action has begun.
    bool showAfter(const std::function<void()>& action, std::function<bool(Seconds&)> areWanted) {
        {
            const std::lock_guard lock(mutex_);
            seconds_.clear();
            areWanted_ = std::move(areWanted);
        }
        action();
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, 200s, [this] { return !areWanted_; });
    }

    void* const group = VEXO_OpenPlayGroup();

private:
    static void onShown(int port, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME* frame, intptr_t user) {
        auto& self = *reinterpret_cast<PlayGroup*>(user);
        const std::lock_guard lock(self.mutex_);
        self.seconds_[port] = frame->time.minute * 60 + frame->time.second;
        if (!self.areWanted_ || !self.areWanted_(self.seconds_)) return;
        self.areWanted_ = nullptr;
        self.changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    Seconds seconds_;
    std::function<bool(Seconds&)> areWanted_;
};

// No two more than a second apart.
bool areInStep(std::initializer_list<int> seconds) {
    const auto [first, last] = std::minmax(seconds);
    return last - first <= 1;
}

TEST_F(PlayGroup, ShowsTheSameSecondOfAllRecords) {
    const char* const records[] = {"camera1.zav", "camera2.zav", "camera3.zav", "plain.zav"};
    static std::atomic<int> ended;
    ended = 0;
    for (int i = 0; i < 4; ++i) play(i + 1, records[i]);
    VEXO_SetFileEndCallBack(
        4, [](int, intptr_t) { ++ended; }, 0);
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 4), 1);
    const auto join = [this] {
        for (int port = 1; port <= 4; ++port) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    };
    EXPECT_TRUE(showAfter(join, [](Seconds& shown) {
        return shown[1] >= 6 && areInStep({shown[1], shown[2]}) && shown[3] == 20;
    })) << "the third waits for the others";
    EXPECT_TRUE(waitFor([] { return ended == 1; }));
    EXPECT_EQ(VEXO_GetCurrentFrameNum(4), 99);

    struct Case {
        const char* name;
        float speed;
        int backward, from, to;
    };
    for (const Case& c : {Case{"as recorded", 1, 0, 22, 23}, Case{"fast", 4, 0, 15, 23},
                          Case{"backward", 1, 1, 24, 23}, Case{"fast backward", 4, 1, 29, 22}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(VEXO_PausePlayGroup(group, 1), 1);
        EXPECT_EQ(VEXO_SetPlayGroupSpeed(group, c.speed), 1);
        EXPECT_EQ(VEXO_SetPlayGroupDirection(group, c.backward), 1);
        EXPECT_TRUE(showAfter([&] { EXPECT_EQ(seek(c.from), 1); },
                              [&](Seconds& shown) {
                                  const int second = shown[1];
                                  return (c.backward ? second <= c.to && second > 0 : second >= c.to) &&
                                         areInStep({second, shown[2], shown[3]});
                              }));
    }
    EXPECT_TRUE(showAfter([this] { VEXO_SetPlayGroupDirection(group, 0); },
                          [](Seconds& shown) {
                              return shown[1] > 24 && areInStep({shown[1], shown[2]});
                          }));
}

// The cable of its camera was cut, but not that of its microphone.
TEST_F(PlayGroup, GoesOnWithSoundAlone) {
    const testkit::TempFolder folder;
    std::set<int> dark;
    for (int second = 1; second < 12; ++second) dark.insert(second);
    testkit::writeFile(folder / "dark.zav", testkit::recordWithSound(25, 12, dark));
    play(1, (folder / "dark.zav").c_str());
    play(2, "camera1.zav");
    EXPECT_EQ(VEXO_PlaySoundShare(1), 1);
    EXPECT_EQ(VEXO_SetPlayGroupSpeed(group, 1.5F), 1);
    EXPECT_TRUE(showAfter(
        [this] {
            for (const int port : {1, 2}) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
        },
        [](Seconds& shown) { return shown[2] >= 4; }));
    EXPECT_EQ(VEXO_StopSoundShare(1), 1);
}

TEST_F(PlayGroup, ShowsWhatWasSoughtAlsoWhenItIsPausedAtOnce) {
    const struct {
        const char* record;
        int start, pictures;
    } records[] = {
        {"camera1.zav", 0, 750}, {"camera2.zav", 3, 750}, {"camera3.zav", 20, 750}, {"plain.zav", 0, 100}};
    for (int i = 0; i < 4; ++i) {
        play(i + 1, records[i].record);
        ASSERT_EQ(VEXO_AddToPlayGroup(group, i + 1), 1);
    }
    for (const int backward : {0, 1}) {
        EXPECT_EQ(VEXO_SetPlayGroupDirection(group, backward), 1);
        for (const int to : {25, 1, 12}) {
            SCOPED_TRACE(to);
            EXPECT_EQ(seek(to), 1);
            EXPECT_EQ(VEXO_PausePlayGroup(group, 1), 1);
            EXPECT_EQ(groupSecond(), to);
            // Who has nothing there shows what is nearest.
            const auto wanted = [&](int i) {
                return std::clamp((to - records[i].start) * 25, 0, records[i].pictures - 1);
            };
            for (int i = 0; i < 4; ++i)
                EXPECT_TRUE(waitFor([&] { return VEXO_GetCurrentFrameNum(i + 1) == wanted(i); }))
                    << "port " << i + 1 << " " << VEXO_GetCurrentFrameNum(i + 1) << " " << wanted(i);
            // And stays there, though the pause may have come while that was being shown.
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            for (int i = 0; i < 4; ++i)
                EXPECT_EQ(VEXO_GetCurrentFrameNum(i + 1), wanted(i)) << "port " << i + 1;
        }
    }
}

// Half a minute follows this clip in the same record: the recorder's clock was set back to 09:00.
std::string setBackAfter(const char* clip, const testkit::TempFolder& folder) {
    auto record = testkit::readFile(testkit::clip(clip));
    const auto again = testkit::readFile(testkit::clip("camera1.zav"));
    record.insert(record.end(), again.begin(), again.end());
    testkit::writeFile(folder / "back.zav", record);
    return folder / "back.zav";
}

TEST_F(PlayGroup, GoesBackWithAClockThatWasSetBack) {
    const testkit::TempFolder folder;
    const std::string path = setBackAfter("numbers.zav", folder);
    for (const int port : {1, 2}) {
        play(port, path.c_str());
        EXPECT_TRUE(showAfter([port] { EXPECT_EQ(VEXO_SetPlayedTimeEx(port, 597'000), 1); },
                              [port](Seconds& shown) { return shown[port] == 597; }));
    }
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 2), 1);
    const auto join = [this] {
        for (const int port : {1, 2}) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    };
    EXPECT_TRUE(showAfter(join, [](Seconds& shown) {
        return shown[1] >= 4 && shown[1] < 30 && areInStep({shown[1], shown[2]});
    }));
    EXPECT_TRUE(waitFor([this] { return groupSecond() < 30; }));
}

TEST_F(PlayGroup, LetsOneAfterAnotherComeToAClockThatWasSetBack) {
    const testkit::TempFolder folder;
    const std::string path = setBackAfter("numbers.zav", folder);
    const auto look = [this] { EXPECT_EQ(VEXO_SetPlayGroupDirection(group, 0), 1); };
    const auto showAt = [this](int port, int milliseconds, int second) {
        EXPECT_TRUE(showAfter([=] { EXPECT_EQ(VEXO_SetPlayedTimeEx(port, milliseconds), 1); },
                              [=](Seconds& shown) { return shown[port] == second; }));
    };
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 1.0F / 64), 1);
    for (const int port : {1, 2}) {
        play(port, path.c_str());
        showAt(port, 597'000, 597);
        EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    }
    look();
    showAt(1, 602'000, 2);
    for (int i = 0; i < 3; ++i) look();
    EXPECT_TRUE(showAfter([this] { EXPECT_EQ(VEXO_SetPlayGroupSpeed(group, 2), 1); },
                          [](Seconds& shown) {
                              return shown[1] < 20 && areInStep({shown[1], shown[2]});
                          }));
}

TEST_F(PlayGroup, FindsWhatAClockShowedOnceItWasSetBack) {
    const testkit::TempFolder folder;
    play(1, setBackAfter("camera1later.zav", folder).c_str());
    play(2, "camera2.zav");
    for (const int port : {1, 2}) ASSERT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    const auto seekAndPause = [this] {
        EXPECT_EQ(seek(12), 1);
        EXPECT_EQ(VEXO_PausePlayGroup(group, 1), 1);
    };
    EXPECT_TRUE(showAfter(seekAndPause, [](Seconds& shown) { return shown[1] == 12 && shown[2] == 12; }));
}

// Ten minutes without dates.
std::string makeAvi(const testkit::TempFolder& folder) {
    const std::string path = folder / "numbers.avi";
    static std::atomic<bool> hasEnded;
    hasEnded = false;
    VEXO_SetFileEndCallBack(
        1, [](int, intptr_t) { hasEnded = true; }, 0);
    EXPECT_EQ(VEXO_OpenFile(1, testkit::clip("numbers.zav").c_str()), 1);
    EXPECT_EQ(VEXO_StartDataRecord(1, path.c_str(), VEXO_RECORD_AVI), 1);
    EXPECT_EQ(VEXO_Play(1, 0), 1);
    EXPECT_TRUE(waitFor([] { return hasEnded.load(); }));
    EXPECT_EQ(VEXO_StopDataRecord(1), 1);
    EXPECT_EQ(VEXO_CloseFile(1), 1);
    return path;
}

// Two AVI files, a record with a gap of a minute, and one that is over after half a minute.
TEST_F(PlayGroup, BringsRecordsOfAllKindsTogether) {
    const testkit::TempFolder folder;
    const auto withGap = folder / "gap.zav";
    auto bytes = testkit::readFile(testkit::clip("camera1.zav"));
    const auto later = testkit::readFile(testkit::clip("camera1later.zav"));
    bytes.insert(bytes.end(), later.begin(), later.end());
    testkit::writeFile(withGap, bytes);
    const std::string avi = makeAvi(folder);
    for (const int port : {1, 2}) {
        const VEXO_TIME start{2024, 3, 15, 9, 0, port * 2, 0};
        EXPECT_EQ(VEXO_SetFileStart(port, &start), 1);
        play(port, avi.c_str());
    }
    play(3, withGap.c_str());
    play(4, "camera2.zav");
    const std::map<int, int> starts{{1, 2}, {2, 4}, {3, 0}, {4, 3}};

    struct Case {
        const char* name;
        float speed;
        int backward, to;
        bool isDragged = false;  // the slider of the speed
    };
    for (const Case& c : {Case{"as recorded", 1, 0, 14},
                          {"fast", 4, 0, 20},
                          {"while the speed is set again and again", 4, 0, 20, true},
                          {"backward", 1, 1, 18},
                          {"fast backward", 4, 1, 12}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(VEXO_SetPlayGroupSpeed(group, c.speed), 1);
        EXPECT_EQ(VEXO_SetPlayGroupDirection(group, c.backward), 1);
        std::jthread slider;
        const auto begin = [&] {  // apart, from 11 to 20
            for (const auto& [port, start] : starts)
                EXPECT_EQ(VEXO_SetPlayedTimeEx(port, (8 + 3 * port - start) * 1000), 1);
            if (c.isDragged)
                slider = std::jthread([&](const std::stop_token& stop) {
                    for (int i = 0; !stop.stop_requested(); i = 1 - i) {
                        VEXO_SetPlayGroupSpeed(group, c.speed + static_cast<float>(i) / 8);
                        std::this_thread::yield();
                    }
                });
            for (const auto& [port, start] : starts) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
        };
        EXPECT_TRUE(showAfter(begin, [&](Seconds& shown) {
            const int second = shown[1];
            return (c.backward ? second <= c.to && second > 0 : second >= c.to) &&
                   areInStep({second, shown[2], shown[3], shown[4]});
        }));
        slider = {};
        for (const auto& [port, start] : starts) EXPECT_EQ(VEXO_DelFromPlayGroup(group, port), 1);
    }

    EXPECT_EQ(VEXO_SetPlayGroupDirection(group, 0), 1);
    for (const auto& [port, start] : starts) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    EXPECT_EQ(seek(60), 1);
    EXPECT_EQ(VEXO_PausePlayGroup(group, 1), 1);
    EXPECT_TRUE(waitFor([] {
        return VEXO_GetCurrentFrameNum(1) == 58 * 25 && VEXO_GetCurrentFrameNum(2) == 56 * 25 &&
               VEXO_GetCurrentFrameNum(3) == 750 && VEXO_GetCurrentFrameNum(4) == 749;
    })) << "those without a picture show the nearest one";
    EXPECT_TRUE(showAfter([this] { EXPECT_EQ(seek(86), 1); },
                          [](Seconds& shown) {
                              return shown[1] > 90 && areInStep({shown[1], shown[2], shown[3]});
                          }))
        << "out of the gap";
}

// The recorder of one camera paused for twelve seconds, inside its record.
TEST_F(PlayGroup, TurnsRoundWhereItStandsWhileARecordPauses) {
    const testkit::TempFolder folder;
    const auto whole = testkit::readFile(testkit::clip("camera1.zav"));
    std::vector<std::uint8_t> paused;
    for (const auto frame : testkit::framesOf(whole)) {
        const auto date = Quzon::Infra::getLe<std::uint32_t>(&frame[Quzon::Qzav::At::DateTime]);
        const int second = Quzon::Infra::unpackTime(date).second;
        if (second < 8 || second >= 20) paused.insert(paused.end(), frame.begin(), frame.end());
    }
    testkit::writeFile(folder / "paused.zav", paused);
    play(1, "camera2.zav");
    play(2, (folder / "paused.zav").c_str());
    for (const int port : {1, 2}) ASSERT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 1.0F / 64), 1);
    EXPECT_TRUE(showAfter([this] { EXPECT_EQ(seek(13), 1); },
                          [](Seconds& shown) { return shown[1] == 13 && shown[2] == 20; }));
    int latest = 0;
    const auto turn = [this] {
        EXPECT_EQ(VEXO_SetPlayGroupDirection(group, 1), 1);
        EXPECT_EQ(VEXO_SetPlayGroupSpeed(group, 2), 1);
    };
    EXPECT_TRUE(showAfter(turn, [&](Seconds& shown) {
        latest = std::max({latest, shown[1], groupSecond()});
        return shown[1] > 0 && shown[1] <= 6 && areInStep({shown[1], shown[2]});
    }));
    EXPECT_LE(latest, 14);
}

TEST_F(PlayGroup, GoesNowhereWithoutDates) {
    play(1, "plain.h264");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    EXPECT_EQ(seek(10), 0);
    EXPECT_EQ(groupSecond(), -1);
}

TEST_F(PlayGroup, TellsHoursApartInEveryNight) {
    for (const auto& [record, month, day] : testkit::kNights) {
        play(1, record);
        ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
        for (const auto& [hour, picture] : {std::pair{1, 0}, {2, 75}, {3, 99}}) {
            SCOPED_TRACE(testing::Message() << record << " " << hour);
            VEXO_TIME time{2024, month, day, hour, 0, 1, 0};
            EXPECT_EQ(VEXO_SeekPlayGroup(group, &time), 1);
            EXPECT_EQ(VEXO_PausePlayGroup(group, 1), 1);
            EXPECT_TRUE(waitFor([picture = picture] { return VEXO_GetCurrentFrameNum(1) == picture; }));
            EXPECT_EQ(VEXO_QueryGroupPlayingTime(group, &time), 1);
            EXPECT_EQ(time.hour, hour);
        }
        ASSERT_EQ(VEXO_CloseFile(1), 1);
    }
}

TEST_F(PlayGroup, TellsTheTimeOfThePictureThatStays) {
    play(1, "camera1.zav");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    ASSERT_EQ(seek(10), 1);
    ASSERT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(1) >= 11 * 25; }));
    ASSERT_EQ(VEXO_PausePlayGroup(group, 1), 1);
    EXPECT_GE(groupSecond(), 11);
}

TEST_F(PlayGroup, StepsOnlyWhatHasSomethingThere) {
    play(1, "camera1.zav");
    play(2, "camera3.zav");
    for (const int port : {1, 2}) ASSERT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 16), 1);
    ASSERT_EQ(seek(10), 1);
    ASSERT_EQ(VEXO_PausePlayGroup(group, 1), 1);
    ASSERT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(1) == 250 && VEXO_GetCurrentFrameNum(2) == 0; }));
    for (int i = 1; i <= 30; ++i) {
        ASSERT_EQ(VEXO_StepPlayGroup(group), 1);
        EXPECT_EQ(VEXO_GetCurrentFrameNum(1), 250 + i) << "the group plays on by itself";
    }
    EXPECT_EQ(groupSecond(), 11);
    EXPECT_EQ(VEXO_GetCurrentFrameNum(2), 0);
}

TEST_F(PlayGroup, BringsLaterMembersToItsTime) {
    play(1, "camera1.zav");
    play(2, "camera2.zav");
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 0.125), 1);
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    ASSERT_EQ(seek(15), 1);
    EXPECT_TRUE(showAfter([this] { EXPECT_EQ(VEXO_AddToPlayGroup(group, 2), 1); },
                          [](Seconds& shown) {
                              return shown[1] >= 15 && areInStep({shown[1], shown[2]});
                          }));
}

// A record can't before its index is there, and a stream never.
TEST_F(PlayGroup, WaitsForNobodyWhoCannotGoBack) {
    play(1, "camera1.zav");
    const auto later = testkit::readFile(testkit::clip("camera1later.zav"));
    ASSERT_EQ(VEXO_OpenStream(2, nullptr, 0, 4 << 20), 1);
    ASSERT_EQ(VEXO_Play(2, kNoWindowInTime), 1);
    ASSERT_EQ(VEXO_InputData(2, later.data(), static_cast<int>(later.size())), 1);
    ASSERT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(2) > 0; }));
    ASSERT_EQ(VEXO_SetPlayedTimeEx(1, 25'000), 1);
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 8), 1);
    ASSERT_EQ(VEXO_SetPlayGroupDirection(group, 1), 1);
    const auto join = [this] {
        for (const int port : {1, 2}) EXPECT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    };
    EXPECT_TRUE(showAfter(join, [](Seconds& shown) { return shown[1] > 0 && shown[1] < 20; }));
}

// Also before the group looks at it for the first time: its first words would be heard twice.
TEST_F(PlayGroup, KeepsLaterRecordsFromBeginningEarly) {
    play(1, "camera1.zav");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    ASSERT_TRUE(waitFor([this] { return groupSecond() >= 0; }));
    play(3, "camera3.zav");
    bool isEarly = false;
    const auto join = [this] {
        EXPECT_EQ(VEXO_AddToPlayGroup(group, 3), 1);
        EXPECT_EQ(VEXO_SetPlaySpeed(3, 64), 1);  // as far as it gets
    };
    EXPECT_TRUE(showAfter(join, [&](Seconds& shown) {
        isEarly |= shown[3] > 20;
        return shown[1] >= 2;
    }));
    EXPECT_FALSE(isEarly);
}

TEST_F(PlayGroup, BeginsAnewWithOtherRecords) {
    static std::atomic<int> ended;
    ended = 0;
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 8), 1);
    play(1, "camera3.zav");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    ASSERT_EQ(seek(40), 1);
    ASSERT_EQ(VEXO_CloseFile(1), 1);
    play(2, "plain.zav");
    VEXO_SetFileEndCallBack(
        2, [](int, intptr_t) { ++ended; }, 0);
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 2), 1);
    EXPECT_TRUE(waitFor([] { return ended > 0; })) << "it waits for a group that is elsewhere";
}

// The base channel doesn't wait for who is behind.
TEST_F(PlayGroup, LetsWhoIsBehindPlayToItsEnd) {
    static std::atomic<int> ended;
    ended = 0;
    play(1, "camera1.zav");
    play(2, "plain.zav");
    VEXO_SetFileEndCallBack(
        2, [](int, intptr_t) { ++ended; }, 0);
    for (const int port : {1, 2}) ASSERT_EQ(VEXO_AddToPlayGroup(group, port), 1);
    ASSERT_EQ(VEXO_SetPlayGroupBaseChannel(group, 1), 1);
    ASSERT_EQ(VEXO_SetPlayGroupSpeed(group, 8), 1);
    ASSERT_EQ(seek(1), 1);
    ASSERT_EQ(VEXO_SetPlaySpeed(2, 1.0F / 64), 1);
    EXPECT_TRUE(waitFor([] { return ended > 0; }));
    EXPECT_EQ(VEXO_GetCurrentFrameNum(2), 99);
}

// What plays there later is none of the group's business.
TEST_F(PlayGroup, ForgetsPortsThatWereClosed) {
    play(1, "camera1.zav");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    ASSERT_EQ(VEXO_CloseFile(1), 1);
    play(1, "plain.zav");
    ASSERT_EQ(VEXO_SetPlaySpeed(1, 4), 1);
    ASSERT_EQ(VEXO_PausePlayGroup(group, 1), 1);
    EXPECT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(1) == 99; }));
    EXPECT_EQ(VEXO_DelFromPlayGroup(group, 1), 0);
    EXPECT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
}

TEST_F(PlayGroup, TellsWhyItRefuses) {
    play(1, "camera1.zav");
    ASSERT_EQ(VEXO_AddToPlayGroup(group, 1), 1);
    VEXO_TIME time{};
    const struct {
        const char* name;
        std::function<int()> call;
        int error;  // 0: none is stored
    } cases[] = {
        {"no group", [] { return VEXO_AddToPlayGroup(nullptr, 600); }, 0},
        {"close no group", [] { return VEXO_ClosePlayGroup(nullptr); }, 0},
        {"no port", [&] { return VEXO_AddToPlayGroup(group, 512); }, VEXO_ERROR_PORT},
        {"twice", [&] { return VEXO_AddToPlayGroup(group, 1); }, VEXO_ERROR_IN_GROUP},
        {"a closed port", [&] { return VEXO_AddToPlayGroup(group, 2); }, VEXO_ERROR_CLOSED},
        {"remove no member", [&] { return VEXO_DelFromPlayGroup(group, 2); }, VEXO_ERROR_CLOSED},
        {"follow no member", [&] { return VEXO_SetPlayGroupBaseChannel(group, 2); }, VEXO_ERROR_PORT},
        {"too fast", [&] { return VEXO_SetPlayGroupSpeed(group, 65); }, VEXO_ERROR_SPEED},
        {"nowhere", [&] { return VEXO_SeekPlayGroup(group, &time); }, VEXO_ERROR_ARGUMENT},
        {"time for nobody", [&] { return VEXO_QueryGroupPlayingTime(group, nullptr); }, VEXO_ERROR_FAILED},
    };
    for (const auto& [name, call, error] : cases) {
        // On a thread of its own: success leaves the error of the thread as it was.
        std::thread([&, name = name] {
            EXPECT_EQ(call(), 0) << name;
            EXPECT_EQ(VEXO_GetLastErrorEx(), error) << name;
        }).join();
    }
}

// Every call returns, whatever others do meanwhile.
TEST_F(PlayGroup, SurvivesWhateverComes) {
    const std::string records[] = {testkit::clip("camera1.zav").string(),
                                   testkit::clip("plain.zav").string()};
    const auto press = [&](unsigned seed) {
        std::mt19937 random(seed);
        const auto upTo = [&](int most) {
            return static_cast<int>(random() % static_cast<unsigned>(most + 1));
        };
        for (int i = 0; i < 100; ++i) {
            const int port = 1 + upTo(7);
            switch (upTo(9)) {
                case 0:
                case 1:
                    VEXO_OpenFile(port, records[upTo(1)].c_str());
                    VEXO_Play(port, kNoWindowInTime);
                    VEXO_AddToPlayGroup(group, port);
                    break;
                case 2:
                    VEXO_CloseFile(port);
                    break;
                case 3:
                    VEXO_DelFromPlayGroup(group, port);
                    break;
                case 4:
                    VEXO_PausePlayGroup(group, upTo(1));
                    break;
                case 5:
                    seek(upTo(35));
                    break;
                case 6:
                    VEXO_SetPlayGroupSpeed(group, static_cast<float>(1 << upTo(6)));
                    break;
                case 7:
                    VEXO_SetPlayGroupDirection(group, upTo(1));
                    break;
                case 8:
                    VEXO_StepPlayGroup(group);
                    break;
                default:
                    VEXO_SetPlayGroupBaseChannel(group, port);
                    groupSecond();
                    break;
            }
        }
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= 4; ++seed) threads.emplace_back(press, seed);
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
