#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "codecs/image/jpegdec/Frame.h"

namespace codecs {

// From the quantised coefficients of a component to its samples, in one of the four ways of JpegIdct. Most of
// the quantisation is undone while the coefficients are decoded, since most of them are zero:
//
//   block[place] = level * dct.factors[place];  block[0] += dct.dcBias;
class InverseDct {
public:
    InverseDct() = default;
    InverseDct(int mode, const QuantisationTable& table);

    QuantisationTable factors{};
    int dcBias = 0;

    // Writes 8 x 8 samples. `topHalf`: rows 4 to 7 of the block are zero.
    void store(const std::int16_t* block, bool topHalf, std::uint8_t* to, std::ptrdiff_t pitch) const;

private:
    int mode_ = 0;
    std::array<float, kBlockSize> floats_{};
};

}  // namespace codecs
