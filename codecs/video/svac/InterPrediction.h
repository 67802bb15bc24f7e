#pragma once

#include "codecs/video/svac/Frame.h"
#include "codecs/video/svac/Kernels.h"
#include "codecs/video/svac/PictureState.h"

namespace codecs::svac {

// Predicts a block with all its planes from another picture, which goes on outside its edges. The place
// counts luma samples.
void predictInter(const Kernels& kernels, const Frame& from, const Frame& to, int x, int y,
                  Kernels::LumaSize size, Vector vector, Kernels::Operation operation);

// The 16x16 macroblock in this column and row out of a picture with half as many columns and rows.
void predictFromSmaller(const Kernels& kernels, const Frame& from, const Frame& to, int column, int row);

}  // namespace codecs::svac
