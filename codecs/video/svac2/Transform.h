#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "codecs/video/svac2/ModeInfo.h"
#include "platform/processor.h"

namespace codecs::svac2 {

// Of a block of any size, row by row (the row is the vertical frequency): 0 between two blocks.
struct alignas(32) Coefficients {
    std::array<std::int16_t, 32 * 32> values{};
};

// What each direction is transformed by. The order of coefficients in the stream depends on it, too.
enum class TransformType : std::uint8_t {
    Cosine,
    SineColumns,  // rows by cosine
    SineRows,     // columns by cosine
    Sine
};

// Of luma blocks up to 16x16; all others take Cosine.
constexpr TransformType transformTypeOf(int intraMode) {
    if (intraMode == ModeGradient || (intraMode >= 18 && intraMode <= 22)) return TransformType::Sine;
    if (intraMode >= 9 && intraMode <= 17) return TransformType::SineColumns;
    if (intraMode >= 23 && intraMode <= 31) return TransformType::SineRows;
    return TransformType::Cosine;
}

// Adds the transformed block to the prediction that stands at `to`, and clears it. `count` is how many places
// the stream's order of coefficients went through, at least 1: the rest of the block is 0.
void addResidual(platform::Processor processor, std::uint8_t* to, std::ptrdiff_t stride, Coefficients& block,
                 TransformSize size, TransformType type, int count);
// Of a lossless picture: always 4x4.
void addLosslessResidual(std::uint8_t* to, std::ptrdiff_t stride, Coefficients& block, int count);

}  // namespace codecs::svac2
