#pragma once

#include "codecs/video/svac2/Probabilities.h"
#include "codecs/video/svac2/Tables.h"
#include "codecs/video/svac2/Transform.h"

namespace codecs::svac2 {

struct Dequantisers {
    int dc = 0;
    int ac = 0;
};

// Reads one transform block into `block`, which was all 0, multiplied by the quantisers. The context counts
// the neighbours, above and to the left, that have coefficients. Gives how many places of the scan it went
// through.
int readCoefficients(ArithmeticDecoder& decoder, const Probabilities::Coefficients& probabilities,
                     int context, TransformSize size, const ScanPlace* scan, Dequantisers quantisers,
                     Coefficients& block);

}  // namespace codecs::svac2
