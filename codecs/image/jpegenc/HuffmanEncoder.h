#pragma once

#include <array>
#include <cstdint>

#include "codecs/image/jpegenc/ForwardDct.h"
#include "codecs/image/jpegenc/OutputBuffer.h"

namespace codecs {

// The tables of a file: [HuffmanClass][0 for luma, 1 for chroma].
using HuffmanTables = std::array<std::array<HuffmanTable, 2>, 2>;

HuffmanTables standardHuffmanTables();

// Codes blocks one after the other. The levels of component 0 are coded as luma, those of others as chroma.
class HuffmanEncoder {
public:
    HuffmanEncoder(const HuffmanTables& tables, int predictor, OutputBuffer& out);

    void encode(const CodedBlock& block, int component);
    void finish();

private:
    struct Code {
        std::uint16_t bits;
        std::uint8_t length;
    };
    using Codes = std::array<Code, 256>;

    static Codes codesOf(const HuffmanTable& table);
    void put(std::uint32_t bits, int length);

    std::array<std::array<Codes, 2>, 2> codes_;
    std::array<int, 3> predictors_;
    OutputBuffer& out_;
    std::uint64_t bits_ = 0;  // the newest below
    int count_ = 0;
};

// Counts what the blocks of a picture would take, for tables of its own.
class HuffmanCounter {
public:
    void count(const CodedBlock& block, int component);
    HuffmanTables tables() const;

private:
    using Frequencies = std::array<std::uint32_t, 256>;

    static HuffmanTable bestTable(const Frequencies& frequencies);

    std::array<std::array<Frequencies, 2>, 2> frequencies_{};
    std::array<int, 3> predictors_{};
};

}  // namespace codecs
