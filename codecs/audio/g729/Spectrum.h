#pragma once

#include "codecs/audio/Acelp.h"

namespace codecs::g729 {

// The spectrum of each frame, as line spectral pairs. Frames carry what a prediction from the last four of
// them missed.
class Spectrum {
public:
    // By the fields of a frame of speech: predictor and first codebook, second codebook of either half.
    acelp::Lsp speech(unsigned first, unsigned second);
    // By those of a frame of silence.
    acelp::Lsp silence(unsigned predictor, unsigned first, unsigned second);

private:
    struct Predictor;
    static const Predictor kPredictors[3];

    acelp::Lsp predict(const acelp::Lsp& missed, const Predictor& predictor);

    static constexpr acelp::Lsp kEven{2339, 4679, 7018, 9358, 11698, 14037, 16377, 18717, 21056, 23396};
    std::array<acelp::Lsp, 4> past_{kEven, kEven, kEven, kEven};  // newest first
};

}  // namespace codecs::g729
