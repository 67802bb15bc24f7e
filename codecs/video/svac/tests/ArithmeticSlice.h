#pragma once

#include <array>

#include "codecs/video/svac/tests/ArithmeticCoder.h"
#include "codecs/video/svac/tests/Syntax.h"

namespace svactest {

// The macroblocks of one slice in arithmetic coding.
class ArithmeticSlice {
public:
    // `open`: macroblocks follow that aren't written, so that the end isn't told.
    static std::vector<std::uint8_t> write(std::span<const MacroblockSyntax> macroblocks, bool open);

private:
    struct CoefficientModels {
        Model groups[5][7];
        Model positions[32];
    };

    void macroblock(const MacroblockSyntax& mb);
    void type(const MacroblockSyntax& mb);
    void intraModes(const MacroblockSyntax& mb);
    void motion(const MacroblockSyntax& mb);
    void patterns(const MacroblockSyntax& mb);
    void pattern(int value, const MacroblockSyntax& mb);
    void quantiserDelta(int delta);
    void referenceIndex(const ReferenceIndex& index, PictureKind picture);
    void difference(int value, int beside, int component);
    void block(const Block& block, bool field);
    // As many zeros as told, then a one. The last model serves all later bins.
    template <std::size_t N>
    void unary(int zeros, Model (&models)[N]);

    ArithmeticCoder out_;
    int previousDelta_ = 0;

    Model skipRun_[2];
    Model type_[5];
    Model bTypeFirst_[3];
    Model bTypeSecond_[1];
    Model bTypeRest_[8];
    Model subTypeFirst_;
    Model subTypeSecond_[2];
    Model fromSmaller_[2];
    Model modePredicted_;
    Model modeRemainder_[3];
    Model chromaModeFirst_[3];
    Model chromaModeRest_;
    Model referenceFirst_[4];
    Model referenceRest_[2];
    Model differenceFirst_[2][3];
    Model differenceSecond_[2];
    Model lumaPattern_[4];
    Model chromaPattern_[4];
    Model chromaPatternLast_[4];
    Model deltaFirst_[2];
    Model deltaRest_[2];
    CoefficientModels coefficients_[2][2];  // field, chroma
};

}  // namespace svactest
