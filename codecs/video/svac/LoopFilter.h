#pragma once

#include "codecs/video/svac/PictureState.h"

namespace codecs::svac {

// Smooths the edges of all blocks of a whole picture.
void filterPicture(const PictureState& picture);

// The quantiser of chroma blocks beside luma blocks with this one; both hold what depth adds.
int chromaQuantiser(int luma, int depthAbove8);

}  // namespace codecs::svac
