#pragma once

#include <array>
#include <cstdint>

#include "codecs/video/svac2/Transform.h"

namespace codecs::svac2 {

// Figures of the format.

// [transform size][chroma][inter][band][context][node]; contexts 3 to 5 of band 0 don't exist.
extern const std::array<std::uint8_t, 1728> kDefaultCoefficientProbabilities;
// Those of the eight decisions on levels above 1, by the probability that a level is 1.
extern const std::array<std::uint8_t, 256 * 8> kTailProbabilities;

extern const std::array<std::int16_t, 256> kDcQuantisers;
extern const std::array<std::int16_t, 256> kAcQuantisers;

// In which order the coefficients of a block come.
struct ScanPlace {
    std::uint16_t at;                         // row by row
    std::array<std::uint16_t, 2> neighbours;  // places before it, which its probabilities depend on,
    std::uint16_t band;                       // as they do on how far the scan has come
};
const ScanPlace* scanOf(TransformSize size, TransformType type);

}  // namespace codecs::svac2
