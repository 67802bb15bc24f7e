#pragma once

#include <array>

#include "codecs/image/jpegenc/OutputBuffer.h"
#include "codecs/image/jpegenc/Samples.h"

namespace codecs {

// Lossless JPEG and JPEG-LS, by libavcodec. The size of the file, or a negative code.
int encodeLossless(const jpg_enc_param& params, const std::array<Component, 3>& components,
                   OutputBuffer& out);

}  // namespace codecs
