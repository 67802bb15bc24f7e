#include "qzfs/RecordReader.h"

#include <algorithm>

namespace Quzon::QZFS {

std::unique_ptr<RecordReader> RecordReader::Open(PartitionUse use, std::uint32_t firstCluster) {
    if (!use.partition) return nullptr;
    RecordMap map;
    auto file = use.partition->OpenRecord(firstCluster, map);
    if (!file) return nullptr;
    return std::unique_ptr<RecordReader>(new RecordReader(std::move(use), std::move(file), std::move(map)));
}

// Whole sectors from a position that begins one; returns bytes, which end with the record.
std::size_t RecordReader::ReadSectors(std::uint64_t position, std::span<std::uint8_t> buffer) {
    std::size_t done = 0;
    auto extent = std::ranges::upper_bound(map_.extents, position, {}, &RecordExtent::position);
    if (extent == map_.extents.begin()) return 0;
    for (--extent; extent != map_.extents.end() && done < buffer.size(); ++extent) {
        const std::uint64_t skipped = position + done - extent->position;
        if (skipped >= extent->bytes) break;
        const std::uint64_t left = extent->bytes - skipped;
        const std::uint64_t sectors = std::min<std::uint64_t>((left + kSectorSize - 1) / kSectorSize,
                                                              (buffer.size() - done) / kSectorSize);
        std::size_t moved = 0;
        file_->Read(extent->sector + skipped / kSectorSize, buffer.subspan(done, sectors * kSectorSize),
                    &moved);
        done += std::min<std::uint64_t>(moved * kSectorSize, left);
        if (moved < sectors) break;
    }
    return done;
}

std::size_t RecordReader::ReadThroughBuffer(std::span<std::uint8_t> wanted) {
    if (position_ < bufferStart_ || position_ >= bufferStart_ + buffered_) {
        buffer_.resize(kBufferBytes);
        bufferStart_ = position_ / kSectorSize * kSectorSize;
        buffered_ = ReadSectors(bufferStart_, buffer_);
        if (position_ >= bufferStart_ + buffered_) return 0;
    }
    const std::size_t skipped = position_ - bufferStart_;
    const std::size_t count = std::min(wanted.size(), buffered_ - skipped);
    std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(skipped), count, wanted.begin());
    return count;
}

bool RecordReader::Read(std::span<std::uint8_t> buffer, std::size_t& done) {
    done = 0;
    while (done < buffer.size() && position_ < map_.length) {
        const auto wanted = buffer.subspan(done);
        const bool isLarge = wanted.size() >= kBufferBytes && position_ % kSectorSize == 0;
        const std::size_t count = isLarge ? ReadSectors(position_, wanted) : ReadThroughBuffer(wanted);
        if (count == 0) return done > 0;
        position_ += count;
        done += count;
    }
    return true;
}

}  // namespace Quzon::QZFS
