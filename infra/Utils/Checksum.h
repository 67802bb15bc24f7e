#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace Quzon::Infra {

// CRC-32 of IEEE 802.3, as zlib has it. Data in pieces: hand the last result back as the start.
std::uint32_t crc32(std::span<const std::uint8_t> data, std::uint32_t start = 0);

// CRC-32/MPEG-2: sectors of recorder disks, tables of transport streams.
std::uint32_t crc32Mpeg2(std::span<const std::uint8_t> data, std::uint32_t start = 0xFFFFFFFF);

// CRC-16/ARC.
std::uint16_t crc16Arc(std::span<const std::uint8_t> data, std::uint16_t start = 0);

// Sum and exclusive-or of the data as little-endian words of 32 bits; zeros complete the last one.
std::uint32_t sumWords32(std::span<const std::uint8_t> data);
std::uint32_t xorWords32(std::span<const std::uint8_t> data);

// MD5 in 32 lower-case digits, for fingerprints that files and peers already use; nothing new should rest
// on it. Empty when OpenSSL is set up to refuse it.
std::string md5Hex(std::span<const std::uint8_t> data);

}  // namespace Quzon::Infra
