#pragma once

#include "codecs/audio/Acelp.h"
#include "codecs/audio/amr/Frame.h"

namespace codecs::amr {

constexpr int kSubframes = 4;

using Frequencies = acelp::Lsp;  // 32768 stands for the sampling rate
using Filters = std::array<acelp::Filter, kSubframes>;

// Of usual speech: where decoders begin.
constexpr Frequencies kMeanFrequencies{1384, 2077, 3420, 5108, 6742, 8122, 9863, 11092, 12714, 13701};

acelp::Lsp toPairs(const Frequencies& frequencies);
Frequencies toFrequencies(const acelp::Lsp& pairs);
void keepApart(Frequencies& frequencies);

// The spectrum of each frame, and how it changes.
class Spectrum {
public:
    // By the first fields of a frame of speech; a bad one lets the last spectrum fade to an average one.
    Filters decode(Mode mode, const Word16* fields, bool isBad);
    // By those of a frame of a pause.
    static acelp::Lsp decodePause(const Word16* fields);
    // A pause has this spectrum now.
    void follow(const Frequencies& frequencies);

    const Frequencies& frequencies() const { return now_; }
    // Between the last frame and this one.
    Frequencies frequenciesOf(int subframe) const;

    // Of the last frames, as of the last call of remember.
    const Frequencies& average() const { return average_; }
    void remember();

private:
    acelp::Lsp decodeThreePieces(Mode mode, const Word16* fields, bool isBad);
    std::array<acelp::Lsp, 2> decodeFivePairs(const Word16* fields, bool isBad);

    Frequencies missed_{};  // by the last prediction
    Frequencies now_ = kMeanFrequencies;
    Frequencies before_ = kMeanFrequencies;
    Frequencies average_ = kMeanFrequencies;
    acelp::Lsp pairs_ = acelp::kStartPairs;
};

}  // namespace codecs::amr
