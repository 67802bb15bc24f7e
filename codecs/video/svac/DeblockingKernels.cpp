// Smooths one edge between blocks.
#include "codecs/Lanes.h"
#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

constexpr int kStrong = 3;

// What belongs to each of eight lines.
struct Lines {
    Lanes areOn;
    Lanes limits;
};

// The lines side by side: all their first samples, then all their second ones, and so on. False: all stay as
// they are.
template <typename Sample, bool IsLuma>
bool smooth(Lanes (&samples)[8], int alpha, int beta, bool isStrong, const Lines& lines) {
    const auto [p3, p2, p1, p0, q0, q1, q2, q3] = samples;
    const auto areNear = [](Lanes a, Lanes b, int limit) { return distance(a, b) < allLanes(limit); };
    const Lanes areSmoothed =
        lines.areOn & areNear(p0, q0, alpha) & areNear(p1, p0, beta) & areNear(q1, q0, beta);
    if (!isAny(areSmoothed)) return false;
    const auto set = [&](int at, Lanes where, Lanes value) { samples[at] = where ? value : samples[at]; };
    Lanes areEvenP = areSmoothed & areNear(p2, p0, beta), areEvenQ = areSmoothed & areNear(q2, q0, beta);
    if (isStrong) {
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
    const auto moved = [](Lanes from, Lanes by) {
        return clampLanes(from + by, Lanes{}, allLanes(kLargest<Sample>));
    };
    const Lanes& limits = lines.limits;
    Lanes most = limits + 1;
    if constexpr (IsLuma) {
        most = limits - areEvenP - areEvenQ;  // where that holds, it is -1
        const Lanes p = (p3 + p2 + p0 + q0 - 4 * p1 + 2) >> 2, q = (q3 + q2 + p0 + q0 - 4 * q1 + 2) >> 2;
        set(2, areEvenP, moved(p1, clampLanes(p, -limits, limits)));
        set(5, areEvenQ, moved(q1, clampLanes(q, -limits, limits)));
    }
    const Lanes delta = clampLanes((4 * (q0 - p0) + (p1 - q1) + 4) >> 3, -most, most);
    set(3, areSmoothed, moved(p0, delta));
    set(4, areSmoothed, moved(q0, -delta));
    return true;
}

template <typename Sample, bool IsLuma, bool IsVertical>
void deblock(std::uint8_t* at, std::ptrdiff_t stride, int alpha, int beta,
             const std::array<std::uint8_t, 2>& limits, const std::array<std::uint8_t, 2>& strengths) {
    const std::ptrdiff_t row = inSamples<Sample>(stride);
    const bool isStrong = strengths[0] == kStrong;
    // Of luma each half has eight lines, of chroma four.
    for (int part = 0; part < (IsLuma ? 2 : 1); ++part) {
        const auto byHalf = [part](int one, int other) {
            constexpr Lanes kFirstHalf{-1, -1, -1, -1, 0, 0, 0, 0};
            if (IsLuma) return allLanes(part == 0 ? one : other);
            return kFirstHalf ? allLanes(one) : allLanes(other);
        };
        const Lines lines{isStrong ? allLanes(-1) : byHalf(strengths[0], strengths[1]) != 0,
                          byHalf(limits[0], limits[1])};
        Sample* const first =
            samplesAt<Sample>(at) + 8 * part * (IsVertical ? row : 1) - 4 * (IsVertical ? 1 : row);
        Lanes samples[8];
        for (int i = 0; i < 8; ++i) samples[i] = loadLanes(first + i * row);
        if constexpr (IsVertical) transpose(samples);
        if (!smooth<Sample, IsLuma>(samples, alpha, beta, isStrong, lines)) continue;
        if constexpr (IsVertical) transpose(samples);
        for (int i = 0; i < 8; ++i) storeLanes(samples[i], first + i * row);
    }
}

}  // namespace

template <typename Sample>
void setDeblockingKernels(Kernels& kernels, platform::Processor processor) {
    kernels.deblock[Kernels::LumaVerticalEdge] = platform::versionFor<deblock<Sample, true, true>>(processor);
    kernels.deblock[Kernels::LumaHorizontalEdge] =
        platform::versionFor<deblock<Sample, true, false>>(processor);
    kernels.deblock[Kernels::ChromaVerticalEdge] =
        platform::versionFor<deblock<Sample, false, true>>(processor);
    kernels.deblock[Kernels::ChromaHorizontalEdge] =
        platform::versionFor<deblock<Sample, false, false>>(processor);
}
template void setDeblockingKernels<std::uint8_t>(Kernels&, platform::Processor);
template void setDeblockingKernels<std::uint16_t>(Kernels&, platform::Processor);

}  // namespace codecs::svac
