/*
 * Turns the macroblocks of a slice into bins and hands them to one ArithmeticCoder, which makes
 * the bytes at the end. Each macroblock passes through type, prediction, patterns, quantiser delta
 * and blocks in that order, and an end bin follows it, skipped or not. The models live as long as
 * the slice and learn from each bin, so a change in the order of bins alters the coding of all
 * that come later. previousDelta_ is carried from one macroblock to the next as well.
 */
#include "codecs/video/svac/tests/ArithmeticSlice.h"

#include <cstdlib>

namespace svactest {

std::vector<std::uint8_t> ArithmeticSlice::write(std::span<const MacroblockSyntax> macroblocks, bool open) {
    ArithmeticSlice slice;
    bool runTold = false;
    for (std::size_t i = 0; i < macroblocks.size(); ++i) {
        const MacroblockSyntax& mb = macroblocks[i];
        if (mb.picture != PictureKind::i && !runTold) {
            int run = 0;
            while (i + run < macroblocks.size() && isSkipped(macroblocks[i + run].type)) ++run;
            // For two skipped macroblocks and a coded one this tells 0 0 1 once. Then come two end
            // bins, the coded macroblock without a run of its own, and its end bin. A run of zero
            // is told too.
            slice.unary(run, slice.skipRun_);
            runTold = true;
        }
        if (!isSkipped(mb.type)) {
            slice.macroblock(mb);
            runTold = false;
        } else {
            slice.previousDelta_ = 0;
        }
        slice.out_.endBin(!open && i + 1 == macroblocks.size());
    }
    return slice.out_.finish();
}

template <std::size_t N>
void ArithmeticSlice::unary(int zeros, Model (&models)[N]) {
    // With two models, three zeros give the bins 0 0 0 1 by models 0, 1, 1 and 1.
    for (int k = 0; k <= zeros; ++k) out_.bin(models[std::min<std::size_t>(k, N - 1)], k == zeros);
}

void ArithmeticSlice::macroblock(const MacroblockSyntax& mb) {
    type(mb);
    if (isIntra(mb.type)) {
        intraModes(mb);
    } else {
        motion(mb);
    }
    patterns(mb);
    if (mb.quantiserDelta) {
        quantiserDelta(*mb.quantiserDelta);
    } else {
        previousDelta_ = 0;
    }
    for (const Block& each : mb.blocks) block(each, mb.field);
}

void ArithmeticSlice::type(const MacroblockSyntax& mb) {
    if (mb.picture == PictureKind::i) {
        unary(mb.type + 1, type_);
    } else if (mb.picture == PictureKind::p) {
        // Type 0 takes five zeros, the longest code; types 1 to 5 take none to four.
        constexpr int count[] = {5, 0, 1, 2, 3, 4};  // by type
        unary(count[mb.type], type_);
    } else {
        // Code 0 is the bin 0 and code 1 is 1 1. Code 4 is 1 0, then 0 0 1 from the unary part.
        const int code = isIntra(mb.type) ? 23 + mb.type : mb.type - bDirect;
        out_.bin(bTypeFirst_[mb.besideMoving], code != 0);
        if (code == 0) return;
        out_.bin(bTypeSecond_[0], code == 1);
        if (code > 1) unary(code - 2, bTypeRest_);
    }
}

void ArithmeticSlice::intraModes(const MacroblockSyntax& mb) {
    if (mb.fromSmaller) {
        unary(*mb.fromSmaller, fromSmaller_);
        // Neither luma nor chroma modes follow then.
        if (*mb.fromSmaller) return;
    }
    for (const LumaMode& mode : mb.lumaModes) {
        out_.bin(modePredicted_, mode.predicted);
        if (mode.predicted) continue;
        // Remainder 1 gives 0 1. Remainder 3 gives 0 0 0 without a closing one, since no higher
        // value is left.
        for (int k = 0; k < 3 && k <= mode.remainder; ++k) out_.bin(modeRemainder_[k], k == mode.remainder);
    }
    for (const int mode : mb.chromaModes) {
        out_.bin(chromaModeFirst_[mb.besideChromaModes], mode != 0);
        // Mode 1 gives 1 1 in all, mode 2 gives 1 0 1 and mode 3 gives 1 0 0.
        for (int k = 1; k < 3 && k <= mode; ++k) out_.bin(chromaModeRest_, k == mode);
    }
}

void ArithmeticSlice::motion(const MacroblockSyntax& mb) {
    if (mb.type == b8x8) {
        for (const int sub : mb.subTypes) {
            out_.bin(subTypeFirst_, sub >> 1);
            out_.bin(subTypeSecond_[sub >> 1], sub & 1);
        }
    }
    for (const ReferenceIndex& index : mb.references) referenceIndex(index, mb.picture);
    for (const VectorDifference& vector : mb.vectors) {
        for (int component = 0; component < 2; ++component) {
            difference(vector.value[component], vector.beside[component], component);
        }
    }
}

void ArithmeticSlice::referenceIndex(const ReferenceIndex& index, PictureKind picture) {
    out_.bin(referenceFirst_[index.context], index.value == 0);
    // Outside P pictures nothing more is told than whether the index is zero.
    if (picture == PictureKind::p && index.value > 0) unary(index.value - 1, referenceRest_);
}

void ArithmeticSlice::difference(int value, int beside, int component) {
    const int magnitude = std::abs(value);
    out_.bin(differenceFirst_[component][beside < 2 ? 0 : beside < 16 ? 1 : 2], magnitude != 0);
    if (magnitude == 0) return;
    out_.bin(differenceSecond_[component], magnitude > 1);
    if (magnitude > 1) {
        // A magnitude of 6 gives code 5 with bits = 2: two zeros, then 1 0 1.
        const int code = magnitude - 1;  // one more than the number told
        int bits = 0;
        while (code >> (bits + 1)) ++bits;
        for (int i = 0; i < bits; ++i) out_.evenBin(0);
        for (int i = bits; i >= 0; --i) out_.evenBin((code >> i) & 1);
    }
    out_.evenBin(value < 0);
}

void ArithmeticSlice::patterns(const MacroblockSyntax& mb) {
    if (mb.chroma == Chroma::half) {
        pattern(mb.pattern, mb);
    } else {
        pattern(mb.pattern & 15, mb);
        // The chroma bits of 4:4:4 form a four-bit pattern of their own, told like luma.
        if (mb.chroma == Chroma::full) pattern(mb.pattern >> 4, mb);
    }
    if (mb.type != intra4x4) return;
    for (int i = 0; i < 4; ++i) {
        if (mb.pattern >> i & 1) pattern(mb.subPatterns[i], mb);
    }
}

void ArithmeticSlice::pattern(int value, const MacroblockSyntax& mb) {
    const int left = mb.leftPattern;
    const int top = mb.topPattern;
    // A negative pattern counts as having no clear bits.
    const auto clear = [](int bits, int bit) { return bits >= 0 && !(bits >> bit & 1); };
    for (int b = 0; b < 4; ++b) {
        // Blocks 1 and 3 look left within the pattern itself, 0 and 2 into the left neighbour;
        // likewise 2 and 3 look up within it. Only bits already told are used. With value 2, block
        // 3 finds bit 2 clear and bit 1 set, which picks model 1.
        const bool a = b & 1 ? clear(value, b - 1) : clear(left, b + 1);
        const bool t = b & 2 ? clear(value, b - 2) : clear(top, b + 2);
        out_.bin(lumaPattern_[a + 2 * t], value >> b & 1);
    }
    const int chroma = value >> 4;
    const bool half = mb.chroma == Chroma::half;
    // A pattern below 16 writes this bin as well, as a zero.
    out_.bin(chromaPattern_[(half && left > 15) + 2 * (half && top > 15)], chroma != 0);
    if (chroma != 0) {
        const int onlySecond = (left >> 4 == 2) + 2 * (top >> 4 == 2);
        out_.bin(chromaPattern_[onlySecond], chroma == 3);
        if (chroma != 3) out_.bin(chromaPatternLast_[onlySecond], chroma == 2);
    }
    // As patterns precede the delta, a delta in the same macroblock already picks its first model
    // by this zero.
    if (value == 0) previousDelta_ = 0;
}

void ArithmeticSlice::quantiserDelta(int delta) {
    // A delta of 2 gives three ones and a closing zero, a delta of -1 two ones. The polarity is
    // the reverse of unary.
    const int ones = delta > 0 ? 2 * delta - 1 : -2 * delta;
    for (int k = 0; k <= ones; ++k) {
        out_.bin(k == 0 ? deltaFirst_[previousDelta_ != 0] : deltaRest_[k > 1], k < ones);
    }
    previousDelta_ = delta;
}

// Goes from the last level that isn't zero to the first, telling magnitude, sign, the zeros in
// front and whether the block ends. A block of zeros writes nothing, so its pattern has to leave
// it out.
void ArithmeticSlice::block(const Block& block, bool field) {
    CoefficientModels& models = coefficients_[field][!block.luma];
    const int size = static_cast<int>(block.levels.size());
    constexpr int thresholds[] = {0, 1, 2, 4, 3000};
    int state = 0;
    int position = 0;
    int last = size - 1;
    while (last >= 0 && block.levels[last] == 0) --last;
    while (last >= 0) {
        const int level = block.levels[last];
        const int magnitude = std::abs(level);
        int next = last - 1;
        while (next >= 0 && block.levels[next] == 0) --next;
        const int run = last - next - 1;
        Model(&group)[7] = models.groups[state];

        for (int k = 0; k < magnitude; ++k) out_.bin(group[k == 0 ? 1 : 2], k == magnitude - 1);
        out_.evenBin(level < 0);
        const int runModel = magnitude == 1 ? 3 : 5;
        for (int k = 0; k <= run; ++k) out_.bin(group[runModel + (k > 0)], k == run);

        // The state never falls within a block: after a level of 3 it is 3, and a following 1
        // leaves it there.
        if (magnitude > thresholds[state]) state = magnitude <= 2 ? magnitude : magnitude <= 4 ? 3 : 4;
        // In a full block of 64 the steps add up to 64; the limit of 63 keeps the index at 31.
        position = std::min(position + run + 1, size - 1);
        out_.bin(models.groups[state][0], models.positions[position >> 1], next < 0);
        last = next;
    }
}

}  // namespace svactest
