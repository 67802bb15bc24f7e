// Smooths one edge between blocks.
#include "codecs/Lanes.h"
#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

constexpr int kStrong = 3;

// What belongs to each of eight lines.
struct Lines {
    // -1 in a lane lets its line change, 0 keeps it.
    Lanes areOn;
    // Only the weaker filter looks at them.
    Lanes limits;
};

// The lines side by side: all their first samples, then all their second ones, and so on. False: all stay as
// they are.
template <typename Sample, bool IsLuma>
bool smooth(Lanes (&samples)[8], int alpha, int beta, bool isStrong, const Lines& lines) {
    // This copies all eight, so the formulas below see unfiltered samples although set() writes to
    // `samples` in between.
    const auto [p3, p2, p1, p0, q0, q1, q2, q3] = samples;
    const auto areNear = [](Lanes a, Lanes b, int limit) { return distance(a, b) < allLanes(limit); };
    // A step of alpha or more across the edge, or of beta or more next to it, counts as picture
    // content and stays: with alpha 20, 100 beside 121 isn't touched.
    const Lanes areSmoothed =
        lines.areOn & areNear(p0, q0, alpha) & areNear(p1, p0, beta) & areNear(q1, q0, beta);
    if (!isAny(areSmoothed)) return false;
    const auto set = [&](int at, Lanes where, Lanes value) { samples[at] = where ? value : samples[at]; };
    Lanes areEvenP = areSmoothed & areNear(p2, p0, beta), areEvenQ = areSmoothed & areNear(q2, q0, beta);
    if (isStrong) {
        // The longer filter needs a small step, too: with alpha 40, less than 12. A side that
        // fails keeps the short result, which is why the long one is written second.
        const Lanes areFlat = areNear(p0, q0, (alpha >> 2) + 2);
        areEvenP &= areFlat;
        areEvenQ &= areFlat;
        set(3, areSmoothed, (2 * p1 + p0 + q1 + 2) >> 2);
        set(4, areSmoothed, (2 * q1 + q0 + p1 + 2) >> 2);
        set(3, areEvenP, (p2 + p1 + 3 * p0 + 2 * q0 + q1 + 4) >> 3);
        set(4, areEvenQ, (q2 + q1 + 3 * q0 + 2 * p0 + p1 + 4) >> 3);
        if constexpr (IsLuma) {
            set(2, areEvenP, (p2 + p1 + p0 + q0 + 2) >> 2);
            set(5, areEvenQ, (q2 + q1 + q0 + p0 + 2) >> 2);
            set(1, areEvenP, (2 * p3 + 2 * p2 + 2 * p1 + p0 + q0 + 4) >> 3);
            set(6, areEvenQ, (2 * q3 + 2 * q2 + 2 * q1 + q0 + p0 + 4) >> 3);
        }
        return true;
    }
    // The strong results are weighted means and can't leave the range of samples. A sum can, so it
    // is clamped.
    const auto moved = [](Lanes from, Lanes by) {
        return clampLanes(from + by, Lanes{}, allLanes(kLargest<Sample>));
    };
    const Lanes& limits = lines.limits;
    Lanes most = limits + 1;
    if constexpr (IsLuma) {
        // One more for each even side: a limit of 4 becomes 6 if both are.
        most = limits - areEvenP - areEvenQ;  // where that holds, it is -1
        // How far the mean of four samples around p1 lies from it: 10, 10, 10 and 18 around a 10
        // give 2.
        const Lanes p = (p3 + p2 + p0 + q0 - 4 * p1 + 2) >> 2, q = (q3 + q2 + p0 + q0 - 4 * q1 + 2) >> 2;
        set(2, areEvenP, moved(p1, clampLanes(p, -limits, limits)));
        set(5, areEvenQ, moved(q1, clampLanes(q, -limits, limits)));
    }
    // With 100 on one side and 108 on the other this is 28 >> 3 = 3: the edge becomes 103 and 105
    // if `most` allows it.
    const Lanes delta = clampLanes((4 * (q0 - p0) + (p1 - q1) + 4) >> 3, -most, most);
    set(3, areSmoothed, moved(p0, delta));
    set(4, areSmoothed, moved(q0, -delta));
    return true;
}

// Eight lines.
template <typename Sample, bool IsLuma, bool IsVertical>
void deblock(std::uint8_t* at, std::ptrdiff_t stride, int alpha, int beta, bool isStrong,
             const Lines& lines) {
    const std::ptrdiff_t row = inSamples<Sample>(stride);
    // `at` is the first sample behind the edge, and four on each side take part. Across a vertical
    // edge they lie along the rows, so transposing has to bring them into the same order.
    Sample* const first = samplesAt<Sample>(at) - 4 * (IsVertical ? 1 : row);
    Lanes samples[8];
    for (int i = 0; i < 8; ++i) samples[i] = loadLanes(first + i * row);
    if constexpr (IsVertical) transpose(samples);
    if (!smooth<Sample, IsLuma>(samples, alpha, beta, isStrong, lines)) return;
    if constexpr (IsVertical) transpose(samples);
    // All 64 samples are written, changed or not, so no other thread may write to them meanwhile.
    for (int i = 0; i < 8; ++i) storeLanes(samples[i], first + i * row);
}

template <typename Sample, bool IsVertical>
void deblockLuma(std::uint8_t* at, std::ptrdiff_t stride, int alpha, int beta,
                 const std::array<std::uint8_t, 2>& limits, const std::array<std::uint8_t, 2>& strengths) {
    for (std::size_t half = 0; half < 2; ++half) {
        if (strengths[half] != 0)
            deblock<Sample, true, IsVertical>(at, stride, alpha, beta, strengths[half] == kStrong,
                                              {allLanes(-1), allLanes(limits[half])});
        // Also behind a skipped half, or the second would be filtered in the place of the first.
        at += 8 * (IsVertical ? stride : std::ptrdiff_t{sizeof(Sample)});
    }
}

template <typename Sample, bool IsVertical>
void deblockChroma(const std::array<std::uint8_t*, 2>& planes, std::ptrdiff_t stride, int alpha, int beta,
                   const std::array<std::uint8_t, 2>& limits, const std::array<std::uint8_t, 2>& strengths) {
    const auto byHalf = [](const std::array<std::uint8_t, 2>& values) {
        constexpr Lanes kFirstHalf{-1, -1, -1, -1, 0, 0, 0, 0};
        return kFirstHalf ? allLanes(values[0]) : allLanes(values[1]);
    };
    // In chroma a half has only four lines, so masks put both into one call.
    const Lines lines{byHalf(strengths) != 0, byHalf(limits)};
    // One flag serves all eight lines: a strong edge must have kStrong in both halves.
    for (std::uint8_t* const at : planes)
        deblock<Sample, false, IsVertical>(at, stride, alpha, beta, strengths[0] == kStrong, lines);
}

}  // namespace

template <typename Sample>
void setDeblockingKernels(Kernels& kernels, platform::Processor processor) {
    // Horizontal edges first, vertical ones second.
    kernels.deblockLuma = {platform::versionFor<deblockLuma<Sample, false>>(processor),
                           platform::versionFor<deblockLuma<Sample, true>>(processor)};
    kernels.deblockChroma = {platform::versionFor<deblockChroma<Sample, false>>(processor),
                             platform::versionFor<deblockChroma<Sample, true>>(processor)};
}
template void setDeblockingKernels<std::uint8_t>(Kernels&, platform::Processor);
template void setDeblockingKernels<std::uint16_t>(Kernels&, platform::Processor);

}  // namespace codecs::svac
