// What effects do to the pictures of a port, through the exported functions alone.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <vector>

#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Switches effects on and off while a port stands at a known picture, and compares the result byte
// by byte with what ffmpeg decodes. Two outputs are told apart: shown() holds what the decode
// callback last delivered, taken() asks for the last picture directly. The fixture plays without a
// window, pauses and seeks, and lets a test begin only when the plain picture has arrived. Changes
// may show later than the call that makes them, so most checks wait.
constexpr int kPort = 9;
constexpr int kWidth = 320, kHeight = 240;
constexpr int kPicture = 30;

using testkit::waitFor;

// A port that pauses at a picture of the test record, and what it shows.
class EffectExports : public testing::Test {
protected:
    static void SetUpTestSuite() { ::setenv("VAULTINE_SOUND", "virtual", 1); }
    void SetUp() override {
        ASSERT_EQ(VEXO_OpenFile(kPort, testkit::clip("plain.zav").c_str()), 1);
        VEXO_SetVisibleDecCallBack(
            kPort,
            [](int, const unsigned char* data, int size, const VEXO_FRAME_INFO* info, intptr_t user, int) {
                // Only whole I420 pictures are kept; whatever else comes through the callback is
                // passed over.
                if (info->type != VEXO_DATA_I420) return;
                auto& self = *reinterpret_cast<EffectExports*>(user);
                // Pictures can arrive while the test reads the last one, so both sides take the
                // lock.
                const std::lock_guard lock(self.mutex_);
                self.shown_.assign(data, data + size);
            },
            reinterpret_cast<intptr_t>(this));
        ASSERT_EQ(VEXO_Play(kPort, static_cast<uintptr_t>(-1)), 1);
        ASSERT_EQ(VEXO_Pause(kPort, 1), 1);
        ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, kPicture), 1);
        // This demands equality, not likeness: decoding must give the same bytes as ffmpeg, and
        // the exact comparisons in the tests rest on that.
        ASSERT_TRUE(waitFor([this] { return shown() == recorded(kPicture); }));
    }
    // The callback holds a pointer to this object, so the port must be closed before the object
    // goes away.
    void TearDown() override { VEXO_CloseFile(kPort); }

    Bytes shown() {
        const std::lock_guard lock(mutex_);
        return shown_;
    }
    static int number() { return VEXO_GetCurrentFrameNum(kPort); }
    static Bytes recorded(int number) {
        // The clip is decoded once and kept for all tests. A picture takes 320 * 240 * 3 / 2 =
        // 115200 bytes, so number 30 starts at byte 3456000.
        static const Bytes clip =
            testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(testkit::clip("plain.h264")) +
                              " -f rawvideo -pix_fmt yuv420p -");
        const auto first = clip.begin() + std::ptrdiff_t{number} * (kWidth * kHeight * 3 / 2);
        return {first, first + kWidth * kHeight * 3 / 2};
    }
    // The picture that files and recordings get.
    static Bytes taken() {
        VEXO_YUV_FRAME frame{};
        // Without a picture the result is empty, which isHidden takes as not hidden.
        if (VEXO_GetLastYUVFrame(kPort, &frame) != 1) return {};
        return {frame.planes[0], frame.planes[0] + kWidth * kHeight * 3 / 2};
    }

private:
    std::mutex mutex_;
    Bytes shown_;
};

// One block of so many pixels, whose place the test moves.
std::atomic<int> gLeft = 0;
void hideBlock(int port, int /*frame*/, VEXO_MOSAIC* mosaic, intptr_t side) {
    EXPECT_EQ(port, kPort);
    // The edges of the area are inclusive: with left 128 and size 64 it covers columns 128 to 191.
    // gLeft is read once, so that both edges belong to the same place even if the test moves it
    // meanwhile.
    const int size = static_cast<int>(side), left = gLeft;
    *mosaic = {size, 1, {{left, 0, left + size - 1, size - 1}}};
}
bool isHidden(const Bytes& picture, int left, int side) {
    const auto isBlock = [&](int y) {
        const auto row = picture.begin() + y * kWidth + left;
        return std::all_of(row, row + side, [&](std::uint8_t luma) { return luma == picture[left]; });
    };
    // Only the top and bottom rows of the block are looked at, and all their pixels must equal the
    // first one. The test for an empty picture has to come first, as isBlock reads from it.
    return !picture.empty() && isBlock(0) && isBlock(side - 1);
}

TEST_F(EffectExports, MosaicShowsAtOnceAndMoves) {
    gLeft = 0;
    ASSERT_EQ(VEXO_StartMosaic(kPort, VEXO_MOSAIC_SHOWN, hideBlock, 64), 1);
    // The port stands still, so the mosaic must be put on the picture that is already there.
    EXPECT_TRUE(waitFor([this] { return isHidden(shown(), 0, 64); }));
    // With VEXO_MOSAIC_SHOWN only the picture on display is covered; the one for files stays
    // plain.
    EXPECT_EQ(taken(), recorded(kPicture));
    gLeft = 128;
    // Nobody tells the library about the move: it has to ask the callback again even though no new
    // picture comes.
    EXPECT_TRUE(waitFor([this] { return isHidden(shown(), 128, 64); })) << "while it pauses";
    EXPECT_FALSE(isHidden(shown(), 0, 64));
    ASSERT_EQ(VEXO_OneByOne(kPort), 1);
    EXPECT_TRUE(waitFor([this] { return number() == kPicture + 1 && isHidden(shown(), 128, 64); }));

    ASSERT_EQ(VEXO_StartMosaic(kPort, VEXO_MOSAIC_EVERYWHERE, hideBlock, 64), 1);
    EXPECT_TRUE(waitFor([] { return isHidden(taken(), 128, 64); }));
    ASSERT_EQ(VEXO_OneByOne(kPort), 1);
    EXPECT_TRUE(isHidden(taken(), 128, 64)) << "what waited in the queue, too";
    ASSERT_EQ(VEXO_StopMosaic(kPort), 1);
    // Two steps were made since the start, hence kPicture + 2.
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(kPicture + 2); }));
    EXPECT_EQ(VEXO_StopMosaic(kPort), 0);
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_STATE);
}

TEST_F(EffectExports, NoPictureComesThroughWhileTheMosaicChanges) {
    static std::atomic<int> gPictures, gClear;
    gPictures = gClear = 0;
    gLeft = 0;
    ASSERT_EQ(VEXO_StartMosaic(kPort, VEXO_MOSAIC_SHOWN, hideBlock, 64), 1);
    ASSERT_TRUE(waitFor([this] { return isHidden(shown(), 0, 64); }));
    // The counting callback is put in only when the mosaic is known to be on, so plain pictures
    // from before can't be counted. From here on shown() no longer changes.
    VEXO_SetVisibleDecCallBack(
        kPort,
        [](int, const unsigned char* data, int size, const VEXO_FRAME_INFO* info, intptr_t, int) {
            if (info->type != VEXO_DATA_I420) return;
            // A plain picture is counted before the total goes up, so each picture that the wait
            // below relies on has already been judged.
            if (!isHidden({data, data + size}, 0, 64)) ++gClear;
            ++gPictures;
        },
        0);
    ASSERT_EQ(VEXO_Pause(kPort, 0), 1);
    // The mosaic is started again without a stop, once in each direction between the two types.
    // This is the moment when a plain picture could slip through.
    for (const int type : {VEXO_MOSAIC_SHOWN, VEXO_MOSAIC_EVERYWHERE, VEXO_MOSAIC_SHOWN}) {
        ASSERT_EQ(VEXO_StartMosaic(kPort, type, hideBlock, 64), 1);
        if (type == VEXO_MOSAIC_EVERYWHERE) {
            EXPECT_TRUE(isHidden(taken(), 0, 64)) << "from now on";
        }
        // At least 15 more pictures must pass after each change, so that ones already under way
        // are seen as well.
        ASSERT_TRUE(waitFor([before = gPictures.load()] { return gPictures >= before + 15; }));
    }
    EXPECT_EQ(gClear, 0);
}

TEST_F(EffectExports, SplitLooksTheSameHoweverPlayGotThere) {
    const VEXO_RECT areas[] = {{0, 0, 80, 60}, {80, 60, 240, 180}, {200, 100, 320, 240}};
    ASSERT_EQ(VEXO_SplitProc(kPort, 1), 1);
    ASSERT_EQ(VEXO_SplitProcUpdate(kPort, areas), 1);
    ASSERT_TRUE(waitFor([this] { return shown() != recorded(kPicture); }));
    // This picture is the measure for the rest: whichever way play returns to number 30, the split
    // must look just like it.
    const Bytes split = shown();
    ASSERT_EQ(VEXO_OneByOne(kPort), 1);
    ASSERT_EQ(VEXO_OneByOneBack(kPort), 1);
    EXPECT_TRUE(waitFor([&] { return number() == kPicture && shown() == split; })) << "stepped";
    ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, 80), 1);
    ASSERT_TRUE(waitFor([this] { return number() == 80; }));
    ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, kPicture), 1);
    EXPECT_TRUE(waitFor([&] { return number() == kPicture && shown() == split; })) << "sought";
    ASSERT_EQ(VEXO_SetPlayDirection(kPort, 1), 1);
    EXPECT_TRUE(waitFor([&] { return number() == kPicture && shown() == split; })) << "backward";
    ASSERT_EQ(VEXO_SplitProc(kPort, 0), 1);
    // After the change of direction the position may differ, so the plain picture is looked up by
    // the current number.
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(number()); }));

    for (const int mode : {-1, 7}) {
        EXPECT_EQ(VEXO_SplitProc(kPort, mode), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_ARGUMENT);
    }
    // The areas are fine, but the split was switched off above, so this is an error of state and
    // not of argument.
    EXPECT_EQ(VEXO_SplitProcUpdate(kPort, areas), 0);
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_STATE);
}

TEST_F(EffectExports, ClearerPicturesShowAtOnce) {
    EXPECT_EQ(VEXO_StartEdgeEnhance(kPort, 0, 0), 1);
    // Edge enhancement may be started again to change its level, while the two effects below
    // refuse a second start.
    EXPECT_EQ(VEXO_StartEdgeEnhance(kPort, 6, 0), 1) << "another level";
    EXPECT_TRUE(waitFor([this] { return shown() != recorded(kPicture); }));
    EXPECT_EQ(VEXO_StopEdgeEnhance(kPort), 1);
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(kPicture); }));

    EXPECT_EQ(VEXO_SetDehazeParams(kPort, 200, 0, 0), 0) << "not started";
    for (int (*const start)(int port) : {VEXO_StartDeHaze, VEXO_StartVideoStable}) {
        EXPECT_EQ(start(kPort), 1);
        EXPECT_EQ(start(kPort), 0);
        EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_STATE);
    }
    // The values refused above are accepted now, because the loop has started the effect.
    EXPECT_EQ(VEXO_SetDehazeParams(kPort, 200, 0, 0), 1);
}

TEST_F(EffectExports, TextStandsInPicturesAndFiles) {
    const VEXO_OSD_ITEM item{100, 50, 255, 255, 255, VEXO_OSD_LEFT, 0, "Cam 1 \xE5\xA4\xA7\xE9\x97\xA8", 24};
    VEXO_OSD_ITEMS items{QZPLAY_FONT, 1, &item};
    ASSERT_EQ(VEXO_SetYUVOSDInfoEx(kPort, &items), 1);
    EXPECT_TRUE(waitFor([this] { return shown() != recorded(kPicture); }));
    Bytes written = taken();
    const Bytes before = recorded(kPicture);
    int changed = 0;
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            if (written[y * kWidth + x] == before[y * kWidth + x]) continue;
            ++changed;
            // White, 255 in each colour, is 235 in video brightness. Each changed pixel must be
            // exactly that, so the text has no softened edges.
            EXPECT_EQ(written[y * kWidth + x], 235);
            // Text at 100, 50 with a height of 24 may touch only rows 50 to 73. ASSERT ends the
            // test at the first stray pixel instead of reporting thousands.
            ASSERT_TRUE(x >= 100 && x < 250 && y >= 50 && y < 74) << x << ", " << y;
        }
    }
    EXPECT_GT(changed, 300);
    // A font that can't be opened is reported by the call itself, not later when the text is
    // drawn.
    items.fontFile = "/no/such.font";
    EXPECT_EQ(VEXO_SetYUVOSDInfoEx(kPort, &items), 0);
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_OPEN);
    ASSERT_EQ(VEXO_SetYUVOSDInfoEx(kPort, nullptr), 1);
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(kPicture); }));
}

// It counts the time of the record, not the pictures that were shown.
TEST_F(EffectExports, ClockOnPicturesGoesWithThem) {
    // The clock starts one second before the new year, so the next second changes the time and the
    // whole date.
    const VEXO_OSD_TEXT text{VEXO_OSD_CLOCK | VEXO_OSD_TIME_LINE | VEXO_OSD_FREE_TEXT,
                             "First-Second",
                             "Front door",
                             {2024, 12, 31, 23, 59, 59, 0}};
    ASSERT_EQ(VEXO_SetYUVOSDInfo(kPort, &text), 1);
    ASSERT_TRUE(waitFor([this] { return shown() != recorded(kPicture); }));
    const Bytes first = shown();
    // Notes for the 14 top rows of the right half which pixels are as bright as text, so that two
    // pictures can be compared by their writing and not by the scene behind it.
    const auto upperRight = [](const Bytes& picture) {
        Bytes corner;
        for (int y = 0; y < 14; ++y)
            for (int x = kWidth / 2; x < kWidth; ++x)
                corner.push_back(picture[static_cast<std::size_t>(y * kWidth + x)] == 235);
        return corner;
    };
    const auto sees = [&](int frame) {
        EXPECT_EQ(VEXO_SetCurrentFrameNum(kPort, frame), 1);
        // The number alone may be ahead of the picture, so the wait also asks for one that differs
        // from the first.
        EXPECT_TRUE(waitFor([&] { return number() == frame && shown() != first; }));
        return upperRight(shown());
    };
    EXPECT_NE(sees(kPicture + 26), upperRight(first));
    ASSERT_EQ(VEXO_SetCurrentFrameNum(kPort, kPicture), 1);
    // Going back must bring the old time back too, with the same bytes as before; a clock that
    // counted shown pictures would have moved on.
    EXPECT_TRUE(waitFor([&] { return number() == kPicture && shown() == first; }));
    ASSERT_EQ(VEXO_SetYUVOSDInfo(kPort, nullptr), 1);
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(kPicture); }));
}

TEST_F(EffectExports, FisheyeViewsTurnWhilePaused) {
    VEXO_FISHEYE_PARAM views{};
    views.mainMountMode = VEXO_MOUNT_CEILING;
    views.mainCalibrateMode = 7;
    views.output = {160, 120};
    EXPECT_EQ(VEXO_OptFisheyeParams(kPort, VEXO_FISHEYE_SET, &views), 0) << "not started";
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_STATE);
    // These sides would make ten thousand million pixels, more than 32 bits can count. The size
    // must be refused as an argument before anything is started.
    const VEXO_SIZE huge{100'000, 100'000};
    EXPECT_EQ(VEXO_StartFisheyeMPTZ(kPort, 0, 0, nullptr, 0, &huge), 0);
    EXPECT_EQ(VEXO_GetLastErrorEx(), VEXO_ERROR_ARGUMENT);
    ASSERT_EQ(VEXO_StartFisheye(kPort), 1);
    ASSERT_EQ(VEXO_OptFisheyeParams(kPort, VEXO_FISHEYE_SET, &views), 1);
    // The size tells that the views are on: 160 * 120 * 3 / 2 = 28800 bytes instead of 115200.
    ASSERT_TRUE(waitFor([this] { return shown().size() == 160 * 120 * 3 / 2; }));
    EXPECT_EQ(taken(), recorded(kPicture));
    ASSERT_EQ(VEXO_OptFisheyeParams(kPort, VEXO_FISHEYE_GET, &views), 1);
    // The call fills in what was not set: calibrate mode 7 has four views, and the source has the
    // size of the record.
    EXPECT_EQ(views.count, 4);
    EXPECT_EQ(views.source.width, kWidth);

    const Bytes before = shown();
    // Views count from 0, so 3 is the last of the four, at the lower right.
    const VEXO_FISHEYE_EPTZ move{VEXO_EPTZ_MOVE, 3, 0, 400, 400};
    ASSERT_EQ(VEXO_FisheyeEptzUpdate(kPort, &move, 0), 1);
    ASSERT_TRUE(waitFor([&] { return shown() != before; }));
    const Bytes after = shown();
    for (int y = 0; y < 120; ++y) {
        const auto row = before.begin() + y * 160;
        // Each view takes 80 by 60. The upper 60 rows must match over the full width, the lower
        // ones only in the left 80 columns, as the rest belongs to the view that moved. Only
        // brightness is compared.
        EXPECT_TRUE(std::equal(row, row + (y < 60 ? 160 : 80), after.begin() + y * 160))
            << "only the last view";
    }
    ASSERT_EQ(VEXO_OneByOne(kPort), 1);
    EXPECT_TRUE(waitFor([&] { return number() == kPicture + 1 && shown().size() == after.size(); }));
    ASSERT_EQ(VEXO_StopFisheye(kPort), 1);
    // Stopping brings back the full size and the plain picture, one step further than at the
    // start.
    EXPECT_TRUE(waitFor([this] { return shown() == recorded(kPicture + 1); }));
}

}  // namespace
