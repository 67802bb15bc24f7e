#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/audio/SoundBits.h"

namespace codecs::aac {

// A complete Huffman code whose code words rise with their lengths, as all books of AAC do: how many words of
// each length there are and the order of the symbols say it all. Short words are looked up.
class CodeBook {
public:
    // words[i] have i + 1 bits.
    constexpr CodeBook(std::span<const std::uint8_t> words, std::span<const std::uint16_t> symbols)
        : symbols_(symbols.data()) {
        std::uint32_t next = 0;  // from the top of kMostBits
        int symbol = 0;
        for (int bits = 1; bits <= static_cast<int>(words.size()); ++bits) {
            const int count = words[static_cast<std::size_t>(bits - 1)];
            const std::uint32_t step = 1U << (kMostBits - bits);
            offsets_[static_cast<std::size_t>(bits)] = symbol - static_cast<int>(next / step);
            for (int i = 0; i < count; ++i, next += step, ++symbol) {
                if (bits > kShortBits) continue;
                const std::uint32_t first = next >> (kMostBits - kShortBits);
                for (std::uint32_t at = 0; at < 1U << (kShortBits - bits); ++at)
                    short_[first + at] = {static_cast<std::uint8_t>(bits), symbols[std::size_t(symbol)]};
            }
            limits_[static_cast<std::size_t>(bits)] = next;
        }
    }

    int decode(SoundBits& bits) const {
        const std::uint32_t next = bits.peek(kMostBits);
        const Short found = short_[next >> (kMostBits - kShortBits)];
        if (found.bits) [[likely]] {
            bits.drop(found.bits);
            return found.symbol;
        }
        std::size_t length = kShortBits + 1;
        while (next >= limits_[length]) ++length;  // the last limit is beyond every word
        bits.drop(static_cast<int>(length));
        return symbols_[offsets_[length] + static_cast<int>(next >> (kMostBits - length))];
    }

private:
    static constexpr int kShortBits = 8;
    static constexpr int kMostBits = 19;

    struct Short {
        std::uint8_t bits = 0;  // 0: the word is longer
        std::uint16_t symbol = 0;
    };

    const std::uint16_t* symbols_;
    std::array<Short, 1 << kShortBits> short_{};
    // By the length of a word: the first bits that are too large for it, and where its symbols begin.
    std::array<std::uint32_t, kMostBits + 1> limits_{};
    std::array<int, kMostBits + 1> offsets_{};
};

extern const CodeBook kScaleFactorBook;
extern const std::array<CodeBook, 11> kSpectralBooks;  // from book 1 on

}  // namespace codecs::aac
