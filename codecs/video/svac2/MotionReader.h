#pragma once

#include "codecs/video/svac2/TileContext.h"

namespace codecs::svac2 {

// The inter mode and the vectors of a block whose references are known, or those of its parts.
void readMotion(TileContext& tile, Block& block);

}  // namespace codecs::svac2
