#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace svactest {

// The payload of a unit, most significant bits first.
class BitWriter {
public:
    void bits(int count, unsigned value) {
        while (count-- > 0) bit(value >> count & 1);
    }
    void flag(bool value) { bit(value); }
    // Small numbers take few bits.
    void number(unsigned value) {
        const int length = std::bit_width(value + 1);
        bits(length - 1, 0);
        bits(length, value + 1);
    }
    void signedNumber(int value) { number(value > 0 ? 2 * value - 1 : -2 * value); }
    void align() {
        while (used_ != 0) bit(0);
    }
    void bytes(std::span<const std::uint8_t> data) { bytes_.insert(bytes_.end(), data.begin(), data.end()); }
    // With the bit that marks the end.
    std::vector<std::uint8_t> finish() {
        bit(1);
        return finishPlain();
    }
    // Without it: not every writer sets one.
    std::vector<std::uint8_t> finishPlain() {
        align();
        return std::move(bytes_);
    }

private:
    void bit(unsigned value) {
        if (used_ == 0) bytes_.push_back(0);
        bytes_.back() |= static_cast<std::uint8_t>(value << (7 - used_));
        used_ = (used_ + 1) % 8;
    }

    std::vector<std::uint8_t> bytes_;
    int used_ = 0;  // bits of the last byte
};

}  // namespace svactest
