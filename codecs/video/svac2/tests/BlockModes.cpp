/*
 * Decides how each block is predicted, at random or by fitting a source picture, and writes these
 * decisions with probabilities picked by the blocks above and to the left. Each decision is stored
 * in the block, as later steps and later blocks take their contexts from it. The order of steps is
 * therefore fixed: segment, skip, intra or inter, transform size, then modes or references.
 * Whatever a segment prescribes is stored without writing a bit.
 */
#include <limits>
#include <numeric>

#include "codecs/video/svac2/tests/Kernels.h"
#include "codecs/video/svac2/tests/PictureCoder.h"

namespace svac2test {
namespace {

// The five modes must differ from each other: `codeLumaMode` numbers the remaining 32 by how many
// candidates lie below them. `kind` picks the probability that a candidate is hit.
struct IntraCandidates {
    std::array<int, 5> modes;
    int kind;
};

IntraCandidates candidatesOf(int a, int b) {
    const int lo = std::min(a, b);
    const int hi = std::max(a, b);
    const int middle = (lo + hi) >> 1;
    // The last two are the adjacent directions, 9 and 11 for 10. The modulo keeps them within 2 to
    // 35, so 35 is followed by 2.
    if (lo == hi && lo >= 3) return {{lo, 0, 1, (lo + 31) % 34 + 2, (lo - 1) % 34 + 2}, 0};
    if (lo == hi) return {{lo, lo == 0 ? 1 : 0, lo <= 1 ? 2 : 1, 13, 27}, 1};
    // With `hi` at 36, `middle + 2` could be 37, which is no mode, so 27 stands in.
    if (lo >= 3 && hi - lo < 4)
        return {{middle, middle - 2, middle - 1, middle + 1, hi == 36 ? 27 : middle + 2}, 2};
    // From a difference of 4 on, the middle can't meet `lo + 1` or `hi - 1`: 3 and 7 give 5, 3, 4,
    // 7, 6. With 3 and 6, both the middle and `lo + 1` would be 4.
    if (lo >= 3 && hi - lo < 12) return {{middle, lo, lo + 1, hi, hi - 1}, 3};
    if (lo >= 3) return {{lo, 1, lo + 1, hi, hi - 1}, 4};
    if (hi >= 4) return {{lo, lo != 1 ? 1 : 0, hi - 1, hi, hi == 36 ? 27 : hi + 1}, 5};
    return {{0, 1, 2, hi == 3 ? 3 : 13, 27}, 6};
}

bool has(const Block& block, int reference) {
    return block.references[0] == reference || block.references[1] == reference;
}

// ---- Contexts of reference kinds. `a` and `b` are the neighbours, or null.

int compoundContext(const Block* a, const Block* b) {
    // The reference that `chooseReferences` puts second in each compound block. A single block
    // that uses it counts as closer to compound than other single blocks do.
    constexpr int fixed = 3;
    if (a == nullptr && b == nullptr) return 1;
    if (a == nullptr || b == nullptr) {
        const Block& one = a != nullptr ? *a : *b;
        return one.compound() ? 3 : one.references[0] == fixed;
    }
    if (a->compound() && b->compound()) return 4;
    if (!a->compound() && !b->compound()) return (a->references[0] == fixed) != (b->references[0] == fixed);
    const Block& single = a->compound() ? *b : *a;
    // An intra neighbour beside a compound one counts like one with the fixed reference.
    return single.inter() && single.references[0] != fixed ? 2 : 3;
}

// How two neighbours stand to each other.
struct Pair {
    const Block* only = nullptr;      // no other neighbour
    const Block* beside = nullptr;    // the other one is intra
    const Block* compound = nullptr;  // one of each
    const Block* single = nullptr;
    bool bothSingle = false;
    bool bothCompound = false;
    bool none = false;  // no neighbour, or none that is inter

    // A lone intra neighbour sets both `only` and `none`, so callers have to ask for `none` first.
    // Past that, exactly one of the other cases holds, and what remains at the end of their chains
    // is one compound and one single block.
    Pair(const Block* a, const Block* b) {
        if (a == nullptr && b == nullptr) {
            none = true;
        } else if (a == nullptr || b == nullptr) {
            only = a != nullptr ? a : b;
            none = !only->inter();
        } else if (!a->inter() && !b->inter()) {
            none = true;
        } else if (!a->inter() || !b->inter()) {
            beside = a->inter() ? a : b;
        } else if (a->compound() != b->compound()) {
            compound = a->compound() ? a : b;
            single = a->compound() ? b : a;
        } else {
            bothCompound = a->compound();
            bothSingle = !bothCompound;
        }
    }
};

// Context of the question whether the reference is `node + 1` or a later one, from 0 to 4. It
// compares how the neighbours would have answered; 2 is the neutral value when none of them is
// inter.
int singleContext(int node, const Block* a, const Block* b) {
    const Pair pair(a, b);
    if (pair.none) return 2;
    const int kind = node + 1;
    const auto first = [](const Block* block) { return block->references[0]; };
    if (node == 0) {
        // Here it makes no difference whether the other neighbour is missing or intra; the later
        // nodes keep the two apart.
        if (const Block* one = pair.only != nullptr ? pair.only : pair.beside) {
            if (one->compound()) return has(*one, 1) ? 2 : 1;
            return first(one) == 1 ? 4 : 0;
        }
        if (pair.bothSingle) return 2 * ((first(a) == 1) + (first(b) == 1));
        if (pair.bothCompound) return has(*a, 1) || has(*b, 1) ? 2 : 1;
        if (first(pair.single) == 1) return has(*pair.compound, 1) ? 4 : 3;
        return has(*pair.compound, 1);
    }
    // Compound blocks share 3 as their second reference, so equal pairs give 3 at node 2 in any
    // case; at the other nodes the first reference decides.
    if (pair.bothCompound) {
        if (a->references != b->references) return 2;
        return has(*a, kind) ? 3 : 0;
    }
    if (node == 1) {
        if (pair.only != nullptr) {
            if (pair.only->compound()) return has(*pair.only, 2) ? 3 : 0;
            return first(pair.only) == 1 ? 2 : first(pair.only) == 2 ? 4 : 0;
        }
        if (pair.beside != nullptr) {
            if (pair.beside->compound()) return has(*pair.beside, 2) ? 3 : 1;
            return first(pair.beside) == 1 ? 3 : first(pair.beside) == 2 ? 4 : 0;
        }
        if (pair.bothSingle) {
            if (first(a) == 1 && first(b) == 1) return 3;
            // A neighbour with reference 1 never got as far as this node, so the other one decides
            // alone.
            if (first(a) == 1 || first(b) == 1) return first(first(a) == 1 ? b : a) == 2 ? 4 : 0;
            return 2 * ((first(a) == 2) + (first(b) == 2));
        }
        const bool two = has(*pair.compound, 2);
        if (first(pair.single) == 2) return two ? 4 : 3;
        if (first(pair.single) == 3) return two ? 1 : 0;
        return two ? 3 : 1;
    }
    // Nodes 2 and 3 share what follows; `third` is set for node 2, which asks for reference 3.
    const bool third = kind == 3;
    if (pair.only != nullptr) {
        if (!pair.only->compound()) return first(pair.only) == kind ? 4 : 2;
        if (third) return has(*pair.only, 4) ? 1 : 2;
        return has(*pair.only, 4) ? 3 : has(*pair.only, 5) ? 1 : 2;
    }
    if (pair.beside != nullptr) {
        if (pair.beside->compound()) return has(*pair.beside, kind) ? 3 : 1;
        if (first(pair.beside) == kind) return 4;
        return first(pair.beside) == kind + 1 ? 0 : third ? 3 : 2;
    }
    if (pair.bothSingle) {
        // Node 2 spreads over 0, 2 and 4, node 3 over 2, 3 and 4.
        const int sum = (first(a) == kind) + (first(b) == kind);
        return third ? 2 * sum : 2 + sum;
    }
    if (first(pair.single) == kind) return has(*pair.compound, kind) ? 4 : 3;
    if (third || first(pair.single) != 5) return 2;
    return has(*pair.compound, 4) ? 2 : 0;
}

// Context for the first reference of a compound block, which is one of 1, 2, 4 and 5. Node 0
// separates 1 from the rest, node 1 separates 2, and node 2 separates 4 from 5.
int compoundReferenceContext(int node, const Block* a, const Block* b) {
    const Pair pair(a, b);
    if (pair.none) return 2;
    const auto first = [](const Block* block) { return block->references[0]; };
    if (node == 0) {
        const auto later = [&](const Block* block) {
            return first(block) == 2 || first(block) == 4 || first(block) == 5;
        };
        if (pair.only != nullptr) return later(pair.only) ? 0 : pair.only->compound() ? 4 : 3;
        if (pair.beside != nullptr) return later(pair.beside) ? 1 : 3;
        if (first(a) == first(b) && later(a)) return 0;
        if (pair.bothSingle) {
            // Both are inter here, so a sum of 4 from different references can only be 1 and 3.
            if (first(a) + first(b) == 4 && first(a) != first(b)) return 4;
            return first(a) == first(b) ? 3 : 1;
        }
        if (pair.bothCompound) return first(a) == 1 && first(b) == 1 ? 4 : 2;
        if (later(pair.compound)) return later(pair.single) ? 4 : 1;
        return later(pair.single) ? 2 : 4;
    }
    const int kind = node == 1 ? 2 : 4;
    // References that an earlier node has already split off: 1, and at node 2 also 2.
    const auto near = [&](const Block* block) {
        return first(block) == 1 || (node == 2 && first(block) == 2);
    };
    if (pair.only != nullptr) {
        if (pair.only->compound()) return first(pair.only) == kind ? 0 : 4;
        return first(pair.only) == kind ? 3 : near(pair.only) ? 2 : 1;
    }
    if (pair.beside != nullptr) return first(pair.beside) == kind ? 3 : 1;
    if (first(a) == first(b) && first(a) != kind) return 0;
    if (pair.bothSingle || pair.bothCompound) {
        if (first(a) == kind) return 3 + (first(b) == kind);
        return first(b) == kind ? 3 : 1;
    }
    if (first(pair.compound) == kind) return 3 + (first(pair.single) == kind);
    if (first(pair.single) == kind) return near(pair.compound) ? 2 : 3;
    return near(pair.compound) || near(pair.single) ? 2 : 1;
}

}  // namespace

// The neighbour at the block's top left corner, however large the block is. Outside the tile there
// is none, so contexts don't reach across its edges.
const Block* PictureCoder::above() const {
    return current_->row > tile_.top ? blocks_->at(current_->row - 1, current_->column) : nullptr;
}

const Block* PictureCoder::left() const {
    return current_->column > tile_.left ? blocks_->at(current_->row, current_->column - 1) : nullptr;
}

// Three bits down a tree of seven probabilities, the highest first. Segment 5 writes 1 with
// `tree[0]`, 0 with `tree[2]` and 1 with `tree[5]`.
void PictureCoder::codeSegmentTree(int segment) {
    const auto& tree = parameters_.segmentation.tree;
    coder_.bit(segment >> 2, tree[0]);
    coder_.bit(segment >> 1 & 1, tree[1 + (segment >> 2)]);
    coder_.bit(segment & 1, tree[3 + (segment >> 1)]);
}

void PictureCoder::codeSegment(Block& block) {
    const Segmentation& segmentation = parameters_.segmentation;
    if (!segmentation.enabled) return;
    // Blocks may hang over the right and bottom edges of the picture, and the maps have no places
    // there.
    const auto each = [&](const auto& act) {
        for (int r = block.row; r < std::min(block.row + block.height(), blocks_->rows); ++r) {
            for (int c = block.column; c < std::min(block.column + block.width(), blocks_->columns); ++c) {
                act(r * blocks_->columns + c);
            }
        }
    };
    // The smallest number that the previous map has under the block; 7 is the largest there is.
    int foretold = 7;
    each([&](int i) { foretold = std::min(foretold, previousSegments_[i]); });
    if (!segmentation.changesMap) {
        // Each place keeps its own old number, even where the block as a whole takes the smallest,
        // so the map passes on unchanged.
        each([&](int i) { segments_[i] = previousSegments_[i]; });
        block.segment = parameters_.inter ? foretold : 0;
        return;
    }
    block.segment = draw(8);
    // Segments that leave everything out are for blocks of 8x8 samples and more.
    while (block.size < block8 && segmentation.has[block.segment][Segmentation::skip])
        block.segment = draw(8);
    if (parameters_.inter && segmentation.foretold) {
        int context = 0;
        for (const Block* neighbour : {above(), left()})
            context += neighbour != nullptr && neighbour->segmentForetold;
        // A small block can't take a foretold segment that leaves everything out, for the same
        // reason as above.
        block.segmentForetold =
            chance(50) && (block.size >= block8 || !segmentation.has[foretold][Segmentation::skip]);
        coder_.bit(block.segmentForetold, segmentation.prediction[context]);
        if (block.segmentForetold) block.segment = foretold;
    }
    if (!block.segmentForetold) codeSegmentTree(block.segment);
    each([&](int i) { segments_[i] = block.segment; });
}

void PictureCoder::codeSkip(Block& block) {
    const Segmentation& segmentation = parameters_.segmentation;
    if (segmentation.enabled && segmentation.has[block.segment][Segmentation::skip]) {
        block.skipped = true;
        return;
    }
    int context = 0;
    for (const Block* neighbour : {above(), left()}) context += neighbour != nullptr && neighbour->skipped;
    // With a source, blocks are never skipped by choice.
    block.skipped = source_ == nullptr && chance(parameters_.usual && parameters_.inter ? 60 : 20);
    coder_.bit(block.skipped, probabilities_.skip[context]);
}

// Without `choose`, or with a mode other than 4, nothing is written: the size is the largest that
// both block and mode allow. Mode 4 then sets no limit beyond that of the block.
void PictureCoder::codeTransformSize(Block& block, bool choose) {
    const int largest = largestTransforms[block.size];
    if (!choose || parameters_.transformMode != 4 || block.size < block8) {
        block.transform = std::min(largest, std::min(parameters_.transformMode, 3));
        return;
    }
    // A missing neighbour is replaced by the other one, and a skipped one counts as the largest
    // size. For 16x16 blocks, 1 and 1 give context 0, 1 and 2 give context 1; with no neighbours
    // it is 1.
    const auto seen = [&](const Block* neighbour, const Block* other) {
        if (neighbour == nullptr) neighbour = other;
        return neighbour == nullptr || neighbour->skipped ? largest : neighbour->transform;
    };
    const int context = seen(above(), left()) + seen(left(), above()) > largest;
    const Probability* nodes = largest == 3   ? probabilities_.transform32[context].data()
                               : largest == 2 ? probabilities_.transform16[context].data()
                                              : probabilities_.transform8[context].data();
    block.transform = parameters_.usual && chance(70) ? largest : draw(largest + 1);
    // A one for each size passed, then a zero, which the largest size goes without: of 0 to 3, 1
    // is written as 10 and 3 as 111.
    for (int node = 0; node < largest; ++node) {
        coder_.bit(block.transform > node, nodes[node]);
        if (block.transform == node) break;
    }
}

// The segment comes first because `codeSkip` looks up what it prescribes, and the transform size
// comes before the modes because `chooseLumaMode` compares squares of that size.
void PictureCoder::codeIntraBlock(Block& block) {
    codeSegment(block);
    codeSkip(block);
    codeTransformSize(block, true);
    codeIntraModes(block);
}

int PictureCoder::chooseLumaMode(const Block& block, int part) {
    if (source_ == nullptr) return draw(37);
    // As if everything around the block looked like the source.
    const Plane& plane = source_->planes[0];
    // Only the first transform square of the part is compared, not the whole block. Parts other
    // than 0 occur just in blocks narrower or lower than 8 samples, hence the steps of 4.
    const int side = 4 << block.transform;
    const int x0 = 8 * block.column + 4 * (part % 2);
    const int y0 = 8 * block.row + 4 * (part / 2);
    Edges edges;
    edges.corner = plane.nearest(x0 - 1, y0 - 1);
    for (int i = 0; i < 2 * side; ++i) {
        edges.above[i] = plane.nearest(x0 + i, y0 - 1);
        edges.left[i] = plane.nearest(x0 - 1, y0 + i);
    }
    std::vector<int> samples(side * side);
    int best = 0;
    int least = std::numeric_limits<int>::max();
    for (int mode = 0; mode < 37; ++mode) {
        // Modes 0 to 2, vertical and horizontal are always tried, the others half of the time. So
        // there is always a result, and of equal sums the lowest mode wins.
        if (mode > 2 && mode != verticalMode && mode != horizontalMode && chance(50)) continue;
        predictIntra(mode, side, edges, samples.data());
        int sum = 0;
        for (int i = 0; i < side * side; ++i) {
            sum += std::abs(samples[i] - plane.nearest(x0 + i % side, y0 + i / side));
        }
        if (sum < least) least = sum, best = mode;
    }
    return best;
}

// Returns the mode instead of storing it; `codeIntraModes` must store it before the next part,
// which may look at it.
int PictureCoder::codeLumaMode(const Block& block, int part) {
    const auto modeOf = [](const Block* neighbour, int of) {
        return neighbour == nullptr || neighbour->inter() ? 0 : neighbour->parts[of].mode;
    };
    // The lower parts look at the part above them in the same block, the upper ones at the bottom
    // row of the block above. Likewise to the left, where even parts look at the right column of
    // the neighbour.
    const int up = part >= 2 ? block.parts[part - 2].mode : modeOf(above(), part + 2);
    const int before = part % 2 != 0 ? block.parts[part - 1].mode : modeOf(left(), part + 1);
    IntraCandidates candidates = candidatesOf(up, before);
    const int mode =
        chance(40) && source_ == nullptr ? candidates.modes[draw(5)] : chooseLumaMode(block, part);
    constexpr int probabilities[] = {80, 84, 110, 128, 128, 110, 80};
    const auto found = std::find(candidates.modes.begin(), candidates.modes.end(), mode);
    const int index = static_cast<int>(found - candidates.modes.begin());
    coder_.bit(index < 5, probabilities[candidates.kind]);
    if (index < 5) {
        coder_.bit(index > 0);
        if (index > 0) coder_.literal(2, index - 1);
    } else {
        // Leaving out the candidates makes the other 32 modes fit five bits. With candidates 0, 1,
        // 2, 13 and 27, mode 20 has four of them below and is written as 16, and mode 36 as 31.
        const auto below =
            std::count_if(candidates.modes.begin(), candidates.modes.end(), [&](int m) { return m < mode; });
        coder_.literal(5, mode - static_cast<int>(below));
    }
    return mode;
}

void PictureCoder::codeIntraModes(Block& block) {
    block.references = {0, -1};
    // Steps in parts: a 4x8 block codes parts 0 and 1, an 8x4 block parts 0 and 2, and blocks from
    // 8x8 on only part 0.
    const int across = std::min(blockWidths[block.size], 2);
    const int down = std::min(blockHeights[block.size], 2);
    for (int y = 0; y < 2; y += down) {
        for (int x = 0; x < 2; x += across) {
            const int part = 2 * y + x;
            const int mode = codeLumaMode(block, part);
            // Copies the mode to the right and down as far as it reaches. Parts below that have a
            // mode of their own are overwritten in the next row.
            for (int i = part; i < 4; ++i) {
                if (i % 2 >= x && i % 2 < x + across) block.parts[i].mode = mode;
            }
        }
    }
    std::array<int, 4> others{0, 2, 13, 27};
    // The luma mode has a code of its own, so its place in the list is free for mode 1: luma mode
    // 13 leaves 0, 2, 1 and 27. If the luma mode is 1, nothing needs replacing.
    std::replace(others.begin(), others.end(), block.mode(), 1);
    const int other = draw(5);
    coder_.bit(other < 4, 175);
    if (other < 4) coder_.literal(2, other);
    block.chromaMode = other < 4 ? others[other] : block.mode();
}

// ---- Inter pictures

void PictureCoder::codeInterPictureBlock(Block& block) {
    codeSegment(block);
    codeSkip(block);
    const Segmentation& segmentation = parameters_.segmentation;
    bool inter = chance(parameters_.usual ? 97 : 85);
    // A reference of 0 in the segment means intra.
    if (segmentation.enabled && segmentation.has[block.segment][Segmentation::reference]) {
        inter = segmentation.values[block.segment][Segmentation::reference] != 0;
    } else {
        const Block* up = above();
        const Block* before = left();
        int context = 0;
        // Two intra neighbours give 3, one of two gives 1, a lone intra one gives 2, and
        // everything else 0.
        if (up != nullptr && before != nullptr) {
            context = !up->inter() && !before->inter() ? 3 : !up->inter() || !before->inter();
        } else if (up != nullptr || before != nullptr) {
            context = (up != nullptr ? up : before)->inter() ? 0 : 2;
        }
        coder_.bit(inter, probabilities_.inter[context]);
    }
    // A skipped inter block has no residual to transform, so it takes the largest size unwritten.
    // Intra blocks still choose, skipped or not.
    codeTransformSize(block, !block.skipped || !inter);
    if (inter) {
        codeInterData(block);
    } else {
        codeIntraModes(block);
    }
}

void PictureCoder::chooseReferences(Block& block) {
    const Segmentation& segmentation = parameters_.segmentation;
    const int count = static_cast<int>(parameters_.references.size());
    if (segmentation.enabled && segmentation.has[block.segment][Segmentation::reference]) {
        block.references = {segmentation.values[block.segment][Segmentation::reference], -1};
        return;
    }
    const int mode = parameters_.referenceMode;
    if (mode == 0 || (mode == 2 && chance(50))) {
        block.references = {1 + draw(count), -1};
        return;
    }
    constexpr int kinds[] = {1, 2, 4, 5};
    // Needs at least three references, as 3 is always the second one. With three, the first is 1
    // or 2; with five, any of the four. The contexts compare first references, so the order
    // matters.
    block.references = {kinds[draw(count - 1)], 3};
}

void PictureCoder::codeReferences(const Block& block) {
    const Segmentation& segmentation = parameters_.segmentation;
    if (segmentation.enabled && segmentation.has[block.segment][Segmentation::reference]) return;
    const Block* up = above();
    const Block* before = left();
    if (parameters_.referenceMode == 2) {
        coder_.bit(block.compound(), probabilities_.compound[compoundContext(up, before)]);
    }
    const int count = static_cast<int>(parameters_.references.size());
    const int kind = block.references[0];
    if (block.compound()) {
        // Closes the gap that 3 leaves: 1, 2, 4 and 5 become places 0 to 3. The last available
        // place ends without a zero, so with five references 4 is 110 and 5 is 111.
        const int place = kind > 3 ? kind - 2 : kind - 1;
        for (int node = 0; node < std::min(count - 2, 3); ++node) {
            const auto& nodes = probabilities_.compoundReference[compoundReferenceContext(node, up, before)];
            coder_.bit(place > node, nodes[node]);
            if (place == node) return;
        }
        return;
    }
    // The same scheme without a gap: with three references, 1 is 0, 2 is 10 and 3 is 11.
    for (int node = 0; node < count - 1; ++node) {
        const auto& nodes = probabilities_.singleReference[singleContext(node, up, before)];
        coder_.bit(kind > node + 1, nodes[node]);
        if (kind == node + 1) return;
    }
}

// Zero is written as 0, nearest as 10, near as 110 and new as 111.
void PictureCoder::codeInterMode(int mode, int context) {
    const auto& nodes = probabilities_.interMode[context];
    coder_.bit(mode != zeroMode, nodes[0]);
    if (mode == zeroMode) return;
    coder_.bit(mode != nearestMode, nodes[1]);
    if (mode != nearestMode) coder_.bit(mode == newMode, nodes[2]);
}

// 5 lets each block choose; any other value holds for the whole picture and writes nothing. The
// vectors must be set before this, since they decide whether there is a choice.
void PictureCoder::codeFilter(Block& block) {
    block.filter = parameters_.filter;
    if (parameters_.filter != 5) return;
    bool whole = true;
    for (const Block::Part& part : block.parts) {
        for (int i = 0; i < block.count(); ++i)
            whole = whole && part.vectors[i].x % 8 == 0 && part.vectors[i].y % 8 == 0;
    }
    // Vectors in whole samples need no interpolation, so no filter is written. The 0 still counts
    // in the contexts of later blocks.
    block.filter = 0;
    if (whole) return;
    const auto seen = [](const Block* neighbour) {
        return neighbour != nullptr && neighbour->inter() ? neighbour->filter : 4;
    };
    const int a = seen(above());
    const int b = seen(left());
    // 4 stands for no inter neighbour. Two equal filters or a single known one give the context
    // directly; two different ones give 4 again.
    const int context = a == b ? a : a == 4 ? b : b == 4 ? a : 4;
    const auto& nodes = probabilities_.filter[context];
    block.filter = draw(4);
    // 0 is written as 0, 2 as 11, 1 as 100 and 3 as 101.
    coder_.bit(block.filter != 0, nodes[0]);
    if (block.filter == 0) return;
    coder_.bit(block.filter == 2, nodes[1]);
    if (block.filter != 2) coder_.bit(block.filter == 3, nodes[2]);
}

}  // namespace svac2test
