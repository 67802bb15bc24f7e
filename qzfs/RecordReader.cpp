#include "qzfs/RecordReader.h"

#include <algorithm>

namespace Quzon::QZFS {

std::unique_ptr<RecordReader> RecordReader::Open(PartitionUse use, std::uint32_t firstCluster) {
    if (!use.partition) return nullptr;
    std::shared_ptr<const RecordMap> map;
    auto file = use.partition->OpenRecord(firstCluster, map);
    if (!file) return nullptr;
    return std::unique_ptr<RecordReader>(new RecordReader(std::move(use), std::move(file), std::move(map)));
}

// Whole sectors from a position that begins one; returns bytes, which end with the record. Where the disk's
// head would have to jump, it ends with what is needed.
std::size_t RecordReader::ReadSectors(std::uint64_t position, std::span<std::uint8_t> buffer,
                                      std::size_t needed) {
    std::size_t done = 0;
    auto extent = std::ranges::upper_bound(map_->extents, position, {}, &RecordExtent::position);
    if (extent == map_->extents.begin()) return 0;
    for (--extent; extent != map_->extents.end() && done < needed; ++extent) {
        const std::uint64_t skipped = position + done - extent->position;
        if (skipped >= extent->bytes) break;
        const std::uint64_t left = extent->bytes - skipped;
        const std::uint64_t sectors = std::min<std::uint64_t>((left + kSectorSize - 1) / kSectorSize,
                                                              (buffer.size() - done) / kSectorSize);
        const std::uint64_t first = extent->sector + skipped / kSectorSize;
        const std::uint64_t tried = map_->badSectors->CountBefore(first, sectors);
        std::size_t moved = 0;
        if (tried > 0) file_->Read(first, buffer.subspan(done, tried * kSectorSize), &moved);
        if (moved < tried) map_->badSectors->Add(first + moved);
        done += std::min<std::uint64_t>(moved * kSectorSize, left);
        if (moved < sectors) break;
    }
    return done;
}

// Who looks something up gets what it asks for, in whole pages. Who reads on gets ever more at once, so that
// the head needn't come back soon.
std::size_t RecordReader::SizeOfPiece(std::size_t wanted) const {
    constexpr std::size_t kPage = 4096, kMost = 1 << 20;
    const std::uint64_t end = bufferStart_ + buffered_;
    const bool goesOn = buffered_ > 0 && position_ >= end && position_ - end < kMost;
    const std::size_t piece = std::max(wanted + kPage, goesOn ? 4 * buffered_ : 0) / kPage * kPage;
    return std::min(piece, file_->IsSlow() ? kMost : kLarge);
}

std::size_t RecordReader::ReadThroughBuffer(std::span<std::uint8_t> wanted) {
    // Who reads the whole record begins with a large piece, not with what was looked up before.
    const bool isTooSmall = wanted.size() >= kLarge && buffered_ < kLarge;
    if (position_ < bufferStart_ || position_ >= bufferStart_ + buffered_ || isTooSmall) {
        const std::uint64_t start = position_ / kSectorSize * kSectorSize;
        const std::size_t piece = SizeOfPiece(wanted.size() + (position_ - start));
        if (buffer_.size() < piece) buffer_.resize(piece);
        bufferStart_ = start;
        buffered_ =
            ReadSectors(start, std::span(buffer_).first(piece), std::min(piece, position_ - start + 1));
        if (position_ >= bufferStart_ + buffered_) return 0;
    }
    const std::size_t skipped = position_ - bufferStart_;
    const std::size_t count = std::min(wanted.size(), buffered_ - skipped);
    std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(skipped), count, wanted.begin());
    return count;
}

bool RecordReader::Read(std::span<std::uint8_t> buffer, std::size_t& done) {
    // Play and its index begin with the first MiB: for these, nobody is patient.
    constexpr std::uint64_t kBeginning = 4 << 20;
    const bool isWhole = buffer.size() >= kLarge && position_ % kSectorSize == 0;
    file_->SetPatient(isWhole && position_ >= kBeginning);
    done = 0;
    while (done < buffer.size() && position_ < map_->length) {
        const auto wanted = buffer.subspan(done);
        const bool isDirect = wanted.size() >= kLarge && position_ % kSectorSize == 0 && !file_->IsSlow();
        const std::size_t count =
            isDirect ? ReadSectors(position_, wanted, wanted.size()) : ReadThroughBuffer(wanted);
        if (count == 0) return done > 0;
        position_ += count;
        done += count;
    }
    return true;
}

}  // namespace Quzon::QZFS
