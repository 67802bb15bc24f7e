#pragma once

#include <cstdint>

// Converts a whole picture in memory from 4:2:0 in BT.601, limited range, to the bytes R, G, B, 0. Moving
// pictures don't come this way: platform::Blitter scales them as it converts them.
//
// Strides count pixels in the destination and bytes in the planes. A negative height turns the picture upside
// down. The last column of an odd width and the last row of an odd height stay as they are.
void ConvertYv12ToRgb32(std::uint8_t* dst, int dstStridePixels, const std::uint8_t* y, const std::uint8_t* v,
                        const std::uint8_t* u, int yStride, int chromaStride, int width, int height);
