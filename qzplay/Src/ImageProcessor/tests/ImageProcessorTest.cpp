/*
 * Checks what CImageProcessor does to whole pictures: turning them, adjusting colours, stretching
 * luma and weaving fields. Turning and colours are measured against ffmpeg filters run on the same
 * test picture, the rest against values worked out here. The calls write into a target that the
 * caller allocates, and return 1 when done and a negative number when they refuse.
 */
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "qzplay/Src/ImageProcessor/tests/TestPicture.h"

namespace qzplay {
namespace {

int largestDifference(const std::vector<std::uint8_t>& a, const std::vector<std::uint8_t>& b) {
    // Pictures of different sizes count as 256, more than two bytes can differ, so no tolerance
    // lets them pass.
    int largest = a.size() == b.size() ? 0 : 256;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

TEST(ImageProcessor, RotatesAsFfmpegDoes) {
    struct Case {
        int type;
        const char* filter;
    };
    for (const Case& c : {Case{1, "transpose=clock"}, Case{2, "hflip,vflip"}, Case{3, "transpose=cclock"}}) {
        // Two of the sizes have odd chroma, 175x143 and 9x25, and the last one is higher than
        // wide.
        for (const auto& [width, height] : {std::pair{704, 576}, {350, 286}, {18, 50}}) {
            SCOPED_TRACE(testing::Message() << c.filter << " " << width);
            const Owned source = testPicture(width, height);
            const int outWidth = c.type == 2 ? width : height;
            const int outHeight = c.type == 2 ? height : width;
            // It gets the size of the source, although a quarter turn swaps the sides. The memory
            // needed is the same, and RotateAngle has to set widths, heights and strides itself:
            // 350x286 becomes 286x350.
            Owned turned(width, height);
            ASSERT_EQ(CImageProcessor::RotateAngle(source, turned, c.type), 1);
            EXPECT_EQ(turned.widths[0], outWidth);
            EXPECT_EQ(turned.strides[0], outWidth);
            EXPECT_EQ(turned.heights[0], outHeight);
            EXPECT_EQ(turned.memory, peer(width, height, c.filter, outWidth, outHeight).memory);
        }
    }
    const Owned source = testPicture();
    Owned other(350, 286);
    EXPECT_LT(CImageProcessor::RotateAngle(source, other, 4), 0);
    Owned same = source;
    // Points the planes at the copy's own memory. The call then has one picture as source and
    // target, which is refused, as a quarter turn would overwrite pixels still to be read.
    placeI420(same.memory.data(), 350, 286, same);
    EXPECT_LT(CImageProcessor::RotateAngle(same, same, 1), 0);
}

TEST(ImageProcessor, AdjustsColoursAsFfmpegDoes) {
    struct Case {
        int contrast, brightness, hue, saturation;
        const char* filter;
        int tolerance;
    };
    const Owned source = testPicture();
    // Contrast 128, brightness 0, hue 0 and saturation 64 change nothing. With 200 and -30 a luma
    // of 100 becomes (200 * 100 + 64) / 128 = 156, less 30 is 126. Hue turns the opposite way to
    // the filter's h, and saturation 96 is 96 / 64 = 1.5. The luma cases must match exactly, those
    // that turn or scale chroma may be off by 4.
    for (const Case& c : {
             Case{128, 0, 0, 64, "null", 0},
             Case{200, -30, 0, 64, "lutyuv=y=clip(-30+floor((200*val+64)/128)\\,0\\,255)", 0},
             Case{60, 90, 0, 64, "lutyuv=y=clip(90+floor((60*val+64)/128)\\,0\\,255)", 0},
             Case{128, 0, 40, 64, "hue=h=-40", 4},
             Case{128, 0, -135, 96, "hue=h=135:s=1.5", 4},
             Case{128, 0, 180, 0, "hue=s=0", 4},
         }) {
        SCOPED_TRACE(c.filter);
        const Owned want = peer(350, 286, c.filter, 350, 286);
        Owned adjusted(350, 286);
        ASSERT_EQ(
            CImageProcessor::AdjustColorI420(source, adjusted, c.contrast, c.brightness, c.hue, c.saturation),
            1);
        EXPECT_LE(largestDifference(adjusted.memory, want.memory), c.tolerance);

        // The same picture with U and V in turn.
        const auto interleaved = [](const Owned& planar) {
            Owned picture = planar;
            placeI420(picture.memory.data(), 350, 286, picture);
            // The pairs take 2 * 175 * 143 bytes and run on into the place where V was. That does
            // no harm, since they are read from the other picture.
            for (std::size_t i = 0; i < 175 * 143; ++i) {
                picture.planes[1][2 * i] = planar.planes[1][i];
                picture.planes[1][2 * i + 1] = planar.planes[2][i];
            }
            picture.strides[1] = 350;
            return picture;
        };
        const Owned source12 = interleaved(source);
        Owned adjusted12(350, 286);
        adjusted12.strides[1] = 350;
        ASSERT_EQ(CImageProcessor::AdjustColorNV12(source12, adjusted12, c.contrast, c.brightness, c.hue,
                                                   c.saturation),
                  1);
        // Ties NV12 to the I420 result byte for byte, and so to the filter as well.
        EXPECT_EQ(adjusted12.memory, interleaved(adjusted).memory);
    }
}

TEST(ImageProcessor, RefusesTargetsThatDoNotFit) {
    const Owned source = testPicture();
    Owned smaller(348, 286);
    EXPECT_LT(CImageProcessor::LumaStretch(source, smaller), 0);
    EXPECT_LT(CImageProcessor::AdjustColorI420(source, smaller, 128, 0, 0, 64), 0);
    Owned narrow(350, 286);
    // One byte less than the 175 that a chroma row needs, in the last plane only, so each plane
    // has to be checked.
    narrow.strides[2] = 174;
    EXPECT_LT(CImageProcessor::AdjustColorI420(source, narrow, 128, 0, 0, 64), 0);
    VideoDecodeOutput nothing;
    EXPECT_LT(CImageProcessor::RotateAngle(source, nothing, 1), 0);
}

TEST(ImageProcessor, StretchesLumaAlone) {
    Owned source(32, 8);
    // The luma has 32 * 8 = 256 bytes, so each value stands once, at the index equal to it. That
    // is why the output for a value can be looked up at that index below; chroma begins at 256.
    for (std::size_t i = 0; i < source.memory.size(); ++i) source.memory[i] = static_cast<std::uint8_t>(i);
    Owned stretched(32, 8);
    ASSERT_EQ(CImageProcessor::LumaStretch(source, stretched), 1);
    for (const auto& [in, out] : {std::pair{0, 0}, {16, 10}, {35, 27}, {128, 128}, {235, 243}, {255, 255}})
        EXPECT_EQ(stretched.memory[static_cast<std::size_t>(in)], out) << in;
    EXPECT_TRUE(std::equal(source.memory.begin() + 256, source.memory.end(), stretched.memory.begin() + 256));
}

TEST(ImageProcessor, WeavesFieldsAndKeepsTheFirst) {
    const Owned frame = testPicture(350, 286);
    Owned first(350, 143), second(350, 143);
    for (int plane = 0; plane < 3; ++plane) {
        for (int y = 0; y < frame.heights[plane]; ++y) {
            // Even rows go to the first field and odd ones to the second, in each plane by itself.
            Owned& field = y % 2 ? second : first;
            if (y / 2 >= field.heights[plane]) continue;
            std::copy_n(frame.planes[plane] + std::ptrdiff_t{frame.strides[plane]} * y, frame.widths[plane],
                        field.planes[plane] + std::ptrdiff_t{field.strides[plane]} * (y / 2));
        }
    }
    Owned woven(350, 286);
    ASSERT_EQ(CImageProcessor::WeaveFields(first, second, woven), 1);
    for (int plane = 0; plane < 3; ++plane) {
        const auto at = [&](const Owned& picture, int x, int y) {
            return int{picture.planes[plane][std::ptrdiff_t{picture.strides[plane]} * y + x]};
        };
        for (int y = 0; y < frame.heights[plane]; ++y) {
            for (int x = 0; x < frame.widths[plane]; ++x) {
                // Below the last odd row there may be no row of the first field; the one above
                // then counts twice. With 286 rows, row 285 uses row 284 on both sides. Elsewhere
                // rows of 10, 20 and 40 give (10 + 40 + 40 + 2) / 4 = 23 for the middle one.
                const int below = std::min(y + 1, (frame.heights[plane] - 1) / 2 * 2);
                const int want =
                    y % 2 ? (at(frame, x, y - 1) + 2 * at(frame, x, y) + at(frame, x, below) + 2) / 4
                          : at(frame, x, y);
                ASSERT_EQ(at(woven, x, y), want) << "plane " << plane << ", " << x << ", " << y;
            }
        }
    }
    // Two fields of 143 rows make 286, not 288.
    Owned other(350, 288);
    EXPECT_LT(CImageProcessor::WeaveFields(first, second, other), 0);
}

}  // namespace
}  // namespace qzplay
