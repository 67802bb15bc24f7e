#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>

#include "infra/Utils/ByteReader.h"

// Fields of containers, written one behind the other. Each call returns the bytes it wrote, so that callers
// add them up; a null destination takes none.

namespace Quzon::StreamPackage {

template <std::unsigned_integral T>
std::size_t WriteLe(std::uint8_t* at, T value) {
    if (!at) return 0;
    Infra::putLe(at, value);
    return sizeof(T);
}

template <std::unsigned_integral T>
std::size_t WriteBe(std::uint8_t* at, T value) {
    if (!at) return 0;
    Infra::putBe(at, value);
    return sizeof(T);
}

inline std::size_t WriteBe24(std::uint8_t* at, std::uint32_t value) {
    if (!at) return 0;
    at[0] = static_cast<std::uint8_t>(value >> 16);
    Infra::putBe(at + 1, static_cast<std::uint16_t>(value));
    return 3;
}

// The expandable size of an MPEG-4 descriptor (ISO/IEC 14496-1): 7 bits a byte, at most 4 bytes.
inline std::size_t WriteDescriptorLength(std::uint8_t* at, std::uint32_t length) {
    if (!at) return 0;
    const std::size_t count = length < 128 ? 1 : length < 16384 ? 2 : length < 2097152 ? 3 : 4;
    for (std::size_t i = 0; i < count; ++i) {
        const std::size_t left = count - 1 - i;
        at[i] = static_cast<std::uint8_t>((length >> (7 * left) & 0x7F) | (left > 0 ? 0x80 : 0));
    }
    return count;
}

}  // namespace Quzon::StreamPackage
