/*
 * Divides fractions, 32768 standing for 1: 1 / 2 gives 16384, and a == b would give 32768, cut to
 * 32767.
 */
#include "codecs/audio/FixedPoint.h"

#include <cstdio>

namespace codecs::fixed {

Word16 div_s(Word16 a, Word16 b) {
    if (a > b || a < 0 || b < 0) {
        std::printf("Division Error var1=%d  var2=%d\n", a, b);
        return INT16_MAX;
    }
    if (b == 0) {
        std::printf("Division by 0, Fatal error \n");
        return INT16_MAX;
    }
    return saturate((a << 15) / b);
}

}  // namespace codecs::fixed
