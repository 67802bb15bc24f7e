#include "qzplay/Src/ImageProcessor/EdgeEnhanceProc.h"

#include <algorithm>

#include "qzplay/Src/ImageProcessor/ImageProcessor.h"

namespace qzplay {
namespace {

constexpr int kHighest = 6;

// Adds level/4 of the difference between a sample and the mean of the nine around it. The mean is weighted 1,
// 2, 1 in both directions.
void sharpen(const std::uint8_t* above, const std::uint8_t* middle, const std::uint8_t* below,
             std::uint8_t* __restrict to, int width, int level) {
    for (int x = 1; x < width - 1; ++x) {
        const int sides = above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1];
        const int cross = above[x] + below[x] + middle[x - 1] + middle[x + 1];
        const int difference = 12 * middle[x] - sides - 2 * cross;  // of sixteen
        const int value = middle[x] + ((level * difference + 32) >> 6);
        to[x] = static_cast<std::uint8_t>(std::clamp(value, 0, 255));
    }
}

}  // namespace

void CEdgeEnhanceProc::SetLevel(int level) { level_ = std::clamp(level, 0, kHighest); }

int CEdgeEnhanceProc::Process(const VideoDecodeOutput& source, VideoDecodeOutput& target, int /*frame*/) {
    if (level_ == 0) {
        target = source;
        return 0;
    }
    if (CImageProcessor::Copy(source, target) < 0) return -1;
    const auto row = [&](int y) { return source.planes[0] + std::ptrdiff_t{source.strides[0]} * y; };
    for (int y = 1; y < source.heights[0] - 1; ++y)
        sharpen(row(y - 1), row(y), row(y + 1), target.planes[0] + std::ptrdiff_t{target.strides[0]} * y,
                source.widths[0], level_);
    return 0;
}

}  // namespace qzplay
