#pragma once

#include <array>

#include "codecs/audio/FixedPoint.h"

// What the decoders of AMR and G.729 share. Both filter an excitation into speech, subframe by subframe: a
// piece of the past excitation, one pitch period back, plus a few pulses, each with its own gain.
//
// Pointers to a signal reach into its past, where the comments say so.
namespace codecs::acelp {

using fixed::Halves;
using fixed::Word16;
using fixed::Word32;

constexpr int kOrder = 10;
constexpr int kSubframe = 40;
constexpr int kMaxLag = 143;
constexpr int kPastExcitation = kMaxLag + 11;  // the longest lag, and half of the filter between two samples

using Lsp = std::array<Word16, kOrder>;         // line spectral pairs or frequencies
using Filter = std::array<Word16, kOrder + 1>;  // coefficients; 4096 stands for 1
using Code = std::array<Word16, kSubframe>;     // pulses
using EnergyHistory = std::array<Word16, 4>;    // newest first

constexpr Lsp kStartPairs{30000, 26000, 21000, 15000, 8000, 0, -8000, -15000, -21000, -26000};

// From line spectral pairs, as cosines.
Filter toFilter(const Lsp& pairs);
Lsp halfWay(const Lsp& a, const Lsp& b);
// Each coefficient but the first one by its factor.
Filter weighted(const Filter& filter, const Lsp& factors);

// What the filter does not foretell of the signal. Reads the 10 samples before it.
void residual(const Filter& filter, const Word16* signal, Word16* out, int count);
// The reverse. Reads the 10 samples before out; both may be the same. True when anything was too loud.
bool synthesize(const Filter& filter, const Word16* excitation, Word16* out, int count);

// 40 samples of the excitation become those from one pitch lag back: whole samples, and -2 to 3 sixths more.
void repeatPast(Word16* excitation, int lag, int sixths);

// Pulses repeat with the pitch.
void sharpen(Code& code, int lag, Word16 factor);
// The excitation by its two parts and their gains; the sum is doubled `shift` times.
void mix(Word16* excitation, Word16 pitchGain, const Code& code, Word16 codeGain, int shift);

Word32 correlation(const Word16* a, const Word16* b, int count);
inline Word32 energy(const Word16* signal, int count) { return correlation(signal, signal, count); }

// From an entry of a table towards the next one, by the low 15 bits of x; 65536 times the figures.
Word32 between(const Word16* entry, Word32 x);

// Of the base 2: hi before and lo behind the point. 0 for what has none.
Halves logarithm(Word32 x);
Word32 powerOfTwo(int exponent, Word16 fraction);
// 2^30 / sqrt(x); the largest value below 2^30 for 0 and less.
Word32 inverseRoot(Word32 x);

// The logarithm of the gain that the pulses should have by the energies before: hi before and lo behind the
// point. The codecs differ in the mean energy and, a little, in the constant that makes a logarithm of it.
Halves predictGain(const Code& code, const EnergyHistory& past, Word32 mean, Word16 perDecibel);

// Takes away what lies below speech, and doubles the signal.
class HighPass {
public:
    void filter(Word16* signal, int count);

private:
    std::array<Word16, 2> in_{};  // newest first
    std::array<Halves, 2> out_{};
};

}  // namespace codecs::acelp
