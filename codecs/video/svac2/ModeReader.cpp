/*
 * Reads from the arithmetic decoder how one block is coded and fills its record: segment, skip
 * flag, intra or inter, transform size, then either intra modes or references, vectors and filter.
 * Decisions depend on those before them and on the records above and to the left, so the order of
 * the reads is that of the stream and can't be changed. Vectors are left to readMotion(), which
 * needs size, segment and references to be set. Where the tile is marked as damaged by then, the
 * block gets no vectors and no filter.
 */
#include "codecs/video/svac2/ModeReader.h"

#include "codecs/video/svac2/IntraModes.h"
#include "codecs/video/svac2/MotionReader.h"
#include "codecs/video/svac2/ReferenceContexts.h"

namespace codecs::svac2 {

namespace {

class ModeReader {
public:
    ModeReader(TileContext& tile, Block& block)
        : tile_(tile),
          decoder_(tile.decoder),
          header_(tile.picture.header),
          probabilities_(tile.probabilities),
          block_(block),
          info_(block.info),
          above_(block.hasAbove ? tile.picture.modes.at(block.row - 1, block.column) : nullptr),
          left_(block.hasLeft ? tile.picture.modes.at(block.row, block.column - 1) : nullptr) {}

    void read() {
        readSegment();
        // Where the segment sets the flag, none is read. The context, 0 to 2, counts the skipped
        // neighbours.
        info_.isSkipped = header_.segmentation.has(info_.segment, Segmentation::Skip) ||
                          decoder_.read(probabilities_.isSkipped[isSkipped(above_) + isSkipped(left_)]);
        const bool isInter = !header_.isIntra && readIsInter();
        // A skipped inter block has no size of its own in the stream and gets the largest.
        info_.transform = readTransform(!isInter || !info_.isSkipped);
        if (!isInter) return readIntra();
        readReferences();
        // A reference that doesn't exist must not reach the vector search, which uses its number
        // as an index.
        if (tile_.isDamaged) return;
        readMotion(tile_, block_);
        info_.filter = readFilter();
    }

private:
    static std::size_t isSkipped(const ModeInfo* neighbour) {
        return neighbour && neighbour->isSkipped ? 1 : 0;
    }

    // --- Segments

    template <typename Visit>
    void forMap(Visit visit) const {
        // The map has an entry for each 8x8 samples, row after row. A block may reach past the
        // picture, so it is cut off at the right and at the bottom.
        const std::size_t columns = static_cast<std::size_t>(tile_.picture.columns);
        const int right = std::min(block_.column + widthIn8(info_.size), tile_.picture.columns);
        const int bottom = std::min(block_.row + heightIn8(info_.size), tile_.picture.rows);
        for (int row = block_.row; row < bottom; ++row)
            for (int column = block_.column; column < right; ++column)
                visit(static_cast<std::size_t>(row) * columns + static_cast<std::size_t>(column));
    }
    std::uint8_t previousAt(std::size_t at) const { return tile_.previousSegments.segments[at]; }

    void readSegment() {
        const Segmentation& segmentation = header_.segmentation;
        if (!segmentation.isOn) return;
        // Becomes the lowest number that the previous map has under the block: 3, 1, 2 and 1 give
        // 1. It starts from 7, the highest that three bits can name.
        std::uint8_t predicted = 7;
        forMap([&](std::size_t at) { predicted = std::min(predicted, previousAt(at)); });
        if (!segmentation.updatesMap) {
            // Carried over entry by entry, not as one number, since the block may cover several
            // segments.
            forMap([&](std::size_t at) { tile_.segments.segments[at] = previousAt(at); });
            info_.segment = header_.isIntra ? std::uint8_t{0} : predicted;
            return;
        }
        if (!header_.isIntra && segmentation.isPredicted) {
            const std::size_t context = std::size_t{above_ && above_->isSegmentPredicted} +
                                        std::size_t{left_ && left_->isSegmentPredicted};
            // Kept in the record because later blocks take their context from it.
            info_.isSegmentPredicted = decoder_.read(segmentation.predictionProbabilities[context]);
        }
        info_.segment = info_.isSegmentPredicted ? predicted : readSegmentNumber();
        forMap([&](std::size_t at) { tile_.segments.segments[at] = info_.segment; });
    }

    // Three decisions, the highest bit first, through seven nodes: one, then two, then four. 1, 0,
    // 1 use nodes 0, 2 and 5 and give segment 5.
    std::uint8_t readSegmentNumber() {
        const auto& tree = header_.segmentation.treeProbabilities;
        const std::size_t first = decoder_.read(tree[0]) ? 1 : 0;
        const std::size_t second = decoder_.read(tree[1 + first]) ? 1 : 0;
        const std::size_t third = decoder_.read(tree[3 + 2 * first + second]) ? 1 : 0;
        return static_cast<std::uint8_t>(4 * first + 2 * second + third);
    }

    // --- Transform

    TransformSize readTransform(bool canChoose) {
        const TransformSize largest = largestTransform(info_.size);
        // A mode fixed for the picture is an upper limit: smaller blocks use the largest transform
        // that fits into them.
        if (header_.transformMode != PictureHeader::kTransformPerBlock)
            return std::min(largest, static_cast<TransformSize>(header_.transformMode));
        if (!canChoose || info_.hasParts()) return largest;
        // A skipped neighbour counts as the largest size of this block, not as its own.
        const auto sizeOf = [largest](const ModeInfo& block) {
            return int{block.isSkipped ? largest : block.transform};
        };
        // A missing neighbour is taken to be like the other one; with both missing the context is
        // 1. For a largest size of 16x16 (2), two neighbours with 8x8 (1 + 1) give 0.
        const int above = above_ ? sizeOf(*above_) : left_ ? sizeOf(*left_) : largest;
        const int left = left_ ? sizeOf(*left_) : above;
        const std::size_t context = above + left > largest ? 1 : 0;
        const std::uint8_t* const nodes =
            largest == Transform32x32   ? probabilities_.transform32[context].data()
            : largest == Transform16x16 ? probabilities_.transform16[context].data()
                                        : probabilities_.transform8[context].data();
        // Each 1 goes one size up, and the largest needs no 0 to end it: up to 16x16 takes two
        // reads at most.
        int size = 0;
        while (size < largest && decoder_.read(nodes[size])) ++size;
        return static_cast<TransformSize>(size);
    }

    // --- Intra

    void readIntra() {
        if (info_.hasParts()) {
            for (int part = 0; part < 4; ++part) {
                if (!info_.isCoded(part)) continue;
                const auto at = static_cast<std::size_t>(part);
                // Parts 0 and 1 lie below the neighbour's parts 2 and 3, parts 0 and 2 beside its
                // parts 1 and 3. Further inside, the parts read before are used.
                const int above = part >= 2 ? info_.parts[at - 2].mode : modeBeside(above_, at + 2);
                const int left = part % 2 != 0 ? info_.parts[at - 1].mode : modeBeside(left_, at + 1);
                info_.parts[at].mode = readIntraMode(above, left);
                // Also sets the part that isn't coded, so that parts[3] holds a mode for 4x8 and
                // 8x4 too.
                info_.spread(part);
            }
            info_.mode = info_.parts[3].mode;
        } else {
            info_.mode = readIntraMode(modeBeside(above_, 2), modeBeside(left_, 1));
        }
        constexpr int kSameAsLuma = 175;
        if (!decoder_.read(kSameAsLuma)) {
            info_.chromaMode = info_.mode;
            return;
        }
        constexpr std::array<Mode, 4> kModes{ModeDc, ModePlane, ModeVertical, ModeHorizontal};
        const Mode mode = kModes[static_cast<std::size_t>(decoder_.readLiteral(2))];
        // The luma mode has its own code above, so naming it again means the gradient: with
        // vertical luma, the literal 2 gives ModeGradient.
        info_.chromaMode = mode == info_.mode ? ModeGradient : mode;
    }

    static int modeBeside(const ModeInfo* neighbour, std::size_t part) {
        // A missing or inter neighbour has no direction to offer and counts as DC.
        if (!neighbour || neighbour->isInter()) return ModeDc;
        return neighbour->hasParts() ? neighbour->parts[part].mode : neighbour->mode;
    }

    std::uint8_t readIntraMode(int above, int left) {
        IntraCandidates candidates = intraCandidates(above, left);
        auto& modes = candidates.modes;
        if (decoder_.read(candidates.probability)) {
            // The index goes by the order of intraCandidates(), so this must come before the
            // sorting.
            const int index = decoder_.readBit() ? 1 + decoder_.readLiteral(2) : 0;
            return static_cast<std::uint8_t>(modes[static_cast<std::size_t>(index)]);
        }
        // The other modes are numbered without the candidates, which must be passed in rising
        // order. With 0, 1, 2, 13 and 27, the value 10 grows to 13 after the first three, to 14
        // after the fourth, and stays there.
        int mode = decoder_.readLiteral(5);
        std::ranges::sort(modes);
        for (const int candidate : modes)
            if (mode >= candidate) ++mode;
        return static_cast<std::uint8_t>(mode);
    }

    // --- Inter

    bool readIsInter() {
        const Segmentation& segmentation = header_.segmentation;
        // The segment's reference decides and nothing is read; 0 means intra.
        if (segmentation.has(info_.segment, Segmentation::Reference))
            return segmentation.value(info_.segment, Segmentation::Reference) != 0;
        return decoder_.read(probabilities_.isInter[static_cast<std::size_t>(isInterContext(above_, left_))]);
    }

    void readReferences() {
        const Segmentation& segmentation = header_.segmentation;
        int kind = 0;
        bool isCompound = false;
        if (segmentation.has(info_.segment, Segmentation::Reference)) {
            kind = segmentation.value(info_.segment, Segmentation::Reference);
        } else {
            isCompound = header_.referenceMode == ReferenceMode::Compound;
            if (header_.referenceMode == ReferenceMode::PerBlock)
                isCompound = decoder_.read(
                    probabilities_.isCompound[static_cast<std::size_t>(isCompoundContext(above_, left_))]);
            kind = isCompound ? readCompoundKind() : readSingleKind();
        }
        // A kind that comes from the segment isn't bounded by the number of references, and a
        // compound block also needs the common one. Damage found earlier stays marked.
        tile_.isDamaged |=
            kind > header_.references || (isCompound && header_.references < kCompoundReference);
        info_.references = {static_cast<std::int8_t>(kind),
                            static_cast<std::int8_t>(isCompound ? kCompoundReference : int{ModeInfo::kNone})};
    }

    int readSingleKind() {
        // Each 1 moves on by one kind, and the last one available needs no 0: with 3 references,
        // 1, 1 gives 3.
        int kind = 1;
        for (int node = 0; node < 4 && kind < header_.references; ++node, ++kind) {
            const auto context = static_cast<std::size_t>(singleReferenceContext(node, above_, left_));
            if (!decoder_.read(probabilities_.singleReference[context][static_cast<std::size_t>(node)]))
                break;
        }
        return kind;
    }

    // All but the common one.
    int readCompoundKind() {
        constexpr std::array<int, 4> kKinds{1, 2, 4, 5};
        // Moves on only while the next kind exists: with 4 references, 1, 1 gives 4 without a
        // third read.
        std::size_t node = 0;
        for (; node < 3 && kKinds[node + 1] <= header_.references; ++node) {
            const auto context =
                static_cast<std::size_t>(compoundReferenceContext(static_cast<int>(node), above_, left_));
            if (!decoder_.read(probabilities_.compoundReference[context][node])) break;
        }
        return kKinds[node];
    }

    std::uint8_t readFilter() {
        if (header_.filter != PictureHeader::kSwitchableFilter)
            return static_cast<std::uint8_t>(header_.filter);
        // Whole samples need no interpolation, so no filter is coded. The vectors must have been
        // read by now.
        if (!hasFractions()) return 0;
        constexpr std::size_t kNone = 4;
        const auto filterOf = [](const ModeInfo* neighbour) {
            return neighbour && neighbour->isInter() ? std::size_t{neighbour->filter} : kNone;
        };
        const std::size_t above = filterOf(above_), left = filterOf(left_);
        // Two equal neighbours, or the only one with a filter, give that number; two that differ,
        // or none, give 4. So 1 above and 2 at the left make 4, but 1 above alone makes 1.
        const std::size_t context = above == left || left == kNone ? above : above == kNone ? left : kNone;
        const auto& nodes = probabilities_.filter[context];
        // The codes are 0 for filter 0, 11 for 2, 100 for 1 and 101 for 3.
        if (!decoder_.read(nodes[0])) return 0;
        if (decoder_.read(nodes[1])) return 2;
        return decoder_.read(nodes[2]) ? 3 : 1;
    }

    bool hasFractions() const {
        const auto has = [this](const std::array<Vector, 2>& vectors) {
            // The low three bits are the eighths, in negative numbers too: -8 has none.
            const auto isBroken = [](Vector vector) { return ((vector.x | vector.y) & 7) != 0; };
            return isBroken(vectors[0]) || (info_.isCompound() && isBroken(vectors[1]));
        };
        // In parts, the block's own vectors are just those of the last one, so all four are looked
        // at.
        if (!info_.hasParts()) return has(info_.vectors);
        return std::ranges::any_of(info_.parts,
                                   [&](const ModeInfo::Part& part) { return has(part.vectors); });
    }

    TileContext& tile_;
    ArithmeticDecoder& decoder_;
    const PictureHeader& header_;
    const Probabilities& probabilities_;
    Block& block_;
    ModeInfo& info_;
    const ModeInfo* const above_;  // null: none in the same tile
    const ModeInfo* const left_;
};

}  // namespace

void readModes(TileContext& tile, Block& block) { ModeReader(tile, block).read(); }

}  // namespace codecs::svac2
