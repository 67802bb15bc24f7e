#pragma once

#include "codecs/audio/Acelp.h"

namespace codecs::g729 {

// Makes decoded speech clearer: stresses its pitch and its formants, where the ear hears no noise, and keeps
// it as loud as it was.
class PostFilter {
public:
    // One subframe. Reads the 10 samples before it. The lag is a whole one near the pitch.
    void filter(const acelp::Filter& filter, const acelp::Word16* speech, int lag, bool isSpeech,
                acelp::Word16* out);

private:
    void stressPitch(int lag, acelp::Word16* out);
    void stressFormants(const acelp::Filter& numerator, const acelp::Filter& denominator, acelp::Word16* out);
    void keepLoudness(const acelp::Word16* speech, acelp::Word16* out);

    // Reaches back by the longest lag, which may be a third short of one more, another sample for the search
    // around it, and half of the longest filter between two samples.
    static constexpr int kPast = acelp::kMaxLag + 2 + 8;
    std::array<acelp::Word16, kPast + acelp::kSubframe> residual_{};
    std::array<acelp::Word16, acelp::kOrder + acelp::kSubframe> formants_{};
    acelp::Word16 gain_ = 16384;
};

}  // namespace codecs::g729
