#pragma once

#include <array>
#include <cstdint>

// Figures of the format, for the writer of test streams. The decoder has tables of its own.
namespace svac2test {

// By transform size, plane type, reference type, band, context and node.
extern const std::array<std::uint8_t, 1728> defaultCoefficientModel;
// Eight nodes for each value of the third node of the model.
extern const std::array<std::uint8_t, 2048> tailNodes;
extern const std::array<std::uint16_t, 16> scan4, scan4Horizontal, scan4Vertical;
extern const std::array<std::uint16_t, 64> scan8, scan8Horizontal, scan8Vertical;
extern const std::array<std::uint16_t, 256> scan16, scan16Horizontal, scan16Vertical;
extern const std::array<std::uint16_t, 1024> scan32;
extern const std::array<std::int16_t, 256> quantiserDc, quantiserAc;
// By kind of filter, sixteenth of a sample and tap.
extern const std::array<std::int16_t, 512> interpolationTaps;

}  // namespace svac2test
