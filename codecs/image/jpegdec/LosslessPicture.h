#pragma once

#include <cstdint>
#include <span>

#include "codecs/image/jpegdec/OutputPlanes.h"

namespace codecs {

// Lossless JPEG and JPEG-LS pictures, by libavcodec: 0 or a negative code.
int decodeLossless(const FrameHeader& frame, std::span<const std::uint8_t> picture, OutputPlanes& planes);

}  // namespace codecs
