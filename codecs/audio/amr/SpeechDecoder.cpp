/*
 * Decodes frames to samples: speech through an excitation that feeds a synthesis filter, pauses
 * through the comfort noise, and both through the post filter and a high pass. For each subframe,
 * the past excitation is repeated at the pitch lag, pulses are added, and the sum is filtered into
 * samples_. Lost frames take the same path with guessed gains and a held or drifting lag. Much
 * state passes from subframe to subframe in speech_, so the order of steps matters, and a pause
 * starts it afresh.
 */
#include "codecs/audio/amr/SpeechDecoder.h"

#include <algorithm>

#include "codecs/audio/amr/Pulses.h"

namespace codecs::amr {

using namespace fixed;
using acelp::kMaxLag;
using acelp::kSubframe;

namespace {

constexpr Word16 kMostSharpness = 13017;  // 0.79

using Lag = SpeechDecoder::Lag;
Lag fromSixths(int sixths) {
    // Rounds so that the rest lies between -2 and 3: 105 sixths become 17 and 3 sixths.
    const int whole = (sixths + 2) / 6;
    return {whole, sixths - 6 * whole};
}
Lag fromThirds(int thirds) {
    // The rest is -1 to 1 thirds, doubled into sixths: 58 thirds become 19 and 2 sixths.
    const int whole = (thirds + 1) / 3;
    return {whole, 2 * (thirds - 3 * whole)};
}

Lag decodeLag(Mode mode, int subframe, int index, int last) {
    // Relative lags count from the lag of the subframe before, so they need speech_.lag as the
    // last subframe left it.
    const bool isRelative = mode <= Mode::k515 ? subframe != 0 : subframe % 2 != 0;
    if (!isRelative) {
        // Short lags have fractions and long ones don't. The ranges join: index 462 is 94 and 3
        // sixths, 463 is 95.
        if (mode == Mode::k1220) return index < 463 ? fromSixths(index + 105) : Lag{index - 368, 0};
        return index < 197 ? fromThirds(index + 58) : Lag{index - 112, 0};
    }
    if (mode == Mode::k1220) return fromSixths(6 * std::clamp(last - 5, 18, kMaxLag - 9) + index - 3);
    const int below = mode == Mode::k795 ? 10 : 5;
    const int range = mode == Mode::k795 ? 19 : 9;
    // Moves the whole window, not just the lag, so that it fits between 20 and kMaxLag.
    const int lowest = std::clamp(last - below, 20, kMaxLag - range);
    if (mode > Mode::k670) return fromThirds(3 * lowest + index - 2);
    // 4 bits: thirds in the middle of the range, whole samples around.
    if (index < 4) return {lowest + index, 0};
    // The parts join here too: index 3 is lowest + 3, index 4 is a third more, 11 is lowest + 5
    // 2/3 and 12 is lowest + 6.
    return index < 12 ? fromThirds(3 * lowest + index + 6) : Lag{lowest + index - 6, 0};
}

// What is added to stress a strong pitch.
std::optional<acelp::Code> stressOf(const Word16* past, Word16 strength, Word16 gain, bool isHigh) {
    if (strength <= 16384) return std::nullopt;
    acelp::Code stress;
    for (std::size_t i = 0; i < stress.size(); ++i)
        stress[i] = round(L_shr(L_mult(mult(past[i], strength), gain), isHigh ? 1 : 0));
    return stress;
}

}  // namespace

void SpeechDecoder::decode(Frame frame, std::span<Word16, kFrameSamples> samples) {
    // The samples before this span are the end of the last frame. The filters need them as their
    // past.
    const std::span<Word16> now(samples_.begin() + acelp::kOrder, samples_.end());
    if (noise_.begin(frame) == ComfortNoise::State::Speech) {
        decodeSpeech(frame);
        // These learn from the frame after it is decoded, so that excite compares a frame with the
        // average of earlier ones.
        speech_.background.hear(now);
        noise_.hear(spectrum_.frequencies(), now);
        spectrum_.remember();
    } else {
        speech_ = {};
        speech_.smoother.startAfterPause();
        // A pause has one filter for all four subframes.
        filters_.fill(noise_.fill(frame, spectrum_, codeGains_, now));
    }
    // Writes to the caller's samples and leaves samples_ unfiltered, since its end is the past of
    // the next synthesis.
    postFilter_.filter(frame.mode, filters_, now.data(), samples.data());
    highPass_.filter(samples.data(), kFrameSamples);
    // Clears the lowest 3 bits, which leaves steps of 8.
    for (Word16& sample : samples) sample &= ~7;
    std::copy(samples_.end() - acelp::kOrder, samples_.end(), samples_.begin());
}

void SpeechDecoder::decodeSpeech(Frame& frame) {
    const bool isLost = frame.received != Received::Speech;
    // Invented fields must be in place before anything is read, because a lost frame is parsed
    // like a good one.
    if (frame.received == Received::Nothing) makeUp(frame, speech_.seed);
    countErrors(isLost);
    const Word16* fields = frame.fields.data();
    filters_ = spectrum_.decode(frame.mode, fields, isLost);
    fields += frame.mode == Mode::k1220 ? 5 : 3;
    for (int subframe = 0; subframe < kSubframes; ++subframe) {
        SubframeFields its = readSubframe(frame.mode, subframe, fields);
        decodeSubframe(frame.mode, subframe, its, isLost);
    }
    speech_.wasLost = isLost;
}

void SpeechDecoder::countErrors(bool isLost) {
    int& errors = speech_.errors;
    if (isLost)
        errors = std::min(errors + 1, 6);
    else
        errors = errors == 6 ? 5 : 0;
    // A frame of a pause that was damaged can look like speech: it must not be heard for long.
    if (noise_.before() == ComfortNoise::State::Speech) return;
    errors = 5;
    speech_.wasLost = noise_.before() == ComfortNoise::State::Fading;
}

SpeechDecoder::SubframeFields SpeechDecoder::readSubframe(Mode mode, int subframe, const Word16*& fields) {
    SubframeFields result;
    result.lag = *fields++;
    // The place of the pitch gain depends on the mode: before the pulses at 12.2 kbit/s, behind
    // them at 7.95. In the others it comes from the shared index.
    int pitchGain = mode == Mode::k1220 ? *fields++ : 0;
    result.code = decodePulses(mode, subframe, fields);
    if (mode == Mode::k795) pitchGain = *fields++;
    // At 4.75 kbit/s an odd subframe reads nothing here and uses the index of the even one before.
    if (mode != Mode::k475 || subframe % 2 == 0) speech_.gainIndex = *fields++;
    result.gains = lookUpGains(mode, subframe, pitchGain, speech_.gainIndex);
    return result;
}

void SpeechDecoder::decodeSubframe(Mode mode, int subframe, SubframeFields& fields, bool isLost) {
    const bool isHigh = mode == Mode::k1220;
    const Background& background = speech_.background;
    const bool isInNoise = background.isNoise() && (isLost || speech_.wasLost);
    const Trouble trouble{isLost, isInNoise, isInNoise && mode <= Mode::k590, background.sinceVoice()};

    const Lag lag = findLag(mode, subframe, fields.lag, trouble);
    Word16* const excitation = &speech_.excitation[acelp::kPastExcitation];
    // Writes the repeated past into the current subframe. The stress is taken from it below,
    // before excite mixes the pulses in.
    acelp::repeatPast(excitation, lag.whole, lag.sixths);

    Gains gains = decodeGains(mode, lag.whole, fields, isLost);
    const Word16 sharpness = std::min(gains.pitch, kMostSharpness);
    // Only now, since decodeGains repeats the pulses with the sharpness of an earlier subframe. At
    // 4.75 kbit/s just the odd subframes renew it.
    if (mode != Mode::k475 || subframe % 2 != 0) speech_.sharpness = sharpness;
    const bool isWeak = mode == Mode::k1020 && speech_.lag > 45;
    const Word16 strength = isHigh ? gains.pitch : isWeak ? shr(sharpness, 2) : sharpness;
    const auto stress = stressOf(excitation, shl(strength, 1), gains.pitch, isHigh);

    // The background learns the gain as decoded, before the limit below.
    if (!isLost) speech_.background.addPitchGain(gains.pitch);
    if (trouble.isHidden && gains.pitch > 12288)
        gains.pitch = std::min<Word16>(add(shr(sub(gains.pitch, 12288), 1), 12288), 14745);
    acelp::Code heard = excite(mode, subframe, fields.code, gains, trouble);
    synthesize(subframe, heard, stress);
    // Moves the past on by one subframe. It must follow synthesize, which may still scale the
    // excitation down.
    std::copy(speech_.excitation.begin() + kSubframe, speech_.excitation.end(), speech_.excitation.begin());
    speech_.lag = lag.whole;
}

SpeechDecoder::Lag SpeechDecoder::findLag(Mode mode, int subframe, int index, const Trouble& trouble) {
    const Lag lag = decodeLag(mode, subframe, index, speech_.lag);
    if (mode == Mode::k1220) {
        // Indexes from 61 on carry no lag, so the last one stays.
        const bool isNone = subframe % 2 != 0 && index >= 61;
        return trouble.isLost || isNone ? Lag{speech_.lag, 0} : lag;
    }
    if (!trouble.isLost) return lag;
    // While frames are lost the lag grows by one each subframe, so that the repetition doesn't hum
    // at one fixed pitch.
    if (speech_.lag < kMaxLag) ++speech_.lag;
    return {trouble.isHidden && trouble.sinceVoice > 4 ? lag.whole : speech_.lag, 0};
}

SpeechDecoder::Gains SpeechDecoder::decodeGains(Mode mode, int lag, SubframeFields& fields, bool isLost) {
    Speech& s = speech_;
    Gains gains;
    gains.pitch = isLost ? s.pitchGain.guess(s.errors) : fields.gains.pitch;
    gains.pitch = s.pitchGain.follow(gains.pitch, isLost, s.wasLost);
    // Before the code gain is decoded, which is worked out from the pulses with their repetitions.
    acelp::sharpen(fields.code, lag, shl(mode == Mode::k1220 ? gains.pitch : s.sharpness, 1));
    if (isLost) {
        gains.code = s.codeGain.guess(s.errors);
        codeGains_.skip();
    } else {
        gains.code = codeGains_.decode(mode, fields.code, fields.gains);
    }
    gains.code = s.codeGain.follow(gains.code, isLost, s.wasLost);
    return gains;
}

// The excitation that the next subframes build upon, and the one that is heard now: its pulses are softer.
acelp::Code SpeechDecoder::excite(Mode mode, int subframe, acelp::Code& code, const Gains& gains,
                                  const Trouble& trouble) {
    Speech& s = speech_;
    Word16* const excitation = &s.excitation[acelp::kPastExcitation];
    acelp::Code heard;
    // A copy, because the first mix below overwrites the repeated past in place.
    std::copy_n(excitation, kSubframe, heard.begin());
    const Word16 codeGain = s.smoother.smooth(mode, gains.code, spectrum_.frequenciesOf(subframe),
                                              spectrum_.average(), trouble.isHidden, trouble.sinceVoice);
    const int shift = mode == Mode::k1220 ? 2 : 1;
    const Word16 pitchGain = shr(gains.pitch, shift - 1);
    acelp::mix(excitation, pitchGain, code, gains.code, shift);
    s.dispersion.spread(mode, code, codeGain, gains.pitch,
                        trouble.isHidden && trouble.isLost && trouble.sinceVoice > 3);
    acelp::mix(heard.data(), pitchGain, code, codeGain, shift);

    const Word16 loudness = loudnessOf(heard.data());
    const bool isShort = s.errors < 4;
    if (trouble.isHidden && isShort && trouble.sinceVoice > 5)
        loudness_.fill(heard.data(), loudness, trouble.sinceVoice, s.wasLost);
    // Losses in noise are left out, or the concealment would learn from its own output, unless the
    // loss has gone on for long.
    if (!trouble.isInNoise || !isShort) loudness_.remember(loudness);
    return heard;
}

void SpeechDecoder::synthesize(int subframe, acelp::Code& excitation,
                               const std::optional<acelp::Code>& stress) {
    const acelp::Filter& filter = filters_[subframe];
    Word16* const out = &samples_[acelp::kOrder + subframe * kSubframe];
    acelp::Code stressed = excitation;
    if (stress) {
        for (std::size_t i = 0; i < stressed.size(); ++i) stressed[i] = add((*stress)[i], excitation[i]);
        // Brings the stressed excitation back to the loudness of the plain one. Silence has no
        // gain and stays as it is.
        if (const auto gain = gainTowards(excitation.data(), stressed.data()))
            for (Word16& sample : stressed) sample = amplified(sample, *gain);
    }
    if (!acelp::synthesize(filter, stressed.data(), out, kSubframe)) return;
    // When the first attempt reports true, the whole past is quartered along with this subframe,
    // so that later repetitions match in level. The second attempt writes over the first and
    // leaves out the stress.
    for (Word16& sample : speech_.excitation) sample = shr(sample, 2);
    for (Word16& sample : excitation) sample = shr(sample, 2);
    acelp::synthesize(filter, excitation.data(), out, kSubframe);
}

}  // namespace codecs::amr
