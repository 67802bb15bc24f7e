/*
 * Supplies the default probabilities and reads the coded part of a picture header, which chooses
 * the transform and reference modes and changes probabilities in place. Each probability that may
 * change is preceded by one bit, which is seldom set. Those of vectors are then replaced outright,
 * the others moved by a numbered step from their old value. Everything comes from one arithmetic
 * decoder, so the order of the reads is part of the format: one read too many or too few spoils
 * all that follow. Fields of the plain header decide which groups are present and must be known
 * beforehand.
 */
#include "codecs/video/svac2/Probabilities.h"

#include <algorithm>
#include <cstring>

#include "codecs/video/svac2/Tables.h"

namespace codecs::svac2 {

namespace {

constexpr int kChange = 252;  // the probability that one stays as it is

Probabilities makeDefaults() {
    Probabilities p{};
    // clang-format off
    p.partition = {{{199, 122, 141}, {147, 63, 159}, {148, 133, 118}, {121, 104, 114}, {174, 73, 87},
                    {92, 41, 83}, {82, 99, 50}, {53, 39, 39}, {177, 58, 59}, {68, 26, 63},
                    {52, 79, 25}, {17, 14, 12}, {222, 34, 30}, {72, 16, 44}, {58, 32, 12},
                    {10, 7, 6}, {220, 33, 28}, {70, 15, 43}, {57, 31, 11}, {9, 6, 6}}};
    p.filter = {{{235, 192, 128}, {36, 243, 208}, {34, 16, 128}, {36, 243, 48}, {149, 160, 128}}};
    p.interMode = {{{2, 173, 34}, {7, 145, 85}, {7, 166, 63}, {7, 94, 66}, {8, 64, 46}, {17, 81, 31},
                    {25, 29, 30}}};
    p.isInter = {9, 102, 187, 225};
    p.isCompound = {239, 183, 119, 96, 41};
    p.singleReference = {{{33, 16, 16, 16}, {77, 74, 74, 74}, {142, 142, 142, 142}, {172, 170, 170, 170},
                          {238, 247, 247, 247}}};
    p.compoundReference = {{{50, 50, 50}, {126, 126, 126}, {123, 123, 123}, {221, 221, 221},
                            {226, 226, 226}}};
    p.transform32 = {{{3, 136, 37}, {5, 52, 13}}};
    p.transform16 = {{{20, 152}, {15, 101}}};
    p.transform8 = {{{100}, {66}}};
    p.isSkipped = {192, 128, 64};
    p.alf = {{{229, 115, 25, 9}, {229, 115, 25, 9}, {229, 115, 25, 9}}};
    p.quantiserDelta = {{{180, 190, 161, 144, 138, 124, 79}, {121, 133, 161, 107, 80, 100, 50}}};
    p.joints = {190, 155, 212};
    p.vector[0] = {128, {224, 144, 192, 168, 192, 176, 192, 198, 198, 245}, 216,
                   {136, 140, 148, 160, 176, 192, 224, 234, 234, 240},
                   {{{128, 128, 64}, {96, 112, 64}}}, {64, 96, 64}, 160, 128};
    p.vector[1] = {128, {216, 128, 176, 160, 176, 176, 192, 198, 198, 208}, 208,
                   {136, 140, 148, 160, 176, 192, 224, 234, 234, 240},
                   {{{128, 128, 64}, {96, 112, 64}}}, {64, 96, 64}, 160, 128};
    // clang-format on
    static_assert(sizeof p.coefficients == sizeof kDefaultCoefficientProbabilities);
    // Copied as raw bytes. The assertion compares only the sizes, so the table must also be nested
    // as the member is: by transform size first, then by plane, and by band and context further
    // in.
    std::memcpy(&p.coefficients, kDefaultCoefficientProbabilities.data(), sizeof p.coefficients);
    return p;
}

// Short codes for small numbers: 0 and 4 bits give 0 to 15, 10 and 4 bits 16 to 31, 110 and 5 bits
// 32 to 63. After 111, 7 bits below 65 give 64 to 128, and larger ones take one more bit: 65 gives
// 129 or 130, 127 gives 253 or 254.
int readChange(ArithmeticDecoder& decoder) {
    if (!decoder.readBit()) return decoder.readLiteral(4);
    if (!decoder.readBit()) return decoder.readLiteral(4) + 16;
    if (!decoder.readBit()) return decoder.readLiteral(5) + 32;
    const int value = decoder.readLiteral(7);
    return value < 65 ? value + 64 : 2 * value - 1 + decoder.readLiteral(1);
}

// Changes are numbered by how usual they are: first come those that lead to one of 20 probabilities, evenly
// spread, then all others by their distance.
int changed(int change, int old) {
    constexpr int kCoarse = 20, kStep = 13, kFirst = 6;
    // readChange can return 254, but there are only 254 changes, 0 to 253: 20 coarse ones and 234
    // others.
    change = std::min(change, 253);
    int distance = kFirst + kStep * change;
    if (change >= kCoarse) {
        distance = change - kCoarse;
        // One is left out at 6 and at each 13th after it.
        distance += (distance + kFirst) / (kStep - 1);
    }
    // Goes back and forth around the middle: 1 is one below, 2 one above, 3 two below. Beyond
    // twice the middle there is no room left below, and the value stands for itself. It starts at
    // 1, because 0 would mean no change.
    const auto around = [value = distance + 1](int middle) {
        if (value > 2 * middle) return value;
        return value % 2 != 0 ? middle - (value + 1) / 2 : middle + value / 2;
    };
    const int middle = old - 1;
    // Counts from the nearer end of the range, the upper half mirrored. From 100, change 20 leads
    // to 99 and 21 to 101; from 200, change 20 leads to 201. The result stays within 1 to 255, so
    // a probability never becomes 0.
    return 2 * middle <= 255 ? 1 + around(middle) : 255 - around(254 - middle);
}

void update(ArithmeticDecoder& decoder, std::uint8_t& probability) {
    if (decoder.read(kChange))
        probability = static_cast<std::uint8_t>(changed(readChange(decoder), probability));
}

// Calls itself for nested arrays until it reaches single probabilities, in the order in which they
// lie in memory.
template <typename T, std::size_t kSize>
void update(ArithmeticDecoder& decoder, std::array<T, kSize>& probabilities) {
    for (T& part : probabilities) update(decoder, part);
}

// The old value plays no part here: 7 bits give an odd number from 1 to 255, for instance 64 gives
// 129.
void updateVector(ArithmeticDecoder& decoder, std::uint8_t& probability) {
    if (decoder.read(kChange)) probability = static_cast<std::uint8_t>(2 * decoder.readLiteral(7) + 1);
}

template <typename T, std::size_t kSize>
void updateVector(ArithmeticDecoder& decoder, std::array<T, kSize>& probabilities) {
    for (T& part : probabilities) updateVector(decoder, part);
}

void readCoefficients(ArithmeticDecoder& decoder, int transformMode, Probabilities& probabilities) {
    // Modes 3 and 4 both allow all four sizes. With a smaller mode the probabilities of the sizes
    // above it aren't coded and stay as they are.
    const int largest = std::min(transformMode, 3);
    for (int size = 0; size <= largest; ++size) {
        // One bit for each size says whether any changes follow for it, which saves the bits for
        // all its single probabilities.
        if (!decoder.readBit()) continue;
        for (auto& plane : probabilities.coefficients[static_cast<std::size_t>(size)])
            for (Probabilities::Coefficients& bands : plane)
                for (std::size_t band = 0; band < 6; ++band)
                    for (std::size_t context = 0; context < (band == 0 ? 3 : 6); ++context)
                        update(decoder, bands[band][context]);
    }
}

void readVectors(ArithmeticDecoder& decoder, bool isPrecise, Probabilities& probabilities) {
    updateVector(decoder, probabilities.joints);
    for (Probabilities::VectorComponent& component : probabilities.vector) {
        updateVector(decoder, component.sign);
        updateVector(decoder, component.classes);
        updateVector(decoder, component.smallWhole);
        updateVector(decoder, component.bits);
    }
    // A loop of its own, as the fractions of both components come only after the whole parts of
    // both. Merging the loops would change the order of reading.
    for (Probabilities::VectorComponent& component : probabilities.vector) {
        updateVector(decoder, component.smallFraction);
        updateVector(decoder, component.fraction);
    }
    // Without precise vectors nothing more is coded, and the last group keeps its values for later
    // pictures.
    if (!isPrecise) return;
    for (Probabilities::VectorComponent& component : probabilities.vector) {
        updateVector(decoder, component.smallPrecise);
        updateVector(decoder, component.precise);
    }
}

}  // namespace

// Made once, at the first call, and shared from then on; whoever wants to change probabilities
// needs a copy.
const Probabilities& Probabilities::defaults() {
    static const Probabilities kDefaults = makeDefaults();
    return kDefaults;
}

void readCodedHeader(ArithmeticDecoder& decoder, PictureHeader& header, Probabilities& probabilities) {
    header.transformMode = 0;
    // Lossless pictures have no mode coded and keep 0. Otherwise 2 bits give 0 to 3, and only
    // after a 3 does one more bit choose between 3 and 4.
    if (!header.quantiser.isLossless()) {
        header.transformMode = decoder.readLiteral(2);
        if (header.transformMode == 3) header.transformMode += decoder.readLiteral(1);
    }
    if (header.transformMode == PictureHeader::kTransformPerBlock) {
        update(decoder, probabilities.transform8);
        update(decoder, probabilities.transform16);
        update(decoder, probabilities.transform32);
    }
    // Needs the transform mode from above, which limits the sizes that are read.
    readCoefficients(decoder, header.transformMode, probabilities);
    update(decoder, probabilities.isSkipped);
    for (std::size_t plane = 0; plane < 3; ++plane)
        if (header.alf.isOn[plane]) update(decoder, probabilities.alf[plane]);

    header.referenceMode = ReferenceMode::Single;
    // An intra picture codes nothing more; the probabilities for inter blocks remain as they came
    // in.
    if (header.isIntra) return;
    update(decoder, probabilities.interMode);
    if (header.filter == PictureHeader::kSwitchableFilter) update(decoder, probabilities.filter);
    update(decoder, probabilities.isInter);
    const bool hasBothDirections = std::ranges::find(header.isBackward, true) != header.isBackward.end();
    // Without a backward reference no bit is read and the mode stays Single. Otherwise 0 means
    // Single, 10 Compound and 11 PerBlock.
    if (hasBothDirections && decoder.readBit())
        header.referenceMode = decoder.readBit() ? ReferenceMode::PerBlock : ReferenceMode::Compound;
    // PerBlock reads all three groups, since each block then chooses for itself; the other two
    // modes read just the one they use.
    if (header.referenceMode == ReferenceMode::PerBlock) update(decoder, probabilities.isCompound);
    if (header.referenceMode != ReferenceMode::Compound) update(decoder, probabilities.singleReference);
    if (header.referenceMode != ReferenceMode::Single) update(decoder, probabilities.compoundReference);
    update(decoder, probabilities.partition);
    update(decoder, probabilities.quantiserDelta);
    readVectors(decoder, header.hasPreciseVectors, probabilities);
}

}  // namespace codecs::svac2
