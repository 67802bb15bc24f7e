/*
 * Turns 4-bit ADPCM into 16-bit samples. Two free functions decode a whole block of one or two
 * channels, whose headers hold all the state they need. AdpcmDecoder takes pieces of any length
 * instead, gathers them in block_ and hands each full block to decodeBlock(), which picks the
 * variant by layout. It keeps sample_, index_ and step_ between blocks, for the layouts whose
 * blocks carry no state of their own.
 */
#include "codecs/audio/Adpcm.h"

#include <algorithm>
#include <array>

namespace codecs {
namespace {

int clamp16(int value) { return std::clamp(value, -32768, 32767); }
int signed16(const std::uint8_t* at) {
    return static_cast<std::int16_t>(Quzon::Infra::getLe<std::uint16_t>(at));
}

// One channel of IMA ADPCM: the last sample and a place in the table of step sizes. Each nibble
// moves both.
class ImaState {
public:
    explicit ImaState(const std::uint8_t* header)
        : ImaState(signed16(header), static_cast<std::int8_t>(header[2])) {}
    // The index may come straight from a header byte, so it is limited to the 89 entries of the
    // table here; next() keeps it there.
    ImaState(int sample, int index) : sample_(sample), index_(std::clamp(index, 0, 88)) {}

    int sample() const { return sample_; }
    int index() const { return index_; }
    int next(int nibble, bool hasProducts = false) {
        static constexpr std::array<int, 8> kIndexSteps{-1, -1, -1, -1, 2, 4, 6, 8};
        const int step = kSteps[static_cast<std::size_t>(index_)];
        // The two ways round differently: for step 7 and nibble 7, the product gives 7 * 15 >> 3 =
        // 13, the shifted parts 0 + 7 + 3 + 1 = 11. Errors add up from sample to sample, so the
        // way has to match the layout.
        const int difference = hasProducts
                                   ? step * (2 * (nibble & 7) + 1) >> 3
                                   : (step >> 3) + ((nibble & 4) ? step : 0) +
                                         ((nibble & 2) ? step >> 1 : 0) + ((nibble & 1) ? step >> 2 : 0);
        sample_ = clamp16((nibble & 8) ? sample_ - difference : sample_ + difference);
        // Only now, as the nibble still counted in the old step. Small differences make the next
        // step finer, large ones coarser.
        index_ = std::clamp(index_ + kIndexSteps[static_cast<std::size_t>(nibble & 7)], 0, 88);
        return sample_;
    }

private:
    static constexpr std::array<std::int16_t, 89> kSteps{
        7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
        31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
        130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
        544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
        2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
        9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

    int sample_;
    int index_;
};

// One channel of Microsoft ADPCM, which foretells each sample from the last two. begin() has to
// come before next(), since there are no coefficients until then.
class MicrosoftState {
public:
    void begin(int predictor, int delta, int newest, int before) {
        static constexpr int kCoefficients[kMicrosoftPredictors][2] = {
            {64, 0}, {128, -64}, {0, 0}, {48, 16}, {60, 0}, {115, -52}, {98, -58}};
        // The predictor picks a row unchecked, so the caller has to make sure that it is below
        // kMicrosoftPredictors.
        coefficients_ = kCoefficients[predictor];
        delta_ = delta;
        newest_ = newest;
        before_ = before;
    }
    int next(int nibble) {
        static constexpr std::array<int, 16> kAdapt{230, 230, 230, 230, 307, 409, 512, 614,
                                                    768, 614, 512, 409, 307, 230, 230, 230};
        // The largest factor is 768, and 2,796,202 * 768 = 2,147,483,136 is just within an int.
        constexpr int kLargestDelta = 2'796'202;  // the next product still fits
        // With 128 and -64 this goes on in a straight line: 90 and then 100 foretell (12800 -
        // 5760) / 64 = 110.
        const int predicted = (newest_ * coefficients_[0] + before_ * coefficients_[1]) / 64;
        before_ = newest_;
        // Nibbles from 8 to 15 stand for -8 to -1. They count in the delta from before the change
        // below.
        newest_ = clamp16(predicted + (nibble >= 8 ? nibble - 16 : nibble) * delta_);
        delta_ = std::clamp((delta_ * kAdapt[static_cast<std::size_t>(nibble)]) >> 8, 16, kLargestDelta);
        return newest_;
    }

private:
    const int* coefficients_ = nullptr;
    int delta_ = 0;
    int newest_ = 0;
    int before_ = 0;
};

}  // namespace

bool decodeImaBlock(std::span<const std::uint8_t> block, int channels, AudioCodecBuffer& out) {
    // The channels take turns with 4 bytes each; the first 4 are the header.
    const std::size_t count = channels == 1 || channels == 2 ? static_cast<std::size_t>(channels) : 0;
    if (count == 0 || block.size() / count < 4) return false;
    const std::size_t bytes = block.size() / count;
    // One sample from the header and two from each byte after its 4: 1 + 2 * (bytes - 4). A bare
    // header gives 1.
    const std::size_t samples = 2 * bytes - 7;
    // A negative capacity counts as 0; converted as it is, it would become a huge number and pass.
    // Nothing has been written up to here.
    if (samples * count * 2 > static_cast<std::size_t>(std::max(out.capacity, 0))) return false;

    for (std::size_t channel = 0; channel < count; ++channel) {
        // A last group that is cut short goes on with zeros.
        const auto byte = [&](std::size_t i) {
            // For the second of two channels, byte 5 is in its second group: (1 * 2 + 1) * 4 + 1 =
            // 13.
            const std::size_t at = (i / 4 * count + channel) * 4 + i % 4;
            return at < block.size() ? block[at] : std::uint8_t{0};
        };
        const std::array<std::uint8_t, 4> header{byte(0), byte(1), byte(2), byte(3)};
        ImaState state(header.data());
        // Each channel fills its own places, 2 * count bytes apart, so decoding them one after the
        // other still gives interleaved samples.
        std::uint8_t* to = out.data + 2 * channel;
        const auto put = [&](int sample) {
            Quzon::Infra::putLe(to, static_cast<std::uint16_t>(sample));
            to += 2 * count;
        };
        put(state.sample());
        for (std::size_t i = 4; i < bytes; ++i) {
            const int value = byte(i);
            // The lower nibble is the earlier sample.
            put(state.next(value & 15));
            put(state.next(value >> 4));
        }
    }
    out.length = static_cast<int>(samples * count * 2);
    return true;
}

bool decodeMicrosoftBlock(std::span<const std::uint8_t> block, int channels, AudioCodecBuffer& out) {
    const std::size_t count = channels == 1 || channels == 2 ? static_cast<std::size_t>(channels) : 0;
    // For each channel one byte of predictor and two each for the delta and the two samples.
    if (count == 0 || block.size() < 7 * count) return false;
    // All predictors first, then all deltas and so on.
    std::array<MicrosoftState, 2> states;
    const std::uint8_t* const deltas = block.data() + count;
    const std::uint8_t* const newest = deltas + 2 * count;
    const std::uint8_t* const before = newest + 2 * count;
    for (std::size_t i = 0; i < count; ++i) {
        if (block[i] >= kMicrosoftPredictors) return false;
        states[i].begin(block[i], signed16(deltas + 2 * i), signed16(newest + 2 * i),
                        signed16(before + 2 * i));
    }
    out.length = 0;
    // The older sample is played first, though the block stores it last.
    for (std::size_t i = 0; i < count; ++i) out.put(signed16(before + 2 * i));
    for (std::size_t i = 0; i < count; ++i) out.put(signed16(newest + 2 * i));
    for (const std::uint8_t byte : block.subspan(7 * count)) {
        // Each byte gives two samples, 4 bytes together. When they no longer fit, the rest of the
        // block is dropped and the result is still true.
        if (out.capacity - out.length < 4) break;
        out.put(states[0].next(byte >> 4));
        // With one channel this is the same state again, so both nibbles follow each other there.
        // With two, the upper nibble belongs to the first channel and the lower one to the second.
        out.put(states[count - 1].next(byte & 15));
    }
    return true;
}

// Returns 0, or 2, 5 or 6 for arguments it refuses; then out.length stays as it was. A block that
// is still incomplete waits in block_: of three calls with 100 bytes each and blocks of 256, the
// third decodes one and keeps 44 bytes.
int AdpcmDecoder::decode(const std::uint8_t* bytes, int count, int blockSize, int layout,
                         AudioCodecBuffer& out) {
    if (!bytes || !out.data || blockSize < 1) return 2;
    if (count < 1) return 5;
    if (layout < AdpcmLayout::Ima || layout > AdpcmLayout::Yamaha) return 6;
    out.length = 0;
    for (const std::uint8_t *at = bytes, *const end = bytes + count; at != end;) {
        // A new size counts only from the start of a block, so a change halfway doesn't move the
        // end of the one being gathered.
        if (block_.empty()) blockSize_ = static_cast<std::size_t>(blockSize);
        const std::size_t taken = std::min(blockSize_ - block_.size(), static_cast<std::size_t>(end - at));
        block_.insert(block_.end(), at, at + taken);
        at += taken;
        if (block_.size() < blockSize_) break;
        decodeBlock(layout, out);
        block_.clear();
    }
    return 0;
}

void AdpcmDecoder::decodeBlock(int layout, AudioCodecBuffer& out) {
    const std::span<const std::uint8_t> block = block_;
    // A layout that goes on from the block before skips its 2 header bytes without reading them.
    const std::size_t header = layout == AdpcmLayout::Yamaha      ? 0
                               : layout == AdpcmLayout::ImaGoesOn ? 2
                               : layout == AdpcmLayout::QuickTime ? 3
                                                                  : 4;
    if (block.size() < header) return;
    if (layout == AdpcmLayout::Microsoft) {
        // decodeMicrosoftBlock() sets the length from 0 on, so it gets a view of the free part
        // only. What it wrote is then added to the whole.
        AudioCodecBuffer rest{.data = out.data + out.length, .capacity = out.capacity - out.length};
        if (decodeMicrosoftBlock(block, 1, rest)) out.length += rest.length;
        return;
    }
    if (layout == AdpcmLayout::Yamaha) {
        static constexpr std::array<int, 8> kGrowth{230, 230, 230, 230, 307, 409, 512, 614};
        // 0 means that no Yamaha block has come yet; later the step never falls below 127.
        if (step_ == 0) step_ = 127;
        for (std::size_t i = 0; i < 2 * block.size(); ++i) {
            const int nibble = block[i / 2] >> (i % 2 * 4) & 15;
            // From step 127, nibble 7 moves the sample by 127 * 15 / 8 = 238, and the step grows
            // to 127 * 614 >> 8 = 304.
            const int difference = step_ * (2 * (nibble & 7) + 1) / 8;
            sample_ = clamp16(nibble & 8 ? sample_ - difference : sample_ + difference);
            step_ = std::clamp(step_ * kGrowth[static_cast<std::size_t>(nibble & 7)] >> 8, 127, 24576);
            out.put(sample_);
        }
        return;
    }
    // Starts where the last block ended. Only ImaGoesOn keeps this; the others replace it from
    // their header.
    ImaState state(sample_, index_);
    // The first 18 bits are the sample, of which the cast keeps the lower 16, and the last 6 are
    // the index: 0x12, 0x34, 0x45 give 0x48D1 and 5.
    if (layout == AdpcmLayout::QuickTime)
        state = {static_cast<std::int16_t>((block[0] << 8 | block[1]) << 2 | block[2] >> 6), block[2] & 63};
    else if (layout != AdpcmLayout::ImaGoesOn)
        state = ImaState(block.data());
    const bool isHighFirst = layout == AdpcmLayout::ImaHighFirst || layout == AdpcmLayout::QuickTime;
    const bool hasProducts = layout == AdpcmLayout::ImaProducts || layout == AdpcmLayout::QuickTime;
    // For the other layouts, the sample in the header is itself the first one to be heard.
    if (layout != AdpcmLayout::ImaHighFirst && layout != AdpcmLayout::ImaGoesOn) out.put(state.sample());
    std::size_t nibbles = 2 * (block.size() - header);
    if (layout == AdpcmLayout::QuickTime && nibbles > 0) --nibbles;  // the last one is none
    for (std::size_t i = 0; i < nibbles; ++i) {
        // With the high nibble first, even numbers take the upper half of the byte, otherwise the
        // odd ones do.
        const bool isUpper = (i % 2 == 0) == isHighFirst;
        out.put(state.next(block[header + i / 2] >> (isUpper ? 4 : 0) & 15, hasProducts));
    }
    // Kept after each of the IMA layouts, for a next block that goes on from here.
    sample_ = state.sample();
    index_ = state.index();
}

}  // namespace codecs
