#pragma once

#include <array>
#include <cstdint>

#include "codecs/image/jpeg/JpegTables.h"
#include "codecs/image/jpegdec/BitReader.h"

namespace codecs {

// A Huffman table made ready for decoding. Short codes are looked up, and where the bits of a coefficient fit
// in behind its code, all of it at once.
class HuffmanDecoder {
public:
    struct Coefficient {
        std::int16_t value;
        std::uint8_t run;   // zeros before it
        std::uint8_t bits;  // of code and value; 0 when they have to be read one by one
    };

    HuffmanDecoder() = default;
    explicit HuffmanDecoder(const HuffmanTable& table);

    Coefficient coefficient(const BitReader& bits) const {
        return coefficients_[bits.peek(kCoefficientBits)];
    }
    // -1 for a code that the table doesn't have.
    int symbol(BitReader& bits) const {
        const Short found = short_[bits.peek(kShortBits)];
        if (found.length == 0) [[unlikely]]
            return longSymbol(bits);
        bits.drop(found.length);
        return found.symbol;
    }

private:
    static constexpr int kShortBits = 9;
    static constexpr int kCoefficientBits = 10;

    struct Short {
        std::uint8_t length, symbol;
    };

    int longSymbol(BitReader& bits) const;
    void fillCoefficients();

    std::array<Short, 1 << kShortBits> short_{};
    std::array<Coefficient, 1 << kCoefficientBits> coefficients_{};
    // By the length of a code: the first one that is too large for it, in 16 bits, and where its symbols
    // stand.
    std::array<std::uint32_t, 17> limits_{};
    std::array<int, 17> offsets_{};
    std::array<std::uint8_t, 256> symbols_{};
};

}  // namespace codecs
