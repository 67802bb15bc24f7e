#pragma once

#include <optional>
#include <span>

#include "codecs/audio/amr/Spectrum.h"

namespace codecs::amr {

// Stresses the formants of decoded speech, where the ear hears no noise, and keeps it as loud as it was.
class PostFilter {
public:
    // A frame. Reads the 10 samples before it.
    void filter(Mode mode, const Filters& filters, const Word16* speech, Word16* out);

private:
    void keepLoudness(const Word16* speech, Word16* out);

    std::array<Word16, acelp::kOrder> last_{};  // samples that came out of the formant filter
    Word16 lastResidual_ = 0;
    Word16 gain_ = 4096;
};

// What a subframe must be multiplied with to be as loud as another one; 4096 stands for 1. None for silence.
std::optional<Word16> gainTowards(const Word16* wanted, const Word16* signal);
inline Word16 amplified(Word16 sample, Word16 gain) {
    return fixed::extract_h(fixed::L_shl(fixed::L_mult(sample, gain), 3));
}

}  // namespace codecs::amr
