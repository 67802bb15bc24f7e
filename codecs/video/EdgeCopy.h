#pragma once

#include <algorithm>

namespace codecs {

// Copies so many samples from column x of a row on. Where the row doesn't reach, its last sample goes on.
template <typename Sample>
void copyWithEdges(const Sample* row, int width, int x, int columns, Sample* to) {
    const int before = std::clamp(-x, 0, columns), inside = std::clamp(width - x, before, columns);
    std::fill_n(to, before, row[0]);
    if (inside > before) std::copy_n(row + x + before, inside - before, to + before);
    std::fill(to + inside, to + columns, row[width - 1]);
}

}  // namespace codecs
