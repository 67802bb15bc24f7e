/*
 * The writer codes four pictures drawn by ffmpeg, and the test measures in dB how near its own
 * pictures come to them. Bytes from ffmpeg fill the planes in turn, each picture goes through
 * write() once, and pictures() is then compared with the sources plane by plane. No decoder takes
 * part, but an ffmpeg that can be run has to be there.
 */
#include "codecs/video/svac2/tests/StreamWriter.h"

#include <gtest/gtest.h>

#include <cmath>

#include "testkit/Testkit.h"

namespace svac2test {
namespace {

// What ffmpeg draws, such as "testsrc2" or "mandelbrot".
std::vector<Picture> drawn(const std::string& filter, const StreamFormat& format, int count) {
    const auto bytes = testkit::outputOf(
        "ffmpeg -nostdin -v error -f lavfi -i " + filter + "=size=" + std::to_string(format.width) + "x" +
        std::to_string(format.height) + " -frames:v " + std::to_string(count) + " -pix_fmt " +
        (format.tallChroma ? "yuv422p" : "yuv420p") + " -f rawvideo -");
    std::vector<Picture> pictures(count, Picture(format.width, format.height, format.tallChroma));
    auto at = bytes.begin();
    for (Picture& picture : pictures) {
        for (Plane& plane : picture.planes) {
            for (int y = 0; y < plane.height; ++y) {
                for (int x = 0; x < plane.width; ++x) plane.at(x, y) = static_cast<std::uint8_t>(*at++);
            }
        }
    }
    return pictures;
}

// The peak signal-to-noise ratio, in dB.
double likeness(const Plane& one, const Plane& other) {
    double sum = 0;
    for (int y = 0; y < one.height; ++y) {
        for (int x = 0; x < one.width; ++x) sum += std::pow(one.at(x, y) - other.at(x, y), 2);
    }
    // Equal planes would divide by zero, so they count as 100. At 176x144 a single sample that is
    // off by one already gives about 92 dB, so a case that asks for 100 there asks for equal
    // samples.
    return sum == 0 ? 100 : 10 * std::log10(255.0 * 255 * one.width * one.height / sum);
}

// The writer works out its pictures from what it writes. When they look like the source, prediction,
// transforms and filters fit together.
TEST(Svac2StreamWriter, FollowsItsSource) {
    struct Case {
        const char* name;
        const char* filter;
        StreamFormat format;
        // 36 dB stands for a mean square error of about 16, or some four steps of 255 for each
        // sample.
        double least;  // dB
    };
    const Case cases[] = {
        {"plain", "testsrc2", {}, 36},
        {"4:2:2, large LCUs, all filters, five references",
         "mandelbrot",
         {.width = 200,
          .height = 136,
          .tallChroma = true,
          .largeUnits = true,
          .references = 5,
          .offsets = true,
          .loopFilter = true,
          .tiles = true,
          .segments = true},
         36},
        {"without loss", "testsrc2", {.deblocking = false, .quantiser = 0}, 100},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        constexpr int count = 4;
        const auto sources = drawn(c.filter, c.format, count);
        StreamWriter writer(c.format, 1);
        // Numbers rise in the order of coding, so that pictures()[i] belongs to sources[i]. Just
        // the first is a key picture.
        for (int i = 0; i < count; ++i) writer.write(i == 0, i, &sources[i]);
        ASSERT_EQ(writer.pictures().size(), sources.size());
        for (int i = 0; i < count; ++i) {
            for (int plane = 0; plane < 3; ++plane) {
                EXPECT_GE(likeness(writer.pictures()[i]->planes[plane], sources[i].planes[plane]), c.least)
                    << "picture " << i;
            }
        }
    }
}

}  // namespace
}  // namespace svac2test
