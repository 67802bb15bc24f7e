#pragma once

#include <cstdint>
#include <span>

#include "codecs/image/jpegdec/OutputPlanes.h"

namespace codecs {

// Progressive and arithmetic-coded pictures: libjpeg reads the coefficients of all scans, from the start of
// the picture on, and the rest is as with any other. The bytes taken, or a negative code.
int decodeWithLibjpeg(const FrameHeader& frame, int idctMode, std::span<const std::uint8_t> picture,
                      const OutputPlanes& planes);

}  // namespace codecs
