/*
 * Runs the encoder on real pictures and on a plain grey one. The first test joins the coded frames
 * into a stream and compares its pixels with those of the source clip; the second watches only the
 * key flag while the parameters change. Each test keeps one encoder for all its calls, since a
 * result depends on the calls before it.
 */
#include "qzplay/Src/VideoEncode/MPEG4Encoder.h"

#include <gtest/gtest.h>

#include <vector>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

TEST(MPEG4Encoder, GivesAFrameForEachPicture) {
    constexpr int kPictures = 30, kWidth = 320, kHeight = 240;
    const testkit::TempFolder folder;
    const auto raw = folder / "pictures.yuv", coded = folder / "pictures.m4v";
    testkit::outputOf("ffmpeg -nostdin -v error -i " + testkit::quoted(testkit::clip("plain.h264")) +
                      " -frames:v 30 -pix_fmt yuv420p -f rawvideo " + testkit::quoted(raw));
    auto pictures = testkit::readFile(raw);
    const std::size_t size = sizeI420(kWidth, kHeight);
    ASSERT_EQ(pictures.size(), kPictures * size);
    pictures.resize(pictures.size() + 64);  // scalers read beyond

    CMPEG4Encoder encoder;
    const CMPEG4Encoder::Params params{.width = kWidth, .height = kHeight, .bitRate = 8'000'000};
    std::vector<std::uint8_t> stream;
    std::vector<int> keys;
    for (int i = 0; i < kPictures; ++i) {
        VideoDecodeOutput picture;
        placeI420(pictures.data() + static_cast<std::size_t>(i) * size, kWidth, kHeight, picture);
        const auto frame = encoder.Encode(picture, params, i == 5);
        ASSERT_FALSE(frame.data.empty()) << i;
        if (frame.isKey) keys.push_back(i);
        stream.insert(stream.end(), frame.data.begin(), frame.data.end());
    }
    // Picture 0 is a key frame as the first one and picture 5 by request; the default distance of
    // 20 then counts from there, 5 + 20 = 25, and not from 0.
    EXPECT_EQ(keys, (std::vector{0, 5, 25}));
    testkit::writeFile(coded, stream);
    auto want = testkit::pixelsOf(testkit::clip("plain.h264"));
    // Keeps 30 hundredths of the clip's pixels, to match the pictures that were coded.
    want.resize(want.size() / 100 * kPictures);
    EXPECT_LT(testkit::difference(testkit::pixelsOf(coded), want), 3);
}

TEST(MPEG4Encoder, BeginsAnewWithOtherParameters) {
    std::vector<std::uint8_t> bytes(sizeI420(64, 48) + 64, 128);
    VideoDecodeOutput picture;
    placeI420(bytes.data(), 64, 48, picture);
    CMPEG4Encoder encoder;
    const auto encode = [&](int width, int rate) {
        const auto frame = encoder.Encode(picture, {.width = width, .height = 48, .frameRate = rate}, false);
        // -1 stands for no data, 0 for a frame that is no key frame, 1 for a key frame.
        return frame.data.empty() ? -1 : int{frame.isKey};
    };
    EXPECT_EQ(encode(64, 25), 1);
    EXPECT_EQ(encode(64, 25), 0);
    EXPECT_EQ(encode(0, 25), -1);
    EXPECT_EQ(encode(64, 25), 0) << "what was goes on";
    // The picture is still 64 wide, so it is scaled, here to an odd width.
    EXPECT_EQ(encode(33, 25), 1);
    EXPECT_EQ(encode(33, 30), 1);
    EXPECT_EQ(encode(33, 0), -1);
}

}  // namespace
