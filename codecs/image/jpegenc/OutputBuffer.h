#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// The file as it grows in the caller's buffer. What goes beyond its end is dropped and remembered.
class OutputBuffer {
public:
    explicit OutputBuffer(std::span<std::uint8_t> room) : room_(room) {}

    void put(int byte) {
        if (size_ < room_.size())
            room_[size_++] = static_cast<std::uint8_t>(byte);
        else
            isFull_ = true;
    }
    void put16(int value) {
        put(value >> 8);
        put(value);
    }
    void put(std::span<const std::uint8_t> bytes) {
        for (const int byte : bytes) put(byte);
    }
    // Four bytes of entropy-coded data, the first on top.
    void putCoded32(std::uint32_t value) {
        const bool hasFF = ((~value - 0x01010101U) & value & 0x80808080U) != 0;
        if (!hasFF && room_.size() - size_ >= 4) {
            Quzon::Infra::putBe(room_.data() + size_, value);
            size_ += 4;
            return;
        }
        for (int shift = 24; shift >= 0; shift -= 8) putCoded(static_cast<int>(value >> shift & 0xFF));
    }
    // An 0xFF is followed by a zero there, so that no marker comes up.
    void putCoded(int byte) {
        put(byte);
        if (byte == 0xFF) put(0);
    }

    std::size_t size() const { return size_; }
    bool isFull() const { return isFull_; }

private:
    std::span<std::uint8_t> room_;
    std::size_t size_ = 0;
    bool isFull_ = false;
};

}  // namespace codecs
