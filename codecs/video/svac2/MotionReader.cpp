/*
 * Reads how an inter block moves: its mode and, for a new vector, the difference from a predicted
 * one. Predictions come from neighbours that are already decoded and from the previous picture's
 * block at the same place. Search gathers them, Candidates keeps two and limits how far they point
 * out of the picture, and assign() turns the mode and the choice into vectors. The length of a
 * prediction also decides whether a precision bit is read, so a mistake in the search can put the
 * decoder out of step. Size, segment and references of the block must be set before.
 */
#include "codecs/video/svac2/MotionReader.h"

#include <cstdlib>
#include <initializer_list>

namespace codecs::svac2 {

namespace {

// The place of a neighbour, in units of 8x8 samples from a block's own.
struct Offset {
    std::int8_t row;
    std::int8_t column;
};

// Where vectors are looked for, by the size of the block; the best places first.
// clang-format off
constexpr std::array<std::array<Offset, 8>, 16> kNeighbours{{
    {{{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}}},  // 4x4
    {{{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}}},
    {{{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}}},
    {{{-1, 0}, {0, -1}, {-1, -1}, {-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {-2, -2}}},  // 8x8
    {{{0, -1}, {-1, 0}, {1, -1}, {-1, -1}, {0, -2}, {-2, 0}, {-2, -1}, {-1, -2}}},
    {{{-1, 0}, {0, -1}, {-1, 1}, {-1, -1}, {-2, 0}, {0, -2}, {-1, -2}, {-2, -1}}},
    {{{-1, 0}, {0, -1}, {-1, 1}, {1, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}}},  // 16x16
    {{{0, -1}, {-1, 0}, {2, -1}, {-1, -1}, {-1, 1}, {0, -3}, {-3, 0}, {-3, -3}}},
    {{{-1, 0}, {0, -1}, {-1, 2}, {-1, -1}, {1, -1}, {-3, 0}, {0, -3}, {-3, -3}}},
    {{{-1, 1}, {1, -1}, {-1, 2}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-3, -3}}},  // 32x32
    {{{0, -1}, {-1, 0}, {4, -1}, {-1, 2}, {-1, -1}, {0, -3}, {-3, 0}, {2, -1}}},
    {{{-1, 0}, {0, -1}, {-1, 4}, {2, -1}, {-1, -1}, {-3, 0}, {0, -3}, {-1, 2}}},
    {{{-1, 3}, {3, -1}, {-1, 4}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}}},  // 64x64
    {{{-1, 3}, {3, -1}, {-1, 4}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {6, -1}}},
    {{{-1, 3}, {3, -1}, {-1, 7}, {4, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}}},
    {{{-1, 3}, {3, -1}, {-1, 7}, {7, -1}, {-1, -1}, {-1, 0}, {0, -1}, {-1, 6}}},  // 128x128
}};
// clang-format on

// Null where it can't be used.
const ModeInfo* neighbourAt(const TileContext& tile, const Block& block, Offset offset) {
    const int row = block.row + offset.row, column = block.column + offset.column;
    // Columns are limited by the tile, rows only by the picture. This comes before at(), as
    // offsets reach three places back and the grid has room for one. A place that isn't decoded
    // yet gives null as well.
    if (row < 0 || row >= tile.picture.rows || column < tile.left || column >= tile.right) return nullptr;
    return tile.picture.modes.at(row, column);
}

constexpr int kWhole = -1;  // in place of the number of a part

// From `low` to `high`; where these are crossed, as beside a narrow picture, low numbers become `low`.
int limited(int value, int low, int high) { return value < low ? low : value > high ? high : value; }

// Up to two vectors from the neighbourhood, the better one first.
class Candidates {
public:
    // A place is 8 samples, so 64 units. Left and top are zero or negative; right and bottom are
    // what is left behind the block, negative where it reaches past the picture.
    Candidates(const TileContext& tile, const Block& block)
        : width_(64 * widthIn8(block.size)),
          height_(64 * heightIn8(block.size)),
          left_(-64 * block.column),
          top_(-64 * block.row),
          right_(64 * (tile.picture.columns - block.column) - width_),
          bottom_(64 * (tile.picture.rows - block.row) - height_) {}

    bool isFull() const { return count == 2; }
    // Limits first and compares then, so vectors that differ only beyond the limit count as one.
    // When two are held, more are ignored.
    void add(Vector vector) {
        if (isFull()) return;
        // Lets the block lie wholly outside and 8 samples further. For 16x16 at column 2, x = -400
        // becomes -128 - 192 = -320.
        vector = within(vector, width_ + 64, height_ + 64);
        if (count == 1 && vector == vectors[0]) return;
        vectors[static_cast<std::size_t>(count++)] = vector;
    }
    void end() {
        // The final limit is tighter, 16 samples over the edge: the -320 becomes -256. Entries
        // that weren't filled are limited too, so a zero can change: for 64x64 at column 9 of 10,
        // right_ is -448 and x = 0 becomes -320.
        for (Vector& vector : vectors) vector = within(vector, 128, 128);
    }
    // Fills up with what was found further away.
    void complete(const Candidates& far) {
        // A vector found near stays first; the second must be unlike it. With A here and A, B
        // there, the result is A, B. `count` isn't brought up to date.
        if (isFull() || far.count == 0) return;
        if (count == 0) {
            vectors = far.vectors;
        } else if (far.vectors[0] != vectors[0]) {
            vectors[1] = far.vectors[0];
        } else if (far.vectors[1] != vectors[0]) {
            vectors[1] = far.vectors[1];
        }
    }

    std::array<Vector, 2> vectors{};
    int count = 0;

private:
    Vector within(Vector vector, int marginX, int marginY) const {
        return {static_cast<std::int16_t>(limited(vector.x, left_ - marginX, right_ + marginX)),
                static_cast<std::int16_t>(limited(vector.y, top_ - marginY, bottom_ + marginY))};
    }

    int width_, height_;  // in 1/8 sample, as all that follows: distances to the picture's edges
    int left_, top_, right_, bottom_;
};

// What a neighbour knows of one kind of reference.
class Search {
public:
    Search(const TileContext& tile, const Block& block, int kind)
        : tile_(tile), block_(block), kind_(kind), offsets_(kNeighbours[block.info.size]) {}

    // The two nearest neighbours. For a part of the block, the parts beside it count.
    Candidates near(int part) const {
        Candidates found(tile_, block_);
        for (std::size_t i = 0; i < 2; ++i) {
            const ModeInfo* const neighbour = neighbourAt(tile_, block_, offsets_[i]);
            if (neighbour) addSame(*neighbour, vectorsBeside(*neighbour, part, offsets_[i]), found);
        }
        found.end();
        return found;
    }
    // All others, then vectors to other references.
    Candidates far() const {
        Candidates found(tile_, block_);
        // The two nearest don't count as neighbours here: other references are tried only if one
        // of the further places has a block.
        addFar(found, false);
        return found;
    }
    Candidates all() const {
        // One list for all places, so a vector met again further away doesn't take the second
        // entry.
        Candidates found(tile_, block_);
        bool hasNeighbour = false;
        for (std::size_t i = 0; i < 2; ++i) {
            const ModeInfo* const neighbour = neighbourAt(tile_, block_, offsets_[i]);
            if (!neighbour) continue;
            hasNeighbour = true;
            addSame(*neighbour, neighbour->vectors, found);
        }
        addFar(found, hasNeighbour);
        return found;
    }

private:
    static const std::array<Vector, 2>& vectorsBeside(const ModeInfo& neighbour, int part, Offset offset) {
        // kWhole must be sorted out before the arithmetic below, which is for parts 0 to 3.
        if (part == kWhole || !neighbour.hasParts()) return neighbour.vectors;
        // Above, the lower parts 2 and 3 touch the block; at the left, the right ones, 1 and 3.
        // Part 2 sees part 2 above and part 3 at the left.
        const int beside = offset.column == 0 ? 2 + part % 2 : 1 + part / 2 * 2;
        return neighbour.parts[static_cast<std::size_t>(beside)].vectors;
    }

    void addSame(const ModeInfo& neighbour, const std::array<Vector, 2>& vectors, Candidates& found) const {
        // A neighbour gives one vector at most, from its first reference of this kind. An intra
        // one has 0 and -1 there and gives none.
        for (std::size_t i = 0; i < 2; ++i) {
            if (neighbour.references[i] != kind_) continue;
            found.add(vectors[i]);
            return;
        }
    }

    void addOther(const ModeInfo& neighbour, std::size_t which, Candidates& found) const {
        const int kind = neighbour.references[which];
        // Also drops the -1 of a missing second reference, which must not become an index.
        if (kind <= ModeInfo::kIntra || kind == kind_) return;
        Vector vector = neighbour.vectors[which];
        const auto& isBackward = tile_.picture.header.isBackward;
        // Where just one of the two references is backward, the motion is turned round: (16, -8)
        // becomes (-16, 8).
        if (isBackward[static_cast<std::size_t>(kind)] != isBackward[static_cast<std::size_t>(kind_)])
            vector = {static_cast<std::int16_t>(-vector.x), static_cast<std::int16_t>(-vector.y)};
        found.add(vector);
    }

    void addFar(Candidates& found, bool hasNeighbour) const {
        // The order is the ranking: further neighbours with the same reference, the previous
        // picture's block, neighbours with other references, then the previous block's other
        // references.
        for (std::size_t i = 2; i < offsets_.size() && !found.isFull(); ++i) {
            const ModeInfo* const neighbour = neighbourAt(tile_, block_, offsets_[i]);
            if (!neighbour) continue;
            hasNeighbour = true;
            addSame(*neighbour, neighbour->vectors, found);
        }
        const ModeInfo* const previous =
            tile_.previousModes ? tile_.previousModes->at(block_.row, block_.column) : nullptr;
        if (previous) addSame(*previous, previous->vectors, found);
        // Starts from 0 again, since the two nearest have been asked only for the same reference.
        for (std::size_t i = 0; hasNeighbour && i < offsets_.size() && !found.isFull(); ++i) {
            const ModeInfo* const neighbour = neighbourAt(tile_, block_, offsets_[i]);
            if (!neighbour || !neighbour->isInter()) continue;
            addOther(*neighbour, 0, found);
            addOther(*neighbour, 1, found);
        }
        if (previous) {
            addOther(*previous, 0, found);
            // Compared as stored, before a sign is turned: equal vectors to references in opposite
            // directions give one candidate here, but can give two in the loop above.
            if (previous->vectors[0] != previous->vectors[1]) addOther(*previous, 1, found);
        }
        found.end();
    }

    const TileContext& tile_;
    const Block& block_;
    const int kind_;
    const std::array<Offset, 8>& offsets_;
};

// Less than 8 samples in both directions: 63 is short, 64 isn't.
bool isShort(Vector vector) { return std::abs(vector.x) < 64 && std::abs(vector.y) < 64; }

// Odd values are eighths of a sample and stay only in short vectors of a precise picture.
// Otherwise they go one step towards zero: 7 becomes 6 and -7 becomes -6.
void lowerPrecision(Vector& vector, bool isPrecise) {
    if (isPrecise && isShort(vector)) return;
    for (std::int16_t* const value : {&vector.x, &vector.y})
        if (*value % 2 != 0) *value = static_cast<std::int16_t>(*value + (*value > 0 ? -1 : 1));
}

int readFraction(ArithmeticDecoder& decoder, const std::array<std::uint8_t, 3>& probabilities) {
    // In quarters of a sample; 3 needs no 0 to end it.
    int fraction = 0;
    while (fraction < 3 && decoder.read(probabilities[static_cast<std::size_t>(fraction)])) ++fraction;
    return fraction;
}

// Ten nodes lead to eleven classes, the small ones by short codes. Class 5 reads nodes 0, 1, 2, 4
// and 5 as 1, 1, 1, 0, 1.
int readClass(ArithmeticDecoder& decoder, const std::array<std::uint8_t, 10>& probabilities) {
    const auto read = [&](std::size_t node) { return decoder.read(probabilities[node]); };
    if (!read(0)) return 0;
    if (!read(1)) return 1;
    if (!read(2)) return read(3) ? 3 : 2;
    if (!read(4)) return read(5) ? 5 : 4;
    if (!read(6)) return 6;
    if (!read(7)) return read(8) ? 8 : 7;
    return read(9) ? 10 : 9;
}

// The class gives a range, the other bits the place in it. Class 0 covers 1 to 16, class 1 covers
// 17 to 32, and each later one is twice as wide as the one before, up to 16384 in class 10.
int readDifference(ArithmeticDecoder& decoder, const Probabilities::VectorComponent& component,
                   bool isPrecise) {
    const bool isNegative = decoder.read(component.sign);
    const int size = readClass(decoder, component.classes);
    int whole = 0, fraction = 0;
    if (size == 0) {
        whole = decoder.read(component.smallWhole) ? 1 : 0;
        fraction = readFraction(decoder, component.smallFraction[static_cast<std::size_t>(whole)]);
    } else {
        // The lowest bit comes first, and a class has as many bits as its number.
        for (int bit = 0; bit < size; ++bit)
            if (decoder.read(component.bits[static_cast<std::size_t>(bit)])) whole |= 1 << bit;
        fraction = readFraction(decoder, component.fraction);
    }
    // Without precision the last bit isn't read and counts as 1. With the 1 added below the
    // magnitude is then even, so an even start gives an even vector.
    const bool isOdd = !isPrecise || decoder.read(size == 0 ? component.smallPrecise : component.precise);
    const int base = size == 0 ? 0 : 2 << (size + 2);
    // The added 1 rules out a difference of 0, as `joint` already tells which components change.
    // Class 2 with whole 3, fraction 1 and no odd bit gives 32 + 24 + 2 + 1 = 59.
    const int magnitude = base + (whole << 3 | fraction << 1 | (isOdd ? 1 : 0)) + 1;
    return isNegative ? -magnitude : magnitude;
}

// A new vector starts from another one. False: it is longer than allowed, though it counts as it is.
bool readVector(TileContext& tile, const Block& block, Vector from, Vector& vector) {
    ArithmeticDecoder& decoder = tile.decoder;
    const Probabilities& probabilities = tile.probabilities;
    // The vector it starts from decides on precision, since the result isn't known yet.
    const bool isPrecise = tile.picture.header.hasPreciseVectors && isShort(from);
    const bool canBeZero = block.info.hasParts() || block.info.isCompound();
    // With 3 neither component differs. A whole block with one reference can't have that, and its
    // 2 needs no 0 to end it.
    const int last = canBeZero ? 3 : 2;
    int joint = 0;  // 0: both components differ, 1: only x, 2: only y
    while (joint < last && decoder.read(probabilities.joints[static_cast<std::size_t>(joint)])) ++joint;
    // y is coded before x, so these two lines can't change places.
    const int y = joint == 0 || joint == 2 ? readDifference(decoder, probabilities.vector[0], isPrecise) : 0;
    const int x = joint <= 1 ? readDifference(decoder, probabilities.vector[1], isPrecise) : 0;
    vector = {static_cast<std::int16_t>(from.x + x), static_cast<std::int16_t>(from.y + y)};
    // Tests the sums as int, because the 16 bits of the vector could hide an overflow.
    const auto isAllowed = [](int value) { return value >= -16383 && value <= 16382; };
    return isAllowed(from.x + x) && isAllowed(from.y + y);
}

using ModeProbabilities = std::array<std::uint8_t, 3>;

// The codes are 0 for zero, 10 for nearest, 110 for near and 111 for new.
Mode readMode(ArithmeticDecoder& decoder, const ModeProbabilities& probabilities) {
    if (!decoder.read(probabilities[0])) return ModeZero;
    if (!decoder.read(probabilities[1])) return ModeNearest;
    return decoder.read(probabilities[2]) ? ModeNew : ModeNear;
}

std::size_t modeContext(const TileContext& tile, const Block& block) {
    // By how the two nearest neighbours are coded. Sums of two that aren't here can't occur.
    constexpr std::array<std::uint8_t, 19> kContexts{2, 3, 4, 1, 3, 0, 0, 0, 0, 5, 5, 0, 5, 0, 0, 0, 0, 0, 6};
    // The weights keep unlike pairs apart: intra and new make 10, which is context 5, and two
    // intra ones make 18, the last entry. A missing neighbour counts as 0, like nearest and near.
    std::size_t sum = 0;
    for (std::size_t i = 0; i < 2; ++i) {
        const ModeInfo* const neighbour = neighbourAt(tile, block, kNeighbours[block.info.size][i]);
        if (!neighbour) continue;
        sum += !neighbour->isInter()         ? 9
               : neighbour->mode == ModeZero ? 3
               : neighbour->mode == ModeNew  ? 1
                                             : 0;
    }
    return kContexts[sum];
}

// Keeps loops from using a second reference of -1 as a kind.
std::size_t referencesOf(const ModeInfo& info) { return info.isCompound() ? 2 : 1; }

// By reference of the block.
struct Choice {
    std::array<Vector, 2> nearest{};
    std::array<Vector, 2> near{};
};

bool assign(TileContext& tile, const Block& block, Mode mode, const Choice& choice,
            const std::array<Vector, 2>& start, std::array<Vector, 2>& vectors) {
    bool isAllowed = true;
    // ModeZero matches none of the tests below and leaves these zeros, as does the second vector
    // of a block with one reference.
    vectors = {};
    for (std::size_t i = 0; i < referencesOf(block.info); ++i) {
        if (mode == ModeNearest) vectors[i] = choice.nearest[i];
        if (mode == ModeNear) vectors[i] = choice.near[i];
        // readVector() stands before the && so that the second vector is read even if the first is
        // too long; otherwise the decoder would be out of step.
        if (mode == ModeNew) isAllowed = readVector(tile, block, start[i], vectors[i]) && isAllowed;
    }
    return isAllowed;
}

// What a part can take from the neighbourhood and from the parts before it.
void chooseForPart(const TileContext& tile, const Block& block, int part, std::size_t which,
                   const Candidates& far, Choice& choice) {
    // These vectors keep their eighths: lowerPrecision() is for whole blocks and for the start of
    // new vectors.
    Candidates found = Search(tile, block, block.info.references[which]).near(part);
    found.complete(far);
    const auto other = [&](std::size_t index) { return block.info.parts[index].vectors[which]; };
    const auto firstUnlike = [](Vector nearest, std::initializer_list<Vector> vectors) {
        for (const Vector vector : vectors)
            if (vector != nearest) return vector;
        return Vector{};
    };
    Vector& nearest = choice.nearest[which];
    Vector& near = choice.near[which];
    if (part == 0) {
        nearest = found.vectors[0];
        near = found.vectors[1];
    } else if (part < 3) {
        // Part 0 lies left of part 1 and above part 2.
        nearest = other(0);
        near = firstUnlike(nearest, {found.vectors[0], found.vectors[1]});
    } else {
        // Coded only in 4x4, where the other three are known by now: the left one is nearest, then
        // come the one above and the corner.
        nearest = other(2);
        near = firstUnlike(nearest, {other(1), other(0), found.vectors[0], found.vectors[1]});
    }
}

void readParts(TileContext& tile, Block& block, const ModeProbabilities& modes) {
    ModeInfo& info = block.info;
    std::array<Vector, 2> start{};
    // Searched once for each reference, since the further places don't depend on the part.
    std::array<Candidates, 2> far{Candidates(tile, block), Candidates(tile, block)};
    for (std::size_t i = 0; i < referencesOf(info); ++i) {
        const Search search(tile, block, info.references[i]);
        far[i] = search.far();
        Candidates found = search.near(kWhole);
        found.complete(far[i]);
        // New vectors of all parts start from this one, not from what chooseForPart() finds for
        // the part.
        lowerPrecision(found.vectors[0], tile.picture.header.hasPreciseVectors);
        start[i] = found.vectors[0];
    }
    for (int number = 0; number < 4; ++number) {
        if (!info.isCoded(number)) continue;
        ModeInfo::Part& part = info.parts[static_cast<std::size_t>(number)];
        info.mode = part.mode = readMode(tile.decoder, modes);
        Choice choice;
        if (part.mode == ModeNearest || part.mode == ModeNear)
            for (std::size_t i = 0; i < referencesOf(info); ++i)
                chooseForPart(tile, block, number, i, far[i], choice);
        if (!assign(tile, block, static_cast<Mode>(part.mode), choice, start, part.vectors)) {
            tile.messages.tell("mv error");  // the others aren't coded
            break;
        }
        // Without this, parts[3], which gives the block its vectors below, would stay unset for
        // 4x8 and 8x4.
        info.spread(number);
    }
    info.vectors = info.parts[3].vectors;
}

}  // namespace

void readMotion(TileContext& tile, Block& block) {
    ModeInfo& info = block.info;
    const auto& modes = tile.probabilities.interMode[modeContext(tile, block)];
    const bool isStill = tile.picture.header.segmentation.has(info.segment, Segmentation::Skip);
    if (info.hasParts()) {
        // A segment that skips goes with whole blocks without motion, so parts in it mark the tile
        // as damaged. They are read all the same.
        tile.isDamaged |= isStill;
        readParts(tile, block, modes);
        return;
    }
    const Mode mode = isStill ? ModeZero : readMode(tile.decoder, modes);
    info.mode = mode;
    Choice choice;
    // ModeNew needs the search as well: its difference is added to the nearest vector, after that
    // has been lowered.
    for (std::size_t i = 0; mode != ModeZero && i < referencesOf(info); ++i) {
        Candidates found = Search(tile, block, info.references[i]).all();
        for (Vector& vector : found.vectors) lowerPrecision(vector, tile.picture.header.hasPreciseVectors);
        choice.nearest[i] = found.vectors[0];
        choice.near[i] = found.vectors[1];
    }
    // A vector that is too long is reported and kept; it doesn't mark the tile as damaged.
    if (!assign(tile, block, mode, choice, choice.nearest, info.vectors)) tile.messages.tell("mv error");
}

}  // namespace codecs::svac2
