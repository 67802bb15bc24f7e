#pragma once

#include <cstdint>
#include <vector>

#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// H.264 as several makers store it: units behind lengths of their own kind, with or without start codes, and
// with bytes between them that belong to none. Gives the parameter sets and slices behind start codes; empty
// when there are none.
std::vector<std::uint8_t> ReadN264(Bytes frame);

// How long a unit is, start code and all, in front of which a length stands. It may count the start code or
// not: the longer reading that stays within `room` holds. Numbers of 16 bits are too small for large units.
std::size_t UnitLength(std::size_t told, std::size_t startCode, std::size_t room);

}  // namespace Quzon::StreamParser
