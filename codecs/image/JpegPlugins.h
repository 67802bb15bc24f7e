#pragma once

namespace codecs {

// The colour space (JpegColourSpace) in which the JPEG encoder takes a pixel format; 0, or -5 when it takes
// none.
int IC_FW_pixformat_jpegenccsp_map(int pixelFormat, int& colourSpace);

// Whether a value of encmode names a coding process, even one that the encoder then refuses.
constexpr bool isJpegEncodeMode(int mode) {
    return mode >= 0 && mode <= 15 && mode != 4 && mode != 8 && mode != 12;
}

}  // namespace codecs
