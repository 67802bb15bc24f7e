#pragma once

#include <array>
#include <cstdint>

#include "codecs/video/svac2/ArithmeticDecoder.h"
#include "codecs/video/svac2/Headers.h"

namespace codecs::svac2 {

// How likely a 0 is at each decision, in 1/256. They go on from picture to picture; headers change them, the
// blocks never do.
struct Probabilities {
    template <std::size_t kContexts, std::size_t kNodes>
    using Table = std::array<std::array<std::uint8_t, kNodes>, kContexts>;

    struct VectorComponent {
        std::uint8_t sign;
        std::array<std::uint8_t, 10> classes;
        std::uint8_t smallWhole;  // small: of class 0
        std::array<std::uint8_t, 10> bits;
        Table<2, 3> smallFraction;
        std::array<std::uint8_t, 3> fraction;
        std::uint8_t smallPrecise;
        std::uint8_t precise;
    };

    Table<20, 3> partition;
    using Coefficients = std::array<Table<6, 3>, 6>;                         // [band][context][node]
    std::array<std::array<std::array<Coefficients, 2>, 2>, 4> coefficients;  // [size][chroma][inter]
    Table<5, 3> filter;
    Table<7, 3> interMode;
    std::array<std::uint8_t, 4> isInter;
    std::array<std::uint8_t, 5> isCompound;
    Table<5, 4> singleReference;
    Table<5, 3> compoundReference;
    Table<2, 3> transform32;  // by the largest that the block can have
    Table<2, 2> transform16;
    Table<2, 1> transform8;
    std::array<std::uint8_t, 3> isSkipped;
    Table<3, 4> alf;  // [plane][context]
    Table<2, 7> quantiserDelta;
    std::array<std::uint8_t, 3> joints;
    std::array<VectorComponent, 2> vector;  // the vertical one first

    static const Probabilities& defaults();
};

// The arithmetic coded part of a picture header: the modes that it still tells, and changes of probabilities.
// Expects the part that was read before.
void readCodedHeader(ArithmeticDecoder& decoder, PictureHeader& header, Probabilities& probabilities);

}  // namespace codecs::svac2
