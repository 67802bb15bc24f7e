#include "codecs/video/svac/LoopFilter.h"

#include <algorithm>
#include <cstdlib>

#include "codecs/video/svac/Tables.h"

namespace codecs::svac {

namespace {

using Strengths = std::array<std::uint8_t, 2>;  // of the two halves of an edge
bool isOff(const Strengths& strengths) { return (strengths[0] | strengths[1]) == 0; }

bool differ(const BlockMotion& a, const BlockMotion& b) {
    return a.reference != b.reference || std::abs(a.vector.x - b.vector.x) >= 4 ||
           std::abs(a.vector.y - b.vector.y) >= 4;
}

// Between two 8x8 blocks of inter macroblocks.
std::uint8_t strengthBetween(const Macroblock& a, std::size_t blockA, const Macroblock& b,
                             std::size_t blockB) {
    if (((a.pattern >> blockA) | (b.pattern >> blockB)) & 1) return 2;
    const bool isB = a.type >= BDirect;
    return differ(a.motion[0][blockA], b.motion[0][blockB]) ||
           (isB && differ(a.motion[1][blockA], b.motion[1][blockB]));
}

class MacroblockFilter {
public:
    MacroblockFilter(const PictureState& picture, int address)
        : picture_(picture),
          kernels_(*picture.kernels),
          macroblock_(picture.macroblocks[static_cast<std::size_t>(address)]),
          slice_(picture.filters[macroblock_.slice - picture.firstSlice]),
          format_(picture.frame->format()),
          depth_(format_.bitDepth - 8),
          x_(address % picture.columns * 16),
          y_(address / picture.columns * 16) {}

    void run() {
        if (slice_.isOff) return;
        const bool isEven = macroblock_.isEven();
        if (macroblock_.hasLeft) filterOuter(true, (&macroblock_)[-1]);
        if (!isEven) filterInner(true);
        if (macroblock_.hasTop) filterOuter(false, (&macroblock_)[-picture_.columns]);
        if (!isEven) filterInner(false);
    }

private:
    void filterOuter(bool isVertical, const Macroblock& other) {
        if (macroblock_.isEven() && other.isEven() && strengthBetween(macroblock_, 0, other, 0) == 0) return;
        Strengths strengths{3, 3};
        if (!macroblock_.isIntra() && !other.isIntra()) {
            strengths = isVertical ? Strengths{strengthBetween(macroblock_, 0, other, 1),
                                               strengthBetween(macroblock_, 2, other, 3)}
                                   : Strengths{strengthBetween(macroblock_, 0, other, 2),
                                               strengthBetween(macroblock_, 1, other, 3)};
        }
        if (isOff(strengths)) return;
        const int quantiser = macroblock_.quantiser;
        filterLuma(isVertical, 0, (quantiser + other.quantiser + 1) >> 1, strengths);
        const int chroma =
            (chromaQuantiser(quantiser, depth_) + chromaQuantiser(other.quantiser, depth_) + 1) >> 1;
        if (isVertical && format_.chroma == Chroma::Yuv422) {
            filterChroma(true, 0, chroma, {strengths[0], strengths[0]});
            filterChroma(true, 8, chroma, {strengths[1], strengths[1]});
        } else {
            filterChroma(isVertical, 0, chroma, strengths);
        }
    }

    void filterInner(bool isVertical) {
        const int quantiser = macroblock_.quantiser;
        const Strengths whole{2, 2};
        if (macroblock_.type == Intra4x4) filterLuma(isVertical, 4, quantiser, whole);
        Strengths strengths = whole;
        if (!macroblock_.isIntra()) {
            strengths = {strengthBetween(macroblock_, 0, macroblock_, isVertical ? 1 : 2),
                         strengthBetween(macroblock_, isVertical ? 2 : 1, macroblock_, 3)};
        }
        filterLuma(isVertical, 8, quantiser, strengths);
        if (macroblock_.type == Intra4x4) filterLuma(isVertical, 12, quantiser, whole);
        if (!isVertical && format_.chroma == Chroma::Yuv422)
            filterChroma(false, 8, chromaQuantiser(quantiser, depth_), strengths);
    }

    // `at`: how many samples the edge is behind the left or upper one of the macroblock.
    void filterLuma(bool isVertical, int at, int quantiser, const Strengths& strengths) {
        const Plane& plane = picture_.frame->plane(0);
        filter(isVertical ? Kernels::LumaVerticalEdge : Kernels::LumaHorizontalEdge, plane,
               x_ + (isVertical ? at : 0), y_ + (isVertical ? 0 : at), quantiser, strengths);
    }

    // `row`: of the macroblock's chroma samples.
    void filterChroma(bool isVertical, int row, int quantiser, const Strengths& strengths) {
        const int y = format_.chroma == Chroma::Yuv420 ? y_ / 2 : y_;
        for (int i = 1; i < picture_.frame->planeCount(); ++i)
            filter(isVertical ? Kernels::ChromaVerticalEdge : Kernels::ChromaHorizontalEdge,
                   picture_.frame->plane(i), x_ / 2, y + row, quantiser, strengths);
    }

    void filter(Kernels::Edge edge, const Plane& plane, int x, int y, int quantiser,
                const Strengths& strengths) {
        if (isOff(strengths)) return;
        const auto look = [&](const auto& table, int index) {
            return table[static_cast<std::size_t>(std::clamp(index, 0, 55))] << depth_;
        };
        const int index = slice_.alphaOffset + quantiser - 7 * depth_;
        const int alpha = look(kAlphas, index);
        const int beta = look(kBetas, slice_.betaOffset + quantiser - 7 * depth_);
        if (alpha == 0 || beta == 0) return;
        const auto limit = [&](int strength) {
            return static_cast<std::uint8_t>(look(kClips, index + strength - 1));
        };
        kernels_.deblock[edge](plane.at(x * format_.sampleSize(), y), plane.stride, alpha, beta,
                               {limit(strengths[0]), limit(strengths[1])}, strengths);
    }

    const PictureState& picture_;
    const Kernels& kernels_;
    const Macroblock& macroblock_;
    const PictureState::SliceFilter& slice_;
    const FrameFormat& format_;
    const int depth_;
    const int x_, y_;
};

}  // namespace

void filterRows(PictureState& picture, int end) {
    for (; picture.filteredRows < end; ++picture.filteredRows)
        for (int column = 0; column < picture.columns; ++column)
            MacroblockFilter(picture, picture.filteredRows * picture.columns + column).run();
}

int chromaQuantiser(int luma, int depthAbove8) {
    const int added = 7 * depthAbove8;
    return kChromaQuantisers[static_cast<std::size_t>(std::clamp(luma - added, 0, 55))] + added;
}

}  // namespace codecs::svac
