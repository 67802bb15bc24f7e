// What happens to pictures between the play queue and the windows.

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "qzplay/Src/ImageProcessor/PicturePixels.h"
#include "qzplay/Src/ImageProcessor/SplitProc.h"
#include "qzplay/Src/ImageProcessor/VideoAlgorithmProc.h"
#include "qzplay/Src/ImageProcessor/VideoMosaic.h"
#include "qzplay/Src/ImageProcessor/tests/TestPicture.h"

namespace qzplay {
namespace {

using platform::Rect;
using Bytes = std::vector<std::uint8_t>;

// The planes of a part, one behind the other.
Bytes cut(const VideoDecodeOutput& picture, const Rect& part) {
    // Rows are taken without the padding of their stride, and chroma at half the coordinates, so
    // the result can be compared with the memory of an Owned of the part's size. Odd corners are
    // rounded down in chroma.
    Bytes bytes;
    for (int i = 0; i < 3; ++i) {
        const int share = i ? 2 : 1;
        for (int y = part.top / share; y < part.bottom / share; ++y) {
            const std::uint8_t* const row = picture.planes[i] + picture.strides[i] * y;
            bytes.insert(bytes.end(), row + part.left / share, row + part.right / share);
        }
    }
    return bytes;
}

TEST(SplitProc, EveryTileIsItsAreaScaled) {
    constexpr int kWidth = 480, kHeight = 240;
    const VEXO_RECT areas[] = {{100, 120, 220, 180}, {2, 2, 62, 42},      {300, 20, 480, 240},
                               {0, 0, 480, 240},     {131, 51, 201, 101}, {240, 0, 480, 120}};
    // The corners are even because chroma has half the resolution: the lower row of mode 5 cuts
    // 280 in three, and 93.3 and 186.7 become 92 and 186.
    const struct {
        int mode;
        std::vector<Rect> tiles;  // the whole picture, then the areas
    } cases[] = {
        {1, {{0, 0, 240, 120}, {240, 0, 480, 120}, {0, 120, 240, 240}, {240, 120, 480, 240}}},
        {2,
         {{0, 0, 320, 160},
          {320, 0, 480, 80},
          {320, 80, 480, 160},
          {0, 160, 160, 240},
          {160, 160, 320, 240},
          {320, 160, 480, 240}}},
        {3, {{0, 0, 480, 120}, {0, 120, 240, 240}, {240, 120, 480, 240}}},
        {4, {{0, 0, 280, 140}, {280, 0, 480, 140}, {0, 140, 280, 240}, {280, 140, 480, 240}}},
        {5,
         {{0, 0, 280, 160},
          {280, 0, 480, 80},
          {280, 80, 480, 160},
          {0, 160, 92, 240},
          {92, 160, 186, 240},
          {186, 160, 280, 240},
          {280, 160, 480, 240}}},
        {6, {{0, 0, 480, 120}, {0, 120, 240, 240}, {240, 120, 480, 240}}},
    };
    Owned source = testPicture(kWidth, kHeight);
    for (const auto& [mode, tiles] : cases) {
        CSplitProc split(mode);
        Owned target(kWidth, kHeight);
        // A plain view of the target's memory. Process may turn its planes to the source, as it
        // does without areas, so the view is set anew before the second call, which would
        // otherwise be given the source to write into.
        VideoDecodeOutput result = target;
        ASSERT_EQ(split.Process(source, result, 0), 0);
        EXPECT_EQ(result.planes[0], source.planes[0]) << "without areas the picture stays as it is";
        split.SetAreas(areas);
        result = target;
        ASSERT_EQ(split.Process(source, result, 0), 0);
        for (std::size_t i = 0; i < tiles.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << " tile " << i);
            const Rect& tile = tiles[i];
            const VEXO_RECT area = i == 0 ? VEXO_RECT{0, 0, kWidth, kHeight} : areas[i - 1];
            Owned want(tile.width(), tile.height());
            const platform::Pixels from = pixelsOf(source), to = pixelsOf(want);
            // Odd corners go down to even ones: {131, 51, 201, 101} is read as {130, 50, 200,
            // 100}. The expected tile comes from platform::Blitter itself, so the check is which
            // area lands where, not how good the scaling is.
            platform::Blitter().blit(from, {area.left & ~1, area.top & ~1, area.right & ~1, area.bottom & ~1},
                                     to, whole(to));
            EXPECT_EQ(cut(result, tile), want.memory);
        }
    }
}

TEST(SplitProc, AreasOutsideThePictureLeaveItWhole) {
    Owned source = testPicture(64, 48);
    for (const VEXO_RECT& wrong : {VEXO_RECT{0, 0, 66, 48},
                                   {0, 0, 64, 50},
                                   {-2, 0, 20, 20},
                                   {0, -200, 20, 20},
                                   {30, 0, 20, 20},
                                   {0, 30, 20, 20},
                                   {1 << 30, 1 << 30, 1 << 30, 1 << 30}}) {
        CSplitProc split(1);
        // The wrong area stands between two good ones, so a single one must be enough to leave the
        // picture as it is.
        const VEXO_RECT areas[] = {{0, 0, 20, 20}, wrong, {0, 0, 20, 20}};
        split.SetAreas(areas);
        Owned target(64, 48);
        VideoDecodeOutput result = target;
        EXPECT_EQ(split.Process(source, result, 0), 0);
        EXPECT_EQ(result.planes[0], source.planes[0]);
    }
}

TEST(VideoMosaic, HidesTheRegionsAndNothingElse) {
    constexpr int kWidth = 64, kHeight = 48;
    const Owned source = testPicture(kWidth, kHeight);
    // The end of a region is hidden too, and the corners are made even, the first downwards and
    // the last upwards: 3 to 21 hides columns 2 to 22, which makes 23 the end. Then the picture's
    // edge cuts it, so that 65 ends at 64. Block sizes 5 and 0 are expected to act as 8 and 4.
    const struct {
        const char* name;
        int blockSize;
        VEXO_RECT region;
        Rect hidden;  // without its last row and column
        int side;
    } cases[] = {
        {"even corners, blocks of 8", 5, {3, 3, 21, 11}, {2, 2, 23, 13}, 8},
        {"up to the edge", 8, {32, 16, 64, 48}, {32, 16, 64, 48}, 8},
        {"cut off at the left", 4, {-1000, -7, 10, 10}, {0, 0, 11, 11}, 4},
        {"cut off at the right", 4, {32, 16, 65, 40}, {32, 16, 64, 41}, 4},
        {"cut off below", 4, {32, 16, 60, 2147483647}, {32, 16, 61, 48}, 4},
        {"to the right of the picture", 4, {64, 16, 90, 40}, {}, 4},
        {"the wrong way round", 4, {40, 40, 10, 10}, {}, 4},
        {"far away", 4, {-2147483647 - 1, -2147483647 - 1, -5, -5}, {}, 4},
        {"one block", 2147483647, {0, 0, 64, 48}, {0, 0, 64, 48}, 64},
        {"no block size", 0, {0, 0, 64, 48}, {}, 4},
    };
    for (const auto& [name, blockSize, region, hidden, side] : cases) {
        SCOPED_TRACE(name);
        CVideoMosaic mosaic;
        mosaic.SetRegions({blockSize, 1, {region}});
        Owned target(kWidth, kHeight);
        VideoDecodeOutput result = target;
        ASSERT_GE(mosaic.Process(source, result, 0), 0);
        Owned want = source;
        for (int i = 0; i < 3; ++i) {
            const int share = i ? 2 : 1;
            const auto last = [=](int end) { return (end - 1) / share; };
            // An empty rectangle needs the check of its width: in chroma (0 - 1) / 2 is 0, not -1,
            // and the first sample would be touched.
            for (int y = hidden.top / share; hidden.width() > 0 && y <= last(hidden.bottom); ++y) {
                for (int x = hidden.left / share; x <= last(hidden.right); ++x) {
                    const int step = side / share;
                    // Blocks are counted from the region's corner and show their upper left
                    // sample: with the left at 2 and blocks of 8, column 13 takes 13 - 11 % 8 =
                    // 10. Chroma steps half as far and so keeps the same blocks.
                    const int fromX = x - (x - hidden.left / share) % step;
                    const int fromY = y - (y - hidden.top / share) % step;
                    want.planes[i][y * want.strides[i] + x] =
                        source.planes[i][fromY * source.strides[i] + fromX];
                }
            }
        }
        EXPECT_EQ(cut(result, {0, 0, kWidth, kHeight}), want.memory);
    }
}

// Adds one to every luma sample, or fails.
template <int Type, bool Fails = false>
struct Brighter : IVideoAlgorithm {
    static constexpr int kType = Type;
    int Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int) override {
        EXPECT_NE(source.planes[0], target.planes[0]);
        // 64 is the whole luma plane of the 8 x 8 picture used below.
        std::transform(source.planes[0], source.planes[0] + 64, target.planes[0],
                       [](std::uint8_t luma) { return luma + 1; });
        // Fails after it has written, so its output must be thrown away, not merely be absent.
        return Fails ? -1 : 0;
    }
};

TEST(VideoAlgorithmProc, PicturesGoThroughAllThatIsOn) {
    Owned picture(8, 8);
    std::fill(picture.memory.begin(), picture.memory.end(), std::uint8_t{7});
    CVideoAlgorithmProc algorithms;
    // Sends the same picture through again; it starts from 7 each time, so the source must stay
    // unchanged.
    const auto luma = [&] { return int{algorithms.Process(picture, 0).planes[0][0]}; };
    EXPECT_EQ(algorithms.Process(picture, 0).planes[0], picture.planes[0]) << "not copied";
    EXPECT_EQ(algorithms.Start(std::make_unique<Brighter<AlgorithmType::DeHaze>>()), 0);
    // A second algorithm of a type that is already on is refused, so the next result is 8 and not
    // 9.
    EXPECT_EQ(algorithms.Start(std::make_unique<Brighter<AlgorithmType::DeHaze>>()), -1);
    EXPECT_EQ(luma(), 8);
    algorithms.Start(std::make_unique<Brighter<AlgorithmType::Mosaic>>());
    algorithms.Start(std::make_unique<Brighter<AlgorithmType::Stable, true>>());
    algorithms.Start(std::make_unique<Brighter<AlgorithmType::Split>>());
    // 7 + 3: what the failing stage wrote doesn't count.
    EXPECT_EQ(luma(), 10) << "one of four fails";
    const unsigned version = algorithms.Version();
    EXPECT_EQ(algorithms.Stop(AlgorithmType::DeHaze), 0);
    EXPECT_EQ(algorithms.Stop(AlgorithmType::DeHaze), -1);
    EXPECT_NE(algorithms.Version(), version);
    // Mosaic and Split are left to add one each to 7.
    EXPECT_EQ(luma(), 9);
}

}  // namespace
}  // namespace qzplay
