#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "codecs/video/BitWindow.h"

namespace codecs::svac {

// Reads the payload of one unit, which has been unescaped and decrypted, bit by bit. Where a read would begin
// behind its last bit, it gives 0 and isOverrun() holds from then on: parsing code asks once for each
// structure.
class BitReader {
public:
    static constexpr int kUnreadable = -3;

    BitReader() = default;
    // `bits` leaves out the stop bit and what follows it.
    BitReader(std::span<const std::uint8_t> data, std::size_t bits) : data_(data), end_(bits) {}

    std::uint32_t read(int bits) {  // 1 to 32
        if (!hasMore()) return overrun();
        const auto value = static_cast<std::uint32_t>(bitWindow(data_, at_) >> (64 - bits));
        at_ += static_cast<std::size_t>(bits);
        return value;
    }
    bool readBit() { return read(1) != 0; }

    // Exp-Golomb codes, ue(v) and se(v). kUnreadable for one with 16 zeros or more in front: compare with 0
    // before anything else. Such a signed one counts as an overrun, since each number can be meant.
    int readUnsigned() {
        if (!hasMore()) return overrun();
        const std::uint64_t window = bitWindow(data_, at_);
        const int zeros = std::countl_zero(window);
        if (zeros >= 16) return kUnreadable;
        at_ += static_cast<std::size_t>(2 * zeros + 1);
        return static_cast<int>(window >> (63 - 2 * zeros)) - 1;
    }
    int readSigned() {
        const int code = readUnsigned();
        if (code < 0) return overrun();
        return code % 2 != 0 ? (code + 1) / 2 : -code / 2;
    }

    bool hasMore() const { return at_ < end_; }
    bool isOverrun() const { return isOverrun_; }
    std::size_t at() const { return at_; }

    // What follows from the next whole byte on; with arithmetic coding that is a slice's data.
    std::span<const std::uint8_t> bytesAhead() const {
        const std::size_t first = (at_ + 7) / 8, end = (end_ + 7) / 8;
        return first < end && end <= data_.size() ? data_.subspan(first, end - first)
                                                  : std::span<const std::uint8_t>{};
    }

private:
    int overrun() {
        isOverrun_ = true;
        return 0;
    }

    std::span<const std::uint8_t> data_;
    std::size_t at_ = 0;
    std::size_t end_ = 0;
    bool isOverrun_ = false;
};

}  // namespace codecs::svac
