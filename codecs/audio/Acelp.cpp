/*
 * Fixed-point steps for rebuilding speech: toFilter() turns line spectral pairs into filter
 * coefficients, repeatPast() and mix() build the excitation in place, and synthesize() filters it
 * into sound, which residual() undoes. predictGain() estimates the gain of the pulses from their
 * energy and from earlier energies. Logarithm, power and inverse root share one scheme: normalise,
 * look up a table, and let between() interpolate. HighPass alone keeps state from call to call;
 * the other functions work on the caller's buffers, some of which need past samples in front of
 * the pointer.
 */
#include "codecs/audio/Acelp.h"

#include <cstddef>

namespace codecs::acelp {
namespace {

using namespace fixed;

// A sine over its argument under a window: how the samples around weigh, by their distance in sixths.
constexpr Word16 kInterpolation[61] = {
    29443, 28346, 25207, 20449, 14701, 8693, 3143, -1352, -4402, -5865, -5850, -4673, -2783,
    -672,  1211,  2536,  3130,  2991,  2259, 1170, 0,     -1001, -1652, -1868, -1666, -1147,
    -464,  218,   756,   1060,  1099,  904,  550,  135,   -245,  -514,  -634,  -602,  -451,
    -231,  0,     191,   308,   340,   296,  198,  78,    -36,   -120,  -163,  -165,  -132,
    -79,   -19,   34,    73,    91,    89,   70,   38,    0};

// Entry i is 32768 * log2(1 + i / 32): entry 16 is 19167, for 0.585. The last would be 32768,
// which a Word16 can't hold. It is there because between() also reads the entry after the chosen
// one.
constexpr Word16 kLogarithms[33] = {0,     1455,  2866,  4236,  5568,  6863,  8124,  9352,  10549,
                                    11716, 12855, 13967, 15054, 16117, 17156, 18172, 19167, 20142,
                                    21097, 22033, 22951, 23852, 24735, 25603, 26455, 27291, 28113,
                                    28922, 29716, 30497, 31266, 32023, 32767};

// Entry i is 16384 * 2^(i / 32): entry 16 is 23170, for 1.414.
constexpr Word16 kPowers[33] = {16384, 16743, 17109, 17484, 17867, 18258, 18658, 19066, 19484, 19911, 20347,
                                20792, 21247, 21713, 22188, 22674, 23170, 23678, 24196, 24726, 25268, 25821,
                                26386, 26964, 27554, 28158, 28774, 29405, 30048, 30706, 31379, 32066, 32767};

// Entry i is 32768 / sqrt(1 + i / 16), for arguments from 1 to 4: entry 16 is 23170, for 1 /
// sqrt(2), and entry 48 is 16384, for 1 / 2.
constexpr Word16 kInverseRoots[49] = {32767, 31790, 30894, 30070, 29309, 28602, 27945, 27330, 26755, 26214,
                                      25705, 25225, 24770, 24339, 23930, 23541, 23170, 22817, 22479, 22155,
                                      21845, 21548, 21263, 20988, 20724, 20470, 20225, 19988, 19760, 19539,
                                      19326, 19119, 18919, 18725, 18536, 18354, 18176, 18004, 17837, 17674,
                                      17515, 17361, 17211, 17064, 16921, 16782, 16646, 16514, 16384};

// The product of the five second-order polynomials that every other pair stands for.
std::array<Word32, 6> polynomial(const Word16* pairs) {
    // Multiplies factors 1 - 2qz + z^2, with 2^24 for 1. The products are symmetric, so the first
    // six coefficients are enough.
    std::array<Word32, 6> f{};
    f[0] = L_mult(4096, 2048);
    f[1] = L_msu(0, pairs[0], 512);
    for (std::size_t i = 2; i <= 5; ++i) {
        const Word16 pair = pairs[2 * (i - 1)];
        // The product so far is symmetric about its coefficient i - 1, so its coefficient i, not
        // stored yet, equals the one at i - 2.
        f[i] = f[i - 2];
        // Downwards, because each coefficient needs its two lower neighbours as they were before
        // this factor. For the same reason f[1] comes last.
        for (std::size_t j = i; j > 1; --j)
            f[j] = L_sub(L_add(f[j], f[j - 2]), L_shl(Mpy_32_16(L_Extract(f[j - 1]), pair), 1));
        f[1] = L_msu(f[1], pair, 512);
    }
    return f;
}

}  // namespace

Filter toFilter(const Lsp& pairs) {
    std::array<Word32, 6> sum = polynomial(&pairs[0]);
    std::array<Word32, 6> difference = polynomial(&pairs[1]);
    // Multiplies one polynomial by 1 + z and the other by 1 - z, downwards so that each step still
    // finds the old neighbour.
    for (std::size_t i = 5; i > 0; --i) {
        sum[i] = L_add(sum[i], sum[i - 1]);
        difference[i] = L_sub(difference[i], difference[i - 1]);
    }
    Filter filter{4096};
    for (std::size_t i = 1; i <= 5; ++i) {
        // 12 of the 13 bits lead from 2^24 to 4096 for 1, the last one halves the sum. As one
        // polynomial is symmetric and the other antisymmetric, their difference gives the mirrored
        // coefficient.
        filter[i] = extract_l(L_shr_r(L_add(sum[i], difference[i]), 13));
        filter[11 - i] = extract_l(L_shr_r(L_sub(sum[i], difference[i]), 13));
    }
    return filter;
}

Lsp halfWay(const Lsp& a, const Lsp& b) {
    Lsp middle;
    // Halving first keeps the sum within 16 bits, but drops the lowest bit of each: 3 and 5 give 1
    // + 2 = 3.
    for (std::size_t i = 0; i < middle.size(); ++i) middle[i] = add(shr(a[i], 1), shr(b[i], 1));
    return middle;
}

Filter weighted(const Filter& filter, const Lsp& factors) {
    Filter result{filter[0]};
    for (std::size_t i = 1; i < filter.size(); ++i) result[i] = round(L_mult(filter[i], factors[i - 1]));
    return result;
}

void residual(const Filter& filter, const Word16* signal, Word16* out, int count) {
    for (int i = 0; i < count; ++i) {
        Word32 sum = 0;
        for (int j = 0; j <= kOrder; ++j) sum = L_mac(sum, filter[j], signal[i - j]);
        // L_mac doubles, so with 4096 for 1 the sum is 2^13 times the signal. Three more bits
        // bring it to the upper half, which round() takes: 1000 * 4096 * 2 * 8 / 65536 = 1000.
        out[i] = round(L_shl(sum, 3));
    }
}

bool synthesize(const Filter& filter, const Word16* excitation, Word16* out, int count) {
    bool tooLoud = false;
    for (int i = 0; i < count; ++i) {
        Word32 sum = L_mult(excitation[i], filter[0], &tooLoud);
        // Reads back what this loop has just written. The loop goes on after an overflow, so out
        // is filled even when the result is true.
        for (int j = 1; j <= kOrder; ++j) sum = L_msu(sum, filter[j], out[i - j], &tooLoud);
        out[i] = round(L_shl(sum, 3, &tooLoud), &tooLoud);
    }
    return tooLoud;
}

void repeatPast(Word16* excitation, int lag, int sixths) {
    const Word16* past = excitation - lag;
    // The table wants a phase from 0 to 5 behind a whole sample. 2 sixths become phase 4 from one
    // sample earlier: that sample weighs by entry 4, the next one by entry 2.
    int phase = -sixths;
    if (phase < 0) {
        phase += 6;
        --past;
    }
    // With a lag shorter than a subframe, this reads samples written earlier in the same loop, so
    // the order matters. At most, lag + 10 samples before the start are read.
    for (int i = 0; i < kSubframe; ++i) {
        Word32 sum = 0;
        for (int tap = 0; tap < 10; ++tap) {
            sum = L_mac(sum, past[i - tap], kInterpolation[phase + 6 * tap]);
            sum = L_mac(sum, past[i + 1 + tap], kInterpolation[6 - phase + 6 * tap]);
        }
        excitation[i] = round(sum);
    }
}

void sharpen(Code& code, int lag, Word16 factor) {
    // Goes upwards over its own results: with a lag of 15, a pulse at 0 comes again at 15 by the
    // factor and at 30 by its square. A lag of 40 or more changes nothing.
    for (auto i = static_cast<std::size_t>(lag); i < code.size(); ++i)
        code[i] = add(code[i], mult(code[i - static_cast<std::size_t>(lag)], factor));
}

void mix(Word16* excitation, Word16 pitchGain, const Code& code, Word16 codeGain, int shift) {
    for (const Word16 pulse : code) {
        *excitation = round(L_shl(L_mac(L_mult(*excitation, pitchGain), pulse, codeGain), shift));
        ++excitation;
    }
}

Word32 correlation(const Word16* a, const Word16* b, int count) {
    // L_mac doubles each product, so the energy of 3 and 4 is 50, not 25.
    Word32 sum = 0;
    for (int i = 0; i < count; ++i) sum = L_mac(sum, a[i], b[i]);
    return sum;
}

Word32 between(const Word16* entry, Word32 x) {
    const auto offset = static_cast<Word16>(x & 0x7FFF);
    return L_msu(L_deposit_h(entry[0]), sub(entry[0], entry[1]), offset);
}

Halves logarithm(Word32 x) {
    if (x <= 0) return {0, 0};
    const int shift = norm_l(x);
    const Word32 mantissa = L_shl(x, shift);  // from 2^30 on
    // The 5 bits below the leading one choose the entry, the next 15 interpolate. For x = 3 the
    // shift is 29 and the entry 16, which gives 1 and 19167, or 1.585.
    const Word32 fraction = between(&kLogarithms[(mantissa >> 25) - 32], mantissa >> 10);
    return {static_cast<Word16>(30 - shift), extract_h(fraction)};
}

Word32 powerOfTwo(int exponent, Word16 fraction) {
    // The upper half becomes fraction / 1024, an entry from 0 to 31. Exponent 3 with fraction
    // 16384 takes entry 16, and 23170 * 65536 >> 27 rounds to 11, for 2^3.5 = 11.3.
    const Word32 x = L_mult(fraction, 32);
    return L_shr_r(between(&kPowers[extract_h(x)], x >> 1), 30 - exponent);
}

Word32 inverseRoot(Word32 x) {
    if (x <= 0) return 0x3FFFFFFF;
    const int shift = norm_l(x);
    const int exponent = 30 - shift;
    // An even exponent gives one bit to the mantissa, so that the rest halves without remainder.
    // For x = 4 this leads to entry 0 and a shift by 2: about 2^29, which is 2^30 / 2.
    const Word32 mantissa = L_shl(x, shift) >> (exponent % 2 == 0 ? 1 : 0);
    return L_shr(between(&kInverseRoots[(mantissa >> 25) - 16], mantissa >> 10), exponent / 2 + 1);
}

Halves predictGain(const Code& code, const EnergyHistory& past, Word32 mean, Word16 perDecibel) {
    constexpr Word16 kPast[] = {5571, 4751, 2785, 1556};
    constexpr Word16 kDecibels = -24660;  // of a power of 2: -3.01, 8192 stands for 1
    // The louder the pulses already are, the less gain is missing. Without any, the logarithm is 0
    // and the mean stays as it is.
    const Word32 missing = L_add(Mpy_32_16(logarithm(energy(code.data(), kSubframe)), kDecibels), mean);
    Word32 gain = L_shl(missing, 10);
    for (std::size_t i = 0; i < past.size(); ++i) gain = L_mac(gain, kPast[i], past[i]);
    return L_Extract(L_shr(L_mult(extract_h(gain), perDecibel), 8));
}

void HighPass::filter(Word16* signal, int count) {
    for (int i = 0; i < count; ++i) {
        Word32 sum = L_add(Mpy_32_16(out_[0], 15836), Mpy_32_16(out_[1], -7667));
        // The three input weights add up to 0, so a constant level cancels out.
        sum = L_mac(sum, signal[i], 7699);
        sum = L_mac(sum, in_[0], -15398);
        sum = L_shl(L_mac(sum, in_[1], 7699), 2);
        // Has to keep the input before signal[i] is overwritten below.
        in_ = {signal[i], in_[0]};
        out_ = {L_Extract(sum), out_[0]};
        signal[i] = round(L_shl(sum, 1));
    }
}

}  // namespace codecs::acelp
