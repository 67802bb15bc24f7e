/*
 * Reads the coefficients of a transform block and dequantises them on the way. `readCoefficients`
 * walks along the scan and picks the probabilities for each place from its band and from the
 * weights of two neighbours. Levels above 1 go through `readLarge`, and from 5 on through
 * `readCategory`.
 */
#include "codecs/video/svac2/CoefficientReader.h"

namespace codecs::svac2 {

namespace {

// Levels of 5 and more: what they begin with, and the probabilities of the bits that follow.
struct Category {
    int base;
    int bits;
    std::array<std::uint8_t, 14> probabilities;
};
// Each begins where the one before ends: two bits from 7 on reach 10, so the next base is 11. The
// last reaches 67 + 16383.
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
    // Weights grow more slowly than levels: 3 and 4 weigh 3, 5 to 10 weigh 4, and all above weigh
    // 5.
    if (!decoder.read(tail[0])) {
        if (!decoder.read(tail[1])) return {2, 2};
        return {decoder.read(tail[2]) ? 4 : 3, 3};
    }
    if (!decoder.read(tail[3])) return {readCategory(decoder, kCategories[decoder.read(tail[4]) ? 1 : 0]), 4};
    if (!decoder.read(tail[5])) return {readCategory(decoder, kCategories[decoder.read(tail[6]) ? 3 : 2]), 5};
    return {readCategory(decoder, kCategories[decoder.read(tail[7]) ? 5 : 4]), 5};
}

}  // namespace

[[gnu::flatten]] int readCoefficients(ArithmeticDecoder& shared,
                                      const Probabilities::Coefficients& probabilities, int context,
                                      TransformSize size, const ScanPlace* scan, Dequantisers quantisers,
                                      Coefficients& block) {
    ArithmeticDecoder decoder = shared;
    const ScanPlace* place = scan;
    const ScanPlace* const end = scan + (std::size_t{16} << (2 * size));
    const int shift = size == Transform32x32 ? 1 : 0;
    // Not initialised, so the neighbours of a place must come before it in the scan.
    std::array<std::uint8_t, 32 * 32> weights;  // of those read before, by place

    const std::uint8_t* nodes = probabilities[0][static_cast<std::size_t>(context)].data();
    // False behind the last place.
    const auto next = [&](std::uint8_t weight) {
        weights[place->at] = weight;
        if (++place == end) return false;
        const auto [one, other] = place->neighbours;
        // The rounded mean of both weights is the context: 2 and 3 give 3.
        nodes = probabilities[place->band][(1 + weights[one] + weights[other]) >> 1].data();
        return true;
    };

    bool isInside = true;
    int quantiser = quantisers.dc;
    while (isInside && decoder.read(nodes[0])) {
        // No end can follow a 0.
        while (isInside && !decoder.read(nodes[1])) {
            isInside = next(0);
            quantiser = quantisers.ac;
        }
        if (!isInside) break;
        Level level{1, 1};
        // The probability just used also picks the row of eight for the rest of the tree.
        if (decoder.read(nodes[2]))
            level = readLarge(decoder, &kTailProbabilities[std::size_t{8} * nodes[2]]);
        // Shifted before the sign is applied, which rounds towards 0: 15 >> 1 gives 7 or −7, never
        // −8.
        block.values[place->at] =
            static_cast<std::int16_t>(decoder.readSign((level.value * quantiser) >> shift));
        isInside = next(level.weight);
        quantiser = quantisers.ac;
    }
    // The next block goes on from here, so each way out of the loop has to pass this line.
    shared = decoder;
    // 0 if the block ended at once. Zeros in front of a level count too.
    return static_cast<int>(place - scan);
}

}  // namespace codecs::svac2
