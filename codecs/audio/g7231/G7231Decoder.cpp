/*
 * Turns a stream of G.723.1 bytes, at 6.3 or 5.3 kbit/s, into 16-bit sound at 8000 Hz. Bytes
 * gather until a frame is whole. Its codes are then unpacked, and an excitation is built from
 * pulses, the past excitation or noise. That passes through filters interpolated between the last
 * spectrum and the new one, and a postfilter evens out its loudness. Excitation, spectrum, filter
 * memories and gains carry over from frame to frame, so frames must come in order and each step
 * must read the old state before it is replaced.
 */
#include "codecs/audio/g7231/G7231Decoder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <span>

#include "codecs/audio/FixedPoint.h"
#include "codecs/audio/g7231/G7231Tables.h"

namespace codecs {
namespace {

using namespace fixed;
using namespace g7231;

// Pitch codes run from 0 to 123, so a coded pitch ends at 141. The delay can be 2 more and the
// five-tap filter reaches 2 further, which gives 145.
constexpr int kShortestPitch = 18;
constexpr int kLongestPitch = 145;
// Pulses of a subframe stand on its even or on its odd samples, which leaves 30 places for them.
constexpr int kPlaces = 30;
constexpr std::array<int, 4> kPulses{6, 5, 6, 5};
// The ways to put 6 or 5 pulses on 30 places; a position code from here on names no arrangement.
constexpr std::array<int, 4> kPlacings{593775, 142506, 593775, 142506};
constexpr int kNoiseSeed = 12345;

// Holds a bare pointer without a length. What unpack reads adds up to 192, 160, 32 or 2 bits by
// kind, so the buffer must hold 24, 20, 4 or 1 bytes.
class FrameBits {
public:
    explicit FrameBits(const std::uint8_t* bytes) : bytes_(bytes) {}
    // The lowest bit comes first.
    unsigned read(int count) {
        // From a byte 0x06, read(2) gives 2 and the next read(2) gives 1.
        unsigned value = 0;
        for (int i = 0; i < count; ++i, ++at_) value |= (bytes_[at_ / 8] >> at_ % 8 & 1u) << i;
        return value;
    }
    int number(int count) { return static_cast<int>(read(count)); }

private:
    const std::uint8_t* bytes_;
    int at_ = 0;
};

// sum + 2 * value
Word32 addTwice(Word32 sum, std::int64_t value) { return L_add(sum, L_saturate(2 * value)); }

// Twice the sum of the products, as L_mac doubles each one, and held at the 32-bit limits. With 60
// samples from normalize it comes to at most 2,013,265,920 and still fits.
Word32 product(const std::int16_t* a, const std::int16_t* b, int count) {
    Word32 sum = 0;
    for (int i = 0; i < count; ++i) sum = L_mac(sum, a[i], b[i]);
    return sum;
}

// The fraction is in 32768ths. The product needs 64 bits, and the shift rounds down: -3 times
// 16384 gives -2.
std::int32_t multiply15(std::int32_t x, std::int32_t fraction) {
    return static_cast<std::int32_t>(std::int64_t{x} * fraction >> 15);
}

// With 14 bits, of which the lowest is 0.
std::int16_t root(std::int32_t square) {
    // Gives the root of half the square, so a fraction of 2^31 becomes one of 2^15: 2^30, a half,
    // gives 23170, which is 0.707. The square must not be negative.
    const auto whole = static_cast<int>(std::sqrt(static_cast<double>(square) * 2));
    return static_cast<std::int16_t>(whole >> 1 & ~1);
}

// How far a value that isn't negative can be shifted left without touching the sign. The 1 makes
// zero count like one, with 30.
int headroom(std::int32_t value) { return std::countl_zero(static_cast<std::uint32_t>(value) | 1) - 1; }

// Makes sound as loud as it can be with 13 bits; how many bits were gained.
int normalize(std::span<const std::int16_t> sound, std::int16_t* out) {
    // The magnitudes joined by OR have the same top bit as the largest of them, which is what the
    // shift depends on. For a loudest sample of 1000 the shift is 5: 32000, then 4000 after the
    // three bits are dropped, and the result is 2.
    int loudest = 0;
    for (const int sample : sound) loudest |= std::abs(sample);
    const int shift = std::max(headroom(loudest) - 16, 0);
    for (const int sample : sound)
        *out++ = static_cast<std::int16_t>(static_cast<std::int16_t>(sample * (1 << shift)) >> 3);
    return shift - 3;
}

// Gives 0 to range - 1 and moves the seed on. From 12345 the seed becomes 9476, and with a range
// of 21 that draws 6. As the draws share one seed, changing their number or order changes all
// later ones.
int noise(int& seed, int range) {
    seed = (seed * 521 + 259) & 0xFFFF;
    return (seed & 0x7FFF) * range >> 15;
}

// Line spectral pairs to the coefficients of the synthesis filter.
void toFilter(std::array<std::int16_t, 10>& pairs) {
    for (std::int16_t& pair : pairs) {
        // The upper bits choose a table entry and the lower 7 the place between it and the next,
        // taken at the middle of its step. Index 511 reads entry 512 as well, so the table needs
        // 513 entries.
        const auto at = static_cast<std::size_t>(pair >> 7 & 511);
        const std::int32_t start = kCosine[at] * 65536;
        const std::int32_t rest = (kCosine[at + 1] - kCosine[at]) * (((pair & 127) * 256 + 128) * 2);
        pair = static_cast<std::int16_t>(-(addTwice(0x8000, start + rest) >> 16));
    }
    // Two polynomials, one of the even and one of the odd pairs. Each pair brings a factor; all is halved
    // with each of them.
    std::array<std::array<std::int32_t, 6>, 2> f{};
    // Each pair p gives a factor 1 + pz + z², where p is minus twice the cosine in 16384ths. The
    // products read the same from both ends, so the coefficients up to the middle one are enough.
    // The first two factors are multiplied out directly, with 1 as 2^28.
    for (std::size_t p = 0; p < 2; ++p) {
        auto& c = f[p];
        c[0] = 1 << 28;
        c[1] = (pairs[p] + pairs[p + 2]) * (1 << 14);
        c[2] = pairs[p] * pairs[p + 2] + (2 << 28);
        for (std::size_t i = 2; i < 5; ++i) {
            const std::int32_t factor = pairs[2 * i + p];
            // The middle coefficient would need its upper neighbour, which equals the lower one by
            // symmetry. It has to be found before the lower coefficients are overwritten.
            c[i + 1] = L_saturate(std::int64_t{c[i - 1]} + multiply15(c[i], factor));
            // Downwards, because each new coefficient needs the old values of the two below it.
            // For the same reason c[0] and c[1] change last.
            for (std::size_t j = i; j >= 2; --j)
                c[j] = multiply15(c[j - 1], factor) + (c[j] >> 1) + (c[j - 2] >> 1);
            c[0] >>= 1;
            c[1] = ((factor * 65536 >> i) + c[1]) >> 1;
        }
    }
    // Multiplies one polynomial by 1 + z and the other by 1 - z. Half their sum is the filter, and
    // the mirrored coefficient needs just the opposite sign of the second part. The results are in
    // 8192ths, which synthesize and emphasize rely on.
    for (std::size_t i = 0; i < 5; ++i) {
        const std::int64_t sum = std::int64_t{f[0][i + 1]} + f[0][i];
        const std::int64_t difference = std::int64_t{f[1][i + 1]} - f[1][i];
        pairs[i] = extract_h(L_saturate((sum + difference) * 8 + 0x8000));
        pairs[9 - i] = extract_h(L_saturate((sum - difference) * 8 + 0x8000));
    }
}

// The gains of comfort noise stand on three stretches with steps of 2, 4 and 8.
constexpr std::array<int, 3> kGainStretch{0, 32, 96};
int noiseGain(int index) {
    // Index 20 lies on the second stretch: 32 + 4 * 4 = 48, times 32 gives 1536. The gain is thus
    // in 32nds of a sample's size.
    const int stretch = std::min(index / 16, 2);
    return (kGainStretch[static_cast<std::size_t>(stretch)] + ((index - 16 * stretch) << (stretch + 1))) * 32;
}

// For a pause that begins without a frame of its own: the number of its gain, by the energy of the speech.
int gainWithoutSilenceFrame(std::int32_t energy) {
    if (energy >= 231233) return 63;
    const int stretch = energy >= 18432 ? 3 : energy >= 2048 ? 1 : 0;
    const auto square = [stretch](int step) {
        const int gain = stretch * 32 + (step << stretch);
        return gain * gain;
    };
    // Halving search for the step whose square is the first above the energy; the last comparison
    // settles the final step. Energy 3600 goes from step 8 to 12, 14 and 15, since 48², 56² and
    // 60² don't exceed it; 62² does, and the result is 15.
    const int bits = stretch == 3 ? 4 : 3;
    int step = 1 << bits;
    for (int i = 0, change = step / 2; i < bits; ++i, change /= 2)
        step += energy >= square(step) ? change : -change;
    return (stretch - 1) * 16 + step + (energy >= square(step));
}

}  // namespace

// Input may be split anywhere: bytes of an unfinished frame wait in frame_ for the next call. The
// output starts anew with each call, so the caller has to take it before calling again.
int G7231Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (!bytes || !out.data) return -2;
    if (count < 1) return -3;
    out.length = 0;
    out.sampleRate = 8000;
    out.bits = 16;
    out.channels = 1;
    const bool isOfLongFrames = count % 24 == 0;
    // Must be asked before the loop, which changes the state that the answer depends on.
    const bool hasOwnLengths = haveOwnLengths(bytes, count);
    for (int i = 0; i < count; ++i) {
        if (gathered_ == 0 && !knowsSize_) {
            // Frames without speech say nothing of the rate.
            const auto kind = static_cast<Kind>(bytes[i] & 3);
            knowsSize_ = kind == Kind::HighRate || kind == Kind::LowRate;
            // Until a speech frame has shown the rate, the byte count decides: 48 bytes of pauses
            // are read as two frames of 24, 40 bytes as two of 20. A later speech frame can still
            // correct this.
            frameSize_ = kind == Kind::HighRate || (!knowsSize_ && isOfLongFrames) ? 24 : 20;
        }
        frame_[static_cast<std::size_t>(gathered_++)] = bytes[i];
        // Without lengths of their own, short frames are filled up to the size of a speech frame,
        // and the filling is gathered along with them but not read.
        if (gathered_ < (hasOwnLengths ? lengthOf(frame_[0]) : frameSize_)) continue;
        gathered_ = 0;
        // Capacity is in bytes, two for a sample. When the room runs out, the frame just gathered
        // and the bytes after it are not decoded and the result is still 0, so the caller must
        // provide room for all frames that a call can complete.
        if (out.capacity - out.length < kFrame * 2) break;
        decodeFrame(out);
    }
    // After a call that ended within a frame, the next input may begin in the middle of one, so
    // its first byte can no longer be taken for a head.
    isCut_ = isCut_ || gathered_ > 0;
    return 0;
}

int G7231Decoder::lengthOf(std::uint8_t head) {
    constexpr std::array<int, 4> kLengths{24, 20, 4, 1};  // by Kind
    return kLengths[head & 3];
}

// Whether they are whole frames without anything to fill them up. A pause begins at the end.
bool G7231Decoder::haveOwnLengths(const std::uint8_t* bytes, int count) const {
    // Input of exactly one known frame size is taken as one frame, filled up if need be.
    if (isCut_ || (knowsSize_ && count == frameSize_)) return false;
    int at = 0;
    // Steps from head to head, up to and including the first frame without speech, and must land
    // exactly on the end. A frame of 24 bytes and one of 4 pass as 28 bytes; a silence frame at
    // the head of 24 bytes stops at 4 and does not.
    for (bool isSpeech = true; at < count && isSpeech; at += lengthOf(bytes[at]))
        isSpeech = lengthOf(bytes[at]) >= 20;
    return at == count;
}

// False for a frame with codes that stand for nothing.
bool G7231Decoder::unpack(const std::uint8_t* bytes, Frame& frame) {
    // The order of the reads is the layout of the frame, so none can be moved or dropped. A false
    // result makes decodeFrame treat the frame as lost.
    FrameBits bits(bytes);
    frame.kind = static_cast<Kind>(bits.read(2));
    if (frame.kind == Kind::Nothing) return true;
    frame.spectrum = bits.read(24);
    if (frame.kind == Kind::Silence) {
        frame.silenceGain = bits.number(6);
        return true;
    }
    auto& parts = frame.parts;
    // Two subframes share a pitch. The second has its own delay, from 1 below to 2 above that
    // pitch.
    for (std::size_t i = 0; i < 4; i += 2) {
        const int code = bits.number(7);
        if (code > 123) return false;
        parts[i].pitch = parts[i + 1].pitch = parts[i].delay = code + kShortestPitch;
        parts[i + 1].delay = parts[i + 1].pitch + bits.number(2) - 1;
    }
    const bool isHighRate = frame.kind == Kind::HighRate;
    // One number holds both choices: 1000 is filter 41 and gain 16, as 41 * 24 + 16 = 1000. With a
    // short pitch at the high rate, the top bit tells whether the pulses repeat, and the remaining
    // 11 bits have room for just 85 filters. The pitches must therefore be known by now.
    for (Subframe& part : parts) {
        int code = bits.number(12);
        int filters = 170;
        if (isHighRate && part.pitch < kSubframe - 2) {
            part.repeatsPulses = code >> 11;
            code &= 0x7FF;
            filters = 85;
        }
        part.taps = code / 24;
        part.gain = code % 24;
        if (part.taps >= filters) return false;
    }
    for (Subframe& part : parts) part.grid = bits.number(1);
    if (isHighRate) {
        bits.read(1);
        // The upper parts of the four positions share 13 bits as digits with 9 or 10 values, since
        // 593775 >> 16 is 9 and 142506 >> 14 is 8. For example, 5000 = 6 * 810 + 1 * 90 + 5 * 9 +
        // 5 gives 6, 1, 5 and 5.
        const int together = bits.number(13);
        const std::array<int, 4> upper{together / 810, together / 90 % 9, together % 90 / 9, together % 9};
        for (std::size_t i = 0; i < 4; ++i) {
            const int lower = i % 2 == 0 ? 16 : 14;
            parts[i].positions = (upper[i] << lower) + bits.number(lower);
        }
        for (std::size_t i = 0; i < 4; ++i) parts[i].signs = bits.read(kPulses[i]);
    } else {
        for (Subframe& part : parts) part.positions = bits.number(12);
        for (Subframe& part : parts) part.signs = bits.read(4);
    }
    return true;
}

void G7231Decoder::decodeFrame(AudioCodecBuffer& out) {
    Frame frame;
    const bool isLost = !unpack(frame_.data(), frame);
    // A bad frame after speech is concealed as speech; in a pause, the pause just goes on. As
    // last_ then keeps the speech kind, several losses in a row are all concealed.
    if (isLost) frame.kind = last_ == Kind::HighRate || last_ == Kind::LowRate ? last_ : Kind::Nothing;
    const bool isSpeech = frame.kind == Kind::HighRate || frame.kind == Kind::LowRate;
    Sound sound;
    Filters filters;
    if (isSpeech) {
        if (!isLost) isHighRate_ = frame.kind == Kind::HighRate;
        filters = filtersTo(dequantize(frame.spectrum, isLost));
        decodeSpeech(frame, isLost, sound);
    } else {
        // Here the order is reversed: fillPause may still need the old spectrum_ and sets
        // silence_, and filtersTo then replaces spectrum_.
        fillPause(frame, sound);
        filters = filtersTo(silence_);
    }
    last_ = frame.kind;
    synthesize(filters, sound, out);
}

G7231Decoder::Spectrum G7231Decoder::dequantize(unsigned index, bool isLost) const {
    // The spectrum is coded as a change from its mean plus a part of the last deviation: 0.375 of
    // it, or about 0.72 when there is no new index to go by.
    const std::int16_t trust = isLost ? 23552 : 12288;  // how much of the last spectrum goes on
    const int distance = isLost ? 512 : 256;
    if (isLost) index = 0;
    Spectrum spectrum;
    for (std::size_t i = 0; i < kOrder; ++i) {
        // Three bytes of the index, the highest first, serve 3, 3 and 4 values.
        const std::size_t band = std::min<std::size_t>(i / 3, 2);
        const int change = kSpectrum[band][index >> (8 * (2 - band)) & 255][i - 3 * band];
        const int kept = mult_r(static_cast<std::int16_t>(spectrum_[i] - kMeanSpectrum[i]), trust);
        spectrum[i] = static_cast<std::int16_t>(change + kept + kMeanSpectrum[i]);
    }
    // Neighbours keep their distance, or the filter would sing.
    for (int round = 0; round < kOrder; ++round) {
        spectrum.front() = std::max<std::int16_t>(spectrum.front(), 0x180);
        spectrum.back() = std::min<std::int16_t>(spectrum.back(), 0x7E00);
        for (std::size_t i = 1; i < kOrder; ++i) {
            // Values that are too close are pushed apart evenly: 1000 and 1100 miss 156 of 256 and
            // become 922 and 1178. This can bring one of them too near its other neighbour, hence
            // the rounds.
            const int missing = distance + spectrum[i - 1] - spectrum[i];
            if (missing <= 0) continue;
            spectrum[i - 1] = static_cast<std::int16_t>(spectrum[i - 1] - (missing >> 1));
            spectrum[i] = static_cast<std::int16_t>(spectrum[i] + (missing >> 1));
        }
        // A shortfall of up to 4 is accepted, since halving an odd number already leaves 1
        // missing.
        bool isStable = true;
        for (std::size_t i = 1; i < kOrder; ++i)
            isStable &= distance + spectrum[i - 1] - spectrum[i] - 4 <= 0;
        if (isStable) return spectrum;
    }
    // If the rounds don't settle it, the last frame's spectrum is used again.
    return spectrum_;
}

// From the spectrum of the last frame to that of this one, a quarter of the way with each subframe.
G7231Decoder::Filters G7231Decoder::filtersTo(const Spectrum& spectrum) {
    Filters filters;
    for (int part = 0; part < 4; ++part) {
        Spectrum& filter = filters[static_cast<std::size_t>(part)];
        for (std::size_t i = 0; i < kOrder; ++i)
            filter[i] =
                static_cast<std::int16_t>((spectrum_[i] * (3 - part) + spectrum[i] * (part + 1) + 2) >> 2);
        toFilter(filter);
    }
    // Only now may the old spectrum go: dequantize and the weights above needed it. The last
    // subframe has already used the new one in full.
    spectrum_ = spectrum;
    return filters;
}

void G7231Decoder::decodeSpeech(const Frame& frame, bool isLost, Sound& sound) {
    constexpr int kMostLost = 3;
    // Starting over with each speech frame makes the noise of a pause independent of earlier
    // pauses.
    noiseSeed_ = kNoiseSeed;
    // The end of the last frame becomes the past of this one; pitch lags reach back into it.
    std::copy_n(excitation_.end() - kPast, kPast, excitation_.begin());
    if (isLost) {
        // The first two losses in a row are concealed, with the noise gain falling by a quarter
        // each time. From the third on there is silence, and the past is cleared too.
        lost_ = std::min(lost_ + 1, kMostLost);
        gain_ = (gain_ * 3 + 2) >> 2;
        if (lost_ < kMostLost) {
            conceal(sound);
        } else {
            excitation_ = {};
            sound = {};
        }
        return;
    }
    lost_ = 0;
    const auto& parts = frame.parts;
    gain_ = kPulseGains[static_cast<std::size_t>((parts[2].gain + parts[3].gain) / 2)];
    // One subframe after the other, because addPast may reach into the subframe just finished.
    for (int i = 0; i < 4; ++i) {
        const Subframe& part = parts[static_cast<std::size_t>(i)];
        std::int16_t* const samples = &excitation_[static_cast<std::size_t>(kPast + i * kSubframe)];
        std::fill_n(samples, kSubframe, std::int16_t{0});
        addPulses(part, i, samples);
        addPast(part, samples);
    }
    // Also fills scaled_, which findEcho searches, so it has to run after the whole excitation is
    // built and before the loop below.
    classify(parts[2].pitch);
    for (int i = 0; i < 4; ++i) {
        const int at = kPast + i * kSubframe;
        const PitchEcho echo = findEcho(at, parts[static_cast<std::size_t>(i)].pitch);
        for (int j = 0; j < kSubframe; ++j) {
            const int own = excitation_[static_cast<std::size_t>(at + j)];
            const int other = echo.other ? excitation_[static_cast<std::size_t>(at + j + echo.distance)] : 0;
            // The echo goes into sound alone. The excitation stays as it was, since later frames
            // are predicted from it.
            sound[static_cast<std::size_t>(i * kSubframe + j)] =
                saturate((own * echo.own + other * echo.other + 0x4000) >> 15);
        }
    }
}

void G7231Decoder::addPulses(const Subframe& part, int number, std::int16_t* samples) const {
    const int gain = kPulseGains[static_cast<std::size_t>(part.gain)];
    if (isHighRate_) {
        const auto which = static_cast<std::size_t>(number);
        // Such a number names no arrangement: the subframe gets no pulses, just the past.
        if (part.positions >= kPlacings[which]) return;
        std::size_t set = kPulsePlaces.size() - static_cast<std::size_t>(kPulses[which]);
        // The position is the rank of an arrangement. Each table entry is taken as the number of
        // arrangements with the next pulse at this place; a rank at or beyond it skips them and
        // tries the next place. The first pulse found takes the highest sign bit.
        int rest = part.positions;
        for (int place = 0; place < kPlaces && set < kPulsePlaces.size(); ++place) {
            const int ways = kPulsePlaces[set][static_cast<std::size_t>(place)];
            if (rest >= ways) {
                rest -= ways;
                continue;
            }
            ++set;
            const bool isNegative = part.signs >> (kPulsePlaces.size() - set) & 1;
            samples[part.grid + 2 * place] = static_cast<std::int16_t>(isNegative ? -gain : gain);
        }
        if (part.repeatsPulses) {
            // Repeats are made from a copy, or each round would repeat the earlier repeats as
            // well. With a pitch of 25 the pulses come again after 25 and 50 samples.
            const std::array<std::int16_t, kSubframe> once = [samples] {
                std::array<std::int16_t, kSubframe> copy;
                std::copy_n(samples, kSubframe, copy.begin());
                return copy;
            }();
            for (int shift = part.pitch; shift < kSubframe; shift += part.pitch)
                for (int i = shift; i < kSubframe; ++i)
                    samples[i] =
                        static_cast<std::int16_t>(samples[i] + once[static_cast<std::size_t>(i - shift)]);
        }
        return;
    }
    // Each pulse has its own track, 2 samples from the next, with 8 places 8 samples apart. The
    // last can fall beyond the subframe, as 7 * 8 + 6 = 62, and is then left out. A set sign bit
    // means plus here, but minus at the high rate.
    for (int i = 0; i < 4; ++i) {
        const int place = (part.positions >> 3 * i & 7) * 8 + part.grid + 2 * i;
        if (place < kSubframe) samples[place] = static_cast<std::int16_t>(part.signs >> i & 1 ? gain : -gain);
    }
    const Echo echo = kEchoes[static_cast<std::size_t>(part.taps)];
    const int delay = part.delay + echo.delay;
    if (delay >= kSubframe - 2) return;
    // Works upwards in place, so an echo is itself echoed after another delay.
    for (int i = delay; i < kSubframe; ++i)
        samples[i] = static_cast<std::int16_t>(samples[i] + (echo.gain * samples[i - delay] >> 15));
}

// The pulses at twice their size, and the past one pitch ago through its filter. Where the pitch is shorter
// than the subframe, it comes again and again.
void G7231Decoder::addPast(const Subframe& part, std::int16_t* samples) const {
    // Has to match the condition in unpack, which limits taps to 84 or 169 accordingly.
    const bool isShort = isHighRate_ && part.pitch < kSubframe - 2;
    const auto taps = static_cast<std::size_t>(part.taps);
    const std::int16_t* const filter = isShort ? kPitchTaps85[taps].data() : kPitchTaps170[taps].data();
    std::array<std::int16_t, kSubframe + 4> past;
    // Two samples more on either side of the subframe, for the five taps. With a delay of 20,
    // sample 45 is taken from 15 before the start.
    past[0] = samples[-part.delay - 2];
    past[1] = samples[-part.delay - 1];
    for (int i = 0; i < kSubframe + 2; ++i)
        past[static_cast<std::size_t>(i + 2)] = samples[i % part.delay - part.delay];
    for (int i = 0; i < kSubframe; ++i) {
        const Word32 sum = product(&past[static_cast<std::size_t>(i)], filter, 5);
        samples[i] = add(saturate(samples[i] * 2), extract_h(addTwice(0x8000, sum)));
    }
}

// Whether the end of this frame is voiced: if the next one gets lost, it goes on like that.
void G7231Decoder::classify(int pitch) {
    constexpr int kLength = 2 * kSubframe;
    // During speech currentGain_ holds this shift and silenceGain_ an energy, not gains. fillPause
    // turns them into a gain when a pause begins without a silence frame.
    currentGain_ = normalize(excitation_, scaled_.data());
    const std::int16_t* const end = scaled_.data() + kPast + kLength;
    Word32 most = 0;
    int best = 0;
    // Keeps the largest lag below at 145, within the past that is kept.
    pitch = std::min(pitch, kLongestPitch - 3);
    for (int lag = pitch - 3; lag <= pitch + 3; ++lag) {
        const Word32 likeness = product(end, end - lag, kLength);
        if (likeness <= most) continue;
        most = likeness;
        best = lag;
    }
    const int likeness = fixed::round(most);
    silenceGain_ = fixed::round(product(end, end, kLength));
    voicedPitch_ = 0;
    if (likeness <= 0) return;
    const int energy = fixed::round(product(end - best, end - best, kLength));
    // Voiced if the squared likeness is more than an eighth of the product of both energies. With
    // energies of 1000 and 800 that takes a likeness of 317.
    if (energy * silenceGain_ >> 3 < likeness * likeness) voicedPitch_ = best;
}

G7231Decoder::PitchEcho G7231Decoder::findEcho(int at, int pitch) const {
    const std::int16_t* const own = scaled_.data() + at;
    pitch = std::min(pitch, kLongestPitch - 3);
    struct Side {
        int distance = 0;
        Word32 likeness = 0;
        Word32 energy = 0;
    };
    const auto search = [&](int direction, int farthest) {
        Side side;
        for (int lag = pitch - 3; lag <= farthest; ++lag) {
            const Word32 likeness = product(own, own + direction * lag, kSubframe);
            if (likeness > side.likeness) side = {direction * lag, likeness, 0};
        }
        if (side.distance) side.energy = product(own + side.distance, own + side.distance, kSubframe);
        return side;
    };
    // Looking ahead must not pass the end of the frame. In the last subframe the limit is 0, so
    // just the past remains.
    Side ahead = search(1, std::min(kPast + kFrame - kSubframe - at, pitch + 3)),
         behind = search(-1, pitch + 3);
    if (!ahead.distance && !behind.distance) return {};
    Word32 energy = product(own, own, kSubframe);
    // One shift for all five, by the largest, leaves their ratios alone and lets their products be
    // formed from 16-bit values.
    const int shift =
        headroom(std::max({energy, ahead.likeness, ahead.energy, behind.likeness, behind.energy}));
    for (Word32* value : {&energy, &ahead.likeness, &ahead.energy, &behind.likeness, &behind.energy})
        *value = *value << shift >> 16;
    Side side = ahead.distance ? ahead : behind;
    if (ahead.distance && behind.distance) {
        // Compares squared likeness over energy for both sides, multiplied crosswise to spare the
        // divisions. On a tie the side ahead stays.
        const int forward = behind.energy * ((ahead.likeness * ahead.likeness + 0x4000) >> 15);
        const int backward = ahead.energy * ((behind.likeness * behind.likeness + 0x4000) >> 15);
        if (forward < backward) side = behind;
    }
    PitchEcho echo{side.distance, 32767, 0};
    // An echo that explains no more than a quarter of the energy is left out.
    if (side.likeness * side.likeness * 2 <= energy * side.energy >> 1) return echo;
    const int weight = isHighRate_ ? 6144 : 8192;
    // The echo's share is at most 0.1875 at the high rate and 0.25 at the low one. The first case
    // also covers an energy of 0, which could not be a divisor.
    const int gain =
        side.likeness >= side.energy ? weight : (side.likeness << 15) / side.energy * weight >> 15;
    // Energy of the sum, e + 2gl + g²E, at half size. Both shares are then scaled so that the
    // subframe keeps its loudness; the comparison below also catches a sum of 0 before the
    // division.
    const Word32 mixed =
        L_add((energy << 15) + side.likeness * gain * 2, (gain * gain >> 15) * side.energy + 0x8000) >> 16;
    const int ratio = energy >= mixed * 2 ? 32767 : (energy << 14) / mixed;
    echo.own = root(ratio << 16);
    echo.other = saturate(gain * echo.own >> 15);
    return echo;
}

void G7231Decoder::conceal(Sound& sound) {
    std::int16_t* const samples = &excitation_[kPast];
    for (int i = 0; i < kFrame; ++i) {
        if (voicedPitch_) {
            const int before = samples[i - voicedPitch_];
            // One pitch period is lowered to three quarters and then copied on, as later samples
            // read those already written. A second loss starts from the lowered ones: 1000 becomes
            // 750, then 562.
            samples[i] = static_cast<std::int16_t>(i < voicedPitch_ ? before * 3 >> 2 : before);
        } else {
            seed_ = static_cast<std::int16_t>(seed_ * 521 + 259);
            samples[i] = static_cast<std::int16_t>(gain_ * seed_ >> 15);
        }
    }
    std::copy_n(samples, kFrame, sound.begin());
}

void G7231Decoder::fillPause(const Frame& frame, Sound& sound) {
    const bool wasSpeech = last_ == Kind::HighRate || last_ == Kind::LowRate;
    if (frame.kind == Kind::Silence) {
        // A silence frame sets the target itself; a pause without one, right after speech, derives
        // it below. In a pause that merely goes on, the old target and spectrum stay.
        silenceGain_ = noiseGain(frame.silenceGain);
        silence_ = dequantize(frame.spectrum, false);
    } else if (wasSpeech) {
        // Takes back what normalize gained, twice over as this is an energy, and the 16 bits that
        // rounding dropped. 273 / 65536 is about 1/240: the energy is twice the sum of 120
        // squares, so this gives their mean.
        const int shift = 16 - currentGain_ * 2;
        const Word32 energy = L_shl(silenceGain_, shift);
        silenceGain_ =
            noiseGain(gainWithoutSilenceFrame(static_cast<Word32>(std::int64_t{energy} * 273 >> 16)));
        silence_ = spectrum_;
    }
    // The first frame of a pause takes the gain at once, because currentGain_ still holds the
    // shift from classify. Later ones move an eighth of the way: from 800 towards 1600 gives 900.
    currentGain_ = wasSpeech ? silenceGain_ : (currentGain_ * 7 + silenceGain_) >> 3;
    std::copy_n(excitation_.end() - kPast, kPast, excitation_.begin());
    makeNoise();
    std::copy_n(&excitation_[kPast], kFrame, sound.begin());
}

// Like speech of 6.3 kbit/s with drawn parameters, as loud as the pause is to be.
void G7231Decoder::makeNoise() {
    constexpr int kCount = 11;  // pulses in two subframes
    std::array<Subframe, 4> parts;
    // With the offsets below, no delay exceeds 143, so addPast stays within the kept past.
    parts[0].pitch = parts[1].pitch = noise(noiseSeed_, 21) + 123;
    parts[2].pitch = parts[3].pitch = noise(noiseSeed_, 19) + 123;
    constexpr std::array<int, 4> kDelays{0, -1, 0, 2};
    for (std::size_t i = 0; i < 4; ++i) {
        parts[i].taps = noise(noiseSeed_, 50) + 1;
        parts[i].delay = parts[i].pitch + kDelays[i];
    }
    std::array<int, 4> grid{};
    std::array<std::array<int, kCount>, 2> signs, places;
    for (std::size_t half = 0; half < 2; ++half) {
        // Of the 13 bits, two choose the grids and the other eleven are the signs, one for each
        // pulse.
        int drawn = noise(noiseSeed_, 1 << 13);
        grid[2 * half] = drawn & 1;
        // Places count from the start of the half, so those of its second subframe begin 60 later.
        grid[2 * half + 1] = (drawn >> 1 & 1) + kSubframe;
        for (int& sign : signs[half]) {
            sign = drawn & 4 ? 1 : -1;
            drawn >>= 1;
        }
    }
    for (std::size_t i = 0; i < 4; ++i) {
        std::array<int, kPlaces> free;
        for (int place = 0; place < kPlaces; ++place) free[static_cast<std::size_t>(place)] = place;
        int left = kPlaces;
        // The last free place moves into the one just taken, so no place is drawn twice. The pulse
        // equation below relies on that.
        for (int pulse = 0; pulse < kPulses[i]; ++pulse) {
            const auto chosen = static_cast<std::size_t>(noise(noiseSeed_, left));
            places[i / 2][static_cast<std::size_t>(pulse) + (i % 2 ? 6 : 0)] = free[chosen] * 2 + grid[i];
            free[chosen] = free[static_cast<std::size_t>(--left)];
        }
    }
    for (std::size_t half = 0; half < 2; ++half) {
        std::int16_t* const samples = &excitation_[kPast + half * 2 * kSubframe];
        std::fill_n(samples, 2 * kSubframe, std::int16_t{0});
        addPast(parts[2 * half], samples);
        addPast(parts[2 * half + 1], samples + kSubframe);

        int loudest = 0;
        for (int i = 0; i < 2 * kSubframe; ++i) loudest |= std::abs(samples[i]);
        loudest = std::min(loudest, 32767);
        // Brings the samples to at most 11 bits, so that the sum of squares stays small: 5000 is
        // shifted by 2 to 1250. Quiet samples are enlarged, at most fourfold.
        int shift = loudest == 0
                        ? 0
                        : std::max(static_cast<int>(std::bit_width(static_cast<unsigned>(loudest))) - 11, -2);
        const auto scaled = [&](int i) {
            return shift < 0 ? samples[i] * (1 << -shift) : samples[i] >> shift;
        };
        std::int64_t energy = 0;
        for (int i = 0; i < 2 * kSubframe; ++i) energy += scaled(i) * scaled(i);

        // The pulses' size x solves x² + 2bx + c = 0 for the energy that is wanted.
        constexpr std::int64_t kEleventh = 2979;  // in 32768ths
        // With s the past and eleven pulses of size x, the energy is the sum of s² + 2x times the
        // sum of signed s at the pulses + 11x². Divided by 11, this gives b, and c from the energy
        // there is less the energy wanted.
        std::int64_t b = 0;
        for (std::size_t i = 0; i < kCount; ++i)
            b += std::int64_t{scaled(places[half][i])} * signs[half][i] * (1 << 14);
        b = (b * 2 * kEleventh + (1 << 29)) >> 30;
        // Twice the wanted energy of 120 samples: the gain counts in 32nds, and the shift matches
        // the scaled samples. As c is therefore doubled, so is b² in delta, and root halves it
        // again.
        std::int64_t c = std::int64_t{currentGain_} * (currentGain_ * kSubframe >> 5);
        const int scale = shift * 2 + 3;
        c = scale >= 0 ? c >> scale : c << -scale;
        c = (L_saturate(energy * 2) - c) * kEleventh >> 15;
        const std::int64_t delta = b * b * 2 - c;
        // If the past alone is too loud for a solution, -b brings the energy as low as it can get.
        // Otherwise the smaller of both solutions is taken: b = 30 and a root of 100 give 70, not
        // -130.
        std::int64_t size = -b;
        if (delta > 0) {
            const int radius = root(static_cast<std::int32_t>(delta));
            size = radius - b;
            if (std::abs(radius + b) < std::abs(size)) size = -(radius + b);
        }
        // One step more than the scaling, since the pulses are halved again when they are added.
        ++shift;
        size = std::clamp<std::int64_t>(shift < 0 ? size >> -shift : size * (1 << shift), -10000, 10000);
        for (std::size_t i = 0; i < kCount; ++i) {
            std::int16_t& sample = samples[places[half][i]];
            sample = saturate(sample + (size * signs[half][i] * (1 << 14) >> 15));
        }
    }
}

// Through the filter of the voice, at half its loudness.
void G7231Decoder::synthesize(const Filters& filters, Sound& sound, AudioCodecBuffer& out) {
    std::array<std::int16_t, kOrder + kFrame> voice;
    std::ranges::copy(synthesized_, voice.begin());
    for (std::size_t i = 0; i < kFrame; ++i) {
        const Spectrum& filter = filters[i / kSubframe];
        // The coefficients are in 8192ths, taken off by shifts of 12 and 1, and this start rounds
        // the result. The sound joins between the two shifts and so is halved.
        std::int64_t sum = 1 << 12;
        for (std::size_t k = 0; k < kOrder; ++k) sum -= filter[k] * voice[kOrder + i - 1 - k];
        voice[kOrder + i] = saturate(((sum >> 12) + sound[i]) >> 1);
    }
    std::copy_n(voice.end() - kOrder, kOrder, synthesized_.begin());
    // From here on sound carries the filtered voice to emphasize, no longer the excitation.
    std::copy_n(voice.begin() + kOrder, kFrame, sound.begin());
    emphasize(filters, sound, out);
}

void G7231Decoder::emphasize(const Filters& filters, const Sound& sound, AudioCodecBuffer& out) {
    // Powers of 0.65 and 0.75 in 32768ths. They weaken the voice filter's coefficients more the
    // older the sample, and the difference between both versions brings out the peaks of the
    // spectrum.
    static constexpr Spectrum kZeros{21299, 13844, 8999, 5849, 3802, 2471, 1606, 1044, 679, 441};
    static constexpr Spectrum kPoles{24576, 18432, 13824, 10368, 7776, 5832, 4374, 3281, 2460, 1845};
    std::array<std::int16_t, kOrder + kFrame> in;
    std::array<std::int32_t, kOrder + kFrame> signal;
    std::ranges::copy(emphasisIn_, in.begin());
    std::ranges::copy(sound, in.begin() + kOrder);
    std::ranges::copy(emphasisOut_, signal.begin());
    for (std::size_t part = 0; part < 4; ++part) {
        Spectrum zeros, poles;
        for (std::size_t k = 0; k < kOrder; ++k) {
            zeros[k] = static_cast<std::int16_t>((-filters[part][k] * kZeros[k] + 0x4000) >> 15);
            poles[k] = static_cast<std::int16_t>((-filters[part][k] * kPoles[k] + 0x4000) >> 15);
        }
        const std::size_t first = kOrder + part * kSubframe;
        for (std::size_t i = first; i < first + kSubframe; ++i) {
            std::int64_t sum = 0;
            for (std::size_t k = 0; k < kOrder; ++k)
                sum += poles[k] * (signal[i - 1 - k] >> 16) - zeros[k] * in[i - 1 - k];
            signal[i] = L_saturate(in[i] * std::int64_t{65536} + sum * 8 + 0x8000);
        }
        // What the filter took from the treble is given back, then the old loudness.
        std::array<std::int16_t, kSubframe> scaled;
        // Measured on the input before scaled is used again for the output; gained is needed to
        // compare the energies later.
        const int gained = normalize({&in[first], kSubframe}, scaled.data());
        const Word32 energy = product(scaled.data(), scaled.data(), kSubframe);
        const int likeness = product(scaled.data(), scaled.data() + 1, kSubframe - 1);
        // Likeness of neighbouring samples in 16384ths, or 0 for near silence, where there is
        // nothing to divide by.
        const int reflection = energy >> 16 ? (likeness >> 2) / (energy >> 16) : 0;
        tilt_ = (3 * tilt_ + reflection + 2) >> 2;
        // At full likeness, 16384, this is -8192, which takes a quarter of the previous sample
        // from each. signal itself is not corrected, as the filter feeds on it.
        const int factor = -tilt_ >> 1 & ~3;
        Word32 now = 0;
        for (std::size_t i = 0; i < kSubframe; ++i) {
            scaled[i] =
                extract_h(addTwice(signal[first + i], std::int64_t{signal[first + i - 1] >> 16} * factor));
            now = L_mac(now, static_cast<std::int16_t>(scaled[i] >> 2),
                        static_cast<std::int16_t>(scaled[i] >> 2));
        }
        // The output's energy is summed from samples shifted by 2, so 4 bits go here too, besides
        // those that normalize gained.
        const Word32 wanted = L_shr(energy, 2 * gained + 4);
        int gain = 4096;
        // 4096 stands for equal loudness and stays if either energy is 0. Otherwise both are
        // shifted up for an exact quotient, and the difference of the shifts is made good under
        // the root.
        if (wanted && now) {
            const int up = headroom(wanted), upNow = headroom(now);
            const int ratio = (wanted << up >> 2) / (now << upNow >> 16);
            gain = root(ratio << 16 >> std::clamp(5 + up - upNow, 0, 31));
        }
        for (const std::int16_t sample : scaled) {
            // Moves a sixteenth of the way with each sample, so the loudness doesn't jump between
            // subframes: from 4096 towards 2048 the first step gives 3968.
            level_ = (15 * level_ + gain + 8) >> 4;
            // Dividing by 2048 where 4096 means 1 doubles the voice, which synthesize had halved.
            // The added sixteenth makes it a little louder still.
            out.put(saturate((sample * (level_ + (level_ >> 4)) + 1024) >> 11));
        }
    }
    std::copy_n(in.end() - kOrder, kOrder, emphasisIn_.begin());
    std::copy_n(signal.end() - kOrder, kOrder, emphasisOut_.begin());
}

}  // namespace codecs
