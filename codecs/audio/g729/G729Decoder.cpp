/*
 * Turns a packet into samples, frame by frame, with the length of a frame telling speech from
 * pause. Either kind fills excitation_ and sets filters_ for two subframes; synthesis makes
 * speech_ from them, and the post filter and high pass work on a copy for the output. The ends of
 * excitation_ and speech_ move to the front after a frame, since the next one builds on them.
 * Pitch lag, pulse energies, sharpness and spectral pairs carry over as well, so frames must come
 * in the order of the stream.
 */
#include "codecs/audio/g729/G729Decoder.h"

#include <algorithm>
#include <bit>

#include "infra/Utils/ByteReader.h"

namespace codecs {
namespace {

using namespace fixed;
using acelp::kSubframe;

constexpr int kSpeechBytes = 10;
constexpr int kPauseBytes = 2;

// With 16384 for 1, these are 0.2 and 0.79.
constexpr Word16 kLeastSharpness = 3277;
constexpr Word16 kMostSharpness = 13017;

struct Gains {
    // 16384 stands for 1 here, but 8192 in the gain of the pulses.
    Word16 pitch;
    Word16 code;
};
// By the two halves of the index: the gain of the past, and what the predicted gain of the pulses is short
// of.
constexpr Gains kFirstGains[] = {{3242, 9949}, {1551, 2425}, {2678, 27162}, {1921, 9291},
                                 {1831, 5022}, {1, 1516},    {356, 14756},  {57, 5404}};
constexpr Gains kSecondGains[] = {{5142, 592},   {17299, 1861},  {6160, 2395},  {16112, 3392},
                                  {826, 2005},   {18973, 5935},  {1994, 0},     {15434, 237},
                                  {10573, 2966}, {15132, 4914},  {11569, 1196}, {14194, 1630},
                                  {8091, 4861},  {15161, 14276}, {9120, 525},   {13260, 3256}};

struct Lag {
    int whole;
    int thirds;  // of a sample, -1 to 1
};
Lag lagOf(int thirds) {
    // Rounds to the nearest whole sample: 58 thirds become 19 and 1, 254 become 85 and -1.
    const int whole = (thirds + 1) / 3;
    return {whole, thirds - 3 * whole};
}
// Of the first subframe: in thirds of a sample up to 84 2/3, then in whole ones.
Lag firstLag(unsigned index) {
    const int at = static_cast<int>(index);
    return at < 197 ? lagOf(at + 58) : Lag{at - 112, 0};
}
// Of the second one: around that of the first.
Lag secondLag(unsigned index, int first) {
    // The 32 indices reach from 2/3 below lowest to 9 2/3 above it. Around 60, lowest is 55: index
    // 0 means 54 1/3, index 17 exactly 60. The clamp keeps the whole range within the permitted
    // lags.
    const int lowest = std::clamp(first - 5, 20, acelp::kMaxLag - 9);
    return lagOf(3 * lowest - 2 + static_cast<int>(index));
}

acelp::Code pulses(unsigned places, unsigned signs) {
    acelp::Code code{};
    // Each pulse has a track of its own, so that no two meet and none lies beyond 39: places 595
    // puts them at 15, 11, 7 and 4.
    const unsigned at[] = {5 * (places & 7), 5 * (places >> 3 & 7) + 1, 5 * (places >> 6 & 7) + 2,
                           5 * (places >> 10 & 7) + 3 + (places >> 9 & 1)};
    for (std::size_t i = 0; i < 4; ++i) code[at[i]] = signs >> i & 1 ? 8191 : -8192;
    return code;
}

}  // namespace

int G729Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return -2;
    const int rest = count % kSpeechBytes;
    const bool isWhole = count >= 0 && (rest == 0 || rest == kPauseBytes);
    // A wrong length below 10 bytes leaves out untouched. With 25 bytes, the first 20 are decoded
    // and -3 is returned at the end.
    if (!isWhole && count < kSpeechBytes) return -3;
    out.length = 0;
    out.sampleRate = 8000;
    out.bits = 16;
    out.channels = 1;
    std::span<const std::uint8_t> frames(bytes, static_cast<std::size_t>(isWhole ? count : count - rest));
    // Runs at least once, because an empty packet is a frame too.
    do {
        // Each frame needs 160 bytes of output, also one of 2 bytes or none. When fewer are left,
        // the remaining frames are not decoded; out.length tells how far it came.
        if (out.capacity - out.length < 2 * kFrame) break;
        const std::size_t length = std::min<std::size_t>(frames.size(), kSpeechBytes);
        decodeFrame(frames.first(length), out);
        frames = frames.subspan(length);
    } while (!frames.empty());
    return isWhole ? 0 : -3;
}

void G729Decoder::decodeFrame(std::span<const std::uint8_t> frame, AudioCodecBuffer& out) {
    const bool isSpeech = frame.size() == kSpeechBytes;
    const int lag = isSpeech ? decodeSpeech(frame.data()) : decodePause(frame);
    std::array<Word16, kFrame> samples;
    for (int i = 0; i < 2; ++i)
        postFilter_.filter(filters_[i], speech(i), lag, isSpeech, &samples[i * kSubframe]);
    highPass_.filter(samples.data(), kFrame);
    for (const Word16 sample : samples) out.put(sample);
    // What is kept is the sound before the post filter, so its emphasis does not feed back into
    // the synthesis.
    std::copy(speech_.begin() + kFrame, speech_.end(), speech_.begin());
    std::copy(excitation_.begin() + kFrame, excitation_.end(), excitation_.begin());
}

int G729Decoder::decodeSpeech(const std::uint8_t* bytes) {
    // 51 bits as far as the gains of the first subframe, 29 for the second one.
    const std::uint64_t first = Quzon::Infra::getBe<std::uint64_t>(bytes) >> 13;
    // Both reads overlap in bytes 6 and 7; the shift and the mask divide the 80 bits between them.
    const std::uint32_t second = Quzon::Infra::getBe<std::uint32_t>(bytes + 6) & 0x1FFFFFFF;
    setFilters(spectrum_.speech(first >> 43, first >> 33 & 0x3FF));

    // With a wrong parity, the lag of the last frame is the better guess.
    const unsigned lagIndex = first >> 25 & 0xFF;
    // The parity covers the upper six bits of the index: 0xB4 has four ones there, so the parity
    // bit must be 1.
    const bool isIntact = (std::popcount(lagIndex >> 2) + (first >> 24 & 1)) % 2 == 1;
    const Lag lag = isIntact ? firstLag(lagIndex) : Lag{lag_, 0};
    excite(0, lag.whole, lag.thirds, first & 0xFFFFFF);
    // Must precede the second excite: on overflow it quarters the excitation that the second
    // subframe repeats.
    synthesize(0);

    const Lag next = secondLag(second >> 24, lag.whole);
    excite(1, next.whole, next.thirds, second & 0xFFFFFF);
    synthesize(1);
    lag_ = next.whole;
    noise_.reset();
    return lag.whole;
}

int G729Decoder::decodePause(std::span<const std::uint8_t> frame) {
    if (!frame.empty()) {
        const unsigned fields = Quzon::Infra::getBe<std::uint16_t>(frame.data());
        // The pairs are kept, because empty frames later in the pause use them again.
        noisePairs_ = spectrum_.silence(fields >> 15, fields >> 10 & 0x1F, fields >> 6 & 0xF);
        noise_.setLevel(fields >> 1 & 0x1F);
    }
    noise_.fill(excitation(0));
    setFilters(noisePairs_);
    synthesize(0);
    synthesize(1);
    sharpness_ = kLeastSharpness;
    return lag_;
}

void G729Decoder::setFilters(const acelp::Lsp& pairs) {
    // The first subframe lies half way between the last frame's pairs and the new ones, so pairs_
    // may change only afterwards.
    filters_ = {acelp::toFilter(acelp::halfWay(pairs_, pairs)), acelp::toFilter(pairs)};
    pairs_ = pairs;
}

void G729Decoder::excite(int subframe, int lag, int thirds, unsigned fields) {
    acelp::repeatPast(excitation(subframe), lag, 2 * thirds);
    acelp::Code code = pulses(fields >> 11, fields >> 7 & 0xF);
    // Uses the pitch gain of the subframe before; sharpness_ takes the new one only at the end.
    acelp::sharpen(code, lag, shl(sharpness_, 1));

    const Gains& a = kFirstGains[fields >> 4 & 7];
    const Gains& b = kSecondGains[fields & 0xF];
    const Word16 pitchGain = add(a.pitch, b.pitch);
    acelp::mix(excitation(subframe), pitchGain, code, codeGain(code, a.code + b.code), 1);
    sharpness_ = std::clamp(pitchGain, kLeastSharpness, kMostSharpness);
}

// The factor corrects what the energies of the last subframes foretell; 8192 stands for 1.
fixed::Word16 G729Decoder::codeGain(const acelp::Code& code, int factor) {
    const Halves expected = acelp::predictGain(code, energies_, L_mult(32588, 32), 5439);
    const Word16 mantissa = extract_l(acelp::powerOfTwo(14, expected.lo));
    // The two table values can add up to 41438, too much for 16 bits, hence the int and the
    // halving.
    const Word16 gain = extract_h(L_shl(L_mult(extract_l(factor >> 1), mantissa), expected.hi - 10));

    const Halves correction = acelp::logarithm(factor);
    // The logarithm of 8192 is 13, so an exact prediction leaves 0. A factor of 16384 is one
    // octave and enters the history as 6165, which is 6.02 decibels at 1024 each. The newest comes
    // first and the oldest drops out, so this must run once a subframe.
    const Word32 octaves = L_Comp({sub(correction.hi, 13), correction.lo});
    energies_ = {mult(extract_h(L_shl(octaves, 13)), 24660), energies_[0], energies_[1], energies_[2]};
    return gain;
}

void G729Decoder::synthesize(int subframe) {
    const acelp::Filter& filter = filters_[subframe];
    if (!acelp::synthesize(filter, excitation(subframe), speech(subframe), kSubframe)) return;
    // The past is quartered too, since later subframes repeat it and would otherwise bring the
    // overflow back.
    for (Word16& sample : excitation_) sample = shr(sample, 2);
    acelp::synthesize(filter, excitation(subframe), speech(subframe), kSubframe);
}

}  // namespace codecs
