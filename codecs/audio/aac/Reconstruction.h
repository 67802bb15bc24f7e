#pragma once

#include <cstdint>

#include "codecs/audio/aac/RawBlock.h"

namespace codecs::aac {

// Turns the quantised lines of a block into spectra, with kPlaces binary places: scales, noise in place of
// bands that hold only its energy, what the two channels of a pair share, and temporal noise shaping with
// filters of up to mostOrder coefficients. `seed` goes on from block to block.
void reconstruct(RawBlock& block, const Rate& rate, int mostOrder, std::uint32_t& seed);

}  // namespace codecs::aac
