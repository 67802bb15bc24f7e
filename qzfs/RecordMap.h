#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "qzfs/BadPages.h"
#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// Where the bytes of one record lie.
struct RecordExtent {
    std::uint64_t position;  // in the record
    std::uint64_t sector;    // LBA
    std::uint64_t bytes;
};
struct RecordMap {
    std::vector<RecordExtent> extents;  // neighbouring clusters are one extent
    std::uint64_t length = 0;
    bool isWhole = true;  // false: a part of the record may be missing
    // False: nothing tells where in its last KiB the record ends. What follows there isn't its own.
    bool isLengthExact = true;
    // What the disk has refused to give while somebody reads the record. The next time it may give that.
    std::shared_ptr<BadSectors> badSectors = std::make_shared<BadSectors>();
    // All who read it get theirs from this one.
    std::shared_ptr<const IFileOperator> device;
};

// Null for an entry that can't be read.
using ReadClusterEntry = std::function<std::optional<ClusterEntry>(std::uint32_t cluster)>;

// Follows the chain of a record. Where a link is damaged, it goes on at the next cluster that names the
// record. `kibibytes` is the record's size as the index tells it, for when its first cluster doesn't.
RecordMap MapRecord(const PartitionAreas& areas, std::uint32_t firstCluster, std::uint32_t kibibytes,
                    const ReadClusterEntry& entryOf);

}  // namespace Quzon::QZFS
