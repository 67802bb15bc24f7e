#include "codecs/video/svac2/CoefficientReader.h"

namespace codecs::svac2 {

namespace {

// Levels of 5 and more: what they begin with, and the probabilities of the bits that follow.
struct Category {
    int base;
    int bits;
    std::array<std::uint8_t, 14> probabilities;
};
constexpr std::array<Category, 6> kCategories{{
    {5, 1, {159}},
    {7, 2, {165, 145}},
    {11, 3, {173, 148, 140}},
    {19, 4, {176, 155, 140, 135}},
    {35, 5, {180, 157, 141, 134, 130}},
    {67, 14, {254, 254, 254, 252, 249, 243, 230, 196, 177, 153, 140, 133, 130, 129}},
}};

int readCategory(ArithmeticDecoder& decoder, const Category& category) {
    int value = 0;
    for (int i = 0; i < category.bits; ++i)
        value = 2 * value + (decoder.read(category.probabilities[static_cast<std::size_t>(i)]) ? 1 : 0);
    return category.base + value;
}

struct Level {
    int value;
    std::uint8_t weight;  // in the contexts of those that follow
};

// One of 2 or more.
Level readLarge(ArithmeticDecoder& decoder, const std::uint8_t* tail) {
    if (!decoder.read(tail[0])) {
        if (!decoder.read(tail[1])) return {2, 2};
        return {decoder.read(tail[2]) ? 4 : 3, 3};
    }
    if (!decoder.read(tail[3])) return {readCategory(decoder, kCategories[decoder.read(tail[4]) ? 1 : 0]), 4};
    if (!decoder.read(tail[5])) return {readCategory(decoder, kCategories[decoder.read(tail[6]) ? 3 : 2]), 5};
    return {readCategory(decoder, kCategories[decoder.read(tail[7]) ? 5 : 4]), 5};
}

// Places of a scan share their probabilities in six bands; the last one goes on to its end.
constexpr std::array<int, 5> kBandEnds4x4{1, 3, 6, 10, 13};
constexpr std::array<int, 5> kBandEnds{1, 3, 6, 10, 21};

}  // namespace

int readCoefficients(ArithmeticDecoder& shared, const Probabilities::Coefficients& probabilities, int context,
                     TransformSize size, const ScanPlace* scan, Dequantisers quantisers,
                     Coefficients& block) {
    ArithmeticDecoder decoder = shared;
    const int end = 16 << (2 * size);
    const auto& bandEnds = size == Transform4x4 ? kBandEnds4x4 : kBandEnds;
    const int shift = size == Transform32x32 ? 1 : 0;
    std::array<std::uint8_t, 32 * 32> weights;  // of those read before, by place

    int place = 0;
    std::size_t band = 0;
    const std::uint8_t* nodes = probabilities[0][static_cast<std::size_t>(context)].data();
    // False behind the last place.
    const auto next = [&](std::uint8_t weight) {
        weights[scan[place].at] = weight;
        if (++place == end) return false;
        if (band < bandEnds.size() && place == bandEnds[band]) ++band;
        const auto& neighbours = scan[place].neighbours;
        nodes = probabilities[band][(1 + weights[neighbours[0]] + weights[neighbours[1]]) >> 1].data();
        return true;
    };

    bool isInside = true;
    while (isInside && decoder.read(nodes[0])) {
        // No end can follow a 0.
        while (isInside && !decoder.read(nodes[1])) isInside = next(0);
        if (!isInside) break;
        Level level{1, 1};
        if (decoder.read(nodes[2]))
            level = readLarge(decoder, &kTailProbabilities[std::size_t{8} * nodes[2]]);
        const int value = (level.value * (place == 0 ? quantisers.dc : quantisers.ac)) >> shift;
        block.values[scan[place].at] = static_cast<std::int16_t>(decoder.readBit() ? -value : value);
        isInside = next(level.weight);
    }
    shared = decoder;
    return place;
}

}  // namespace codecs::svac2
