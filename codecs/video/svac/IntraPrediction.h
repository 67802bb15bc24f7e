#pragma once

#include <cstddef>
#include <cstdint>

#include "codecs/video/svac/Kernels.h"

namespace codecs::svac {

// Which samples around a block are there.
struct Sides {
    bool left = false;
    bool top = false;
    bool topLeft = false;
    bool topRight = false;
};

// Predicts a block of 4x4 or 8x8 samples from those around it in its own picture.
void predictIntra4x4(Kernels::PredictIntra kernel, std::uint8_t* at, std::ptrdiff_t stride, int sampleSize,
                     const Sides& sides);
void predictIntra8x8(Kernels::PredictIntra kernel, std::uint8_t* at, std::ptrdiff_t stride, int sampleSize,
                     const Sides& sides);

// The mode that a coded one stands for where the left or the upper side is missing. kNoMode: it can't do
// without.
constexpr int kNoMode = -1;
int lumaModeWithout(int mode, bool hasLeft, bool hasTop);
int chromaModeWithout(int mode, bool hasLeft, bool hasTop);

}  // namespace codecs::svac
