/*
 * Makes the excitation of pauses, one frame of two subframes for each call of fill. The loudness
 * comes from setLevel or, when a pause begins without one, from the excitation just before the
 * frame; while the pause lasts, the gain glides towards it. A subframe mixes noise with an echo of
 * the past, then adds four pulses whose height solves a quadratic equation for the wanted energy.
 * Randomness is drawn from seed_ alone, so the order and number of draws decide the samples.
 */
#include "codecs/audio/g729/ComfortNoise.h"

#include <algorithm>

namespace codecs::g729 {
namespace {

using namespace fixed;
using acelp::kSubframe;

constexpr Word16 kGains[32] = {2,    5,    8,    13,   20,   32,   50,   64,    80,    101,  127,
                               160,  201,  253,  318,  401,  505,  635,  800,   1007,  1268, 1596,
                               2010, 2530, 3185, 4009, 5048, 6355, 8000, 10071, 12679, 15962};

// The index of the gain for the energy of a whole frame: in steps of 4 decibels below 14, of 2 above.
unsigned levelOf(Word32 energy) {
    constexpr Word16 kPerSample = 410;  // 1 / 80
    const Halves octaves = acelp::logarithm(Mpy_32_16(L_Extract(energy), kPerSample));
    const Word16 level = add(shl(octaves.hi, 10), mult_r(octaves.lo, 1024));  // 340 a decibel
    if (level <= -2721) return 0;
    if (level > 22111) return 31;
    // The lower bounds keep the ranges apart: level -2720 computes to 0 but gets 1, and 4763
    // computes to 5 but gets 6.
    if (level <= 4762) return static_cast<unsigned>(std::max<Word16>(mult(add(level, 3401), 24), 1));
    return static_cast<unsigned>(std::max<Word16>(mult(sub(level, 1020), 48), 6));
}

// Rounded down, to 14 bits.
Word16 root(Word32 x) {
    Word16 result = 0;
    // Tries the bits from the highest down and keeps those whose doubled square, as L_mult gives
    // it, still fits; the result is thus the root of half of x. For 200 it keeps 8, refuses 4 (12
    // gives 288) and keeps 2, which makes 10. A negative x gives 0.
    for (Word16 bit = 0x4000; bit > 1; bit = shr(bit, 1)) {
        const Word16 next = add(result, bit);
        if (x >= L_mult(next, next)) result = next;
    }
    return result;
}

// Four pulses of one height, upwards or downwards.
struct Pulses {
    std::array<int, 4> at;
    std::array<bool, 4> isUp;

    void addTo(Word16* signal, Word16 height) const {
        for (std::size_t i = 0; i < at.size(); ++i)
            signal[at[i]] = isUp[i] ? add(signal[at[i]], height) : sub(signal[at[i]], height);
    }
    Word16 correlation(const Word16* signal, int shift) const {
        Word16 sum = 0;
        for (std::size_t i = 0; i < at.size(); ++i) {
            const Word16 sample = shr(signal[at[i]], shift);
            sum = isUp[i] ? add(sum, sample) : sub(sum, sample);
        }
        return sum;
    }
};

}  // namespace

void ComfortNoise::reset() {
    seed_ = kSeed;
    begins_ = true;
}

void ComfortNoise::setLevel(unsigned index) {
    target_ = kGains[index];
    hasLevel_ = true;
}

void ComfortNoise::fill(Word16* excitation) {
    if (begins_ && !hasLevel_)
        target_ = kGains[levelOf(acelp::energy(excitation - 2 * kSubframe, 2 * kSubframe))];
    // The first frame of a pause takes the target at once. Later seven eighths of the old gain
    // remain: 100 with a target of 200 becomes 88 + 25 = 113.
    gain_ = begins_ ? target_ : add(mult_r(gain_, 28672), mult_r(target_, 4096));
    begins_ = hasLevel_ = false;
    if (gain_ == 0) {
        std::fill_n(excitation, 2 * kSubframe, Word16{0});
        return;
    }
    // Lags begin near 40 samples, so the second subframe can echo the first and must come after
    // it.
    fillSubframe(excitation);
    fillSubframe(excitation + kSubframe);
}

// Noise and a weak echo of the past, then four pulses, as high as it takes to reach the wanted energy.
void ComfortNoise::fillSubframe(Word16* excitation) {
    const Word16 first = random();
    // The first draw after a reset is 10260: thirds -1, lag 45, a pulse upwards at 0 and one
    // downwards at 11.
    const int thirds = (first & 3) == 3 ? 0 : (first & 3) - 1;
    const int lag = (first >> 2 & 63) + 40;
    const Word16 second = random();
    const Pulses pulses{
        {5 * (first >> 8 & 7), 5 * (first >> 12 & 7) + 1, 5 * (second & 7) + 2,
         5 * (second >> 5 & 7) + 3 + (second >> 4 & 1)},
        {(first >> 11 & 1) != 0, (first >> 15 & 1) != 0, (second >> 3 & 1) != 0, (second >> 8 & 1) != 0}};
    const auto echo = static_cast<Word16>((random() & 0x1FFF) * 2);

    acelp::Code noise;
    for (Word16& sample : noise) sample = gaussian();
    const Word32 scale =
        Mpy_32_16(L_Extract(acelp::inverseRoot(L_shr(acelp::energy(noise.data(), kSubframe), 1))),
                  add(gain_, mult_r(gain_, 19043)));
    const int scaleShift = norm_l(scale);
    const Word16 factor = extract_h(L_shl(scale, scaleShift));
    for (Word16& sample : noise) sample = shr_r(mult_r(sample, factor), scaleShift - 14);

    acelp::repeatPast(excitation, lag, 2 * thirds);
    Word16 loudest = 0;
    for (std::size_t i = 0; i < noise.size(); ++i) {
        excitation[i] = add(mult_r(excitation[i], echo), noise[i]);
        loudest = std::max(loudest, abs_s(excitation[i]));
    }

    // The height x solves 4x² + 2bx + c = 0, with b the correlation of pulses and noise, and c what the
    // energy of the noise exceeds the wanted one by.
    int shift = loudest == 0 ? 0 : std::max(3 - norm_s(loudest), 0);
    // Magnitudes are now at most 4096, so that 40 doubled squares stay below 2^31; a peak of 10000
    // was given a shift of 2 and becomes 2500.
    acelp::Code quiet;
    for (std::size_t i = 0; i < quiet.size(); ++i) quiet[i] = shr(excitation[i], shift);
    const Word32 wanted = L_mult(gain_, extract_l(L_shr(L_mult(gain_, kSubframe), 6)));
    Word16 b = shr(pulses.correlation(quiet.data(), 0), 1);
    // Energy goes with the square of the samples, hence twice the shift.
    Word32 discriminant = L_sub(L_shr(wanted, 1 + 2 * shift), acelp::energy(quiet.data(), kSubframe));
    discriminant = L_mac(discriminant, b, b);
    // The halving of b counts as one more shift, so that both branches can share the last step.
    ++shift;
    if (discriminant < 0) {  // too loud already: without the echo there is always a solution
        std::copy(noise.begin(), noise.end(), excitation);
        int bits = 0;
        for (const int at : pulses.at) bits |= abs_s(noise[at]);
        // Four samples of up to 16383 are halved to 8191 and add up to 32764, which still fits 16
        // bits; louder ones need a second shift.
        shift = bits & 0x4000 ? 2 : 1;
        b = pulses.correlation(excitation, shift);
        discriminant = L_mac(L_shr(Mpy_32_16(L_Extract(wanted), 24576), 2 * shift - 1), b, b);
    }
    const Word16 distance = root(discriminant);
    const Word16 one = sub(distance, b);
    const Word16 other = negate(add(b, distance));
    const Word16 nearest = abs_s(other) < abs_s(one) ? other : one;
    pulses.addTo(excitation, std::clamp<Word16>(shr_r(nearest, 2 - shift), -5000, 5000));
}

Word16 ComfortNoise::random() { return seed_ = static_cast<Word16>(seed_ * 31821 + 13849); }

Word16 ComfortNoise::gaussian() {
    int sum = 0;
    // Twelve even draws add up to nearly a bell curve, from -3072 to 3071 after the shift.
    for (int i = 0; i < 12; ++i) sum += random();
    return static_cast<Word16>(sum >> 7);
}

}  // namespace codecs::g729
