// Fisheye pictures as flat views. Its twin is ffmpeg's filter v360.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <limits>
#include <numbers>
#include <span>
#include <string>
#include <vector>

#include "qzplay/Src/ImageProcessor/FisheyeInstance.h"
#include "qzplay/Src/ImageProcessor/FisheyeProc.h"
#include "qzplay/Src/ImageProcessor/FisheyeViews.h"
#include "qzplay/Src/ImageProcessor/tests/TestPicture.h"

namespace qzplay {
namespace {

// The filter below and the ffmpeg command spell this size out as 512, so they have to change along
// with it.
constexpr int kSide = 512;

// What a fisheye camera makes of a test picture. The rest of what it sees is black.
const Owned& roundPicture() {
    // Made by the first test that asks for it and kept for the others, as it takes a run of the
    // filter.
    static const Owned picture = peer(
        kSide, kSide, "v360=input=flat:output=fisheye:ih_fov=150:iv_fov=150:h_fov=180:v_fov=180:w=512:h=512",
        kSide, kSide);
    return picture;
}

VEXO_FISHEYE_PARAM mode(int mount, int calibration, int width = 0, int height = 0) {
    VEXO_FISHEYE_PARAM parameters{};
    parameters.mainMountMode = mount;
    parameters.mainCalibrateMode = calibration;
    parameters.output = {width, height};
    return parameters;
}

Owned flattened(CFisheyeProc& fisheye, const VideoDecodeOutput& source) {
    int width = source.widths[0], height = source.heights[0];
    // Takes the size of the source and leaves that of the flat picture in the same variables. The
    // target can only be allocated after this.
    fisheye.ChangeSize(width, height);
    Owned target(width, height);
    EXPECT_EQ(fisheye.Process(source, target, 0), 0);
    return target;
}

// How alike two pictures are there, in dB.
double psnr(const VideoDecodeOutput& one, const VideoDecodeOutput& other, const VEXO_RECT& place,
            int plane = 0) {
    // Places are given in luma pixels; the chroma planes have half as many each way.
    const int share = plane ? 2 : 1;
    double sum = 0;
    int count = 0;
    for (int y = place.top / share; y < place.bottom / share; ++y) {
        for (int x = place.left / share; x < place.right / share; ++x, ++count) {
            const int difference = one.planes[plane][one.strides[plane] * y + x] -
                                   other.planes[plane][other.strides[plane] * y + x];
            sum += difference * difference;
        }
    }
    // Equal pictures have a sum of 0, which would divide by zero. Taken as 1, it gives about 100
    // dB for 320x512 pixels, so a limit of 90 dB there allows squared differences of no more than
    // 10 in all.
    return 10 * std::log10(255.0 * 255 * count / std::max(sum, 1.0));
}

// The same view, by a filter.
std::string filterOf(int mount, const VEXO_FISHEYE_VIEW& view) {
    constexpr double kHalfCircle = std::numbers::pi, degree = kDegree;
    const int width = view.place.right - view.place.left, height = view.place.bottom - view.place.top;
    const double across = view.angle / degree;
    // The view tells only its angle across. Half of it goes through the tangent, is scaled by the
    // sides and comes back: 90 degrees across at 320x256 give 2 * atan(0.8), about 77 degrees
    // down.
    const double down = 360 / kHalfCircle * std::atan(std::tan(across * kHalfCircle / 360) * height / width);
    double yaw = 0, pitch = 0, roll = 0;
    if (mount == VEXO_MOUNT_WALL) {
        yaw = view.pan / degree;
        pitch = view.tilt / degree;
    } else {  // it looks away from the axis, and is turned around it
        // The filter's pitch counts from the axis of the lens, the tilt from the horizon. A tilt
        // of -30 degrees is a pitch of 60 under a ceiling, and a tilt of 30 is one of -60 on a
        // floor. The pan turns the other way round for the two mounts.
        const bool isAbove = mount == VEXO_MOUNT_CEILING;
        pitch = isAbove ? 90 + view.tilt / degree : view.tilt / degree - 90;
        roll = (isAbove ? 1 : -1) * view.pan / degree;
    }
    char filter[300];
    // Yaw, pitch and roll depend on their order. Here roll comes first, since it carries the pan
    // of ceiling and floor mounts; another order would show another part of the circle.
    std::snprintf(
        filter, sizeof filter,
        "v360=input=fisheye:output=flat:ih_fov=180:iv_fov=180:h_fov=%f:v_fov=%f:yaw=%f:pitch=%f:roll=%f:"
        "rorder=ryp:w=%d:h=%d",
        across, down, yaw, pitch, roll, width, height);
    return filter;
}

TEST(FisheyeProc, FlatViewsAreThoseOfFFmpeg) {
    const testkit::TempFolder folder;
    const auto source = folder / "round.yuv";
    testkit::writeFile(source, roundPicture().memory);
    for (const int mount : {VEXO_MOUNT_CEILING, VEXO_MOUNT_WALL, VEXO_MOUNT_FLOOR}) {
        CFisheyeProc fisheye;
        ASSERT_EQ(fisheye.SetFisheyeParams(mode(mount, 7, 640, 512)), 0);
        const Owned picture = flattened(fisheye, roundPicture());
        // The filters are built from the views that the algorithm reports, so the test also fails
        // when the report and the pixels disagree.
        const VEXO_FISHEYE_PARAM made = fisheye.GetFisheyeParams();
        ASSERT_EQ(made.count, 4);
        std::string filters = "split=4[a0][a1][a2][a3]";
        for (int i = 0; i < 4; ++i)
            filters += ";[a" + std::to_string(i) + "]" + filterOf(mount, made.views[i]) + "[b" +
                       std::to_string(i) + "]";
        // Puts the views at top left, top right, bottom left and bottom right, which is the order
        // they must have in the parameters.
        filters += ";[b0][b1][b2][b3]xstack=inputs=4:layout=0_0|w0_0|0_h0|w0_h0";
        Owned expected(640, 512);
        expected.memory =
            testkit::outputOf("ffmpeg -nostdin -v error -f rawvideo -pix_fmt yuv420p -s 512x512 -i " +
                              testkit::quoted(source) + " -filter_complex '" + filters + "' -f rawvideo -");
        // The size is checked before the planes are placed: if ffmpeg fails and gives too little,
        // they would reach beyond the memory.
        ASSERT_EQ(expected.memory.size(), picture.memory.size());
        // The assignment above replaced the memory that the planes pointed into, so they are set
        // anew.
        placeI420(expected.memory.data(), 640, 512, expected);
        // Views and planes are compared one at a time, so that a bad one can't hide behind the
        // average of the rest.
        for (const VEXO_FISHEYE_VIEW& view : std::span(made.views, 4))
            for (int plane = 0; plane < 3; ++plane)
                EXPECT_GT(psnr(picture, expected, view.place, plane), 30)
                    << mount << " " << view.pan << " " << plane;
    }
}

// Where the luma is brightest in each column between two others.
std::vector<int> brightColumns(const VideoDecodeOutput& picture, int count) {
    std::vector<int> columns;
    for (int i = 0; i < count; ++i) {
        int best = 0, place = 0;
        // Cuts the picture into bands of equal width and searches each by itself. Of equal columns
        // the leftmost wins, and a band that is all 0 gives column 0.
        for (int x = picture.widths[0] * i / count; x < picture.widths[0] * (i + 1) / count; ++x) {
            int sum = 0;
            for (int y = 0; y < picture.heights[0]; ++y) sum += picture.planes[0][picture.strides[0] * y + x];
            if (sum > best) {
                best = sum;
                place = x;
            }
        }
        columns.push_back(place);
    }
    return columns;
}

TEST(FisheyeProc, MarksAroundTheCircleStandInARow) {
    Owned source(kSide, kSide);
    std::ranges::fill(source.memory, std::uint8_t{16});
    for (int mark = 0; mark < 8; ++mark) {
        // The marks stand clockwise from the top at 22.5, 67.5 degrees and so on. In the panorama
        // each falls in the middle of its own eighth, the first at column 80.
        const double angle = (mark + 0.5) * std::numbers::pi / 4;
        const int x = static_cast<int>(kSide / 2 + 200 * std::sin(angle));
        const int y = static_cast<int>(kSide / 2 - 200 * std::cos(angle));
        // The row is reckoned with kSide as the stride, which holds because the planes of an Owned
        // have no gaps between rows.
        for (int row = y - 3; row < y + 3; ++row) std::fill_n(&source.planes[0][row * kSide + x - 3], 6, 235);
    }
    for (const int mount : {VEXO_MOUNT_CEILING, VEXO_MOUNT_FLOOR}) {
        CFisheyeProc fisheye;
        fisheye.SetFisheyeParams(mode(mount, 4, 1280, 400));
        const Owned picture = flattened(fisheye, source);
        for (int i = 0; const int column : brightColumns(picture, 8))
            EXPECT_NEAR(column, 1280 * (i++ + 0.5) / 8, 12) << mount;
        // A mark is 200 of 256 pixels from the centre, about 70 of 90 degrees, so 20 are left to
        // the edge. With 75 degrees over 400 rows that is row 106 from the top under a ceiling,
        // and row 294 on a floor, where the edge is at the bottom.
        const int row = mount == VEXO_MOUNT_CEILING ? 400 * 20 / 75 : 400 - 400 * 20 / 75;
        EXPECT_GT(picture.planes[0][1280 * row + 80], 200) << "20 degrees below the edge";
    }
}

// A drag carries the picture along, in its own view alone.
TEST(FisheyeProc, ViewsAreDraggedWhereTheyAreSeen) {
    for (const int mount : {VEXO_MOUNT_CEILING, VEXO_MOUNT_WALL, VEXO_MOUNT_FLOOR}) {
        SCOPED_TRACE(mount);
        CFisheyeProc fisheye;
        fisheye.SetFisheyeParams(mode(mount, 7, 640, 512));
        const Owned before = flattened(fisheye, roundPicture());
        // Drags view 1, at the top right, by 16 pixels to the right and 12 down. Distances are
        // shares of the whole output in 8191ths: 8191 * 16 / 640 = 204 and 8191 * 12 / 512 = 191.
        ASSERT_EQ(fisheye.EptzUpdateMap({VEXO_EPTZ_MOVE, 1, 0, 8191 * 16 / 640, 8191 * 12 / 512}), 0);
        const Owned after = flattened(fisheye, roundPicture());
        // The left half holds views 0 and 2, the next check looks at view 3. These three have to
        // stay as they were.
        EXPECT_GT(psnr(after, before, {0, 0, 320, 512}), 90);
        EXPECT_GT(psnr(after, before, {320, 256, 640, 512}), 90);
        const auto movedBy = [&](int x, int y) {
            VideoDecodeOutput old = before;
            // Moving the start of the plane back sets the old pixel at (column - x, row - y)
            // against the new one at (column, row). The place compared keeps far enough from the
            // view's borders for the shifts used here.
            old.planes[0] -= old.strides[0] * y + x;
            return psnr(after, old, {390, 50, 570, 206});
        };
        // A turned view isn't an exactly shifted one, so the right shift only has to match 3 dB
        // better than none and than the opposite one.
        EXPECT_GT(movedBy(16, 12), movedBy(0, 0) + 3);
        EXPECT_GT(movedBy(16, 12), movedBy(-16, -12) + 3);
    }
}

TEST(FisheyeProc, ViewsStayWithinWhatTheCameraSaw) {
    constexpr int kCommands[] = {VEXO_EPTZ_ZOOM_IN, VEXO_EPTZ_ZOOM_OUT, VEXO_EPTZ_DOWN,   VEXO_EPTZ_UP,
                                 VEXO_EPTZ_LEFT,    VEXO_EPTZ_RIGHT,    VEXO_EPTZ_ROTATE, VEXO_EPTZ_MOVE};
    // Neither square nor even in its chroma, which is 175x143, so a mix-up of width and height or
    // a wrong rounding reads outside the planes.
    const Owned source = testPicture(350, 286);
    for (int mount = VEXO_MOUNT_CEILING; mount <= VEXO_MOUNT_FLOOR; ++mount) {
        for (const int calibration : {3, 4, 5, 7, 8, 9, 10, 11, 12, 13, 14, 19, 21}) {
            SCOPED_TRACE(std::to_string(mount) + " " + std::to_string(calibration));
            CFisheyeProc fisheye;
            ASSERT_EQ(fisheye.SetFisheyeParams(mode(mount, calibration, 321, 243)), 0);
            for (const int command : kCommands) {
                // The smallest int has no positive counterpart, so code that negates it or takes
                // its absolute value overflows.
                for (const int value : {7, std::numeric_limits<int>::min()}) {
                    // Repeated on the same object, so that the view is driven up against its
                    // limits and the next command starts from there.
                    for (int i = 0; i < 9; ++i) fisheye.EptzUpdateMap({command, 0, value, value, value});
                    const VEXO_FISHEYE_PARAM made = fisheye.GetFisheyeParams();
                    int area = 0;
                    for (int i = 0; i < made.count; ++i) {
                        const VEXO_FISHEYE_VIEW& view = made.views[i];
                        EXPECT_LE(std::abs(view.tilt), 90 * kDegree);
                        EXPECT_LE(std::abs(view.pan), 180 * kDegree);
                        EXPECT_GT(view.angle, 0);
                        area += (view.place.right - view.place.left) * (view.place.bottom - view.place.top);
                    }
                    // The odd size 321x243 asked for comes down to 320x242, as chroma needs even
                    // sides.
                    EXPECT_EQ(area, 320 * 242) << "no gap between them";
                    flattened(fisheye, source);  // reads nothing beyond the picture
                }
            }
        }
    }
}

TEST(FisheyeProc, LeavesPicturesThatItCannotFlatten) {
    const Owned source = testPicture(350, 286);
    CFisheyeProc fisheye;
    VideoDecodeOutput target;
    EXPECT_EQ(fisheye.Process(source, target, 0), 0);
    EXPECT_EQ(target.planes[0], source.planes[0]) << "until it is told how";
    // This mode is accepted as a setting, but Process has no flat picture for it and fails.
    EXPECT_EQ(fisheye.SetFisheyeParams(mode(1, 27)), 0);
    EXPECT_EQ(fisheye.Process(source, target, 0), -1) << "in space";
    // Mounts 0 and 4 lie just outside the known ones, and the calibrations 0, 6 and 31 are refused
    // with a mount that is good.
    for (const auto& [mount, calibration] : {std::pair{0, 7}, {4, 7}, {1, 0}, {1, 6}, {1, 31}})
        EXPECT_EQ(fisheye.SetFisheyeParams(mode(mount, calibration)), -1);
}

// As an object of the caller's own.
TEST(FisheyeInstance, FlattensSinglePictures) {
    const Owned source = testPicture(352, 352);
    VEXO_DECODE_INFO picture{};
    for (int i = 0; i < 3; ++i) {
        picture.planes[i] = source.planes[i];
        picture.strides[i] = source.strides[i];
        picture.widths[i] = source.widths[i];
        picture.heights[i] = source.heights[i];
    }
    CFisheyeInstance fisheye;
    VEXO_FISHEYE_PARAM views = mode(1, 19, 320, 240);
    std::vector<std::uint8_t> made(sizeI420(320, 240));
    const int size = static_cast<int>(made.size());
    EXPECT_EQ(fisheye.SetParams(&views), -1) << "not started";
    ASSERT_EQ(fisheye.Start(352, 352), 0);
    EXPECT_EQ(fisheye.Start(352, 352), 0) << "goes on";
    // Without parameters this fails, while a CFisheyeProc that hasn't been told how hands the
    // source on.
    EXPECT_EQ(fisheye.Process(&picture, made.data(), size), -1) << "as recorded";
    ASSERT_EQ(fisheye.SetParams(&views), 0);
    // The caller's memory has to hold the whole I420 picture, 320 * 240 * 3 / 2 = 115200 bytes;
    // one byte less is refused.
    EXPECT_EQ(fisheye.Process(&picture, made.data(), size - 1), -1);
    ASSERT_EQ(fisheye.Process(&picture, made.data(), size), 0);
    CFisheyeProc same;
    same.SetFisheyeParams(views);
    // The caller gets, byte for byte, what CFisheyeProc makes with the same parameters.
    EXPECT_EQ(made, flattened(same, source).memory);
    picture.planes[2] = nullptr;
    EXPECT_EQ(fisheye.Process(&picture, made.data(), size), -1) << "without all planes";
    EXPECT_EQ(fisheye.Stop(), 0);
    EXPECT_EQ(fisheye.Stop(), -1);
}

}  // namespace
}  // namespace qzplay
