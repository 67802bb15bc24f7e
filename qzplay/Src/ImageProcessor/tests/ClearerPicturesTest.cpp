// Pictures that are foggy, soft or shaken.

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "qzplay/Src/ImageProcessor/DeHazeProc.h"
#include "qzplay/Src/ImageProcessor/EdgeEnhanceProc.h"
#include "qzplay/Src/ImageProcessor/StableProc.h"
#include "qzplay/Src/ImageProcessor/tests/TestPicture.h"

namespace qzplay {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The planes as they stand in a file.
Bytes planes(const VideoDecodeOutput& picture) {
    Bytes bytes;
    for (int i = 0; i < 3; ++i) {
        // Rows are taken by their width, not by their stride, so bytes between rows stay out and
        // the result can be compared with the memory of an Owned.
        for (int y = 0; y < picture.heights[i]; ++y) {
            const std::uint8_t* const row = picture.planes[i] + picture.strides[i] * y;
            bytes.insert(bytes.end(), row, row + picture.widths[i]);
        }
    }
    return bytes;
}

Bytes process(IVideoAlgorithm& algorithm, const Owned& source, int frame = 0) {
    Owned target(source.widths[0], source.heights[0]);
    // The algorithm may fill these planes or point them at the source instead. The bytes are
    // therefore read from the result, not from the target's memory.
    VideoDecodeOutput result = target;
    EXPECT_GE(algorithm.Process(source, result, frame), 0);
    return planes(result);
}

TEST(DeHazeProc, BringsPicturesCloserToWhatTheFogHides) {
    constexpr int kWidth = 350, kHeight = 286;
    const Owned clear = testPicture(kWidth, kHeight);
    for (const int light : {180, 220}) {
        for (const int seen : {3, 5, 7}) {
            // With seen 3 and light 220, a luma of 100 becomes (100*3 + 220*7) / 10 = 184. Chroma
            // goes towards 128 by the same share, so the fog is grey.
            const auto mixed = [=](const std::string& fog) {
                return "(val*" + std::to_string(seen) + "+" + fog + "*" + std::to_string(10 - seen) + ")/10";
            };
            const Owned foggy =
                peer(kWidth, kHeight,
                     "lutyuv=y=" + mixed(std::to_string(light)) + ":u=" + mixed("128") + ":v=" + mixed("128"),
                     kWidth, kHeight);
            const double before = testkit::difference(clear.memory, foggy.memory);
            // With 0 the algorithm isn't told the light that went into the mix, and is held to the
            // same limit as when it knows it.
            for (const int told : {0, light}) {
                SCOPED_TRACE(testing::Message() << light << " seen " << seen << " told " << told);
                CDeHazeProc algorithm;
                algorithm.SetLight(told);
                EXPECT_LT(testkit::difference(clear.memory, process(algorithm, foggy)), before * 0.6);
            }
        }
    }
    CDeHazeProc algorithm;
    EXPECT_LT(testkit::difference(clear.memory, process(algorithm, clear)), 12) << "without fog";
}

TEST(EdgeEnhanceProc, IsSharperByLevel) {
    const Owned soft = peer(320, 240, "gblur=sigma=1.5", 320, 240);
    const auto sharpness = [](const Bytes& picture) {
        double sum = 0;
        // Only the luma plane is summed, which is the first 320 * 240 bytes. Bytes are subtracted
        // as int, so steps downwards don't wrap.
        for (std::size_t i = 1; i < 320 * 240; ++i) sum += std::pow(picture[i] - picture[i - 1], 2);
        return sum;
    };
    // Both lie outside the levels 1 to 6 below: -3 has to change nothing, and 9 has to do as much
    // as 6.
    CEdgeEnhanceProc none(-3), most(9);
    EXPECT_EQ(process(none, soft), soft.memory);
    double before = sharpness(soft.memory);
    for (int level = 1; level <= 6; ++level) {
        CEdgeEnhanceProc algorithm(level);
        const double now = sharpness(process(algorithm, soft));
        EXPECT_GT(now, before * 1.02) << level;
        // Each level must beat the one before it by 2%. After the loop this holds the sharpness of
        // level 6, which the last check needs.
        before = now;
    }
    EXPECT_EQ(sharpness(process(most, soft)), before);
}

// What a camera sees of a scene that stands still.
Owned seen(const Owned& scene, int left, int top) {
    Owned picture(scene.widths[0] / 2, scene.heights[0] / 2);
    for (int i = 0; i < 3; ++i) {
        // Chroma moves by half the offset, rounded down: 161 to the left means column 80. The
        // offsets aren't checked, so in a scene of 640x480 they may reach 320 and 240 at most.
        const int share = i ? 2 : 1;
        for (int y = 0; y < picture.heights[i]; ++y) {
            const std::uint8_t* const from =
                scene.planes[i] + scene.strides[i] * (y + top / share) + left / share;
            std::copy_n(from, picture.widths[i], picture.planes[i] + picture.strides[i] * y);
        }
    }
    return picture;
}

TEST(StableProc, LeavesAQuarterOfTheShakingAtMost) {
    const Owned scene = testPicture(640, 480);
    // One object takes all the frames in order, because it steadies a picture by those that came
    // before.
    CStableProc algorithm;
    double shaken = 0, left = 0;
    Bytes before, stableBefore;
    for (int frame = 0; frame < 60; ++frame) {
        // The swings add up to 13 pixels across and 7 down, so the view stays between 147 and 173,
        // and between 113 and 127, well inside the scene.
        const int x =
            160 + static_cast<int>(std::lround(9 * std::sin(frame * 0.9) + 4 * std::sin(frame * 2.3)));
        const int y = 120 + static_cast<int>(std::lround(7 * std::cos(frame * 1.1)));
        const Owned picture = seen(scene, x, y);
        const Bytes stable = process(algorithm, picture, frame);
        // The first frame has nothing before it to differ from. From then on the same steps are
        // summed for the input and for the output.
        if (frame > 0) {
            shaken += testkit::difference(before, picture.memory);
            left += testkit::difference(stableBefore, stable);
        }
        before = picture.memory;
        stableBefore = stable;
    }
    EXPECT_LT(left, shaken / 4);
}

TEST(StableProc, FollowsACameraThatTurnsAndBeginsAnewElsewhere) {
    const Owned scene = testPicture(640, 480);
    CStableProc algorithm;
    // The camera goes 2 pixels to the right per frame, from 20 to 218, so that the picture of
    // frame 100 at 220 carries the movement on.
    for (int frame = 0; frame < 100; ++frame) process(algorithm, seen(scene, 20 + 2 * frame, 100), frame);
    // Never more than an eighth behind.
    const Owned last = seen(scene, 220, 100);
    const Bytes shown = process(algorithm, last, 100);
    EXPECT_NE(shown, last.memory);
    EXPECT_EQ(process(algorithm, last, 100), shown) << "it pauses there";
    EXPECT_EQ(process(algorithm, last, 500), last.memory) << "after a seek";
    const Owned other = peer(320, 240, "hflip,negate", 320, 240);
    // Gives the algorithm a picture of the old scene at the number just before 502. No gap in the
    // numbers then tells of the change, only the picture does.
    process(algorithm, seen(scene, 210, 100), 501);
    EXPECT_EQ(process(algorithm, other, 502), other.memory) << "another scene";
    const Owned tiny = testPicture(16, 16);
    EXPECT_EQ(process(algorithm, tiny, 503), tiny.memory);
}

}  // namespace
}  // namespace qzplay
