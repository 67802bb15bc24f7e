#pragma once

#include <array>
#include <cstdint>
#include <span>

// Figures of ITU-T G.722.1. Every set of codes is complete.
namespace codecs {

struct PrefixCode {
    std::uint16_t bits = 0;
    std::uint8_t length = 0;  // 0: the symbol has no code
};

// How much louder a region is than the one below it: symbol 12 stands for the same. The last row serves all
// regions that have none of their own.
extern const std::array<std::array<PrefixCode, 24>, 13> kEnvelopeCodes;

// By category. A symbol holds the magnitudes of a few lines, the first one most significant.
extern const std::array<std::span<const PrefixCode>, 7> kVectorCodes;

// By category, in units of the region's standard deviation.
extern const std::array<std::array<float, 14>, 7> kMagnitudes;

}  // namespace codecs
