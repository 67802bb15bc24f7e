#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/video/BitWindow.h"
#include "codecs/video/mpeg4/Tables.h"

namespace codecs::mpeg4 {

// Reads a frame bit by bit. What follows the data counts as zeros.
class BitReader {
public:
    explicit BitReader(std::span<const std::uint8_t> data, std::size_t firstByte = 0)
        : data_(data), at_(firstByte * 8) {}

    // The next bits, first one on top; at least 57 are there.
    std::uint64_t window() const { return bitWindow(data_, at_); }
    std::uint32_t peek(int n) const { return static_cast<std::uint32_t>(window() >> (64 - n)); }
    void skip(int n) { at_ += static_cast<std::size_t>(n); }
    int read(int n) {  // up to 31
        const std::uint32_t value = peek(n);
        skip(n);
        return static_cast<int>(value);
    }
    bool readBit() { return read(1) != 0; }
    void align() { at_ = (at_ + 7) & ~std::size_t{7}; }

    // The index of the next code; -1 where there is none.
    template <std::size_t Size>
    int readCode(const std::array<Entry, Size>& table) {
        static_assert(Size > 1 && (Size & (Size - 1)) == 0);
        const Entry entry = table[window() >> (65 - std::bit_width(Size))];
        skip(entry.length);
        return entry.length > 0 ? entry.value : -1;
    }

    std::span<const std::uint8_t> data() const { return data_; }
    std::size_t bit() const { return at_; }
    std::size_t byte() const { return at_ / 8; }
    bool isBeyondEnd() const { return at_ > data_.size() * 8; }

private:
    std::span<const std::uint8_t> data_;
    std::size_t at_;
};

}  // namespace codecs::mpeg4
