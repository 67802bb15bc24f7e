#pragma once

#include <cstddef>
#include <cstdint>

// The inverse 8 x 8 DCT of the MPEG-4 decoder, which decodes JPEG pictures, too. A block is 64 values row by
// row, on a 16-byte boundary, with coefficients from -2048 to 2047. What would leave 16 bits on the way, as
// only damaged pictures have it, stops at their limits.
namespace codecs {

// In place; the results are not clipped to what a sample can be.
void Mpeg4IntegerIdct(std::int16_t* block);

// Writes 8 rows of 8 samples, clipped to 0..255, and leaves the block as it is. With `topHalf` the caller
// knows that rows 4 to 7 of the block are zero: the same result in less time.
void Mpeg4IntegerIdctStore(const std::int16_t* block, bool topHalf, std::uint8_t* to, std::ptrdiff_t pitch);
// The same, but adds to the samples that are there.
void Mpeg4IntegerIdctAdd(const std::int16_t* block, bool topHalf, std::uint8_t* to, std::ptrdiff_t pitch);

// The definition, for processors without a version of their own and for tests.
void Mpeg4IntegerIdctPlain(std::int16_t* block);

}  // namespace codecs
