#pragma once

#include <array>

#include "codecs/video/svac/PictureState.h"

namespace codecs::svac {

// The vectors in and around one macroblock, by which those of its blocks are foretold. Each of the two lists
// has three rows of four entries:
//
//     0 1 2 3    of the macroblocks above: one block of the left one, two, one of the right one
//     4 5 6      the right blocks of the macroblock to the left, then the own ones
//     8 9 10
class MotionCache {
public:
    static constexpr std::size_t kOwn[4] = {5, 6, 9, 10};
    // What stands above and to the right of each own block.
    static constexpr std::size_t kTopRight[4] = {2, 3, 6, 5};

    // The neighbour whose vector is taken if it has the same reference. None: the one in the middle.
    enum class Prefer { None, Left, Top, TopRight };
    enum class Spread { All, Right, Down, Own };  // which own blocks get an entry, too

    void load(const Neighbours& neighbours, bool isB);
    void store(Macroblock& macroblock) const {
        for (std::size_t list = 0; list < 2; ++list)
            for (std::size_t block = 0; block < 4; ++block)
                macroblock.motion[list][block] = lists_[list][kOwn[block]];
    }
    void setAll(const BlockMotion& motion) {
        set(0, kOwn[0], motion, Spread::All);
        set(1, kOwn[0], motion, Spread::All);
    }

    const BlockMotion& at(std::size_t list, std::size_t entry) const { return lists_[list][entry]; }
    const BlockMotion& left(std::size_t list, std::size_t entry) const { return lists_[list][entry - 1]; }
    const BlockMotion& top(std::size_t list, std::size_t entry) const { return lists_[list][entry - 4]; }
    void set(std::size_t list, std::size_t entry, const BlockMotion& motion, Spread spread) {
        auto& entries = lists_[list];
        entries[entry] = motion;
        if (spread == Spread::All) {
            entries[6] = entries[9] = entries[10] = motion;
        } else if (spread != Spread::Own) {
            entries[entry + (spread == Spread::Right ? 1 : 4)] = motion;
        }
    }

    Vector predict(std::size_t list, std::size_t entry, std::size_t topRight, Prefer prefer, int reference,
                   const Distances& distances) const;

private:
    std::array<std::array<BlockMotion, 12>, 2> lists_{};
};

}  // namespace codecs::svac
