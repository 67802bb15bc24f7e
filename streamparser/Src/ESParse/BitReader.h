#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

namespace Quzon::StreamParser {

using Bytes = std::span<const std::uint8_t>;

// Reads the bits of a header, the most significant first. Behind the end it gives 1 bits, so that an
// Exp-Golomb code there is 0 and no loop hangs; ask Ok() once per structure. Nothing is copied.
class CBitReader {
public:
    // Plain: every byte counts. Unit: the bytes belong to an H.264 or H.265 unit; the emulation-prevention
    // bytes are left out, and the reader ends with the unit, even if the data goes on behind it.
    enum class Kind { Plain, Unit };

    CBitReader() = default;
    explicit CBitReader(Bytes data, Kind kind = Kind::Plain) { Init(data, kind); }

    void Init(Bytes data, Kind kind = Kind::Plain) {
        *this = CBitReader();
        rest_ = data;
        kind_ = kind;
    }
    void Reset() { *this = CBitReader(); }

    // Up to 32 bits, without going on.
    std::uint32_t ShowBits(int count) {
        if (count == 0) return 0;
        if (held_ < count) Fill();
        return static_cast<std::uint32_t>(window_ >> (64 - count));
    }
    std::uint32_t GetBits(int count) {
        const std::uint32_t value = ShowBits(count);
        Drop(count);
        return value;
    }
    bool GetBit() { return GetBits(1) != 0; }
    void SkipBits(std::uint32_t count) {
        for (; count > 32 && Ok(); count -= 32) GetBits(32);
        if (count <= 32) GetBits(static_cast<int>(count));
    }
    void AlignByte() { GetBits(static_cast<int>(-position_ & 7)); }

    // Exp-Golomb codes. One with 32 leading zeros or more fits no field: it gives the largest number, which
    // every range check refuses.
    std::uint32_t GetUE() {
        const int zeros = std::countl_zero(ShowBits(32));
        if (zeros == 32) {
            Drop(32);
            return UINT32_MAX;
        }
        Drop(zeros + 1);
        return (std::uint32_t{1} << zeros) - 1 + GetBits(zeros);
    }
    std::int32_t GetSE() {
        const std::int64_t code = GetUE();
        return static_cast<std::int32_t>(code % 2 ? (code + 1) / 2 : -(code / 2));
    }

    // Bits consumed since Init, without emulation-prevention bytes.
    std::uint64_t GetPos() const { return position_; }
    // False once a bit behind the end was consumed.
    bool Ok() const { return padding_ <= held_; }

private:
    void Drop(int count) {
        window_ <<= count;
        held_ -= count;
        position_ += static_cast<std::uint64_t>(count);
    }
    void Fill();

    Bytes rest_;
    Kind kind_ = Kind::Plain;
    int zeros_ = 0;             // zero bytes just before rest_, for the emulation-prevention bytes
    std::uint64_t window_ = 0;  // the next bits, from the top
    int held_ = 0;              // how many they are
    std::int64_t padding_ = 0;  // bits put in for those behind the end
    std::uint64_t position_ = 0;
};

}  // namespace Quzon::StreamParser
