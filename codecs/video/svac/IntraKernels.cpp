// Intra prediction.
#include <type_traits>

#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

// The rounded mean with weights 1, 2 and 1: 10, 20 and 40 give 92 >> 2 = 23. It reads one sample
// to either side, so `at` has to be 1 or more and the edge must go on behind the last place asked
// for.
template <typename Sample>
int smoothed(const Sample* edge, int at) {
    return (edge[at - 1] + 2 * edge[at] + edge[at + 1] + 2) >> 2;
}

// `Mode` is a LumaMode.
template <typename Sample, int Size, int Mode>
void predict(std::uint8_t* to, const EdgeSamples& topEdge, const EdgeSamples& leftEdge,
             std::ptrdiff_t stride) {
    const Sample* const top = samplesAt<Sample>(topEdge.bytes.data());
    const Sample* const left = samplesAt<Sample>(leftEdge.bytes.data());
    // What each column and row gives, so that samples are cheap: here of places beside the block, there of
    // diagonals through it.
    int columns[2 * Size + 1], rows[2 * Size + 1];
    if constexpr (Mode == LumaBoth || Mode == LumaLeftOnly || Mode == LumaTopOnly || Mode == LumaDownLeft) {
        // Diagonals that come from beyond the block's end take twice as many entries. The last of
        // them reads edge sample 2 * Size + 1, so that one has to be filled in as well.
        constexpr int kEnd = Mode == LumaDownLeft ? 2 * Size : Size;
        for (int i = 0; i < kEnd; ++i) {
            columns[i] = smoothed(top, i + 1);
            rows[i] = smoothed(left, i + 1);
        }
    }
    // Indexed by Size + x - y, which runs from 1 to 2 * Size - 1; entry 0 stays unused. The
    // diagonal through the corner is in the middle, those from the top edge follow it, and those
    // from the left edge come before it.
    Sample diagonal[2 * Size];
    if constexpr (Mode == LumaDownRight) {
        diagonal[Size] = static_cast<Sample>((top[1] + 2 * top[0] + left[1] + 2) >> 2);
        for (int i = 1; i < Size; ++i) {
            diagonal[Size + i] = static_cast<Sample>(smoothed(top, i));
            diagonal[Size - i] = static_cast<Sample>(smoothed(left, i));
        }
    }
    for (int y = 0; y < Size; ++y, to += stride) {
        Sample* const line = samplesAt<Sample>(to);
        for (int x = 0; x < Size; ++x) {
            int value = 0;
            if constexpr (Mode == LumaVertical) value = top[x + 1];
            if constexpr (Mode == LumaHorizontal) value = left[y + 1];
            if constexpr (Mode == LumaBoth) value = (columns[x] + rows[y]) >> 1;
            if constexpr (Mode == LumaDownLeft) value = (columns[x + y + 1] + rows[x + y + 1]) >> 1;
            if constexpr (Mode == LumaDownRight) value = diagonal[Size + x - y];
            if constexpr (Mode == LumaLeftOnly) value = rows[y];
            if constexpr (Mode == LumaTopOnly) value = columns[x];
            // 128 for samples of 8 bits, 512 for those of 10.
            if constexpr (Mode == LumaGrey) value = (kLargest<Sample> + 1) / 2;
            line[x] = static_cast<Sample>(value);
        }
    }
}

// Lays a sloping plane through an 8x8 block. Each slope is taken from pairs of edge samples at
// equal distance from the fourth one, where farther pairs weigh more. The farthest pair includes
// the corner, so both edges need it at index 0.
template <typename Sample>
void predictPlane(std::uint8_t* to, const EdgeSamples& topEdge, const EdgeSamples& leftEdge,
                  std::ptrdiff_t stride) {
    const Sample* const top = samplesAt<Sample>(topEdge.bytes.data());
    const Sample* const left = samplesAt<Sample>(leftEdge.bytes.data());
    int across = 0, down = 0;
    for (int i = 1; i <= 4; ++i) {
        across += i * (top[4 + i] - top[4 - i]);
        down += i * (left[4 + i] - left[4 - i]);
    }
    // Slopes are now in 32nds of a sample for each step. An edge that rises by 1 from sample to
    // sample sums up to 60, and (17 * 60 + 16) >> 5 = 32, which is one whole sample.
    across = (17 * across + 16) >> 5;
    down = (17 * down + 16) >> 5;
    // The mean of the last samples along both edges, in 32nds, with a half added for rounding. The
    // plane can leave the range of samples, so the results are clipped.
    const int middle = 16 * (top[8] + left[8]) + 16;
    for (int y = 0; y < 8; ++y, to += stride)
        for (int x = 0; x < 8; ++x)
            samplesAt<Sample>(to)[x] = clipped<Sample>((middle + across * (x - 3) + down * (y - 3)) >> 5);
}

}  // namespace

template <typename Sample>
void setIntraKernels(Kernels& kernels, platform::Processor processor) {
    const auto all = [=]<int Size>(std::integral_constant<int, Size>) {
        return std::array<Kernels::PredictIntra, 8>{
            platform::versionFor<predict<Sample, Size, LumaVertical>>(processor),
            platform::versionFor<predict<Sample, Size, LumaHorizontal>>(processor),
            platform::versionFor<predict<Sample, Size, LumaBoth>>(processor),
            platform::versionFor<predict<Sample, Size, LumaDownLeft>>(processor),
            platform::versionFor<predict<Sample, Size, LumaDownRight>>(processor),
            platform::versionFor<predict<Sample, Size, LumaLeftOnly>>(processor),
            platform::versionFor<predict<Sample, Size, LumaTopOnly>>(processor),
            platform::versionFor<predict<Sample, Size, LumaGrey>>(processor)};
    };
    const auto large = all(std::integral_constant<int, 8>());
    kernels.intra4x4 = all(std::integral_constant<int, 4>());
    kernels.intra8x8 = large;
    // Chroma takes the 8x8 luma kernels again, but in the order of ChromaMode, where both
    // directions come first and vertical third. Only the plane has a kernel of its own.
    kernels.intraChroma = {large[LumaBoth],     large[LumaHorizontal],
                           large[LumaVertical], platform::versionFor<predictPlane<Sample>>(processor),
                           large[LumaLeftOnly], large[LumaTopOnly],
                           large[LumaGrey]};
}
// The template is defined in this source file, so both sample types are instantiated here for
// others to link with.
template void setIntraKernels<std::uint8_t>(Kernels&, platform::Processor);
template void setIntraKernels<std::uint16_t>(Kernels&, platform::Processor);

}  // namespace codecs::svac
