#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs::svac2 {

// Reads arithmetic coded data bit by bit. Behind its end there are zeros: the zeros at a unit's end are cut
// off. Small, and without anything it owns: loops work on a copy and put it back.
class ArithmeticDecoder {
public:
    static constexpr int kUnreadable = -1;

    ArithmeticDecoder() = default;
    explicit ArithmeticDecoder(std::span<const std::uint8_t> data)
        : at_(data.data()), end_(data.data() + data.size()) {
        fill();
    }

    // The probability of a 0, in 1/256.
    bool read(int probability) {
        const std::uint32_t split = 1 + (((range_ - 1) * static_cast<std::uint32_t>(probability)) >> 8);
        const std::uint64_t threshold = std::uint64_t{split} << 56;
        const bool bit = window_ >= threshold;
        range_ = bit ? range_ - split : split;
        window_ -= bit ? threshold : 0;
        normalise();
        return bit;
    }
    bool readBit() { return read(128); }
    // The value, or its negative. Nothing tells which one it will be: there is no branch that could be
    // guessed.
    int readSign(int value) {
        const std::uint32_t split = (range_ + 1) / 2;
        const std::uint64_t threshold = std::uint64_t{split} << 56;
        const int sign = -static_cast<int>(window_ >= threshold);
        window_ -= threshold & static_cast<std::uint64_t>(std::int64_t{sign});
        range_ = split - (static_cast<std::uint32_t>(sign) & (2 * split - range_));
        normalise();
        return (value ^ sign) - sign;
    }
    int readLiteral(int bits) {
        int value = 0;
        for (; bits > 0; --bits) value = 2 * value + (readBit() ? 1 : 0);
        return value;
    }
    // An Exp-Golomb code that has its zeros (or ones) in front. kUnreadable for more than fit a number:
    // behind the end that would go on for ever.
    int readExpGolomb(bool isLedByOnes = false) {
        int bits = 0;
        for (; readBit() == isLedByOnes; ++bits)
            if (bits == 30) return kUnreadable;
        return (1 << bits) - 1 + readLiteral(bits);
    }

private:
    void normalise() {
        const int shift = __builtin_clz(range_) ^ 24;  // the range has one to eight bits
        window_ <<= shift;
        range_ <<= shift;
        ahead_ -= shift;
        if (ahead_ < 0) [[unlikely]]
            fill();
    }
    void fill() {
        if (end_ - at_ >= 8) [[likely]] {
            constexpr int kBytes = 7;  // there is always room for as many
            const auto next = Quzon::Infra::getBe<std::uint64_t>(at_) & ~std::uint64_t{0xff};
            window_ |= next >> (ahead_ + 8);
            at_ += kBytes;
            ahead_ += 8 * kBytes;
            return;
        }
        for (int shift = 48 - ahead_; shift >= 0 && at_ < end_; shift -= 8, ahead_ += 8)
            window_ |= std::uint64_t{*at_++} << shift;
        if (ahead_ < 0) ahead_ += 1 << 30;  // nothing but zeros
    }

    std::uint64_t window_ = 0;  // the top byte is compared with the split
    std::uint32_t range_ = 255;
    int ahead_ = -8;  // bits that wait below it
    const std::uint8_t* at_ = nullptr;
    const std::uint8_t* end_ = nullptr;
};

}  // namespace codecs::svac2
