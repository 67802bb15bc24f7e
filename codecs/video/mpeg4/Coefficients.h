#pragma once

#include <array>
#include <cstdint>

#include "codecs/video/mpeg4/BitReader.h"

namespace codecs::mpeg4 {

struct alignas(16) Block {
    std::array<std::int16_t, 64> values;  // row by row
    bool topHalf;                         // rows 4 to 7 are zero
};

// Levels of an intra block, from this place of the scan on. False at a code that doesn't exist.
bool readIntraLevels(BitReader& reader, const std::uint8_t (&scan)[64], int from, Block& block);

// Coefficients of an inter block, ready for the transform. It ends at a code that doesn't exist. With a
// matrix the second method of quantisation holds.
void readInterBlock(BitReader& reader, const std::uint8_t (&scan)[64], int quantiser, const Matrix* matrix,
                    Block& block);

// Makes coefficients of intra levels.
void scaleIntraBlock(int quantiser, int dcScale, const Matrix* matrix, Block& block);

}  // namespace codecs::mpeg4
