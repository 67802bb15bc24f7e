#pragma once

#include <array>
#include <cstdint>

#include "codecs/audio/aac/RawBlock.h"

namespace codecs::aac {

// From the spectra of one channel to its samples. Each frame ends in the next one.
class Filterbank {
public:
    // Writes kFrameLines little-endian samples of 16 bits, `step` bytes apart.
    void synthesize(const Channel& channel, std::uint8_t* pcm, int step);

private:
    std::array<std::int32_t, kFrameLines> overlap_{};
    bool wasKaiser_ = false;
};

}  // namespace codecs::aac
