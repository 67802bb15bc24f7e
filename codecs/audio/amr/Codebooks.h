#pragma once

#include "codecs/audio/FixedPoint.h"

// What the indices in AMR frames stand for. Rows lie one behind the other.
namespace codecs::amr {

using fixed::Word16;

// Line spectral frequencies, as differences from what was foretold. All modes but 12.2 kbit/s have three
// pieces of 3, 3 and 4 frequencies.
extern const Word16 kLow[256 * 3];
extern const Word16 kLow795[512 * 3];
extern const Word16 kMiddle[512 * 3];
extern const Word16 kHigh[512 * 4];
extern const Word16 kHigh515[128 * 4];
// 12.2 kbit/s has five pieces: two frequencies in the middle of the frame, and the same two at its end.
extern const Word16 kPair1[128 * 4];
extern const Word16 kPair2[256 * 4];
extern const Word16 kPair3[256 * 4];
extern const Word16 kPair4[256 * 4];
extern const Word16 kPair5[64 * 4];

// Both gains in one index: of the past, of the pulses, and the latter as logarithms: of the base 2, and in
// decibels.
extern const Word16 kGainsHigh[128 * 4];
extern const Word16 kGainsLow[64 * 4];
// For 4.75 kbit/s: both gains of a subframe, then those of the next one.
extern const Word16 kGains475[256 * 4];
// Each gain with an index of its own.
extern const Word16 kPitchGains[16];
extern const Word16 kCodeGains[32 * 3];  // with the same logarithms

}  // namespace codecs::amr
