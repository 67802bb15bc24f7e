#pragma once

#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// The bits of an entropy-coded segment, with stuffed bytes taken out. At a marker or the end of the data it
// stops and gives zeros.
class BitReader {
public:
    explicit BitReader(std::span<const std::uint8_t> data) : at_(data.data()), end_(at_ + data.size()) {}

    // Makes at least 32 bits ready.
    void fill() {
        if (count_ >= 32) return;
        if (end_ - at_ >= 4) [[likely]] {
            const auto next = Quzon::Infra::getBe<std::uint32_t>(at_);
            const bool hasFF = ((~next - 0x01010101U) & next & 0x80808080U) != 0;
            if (!hasFF) [[likely]] {
                bits_ |= std::uint64_t{next} << (32 - count_);
                count_ += 32;
                at_ += 4;
                return;
            }
        }
        fillByBytes();
    }
    std::uint32_t peek(int n) const { return static_cast<std::uint32_t>(bits_ >> (64 - n)); }
    void drop(int n) {
        bits_ <<= n;
        count_ -= n;
    }
    // The next n bits, at least one, as the value of a coefficient.
    int takeValue(int n) {
        const int value = static_cast<int>(peek(n));
        drop(n);
        return value >> (n - 1) ? value : value - (1 << n) + 1;
    }
    // Whether bits were given that the data don't have.
    bool isBeyondEnd() const { return padding_ > count_; }

    // Passes over the restart marker with this number, 0 to 7. Where it is missing, goes on behind the marker
    // that most likely stands in its place; or stays before one, so that there is nothing until the next try.
    void restart(int number);

    const std::uint8_t* position() const { return at_; }

private:
    void fillByBytes();
    int findMarker();

    const std::uint8_t* at_;
    const std::uint8_t* end_;
    std::uint64_t bits_ = 0;  // the next ones on top
    int count_ = 0;
    int padding_ = 0;  // how many of all bits so far were made up
};

}  // namespace codecs
