#pragma once

#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// The bits of a frame of compressed sound, each byte from the top. Behind the end there are zeros: ask
// isBeyondEnd() once per structure, and in every loop that zeros don't end.
class SoundBits {
public:
    explicit SoundBits(std::span<const std::uint8_t> data) : at_(data.data()), end_(at_ + data.size()) {}

    // The next n bits, 1 to 32, without going on.
    std::uint32_t peek(int n) {
        if (held_ < n) fill();
        return static_cast<std::uint32_t>(window_ >> (64 - n));
    }
    // After a peek of at least as many.
    void drop(int n) {
        window_ <<= n;
        held_ -= n;
        used_ += n;
    }
    std::uint32_t take(int n) {
        const std::uint32_t value = peek(n);
        drop(n);
        return value;
    }
    bool takeBit() { return take(1) != 0; }
    void skip(int n) {
        for (; n > 32; n -= 32) take(32);
        if (n > 0) take(n);
    }
    // To the next whole byte, counted from the start of the data.
    void align() { skip(-used_ & 7); }

    int used() const { return used_; }
    bool isBeyondEnd() const { return padding_ > held_; }

private:
    void fill() {
        if (end_ - at_ >= 4) {
            window_ |= std::uint64_t{Quzon::Infra::getBe<std::uint32_t>(at_)} << (32 - held_);
            at_ += 4;
            held_ += 32;
            return;
        }
        for (; held_ <= 56 && at_ != end_; held_ += 8) window_ |= std::uint64_t{*at_++} << (56 - held_);
        if (held_ >= 32) return;
        padding_ += 32;
        held_ += 32;
    }

    const std::uint8_t* at_;
    const std::uint8_t* end_;
    std::uint64_t window_ = 0;  // the next bits, from the top
    int held_ = 0;              // how many they are
    int padding_ = 0;           // how many were made up
    int used_ = 0;
};

}  // namespace codecs
