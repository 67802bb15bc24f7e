/*
 * Sorts the modes of two neighbours, so that their order doesn't matter, and picks five candidates
 * and a probability by whether they match and how far apart they lie.
 */
#include "codecs/video/svac2/IntraModes.h"

#include <algorithm>

#include "codecs/video/svac2/ModeInfo.h"

namespace codecs::svac2 {

IntraCandidates intraCandidates(int one, int other) {
    constexpr int kFirstDirection = 3, kLastDirection = 36;
    const auto [low, high] = std::minmax(one, other);
    const int afterHigh = high == kLastDirection ? int{ModeHorizontal} : high + 1;
    if (low == high) {
        if (low < kFirstDirection)
            return {{low, low == 0 ? 1 : 0, low <= 1 ? 2 : 1, ModeVertical, ModeHorizontal}, 84};
        // Modulo 34 keeps the directions on either side within 2 to 35: 10 gives 9 and 11, 36
        // gives 35 and 3.
        return {{low, 0, 1, (low + 31) % 34 + 2, (low - 1) % 34 + 2}, 80};
    }
    if (low < kFirstDirection) {
        if (high > kFirstDirection) return {{low, low != 1 ? 1 : 0, high - 1, high, afterHigh}, 110};
        return {{0, 1, 2, high == kFirstDirection ? high : int{ModeVertical}, ModeHorizontal}, 80};
    }
    const int middle = (low + high) / 2;
    if (high - low < 4)
        return {{middle, middle - 2, middle - 1, middle + 1,
                 high == kLastDirection ? int{ModeHorizontal} : middle + 2},
                110};
    if (high - low < 12) return {{middle, low, low + 1, high, high - 1}, 128};
    return {{low, 1, low + 1, high, high - 1}, 128};
}

}  // namespace codecs::svac2
