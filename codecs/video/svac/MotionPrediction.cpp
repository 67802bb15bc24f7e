/*
 * Foretells the vector of a block from those of its neighbours. load() fills the border of the
 * cache from the macroblocks around; predict() then reads the blocks to the left, above and to the
 * upper right, so own blocks that come earlier must have been set before. It takes one vector as
 * it is, or brings all three to one distance and picks one.
 */
#include "codecs/video/svac/MotionPrediction.h"

#include <algorithm>
#include <cstdlib>

namespace codecs::svac {

namespace {

struct Scaled {
    int x;
    int y;
};

int distanceBetween(const Scaled& a, const Scaled& b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y); }

}  // namespace

void MotionCache::load(const Neighbours& neighbours, bool isB) {
    // A missing neighbour gives blocks with kNone and a zero vector, so predict() needs no test
    // for null.
    static constexpr Macroblock kMissing{};
    const auto motionOf = [](const Macroblock* macroblock) -> const auto& {
        return (macroblock ? macroblock : &kMissing)->motion;
    };
    const auto &topLeft = motionOf(neighbours.topLeft), &top = motionOf(neighbours.top),
               &topRight = motionOf(neighbours.topRight), &left = motionOf(neighbours.left);
    for (std::size_t list = 0; list < (isB ? 2 : 1); ++list) {
        auto& entries = lists_[list];
        entries[0] = topLeft[list][3];
        entries[1] = top[list][2];
        entries[2] = top[list][3];
        entries[3] = topRight[list][2];
        entries[4] = left[list][1];
        entries[8] = left[list][3];
    }
}

Vector MotionCache::predict(std::size_t list, std::size_t entry, std::size_t topRight, Prefer prefer,
                            int reference, const Distances& distances) const {
    const auto& entries = lists_[list];
    const BlockMotion& a = entries[entry - 1];
    const BlockMotion& b = entries[entry - 4];
    // Where the upper right block is absent, the upper left one stands in, and for the last block
    // in any case. An intra block does not count as absent.
    const bool isLast = entry == kOwn[3];
    const BlockMotion& c =
        isLast || entries[topRight].reference == BlockMotion::kNone ? entries[entry - 5] : entries[topRight];

    const int found = (a.reference >= 0) + (b.reference >= 0) + (c.reference >= 0);
    if (found == 1) return (a.reference >= 0 ? a : b.reference >= 0 ? b : c).vector;
    const BlockMotion* const preferred = prefer == Prefer::Left       ? &a
                                         : prefer == Prefer::Top      ? &b
                                         : prefer == Prefer::TopRight ? &c
                                                                      : nullptr;
    if (preferred && preferred->reference == reference) return preferred->vector;

    // Each as long as it would be over the distance of this reference.
    const auto scale = [&](const BlockMotion& motion) {
        // With a distance of 2 here and 4 for the neighbour the factor is 2 * 128, so 5 becomes
        // 2.5 and is rounded to 3, and -5 to -3.
        const std::int64_t factor =
            std::int64_t{distances.to[static_cast<std::size_t>(reference)]} *
            distances.inverse[static_cast<std::size_t>(std::max<int>(motion.reference, 0))];
        const auto scaled = [&](int v) { return static_cast<int>((v * factor + 256 - (v < 0)) >> 9); };
        return Scaled{scaled(motion.vector.x), scaled(motion.vector.y)};
    };
    const Scaled left = scale(a), top = scale(b), right = scale(c);
    const int ab = distanceBetween(left, top), bc = distanceBetween(top, right),
              ca = distanceBetween(right, left);
    // The pair with the middle distance leaves out one vector, which is chosen. For x of 0, 4 and
    // 10 the distances are 4, 6 and 10, so 6 picks the left one.
    const int middle = std::max(std::min(ab, bc), std::min(std::max(ab, bc), ca));
    const Scaled& chosen = middle == ab ? right : middle == bc ? left : top;
    return {static_cast<std::int16_t>(chosen.x), static_cast<std::int16_t>(chosen.y)};
}

}  // namespace codecs::svac
