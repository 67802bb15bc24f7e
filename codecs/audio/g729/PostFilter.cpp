/*
 * Makes decoded speech clearer, one subframe a call. The speech is turned into a residual, in
 * which a signal one pitch away is mixed in; a second filter then brings the formants back more
 * pronounced, its tilt is compensated, and the loudness is led back to that of the input. In
 * pauses the pitch step is left out. Calls must follow the order of the subframes, as residual_,
 * formants_ and gain_ carry over from one to the next.
 */
#include "codecs/audio/g729/PostFilter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace codecs::g729 {
namespace {

using namespace fixed;
using acelp::Filter;
using acelp::kOrder;
using acelp::kSubframe;
using acelp::Lsp;

// Between two samples: 1 to 7 eighths after the older one. The search is content with 4 samples around, the
// ear with 16.
constexpr Word16 kShort[28] = {-188,  2873,  31650, -1597, -484,  7041,  28469, -2147, -933,  12266,
                               23705, -1992, -1492, 18050, 18050, -1492, -1992, 23705, 12266, -933,
                               -2147, 28469, 7041,  -484,  -1597, 31650, 2873,  -188};

constexpr Word16 kLong[112] = {
    -40,  72,  -156, 315,  -579,  1023, -1874, 4439,  31915, -3390, 1595, -887,  501,  -266, 130, -59,
    -77,  147, -317, 631,  -1150, 2030, -3773, 9639,  29436, -5579, 2727, -1527, 859,  -453, 218, -101,
    -106, 212, -455, 892,  -1614, 2850, -5392, 15206, 25569, -6549, 3303, -1860, 1041, -543, 258, -122,
    -123, 253, -538, 1044, -1876, 3319, -6414, 20676, 20676, -6414, 3319, -1876, 1044, -538, 253, -123,
    -122, 258, -543, 1041, -1860, 3303, -6549, 25569, 15206, -5392, 2850, -1614, 892,  -455, 212, -106,
    -101, 218, -453, 859,  -1527, 2727, -5579, 29436, 9639,  -3773, 2030, -1150, 631,  -317, 147, -77,
    -59,  130, -266, 501,  -887,  1595, -3390, 31915, 4439,  -1874, 1023, -579,  315,  -156, 72,  -40};

constexpr Lsp powers(Word16 factor) {
    Lsp result{factor};
    // Entry i is the factor to the power i + 1: 18022 (0.55) is followed by 9912 (0.3025).
    for (std::size_t i = 1; i < result.size(); ++i) result[i] = round(L_mult(result[i - 1], factor));
    return result;
}

// How well a delayed signal fits the present one: by their correlation and by the energy of the delayed one,
// each shifted right so that it has 15 bits.
struct Fit {
    Word16 correlation = 0;
    Word16 energy = 1;
    int correlationShift = 0;
    int energyShift = 0;
};

Fit toFit(Word32 correlation, int correlationShift, Word32 energy, int energyShift) {
    // Isbetter compares squares, so a negative correlation has to become 0 here; a signal in
    // opposite phase would pass for a good fit.
    return {extract_l(L_shr(std::max(correlation, 0), correlationShift)),
            extract_l(L_shr(energy, energyShift)), correlationShift, energyShift};
}
// Example: 100000 has a norm of 14, is shifted by 2 and becomes 25000.
int shiftTo15Bits(Word32 x) { return std::max(16 - norm_l(x), 0); }

bool isBetter(const Fit& a, const Fit& b) {
    // Compares correlation² / energy without dividing, by multiplying each side with the other's
    // energy. With equal shifts, 300 at an energy of 500 (180) loses to 200 at 200 (200). The
    // shift makes up for the different scales of the two fits; on a tie a is not better, so the
    // earlier candidate stays.
    const Word32 meritA = Mpy_32_16(L_Extract(L_mult(a.correlation, a.correlation)), b.energy);
    const Word32 meritB = Mpy_32_16(L_Extract(L_mult(b.correlation, b.correlation)), a.energy);
    const int shift = 2 * (a.correlationShift - b.correlationShift) + b.energyShift - a.energyShift;
    return shift >= 0 ? meritA > L_shr(meritB, shift) : L_shr(meritA, -shift) > meritB;
}

struct Delay {
    int whole = 0;                   // samples
    int eighths = 0;                 // of a sample less
    Fit fit;                         // without any correlation there is no pitch
    // Points into the caller's Between, which must live as long as this is used.
    const Word16* signal = nullptr;  // delayed by the short filter, where there are eighths
};

// The signal at all eighths of a sample; the last sample of each is the first one a whole delay later.
using Between = std::array<std::array<Word16, kSubframe + 1>, 7>;

Word16 interpolate(const Word16* newest, const Word16* filter, int taps) {
    Word32 sum = 0;
    for (int i = 0; i < taps; ++i) sum = L_mac(sum, newest[-i], filter[i]);
    return round(sum);
}

// The whole delay that fits best, and how well; the one given or one of its neighbours.
std::pair<int, Word32> findWholeDelay(const Word16* signal, int lag) {
    // Starting at -1 means that a result of 0 or less tells the caller that nothing fits. On a tie
    // the shorter delay stays.
    std::pair<int, Word32> best{lag, -1};
    for (int delay = lag - 1; delay <= lag + 1; ++delay) {
        const Word32 correlation = acelp::correlation(signal, signal - delay, kSubframe);
        if (correlation > best.second) best = {delay, correlation};
    }
    return best;
}

// In eighths of a sample. All samples must have 13 bits.
Delay findDelay(const Word16* signal, int lag, Between& between) {
    const Word32 loudness = acelp::energy(signal, kSubframe);
    const auto [whole, wholeCorrelation] = findWholeDelay(signal, lag);
    if (loudness == 0 || wholeCorrelation <= 0) return {};

    const Word32 wholeEnergy = acelp::energy(signal - whole, kSubframe);
    std::array<std::array<Word32, 2>, std::tuple_size_v<Between>> energies;
    Word32 most = wholeEnergy;
    for (std::size_t phase = 0; phase < between.size(); ++phase) {
        auto& delayed = between[phase];
        // One sample more than a subframe, so that the same row serves two delays that are a whole
        // sample apart.
        for (int i = 0; i <= kSubframe; ++i)
            delayed[i] = interpolate(signal + i + 1 - whole, &kShort[4 * phase], 4);
        // The 39 samples that both delays share are summed once; each then adds its own end.
        const Word32 common = acelp::energy(&delayed[1], kSubframe - 1);
        energies[phase] = {L_mac(common, delayed.front(), delayed.front()),
                           L_mac(common, delayed.back(), delayed.back())};
        most = std::max({most, energies[phase][0], energies[phase][1]});
    }
    // One shift for all candidates, taken from the loudest, keeps their energies comparable. It is
    // 0 when even that one is below 32768.
    const int energyShift = shiftTo15Bits(most);
    if (energyShift == 0) return {};  // hardly anything came before
    const int loudnessShift = shiftTo15Bits(loudness);
    // A correlation cannot exceed the larger of the two energies, so the larger shift makes it fit
    // as well.
    const int shift = std::max(loudnessShift, energyShift);

    Delay best{whole, 0, toFit(wholeCorrelation, shift, wholeEnergy, energyShift)};
    for (std::size_t phase = 0; phase < between.size(); ++phase) {
        for (int later = 0; later < 2; ++later) {
            const Word16* const delayed = &between[phase][later];
            const Word32 correlation = acelp::correlation(signal, delayed, kSubframe);
            const Fit fit = toFit(correlation, shift, energies[phase][later], energyShift);
            // With a whole delay of 50, the first row stands for 50 7/8 (51 less one eighth) and,
            // a sample later, for 49 7/8. The search thus covers 49 1/8 to 50 7/8, and the whole
            // delay stays unless one is strictly better.
            if (isBetter(fit, best.fit))
                best = {whole + 1 - later, static_cast<int>(phase) + 1, fit, delayed};
        }
    }
    // Half of the signal's energy must be explained.
    const Word32 explained = L_mult(best.fit.correlation, best.fit.correlation);
    const Word32 all = L_mult(best.fit.energy, extract_l(L_shr(loudness, loudnessShift)));
    // Tests correlation² against half the product of both energies, with the shifts evened out. At
    // equal scale and energies of 1000, a correlation of 800 passes (640000 against 500000) and
    // 700 does not.
    const bool isPitch = explained >= L_shr(all, 2 * shift - energyShift - loudnessShift + 1);
    return isPitch && best.fit.energy > 1 ? best : Delay{};
}

// The weight of the present signal beside the delayed one: from two thirds for a clear pitch up to all.
Word16 presentShare(const Fit& fit) {
    // Brings both numbers to the coarser of their two scales before they are compared.
    const int shift = fit.correlationShift - fit.energyShift;
    const Word16 energy = shr(fit.energy, std::max(shift, 0));
    const Word16 correlation = shr(fit.correlation, std::max(-shift, 0));
    if (correlation >= energy) return 21845;
    // This is 1 / (1 + g / 2), with g the correlation divided by the energy. 500 by 1000 gives 500
    // / 625, or 0.8; g = 1 would give the two thirds returned above.
    return div_s(shr(energy, 1), add(shr(energy, 1), shr(correlation, 2)));
}

}  // namespace

void PostFilter::filter(const Filter& filter, const Word16* speech, int lag, bool isSpeech, Word16* out) {
    static constexpr Lsp kNumerator = powers(18022);    // 0.55
    static constexpr Lsp kDenominator = powers(22938);  // 0.7
    const Filter numerator = acelp::weighted(filter, kNumerator);
    acelp::residual(numerator, speech, &residual_[kPast], kSubframe);
    // The kOrder samples before this are the memory of the formant filter and must stay.
    Word16* const stressed = &formants_[kOrder];
    if (isSpeech)
        stressPitch(lag, stressed);
    else
        std::copy_n(&residual_[kPast], kSubframe, stressed);
    // Only now may the residual move up: stressPitch reads the present subframe at its end and the
    // past before it.
    std::copy(residual_.begin() + kSubframe, residual_.end(), residual_.begin());
    stressFormants(numerator, acelp::weighted(filter, kDenominator), out);
    keepLoudness(speech, out);
}

void PostFilter::stressPitch(int lag, Word16* out) {
    // The oldest sample serves the longest lag alone: the standard scales without it.
    int bits = 0;
    for (std::size_t i = 1; i < residual_.size(); ++i) bits |= abs_s(residual_[i]);
    // Brings the peak to between 2048 and 4095, the 13 bits with sign that findDelay asks for.
    // 20000 is shifted right by 3; for 1000 the shift is -2, which makes it 4000, so quiet signals
    // keep their precision.
    const int shift = 3 - norm_s(static_cast<Word16>(bits));
    std::array<Word16, std::tuple_size_v<decltype(residual_)>> scaled;
    for (std::size_t i = 0; i < scaled.size(); ++i) scaled[i] = shr(residual_[i], shift);

    const Word16* const present = &residual_[kPast];
    const Word16* const signal = &scaled[kPast];
    Between between;
    Delay delay = findDelay(signal, lag, between);
    if (delay.fit.correlation == 0) {
        std::copy_n(present, kSubframe, out);
        return;
    }
    acelp::Code delayed;
    if (delay.eighths == 0) {
        // Taken from the residual itself, not from the scaled copy, so nothing has to be shifted
        // back.
        std::copy_n(present - delay.whole, kSubframe, delayed.begin());
    } else {
        for (int i = 0; i < kSubframe; ++i)
            delayed[i] = interpolate(signal + i + 8 - delay.whole, &kLong[16 * (delay.eighths - 1)], 16);
        const Word32 correlation = std::max(acelp::correlation(signal, delayed.data(), kSubframe), 0);
        const Word32 energy = acelp::energy(delayed.data(), kSubframe);
        const Fit fit = toFit(correlation, shiftTo15Bits(correlation), energy, shiftTo15Bits(energy));
        // The long filter gives other samples than the short one that won the search. They replace
        // those only when they fit better, and then their fit also decides the share.
        if (energy != 0 && isBetter(fit, delay.fit))
            delay.fit = fit;
        else
            std::copy_n(delay.signal, kSubframe, delayed.begin());
        for (Word16& sample : delayed) sample = shl(sample, shift);
    }
    const Word16 share = presentShare(delay.fit);
    // Makes 32768 - share without leaving 16 bits, so that both weights add up to 1: 26214 (0.8)
    // goes with 6554 (0.2).
    const Word16 rest = add(sub(32767, share), 1);
    for (int i = 0; i < kSubframe; ++i) out[i] = round(L_mac(L_mult(share, present[i]), rest, delayed[i]));
}

void PostFilter::stressFormants(const Filter& numerator, const Filter& denominator, Word16* out) {
    // The two filters together, by their answer to a pulse.
    constexpr int kLength = 20;
    std::array<Word16, kLength> pulse{};
    std::copy(numerator.begin(), numerator.end(), pulse.begin());
    std::array<Word16, kOrder + kLength> answer{};
    Word16* const h = &answer[kOrder];
    // Starts from zeros in answer, so h depends on the two filters alone and not on the sound
    // before.
    acelp::synthesize(denominator, pulse.data(), h, kLength);

    Word32 sum = 0;
    for (int i = 0; i < kLength; ++i) sum = L_add(sum, abs_s(h[i]));
    Word16* const signal = &formants_[kOrder];
    // The sum of magnitudes bounds how much the filters can amplify, so the signal is turned down
    // before the synthesis. A sum of 8192 gives a gain of 2048 and a factor of 16384, which halves
    // it. As gain is above 1024, div_s gets the smaller number on top, as it must.
    if (const Word16 gain = extract_h(L_shl(sum, 14)); gain > 1024) {
        const Word16 factor = div_s(1024, gain);
        for (int i = 0; i < kSubframe; ++i) signal[i] = mult_r(signal[i], factor);
    }
    // Works in place; the samples before signal, left by the last subframe, are its memory.
    acelp::synthesize(denominator, signal, signal, kSubframe);

    // What they tilted is put upright again.
    const Word32 energy = acelp::energy(h, kLength);
    const int shift = norm_l(energy);
    const Word16 energy16 = extract_h(L_shl(energy, shift));
    const Word16 next = extract_h(L_shl(acelp::correlation(h, h + 1, kLength - 1), shift));
    // The tilt is the negative correlation of neighbouring samples of h, relative to the energy.
    // Both were shifted alike, so their ratio holds; a neighbour larger than the energy would be
    // out of range for div_s and counts as no tilt.
    Word16 tilt = energy16 < abs_s(next) ? Word16{0} : div_s(abs_s(next), energy16);
    if (next > 0) tilt = negate(tilt);
    const Word16 mu = mult_r(tilt, tilt > 0 ? 6554 : 29491);
    // The gain is 1 / (1 - |mu|), with 1 at this bit. |mu| is at most 0.2 for a positive tilt and
    // 0.9 otherwise, so the gain reaches 1.25 or 10: about 20480 in both scales, which fits 16
    // bits.
    const int gainShift = tilt > 0 ? 14 : 11;
    const Word16 gain = div_s(static_cast<Word16>(1 << gainShift), add(32767, sub(1, abs_s(mu))));
    for (int i = 0; i < kSubframe; ++i) {
        // For i = 0 this reads the last sample of the subframe before. With mu at -0.5, 1000 after
        // 800 becomes 600, and the gain of 2 makes it 1200.
        const Word32 upright = L_mac(L_shl(signal[i], 15), shr(mu, 1), signal[i - 1]);
        const Word16 sample = extract_l(L_shr(L_add(upright, 0x4000), 15));
        out[i] = saturate(L_shr(L_add(L_mult(sample, gain), 1 << gainShift), gainShift + 1));
    }
    // Kept without the tilt correction, which went to out alone, since the next synthesis
    // continues from these samples.
    std::copy(formants_.end() - kOrder, formants_.end(), formants_.begin());
}

void PostFilter::keepLoudness(const Word16* speech, Word16* out) {
    constexpr Word16 kSlow = 32358;  // 0.9875
    constexpr Word16 kQuick = 410;   // the rest
    const auto loudness = [](const Word16* signal) {
        Word32 sum = 0;
        for (int i = 0; i < kSubframe; ++i) sum = L_add(sum, std::abs(int{signal[i]}));
        return sum;
    };
    Word16 wanted = 0;
    if (const Word32 in = loudness(speech); in != 0) {
        const Word32 now = loudness(out);
        if (now == 0) {
            // There is nothing to scale; the gain starts again from 0 in the next subframe.
            gain_ = 0;
            return;
        }
        const Word16 in16 = extract_h(L_shl(in, norm_l(in)));
        const Word16 now16 = extract_h(L_shl(now, norm_l(now)));
        // The mantissas are divided as 16-bit numbers and this shift restores their scale, with
        // 16384 for 1. From 3000 to 4000 the quotient is 24576, and a shift of 1 gives 12288, or
        // 0.75.
        int shift = norm_l(in) + 1 - norm_l(now);
        if (in16 < now16) {
            wanted = div_s(in16, now16);
        } else {
            // Div_s takes no ratio above 1, so the 1 is split off and added again. From 4000 to
            // 3000 this gives 5461 + 16384 = 21845, or 1.33, already in the final scale, hence the
            // smaller shift.
            wanted = add(shr(div_s(sub(in16, now16), now16), 1), 0x4000);
            --shift;
        }
        wanted = mult_r(shr(wanted, shift), kQuick);
    }
    for (int i = 0; i < kSubframe; ++i) {
        // Each sample goes one eightieth of the way to the wanted gain, about 40 percent in a
        // subframe, so the loudness does not jump at its borders. With silent input wanted is 0
        // and the gain fades.
        gain_ = add(mult_r(kSlow, gain_), wanted);
        out[i] = round(L_shl(L_mult(gain_, out[i]), 1));
    }
}

}  // namespace codecs::g729
