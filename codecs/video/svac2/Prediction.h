#pragma once

#include "codecs/video/svac2/PictureState.h"

namespace codecs::svac2 {

// Both write into the picture's frame. Blocks at the right and the lower edge are written whole.

// All planes of an inter block. Its references have frames and scales that are allowed.
void predictInter(const PictureState& picture, const Block& block);

// The place of a transform block within its block, in one plane. Units of 4x4 samples of that plane.
struct TransformPlace {
    int plane;
    int row;
    int column;
    TransformSize size;
};

// One transform block, of all that went before it. They come row by row; those of a block 128 samples wide
// (in this plane) quarter by quarter.
void predictIntra(const PictureState& picture, const Block& block, const TransformPlace& place, int mode);

}  // namespace codecs::svac2
