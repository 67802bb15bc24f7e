/*
 * Reads the part of the usability information that both codecs share and stores the sample shape.
 * The other fields are read just to move on, which leaves the reader at the first field where the
 * codecs differ.
 */
#pragma once

#include <iterator>

#include "streamparser/Src/ESParse/ESParser.h"

namespace Quzon::StreamParser {

// The video usability information of H.264 and H.265 begins alike: sample shape, overscan, colours, chroma
// location.
inline void ReadVuiStart(CBitReader& bits, VideoFormat& format) {
    constexpr std::uint32_t kSpelledOut = 255;
    constexpr struct {
        int width, height;
    } kShapes[] = {{1, 1},   {1, 1},   {12, 11}, {10, 11}, {16, 11},  {40, 33}, {24, 11}, {20, 11}, {32, 11},
                   {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
    // A missing shape counts as 0, which the table gives as square. Numbers from 17 to 254 leave
    // the format unchanged.
    const std::uint32_t shape = bits.GetBit() ? bits.GetBits(8) : 0;
    if (shape == kSpelledOut) {
        format.aspectWidth = static_cast<int>(bits.GetBits(16));
        format.aspectHeight = static_cast<int>(bits.GetBits(16));
        // A zero on either side is kept as told but doesn't replace the pixel shape.
        if (format.aspectWidth > 0 && format.aspectHeight > 0) {
            format.pixelWidth = format.aspectWidth;
            format.pixelHeight = format.aspectHeight;
        }
    } else if (shape < std::size(kShapes)) {
        format.pixelWidth = kShapes[shape].width;
        format.pixelHeight = kShapes[shape].height;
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
