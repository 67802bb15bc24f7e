#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "codecs/video/h26l/H26LPicture.h"

namespace codecs::h26l {

// Codes of the draft: so many zeros, a one, and as many bits more. What follows the data counts as zeros.
class Codes {
public:
    explicit Codes(std::span<const std::uint8_t> data) : data_(data) {}

    struct Code {
        int length = 0;  // of what follows the one
        int info = 0;
    };
    Code next();
    int unsignedValue() {
        const Code code = next();
        return (1 << code.length) - 1 + code.info;
    }
    int signedValue() {
        const int value = unsignedValue();
        return value % 2 ? (value + 1) / 2 : -value / 2;
    }
    // Whether another code follows whole.
    bool hasMore() const;
    // False once a code was longer than any may be, or went beyond the data.
    bool isSound() const { return isSound_; }

private:
    std::span<const std::uint8_t> data_;
    std::size_t at_ = 0;  // bits
    bool isSound_ = true;
};

// Reads the macroblocks of a picture or field in their order. Its syntax has no headers but theirs.
class MacroblockReader {
public:
    // The quantiser goes on from field to field.
    MacroblockReader(std::span<const std::uint8_t> data, Field& field, int& qp);

    // Fills the next macroblock of the field, its vectors and the residual. False when it can't be right, or
    // where the data end before the picture.
    bool read(int column, int row, Residual& residual);

private:
    bool readType(Macroblock& mb);
    bool readQuarters(Macroblock& mb);
    void setReferences(const Macroblock& mb);
    bool readIntraModes(const Macroblock& mb, Residual& residual);
    void keepIntraModes(const Macroblock& mb, const Residual& residual);
    bool readVectors(const Macroblock& mb);
    bool readVector(int pass, int x, int y, int width, int height);
    Vector predict(const Motion& motion, int x, int y, int width, int height) const;
    bool readCoefficients(Macroblock& mb, Residual& residual);
    bool readLuma(Macroblock& mb, Residual& residual);
    bool readLargeLuma(Macroblock& mb, Residual& residual);
    bool readChroma(const Macroblock& mb, Residual& residual);

    Codes codes_;
    Field& field_;
    int& qp_;
    int run_ = -1;  // skipped macroblocks to come; -1: not read yet
    int column_ = 0, row_ = 0;
    std::vector<std::int8_t> above_;  // intra modes of the row above
    std::array<std::int8_t, 4> left_{};
};

}  // namespace codecs::h26l
