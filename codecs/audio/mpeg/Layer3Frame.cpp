/*
 * Turns one MPEG Layer III frame into interleaved 16-bit samples. The side info is read first;
 * then, granule by granule, each channel's scale factors and coded values are read and scaled, the
 * two channels are joined, and each is synthesized. A frame's sound may begin in the bytes of
 * earlier frames, so their tail is kept, as are scale factors, overlaps and filter history for
 * each channel. Frames must therefore come in stream order. The reckoned tables are built once and
 * shared by all decoders.
 */
#include "codecs/audio/mpeg/Layer3Frame.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "codecs/audio/mpeg/Layer3Tables.h"

namespace codecs {
namespace {

using namespace layer3;

constexpr int kNoPosition = 99;  // of a band that intensity stereo leaves alone
// Two subbands of 18 lines: in a mixed block these are long and the rest are short.
constexpr std::size_t kMixedLines = 36;

// Finds code words by their first bits.
class PairCodes {
public:
    // Gives each code the stretch of 19-bit numbers that begin with its word, so a word of 1 bit
    // takes 262144 of them and one of 19 bits takes a single one. This needs the codes in
    // ascending order of their words, with the stretches filling the whole range. Codes are
    // numbered in 8 bits, so a table may have 256 at most.
    explicit PairCodes(std::span<const Code> codes) : codes_(codes) {
        std::uint32_t end = 0;
        for (std::size_t i = 0; i < codes.size(); ++i) {
            const std::uint32_t begin = end;
            end += 1U << (kMostBits - codes[i].length);
            ends_.push_back(end);
            // Notes for each 10-bit beginning the code whose stretch holds the lowest number with
            // that beginning. Long words share a beginning, and then read() walks on from the
            // first of them.
            for (std::uint32_t at = begin >> kRestBits; at << kRestBits < end; ++at)
                if (at << kRestBits >= begin) first_[at] = static_cast<std::uint8_t>(i);
        }
    }
    int read(SoundBits& bits) const {
        // Peeks the longest possible word, as the length is known only once the code is found;
        // then just that length is dropped. Must not be called for a table without codes, where
        // there is nothing to stop the walk.
        const std::uint32_t next = bits.peek(kMostBits);
        std::size_t i = first_[next >> kRestBits];
        while (next >= ends_[i]) ++i;
        bits.drop(codes_[i].length);
        return codes_[i].values;
    }

private:
    static constexpr int kMostBits = 19;
    // The bits left out of the index: 19 - 9 makes 10 bits, or 1024 entries of one byte.
    static constexpr int kRestBits = 9;
    std::span<const Code> codes_;
    std::vector<std::uint32_t> ends_;
    std::array<std::uint8_t, 1 << (kMostBits - kRestBits)> first_{};
};

// What is the same for all streams and takes some reckoning.
struct Tables {
    std::vector<PairCodes> pairs;         // as kPairTables
    // Indexed by the size of a decoded value. The largest is 15 plus 13 extra bits, 15 + 8191 =
    // 8206, which is still inside.
    std::array<float, 8192 + 16> powers;  // n^(4/3)
    // Each transform with its window: by kind of block, sample and line.
    std::array<std::array<std::array<float, 18>, 36>, 4> longWaves;
    std::array<std::array<float, 6>, 12> shortWaves;
    std::array<std::array<float, 32>, 64> synthesis;
    std::array<float, 512> window;

    static const Tables& get() {
        // Built on the first call, which C++ makes safe across threads, and only read afterwards.
        static const Tables tables;
        return tables;
    }

private:
    Tables() {
        constexpr double kPi = std::numbers::pi;
        // Tables without codes get an entry too, so that a table's number stays its index here.
        for (const PairTable& table : kPairTables) pairs.emplace_back(table.codes);
        for (std::size_t i = 0; i < powers.size(); ++i)
            powers[i] = static_cast<float>(std::pow(static_cast<double>(i), 4.0 / 3));
        for (std::size_t i = 0; i < 36; ++i) {
            const auto n = static_cast<double>(i) + 0.5;
            const double whole = std::sin(kPi / 36 * n),
                         steep = std::sin(kPi / 12 * (i < 18 ? n - 6 : n - 18));
            const double rising = i < 6 ? 0 : i < 12 ? steep : i < 18 ? 1 : whole;
            const double falling = i < 18 ? whole : i < 24 ? 1 : i < 30 ? steep : 0;
            // In the order of the block types. The third is the short one, which has its own waves
            // below, so its long window stays zero.
            const std::array<double, 4> shapes{whole, falling, 0, rising};
            for (std::size_t type = 0; type < 4; ++type)
                for (std::size_t k = 0; k < 18; ++k)
                    longWaves[type][i][k] = static_cast<float>(
                        shapes[type] * std::cos(kPi / 36 * (n + 9) * (2 * static_cast<double>(k) + 1)));
        }
        for (std::size_t i = 0; i < 12; ++i) {
            const auto n = static_cast<double>(i) + 0.5;
            // The same transform at a third of the length: 6 lines give 12 samples under a plain
            // sine window.
            for (std::size_t k = 0; k < 6; ++k)
                shortWaves[i][k] = static_cast<float>(
                    std::sin(kPi / 12 * n) * std::cos(kPi / 12 * (n + 3) * (2 * static_cast<double>(k) + 1)));
        }
        for (std::size_t i = 0; i < 64; ++i)
            for (std::size_t k = 0; k < 32; ++k)
                synthesis[i][k] = static_cast<float>(
                    std::cos(kPi / 64 * static_cast<double>(16 + i) * (2 * static_cast<double>(k) + 1)));
        for (std::size_t i = 0; i < 512; ++i) {
            // Only 257 values are stored, as the window mirrors around 256: entry 300 comes from
            // 212. The mirrored ones change sign except at multiples of 64.
            const int half = kHalfWindow[i <= 256 ? i : 512 - i];
            window[i] = static_cast<float>(i > 256 && i % 64 != 0 ? -half : half) / 2;  // samples of 16 bits
        }
    }
};

}  // namespace

bool Layer3FrameDecoder::decode(const MpegHeader& header, std::span<const std::uint8_t> frame,
                                AudioCodecBuffer& out) {
    // The farthest a frame can point back, as the field for it has 9 bits at most.
    constexpr std::size_t kFarthestBegin = 511;
    header_ = header;
    const bool isMpeg1 = header.version == MpegHeader::Version::Mpeg1;
    const std::size_t channels = static_cast<std::size_t>(header.channels());
    // The header takes 4 bytes and an optional checksum 2 more, which are skipped without being
    // compared.
    const std::size_t sideBegin = header.hasChecksum ? 6 : 4;
    const std::size_t sideSize = isMpeg1 ? (channels == 1 ? 17 : 32) : (channels == 1 ? 9 : 17);
    const std::size_t granules = isMpeg1 ? 2 : 1;
    if (frame.size() < sideBegin + sideSize) return false;
    // In bytes: 576 lines become as many samples of 2 bytes, so an MPEG-1 stereo frame takes 2 * 2
    // * 576 * 2 = 4608.
    const std::size_t size = granules * channels * kLines * 2;
    // Both early refusals come before the frame's bytes are stored, so a caller who lacked room
    // can offer the same frame again.
    if (out.capacity - out.length < static_cast<int>(size)) return false;

    SoundBits side(frame.subspan(sideBegin, sideSize));
    const bool isSound = readSideInfo(side);
    const std::size_t before = data_.size();
    const auto data = frame.subspan(sideBegin + sideSize);
    // Stored even when this frame can't be decoded, since later frames may point back into these
    // bytes.
    data_.insert(data_.end(), data.begin(), data.end());
    // After a start in mid-stream or a lost frame, the bytes pointed to may not have been seen;
    // then nothing is decoded or written. With 100 bytes kept, a frame that points back 120 is
    // skipped.
    const bool isThere = isSound && dataBegin_ <= before;
    // A position in bits from the start of the stored bytes. Blocks follow one another without
    // being aligned to bytes.
    std::size_t at = isThere ? (before - dataBegin_) * 8 : 0;
    std::uint8_t* pcm = out.data + out.length;
    for (std::size_t granule = 0; granule < granules && isThere; ++granule) {
        Bands bands;
        for (std::size_t channel = 0; channel < channels; ++channel) {
            const Block& block = blocks_[granule][channel];
            bands = bandsOf(block);
            SoundBits bits(std::span<const std::uint8_t>(data_).subspan(std::min(at / 8, data_.size())));
            bits.skip(static_cast<int>(at % 8));
            // The block's size counts from its scale factors, so what they use is taken from the
            // room for the lines. The bits just skipped are already part of used(), hence the sum.
            const int end = bits.used() + block.bits;
            readFactors(bits, block, bands, static_cast<int>(granule), static_cast<int>(channel));
            // Starts as zeros for each block because readLines() writes only lines that aren't
            // zero.
            std::array<int, kLines> values{};
            readLines(bits, block, end, values);
            scale(block, bands, static_cast<int>(channel), values);
            // Moves on by the stated size and not by what was read, so padding or a damaged block
            // doesn't shift the next one.
            at += static_cast<std::size_t>(block.bits);
        }
        if (header.mode == MpegHeader::JointStereo && header.modeExtension)
            joinStereo(blocks_[granule][1], bands);
        for (std::size_t channel = 0; channel < channels; ++channel) {
            // Synthesis waits until both channels are scaled and joined, as joining changes the
            // lines of both. The bands are worked out again because each channel has its own block
            // type.
            const Block& block = blocks_[granule][channel];
            synthesize(block, bandsOf(block), static_cast<int>(channel), pcm + channel * 2);
        }
        pcm += channels * kLines * 2;
    }
    // Trimmed only now, because the positions used above count from the untrimmed start.
    if (data_.size() > kFarthestBegin) data_.erase(data_.begin(), data_.end() - kFarthestBegin);
    if (!isThere) return false;
    out.length += static_cast<int>(size);
    out.sampleRate = header.sampleRate();
    out.bits = 16;
    out.channels = header.channels();
    return true;
}

bool Layer3FrameDecoder::readSideInfo(SoundBits& bits) {
    const bool isMpeg1 = header_.version == MpegHeader::Version::Mpeg1, isMono = header_.channels() == 1;
    const auto channels = static_cast<std::size_t>(header_.channels());
    // How many bytes before this frame's own data its sound begins; 0 means right at it.
    dataBegin_ = bits.take(isMpeg1 ? 9 : 8);
    // Private bits, which have no effect on decoding.
    bits.skip(isMpeg1 ? (isMono ? 5 : 3) : (isMono ? 1 : 2));
    // One flag for each of four groups of bands: whether the second granule reuses the factors of
    // the first. MPEG-2 has a single granule and no such flags.
    for (std::size_t channel = 0; channel < channels && isMpeg1; ++channel)
        for (bool& keeps : keepsFactors_[channel]) keeps = bits.takeBit();
    for (std::size_t granule = 0; granule < (isMpeg1 ? 2 : 1); ++granule) {
        for (std::size_t channel = 0; channel < channels; ++channel) {
            Block& block = blocks_[granule][channel];
            readBlock(bits, block);
            // The field can say up to 511 pairs, but 288 already fill the 576 lines; more would
            // write past the array of values.
            if (block.pairs * 2 > static_cast<int>(kLines)) return false;
            if (block.type == Normal && block.isMixed) return false;
        }
    }
    return true;
}

// Reads the fields in stream order, so no take() may be moved. Both forms of the region fields use
// 22 bits after the flag, which keeps what follows in place.
void Layer3FrameDecoder::readBlock(SoundBits& bits, Block& block) const {
    const auto take = [&bits](int count) { return static_cast<int>(bits.take(count)); };
    const bool isMpeg1 = header_.version == MpegHeader::Version::Mpeg1;
    // The band tables list three sample rates for each version, in the order of the version's
    // values.
    const std::size_t rate =
        static_cast<std::size_t>(header_.rateIndex + 3 * static_cast<int>(header_.version));
    block = {};
    block.bits = take(12);
    block.pairs = take(9);
    block.gain = take(8);
    block.scaleKind = take(isMpeg1 ? 4 : 9);
    std::array<std::size_t, 2> bands{};  // of the first two regions together
    if (bits.takeBit()) {
        block.type = static_cast<BlockType>(take(2));
        block.isMixed = bits.takeBit();
        // A braced list is evaluated from left to right, so the tables are read in their order in
        // the stream.
        block.tables = {take(5), take(5), 0};
        for (int& gain : block.windowGains) gain = take(3);
        const bool isShort = block.type == Short && !block.isMixed;
        // Blocks with a window switch don't send their regions. The first covers 8 long bands, or
        // 3 short ones in each of 3 windows, and the second takes all the rest, so the third is
        // empty.
        bands = {isShort ? 3U : 8U, 22};
        if (block.type == Normal) block.isMixed = true;  // doesn't exist: the frame is refused
        if (isShort) {
            const auto& widths = kShortBands[rate];
            block.regionEnds = {3U * (widths[0] + widths[1] + widths[2]), kLines};
            // Keeps the loop below from adding long bands to the ends just set.
            bands = {};
        }
    } else {
        block.tables = {take(5), take(5), take(5)};
        bands[0] = bits.take(4) + 1;
        // The fields can reach 16 + 8 = 24 bands, but there are only 22.
        bands[1] = std::min<std::size_t>(bands[0] + bits.take(3) + 1, 22);
    }
    for (std::size_t region = 0; region < 2 && bands[region]; ++region)
        for (std::size_t band = 0; band < bands[region]; ++band)
            block.regionEnds[region] += kLongBands[rate][band];
    // Replaces the sum of 8 long bands by the fixed border of the mixed part.
    if (block.type == Short && block.isMixed) block.regionEnds[0] = kMixedLines;
    // MPEG-2 has no bit for this and hides it in the scale field, so none may be taken there.
    block.isBoosted = isMpeg1 ? bits.takeBit() : block.scaleKind >= 500;
    block.hasWideSteps = bits.takeBit();
    block.hasPlainQuads = bits.takeBit();
}

// Lists the bands in the order in which their factors and lines are stored: long ones first, then
// each short band three times, once for each window. An index into this list is therefore also an
// index into the factors. A long block gets 22 entries, a short one 39.
Layer3FrameDecoder::Bands Layer3FrameDecoder::bandsOf(const Block& block) const {
    const std::size_t rate =
        static_cast<std::size_t>(header_.rateIndex + 3 * static_cast<int>(header_.version));
    Bands bands;
    std::size_t at = 0;
    bands.longLines = block.type != Short ? kLines : block.isMixed ? kMixedLines : 0;
    for (std::size_t band = 0; at < bands.longLines; ++band) {
        bands.list[bands.count++] = {at, kLongBands[rate][band], -1};
        at += kLongBands[rate][band];
    }
    // The three lowest short bands cover the same lines as the long part of a mixed block, so that
    // block starts at the fourth.
    for (std::size_t band = block.isMixed ? 3 : 0; at < kLines && band < 13; ++band) {
        for (int window = 0; window < 3; ++window, at += kShortBands[rate][band])
            bands.list[bands.count++] = {at, kShortBands[rate][band], window};
    }
    return bands;
}

void Layer3FrameDecoder::readFactors(SoundBits& bits, const Block& block, const Bands& bands, int granule,
                                     int channel) {
    if (header_.version != MpegHeader::Version::Mpeg1) {
        readFactorParts(bits, block, bands, channel);
        return;
    }
    // Bits per factor for the lower and the upper bands. Kind 15 gives {4, 3}: a long block then
    // spends 11 * 4 + 10 * 3 = 74 bits on its factors.
    static constexpr std::array<std::array<int, 2>, 16> kLengths{{{0, 0},
                                                                  {0, 1},
                                                                  {0, 2},
                                                                  {0, 3},
                                                                  {3, 0},
                                                                  {1, 1},
                                                                  {1, 2},
                                                                  {1, 3},
                                                                  {2, 1},
                                                                  {2, 2},
                                                                  {2, 3},
                                                                  {3, 1},
                                                                  {3, 2},
                                                                  {3, 3},
                                                                  {4, 2},
                                                                  {4, 3}}};
    auto& factors = channels_[static_cast<std::size_t>(channel)].factors;
    const auto& lengths = kLengths[static_cast<std::size_t>(block.scaleKind)];
    const auto read = [&](std::size_t first, std::size_t end, int length) {
        for (std::size_t i = first; i < end; ++i)
            factors[i] = length ? static_cast<int>(bits.take(length)) : 0;
    };
    // The highest band has none of its own.
    if (block.type == Short) {
        // The first length serves 6 short bands in 3 windows, 18 factors. In a mixed block it
        // serves 8 long bands and 3 short ones, 8 + 9 = 17.
        const std::size_t middle = block.isMixed ? 17 : 18, end = middle + 18;
        read(0, middle, lengths[0]);
        read(middle, end, lengths[1]);
        std::fill(factors.begin() + static_cast<std::ptrdiff_t>(end), factors.end(), 0);
        return;
    }
    static constexpr std::array<std::size_t, 5> kParts{0, 6, 11, 16, 21};
    // A group that is kept isn't in the stream at all: nothing is read, and the values of the
    // first granule simply stay in place. That is why the granules must be read in order.
    for (std::size_t part = 0; part < 4; ++part)
        if (granule == 0 || !keepsFactors_[static_cast<std::size_t>(channel)][part])
            read(kParts[part], kParts[part + 1], lengths[part / 2]);
    factors[21] = 0;
}

// MPEG-2 has other tables. For the right channel of intensity stereo the factors are positions.
void Layer3FrameDecoder::readFactorParts(SoundBits& bits, const Block& block, const Bands& bands,
                                         int channel) {
    const bool arePositions =
        channel == 1 && header_.mode == MpegHeader::JointStereo && header_.modeExtension & 1;
    std::array<int, 4> lengths{};
    std::size_t kind = 0;
    // One number packs up to four bit lengths, and its range tells how. With 399, 399 >> 4 is 24,
    // which gives 4 and 4, and the lowest four bits give 3 and 3.
    int code = block.scaleKind;
    if (arePositions) {
        // The lowest bit isn't part of the lengths; joinStereo() uses it to choose the step
        // between positions.
        code >>= 1;
        if (code < 180) {
            lengths = {code / 36, code % 36 / 6, code % 6, 0};
            kind = 3;
        } else if (code < 244) {
            code -= 180;
            lengths = {code >> 4, code >> 2 & 3, code & 3, 0};
            kind = 4;
        } else {
            code -= 244;
            lengths = {code / 3, code % 3, 0, 0};
            kind = 5;
        }
    } else if (code < 400) {
        lengths = {(code >> 4) / 5, (code >> 4) % 5, code >> 2 & 3, code & 3};
    } else if (code < 500) {
        code -= 400;
        lengths = {(code >> 2) / 5, (code >> 2) % 5, code & 3, 0};
        kind = 1;
    } else {
        code -= 500;
        lengths = {code / 3, code % 3, 0, 0};
        kind = 2;
    }
    auto& factors = channels_[static_cast<std::size_t>(channel)].factors;
    factors = {};
    std::size_t at = 0;
    const std::size_t shape = block.type != Short ? 0 : block.isMixed ? 2 : 1;
    for (std::size_t part = 0; part < 4; ++part) {
        // The number of factors in each part depends on the packing and on the block's shape; the
        // check on the count keeps them within the bands that exist.
        for (int i = 0; i < kScaleParts[kind][shape][part] && at < bands.count; ++i, ++at) {
            factors[at] = lengths[part] ? static_cast<int>(bits.take(lengths[part])) : 0;
            // The highest number that fits the length means no position: 7 with 3 bits.
            if (arePositions && factors[at] == (1 << lengths[part]) - 1) factors[at] = kNoPosition;
        }
    }
}

// How many lines there are before the zeros.
std::size_t Layer3FrameDecoder::readLines(SoundBits& bits, const Block& block, int end,
                                          std::array<int, kLines>& values) {
    const Tables& tables = Tables::get();
    const std::size_t pairsEnd = static_cast<std::size_t>(block.pairs) * 2;
    std::size_t at = 0;
    for (std::size_t region = 0; region < 3; ++region) {
        // Regions may reach beyond the coded pairs, so they are cut there; the last one takes
        // whatever is left.
        const std::size_t regionEnd = region < 2 ? std::min(block.regionEnds[region], pairsEnd) : pairsEnd;
        const auto number = static_cast<std::size_t>(block.tables[region]);
        const int extraBits = kPairTables[number].extraBits;
        // A table without codes stands for zeros and takes no bits, so its lines are just passed
        // over.
        if (kPairTables[number].codes.empty()) at = std::max(at, regionEnd);
        for (; at < regionEnd; at += 2) {
            if (bits.used() >= end) return at;
            const int pair = tables.pairs[number].read(bits);
            for (std::size_t i = 0; i < 2; ++i) {
                // A pair holds its first value in the upper four bits and its second in the lower.
                // 15 is an escape in tables with extra bits: 15 followed by extra bits of 20 is
                // 35. The sign comes last, and only for values other than 0.
                int value = i == 0 ? pair >> 4 : pair & 15;
                if (value == 0) continue;
                if (value == 15 && extraBits) value += static_cast<int>(bits.take(extraBits));
                values[at + i] = bits.takeBit() ? -value : value;
            }
        }
    }
    // Four lines at a time that are 0 or 1: the code's own bits, or a word for them.
    static constexpr std::array<std::uint8_t, 64> kQuads = [] {
        constexpr std::array<int, 16> kLengths{1, 4, 4, 5, 4, 6, 5, 6, 4, 5, 5, 6, 5, 6, 6, 6};
        constexpr std::array<int, 16> kWords{1, 5, 4, 5, 6, 5, 4, 4, 7, 3, 6, 0, 7, 2, 3, 1};
        std::array<std::uint8_t, 64> quads{};
        // A word shorter than 6 bits fills each entry that begins with it. The word 1 of length 1
        // fills entries 32 to 63 with 0x10: one bit used, no ones. The word 1 of length 6 fills
        // just entry 1 with 0x6F: six bits, four ones.
        for (std::size_t i = 0; i < 16; ++i)
            for (int rest = 0; rest < 1 << (6 - kLengths[i]); ++rest)
                quads[static_cast<std::size_t>((kWords[i] << (6 - kLengths[i])) + rest)] =
                    static_cast<std::uint8_t>(kLengths[i] << 4 | static_cast<int>(i));
        return quads;
    }();
    for (; at + 4 <= kLines && bits.used() < end; at += 4) {
        unsigned ones;
        if (block.hasPlainQuads) {
            // The plain bits are inverted: 1010 means that the second and the fourth line are 1.
            ones = ~bits.take(4) & 15;
        } else {
            const std::uint8_t quad = kQuads[bits.peek(6)];
            bits.drop(quad >> 4);
            ones = quad & 15;
        }
        for (std::size_t i = 0; i < 4; ++i)
            if (ones >> (3 - i) & 1) values[at + i] = bits.takeBit() ? -1 : 1;
        // The block's end shows only after reading, as a word and its signs may run across it.
        // Such a group was made of bits that belong to something else.
        if (bits.used() > end) {  // the last ones are no lines
            std::fill_n(values.begin() + static_cast<std::ptrdiff_t>(at), 4, 0);
            break;
        }
    }
    return at;
}

// Gives each line its real size: the value to the power of 4/3, times a power of 2 from the
// block's gain and the band's factor. A value of -8 with gain 210, factor 3 and narrow steps gives
// -16 * 2^(-6/4), about -5.66.
void Layer3FrameDecoder::scale(const Block& block, const Bands& bands, int channel,
                               const std::array<int, kLines>& values) {
    static constexpr std::array<int, 22> kBoost{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                                1, 1, 1, 1, 2, 2, 3, 3, 3, 2, 0};
    const Tables& tables = Tables::get();
    const auto& factors = channels_[static_cast<std::size_t>(channel)].factors;
    Lines& lines = lines_[static_cast<std::size_t>(channel)];
    for (std::size_t i = 0; i < bands.count; ++i) {
        const Band& band = bands.list[i];
        int factor = factors[i], gain = block.gain - 210;  // in quarters of a power of 2
        // Each step of a window's gain is 8 quarters and so divides by 4.
        if (band.window >= 0)
            gain -= 8 * block.windowGains[static_cast<std::size_t>(band.window)];
        else if (block.isBoosted)
            factor += kBoost[i];
        const float size = std::exp2(static_cast<float>(gain - (block.hasWideSteps ? 4 : 2) * factor) / 4);
        for (std::size_t at = band.start; at < band.start + band.count; ++at) {
            const float power = tables.powers[static_cast<std::size_t>(std::abs(values[at]))] * size;
            lines[at] = values[at] < 0 ? -power : power;
        }
    }
}

// Sum and difference to left and right, and above the last line of the right channel one sound for both.
void Layer3FrameDecoder::joinStereo(const Block& right, const Bands& bands) {
    const bool isMpeg1 = header_.version == MpegHeader::Version::Mpeg1;
    const bool hasSums = header_.modeExtension & 2, hasPositions = header_.modeExtension & 1;
    const auto& positions = channels_[1].factors;
    std::array<bool, 4> isOwn{};  // whether something was found: by window, and for long blocks
    // Goes from the highest band down, since only bands above the right channel's last sound can
    // have positions. Once something is found, the flag stays set for all lower bands of that
    // window.
    for (std::size_t i = bands.count; i-- > 0;) {
        const Band& band = bands.list[i];
        const std::span<float> left(&lines_[0][band.start], band.count),
            other(&lines_[1][band.start], band.count);
        bool& own = isOwn[static_cast<std::size_t>(band.window + 1)];
        // The long part of a mixed block lies below all short windows, so sound in any of them
        // counts for it as well.
        if (band.window < 0) own = own || isOwn[1] || isOwn[2] || isOwn[3];
        // Without positions each band counts as the channel's own, which leaves only sums and
        // differences.
        own = own || !hasPositions || std::ranges::any_of(other, [](float line) { return line != 0; });
        // The highest band has the position of the one below.
        const std::size_t step = band.window < 0 ? 1 : 3;
        // One band below means one entry back for long blocks but three for short ones, to stay in
        // the same window.
        const int position = positions[i + step >= bands.count ? i - step : i];
        // A band without a usable position isn't lost: it falls through to sums and differences,
        // if the frame has them.
        if (!own && position < (isMpeg1 ? 7 : kNoPosition)) {
            float toLeft = 1, toRight = 1;
            if (!isMpeg1) {
                const float quieter =
                    std::exp2(-static_cast<float>((position + 1) / 2) / (right.scaleKind & 1 ? 2 : 4));
                (position % 2 ? toLeft : toRight) = quieter;
            } else if (position == 6) {
                // The tangent has no finite value here, so all the sound goes left without the
                // formula.
                toRight = 0;
            } else {
                // The two shares add up to 1: position 0 puts all to the right, and position 3
                // gives a half to each.
                const float ratio = std::tan(static_cast<float>(position) * std::numbers::pi_v<float> / 12);
                toLeft = ratio / (1 + ratio);
                toRight = 1 / (1 + ratio);
            }
            for (std::size_t line = 0; line < band.count; ++line) {
                // The right line is made first, because the next statement overwrites the left one
                // it is made from.
                other[line] = left[line] * toRight;
                left[line] *= toLeft;
            }
        } else if (hasSums) {
            constexpr float kHalf = std::numbers::sqrt2_v<float> / 2;
            for (std::size_t line = 0; line < band.count; ++line) {
                const float sum = left[line] * kHalf, difference = other[line] * kHalf;
                left[line] = sum + difference;
                other[line] = sum - difference;
            }
        }
    }
}

void Layer3FrameDecoder::synthesize(const Block& block, const Bands& bands, int channel, std::uint8_t* pcm) {
    const Tables& tables = Tables::get();
    Channel& state = channels_[static_cast<std::size_t>(channel)];
    // A copy, because the lines of short windows are moved within it while the originals are still
    // being read.
    Lines lines = lines_[static_cast<std::size_t>(channel)];
    // Short windows take turns line by line from here on.
    for (std::size_t i = 0; i < bands.count; ++i) {
        const Band& band = bands.list[i];
        if (band.window < 0) continue;
        const auto window = static_cast<std::size_t>(band.window);
        const std::size_t first = band.start - window * band.count;
        for (std::size_t line = 0; line < band.count; ++line)
            lines[first + line * 3 + window] = lines_[static_cast<std::size_t>(channel)][band.start + line];
    }
    // Neighbouring subbands of long blocks leak into each other.
    static const std::array<std::array<float, 8>, 2> kLeaks = [] {
        constexpr std::array<double, 8> kRatios{-0.6,   -0.535, -0.33,   -0.185,
                                                -0.095, -0.041, -0.0142, -0.0037};
        std::array<std::array<float, 8>, 2> leaks;
        for (std::size_t i = 0; i < 8; ++i) {
            const double own = 1 / std::sqrt(1 + kRatios[i] * kRatios[i]);
            leaks[0][i] = static_cast<float>(own);
            leaks[1][i] = static_cast<float>(own * kRatios[i]);
        }
        return leaks;
    }();
    // Only borders between two long subbands: all 31 in a long block, just the one at 18 in a
    // mixed block, none in a short one.
    for (std::size_t border = kSlots; border < bands.longLines; border += kSlots) {
        for (std::size_t i = 0; i < 8; ++i) {
            float &below = lines[border - 1 - i], &above = lines[border + i];
            // Both are read before either is written, since each result needs both old values.
            const float low = below, high = above;
            below = low * kLeaks[0][i] - high * kLeaks[1][i];
            above = high * kLeaks[0][i] + low * kLeaks[1][i];
        }
    }

    std::array<std::array<float, kSubbands>, kSlots> slots;
    for (std::size_t band = 0; band < kSubbands; ++band) {
        const float* const in = &lines[band * kSlots];
        auto& overlap = state.overlap[band];
        std::array<float, 36> wave{};
        if (band * kSlots >= bands.longLines) {
            for (std::size_t window = 0; window < 3; ++window)
                for (std::size_t i = 0; i < 12; ++i)
                    for (std::size_t k = 0; k < 6; ++k)
                        wave[6 + 6 * window + i] += tables.shortWaves[i][k] * in[3 * k + window];
        } else {
            // The long part of a mixed block takes the normal window, whatever the block's type.
            const auto& waves = tables.longWaves[block.isMixed ? Normal : block.type];
            for (std::size_t i = 0; i < 36; ++i)
                for (std::size_t k = 0; k < 18; ++k) wave[i] += waves[i][k] * in[k];
        }
        for (std::size_t slot = 0; slot < kSlots; ++slot) {
            // The first half is added to what the previous block left, and the second half is left
            // for the next one. Blocks of a channel must pass here once each and in order.
            const float sample = wave[slot] + overlap[slot];
            // Odd subbands come out with their frequencies reversed; changing the sign of every
            // second sample turns them round.
            slots[slot][band] = band & slot & 1 ? -sample : sample;
            overlap[slot] = wave[slot + kSlots];
        }
    }

    const int step = header_.channels() * 2;
    for (const auto& slot : slots) {
        // The history is a ring of 16 turns of 64 values. Stepping backwards puts the newest turn
        // first and overwrites the oldest.
        state.newest = (state.newest + 1024 - 64) % 1024;
        float* const turn = &state.wave[state.newest];
        for (std::size_t i = 0; i < 64; ++i) {
            float sum = 0;
            for (std::size_t k = 0; k < kSubbands; ++k) sum += tables.synthesis[i][k] * slot[k];
            turn[i] = sum;
        }
        std::array<float, 32> samples{};
        for (std::size_t i = 0; i < 16; ++i) {
            // Takes the first half of even turns and the second half of odd ones: offsets 0, 96,
            // 128, 224 and so on. Only the start is wrapped, so newest has to be a multiple of 64
            // for a part to stay inside the ring.
            const float* const part = &state.wave[(state.newest + i * 64 + (i & 1) * 32) % 1024];
            for (std::size_t j = 0; j < 32; ++j) samples[j] += part[j] * tables.window[i * 32 + j];
        }
        for (const float sample : samples) {
            // Loud sound can exceed 16 bits after decoding. It is clamped before rounding, as the
            // cast below would otherwise wrap it to the opposite sign.
            const auto whole = static_cast<int>(std::lrint(std::clamp(sample, -32768.0F, 32767.0F)));
            Quzon::Infra::putLe(pcm, static_cast<std::uint16_t>(whole));
            // Steps over the other channel's sample, so that two calls with starts 2 bytes apart
            // interleave left and right.
            pcm += step;
        }
    }
}

}  // namespace codecs
