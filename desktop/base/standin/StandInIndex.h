#pragma once

#include <cstdint>
#include <vector>

// What counts as the index of a record where nobody looks at its entries. At 8 it tells its state: 0 it was
// broken off, 1 it is whole, 2 it lacks what couldn't be read.
inline std::vector<std::uint8_t> StandInIndex(std::uint8_t content, std::uint8_t state = 1) {
    std::vector<std::uint8_t> index(40, content);
    for (std::size_t i = 8; i < 16; ++i) index[i] = 0;
    index[8] = state;
    return index;
}
