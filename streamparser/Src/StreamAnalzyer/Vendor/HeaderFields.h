/*
 * Reads numbers, texts and start codes at given offsets of bytes that it doesn't own. A field that
 * doesn't fit as a whole counts as zero or as absent, so callers can read a short header first and
 * judge it afterwards.
 */
#pragma once

#include <algorithm>
#include <string_view>

#include "infra/Utils/ByteReader.h"
#include "streamparser/Src/ESParse/BitReader.h"

namespace Quzon::StreamParser {

// Fields at fixed places behind a marker, with zeros behind the end of the input.
class CHeaderFields {
public:
    explicit CHeaderFields(Bytes data) : data_(data) {}
    std::uint8_t u8(std::size_t at) const { return at < data_.size() ? data_[at] : std::uint8_t{0}; }
    std::uint16_t le16(std::size_t at) const { return Number<std::uint16_t>(at, Infra::getLe); }
    std::uint32_t le32(std::size_t at) const { return Number<std::uint32_t>(at, Infra::getLe); }
    std::uint64_t le64(std::size_t at) const { return Number<std::uint64_t>(at, Infra::getLe); }
    std::uint16_t be16(std::size_t at) const { return Number<std::uint16_t>(at, Infra::getBe); }
    std::uint32_t be32(std::size_t at) const { return Number<std::uint32_t>(at, Infra::getBe); }
    bool Has(std::size_t at, std::string_view text) const {
        // The offset is compared first, as the subtraction would wrap around behind the end.
        return at <= data_.size() && data_.size() - at >= text.size() &&
               std::ranges::equal(data_.subspan(at, text.size()), text, [](std::uint8_t byte, char letter) {
                   return byte == static_cast<std::uint8_t>(letter);
               });
    }
    // Whether a start code stands here, in either length.
    bool HasStartCode(std::size_t at) const { return be32(at) >> 8 == 1 || be32(at) == 1; }

private:
    // A field cut off by the end gives 0 and not its first bytes: of 8 bytes, le32(4) is read, but
    // le32(6) is 0.
    template <typename T>
    T Number(std::size_t at, T (*read)(const std::uint8_t*)) const {
        return at <= data_.size() && data_.size() - at >= sizeof(T) ? read(&data_[at]) : T{0};
    }
    Bytes data_;
};

}  // namespace Quzon::StreamParser
