/*
 * Decodes a transform codec with frames of 20 ms. Bytes are gathered into frames, across calls if
 * need be, and each frame gives an envelope, one power for each region of 20 lines. From it
 * categorize works out how finely each region was coded, without being told. Lines are read
 * accordingly, gaps in coarse regions are filled with noise, and a cosine transform with overlap
 * makes samples. A frame that fails a check is replaced by the lines of the last one, so the
 * lines, the overlap and the random seeds all last between frames.
 */
#include "codecs/audio/g7221/G7221Decoder.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "codecs/audio/g7221/G7221Tables.h"

namespace codecs {
namespace {

constexpr int kRegionLines = 20;
constexpr int kSilentCategory = 7;  // nothing but noise
constexpr int kFirstNoisy = 5;      // from here on lines without a magnitude are noise
// By category: how many lines share one code word, and below, how many magnitudes each line may
// have. The lengths divide 20, so code words never cross regions.
constexpr std::array<int, 7> kVectorLines{2, 2, 2, 4, 4, 5, 5};
constexpr std::array<int, 7> kMagnitudeCount{14, 10, 7, 5, 4, 3, 2};
// What a region costs on average in each category. It is an estimate, so the real bits may run out
// earlier or leave a rest.
constexpr std::array<int, 8> kExpectedBits{52, 47, 43, 37, 29, 22, 16, 0};

class FrameBits {
public:
    explicit FrameBits(std::span<const std::uint16_t> words) : words_(words) {}
    int left() const { return static_cast<int>(words_.size()) * 16 - position_; }
    // Behind the end all bits are 0, and `left` goes below 0.
    unsigned bit() {
        const auto at = static_cast<std::size_t>(position_++);
        return at / 16 < words_.size() ? words_[at / 16] >> (15 - at % 16) & 1 : 0;
    }
    int number(int bits) {
        int value = 0;
        while (bits-- > 0) value = value * 2 + static_cast<int>(bit());
        return value;
    }

private:
    std::span<const std::uint16_t> words_;
    int position_ = 0;
};

// A complete set of prefix codes, read bit by bit.
class CodeTree {
public:
    explicit CodeTree(std::span<const PrefixCode> codes) {
        for (std::size_t symbol = 0; symbol < codes.size(); ++symbol) {
            std::size_t node = 0;
            for (int i = codes[symbol].length - 1; i >= 0; --i) {
                int& next = nodes_[node][codes[symbol].bits >> i & 1];
                if (i == 0) {
                    // Shifted by one, so that symbol 0 becomes -1 and can't be taken for an empty
                    // branch, which is 0.
                    next = -static_cast<int>(symbol) - 1;
                } else if (next == 0) {
                    next = static_cast<int>(nodes_.size());
                    node = nodes_.size();
                    nodes_.push_back({});  // `next` is gone from here on
                } else {
                    node = static_cast<std::size_t>(next);
                }
            }
        }
    }
    int read(FrameBits& bits) const {
        int node = 0;
        // Ends at a symbol. It also ends on bits behind the frame, which read as 0, as long as the
        // codes are complete. An empty branch would come out as symbol -1.
        do node = nodes_[static_cast<std::size_t>(node)][bits.bit()];
        while (node > 0);
        return -node - 1;
    }

private:
    std::vector<std::array<int, 2>> nodes_{{}};  // above 0 the next node, below 0 a symbol
};

struct Codes {
    std::vector<CodeTree> envelope{kEnvelopeCodes.begin(), kEnvelopeCodes.end()};
    std::vector<CodeTree> vectors{kVectorCodes.begin(), kVectorCodes.end()};

    static const Codes& get() {
        // Built at the first use and then shared by all decoders. They only read it.
        static const Codes codes;
        return codes;
    }
};

using Regions = std::array<int, 28>;

// How finely each region is coded: both sides work it out of the envelope, `control` says how much of the
// balance between the regions holds.
Regions categorize(const Regions& power, int regions, int bits, int control, int controls) {
    const auto all = [regions](auto term) {
        int sum = 0;
        for (int r = 0; r < regions; ++r) sum += kExpectedBits[static_cast<std::size_t>(term(r))];
        return sum;
    };
    const auto at = [&power](int offset, int r) {
        // Two units of power make one category: offset 10 and power 4 give 3. Louder regions get
        // lower, finer categories.
        return std::clamp((offset - power[static_cast<std::size_t>(r)]) >> 1, 0, kSilentCategory);
    };
    // Halving search for the greatest offset from -32 to 31 whose estimate still reaches bits -
    // 32. A greater offset makes regions coarser and cheaper.
    int offset = -32;
    for (int step = 32; step > 0; step /= 2)
        if (all([&](int r) { return at(offset + step, r); }) >= bits - 32) offset += step;

    Regions fine{}, coarse{};
    for (int r = 0; r < regions; ++r)
        fine[static_cast<std::size_t>(r)] = coarse[static_cast<std::size_t>(r)] = at(offset, r);

    // Regions that the balance makes coarser, from the middle of this list outwards.
    std::array<std::size_t, 64> order{};
    // The list grows both ways from its middle. With at most 32 controls there are 31 steps, so 64
    // entries suffice on either side.
    std::size_t first = 32, end = 32;
    int fineBits = all([&](int r) { return fine[static_cast<std::size_t>(r)]; });
    int coarseBits = fineBits;
    const auto count = static_cast<std::size_t>(regions);
    for (int i = 1; i < controls; ++i) {
        std::size_t chosen = count;
        // Starts with two equal versions and drives them apart around the budget: while their mean
        // is within it, fine gets finer, otherwise coarse gets coarser.
        if (fineBits + coarseBits <= 2 * bits) {
            int least = 99;
            for (std::size_t r = 0; r < count; ++r) {
                const int rest = offset - power[r] - 2 * fine[r];
                // On a tie the lowest region wins here, but the highest one below, where the
                // comparison lets equals through. The encoder must choose alike, or the rest of
                // the frame is read wrongly.
                if (fine[r] > 0 && rest < least) {
                    least = rest;
                    chosen = r;
                }
            }
            // No region can change any more, so the list stays shorter than the control may ask
            // for. The loop at the end stops there too.
            if (chosen == count) break;
            fineBits -= kExpectedBits[static_cast<std::size_t>(fine[chosen])];
            fineBits += kExpectedBits[static_cast<std::size_t>(--fine[chosen])];
            order[--first] = chosen;
        } else {
            int greatest = -99;
            for (std::size_t r = 0; r < count; ++r) {
                const int rest = offset - power[r] - 2 * coarse[r];
                if (coarse[r] < kSilentCategory && rest >= greatest) {
                    greatest = rest;
                    chosen = r;
                }
            }
            if (chosen == count) break;
            coarseBits -= kExpectedBits[static_cast<std::size_t>(coarse[chosen])];
            coarseBits += kExpectedBits[static_cast<std::size_t>(++coarse[chosen])];
            order[end++] = chosen;
        }
    }
    // Control 0 keeps the finest version. Each further step makes one region coarser, starting
    // with the one refined last, and the whole list leads to the coarse version.
    for (std::size_t i = first; i < end && control > 0; ++i, --control) ++fine[order[i]];
    return fine;
}

// False when the bits ran out.
bool readRegion(FrameBits& bits, int category, std::span<float> region) {
    const auto kind = static_cast<std::size_t>(category);
    const CodeTree& codes = Codes::get().vectors[kind];
    const auto length = static_cast<std::size_t>(kVectorLines[kind]);
    for (std::size_t first = 0; first < region.size(); first += length) {
        std::array<std::size_t, 5> magnitudes{};
        int symbol = codes.read(bits);
        // The symbol is a number whose digits are the magnitudes, the last line lowest. In
        // category 0 with its 14 magnitudes, 31 = 2 * 14 + 3 gives 2 and 3.
        for (std::size_t i = length; i-- > 0; symbol /= kMagnitudeCount[kind])
            magnitudes[i] = static_cast<std::size_t>(symbol % kMagnitudeCount[kind]);
        // The signs follow the code word, one bit for each line that isn't 0, and 1 means
        // positive.
        for (std::size_t i = 0; i < length; ++i)
            if (magnitudes[i] > 0)
                region[first + i] = kMagnitudes[kind][magnitudes[i]] * (bits.bit() ? 1.0F : -1.0F);
        // Checked after a whole vector, so invented values may already stand in the region. The
        // caller clears it.
        if (bits.left() < 0) return false;
    }
    return true;
}

using Complex = std::complex<float>;

// y[k] = sum of x[n] * e^(-2 pi i n k / size), for sizes of small factors. `turn[j]` is e^(-2 pi i j /
// turns).
void fourier(const Complex* x, std::size_t stride, Complex* y, std::size_t size,
             std::span<const Complex> turn) {
    if (size == 1) {
        *y = *x;
        return;
    }
    // Splits off 2 while the size is even, then 5. The sizes in use are 160 and 320, or 32 * 5 and
    // 64 * 5. A size with other odd factors would not work.
    const std::size_t parts = size % 2 == 0 ? 2 : 5, part = size / parts;
    // Each part transforms every parts-th input from p on into its own stretch of y. So x and y
    // must not overlap.
    for (std::size_t p = 0; p < parts; ++p) fourier(x + p * stride, stride * parts, y + p * part, part, turn);
    // One table made for the full size serves the smaller ones too, in larger steps.
    const std::size_t unit = turn.size() / size;
    for (std::size_t k = 0; k < part; ++k) {
        std::array<Complex, 5> in;
        // Takes all inputs out first, because the results go into the same places of y.
        for (std::size_t p = 0; p < parts; ++p) in[p] = y[p * part + k] * turn[p * k * unit];
        for (std::size_t q = 0; q < parts; ++q) {
            Complex sum = in[0];
            for (std::size_t p = 1; p < parts; ++p) sum += in[p] * turn[p * q % parts * part * unit];
            y[q * part + k] = sum;
        }
    }
}

// For one size of frame.
class CosineTransform {
public:
    explicit CosineTransform(std::size_t samples)
        : samples_(samples), turns_(samples / 2), slants_(samples / 2) {
        const double pi = std::numbers::pi, n = static_cast<double>(samples);
        for (std::size_t i = 0; i < samples / 2; ++i) {
            const auto number = static_cast<double>(i);
            turns_[i] = std::polar(1.0, -4 * pi * number / n);
            slants_[i] = std::polar(1.0, -pi * (4 * number + 1) / (4 * n));
        }
        for (std::size_t i = 0; i < samples; ++i)
            window_.push_back(static_cast<float>(std::sin(pi / (2 * n) * (static_cast<double>(i) + 0.5))));
    }
    const std::vector<float>& window() const { return window_; }
    // out[n] = sum of in[k] * cos(pi / samples * (n + 1/2) * (k + 1/2))
    void operator()(const float* in, float* out) const {
        // Room for half of the largest frame, 640 samples.
        std::array<Complex, 320> folded, turned;
        const std::size_t half = samples_ / 2;
        // Pairs even lines from the front with odd lines from the back as one complex number. So a
        // Fourier transform of half the size does, with a turn before and after it.
        for (std::size_t i = 0; i < half; ++i)
            folded[i] = Complex(in[2 * i], in[samples_ - 1 - 2 * i]) * slants_[i];
        fourier(folded.data(), 1, turned.data(), half, turns_);
        for (std::size_t i = 0; i < half; ++i) {
            const Complex value = turned[i] * slants_[i];
            out[2 * i] = value.real();
            out[samples_ - 1 - 2 * i] = -value.imag();
        }
    }

private:
    std::size_t samples_;
    std::vector<Complex> turns_, slants_;
    std::vector<float> window_;
};

}  // namespace

int G7221Decoder::configure(const Config& config) {
    *this = {};
    // The old state is gone by now, so a refused configuration doesn't leave the former one in
    // use.
    const bool isWide = config.bandwidth == 14000;
    if (!isWide && config.bandwidth != 7000) return -5;
    const int rate = config.bitRate;
    if (rate != 24000 && rate != 32000 && rate != (isWide ? 48000 : 16000)) return -4;
    // The lowest 4 bits tell whether each bit comes as a word of its own, and the next 4 the order
    // of the bytes. Each may be 0 or 1.
    if ((config.format & 15) > 1) return -3;
    if ((config.format >> 4 & 15) > 1) return -8;
    regions_ = isWide ? 28 : 14;
    samples_ = isWide ? 640 : 320;
    // 50 frames a second in words of 16 bits: 32000 bits a second make 40 words.
    words_ = rate / 50 / 16;
    hasSoftBits_ = config.format & 15;
    swapsBytes_ = config.format >> 4 & 15;
    // Soft frames have two words in front and then one for each bit: 40 words become 642.
    frame_.resize(static_cast<std::size_t>(hasSoftBits_ ? words_ * 16 + 2 : words_));
    return 0;
}

int G7221Decoder::decode(const std::uint8_t* bytes, int count, AudioCodecBuffer& out) {
    if (regions_ == 0 || !bytes || !out.data) return -2;
    if (count < 1) return -7;
    out.length = 0;
    // Bytes go in pairs, and an odd last one is left out. An unfinished frame stays in frame_ for
    // the next call.
    for (int i = 0; i + 1 < count; i += 2) {
        // The flags serve as offsets 0 and 1: without swapping, the low byte comes first.
        const unsigned low = bytes[i + swapsBytes_], high = bytes[i + !swapsBytes_];
        frame_[static_cast<std::size_t>(gathered_++)] = static_cast<std::uint16_t>(high << 8 | low);
        if (!isWhole()) continue;
        gathered_ = 0;
        // Room is counted in bytes: 320 samples need 640.
        if (out.capacity - out.length < samples_ * 2) break;
        Lines lines{};
        if ((!hasSoftBits_ || unpackSoftBits()) && readLines(lines)) {
            lastLines_ = lines;
        } else {
            lines = lastLines_;
            // The last lines stand in just once. After a second bad frame in a row the lines are
            // 0, and only the overlap still sounds.
            lastLines_ = {};
        }
        transform(lines, out);
    }
    return 0;
}

// False for a lost frame.
bool G7221Decoder::unpackSoftBits() {
    constexpr std::uint16_t kSync = 0x6B21, kZero = 0x7F, kOne = 0x81;
    if (frame_[0] != kSync) return false;
    for (std::size_t word = 0; word < static_cast<std::size_t>(words_); ++word) {
        unsigned packed = 0;
        for (std::size_t i = 0; i < 16; ++i) {
            const std::uint16_t soft = frame_[2 + word * 16 + i];
            if (soft != kZero && soft != kOne) return false;
            packed = packed << 1 | (soft == kOne);
        }
        // Packs in place: word w is written after words 2 + 16 * w and up have been read, so
        // nothing unread is overwritten.
        frame_[word] = static_cast<std::uint16_t>(packed);
    }
    return true;
}

unsigned G7221Decoder::random() {
    const unsigned sum = seeds_[0] + seeds_[3];
    // Adds bit 15 of the sum at the bottom before cutting to 16 bits: 0x8000 becomes 0x8001.
    const auto next = static_cast<std::uint16_t>(sum + (sum >> 15 & 1));
    seeds_ = {next, seeds_[0], seeds_[1], seeds_[2]};
    return next;
}

void G7221Decoder::addNoise(int category, std::span<float> region) {
    static constexpr std::array<float, 3> kNoise{0.17678F, 0.25F, 0.70711F};
    // Defined for categories 5 to 7 only. The caller checks this.
    const float noise = kNoise[static_cast<std::size_t>(category - kFirstNoisy)];
    for (const auto half : {region.first(kRegionLines / 2), region.last(kRegionLines / 2)}) {
        // One number of 16 bits holds enough signs for the 10 lines of a half.
        unsigned signs = random();
        for (float& line : half) {
            // A line that was read keeps its value and uses up no sign.
            if (line != 0) continue;
            line = signs & 1 ? noise : -noise;
            signs >>= 1;
        }
    }
}

// False for a frame that can't be right.
bool G7221Decoder::readLines(Lines& lines) {
    const Codes& codes = Codes::get();
    FrameBits bits({frame_.data(), static_cast<std::size_t>(words_)});
    Regions power{};
    // The first power is sent as such, the others as the difference to the region below. Regions
    // beyond the last envelope code share that one.
    power[0] = bits.number(5) - 7;
    for (std::size_t r = 1; r < static_cast<std::size_t>(regions_); ++r)
        power[r] = power[r - 1] + codes.envelope[std::min(r, codes.envelope.size()) - 1].read(bits) - 12;
    const int controlBits = regions_ == 14 ? 4 : 5, controls = 1 << controlBits;
    const int control = bits.number(controlBits);
    int budget = bits.left();
    // Bits beyond one for each sample count for 5/8 only: with 640 samples, 900 bits become 640 +
    // 162 = 802. It must match the encoder's sum, as the categories depend on it.
    if (budget > samples_) budget = samples_ + (budget - samples_) * 5 / 8;
    const Regions categories = categorize(power, regions_, budget, control, controls);

    bool hasBits = true;
    for (std::size_t r = 0; r < static_cast<std::size_t>(regions_); ++r) {
        const std::span region(&lines[r * kRegionLines], kRegionLines);
        // Once the bits have run out, the remaining regions are nothing but noise.
        int category = hasBits ? categories[r] : kSilentCategory;
        if (category < kSilentCategory && !readRegion(bits, category, region)) {
            std::ranges::fill(region, 0.0F);
            category = kSilentCategory;
            hasBits = false;
        }
        if (category >= kFirstNoisy) addNoise(category, region);
        // Powers are in steps of the square root of 2, so 4 means a factor of 4 and 5 one of about
        // 5.7.
        const float deviation = std::exp2(static_cast<float>(power[r]) / 2);
        for (float& line : region) line *= deviation;
    }
    // Running out is accepted just for the highest control, when the encoder had no coarser choice
    // left.
    if (!hasBits && control != controls - 1) return false;
    // What is left of a good frame is filled with ones, so a 0 here shows that the reading went
    // astray.
    while (bits.left() > 0)
        if (!bits.bit()) return false;
    // Differences can add up to powers out of range. The lines are filled by then, but decode
    // drops them when this is false.
    return std::all_of(power.begin(), power.begin() + regions_, [](int p) { return p >= -15 && p <= 24; });
}

void G7221Decoder::transform(const Lines& lines, AudioCodecBuffer& out) {
    static const CosineTransform kNarrow(320), kWide(640);
    const CosineTransform& cosines = samples_ == 320 ? kNarrow : kWide;
    const auto n = static_cast<std::size_t>(samples_), half = n / 2;
    Lines now;
    cosines(lines.data(), now.data());
    // The root makes the cosine transform its own inverse. The factor before it sets the level for
    // each frame size.
    const float scale = (samples_ == 320 ? 22.61F : 35.94F) * std::sqrt(2 / static_cast<float>(n));
    const std::vector<float>& window = cosines.window();
    for (std::size_t i = 0; i < n; ++i) now[i] *= scale;
    for (std::size_t i = 0; i < n; ++i) {
        // The first half of the new values, mirrored and then straight, fades in while the stored
        // half of the last frame fades out, straight and then mirrored with its sign turned.
        const float sample = i < half ? window[i] * now[half - 1 - i] + window[n - 1 - i] * overlap_[i]
                                      : window[i] * now[i - half] - window[n - 1 - i] * overlap_[n - 1 - i];
        out.put(std::clamp(static_cast<int>(std::lrint(sample)), -32768, 32767));
    }
    // The second half waits for the next frame. It may replace the old overlap only after the loop
    // above has used it.
    std::copy_n(now.begin() + static_cast<std::ptrdiff_t>(half), half, overlap_.begin());
}

}  // namespace codecs
