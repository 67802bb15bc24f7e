#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace qzplay {

// The header with which a record on a recorder disk may begin, little-endian:
//
//    0  "QZII"
//    4  where the frames begin (4, signed)
//   12  five blocks of type (4), offset (4, signed) and length (4)
class RecordHeader {
public:
    static constexpr std::size_t kSize = 76;
    enum BlockType : std::uint32_t { Index = 1, Events = 4 };
    struct Block {
        std::uint32_t offset, length;
    };

    // Nothing when the record begins otherwise, as most do.
    static std::optional<RecordHeader> Parse(std::span<const std::uint8_t> start) {
        constexpr std::array<std::uint8_t, 4> magic = {'Q', 'Z', 'I', 'I'};
        RecordHeader header;
        if (start.size() < kSize || !std::equal(magic.begin(), magic.end(), start.begin())) return {};
        std::copy_n(start.begin(), kSize, header.bytes_.begin());
        return header;
    }

    std::int32_t DataOffset() const { return static_cast<std::int32_t>(At(4)); }
    // The first block of this type, if it lies within the record.
    std::optional<Block> Find(BlockType type, std::uint64_t recordSize) const {
        for (std::size_t at = 12; at < 72; at += 12) {
            if (At(at) != type) continue;
            const Block block{At(at + 4), At(at + 8)};
            const bool isInside = block.offset <= INT32_MAX && block.length > 0 &&
                                  std::uint64_t{block.offset} + block.length <= recordSize;
            return isInside ? std::optional(block) : std::nullopt;
        }
        return std::nullopt;
    }

private:
    std::uint32_t At(std::size_t at) const { return Quzon::Infra::getLe<std::uint32_t>(&bytes_[at]); }

    std::array<std::uint8_t, kSize> bytes_{};
};

}  // namespace qzplay
