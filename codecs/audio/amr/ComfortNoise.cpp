/*
 * Makes the background noise that is heard while no speech comes. begin() has to run first for
 * each frame: it settles the state and whether the speech before can tell the sound. fill() then
 * learns from that speech or from the frame, moves step by step from the sound told before to the
 * one told last, and sends random pulses through the resulting filter. hear() has to have stored
 * the latest frames of speech by then.
 */
#include "codecs/audio/amr/ComfortNoise.h"

#include <algorithm>

namespace codecs::amr {

using namespace fixed;
using acelp::Filter;
using acelp::kSubframe;

namespace {

constexpr Word16 kOffsets[] = {-1023, -878, -732, -586, -440, -294, -148, 0};

using Reflections = std::array<Word16, acelp::kOrder>;

// The filter as a chain of reflections; none at all where it would ring without end.
Reflections reflectionsOf(const Filter& filter) {
    Reflections reflections{};
    std::array<Word16, acelp::kOrder> a;
    std::copy(filter.begin() + 1, filter.end(), a.begin());
    for (int i = acelp::kOrder - 1; i >= 0; --i) {
        if (abs_s(a[i]) >= 4096) return {};
        const Word16 reflection = reflections[i] = shl(a[i], 3);
        const Word32 rest = L_sub(INT32_MAX, L_mult(reflection, reflection));
        const int shift = norm_l(rest);
        const Word16 factor = div_s(16384, round(L_shl(rest, shift)));
        const auto longer = a;
        for (int j = 0; j < i; ++j) {
            const Word16 value = round(L_msu(L_deposit_h(longer[j]), reflection, longer[i - j - 1]));
            const Word32 scaled = L_shr_r(L_mult(factor, value), 15 - shift);
            if (L_abs(scaled) > INT16_MAX) return {};
            a[j] = extract_l(scaled);
        }
    }
    return reflections;
}

// How much of a signal's energy its filter does not explain.
Word16 unexplained(const Filter& filter) {
    // Each reflection leaves 1 minus its square: 16384, a half, leaves 24575, about three
    // quarters. Without reflections the result stays at INT16_MAX, and levelFor() finds hardly any
    // gain.
    Word16 result = INT16_MAX;
    for (const Word16 reflection : reflectionsOf(filter))
        result = mult(result, sub(INT16_MAX, mult(reflection, reflection)));
    return result;
}

}  // namespace

ComfortNoise::State ComfortNoise::begin(const Frame& frame) {
    before_ = now_;
    const bool isGood = frame.received == Received::Speech;
    const bool isUpdate = frame.received == Received::Pause;
    if (frame.isPause() || (before_ != State::Speech && !isGood)) {
        // fill() sets sinceUpdate_ to zero in each fading frame, so the count alone would end the
        // fading at once. This keeps it up until an update, speech or damaged speech comes.
        const bool fades = before_ == State::Fading && !isUpdate && frame.received != Received::BadSpeech;
        ++sinceUpdate_;
        now_ = fades || (!isUpdate && sinceUpdate_ > 50) ? State::Fading : State::Pause;
    } else {
        now_ = State::Speech;
        sinceUpdate_ = 0;
    }

    // Where the encoder is: after long speech it sends some frames more, and counts on us to know the
    // background from them.
    if (isUpdate && !hasUpdate_) sincePause_ = 0;
    sincePause_ = std::min(sincePause_ + 1, INT16_MAX);
    followsSpeech_ = false;
    // Counted from zero, 40 frames of speech bring sincePause_ beyond 30 by the first pause frame,
    // so the speech tells the sound. After 10 frames it is not; hangover_ then counts down from 7
    // over the pause, and sincePause_ goes back to zero only once that is used up.
    if (!frame.isPause() && (frame.received != Received::Nothing || now_ == State::Speech)) {
        hangover_ = kHangover;
    } else if (sincePause_ > 30) {
        followsSpeech_ = frame.received != Received::BadPause;
        sincePause_ = 0;
        hangover_ = 0;
    } else if (hangover_ == 0) {
        sincePause_ = 0;
    } else {
        --hangover_;
    }
    return now_;
}

void ComfortNoise::hear(const Frequencies& frequencies, std::span<const Word16> speech) {
    const Halves octaves = acelp::logarithm(acelp::energy(speech.data(), static_cast<int>(speech.size())));
    newest_ = (newest_ + 1) % kHistory;
    heard_[newest_] = {frequencies, sub(add(shl(octaves.hi, 10), shr(octaves.lo, 5)), 8521)};
}

Filter ComfortNoise::fill(const Frame& frame, Spectrum& spectrum, CodeGains& gains,
                          std::span<Word16> speech) {
    if (frame.isPause()) {
        // Speech comes first, so that the frame has the last word where both tell the sound. In
        // between told_ becomes toldBefore_: a pause frame without news stands at once at what was
        // told last.
        if (followsSpeech_) learnFromSpeech(frame.mode);
        toldBefore_ = told_;
        if (frame.received == Received::Pause) learnFromFrame(frame);
        gains.follow(told_.loudness);
    }
    const Word16 offset = kOffsets[static_cast<int>(frame.mode)];
    modeOffset_ = add(mult(modeOffset_, 29491), shr(mult(shl(offset, 5), 3277), 5));

    // How far it is from what was told before to what was told last; 16384 is all of it.
    const Word16 steps = mult(shl(static_cast<Word16>(sinceUpdate_ + 1), 10), perFrame_);
    const Word16 way = shl(std::min<Word16>(steps, 1024), 4);
    Frequencies frequencies = toFrequencies(presentPairs(way));
    Frequencies changed = varied(frequencies);
    keepApart(frequencies);
    keepApart(changed);
    spectrum.follow(frequencies);

    // Loudness goes by the plain filter: the changes would be heard in it.
    const Filter filter = acelp::toFilter(toPairs(frequencies));
    makeNoise(levelFor(way, filter), acelp::toFilter(toPairs(changed)), speech);

    // The noise of this frame is made already, so this is heard from the next one on. 256 is an
    // eighth of a doubling: eight fading frames halve the amplitude.
    if (now_ == State::Fading) {
        perFrame_ = div_s(1 << 10, shl(static_cast<Word16>(std::min(sinceUpdate_, 32)), 10));
        sinceUpdate_ = 0;
        toldBefore_ = told_;
        told_.loudness = sub(told_.loudness, 256);
    }
    if (frame.received == Received::Pause || (frame.isPause() && followsSpeech_)) {
        sinceUpdate_ = 0;
        hasUpdate_ = true;
    }
    return filter;
}

void ComfortNoise::learnFromSpeech(Mode mode) {
    modeOffset_ = kOffsets[static_cast<int>(mode)];
    // The oldest frame gives way to a copy of the newest, which so counts twice in the means.
    heard_[(newest_ + 1) % kHistory] = heard_[newest_];

    Word16 loudness = 0;
    for (const Heard& frame : heard_) loudness = add(loudness, shr(frame.loudness, 3));
    Frequencies mean;
    for (std::size_t i = 0; i < mean.size(); ++i) {
        int sum = 0;
        for (const Heard& frame : heard_) sum += frame.frequencies[i];
        mean[i] = static_cast<Word16>(sum >> 3);
    }
    told_ = {toPairs(mean), sub(loudness, modeOffset_)};

    constexpr acelp::Lsp kWeights{20000, 20000, 20000, 20000, 20000, 18000, 16384, 8192, 0, 0};
    constexpr Word16 kSoft = 655;
    constexpr Word16 kMost = 1310;
    for (int frame = 0; frame < kHistory; ++frame) {
        for (std::size_t i = 0; i < mean.size(); ++i) {
            const Word16 variation = mult(sub(heard_[frame].frequencies[i], mean[i]), kWeights[i]);
            Word16 size = abs_s(variation);
            // Beyond 655 only a quarter counts, up to 1310: a size of 1455 becomes 655 + 200 =
            // 855. The sign comes back below.
            if (size > kSoft) size = std::min(add(kSoft, shr(sub(size, kSoft), 2)), kMost);
            variations_[frame][i] = variation < 0 ? negate(size) : size;
        }
    }
}

void ComfortNoise::learnFromFrame(const Frame& frame) {
    const int period = std::min(sinceUpdate_, 32);
    sinceUpdate_ = 0;
    perFrame_ = period < 2 ? Word16{1 << 14} : div_s(1 << 10, shl(static_cast<Word16>(period), 10));
    const Word16 index = frame.fields[4];
    told_ = {Spectrum::decodePause(frame.fields.data()),
             index == 0 ? Word16{INT16_MIN} : sub(shl(index, 9), 5120)};
    // Without an earlier sound from this pause there is nothing to move away from, so the new one
    // holds at once.
    if (!hasUpdate_ || before_ == State::Speech) toldBefore_ = told_;
}

// Between what was told before and what was told last.
acelp::Lsp ComfortNoise::presentPairs(Word16 way) const {
    acelp::Lsp pairs;
    for (std::size_t i = 0; i < pairs.size(); ++i)
        pairs[i] = shl(add(mult(way, told_.pairs[i]), mult(sub(16384, way), toldBefore_.pairs[i])), 1);
    return pairs;
}

// Changes from frame to frame, as the speech before did, more so where the filter does little.
Frequencies ComfortNoise::varied(const Frequencies& frequencies) {
    // filterGain_ is still that of the frame before, since fill() calls levelFor() later. Up to
    // 2457 the variations count in full; above it their weight falls, down to zero.
    const Word16 weight = std::clamp<Word16>(sub(4096, mult(sub(filterGain_, 2457), 9830)), 0, 4096);
    const Frequencies& variation = variations_[randomBits(3)];
    Frequencies result;
    for (std::size_t i = 0; i < result.size(); ++i)
        result[i] = add(frequencies[i], mult(shl(weight, 3), variation[i]));
    return result;
}

Word16 ComfortNoise::levelFor(Word16 way, const Filter& filter) {
    const Halves octaves = acelp::logarithm(unexplained(filter));
    // The filter's gain in amplitude as a logarithm, 4096 for a doubling. If a quarter of the
    // energy is unexplained, octaves.hi is 13, which gives 8192 and, halved, 4096. Shifted by 4
    // that takes 65536, one doubling, from the loudness below.
    const Word16 gain = shr(negate(add(shl(sub(octaves.hi, 15), 12), shr(octaves.lo, 3))), 1);
    filterGain_ = add(mult(29491, filterGain_), mult(3277, gain));

    Word32 loudness = L_mac(L_mult(way, told_.loudness), sub(16384, way), toldBefore_.loudness);
    loudness = L_add(L_shr(loudness, 10), 4 * 65536);
    loudness = L_sub(loudness, L_shl(gain, 4));
    loudness = L_add(loudness, L_shl(modeOffset_, 5));
    const Halves parts = L_Extract(loudness);
    return extract_l(acelp::powerOfTwo(parts.hi, parts.lo));
}

void ComfortNoise::makeNoise(Word16 level, const Filter& filter, std::span<Word16> speech) {
    for (std::size_t at = 0; at < speech.size(); at += kSubframe) {
        acelp::Code pulses{};
        for (int track = 0; track < 10; ++track) {
            // Each track has four places of its own, ten apart, so no two pulses meet: track 3
            // with the bits 2 gives 23.
            const int place = 10 * randomBits(2) + track;
            pulses[place] = mult(level, randomBits(1) ? 4096 : -4096);
        }
        acelp::synthesize(filter, pulses.data(), &speech[at], kSubframe);
    }
}

int ComfortNoise::randomBits(int count) {
    int bits = 0;
    for (; count > 0; --count) {
        bits = bits << 1 | (noise_ & 1);
        // The bit that leaves and bit 28 make the new one at the top. A register of zero would
        // stay zero, but no step leads there from another value.
        const int next = (noise_ ^ noise_ >> 28) & 1;
        noise_ = noise_ >> 1 | next << 30;
    }
    return bits;
}

}  // namespace codecs::amr
