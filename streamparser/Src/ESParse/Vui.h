#pragma once

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// The video usability information of H.264 and H.265 begins alike: sample shape, overscan, colours, chroma
// location.
inline void ReadVuiStart(CBitReader& bits, VideoFormat& format) {
    constexpr std::uint32_t kSpelledOut = 255;
    if (bits.GetBit() && bits.GetBits(8) == kSpelledOut) {
        format.aspectWidth = static_cast<int>(bits.GetBits(16));
        format.aspectHeight = static_cast<int>(bits.GetBits(16));
    }
    if (bits.GetBit()) bits.GetBit();
    if (bits.GetBit()) {
        bits.GetBits(4);
        if (bits.GetBit()) bits.GetBits(24);
    }
    if (bits.GetBit()) {
        bits.GetUE();
        bits.GetUE();
    }
}

}  // namespace Quzon::StreamParser
