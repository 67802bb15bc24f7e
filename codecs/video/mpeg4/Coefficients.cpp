/*
 * Reads the run and level codes of a block and turns them into coefficients. readLevels walks
 * along the scan and hands each level to a callback, using readEvent for plain codes and
 * readEscape for the rest. Inter blocks are scaled while they are read; intra blocks keep their
 * bare levels until scaleIntraBlock is called. A level of 0 stands for a missing code throughout.
 */
#include "codecs/video/mpeg4/Coefficients.h"

#include <algorithm>
#include <cstdlib>

namespace codecs::mpeg4 {
namespace {

struct Level {
    bool last;
    int run;
    int value;  // 0: no such code
};

// `bits` are the next ones.
inline Level readEvent(BitReader& reader, std::uint64_t bits, const Event& event, int moreLevel = 0) {
    if (event.level == 0) return {};
    reader.skip(event.length + 1);
    // The sign bit follows the code. `sign` is 0 or −1, and the xor and subtraction negate for −1:
    // 3 becomes −4, then −3.
    const int sign = -static_cast<int>(bits << event.length >> 63);
    return {event.last != 0, event.run, ((event.level + moreLevel) ^ sign) - sign};
}

// What has no code of its own is written as the distance from what has, or in plain numbers.
Level readEscape(BitReader& reader, const EventCoding& coding) {
    reader.skip(7);
    const std::uint32_t kind = reader.peek(2);
    if (kind == 3) {
        reader.skip(2);
        const bool last = reader.readBit();
        const int run = reader.read(6);
        reader.skip(1);
        const int value = reader.read(12);
        reader.skip(1);
        // Twelve bits in two's complement: 4095 is −1. A 0 here ends the block like a missing
        // code.
        return {last, run, value >= 2048 ? value - 4096 : value};
    }
    reader.skip(kind == 2 ? 2 : 1);
    const std::uint64_t bits = reader.window();
    const Event event = coding.events[bits >> 52];
    // The level lies beyond the largest one that has a code with this run: a limit of 12 and a
    // coded 1 make 13.
    if (kind != 2) return readEvent(reader, bits, event, coding.limits.level[event.last][event.run]);
    Level level = readEvent(reader, bits, event);
    // Runs start at 0, unlike levels, hence the 1 more: a limit of 10 and a coded 0 make 11.
    level.run += coding.limits.run[event.last][event.level] + 1;
    return level;
}

// Hands each coefficient to `store`, with its place in the block. False at a code that doesn't exist.
template <typename Store>
bool readLevels(BitReader& reader, const EventCoding& coding, const std::uint8_t (&scan)[64], int position,
                Store store) {
    constexpr std::uint64_t kEscape = 3;
    for (bool last = false; !last; ++position) {
        const std::uint64_t bits = reader.window();
        const Level level = bits >> 57 == kEscape ? readEscape(reader, coding)
                                                  : readEvent(reader, bits, coding.events[bits >> 52]);
        if (level.value == 0) return false;
        position += level.run;
        // A run past the end finishes the block without an error, and nothing is stored outside of
        // it.
        if (position > 63) return true;
        store(scan[position], level.value);
        last = level.last;
    }
    return true;
}

std::int16_t limited(int value) { return static_cast<std::int16_t>(std::clamp(value, -2048, 2047)); }

int withSign(int magnitude, int level) { return level < 0 ? -magnitude : magnitude; }

// What the first method adds to the magnitude.
int offsetOf(int quantiser) { return quantiser - (quantiser % 2 == 0); }

}  // namespace

bool readIntraLevels(BitReader& reader, const std::uint8_t (&scan)[64], int from, Block& block) {
    int places = 0;
    const bool isSound = readLevels(reader, kIntraEvents, scan, from, [&](int place, int level) {
        // Only places with a level are written, so the caller has to clear the values and set
        // topHalf beforehand.
        block.values[static_cast<std::size_t>(place)] = static_cast<std::int16_t>(level);
        // Places in rows 4 to 7 are 32 and up. Their bit 5 survives the or, so one comparison at
        // the end tells whether there were any.
        places |= place;
    });
    block.topHalf = block.topHalf && places < 32;
    return isSound;
}

void readInterBlock(BitReader& reader, const std::uint8_t (&scan)[64], int quantiser, const Matrix* matrix,
                    Block& block) {
    block.values.fill(0);
    int places = 0;
    if (!matrix) {
        const int offset = offsetOf(quantiser);
        readLevels(reader, kInterEvents, scan, 0, [&](int place, int level) {
            const int value = 2 * quantiser * level + (level < 0 ? -offset : offset);
            block.values[static_cast<std::size_t>(place)] = limited(value);
            places |= place;
        });
        block.topHalf = places < 32;
        return;
    }
    int sum = 0;
    readLevels(reader, kInterEvents, scan, 0, [&](int place, int level) {
        const auto at = static_cast<std::size_t>(place);
        // The shift works on the magnitude, so that both signs round towards zero. Level −1 with
        // 17 in the matrix and quantiser 5 gives 255 >> 4 = 15, then −15.
        const int magnitude = (2 * std::abs(level) + 1) * (*matrix)[at] * quantiser >> 4;
        const std::int16_t value = limited(withSign(magnitude, level));
        sum += value - block.values[at];
        block.values[at] = value;
        places |= place;
    });
    // Encoder and decoder would drift apart otherwise.
    if (sum % 2 == 0) {
        // An even sum is made odd by flipping the lowest bit of the last coefficient, even in a
        // block without levels. That place is in the lower half, so topHalf can't hold any more.
        block.values[63] ^= 1;
        places = 63;
    }
    block.topHalf = places < 32;
}

void scaleIntraBlock(int quantiser, int dcScale, const Matrix* matrix, Block& block) {
    // The first value has a scale of its own. It is worked out before the loops, as the one
    // without a matrix runs over it too, and put back at the end.
    const std::int16_t dc = limited(block.values[0] * dcScale);
    if (matrix) {
        for (std::size_t i = 1; i < 64; ++i) {
            const int level = block.values[i];
            if (level != 0)
                block.values[i] = limited(withSign(std::abs(level) * (*matrix)[i] * quantiser >> 3, level));
        }
    } else {
        const int offset = offsetOf(quantiser), factor = 2 * quantiser;
        for (std::int16_t& value : block.values) {
            const int sign = (value > 0) - (value < 0);
            value = limited(value * factor + sign * offset);
        }
    }
    block.values[0] = dc;
}

}  // namespace codecs::mpeg4
