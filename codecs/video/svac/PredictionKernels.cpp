// Motion compensation, copies over the edge of a plane, and pictures made twice as large.
#include <cstring>
#include <utility>

#include "codecs/Lanes.h"
#include "codecs/video/EdgeCopy.h"
#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

// Makes predictions from samples of other pictures: luma at quarters of a sample, chroma at
// eighths, copies that repeat the edge of a plane, and blocks of twice the size. Luma between
// samples is built as lanes of 16 bits by middle, quarter and weighted; put then brings them into
// the range of a sample and, for an average, mixes them with what already stands in the target. So
// of two predictions for one block, the one that puts must run before the one that averages.
// setPredictionKernels enters all of it in the table, for one type of sample.
template <Kernels::Operation Kind, typename Sample>
void put(Lanes lanes, Sample* to) {
    if constexpr (Kind == Kernels::Put && sizeof(Sample) == 1) return storeClamped(lanes, to);
    // An average is taken with what a sample can hold, so clamping comes first: 270 over a stored
    // 100 gives (100 + 255 + 1) >> 1 = 178, not 185.
    lanes = clampLanes(lanes, Lanes{}, allLanes(kLargest<Sample>));
    if constexpr (Kind == Kernels::Average) lanes = (loadLanes(to) + lanes + 1) >> 1;
    storeLanes(lanes, to);
}

// Eight times what stands in the middle between one sample and the next. Without a sign, since lanes that
// mean nothing may hold anything.
template <typename Value>
Lanes middle(const Value* at, std::ptrdiff_t step) {
    using Sums __attribute__((vector_size(16))) = std::uint16_t;
    // Sums wrap around at 65536 and get their sign back at the end, so a negative result comes out
    // right. With 10 bits it lies between -2046 and 10230, which fits.
    const auto value = [=](int place) { return reinterpret_cast<Sums>(loadLanes(at + place * step)); };
    return reinterpret_cast<Lanes>(5 * (value(0) + value(1)) - value(-1) - value(2));
}

// Five values by their weights, shifted and rounded. Sums have 32 bits.
template <int Shift>
Lanes weighted(const std::array<Lanes, 5>& values, const std::array<std::int16_t, 5>& weights) {
    WideLanes first{}, last{};
    const auto add = [&](Lanes a, Lanes b, std::int16_t byA, std::int16_t byB) {
        // Weights alternate as the lanes of a and b do once they are taken in turn, so addPairs
        // makes a * byA + b * byB: four places in first, the other four in last.
        const Lanes by{byA, byB, byA, byB, byA, byB, byA, byB};
        first += addPairs(firstInTurn(a, b), by);
        last += addPairs(secondInTurn(a, b), by);
    };
    add(values[0], values[1], weights[0], weights[1]);
    add(values[2], values[3], weights[2], weights[3]);
    // The fifth value is paired with ones whose weight is half the divisor, so the rounding needs
    // no step of its own: for Shift 7 it adds 64.
    add(values[4], allLanes(1), weights[4], 1 << (Shift - 1));
    return narrowed(first >> Shift, last >> Shift);
}

// What stands at a quarter of the way from one value to the next, or at three.
template <int Quarters, int Shift, typename Value>
Lanes quarter(const Value* at, std::ptrdiff_t step) {
    // Three quarters is one quarter seen from the other end. For 1 the reads go from 2 steps
    // before to 2 behind, for 3 from 1 before to 3 behind.
    if constexpr (Quarters == 3) {
        at += step;
        step = -step;
    }
    // These weights make 128, so plain samples take a Shift of 7, and sums of middle(), eight
    // times as large, take 10. At an edge from 100 to 200, one quarter gives (16300 + 64) >> 7 =
    // 127.
    return weighted<Shift>({loadLanes(at - 2 * step), loadLanes(at - step), loadLanes(at),
                            loadLanes(at + step), loadLanes(at + 2 * step)},
                           {-1, -2, 96, 42, -7});
}

// Most of a scene stands still.
template <Kernels::Operation Kind, int Width, typename Sample>
void predictStill(Sample* to, const Sample* from, std::ptrdiff_t toStride, std::ptrdiff_t fromStride,
                  int rows) {
    // In bytes: 4 samples of 8 bits are one piece of 4, while 16 samples of 16 bits are 32 and
    // take two pieces of 16. Nothing beyond the block's own row is written.
    constexpr int kRow = Width * sizeof(Sample), kAtOnce = std::min(kRow, 16);
    for (; rows > 0; --rows, to += toStride, from += fromStride) {
        if constexpr (Kind == Kernels::Put) {
            std::memcpy(to, from, kRow);
        } else {
            using Vector = std::conditional_t<sizeof(Sample) == 1, Samples, Lanes>;
            for (int x = 0; x < Width; x += kAtOnce / int{sizeof(Sample)}) {
                const Vector both =
                    mean(loadStart<Vector, kAtOnce>(to + x), loadStart<Vector, kAtOnce>(from + x));
                std::memcpy(to + x, &both, kAtOnce);
            }
        }
    }
}

template <typename Sample, Kernels::Operation Kind, int Size, int Position>
void predictLuma(std::uint8_t* toBytes, const std::uint8_t* fromBytes, std::ptrdiff_t toStride,
                 std::ptrdiff_t fromStride) {
    // Position counts along the row first: 6 means kX 2 and kY 1.
    constexpr int kX = Position % 4, kY = Position / 4;
    Sample* const to = samplesAt<Sample>(toBytes);
    const Sample* const from = samplesAt<Sample>(fromBytes);
    toStride = inSamples<Sample>(toStride);
    fromStride = inSamples<Sample>(fromStride);
    // Size is 8 or 16, so groups of eight fill a row exactly. What lanesAt returns is rounded and
    // shifted, but not clamped before put().
    const auto putAll = [&](auto&& lanesAt) {
        for (int y = 0; y < Size; ++y)
            for (int x = 0; x < Size; x += 8) put<Kind>(lanesAt(x, y), to + y * toStride + x);
    };
    if constexpr (Position == 0) {
        predictStill<Kind, Size>(to, from, toStride, fromStride, Size);
    } else if constexpr (kX == 0 || kY == 0) {
        // One of kX and kY is 0 here, so their sum is the fraction and step the way it lies.
        const std::ptrdiff_t step = kX ? 1 : fromStride;
        putAll([&](int x, int y) {
            const Sample* const at = from + y * fromStride + x;
            if constexpr (kX + kY == 2) return (middle(at, step) + 4) >> 3;
            if constexpr ((kX + kY) % 2 != 0) return quarter<kX + kY, 7>(at, step);
        });
    } else {
        // First what lies in the middle of one way: along the rows, unless that way has the quarters.
        constexpr bool kIsDiagonal = kX % 2 && kY % 2, kIsDownFirst = kX % 2 && !kIsDiagonal;
        // The second pass reads up to 2 places before the block and 3 behind it. The stride leaves
        // room for storing eight at once: with Size 8, rows made from -2 on are stored at -2 and 6
        // and end at 13, which is 16 places.
        constexpr int kBefore = 2, kBehind = 3, kStride = Size + 8;
        constexpr int kLeft = kIsDownFirst ? kBefore : 0, kUpper = kIsDownFirst ? 0 : kBefore;
        alignas(16) std::int16_t middles[(kBefore + Size + kBehind) * kStride];
        // The block grows along the way of the second pass, and not along that of the first.
        for (int y = -kUpper; y < Size + (kIsDownFirst ? 0 : kBehind); ++y)
            for (int x = -kLeft; x < Size + (kIsDownFirst ? kBehind : 0); x += 8)
                storeLanes(middle(from + y * fromStride + x, kIsDownFirst ? fromStride : 1),
                           middles + (y + kUpper) * kStride + x + kLeft);
        // The whole sample closest to the position: for kX 3 and kY 1, the one to the right in the
        // same row.
        const Sample* const nearest = from + (kX == 3) + (kY == 3 ? fromStride : 0);
        putAll([&](int x, int y) {
            const std::int16_t* const at = middles + (y + kUpper) * kStride + x + kLeft;
            // The second pass goes the way the first one didn't. Middles are kept unrounded at
            // eight times their value, so rounding happens once: the divisor is 8 * 8 = 64 for two
            // middles, 8 * 8 + 64 = 128 with the nearest sample, and 8 * 128 = 1024 for quarters.
            constexpr int kStep = kIsDownFirst ? 1 : kStride;
            if constexpr (kX == 2 && kY == 2)
                return weighted<6>(
                    {loadLanes(at - kStep), loadLanes(at), loadLanes(at + kStep), loadLanes(at + 2 * kStep)},
                    {-1, 5, 5, -1});
            // At quarters of both ways: half from the middle of four samples, half from the nearest one.
            if constexpr (kIsDiagonal)
                return weighted<7>({loadLanes(at - kStep), loadLanes(at), loadLanes(at + kStep),
                                    loadLanes(at + 2 * kStep), loadLanes(nearest + y * fromStride + x)},
                                   {-1, 5, 5, -1, 64});
            if constexpr (kX == 2 && kY % 2) return quarter<kY, 10>(at, kStep);
            if constexpr (kIsDownFirst) return quarter<kX, 10>(at, kStep);
        });
    }
}

// Eight samples of chroma side by side: of one plane, or four of each.
template <typename Sample, int Width>
struct ChromaRow {
    // 1 for a width of 8; 2 for a width of 4, where both planes share one vector and are worked
    // out together.
    static constexpr int kPlanes = 8 / Width;
    using Sums __attribute__((vector_size(16))) = std::uint16_t;

    std::array<Sample*, kPlanes> at;

    Sums load(std::ptrdiff_t offset) const {
        if constexpr (kPlanes == 1) {
            return reinterpret_cast<Sums>(loadLanes(at[0] + offset));
        } else {
            // The first plane fills lanes 0 to 3, the second 4 to 7. store() takes them apart in
            // the same order.
            alignas(16) std::remove_const_t<Sample> samples[8];
            for (int i = 0; i < kPlanes; ++i)
                std::memcpy(samples + Width * i, at[i] + offset, Width * sizeof(Sample));
            return reinterpret_cast<Sums>(loadLanes(samples));
        }
    }
    void store(Sums sums) const {
        if constexpr (kPlanes == 1) {
            storeLanes(reinterpret_cast<Lanes>(sums), at[0]);
        } else {
            // By way of a buffer, since storing the whole vector would write over four samples to
            // the right of the block.
            Sample samples[8];
            storeLanes(reinterpret_cast<Lanes>(sums), samples);
            for (int i = 0; i < kPlanes; ++i) std::memcpy(at[i], samples + Width * i, Width * sizeof(Sample));
        }
    }
    void step(std::ptrdiff_t stride) {
        for (Sample*& each : at) each += stride;
    }
};

template <Kernels::Operation Kind, typename Sample, int Width>
void predictRows(ChromaRow<Sample, Width> to, ChromaRow<const Sample, Width> from, std::ptrdiff_t toStride,
                 std::ptrdiff_t fromStride, int rows, int x, int y) {
    using Sums = typename ChromaRow<Sample, Width>::Sums;
    const auto put = [&](Sums sums) {
        if constexpr (Kind == Kernels::Average) sums = (to.load(0) + sums + 1) >> 1;
        to.store(sums);
        to.step(toStride);
    };
    // Weights are 64 together: even of 10 bits the sums fit 16.
    const auto times = [](Sums sums, int weight) { return sums * static_cast<std::uint16_t>(weight); };
    // Loads the sample to the right even when x is 0, and the loop below reads one row more than
    // it writes. The source must have both.
    const auto across = [&] { return times(from.load(0), 8 - x) + times(from.load(1), x); };
    // Each blended row serves twice, first as the lower and then as the upper one.
    Sums above = across();
    for (; rows > 0; --rows) {
        from.step(fromStride);
        const Sums below = across();
        // For x 2 and y 4, samples 10 and 18 over 26 and 34 give 96 and 224, then (384 + 896 + 32)
        // >> 6 = 20. No weight is negative, so nothing needs clamping. The largest sum with 10
        // bits is 64 * 1023 + 32 = 65504.
        put((times(above, 8 - y) + times(below, y) + 32) >> 6);
        above = below;
    }
}

template <typename Sample, Kernels::Operation Kind, int Width>
void predictChroma(const std::array<std::uint8_t*, 2>& to, const std::array<const std::uint8_t*, 2>& from,
                   std::ptrdiff_t toStride, std::ptrdiff_t fromStride, int rows, int x, int y) {
    toStride = inSamples<Sample>(toStride);
    fromStride = inSamples<Sample>(fromStride);
    const std::array toPlanes{samplesAt<Sample>(to[0]), samplesAt<Sample>(to[1])};
    const std::array fromPlanes{samplesAt<Sample>(from[0]), samplesAt<Sample>(from[1])};
    // A vector to whole samples needs no blending, and copying doesn't read the extra row and
    // column that predictRows does.
    if (x == 0 && y == 0) {
        for (std::size_t i = 0; i < 2; ++i)
            predictStill<Kind, Width>(toPlanes[i], fromPlanes[i], toStride, fromStride, rows);
    } else if constexpr (Width == 4) {
        predictRows<Kind, Sample, Width>({toPlanes}, {fromPlanes}, toStride, fromStride, rows, x, y);
    } else {
        for (std::size_t i = 0; i < 2; ++i)
            predictRows<Kind, Sample, Width>({{toPlanes[i]}}, {{fromPlanes[i]}}, toStride, fromStride, rows,
                                             x, y);
    }
}

template <typename Sample>
void copyPart(std::uint8_t* to, std::ptrdiff_t toStride, const Plane& from, int x, int y, int columns,
              int rows) {
    // An empty plane has no edge to repeat, and std::clamp needs an upper end that isn't below the
    // lower one. The target stays as it was.
    if (from.width <= 0 || from.height <= 0) return;
    for (int row = 0; row < rows; ++row, to += toStride) {
        const std::uint8_t* const line = from.data + from.stride * std::clamp(y + row, 0, from.height - 1);
        copyWithEdges(samplesAt<Sample>(line), from.width, x, columns, samplesAt<Sample>(to));
    }
}

template <typename Sample>
Sample between(const Sample* at, std::ptrdiff_t step) {
    // The weights 9, 9, -1 and -1 make 16. Between 100 and 200, with the same two values further
    // out, this is (2700 - 300 + 8) >> 4 = 150. Next to sharp edges the sum can leave the range,
    // hence the clipping.
    return clipped<Sample>((9 * (at[0] + at[step]) - at[-step] - at[2 * step] + 8) >> 4);
}

template <typename Sample, int Width>
void enlarge(std::uint8_t* toBytes, const std::uint8_t* fromBytes, std::ptrdiff_t toStride,
             std::ptrdiff_t fromStride, int rows) {
    // Width and rows measure the source. Three more columns are kept, one to the left and two to
    // the right, because between() reads that far in the second pass.
    constexpr int kMostRows = 8, kWide = Width + 3;
    // tall holds eight source rows. A larger block is turned away before anything is written.
    if (rows > kMostRows) return;
    const Sample* from = samplesAt<Sample>(fromBytes) - 1;
    fromStride = inSamples<Sample>(fromStride);
    Sample tall[2 * kMostRows][kWide];
    for (int y = 0; y < rows; ++y, from += fromStride)
        for (int x = 0; x < kWide; ++x) {
            tall[2 * y][x] = from[x];
            // Reads one row above and two below, so the source must have these around the block.
            tall[2 * y + 1][x] = between(from + x, fromStride);
        }
    // toStride is still in bytes, unlike fromStride, as it moves a pointer to bytes.
    for (int y = 0; y < 2 * rows; ++y, toBytes += toStride) {
        Sample* const to = samplesAt<Sample>(toBytes);
        for (int x = 0; x < Width; ++x) {
            // Column 0 of tall is the left neighbour, so source sample x stands at x + 1.
            to[2 * x] = tall[y][x + 1];
            to[2 * x + 1] = between(&tall[y][x + 1], 1);
        }
    }
}

template <typename Sample, Kernels::Operation Kind>
void setOperation(Kernels& kernels, platform::Processor processor) {
    // One kernel is made for each of the 16 positions, so a caller finds it at 4 * (quarters down)
    // + (quarters across).
    [&]<std::size_t... Position>(std::index_sequence<Position...>) {
        kernels.luma[Kind][Kernels::Luma16x16] = {
            platform::versionFor<predictLuma<Sample, Kind, 16, int{Position}>>(processor)...};
        kernels.luma[Kind][Kernels::Luma8x8] = {
            platform::versionFor<predictLuma<Sample, Kind, 8, int{Position}>>(processor)...};
    }
    (std::make_index_sequence<16>());
    // Index 0 is for blocks 8 wide, index 1 for those 4 wide.
    kernels.chroma[Kind] = {platform::versionFor<predictChroma<Sample, Kind, 8>>(processor),
                            platform::versionFor<predictChroma<Sample, Kind, 4>>(processor)};
}

}  // namespace

template <typename Sample>
void setPredictionKernels(Kernels& kernels, platform::Processor processor) {
    setOperation<Sample, Kernels::Put>(kernels, processor);
    setOperation<Sample, Kernels::Average>(kernels, processor);
    // Entered as it is, while the others are picked by processor.
    kernels.copyWithEdges = copyPart<Sample>;
    kernels.enlargeLuma = platform::versionFor<enlarge<Sample, 8>>(processor);
    kernels.enlargeChroma = platform::versionFor<enlarge<Sample, 4>>(processor);
}
// The template is defined in a source file, so both types of sample have to be made here for other
// files to link to.
template void setPredictionKernels<std::uint8_t>(Kernels&, platform::Processor);
template void setPredictionKernels<std::uint16_t>(Kernels&, platform::Processor);

}  // namespace codecs::svac
