/*
 * Turns the arithmetic-coded bins of a slice into macroblock codes, references, vector
 * differences, prediction modes, block patterns and coefficients. Models are chosen by what the
 * left and top neighbours hold or by earlier bins, and many values are the number of zeros before
 * a 1. The models learn from each bin they decode, so elements must be read in the order of the
 * stream: one bin too many or too few spoils all that follow. Behind the data bins come as 0, so a
 * result can look valid although isOverrun() holds.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/video/svac/Elements.h"

namespace codecs::svac {

namespace {

// How many bins are 0 in front of the first 1.
[[gnu::always_inline]] inline int readZeros(ArithmeticDecoder& bins, BinModel& first, BinModel& later) {
    if (bins.read(first)) return 0;
    int zeros = 1;
    BinModel model = later;
    while (model.likely() && !bins.read(model) && !bins.isOverrun()) ++zeros;
    // While 1 is the more probable bin, zeros are read singly. Once they have turned the model
    // towards 0, readLikely() counts the rest and takes the closing 1 too. If the loop met that 1
    // itself, the model still favours 1 and nothing more is read.
    if (!model.likely()) zeros += bins.readLikely(model);
    later = model;
    return zeros;
}

}  // namespace

template <std::size_t Models>
int ArithmeticElements::readUnary(std::array<BinModel, Models>& models, int most) {
    // Positions beyond the array share its last model. More than `most` zeros, or the end of the
    // data, give kInvalid.
    for (int zeros = 0; zeros <= most && !isOverrun(); ++zeros)
        if (bins_.read(models[std::min<std::size_t>(static_cast<std::size_t>(zeros), Models - 1)]))
            return zeros;
    return kInvalid;
}

int ArithmeticElements::readSkipRun() { return readZeros(bins_, skipRun_[0], skipRun_[1]); }

int ArithmeticElements::readIntraCode() {
    const int zeros = readUnary(type_, 2);
    return zeros > 0 ? zeros - 1 : kInvalid;
}

int ArithmeticElements::readCodeP() {
    const int zeros = readUnary(type_, 5);
    // A 1 at once is 5, and one to five zeros are 0 to 4: the bins 001 give 1.
    return zeros == 0 ? 5 : zeros - 1;
}

int ArithmeticElements::readCodeB(const Neighbours& neighbours) {
    const auto isCoded = [](const Macroblock* other) {
        return other && other->type != BDirect && other->type != BSkipped;
    };
    // The model is the number of neighbours, 0 to 2, that are present and neither direct nor
    // skipped.
    if (!bins_.read(isCodedB_[static_cast<std::size_t>(isCoded(neighbours.left)) + isCoded(neighbours.top)]))
        return 0;
    if (bins_.read(isForwardB_)) return 1;
    // 0 and 1 are settled above, so 0 to 22 zeros become 2 to 24.
    const int zeros = readUnary(typeB_, 22);
    return zeros < 0 ? kInvalid : zeros + 2;
}

SubType ArithmeticElements::readSubType() {
    const int first = bins_.read(subType_[0]);
    return static_cast<SubType>(2 * first + bins_.read(subType_[static_cast<std::size_t>(1 + first)]));
}

int ArithmeticElements::readReference(bool isB, const BlockMotion& left, const BlockMotion& top) {
    if (bins_.read(reference_[static_cast<std::size_t>((left.reference > 0) + 2 * (top.reference > 0))]))
        return 0;
    if (isB) return 1;
    return 1 + readZeros(bins_, reference_[4], reference_[5]);
}

int ArithmeticElements::readMagnitude(std::array<BinModel, 4>& models, int around) {
    if (!bins_.read(models[around < 2 ? 0 : around < 16 ? 1 : 2])) return 0;
    int magnitude = 1;
    if (bins_.read(models[3])) {
        // Exponential Golomb code: the bins 001 and then 10 make the suffix 1, 3, 6 and the
        // magnitude 7. The smallest suffix, 1, gives 2, as 0 and 1 were settled before.
        int zeros = 0;
        while (zeros < 16 && !bins_.readEven() && !isOverrun()) ++zeros;
        int suffix = 1;
        for (int i = 0; i < zeros; ++i) suffix = 2 * suffix + bins_.readEven();
        magnitude = suffix + 1;
    }
    return bins_.readEven() ? -magnitude : magnitude;
}

Vector ArithmeticElements::readDifference(const BlockMotion& left, const BlockMotion& top) {
    // Both take bins from the same decoder, so x must be read before y.
    const int x = readMagnitude(differenceX_, left.differenceX + top.differenceX);
    const int y = readMagnitude(differenceY_, left.differenceY + top.differenceY);
    return {static_cast<std::int16_t>(x), static_cast<std::int16_t>(y)};
}

int ArithmeticElements::readFromSmaller() { return readUnary(fromSmaller_, 1); }

int ArithmeticElements::readLumaMode(int predicted) {
    if (bins_.read(isPredictedMode_)) return predicted;
    int other = 0;
    while (other < 3 && !bins_.read(otherMode_[static_cast<std::size_t>(other)])) ++other;
    // The predicted mode needs no number here, so those from it on move up: with 2 predicted, 0 to
    // 3 mean 0, 1, 3 and 4.
    return other + (other >= predicted);
}

int ArithmeticElements::readChromaMode(const Neighbours& neighbours) {
    const auto hasMode = [](const Macroblock* other) { return other && other->chromaMode != 0; };
    if (!bins_.read(
            chromaMode_[static_cast<std::size_t>(hasMode(neighbours.left)) + hasMode(neighbours.top)]))
        return 0;
    if (bins_.read(chromaMode_[3])) return 1;
    return bins_.read(chromaMode_[3]) ? 2 : 3;
}

int ArithmeticElements::readIntraPattern(int code, Chroma chroma, const Neighbours& neighbours) {
    return code > 1 ? kInvalid : readPattern(chroma, neighbours);
}

int ArithmeticElements::readPattern(Chroma chroma, const Neighbours& neighbours) {
    const int pattern = readPatternBits(neighbours, chroma == Chroma::Yuv420);
    if (chroma == Chroma::Yuv420) return pattern;
    if (chroma == Chroma::None) return pattern & 15;
    // The second four chroma blocks are read like luma ones, with the same models and neighbours;
    // its own chroma bins are read but dropped.
    return (pattern & 15) + 16 * (readPatternBits(neighbours, false) & 15);
}

int ArithmeticElements::readPatternBits(const Neighbours& neighbours, bool is420) {
    // A neighbour that is missing counts like one whose blocks all have coefficients.
    const int left = neighbours.left ? neighbours.left->pattern : 15;
    const int top = neighbours.top ? neighbours.top->pattern : 15;
    int pattern = 0;
    for (int block = 0; block < 4; ++block) {
        // Blocks lie as 0 1 over 2 3. Block 0 looks at block 1 of the left macroblock and block 2
        // of the top one, block 3 at 2 and 1 of this one.
        const int beside = block % 2 != 0 ? pattern >> (block - 1) : left >> (block + 1);
        const int above = block >= 2 ? pattern >> (block - 2) : top >> (block + 2);
        const int model = (~beside & 1) + 2 * (~above & 1);
        pattern |= bins_.read(lumaPattern_[static_cast<std::size_t>(model)]) << block;
    }
    const int first = is420 ? (left > 15) + 2 * (top > 15) : 0;
    if (bins_.read(chromaPattern_[static_cast<std::size_t>(first)])) {
        const auto model = static_cast<std::size_t>((left >> 4 == 2) + 2 * (top >> 4 == 2));
        if (bins_.read(chromaPattern_[model])) {
            pattern |= 48;
        } else {
            pattern |= bins_.read(oneChroma_[model]) ? 32 : 16;
        }
    }
    // Without coefficients, the next quantiser delta chooses its first model as after a delta of
    // 0.
    if (pattern == 0) lastDelta_ = 0;
    return pattern;
}

int ArithmeticElements::readQuantiserDelta() {
    int ones = 0;
    if (bins_.read(delta_[lastDelta_ != 0])) {
        ones = 1;
        if (bins_.read(delta_[2])) {
            ++ones;
            while (bins_.read(delta_[3])) ++ones;
        }
    }
    // 0, 1, 2, 3, 4 ones mean 0, 1, -1, 2, -2.
    lastDelta_ = ones % 2 != 0 ? (ones + 1) / 2 : -ones / 2;
    return lastDelta_;
}

Result ArithmeticElements::readLevels(BlockKind kind, int size, Levels& levels) {
    LevelModels& models = kind == BlockKind::Chroma ? chromaLevels_ : lumaLevels_;
    std::size_t state = 0;
    int place = 0;
    levels.count = 0;
    do {
        auto& group = models.groups[state];
        const int magnitude = 1 + readZeros(bins_, group[1], group[2]);
        const bool isNegative = bins_.readEven();
        const bool isOne = magnitude == 1;
        const int run = readZeros(bins_, group[isOne ? 3 : 5], group[isOne ? 4 : 6]);
        if (isOverrun()) break;
        // Stored only after the overrun check, so no pair is made of bins behind the data. The
        // count is tested afterwards: `pairs` must have room for size + 1.
        levels.pairs[static_cast<std::size_t>(levels.count++)] = {
            static_cast<std::uint16_t>(run + 1),
            static_cast<std::int16_t>(isNegative ? -magnitude : magnitude)};
        constexpr std::array<std::uint8_t, 6> kReached{0, 1, 2, 3, 3, 4};
        // The group follows the largest magnitude so far and never falls back: after a 3, a 1
        // still leaves it at 3.
        state = std::max<std::size_t>(state, kReached[static_cast<std::size_t>(std::min(magnitude, 5))]);
        place = std::min(place + run + 1, size - 1);
    } while (levels.count <= size &&
             !bins_.read(models.groups[state][0], models.places[static_cast<std::size_t>(place >> 1)]));
    return isOverrun() ? Result::OutOfData : Result::Done;
}

}  // namespace codecs::svac
