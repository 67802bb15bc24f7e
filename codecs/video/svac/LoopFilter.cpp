/*
 * Smooths block edges of a decoded picture in place, one row of macroblocks after the other.
 * filterRows() goes on from the picture's count of filtered rows and makes a RowFilter for each;
 * this walks the row, fetches the settings where the slice changes, and grades edges from 0 to 3
 * by coefficients, motion and intra blocks. Grade and quantiser pick the limits for the kernels
 * that change the samples. The limits lie in the picture, so they outlive a row and are built anew
 * only when a slice's settings differ.
 */
#include "codecs/video/svac/LoopFilter.h"

#include <algorithm>
#include <cstring>

#include "codecs/Lanes.h"
#include "codecs/video/svac/Tables.h"

namespace codecs::svac {

namespace {

using Strengths = std::array<std::uint8_t, 2>;  // of the two halves of an edge
bool areOff(const Strengths& strengths) { return (strengths[0] | strengths[1]) == 0; }

// Two of the four 8x8 blocks of a macroblock, which lie beside an edge.
enum Side { Left, Right, Upper, Lower };
constexpr std::array<int, 2> kBlocks[] = {{0, 2}, {1, 3}, {0, 1}, {2, 3}};

template <Side kSide>
Lanes motionBeside(const std::array<BlockMotion, 4>& blocks) {
    static_assert(sizeof(BlockMotion) == 8);
    Lanes upper, lower;
    std::memcpy(&upper, &blocks[0], sizeof upper);
    std::memcpy(&lower, &blocks[2], sizeof lower);
    if constexpr (kSide == Upper) return upper;
    if constexpr (kSide == Lower) return lower;
    // A block is four 16-bit lanes, so the left side takes the first four of both rows; those of
    // the lower row are counted from 8.
    if constexpr (kSide == Left) return __builtin_shufflevector(upper, lower, 0, 1, 2, 3, 8, 9, 10, 11);
    if constexpr (kSide == Right) return __builtin_shufflevector(upper, lower, 4, 5, 6, 7, 12, 13, 14, 15);
}

// Of an edge between inter blocks. No branches: what moves alike can't be foretold.
template <Side kSide, Side kOther>
Strengths strengthsBetween(const Macroblock& own, const Macroblock& other) {
    using Distances __attribute__((vector_size(16))) = std::uint16_t;
    // Vectors may differ by 3 quarters of a sample; a whole one sets blocks apart, as does any
    // other reference.
    constexpr Distances kAlike{3, 3, 0, 65535, 3, 3, 0, 65535};  // x, y, reference, and what doesn't count
    const auto areApart = [&](std::size_t list) {
        const Lanes apart =
            distance(motionBeside<kSide>(own.motion[list]), motionBeside<kOther>(other.motion[list]));
        // Must be unsigned: in signed lanes 65535 would be -1, and the fourth lane would set even
        // equal blocks apart.
        return reinterpret_cast<Distances>(apart) > kAlike;
    };
    const Lanes apart = areApart(0) | (areApart(1) & allLanes(own.type >= BDirect ? -1 : 0));
    std::array<std::uint64_t, 2> halves;
    std::memcpy(&halves, &apart, sizeof halves);
    // 2 if a block on either side has luma coefficients, else 1 if the motion is apart, else 0.
    // With an own pattern of 4, Left finds bit 2 set, so its lower half gets 2.
    const auto strength = [&](std::size_t half) {
        const int haveLevels =
            (own.pattern >> kBlocks[kSide][half] | other.pattern >> kBlocks[kOther][half]) & 1;
        return static_cast<std::uint8_t>(std::max<int>(2 * haveLevels, halves[half] != 0));
    };
    return {strength(0), strength(1)};
}

// The macroblocks of one row, from left to right.
class RowFilter {
public:
    RowFilter(PictureState& picture, int row)
        : picture_(picture),
          kernels_(*picture.kernels),
          format_(picture.frame->format()),
          depth_(format_.bitDepth - 8),
          macroblock_(&picture.macroblocks[static_cast<std::size_t>(row) * picture.columns]),
          samples_(*picture.frame, 0, row) {}

    void run() {
        const Macroblock* const end = macroblock_ + picture_.columns;
        for (; macroblock_ != end; ++macroblock_, samples_.moveRight()) {
            if (macroblock_->slice != slice_) begin(macroblock_->slice);
            if (!isOff_) filterMacroblock();
        }
    }

private:
    void begin(std::uint32_t slice) {
        slice_ = slice;
        const PictureState::SliceFilter& filter = picture_.filters[slice - picture_.firstSlice];
        isOff_ = filter.isOff;
        // A slice that is switched off leaves the limits alone, so a later one with the earlier
        // offsets can use them again.
        if (!isOff_ && filter != picture_.limitsOf) setLimits(filter);
    }

    void setLimits(const PictureState::SliceFilter& slice) {
        picture_.limitsOf = slice;
        for (int quantiser = 0; quantiser < static_cast<int>(picture_.limits.size()); ++quantiser) {
            const auto look = [&](const auto& table, int index) {
                // At 10 bits, quantiser 63 with offset 0 reads entry 49, and the value is
                // multiplied by 4.
                return table[static_cast<std::size_t>(std::clamp(index - 7 * depth_, 0, 55))] << depth_;
            };
            const int index = slice.alphaOffset + quantiser;
            const auto clip = [&](int strength) {
                return static_cast<std::uint8_t>(look(kClips, index + strength - 1));
            };
            picture_.limits[static_cast<std::size_t>(quantiser)] = {
                static_cast<std::uint16_t>(look(kAlphas, index)),
                static_cast<std::uint16_t>(look(kBetas, slice.betaOffset + quantiser)),
                {0, clip(1), clip(2), 0}};
        }
    }

    // Vertical edges go before horizontal ones; both change the samples in place, so another order
    // could give another picture.
    void filterMacroblock() const {
        const Macroblock& own = *macroblock_;
        const bool isEven = own.isEven();
        if (own.hasLeft) {
            const Macroblock& left = macroblock_[-1];
            filterOuter(true, left, strengthsBetween<Left, Right>(own, left));
        }
        if (!isEven) filterInner(true, strengthsBetween<Left, Right>(own, own));
        if (own.hasTop) {
            const Macroblock& top = macroblock_[-picture_.columns];
            filterOuter(false, top, strengthsBetween<Upper, Lower>(own, top));
        }
        if (!isEven) filterInner(false, strengthsBetween<Upper, Lower>(own, own));
    }

    // The strengths are those between inter macroblocks.
    void filterOuter(bool isVertical, const Macroblock& other, Strengths strengths) const {
        const Macroblock& own = *macroblock_;
        if (own.isIntra() || other.isIntra()) strengths = {3, 3};
        if (areOff(strengths)) return;
        filterLuma(isVertical, 0, (own.quantiser + other.quantiser + 1) >> 1, strengths);
        // Mapped first and averaged then; because of the clamp, the other way round could give
        // another value.
        const int quantiser =
            (chromaQuantiser(own.quantiser, depth_) + chromaQuantiser(other.quantiser, depth_) + 1) >> 1;
        // Chroma is as high as luma here, so the left edge has 16 rows and each strength covers 8
        // of them.
        if (isVertical && format_.chroma == Chroma::Yuv422) {
            filterChroma(true, 0, quantiser, {strengths[0], strengths[0]});
            filterChroma(true, 8, quantiser, {strengths[1], strengths[1]});
        } else {
            filterChroma(isVertical, 0, quantiser, strengths);
        }
    }

    void filterInner(bool isVertical, Strengths strengths) const {
        const Macroblock& own = *macroblock_;
        if (own.isIntra()) strengths = {2, 2};
        if (areOff(strengths)) return;
        const bool has4x4 = own.type == Intra4x4;
        // With 4x4 blocks the edges are at 4, 8 and 12, else only at 8.
        for (int at = has4x4 ? 4 : 8; at < (has4x4 ? 16 : 12); at += 4)
            filterLuma(isVertical, at, own.quantiser, strengths);
        // In 4:2:2 chroma is 8 samples wide and 16 high, so this horizontal edge is the only one
        // inside.
        if (!isVertical && format_.chroma == Chroma::Yuv422)
            filterChroma(false, 8, chromaQuantiser(own.quantiser, depth_), strengths);
    }

    // `at`: how many samples the edge is behind the left or upper one of the macroblock.
    void filterLuma(bool isVertical, int at, int quantiser, const Strengths& strengths) const {
        const EdgeLimits& limits = picture_.limits[static_cast<std::size_t>(quantiser)];
        if (limits.areOff()) return;
        kernels_.deblockLuma[isVertical](samples_.at(0, isVertical ? at : 0, isVertical ? 0 : at),
                                         samples_.stride(0), limits.alpha, limits.beta,
                                         {limits.clips[strengths[0]], limits.clips[strengths[1]]}, strengths);
    }

    // `from`: the first row, of the macroblock's chroma samples.
    void filterChroma(bool isVertical, int from, int quantiser, const Strengths& strengths) const {
        const EdgeLimits& limits = picture_.limits[static_cast<std::size_t>(quantiser)];
        // Without chroma there are no planes 1 and 2 to point into, so this comes before at().
        if (limits.areOff() || format_.chroma == Chroma::None) return;
        kernels_.deblockChroma[isVertical](
            {samples_.at(1, 0, from), samples_.at(2, 0, from)}, samples_.stride(1), limits.alpha, limits.beta,
            {limits.clips[strengths[0]], limits.clips[strengths[1]]}, strengths);
    }

    PictureState& picture_;
    const Kernels& kernels_;
    const FrameFormat& format_;
    const int depth_;
    std::uint32_t slice_ = 0;  // whose limits hold; their numbers begin at 1
    bool isOff_ = true;

    // The macroblock in work.
    const Macroblock* macroblock_;
    MacroblockSamples samples_;
};

}  // namespace

// Top edges change the row above too, so rows go downwards. A call with an end already reached
// does nothing.
void filterRows(PictureState& picture, int end) {
    for (; picture.filteredRows < end; ++picture.filteredRows) RowFilter(picture, picture.filteredRows).run();
}

// At 10 bits a luma quantiser of 40 reads entry 26 and adds 14 to what it finds; below 14 the
// first entry holds.
int chromaQuantiser(int luma, int depthAbove8) {
    const int added = 7 * depthAbove8;
    return kChromaQuantisers[static_cast<std::size_t>(std::clamp(luma - added, 0, 55))] + added;
}

}  // namespace codecs::svac
