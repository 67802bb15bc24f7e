/*
 * Computes checksums over byte spans: two CRCs from tables built at compile time, zlib's CRC-32, a
 * sum and an exclusive-or of words, and an MD5 text through OpenSSL. The two table CRCs return
 * their running sum as it is, with no final inversion, so a result can serve directly as the start
 * of the next piece. The sum and the exclusive-or share one walk over the words and differ only in
 * how they combine them.
 */
#include "infra/Utils/Checksum.h"

#include <openssl/evp.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <functional>

#include "infra/Utils/ByteReader.h"

namespace Quzon::Infra {
namespace {

// kMpeg2[n][b]: what the byte b does to the sum when n more bytes follow it. Eight bytes are looked up at
// once, which keeps a scan over a whole disk at the disk's speed.
constexpr auto kMpeg2 = [] {
    std::array<std::array<std::uint32_t, 256>, 8> table{};
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        std::uint32_t sum = byte << 24;
        for (int bit = 0; bit < 8; ++bit) sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
        table[0][byte] = sum;
    }
    // One more zero byte moves the entry of the row before through the bytewise step, so each row
    // follows from its predecessor and row 0.
    for (std::size_t n = 1; n < table.size(); ++n)
        for (std::size_t byte = 0; byte < 256; ++byte)
            table[n][byte] = table[n - 1][byte] << 8 ^ table[0][table[n - 1][byte] >> 24];
    return table;
}();

// The lowest bit goes first here, so the sum moves right, and 0xA001 is the polynomial 0x8005 with
// its bits mirrored.
constexpr auto kArc = [] {
    std::array<std::uint16_t, 256> table{};
    for (unsigned byte = 0; byte < 256; ++byte) {
        unsigned sum = byte;
        for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xA001 : 0);
        table[byte] = static_cast<std::uint16_t>(sum);
    }
    return table;
}();

template <typename Combine>
std::uint32_t combineWords(std::span<const std::uint8_t> data, Combine combine) {
    std::uint32_t result = 0;
    const std::size_t whole = data.size() / 4 * 4;
    for (std::size_t at = 0; at < whole; at += 4)
        result = combine(result, getLe<std::uint32_t>(data.data() + at));
    // A length divisible by 4 leaves a word of zeros here, which changes neither result. The bytes
    // 01 00 00 00 02 make the words 1 and 2.
    std::array<std::uint8_t, 4> last{};
    std::copy(data.begin() + static_cast<std::ptrdiff_t>(whole), data.end(), last.begin());
    return combine(result, getLe<std::uint32_t>(last.data()));
}

}  // namespace

std::uint32_t crc32(std::span<const std::uint8_t> data, std::uint32_t start) {
    // Null would ask zlib for its start value.
    if (data.empty()) return start;
    // The plain crc32 of zlib takes a narrower length than size_t.
    return static_cast<std::uint32_t>(::crc32_z(start, data.data(), data.size()));
}

std::uint32_t crc32Mpeg2(std::span<const std::uint8_t> data, std::uint32_t start) {
    std::uint32_t sum = start;
    for (; data.size() >= 8; data = data.subspan(8)) {
        // The sum is four bytes wide and so touches only the first four of the eight. The first
        // byte has seven behind it, hence row 7.
        const std::uint32_t high = sum ^ getBe<std::uint32_t>(data.data());
        const std::uint32_t low = getBe<std::uint32_t>(data.data() + 4);
        sum = kMpeg2[7][high >> 24] ^ kMpeg2[6][high >> 16 & 0xFF] ^ kMpeg2[5][high >> 8 & 0xFF] ^
              kMpeg2[4][high & 0xFF] ^ kMpeg2[3][low >> 24] ^ kMpeg2[2][low >> 16 & 0xFF] ^
              kMpeg2[1][low >> 8 & 0xFF] ^ kMpeg2[0][low & 0xFF];
    }
    // At most seven bytes are left, and they continue from the same sum.
    for (const std::uint8_t byte : data) sum = sum << 8 ^ kMpeg2[0][sum >> 24 ^ byte];
    return sum;
}

std::uint16_t crc16Arc(std::span<const std::uint8_t> data, std::uint16_t start) {
    std::uint16_t sum = start;
    for (const std::uint8_t byte : data)
        sum = static_cast<std::uint16_t>(sum >> 8 ^ kArc[(sum ^ byte) & 0xFF]);
    return sum;
}

std::uint32_t sumWords32(std::span<const std::uint8_t> data) { return combineWords(data, std::plus<>()); }
std::uint32_t xorWords32(std::span<const std::uint8_t> data) { return combineWords(data, std::bit_xor<>()); }

std::string md5Hex(std::span<const std::uint8_t> data) {
    std::array<std::uint8_t, 16> digest{};
    if (::EVP_Digest(data.data(), data.size(), digest.data(), nullptr, ::EVP_md5(), nullptr) != 1) return {};
    std::string text;
    for (const std::uint8_t byte : digest) {
        constexpr char kDigits[] = "0123456789abcdef";
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

}  // namespace Quzon::Infra
