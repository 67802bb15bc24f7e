/*
 * Makes up coded pictures for tests, macroblock by macroblock, and keeps both the syntax to be
 * written and the samples that should come out of decoding it. Choices come from random draws or,
 * when the task has a source picture, partly from how close a prediction gets to it. After
 * construction, beginSlice comes before the macroblocks of a slice, code or leaveOut handles each
 * address in coding order, and finish smooths the edges and hands over the picture. The current
 * macroblock, the running quantiser and the motion cache are shared state that enter,
 * closeMacroblock and loadMotion keep in step. Prediction reads samples that are not smoothed yet,
 * which is why smoothing waits until the end.
 */
#include "codecs/video/svac/tests/PictureCoder.h"

#include <cstdlib>
#include <limits>

namespace svactest {
namespace {

constexpr int kEntry[4] = {5, 6, 9, 10};  // of the macroblock's own blocks in the motion cache
constexpr int kMissing = -1;

// Modes as the stream tells them, by what is missing.
constexpr int kLumaWithoutLeft[8] = {0, -1, 6, -1, -1, 7, 6, 7};
// Looked up with what the table for a missing left gives, so it also has places for 5 to 7, which
// the stream does not tell.
constexpr int kLumaWithoutTop[8] = {-1, 1, 5, -1, -1, 5, 7, 7};
constexpr int kChromaWithoutLeft[7] = {5, -1, 2, -1, 6, 5, 6};
constexpr int kChromaWithoutTop[7] = {4, 1, -1, -1, 4, 6, 6};

// The left is settled first and its result goes through the table for the top. Luma mode 2 without
// either neighbour becomes 6 and then 7. The check for kMissing keeps -1 from being used as an
// index.
int available(int mode, const int* withoutLeft, bool left, const int* withoutTop, bool top) {
    if (!left) mode = withoutLeft[mode];
    if (!top && mode != kMissing) mode = withoutTop[mode];
    return mode;
}

struct Offset {
    int x;
    int y;
};

// Blocks of 4 are numbered inside their quarter, quarter by quarter: index 6 is the third block of
// quarter 1, at (8, 4).
Offset lumaOffset(int index, int size) {
    if (size == 8) return {8 * (index & 1), 8 * (index >> 1)};
    const Offset group = lumaOffset(index / 4, 8);
    return {group.x + 4 * (index & 1), group.y + 4 * (index >> 1 & 1)};
}

// The reverse of lumaOffset: (8, 4) with size 4 lies in quarter 1 and gives 4 + 0 + 2 = 6.
int lumaIndex(int x, int y, int size) {
    const int group = x / 8 + 2 * (y / 8);
    return size == 8 ? group : 4 * group + x / 4 % 2 + 2 * (y / 4 % 2);
}

// Which lists the partitions of types 11 to 28 use.
constexpr int kPartitionUses[9][2] = {
    {subForward, subForward},   {subBackward, subBackward},  {subForward, subBackward},
    {subBackward, subForward},  {subForward, subSymmetric},  {subBackward, subSymmetric},
    {subSymmetric, subForward}, {subSymmetric, subBackward}, {subSymmetric, subSymmetric}};

// As vectors are kept. P slices of B pictures can be far from their reference.
int inSixteenBits(std::int64_t value) { return static_cast<std::int16_t>(value); }

// Vectors count quarters, so a distance of 4 is one whole sample.
bool differ(const Motion& a, const Motion& b) {
    return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= 4 || a.reference != b.reference;
}

}  // namespace

PictureCoder::PictureCoder(const PictureTask& task, int columns, int rows, Chroma chroma, int depth,
                           std::mt19937& random)
    : task_(task), columns_(columns), rows_(rows), random_(random), out_(std::make_shared<CodedPicture>()) {
    out_->kind = task.kind;
    out_->number = task.number;
    out_->distance = task.distance;
    slice_.kind = PictureKind::p;  // B pictures don't need these
    // The inverse distances have 14 bits of fraction and serve directBlock when this picture is
    // the newer reference of a later one. A distance of 3 gives 5461, and no distance gives 0
    // instead of a division by zero.
    for (int i = 0; i < 2; ++i) out_->inverse[i] = distanceOf(i) == 0 ? 0 : 16384 / distanceOf(i);
    out_->samples = Picture(16 * columns, 16 * rows, chroma, depth);
    out_->macroblocks.resize(static_cast<std::size_t>(columns) * rows);
}

// The running quantiser starts anew with each slice, since the first difference in the slice
// counts from here.
void PictureCoder::beginSlice(const SliceTask& slice) {
    slice_ = slice;
    quantiser_ = slice.quantiser;
}

// Makes the address current and must run before anything that asks for neighbours. The test for
// the first macroblock of a slice looks at the last address in order_, so it has to come before
// the new one is added.
void PictureCoder::enter(int address, int region) {
    opens_ = order_.empty() || out_->macroblocks[order_.back()].slice != slice_.number;
    order_.push_back(address);
    column_ = address % columns_;
    row_ = address / columns_;
    mb_ = &out_->macroblocks[address];
    mb_->slice = slice_.number;
    mb_->region = region;
    mb_->offsetA = slice_.offsetA;
    mb_->offsetB = slice_.offsetB;
    mb_->quantiser = quantiser_;
    // Mode 2 is what later blocks read from a macroblock that tells no intra modes.
    mb_->modes.fill(2);
}

// Returns null for a neighbour that must not be used. Rows below the picture are not checked, as
// callers ask for the same row or the one above.
const Macroblock* PictureCoder::neighbour(int dx, int dy) const {
    const int column = column_ + dx;
    const int row = row_ + dy;
    if (column < 0 || row < 0 || column >= columns_) return nullptr;
    const Macroblock& other = out_->macroblocks[row * columns_ + column];
    // Inside a region all slices count, outside them only the own one.
    const bool coded = mb_->region < 0 ? other.slice == mb_->slice : other.slice >= 0;
    return coded && other.region == mb_->region ? &other : nullptr;
}

MacroblockSyntax PictureCoder::code(int address, int region) {
    enter(address, region);
    MacroblockSyntax syntax;
    syntax.picture = slice_.kind;
    syntax.chroma = out_->samples.chroma;
    syntax.field = task_.field;
    const Macroblock* left = neighbour(-1, 0);
    const Macroblock* top = neighbour(0, -1);
    for (const Macroblock* each : {left, top}) {
        if (!each) continue;
        // Both sums run from 0 to 2 and describe the surroundings for the writer, not this
        // macroblock.
        syntax.besideMoving += each->type != bDirect && each->type != bSkip;
        syntax.besideChromaModes += each->chromaMode != 0;
    }
    if (left) syntax.leftPattern = left->pattern;
    if (top) syntax.topPattern = top->pattern;

    mb_->type = syntax.type = chooseType();
    if (isSkipped(syntax.type)) {
        // A skipped macroblock gets its whole prediction here. With a source it stays skipped if
        // the sum over 256 samples is below 256, less than one per sample on average.
        codeInter(syntax);
        // A source is followed closely: only where the prediction is as good as a coded block.
        if (!task_.source || mismatch(0, 16 * column_, 16 * row_, 16, {}) < 256) return syntax;
        // The macroblock is then coded afresh under the new type. That works because the skipped
        // types add no references or vectors to the syntax, and the second prediction overwrites
        // the first.
        mb_->type = syntax.type = slice_.kind == PictureKind::p ? p16x16 : bDirect;
    }
    // The quantiser must be known before any block is coded, as levels are scaled by it.
    chooseQuantiser();
    // Intra macroblocks add the residual block by block, because the next block is predicted from
    // the finished one. Inter prediction is independent of that and is done as a whole first.
    if (isIntra(syntax.type)) {
        codeIntra(syntax);
    } else {
        codeInter(syntax);
        codeResidual(syntax);
    }
    // Comes last because whether a quantiser difference is told depends on the finished pattern.
    closeMacroblock(syntax);
    return syntax;
}

void PictureCoder::leaveOut(int address, int region) {
    enter(address, region);
    if (slice_.kind == PictureKind::i) {
        mb_->type = intra8x8;
        predictFromSmaller();
        return;
    }
    MacroblockSyntax nothing;
    mb_->type = nothing.type = slice_.kind == PictureKind::p ? pSkip : bSkip;
    codeInter(nothing);
}

// Most of a picture stays, or moves in large pieces.
int PictureCoder::chooseUsualType() {
    // One number in 0 to 99 decides: below 3 is intra, up to 64 skipped, up to 84 not split, and
    // the remaining 15 are split. The draws rely on related types having consecutive numbers.
    const int kind = draw(100);
    if (slice_.kind == PictureKind::i || kind < 3) return draw(2);
    const bool isP = slice_.kind == PictureKind::p;
    if (kind < 65) return isP ? pSkip : bSkip;
    if (kind < 85) return isP ? p16x16 : bDirect + draw(4);
    return isP ? p16x8 + draw(3) : bPartitions + draw(b8x8 - bPartitions + 1);
}

int PictureCoder::chooseType() {
    if (task_.usual) return chooseUsualType();
    const int intra = task_.arithmetic ? draw(2) : intra8x8;  // codes for 4×4 blocks exist only there
    // Intra is rarer with a source, 5 in 100 instead of 15.
    if (slice_.kind == PictureKind::i || chance(task_.source ? 5 : 15)) return intra;
    if (slice_.kind == PictureKind::p) return chance(25) ? pSkip : p16x16 + draw(4);
    return chance(25) ? bSkip : bDirect + draw(b8x8 - bDirect + 1);
}

// Without a new choice the macroblock keeps the running value that enter gave it. The highest
// quantiser is 55 with 8 bits and 69 with 10.
void PictureCoder::chooseQuantiser() {
    if (slice_.fixedQuantiser) return;
    const int highest = 55 + 7 * (out_->samples.depth - 8);
    if (task_.source) {
        // Counts from the quantiser of the slice and not the running one, so the small steps down
        // do not add up.
        mb_->quantiser = std::max(0, slice_.quantiser - draw(3));
    } else if (chance(20)) {
        mb_->quantiser = std::clamp(quantiser_ + draw(21) - 10, 0, highest);
    } else if (chance(3)) {
        mb_->quantiser = draw(highest + 1);
    }
}

void PictureCoder::closeMacroblock(MacroblockSyntax& syntax) {
    mb_->pattern = syntax.pattern;
    if (syntax.pattern == 0) {
        // With an empty pattern no difference is told, so the choice made earlier has to be
        // undone. Smoothing reads this value later and would otherwise use a quantiser the stream
        // does not hold.
        mb_->quantiser = quantiser_;
        return;
    }
    if (!slice_.fixedQuantiser) {
        int delta = mb_->quantiser - quantiser_;
        // The long way round: beyond either end the count begins anew.
        const int highest = 55 + 7 * (out_->samples.depth - 8);
        // From 50 to 5 the difference is -45 and the way round +11; with 8 bits 61 lies beyond 55,
        // so both mean the same. With 10 bits, 60 to 10 would give +6 and 66, which is a valid
        // quantiser of its own, so isBeyond rules it out.
        const int around = delta < 0 ? delta + 56 : delta - 56;
        const bool isBeyond = quantiser_ + around < 0 || quantiser_ + around > highest;
        if (!task_.source && isBeyond && chance(3)) delta = around;
        syntax.quantiserDelta = delta;
    }
    quantiser_ = mb_->quantiser;
}

// ---- Intra macroblocks

void PictureCoder::codeIntra(MacroblockSyntax& syntax) {
    for (BlockMotion& block : mb_->motion) {
        // Reference -2 marks a block that exists but does not move. It differs from -1, at which
        // predict turns to the upper left neighbour instead.
        for (Motion& list : block) list = {0, 0, -2, {}};
    }
    if (task_.smaller) syntax.fromSmaller = chance(50);
    const bool fromSmaller = syntax.fromSmaller.value_or(false);
    // The whole macroblock is predicted at once, so the blocks that follow tell no modes and add
    // only their residual.
    if (fromSmaller) predictFromSmaller();
    const int size = syntax.type == intra4x4 ? 4 : 8;
    for (int i = 0; i < 256 / (size * size); ++i) codeLumaBlock(syntax, i, size);
    if (syntax.chroma == Chroma::none) return;
    if (!fromSmaller) codeChromaModes(syntax);
    codeChromaBlocks(syntax);
}

// Predicts, tells the mode, then adds the residual, in coding order. When the prediction came from
// the smaller picture, the expected mode is still noted for later blocks.
void PictureCoder::codeLumaBlock(MacroblockSyntax& syntax, int index, int size) {
    const Offset at = lumaOffset(index, size);
    const int x = 16 * column_ + at.x;
    const int y = 16 * row_ + at.y;
    const int expected = predictedMode(at.x / 4, at.y / 4);
    int mode = expected;
    if (!syntax.fromSmaller.value_or(false)) {
        const int rightX = at.x + size;
        const int aboveY = at.y - 1;
        // Above the macroblock the neighbour there decides, or the upper right one once the block
        // ends at 16. Inside, the samples exist only if their block has a lower index: block 2 of
        // size 4 can use block 1, while block 3 would need block 4 and cannot.
        const bool topRight = aboveY < 0 ? neighbour(rightX == 16, -1) != nullptr
                                         : rightX < 16 && lumaIndex(rightX, aboveY, size) < index;
        const Edges seen = edges(out_->samples.planes[0], x, y, size, 16, 16, topRight);
        mode = chooseLumaMode(seen, at.x, at.y, size);
        const int slot = available(mode, kLumaWithoutLeft, at.x > 0 || neighbour(-1, 0), kLumaWithoutTop,
                                   at.y > 0 || neighbour(0, -1));
        store(0, x, y, size, predictLuma(slot, seen, size, out_->samples.depth));
        // The expected mode needs just the flag. Otherwise higher modes move down by one to close
        // the gap: with 2 expected, mode 3 is told as 2 and mode 1 as 1.
        syntax.lumaModes.push_back({mode == expected, mode > expected ? mode - 1 : mode});
    }
    // Modes are kept per 4 x 4 block, so one of size 8 fills four places. It is the mode as told,
    // not the slot that replaced it at a border.
    for (int j = 0; j < size / 4; ++j) {
        for (int i = 0; i < size / 4; ++i) mb_->modes[4 * (at.y / 4 + j) + at.x / 4 + i] = mode;
    }
    const bool coded = codeBlock(syntax, 0, x, y, size);
    if (size == 8) {
        syntax.pattern |= coded << index;
    } else {
        syntax.subPatterns[index / 4] |= coded << index % 4;
        // A pattern may also say that all of it is empty.
        syntax.pattern |= (coded || (!task_.source && chance(2))) << index / 4;
    }
}

// Takes the smaller mode of the left and upper block, or 2 if either is missing, which works
// because kMissing is below all modes.
int PictureCoder::predictedMode(int x4, int y4) const {
    const auto mode = [this](int x, int y) {
        const Macroblock* from = x < 0 ? leftOfSame() : y < 0 ? neighbour(0, -1) : mb_;
        // The masks turn -1 into 3, the last column or row of the neighbouring macroblock.
        return from ? from->modes[4 * (y & 3) + (x & 3)] : kMissing;
    };
    const int least = std::min(mode(x4 - 1, y4), mode(x4, y4 - 1));
    return least == kMissing ? 2 : least;
}

// Tries the five modes the stream can tell and keeps the cheapest, the first one on a tie. Mode 2
// has a slot with any set of neighbours, so there is always a result.
int PictureCoder::chooseLumaMode(const Edges& seen, int x, int y, int size) {
    const bool left = x > 0 || neighbour(-1, 0);
    const bool top = y > 0 || neighbour(0, -1);
    int best = 2;
    int least = std::numeric_limits<int>::max();
    for (int mode = 0; mode < 5; ++mode) {
        const int slot = available(mode, kLumaWithoutLeft, left, kLumaWithoutTop, top);
        if (slot == kMissing) continue;
        // Without a source the cost is a random number, which makes the choice random among the
        // modes allowed here.
        const int cost = task_.source ? mismatch(0, 16 * column_ + x, 16 * row_ + y, size,
                                                 predictLuma(slot, seen, size, out_->samples.depth))
                                      : draw(1000);
        if (cost < least) {
            least = cost;
            best = mode;
        }
    }
    return best;
}

// Full chroma height has two square parts, each with its own mode. Only the first is kept for the
// neighbours to count.
void PictureCoder::codeChromaModes(MacroblockSyntax& syntax) {
    const int parts = syntax.chroma == Chroma::full ? 2 : 1;
    for (int part = 0; part < parts; ++part) syntax.chromaModes.push_back(chooseChromaMode(part));
    mb_->chromaMode = syntax.chromaModes[0];
}

int PictureCoder::chooseChromaMode(int part) {
    std::vector<int> modes;
    for (int mode = 0; mode < 4; ++mode) {
        if (available(mode, kChromaWithoutLeft, neighbour(-1, 0), kChromaWithoutTop,
                      part > 0 || neighbour(0, -1)) != kMissing) {
            modes.push_back(mode);
        }
    }
    // The list cannot be empty, since mode 0 has a replacement for each combination of missing
    // neighbours.
    return modes[draw(static_cast<int>(modes.size()))];
}

// Collects the samples around a block, with the corner at index 0 and the edge from 1 on. Where a
// side is missing its entries keep their initial values, so the slot for prediction must not
// depend on them.
Edges PictureCoder::edges(const Plane& plane, int x, int y, int size, int mbWidth, int mbHeight,
                          bool topRight) const {
    const bool insideX = x % mbWidth != 0;
    const bool insideY = y % mbHeight != 0;
    const bool left = insideX || neighbour(-1, 0);
    const bool top = insideY || neighbour(0, -1);
    // The corner belongs to the macroblock above if the block starts inside in x, to the left one
    // if it starts inside only in y, and otherwise to the diagonal one.
    const bool corner = insideX ? top : insideY ? left : neighbour(-1, -1) != nullptr;
    Edges seen;
    // Past the known samples the last one is repeated. For size 8 without an upper right, entries
    // 9 to 17 all repeat the eighth.
    for (int i = 1; i <= 2 * size + 1 && i < 18; ++i) {
        if (top) seen.top[i] = plane.at(x + std::min(i, topRight ? 2 * size : size) - 1, y - 1);
        if (left) seen.left[i] = plane.at(x - 1, y + std::min(i, size) - 1);
    }
    // A missing corner is the rounded mean of the first samples on both sides, or the first sample
    // of the one side there is.
    seen.top[0] = corner        ? plane.at(x - 1, y - 1)
                  : left && top ? (seen.left[1] + seen.top[1] + 1) >> 1
                  : left        ? seen.left[1]
                                : seen.top[1];
    seen.left[0] = seen.top[0];
    return seen;
}

// The smaller picture has half the width and height, so 8 x 8 of its samples fill one luma
// macroblock. It must be present.
void PictureCoder::predictFromSmaller() {
    const Picture& from = task_.smaller->samples;
    const int highest = from.highest();
    store(0, 16 * column_, 16 * row_, 16, enlarge(from.planes[0], 8 * column_, 8 * row_, 8, 8, highest));
    if (from.chroma == Chroma::none) return;
    const int height = from.chroma == Chroma::half ? 4 : 8;
    for (int component = 1; component < 3; ++component) {
        store(component, 8 * column_, 2 * height * row_, 8,
              enlarge(from.planes[component], 4 * column_, height * row_, 4, height, highest));
    }
}

// ---- Inter macroblocks

int PictureCoder::distanceOf(int reference) const {
    // Reference 0 is the newer picture and 1 the older one, for both lists.
    const auto& from = reference == 0 ? task_.newer : task_.older;
    if (!from) return 0;
    const bool backward = slice_.kind == PictureKind::b && reference == 0;
    // Distances wrap at 512: from 510 to 2 is -508, and the mask makes it 4. In B pictures the
    // newer reference lies ahead, so the order of subtraction turns round.
    return (backward ? from->distance - task_.distance : task_.distance - from->distance) & 511;
}

const Picture& PictureCoder::referencePicture(int list, int reference) const {
    return (list == 0 && reference == 1 ? task_.older : task_.newer)->samples;
}

// The cache is four entries wide: 0 to 3 hold the row above from upper left to upper right, 4 and
// 8 the left column. From an own entry, left is -1, above -4 and upper left -5. A missing
// neighbour leaves its entry as reset.
void PictureCoder::loadMotion() {
    motion_ = {};
    const auto load = [this](int entry, const Macroblock* from, int block) {
        for (int list = 0; from && list < 2; ++list) motion_[list][entry] = from->motion[block][list];
    };
    load(0, neighbour(-1, 0) ? leftOfSame(-1) : neighbour(-1, -1), 3);
    load(1, neighbour(0, -1), 2);
    load(2, neighbour(0, -1), 3);
    load(3, neighbour(1, -1), 2);
    load(4, leftOfSame(), 1);
    load(8, leftOfSame(), 3);
}

void PictureCoder::codeInter(MacroblockSyntax& syntax) {
    // A partition names its first block, the entry at its upper right, the neighbour preferred for
    // prediction (1 left, 2 above, 3 upper right) and how it spreads over the cache: 0 to all
    // blocks, 1 to the right, 2 downwards, 3 not at all.
    constexpr Partition whole[] = {{0, 3, 0, 0}};
    // Nothing is coded yet at the upper right of the lower half, so it names entry 4, its upper
    // left.
    constexpr Partition upperLower[] = {{0, 3, 2, 1}, {2, 4, 1, 1}};
    constexpr Partition leftRight[] = {{0, 2, 1, 2}, {1, 3, 3, 2}};
    constexpr Partition quarters[] = {{0, 2, 0, 3}, {1, 3, 0, 3}, {2, 6, 0, 3}, {3, 5, 0, 3}};
    constexpr int forward[4] = {subForward, subForward, subForward, subForward};

    loadMotion();
    const int type = syntax.type;
    if (type == pSkip) {
        place(0, whole[0], predict(0, whole[0], 0));
    } else if (type == bDirect || type == bSkip) {
        // Block 0 can speak for the whole macroblock, since codeIntra marks all four blocks alike.
        // The vectors are then predicted once for all of it.
        if (task_.newer->macroblocks[row_ * columns_ + column_].motion[0][0].reference < 0) {
            for (int list = 0; list < 2; ++list) place(list, whole[0], predict(list, whole[0], 1 - list));
        } else {
            for (int block = 0; block < 4; ++block) directBlock(block);
        }
    } else if (type == p16x16) {
        codePartitions(syntax, whole, forward);
    } else if (type == p16x8) {
        codePartitions(syntax, upperLower, forward);
    } else if (type == p8x16) {
        codePartitions(syntax, leftRight, forward);
    } else if (type == p8x8) {
        codePartitions(syntax, quarters, forward);
    } else if (type < bPartitions) {
        const int use = subForward + type - bForward;
        codePartitions(syntax, whole, &use);
    } else if (type < b8x8) {
        // Two types share a row, the even one split into upper and lower, the odd one into left
        // and right. For bPartitions + 5 that is row 2, forward then backward, side by side.
        const int* uses = kPartitionUses[(type - bPartitions) / 2];
        if ((type - bPartitions) % 2 == 0) {
            codePartitions(syntax, upperLower, uses);
        } else {
            codePartitions(syntax, leftRight, uses);
        }
    } else {
        for (int& sub : syntax.subTypes) sub = draw(4);
        // Direct blocks enter the cache before the vectors are coded, because the other quarters
        // are predicted from them too.
        for (int block = 0; block < 4; ++block) {
            if (syntax.subTypes[block] == subDirect) directBlock(block);
        }
        codePartitions(syntax, quarters, syntax.subTypes.data());
    }
    // From here the motion serves predictInter, later neighbours, smoothing and the direct blocks
    // of later pictures.
    for (int block = 0; block < 4; ++block) {
        for (int list = 0; list < 2; ++list) mb_->motion[block][list] = motion_[list][kEntry[block]];
    }
    predictInter();
}

// All indices are told before all vectors, and list 0 before list 1.
void PictureCoder::codePartitions(MacroblockSyntax& syntax, std::span<const Partition> partitions,
                                  const int* uses) {
    // A symmetric partition is told through list 0 only; its second vector is derived.
    const auto coded = [&](int list, std::size_t i) {
        return list == 0 ? uses[i] == subForward || uses[i] == subSymmetric : uses[i] == subBackward;
    };
    for (int list = 0; list < 2; ++list) {
        for (std::size_t i = 0; i < partitions.size(); ++i) {
            if (!coded(list, i)) continue;
            const int entry = kEntry[partitions[i].block];
            // B slices have one picture per list, the older for list 0 and the newer for list 1. P
            // slices may choose between both if indices are told.
            int reference = 1 - list;
            if (slice_.kind == PictureKind::p)
                reference = slice_.codesReferences && task_.older ? draw(2) : 0;
            if (slice_.codesReferences) {
                // The surroundings go along as a number from 0 to 3, with 1 for a left and 2 for
                // an upper index above 0.
                const int left = motion_[list][entry - 1].reference > 0;
                const int top = motion_[list][entry - 4].reference > 0;
                syntax.references.push_back({reference, left + 2 * top});
            }
            // The reference waits in the cache with a zero vector until codeVector reads it back.
            place(list, partitions[i], {0, 0, reference, {}});
        }
    }
    for (int list = 0; list < 2; ++list) {
        for (std::size_t i = 0; i < partitions.size(); ++i) {
            if (coded(list, i)) codeVector(syntax, list, partitions[i]);
            // Derived vectors take their turn among those of list 1, since later partitions are
            // predicted from them, and by then all of list 0 is complete.
            if (list == 1 && uses[i] == subSymmetric) place(1, partitions[i], symmetric(partitions[i]));
        }
    }
}

void PictureCoder::codeVector(MacroblockSyntax& syntax, int list, const Partition& partition) {
    const int entry = kEntry[partition.block];
    const auto& cache = motion_[list];
    Motion motion = predict(list, partition, cache[entry].reference);
    const auto [x, y] = chooseVector(motion, list, partition);
    motion.difference = {inSixteenBits(x - motion.x), inSixteenBits(y - motion.y)};
    motion.x = x;
    motion.y = y;
    VectorDifference told{motion.difference, {}};
    // The sizes of the differences at the left and above go to the writer as context; they are
    // taken from the cache, inside the macroblock too.
    for (int i = 0; i < 2; ++i) {
        told.beside[i] = std::abs(cache[entry - 1].difference[i]) + std::abs(cache[entry - 4].difference[i]);
    }
    syntax.vectors.push_back(told);
    place(list, partition, motion);
}

// Fills all entries a partition covers, so that neighbours can look at any of its blocks.
void PictureCoder::place(int list, const Partition& partition, const Motion& motion) {
    const int entry = kEntry[partition.block];
    auto& cache = motion_[list];
    cache[entry] = motion;
    if (partition.spread == 0 || partition.spread == 1) cache[entry + 1] = motion;
    if (partition.spread == 0 || partition.spread == 2) cache[entry + 4] = motion;
    if (partition.spread == 0) cache[entry + 5] = motion;
}

// Predicts a vector from the left, upper and upper right neighbour. A single moving neighbour or a
// preferred one with the same reference is taken as it stands; otherwise the three are scaled to
// the distance of the wanted reference and one is selected.
Motion PictureCoder::predict(int list, const Partition& partition, int reference) const {
    const int entry = kEntry[partition.block];
    const auto& cache = motion_[list];
    const Motion a = cache[entry - 1];
    const Motion b = cache[entry - 4];
    // The lower right quarter has nothing coded at its upper right, so the upper left stands in,
    // as it does for a missing neighbour.
    const bool replaced = cache[partition.topRight].reference == -1 || partition.block == 3;
    const Motion c = cache[replaced ? entry - 5 : partition.topRight];

    const auto as = [reference](const Motion& m) { return Motion{m.x, m.y, reference, {}}; };
    const bool hasA = a.reference >= 0;
    const bool hasB = b.reference >= 0;
    const bool hasC = c.reference >= 0;
    if (hasA + hasB + hasC == 1) return as(hasA ? a : hasB ? b : c);
    if (partition.preference == 1 && a.reference == reference) return as(a);
    if (partition.preference == 2 && b.reference == reference) return as(b);
    if (partition.preference == 3 && c.reference == reference) return as(c);

    const auto scaled = [this, reference](const Motion& m) {
        const int other = distanceOf(std::max(m.reference, 0));
        // The factor has 9 bits of fraction: going from distance 4 to 2 gives 2 * 128 = 256, a
        // half.
        const std::int64_t factor = other == 0 ? 0 : distanceOf(reference) * (512 / other);
        // Halves round away from zero on both sides: with 256, a vector of 1 stays 1, and the
        // extra -1 makes -1 stay -1 rather than 0.
        const auto one = [factor](int v) { return static_cast<int>((v * factor + 256 - (v < 0)) >> 9); };
        return Motion{one(m.x), one(m.y), reference, {}};
    };
    const Motion sa = scaled(a);
    const Motion sb = scaled(b);
    const Motion sc = scaled(c);
    const auto apart = [](const Motion& m, const Motion& n) {
        return std::abs(m.x - n.x) + std::abs(m.y - n.y);
    };
    const int ab = apart(sa, sb);
    const int bc = apart(sb, sc);
    const int ca = apart(sc, sa);
    // The middle of the three distances selects the vector that has no part in it. With x at 0, 4
    // and 10 the distances are 4, 6 and 10; the 6 lies between b and c, so a is taken.
    const int middle = std::max(std::min(ab, bc), std::min(std::max(ab, bc), ca));
    const Motion& chosen = middle == ab ? sc : middle == bc ? sa : sb;
    return {inSixteenBits(chosen.x), inSixteenBits(chosen.y), reference, {}};
}

// Mirrors the forward vector by the ratio of the distances. With 3 back to the older picture and 1
// ahead to the newer, the factor is 170 and 12 becomes -4.
Motion PictureCoder::symmetric(const Partition& partition) const {
    const Motion forward = motion_[0][kEntry[partition.block]];
    const Motion expected = predict(1, partition, 0);
    const std::int64_t factor = distanceOf(1) == 0 ? 0 : distanceOf(0) * (512 / distanceOf(1));
    const auto mirrored = [factor](int v) { return inSixteenBits(-((v * factor + 256) >> 9)); };
    const int x = mirrored(forward.x);
    const int y = mirrored(forward.y);
    // The difference is not told, but it is kept because codeVector adds up the differences beside
    // it.
    return {x, y, 0, {inSixteenBits(x - expected.x), inSixteenBits(y - expected.y)}};
}

// Derives both vectors of a quarter from the block at the same place in the newer picture, or
// predicts them if that block does not move.
void PictureCoder::directBlock(int block) {
    constexpr int topRight[4] = {2, 3, 6, 5};
    // Preference 5 matches no neighbour, so prediction goes by the distances unless only one
    // neighbour moves.
    const Partition own{block, topRight[block], 5, 3};
    const Motion& there = task_.newer->macroblocks[row_ * columns_ + column_].motion[block][0];
    if (there.reference < 0) {
        for (int list = 0; list < 2; ++list) place(list, own, predict(list, own, 1 - list));
        return;
    }
    const std::int64_t inverse = task_.newer->inverse[there.reference];
    const auto share = [inverse](int v, int distance) {
        // Adding inverse - 1 makes up for the cut-off fraction: at distance 3 a vector of 3 gives
        // 49149, just short of 3 << 14, and would shrink to 2. The size is worked out unsigned, so
        // both signs round alike.
        const auto size = static_cast<int>((std::abs(v) * distance * inverse + inverse - 1) >> 14);
        return v < 0 ? -size : size;
    };
    const int ahead = distanceOf(1);
    const int back = distanceOf(0);
    // The vector is shared out by distance, with the part towards the newer picture turned round:
    // 10 over a distance of 4, seen from the middle, gives 5 and -5.
    place(0, own, {share(there.x, ahead), share(there.y, ahead), 1, {}});
    place(1, own, {-share(there.x, back), -share(there.y, back), 0, {}});
}

std::array<int, 2> PictureCoder::chooseVector(const Motion& predicted, int list, const Partition& partition) {
    const Offset at = lumaOffset(partition.block, 8);
    const int left = 16 * column_ + at.x;
    const int top = 16 * row_ + at.y;
    if (task_.usual && chance(60)) return {};  // most of a scene stands still
    if (!task_.source) {
        // Most vectors stay close to the prediction, which keeps the differences small; 30 in 100
        // match it exactly.
        const int reach = chance(30) ? 0 : chance(80) ? 6 : task_.usual ? 16 : 40;
        const int x = predicted.x + draw(2 * reach + 1) - reach;
        const int y = predicted.y + draw(2 * reach + 1) - reach;
        // Keeps the block in reach of the picture, at most 120 samples before its start or 100
        // past its end. Vectors count quarters, hence the factors of 4.
        const auto inside = [](int v, int from, int length) {
            return v >= -4 * (from + 120) && v <= 4 * (length - from + 100);
        };
        if (inside(x, left, 16 * columns_) && inside(y, top, 16 * rows_) && (task_.usual || !chance(5)))
            return {x, y};
        // Anywhere from 100 samples before the picture to 100 after it, whatever the prediction
        // was.
        return {draw(4 * (16 * columns_ + 200)) - 4 * (left + 100),
                draw(4 * (16 * rows_ + 200)) - 4 * (top + 100)};
    }
    // Down the hill from the better of two starts, in ever smaller steps.
    std::array<int, 2> best{predicted.x, predicted.y};
    int least = difference(best[0], best[1], list, partition, predicted.reference);
    const auto attempt = [&](int x, int y) {
        const int cost = difference(x, y, list, partition, predicted.reference);
        if (cost >= least) return;
        least = cost;
        best = {x, y};
    };
    attempt(0, 0);
    for (int step = 32; step > 0; step /= 2) {
        // The centre is copied first, since attempt moves best while the nine places around it are
        // tried. Steps go from 8 samples down to a quarter, and the cost can only fall.
        const auto [x, y] = best;
        for (int dy = -step; dy <= step; dy += step) {
            for (int dx = -step; dx <= step; dx += step) attempt(x + dx, y + dy);
        }
    }
    return best;
}

int PictureCoder::difference(int x, int y, int list, const Partition& partition, int reference) const {
    const int size =
        partition.spread == 3 ? 8 : 16;  // of halves, a look at the whole macroblock is good enough
    const Offset at = lumaOffset(size == 8 ? partition.block : 0, 8);
    const int left = 16 * column_ + at.x;
    const int top = 16 * row_ + at.y;
    return mismatch(0, left, top, size,
                    interpolateLuma(referencePicture(list, reference).planes[0], 4 * left + x, 4 * top + y,
                                    size, out_->samples.highest()));
}

// Builds each quarter from its one or two references. The first is stored as it is, and the second
// is averaged with what then stands in the picture, rounding up.
void PictureCoder::predictInter() {
    const Chroma chroma = out_->samples.chroma;
    const int chromaHeight = chroma == Chroma::half ? 4 : 8;
    const auto put = [this](int component, int x, int y, int width, std::vector<int> block, bool second) {
        for (std::size_t i = 0; second && i < block.size(); ++i) {
            const int there = out_->samples.planes[component].at(x + static_cast<int>(i) % width,
                                                                 y + static_cast<int>(i) / width);
            block[i] = (there + block[i] + 1) >> 1;
        }
        store(component, x, y, width, block);
    };
    for (int block = 0; block < 4; ++block) {
        bool second = false;
        for (int list = 0; list < 2; ++list) {
            const Motion& motion = mb_->motion[block][list];
            if (motion.reference < 0) continue;
            const Picture& from = referencePicture(list, motion.reference);
            const Offset at = lumaOffset(block, 8);
            const int x = 16 * column_ + at.x;
            const int y = 16 * row_ + at.y;
            put(0, x, y, 8,
                interpolateLuma(from.planes[0], 4 * x + motion.x, 4 * y + motion.y, 8, from.highest()),
                second);
            for (int component = 1; chroma != Chroma::none && component < 3; ++component) {
                // A quarter of a luma sample is an eighth in chroma of half height, but two
                // eighths at full height. Across, chroma is half as wide in both formats.
                const int eighths = (4 * y + motion.y) * (chroma == Chroma::half ? 1 : 2);
                put(component, x / 2, chroma == Chroma::half ? y / 2 : y, 4,
                    interpolateChroma(from.planes[component], 4 * x + motion.x, eighths, 4, chromaHeight),
                    second);
            }
            second = true;
        }
    }
}

// ---- Residual

void PictureCoder::codeResidual(MacroblockSyntax& syntax) {
    for (int i = 0; i < 4; ++i) {
        const Offset at = lumaOffset(i, 8);
        syntax.pattern |= codeBlock(syntax, 0, 16 * column_ + at.x, 16 * row_ + at.y, 8) << i;
    }
    if (syntax.chroma != Chroma::none) codeChromaBlocks(syntax);
}

// Pattern bits 4 and 5 are the two components, and 6 and 7 their lower parts at full height.
void PictureCoder::codeChromaBlocks(MacroblockSyntax& syntax) {
    const int parts = syntax.chroma == Chroma::full ? 2 : 1;
    for (int part = 0; part < parts; ++part) {
        for (int component = 1; component < 3; ++component) {
            const int x = 8 * column_;
            const int y = 8 * (parts * row_ + part);
            // Without modes the prediction is in the picture already, from motion or from the
            // smaller picture.
            if (!syntax.chromaModes.empty()) {
                // The height of all parts together is passed, so the lower part finds its upper
                // edge inside the macroblock.
                const Edges seen = edges(out_->samples.planes[component], x, y, 8, 8, 8 * parts, false);
                const int slot = available(syntax.chromaModes[part], kChromaWithoutLeft, neighbour(-1, 0),
                                           kChromaWithoutTop, part > 0 || neighbour(0, -1));
                store(component, x, y, 8, predictChroma(slot, seen, out_->samples.depth));
            }
            syntax.pattern |= codeBlock(syntax, component, x, y, 8) << (3 + 2 * part + component);
        }
    }
}

// Expects the prediction to stand in the picture and adds a residual to it. If all levels are zero
// it returns false, leaves the samples alone and tells no block, which must agree with the pattern
// bit set by the caller.
bool PictureCoder::codeBlock(MacroblockSyntax& syntax, int component, int x, int y, int size) {
    const int depth = out_->samples.depth;
    const int quantiser = component == 0 ? mb_->quantiser : chromaQuantiser(mb_->quantiser, depth);
    const Plane& plane = out_->samples.planes[component];
    std::vector<int> levels;
    if (task_.source) {
        std::vector<int> wanted;
        for (int i = 0; i < size * size; ++i) {
            const int px = x + i % size;
            const int py = y + i / size;
            wanted.push_back(task_.source->planes[component].at(px, py) - plane.at(px, py));
        }
        levels = quantise(wanted, size, quantiser, task_.field);
    } else {
        levels = randomLevels(size, quantiser);
    }
    if (std::all_of(levels.begin(), levels.end(), [](int level) { return level == 0; })) return false;
    // The residual is computed back from the levels, not from the wanted difference, so the loss
    // by quantising is part of the picture and of later predictions.
    std::vector<int> block = residual(levels, size, quantiser, task_.field);
    for (int i = 0; i < size * size; ++i) {
        block[i] = std::clamp(plane.at(x + i % size, y + i / size) + block[i], 0, out_->samples.highest());
    }
    store(component, x, y, size, block);
    syntax.blocks.push_back({component == 0, std::move(levels)});
    return true;
}

std::vector<int> PictureCoder::randomLevels(int size, int quantiser) {
    std::vector<int> levels(size * size);
    if (chance(task_.usual && !isIntra(mb_->type) ? 75 : 50)) return levels;
    const int count = chance(5) && !task_.usual ? size * size : 1 + draw(chance(70) ? 4 : 2 * size);
    const int reach = chance(90) || task_.usual ? 3 : chance(80) ? 20 : 300;
    int budget = 4'000'000;  // what the transforms can take in 32 bits
    for (int i = 0; i < count; ++i) {
        // A full block takes each position once. Otherwise most draws fall into the first 2 * size
        // positions, and a position drawn twice keeps the later level though both were charged to
        // the budget.
        const int position = count == size * size ? i : chance(80) ? draw(size * 2) : draw(size * size);
        const int level = (1 + draw(reach)) * (chance(50) ? 1 : -1);
        budget -= std::abs(level) * scaleOf(scanned(position, size, task_.field), size, quantiser);
        // The level that would overrun is left out, together with those after it.
        if (budget < 0) break;
        levels[position] = level;
    }
    return levels;
}

// The height follows from the length of the block, so callers with oblong chroma blocks need not
// pass it.
void PictureCoder::store(int component, int x, int y, int width, const std::vector<int>& block) {
    Plane& plane = out_->samples.planes[component];
    for (std::size_t i = 0; i < block.size(); ++i) {
        plane.at(x + static_cast<int>(i) % width, y + static_cast<int>(i) / width) =
            static_cast<std::uint16_t>(block[i]);
    }
}

// How far a block is from the source; without a block, what the picture holds there.
int PictureCoder::mismatch(int component, int x, int y, int width, const std::vector<int>& block) const {
    int sum = 0;
    for (int i = 0; i < width * width; ++i) {
        const int px = x + i % width;
        const int py = y + i / width;
        const int value = block.empty() ? out_->samples.planes[component].at(px, py) : block[i];
        sum += std::abs(value - task_.source->planes[component].at(px, py));
    }
    return sum;
}

// ---- Edges between blocks

std::shared_ptr<const CodedPicture> PictureCoder::finish() {
    // Goes in coding order, because each edge works on samples that earlier macroblocks may have
    // changed.
    for (const int address : order_) {
        if (task_.smooths) smoothMacroblock(address);
    }
    return out_;
}

// Sets the current macroblock again, as neighbour depends on it. Vertical edges come before
// horizontal ones, and where neighbour returns null, as at picture borders, the outer edge is left
// alone.
void PictureCoder::smoothMacroblock(int address) {
    column_ = address % columns_;
    row_ = address / columns_;
    mb_ = &out_->macroblocks[address];
    const int depth = out_->samples.depth;
    const int highest = out_->samples.highest();
    const Chroma chroma = out_->samples.chroma;
    // Gives 3 for intra on an outer edge, 2 for intra inside or coded levels on either side, 1 for
    // differing motion and 0 for none of these. The second list counts only in the types of B
    // slices.
    const auto strength = [this](const Macroblock& other, int otherBlock, int block) {
        const bool inside = &other == mb_;
        if (isIntra(mb_->type) || isIntra(other.type)) return inside ? 2 : 3;
        if ((mb_->pattern >> block & 1) || (other.pattern >> otherBlock & 1)) return 2;
        const BlockMotion& a = mb_->motion[block];
        const BlockMotion& b = other.motion[otherBlock];
        return static_cast<int>(differ(a[0], b[0]) || (mb_->type >= bDirect && differ(a[1], b[1])));
    };
    const auto smooth = [&](int component, const Macroblock& other, bool vertical, int at,
                            std::array<int, 2> strengths) {
        const bool luma = component == 0;
        // For chroma each quantiser is converted before the two are averaged, not after.
        int here = mb_->quantiser;
        int there = other.quantiser;
        if (!luma) {
            here = chromaQuantiser(here, depth);
            there = chromaQuantiser(there, depth);
        }
        const int width = luma ? 16 : 8;
        const int height = luma || chroma == Chroma::full ? 16 : 8;
        smoothEdge(out_->samples.planes[component], width * column_ + (vertical ? at : 0),
                   height * row_ + (vertical ? 0 : at), vertical, vertical ? height : width, luma,
                   thresholds((here + there + 1) >> 1, mb_->offsetA, mb_->offsetB, strengths, depth),
                   strengths, highest);
    };
    for (const bool vertical : {true, false}) {
        // Blocks are numbered 0 and 1 above 2 and 3. For vertical edges the other half is 2
        // further and the opposite block 1; for horizontal ones it is the reverse.
        const int second = vertical ? 2 : 1;  // the block at the other half of the edge
        const int across = 3 - second;        // from a block to the one on the other side
        if (const Macroblock* other = vertical ? neighbour(-1, 0) : neighbour(0, -1)) {
            // At the left edge this pairs block 1 of the neighbour with own block 0, and 3 with 2.
            const std::array<int, 2> strengths{strength(*other, across, 0),
                                               strength(*other, across + second, second)};
            for (int component = 0; component < (chroma == Chroma::none ? 1 : 3); ++component) {
                smooth(component, *other, vertical, 0, strengths);
            }
        }
        const std::array<int, 2> strengths{strength(*mb_, 0, across),
                                           strength(*mb_, second, across + second)};
        // Edges at 4 and 12 exist only between blocks of size 4. Their macroblock is intra, so the
        // strengths found for the middle edge, 2 and 2, hold for them as well.
        if (mb_->type == intra4x4) smooth(0, *mb_, vertical, 4, strengths);
        smooth(0, *mb_, vertical, 8, strengths);
        if (mb_->type == intra4x4) smooth(0, *mb_, vertical, 12, strengths);
        // At full height each chroma component has two blocks of 8 above one another, hence one
        // inner edge, and only a horizontal one.
        if (chroma == Chroma::full && !vertical) {
            for (int component = 1; component < 3; ++component) smooth(component, *mb_, false, 8, strengths);
        }
    }
}

}  // namespace svactest
