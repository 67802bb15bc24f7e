/*
 * Spreads each pulse of a subframe over its 40 samples, by one of three fixed shapes or not at
 * all. The choice rests on the gains of this subframe and on the pitch gains, code gain and
 * strength kept from those before. spread() therefore has to be called for each subframe in order,
 * even in modes whose pulses it leaves as they are.
 */
#include "codecs/audio/amr/PhaseDispersion.h"

#include <algorithm>

namespace codecs::amr {
namespace {

using namespace fixed;

// What becomes of one pulse; what goes beyond the end of the subframe comes in at its start. 7.95 kbit/s has
// more pulses than the modes below.
constexpr Word16 kMuchOfMany[40] = {26777, 801,   2505,  -683, -1382, 582,   604,   -1274, 3511,  -5894,
                                    4534,  -499,  -1940, 3011, -5058, 5614,  -1990, -1061, -1459, 4442,
                                    -700,  -5335, 4609,  452,  -589,  -3352, 2953,  1267,  -1212, -2590,
                                    1731,  3670,  -4475, -975, 4391,  -2537, 949,   -1363, -979,  5734};

constexpr Word16 kMuchOfFew[40] = {14690, 11518, 1268,  -2761, -5671, 7514,  -35,  -2807, -3040, 4823,
                                   2952,  -8424, 3785,  1455,  2179,  -8637, 8051, -2103, -1454, 777,
                                   1108,  -2385, 2254,  -363,  -674,  -2103, 6046, -5681, 1072,  3123,
                                   -5058, 5312,  -2329, -3728, 6924,  -3889, 675,  -1775, 29,    10145};

constexpr Word16 kSomeOfAny[40] = {30274, 3831,  -4036, 2972,  -1048, -1002, 2477,  -3043, 2815,  -2231,
                                   1753,  -1611, 1714,  -1775, 1543,  -1008, 429,   -169,  472,   -1264,
                                   2176,  -2706, 2523,  -1621, 344,   826,   -1529, 1724,  -1657, 1701,
                                   -2063, 2644,  -3060, 2897,  -1978, 557,   780,   -1369, 842,   655};

}  // namespace

void PhaseDispersion::spread(Mode mode, acelp::Code& code, Word16 codeGain, Word16 pitchGain, bool atMost) {
    strength_ = strengthFor(codeGain, pitchGain);
    // Comes after strengthFor(), so that it also counts as the last strength: the next subframe
    // can then rise to kSome at most, unless a sound begins or the pulses are nearly silent.
    if (atMost) strength_ = kMuch;
    codeGain_ = codeGain;
    if (strength_ == kNone || mode == Mode::k740 || mode == Mode::k1020 || mode == Mode::k1220) return;
    const Word16* const shape = strength_ == kSome   ? kSomeOfAny
                                : mode == Mode::k795 ? kMuchOfMany
                                                     : kMuchOfFew;
    const acelp::Code pulses = code;
    code = {};
    for (std::size_t at = 0; at < code.size(); ++at) {
        if (pulses[at] == 0) continue;
        for (std::size_t i = 0; i < code.size(); ++i) {
            // A pulse at 38 puts shape[5] at 43 % 40 = 3. Where spread pulses overlap they add up.
            Word16& sample = code[(at + i) % code.size()];
            sample = add(sample, mult(pulses[at], shape[i]));
        }
    }
}

int PhaseDispersion::strengthFor(Word16 codeGain, Word16 pitchGain) {
    constexpr Word16 kWeak = 9830;     // 0.6
    constexpr Word16 kStrong = 14746;  // 0.9
    std::copy_backward(pitchGains_.begin(), pitchGains_.end() - 1, pitchGains_.end());
    pitchGains_[0] = pitchGain;
    // The smaller the value, the more is spread, so std::min() below chooses the stronger
    // spreading.
    int strength = pitchGain >= kStrong ? kNone : pitchGain > kWeak ? kSome : kMuch;

    // The shift makes twice the last gain: after 400, a gain of 801 begins a sound and 800 does
    // not. onset_ then holds for this subframe and the next.
    if (codeGain > round(L_shl(L_mult(codeGain_, 16384), 2)))
        onset_ = 2;
    else if (onset_ > 0)
        --onset_;
    if (onset_ == 0) {
        const auto weak =
            std::count_if(pitchGains_.begin(), pitchGains_.end(), [](Word16 gain) { return gain < kWeak; });
        if (weak > 2) strength = kMuch;
        // Spreading weakens by one step at a time: from kMuch it takes two subframes to reach
        // kNone.
        strength = std::min(strength, strength_ + 1);
    } else {
        strength = std::min(strength + 1, int{kNone});
    }
    return codeGain < 10 ? int{kNone} : strength;
}

}  // namespace codecs::amr
