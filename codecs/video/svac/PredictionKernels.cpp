// Motion compensation, copies over the edge of a plane, and pictures made twice as large.
#include <cstring>
#include <utility>

#include "codecs/video/EdgeCopy.h"
#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

// What stands so many quarters of the way from one sample to the next, not yet divided.
template <int Quarters, typename Value>
int interpolated(const Value* at, std::ptrdiff_t step) {
    if constexpr (Quarters == 0) return at[0];
    if constexpr (Quarters == 1)
        return 96 * at[0] + 42 * at[step] - 7 * at[2 * step] - 2 * at[-step] - at[-2 * step];
    if constexpr (Quarters == 2) return 5 * (at[0] + at[step]) - at[-step] - at[2 * step];
    if constexpr (Quarters == 3)
        return 42 * at[0] + 96 * at[step] - 7 * at[-step] - 2 * at[2 * step] - at[3 * step];
}
constexpr int shiftOf(int quarters) { return quarters == 0 ? 0 : quarters == 2 ? 3 : 7; }

template <Kernels::Operation Kind, typename Sample>
void store(Sample& to, Sample sample) {
    to = Kind == Kernels::Put ? sample : static_cast<Sample>((to + sample + 1) >> 1);
}

template <typename Sample, Kernels::Operation Kind, int Size, int Position>
void predictLuma(std::uint8_t* toBytes, const std::uint8_t* fromBytes, std::ptrdiff_t toStride,
                 std::ptrdiff_t fromStride) {
    constexpr int kX = Position % 4, kY = Position / 4;
    Sample* __restrict to = samplesAt<Sample>(toBytes);
    const Sample* __restrict from = samplesAt<Sample>(fromBytes);
    toStride = inSamples<Sample>(toStride);
    fromStride = inSamples<Sample>(fromStride);
    if constexpr (kX == 0 || kY == 0) {
        constexpr int kShift = shiftOf(kX + kY), kHalf = kShift ? 1 << (kShift - 1) : 0;
        const std::ptrdiff_t step = kX ? 1 : fromStride;
        for (int y = 0; y < Size; ++y, to += toStride, from += fromStride)
            for (int x = 0; x < Size; ++x)
                store<Kind>(to[x],
                            clipped<Sample>((interpolated<kX + kY>(from + x, step) + kHalf) >> kShift));
    } else {
        // At quarters of both ways: half from the middle of four samples, half from the nearest one.
        constexpr bool kIsDiagonal = kX % 2 && kY % 2;
        constexpr int kAcross = kIsDiagonal ? 2 : kX, kDown = kIsDiagonal ? 2 : kY;
        constexpr int kShift = kIsDiagonal ? 7 : shiftOf(kAcross) + shiftOf(kDown), kHalf = 1 << (kShift - 1);
        constexpr int kBefore = 2, kRows = Size + 5;
        alignas(32) int sums[kRows * Size];
        const Sample* row = from - kBefore * fromStride;
        for (int y = 0; y < kRows; ++y, row += fromStride)
            for (int x = 0; x < Size; ++x) sums[y * Size + x] = interpolated<kAcross>(row + x, 1);
        const Sample* const nearest = from + (kX == 3) + (kY == 3 ? fromStride : 0);
        for (int y = 0; y < Size; ++y, to += toStride)
            for (int x = 0; x < Size; ++x) {
                int sum = interpolated<kDown>(sums + (y + kBefore) * Size + x, Size) + kHalf;
                if constexpr (kIsDiagonal) sum += 64 * nearest[y * fromStride + x];
                store<Kind>(to[x], clipped<Sample>(sum >> kShift));
            }
    }
}

template <typename Sample, Kernels::Operation Kind, int Width>
void predictChroma(std::uint8_t* toBytes, const std::uint8_t* fromBytes, std::ptrdiff_t toStride,
                   std::ptrdiff_t fromStride, int rows, int x, int y) {
    Sample* __restrict to = samplesAt<Sample>(toBytes);
    const Sample* __restrict from = samplesAt<Sample>(fromBytes);
    toStride = inSamples<Sample>(toStride);
    fromStride = inSamples<Sample>(fromStride);
    if (x == 0 && y == 0) {  // most of a scene stands still
        for (; rows > 0; --rows, to += toStride, from += fromStride)
            for (int i = 0; i < Width; ++i) store<Kind>(to[i], from[i]);
        return;
    }
    // Weights are 64 together: even of 10 bits the sums fit 16.
    using Sums __attribute__((vector_size(2 * Width))) = std::uint16_t;
    using Samples __attribute__((vector_size(sizeof(Sample) * Width))) = Sample;
    const auto weighted = [](int weight, const Sample* at) {
        Samples samples;
        std::memcpy(&samples, at, sizeof samples);
        return __builtin_convertvector(samples, Sums) * static_cast<std::uint16_t>(weight);
    };
    // Samples without weight may not be there.
    const std::ptrdiff_t right = x ? 1 : 0, below = y ? fromStride : 0;
    for (; rows > 0; --rows, to += toStride, from += fromStride) {
        const Sums sums = weighted((8 - x) * (8 - y), from) + weighted(x * (8 - y), from + right) +
                          weighted((8 - x) * y, from + below) + weighted(x * y, from + below + right);
        Sums result = (sums + 32) >> 6;
        if constexpr (Kind == Kernels::Average) result = (weighted(1, to) + result + 1) >> 1;
        const Samples samples = __builtin_convertvector(result, Samples);
        std::memcpy(to, &samples, sizeof samples);
    }
}

template <typename Sample>
void copyPart(std::uint8_t* to, std::ptrdiff_t toStride, const Plane& from, int x, int y, int columns,
              int rows) {
    if (from.width <= 0 || from.height <= 0) return;
    for (int row = 0; row < rows; ++row, to += toStride) {
        const std::uint8_t* const line = from.data + from.stride * std::clamp(y + row, 0, from.height - 1);
        copyWithEdges(samplesAt<Sample>(line), from.width, x, columns, samplesAt<Sample>(to));
    }
}

template <typename Sample>
Sample between(const Sample* at, std::ptrdiff_t step) {
    return clipped<Sample>((9 * (at[0] + at[step]) - at[-step] - at[2 * step] + 8) >> 4);
}

template <typename Sample, int Width>
void enlarge(std::uint8_t* toBytes, const std::uint8_t* fromBytes, std::ptrdiff_t toStride,
             std::ptrdiff_t fromStride, int rows) {
    constexpr int kMostRows = 8, kWide = Width + 3;
    if (rows > kMostRows) return;
    const Sample* from = samplesAt<Sample>(fromBytes) - 1;
    fromStride = inSamples<Sample>(fromStride);
    Sample tall[2 * kMostRows][kWide];
    for (int y = 0; y < rows; ++y, from += fromStride)
        for (int x = 0; x < kWide; ++x) {
            tall[2 * y][x] = from[x];
            tall[2 * y + 1][x] = between(from + x, fromStride);
        }
    for (int y = 0; y < 2 * rows; ++y, toBytes += toStride) {
        Sample* const to = samplesAt<Sample>(toBytes);
        for (int x = 0; x < Width; ++x) {
            to[2 * x] = tall[y][x + 1];
            to[2 * x + 1] = between(&tall[y][x + 1], 1);
        }
    }
}

template <typename Sample, Kernels::Operation Kind>
void setOperation(Kernels& kernels, Processor processor) {
    [&]<std::size_t... Position>(std::index_sequence<Position...>) {
        kernels.luma[Kind][Kernels::Luma16x16] = {
            versionFor<predictLuma<Sample, Kind, 16, int{Position}>>(processor)...};
        kernels.luma[Kind][Kernels::Luma8x8] = {
            versionFor<predictLuma<Sample, Kind, 8, int{Position}>>(processor)...};
    }
    (std::make_index_sequence<16>());
    kernels.chroma[Kind] = {versionFor<predictChroma<Sample, Kind, 8>>(processor),
                            versionFor<predictChroma<Sample, Kind, 4>>(processor)};
}

}  // namespace

template <typename Sample>
void setPredictionKernels(Kernels& kernels, Processor processor) {
    setOperation<Sample, Kernels::Put>(kernels, processor);
    setOperation<Sample, Kernels::Average>(kernels, processor);
    kernels.copyWithEdges = copyPart<Sample>;
    kernels.enlargeLuma = versionFor<enlarge<Sample, 8>>(processor);
    kernels.enlargeChroma = versionFor<enlarge<Sample, 4>>(processor);
}
template void setPredictionKernels<std::uint8_t>(Kernels&, Processor);
template void setPredictionKernels<std::uint16_t>(Kernels&, Processor);

}  // namespace codecs::svac
