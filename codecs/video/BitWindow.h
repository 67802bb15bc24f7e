#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// Near the end of the data.
[[gnu::noinline]] inline std::uint64_t lastBitWindow(std::span<const std::uint8_t> data, std::size_t at) {
    std::uint64_t bits = 0;
    for (std::size_t i = at / 8; i < at / 8 + 8; ++i) bits = bits << 8 | (i < data.size() ? data[i] : 0);
    return bits << (at % 8);
}

// The bits from `at` on, first one on top; at least 57 of them are there. Behind the data there are zeros.
inline std::uint64_t bitWindow(std::span<const std::uint8_t> data, std::size_t at) {
    const std::size_t byte = at / 8;
    if (byte + 8 <= data.size()) [[likely]]
        return Quzon::Infra::getBe<std::uint64_t>(&data[byte]) << (at % 8);
    return lastBitWindow(data, at);
}

}  // namespace codecs
