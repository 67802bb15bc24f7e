/*
 * Parses one raw block of AAC into a RawBlock: windows, code books, scales, filters and quantized
 * lines, which are not yet scaled or filtered here. readRawBlock goes from element to element
 * until the end mark; sound goes through readSound to readChannel, other elements are only passed
 * over. Each field's place depends on all those before it, so even unused parts must be read to
 * the exact bit. Most readers don't look for the end of the data themselves: readChannel and
 * readRawBlock ask for it afterwards.
 */
#include "codecs/audio/aac/RawBlock.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <optional>

#include "codecs/audio/aac/CodeBook.h"

namespace codecs::aac {
namespace {

// The order gives the codes in the stream, from 0 for Single to 7 for End.
enum Element { Single, Pair, Coupling, LowFrequency, Data, Program, Fill, End };

const Bands& bandsOf(const WindowInfo& window, const Rate& rate) {
    return window.isShort() ? rate.shortBands : rate.longBands;
}

// Prediction is left out: no recorder uses the Main profile's.
void skipPrediction(SoundBits& bits, const WindowInfo& window, const Rate& rate) {
    if (bits.takeBit()) bits.skip(5);
    // One bit for each band, but no more than the sampling rate allows predictors.
    bits.skip(std::min(window.bands, rate.predicted));
}

bool readWindowInfo(SoundBits& bits, const Rate& rate, WindowInfo& window) {
    window = {};
    bits.skip(1);
    window.sequence = static_cast<Sequence>(bits.take(2));
    window.isKaiser = bits.takeBit();
    if (window.isShort()) {
        window.bands = static_cast<int>(bits.take(4));
        // A 1 adds the window to the current group, a 0 opens a new one. Starting from one group
        // of one window, the bits 1110110 make groups of 4, 3 and 1.
        for (int i = 1; i < kWindows; ++i) {
            if (!bits.takeBit()) window.groupWindows[static_cast<std::size_t>(window.groups++)] = 0;
            ++window.groupWindows[static_cast<std::size_t>(window.groups - 1)];
        }
    } else {
        window.bands = static_cast<int>(bits.take(6));
        if (window.bands == 63) std::puts("error!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!!");
        if (bits.takeBit()) skipPrediction(bits, window, rate);
    }
    // The later readers use bands to index the offsets, so a greater number must not get past
    // here.
    return window.bands <= bandsOf(window, rate).count();
}

bool readSections(SoundBits& bits, Channel& channel) {
    const WindowInfo& window = channel.window;
    const int lengthBits = window.isShort() ? 3 : 5;
    const std::uint32_t goesOn = (1U << lengthBits) - 1;
    // Moves on through all groups without gaps: the entry of a band is group * bands + band, and
    // readScales fills the scales in the same order.
    auto book = channel.books.begin();
    for (int group = 0; group < window.groups; ++group) {
        for (int left = window.bands; left > 0;) {
            const auto code = static_cast<std::uint8_t>(bits.take(4));
            std::uint32_t step, length = 0;
            do {
                // A length of all ones is continued by the next: with 5 bits, 40 is written as 31
                // and 9, and 31 as 31 and 0.
                length += step = bits.take(lengthBits);
            } while (step == goesOn && !bits.isBeyondEnd());
            // Checked before the fill, so a section cannot run past its group. The test for the
            // end also stops a row of sections of length 0, which leave `left` as it is.
            if (static_cast<int>(length) > left || bits.isBeyondEnd()) return false;
            book = std::fill_n(book, length, code);
            left -= static_cast<int>(length);
        }
    }
    return true;
}

void readScales(SoundBits& bits, int gain, Channel& channel) {
    // Noise energies, intensity positions and gains are three separate chains, each continued only
    // by bands of its own kind. The first noise band has 9 plain bits instead of a code word: with
    // a gain of 150, energy starts at 60, and 300 in those bits makes it 60 + 300 - 256 = 104.
    // Bands without any of these read nothing and get 0.
    int energy = gain - 90;
    int position = 0;
    bool isFirstNoise = true;
    const auto difference = [&] { return kScaleFactorBook.decode(bits) - 60; };
    const auto next = [&](int book) {
        switch (book) {
            case Book::Noise:
                energy +=
                    std::exchange(isFirstNoise, false) ? static_cast<int>(bits.take(9)) - 256 : difference();
                return energy;
            case Book::Intensity:
            case Book::IntensityOut:
                return position += difference();
            default:
                return book == Book::Zero || book > Book::Escape ? 0 : gain += difference();
        }
    };
    const int count = channel.window.groups * channel.window.bands;
    for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i)
        channel.scales[i] = static_cast<std::int16_t>(next(channel.books[i]));
}

struct Pulses {
    int count = 0;
    int firstBand = 0;
    struct {
        int offset, amplitude;
    } at[4];
};

Pulses readPulses(SoundBits& bits) {
    Pulses pulses;
    pulses.count = static_cast<int>(bits.take(2)) + 1;
    pulses.firstBand = static_cast<int>(bits.take(6));
    for (int i = 0; i < pulses.count; ++i) {
        pulses.at[i].offset = static_cast<int>(bits.take(5));
        pulses.at[i].amplitude = static_cast<int>(bits.take(4));
    }
    return pulses;
}

bool addPulses(const Pulses& pulses, const Rate& rate, Channel& channel) {
    const auto& offsets = rate.longBands.offsets;
    if (pulses.firstBand >= rate.longBands.count()) return false;
    std::size_t line = offsets[static_cast<std::size_t>(pulses.firstBand)];
    for (int i = 0; i < pulses.count; ++i) {
        // Each offset counts from the pulse before, so the line must move on even when the pulse
        // itself is left out below.
        line += static_cast<std::size_t>(pulses.at[i].offset);
        if (line >= channel.lines.size()) return false;
        if (line >= offsets[static_cast<std::size_t>(channel.window.bands)])
            continue;  // nothing is coded there
        // A pulse moves a value away from 0: by 2, 3 becomes 5 and -3 becomes -5. A 0 goes down,
        // to -2.
        channel.lines[line] += channel.lines[line] > 0 ? pulses.at[i].amplitude : -pulses.at[i].amplitude;
    }
    return true;
}

// The angles for positive and for negative codes are not quite the same.
std::int32_t reflectionOf(int code, int resolution) {
    static const auto table = [] {
        std::array<std::array<std::int32_t, 16>, 2> values{};
        for (int bits : {3, 4}) {
            const int half = 1 << (bits - 1);
            for (int value = -half; value < half; ++value) {
                // With 4 bits, code 7 gives the sine of 7 / 7.5 * 90 = 84 degrees and -8 that of
                // about -84.7. No code reaches 1 or -1, which keeps the filter stable.
                const double steps = value < 0 ? half + 0.5 : half - 0.5;
                values[static_cast<std::size_t>(bits - 3)][static_cast<std::size_t>(value + half)] =
                    static_cast<std::int32_t>(
                        std::lround(std::sin(value / steps * std::numbers::pi / 2) * (1 << 30)));
            }
        }
        return values;
    }();
    return table[static_cast<std::size_t>(resolution - 3)]
                [static_cast<std::size_t>(code + (1 << (resolution - 1)))];
}

void readFilter(SoundBits& bits, bool isShort, int resolution, TnsFilter& filter) {
    filter.bands = static_cast<int>(bits.take(isShort ? 4 : 6));
    filter.order = static_cast<int>(bits.take(isShort ? 3 : 5));
    if (filter.order == 0) return;
    filter.isDownward = bits.takeBit();
    // Codes may be stored with one bit less. That only narrows their range; the steps remain those
    // of the resolution, so the table is still asked with it.
    const int width = resolution - static_cast<int>(bits.take(1));
    for (int i = 0; i < filter.order; ++i) {
        // Shifting up and back extends the sign: with a width of 3, the bits 101 become -3.
        const int code = static_cast<int>(bits.take(width) << (32 - width)) >> (32 - width);
        filter.reflection[static_cast<std::size_t>(i)] = reflectionOf(code, resolution);
    }
}

void readFilters(SoundBits& bits, Channel& channel) {
    const bool isShort = channel.window.isShort();
    for (std::size_t window = 0; window < (isShort ? kWindows : 1); ++window) {
        const auto count = static_cast<std::uint8_t>(bits.take(isShort ? 1 : 2));
        channel.filterCounts[window] = count;
        // One bit for all filters of the window, present only when there are any.
        const int resolution = count > 0 ? 3 + static_cast<int>(bits.take(1)) : 0;
        for (std::size_t i = 0; i < count; ++i)
            readFilter(bits, isShort, resolution, channel.filters[window][i]);
    }
}

// Of scalable sampling rates, which play as they are.
void skipGainControl(SoundBits& bits, Sequence sequence) {
    struct Widths {
        int windows, first, others;
    };
    // By the sequence, whose two bits cannot exceed the table: how many windows there are and how
    // many bits a position has in the first and in the others. Each change also has 4 bits of
    // level, so two changes in the first window of row 1 take 2 * (4 + 4) = 16 bits.
    static constexpr Widths kWidths[] = {{1, 5, 5}, {2, 4, 2}, {8, 2, 2}, {2, 4, 5}};
    const Widths& widths = kWidths[static_cast<std::size_t>(sequence)];
    for (std::uint32_t band = bits.take(2); band > 0; --band) {
        for (int window = 0; window < widths.windows; ++window) {
            const int count = static_cast<int>(bits.take(3));
            bits.skip(count * (4 + (window == 0 ? widths.first : widths.others)));
        }
    }
}

// Only a value other than 0 has a sign bit, so the value must be tested before a bit is taken.
int withSign(SoundBits& bits, int value) { return value != 0 && bits.takeBit() ? -value : value; }

// Nothing for a value that no encoder writes.
std::optional<int> readEscape(SoundBits& bits) {
    // The ones before the first 0 tell the size. After 110 come 4 + 2 bits, and 000101 there gives
    // 64 + 5 = 69. No ones cover 16 to 31, the eight allowed at most 4096 to 8191.
    const int more = std::countl_one(bits.peek(32));
    if (more > 8) return std::nullopt;
    bits.drop(more + 1);
    return (16 << more) + static_cast<int>(bits.take(4 + more));
}

template <bool kHasSigns>
void readQuads(SoundBits& bits, const CodeBook& book, std::int32_t* line, int width) {
    for (const std::int32_t* const end = line + width; line != end; line += 4) {
        const int symbol = book.decode(bits);
        // Four digits to base 3: symbol 50 gives 1, 2, 1, 2, which with signs are 0, 1, 0, 1.
        // Otherwise the sign bits follow the code word, in the order of the lines. The width must
        // be a multiple of 4 for the loop to end.
        const int values[] = {symbol / 27, symbol / 9 % 3, symbol / 3 % 3, symbol % 3};
        for (int i = 0; i < 4; ++i) line[i] = kHasSigns ? values[i] - 1 : withSign(bits, values[i]);
    }
}

// kBase: how many values a line can have.
template <int kBase, bool kHasSigns = false>
bool readPairs(SoundBits& bits, const CodeBook& book, std::int32_t* line, int width) {
    for (const std::int32_t* const end = line + width; line != end; line += 2) {
        const int symbol = book.decode(bits);
        const int values[] = {symbol / kBase, symbol % kBase};
        for (int i = 0; i < 2; ++i) line[i] = kHasSigns ? values[i] - kBase / 2 : withSign(bits, values[i]);
        if constexpr (kBase == 17) {
            // A loop of its own, because both sign bits come before the first escape. Symbol 33
            // gives 1 and 16: the first stands as it is, the second is replaced by an escape that
            // keeps the sign read above.
            for (int i = 0; i < 2; ++i) {
                if (values[i] != 16) continue;
                const std::optional<int> escape = readEscape(bits);
                if (!escape) return false;
                line[i] = line[i] < 0 ? -*escape : *escape;
            }
        }
    }
    return true;
}

bool readLines(SoundBits& bits, int code, std::int32_t* line, int width) {
    // Books count from 1 and the array from 0. The caller passes only codes from 1 to
    // Book::Escape.
    const CodeBook& book = kSpectralBooks[static_cast<std::size_t>(code - 1)];
    switch (code) {
        case 1:
        case 2:
            readQuads<true>(bits, book, line, width);
            return true;
        case 3:
        case 4:
            readQuads<false>(bits, book, line, width);
            return true;
        case 5:
        case 6:
            return readPairs<9, true>(bits, book, line, width);
        case 7:
        case 8:
            return readPairs<8>(bits, book, line, width);
        case 9:
        case 10:
            return readPairs<13>(bits, book, line, width);
        default:
            return readPairs<17>(bits, book, line, width);
    }
}

bool readSpectrum(SoundBits& bits, const Rate& rate, Channel& channel) {
    channel.lines.fill(0);
    bool isSound = true;
    forEachBand(channel.window, rate, [&](int band, int first, int width, int windows) {
        const int book = channel.books[static_cast<std::size_t>(band)];
        // Noise and intensity bands have a scale but no lines in the stream; theirs stay 0.
        if (book == Book::Zero || book > Book::Escape) return;
        // The lines of a band come for all windows of the group in turn, each kShortLines further
        // on. The walk over the bands can't be left early, so after a failure the flag keeps the
        // remaining ones from reading.
        for (int window = 0; window < windows && isSound; ++window)
            isSound = readLines(
                bits, book, &channel.lines[static_cast<std::size_t>(first + window * kShortLines)], width);
    });
    return isSound;
}

bool readChannel(SoundBits& bits, const Rate& rate, bool hasWindow, Channel& channel) {
    const int gain = static_cast<int>(bits.take(8));
    if (!hasWindow && !readWindowInfo(bits, rate, channel.window)) return false;
    if (!readSections(bits, channel)) return false;
    readScales(bits, gain, channel);
    std::optional<Pulses> pulses;
    if (bits.takeBit()) pulses = readPulses(bits);
    // Cleared first, so that no filters of an earlier block remain when this one has none.
    channel.filterCounts.fill(0);
    if (bits.takeBit()) readFilters(bits, channel);
    if (bits.takeBit()) skipGainControl(bits, channel.window.sequence);
    if (!readSpectrum(bits, rate, channel) || bits.isBeyondEnd()) return false;
    // Pulses are read before the spectrum but change its values, so they have to wait until here.
    // Blocks of short windows ignore them.
    return !pulses || channel.window.isShort() || addPulses(*pulses, rate, channel);
}

bool readPair(SoundBits& bits, const Rate& rate, RawBlock& block) {
    Channel& left = block.channels[0];
    Channel& right = block.channels[1];
    block.isPair = bits.takeBit();
    if (block.isPair) {
        if (!readWindowInfo(bits, rate, left.window)) return false;
        // readChannel won't read a window for either channel now, so the right one needs its copy
        // before.
        right.window = left.window;
        block.midSideMode = static_cast<int>(bits.take(2));
        const int count = left.window.groups * left.window.bands;
        // Other modes carry no flags and leave midSide as it was, so it means something only in
        // mode 1.
        if (block.midSideMode == 1)
            for (int i = 0; i < count; ++i) block.midSide[static_cast<std::size_t>(i)] = bits.takeBit();
    }
    return readChannel(bits, rate, block.isPair, left) && readChannel(bits, rate, block.isPair, right);
}

bool readSound(SoundBits& bits, const Rate& rate, int channels, RawBlock& block) {
    const int tag = static_cast<int>(bits.take(4));
    if (block.channelCount == 0) block.tag = tag;
    // Checked before a channel is picked, so the index below stays within the array. Every element
    // of sound must carry the tag of the first.
    if (tag != block.tag || block.channelCount + channels > kMostChannels) return false;
    Channel& channel = block.channels[static_cast<std::size_t>(block.channelCount)];
    block.channelCount += channels;
    return channels == 2 ? readPair(bits, rate, block) : readChannel(bits, rate, false, channel);
}

void skipData(SoundBits& bits) {
    bits.skip(4);
    const bool isAligned = bits.takeBit();
    int count = static_cast<int>(bits.take(8));
    // 255 means that a second byte adds to the count, which makes 510 the most.
    if (count == 255) count += static_cast<int>(bits.take(8));
    if (isAligned) bits.align();
    bits.skip(8 * count);
}

// What makes more of the sound, as spectral band replication does, stands here.
void skipFill(SoundBits& bits) {
    int count = static_cast<int>(bits.take(4));
    // 15 means that a byte follows, and the count is then 14 plus that byte.
    if (count == 15) count += static_cast<int>(bits.take(8)) - 1;
    bits.skip(8 * count);
}

}  // namespace

bool readRawBlock(SoundBits& bits, const Rate& rate, RawBlock& block) {
    block.channelCount = 0;
    block.isPair = false;
    block.midSideMode = 0;
    while (!bits.isBeyondEnd()) {
        switch (bits.take(3)) {
            case Single:
            case LowFrequency:
                if (!readSound(bits, rate, 1, block)) return false;
                break;
            case Pair:
                if (!readSound(bits, rate, 2, block)) return false;
                break;
            case Data:
                skipData(bits);
                break;
            case Program:
                // The result is dropped; the call only moves the bits past the element.
                readProgramConfig(bits);
                break;
            case Fill:
                skipFill(bits);
                break;
            case End:
                bits.align();
                // A block without any sound also gets here, with channelCount 0. Data that stop
                // before the end mark fail.
                return !bits.isBeyondEnd();
            default:  // coupling
                return false;
        }
    }
    return false;
}

ProgramConfig readProgramConfig(SoundBits& bits) {
    ProgramConfig config;
    bits.skip(4);
    config.objectType = static_cast<int>(bits.take(2));
    config.rateIndex = static_cast<int>(bits.take(4));
    int speakers = 0;  // in front, at the sides and behind
    for (int i = 0; i < 3; ++i) speakers += static_cast<int>(bits.take(4));
    const int lowFrequency = static_cast<int>(bits.take(2));
    const int data = static_cast<int>(bits.take(3));
    const int coupling = static_cast<int>(bits.take(4));
    for (const int mixdownBits : {4, 4, 3})
        if (bits.takeBit()) bits.skip(mixdownBits);
    config.channels = speakers + lowFrequency;
    // Each speaker element is one channel, and its first bit tells whether it is a pair and has a
    // second. A single pair in front thus gives 1 + 1 = 2 channels.
    for (int i = 0; i < speakers; ++i) {
        config.channels += static_cast<int>(bits.take(1));
        bits.skip(4);
    }
    bits.skip(4 * (lowFrequency + data) + 5 * coupling);
    bits.align();
    // A comment, behind a byte with its length, starts at a whole byte.
    bits.skip(8 * static_cast<int>(bits.take(8)));
    config.isCoupled = coupling > 0;
    return config;
}

}  // namespace codecs::aac
