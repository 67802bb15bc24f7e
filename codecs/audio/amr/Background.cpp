/*
 * Tells background noise from voice and evens out gains and excitation accordingly. Background
 * judges each frame by its energy and by the median of the pitch gains, and counts the frames
 * since the last voice. GainSmoother and Loudness take such a count to decide how strongly they
 * act. All of them keep short histories with the newest value at the back, so an index into one is
 * an age.
 */
#include "codecs/audio/amr/Background.h"

#include <algorithm>

namespace codecs::amr {

using namespace fixed;
using acelp::kSubframe;

namespace {

// Square roots of 1/4 to 1, in 48 steps.
constexpr Word16 kRoots[49] = {16384, 16888, 17378, 17854, 18318, 18770, 19212, 19644, 20066, 20480,
                               20886, 21283, 21674, 22058, 22435, 22806, 23170, 23530, 23884, 24232,
                               24576, 24915, 25249, 25580, 25905, 26227, 26545, 26859, 27170, 27477,
                               27780, 28081, 28378, 28672, 28963, 29251, 29537, 29819, 30099, 30377,
                               30652, 30924, 31194, 31462, 31727, 31991, 32252, 32511, 32767};

template <std::size_t N>
void append(std::array<Word16, N>& values, Word16 newest) {
    std::copy(values.begin() + 1, values.end(), values.begin());
    values.back() = newest;
}

// a / b, 8192 stands for 1.
Word16 ratio(Word16 a, Word16 b) {
    // One bit less than full keeps the dividend below the divisor, as div_s requires; b must be
    // above 0. For a = b = 16384 it divides 8192 by 16384, and 16384 shifted right by 1 gives
    // 8192.
    const int shiftA = norm_s(a) - 1;
    const int shiftB = norm_s(b);
    return shr(div_s(shl(a, shiftA), shl(b, shiftB)), 2 + shiftA - shiftB);
}

}  // namespace

void Background::hear(std::span<const Word16> frame) {
    constexpr Word16 kSilence = 20;
    constexpr Word16 kQuiet = 1953;
    constexpr Word16 kLoud = 17578;
    const Word16 energy = extract_h(L_shl(acelp::energy(frame.data(), static_cast<int>(frame.size())), 2));
    // Sixteen times the least energy so far. The new energy is appended only after the
    // comparisons, so it is not measured against itself.
    const Word16 floor = shl(*std::min_element(energies_.begin(), energies_.end()), 4);
    const Word16 most = *std::max_element(energies_.begin(), energies_.end() - 4);
    const Word16 mostOfLate = *std::max_element(energies_.begin() + 40, energies_.end());
    const bool isNoisy =
        most > kSilence && energy > kSilence && energy < kLoud && (energy < floor || mostOfLate < kQuiet);
    noisyFrames_ = isNoisy ? std::min(noisyFrames_ + 1, 30) : 0;
    append(energies_, energy);

    // The longer the noise lasts, the higher the gains must be to pass for voice: the bound rises
    // at the 9th and 16th noisy frame in a row, and from the 21st the median takes in the whole
    // history.
    const int voiced = noisyFrames_ > 15 ? 16383 : noisyFrames_ > 8 ? 15565 : 13926;
    const std::span<const Word16> gains = pitchGains_;
    const bool isVoice = median(noisyFrames_ > 20 ? gains : gains.last(5)) > voiced;
    sinceVoice_ = isVoice ? 0 : std::min(sinceVoice_ + 1, 10);
}

void Background::addPitchGain(Word16 gain) { append(pitchGains_, gain); }

Word16 GainSmoother::smooth(Mode mode, Word16 gain, const Frequencies& now, const Frequencies& average,
                            bool hidesErrors, int sinceVoice) {
    constexpr Word16 kOne = 8192;
    constexpr Word16 kMuch = 5325;  // 0.65
    constexpr int kLongSteady = 40;
    append(gains_, gain);
    Word16 difference = 0;
    for (std::size_t i = 0; i < now.size(); ++i)
        difference = add(difference, ratio(abs_s(sub(average[i], now[i])), average[i]));
    changing_ = difference > kMuch ? std::min(changing_ + 1, kLongChange + 1) : 0;
    if (changing_ > kLongChange) steady_ = 0;
    // Tested before the count goes on, so forty calls must have been counted already.
    const bool isSteady = steady_ == kLongSteady && difference <= kMuch;
    steady_ = std::min(steady_ + 1, kLongSteady);
    if (mode == Mode::k740 || mode == Mode::k795 || mode == Mode::k1220) return gain;

    // The weight of the gain itself, beside the mean of the last ones.
    const Word16 least = hidesErrors && sinceVoice > 1 ? 4506 : 3277;
    const Word16 excess = std::max<Word16>(sub(difference, least), 0);
    // From 0 for the mean alone to 8192 for the gain alone. A difference of 4301 over a least of
    // 3277 leaves 1024, so 4096: half of each.
    const Word16 weight = isSteady && excess <= 2048 ? shl(excess, 2) : kOne;
    Word32 sum = 0;
    for (std::size_t i = hidesErrors ? 0 : 2; i < gains_.size(); ++i)
        sum = L_mac(sum, hidesErrors ? 4681 : 6554, gains_[i]);
    const Word16 mean = round(sum);
    return round(L_shl(L_msu(L_mac(L_mult(weight, gain), kOne, mean), weight, mean), 2));
}

Word16 loudnessOf(const Word16* excitation) {
    const Word32 energy = acelp::energy(excitation, kSubframe) >> 1;
    if (energy == 0) return 0;
    // An even shift, so that half of it can be taken back after the root. The shifted energy is at
    // least 2^29, which makes the index 0 to 47 and leaves an entry above it.
    const int shift = norm_l(energy) & ~1;
    const Word32 root = acelp::between(&kRoots[(energy << shift >> 25) - 16], energy << shift >> 10);
    return extract_l(L_shr(root, shift / 2 + 17));
}

void Loudness::fill(Word16* excitation, Word16 loudness, int sinceVoice, bool wasLost) const {
    Word16 wanted = median(last_);
    if (loudness >= wanted || loudness <= 5) return;
    const Word16 before = std::min(shr(add(last_[7], last_[8]), 1), last_[8]);
    // Three times the earlier loudness soon after voice or a loss, else four times.
    const Word16 most = sinceVoice < 7 || wasLost ? sub(shl(before, 2), before) : shl(before, 2);
    wanted = std::min(wanted, most);

    const int shift = norm_s(loudness);
    // The factor has 10 binary places. For 200 wanted and a loudness of 100 it is 2047, nearly 2,
    // and a pulse of 50 becomes 99.
    const Word32 factor = L_shr(L_mult(wanted, div_s(16383, shl(loudness, shift))), 20 - shift);
    const Word16 factor16 = saturate(factor);
    for (int i = 0; i < kSubframe; ++i) excitation[i] = extract_l(L_shr(L_mult(factor16, excitation[i]), 11));
}

void Loudness::remember(Word16 loudness) { append(last_, loudness); }

}  // namespace codecs::amr
