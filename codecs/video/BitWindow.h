#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace codecs {

// The bits from `at` on, first one on top; at least 57 of them are there. Behind the data there are zeros.
inline std::uint64_t bitWindow(std::span<const std::uint8_t> data, std::size_t at) {
    const std::size_t byte = at / 8;
    if (byte + 8 <= data.size()) [[likely]]
        return Quzon::Infra::getBe<std::uint64_t>(&data[byte]) << (at % 8);
    std::uint64_t bits = 0;
    for (std::size_t i = 0; i < 8; ++i) bits = bits << 8 | (byte + i < data.size() ? data[byte + i] : 0);
    return bits << (at % 8);
}

}  // namespace codecs
