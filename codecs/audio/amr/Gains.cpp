/*
 * Turns the indices for a subframe's gains into numbers, and makes up for lost ones. lookUpGains()
 * gives a factor and its logarithms; CodeGains applies the factor to what it foretells from the
 * last four logarithms, and only then stores the new ones, so subframes have to come in order.
 * FadingGain works apart from this: it remembers finished gains and guesses from them when frames
 * are lost.
 */
#include "codecs/audio/amr/Gains.h"

#include <algorithm>

#include "codecs/audio/amr/Codebooks.h"

namespace codecs::amr {

using namespace fixed;

namespace {

// The table of 4.75 kbit/s has no room for the logarithms.
GainFields fromPair(Word16 pitch, Word16 code) {
    // 4096 stands for 1. A code of 8192 leaves log.hi at 1, which gives 1024 as octaves and 6165
    // as decibels, with 1024 for each.
    Halves log = acelp::logarithm(code);
    log.hi = sub(log.hi, 12);
    return {pitch, code, add(shr_r(log.lo, 5), shl(log.hi, 10)), round(L_shl(Mpy_32_16(log, 24660), 13))};
}

}  // namespace

GainFields lookUpGains(Mode mode, int subframe, int pitchIndex, int codeIndex) {
    switch (mode) {
        case Mode::k475: {
            const Word16* const pair = &kGains475[4 * codeIndex + 2 * (subframe % 2)];
            return fromPair(pair[0], pair[1]);
        }
        case Mode::k795:
        case Mode::k1220: {
            const Word16* const row = &kCodeGains[3 * codeIndex];
            const int pitch = kPitchGains[pitchIndex] & (mode == Mode::k1220 ? ~3 : ~0);
            return {static_cast<Word16>(pitch), row[0], row[1], row[2]};
        }
        default: {
            const bool isHigh = mode == Mode::k670 || mode == Mode::k740 || mode == Mode::k1020;
            const Word16* const row = isHigh ? &kGainsHigh[4 * codeIndex] : &kGainsLow[4 * codeIndex];
            return {row[0], row[1], row[2], row[3]};
        }
    }
}

Word16 CodeGains::decode(Mode mode, const acelp::Code& code, const GainFields& fields) {
    Word16 gain;
    if (mode == Mode::k1220) {
        constexpr Word16 kPast[] = {44, 37, 22, 12};
        const Word32 energy = L_mult(round(acelp::energy(code.data(), acelp::kSubframe)), 26214);
        const Halves actual = acelp::logarithm(energy);
        Word32 expected = 783741;  // 36 dB
        for (std::size_t i = 0; i < octaves_.size(); ++i) expected = L_mac(expected, octaves_[i], kPast[i]);
        // Half the logarithm of an energy is that of its root, so this shift leads to an
        // amplitude.
        const Halves missing = L_Extract(L_shr(L_sub(expected, L_Comp({sub(actual.hi, 30), actual.lo})), 1));
        const Word16 foretold = shl(extract_l(acelp::powerOfTwo(missing.hi, missing.lo)), 4);
        gain = shl(mult(foretold, fields.code), 1);
    } else {
        // Decibels that pulses should have, 16384 for each, and what follows from how the code is scaled.
        const Word32 mean = mode == Mode::k795   ? L_mult(17062, 64)
                            : mode == Mode::k740 ? L_mult(32588, 32)
                            : mode == Mode::k670 ? L_mult(32268, 32)
                                                 : L_mult(16678, 64);
        const Halves foretold = acelp::predictGain(code, decibels_, mean, mode == Mode::k740 ? 5439 : 5443);
        const Word16 mantissa = extract_l(acelp::powerOfTwo(14, foretold.lo));
        const int scale = mode == Mode::k795 ? 9 : 10;
        // The mantissa keeps its full length, and the whole part of the exponent only shifts the
        // product: with a scale of 10 and foretold.hi at 12 it goes left by 2.
        gain = extract_h(L_shr(L_mult(fields.code, mantissa), scale - foretold.hi));
    }
    remember(fields.octaves, fields.decibels);
    return gain;
}

// The mean of the last four stands in for the missing value, but no less than the start values.
// Decibels of -4096, -4096, 0 and 0 give -2048.
void CodeGains::skip() {
    const auto average = [](const acelp::EnergyHistory& past, Word16 least) {
        Word16 sum = 0;
        for (const Word16 value : past) sum = add(sum, value);
        return std::max(mult(sum, 8192), least);
    };
    remember(average(octaves_, -2381), average(decibels_, -14336));
}

// Replaces all four values, so that no speech from before the pause is left in the prediction. A
// loudness of 10000 gives 5000 - 9000 = -4000 as decibels and -665 as octaves.
void CodeGains::follow(Word16 loudness) {
    const Word16 decibels = std::clamp<Word16>(sub(shr(loudness, 1), 9000), -14436, 0);
    decibels_.fill(decibels);
    octaves_.fill(mult(5443, decibels));
}

void CodeGains::remember(Word16 octaves, Word16 decibels) {
    octaves_ = {octaves, octaves_[0], octaves_[1], octaves_[2]};
    decibels_ = {decibels, decibels_[0], decibels_[1], decibels_[2]};
}

// Changes nothing itself: follow() has to be given the result, and later guesses then start from
// the lowered gain. For the pitch, a median of 10000, a newest gain of 12000 and lostFrames at 3
// give 7999. lostFrames may be 6 at most.
Word16 FadingGain::guess(int lostFrames) const {
    return mult(std::min(median(last_), newest_), fading_->factors[lostFrames]);
}

Word16 FadingGain::follow(Word16 gain, bool isLost, bool wasLost) {
    if (!isLost) {
        if (wasLost) gain = std::min(gain, good_);
        good_ = gain;
    }
    // Only the memory is capped: a pitch gain of 18000 is returned as it is and remembered as
    // 16384.
    newest_ = std::min(gain, fading_->most);
    std::copy(last_.begin() + 1, last_.end(), last_.begin());
    last_.back() = newest_;
    return gain;
}

Word16 median(std::span<const Word16> values) {
    std::array<Word16, 9> sorted;
    const auto end = std::copy(values.begin(), values.end(), sorted.begin());
    const auto middle = sorted.begin() + values.size() / 2;
    std::nth_element(sorted.begin(), middle, end);
    return *middle;
}

}  // namespace codecs::amr
