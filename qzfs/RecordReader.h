#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "qzfs/DeviceManager.h"
#include "qzfs/RecordMap.h"

namespace Quzon::QZFS {

// One record as a stream of bytes. One thread at a time uses it; each reader has its own handle on the disk,
// so many may run side by side.
class RecordReader {
public:
    // Null when there is no such record.
    static std::unique_ptr<RecordReader> Open(PartitionUse partition, std::uint32_t firstCluster);

    std::uint64_t Length() const { return map_->length; }
    // False when a part of the record may be missing.
    bool IsWhole() const { return map_->isWhole; }
    // False when up to 1,023 bytes behind the record's end may be read as its own.
    bool IsLengthExact() const { return map_->isLengthExact; }

    // Any position; reading beyond the end then gives nothing.
    void Seek(std::uint64_t position) { position_ = position; }
    std::uint64_t Tell() const { return position_; }

    // Reads on until the buffer is full, the record ends or the disk can't give more. `done` tells how far.
    // False when the disk failed before the first byte: a seek beyond the bad place reads on.
    bool Read(std::span<std::uint8_t> buffer, std::size_t& done);

private:
    RecordReader(PartitionUse use, std::unique_ptr<IFileOperator> file, std::shared_ptr<const RecordMap> map)
        : use_(std::move(use)), file_(std::move(file)), map_(std::move(map)) {}
    std::size_t ReadSectors(std::uint64_t position, std::span<std::uint8_t> buffer, std::size_t needed);
    std::size_t ReadThroughBuffer(std::span<std::uint8_t> wanted);
    std::size_t SizeOfPiece(std::size_t wanted) const;

    // Who asks for so much at once, again and again, reads the whole record. From memory that goes past the
    // buffer: the copy would cost a third of its speed.
    static constexpr std::size_t kLarge = 512 * kSectorSize;

    const PartitionUse use_;
    const std::unique_ptr<IFileOperator> file_;
    const std::shared_ptr<const RecordMap> map_;
    std::uint64_t position_ = 0;
    std::vector<std::uint8_t> buffer_;  // never shrinks
    std::uint64_t bufferStart_ = 0;     // in the record
    std::size_t buffered_ = 0;
};

}  // namespace Quzon::QZFS
