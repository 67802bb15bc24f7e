/*
 * Collects the samples around a block into two edges and hands them to a kernel, which then needs
 * no knowledge of what was missing. Missing corners and samples beyond the block's end are made up
 * from those that are there. A missing side is not made up: the mode has to be replaced first
 * through the tables, and kNoMode means that the block can't be predicted.
 */
#include "codecs/video/svac/IntraPrediction.h"

#include <algorithm>

namespace codecs::svac {

namespace {

// Indexed by the coded mode. LumaBoth without the left side becomes LumaTopOnly; if the top is
// missing as well, the second table turns that into LumaGrey.
constexpr std::int8_t kLumaWithoutLeft[] = {LumaVertical, kNoMode,  LumaTopOnly, kNoMode,
                                            kNoMode,      LumaGrey, LumaTopOnly, LumaGrey};
constexpr std::int8_t kLumaWithoutTop[] = {kNoMode, LumaHorizontal, LumaLeftOnly, kNoMode,
                                           kNoMode, LumaLeftOnly,   LumaGrey,     LumaGrey};
constexpr std::int8_t kChromaWithoutLeft[] = {ChromaTopOnly, kNoMode,       ChromaVertical, kNoMode,
                                              ChromaGrey,    ChromaTopOnly, ChromaGrey};
constexpr std::int8_t kChromaWithoutTop[] = {ChromaLeftOnly, ChromaHorizontal, kNoMode,   kNoMode,
                                             ChromaLeftOnly, ChromaGrey,       ChromaGrey};

template <std::size_t Size>
int modeWithout(const std::int8_t (&withoutLeft)[Size], const std::int8_t (&withoutTop)[Size], int mode,
                bool hasLeft, bool hasTop) {
    if (!hasLeft) mode = withoutLeft[mode];
    // The first table may have given kNoMode already, which is -1 and no index.
    if (!hasTop && mode != kNoMode) mode = withoutTop[mode];
    return mode;
}

template <class Sample, int Side>
void gather(const std::uint8_t* at, std::ptrdiff_t stride, const Sides& sides, EdgeSamples& topEdge,
            EdgeSamples& leftEdge) {
    const auto row = [&](int y) { return reinterpret_cast<const Sample*>(at + y * stride); };
    auto* const top = reinterpret_cast<Sample*>(topEdge.bytes.data());
    auto* const left = reinterpret_cast<Sample*>(leftEdge.bytes.data());
    if (sides.top) {
        std::copy_n(row(-1), Side, top + 1);
        if (sides.topRight) {
            std::copy_n(row(-1) + Side, Side, top + Side + 1);
        } else {
            std::fill_n(top + Side + 1, Side, top[Side]);
        }
        // Smoothing the last sample reads one more behind it, so that is a repetition, too.
        top[2 * Side + 1] = top[2 * Side];
    }
    if (sides.left) {
        for (int y = 0; y < Side; ++y) left[y + 1] = row(y)[-1];
        // What is below the block on the left is never read from the picture, only repeated from
        // the last row.
        std::fill_n(left + Side + 1, Side + 1, left[Side]);
    }
    if (sides.topLeft) {
        top[0] = row(-1)[-1];
    } else if (sides.left && sides.top) {
        // The rounded mean of the two nearest samples: 101 and 104 give 103.
        top[0] = static_cast<Sample>((left[1] + top[1] + 1) >> 1);
    } else {
        top[0] = sides.left ? left[1] : top[1];
    }
    // Kernels read the corner through either edge, so both must have the same one.
    left[0] = top[0];
}

template <int Side>
void predict(Kernels::PredictIntra kernel, std::uint8_t* at, std::ptrdiff_t stride, int sampleSize,
             const Sides& sides) {
    // Edges of missing sides stay zero, so that nothing undefined is read.
    EdgeSamples top{}, left{};
    (sampleSize == 1 ? gather<std::uint8_t, Side> : gather<std::uint16_t, Side>)(at, stride, sides, top,
                                                                                 left);
    kernel(at, top, left, stride);
}

}  // namespace

void predictIntra4x4(Kernels::PredictIntra kernel, std::uint8_t* at, std::ptrdiff_t stride, int sampleSize,
                     const Sides& sides) {
    predict<4>(kernel, at, stride, sampleSize, sides);
}

void predictIntra8x8(Kernels::PredictIntra kernel, std::uint8_t* at, std::ptrdiff_t stride, int sampleSize,
                     const Sides& sides) {
    predict<8>(kernel, at, stride, sampleSize, sides);
}

int lumaModeWithout(int mode, bool hasLeft, bool hasTop) {
    return modeWithout(kLumaWithoutLeft, kLumaWithoutTop, mode, hasLeft, hasTop);
}

int chromaModeWithout(int mode, bool hasLeft, bool hasTop) {
    return modeWithout(kChromaWithoutLeft, kChromaWithoutTop, mode, hasLeft, hasTop);
}

}  // namespace codecs::svac
