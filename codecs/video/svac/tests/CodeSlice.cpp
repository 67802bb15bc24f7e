/*
 * Writes the macroblocks of a slice as numbers of varying length into a BitWriter that the caller
 * owns. Skipped macroblocks are only counted, and the count goes in front of the next coded one or
 * to the end of the slice. A coded macroblock gives its type, prediction, patterns, quantiser
 * delta and blocks, in this order. Patterns and pairs of level and run are turned into codes by
 * searching tables laid out in the order of the codes, so a place in a table is part of the
 * format. Nothing here aligns the bits or sets an end mark.
 */
#include "codecs/video/svac/tests/CodeSlice.h"

#include <algorithm>
#include <cstdlib>

namespace svactest {
namespace {

// One pair of a level and the way to the next one. A run of 1 means that nothing lies between.
struct Pair {
    // A magnitude, as the sign is part of the code.
    int level;
    int run;
};

// Codes of pairs while the levels are of one size. Each pair has two codes: the second one is negative.
struct CodeTable {
    int order;    // how many bits of a code are told plainly
    // Tested after a pair is written, so a level changes the table for the next pair and not for
    // its own.
    int highest;  // a level above it leads on to the next table
    // Codes of pairs from this one on move up by one to make room for it.
    int end;      // the code that ends the block
    Pair pairs[29];
};

// Above any level that occurs, so that the search for the next table stops at the last one.
constexpr int kLast = 1 << 30;
// 29 pairs with two signs take 58 codes and the end takes one, which fills 0 to 58.
constexpr int kEscape = 59;

// The first table serves one pair only, since any level is above 0. The highest levels rise from
// table to table, and several can be passed at once: a level of 3 leads from the first table past
// 1 and 2 to the fourth, whose highest is 4.
constexpr CodeTable kIntra[] = {
    {2, 0, 58, {{1, 1},  {1, 2},  {1, 3},  {1, 4},  {1, 5},  {1, 6},  {1, 7},  {1, 8},  {1, 9},  {1, 10},
                {1, 11}, {2, 1},  {1, 12}, {1, 13}, {1, 14}, {1, 15}, {2, 2},  {1, 16}, {1, 17}, {3, 1},
                {1, 18}, {1, 19}, {2, 3},  {1, 20}, {1, 21}, {2, 4},  {1, 22}, {2, 5},  {1, 23}}},
    {2, 1, 8, {{1, 1}, {1, 2},  {2, 1}, {1, 3},  {1, 4},  {1, 5},  {1, 6}, {3, 1}, {2, 2},  {1, 7},
               {1, 8}, {1, 9},  {2, 3}, {4, 1},  {1, 10}, {1, 11}, {2, 4}, {3, 2}, {1, 12}, {2, 5},
               {5, 1}, {1, 13}, {2, 6}, {1, 14}, {2, 7},  {2, 8},  {3, 3}, {6, 1}, {1, 15}}},
    {2, 2, 8, {{1, 1}, {2, 1}, {1, 2}, {3, 1}, {1, 3}, {2, 2}, {4, 1}, {1, 4}, {5, 1}, {1, 5},
               {3, 2}, {2, 3}, {1, 6}, {6, 1}, {2, 4}, {1, 7}, {4, 2}, {7, 1}, {3, 3}, {2, 5},
               {1, 8}, {2, 6}, {8, 1}, {1, 9}, {5, 2}, {3, 4}, {2, 7}, {9, 1}, {1, 10}}},
    {2, 4, 8, {{1, 1}, {2, 1}, {3, 1},  {1, 2}, {4, 1}, {5, 1}, {2, 2}, {1, 3},  {6, 1}, {3, 2},
               {7, 1}, {1, 4}, {8, 1},  {2, 3}, {4, 2}, {1, 5}, {9, 1}, {5, 2},  {2, 4}, {10, 1},
               {3, 3}, {1, 6}, {11, 1}, {6, 2}, {1, 7}, {2, 5}, {3, 4}, {12, 1}, {4, 3}}},
    {2, 7, 6, {{1, 1}, {2, 1},  {3, 1}, {4, 1},  {5, 1},  {6, 1}, {1, 2},  {7, 1},  {8, 1}, {2, 2},
               {9, 1}, {10, 1}, {1, 3}, {3, 2},  {11, 1}, {4, 2}, {12, 1}, {13, 1}, {5, 2}, {1, 4},
               {2, 3}, {14, 1}, {6, 2}, {15, 1}, {16, 1}, {3, 3}, {1, 5},  {7, 2},  {17, 1}}},
    {2, 10, 0, {{1, 1},  {2, 1},  {3, 1},  {4, 1},  {5, 1},  {6, 1},  {7, 1},  {8, 1},  {9, 1},  {10, 1},
                {1, 2},  {11, 1}, {12, 1}, {13, 1}, {2, 2},  {14, 1}, {15, 1}, {3, 2},  {16, 1}, {1, 3},
                {17, 1}, {4, 2},  {18, 1}, {5, 2},  {19, 1}, {20, 1}, {6, 2},  {21, 1}, {2, 3}}},
    {2, kLast, 0, {{1, 1},  {2, 1},  {3, 1},  {4, 1},  {5, 1},  {6, 1},  {7, 1},  {8, 1},  {9, 1},  {10, 1},
                   {11, 1}, {12, 1}, {13, 1}, {14, 1}, {15, 1}, {16, 1}, {1, 2},  {17, 1}, {18, 1}, {19, 1},
                   {20, 1}, {21, 1}, {2, 2},  {22, 1}, {23, 1}, {24, 1}, {25, 1}, {3, 2},  {26, 1}}},
};
// The limits differ from those of intra blocks: here a level of 4 leads from the first table to
// the fifth, past the one that ends at 3.
constexpr CodeTable kInter[] = {
    {3, 0, 58, {{1, 1},  {1, 2},  {1, 3},  {1, 4}, {1, 5},  {1, 6},  {1, 7},  {1, 8},  {1, 9},  {1, 10},
                {1, 11}, {1, 12}, {1, 13}, {2, 1}, {1, 14}, {1, 15}, {1, 16}, {1, 17}, {1, 18}, {1, 19},
                {3, 1},  {1, 20}, {1, 21}, {2, 2}, {1, 22}, {1, 23}, {1, 24}, {1, 25}, {1, 26}}},
    {2, 1, 2, {{1, 1},  {1, 2}, {1, 3},  {1, 4},  {1, 5}, {1, 6},  {2, 1},  {1, 7}, {1, 8},  {1, 9},
               {1, 10}, {2, 2}, {1, 11}, {1, 12}, {3, 1}, {1, 13}, {1, 14}, {2, 3}, {1, 15}, {2, 4},
               {1, 16}, {2, 5}, {1, 17}, {4, 1},  {2, 6}, {1, 18}, {1, 19}, {2, 7}, {3, 2}}},
    {2, 2, 2, {{1, 1}, {1, 2},  {2, 1}, {1, 3}, {1, 4}, {3, 1},  {2, 2},  {1, 5}, {1, 6}, {1, 7},
               {2, 3}, {4, 1},  {1, 8}, {3, 2}, {2, 4}, {1, 9},  {1, 10}, {5, 1}, {2, 5}, {1, 11},
               {2, 6}, {1, 12}, {3, 3}, {6, 1}, {4, 2}, {1, 13}, {2, 7},  {3, 4}, {1, 14}}},
    {2, 3, 2, {{1, 1}, {2, 1}, {1, 2}, {3, 1}, {1, 3}, {2, 2}, {4, 1},  {1, 4}, {5, 1}, {1, 5},
               {3, 2}, {2, 3}, {1, 6}, {6, 1}, {2, 4}, {1, 7}, {4, 2},  {7, 1}, {3, 3}, {1, 8},
               {2, 5}, {8, 1}, {1, 9}, {3, 4}, {2, 6}, {5, 2}, {1, 10}, {9, 1}, {4, 3}}},
    {2, 6, 2, {{1, 1},  {2, 1}, {3, 1},  {1, 2}, {4, 1}, {5, 1}, {2, 2}, {1, 3},  {6, 1}, {3, 2},
               {7, 1},  {1, 4}, {8, 1},  {2, 3}, {4, 2}, {1, 5}, {9, 1}, {5, 2},  {2, 4}, {1, 6},
               {10, 1}, {3, 3}, {11, 1}, {1, 7}, {6, 2}, {3, 4}, {2, 5}, {12, 1}, {4, 3}}},
    {2, 9, 0, {{1, 1}, {2, 1},  {3, 1},  {4, 1}, {5, 1},  {1, 2}, {6, 1},  {7, 1}, {8, 1}, {2, 2},
               {9, 1}, {1, 3},  {10, 1}, {3, 2}, {11, 1}, {4, 2}, {12, 1}, {1, 4}, {2, 3}, {13, 1},
               {5, 2}, {14, 1}, {6, 2},  {1, 5}, {15, 1}, {3, 3}, {16, 1}, {2, 4}, {7, 2}}},
    {2, kLast, 0, {{1, 1},  {2, 1},  {3, 1},  {4, 1},  {5, 1},  {6, 1}, {7, 1},  {1, 2},  {8, 1}, {9, 1},
                   {10, 1}, {11, 1}, {12, 1}, {2, 2},  {13, 1}, {1, 3}, {14, 1}, {15, 1}, {3, 2}, {16, 1},
                   {17, 1}, {18, 1}, {4, 2},  {19, 1}, {20, 1}, {2, 3}, {1, 4},  {5, 2},  {21, 1}}},
};
// Five tables instead of seven. Where the order is 0 and the end code is 0, the end of a block
// costs a single bit.
constexpr CodeTable kChroma[] = {
    {2, 0, 58, {{1, 1},  {1, 2},  {1, 3},  {1, 4},  {1, 5},  {1, 6},  {1, 7},  {2, 1},  {1, 8},  {1, 9},
                {1, 10}, {1, 11}, {1, 12}, {1, 13}, {1, 14}, {1, 15}, {3, 1},  {1, 16}, {1, 17}, {1, 18},
                {1, 19}, {1, 20}, {1, 21}, {1, 22}, {2, 2},  {1, 23}, {1, 24}, {1, 25}, {4, 1}}},
    {0, 1, 0, {{1, 1}, {1, 2}, {2, 1},  {1, 3},  {1, 4},  {1, 5},  {1, 6},  {3, 1},  {1, 7}, {1, 8},
               {2, 2}, {1, 9}, {1, 10}, {1, 11}, {4, 1},  {1, 12}, {1, 13}, {1, 14}, {2, 3}, {1, 15},
               {2, 4}, {5, 1}, {3, 2},  {1, 16}, {1, 17}, {1, 18}, {2, 5},  {1, 19}, {1, 20}}},
    {1, 2, 2, {{1, 1}, {2, 1}, {1, 2}, {3, 1}, {1, 3},  {4, 1},  {2, 2}, {1, 4}, {5, 1}, {1, 5},
               {3, 2}, {2, 3}, {1, 6}, {6, 1}, {1, 7},  {2, 4},  {7, 1}, {1, 8}, {4, 2}, {1, 9},
               {3, 3}, {2, 5}, {2, 6}, {8, 1}, {1, 10}, {1, 11}, {9, 1}, {5, 2}, {3, 4}}},
    {1, 4, 0, {{1, 1}, {2, 1},  {3, 1}, {4, 1},  {1, 2}, {5, 1}, {2, 2},  {6, 1},  {1, 3}, {7, 1},
               {3, 2}, {8, 1},  {1, 4}, {2, 3},  {9, 1}, {4, 2}, {1, 5},  {10, 1}, {3, 3}, {5, 2},
               {2, 4}, {11, 1}, {1, 6}, {12, 1}, {1, 7}, {6, 2}, {13, 1}, {2, 5},  {1, 8}}},
    {0, kLast, 0, {{1, 1},  {2, 1},  {3, 1}, {4, 1},  {5, 1},  {6, 1},  {7, 1},  {8, 1},  {1, 2},  {9, 1},
                   {10, 1}, {11, 1}, {2, 2}, {12, 1}, {13, 1}, {3, 2},  {14, 1}, {1, 3},  {15, 1}, {4, 2},
                   {16, 1}, {17, 1}, {5, 2}, {1, 4},  {2, 3},  {18, 1}, {6, 2},  {19, 1}, {1, 5}}},
};

// The four pattern tables hold the same values in the same order as those in Tables.h. If one side
// changes alone, a code no longer means the same pattern to both.
constexpr int kIntraPattern[64] = {63, 15, 31, 47, 0,  14, 13, 11, 7,  5,  10, 8,  12, 61, 4,  55,
                                   1,  2,  59, 3,  62, 9,  6,  29, 45, 51, 23, 39, 27, 46, 53, 30,
                                   43, 37, 60, 16, 21, 28, 19, 35, 42, 26, 44, 32, 58, 24, 20, 17,
                                   18, 48, 22, 33, 25, 49, 40, 36, 34, 50, 52, 54, 41, 56, 38, 57};
constexpr int kInterPattern[64] = {0,  15, 63, 31, 16, 32, 47, 13, 14, 11, 12, 5,  10, 7,  48, 3,
                                   2,  8,  4,  1,  61, 55, 59, 62, 29, 27, 23, 19, 30, 28, 9,  6,
                                   60, 21, 44, 26, 51, 35, 18, 20, 24, 53, 17, 37, 39, 45, 58, 43,
                                   42, 46, 36, 33, 34, 40, 52, 49, 50, 56, 25, 22, 54, 57, 41, 38};
// For patterns of four bits, which are told without chroma.
constexpr int kIntraPattern4[16] = {15, 0, 7, 11, 13, 14, 3, 5, 10, 12, 1, 2, 4, 8, 6, 9};
constexpr int kInterPattern4[16] = {0, 1, 2, 4, 8, 3, 5, 10, 12, 15, 7, 11, 13, 14, 6, 9};

// The reverse of a decoder's lookup: the place of the pattern is its code. Pattern 0 has code 4
// among the intra patterns with chroma and code 0 among the inter ones. The pattern must be in the
// table, otherwise the result is the table's size, which is no code.
int patternCode(int pattern, bool intra, bool withChroma) {
    const int* table =
        withChroma ? (intra ? kIntraPattern : kInterPattern) : (intra ? kIntraPattern4 : kInterPattern4);
    return static_cast<int>(std::find(table, table + (withChroma ? 64 : 16), pattern) - table);
}

// The low bits are told plainly and the rest as a number: 9 with order 2 gives number(2), which is
// 0 1 1, and then 0 1. The writer takes just the lowest bits of what it is given, so value needs
// no mask.
void orderedNumber(BitWriter& bits, int value, int order) {
    bits.number(value >> order);
    bits.bits(order, value);
}

// Tells the levels from the last one that isn't zero to the first. The inter levels 3, 0, -1 begin
// with -1 and run 2, which is code 3 of the first table. Then 3 with run 1 is the pair at 14 in
// the second table: code 28, told as 29 because the end code is 2. The fourth table gives the end.
void writeBlock(BitWriter& bits, const Block& block, bool intra) {
    const CodeTable* table = !block.luma ? kChroma : intra ? kIntra : kInter;
    const int escapeOrder = block.luma && intra ? 1 : 0;
    int last = static_cast<int>(block.levels.size()) - 1;
    while (last >= 0 && block.levels[last] == 0) --last;
    while (last >= 0) {
        int next = last - 1;
        while (next >= 0 && block.levels[next] == 0) --next;
        // One more than the zeros between. At the first level next is -1, so the run also covers
        // the zeros in front of it.
        const int run = last - next;
        const int magnitude = std::abs(block.levels[last]);
        const bool negative = block.levels[last] < 0;

        int known = 0;  // the highest level that has a code with this run
        int code = -1;
        for (int i = 0; i < 29; ++i) {
            const Pair& pair = table->pairs[i];
            if (pair.run != run) continue;
            known = std::max(known, pair.level);
            // The sign takes the lowest bit: the pair at 5 has code 10, or 11 when negative.
            if (pair.level == magnitude) code = 2 * i + negative;
        }
        if (code >= 0) {
            orderedNumber(bits, code < table->end ? code : code + 1, table->order);
        } else {
            // The sign is the other way round than in the tables: run 1 takes 59 when negative and
            // 60 when positive.
            orderedNumber(bits, kEscape + 2 * (run - 1) + !negative, table->order);
            // Levels up to known have codes with this run, so counting starts above them. In the
            // first inter table run 1 goes up to level 3, and a level of 5 tells 1. This relies on
            // the levels of a run having no gaps, as a gap would give a negative number.
            orderedNumber(bits, magnitude - known - 1, escapeOrder);
        }
        while (magnitude > table->highest) ++table;
        last = next;
    }
    // A block of zeros consists of this code alone, taken from the first table.
    orderedNumber(bits, table->end, table->order);
}

void writeType(BitWriter& bits, const MacroblockSyntax& mb, int lumaCode) {
    int first = 0;  // where intra types begin
    if (mb.picture == PictureKind::p) first = p8x8 - p16x16 + 1;
    if (mb.picture == PictureKind::b) first = b8x8 - bDirect + 1;
    if (mb.type == intra4x4) {
        bits.number(first);
    } else if (mb.type == intra8x8) {
        bits.number(first + 1 + lumaCode);
    } else {
        bits.number(mb.type - (mb.picture == PictureKind::p ? p16x16 : bDirect));
    }
}

void writeMacroblock(BitWriter& bits, const MacroblockSyntax& mb) {
    const bool intra = isIntra(mb.type);
    const bool together = mb.chroma == Chroma::half;
    // Only 4:2:0 has its chroma bits in the same code as luma.
    const int code = patternCode(together ? mb.pattern : mb.pattern & 15, intra, together);
    writeType(bits, mb, code);
    if (mb.fromSmaller) bits.flag(*mb.fromSmaller);
    for (const LumaMode& mode : mb.lumaModes) {
        bits.flag(mode.predicted);
        if (!mode.predicted) bits.bits(2, mode.remainder);
    }
    for (const int mode : mb.chromaModes) bits.number(mode);
    if (mb.type == b8x8) {
        for (const int sub : mb.subTypes) bits.bits(2, sub);
    }
    // Set for an index other than zero, the opposite of the first bin in arithmetic coding.
    for (const ReferenceIndex& index : mb.references) bits.flag(index.value != 0);
    for (const VectorDifference& vector : mb.vectors) {
        for (const int value : vector.value) bits.signedNumber(value);
    }
    // An intra8x8 macroblock has told this code in its type; writing it again would shift all that
    // follows.
    if (mb.type != intra8x8) bits.number(code);
    // Chroma of 4:4:4 has a code of its own, even where luma's went into the type.
    if (mb.chroma == Chroma::full) bits.number(patternCode(mb.pattern >> 4, intra, false));
    if (mb.quantiserDelta) bits.signedNumber(*mb.quantiserDelta);
    for (const Block& block : mb.blocks) writeBlock(bits, block, intra);
}

}  // namespace

void writeCodeSlice(BitWriter& bits, std::span<const MacroblockSyntax> macroblocks) {
    int skipped = 0;
    for (const MacroblockSyntax& mb : macroblocks) {
        if (isSkipped(mb.type)) {
            ++skipped;
            continue;
        }
        // Told even when it is zero, since a reader can't know otherwise that a coded macroblock
        // comes next.
        if (mb.picture != PictureKind::i) bits.number(skipped);
        skipped = 0;
        writeMacroblock(bits, mb);
    }
    // Skipped macroblocks at the end have no coded one to carry their count. Without any, nothing
    // is written.
    if (skipped > 0) bits.number(skipped);
}

}  // namespace svactest
