// Playing through the exported functions alone, as callers do.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using namespace std::chrono_literals;

constexpr uintptr_t kNoWindowInTime = static_cast<uintptr_t>(-1);

std::string clip(const char* name) { return testkit::clip(name).string(); }

using testkit::waitFor;

// Nobody shall hear the tests.
class PlayExports : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }
    void TearDown() override {
        // Sweeps 512 ports rather than those a test has used, so an ASSERT that leaves a test
        // early can't pass an open port on to the next. This closes streams as well: the talk on
        // port 100 relies on it.
        for (int port = 0; port < 512; ++port) VEXO_CloseFile(port);
        VEXO_StopSound();  // a port stays the one that is heard until then
    }
};

TEST_F(PlayExports, TellWhyTheyRefuse) {
    const std::string record = clip("plain.zav");
    // Port 1 has a file and port 2 a stream, and neither plays. The rows below count on that, such
    // as the one that pushes before play.
    ASSERT_EQ(VEXO_OpenFile(1, record.c_str()), 1);
    ASSERT_EQ(VEXO_OpenStream(2, nullptr, 0, 100'000), 1);
    const unsigned char data[100] = {};
    const VEXO_DECRYPT_PARAM longKey{data, 33, data, 16, nullptr};
    int value = 0;
    // Rows run in order and some need the one before: sound goes to port 1 alone, so port 2 may
    // not share; after the silence port 2 shares, and then port 1 can't have it alone. Result and
    // error are listed apart because one doesn't give the other: "share twice" succeeds and still
    // stores an error, "no hardware" fails and stores none. Rows with port 900 show that the
    // arguments are looked at before the port. Speed 1/64 = 0.015625 is the limit, so 0.0156 is
    // refused.
    const struct {
        const char* name;
        std::function<int()> call;
        int result;
        int error;  // 0: none is stored
    } cases[] = {
        {"open a port that isn't one", [&] { return VEXO_OpenFile(600, record.c_str()); }, 0,
         VEXO_ERROR_PORT},
        {"open twice", [&] { return VEXO_OpenFile(1, record.c_str()); }, 0, VEXO_ERROR_IN_USE},
        {"open nothing", [] { return VEXO_OpenFile(3, "/missing.zav"); }, 0, VEXO_ERROR_OPEN},
        {"create nothing", [] { return VEXO_CreateFile("/missing.zav"); }, 0, VEXO_ERROR_OPEN},
        {"play into no window", [] { return VEXO_Play(1, 0x1234567); }, 0, VEXO_ERROR_WINDOW},
        {"push before play", [&] { return VEXO_InputData(2, data, 100); }, 0, VEXO_ERROR_STATE},
        {"push pictures before play", [&] { return VEXO_InputVideoData(2, data, 100); }, 1, 0},
        {"push nothing", [] { return VEXO_InputVideoData(2, nullptr, 100); }, 0, VEXO_ERROR_ARGUMENT},
        {"direction before port", [] { return VEXO_SetPlayDirection(900, 2); }, 0, VEXO_ERROR_ARGUMENT},
        {"slowest", [] { return VEXO_SetPlaySpeed(1, 0.015625F); }, 1, 0},
        {"too slow", [] { return VEXO_SetPlaySpeed(1, 0.0156F); }, 0, VEXO_ERROR_SPEED},
        {"no speed", [] { return VEXO_SetPlaySpeed(1, std::nanf("")); }, 0, VEXO_ERROR_SPEED},
        {"position of a stream", [] { return static_cast<int>(VEXO_GetPlayPos(2)); }, 0, VEXO_ERROR_NO_FILE},
        {"step back in a stream", [] { return VEXO_OneByOneBack(2); }, 0, VEXO_ERROR_NO_FILE},
        {"step back without a picture", [] { return VEXO_OneByOneBack(1); }, 0, VEXO_ERROR_NO_FRAME},
        {"part of a stream", [] { return VEXO_SetPercentCallBack(2, 1, 2, nullptr, 0); }, 0,
         VEXO_ERROR_NO_FILE},
        {"stream mode of a file", [] { return VEXO_GetStreamOpenMode(1); }, -1, VEXO_ERROR_STREAM_MODE},
        {"third stream mode", [] { return VEXO_SetStreamOpenMode(2, 2); }, 0, VEXO_ERROR_STREAM_MODE},
        {"delay of a file", [] { return VEXO_SetDelayTime(1, 0, 0); }, 0, VEXO_ERROR_STREAM_MODE},
        {"usual delay", [] { return VEXO_SetDelayTime(2, 0, 0); }, 1, 0},
        {"delay out of order", [] { return VEXO_SetDelayTime(2, 500, 400); }, 0, VEXO_ERROR_ARGUMENT},
        {"absurd delay", [] { return VEXO_SetDelayTime(2, 1, INT32_MAX); }, 0, VEXO_ERROR_ARGUMENT},
        {"fifth buffer", [] { return VEXO_ResetBuffer(2, 5); }, 0, VEXO_ERROR_ARGUMENT},
        {"sixth decode mode", [] { return VEXO_EnableLargePicAdjustment(1, 5); }, 0, VEXO_ERROR_ARGUMENT},
        {"same engine", [] { return VEXO_SetEngine(1, 0, 0); }, 1, 0},
        {"no hardware", [] { return VEXO_SetEngine(1, 2, 0); }, 0, 0},
        {"room too small", [&] { return VEXO_QueryInfo(1, VEXO_QUERY_TIME, &value, 4, nullptr); }, 0,
         VEXO_ERROR_ARGUMENT},
        {"unknown question", [&] { return VEXO_QueryInfo(1, 9, &value, 4, nullptr); }, 0,
         VEXO_ERROR_ARGUMENT},
        {"key of an odd length", [&] { return VEXO_SetSecurityKey(1, data, 20); }, 1, 0},
        {"named key too long", [&] { return VEXO_SetSecurityKeyEx(1, 2, &longKey, 44); }, 0,
         VEXO_ERROR_ARGUMENT},
        {"eighth kind of key", [&] { return VEXO_SetSecurityKeyEx(1, 8, &longKey, 44); }, 0,
         VEXO_ERROR_NOT_SUPPORTED},
        {"record of a wrong length", [&] { return VEXO_SetSecurityKeyEx(1, 3, &longKey, 40); }, 0,
         VEXO_ERROR_ARGUMENT},
        {"louder than loud", [] { return VEXO_AdjustWaveAudio(900, 101); }, 0, VEXO_ERROR_ARGUMENT},
        {"volume without sound", [] { return VEXO_SetVolume(1, 100); }, 0, VEXO_ERROR_STATE},
        {"stop no sound", [] { return VEXO_StopSound(); }, 0, VEXO_ERROR_PORT},
        {"sound for one", [] { return VEXO_PlaySound(1); }, 1, VEXO_ERROR_PORT},
        {"then for another, too", [] { return VEXO_PlaySoundShare(2); }, 0, VEXO_ERROR_SOUND_MODE},
        {"silence", [] { return VEXO_StopSound(); }, 1, 0},
        {"stop sharing", [] { return VEXO_StopSoundShare(2); }, 0, VEXO_ERROR_SOUND_NOT_SHARED},
        {"share", [] { return VEXO_PlaySoundShare(2); }, 1, 0},
        {"share twice", [] { return VEXO_PlaySoundShare(2); }, 1, VEXO_ERROR_SOUND_SHARED},
        {"alone among those that share", [] { return VEXO_PlaySound(1); }, 0, VEXO_ERROR_SOUND_MODE},
        {"eleventh sound channel", [] { return VEXO_ChooseAudio(1, 10, 1); }, 0, VEXO_ERROR_ARGUMENT},
        {"third side", [] { return VEXO_EnableAudioChannel(1, 2, 1); }, 0, VEXO_ERROR_ARGUMENT},
        {"much too quiet", [] { return VEXO_SetSEnhanceMode(1, 5); }, 0, VEXO_ERROR_ARGUMENT},
        {"close as a stream", [] { return VEXO_CloseStream(2); }, 1, 0},
        {"close twice", [] { return VEXO_CloseStream(2); }, 0, VEXO_ERROR_STATE},
    };
    // A new thread starts with no error, which is the 0 in the table. It is joined before the next
    // row begins, so the order holds.
    for (const auto& [name, call, result, error] : cases) {
        // On a thread of its own: success leaves the error of the thread as it was.
        std::thread([&, name = name] {
            EXPECT_EQ(call(), result) << name;
            EXPECT_EQ(VEXO_GetLastErrorEx(), error) << name;
        }).join();
    }
    int port = 0;
    // Asked after the rows: had the failed VEXO_CreateFile kept its port, 101 would be gone.
    EXPECT_EQ(VEXO_GetFreePort(&port), 1);
    EXPECT_EQ(port, 101) << "a file that can't be opened keeps no port";
}

// One picture of a clip as a window of that size shows it.
std::vector<std::uint8_t> expected(int number, int width, int height) {
    // ffmpeg is the independent judge: it picks one picture by its number, counted from 0, scales
    // it and writes bare BGRA, four bytes a pixel, so 320 by 240 gives 307,200 bytes. The
    // backslash keeps the comma from ending the select filter, as a comma parts the filters of a
    // chain.
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(clip("plain.h264")) +
                             " -vf \"select=eq(n\\," + std::to_string(number) +
                             "),scale=" + std::to_string(width) + ":" + std::to_string(height) +
                             ":flags=bilinear\" -frames:v 1 -f rawvideo -pix_fmt bgra -");
}

// True when the window has the wanted size and nearly the wanted colours. Two scalers and colour
// conversions needn't agree to the bit, so a small mean difference is let pass.
bool shows(testkit::VirtualScreen& screen, uintptr_t window, const std::vector<std::uint8_t>& want) {
    const auto shown = screen.read(window);
    if (shown.bgra.size() != want.size()) return false;
    double difference = 0;
    for (std::size_t i = 0; i < want.size(); ++i)
        if (i % 4 != 3) difference += std::abs(shown.bgra[i] - want[i]);
    // The sum leaves out alpha but the divisor counts it, so below 3 here is below 4 for a colour
    // byte on average. If ffmpeg gave nothing and the window is empty too, 0 / 0 compares as
    // false.
    return difference / static_cast<double>(want.size()) < 3;
}

TEST_F(PlayExports, PictureFillsTheWindow) {
    testkit::VirtualScreen screen;
    const uintptr_t window = screen.open(10, 10, 320, 240);
    ASSERT_EQ(VEXO_OpenFile(1, clip("plain.zav").c_str()), 1);
    ASSERT_EQ(VEXO_Play(1, window), 1);
    ASSERT_EQ(VEXO_Pause(1, 1), 1);
    ASSERT_EQ(VEXO_SetCurrentFrameNum(1, 60), 1);
    // The wanted picture is made once, in the capture, and not at each look.
    EXPECT_TRUE(waitFor([&, want = expected(60, 320, 240)] { return shows(screen, window, want); }));
    // Still paused: the picture that stands has to be drawn again at the new size, with no new one
    // coming from play.
    screen.resize(window, 500, 300);
    EXPECT_TRUE(waitFor([&, want = expected(60, 500, 300)] { return shows(screen, window, want); }));
    // While the screen still exists; TearDown comes after it is gone.
    EXPECT_EQ(VEXO_CloseFile(1), 1);
}

TEST_F(PlayExports, DrawFunctionsStayUntilThePortIsClosed) {
    testkit::VirtualScreen screen;
    static std::atomic<int> plain, extended;
    const auto draw = [](int, const VEXO_CANVAS*, intptr_t) { ++plain; };
    const auto drawToo = [](int, int, const VEXO_CANVAS*, intptr_t) { ++extended; };
    // Set once, before there is a file, and not again: opening, playing and stopping have to leave
    // both in place.
    ASSERT_EQ(VEXO_RigisterDrawFun(1, draw, 0), 1);
    ASSERT_EQ(VEXO_RigisterDrawFunEx(1, 0, drawToo, 0), 1);
    ASSERT_EQ(VEXO_OpenFile(1, clip("plain.zav").c_str()), 1);
    for (const char* const play : {"first", "after a stop"}) {
        // Back to zero, so that the second round can't live on the calls of the first.
        plain = extended = 0;
        ASSERT_EQ(VEXO_Play(1, screen.open(10, 10, 320, 240)), 1);
        EXPECT_TRUE(waitFor([] { return plain > 0 && extended > 0; })) << play;
        ASSERT_EQ(VEXO_Stop(1), 1);
    }
}

// What callbacks do to the port that calls them, each once.
TEST_F(PlayExports, CallbacksEndOnlyWhatDoesntWaitForThem) {
    // What the callback of the current case calls. The callbacks become plain function pointers
    // and capture nothing, so this and the results are static.
    static std::function<int()> end;
    static std::atomic<int> result, error;
    const auto endOnce = [] {
        // A callback can come again with the next picture; the first answer stands. Until there is
        // one, result is -1.
        if (result >= 0) return;
        const int got = end();
        // Read here and not in the test, as it is the error of the thread that made the call.
        error = got ? 0 : VEXO_GetLastErrorEx();
        result = got;  // last: the test waits for it
    };
    // A lambda without a capture can use a static but not the local endOnce, hence this pointer to
    // it.
    static void (*const once)() = endOnce;
    const auto onPicture = [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t) { once(); };
    const auto onIndex = [](int, int, intptr_t) { once(); };
    const auto onTime = [](int, uint32_t, uint32_t, intptr_t) { once(); };
    const auto onPosition = [](int, const VEXO_FRAME_POSITION*, intptr_t) { once(); };
    const auto onEnd = [](int, intptr_t) { once(); };
    const auto stop = [] { return VEXO_Stop(1); };
    const auto close = [] { return VEXO_CloseFile(1); };
    // Error 3 stands where a callback asks for something that would wait for the callback itself.
    // What needn't wait works: a stop from showing, though not from decoding, an end of the search
    // from its own report, and closing from the end of the file.
    const struct {
        const char* name;
        std::function<int()> set, end;
        int error;  // 0: it works
    } cases[] = {
        {"stop from decoding", [&] { return VEXO_SetDecodeCallBack(1, onPicture, 0); }, stop, 3},
        {"close from decoding", [&] { return VEXO_SetDecodeCallBack(1, onPicture, 0); }, close, 3},
        {"stop from showing", [&] { return VEXO_SetVisibleDecodeCallBack(1, onPicture, 0); }, stop, 0},
        {"step from showing", [&] { return VEXO_SetVisibleDecodeCallBack(1, onPicture, 0); },
         [] { return VEXO_OneByOne(1); }, 3},
        {"step from decoding", [&] { return VEXO_SetDecodeCallBack(1, onPicture, 0); },
         [] { return VEXO_OneByOne(1); }, 3},
        {"step back from showing", [&] { return VEXO_SetVisibleDecodeCallBack(1, onPicture, 0); },
         [] { return VEXO_OneByOneBack(1); }, 3},
        {"close from showing", [&] { return VEXO_SetVisibleDecodeCallBack(1, onPicture, 0); }, close, 3},
        {"close from indexing", [&] { return VEXO_SetFileRefCallBackEx(1, onIndex, 0); }, close, 3},
        {"close from the look for times", [&] { return VEXO_SetFileTimeDoneCallBack(1, onTime, 0); }, close,
         3},
        {"stop a search from itself", [&] { return VEXO_SetAnalyzePositionCallback(1, onPosition, 0); },
         [] { return VEXO_StopFileFrameDetect(1); }, 0},
        {"close at the end", [&] { return VEXO_SetFileEndCallBack(1, onEnd, 0); }, close, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Before the callback is set and the file opened, for the index is reported from the open
        // on, without play.
        result = -1;
        end = c.end;
        ASSERT_EQ(c.set(), 1);
        ASSERT_EQ(VEXO_OpenFile(1, clip("plain.zav").c_str()), 1);
        ASSERT_EQ(VEXO_Play(1, 0), 1);
        // For the row about the search; in the others it just runs along, and its result isn't
        // looked at.
        VEXO_StartFileFrameDetect(1, nullptr);
        ASSERT_TRUE(waitFor([] { return result >= 0; }));
        EXPECT_EQ(result, c.error == 0);
        EXPECT_EQ(error, c.error);
        // The last row has closed the port from its callback already, so the result isn't checked.
        VEXO_CloseFile(1);
    }
}

// A step that waits for what never comes would hold up the port.
TEST_F(PlayExports, StepsAreRefusedWhereNothingIsShown) {
    const testkit::TempFolder folder;
    const std::string copy = (folder / "copy.zav").string();
    const auto check = [](const unsigned char*, int, int, int, int, intptr_t) {};
    // In each row the port has a reason of its own to refuse: no picture at all, a recording that
    // runs, or a check that runs.
    const struct {
        const char *name, *file;
        std::function<int()> set;
        int error;
    } cases[] = {
        {"sound alone", "tone.aac", [] { return 1; }, VEXO_ERROR_NO_FRAME},
        {"while it is recorded", "plain.zav",
         [&] { return VEXO_StartDataRecord(1, copy.c_str(), VEXO_RECORD_ZAV); }, VEXO_ERROR_STATE},
        {"while it is checked", "plain.zav", [&] { return VEXO_SetWaterMarkCallBack(1, check, 0); },
         VEXO_ERROR_STATE},
    };
    for (const auto& [name, file, set, error] : cases) {
        SCOPED_TRACE(name);
        static std::atomic<bool> isIndexed, hasEnded;
        isIndexed = hasEnded = false;
        VEXO_SetFileRefCallBackEx(
            1, [](int, int, intptr_t) { isIndexed = true; }, 0);
        VEXO_SetFileEndCallBack(
            1, [](int, intptr_t) { hasEnded = true; }, 0);
        ASSERT_EQ(VEXO_OpenFile(1, clip(file).c_str()), 1);
        // Waits for the index, so that a refusal can't come from its lack.
        ASSERT_TRUE(waitFor([] { return isIndexed.load(); }));
        // After the open, because a recording needs the open port, and before play, so that it is
        // in force at the first step.
        ASSERT_EQ(set(), 1);
        ASSERT_EQ(VEXO_Play(1, kNoWindowInTime), 1);
        for (const auto step : {VEXO_OneByOne, VEXO_OneByOneBack}) {
            EXPECT_EQ(step(1), 0);
            EXPECT_EQ(VEXO_GetLastErrorEx(), error);
        }
        EXPECT_TRUE(waitFor([] { return hasEnded.load(); })) << "play goes on";
        EXPECT_EQ(VEXO_CloseFile(1), 1);
    }
}

// As every other index: a lock held around the open doesn't matter, and the port is open by then.
TEST_F(PlayExports, TellsOfAnIndexAtHandOnceThePortIsOpen) {
    // Held by the test around VEXO_OpenFile and taken by the callback. Were the callback made
    // inside the open, or waited for by it, the two would lock each other out.
    static std::mutex callers;
    static std::atomic<int> indexed, played, closed;
    const auto onIndex = [](int port, int, intptr_t) {
        const std::lock_guard lock(callers);
        // Has to work, which shows that the port is open by now. The close after it has to be
        // refused with 0, since it comes from a callback of that port.
        played = VEXO_Play(port, kNoWindowInTime);
        closed = VEXO_CloseFile(port);
        // Last, as the test reads the other two once it sees this.
        ++indexed;
    };
    const std::string record = clip("plain.zav");
    std::vector<char> index;
    // The first round lets the library search the index and fetches it at the end; the second
    // hands it in before the open.
    for (const char* const opening : {"searched", "at hand"}) {
        SCOPED_TRACE(opening);
        indexed = 0;
        played = closed = -1;
        if (!index.empty()) {
            ASSERT_EQ(VEXO_SetRefValue(1, index.data(), static_cast<int>(index.size())), 1);
        }
        ASSERT_EQ(VEXO_SetFileRefCallBackEx(1, onIndex, 0), 1);
        {
            const std::lock_guard lock(callers);
            ASSERT_EQ(VEXO_OpenFile(1, record.c_str()), 1);
        }
        ASSERT_TRUE(waitFor([] { return indexed == 1; }));
        EXPECT_EQ(played, 1);
        EXPECT_EQ(closed, 0);
        int size = 0;
        // Asked twice: without a buffer it gives the size, then it fills one of that size.
        ASSERT_EQ(VEXO_GetRefValue(1, nullptr, &size), 1);
        index.resize(static_cast<std::size_t>(size));
        ASSERT_EQ(VEXO_GetRefValue(1, index.data(), &size), 1);
        EXPECT_EQ(VEXO_CloseFile(1), 1);
    }
}

// The clock of a recorder goes on when that of the computer leaves an hour out, or goes through it twice.
TEST_F(PlayExports, TellDatesByTheirFieldsInEveryNight) {
    // Filled by the callbacks of one opening. The plain fields are written before areKnown is set,
    // and the test reads them after it has seen that.
    struct Times {
        std::atomic<bool> areKnown = false, isIndexed = false;
        std::time_t start = 0;
        VEXO_TIME first{}, last{};
    };
    const auto onTime = [](int port, uint32_t start, uint32_t, intptr_t user) {
        auto& times = *reinterpret_cast<Times*>(user);
        times.start = start;
        VEXO_GetFrameDate(port, 0, &times.first);
        VEXO_GetFrameDate(port, -1, &times.last);
        times.areKnown = true;
    };
    const auto onIndex = [](int, int, intptr_t user) { reinterpret_cast<Times*>(user)->isIndexed = true; };
    // Seconds since midnight from the fields alone, without the computer's clock and its time
    // zone.
    const auto clock = [](const VEXO_TIME& time) {
        return (time.hour * 60 + time.minute) * 60 + time.second;
    };
    for (const auto& [record, month, day] : testkit::kNights) {
        std::vector<char> index;
        for (const char* const opening : {"searched", "index at hand"}) {
            SCOPED_TRACE(testing::Message() << record << " " << opening);
            // A new one for each opening, whose address the callbacks get. The port is closed at
            // the end of the round, before it goes.
            Times times;
            VEXO_SetFileTimeDoneCallBack(1, onTime, reinterpret_cast<intptr_t>(&times));
            VEXO_SetFileRefCallBackEx(1, onIndex, reinterpret_cast<intptr_t>(&times));
            if (!index.empty()) {
                ASSERT_EQ(VEXO_SetRefValue(1, index.data(), static_cast<int>(index.size())), 1);
            }
            ASSERT_EQ(VEXO_OpenFile(1, clip(record).c_str()), 1);
            ASSERT_TRUE(waitFor([&] { return times.areKnown && times.isIndexed; }));
            constexpr int kTwo = 2 * 3600;
            // 100 pictures at 25 a second from 1:59:58 on: the last, 99, falls in second 3, so at
            // 2:00:01, and picture 60 in second 2, at 2:00:00. Picture 100 doesn't exist.
            EXPECT_EQ(clock(times.first), kTwo - 2);
            EXPECT_EQ(clock(times.last), kTwo + 1);
            EXPECT_EQ(std::localtime(&times.start)->tm_hour, 1);
            VEXO_TIME time{};
            EXPECT_EQ(VEXO_GetFrameDate(1, 60, &time), 1);
            EXPECT_EQ(clock(time), kTwo);
            EXPECT_EQ(VEXO_GetFrameDate(1, 100, &time), 0);
            // The record holds 2:00:00 but not 1:00:00 or 3:00:00. In a night without that hour, a
            // detour through the computer's time would make another hour of 2 and refuse what is
            // there.
            for (const int hour : {1, 2, 3}) {
                const VEXO_TIME from{2024, month, day, hour, 0, 0, 0};
                EXPECT_EQ(VEXO_SetPlayRange(1, &from, &from), hour == 2);
            }
            int size = 0;
            ASSERT_EQ(VEXO_GetRefValue(1, nullptr, &size), 1);
            index.resize(static_cast<std::size_t>(size));
            ASSERT_EQ(VEXO_GetRefValue(1, index.data(), &size), 1);
            EXPECT_EQ(VEXO_CloseFile(1), 1);
        }
    }
}

// What a check says of a record that is pushed: its VEXO_WATERMARK_… but for sound frames, each with its
// second.
TEST_F(PlayExports, TellWhetherARecordIsAsItWasWritten) {
    // What the callbacks gather on one push: the number of sound frames, the last text, and type
    // and second of the other frames.
    struct Check {
        std::atomic<bool> hasEnded = false;
        int sound = 0;
        std::string text;
        std::vector<std::pair<int, int>> found;
    };
    using Bytes = std::vector<std::uint8_t>;
    // Pushes a whole record at once into a stream on port 2, waits for the end and gives what was
    // seen. It is one single push, so the stream has to be opened with room for the record.
    const auto check = [](const Bytes& record) {
        constexpr int kPort = 2;
        Check check;
        const auto user = reinterpret_cast<intptr_t>(&check);
        const auto onEnd = [](int, intptr_t to) { reinterpret_cast<Check*>(to)->hasEnded = true; };
        const auto onFrame = [](int, const unsigned char* data, VEXO_PACKED_TIME time, int result, int length,
                                int, int type, intptr_t to) {
            Check& seen = *reinterpret_cast<Check*>(to);
            if (result == 0) seen.text.assign(data, data + length);
            // The second is in the lowest six bits of the packed time, so 63 as a mask lets 0 to
            // 59 through.
            if (type == VEXO_WATERMARK_SOUND)
                ++seen.sound;
            else
                seen.found.emplace_back(type, time & 63);
        };
        VEXO_SetStreamOpenMode(kPort, 1);
        EXPECT_EQ(VEXO_OpenStream(kPort, nullptr, 0, 10'000'000), 1);
        VEXO_SetFileEndCallBack(kPort, onEnd, user);
        VEXO_SetWaterMarkCallBackEx(kPort, onFrame, user);
        EXPECT_EQ(VEXO_Play(kPort, 0), 1);
        EXPECT_EQ(VEXO_InputData(kPort, record.data(), static_cast<int>(record.size())), 1);
        VEXO_SetInt32(kPort, 641, 0);  // the end of the stream
        EXPECT_TRUE(waitFor([&] { return check.hasEnded.load(); }));
        VEXO_CloseStream(kPort);
        return std::tuple(check.sound, check.text, check.found);
    };
    using Found = std::vector<std::pair<int, int>>;
    const Bytes genuine = testkit::readFile(testkit::clip("marked.zav"));
    const std::string text = "Camera 7, Main Street";
    constexpr int kFrames = 204;  // of picture and sound, and a text each second
    EXPECT_EQ(check(genuine), std::tuple(kFrames, text, Found{}));

    // One bit in the middle spoils one frame: 203 stay sound, and the one reported belongs to
    // second 2, counted from 0.
    Bytes changed = genuine;
    changed[genuine.size() / 2] ^= 1;  // in the third second
    EXPECT_EQ(check(changed), std::tuple(kFrames - 1, text, Found{{VEXO_WATERMARK_DATA, 2}}));

    // Cut out of a running stream, so that it begins with half a frame and pictures that nothing could
    // decode.
    const Bytes cut(genuine.begin() + 20'000, genuine.end());
    const auto [sound, found] = [&] {
        const auto result = check(cut);
        return std::pair(std::get<0>(result), std::get<2>(result));
    }();
    const std::string magic = "QZAV";
    int whole = 0;
    // Counts the frames that begin in the cut, as each starts with these four letters. The step of
    // one goes past a hit, or the search would find it again.
    for (auto at = cut.begin(); (at = std::search(at, cut.end(), magic.begin(), magic.end())) != cut.end();
         ++at)
        ++whole;
    // Pictures that can't be decoded for want of a key frame are sound all the same: the check
    // value counts, not the decoder. The half frame in front is unknown, and it is reported once.
    EXPECT_EQ(sound, whole);
    EXPECT_EQ(found, (Found{{VEXO_WATERMARK_UNKNOWN, 0}}));

    const auto [none, nothing, other] = check(testkit::readFile(testkit::clip("plain.h264")));
    EXPECT_EQ(none, 0) << "there is nothing to hold it against";
    const auto [encrypted, noText, locked] = check(testkit::readFile(testkit::clip("encrypted.zav")));
    // 100 pictures and 100 sound frames: each is either sound or reported as encrypted, and none
    // is lost.
    EXPECT_EQ(encrypted + static_cast<int>(locked.size()), 200);
    for (const auto& [type, second] : locked) EXPECT_EQ(type, VEXO_WATERMARK_ENCRYPTED) << second;
}

// Only what is pushed is held against its check values.
TEST_F(PlayExports, SayOfAPlayedFileThatNobodyHasCheckedIt) {
    // The map has no lock: the callbacks fill it, and the test reads it after the port is closed.
    struct Seen {
        std::atomic<bool> hasEnded = false;
        std::map<std::pair<int, int>, int> counts;  // by type and result
    } seen;
    const auto user = reinterpret_cast<intptr_t>(&seen);
    const auto onFrame = [](int, const unsigned char*, VEXO_PACKED_TIME, int result, int, int, int type,
                            intptr_t to) {
        ++reinterpret_cast<Seen*>(to)->counts[{type, result}];
    };
    ASSERT_EQ(VEXO_OpenFile(1, testkit::clip("marked.zav").c_str()), 1);
    VEXO_SetFileEndCallBack(
        1, [](int, intptr_t to) { reinterpret_cast<Seen*>(to)->hasEnded = true; }, user);
    VEXO_SetWaterMarkCallBackEx(1, onFrame, user);
    ASSERT_EQ(VEXO_Play(1, 0), 1);
    EXPECT_TRUE(waitFor([&] { return seen.hasEnded.load(); }));
    VEXO_CloseFile(1);
    // The same 204 frames as in the test before, 4 of them texts. The type is sound here as well;
    // that nobody has checked shows in the result, which says that there is no value.
    const std::map<std::pair<int, int>, int> want{{{VEXO_WATERMARK_SOUND, VEXO_WATERMARK_NO_VALUE}, 200},
                                                  {{VEXO_WATERMARK_SOUND, VEXO_WATERMARK_TEXT}, 4}};
    EXPECT_EQ(seen.counts, want);
}

// Port 100 takes the bare G.726 of a two-way talk.
TEST_F(PlayExports, ATalkIsHeard) {
    constexpr int kTalk = 100;
    static std::atomic<int> heard;
    heard = 0;
    ASSERT_EQ(VEXO_OpenStream(kTalk, nullptr, 0, 100'000), 1);
    VEXO_SetAudioCallBack(
        kTalk, [](int, const unsigned char*, int size, int, int, intptr_t) { heard += size; }, 0);
    ASSERT_EQ(VEXO_Play(kTalk, kNoWindowInTime), 1);
    ASSERT_EQ(VEXO_PlaySound(kTalk), 1);
    const std::vector<unsigned char> piece(80, 0x55);
    // Each look pushes another 80 bytes, so the talk goes on until something comes out.
    EXPECT_TRUE(waitFor([&] {
        VEXO_InputData(kTalk, piece.data(), 80);  // refused while too much waits to be heard
        return heard > 0;
    }));
}

// The clips hold a tone of 1 kHz: so often it rises through zero.
TEST_F(PlayExports, SoundHasItsPitch) {
    // The callback adds samples while the test looks at their number, hence the lock.
    struct Heard {
        std::mutex mutex;
        std::vector<std::int16_t> samples;
    };
    for (const auto& [name, rate] :
         {std::pair{"tone.aac", 48'000}, {"h265.zav", 48'000}, {"tone44100.mp3", 44'100}}) {
        SCOPED_TRACE(name);
        // Half a second at 48,000. The first so many are skipped, and as many after them are
        // measured.
        constexpr std::size_t kSamples = 24'000;
        Heard heard;
        const auto hear = [](int, const unsigned char* pcm, int size, int, int, intptr_t user) {
            auto& [mutex, samples] = *reinterpret_cast<Heard*>(user);
            const std::lock_guard lock(mutex);
            const std::size_t before = samples.size();
            samples.resize(before + static_cast<std::size_t>(size) / 2);
            // Copied as bytes, since pcm needn't be aligned for 16-bit values.
            std::memcpy(samples.data() + before, pcm, 2 * (samples.size() - before));
        };
        ASSERT_EQ(VEXO_OpenFile(1, clip(name).c_str()), 1);
        VEXO_SetAudioCallBack(1, hear, reinterpret_cast<intptr_t>(&heard));
        ASSERT_EQ(VEXO_Play(1, kNoWindowInTime), 1);
        ASSERT_EQ(VEXO_PlaySound(1), 1);
        EXPECT_TRUE(waitFor([&] {
            const std::lock_guard lock(heard.mutex);
            return heard.samples.size() >= 2 * kSamples;
        }));
        // From here on no callback adds samples, so they are read without the lock.
        EXPECT_EQ(VEXO_CloseFile(1), 1);
        int rises = 0;
        // Starts at kSamples, so i - 1 is there. The smaller end matters if the wait has failed
        // with fewer samples.
        for (std::size_t i = kSamples; i < std::min(2 * kSamples, heard.samples.size()); ++i)
            rises += heard.samples[i - 1] < 0 && heard.samples[i] >= 0;
        // 24,000 samples at 48,000 a second last half a second: 500 rises. At 44,100 they last
        // longer: 1000 * 24,000 / 44,100 = 544. The margin of 10 tells the two apart, so sound
        // given out at the wrong rate fails.
        EXPECT_NEAR(rises, 1000.0 * kSamples / rate, 10);
    }
}

// Calls as they come, from several threads at once, on 16 ports. VAULTINE_STRESS tells for how many seconds.
TEST_F(PlayExports, SurviveWhateverComes) {
    // A text that isn't a number counts as 0 seconds.
    const char* const seconds = std::getenv("VAULTINE_STRESS");
    const auto end =
        std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 3);
    const std::string records[] = {clip("plain.zav"), clip("h265.zav"), clip("bframes.zav"),
                                   clip("encrypted.zav"), "/missing"};
    const auto stream = testkit::readFile(testkit::clip("plain.zav"));
    static std::atomic<int> pictures;  // ports play on to the end of the fixture
    pictures = 0;
    // On a busy machine it takes longer until anything is shown at all.
    const auto isOver = [&] {
        // With the usual 3 seconds the threads stop after 3 once a picture was shown, and after 63
        // in any case.
        const auto late = std::chrono::steady_clock::now() - end;
        return late > 60s || (late > 0s && pictures > 0);
    };
    // One thread's work: a random port, a random call, and no look at the result, as refusals are
    // part of it. What is asked is that nothing crashes or hangs. The seed fixes the order of
    // calls within a thread, but not how those of six threads fall together.
    const auto press = [&](unsigned seed) {
        std::mt19937 random(seed);
        // From 0 to most, both included: upTo(15) has 16 values, which makes ports 1 to 16.
        const auto upTo = [&](int most) {
            return static_cast<int>(random() % static_cast<unsigned>(most + 1));
        };
        while (!isOver()) {
            const int port = 1 + upTo(15);
            const int calls = upTo(20);
            // 25 values: three of them open a file and play it, so that ports have something to
            // work on, and 22 to 24 fall to the queries at the end.
            switch (upTo(24)) {
                case 0:
                case 1:
                case 2:
                    VEXO_SetVisibleDecodeCallBack(
                        port,
                        [](int, const VEXO_DECODE_INFO*, const VEXO_DECODE_FRAME*, intptr_t) { ++pictures; },
                        0);
                    // The last of the five names is of a file that isn't there, so play follows a
                    // failed open, too.
                    VEXO_OpenFile(port, records[upTo(4)].c_str());
                    VEXO_Play(port, upTo(1) ? 0 : kNoWindowInTime);
                    break;
                case 3:
                    VEXO_SetStreamOpenMode(port, upTo(1));
                    VEXO_OpenStream(port, nullptr, 0, 100'000);
                    VEXO_Play(port, kNoWindowInTime);
                    break;
                case 4:
                    for (int i = 0; i < calls; ++i) {
                        // Keeps the 5,000 bytes inside the clip: they end at size - 5,001 + 5,000
                        // = size - 1 at the latest. The first piece comes from the start of the
                        // clip, the others from random places, whatever frame they cut.
                        const int at = upTo(static_cast<int>(stream.size()) - 5'001);
                        VEXO_InputData(port, stream.data() + (i ? at : 0), 5'000);
                    }
                    break;
                case 5:
                    VEXO_Stop(port);
                    break;
                case 6:
                    VEXO_CloseFile(port);
                    break;
                case 7:
                    VEXO_CloseStream(port);
                    break;
                case 8:
                    VEXO_Play(port, kNoWindowInTime);
                    break;
                case 9:
                case 10:
                    VEXO_Pause(port, upTo(1));
                    break;
                case 11:
                    for (int i = 0; i < calls; ++i) VEXO_OneByOne(port);
                    break;
                case 12:
                    for (int i = 0; i < calls; ++i) VEXO_OneByOneBack(port);
                    break;
                case 13:
                    VEXO_SetPlayDirection(port, upTo(1));
                    break;
                case 14:
                    // Powers of two from 1 to 64, over 4: speeds from 0.25 to 16.
                    VEXO_SetPlaySpeed(port, static_cast<float>(1 << upTo(6)) / 4);
                    break;
                case 15:
                    for (int i = 0; i < calls; ++i)
                        VEXO_SetPlayPos(port, static_cast<float>(upTo(100)) / 100);
                    break;
                case 16:
                    VEXO_SetCurrentFrameNum(port, upTo(120));
                    break;
                case 17:
                    VEXO_SetPlayedTimeEx(port, upTo(5'000));
                    break;
                case 18:
                    VEXO_PlaySound(port);
                    break;
                case 19:
                    VEXO_StopSound();
                    break;
                case 20:
                    VEXO_EnableLargePicAdjustment(port, static_cast<unsigned>(upTo(4)));
                    break;
                case 21:
                    VEXO_Flush(port);
                    // Buffers 1 to 4; TellWhyTheyRefuse has a fifth refused.
                    VEXO_ResetBuffer(port, 1 + upTo(3));
                    break;
                default:
                    VEXO_GetPlayPos(port);
                    VEXO_GetPlayedTimeEx(port);
                    VEXO_GetFileTotalFrames(port);
                    VEXO_GetCurrentFrameNum(port);
                    break;
            }
        }
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 1; seed <= 6; ++seed) threads.emplace_back(press, seed);
    // Joined before the locals go that press refers to.
    for (std::thread& thread : threads) thread.join();
    // Without this a run in which nothing was shown at all would pass once the 60 seconds of grace
    // are over.
    EXPECT_GT(pictures, 0);
}

}  // namespace
