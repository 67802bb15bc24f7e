#pragma once

#include "codecs/video/svac/Frame.h"
#include "codecs/video/svac/Kernels.h"
#include "codecs/video/svac/PictureState.h"

namespace codecs::svac {

// Predicts a block with all its planes from another picture, which goes on outside its edges. Its place there
// counts luma samples. `to`: where it begins in each plane of a picture of the same format.
void predictInter(const Kernels& kernels, const Frame& from, int x, int y,
                  const std::array<std::uint8_t*, 3>& to, Kernels::LumaSize size, Vector vector,
                  Kernels::Operation operation);

// The 16x16 macroblock in this column and row out of a picture with half as many columns and rows.
void predictFromSmaller(const Kernels& kernels, const Frame& from, const Frame& to, int column, int row);

}  // namespace codecs::svac
