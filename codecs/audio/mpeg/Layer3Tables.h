#pragma once

#include <array>
#include <cstdint>
#include <span>

// Figures of ISO/IEC 11172-3 and 13818-3 for MPEG audio layer III.
namespace codecs::layer3 {

// One of the code words of a complete set, which stand in the order of their values: the first is all zeros,
// the next begins where the last one ended.
struct Code {
    std::uint8_t length;
    std::uint8_t values;  // of two lines, 4 bits each
};
struct PairTable {
    std::span<const Code> codes;  // none: both lines are 0
    int extraBits = 0;            // behind each value of 15
};
extern const std::array<PairTable, 32> kPairTables;

// Lines of each band by sampling rate: 44,100, 48,000 and 32,000 Hz, their halves and their quarters.
extern const std::array<std::array<std::uint8_t, 22>, 9> kLongBands;
extern const std::array<std::array<std::uint8_t, 13>, 9> kShortBands;  // of one window

// MPEG-2: how many scale factors are in each part of them, by the kind of table and of block (long, short,
// mixed).
extern const std::array<std::array<std::array<std::uint8_t, 4>, 3>, 6> kScaleParts;

// First half of the synthesis window, in 65536ths.
extern const std::array<std::int32_t, 257> kHalfWindow;

}  // namespace codecs::layer3
