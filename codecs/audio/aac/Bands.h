#pragma once

#include <cstdint>
#include <span>

namespace codecs::aac {

constexpr int kFrameLines = 1024;  // of a spectrum, and samples of a frame
constexpr int kShortLines = 128;
constexpr int kWindows = kFrameLines / kShortLines;

// How a sampling rate divides spectra into bands.
struct Bands {
    std::span<const std::uint16_t> offsets;  // the first line of each band, and the end
    int tns = 0;                             // bands that temporal noise shaping may reach

    int count() const { return static_cast<int>(offsets.size()) - 1; }
};
struct Rate {
    int hertz = 0;
    Bands longBands;
    Bands shortBands;
    int predicted = 0;  // bands that a predictor may have
};

constexpr int kRates = 12;
// By the index that headers carry, below kRates.
const Rate& rateOf(int index);
// -1 for a rate that AAC doesn't have.
int rateIndexOf(int hertz);

}  // namespace codecs::aac
