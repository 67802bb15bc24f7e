#pragma once

#include <array>
#include <cstdint>

// Figures of ITU-T G.723.1.
namespace codecs::g7231 {

extern const std::array<std::int16_t, 513> kCosine;  // of a full turn, with its first value at the end, too

// Line spectral pairs, as what is added to their prediction: three bands of 3, 3 and 4.
extern const std::array<std::array<std::array<std::int16_t, 4>, 256>, 3> kSpectrum;

// How many ways there are to place the pulses that are left behind a place: 6 pulses on 30 places.
extern const std::array<std::array<std::int32_t, 30>, 6> kPulsePlaces;
extern const std::array<std::int16_t, 24> kPulseGains;

// The filter through which the past comes back. Short pitches at 6.3 kbit/s have a table of their own.
extern const std::array<std::array<std::int16_t, 5>, 85> kPitchTaps85;
extern const std::array<std::array<std::int16_t, 5>, 170> kPitchTaps170;

// At 5.3 kbit/s pulses are repeated after so many samples more than the pitch, and by so much weaker.
struct Echo {
    std::int16_t delay;
    std::int16_t gain;
};
extern const std::array<Echo, 170> kEchoes;

}  // namespace codecs::g7231
