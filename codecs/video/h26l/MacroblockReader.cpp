/*
 * Reads the macroblocks of a field from its bit stream, one for each call of read. Codes splits
 * the stream into codes of variable length; from these come the type, the intra modes, the vectors
 * and the coefficients, in that order, and they end up in the Field and the Residual. Between
 * calls the reader carries the run of skipped macroblocks, the last QP' and the bordering intra
 * modes, and it predicts vectors from those already in the Field. So macroblocks must come in
 * raster order, with a new reader for each field. False means that the data ended or broke a rule.
 */
#include "codecs/video/h26l/MacroblockReader.h"

#include <algorithm>
#include <array>
#include <bit>

#include "codecs/video/BitWindow.h"
#include "codecs/video/h26l/Tables.h"

namespace codecs::h26l {
namespace {

// Ranks of the modes of two neighbouring blocks, in the order of the codes: the zigzag of a square of 6.
struct Ranks {
    std::uint8_t first, second;
};
// Word 3, for example, gives rank 0 to the first block and rank 2 to the second.
constexpr Ranks kRanks[36] = {{0, 0}, {1, 0}, {0, 1}, {0, 2}, {1, 1}, {2, 0}, {3, 0}, {2, 1}, {1, 2},
                              {0, 3}, {0, 4}, {1, 3}, {2, 2}, {3, 1}, {4, 0}, {5, 0}, {4, 1}, {3, 2},
                              {2, 3}, {1, 4}, {0, 5}, {1, 5}, {2, 4}, {3, 3}, {4, 2}, {5, 1}, {5, 2},
                              {4, 3}, {3, 4}, {2, 5}, {3, 5}, {4, 4}, {5, 3}, {5, 4}, {4, 5}, {5, 5}};

// Modes by their rank, after those of the blocks above and to the left; -1 comes first.
constexpr std::int8_t kModes[7][7][6] = {
    {{0, 0, 0, 0, 0, 0},
     {0, 4, 5, 0, 0, 0},
     {0, 4, 5, 0, 0, 0},
     {0, 4, 5, 0, 0, 0},
     {0, 4, 5, 0, 0, 0},
     {4, 0, 5, 0, 0, 0},
     {5, 0, 4, 0, 0, 0}},
    {{0, 2, 1, 0, 0, 0},
     {0, 4, 1, 3, 5, 2},
     {0, 1, 4, 3, 2, 5},
     {0, 1, 2, 3, 4, 5},
     {3, 0, 4, 1, 5, 2},
     {4, 0, 3, 5, 1, 2},
     {5, 4, 0, 3, 1, 2}},
    {{1, 0, 2, 0, 0, 0},
     {1, 0, 4, 3, 2, 5},
     {1, 0, 2, 4, 3, 5},
     {1, 0, 2, 3, 4, 5},
     {3, 1, 0, 4, 2, 5},
     {4, 0, 1, 5, 3, 2},
     {0, 1, 5, 4, 3, 2}},
    {{2, 0, 1, 0, 0, 0},
     {2, 3, 0, 4, 1, 5},
     {2, 0, 3, 1, 4, 5},
     {2, 1, 0, 3, 4, 5},
     {2, 3, 1, 0, 5, 4},
     {2, 4, 0, 3, 5, 1},
     {2, 0, 1, 4, 5, 3}},
    {{0, 1, 2, 0, 0, 0},
     {3, 0, 4, 2, 1, 5},
     {0, 3, 2, 1, 4, 5},
     {3, 0, 2, 1, 4, 5},
     {3, 0, 4, 2, 1, 5},
     {4, 3, 0, 5, 1, 2},
     {5, 3, 0, 4, 1, 2}},
    {{0, 1, 2, 0, 0, 0},
     {0, 4, 3, 1, 5, 2},
     {0, 4, 1, 3, 2, 5},
     {0, 4, 2, 1, 3, 5},
     {4, 0, 3, 5, 1, 2},
     {4, 0, 3, 5, 1, 2},
     {4, 5, 0, 3, 1, 2}},
    {{0, 1, 2, 0, 0, 0},
     {0, 4, 3, 5, 1, 2},
     {0, 1, 4, 3, 5, 2},
     {0, 1, 3, 2, 4, 5},
     {3, 0, 5, 4, 1, 2},
     {4, 0, 5, 3, 1, 2},
     {5, 0, 4, 1, 3, 2}},
};

// By code. The first one is 47 here, luma and chroma complete, but 0 in the table for inter
// macroblocks, nothing at all.
constexpr std::uint8_t kIntraPatterns[48] = {47, 31, 15, 0,  23, 27, 29, 30, 7,  11, 13, 14, 39, 43, 45, 46,
                                             16, 3,  5,  10, 12, 19, 21, 26, 28, 35, 37, 42, 44, 1,  2,  4,
                                             8,  17, 18, 20, 24, 6,  9,  22, 25, 32, 33, 34, 36, 40, 38, 41};
constexpr std::uint8_t kInterPatterns[48] = {0,  16, 1,  2,  4,  8,  32, 3,  5,  10, 12, 15, 47, 7,  11, 13,
                                             14, 6,  9,  31, 35, 37, 42, 44, 33, 34, 36, 40, 39, 43, 45, 46,
                                             17, 18, 20, 24, 19, 21, 26, 28, 23, 27, 29, 30, 22, 25, 38, 41};
// Luma is all or nothing here: 0 or 15, plus 0, 16 or 32 for chroma.
constexpr std::uint8_t kIntra16Patterns[6] = {0, 16, 32, 15, 31, 47};

// One coefficient and the number of zeros before it in the scan.
struct Level {
    int level = 0;  // 0 ends the block
    int run = 0;
};
struct Pair {
    std::uint8_t level, run;
};
// The lowest bit of info is the sign in all three kinds of level codes.
int signedLevel(int info, int level) { return info & 1 ? -level : level; }

Level readLevel(Codes& codes) {
    // A code of length n has n bits of info. Without the sign, 1, 2, 4 and 8 values are left for
    // the lengths 1 to 4, which is how far each row is filled.
    static constexpr Pair kShort[5][8] = {{},
                                          {{1, 0}},
                                          {{1, 1}, {1, 2}},
                                          {{2, 0}, {1, 3}, {1, 4}, {1, 5}},
                                          {{3, 0}, {2, 1}, {2, 2}, {1, 6}, {1, 7}, {1, 8}, {1, 9}, {4, 0}}};
    // The highest level that the short codes reach with each run. The long codes go on above it.
    static constexpr int kLeast[16] = {4, 2, 2, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0};
    const auto [length, info] = codes.next();
    if (length == 0) return {};
    if (length <= 4) {
        const auto [level, run] = kShort[length][info / 2];
        return {signedLevel(info, level), run};
    }
    // Length 6 with info 35: the run is 17 % 16 = 1, the level 2 + 2 + 35 / 32 = 5, and the odd
    // info makes it -5.
    const int run = info / 2 % 16;
    return {signedLevel(info, (1 << (length - 5)) + kLeast[run] + info / 32), run};
}

// Of blocks that are read in two passes.
Level readDoubleLevel(Codes& codes) {
    static constexpr Pair kShort[5][8] = {{},
                                          {{1, 0}},
                                          {{1, 1}, {2, 0}},
                                          {{1, 2}, {3, 0}, {4, 0}, {5, 0}},
                                          {{1, 3}, {1, 4}, {2, 1}, {3, 1}, {6, 0}, {7, 0}, {8, 0}, {9, 0}}};
    // Again the highest level of the short codes, by run. A run is at most 7 here, as a pass has
    // eight positions.
    static constexpr int kLeast[8] = {9, 3, 1, 1, 1, 0, 0, 0};
    const auto [length, info] = codes.next();
    if (length == 0) return {};
    if (length <= 4) {
        const auto [level, run] = kShort[length][info / 2];
        return {signedLevel(info, level), run};
    }
    // Length 5 with info 17: the run is 8 % 8 = 0, the level 2 + 9 + 1 - 1 = 11, and the sign
    // makes it -11.
    const int run = info / 2 % 8;
    return {signedLevel(info, (1 << (length - 4)) + kLeast[run] + info / 16 - 1), run};
}

Level readChromaLevel(Codes& codes) {
    // For the four DC values of a chroma plane, so that a run of 3 is the longest.
    static constexpr Pair kShort[3][2] = {{}, {{1, 0}}, {{2, 0}, {1, 1}}};
    static constexpr int kLeast[4] = {2, 1, 0, 0};
    const auto [length, info] = codes.next();
    if (length == 0) return {};
    if (length <= 2) {
        const auto [level, run] = kShort[length][info / 2];
        return {signedLevel(info, level), run};
    }
    // Length 3 with info 0 gives run 0 and level 1 + 2 = 3, the next after the 2 of the short
    // codes.
    const int run = info / 2 % 4;
    return {signedLevel(info, (1 << (length - 3)) + kLeast[run] + info / 8), run};
}

// Calls put(position, level) until the block ends. False for one beyond the last position.
template <typename Read, typename Put>
bool readBlock(Codes& codes, Read read, int position, int last, Put put) {
    // The position given is the one before the first that may be filled: from -1, a run of 2 leads
    // to position 2. Even a full block has an end code, which must be read or the next block would
    // start with it.
    while (true) {
        const Level found = read(codes);
        // A code that couldn't be read also looks like an end; isSound tells the two apart.
        if (found.level == 0) return codes.isSound();
        position += found.run + 1;
        if (position > last) return false;
        put(position, found.level);
    }
}

// Products that don't fit into 16 bits wrap around instead of being limited.
std::int16_t wrapped(int value) { return static_cast<std::int16_t>(value); }

// In samples. Only for modes up to 7, so intra quarters must be sorted out before.
int sizeOf(int mode, bool isHeight) {
    static constexpr std::uint8_t kSizes[8][2] = {{8, 8}, {16, 16}, {16, 8}, {8, 16},
                                                  {8, 8}, {8, 4},   {4, 8},  {4, 4}};
    return kSizes[mode][isHeight];
}

}  // namespace

// A code is n zeros, a one and n bits of info: 00101 gives length 2 and info 1. On failure the
// position stays where it is and isSound_ becomes false.
Codes::Code Codes::next() {
    constexpr int kMostZeros = 16;
    const std::uint64_t bits = bitWindow(data_, at_);
    const int zeros = std::countl_zero(bits);
    // The limit of 16 comes first and keeps a code within 33 bits, so that the shifts below stay
    // in range.
    if (zeros > kMostZeros || at_ + static_cast<std::size_t>(2 * zeros + 1) > data_.size() * 8) {
        isSound_ = false;
        return {};
    }
    at_ += static_cast<std::size_t>(2 * zeros + 1);
    // Without zeros the second shift would be by 64 bits, which is undefined, hence the case of
    // its own.
    const int info = zeros == 0 ? 0 : static_cast<int>(bits << (zeros + 1) >> (64 - zeros));
    return {zeros, info};
}

// The zeros alone tell how long the next code would be. If the last three bits are zeros, it would
// take at least 7, so there is no more.
bool Codes::hasMore() const {
    const auto zeros = static_cast<std::size_t>(std::countl_zero(bitWindow(data_, at_)));
    return at_ + 2 * zeros + 1 <= data_.size() * 8;
}

// Nothing is above the first row, so all modes there start as -1. This happens only here.
MacroblockReader::MacroblockReader(std::span<const std::uint8_t> data, Field& field, int& qp)
    : codes_(data), field_(field), qp_(qp), above_(static_cast<std::size_t>(field.blocks()), -1) {}

bool MacroblockReader::read(int column, int row, Residual& residual) {
    column_ = column;
    row_ = row;
    Macroblock& mb = field_.macroblocks[static_cast<std::size_t>(row * field_.columns + column)];
    // The field may still hold the macroblock of an earlier picture. What isn't read below keeps
    // these defaults, such as Direct or an empty pattern.
    mb = {};
    mb.qp = static_cast<std::int8_t>(qp_);
    // The modes at the end of the row before are no neighbours of its first macroblock.
    if (column == 0) left_.fill(-1);
    // Within a run of skipped macroblocks no bits are needed, so the data may end before the run
    // does. At 0 a type has to follow.
    if (run_ <= 0 && !codes_.hasMore()) return false;
    if (!readType(mb)) return false;
    // readType sets run_ to -1 once it has read a type, and leaves it at 0 or more for a skipped
    // macroblock.
    const bool isSkipped = run_ >= 0;
    setReferences(mb);
    for (std::size_t i = 0; i < 4; ++i) {
        residual.intraModes[i + 1][0] = left_[i];
        residual.intraModes[0][i + 1] = above_[static_cast<std::size_t>(column) * 4 + i];
    }
    const bool hasIntraModes = mb.mode == Mode::Quarters || mb.mode == Mode::Intra4;
    if (hasIntraModes && !readIntraModes(mb, residual)) return false;
    // Comes before the return for skipped macroblocks, since they are neighbours too.
    keepIntraModes(mb, residual);
    // The residual of a skipped macroblock still has the coefficients of an earlier one; this flag
    // tells that they don't count.
    mb.hasResidual = !isSkipped;
    if (isSkipped) return true;
    if (mb.mode != Mode::Direct && !isIntra(mb.mode) && !readVectors(mb)) return false;
    // The values read on the way aren't checked one by one; a code that failed among them shows up
    // here.
    return readCoefficients(mb, residual) && codes_.isSound();
}

bool MacroblockReader::readType(Macroblock& mb) {
    const bool isPredicted = field_.type == PictureType::Predicted;
    int type = 0;
    if (field_.type == PictureType::Intra) {
        type = codes_.unsignedValue();
    } else {
        // A run of 2 is read once: the first macroblock leaves 1, the second 0, both skipped. The
        // third finds 0 and reads its type without another run, then -1 asks for a new one.
        if (run_ < 0) run_ = codes_.unsignedValue();
        if (run_ > 0) {
            --run_;
        } else {
            // In P pictures only skipped macroblocks have type 0, so code 0 means type 1 there. In
            // B pictures it is a Direct macroblock with coefficients.
            type = codes_.unsignedValue() + isPredicted;
            run_ = -1;
        }
    }

    const auto takeIntra = [&mb](int number) {
        if (number == 0) {
            mb.mode = Mode::Intra4;
            mb.modes.fill(Mode::IntraQuarter);
        } else {
            // Numbers 1 to 24 combine six patterns with four prediction modes: 14 has pattern 15
            // and mode 1. The modes of the quarters stay 0, so readLuma never takes these blocks
            // for those of two passes.
            if (number > 24) return false;
            mb.mode = Mode::Intra16;
            mb.pattern = kIntra16Patterns[(number - 1) / 4];
            mb.intraMode = static_cast<std::uint8_t>((number - 1) % 4);
        }
        mb.directions.fill(Direction::None);
        return true;
    };
    const auto takeParts = [&mb](int mode, int first, int second) {
        mb.mode = static_cast<std::uint8_t>(mode);
        mb.modes.fill(mb.mode);
        const auto one = static_cast<std::int8_t>(first), other = static_cast<std::int8_t>(second);
        // Quarters go from left to right, then down. With Columns the second direction is for
        // quarters 1 and 3, with Rows for 2 and 3.
        mb.directions = {one, mode == Mode::Columns ? other : one, mode == Mode::Rows ? other : one, other};
    };
    if (field_.type == PictureType::Intra) return takeIntra(type);
    if (type == 0) {
        mb.directions.fill(isPredicted ? Direction::Forward : Direction::Both);
        return true;
    }
    if (isPredicted) {
        // P pictures have parts at 1 to 3, in the order of Mode, quarters at 4 and 5, which are
        // read alike, and intra from 6 on.
        if (type > 5) return takeIntra(type - 6);
        if (type > 3) return readQuarters(mb);
        takeParts(type, Direction::Forward, Direction::Forward);
        return true;
    }
    if (type > 22) return takeIntra(type - 23);
    if (type == 22) return readQuarters(mb);
    if (type <= 3) {
        // Types 1, 2 and 3 are forward, backward and both, the values of Direction plus one.
        takeParts(Mode::Whole, type - 1, type - 1);
        return true;
    }
    static constexpr std::int8_t kDirections[9][2] = {{0, 0}, {1, 1}, {0, 1}, {1, 0}, {0, 2},
                                                      {1, 2}, {2, 0}, {2, 1}, {2, 2}};
    // Type 9 is entry 2, {0, 1}, and odd: the left column is predicted forward, the right one
    // backward.
    const auto [first, second] = kDirections[(type - 4) / 2];
    takeParts(type % 2 ? Mode::Columns : Mode::Rows, first, second);
    return true;
}

bool MacroblockReader::readQuarters(Macroblock& mb) {
    struct Kind {
        std::uint8_t mode;
        std::int8_t direction;
    };
    // The numbers are those of Mode and Direction. Only B pictures have a Direct quarter, as their
    // code 0.
    static constexpr Kind kPredicted[] = {{4, 0}, {5, 0}, {6, 0}, {7, 0}, {Mode::IntraQuarter, -1}};
    static constexpr Kind kBidirectional[] = {
        {0, 2}, {4, 0}, {4, 1}, {4, 2}, {5, 0}, {6, 0}, {5, 1},
        {6, 1}, {5, 2}, {6, 2}, {7, 0}, {7, 1}, {7, 2}, {Mode::IntraQuarter, -1}};
    const bool isPredicted = field_.type == PictureType::Predicted;
    const std::span<const Kind> kinds = isPredicted ? std::span<const Kind>(kPredicted) : kBidirectional;
    mb.mode = Mode::Quarters;
    for (std::size_t i = 0; i < 4; ++i) {
        const auto kind = static_cast<std::size_t>(codes_.unsignedValue());
        if (kind >= kinds.size()) return false;
        mb.modes[i] = kinds[kind].mode;
        mb.directions[i] = kinds[kind].direction;
    }
    return true;
}

// Marks which directions the blocks of the macroblock use, and forgets vectors of the field before.
void MacroblockReader::setReferences(const Macroblock& mb) {
    // Runs before any vector is read, because predict also looks at blocks of the same macroblock.
    const bool isPredicted = field_.type == PictureType::Predicted;
    for (int pass = 0; pass < 2; ++pass) {
        Motion& motion = field_.motion[static_cast<std::size_t>(pass)];
        // A direction without storage is left out.
        if (motion.vectors.empty()) continue;
        for (int block = 0; block < 16; ++block) {
            const auto quarter = static_cast<std::size_t>(block / 8 * 2 + block % 4 / 2);
            const bool isDirect =
                !isPredicted && (mb.mode == Mode::Direct || mb.modes[quarter] == Mode::Direct);
            // A skipped macroblock of a P picture counts as used, with a zero vector. Direct ones
            // of B pictures don't, so they give their neighbours no prediction.
            const bool isUsed =
                !isIntra(mb.mode) && !isDirect && Direction::has(mb.directions[quarter], pass);
            const auto at =
                static_cast<std::size_t>((row_ * 4 + block / 4) * field_.blocks() + column_ * 4 + block % 4);
            motion.references[at] = isUsed ? 0 : -1;
            motion.vectors[at] = {};
        }
    }
}

bool MacroblockReader::readIntraModes(const Macroblock& mb, Residual& residual) {
    auto& modes = residual.intraModes;
    // Above comes first, then left, each plus 1 for the -1 of a missing one. Above 1, left 0 and
    // rank 2 give kModes[2][1][2] = 4.
    const auto modeOf = [&modes](std::size_t x, std::size_t y, int rank) {
        return kModes[modes[y][x + 1] + 1][modes[y + 1][x] + 1][rank];
    };
    const auto readRanks = [this](Ranks& ranks) {
        const int word = codes_.unsignedValue();
        if (word > 35) return false;
        ranks = kRanks[word];
        return true;
    };
    Ranks ranks{};
    // One word for two quarters side by side. Each mode fills its 2x2 blocks, so that neighbours
    // can look it up as they would with small blocks.
    if (mb.mode == Mode::Intra4 && field_.hasLargeTransform) {
        for (std::size_t y = 0; y < 4; y += 2) {
            if (!readRanks(ranks)) return false;
            for (std::size_t x = 0; x < 4; x += 2) {
                const std::int8_t mode = modeOf(x, y, x == 0 ? ranks.first : ranks.second);
                modes[y + 1][x + 1] = modes[y + 1][x + 2] = modes[y + 2][x + 1] = modes[y + 2][x + 2] = mode;
            }
        }
        return true;
    }
    for (std::size_t quarter = 0; quarter < 4; ++quarter) {
        for (std::size_t line = 0; line < 2; ++line) {
            const std::size_t x = quarter % 2 * 2, y = quarter / 2 * 2 + line;
            if (mb.modes[quarter] != Mode::IntraQuarter) {
                // Inter quarters take no word, but the blocks beside and below them need a mode to
                // look at.
                modes[y + 1][x + 1] = modes[y + 1][x + 2] = 0;
                continue;
            }
            if (!readRanks(ranks)) return false;
            modes[y + 1][x + 1] = modeOf(x, y, ranks.first);
            // Depends on the mode stored just before, which is the left neighbour of this block.
            modes[y + 1][x + 2] = modeOf(x + 1, y, ranks.second);
        }
    }
    return true;
}

// For the neighbours. To them every other macroblock has mode 0.
void MacroblockReader::keepIntraModes(const Macroblock& mb, const Residual& residual) {
    // Without modes of its own the macroblock leaves old values in the residual, which must not be
    // passed on.
    const bool hasModes = mb.mode == Mode::Quarters || mb.mode == Mode::Intra4;
    // The right column is for the next macroblock, the bottom row for the one below.
    for (std::size_t i = 0; i < 4; ++i) {
        left_[i] = hasModes ? residual.intraModes[i + 1][4] : std::int8_t{0};
        above_[static_cast<std::size_t>(column_) * 4 + i] =
            hasModes ? residual.intraModes[4][i + 1] : std::int8_t{0};
    }
}

bool MacroblockReader::readVectors(const Macroblock& mb) {
    // All forward vectors come before the first backward one.
    const int passes = field_.type == PictureType::Predicted ? 1 : 2;
    for (int pass = 0; pass < passes; ++pass) {
        for (int quarter = 0; quarter < 4; ++quarter) {
            const int mode = mb.modes[static_cast<std::size_t>(quarter)];
            // Sorts out the intra quarters before sizeOf, whose table ends at mode 7.
            if (mode == Mode::Direct || mode == Mode::IntraQuarter) continue;
            if (!Direction::has(mb.directions[static_cast<std::size_t>(quarter)], pass)) continue;
            const int width = sizeOf(mode, false), height = sizeOf(mode, true);
            const int left = quarter % 2 * 8, top = quarter / 2 * 8;
            // A part that is larger than its quarter comes with the first one.
            if ((width == 16 && left > 0) || (height == 16 && top > 0)) continue;
            for (int y = top; y < top + 8; y += height)
                for (int x = left; x < left + 8; x += width)
                    if (!readVector(pass, x, y, width, height)) return false;
        }
    }
    return true;
}

bool MacroblockReader::readVector(int pass, int x, int y, int width, int height) {
    Motion& motion = field_.motion[static_cast<std::size_t>(pass)];
    // Uses the vectors of earlier parts, so each must be stored before the next is read. The
    // stream has the difference to the guess, x first.
    const Vector guess = predict(motion, x, y, width, height);
    const int vx = guess.x + codes_.signedValue(), vy = guess.y + codes_.signedValue();
    // As far as 32 samples outside the picture.
    const auto isNear = [](int v, int before, int behind) {
        // In quarter samples from the corner of the macroblock. In column 0 of a field 176 samples
        // wide, x may go from -128 to 4 * (176 + 32) = 832.
        return v >= -4 * before - 128 && v <= 4 * (behind + 32);
    };
    if (!isNear(vx, column_ * 16, (field_.columns - column_) * 16) ||
        !isNear(vy, row_ * 16, (field_.rows - row_) * 16))
        return false;
    const Vector vector{static_cast<std::int16_t>(vx), static_cast<std::int16_t>(vy)};
    // Each 4x4 block gets its copy, as prediction and the loop filter look vectors up by block.
    for (int line = y / 4; line < (y + height) / 4; ++line)
        std::fill_n(&motion.vectors[static_cast<std::size_t>((row_ * 4 + line) * field_.blocks() +
                                                             column_ * 4 + x / 4)],
                    width / 4, vector);
    return true;
}

Vector MacroblockReader::predict(const Motion& motion, int x, int y, int width, int height) const {
    struct Neighbour {
        bool isThere = false;
        int reference = -1;
        Vector vector{};
    };
    const auto at = [&](int px, int py, bool isDecoded = true) {
        // The shift rounds down, so that -1 becomes block -1, in the macroblock before. A division
        // would give 0, this one.
        const int column = column_ * 4 + (px >> 2), row = row_ * 4 + (py >> 2);
        if (!isDecoded || column < 0 || row < 0 || column >= field_.blocks()) return Neighbour{};
        const auto place = static_cast<std::size_t>(row * field_.blocks() + column);
        return Neighbour{true, motion.references[place], motion.vectors[place]};
    };
    const int right = x + width;
    // Whether the block above and to the right comes earlier in the stream. For a 4x4 block at (4,
    // 4) it lies in quarter 1, which is read later; setReferences may have marked it as used
    // already, with a zero vector that must not count.
    const bool isDecoded = y == 0 || (x >= 8 ? right != 16 : y == 8 ? width < 16 : right != 8);
    const Neighbour a = at(x - 1, y), b = at(x, y - 1);
    Neighbour c = at(right, y - 1, isDecoded);
    // The block above and to the left stands in for it.
    if (!c.isThere) c = at(x - 1, y - 1);

    const bool isA = a.reference == 0, isB = b.reference == 0, isC = c.reference == 0;
    // If just one neighbour uses this direction, its vector is taken as it is.
    if (isA + isB + isC == 1) return isA ? a.vector : isB ? b.vector : c.vector;
    // Halves prefer the neighbour on their own side: the left one takes a, the right one c. Below,
    // the upper half takes b and the lower one a.
    if (width == 8 && height == 16) {
        if (x == 0 && isA) return a.vector;
        if (x > 0 && isC) return c.vector;
    }
    if (width == 16 && height == 8) {
        if (y == 0 && isB) return b.vector;
        if (y > 0 && isA) return a.vector;
    }
    if (!b.isThere && !c.isThere) return a.vector;
    // By component, so the result needn't be the vector of any neighbour. For 4, -2 and 10 it is
    // 4. Missing neighbours count as zero.
    const auto median = [](int p, int q, int r) {
        return static_cast<std::int16_t>(std::max(std::min(p, q), std::min(std::max(p, q), r)));
    };
    return {median(a.vector.x, b.vector.x, c.vector.x), median(a.vector.y, b.vector.y, c.vector.y)};
}

bool MacroblockReader::readCoefficients(Macroblock& mb, Residual& residual) {
    // Intra16 already has its pattern from the type. Macroblocks with single intra quarters use
    // the table of the inter ones.
    if (mb.mode != Mode::Intra16) {
        const int code = codes_.unsignedValue();
        if (code > 47) return false;
        mb.pattern = mb.mode == Mode::Intra4 ? kIntraPatterns[code] : kInterPatterns[code];
    }
    // Intra16 has its DC values even with an empty pattern, so its change of QP' is always there.
    if (mb.pattern != 0 || mb.mode == Mode::Intra16) {
        const int change = codes_.signedValue();
        // Wraps within -8 to 39: 39 and a change of 1 give -8, -8 and -1 give 39. Adding 48 again
        // keeps the remainder of large negative changes from being negative. The result also holds
        // for the macroblocks that follow.
        qp_ = ((qp_ + change + 56) % 48 + 48) % 48 - 8;
        mb.qp = static_cast<std::int8_t>(qp_);
    }
    // Only coefficients other than zero are written, so the rest has to be cleared first.
    residual.blocks = {};
    if (field_.hasLargeTransform) residual.quarters = {};
    if (mb.mode == Mode::Intra16) {
        auto& blocks = residual.blocks;
        const auto put = [&blocks](int position, int level) {
            // A position here stands for a whole block, whose first coefficient gets the level.
            // Unlike the other coefficients it isn't scaled here.
            const int place = kScan4[position];  // of the block in the macroblock
            blocks[static_cast<std::size_t>(place)][0] = wrapped(level);
        };
        if (!readBlock(codes_, readLevel, -1, 15, put)) return false;
    }
    // Intra16 keeps its 4x4 blocks even in fields with the large transform.
    const bool isLarge = field_.hasLargeTransform && mb.mode != Mode::Intra16;
    return (isLarge ? readLargeLuma(mb, residual) : readLuma(mb, residual)) && readChroma(mb, residual);
}

bool MacroblockReader::readLuma(Macroblock& mb, Residual& residual) {
    // From the range of -8 to 39 to that of H.264, 4 to 51.
    const int qp = mb.qp + 12;
    for (int quarter = 0; quarter < 4; ++quarter) {
        if (!(mb.pattern >> quarter & 1)) continue;
        // mb.qp already includes the change read for this macroblock.
        const bool isDouble = mb.modes[static_cast<std::size_t>(quarter)] == Mode::IntraQuarter && mb.qp < 24;
        for (int i = 0; i < 4; ++i) {
            const int x = quarter % 2 * 2 + i % 2, y = quarter / 2 * 2 + i / 2;
            auto& block = residual.blocks[static_cast<std::size_t>(4 * y + x)];
            const auto put = [&](int place, int level) {
                block[static_cast<std::size_t>(place)] = wrapped(level * scale4(qp, place));
                // Marked only when a level is there; a pattern that has the quarter isn't enough
                // for the loop filter.
                mb.coded |= static_cast<std::uint16_t>(1 << (x + 4 * y));
            };
            if (!isDouble) {
                // The DC of Intra16 was read before, so its blocks begin at position 1 and leave
                // coefficient 0 alone.
                const int before = mb.mode == Mode::Intra16 ? 0 : -1;
                if (!readBlock(codes_, readLevel, before, 15,
                               [&](int position, int level) { put(kScan4[position], level); }))
                    return false;
                continue;
            }
            // Each pass has eight positions, its own scan and its own end code.
            for (int pass = 0; pass < 2; ++pass)
                if (!readBlock(codes_, readDoubleLevel, -1, 7,
                               [&](int position, int level) { put(kDoubleScan4[pass][position], level); }))
                    return false;
        }
    }
    return true;
}

bool MacroblockReader::readLargeLuma(Macroblock& mb, Residual& residual) {
    const int qp = mb.qp + 12;
    for (int quarter = 0; quarter < 4; ++quarter) {
        if (!(mb.pattern >> quarter & 1)) continue;
        const bool isDouble = mb.modes[static_cast<std::size_t>(quarter)] == Mode::IntraQuarter && mb.qp < 24;
        auto& block = residual.quarters[static_cast<std::size_t>(quarter)];
        // The 64 coefficients come as four groups of 16 places in the scan. Position 5 of group 2
        // is entry 37.
        for (int group = 0; group < 4; ++group) {
            const auto put = [&](int position, int level) {
                const int place = (isDouble ? kIntraScan8 : kInterScan8)[group * 16 + position];
                block[static_cast<std::size_t>(place)] = wrapped(scale8(qp, place, level));
            };
            if (!readBlock(codes_, isDouble ? readDoubleLevel : readLevel, -1, 15, put)) return false;
            // Goes on with positions 8 to 15 of the same group, after the first half has ended
            // with its own code.
            if (isDouble && !readBlock(codes_, readDoubleLevel, 7, 15, put)) return false;
        }
        // Marks the four blocks of the quarter, whatever levels were found: quarter 3 shifts by 10
        // and sets bits 10, 11, 14 and 15.
        mb.coded |= static_cast<std::uint16_t>(0x33 << (quarter % 2 * 2 + quarter / 2 * 8));
    }
    return true;
}

bool MacroblockReader::readChroma(const Macroblock& mb, Residual& residual) {
    // From 16 on there are DC values, from 32 on also the others. Chroma never marks coded blocks,
    // so the loop filter doesn't see its coefficients.
    if (mb.pattern < 16) return true;
    const int qp = chromaQuantizer(mb.qp + 12);
    // The DC values of both planes come before any other chroma coefficient, so the two loops
    // can't be merged.
    for (std::size_t plane = 0; plane < 2; ++plane) {
        std::array<int, 4> dc{};
        if (!readBlock(codes_, readChromaLevel, -1, 3, [&](int position, int level) {
                dc[static_cast<std::size_t>(position)] = wrapped(level * scale4(qp, 0));
            }))
            return false;
        auto* const blocks = &residual.blocks[16 + 4 * plane];
        // The 2x2 transform spreads the DC values over the four blocks: 10, 0, 0, 0 become 5 in
        // each of them.
        blocks[0][0] = wrapped((dc[0] + dc[1] + dc[2] + dc[3]) >> 1);
        blocks[1][0] = wrapped((dc[0] - dc[1] + dc[2] - dc[3]) >> 1);
        blocks[2][0] = wrapped((dc[0] + dc[1] - dc[2] - dc[3]) >> 1);
        blocks[3][0] = wrapped((dc[0] - dc[1] - dc[2] + dc[3]) >> 1);
    }
    if (mb.pattern < 32) return true;
    for (std::size_t i = 16; i < 24; ++i) {
        auto& block = residual.blocks[i];
        const auto put = [&](int position, int level) {
            const int place = kScan4[position];
            block[static_cast<std::size_t>(place)] = wrapped(level * scale4(qp, place));
        };
        // Begins at position 1, as coefficient 0 has its value from the transform above.
        if (!readBlock(codes_, readLevel, 0, 15, put)) return false;
    }
    return true;
}

}  // namespace codecs::h26l
