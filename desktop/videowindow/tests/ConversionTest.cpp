/*
 * Checks the conversion on tiny pictures: the levels of chosen colours, and which rows and pixels
 * are written. Both tests go through convert, which fills the result with 99 beforehand, so that
 * untouched bytes show.
 */
#include <gtest/gtest.h>

#include <vector>

#include "desktop/videowindow/Yv12ToRgb32.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Converts rows of one grey each, with the colour of the whole.
Bytes convert(const Bytes& greys, std::uint8_t u, std::uint8_t v, int width, int height) {
    const auto rows = greys.size();
    Bytes luma;
    for (const std::uint8_t grey : greys) luma.insert(luma.end(), 4, grey);
    const Bytes us(rows, u), vs(rows, v);
    Bytes result(rows * 4 * 4, 99);
    ConvertYv12ToRgb32(result.data(), 4, luma.data(), vs.data(), us.data(), 4, 2, width, height);
    return result;
}

TEST(Yv12ToRgb32, ConvertsLevels) {
    struct Case {
        std::uint8_t y, u, v;
        Bytes pixel;
    };
    // Luma 0 and 255 lie outside the limited range; with extreme chroma some of their sums must be
    // cut at 0 or 255.
    for (const Case& c : {Case{16, 128, 128, {0, 0, 0, 0}}, Case{235, 128, 128, {254, 254, 254, 0}},
                          Case{255, 255, 255, {255, 125, 255, 0}}, Case{0, 0, 0, {0, 135, 0, 0}},
                          Case{81, 90, 240, {254, 0, 0, 0}}}) {
        const Bytes rgb = convert({c.y, c.y}, c.u, c.v, 4, 2);
        EXPECT_EQ(Bytes(rgb.begin(), rgb.begin() + 4), c.pixel) << int{c.y};
        EXPECT_EQ(Bytes(rgb.end() - 4, rgb.end()), c.pixel) << int{c.y};
    }
}

TEST(Yv12ToRgb32, TurnsUpsideDownAndLeavesOddEdges) {
    const auto firstOfRows = [](const Bytes& rgb) {
        Bytes result;
        // A row takes 4 pixels of 4 bytes, whatever width is converted.
        for (std::size_t i = 0; i < rgb.size(); i += 16) result.push_back(rgb[i]);
        return result;
    };
    EXPECT_EQ(firstOfRows(convert({16, 235}, 128, 128, 4, -2)), (Bytes{254, 0}));
    const Bytes odd = convert({16, 235, 16}, 128, 128, 3, 3);
    EXPECT_EQ(firstOfRows(odd), (Bytes{0, 254, 99}));
    // The third pixel of the first row begins at byte 8, and a width of 3 leaves it out.
    EXPECT_EQ(odd[8], 99);
}

}  // namespace
