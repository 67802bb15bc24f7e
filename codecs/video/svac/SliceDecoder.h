#pragma once

#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Headers.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac/PictureState.h"
#include "codecs/video/svac/Result.h"

namespace codecs::svac {

// Decodes the macroblocks of one slice into the picture. Its filter settings are the last ones there.
Result decodeSlice(PictureState& picture, const PictureParameters& parameters, const SliceHeader& header,
                   const BitReader& data, Messages& messages);

}  // namespace codecs::svac
