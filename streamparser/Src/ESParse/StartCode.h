#pragma once

#include <cstring>

#include "streamparser/Src/ESParse/BitReader.h"

// Start codes of elementary streams: 00 00 01, searched at the speed of memchr.

namespace Quzon::StreamParser {

// Offset of the first 00 00 01 at or behind `from`; data.size() when there is none.
inline std::size_t FindStartCode(Bytes data, std::size_t from = 0) {
    // A byte 01 that ends no start code cannot be one of the zeros of the next: the search leaps over those.
    for (std::size_t at = from + 2; at < data.size(); at += 3) {
        const void* one = std::memchr(data.data() + at, 1, data.size() - at);
        if (!one) break;
        at = static_cast<std::size_t>(static_cast<const std::uint8_t*>(one) - data.data());
        if (data[at - 1] == 0 && data[at - 2] == 0) return at - 2;
    }
    return data.size();
}

// Moves `rest` behind the next start code, so that it begins with the unit's header; false when nothing
// follows any more. A loop over the units of a frame:
//
//   for (Bytes unit = frame; NextUnit(unit);)
inline bool NextUnit(Bytes& rest) {
    const std::size_t at = FindStartCode(rest);
    rest = rest.subspan(at + 3 < rest.size() ? at + 3 : rest.size());
    return !rest.empty();
}

}  // namespace Quzon::StreamParser
