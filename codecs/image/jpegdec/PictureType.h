#pragma once

#include "codecs/image/jpegdec/Frame.h"

namespace codecs {

// What besides the frame header tells how its samples are meant.
struct ColourHints {
    bool hasAdobe = false;
    int adobeTransform = 0;
    bool isLimitedRange = false;
};

// The JpegPictureType of a frame, or a negative code for one that can't be decoded.
int pictureTypeOf(const FrameHeader& frame, const ColourHints& hints);

}  // namespace codecs
