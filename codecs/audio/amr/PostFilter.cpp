/*
 * Brings out what the speech filter stresses and keeps the loudness near that of the input. Each
 * subframe passes the weighted numerator, a correction of the tilt, the weighted denominator and
 * at last a gain that moves from sample to sample. The last residual sample, the end of the
 * filtered signal and the gain carry over, so subframes have to come in order.
 */
#include "codecs/audio/amr/PostFilter.h"

#include <algorithm>
#include <utility>

namespace codecs::amr {
namespace {

using namespace fixed;
using acelp::kOrder;
using acelp::kSubframe;
using acelp::Lsp;

// Powers of 0.55, and in the next table of 0.7: 18022 of 32768 is 0.55, and 9912 its square.
constexpr Lsp kNumerator{18022, 9912, 5451, 2998, 1649, 907, 499, 274, 151, 83};
constexpr Lsp kDenominator{22938, 16057, 11240, 7868, 5508, 3856, 2699, 1889, 1322, 925};
// For 10.2 and 12.2 kbit/s.
constexpr Lsp kNumeratorHigh = kDenominator;
constexpr Lsp kDenominatorHigh{24576, 18432, 13824, 10368, 7776, 5832, 4374, 3281, 2461, 1846};

// A sixteenth, so that nothing is lost at the upper bound.
Word32 energy(const Word16* signal) {
    const Word32 whole = acelp::energy(signal, kSubframe);
    // INT32_MAX means that the sum has saturated. Samples divided by 4 have a sixteenth of the
    // square, so both ways give the same scale: 400 * 400 / 16 is 100 * 100.
    if (whole != INT32_MAX) return whole >> 4;
    Word32 sum = 0;
    for (int i = 0; i < kSubframe; ++i) sum = L_mac(sum, shr(signal[i], 2), shr(signal[i], 2));
    return sum;
}

// How much the two filters together tilt the spectrum, by their answer to a pulse.
Word16 tiltOf(const acelp::Filter& numerator, const acelp::Filter& denominator) {
    constexpr int kLength = 22;
    std::array<Word16, kOrder + kLength> answer{};
    Word16* const h = &answer[kOrder];
    std::copy(numerator.begin(), numerator.end(), h);
    acelp::synthesize(denominator, h, h, kLength);
    const Word16 whole = extract_h(acelp::energy(h, kLength));
    const Word16 next = extract_h(acelp::correlation(h, h + 1, kLength - 1));
    // The factor is 0.8: 500 against 1000 gives 399 / 1000, or 13074. A negative correlation
    // counts as no tilt, and div_s() could not take it.
    return next <= 0 ? Word16{0} : div_s(mult(next, 26214), whole);
}

}  // namespace

void PostFilter::filter(Mode mode, const Filters& filters, const Word16* speech, Word16* out) {
    const bool isHigh = mode == Mode::k1020 || mode == Mode::k1220;
    for (const acelp::Filter& filter : filters) {
        const acelp::Filter numerator = acelp::weighted(filter, isHigh ? kNumeratorHigh : kNumerator);
        const acelp::Filter denominator = acelp::weighted(filter, isHigh ? kDenominatorHigh : kDenominator);
        std::array<Word16, kSubframe> residual;
        acelp::residual(numerator, speech, residual.data(), kSubframe);
        const Word16 tilt = tiltOf(numerator, denominator);
        for (Word16& sample : residual) {
            // Works with the sample before as it was, not as corrected, which is why
            // std::exchange() hands the old value on.
            const Word16 upright = sub(sample, mult(tilt, lastResidual_));
            lastResidual_ = std::exchange(sample, upright);
        }
        std::array<Word16, kOrder + kSubframe> stressed;
        std::copy(last_.begin(), last_.end(), stressed.begin());
        acelp::synthesize(denominator, residual.data(), &stressed[kOrder], kSubframe);
        // Saved before keepLoudness() runs, so that the gain does not get into the filter's
        // memory.
        std::copy(stressed.end() - kOrder, stressed.end(), last_.begin());
        std::copy(stressed.begin() + kOrder, stressed.end(), out);
        keepLoudness(speech, out);
        speech += kSubframe;
        out += kSubframe;
    }
}

void PostFilter::keepLoudness(const Word16* speech, Word16* out) {
    constexpr Word16 kSlow = 29491;  // 0.9
    const auto towards = gainTowards(speech, out);
    if (!towards) {
        gain_ = 0;
        return;
    }
    const Word16 step = mult(*towards, sub(32767, kSlow));
    for (int i = 0; i < kSubframe; ++i) {
        gain_ = add(mult(gain_, kSlow), step);
        out[i] = amplified(out[i], gain_);
    }
}

std::optional<Word16> gainTowards(const Word16* wanted, const Word16* signal) {
    const Word32 now = energy(signal);
    if (now == 0) return std::nullopt;
    const Word32 target = energy(wanted);
    if (target == 0) return Word16{0};
    // One bit less than for the target, so that the numerator stays below the denominator, as
    // div_s() needs. The shift by the difference of both makes up for it.
    const int shiftNow = norm_l(now) - 1;
    const int shiftTarget = norm_l(target);
    const Word16 ratio = div_s(round(L_shl(now, shiftNow)), round(L_shl(target, shiftTarget)));
    return round(L_shl(acelp::inverseRoot(L_shr(L_shl(ratio, 7), shiftNow - shiftTarget)), 9));
}

}  // namespace codecs::amr
