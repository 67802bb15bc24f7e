// Smooths one edge between blocks.
#include <cstdlib>

#include "codecs/video/svac/KernelSets.h"

namespace codecs::svac {
namespace {

struct Limits {
    int alpha, beta;
    bool isNear(int a, int b) const { return std::abs(a - b) < beta; }
};

// q0 is the first sample behind the edge.
template <typename Sample, bool IsLuma>
void smoothStrongly(Sample* q0, std::ptrdiff_t step, const Limits& limits) {
    const int p3 = IsLuma ? q0[-4 * step] : 0, p2 = q0[-3 * step], p1 = q0[-2 * step], p0 = q0[-step];
    const int q = q0[0], q1 = q0[step], q2 = q0[2 * step], q3 = IsLuma ? q0[3 * step] : 0;
    const bool isFlat = std::abs(p0 - q) < (limits.alpha >> 2) + 2;
    const auto set = [&](int place, int value) { q0[place * step] = static_cast<Sample>(value); };
    if (isFlat && limits.isNear(p2, p0)) {
        set(-1, (p2 + p1 + 3 * p0 + 2 * q + q1 + 4) >> 3);
        if constexpr (IsLuma) {
            set(-2, (p2 + p1 + p0 + q + 2) >> 2);
            set(-3, (2 * p3 + 2 * p2 + 2 * p1 + p0 + q + 4) >> 3);
        }
    } else {
        set(-1, (2 * p1 + p0 + q1 + 2) >> 2);
    }
    if (isFlat && limits.isNear(q2, q)) {
        set(0, (q2 + q1 + 3 * q + 2 * p0 + p1 + 4) >> 3);
        if constexpr (IsLuma) {
            set(1, (q2 + q1 + q + p0 + 2) >> 2);
            set(2, (2 * q3 + 2 * q2 + 2 * q1 + q + p0 + 4) >> 3);
        }
    } else {
        set(0, (2 * q1 + q + p1 + 2) >> 2);
    }
}

template <typename Sample, bool IsLuma>
void smooth(Sample* q0, std::ptrdiff_t step, const Limits& limits, int limit) {
    const int p1 = q0[-2 * step], p0 = q0[-step], q = q0[0], q1 = q0[step];
    int most = limit + 1;
    if constexpr (IsLuma) {
        const int p3 = q0[-4 * step], p2 = q0[-3 * step], q2 = q0[2 * step], q3 = q0[3 * step];
        const bool isNearP = limits.isNear(p2, p0), isNearQ = limits.isNear(q2, q);
        most = limit + isNearP + isNearQ;
        if (isNearP)
            q0[-2 * step] =
                clipped<Sample>(p1 + std::clamp((p3 + p2 + p0 + q - 4 * p1 + 2) >> 2, -limit, limit));
        if (isNearQ)
            q0[step] = clipped<Sample>(q1 + std::clamp((q3 + q2 + p0 + q - 4 * q1 + 2) >> 2, -limit, limit));
    }
    const int delta = std::clamp((4 * (q - p0) + (p1 - q1) + 4) >> 3, -most, most);
    q0[-step] = clipped<Sample>(p0 + delta);
    q0[0] = clipped<Sample>(q - delta);
}

template <typename Sample, bool IsLuma, bool IsVertical>
void deblock(std::uint8_t* at, std::ptrdiff_t stride, int alpha, int beta,
             const std::array<std::uint8_t, 2>& limits, const std::array<std::uint8_t, 2>& strengths) {
    constexpr int kStrong = 3, kLines = IsLuma ? 16 : 8;
    const std::ptrdiff_t row = inSamples<Sample>(stride), step = IsVertical ? 1 : row,
                         line = IsVertical ? row : 1;
    const Limits edge{alpha, beta};
    const bool isStrong = strengths[0] == kStrong;
    Sample* q0 = samplesAt<Sample>(at);
    for (int i = 0; i < kLines; ++i, q0 += line) {
        const std::size_t half = i >= kLines / 2;
        if (!isStrong && strengths[half] == 0) continue;
        const int p0 = q0[-step], q = q0[0];
        if (std::abs(p0 - q) >= alpha || !edge.isNear(q0[-2 * step], p0) || !edge.isNear(q0[step], q))
            continue;
        if (isStrong)
            smoothStrongly<Sample, IsLuma>(q0, step, edge);
        else
            smooth<Sample, IsLuma>(q0, step, edge, limits[half]);
    }
}

}  // namespace

template <typename Sample>
void setDeblockingKernels(Kernels& kernels) {
    kernels.deblock[Kernels::LumaVerticalEdge] = deblock<Sample, true, true>;
    kernels.deblock[Kernels::LumaHorizontalEdge] = deblock<Sample, true, false>;
    kernels.deblock[Kernels::ChromaVerticalEdge] = deblock<Sample, false, true>;
    kernels.deblock[Kernels::ChromaHorizontalEdge] = deblock<Sample, false, false>;
}
template void setDeblockingKernels<std::uint8_t>(Kernels&);
template void setDeblockingKernels<std::uint16_t>(Kernels&);

}  // namespace codecs::svac
