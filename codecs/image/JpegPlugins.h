#pragma once

namespace codecs {

// The colour space (JpegColourSpace) in which the JPEG encoder takes a pixel format; 0, or -5 when it takes
// none.
int IC_FW_pixformat_jpegenccsp_map(int pixelFormat, int& colourSpace);

}  // namespace codecs
