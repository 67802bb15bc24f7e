/*
 * Multiplies the samples of a buffer in place and holds each product within the range of its type.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>

namespace qzplay {

// Makes sound louder or softer, as far as its samples allow.
template <typename Sample>
void scaleSamples(std::span<std::uint8_t> pcm, double factor) {
    constexpr double kLowest = std::numeric_limits<Sample>::min();
    constexpr double kHighest = std::numeric_limits<Sample>::max();
    for (std::size_t at = 0; at + sizeof(Sample) <= pcm.size(); at += sizeof(Sample)) {
        Sample sample;
        std::memcpy(&sample, &pcm[at], sizeof(Sample));
        // At 16 bits, 20000 times 2 gives 32767. The cast cuts toward zero: -101 times 0.5 gives
        // -50.
        sample = static_cast<Sample>(std::clamp(sample * factor, kLowest, kHighest));
        std::memcpy(&pcm[at], &sample, sizeof(Sample));
    }
}

}  // namespace qzplay
