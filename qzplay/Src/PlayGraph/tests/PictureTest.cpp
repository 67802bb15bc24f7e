// Decoded pictures: which of them stay at hand, and what becomes of them before anybody sees them.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <numeric>
#include <vector>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "qzplay/Src/PlayGraph/PictureCache.h"
#include "qzplay/Src/PlayGraph/PicturePipeline.h"

namespace {

using namespace qzplay;

PictureId id(int number) { return {number, number}; }

// A picture without any pixels that claims a size: a stride of 1 MiB times the height makes as
// many MiB as asked for. So the cache can be filled beyond its limit without using that memory.
std::shared_ptr<const DecodedPicture> numbered(int number, int megabytes = 1) {
    auto picture = std::make_shared<DecodedPicture>();
    picture->node.number = picture->node.frame.number = number;
    picture->picture.strides[0] = 1 << 20;  // only said to be there
    picture->picture.heights[0] = megabytes;
    return picture;
}

// -1 stands for no picture, as 0 is the number of one.
int numberOf(const CPictureCache::Picture& picture) { return picture ? picture->node.number : -1; }

TEST(PictureCache, KnowsNeighboursAcrossJumps) {
    CPictureCache cache;
    // The break comes first, so that the first picture added doesn't become the neighbour of the
    // last one before the jump.
    const auto add = [&](std::initializer_list<int> numbers) {
        cache.Break();
        for (const int number : numbers) cache.Add(numbered(number));
    };
    // Neighbours follow the order of adding, not the numbers: 4 comes after 2 and before 3.
    // Between 3 and 10 lies a break, so neither knows the other.
    add({2, 4, 3});  // in the order of the screen
    add({10, 11});
    EXPECT_EQ(numberOf(cache.After(id(2))), 4);
    EXPECT_EQ(numberOf(cache.Before(id(3))), 4);
    EXPECT_EQ(numberOf(cache.After(id(3))), -1);
    EXPECT_EQ(numberOf(cache.Before(id(10))), -1);
    // Picture 3 is already there with 4 before it. Adding it again keeps that neighbour and gives
    // it 5 as the one after.
    add({3, 5});  // decoded again
    EXPECT_EQ(numberOf(cache.Before(id(3))), 4);
    EXPECT_EQ(numberOf(cache.After(id(3))), 5);
    cache.Clear();
    EXPECT_EQ(numberOf(cache.After(id(2))), -1);
}

TEST(PictureCache, PortsShareTheMemory) {
    CPictureCache first, second;
    // Of 800 MiB the last five pictures remain, 3 to 7, so 3 has nothing before it any more.
    for (int number = 0; number < 8; ++number) first.Add(numbered(number, 100));
    EXPECT_EQ(numberOf(first.Before(id(4))), 3);
    EXPECT_EQ(numberOf(first.Before(id(3))), -1) << "512 MiB hold five";
    second.Add(numbered(0, 100));
    // With two ports 256 MiB are left for each, which hold two pictures of 100. Adding 8 leaves 7
    // and 8.
    first.Add(numbered(8, 100));
    EXPECT_EQ(numberOf(first.Before(id(8))), 7);
    EXPECT_EQ(numberOf(first.Before(id(7))), -1) << "half of them for each";
}

// 4 x 2 pixels: 0 to 7, then the chroma.
DecodedPicture small(std::vector<std::uint8_t>& bytes) {
    // 8 bytes of luma and two chroma planes of 2 bytes each, 12 in all. The picture points into
    // the caller's bytes, which must outlive it.
    bytes.resize(sizeI420(4, 2));
    std::iota(bytes.begin(), bytes.end(), std::uint8_t{0});
    DecodedPicture picture;
    placeI420(bytes.data(), 4, 2, picture.picture);
    picture.picture.kind = PictureKind::Memory;
    // Any number that isn't the default would do. It is there to show that processing keeps it.
    picture.picture.poolIndex = 3;
    return picture;
}

TEST(PicturePipeline, TurnsPicturesFromTheNextKeyFrameOn) {
    CPicturePipeline pipeline;
    std::vector<std::uint8_t> bytes;
    // The first pixel tells how the picture was turned: 0 not at all, 4 with the lower left corner
    // on top, 7 by half a turn.
    const auto firstPixelOf = [&](int recordedRotation) {
        DecodedPicture picture = small(bytes);
        picture.node.frame.rotation = recordedRotation;
        EXPECT_TRUE(pipeline.Process(picture));
        EXPECT_EQ(picture.picture.poolIndex, 3);
        // A turned picture brings its own bytes, and one that isn't turned still points to those
        // it came with.
        EXPECT_EQ(picture.bytes != nullptr, picture.picture.planes[0] != bytes.data());
        return int{picture.picture.planes[0][0]};
    };
    EXPECT_EQ(firstPixelOf(0), 0);
    EXPECT_EQ(firstPixelOf(1), 4) << "as recorded: the lower left corner comes up";
    // Takes effect at the next key frame, so the picture after it is still turned as recorded.
    pipeline.Set({.rotation = 2});
    EXPECT_EQ(firstPixelOf(1), 4);
    pipeline.OnKeyFrame();
    // The rotation that was set replaces the recorded one and isn't added to it: recorded as 1 or
    // 0, the picture makes the same half turn.
    EXPECT_EQ(firstPixelOf(1), 7);
    EXPECT_EQ(firstPixelOf(0), 7);
}

}  // namespace
