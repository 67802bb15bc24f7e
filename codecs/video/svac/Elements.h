#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/video/svac/ArithmeticDecoder.h"
#include "codecs/video/svac/BitReader.h"
#include "codecs/video/svac/Kernels.h"
#include "codecs/video/svac/Messages.h"
#include "codecs/video/svac/PictureState.h"
#include "codecs/video/svac/Result.h"

// Slices come with or without arithmetic coding: the same elements in the same order, read by one of the two
// classes below. Both have the same functions. An element that can't be is kInvalid.
namespace codecs::svac {

constexpr int kInvalid = -1;

enum class BlockKind { IntraLuma, InterLuma, Chroma };

// What the stream says of one block of coefficients.
struct Levels {
    std::array<RunLevel, 65> pairs;
    int count = 0;
    std::span<const RunLevel> span() const { return {pairs.data(), static_cast<std::size_t>(count)}; }
};

enum SubType : std::uint8_t { SubDirect, SubForward, SubBackward, SubSymmetric };

// Type codes of macroblocks: in I pictures 0 is intra 4x4, and more is intra 8x8. P pictures have 4 types and
// B pictures 23 in front of them. Without arithmetic coding an intra 8x8 code holds the pattern, too.

class ArithmeticElements {
public:
    static constexpr std::size_t kLeastBytes = 2;

    explicit ArithmeticElements(std::span<const std::uint8_t> data) : bins_(data) {}

    // Whether nothing is left for another macroblock.
    bool isAtEnd() const { return false; }
    // Behind each macroblock.
    bool readSliceEnd() { return bins_.readEnd(); }
    bool isOverrun() const { return bins_.isOverrun(); }

    int readSkipRun();
    int readIntraCode();
    int readCodeP();
    int readCodeB(const Neighbours& neighbours);
    SubType readSubType();
    int readReference(bool isB, const BlockMotion& left, const BlockMotion& top);
    Vector readDifference(const BlockMotion& left, const BlockMotion& top);

    int readFromSmaller();  // 1: predicted from the smaller layer
    int readLumaMode(int predicted);
    int readChromaMode(const Neighbours& neighbours);

    // Luma in bits 0 to 3, chroma from bit 4 on.
    int readIntraPattern(int code, Chroma chroma, const Neighbours& neighbours);
    int readInterPattern(Chroma chroma, const Neighbours& neighbours) {
        return readPattern(chroma, neighbours);
    }
    int readPattern4x4(Chroma chroma, const Neighbours& neighbours) {
        return readPatternBits(neighbours, chroma == Chroma::Yuv420) & 15;
    }
    int readQuantiserDelta();
    void skipQuantiserDelta() { lastDelta_ = 0; }

    Result read8x8(BlockKind kind, Levels& levels) { return readLevels(kind, 64, levels); }
    Result read4x4(Levels& levels) { return readLevels(BlockKind::IntraLuma, 16, levels); }

private:
    struct LevelModels {
        std::array<std::array<BinModel, 7>, 5> groups;  // by the largest magnitude so far
        std::array<BinModel, 32> places;
    };

    // How many bins are 0 in front of the first 1; the last model serves all that follow. No more than
    // `most`.
    template <std::size_t Models>
    int readUnary(std::array<BinModel, Models>& models, int most);
    int readMagnitude(std::array<BinModel, 4>& models, int around);
    int readPattern(Chroma chroma, const Neighbours& neighbours);
    int readPatternBits(const Neighbours& neighbours, bool is420);
    Result readLevels(BlockKind kind, int size, Levels& levels);

    ArithmeticDecoder bins_;
    int lastDelta_ = 0;

    std::array<BinModel, 2> skipRun_;
    std::array<BinModel, 5> type_;
    std::array<BinModel, 3> isCodedB_;
    BinModel isForwardB_;
    std::array<BinModel, 8> typeB_;
    std::array<BinModel, 3> subType_;
    std::array<BinModel, 6> reference_;
    std::array<BinModel, 4> differenceX_, differenceY_;
    std::array<BinModel, 2> fromSmaller_;
    BinModel isPredictedMode_;
    std::array<BinModel, 3> otherMode_;
    std::array<BinModel, 4> chromaMode_;
    std::array<BinModel, 4> lumaPattern_, chromaPattern_, oneChroma_;
    std::array<BinModel, 4> delta_;
    LevelModels lumaLevels_, chromaLevels_;
};

class CodeElements {
public:
    static constexpr std::size_t kLeastBytes = 0;

    CodeElements(const BitReader& bits, Messages& messages) : bits_(bits), messages_(messages) {}

    bool isAtEnd() const { return !bits_.hasMore(); }
    bool readSliceEnd() { return false; }
    bool isOverrun() const { return bits_.isOverrun(); }

    int readSkipRun() { return bits_.readUnsigned(); }
    int readIntraCode() { return bits_.readUnsigned(); }
    int readCodeP() { return bits_.readUnsigned(); }
    int readCodeB(const Neighbours&) { return bits_.readUnsigned(); }
    SubType readSubType() { return static_cast<SubType>(bits_.read(2)); }
    int readReference(bool, const BlockMotion&, const BlockMotion&) { return bits_.readBit(); }
    Vector readDifference(const BlockMotion&, const BlockMotion&);

    int readFromSmaller() { return bits_.readBit(); }
    int readLumaMode(int predicted);
    int readChromaMode(const Neighbours&) { return bits_.readUnsigned(); }

    int readIntraPattern(int code, Chroma chroma, const Neighbours&);
    int readInterPattern(Chroma chroma, const Neighbours&);
    int readPattern4x4(Chroma, const Neighbours&);
    int readQuantiserDelta() { return bits_.readSigned(); }
    void skipQuantiserDelta() {}

    Result read8x8(BlockKind kind, Levels& levels);
    // Their codes are documented nowhere.
    Result read4x4(Levels&);

private:
    int readOrder(int order);

    BitReader bits_;
    Messages& messages_;
};

}  // namespace codecs::svac
