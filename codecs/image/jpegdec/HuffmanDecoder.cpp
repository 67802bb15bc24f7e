/*
 * Turns the counts and symbols of a Huffman table into lookup arrays, and decodes the codes that
 * the quick array doesn't hold. The constructor hands out codes in order of length and must fill
 * short_ before it calls fillCoefficients(), which reads it. Length 0 in short_ sends symbol() on
 * to longSymbol(); 0 bits in coefficients_ leaves code and value to be read apart.
 */
#include "codecs/image/jpegdec/HuffmanDecoder.h"

#include <algorithm>

namespace codecs {

HuffmanDecoder::HuffmanDecoder(const HuffmanTable& table) : symbols_(table.symbols) {
    std::uint32_t code = 0;
    int index = 0;
    for (int length = 1; length <= 16; ++length) {
        const int count = table.counts[static_cast<std::size_t>(length - 1)];
        // Index minus code for the first symbol of this length; longSymbol() adds a code to it to
        // get the index back.
        offsets_[static_cast<std::size_t>(length)] = index - static_cast<int>(code);
        for (int i = 0; i < count && index < 256; ++i, ++code, ++index) {
            if (length > kShortBits) continue;
            // A short code owns each index that begins with it: 01, of 2 bits, fills 128 to 255.
            const std::size_t first = std::size_t{code} << (kShortBits - length);
            const std::size_t last = first + (std::size_t{1} << (kShortBits - length));
            if (last > short_.size()) continue;  // more codes than there can be
            std::fill(short_.begin() + static_cast<std::ptrdiff_t>(first),
                      short_.begin() + static_cast<std::ptrdiff_t>(last),
                      Short{static_cast<std::uint8_t>(length), symbols_[static_cast<std::size_t>(index)]});
        }
        // A length without codes repeats the limit before it, so longSymbol() passes over it.
        limits_[static_cast<std::size_t>(length)] = code << (16 - length);
        code <<= 1;
    }
    fillCoefficients();
}

void HuffmanDecoder::fillCoefficients() {
    for (std::uint32_t i = 0; i < coefficients_.size(); ++i) {
        const Short found = short_[i >> (kCoefficientBits - kShortBits)];
        const int size = found.symbol & 15;
        const int left = kCoefficientBits - found.length - size;
        if (found.length == 0 || size == 0 || left < 0) continue;
        // A clear top bit means a negative value: with size 3, 010 becomes 2 - 8 + 1 = -5, while
        // 101 stays 5.
        const int bits = static_cast<int>(i >> left) & ((1 << size) - 1);
        coefficients_[i] = {static_cast<std::int16_t>(bits >> (size - 1) ? bits : bits - (1 << size) + 1),
                            static_cast<std::uint8_t>(found.symbol >> 4),
                            static_cast<std::uint8_t>(found.length + size)};
    }
}

int HuffmanDecoder::longSymbol(BitReader& bits) const {
    const std::uint32_t code = bits.peek(16);
    for (int length = 1; length <= 16; ++length) {
        if (code >= limits_[static_cast<std::size_t>(length)]) continue;
        bits.drop(length);
        const int index =
            static_cast<int>(code >> (16 - length)) + offsets_[static_cast<std::size_t>(length)];
        // The mask keeps the index inside symbols_.
        return symbols_[static_cast<std::size_t>(index) & 255];
    }
    return -1;
}

}  // namespace codecs
