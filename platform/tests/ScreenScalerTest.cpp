/*
 * Compares the output of ScreenScaler with a slow reference in floating point. Picture supplies
 * noise as YV12, pixelAt works out what one pixel of the target should be by filtering the three
 * planes with sampleAt and converting the result to BGRA, and the first test holds the scaler
 * against that, within an error per case. The second test takes the scaler's own BGRA output as
 * the truth and checks its other target formats against it. Both run the versions for all
 * processors that this machine supports and look for bytes written beside the rows.
 */
#include "platform/screenscaler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "platform/tests/Processors.h"

namespace platform {
namespace {

// Noise, whose memory ends with its last sample.
struct Picture {
    // The seed is fixed, so every run sees the same noise. Pitches equal the widths, and chroma
    // sizes round up: 131 by 67 pixels get chroma planes of 66 by 34.
    Picture(int width, int height, bool fullRange, bool bt709) {
        std::mt19937 random(1);
        pixels.format = PixelFormat::YV12;
        pixels.width = width;
        pixels.height = height;
        pixels.fullRange = fullRange;
        pixels.bt709 = bt709;
        for (int i = 0; i < 3; ++i) {
            pixels.pitches[i] = i ? (width + 1) / 2 : width;
            memory[i].resize(static_cast<std::size_t>(pixels.pitches[i]) * (i ? (height + 1) / 2 : height));
            for (auto& sample : memory[i]) sample = static_cast<std::uint8_t>(random());
            pixels.planes[i] = memory[i].data();
        }
    }
    std::vector<std::uint8_t> memory[3];
    // Points into memory, so a copied Picture would still show the samples of the one it came
    // from.
    Pixels pixels;
};

// The mean of the samples around a place, which count the less the farther away they are.
double sampleAt(const Pixels& source, int plane, double x, double y, double reachX, double reachY) {
    const int width = plane ? (source.width + 1) / 2 : source.width;
    const int height = plane ? (source.height + 1) / 2 : source.height;
    double sum = 0, all = 0;
    for (int row = static_cast<int>(std::ceil(y - reachY)); row <= y + reachY; ++row) {
        for (int column = static_cast<int>(std::ceil(x - reachX)); column <= x + reachX; ++column) {
            const double weight = (reachX - std::abs(column - x)) * (reachY - std::abs(row - y));
            const int at =
                std::clamp(row, 0, height - 1) * source.pitches[plane] + std::clamp(column, 0, width - 1);
            sum += weight * source.planes[plane][at];
            all += weight;
        }
    }
    return sum / all;
}

std::array<double, 4> pixelAt(const Pixels& source, const Pixels& target, int x, int y) {
    const double stepX = static_cast<double>(source.width) / target.width;
    const double stepY = static_cast<double>(source.height) / target.height;
    const bool same = stepX == 1 && stepY == 1;
    double yuv[3];
    yuv[0] = sampleAt(source, 0, (x + 0.5) * stepX - 0.5, (y + 0.5) * stepY - 0.5, std::max(1.0, stepX),
                      std::max(1.0, stepY));
    for (int i = 1; i < 3; ++i) {  // shared by two pixels
        // Two neighbours in a row share their chroma, as x / 2 drops the remainder, but when
        // scaling each row has its own. The chroma plane has half the rows, hence stepY / 2.
        // Unscaled, rows 0 and 1 both take chroma row 0 just as it is.
        const double row = same ? y / 2 : (y + 0.5) * stepY / 2 - 0.5;
        yuv[i] = sampleAt(source, i, (x / 2 + 0.5) * stepX - 0.5, row, std::max(1.0, stepX),
                          std::max(1.0, stepY / 2));
    }
    // Limited luma runs from 16 to 235, so 235 becomes 219 * 255 / 219 = 255. Limited chroma spans
    // 224 levels around 128.
    const double luma = source.fullRange ? yuv[0] : (yuv[0] - 16) * 255 / 219;
    const double range = source.fullRange ? 1 : 255 / 224.0;
    const double u = (yuv[1] - 128) * range, v = (yuv[2] - 128) * range;
    std::array<double, 4> bgra = {luma + 1.772 * u, luma - 0.344136 * u - 0.714136 * v, luma + 1.402 * v,
                                  255};
    if (source.bt709) bgra = {luma + 1.8556 * u, luma - 0.187324 * u - 0.468124 * v, luma + 1.5748 * v, 255};
    for (double& level : bgra) level = std::clamp(level, 0.0, 255.0);
    return bgra;
}

TEST(ScreenScaler, ShowsEachSampleInItsPlace) {
    struct Case {
        const char* name;
        int width, height, toWidth, toHeight;
        bool fullRange, bt709;
        // The largest difference allowed for a channel, in levels of 0 to 255. Unscaled pictures
        // have little room beyond rounding.
        double error;
    };
    for (const Case& c : {
             Case{"as it is", 128, 64, 128, 64, false, false, 0.7},
             Case{"as it is, full range", 128, 64, 128, 64, true, false, 0.7},
             Case{"as it is, high definition", 128, 64, 128, 64, false, true, 0.7},
             Case{"odd", 131, 67, 131, 67, false, false, 0.7},
             Case{"a quarter", 480, 272, 120, 68, false, false, 4},
             Case{"odd from even", 192, 108, 129, 73, false, true, 4},
             Case{"even from odd", 201, 111, 100, 80, true, false, 4},
             Case{"larger", 70, 65, 201, 130, false, false, 4},
             Case{"wider alone", 100, 80, 133, 80, false, false, 4},
             Case{"much smaller", 1500, 900, 65, 64, false, false, 4},
         }) {
        SCOPED_TRACE(c.name);
        const Picture picture(c.width, c.height, c.fullRange, c.bt709);
        constexpr std::uint8_t kOld = 7;
        constexpr int kMargin = 3;
        const int pitch = (c.toWidth + 2 * kMargin) * 4;
        std::vector<std::uint8_t> first;
        for (const Processor processor : test::processors()) {
            std::vector<std::uint8_t> memory(static_cast<std::size_t>(pitch) * c.toHeight, kOld);
            const Pixels target{.width = c.toWidth,
                                .height = c.toHeight,
                                .planes = {&memory[kMargin * 4]},
                                .pitches = {pitch}};
            ScreenScaler scaler(processor);
            ASSERT_TRUE(scaler.scale(picture.pixels, target));
            // The first processor's output is the measure for the others, so only this one has to
            // be compared with pixelAt.
            if (first.empty()) first = memory;
            EXPECT_EQ(memory, first) << "processor " << static_cast<int>(processor);
        }
        double worst = 0;
        for (int y = 0; y < c.toHeight; ++y) {
            // Starts and ends in the margins, where the old 7 must still stand.
            for (int x = -kMargin; x < c.toWidth + kMargin; ++x) {
                const Pixels target{.width = c.toWidth, .height = c.toHeight};
                const bool inside = x >= 0 && x < c.toWidth;
                const auto want = inside ? pixelAt(picture.pixels, target, x, y)
                                         : std::array<double, 4>{kOld, kOld, kOld, kOld};
                for (int i = 0; i < 4; ++i)
                    worst = std::max(worst, std::abs(want[i] - first[y * pitch + (x + kMargin) * 4 + i]));
            }
        }
        EXPECT_LT(worst, c.error);
    }
}

// A target with bytes around its rows that belong to somebody else.
struct Target {
    // Puts kMargin bytes on both sides of each row: BGR24 of width 3 uses 9 bytes and gets a pitch
    // of 15.
    Target(PixelFormat format, int width, int height, int pixelBytes) {
        pixels.format = format;
        pixels.width = width;
        pixels.height = height;
        for (int i = 0; i < (format == PixelFormat::YV12 ? 3 : 1); ++i) {
            used[i] = i ? (width + 1) / 2 : width * pixelBytes;
            pixels.pitches[i] = used[i] + 2 * kMargin;
            memory[i].assign(static_cast<std::size_t>(pixels.pitches[i]) * (i ? (height + 1) / 2 : height),
                             kOld);
            pixels.planes[i] = &memory[i][kMargin];
        }
    }
    int at(int plane, int column, int row) const {
        return pixels.planes[plane][row * pixels.pitches[plane] + column];
    }
    // Planes that the format doesn't have are empty, so the inner loop never divides by their
    // pitch.
    bool hasMargins() const {
        for (int i = 0; i < 3; ++i) {
            for (std::size_t at = 0; at < memory[i].size(); ++at) {
                const int column = static_cast<int>(at) % pixels.pitches[i] - kMargin;
                if ((column < 0 || column >= used[i]) && memory[i][at] != kOld) return false;
            }
        }
        return true;
    }

    static constexpr int kMargin = 3;
    static constexpr std::uint8_t kOld = 7;
    std::vector<std::uint8_t> memory[3];
    int used[3] = {};
    Pixels pixels;
};

// What is taken along shows what the window showed.
TEST(ScreenScaler, GivesAllFormatsTheSameColours) {
    struct Case {
        const char* name;
        int width, height, toWidth, toHeight;
        bool fullRange, bt709;      // of the source
        bool toFullRange, toBt709;  // of samples
    };
    for (const Case& c : {
             Case{"for JPEG", 128, 64, 128, 64, false, true, true, false},
             Case{"another range", 131, 67, 131, 67, false, false, true, false},
             Case{"another matrix", 70, 65, 70, 65, false, false, false, true},
             Case{"for video", 192, 108, 129, 73, true, true, false, false},
             Case{"tiny", 3, 1, 3, 1, true, true, true, false},
         }) {
        for (const Processor processor : test::processors()) {
            SCOPED_TRACE(std::string(c.name) + " processor " + std::to_string(static_cast<int>(processor)));
            const Picture picture(c.width, c.height, c.fullRange, c.bt709);
            ScreenScaler scaler(processor);
            const auto scaled = [&](PixelFormat format, int pixelBytes) {
                Target target(format, c.toWidth, c.toHeight, pixelBytes);
                target.pixels.fullRange = c.toFullRange;
                target.pixels.bt709 = c.toBt709;
                EXPECT_TRUE(scaler.scale(picture.pixels, target.pixels));
                EXPECT_TRUE(target.hasMargins());
                // Moving the vectors keeps their buffers, so the plane pointers stay valid in the
                // returned Target.
                return target;
            };
            const Target shown = scaled(PixelFormat::BGRA, 4), bgr = scaled(PixelFormat::BGR24, 3),
                         rgb = scaled(PixelFormat::RGB24, 3), yuv = scaled(PixelFormat::YV12, 1);
            // Weights of red and blue in luma under BT.709 or BT.601; green has the rest.
            const double red = c.toBt709 ? 0.2126 : 0.299, blue = c.toBt709 ? 0.0722 : 0.114;
            const double lumas = c.toFullRange ? 1 : 219 / 255.0, chromas = c.toFullRange ? 1 : 224 / 255.0;
            int different = 0;
            double worst = 0;
            for (int y = 0; y < c.toHeight; ++y) {
                for (int x = 0; x < c.toWidth; ++x) {
                    for (int i = 0; i < 3; ++i) {
                        const int level = shown.at(0, 4 * x + i, y);
                        // RGB24 has the same bytes as BGR24 in reverse: blue, i = 0, is at 3 * x +
                        // 2.
                        different += bgr.at(0, 3 * x + i, y) != level || rgb.at(0, 3 * x + 2 - i, y) != level;
                    }
                    // What this pixel and those that share its chroma have in the mean.
                    double b = 0, r = 0, luma = 0;
                    // At an odd edge the last column or row is taken twice, so there are always
                    // four parts: at width 131, x = 130 gives columns 130 and 130.
                    for (const int column : {x / 2 * 2, std::min(x / 2 * 2 + 1, c.toWidth - 1)}) {
                        for (const int row : {y / 2 * 2, std::min(y / 2 * 2 + 1, c.toHeight - 1)}) {
                            const double pb = shown.at(0, 4 * column, row),
                                         pg = shown.at(0, 4 * column + 1, row),
                                         pr = shown.at(0, 4 * column + 2, row);
                            const double pixel = red * pr + (1 - red - blue) * pg + blue * pb;
                            b += pb / 4, r += pr / 4, luma += pixel / 4;
                            if (column == x && row == y)
                                worst = std::max(worst, std::abs(yuv.at(0, x, y) - pixel * lumas -
                                                                 (c.toFullRange ? 0 : 16)));
                        }
                    }
                    // Turns the conversion of pixelAt round: with blue = 0.114 the divisor is
                    // 1.772, the factor of u there.
                    const double u = (b - luma) / (2 * (1 - blue)), v = (r - luma) / (2 * (1 - red));
                    worst = std::max({worst, std::abs(yuv.at(1, x / 2, y / 2) - 128 - u * chromas),
                                      std::abs(yuv.at(2, x / 2, y / 2) - 128 - v * chromas)});
                }
            }
            EXPECT_EQ(different, 0);
            // Half a level can be lost by rounding alone, which leaves 0.02 for everything else.
            EXPECT_LT(worst, 0.52);
        }
    }
}

}  // namespace
}  // namespace platform
