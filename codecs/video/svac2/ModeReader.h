#pragma once

#include "codecs/video/svac2/TileContext.h"

namespace codecs::svac2 {

// How a block is coded: fills the record that has been placed for it.
void readModes(TileContext& tile, Block& block);

}  // namespace codecs::svac2
