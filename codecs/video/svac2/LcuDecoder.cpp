/*
 * Decodes one LCU of a tile into the frame. The filter parameters are read first, then the
 * partition tree is walked, and each block at its leaves has its modes and quantiser read before
 * its samples are predicted and corrected by the residual. All reads come from one decoder, so a
 * read that is added, left out or moved spoils what comes after it. The tile context carries the
 * contexts, the quantiser and the damage flag from LCU to LCU, while dc_ and ac_ hold what
 * readQuantiser chose last.
 */
#include "codecs/video/svac2/LcuDecoder.h"

#include <cstring>

#include "codecs/video/svac2/CoefficientReader.h"
#include "codecs/video/svac2/ModeReader.h"
#include "codecs/video/svac2/Prediction.h"

namespace codecs::svac2 {

namespace {

enum Partition { Whole, Horizontal, Vertical, Split };

// By size and neighbours.
constexpr std::array<std::array<std::uint8_t, 3>, 20> kIntraPartition{{
    {158, 97, 94}, {93, 24, 99},  {85, 119, 44}, {62, 59, 67}, {149, 53, 53}, {94, 20, 48},  {83, 53, 24},
    {52, 18, 18},  {150, 40, 39}, {78, 12, 26},  {67, 33, 11}, {24, 7, 5},    {174, 35, 49}, {68, 11, 27},
    {57, 15, 9},   {12, 3, 3},    {160, 32, 45}, {65, 10, 23}, {54, 12, 8},   {11, 2, 2},
}};

// Squares have numbers that are 3 apart.
constexpr BlockSize partOf(BlockSize square, Partition partition) {
    return static_cast<BlockSize>(partition == Whole        ? square
                                  : partition == Horizontal ? square - 1
                                  : partition == Vertical   ? square - 2
                                                            : square - 3);
}
static_assert(partOf(Block8x8, Horizontal) == Block8x4 && partOf(Block128x128, Vertical) == Block64x128 &&
              partOf(Block16x16, Split) == Block8x8);

// One bit for each square size that is larger than the block.
std::uint8_t partitionMark(int log) { return static_cast<std::uint8_t>(31 << log & 31); }

void fetch(const void* memory) {
    __builtin_prefetch(memory);
    asm volatile("");  // else the compiler leaves out what it sees no use in
}

// One context for each 4x4 samples: whether neighbours have coefficients.
bool hasAny(const std::uint8_t* contexts, int count) {
    std::uint8_t any = 0;
    for (int i = 0; i < count; ++i) any |= contexts[i];
    return any != 0;
}
void setAll(std::uint8_t* contexts, int count, bool has) {
    switch (count) {  // where the compiler knows the size, it needs no call
        case 1:
            *contexts = has;
            return;
        case 2:
            std::memset(contexts, has, 2);
            return;
        case 4:
            std::memset(contexts, has, 4);
            return;
        default:
            std::memset(contexts, has, static_cast<std::size_t>(count));
    }
}

}  // namespace

LcuDecoder::LcuDecoder(TileContext& tile)
    : tile_(tile),
      picture_(tile.picture),
      decoder_(tile.decoder),
      isLossless_(tile.picture.header.quantiser.isLossless()) {}

Result LcuDecoder::decode(int row, int column) {
    const int lcuRow = row >> picture_.lcuLog, lcuColumn = column >> picture_.lcuLog;
    const bool hasAbove = row > tile_.top, hasLeft = column > tile_.left;
    if (picture_.header.hasAnySao()) readSao(lcuRow, lcuColumn, hasAbove, hasLeft);
    if (picture_.header.hasAnyAlf()) readAlf(lcuRow, lcuColumn, hasAbove, hasLeft);
    if (tile_.isDamaged) return Result::Invalid;
    fetchAhead(row, column);
    return decodePartition(picture_.lcuLog == 4 ? Block128x128 : Block64x64, row, column);
}

// Rows of a picture lie far apart in memory, so that the processor can't tell by itself what comes next: the
// blocks that vectors of this LCU are predicted from, and the samples of the next one, which has moved little
// in most pictures.
void LcuDecoder::fetchAhead(int row, int column) const {
    const int size = picture_.lcuSize();
    for (int y = row; tile_.previousModes && y < row + size; ++y)
        for (int x = column; x < column + size; ++x) fetch(tile_.previousModes->at(y, x));

    const Frame* const reference = picture_.references[1].frame.get();
    // The coordinates below are worked out from the current frame's format, so they fit only a
    // reference that shares it.
    if (!reference || reference->format() != picture_.frame->format()) return;
    for (int plane = 0; plane < 3; ++plane) {
        const int x = (column + size) * 8 >> picture_.shiftX(plane), y = row * 8 >> picture_.shiftY(plane);
        for (int i = 0; i < size * 8 >> picture_.shiftY(plane); ++i) {
            fetch(reference->plane(plane).at(x, y + i));
            fetch(picture_.frame->plane(plane).at(x, y + i));
        }
    }
}

void LcuDecoder::readSao(int lcuRow, int lcuColumn, bool hasAbove, bool hasLeft) {
    const auto at = static_cast<std::size_t>(picture_.lcuIndex(lcuRow, lcuColumn));
    if ((hasAbove || hasLeft) && decoder_.readBit()) {
        // The second bit is there only if both neighbours are. With just one of them, the first
        // bit settles it.
        const bool isLeft = hasLeft && (!hasAbove || decoder_.readBit());
        const std::size_t from = isLeft ? at - 1 : at - static_cast<std::size_t>(picture_.lcuColumns);
        for (auto& plane : picture_.sao) plane[at] = plane[from];
        return;
    }
    const auto readOffset = [&] {
        const int offset = decoder_.readExpGolomb();
        // A negative result counts as damage. decode looks at the flag only once all filter
        // parameters are through, so reading goes on until then.
        tile_.isDamaged |= offset < 0;
        return offset;
    };
    const auto readEdgeOffset = [&] {
        constexpr std::array<std::int8_t, 8> kOffsets{1, 0, 2, -1, 3, 4, 5, 6};
        // Held at 0, a failed read can't turn into a huge index. readOffset has noted the damage
        // by then.
        const auto code = static_cast<std::size_t>(std::max(readOffset(), 0));
        if (code < kOffsets.size()) return int{kOffsets[code]};
        tile_.isDamaged = true;
        return 0;
    };
    for (std::size_t plane = 0; plane < 3; ++plane) {
        SaoParameters& sao = picture_.sao[plane][at];
        sao = {};
        if (!picture_.header.hasSao[plane] || !decoder_.readBit()) continue;
        sao.isOn = true;
        if (decoder_.readBit()) {
            sao.type = static_cast<SaoParameters::Type>(decoder_.readLiteral(2));
            // offsets[2] stays 0 from the reset above. The two outer offsets share one code table,
            // the last with its sign turned: code 3 gives -1 in the first and 1 in the last.
            sao.offsets[0] = static_cast<std::int8_t>(readEdgeOffset());
            sao.offsets[1] = static_cast<std::int8_t>(decoder_.readLiteral(1));
            sao.offsets[3] = static_cast<std::int8_t>(decoder_.readLiteral(1) - 1);
            sao.offsets[4] = static_cast<std::int8_t>(-readEdgeOffset());
        } else {
            sao.type = SaoParameters::Bands;
            const int first = decoder_.readLiteral(5);
            for (int i = 0; i < 4; ++i) {
                const int offset = readOffset();
                const bool isNegative = offset != 0 && decoder_.readBit();
                // Four bands in a row, going on at 0 after 31: a first band of 30 sets 30, 31, 0
                // and 1.
                sao.offsets[static_cast<std::size_t>(first + i) % 32] =
                    static_cast<std::int8_t>(isNegative ? -offset : offset);
            }
        }
    }
}

void LcuDecoder::readAlf(int lcuRow, int lcuColumn, bool hasAbove, bool hasLeft) {
    const auto at = static_cast<std::size_t>(picture_.lcuIndex(lcuRow, lcuColumn));
    for (std::size_t plane = 0; plane < 3; ++plane) {
        if (!picture_.header.alf.isOn[plane]) continue;
        auto& isFiltered = picture_.alf[plane];
        const bool above = hasAbove && isFiltered[at - static_cast<std::size_t>(picture_.lcuColumns)] != 0;
        const bool left = hasLeft && isFiltered[at - 1] != 0;
        // With both neighbours the context is 3, 1 or 0 for two, one or none of them filtered.
        // With a single neighbour it is 2 or 0, and 1 is left for an LCU that has none.
        std::size_t context = 1;
        if (hasAbove && hasLeft) {
            context = above && left ? 3 : above || left ? 1 : 0;
        } else if (hasAbove || hasLeft) {
            context = above || left ? 2 : 0;
        }
        isFiltered[at] = decoder_.read(tile_.probabilities.alf[plane][context]) ? 1 : 0;
    }
}

int LcuDecoder::readPartition(BlockSize size, int row, int column) {
    const int level = kWidthLog[size] - 1, width = 1 << level;
    const auto isDivided = [&](const std::uint8_t* marks) {
        // partitionMark sets bit `level` if the neighbour is smaller than this square. A neighbour
        // 16 samples wide has log 2 and leaves 0b11100, which counts as divided for a 32x32 square
        // (level 2) but not for a 16x16 one (level 1).
        return std::any_of(marks, marks + width, [&](std::uint8_t mark) { return (mark >> level & 1) != 0; });
    };
    // Gives 0 to 19, four contexts for each level. A 32x32 square with only its left side divided
    // gets 4 * 2 + 2 = 10.
    const std::size_t context =
        static_cast<std::size_t>(4 * level) +
        (isDivided(&tile_.partitionLeft[static_cast<std::size_t>(row & (picture_.lcuSize() - 1))]) ? 2 : 0) +
        (isDivided(&tile_.above.partition[static_cast<std::size_t>(column)]) ? 1 : 0);
    const auto& nodes =
        picture_.header.isIntra ? kIntraPartition[context] : tile_.probabilities.partition[context];
    // If the middle row or column is already outside the picture, the square has to be cut there.
    // One read then settles whether it is cut the other way too, and with both outside nothing is
    // read.
    const bool hasLower = row + width / 2 < picture_.rows, hasRight = column + width / 2 < picture_.columns;
    if (!hasLower && !hasRight) return Split;
    if (!hasLower) return decoder_.read(nodes[1]) ? Split : Horizontal;
    if (!hasRight) return decoder_.read(nodes[2]) ? Split : Vertical;
    if (!decoder_.read(nodes[0])) return Whole;
    if (!decoder_.read(nodes[1])) return Horizontal;
    return decoder_.read(nodes[2]) ? Split : Vertical;
}

Result LcuDecoder::decodePartition(BlockSize size, int row, int column) {
    // The quarters of a split are visited without a look at where they start, so those outside the
    // picture end here, before anything is read for them.
    if (row >= picture_.rows || column >= picture_.columns) return Result::Done;
    const auto partition = static_cast<Partition>(readPartition(size, row, column));
    const BlockSize part = partOf(size, partition);
    // A shape that has no counterpart in chroma is refused before its modes are read. Parts below
    // 8x8 are exempt, since decodeBlock handles them as one 8x8 block.
    if (part >= Block8x8 && planeSize(part, 1, picture_.chromaShiftY) == NoBlock) {
        tile_.messages.tell("Invalid block size.");
        return Result::BadBlock;
    }
    const PictureHeader& header = picture_.header;
    // A square at least as large as a group begins a new one. The flag then stays up until
    // readQuantiser meets a block that isn't skipped.
    if (header.hasQuantiserGroups && size >= header.quantiserGroupSize) tile_.isQuantiserDue = true;

    const int half = widthIn8(size) / 2;
    const bool hasLower = row + half < picture_.rows, hasRight = column + half < picture_.columns;
    Result result = Result::Done;
    if (part < Block8x8 || partition == Whole) {
        result = decodeBlock(part, row, column);
    } else if (partition == Split) {
        for (int quarter = 0; quarter < 4 && !failed(result); ++quarter)
            result = decodePartition(part, row + quarter / 2 * half, column + quarter % 2 * half);
        // The quarters have left their own marks, which the ones below would overwrite.
        return result;
    } else {
        result = decodeBlock(part, row, column);
        if (!failed(result) && partition == Horizontal && hasLower)
            result = decodeBlock(part, row + half, column);
        if (!failed(result) && partition == Vertical && hasRight)
            result = decodeBlock(part, row, column + half);
    }
    const int width = widthIn8(size);
    // Marks cover the whole square, with the width of its parts above and their height at the
    // left. Two 64x32 halves of a 64x64 square leave 0b10000 above and 0b11000 at the left.
    std::fill_n(&tile_.above.partition[static_cast<std::size_t>(column)], width,
                partitionMark(kWidthLog[part]));
    std::fill_n(&tile_.partitionLeft[static_cast<std::size_t>(row & (picture_.lcuSize() - 1))], width,
                partitionMark(kHeightLog[part]));
    return result;
}

Result LcuDecoder::decodeBlock(BlockSize size, int row, int column) {
    Block block{.info = picture_.modes.place(row, column, size),
                .size = std::max(size, Block8x8),
                .row = row,
                .column = column,
                .hasAbove = row > tile_.top,
                .hasLeft = column > tile_.left};
    // The modes come first, as readQuantiser needs the skip flag and the segment, and the residual
    // needs the quantisers. Damage found in either stops the block before its samples are written.
    readModes(tile_, block);
    readQuantiser(block);
    if (tile_.isDamaged) return Result::Invalid;
    if (block.info.isInter()) {
        reconstructInter(block);
    } else {
        reconstructIntra(block);
    }
    return Result::Done;
}

void LcuDecoder::readQuantiser(const Block& block) {
    const PictureHeader& header = picture_.header;
    const ModeInfo& info = block.info;
    // A skipped block reads no delta and leaves the flag up, so the first block of the group that
    // isn't skipped carries it.
    if (tile_.isQuantiserDue) {
        int delta = 0;
        if (!info.isSkipped) {
            const auto& nodes = tile_.probabilities.quantiserDelta[tile_.lastQuantiserDelta != 0 ? 1 : 0];
            while (delta < 7 && decoder_.read(nodes[static_cast<std::size_t>(delta)])) ++delta;
            // Seven set bits lead on to a longer code, whose value is added: a further 3 makes 10.
            // The sign follows only if the sum isn't 0.
            if (delta == 7) {
                const int more = decoder_.readExpGolomb(true);
                tile_.isDamaged |= more < 0 || more > 255;
                delta += more;
            }
            if (delta != 0 && !decoder_.readBit()) delta = -delta;
            tile_.isQuantiserDue = false;
        }
        tile_.lastQuantiserDelta = delta;
        if (!tile_.isDamaged) tile_.quantiser += delta;
    }
    // No residual is read for a skipped block, so dc_ and ac_ can keep their old values. The
    // contexts can't: later blocks would take those of earlier ones for this block's.
    if (info.isSkipped) return clearContexts(block);

    int index = tile_.quantiser;
    // A segment's value replaces the quantiser or is added to it: with a quantiser of 100, a value
    // of 60 gives 60 if absolute and 160 if not.
    if (header.segmentation.has(info.segment, Segmentation::Quantiser)) {
        const int value = header.segmentation.value(info.segment, Segmentation::Quantiser);
        index = std::clamp(header.segmentation.isAbsolute ? value : index + value, 0, 255);
    }
    const auto at = [index](int delta) {
        return static_cast<std::size_t>(std::clamp(index + delta, 0, 255));
    };
    dc_ = {kDcQuantisers[at(header.quantiser.lumaDcDelta)],
           kDcQuantisers[at(header.quantiser.chromaDcDelta)]};
    ac_ = {kAcQuantisers[at(0)], kAcQuantisers[at(header.quantiser.chromaAcDelta)]};
}

// A block in one plane. Units of 4x4 samples of that plane.
struct LcuDecoder::PlaneBlock {
    int plane;
    TransformSize transform;
    int width;
    int columns;  // those in the picture
    int rows;
    std::uint8_t* above;  // contexts: whether there are coefficients
    std::uint8_t* left;
    std::uint8_t* samples;
    std::ptrdiff_t stride;
};

LcuDecoder::PlaneBlock LcuDecoder::planeBlock(const Block& block, int plane) const {
    const int shiftX = picture_.shiftX(plane), shiftY = picture_.shiftY(plane);
    const BlockSize size = planeSize(block.size, shiftX, shiftY);
    const auto index = static_cast<std::size_t>(plane);
    const int rowInLcu = block.row & (picture_.lcuSize() - 1);
    const Plane& samples = picture_.frame->plane(plane);
    // Positions count 8 luma samples, so * 2 gives units of 4 and the shift turns them into those
    // of the plane. Column 6 in a plane of half width has its contexts at 6 and its samples at 24.
    // The contexts at the left are counted from the top of the LCU, those above by the column in
    // the picture.
    return {
        .plane = plane,
        .transform = plane == 0              ? block.info.transform
                     : block.info.hasParts() ? Transform4x4
                                             : std::min(block.info.transform, largestTransform(size)),
        .width = widthIn4(size),
        .columns = std::min(widthIn4(size), (picture_.columns - block.column) * 2 >> shiftX),
        .rows = std::min(heightIn4(size), (picture_.rows - block.row) * 2 >> shiftY),
        .above = &tile_.above.hasCoefficients[index][static_cast<std::size_t>(block.column * 2 >> shiftX)],
        .left = &tile_.hasCoefficientsLeft[index][static_cast<std::size_t>(rowInLcu * 2 >> shiftY)],
        .samples = samples.at(block.column * 8 >> shiftX, block.row * 8 >> shiftY),
        .stride = samples.stride};
}

// Wide blocks come in quarters of 64x64 samples.
template <typename Visit>
void LcuDecoder::forTransforms(const PlaneBlock& part, Visit visit) const {
    constexpr int kQuarter = 16;
    const int step = 1 << part.transform;
    // nearOf counts on this order. A 128x128 block with 32x32 transforms visits rows 0 and 8 in
    // columns 0 and 8, then the same rows from column 16 on, and only after that row 16. Narrower
    // blocks simply go row by row.
    const int height = part.width > kQuarter ? kQuarter : part.rows;
    for (int top = 0; top < part.rows; top += height)
        for (int left = 0; left < part.columns; left += kQuarter)
            for (int row = top; row < std::min(top + height, part.rows); row += step)
                for (int column = left; column < std::min(left + kQuarter, part.columns); column += step)
                    visit(row, column);
}

// Gives how many places of the scan were coded.
int LcuDecoder::addTransform(const Block& block, const PlaneBlock& part, int row, int column) {
    const TransformSize size = part.transform;
    const int side = 1 << size;
    std::uint8_t* const above = part.above + column;
    std::uint8_t* const left = part.left + row;
    const int context = (hasAny(above, side) ? 1 : 0) + (hasAny(left, side) ? 1 : 0);

    const ModeInfo& info = block.info;
    TransformType type = TransformType::Cosine;
    // Only intra luma picks its transform by mode. The rest, with 32x32 and lossless blocks, keep
    // the cosine type, and the type also decides the scan.
    if (part.plane == 0 && !info.isInter() && !isLossless_ && size != Transform32x32)
        type = transformTypeOf(info.hasParts() ? info.parts[static_cast<std::size_t>(2 * row + column)].mode
                                               : info.mode);
    const std::size_t kind = part.plane > 0 ? 1 : 0;
    const int count =
        readCoefficients(decoder_, tile_.probabilities.coefficients[size][kind][info.isInter() ? 1 : 0],
                         context, size, scanOf(size, type), {dc_[kind], ac_[kind]}, coefficients_);

    // This stops at the picture's edge, so places beyond it aren't marked, although hasAny looks
    // at the full side.
    setAll(above, std::min(side, part.columns - column), count > 0);
    setAll(left, std::min(side, part.rows - row), count > 0);
    if (count == 0) return 0;
    std::uint8_t* const to = part.samples + 4 * row * part.stride + 4 * column;
    if (isLossless_) {
        addLosslessResidual(to, part.stride, coefficients_, count);
    } else {
        addResidual(picture_.processor, to, part.stride, coefficients_, size, type, count);
    }
    return count;
}

void LcuDecoder::clearContexts(const Block& block) {
    for (int plane = 0; plane < 3; ++plane) {
        const PlaneBlock part = planeBlock(block, plane);
        const BlockSize size = planeSize(block.size, picture_.shiftX(plane), picture_.shiftY(plane));
        // Unlike addTransform, this covers the places beyond the picture's edge too.
        setAll(part.above, widthIn4(size), false);
        setAll(part.left, heightIn4(size), false);
    }
}

void LcuDecoder::reconstructIntra(const Block& block) {
    const ModeInfo& info = block.info;
    for (int plane = 0; plane < 3; ++plane) {
        const PlaneBlock part = planeBlock(block, plane);
        forTransforms(part, [&](int row, int column) {
            const int mode = plane > 0         ? info.chromaMode
                             : info.hasParts() ? info.parts[static_cast<std::size_t>(2 * row + column)].mode
                                               : info.mode;
            // Each residual has to go in before the next prediction, which reads these samples
            // from the frame. Predicting the whole block first would feed it uncorrected ones.
            predictIntra(picture_, block, {plane, row, column, part.transform}, mode);
            if (!info.isSkipped) addTransform(block, part, row, column);
        });
    }
}

void LcuDecoder::reconstructInter(const Block& block) {
    // A frame that refers to an unsound one becomes unsound itself, so the mark passes on to
    // frames that are predicted from it in turn.
    for (const int kind : block.info.references)
        if (kind > 0 && !picture_.references[static_cast<std::size_t>(kind)].isSound)
            picture_.frame->isSound = false;
    predictInter(picture_, block);
    if (block.info.isSkipped) return;
    // Adds up the coded places of all planes. If there are none, the block counts as skipped from
    // then on, unless it has parts.
    int count = 0;
    for (int plane = 0; plane < 3; ++plane) {
        const PlaneBlock part = planeBlock(block, plane);
        forTransforms(part, [&](int row, int column) { count += addTransform(block, part, row, column); });
    }
    // Seen by the filters and by the contexts of later blocks.
    if (count == 0 && !block.info.hasParts()) block.info.isSkipped = true;
}

}  // namespace codecs::svac2
