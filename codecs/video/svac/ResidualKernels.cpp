// From levels to what is added to a prediction.
#include <cstring>

#include "codecs/video/svac/KernelSets.h"
#include "codecs/video/svac/ScaleTables.h"

namespace codecs::svac {
namespace {

// Turns pairs of run and level into coefficients, and those into differences that are added to a
// prediction. dequantise clears the block and scales each level into its place; addResidual
// transforms it one way, swaps rows and columns, transforms it the other way and adds the rounded
// result to the samples. Both rely on one layout, in which the first index is the frequency along
// a row. For each block dequantise has to run first, since addResidual reads the coefficients and
// doesn't clear them.
template <int Size>
void dequantise(std::span<const RunLevel> pairs, Coefficients& block, int quantiser, bool isFieldScan) {
    constexpr std::size_t kCount = Size * Size;
    const auto& scan = [&]() -> const std::uint8_t(&)[kCount] {
        if constexpr (Size == 4)
            return kScan4x4[isFieldScan];
        else
            return kScan8x8[isFieldScan];
    }();
    const auto& scale = (Size == 4 ? kScale4x4 : kScale8x8)[quantiser % 7];
    // Every seven steps the scale doubles: quantiser 23 takes entry 23 % 7 = 2 and shifts by 23 /
    // 7 = 3, which is times 8.
    const int shift = quantiser / 7;
    // One by one: GCC would call for a single instruction that takes longer to begin than to do it.
    using Eight __attribute__((vector_size(32), may_alias)) = std::int32_t;
    for (std::size_t i = 0; i < kCount; i += 8) {
        *reinterpret_cast<Eight*>(&block.values[i]) = Eight{};
        asm volatile("");
    }
    // Starts one place before the first, going round. The pairs are walked from last to first: in
    // a 4x4 block a run of 1 gives (15 + 1) % 16 = 0, and a run of 3 after it gives 3. The
    // remainder keeps runs that add up to too much within the scan.
    std::size_t position = kCount - 1;
    for (auto pair = pairs.rbegin(); pair != pairs.rend(); ++pair) {
        position = (position + pair->run) % kCount;
        const std::size_t place = scan[position], u = place / Size, v = place % Size;
        const int value = pair->level * scale[4 * (v % 4) + u % 4];
        // Shifted without a sign, so that bits pushed out at the top are dropped by rule.
        block.values[place] = static_cast<std::int32_t>(static_cast<std::uint32_t>(value) << shift);
    }
}

// One pass over all columns or rows of a block at once. Damaged streams may leave 32 bits.
using Wide = std::uint32_t;

// Even inputs make a half that reads the same from both ends, odd ones a half that changes its
// sign, so each pair of outputs is a sum and a difference. x0 alone gives 4 * x0 in all four.
void turn4(const Wide* x, Wide* y) {
    for (int i = 0; i < 4; ++i) {
        const Wide x0 = x[i], x1 = x[4 + i], x2 = x[8 + i], x3 = x[12 + i];
        const Wide e0 = 4 * (x0 + x2), e1 = 4 * (x0 - x2), o0 = 5 * x1 + 2 * x3, o1 = 2 * x1 - 5 * x3;
        y[i] = e0 + o0;
        y[4 + i] = e1 + o1;
        y[8 + i] = e1 - o1;
        y[12 + i] = e0 - o0;
    }
}
void turn8(const Wide* x, Wide* y) {
    for (int i = 0; i < 8; ++i) {
        const auto in = [&](int k) { return x[8 * k + i]; };
        const Wide s = 8 * (in(0) + in(4)), d = 8 * (in(0) - in(4));
        const Wide t = 10 * in(2) + 4 * in(6), u = 4 * in(2) - 10 * in(6);
        const Wide even[4] = {s + t, d + u, d - u, s - t};
        const Wide odd[4] = {
            12 * in(1) + 10 * in(3) + 6 * in(5) + 3 * in(7), 10 * in(1) - 3 * in(3) - 12 * in(5) - 6 * in(7),
            6 * in(1) - 12 * in(3) + 3 * in(5) + 10 * in(7), 3 * in(1) - 6 * in(3) + 10 * in(5) - 12 * in(7)};
        // Outputs k and 7 - k share their halves, as in turn4.
        for (int k = 0; k < 4; ++k) {
            y[8 * k + i] = even[k] + odd[k];
            y[8 * (7 - k) + i] = even[k] - odd[k];
        }
    }
}

template <typename Sample, int Size>
void addResidual(std::uint8_t* to, Coefficients& block, std::ptrdiff_t stride) {
    // For 4x4 a lone first coefficient of 64 becomes 64 * 4 * 4 = 1024, and (1024 + 512) >> 10 =
    // 1. For 8x8, 3 bits are dropped between the passes: 256 becomes 2048, 256, 2048, and (2048 +
    // 1024) >> 11 = 1.
    constexpr int kShift = Size == 4 ? 10 : 11;
    alignas(32) Wide values[Size * Size], columns[Size * Size];
    const auto turn = [](const Wide* x, Wide* y) { (Size == 4 ? turn4 : turn8)(x, y); };
    for (std::size_t i = 0; i < Size * Size; ++i) values[i] = static_cast<Wide>(block.values[i]);
    turn(values, columns);
    // Now columns[x * Size + v]; the other way round, rows can be made of it.
    for (int x = 0; x < Size; ++x)
        for (int v = 0; v < Size; ++v) {
            // Given its sign back before shifting, or negative values would turn into huge ones.
            const auto value = static_cast<std::int32_t>(columns[x * Size + v]);
            values[v * Size + x] = static_cast<Wide>(Size == 8 ? value >> 3 : value);
        }
    turn(values, columns);
    for (int y = 0; y < Size; ++y, to += stride)
        for (int x = 0; x < Size; ++x) {
            Sample& sample = samplesAt<Sample>(to)[x];
            const auto sum = static_cast<std::int32_t>(columns[y * Size + x] + (1 << (kShift - 1)));
            sample = clipped<Sample>(sample + (sum >> kShift));
        }
}

}  // namespace

template <typename Sample>
void setResidualKernels(Kernels& kernels, platform::Processor processor) {
    // Levels are scaled alike for both types of sample; the type matters when the residual is
    // added.
    kernels.dequantise8x8 = platform::versionFor<dequantise<8>>(processor);
    kernels.dequantise4x4 = platform::versionFor<dequantise<4>>(processor);
    kernels.addResidual8x8 = platform::versionFor<addResidual<Sample, 8>>(processor);
    kernels.addResidual4x4 = platform::versionFor<addResidual<Sample, 4>>(processor);
}
template void setResidualKernels<std::uint8_t>(Kernels&, platform::Processor);
template void setResidualKernels<std::uint16_t>(Kernels&, platform::Processor);

}  // namespace codecs::svac
