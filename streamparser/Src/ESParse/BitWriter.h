#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace Quzon::StreamParser {

// Writes a header bit by bit into the caller's buffer, the most significant bit first. What does not fit
// into the buffer is dropped.
class PutBitWriter {
public:
    explicit PutBitWriter(std::span<std::uint8_t> buffer) : buffer_(buffer) {}

    // The lowest `count` bits of the value, up to 32.
    void Put(int count, std::uint32_t value) {
        held_ += count;
        window_ = window_ << count | (value & ((std::uint64_t{1} << count) - 1));
        while (held_ >= 8) {
            held_ -= 8;
            Store(static_cast<std::uint8_t>(window_ >> held_));
        }
    }
    // Fills the last byte up with 0 bits; returns the number of bytes written.
    std::size_t Flush() {
        if (held_ > 0) Put(8 - held_, 0);
        return size_;
    }

private:
    void Store(std::uint8_t byte) {
        if (size_ < buffer_.size()) buffer_[size_++] = byte;
    }
    std::span<std::uint8_t> buffer_;
    std::size_t size_ = 0;
    std::uint64_t window_ = 0;
    int held_ = 0;
};

}  // namespace Quzon::StreamParser
