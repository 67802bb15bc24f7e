/*
 * Holds the code tables as constants and turns them, while compiling, into lookup tables indexed
 * by the next bits of the stream. A code shorter than the index fills every entry that begins with
 * it, so a single access gives both the meaning and the number of bits to skip. Entries that no
 * code reaches stay 0. Coefficient events have a builder of their own, as they carry three values,
 * and limits made from the same codes. Scan orders, DC scales and matrices are plain data, indexed
 * by place or quantiser.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// The code tables of MPEG-4 video, and lookup tables made of them.
namespace codecs::mpeg4 {

// The code is the lowest `length` bits, the first one in the stream being the highest: {3, 4} is
// 0011. Zeros in front count, so {1, 2} and {1, 3} are different codes, 01 and 001.
struct Code {
    std::uint16_t bits;
    std::uint8_t length;
};

// By 4 * row + pattern of the chroma blocks; the last one is stuffing.
// Rows of I: intra, intra with a new quantiser.
inline constexpr Code kIntraTypes[9] = {{1, 1}, {1, 3}, {2, 3}, {3, 3}, {1, 4},
                                        {1, 6}, {2, 6}, {3, 6}, {1, 9}};
// Rows of P: inter, intra, inter and intra with a new quantiser, inter with four vectors.
inline constexpr Code kInterTypes[21] = {{1, 1}, {3, 4}, {2, 4}, {5, 6}, {3, 5}, {4, 8}, {3, 8},
                                         {3, 7}, {3, 3}, {7, 7}, {6, 7}, {5, 9}, {4, 6}, {4, 9},
                                         {3, 9}, {2, 9}, {2, 3}, {5, 7}, {4, 7}, {5, 8}, {1, 9}};
// By the pattern of the luma blocks of an intra macroblock.
inline constexpr Code kLumaPatterns[16] = {{3, 4}, {5, 5}, {4, 5}, {9, 4},   {3, 5}, {7, 4}, {2, 6}, {0xb, 4},
                                           {2, 5}, {3, 6}, {5, 4}, {0xa, 4}, {4, 4}, {8, 4}, {6, 4}, {3, 2}};
// By magnitude.
inline constexpr Code kVectors[33] = {
    {1, 1},    {1, 2},  {1, 3},     {1, 4},     {3, 6},    {5, 7},    {4, 7},    {3, 7},    {0xb, 9},
    {0xa, 9},  {9, 9},  {0x11, 10}, {0x10, 10}, {0xf, 10}, {0xe, 10}, {0xd, 10}, {0xc, 10}, {0xb, 10},
    {0xa, 10}, {9, 10}, {8, 10},    {7, 10},    {6, 10},   {5, 10},   {4, 10},   {7, 11},   {6, 11},
    {5, 11},   {4, 11}, {3, 11},    {2, 11},    {3, 12},   {2, 12}};
// By the number of bits that follow.
inline constexpr Code kLumaDcSizes[13] = {{3, 3}, {3, 2}, {2, 2}, {2, 3}, {1, 3},  {1, 4}, {1, 5},
                                          {1, 6}, {1, 7}, {1, 8}, {1, 9}, {1, 10}, {1, 11}};
// The same for chroma: {1, 3} at index 3 is 001 and says that three bits follow. Index 0 means
// that the DC value doesn't differ from its prediction.
inline constexpr Code kChromaDcSizes[13] = {{3, 2}, {2, 2}, {1, 2}, {1, 3},  {1, 4},  {1, 5}, {1, 6},
                                            {1, 7}, {1, 8}, {1, 9}, {1, 10}, {1, 11}, {1, 12}};

// A coefficient behind `run` zeros; its sign follows the code. With `last` the block ends.
struct Event {
    // Bits of the code alone; the sign isn't counted.
    std::uint8_t length;
    std::uint8_t last;
    std::uint8_t run;
    std::uint8_t level;  // 0: no such code
};

// A code as it is written in the two lists below. eventTableOf spreads it over the entries of the
// lookup table, and eventLimitsOf takes the largest values from it.
struct EventCode {
    Code code;
    std::uint8_t last, run, level;
};
// For inter blocks, sorted by last, run and level. The builders use only the fields, so the order
// has no meaning to them. {{0xe, 4}, 0, 2, 1} says that 1110 is two zeros and then a level of size
// 1, with more to come.
inline constexpr EventCode kInterEventCodes[102] = {
    {{0x2, 2}, 0, 0, 1},    {{0xf, 4}, 0, 0, 2},    {{0x15, 6}, 0, 0, 3},   {{0x17, 7}, 0, 0, 4},
    {{0x1f, 8}, 0, 0, 5},   {{0x25, 9}, 0, 0, 6},   {{0x24, 9}, 0, 0, 7},   {{0x21, 10}, 0, 0, 8},
    {{0x20, 10}, 0, 0, 9},  {{0x7, 11}, 0, 0, 10},  {{0x6, 11}, 0, 0, 11},  {{0x20, 11}, 0, 0, 12},
    {{0x6, 3}, 0, 1, 1},    {{0x14, 6}, 0, 1, 2},   {{0x1e, 8}, 0, 1, 3},   {{0xf, 10}, 0, 1, 4},
    {{0x21, 11}, 0, 1, 5},  {{0x50, 12}, 0, 1, 6},  {{0xe, 4}, 0, 2, 1},    {{0x1d, 8}, 0, 2, 2},
    {{0xe, 10}, 0, 2, 3},   {{0x51, 12}, 0, 2, 4},  {{0xd, 5}, 0, 3, 1},    {{0x23, 9}, 0, 3, 2},
    {{0xd, 10}, 0, 3, 3},   {{0xc, 5}, 0, 4, 1},    {{0x22, 9}, 0, 4, 2},   {{0x52, 12}, 0, 4, 3},
    {{0xb, 5}, 0, 5, 1},    {{0xc, 10}, 0, 5, 2},   {{0x53, 12}, 0, 5, 3},  {{0x13, 6}, 0, 6, 1},
    {{0xb, 10}, 0, 6, 2},   {{0x54, 12}, 0, 6, 3},  {{0x12, 6}, 0, 7, 1},   {{0xa, 10}, 0, 7, 2},
    {{0x11, 6}, 0, 8, 1},   {{0x9, 10}, 0, 8, 2},   {{0x10, 6}, 0, 9, 1},   {{0x8, 10}, 0, 9, 2},
    {{0x16, 7}, 0, 10, 1},  {{0x55, 12}, 0, 10, 2}, {{0x15, 7}, 0, 11, 1},  {{0x14, 7}, 0, 12, 1},
    {{0x1c, 8}, 0, 13, 1},  {{0x1b, 8}, 0, 14, 1},  {{0x21, 9}, 0, 15, 1},  {{0x20, 9}, 0, 16, 1},
    {{0x1f, 9}, 0, 17, 1},  {{0x1e, 9}, 0, 18, 1},  {{0x1d, 9}, 0, 19, 1},  {{0x1c, 9}, 0, 20, 1},
    {{0x1b, 9}, 0, 21, 1},  {{0x1a, 9}, 0, 22, 1},  {{0x22, 11}, 0, 23, 1}, {{0x23, 11}, 0, 24, 1},
    {{0x56, 12}, 0, 25, 1}, {{0x57, 12}, 0, 26, 1}, {{0x7, 4}, 1, 0, 1},    {{0x19, 9}, 1, 0, 2},
    {{0x5, 11}, 1, 0, 3},   {{0xf, 6}, 1, 1, 1},    {{0x4, 11}, 1, 1, 2},   {{0xe, 6}, 1, 2, 1},
    {{0xd, 6}, 1, 3, 1},    {{0xc, 6}, 1, 4, 1},    {{0x13, 7}, 1, 5, 1},   {{0x12, 7}, 1, 6, 1},
    {{0x11, 7}, 1, 7, 1},   {{0x10, 7}, 1, 8, 1},   {{0x1a, 8}, 1, 9, 1},   {{0x19, 8}, 1, 10, 1},
    {{0x18, 8}, 1, 11, 1},  {{0x17, 8}, 1, 12, 1},  {{0x16, 8}, 1, 13, 1},  {{0x15, 8}, 1, 14, 1},
    {{0x14, 8}, 1, 15, 1},  {{0x13, 8}, 1, 16, 1},  {{0x18, 9}, 1, 17, 1},  {{0x17, 9}, 1, 18, 1},
    {{0x16, 9}, 1, 19, 1},  {{0x15, 9}, 1, 20, 1},  {{0x14, 9}, 1, 21, 1},  {{0x13, 9}, 1, 22, 1},
    {{0x12, 9}, 1, 23, 1},  {{0x11, 9}, 1, 24, 1},  {{0x7, 10}, 1, 25, 1},  {{0x6, 10}, 1, 26, 1},
    {{0x5, 10}, 1, 27, 1},  {{0x4, 10}, 1, 28, 1},  {{0x24, 11}, 1, 29, 1}, {{0x25, 11}, 1, 30, 1},
    {{0x26, 11}, 1, 31, 1}, {{0x27, 11}, 1, 32, 1}, {{0x58, 12}, 1, 33, 1}, {{0x59, 12}, 1, 34, 1},
    {{0x5a, 12}, 1, 35, 1}, {{0x5b, 12}, 1, 36, 1}, {{0x5c, 12}, 1, 37, 1}, {{0x5d, 12}, 1, 38, 1},
    {{0x5e, 12}, 1, 39, 1}, {{0x5f, 12}, 1, 40, 1}};
// For intra blocks. The same bits mean other events here: 1110 is one zero and then a level of
// size 1, where an inter block would have two zeros. Reading with the wrong list therefore gives
// wrong coefficients rather than a code that doesn't exist.
inline constexpr EventCode kIntraEventCodes[102] = {
    {{0x2, 2}, 0, 0, 1},    {{0x6, 3}, 0, 0, 2},    {{0xf, 4}, 0, 0, 3},    {{0xd, 5}, 0, 0, 4},
    {{0xc, 5}, 0, 0, 5},    {{0x15, 6}, 0, 0, 6},   {{0x13, 6}, 0, 0, 7},   {{0x12, 6}, 0, 0, 8},
    {{0x17, 7}, 0, 0, 9},   {{0x1f, 8}, 0, 0, 10},  {{0x1e, 8}, 0, 0, 11},  {{0x1d, 8}, 0, 0, 12},
    {{0x25, 9}, 0, 0, 13},  {{0x24, 9}, 0, 0, 14},  {{0x23, 9}, 0, 0, 15},  {{0x21, 9}, 0, 0, 16},
    {{0x21, 10}, 0, 0, 17}, {{0x20, 10}, 0, 0, 18}, {{0xf, 10}, 0, 0, 19},  {{0xe, 10}, 0, 0, 20},
    {{0x7, 11}, 0, 0, 21},  {{0x6, 11}, 0, 0, 22},  {{0x20, 11}, 0, 0, 23}, {{0x21, 11}, 0, 0, 24},
    {{0x50, 12}, 0, 0, 25}, {{0x51, 12}, 0, 0, 26}, {{0x52, 12}, 0, 0, 27}, {{0xe, 4}, 0, 1, 1},
    {{0x14, 6}, 0, 1, 2},   {{0x16, 7}, 0, 1, 3},   {{0x1c, 8}, 0, 1, 4},   {{0x20, 9}, 0, 1, 5},
    {{0x1f, 9}, 0, 1, 6},   {{0xd, 10}, 0, 1, 7},   {{0x22, 11}, 0, 1, 8},  {{0x53, 12}, 0, 1, 9},
    {{0x55, 12}, 0, 1, 10}, {{0xb, 5}, 0, 2, 1},    {{0x15, 7}, 0, 2, 2},   {{0x1e, 9}, 0, 2, 3},
    {{0xc, 10}, 0, 2, 4},   {{0x56, 12}, 0, 2, 5},  {{0x11, 6}, 0, 3, 1},   {{0x1b, 8}, 0, 3, 2},
    {{0x1d, 9}, 0, 3, 3},   {{0xb, 10}, 0, 3, 4},   {{0x10, 6}, 0, 4, 1},   {{0x22, 9}, 0, 4, 2},
    {{0xa, 10}, 0, 4, 3},   {{0xd, 6}, 0, 5, 1},    {{0x1c, 9}, 0, 5, 2},   {{0x8, 10}, 0, 5, 3},
    {{0x12, 7}, 0, 6, 1},   {{0x1b, 9}, 0, 6, 2},   {{0x54, 12}, 0, 6, 3},  {{0x14, 7}, 0, 7, 1},
    {{0x1a, 9}, 0, 7, 2},   {{0x57, 12}, 0, 7, 3},  {{0x19, 8}, 0, 8, 1},   {{0x9, 10}, 0, 8, 2},
    {{0x18, 8}, 0, 9, 1},   {{0x23, 11}, 0, 9, 2},  {{0x17, 8}, 0, 10, 1},  {{0x19, 9}, 0, 11, 1},
    {{0x18, 9}, 0, 12, 1},  {{0x7, 10}, 0, 13, 1},  {{0x58, 12}, 0, 14, 1}, {{0x7, 4}, 1, 0, 1},
    {{0xc, 6}, 1, 0, 2},    {{0x16, 8}, 1, 0, 3},   {{0x17, 9}, 1, 0, 4},   {{0x6, 10}, 1, 0, 5},
    {{0x5, 11}, 1, 0, 6},   {{0x4, 11}, 1, 0, 7},   {{0x59, 12}, 1, 0, 8},  {{0xf, 6}, 1, 1, 1},
    {{0x16, 9}, 1, 1, 2},   {{0x5, 10}, 1, 1, 3},   {{0xe, 6}, 1, 2, 1},    {{0x4, 10}, 1, 2, 2},
    {{0x11, 7}, 1, 3, 1},   {{0x24, 11}, 1, 3, 2},  {{0x10, 7}, 1, 4, 1},   {{0x25, 11}, 1, 4, 2},
    {{0x13, 7}, 1, 5, 1},   {{0x5a, 12}, 1, 5, 2},  {{0x15, 8}, 1, 6, 1},   {{0x5b, 12}, 1, 6, 2},
    {{0x14, 8}, 1, 7, 1},   {{0x13, 8}, 1, 8, 1},   {{0x1a, 8}, 1, 9, 1},   {{0x15, 9}, 1, 10, 1},
    {{0x14, 9}, 1, 11, 1},  {{0x13, 9}, 1, 12, 1},  {{0x12, 9}, 1, 13, 1},  {{0x11, 9}, 1, 14, 1},
    {{0x26, 11}, 1, 15, 1}, {{0x27, 11}, 1, 16, 1}, {{0x5c, 12}, 1, 17, 1}, {{0x5d, 12}, 1, 18, 1},
    {{0x5e, 12}, 1, 19, 1}, {{0x5f, 12}, 1, 20, 1}};

// Of the next 12 bits.
using EventTable = std::array<Event, 4096>;
// Needs codes of at most 12 bits, none of which is the beginning of another; otherwise a later
// code would overwrite entries of an earlier one.
constexpr EventTable eventTableOf(const EventCode (&codes)[102]) {
    // What isn't filled below keeps level 0. That holds for the entries 0x060 to 0x07f too: no
    // code in either list begins with 0000011, which is the escape of MPEG-4, so level 0 doesn't
    // mean damage alone.
    EventTable table{};
    for (const EventCode& each : codes) {
        // The bits of the index that lie behind the code and can have any value.
        const int free = 12 - each.code.length;
        // 1111 has 4 bits, which leaves 8 free: it fills the 256 entries from 0xf00 to 0xfff, each
        // with length 4.
        for (std::size_t i = 0; i < std::size_t{1} << free; ++i)
            table[(std::size_t{each.code.bits} << free) + i] = {each.code.length, each.last, each.run,
                                                                each.level};
    }
    return table;
}
// The largest level of a run, and the largest run of a level.
struct EventLimits {
    // By last and run; 0 where no code has this run. For inter blocks level[0][1] is 6, as the
    // codes with one zero in front end at that level. MPEG-4 escapes build on these limits, so
    // they have to come from the same list as the events.
    std::uint8_t level[2][64]{};
    // By last and level. 0 can mean that the level occurs only without zeros in front or that it
    // doesn't occur. Runs go up to 40 and levels up to 27, so 64 places are enough for both.
    std::uint8_t run[2][64]{};
};
constexpr EventLimits eventLimitsOf(const EventCode (&codes)[102]) {
    EventLimits limits;
    for (const EventCode& each : codes) {
        // References into the limits, so the comparisons below raise the stored values directly.
        // Starting from 0, this finds the maximum whatever the order of the codes.
        std::uint8_t& level = limits.level[each.last][each.run];
        std::uint8_t& run = limits.run[each.last][each.level];
        if (each.level > level) level = each.level;
        if (each.run > run) run = each.run;
    }
    return limits;
}
// Keeps the events and the limits of one list together, so that a reader can't mix those of intra
// and inter blocks.
struct EventCoding {
    EventTable events;
    EventLimits limits;
};
// Both are made from one list; a change there reaches the two of them. Each lookup table takes
// 4096 entries of 4 bytes.
inline constexpr EventCoding kInterEvents{eventTableOf(kInterEventCodes), eventLimitsOf(kInterEventCodes)};
inline constexpr EventCoding kIntraEvents{eventTableOf(kIntraEventCodes), eventLimitsOf(kIntraEventCodes)};

// Any other code: its index by the next bits, as many as the longest one has.
struct Entry {
    // The index of the code in its list, so a list can't have more than 256 codes.
    std::uint8_t value;
    std::uint8_t length;  // 0: no such code
};
// `Longest` has to be at least the length of the longest code, or the shift below would be
// negative. A larger one would work too, but doubles the table with each bit.
template <int Longest, std::size_t Count>
constexpr std::array<Entry, std::size_t{1} << Longest> tableOf(const Code (&codes)[Count]) {
    std::array<Entry, std::size_t{1} << Longest> table{};
    for (std::size_t code = 0; code < Count; ++code) {
        const int free = Longest - codes[code].length;
        // With 12 bits the code 001 for magnitude 2 leaves 9 free and fills the 512 entries from
        // 0x200 to 0x3ff.
        for (std::size_t i = 0; i < std::size_t{1} << free; ++i)
            table[(std::size_t{codes[code].bits} << free) + i] = {static_cast<std::uint8_t>(code),
                                                                  codes[code].length};
    }
    return table;
}
// Each number here is the length of the longest code in its list. A longer code added to a list
// needs a larger number.
inline constexpr auto kIntraTypeTable = tableOf<9>(kIntraTypes);
// The value holds two things: 13 is row 13 / 4 = 3, an intra macroblock with a new quantiser, and
// chroma pattern 13 % 4 = 1.
inline constexpr auto kInterTypeTable = tableOf<9>(kInterTypes);
// The value is the pattern of an intra macroblock. For an inter one it has to be turned round, 15
// minus the value.
inline constexpr auto kLumaPatternTable = tableOf<6>(kLumaPatterns);
// The value is a magnitude without sign, 0 to 32; the sign and any finer bits are read by
// readVector.
inline constexpr auto kVectorTable = tableOf<12>(kVectors);
// Luma and chroma can't share a table: 11 is size 0 for both, but 10 is size 2 here and size 1 for
// chroma.
inline constexpr auto kLumaDcSizeTable = tableOf<11>(kLumaDcSizes);
inline constexpr auto kChromaDcSizeTable = tableOf<12>(kChromaDcSizes);

// Places in a block, row by row, in the order of the stream.
inline constexpr std::uint8_t kZigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                             12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                             35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                             58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};
// A place is 8 * row + column, so 17 is row 2, column 1. This order stays longer in the upper
// rows, beginning with four places of row 0. readIntra takes it for blocks predicted from above.
inline constexpr std::uint8_t kHorizontal[64] = {
    0,  1,  2,  3,  8,  9,  16, 17, 10, 11, 4,  5,  6,  7,  15, 14, 13, 12, 19, 18, 24, 25,
    32, 33, 26, 27, 20, 21, 22, 23, 28, 29, 30, 31, 34, 35, 40, 41, 48, 49, 42, 43, 36, 37,
    38, 39, 44, 45, 46, 47, 50, 51, 56, 57, 58, 59, 52, 53, 54, 55, 60, 61, 62, 63};
// Goes down the columns first: 0, 8, 16 and 24 are the upper half of column 0. readIntra takes it
// for blocks predicted from the left.
inline constexpr std::uint8_t kVertical[64] = {0,  8,  16, 24, 1, 9,  2,  10, 17, 25, 32, 40, 48, 56, 57, 49,
                                               41, 33, 26, 18, 3, 11, 4,  12, 19, 27, 34, 42, 50, 58, 35, 43,
                                               51, 59, 20, 28, 5, 13, 6,  14, 21, 29, 36, 44, 52, 60, 37, 45,
                                               53, 61, 22, 30, 7, 15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63};

// By quantiser.
inline constexpr std::uint8_t kLumaDcScale[32] = {0,  8,  8,  8,  8,  10, 12, 14, 16, 17, 18,
                                                  19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29,
                                                  30, 31, 32, 34, 36, 38, 40, 42, 44, 46};
// Grows more slowly than that of luma: 25 against 46 at quantiser 31. The entry 0 belongs to no
// quantiser; IntraPrediction divides by the scale, so the quantiser has to be 1 to 31.
inline constexpr std::uint8_t kChromaDcScale[32] = {0,  8,  8,  8,  8,  9,  9,  10, 10, 11, 11,
                                                    12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17,
                                                    17, 18, 18, 19, 20, 21, 22, 23, 24, 25};

using Matrix = std::array<std::uint8_t, 64>;
// What a Vol starts with. Stored row by row, not in the order of a scan, and rising from 8 for the
// DC value to 45 at the highest frequencies.
inline constexpr Matrix kIntraMatrix = {8,  17, 18, 19, 21, 23, 25, 27, 17, 18, 19, 21, 23, 25, 27, 28,
                                        20, 21, 22, 23, 24, 26, 28, 30, 21, 22, 23, 24, 26, 28, 30, 32,
                                        22, 23, 24, 26, 28, 30, 32, 35, 23, 24, 26, 28, 30, 32, 35, 38,
                                        25, 26, 28, 30, 32, 35, 38, 41, 27, 28, 30, 32, 35, 38, 41, 45};
// Flatter than the one for intra blocks, from 16 to 33. Both are symmetric, so rows and columns
// are weighted alike.
inline constexpr Matrix kInterMatrix = {16, 17, 18, 19, 20, 21, 22, 23, 17, 18, 19, 20, 21, 22, 23, 24,
                                        18, 19, 20, 21, 22, 23, 24, 25, 19, 20, 21, 22, 23, 24, 26, 27,
                                        20, 21, 22, 23, 25, 26, 27, 28, 21, 22, 23, 24, 26, 27, 28, 30,
                                        22, 23, 24, 26, 27, 28, 30, 31, 23, 24, 25, 27, 28, 30, 31, 33};

}  // namespace codecs::mpeg4
