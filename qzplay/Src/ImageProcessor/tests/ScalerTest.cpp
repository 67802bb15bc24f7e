/*
 * Checks the scaler and the colour converter, which are created for fixed sizes and formats, then
 * given pictures, and destroyed by the caller. Refused settings give a null scaler with the reason
 * on stdout, or an error code from the converter. Pictures of a single colour are enough to tell
 * the output formats apart.
 */
#include "qzplay/Src/ImageProcessor/Scaler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {
namespace {

TEST(Scaler, RefusesWhatItCannotScale) {
    struct Case {
        const char* reason;
        ScaleParams params;
    };
    for (const Case& c : {
             Case{"larger than 1", {1, 4, 4, 4, 4, 4}},
             Case{"even number", {4, 4, 4, 4, 5, 4}},
             Case{"even number", {7, 4, 8, 4, 4, 4}},
             Case{"larger than stride", {4, 4, 2, 4, 4, 4}},
             Case{"scale only y", {4, 4, 4, 4, 4, 4, ScaleMethod::Bilinear, 0, ScaleFormat::BGRA, 1}},
             Case{"conversion context", {4, 4, 4, 4, 4, 4, ScaleMethod::Bilinear, 0, 23, 0}},
         }) {
        // Capturing has to begin before the call and end in the same round, as only one capture
        // can run at a time.
        testing::internal::CaptureStdout();
        EXPECT_EQ(ScaleCreate(c.params), nullptr);
        EXPECT_NE(testing::internal::GetCapturedStdout().find(c.reason), std::string::npos) << c.reason;
    }
}

// One colour, so that every format can be told by its first pixel.
TEST(Scaler, FormatsKeepTheirNumbers) {
    struct Case {
        int format;
        std::vector<int> pixel;  // of pure red
    };
    std::vector<std::uint8_t> memory(sizeI420(64, 48));
    VideoDecodeOutput red;
    placeI420(memory.data(), 64, 48, red);
    // Y 81, U 90 and V 240 are pure red in BT.601 with limited range.
    std::fill_n(red.planes[0], 64 * 48, 81);
    std::fill_n(red.planes[1], 32 * 24, 90);
    std::fill_n(red.planes[2], 32 * 24, 240);
    for (const Case& c :
         {Case{ScaleFormat::RGB24, {255, 0, 0}}, Case{ScaleFormat::BGR24, {0, 0, 255}},
          Case{ScaleFormat::ARGB, {255, 255, 0, 0}}, Case{ScaleFormat::BGRA, {0, 0, 255, 255}},
          Case{ScaleFormat::YUYV422, {81, 90, 81, 240}}, Case{ScaleFormat::RGB565, {0, 0xF8}},
          Case{ScaleFormat::RGB555, {0, 0x7C}}, Case{ScaleFormat::NV12, {81}}}) {
        SCOPED_TRACE(c.format);
        // Has room for 40 rows of 400 bytes, which is 100 pixels at four bytes each. NV12 uses
        // rows of 100 bytes instead, with its chroma right after the 40 luma rows.
        std::vector<std::uint8_t> out(100 * 4 * 60);
        VideoDecodeOutput target;
        target.planes[0] = out.data();
        target.planes[1] = out.data() + 100 * 40;
        target.strides[0] = c.format == ScaleFormat::NV12 ? 100 : 400;
        target.strides[1] = 100;
        Scaler* scaler = ScaleCreate({64, 48, 64, 100, 40, 100, ScaleMethod::Bilinear, 0, c.format, 0});
        ASSERT_NE(scaler, nullptr);
        EXPECT_EQ(ScaleProcess(scaler, red, target), 0);
        EXPECT_EQ(ScaleProcess(scaler, red, red), -1);
        ScaleDestroy(scaler);
        // The 16-bit formats have their low byte first: red is 0xF800 in RGB565, so 0 comes before
        // 0xF8. The tolerance takes up the rounding of the conversion.
        for (std::size_t i = 0; i < c.pixel.size(); ++i) EXPECT_NEAR(out[i], c.pixel[i], 8) << "byte " << i;
        if (c.format == ScaleFormat::NV12) {
            // U and V take turns in the second plane, so byte 1 is the first V.
            EXPECT_NEAR(target.planes[1][1], 240, 2);
        }
    }
    EXPECT_EQ(ScaleProcess(nullptr, red, red), -1);
}

TEST(ColorConverter, ChecksFormatsAndSizes) {
    ColorConverter* converter = nullptr;
    EXPECT_EQ(ColorConvertCreate(&converter, {64, 48, 8, 1}), -3);
    EXPECT_EQ(ColorConvertCreate(&converter, {64, 48, 3, -1}), -3);
    ASSERT_EQ(ColorConvertCreate(&converter, {64, 48, ConvertFormat::YUV420P, ConvertFormat::BGRA}), 0);
    std::vector<std::uint8_t> memory(sizeI420(64, 48), 128), out(64 * 48 * 4);
    VideoDecodeOutput grey, target;
    placeI420(memory.data(), 64, 48, grey);
    target.planes[0] = out.data();
    target.strides[0] = 64 * 4;
    EXPECT_EQ(ColorConvertProcess(converter, grey, target), 0);
    // This is the red byte of the very last pixel, so the picture must be converted to its end.
    // Luma 128 gives (128 - 16) * 255 / 219, about 130.
    EXPECT_NEAR(out[64 * 48 * 4 - 2], 130, 2);
    // Describes the same memory as a picture half as wide, which no longer fits the size that the
    // converter was created for.
    placeI420(memory.data(), 32, 48, grey);
    EXPECT_EQ(ColorConvertProcess(converter, grey, target), -1);
    ColorConvertDestroy(converter);
    EXPECT_EQ(ColorConvertProcess(nullptr, grey, target), -1);
}

}  // namespace
}  // namespace qzplay
