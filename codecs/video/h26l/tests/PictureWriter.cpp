/*
 * Codes one picture as a stream of bits and, alongside, rebuilds in picture_ the samples that this
 * stream stands for. For each macroblock in turn, write() has choose() draft a type and vectors at
 * random and pass them through reconstruct(), then writes the bits with writeMacroblock() and
 * carries the state forward with finish(). Wild style keeps its one draft; otherwise the cheapest
 * of several wins. Modes, vectors, quantiser and the count of skips from earlier macroblocks
 * predict later ones, so these steps must keep their order. Pattern, levels and intra ranks are
 * settled in reconstruct(), so writing has to come after it.
 */
#include "codecs/video/h26l/tests/PictureWriter.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <cstdlib>

namespace h26ltest {

// ---- bits

void BitWriter::bit(bool one) {
    // A fresh zero byte is begun at each multiple of eight bits and filled from its highest bit
    // down, so whatever stays unused in the last byte is zero.
    if (bits_ % 8 == 0) bytes_.push_back(0);
    if (one) bytes_.back() |= std::uint8_t(0x80 >> bits_ % 8);
    ++bits_;
}

// Writes the zeros, a one, and then as many bits of info as there were zeros, highest first: 2 *
// zeros + 1 bits in all. Bits of info above that width are silently lost, so callers must keep
// info below 1 << zeros.
void BitWriter::prefixed(int zeros, unsigned info) {
    if (zeros > 16) std::abort();  // no stream may hold this
    for (int i = 0; i < zeros; ++i) bit(false);
    bit(true);
    for (int i = zeros - 1; i >= 0; --i) bit(info >> i & 1);
}

// The number plus one, in binary, behind as many zeros as it has bits after its highest one. For
// 4, the sum is 101, so zeros is 2, info is 1 and the bits are 00101; 0 becomes a single one bit.
void BitWriter::code(unsigned number) {
    const int zeros = int(std::bit_width(number + 1)) - 1;
    prefixed(zeros, number + 1 - (1u << zeros));
}

namespace {

// ---- levels with the zeros before them

// How levels and runs become codes: the shortest are listed, in the order of their code; the others have a
// formula.
struct Mapping {
    struct Pair {
        int level, run;
    };
    std::vector<std::vector<Pair>> listed;  // by zeros before the first one bit, from 1 on
    // Must hold the longest run a list can have: 4 bits for lists of 15 or 16 levels, 3 for lists
    // of 8, 2 for the four chroma levels.
    int runBits;
    // Lowers the smallest unlisted level of each run to 1 in kSingle and kChromaDc and to 2 in
    // kDouble. Codes made by formula therefore start with one zero more than the longest listed
    // ones, and the two kinds can't collide. Change the listed pairs and the offsets together.
    std::vector<int> offsets;  // by run: what a level is lowered by before its highest bit is looked for
};

// The place of a pair is its code: pair i behind n zeros has info 2 * i, plus one when the level
// is negative. That is why the lists hold 1, 2, 4 and 8 pairs, and why their order can't be
// changed freely.
const Mapping kSingle{{{{1, 0}},
                       {{1, 1}, {1, 2}},
                       {{2, 0}, {1, 3}, {1, 4}, {1, 5}},
                       {{3, 0}, {2, 1}, {2, 2}, {1, 6}, {1, 7}, {1, 8}, {1, 9}, {4, 0}}},
                      4,
                      {4, 2, 2, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0}};
const Mapping kDouble{{{{1, 0}},
                       {{1, 1}, {2, 0}},
                       {{1, 2}, {3, 0}, {4, 0}, {5, 0}},
                       {{1, 3}, {1, 4}, {2, 1}, {3, 1}, {6, 0}, {7, 0}, {8, 0}, {9, 0}}},
                      3,
                      {8, 2, 0, 0, 0, -1, -1, -1}};
const Mapping kChromaDc{{{{1, 0}}, {{2, 0}, {1, 1}}}, 2, {2, 1, 0, 0}};

// The level must not be zero. With kSingle, level -7 after no zeros isn't listed: rest is 7 - 4 =
// 3, width 1 and lower 1, so 1 + 4 + 1 = 6 zeros go before the info (1 << 4 | 0) << 1 | 1 = 33.
void writeLevel(BitWriter& bits, const Mapping& mapping, int level, int run) {
    const unsigned negative = level < 0;
    level = std::abs(level);
    for (std::size_t zeros = 1; zeros <= mapping.listed.size(); ++zeros) {
        const auto& pairs = mapping.listed[zeros - 1];
        for (std::size_t i = 0; i < pairs.size(); ++i)
            if (pairs[i].level == level && pairs[i].run == run)
                return bits.prefixed(int(zeros), unsigned(2 * i) + negative);
    }
    // The level without its highest bit, the run, the sign.
    const unsigned rest = unsigned(level - mapping.offsets[std::size_t(run)]);
    // Needs rest to be at least 1, which the offsets ensure for pairs that are not listed. A very
    // large level makes the prefix longer than prefixed() accepts: with four run bits, rest may be
    // at most 4095.
    const int width = int(std::bit_width(rest)) - 1;
    const unsigned lower = rest - (1u << width);
    bits.prefixed(width + mapping.runBits + 1, (lower << mapping.runBits | unsigned(run)) << 1 | negative);
}

void writeLevels(BitWriter& bits, const Mapping& mapping, const std::vector<int>& levels) {
    int run = 0;
    for (const int level : levels) {
        if (level == 0) {
            ++run;
            continue;
        }
        writeLevel(bits, mapping, level, run);
        run = 0;
    }
    // A lone one bit ends the list; pairs have at least one zero in front, so it can't be mistaken
    // for one. Zeros after the last level are not written, and a list of nothing but zeros is just
    // this bit.
    bits.prefixed(0, 0);
}

// ---- scans

struct Place {
    int x, y;
};
constexpr Place kZigzag[16] = {{0, 0}, {1, 0}, {0, 1}, {0, 2}, {1, 1}, {2, 0}, {3, 0}, {2, 1},
                               {1, 2}, {0, 3}, {1, 3}, {2, 2}, {3, 1}, {3, 2}, {2, 3}, {3, 3}};
// Two lists of eight, the first half of the table and then the second, each running from low to
// high frequencies on its own.
constexpr Place kDoubleScan[16] = {{0, 0}, {1, 0}, {2, 0}, {2, 1}, {2, 2}, {3, 0}, {3, 1}, {3, 2},
                                   {0, 1}, {0, 2}, {1, 1}, {1, 2}, {0, 3}, {1, 3}, {2, 3}, {3, 3}};
// 8 · x + y
constexpr int kBigScan[64] = {0, 9,  10, 18, 33, 5,  27, 56, 28, 15, 43, 51, 23, 52, 46, 61,
                              8, 16, 3,  25, 26, 6,  34, 49, 21, 22, 50, 44, 31, 59, 39, 62,
                              1, 24, 4,  32, 19, 13, 41, 42, 14, 29, 57, 37, 38, 60, 47, 55,
                              2, 17, 11, 40, 12, 20, 48, 35, 7,  36, 58, 30, 45, 53, 54, 63};
// Eight lists of eight, two to a line, packed in the same way as kBigScan.
constexpr int kBigDoubleScan[64] = {0,  17, 40, 41, 42, 50, 44, 53, 1,  3,  12, 20, 14, 29, 31, 39,
                                    8,  18, 33, 48, 35, 57, 52, 54, 2,  4,  5,  27, 7,  37, 38, 47,
                                    16, 25, 26, 56, 36, 58, 59, 61, 9,  11, 6,  28, 15, 30, 45, 55,
                                    24, 32, 34, 49, 43, 51, 60, 62, 10, 19, 13, 21, 22, 23, 46, 63};

std::vector<int> scanned(const Block<4>& levels, const Place* places, int from, int count) {
    std::vector<int> result;
    for (int i = from; i < from + count; ++i) result.push_back(levels[places[i].x + 4 * places[i].y]);
    return result;
}

std::vector<int> scanned(const Block<8>& levels, const int* places, int from, int count) {
    std::vector<int> result;
    // Unpacks a place into x and y and turns it into a row by row index: 10 means x = 1 and y = 2,
    // hence index 17.
    for (int i = from; i < from + count; ++i) result.push_back(levels[places[i] / 8 + 8 * (places[i] % 8)]);
    return result;
}

// ---- patterns and types

constexpr int kIntraPatterns[48] = {47, 31, 15, 0,  23, 27, 29, 30, 7,  11, 13, 14, 39, 43, 45, 46,
                                    16, 3,  5,  10, 12, 19, 21, 26, 28, 35, 37, 42, 44, 1,  2,  4,
                                    8,  17, 18, 20, 24, 6,  9,  22, 25, 32, 33, 34, 36, 40, 38, 41};
constexpr int kInterPatterns[48] = {0,  16, 1,  2,  4,  8,  32, 3,  5,  10, 12, 15, 47, 7,  11, 13,
                                    14, 6,  9,  31, 35, 37, 42, 44, 33, 34, 36, 40, 39, 43, 45, 46,
                                    17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41};
// Here luma is coded in all quarters or in none, so the low four bits are 0 or 15. The place in
// this table becomes part of the macroblock type.
constexpr int kIntra16Patterns[6] = {0, 16, 32, 15, 31, 47};

// The tables are laid out for reading, from number to value; this searches them the other way. A
// value that has no code stops the program rather than giving a wrong stream.
unsigned indexOf(const int* table, int count, int value) {
    const int* found = std::find(table, table + count, value);
    if (found == table + count) std::abort();
    return unsigned(found - table);
}

// Types 4 and 5, 6 and 7 … of a bidirectional picture: directions of the first and the second half.
constexpr int kHalfDirections[9][2] = {{0, 0}, {1, 1}, {0, 1}, {1, 0}, {0, 2},
                                       {1, 2}, {2, 0}, {2, 1}, {2, 2}};

struct QuarterType {
    Quarter quarter;
    int direction;
};
using enum Quarter;
// The index is the type written for a quarter, so the order is part of the format. Direction -1
// matches no list, which keeps uses() from asking for a vector.
constexpr QuarterType kPredictedQuarters[5] = {{Whole, 0}, {Rows, 0}, {Columns, 0}, {Blocks, 0}, {Intra, -1}};
constexpr QuarterType kBidirectionalQuarters[14] = {
    {Direct, 2},  {Whole, 0}, {Whole, 1},   {Whole, 2},  {Rows, 0},   {Columns, 0}, {Rows, 1},
    {Columns, 1}, {Rows, 2},  {Columns, 2}, {Blocks, 0}, {Blocks, 1}, {Blocks, 2},  {Intra, -1}};

// ---- intra modes

// By the modes above and on the left, 0 where there is none, else one more: the six modes, likeliest first.
constexpr const char* kLikelyModes[7][7] = {
    {"000000", "045000", "045000", "045000", "045000", "405000", "504000"},
    {"021000", "041352", "014325", "012345", "304152", "403512", "540312"},
    {"102000", "104325", "102435", "102345", "310425", "401532", "015432"},
    {"201000", "230415", "203145", "210345", "231054", "240351", "201453"},
    {"012000", "304215", "032145", "302145", "304215", "430512", "530412"},
    {"012000", "043152", "041325", "042135", "403512", "403512", "450312"},
    {"012000", "043512", "014352", "013245", "305412", "405312", "504132"},
};

// Two ranks make one code.
constexpr int kRankPairs[36][2] = {{0, 0}, {1, 0}, {0, 1}, {0, 2}, {1, 1}, {2, 0}, {3, 0}, {2, 1}, {1, 2},
                                   {0, 3}, {0, 4}, {1, 3}, {2, 2}, {3, 1}, {4, 0}, {5, 0}, {4, 1}, {3, 2},
                                   {2, 3}, {1, 4}, {0, 5}, {1, 5}, {2, 4}, {3, 3}, {4, 2}, {5, 1}, {5, 2},
                                   {4, 3}, {3, 4}, {2, 5}, {3, 5}, {4, 4}, {5, 3}, {5, 4}, {4, 5}, {5, 5}};

template <int N>
bool anyLevel(const Block<N>& levels) {
    return std::ranges::any_of(levels, [](int level) { return level != 0; });
}

template <int N>
Block<N> coefficients(const Block<N>& levels, int quantiser) {
    Block<N> result;
    for (int y = 0; y < N; ++y)
        for (int x = 0; x < N; ++x) result[x + N * y] = dequantise<N>(levels[x + N * y], quantiser, x, y);
    return result;
}

// The level that brings a coefficient near, rather too small than too large. Coefficients have 16 bits.
int nearestLevel(double coefficient, double step) {
    // Cutting off after adding a third rounds up only from two thirds on: with a step of 10, 26
    // gives level 2 and 27 gives level 3. The second bound keeps level times step within 32767.
    const int level = int(std::min(std::abs(coefficient) / step + 1. / 3, 32767 / step));
    return coefficient < 0 ? -level : level;
}

template <int N>
Block<N> nearestLevels(const std::array<double, std::size_t(N) * N>& wanted, int quantiser) {
    Block<N> levels;
    for (int y = 0; y < N; ++y)
        for (int x = 0; x < N; ++x)
            levels[x + N * y] = nearestLevel(wanted[x + N * y], dequantise<N>(64, quantiser, x, y) / 64.);
    return levels;
}

}  // namespace

PictureWriter::PictureWriter(const PictureTask& task, int quantiser, std::mt19937& random)
    : task_(task),
      random_(random),
      columns_(task.format.width / 16),
      rows_(task.format.height / 16),
      quantiser_(quantiser),
      picture_(blankPicture(task.format.width, task.format.height)) {
    // Sixteen blocks of 4x4 samples to a macroblock. These arrays cover the whole picture, as
    // prediction looks across the borders of macroblocks.
    const std::size_t blocks = std::size_t(columns_) * rows_ * 16;
    intraModes_.resize(blocks);
    for (auto& vectors : coded_) vectors.resize(blocks);
    for (auto& refers : refers_) refers.resize(blocks);
}

void PictureWriter::write() {
    for (mbY_ = 0; mbY_ < rows_; ++mbY_)
        for (mbX_ = 0; mbX_ < columns_; ++mbX_) {
            const Macroblock mb = choose();
            // Must run before finish(), because it still needs the quantiser of the macroblock
            // before and the number of skips so far.
            writeMacroblock(mb, bits_);
            finish(mb);
        }
    // Skips are otherwise announced by the next coded macroblock; those at the end of the picture
    // have none after them.
    if (skipped_ > 0) bits_.code(unsigned(skipped_));
    // Waits until the last macroblock is done, since intra prediction has to read samples that are
    // not filtered yet.
    loopFilter(picture_, filterInfos_, task_.format.bigBlocks);
}

void PictureWriter::finish(const Macroblock& mb) {
    skipped_ = mb.skipped ? skipped_ + 1 : 0;
    quantiser_ = mb.quantiser;
    FilterInfo info{mb.intra(), mb.quantiser, mb.codedBlocks, {}};
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < 16; ++i)
            info.vectors[list][i] = mb.mode == Mode::Direct
                                        ? mb.vectors[list][i]
                                        : coded_[list][blockAt(4 * mbX_ + i % 4, 4 * mbY_ + i / 4)];
    filterInfos_.push_back(info);
}

// ---- choosing

Macroblock PictureWriter::choose() {
    if (task_.style == Style::Wild) {
        Macroblock mb = draft();
        // Runs once only: in Wild style the intra ranks are drawn in here, and another call would
        // draw new ones.
        reconstruct(mb);
        return mb;
    }
    constexpr int kTries = 12;
    // What a bit costs, in units of squared error. It doubles with every three steps of the
    // quantiser: at 12 it is 0.85 * 16 = 13.6.
    const double bitWorth = 0.85 * std::exp2(quantiser_ / 3.);
    Macroblock best;
    double lowest = INFINITY;
    for (int i = 0; i < kTries; ++i) {
        Macroblock mb = draft();
        reconstruct(mb);
        BitWriter bits;
        writeMacroblock(mb, bits);
        const double cost =
            distance(0, 16) + distance(1, 8) + distance(2, 8) + bitWorth * double(bits.bits());
        // On equal cost the earlier draft stays.
        if (cost >= lowest) continue;
        lowest = cost;
        best = mb;
    }
    // The last draft tried is still in the picture; this puts the samples and intra modes of the
    // best one back.
    reconstruct(best);
    return best;
}

double PictureWriter::distance(int plane, int size) const {
    double sum = 0;
    for (int y = size * mbY_; y < size * (mbY_ + 1); ++y)
        for (int x = size * mbX_; x < size * (mbX_ + 1); ++x) {
            const double difference = (*task_.source)[plane].at(x, y) - picture_[plane].at(x, y);
            sum += difference * difference;
        }
    return sum;
}

// Settles everything but levels and intra ranks. The pattern drawn here says what may be coded; in
// Careful style reconstruct() cuts it down to what really has levels.
Macroblock PictureWriter::draft() {
    const bool wild = task_.style == Style::Wild;
    Macroblock mb;
    mb.quantiser = quantiser_;
    if (task_.type != FrameType::Intra) {
        // Skips come in runs, so that long counts occur too: mostly 1 to 4 macroblocks, and one
        // time in eight any length up to the whole picture.
        if (wild && skipsWanted_ == 0 && below(6) == 0)
            skipsWanted_ = 1 + below(below(8) ? 4 : columns_ * rows_);
        mb.skipped = wild ? skipsWanted_ > 0 : below(4) == 0;
        if (skipsWanted_ > 0) --skipsWanted_;
    }
    if (!mb.skipped) {
        draftType(mb);
        // Any of the 48 patterns in Wild style, otherwise all that can be coded.
        mb.pattern = wild ? below(16) | below(3) << 4 : 47;
        if (wild && below(4) == 0) mb.pattern = 0;
        // Comes last, as this mode has codes for six patterns only and the two lines before may
        // have chosen another.
        if (mb.mode == Mode::Intra16) mb.pattern = kIntra16Patterns[wild ? below(6) : 5];
        if (wild && below(3) == 0) {
            // Takes one of the 48 values from -8 to 39. The turns then shift the written
            // difference by 48 either way, so a step of +5 may also appear as 53 or -43.
            mb.quantiser = below(48) - 8;
            mb.quantiserTurns = below(3) - 1;
        }
    }
    draftVectors(mb);
    return mb;
}

void PictureWriter::draftType(Macroblock& mb) {
    // Takes the number of the first intra type in this kind of picture. Intra4 has that number
    // itself; Intra16 has the 24 after it, and writeMacroblock() adds the pattern and mode that
    // select one of them.
    const auto intra = [&](int type) {
        if (below(2)) {
            mb.mode = Mode::Intra4;
            mb.type = type;
            mb.quarters.fill(Quarter::Intra);
        } else {
            mb.mode = Mode::Intra16;
            mb.type = type + 1;
            const Neighbours have = neighbours();
            // Mode 0 needs samples above, mode 1 samples on the left, mode 3 both. Mode 2 needs
            // neither, so the loop comes to an end even in the first macroblock.
            do mb.intra16Mode = below(4);
            while ((mb.intra16Mode != 1 && mb.intra16Mode != 2 && !have.above) ||
                   (mb.intra16Mode != 0 && mb.intra16Mode != 2 && !have.left));
            mb.quarters.fill(Quarter::Other);
        }
        mb.directions.fill(-1);
    };
    const auto halves = [&](Mode mode, int first, int second) {
        mb.mode = mode;
        mb.quarters.fill(Quarter::Other);
        // Quarters are numbered row by row, so upper and lower halves are quarters 0, 1 and 2, 3,
        // while left and right halves are 0, 2 and 1, 3.
        mb.directions = mode == Mode::Rows ? std::array{first, first, second, second}
                                           : std::array{first, second, first, second};
    };
    if (task_.type == FrameType::Intra) return intra(0);
    if (task_.type == FrameType::Predicted) {
        mb.type = 1 + below(6);
        // The type is cast straight to a mode, which ties the values of Mode to these type
        // numbers.
        if (mb.type <= 3)
            halves(Mode(mb.type), 0, 0);
        else if (mb.type <= 5)
            draftQuarters(mb);
        else
            intra(6);
        return;
    }
    mb.type = below(3) ? below(24) : 22;  // quarters have many types of their own
    // Leaves the mode and directions a new macroblock starts with; no vectors will be written.
    if (mb.type == 0) return;
    if (mb.type <= 3) {
        halves(Mode::Whole, mb.type - 1, mb.type - 1);
    } else if (mb.type <= 21) {
        const int* directions = kHalfDirections[(mb.type - 4) / 2];
        // Even types are split into rows, odd ones into columns.
        halves(mb.type % 2 ? Mode::Columns : Mode::Rows, directions[0], directions[1]);
    } else if (mb.type == 22) {
        draftQuarters(mb);
    } else {
        intra(23);
    }
}

void PictureWriter::draftQuarters(Macroblock& mb) {
    mb.mode = Mode::Quarters;
    const bool predicted = task_.type == FrameType::Predicted;
    for (int q = 0; q < 4; ++q) {
        mb.quarterTypes[q] = below(predicted ? 5 : 14);
        const QuarterType& type =
            predicted ? kPredictedQuarters[mb.quarterTypes[q]] : kBidirectionalQuarters[mb.quarterTypes[q]];
        mb.quarters[q] = type.quarter;
        mb.directions[q] = type.direction;
    }
}

// Gives each 4x4 block its own copy of its vector, so prediction need not know the partitions.
// Direct blocks take theirs from the backward picture; blocks that use neither list keep what the
// macroblock was created with.
void PictureWriter::draftVectors(Macroblock& mb) {
    if (task_.type == FrameType::Bidirectional)
        for (int i = 0; i < 16; ++i)
            if (mb.mode == Mode::Direct || mb.quarters[quarterOf(i)] == Quarter::Direct)
                for (int list = 0; list < 2; ++list) mb.vectors[list][i] = directVector(list, i % 4, i / 4);
    for (const Partition& part : partitions(mb))
        for (int list = 0; list < 2; ++list) {
            if (!uses(mb, part.quarter, list)) continue;
            const Vector vector = draftVector();
            for (int y = part.y; y < part.y + part.height; ++y)
                for (int x = part.x; x < part.x + part.width; ++x) mb.vectors[list][x + 4 * y] = vector;
        }
}

// Vectors count quarters of a sample and may lead up to 32 samples past the picture's edges. In
// the third of eleven columns, x runs from -64 * 2 - 128 = -256 to 4 * (16 * 9 + 32) = 704.
Vector PictureWriter::draftVector() {
    const int lowX = -64 * mbX_ - 128, highX = 4 * (16 * (columns_ - mbX_) + 32);
    const int lowY = -64 * mbY_ - 128, highY = 4 * (16 * (rows_ - mbY_) + 32);
    const int kind = task_.style == Style::Careful ? 0 : below(4);
    // The braces fix the order of the draws, x before y; as arguments of a function call they
    // could be drawn either way round.
    if (kind == 1) return {lowX + below(highX - lowX + 1), lowY + below(highY - lowY + 1)};
    if (kind == 2) return {below(2) ? lowX : highX, below(2) ? lowY : highY};
    // Near the one above or on the left, or near none.
    Vector near;
    if (mbX_ > 0 && below(3) == 0) near = coded_[0][blockAt(4 * mbX_ - 1, 4 * mbY_)];
    // Replaces the vector from the left if both were drawn. If neither was, the search stays
    // around zero.
    if (mbY_ > 0 && below(3) == 0) near = coded_[0][blockAt(4 * mbX_, 4 * mbY_ - 1)];
    const int reach = below(2) ? 1 : 8;
    return {std::clamp(near.x + below(2 * reach + 1) - reach, lowX, highX),
            std::clamp(near.y + below(2 * reach + 1) - reach, lowY, highY)};
}

// Scales the vector at the same place in the backward picture by time. With position 1 and
// distance 3, a 7 becomes 7 / 3 = 2 forward and 7 * -2 / 3 = -4 backward. The backward picture
// must be present and the distance not zero.
Vector PictureWriter::directVector(int list, int blockX, int blockY) const {
    const Vector moved = task_.backward->vectors[blockAt(4 * mbX_ + blockX, 4 * mbY_ + blockY)];
    const int part = list == 0 ? task_.position : task_.position - task_.distance;
    const bool wholeHalves = !task_.format.quarterSamples && !task_.format.oddVectors;
    const auto scaled = [&](int v) {
        const int result = v * part / task_.distance;  // toward zero
        // Drops an odd quarter toward zero, so 3 becomes 2 and -3 becomes -2.
        return wholeHalves ? result / 2 * 2 : result;
    };
    return {scaled(moved.x), scaled(moved.y)};
}

// Tells whether a quarter has a written vector for the list. Direct quarters have none, although
// they are predicted from references.
bool PictureWriter::uses(const Macroblock& mb, int quarter, int list) {
    if (mb.mode == Mode::Direct || mb.quarters[quarter] == Quarter::Direct) return false;
    return mb.directions[quarter] == 2 || mb.directions[quarter] == list;
}

// Places and sizes count 4x4 blocks, and the last number is the quarter. The order is that of the
// stream, and predictVector() depends on it to know what has been written already.
std::vector<PictureWriter::Partition> PictureWriter::partitions(const Macroblock& mb) {
    switch (mb.mode) {
        case Mode::Whole:
            return {{0, 0, 4, 4, 0}};
        case Mode::Rows:
            return {{0, 0, 4, 2, 0}, {0, 2, 4, 2, 2}};
        case Mode::Columns:
            return {{0, 0, 2, 4, 0}, {2, 0, 2, 4, 1}};
        case Mode::Quarters:
            break;
        default:
            return {};
    }
    std::vector<Partition> result;
    for (int q = 0; q < 4; ++q) {
        const Quarter quarter = mb.quarters[q];
        if (quarter == Quarter::Direct || quarter == Quarter::Intra) continue;
        const int width = quarter == Quarter::Columns || quarter == Quarter::Blocks ? 1 : 2;
        const int height = quarter == Quarter::Rows || quarter == Quarter::Blocks ? 1 : 2;
        for (int y = 0; y < 2; y += height)
            for (int x = 0; x < 2; x += width)
                result.push_back({q % 2 * 2 + x, q / 2 * 2 + y, width, height, q});
    }
    return result;
}

// ---- samples

void PictureWriter::reconstruct(Macroblock& mb) {
    // Blocks without an intra mode of their own count as mode 0 for their neighbours, which
    // differs from having no neighbour. This also clears what the draft before left here.
    for (int i = 0; i < 16; ++i) intraModes_[blockAt(4 * mbX_ + i % 4, 4 * mbY_ + i / 4)] = 0;
    if (mb.mode == Mode::Intra16)
        reconstructIntra16(mb);
    else
        reconstructLuma(mb);
    for (int plane = 1; plane < 3; ++plane) reconstructChroma(mb, plane);
    if (task_.style == Style::Careful) dropEmpty(mb);
    for (int i = 0; i < 16; ++i) {
        // Big blocks are marked by the pattern, all four 4x4 blocks together, whether or not
        // levels are left; small blocks are marked by their own levels.
        const bool coded = task_.format.bigBlocks ? mb.pattern >> quarterOf(i) & 1 : anyLevel<4>(mb.luma[i]);
        if (coded) mb.codedBlocks |= 1u << i;
    }
    // With no coefficients the quantiser isn't written either, so it must stay as it was.
    // Otherwise finish() would pass on a value the stream never told.
    if (mb.pattern == 0 && mb.mode != Mode::Intra16) mb.quantiser = quantiser_;
}

void PictureWriter::dropEmpty(Macroblock& mb) const {
    int pattern = 0;
    for (int i = 0; i < 16; ++i)
        if (anyLevel<4>(mb.luma[i])) pattern |= mb.mode == Mode::Intra16 ? 15 : 1 << quarterOf(i);
    for (int q = 0; q < 4; ++q)
        if (anyLevel<8>(mb.bigLuma[q])) pattern |= 1 << q;
    int chroma = 0;
    for (int p = 0; p < 2; ++p) {
        if (std::ranges::any_of(mb.chromaDc[p], [](int level) { return level != 0; }))
            chroma = std::max(chroma, 16);
        if (std::ranges::any_of(mb.chroma[p], anyLevel<4>)) chroma = 32;
    }
    mb.pattern = pattern | chroma;
}

// What the prediction misses. Needs the prediction in picture_ and has to run before the levels
// are added to it.
template <int N>
Block<N> PictureWriter::differences(int plane, int x, int y) const {
    Block<N> result;
    for (int r = 0; r < N; ++r)
        for (int c = 0; c < N; ++c)
            result[c + N * r] = (*task_.source)[plane].at(x + c, y + r) - picture_[plane].at(x + c, y + r);
    return result;
}

template <int N>
void PictureWriter::codeLuma(int x, int y, const Macroblock& mb, Block<N>& levels) {
    // A quarter that isn't coded keeps its bare prediction, and its levels stay untouched.
    if (!(mb.pattern >> (x % 16 / 8 + y % 16 / 8 * 2) & 1)) return;
    levels = nearestLevels<N>(forwardTransform<N>(differences<N>(0, x, y)), mb.quantiser);
    // Adds what the levels give back, not the true differences, so that later predictions start
    // from the samples a reader has.
    addDifferences<N>(picture_[0], x, y, coefficients<N>(levels, mb.quantiser));
}

// Prediction and levels alternate block by block, because an intra block is predicted from the
// finished samples of those before it.
void PictureWriter::reconstructLuma(Macroblock& mb) {
    const bool big = task_.format.bigBlocks;
    for (int q = 0; q < 4; ++q) {
        const int left = 16 * mbX_ + q % 2 * 8, top = 16 * mbY_ + q / 2 * 8;
        if (big && mb.mode == Mode::Intra4) predictIntraBlock(mb, left, top, 8);
        for (int i = 0; i < 4; ++i) {
            const int x = left + i % 2 * 4, y = top + i / 2 * 4;
            if (mb.quarters[q] != Quarter::Intra)
                predictInter(mb, x, y);
            else if (!big || mb.mode != Mode::Intra4)
                predictIntraBlock(mb, x, y, 4);
            if (!big) codeLuma<4>(x, y, mb, mb.luma[x % 16 / 4 + y % 16 / 4 * 4]);
        }
        if (big) codeLuma<8>(left, top, mb, mb.bigLuma[q]);
    }
}

void PictureWriter::predictIntraBlock(Macroblock& mb, int x, int y, int size) {
    const int column = x / 4, row = y / 4;
    const int above = row > 0 ? intraModes_[blockAt(column, row - 1)] : -1;
    const int left = column > 0 ? intraModes_[blockAt(column - 1, row)] : -1;
    // Writes samples, rank and modes into place. Trying another rank simply overwrites them, as
    // the neighbours it reads lie outside the block. For a big block the rank goes to its upper
    // left 4x4 block only, where writeIntraModes() looks for it.
    const auto predict = [&](int rank) {
        const int mode = kLikelyModes[above + 1][left + 1][rank] - '0';
        const Neighbours have{row > 0, column > 0};
        if (size == 8)
            predictIntra8(picture_[0], x, y, mode, have);
        else
            predictIntra4(picture_[0], x, y, mode, have);
        mb.intraRanks[column % 4 + row % 4 * 4] = rank;
        for (int r = row; r < row + size / 4; ++r)
            for (int c = column; c < column + size / 4; ++c) intraModes_[blockAt(c, r)] = mode;
    };
    if (task_.style == Style::Wild) return predict(below(6));

    int bestRank = 0, lowest = INT_MAX;
    for (int rank = 0; rank < 6; ++rank) {
        predict(rank);
        // Starts from the rank, so among nearly equal predictions the likelier mode wins.
        int sum = rank;
        for (int r = y; r < y + size; ++r)
            for (int c = x; c < x + size; ++c)
                sum += std::abs((*task_.source)[0].at(c, r) - picture_[0].at(c, r));
        if (sum >= lowest) continue;
        lowest = sum;
        bestRank = rank;
    }
    predict(bestRank);
}

void PictureWriter::predictInter(const Macroblock& mb, int x, int y) {
    const int block = x % 16 / 4 + y % 16 / 4 * 4;
    // Predicted pictures use the forward reference alone. A skipped macroblock never went through
    // draftType(), so its directions aren't looked at here.
    const int direction = task_.type == FrameType::Predicted ? 0 : mb.directions[quarterOf(block)];
    const bool quarters = task_.format.quarterSamples;
    for (int r = y; r < y + 4; ++r)
        for (int c = x; c < x + 4; ++c) {
            const auto sample = [&](const Reference& reference, int list) {
                return lumaSample(reference.picture[0], c, r, mb.vectors[list][block], quarters);
            };
            picture_[0].at(c, r) = std::uint8_t(either(direction, sample));
        }
}

template <class Sample>
int PictureWriter::either(int direction, Sample sample) const {
    // The mean rounds halves up: 10 and 13 give 12.
    if (direction == 2) return (sample(*task_.forward, 0) + sample(*task_.backward, 1) + 1) >> 1;
    return direction == 1 ? sample(*task_.backward, 1) : sample(*task_.forward, 0);
}

// The first coefficients of the sixteen blocks are taken out, transformed once more and coded as a
// block of their own. Prediction covers the whole macroblock beforehand, so all differences are
// taken before anything is added.
void PictureWriter::reconstructIntra16(Macroblock& mb) {
    const int left = 16 * mbX_, top = 16 * mbY_;
    predictIntra16(picture_[0], left, top, mb.intra16Mode, neighbours());
    Block<4> wantedDc;
    for (int i = 0; i < 16; ++i) {
        const auto wanted = forwardTransform<4>(differences<4>(0, left + i % 4 * 4, top + i / 4 * 4));
        wantedDc[i] = int(std::lround(wanted[0]));
        if (mb.pattern & 15) mb.luma[i] = nearestLevels<4>(wanted, mb.quantiser);
        // Its place is taken by lumaDc; the scan of these blocks starts at 1.
        mb.luma[i][0] = 0;
    }
    const Block<4> together = hadamard(wantedDc);  // its own inverse, but for the size
    // Transforming twice multiplies by 16, which is divided out here. These levels are coded
    // whatever the pattern says.
    for (int i = 0; i < 16; ++i)
        mb.lumaDc[i] = nearestLevel(together[i] / 16., dequantiseLumaDc(64, mb.quantiser) / 64.);
    const Block<4> dc = hadamard(mb.lumaDc);
    for (int i = 0; i < 16; ++i) {
        Block<4> values = coefficients<4>(mb.luma[i], mb.quantiser);
        values[0] = dequantiseLumaDc(dc[i], mb.quantiser);
        addDifferences<4>(picture_[0], left + i % 4 * 4, top + i / 4 * 4, values);
    }
}

void PictureWriter::reconstructChroma(Macroblock& mb, int plane) {
    const int left = 8 * mbX_, top = 8 * mbY_;
    if (mb.intra())
        predictIntraChroma(picture_[plane], left, top, neighbours());
    else
        predictInterChroma(mb, plane);
    if (mb.pattern < 16) return;

    const int quantiser = chromaQuantiser(mb.quantiser);
    auto& dcLevels = mb.chromaDc[plane - 1];
    auto& levels = mb.chroma[plane - 1];
    const auto together = [](const std::array<double, 4>& v) {  // its own inverse, but for the size
        return std::array{v[0] + v[1] + v[2] + v[3], v[0] - v[1] + v[2] - v[3], v[0] + v[1] - v[2] - v[3],
                          v[0] - v[1] - v[2] + v[3]};
    };
    std::array<double, 4> dc;
    for (int i = 0; i < 4; ++i) {
        const auto wanted = forwardTransform<4>(differences<4>(plane, left + i % 2 * 4, top + i / 2 * 4));
        dc[i] = wanted[0];
        if (mb.pattern >= 32) levels[i] = nearestLevels<4>(wanted, quantiser);
        levels[i][0] = 0;
    }
    dc = together(dc);
    for (int i = 0; i < 4; ++i) {
        // Reading transforms the values again and halves them. Two transforms multiply by 4, so
        // half of the transformed value is what has to be coded: four tens become 40, 0, 0, 0,
        // then 20, and return as 20 >> 1 = 10 each.
        dcLevels[i] = nearestLevel(dc[i] / 2, dequantise<4>(1, quantiser, 0, 0));
        dc[i] = dequantise<4>(dcLevels[i], quantiser, 0, 0);
    }
    dc = together(dc);
    for (int i = 0; i < 4; ++i) {
        Block<4> values = coefficients<4>(levels[i], quantiser);
        values[0] = int(dc[i]) >> 1;
        addDifferences<4>(picture_[plane], left + i % 2 * 4, top + i / 2 * 4, values);
    }
}

void PictureWriter::predictInterChroma(const Macroblock& mb, int plane) {
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) {
            const int quarter = x / 4 + y / 4 * 2;
            // Only quarters have more than one vector in four chroma samples.
            const int block = mb.mode == Mode::Quarters ? x / 2 + y / 2 * 4 : x / 4 * 2 + y / 4 * 8;
            const bool intra = mb.quarters[quarter] == Quarter::Intra;
            // An intra quarter in an inter macroblock has direction -1; its chroma is taken from
            // the forward picture.
            const int direction = intra || task_.type == FrameType::Predicted ? 0 : mb.directions[quarter];
            const int atX = 8 * mbX_ + x, atY = 8 * mbY_ + y;
            const auto sample = [&](const Reference& reference, int list) {
                return chromaSample(reference.picture[plane], atX, atY, mb.vectors[list][block]);
            };
            picture_[plane].at(atX, atY) = std::uint8_t(either(direction, sample));
        }
}

// ---- writing

void PictureWriter::writeMacroblock(const Macroblock& mb, BitWriter& bits) {
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < 16; ++i) {
            const std::size_t at = blockAt(4 * mbX_ + i % 4, 4 * mbY_ + i / 4);
            // Clears what an earlier draft left, before any vector is predicted. Blocks without a
            // written vector thus count as zero in the median.
            coded_[list][at] = {};
            // A skipped macroblock of a predicted picture counts as referring with a vector of
            // zero; for its neighbours that isn't the same as intra, which refers to nothing.
            const bool still = task_.type == FrameType::Predicted && mb.skipped && list == 0;
            refers_[list][at] = still || uses(mb, quarterOf(i), list);
        }
    if (mb.skipped) return;

    if (task_.type != FrameType::Intra) bits.code(unsigned(skipped_));
    int type = mb.type;
    // In a predicted picture Intra16 starts at 7. Pattern 15 has index 3, so with mode 2 the type
    // is 7 + 12 + 2 = 21, written as 20.
    if (mb.mode == Mode::Intra16) type += 4 * int(indexOf(kIntra16Patterns, 6, mb.pattern)) + mb.intra16Mode;
    bits.code(unsigned(task_.type == FrameType::Predicted ? type - 1 : type));
    if (mb.mode == Mode::Quarters)
        for (const int quarterType : mb.quarterTypes) bits.code(unsigned(quarterType));
    writeIntraModes(mb, bits);
    writeVectors(mb, bits);
    writeCoefficients(mb, bits);
}

void PictureWriter::writeIntraModes(const Macroblock& mb, BitWriter& bits) const {
    const auto pair = [&](int first, int second) {
        for (unsigned i = 0; i < 36; ++i)
            if (kRankPairs[i][0] == mb.intraRanks[first] && kRankPairs[i][1] == mb.intraRanks[second])
                bits.code(i);
    };
    if (mb.mode == Mode::Intra4 && task_.format.bigBlocks) {
        // Blocks 0, 2, 8 and 10 are the upper left ones of the four quarters.
        pair(0, 2);
        pair(8, 10);
        return;
    }
    for (int q = 0; q < 4; ++q) {
        if (mb.quarters[q] != Quarter::Intra) continue;
        const int first = q % 2 * 2 + q / 2 * 8;
        pair(first, first + 1);
        pair(first + 4, first + 5);
    }
}

void PictureWriter::writeVectors(const Macroblock& mb, BitWriter& bits) {
    for (int list = 0; list < 2; ++list)
        for (const Partition& part : partitions(mb)) {
            if (!uses(mb, part.quarter, list)) continue;
            const Vector vector = mb.vectors[list][part.x + 4 * part.y];
            const Vector likely = predictVector(list, part, mb.mode);
            bits.signedCode(vector.x - likely.x);
            bits.signedCode(vector.y - likely.y);
            // Stored at once, because the next partition may be predicted from this one.
            for (int y = part.y; y < part.y + part.height; ++y)
                for (int x = part.x; x < part.x + part.width; ++x)
                    coded_[list][blockAt(4 * mbX_ + x, 4 * mbY_ + y)] = vector;
        }
}

// Predicts from the blocks on the left (a), above (b) and above on the right (c), the last
// replaced by the one above on the left if it can't be had. The reader has to reach the same
// result, so nothing written later may be used.
Vector PictureWriter::predictVector(int list, const Partition& part, Mode mode) const {
    struct Neighbour {
        bool there = false, refers = false;
        Vector vector;
    };
    const int x = 4 * mbX_ + part.x, y = 4 * mbY_ + part.y;
    const auto at = [&](int column, int row) -> Neighbour {
        if (column < 0 || row < 0 || column >= 4 * columns_) return {};
        const std::size_t block = blockAt(column, row);
        return {true, refers_[list][block] != 0, coded_[list][block]};
    };
    // In a macroblock the quarters come one after the other, so what lies above on the right may come later.
    bool aboveRightIsWritten = true;
    // In the upper row, c lies in macroblocks already written. Below it, the block at x = 1, y = 1
    // would look at x = 2, y = 0, which belongs to the next quarter and isn't written yet; at y =
    // 2 the same column looks into quarter 1, which is.
    if (part.y > 0) {
        if (part.x >= 2)
            aboveRightIsWritten = part.x + part.width != 4;
        else if (part.y == 2)
            aboveRightIsWritten = part.width != 4;
        else
            aboveRightIsWritten = part.x + part.width != 2;
    }
    const Neighbour a = at(x - 1, y), b = at(x, y - 1);
    Neighbour c = aboveRightIsWritten ? at(x + part.width, y - 1) : Neighbour{};
    if (!c.there) c = at(x - 1, y - 1);

    // A single neighbour that refers is taken as it is, rather than being pulled toward the zeros
    // of the others.
    if (a.refers + b.refers + c.refers == 1) return a.refers ? a.vector : b.refers ? b.vector : c.vector;
    if (mode == Mode::Columns) {
        // The left half follows its left neighbour and the right half the one above on the right;
        // if that one doesn't refer, the median decides.
        const Neighbour& likely = part.x == 0 ? a : c;
        if (likely.refers) return likely.vector;
    }
    if (mode == Mode::Rows) {
        const Neighbour& likely = part.y == 0 ? b : a;
        if (likely.refers) return likely.vector;
    }
    const auto median = [](int i, int j, int k) {
        // The middle of three: for 3, 9 and 5 it is max(3, min(9, 5)) = 5.
        return std::max(std::min(i, j), std::min(std::max(i, j), k));
    };
    return {median(a.vector.x, b.vector.x, c.vector.x), median(a.vector.y, b.vector.y, c.vector.y)};
}

// The order is that of the stream: pattern, quantiser, luma by quarters, first chroma coefficients
// of both planes, then the other chroma coefficients. For Intra16 the pattern is part of the type
// already.
void PictureWriter::writeCoefficients(const Macroblock& mb, BitWriter& bits) const {
    if (mb.mode == Mode::Intra4)
        bits.code(indexOf(kIntraPatterns, 48, mb.pattern));
    else if (mb.mode != Mode::Intra16)
        bits.code(indexOf(kInterPatterns, 48, mb.pattern));
    if (mb.pattern == 0 && mb.mode != Mode::Intra16) return;
    bits.signedCode(mb.quantiser - quantiser_ + 48 * mb.quantiserTurns);

    if (mb.mode == Mode::Intra16) writeLevels(bits, kSingle, scanned(mb.lumaDc, kZigzag, 0, 16));
    for (int q = 0; q < 4; ++q) {
        if (!(mb.pattern >> q & 1)) continue;
        // Splits the levels of finely quantised intra quarters into lists of eight. Quarters of
        // Intra16 are marked Other, so they are never split.
        const bool twice = mb.quarters[q] == Quarter::Intra && mb.quantiser < 24;
        for (int i = 0; i < 4; ++i) {
            if (task_.format.bigBlocks && mb.mode != Mode::Intra16) {
                const Block<8>& levels = mb.bigLuma[q];
                if (twice) {
                    writeLevels(bits, kDouble, scanned(levels, kBigDoubleScan, 16 * i, 8));
                    writeLevels(bits, kDouble, scanned(levels, kBigDoubleScan, 16 * i + 8, 8));
                } else {
                    writeLevels(bits, kSingle, scanned(levels, kBigScan, 16 * i, 16));
                }
                continue;
            }
            // Blocks are written quarter by quarter but stored row by row: quarter 1, block 2 is 2
            // + 0 + (0 + 1) * 4 = 6.
            const Block<4>& levels = mb.luma[q % 2 * 2 + i % 2 + (q / 2 * 2 + i / 2) * 4];
            if (mb.mode == Mode::Intra16) {
                writeLevels(bits, kSingle, scanned(levels, kZigzag, 1, 15));
            } else if (twice) {
                writeLevels(bits, kDouble, scanned(levels, kDoubleScan, 0, 8));
                writeLevels(bits, kDouble, scanned(levels, kDoubleScan, 8, 8));
            } else {
                writeLevels(bits, kSingle, scanned(levels, kZigzag, 0, 16));
            }
        }
    }
    if (mb.pattern >= 16)
        for (const auto& levels : mb.chromaDc) writeLevels(bits, kChromaDc, {levels.begin(), levels.end()});
    if (mb.pattern >= 32)
        for (const auto& plane : mb.chroma)
            for (const Block<4>& levels : plane) writeLevels(bits, kSingle, scanned(levels, kZigzag, 1, 15));
}

}  // namespace h26ltest
