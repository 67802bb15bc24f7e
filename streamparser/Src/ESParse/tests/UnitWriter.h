#pragma once

#include <bit>
#include <cstdint>
#include <vector>

// Writes headers of elementary streams bit by bit, for streams that no encoder here makes.
class UnitWriter {
public:
    UnitWriter& bits(int count, std::uint32_t value) {
        for (int i = count - 1; i >= 0; --i) bits_.push_back(value >> i & 1);
        return *this;
    }
    UnitWriter& ue(std::uint32_t value) {
        const int length = std::bit_width(value + 1);
        return bits(length - 1, 0).bits(length, value + 1);
    }
    UnitWriter& se(std::int32_t value) {
        return ue(value > 0 ? static_cast<std::uint32_t>(2 * value - 1)
                            : static_cast<std::uint32_t>(-2 * value));
    }

    // The bytes as they are, filled up with 0 bits.
    std::vector<std::uint8_t> plain() const {
        std::vector<std::uint8_t> bytes((bits_.size() + 7) / 8);
        for (std::size_t i = 0; i < bits_.size(); ++i)
            bytes[i / 8] = static_cast<std::uint8_t>(bytes[i / 8] | bits_[i] << (7 - i % 8));
        return bytes;
    }
    // An H.264 or H.265 unit: stop bit added and emulation-prevention bytes put in.
    std::vector<std::uint8_t> unit() const {
        std::vector<std::uint8_t> out;
        int zeros = 0;
        for (const std::uint8_t byte : UnitWriter(*this).bits(1, 1).plain()) {
            if (zeros >= 2 && byte <= 3) {
                out.push_back(3);
                zeros = 0;
            }
            out.push_back(byte);
            zeros = byte == 0 ? zeros + 1 : 0;
        }
        return out;
    }

private:
    std::vector<std::uint8_t> bits_;
};
