// Picture files next to what ffmpeg shows of the same picture.

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <vector>

#include "qzplay/Src/ImageConvert/ImageConvert.h"
#include "qzplay/Src/ImageProcessor/ImageProcessor.h"
#include "testkit/Testkit.h"

namespace {

using namespace qzplay;

struct Source {
    int width, height;
    bool fullRange, bt709;

    std::string size() const { return std::to_string(width) + "x" + std::to_string(height); }
    // Options for ffmpeg's scale filter, such as "out_color_matrix=bt601:out_range=limited" for
    // the side "out".
    std::string colours(const char* side) const {
        const std::string name = side;
        return name + "_color_matrix=" + (bt709 ? "bt709" : "bt601") + ":" + name +
               "_range=" + (fullRange ? "full" : "limited");
    }
};

// In the order of their values, 0 to 3: the comparison below finds a format's picture by its
// value.
constexpr int kFormats[] = {PictureFormat::Jpeg, PictureFormat::Bmp24, PictureFormat::Bmp32,
                            PictureFormat::Tiff};

// One ffmpeg run makes a test picture twice, as YUV for the converter and as RGB for what is
// expected. The converter's four files are then read by a second run and compared with that RGB.
TEST(ImageConvert, FilesHaveTheColoursOfThePicture) {
    const testkit::TempFolder folder;
    const auto raw = folder / "picture.yuv", rgb = folder / "picture.rgb";
    // Covers the four pairings of range and matrix. Odd widths and heights try the rounding of the
    // colour planes and the padding of BMP rows.
    for (const Source& source :
         {Source{320, 240, false, false}, Source{1366, 767, false, false}, Source{353, 288, false, true},
          Source{353, 287, true, false}, Source{350, 286, true, true}}) {
        testkit::outputOf("ffmpeg -nostdin -v error -y -filter_complex 'testsrc=size=" + source.size() +
                          ",trim=end_frame=1,scale=" + source.colours("out") +
                          ",format=yuv420p,split[yuv][same];[same]scale=flags=bilinear:" +
                          source.colours("in") + ",format=rgb24[rgb]' -map '[yuv]' -f rawvideo " +
                          testkit::quoted(raw) + " -map '[rgb]' -f rawvideo " + testkit::quoted(rgb));
        const auto want = testkit::readFile(rgb);
        SCOPED_TRACE(source.size() + (source.fullRange ? " full" : "") + (source.bt709 ? " BT.709" : ""));
        auto bytes = testkit::readFile(raw);
        ASSERT_EQ(bytes.size(), sizeI420(source.width, source.height));
        bytes.resize(bytes.size() + 64);  // scalers read beyond
        VideoDecodeOutput picture;
        // Only after the resize, which may move the bytes that the planes point to.
        placeI420(bytes.data(), source.width, source.height, picture);
        picture.fullRange = source.fullRange;
        picture.bt709 = source.bt709;

        // ffmpeg reads all files at once: to start it takes longer than its work.
        std::string files, inputs, names;
        // One object for all formats, so each file is also made in memory left over from the one
        // before.
        CImageConvert converter;
        for (const int format : kFormats) {
            ASSERT_EQ(converter.Convert(picture, source.width, source.height, format, 100), 1) << format;
            const std::string number = std::to_string(format);
            const auto file = folder / ("picture" + number).c_str();
            // Written out before the next Convert, which overwrites the body.
            testkit::writeFile(file, converter.Body());
            files += " -i " + testkit::quoted(file);
            inputs += "[" + number + "]format=rgb24[rgb" + number + "];";
            names += "[rgb" + number + "]";
        }
        // Joins the four pictures in the order of `names` into one run of RGB bytes, each as long
        // as `want`.
        const auto got =
            testkit::outputOf("ffmpeg -nostdin -v error" + files + " -filter_complex '" + inputs + names +
                              "concat=n=4' -vsync 0 -f rawvideo -pix_fmt rgb24 -");
        ASSERT_EQ(got.size(), 4 * want.size());
        for (const int format : kFormats) {
            // Format 2, for example, begins at 2 * want.size().
            const auto shown =
                std::span(got).subspan(static_cast<std::size_t>(format) * want.size(), want.size());
            // Not 0, since JPEG loses detail and the two conversions may round differently.
            EXPECT_LT(testkit::difference(shown, want), 3) << format;
        }
    }
}

// A single pixel is the smallest picture and must work in each format, even with quality 0, which
// is below the range.
TEST(ImageConvert, SmallAndAbsurdSizes) {
    std::vector<std::uint8_t> bytes(sizeI420(2, 2) + 64, 128);
    VideoDecodeOutput picture;
    placeI420(bytes.data(), 2, 2, picture);
    CImageConvert converter;
    for (const int format : kFormats) {
        EXPECT_EQ(converter.Convert(picture, 1, 1, format, 0), 1) << format;
        EXPECT_EQ(converter.Convert(picture, 0, 5, format, 100), 0) << format;
        // As a 24-bit BMP this would take 4 bytes for each of 2^30 rows, beyond the limit of 2^31
        // - 1 bytes, so it has to fail without trying to get the memory.
        EXPECT_EQ(converter.Convert(picture, 1, 1 << 30, format, 100), 0) << format;
    }
}

}  // namespace
