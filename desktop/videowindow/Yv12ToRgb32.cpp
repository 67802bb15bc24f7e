/*
 * Turns planar 4:2:0 pictures into 32-bit pixels with whole numbers only. Tables hold what each
 * sample value contributes, scaled by 8192, so a pixel needs just lookups, sums and a shift. The
 * conversion fills the destination from its first row on, takes one U and one V sample for two
 * pixels side by side and reads each chroma row for two rows.
 */
#include "desktop/videowindow/Yv12ToRgb32.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>

namespace {

// What each value of a sample adds, times 8192.
constexpr std::array<int, 256> table(int zero, int factor) {
    std::array<int, 256> result{};
    for (int i = 0; i < 256; ++i) result[static_cast<std::size_t>(i)] = (i - zero) * factor;
    return result;
}
constexpr auto kLuma = table(16, 9535);
constexpr auto kUToBlue = table(128, 16531);
constexpr auto kUToGreen = table(128, 3203);
constexpr auto kVToGreen = table(128, 6660);
constexpr auto kVToRed = table(128, 13074);

// The shift drops the fraction: luma 235 gives 219 * 9535 = 2088165 and so 254, not 255. Sums
// below 0 or above 255 are cut.
std::uint8_t level(int sum) { return static_cast<std::uint8_t>(std::clamp(sum >> 13, 0, 255)); }

}  // namespace

void ConvertYv12ToRgb32(std::uint8_t* dst, int dstStridePixels, const std::uint8_t* y, const std::uint8_t* v,
                        const std::uint8_t* u, int yStride, int chromaStride, int width, int height) {
    const int rows = std::abs(height) / 2 * 2;
    const std::ptrdiff_t dstStride = std::ptrdiff_t{dstStridePixels} * 4;
    for (int row = 0; row < rows; ++row) {
        const int from = height < 0 ? -height - 1 - row : row;
        const std::uint8_t* const luma = y + std::ptrdiff_t{yStride} * from;
        // A height of -4 reads the luma rows 3, 2, 1, 0 with the chroma rows 1, 1, 0, 0.
        const int pair = height < 0 ? -height / 2 - 1 - row / 2 : row / 2;
        const std::ptrdiff_t chroma = std::ptrdiff_t{chromaStride} * pair;
        std::uint8_t* out = dst + dstStride * row;
        for (int column = 0; column < width / 2; ++column) {
            const std::uint8_t cu = u[chroma + column];
            const std::uint8_t cv = v[chroma + column];
            const int red = kVToRed[cv];
            const int green = kUToGreen[cu] + kVToGreen[cv];
            const int blue = kUToBlue[cu];
            for (const int at : {2 * column, 2 * column + 1}) {
                const int l = kLuma[luma[at]];
                *out++ = level(l + red);
                *out++ = level(l - green);
                *out++ = level(l + blue);
                *out++ = 0;
            }
        }
    }
}
