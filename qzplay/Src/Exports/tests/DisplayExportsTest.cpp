// Where pictures are shown and how they look, through the exported functions alone.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"
#include "testkit/VirtualScreen.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Plays a test record on a port and compares what reaches windows, or the last decoded picture,
// with the same picture put through an ffmpeg filter. Most tests pause at one known picture, so
// that both sides mean the same one. Windows belong to a virtual screen whose pixels can be read
// back. Drawing does not have to be done when a call returns, so tests wait for a result instead
// of looking once.
constexpr int kPort = 7;
constexpr int kPicture = 30;

using testkit::waitFor;

// That picture of the record as ffmpeg has it behind a filter.
Bytes expected(const std::string& filter, const char* format) {
    // The first filter picks one picture by its number; the caller's filter starts with a comma
    // because it is joined to that one. The backslash keeps the comma inside eq() from ending the
    // filter.
    return testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(testkit::clip("plain.h264")) +
                             " -vf 'select=eq(n\\," + std::to_string(kPicture) + ")" + filter +
                             "' -frames:v 1 -f rawvideo -pix_fmt " + format + " -");
}

class DisplayExports : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }
    void SetUp() override { ASSERT_EQ(VEXO_OpenFile(kPort, testkit::clip("plain.zav").c_str()), 1); }
    void TearDown() override { VEXO_CloseFile(kPort); }

    // Pausing before the seek keeps play from running past the picture. The seek may finish after
    // its call returns, hence the wait for the number.
    static void showPicture(uintptr_t window) {
        ASSERT_EQ(VEXO_Play(kPort, window), 1);
        ASSERT_EQ(VEXO_Pause(kPort, 1), 1);
        ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, kPicture), 1);
        ASSERT_TRUE(waitFor([] { return VEXO_GetCurrentFrameNum(kPort) == kPicture; }));
    }
    // The planes of the picture that stands there without a window.
    static Bytes shownPlanes(int width, int height) {
        // This window value means that pictures are decoded but drawn nowhere.
        showPicture(static_cast<uintptr_t>(-1));
        VEXO_YUV_FRAME frame{};
        EXPECT_EQ(VEXO_GetLastYUVFrame(kPort, &frame), 1);
        EXPECT_EQ(frame.widths[0], width);
        EXPECT_EQ(frame.heights[0], height);
        // With another size the copy below could read beyond the planes, so an empty result is
        // returned and the comparison fails.
        if (frame.widths[0] != width || frame.heights[0] != height) return {};
        // The three planes lie in one piece: 320 * 240 brightness bytes and two quarters of that
        // for colour make 115200.
        return {frame.planes[0], frame.planes[0] + width * height * 3 / 2};
    }
};

TEST_F(DisplayExports, ShowACornerInAWindowOfItsOwn) {
    testkit::VirtualScreen screen;
    const auto main = screen.open(0, 0, 320, 240), second = screen.open(400, 0, 320, 240);
    const auto shows = [&](uintptr_t window, const Bytes& picture) {
        return waitFor([&] { return testkit::difference(screen.read(window).bgra, picture) < 4; });
    };
    const Bytes whole = expected("", "bgr0");
    const Bytes corner = expected(",crop=160:120:160:0,scale=320:240:flags=bilinear", "bgr0");
    // The upper right quarter of the picture, the same part as crop=160:120:160:0 above.
    const VEXO_RECT right{160, 0, 320, 120};
    // Region 5 is set before play starts and must still be in force then.
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 5, &right, second, 1), 1);
    showPicture(main);
    EXPECT_TRUE(shows(main, whole));
    EXPECT_TRUE(shows(second, corner));

    // Region 0 is the window that play was given. A null target rectangle stands for the whole
    // window.
    ASSERT_EQ(VEXO_SetDisplayRegionEx(kPort, 0, &right, nullptr, main, 1), 1);
    EXPECT_EQ(VEXO_RefreshPlay(kPort), 1);
    EXPECT_TRUE(shows(main, corner)) << "zoomed in";
    // Switching a region off leaves its last picture in the window, which is why the corner is
    // still expected below.
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 5, nullptr, second, 0), 1);
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 0, nullptr, main, 1), 1);
    EXPECT_TRUE(shows(main, whole));
    EXPECT_TRUE(shows(second, corner)) << "nothing is drawn there any more";

    // Numbers outside the range of regions are refused before the window matters; region 1 itself
    // is fine, but its window doesn't exist.
    for (const auto& [region, window, error] : {std::tuple{64, main, VEXO_ERROR_ARGUMENT},
                                                {-1, main, VEXO_ERROR_ARGUMENT},
                                                {1, uintptr_t{0x7654321}, VEXO_ERROR_WINDOW}}) {
        EXPECT_EQ(VEXO_SetDisplayRegion(kPort, region, nullptr, window, 1), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), error);
    }
    VEXO_Stop(kPort);
}

TEST_F(DisplayExports, ShowPartsOfThePictureInPartsOfWindows) {
    testkit::VirtualScreen screen;
    const auto first = screen.open(0, 0, 320, 240), second = screen.open(400, 0, 320, 240);
    const auto shows = [&](uintptr_t window, const std::string& filter) {
        const Bytes want = expected(filter, "bgr0");
        return waitFor([&] { return testkit::difference(screen.read(window).bgra, want) < 3; });
    };
    const VEXO_RECT right{160, 0, 320, 120}, left{0, 0, 160, 240};
    for (int type = 1; type <= 4; ++type) {
        SCOPED_TRACE(type);
        // The engine is chosen while play is stopped, so each round starts with a new one.
        ASSERT_EQ(VEXO_SetEngine(kPort, 0, type), 1);
        ASSERT_EQ(VEXO_SetDisplayRegionEx(kPort, 5, &right, &left, second, 1), 1);
        // The part draws only on the left half, so the window is cleared to black first; the pad
        // filter expects that black on the right.
        ASSERT_EQ(VEXO_CleanScreen(kPort, 0, 0, 0, 0, 5), 1);
        showPicture(first);
        EXPECT_TRUE(shows(first, ""));
        // Engine 1 stretches the part over the whole window, the other three keep to the left half
        // that was asked for.
        const std::string size = type == 1 ? "320:240" : "160:240";
        EXPECT_TRUE(
            shows(second, ",crop=160:120:160:0,scale=" + size + ":flags=bilinear,pad=320:240,format=rgb24"));
        VEXO_Stop(kPort);
    }
    // The test never clears this window itself, but once play has stopped it must be black.
    EXPECT_TRUE(shows(first, ",drawbox=t=fill:color=black")) << "as the other one";
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 5, nullptr, second, 1), 1);
    ASSERT_EQ(VEXO_CleanScreen(kPort, 255, 0, 0, 0, 5), 1);
    EXPECT_TRUE(shows(second, ",format=rgb24,drawbox=t=fill:color=red"));
}

// A region that gets another window still lets the caller draw.
TEST_F(DisplayExports, KeepWhoDrawsOnARegion) {
    testkit::VirtualScreen screen;
    const auto first = screen.open(0, 0, 320, 240), second = screen.open(400, 0, 320, 240);
    // The caller paints the whole canvas with 9, so a single pixel is enough to tell whether it
    // was asked to draw.
    ASSERT_EQ(VEXO_RigisterDrawFunEx(
                  kPort, 0,
                  [](int, int, const VEXO_CANVAS* canvas, intptr_t) {
                      std::fill_n(canvas->pixels, canvas->stride * canvas->height, std::uint8_t{9});
                  },
                  0),
              1);
    // Region 0 gets the second window first, but VEXO_Play then moves it to its own; setting it
    // once more while playing moves it back. The drawing function must survive both moves.
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 0, nullptr, second, 1), 1);
    showPicture(first);
    const auto isDrawnOn = [&](uintptr_t window) {
        return waitFor([&] { return *screen.read(window).at(100, 100) == 9; });
    };
    EXPECT_TRUE(isDrawnOn(first));
    ASSERT_EQ(VEXO_SetDisplayRegion(kPort, 0, nullptr, second, 1), 1);
    EXPECT_TRUE(isDrawnOn(second));
    VEXO_Stop(kPort);
}

// Who asks for that may hold something up that the function waits for.
TEST_F(DisplayExports, DrawAgainOnAnotherThread) {
    testkit::VirtualScreen screen;
    // The drawing function is a plain function pointer and can capture nothing, so what it shares
    // with the test is static.
    static std::atomic<bool> isHeldUp;
    static std::atomic<int> drawn;
    drawn = 0;
    const auto draw = [](int, const VEXO_CANVAS*, intptr_t) {
        isHeldUp.wait(true);
        ++drawn;
    };
    ASSERT_EQ(VEXO_RigisterDrawFun(kPort, draw, 0), 1);
    showPicture(screen.open(0, 0, 320, 240));
    // From here the drawing function blocks. If VEXO_RefreshPlay drew on this thread or waited for
    // the drawing, it would never return, because the block is lifted only after it.
    isHeldUp = true;
    EXPECT_EQ(VEXO_RefreshPlay(kPort), 1);
    isHeldUp = false;
    isHeldUp.notify_all();
    EXPECT_TRUE(waitFor([before = drawn.load()] { return drawn > before; }));
}

TEST_F(DisplayExports, TurnPictures) {
    EXPECT_EQ(VEXO_SetRotateAngle(kPort, 4), 0);
    EXPECT_EQ(VEXO_SetRotateAngle(kPort, -2), 0);
    ASSERT_EQ(VEXO_SetRotateAngle(kPort, 1), 1);
    // One step turns the picture clockwise by a quarter, so 320 by 240 becomes 240 by 320.
    EXPECT_EQ(shownPlanes(240, 320), expected(",transpose=clock", "yuv420p"));
}

TEST_F(DisplayExports, MakeLargePicturesSmaller) {
    EXPECT_EQ(VEXO_ResolutionScale(kPort, 160, 0), 0);
    // The new size need not keep the shape: 4:3 is squeezed into 16:9 here.
    ASSERT_EQ(VEXO_ResolutionScale(kPort, 160, 90), 1);
    EXPECT_LT(testkit::difference(shownPlanes(160, 90), expected(",scale=160:90:flags=bilinear", "yuv420p")),
              2);
}

TEST_F(DisplayExports, AdjustColours) {
    int colour[4] = {};
    const auto read = [&] { return VEXO_GetColor(kPort, 0, &colour[0], &colour[1], &colour[2], &colour[3]); };
    ASSERT_EQ(read(), 1);
    for (const int value : colour) EXPECT_EQ(value, 64);
    // Each value from 0 to 128 must come back exactly, with no rounding on the way. The second one
    // runs the other way, so mixing it up with a neighbour would show.
    for (unsigned value = 0; value <= 128; ++value) {
        ASSERT_EQ(VEXO_SetColor(kPort, 0, value, 128 - value, value, value), 1);
        ASSERT_EQ(read(), 1);
        const int same = static_cast<int>(value);
        EXPECT_EQ(std::vector(colour, colour + 4), (std::vector{same, 128 - same, same, same}));
    }
    // Darker by 40, and grey.
    ASSERT_EQ(VEXO_SetColor(kPort, 0, 54, 64, 0, 64), 1);
    Bytes planes = expected("", "yuv420p");
    // The first 320 * 240 bytes are brightness and stop at 0, so 30 becomes 0 and 200 becomes 160.
    // The rest is colour, where 128 means none.
    for (std::size_t i = 0; i < planes.size(); ++i)
        planes[i] = i < 320 * 240 ? static_cast<std::uint8_t>(std::max(planes[i] - 40, 0)) : 128;
    EXPECT_EQ(shownPlanes(320, 240), planes);
}

TEST_F(DisplayExports, ShowOtherViewsOfAFisheyeInASecondWindow) {
    testkit::VirtualScreen screen;
    const auto first = screen.open(0, 0, 320, 240), second = screen.open(400, 0, 320, 240);
    static std::atomic<int> secondWidth;
    secondWidth = 0;
    VEXO_SetDoubleVisibleDecCallBack(
        kPort,
        [](int, const unsigned char*, int, int width, int, const unsigned char*, int, int otherWidth, int,
           intptr_t) {
            EXPECT_EQ(width, 320);
            secondWidth = otherWidth;
        },
        0);
    VEXO_FISHEYE_PARAM views{};
    views.mainMountMode = VEXO_MOUNT_FLOOR;
    views.mainCalibrateMode = 4;
    views.output = {160, 120};
    showPicture(first);
    // A second window needs the fisheye of the port to be started first.
    EXPECT_EQ(VEXO_FisheyeSecondRegion(kPort, second, &views, 1), 0) << "the first one is no fisheye";
    ASSERT_EQ(VEXO_StartFisheye(kPort), 1);
    EXPECT_EQ(VEXO_FisheyeSecondRegion(kPort, 0x7654321, &views, 1), 0);
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_WINDOW);
    ASSERT_EQ(VEXO_FisheyeSecondRegion(kPort, second, &views, 1), 1);
    // The width that the callback reports for the second picture comes from views.output, so 160
    // shows that the new views are in use.
    EXPECT_TRUE(waitFor([] { return secondWidth == 160; }));
    const Bytes whole = expected("", "bgr0");
    EXPECT_TRUE(waitFor([&] { return testkit::difference(screen.read(first).bgra, whole) < 4; }));
    const Bytes panorama = screen.read(second).bgra;
    // The second window must show something clearly unlike the plain picture, which the first one
    // keeps.
    EXPECT_GT(testkit::difference(panorama, whole), 20);
    const VEXO_FISHEYE_EPTZ turn{VEXO_EPTZ_RIGHT, 0, 90 * 128, 0, 0};
    ASSERT_EQ(VEXO_FisheyeEptzUpdate(kPort, &turn, 1), 1);
    // Play is still paused, so the turn must redraw the same picture without a new one being
    // decoded.
    EXPECT_TRUE(waitFor([&] { return testkit::difference(screen.read(second).bgra, panorama) > 10; }));
    ASSERT_EQ(VEXO_FisheyeSecondRegion(kPort, second, nullptr, 0), 1);
    VEXO_Stop(kPort);
}

}  // namespace
