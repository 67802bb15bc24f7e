#include "codecs/video/svac2/ReferenceContexts.h"

#include <utility>

namespace codecs::svac2 {

namespace {

bool has(const ModeInfo& block, int kind) {
    return block.references[0] == kind || block.references[1] == kind;
}

// The neighbours as the rules tell them apart: one alone, one inter block beside an intra one, or two.
struct Neighbours {
    const ModeInfo* only = nullptr;
    const ModeInfo* inter = nullptr;
    const ModeInfo* above = nullptr;
    const ModeInfo* left = nullptr;

    Neighbours(const ModeInfo* a, const ModeInfo* l) {
        if (!a || !l) {
            only = a ? a : l;
        } else if (a->isInter() && l->isInter()) {
            above = a;
            left = l;
        } else {
            inter = a->isInter() ? a : l->isInter() ? l : nullptr;
        }
    }
    // Of two: the one compound block and the single one.
    std::pair<const ModeInfo&, const ModeInfo&> compoundFirst() const {
        return above->isCompound() ? std::pair<const ModeInfo&, const ModeInfo&>{*above, *left}
                                   : std::pair<const ModeInfo&, const ModeInfo&>{*left, *above};
    }
    bool areAlike() const { return above->references == left->references; }
    bool areCompound() const { return above->isCompound() && left->isCompound(); }
    bool areSingle() const { return !above->isCompound() && !left->isCompound(); }
};

constexpr int kUnknown = 2;

// Kind 1 or another.
int singleFirst(const Neighbours& near) {
    const ModeInfo* const one = near.only ? near.only : near.inter;
    if (one && one->isInter()) {
        if (!one->isCompound()) return one->references[0] == 1 ? 4 : 0;
        return has(*one, 1) ? 2 : 1;
    }
    if (!near.above) return kUnknown;
    if (near.areSingle())
        return 2 * (int{near.above->references[0] == 1} + int{near.left->references[0] == 1});
    if (near.areCompound()) return has(*near.above, 1) || has(*near.left, 1) ? 2 : 1;
    const auto [compound, single] = near.compoundFirst();
    if (single.references[0] == 1) return has(compound, 1) ? 4 : 3;
    return has(compound, 1) ? 1 : 0;
}

// Kind 2 or a higher one.
int singleSecond(const Neighbours& near) {
    if (near.only) {
        const int first = near.only->references[0];
        if (near.only->isCompound()) return has(*near.only, 2) ? 3 : 0;
        return first <= 1 ? kUnknown : first == 2 ? 4 : 0;
    }
    if (near.inter) {
        const int first = near.inter->references[0];
        if (near.inter->isCompound()) return has(*near.inter, 2) ? 3 : 1;
        return first == 1 ? 3 : first == 2 ? 4 : 0;
    }
    if (!near.above) return kUnknown;
    if (near.areSingle()) {
        const int above = near.above->references[0], left = near.left->references[0];
        if (above == 1 && left == 1) return 3;
        if (above == 1 || left == 1) return (above == 1 ? left : above) == 2 ? 4 : 0;
        return 2 * (int{above == 2} + int{left == 2});
    }
    if (near.areCompound()) return !near.areAlike() ? 2 : has(*near.above, 2) ? 3 : 0;
    const auto [compound, single] = near.compoundFirst();
    const bool hasSecond = has(compound, 2);
    if (single.references[0] == 2) return hasSecond ? 4 : 3;
    if (single.references[0] == 3) return hasSecond ? 1 : 0;
    return hasSecond ? 3 : 1;
}

// Kind 3 or a higher one; kind 4 or 5.
int singleLater(const Neighbours& near, int kind) {
    if (near.only) {
        if (!near.only->isInter()) return kUnknown;
        if (!near.only->isCompound()) return near.only->references[0] == kind ? 4 : 2;
        if (kind == 3) return has(*near.only, 4) ? 1 : 2;
        return has(*near.only, 4) ? 3 : has(*near.only, 5) ? 1 : 2;
    }
    if (near.inter) {
        const int first = near.inter->references[0];
        if (near.inter->isCompound()) return has(*near.inter, kind) ? 3 : 1;
        if (first == kind) return 4;
        return first == kind + 1 ? 0 : kind == 3 ? 3 : 2;
    }
    if (!near.above) return kUnknown;
    if (near.areSingle()) {
        const int alike = int{near.above->references[0] == kind} + int{near.left->references[0] == kind};
        return kind == 3 ? 2 * alike : 2 + alike;
    }
    if (near.areCompound()) return !near.areAlike() ? 2 : has(*near.above, kind) ? 3 : 0;
    const auto [compound, single] = near.compoundFirst();
    if (single.references[0] == kind) return has(compound, kind) ? 4 : 3;
    return kind == 4 && single.references[0] == 5 && !has(compound, 4) ? 0 : 2;
}

// Kind 1 or a higher one, beside the common one.
int compoundFirst(const Neighbours& near) {
    const auto isLater = [](const ModeInfo& block) {
        const int first = block.references[0];
        return first == 2 || first == 4 || first == 5;
    };
    if (near.only) {
        if (!near.only->isInter()) return kUnknown;
        return isLater(*near.only) ? 0 : near.only->isCompound() ? 4 : 3;
    }
    if (near.inter) return isLater(*near.inter) ? 1 : 3;
    if (!near.above) return kUnknown;
    const int above = near.above->references[0], left = near.left->references[0];
    if (above == left && isLater(*near.above)) return 0;
    if (near.areSingle()) {
        if ((above == 3 && left == 1) || (above == 1 && left == 3)) return 4;
        return above == left ? 3 : 1;
    }
    if (near.areCompound()) return above == 1 && left == 1 ? 4 : 2;
    const auto [compound, single] = near.compoundFirst();
    if (isLater(compound)) return isLater(single) ? 4 : 1;
    return isLater(single) ? 2 : 4;
}

// Kind 2 or a higher one; kind 4 or 5. Lower kinds, which were decided on before, are near.
int compoundLater(const Neighbours& near, int kind) {
    const auto isNear = [kind](int first) { return first == 1 || (kind == 4 && first == 2); };
    if (near.only) {
        const int first = near.only->references[0];
        if (!near.only->isInter()) return kUnknown;
        if (near.only->isCompound()) return first == kind ? 0 : 4;
        return first == kind ? 3 : isNear(first) ? 2 : 1;
    }
    if (near.inter) return near.inter->references[0] == kind ? 3 : 1;
    if (!near.above) return kUnknown;
    const int above = near.above->references[0], left = near.left->references[0];
    if (above == left && above != kind) return 0;
    if (near.areSingle() || near.areCompound()) {
        if (above == kind) return left == kind ? 4 : 3;
        return left == kind ? 3 : 1;
    }
    const auto [compound, single] = near.compoundFirst();
    const int ofCompound = compound.references[0], ofSingle = single.references[0];
    if (ofCompound == kind) return ofSingle == kind ? 4 : 3;
    if (ofSingle == kind) return isNear(ofCompound) ? 2 : 3;
    return isNear(ofCompound) || isNear(ofSingle) ? 2 : 1;
}

}  // namespace

int isInterContext(const ModeInfo* above, const ModeInfo* left) {
    if (above && left)
        return above->isInter() && left->isInter() ? 0 : above->isInter() || left->isInter() ? 1 : 3;
    const ModeInfo* const only = above ? above : left;
    return only && !only->isInter() ? 2 : 0;
}

int isCompoundContext(const ModeInfo* above, const ModeInfo* left) {
    const auto isCommon = [](const ModeInfo& block) { return block.references[0] == kCompoundReference; };
    if (!above && !left) return 1;
    if (!above || !left) {
        const ModeInfo& only = above ? *above : *left;
        return only.isCompound() ? 3 : isCommon(only) ? 1 : 0;
    }
    if (above->isCompound() && left->isCompound()) return 4;
    if (!above->isCompound() && !left->isCompound()) return isCommon(*above) != isCommon(*left) ? 1 : 0;
    const ModeInfo& single = above->isCompound() ? *left : *above;
    return single.isInter() && !isCommon(single) ? 2 : 3;
}

int singleReferenceContext(int node, const ModeInfo* above, const ModeInfo* left) {
    const Neighbours near(above, left);
    return node == 0 ? singleFirst(near) : node == 1 ? singleSecond(near) : singleLater(near, node + 1);
}

int compoundReferenceContext(int node, const ModeInfo* above, const ModeInfo* left) {
    const Neighbours near(above, left);
    return node == 0 ? compoundFirst(near) : compoundLater(near, 2 * node);
}

}  // namespace codecs::svac2
