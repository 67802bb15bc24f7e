#pragma once

#include "codecs/video/svac/PictureState.h"

namespace codecs::svac {

// Smooths the edges of all blocks in the rows of macroblocks up to this one, the next one on. Nothing may be
// predicted from them any more.
void filterRows(PictureState& picture, int end);

// The quantiser of chroma blocks beside luma blocks with this one; both hold what depth adds.
int chromaQuantiser(int luma, int depthAbove8);

}  // namespace codecs::svac
