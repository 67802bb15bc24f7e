#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "infra/Records/DiskRecord.h"
#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"

// A snapshot record of a recorder disk holds many JPEG files behind an index of them. The index is the first
// block of the record's header, little-endian as that is, and the type of the block tells how it is written:
//
//    3  entries of 12 bytes: offset (4), length (4) and time (4) of a picture
//    4  entries of 22 bytes: offset (2), length (2) and time (4); what the rest means isn't known
//
// An entry with the offset 0 ends the index before the block does. No container of a real recorder has been
// seen yet: that the entries begin where the block does, and go on to its end, is what its header suggests.

namespace Quzon::Infra {

struct SnapshotEntry {
    std::uint32_t offset = 0;  // in the container
    std::uint32_t length = 0;
    _QZTIME time = 0;
};

class SnapshotIndex {
public:
    // Nothing when this is no container.
    static std::optional<SnapshotIndex> Find(const RecordHeader& header) {
        const RecordHeader::Block block = header.First();
        if (block.type != kLong && block.type != kShort) return std::nullopt;
        return SnapshotIndex(block);
    }

    std::uint32_t Offset() const { return block_.offset; }
    std::uint32_t Length() const { return block_.length; }
    std::size_t EntrySize() const { return block_.type == kLong ? kLongSize : 22; }
    SnapshotEntry Read(const std::uint8_t* entry) const {
        if (block_.type == kLong)
            return {getLe<std::uint32_t>(entry), getLe<std::uint32_t>(entry + 4),
                    getLe<std::uint32_t>(entry + 8)};
        return {getLe<std::uint16_t>(entry), getLe<std::uint16_t>(entry + 2),
                getLe<std::uint32_t>(entry + 4)};
    }

    // What stands before these pictures when they follow it one after the other.
    static std::vector<std::uint8_t> Write(std::span<const SnapshotEntry> pictures) {
        const auto length = static_cast<std::uint32_t>(pictures.size() * kLongSize);
        std::uint32_t offset = RecordHeader::kSize + length;
        const RecordHeader header(offset, {kLong, RecordHeader::kSize, length});
        std::vector<std::uint8_t> bytes(offset);
        std::ranges::copy(header.Bytes(), bytes.begin());
        std::uint8_t* entry = bytes.data() + RecordHeader::kSize;
        for (const SnapshotEntry& picture : pictures) {
            putLe(entry, offset);
            putLe(entry + 4, picture.length);
            putLe(entry + 8, picture.time);
            entry += kLongSize;
            offset += picture.length;
        }
        return bytes;
    }

private:
    enum : std::uint32_t { kLong = 3, kShort = 4 };
    static constexpr std::size_t kLongSize = 12;

    explicit SnapshotIndex(const RecordHeader::Block& block) : block_(block) {}

    RecordHeader::Block block_;
};

}  // namespace Quzon::Infra
