#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "infra/Utils/ByteReader.h"

namespace Quzon::Infra {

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
        std::uint32_t type, offset, length;
    };

    // With the first block alone.
    RecordHeader(std::uint32_t dataOffset, const Block& first) {
        std::ranges::copy(kMagic, bytes_.begin());
        putLe(&bytes_[4], dataOffset);
        putLe(&bytes_[kBlocks], first.type);
        putLe(&bytes_[kBlocks + 4], first.offset);
        putLe(&bytes_[kBlocks + 8], first.length);
    }
    // Nothing when the record begins otherwise, as most do.
    static std::optional<RecordHeader> Parse(std::span<const std::uint8_t> start) {
        if (start.size() < kSize || !std::ranges::equal(kMagic, start.first(kMagic.size()))) return {};
        RecordHeader header;
        std::copy_n(start.begin(), kSize, header.bytes_.begin());
        return header;
    }
    std::span<const std::uint8_t, kSize> Bytes() const { return bytes_; }

    std::int32_t DataOffset() const { return static_cast<std::int32_t>(At(4)); }
    // As it stands there.
    Block First() const { return BlockAt(kBlocks); }
    // The first block of this type, if it lies within the record.
    std::optional<Block> Find(BlockType type, std::uint64_t recordSize) const {
        for (std::size_t at = kBlocks; at < 72; at += 12) {
            const Block block = BlockAt(at);
            if (block.type != type) continue;
            const bool isInside = block.offset <= INT32_MAX && block.length > 0 &&
                                  std::uint64_t{block.offset} + block.length <= recordSize;
            return isInside ? std::optional(block) : std::nullopt;
        }
        return std::nullopt;
    }

private:
    static constexpr std::array<std::uint8_t, 4> kMagic = {'Q', 'Z', 'I', 'I'};
    static constexpr std::size_t kBlocks = 12;

    RecordHeader() = default;
    std::uint32_t At(std::size_t at) const { return getLe<std::uint32_t>(&bytes_[at]); }
    Block BlockAt(std::size_t at) const { return {At(at), At(at + 4), At(at + 8)}; }

    std::array<std::uint8_t, kSize> bytes_{};
};

}  // namespace Quzon::Infra
