#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "qzfs/BadPages.h"
#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// What isn't sound on a partition.
struct Damage {
    std::uint64_t sector;  // LBA
    std::uint64_t sectors;
    std::string what;
    bool isBeyondEnd = false;  // of what the disk gives: no list stands there, but records may
};

struct RecordEntry {
    _QZTIME start, end;
    std::uint32_t firstCluster;
    std::uint32_t kibibytes;
    std::uint32_t indexNumber;
    std::uint8_t channel, type, flags;

    // Where the clock was set back meanwhile, a record ends before it starts. It is found by its start then.
    _QZTIME LatestTime() const { return std::max(start, end); }
};

// All records of one partition, read once when it is mounted; queries are answered from memory. Never changes
// after loading, so any thread may read it.
//
// The ring and the records' first clusters tell the same. As long as they agree only they are read; otherwise
// the whole cluster table is searched for what the ring has lost.
class RecordIndex {
public:
    static RecordIndex Load(IFileOperator& device, const PartitionAreas& areas, const Sector& superblock);

    // By start time; records that start together stay in the order of the ring.
    std::span<const RecordEntry> Records() const { return records_; }
    // The place of the first record that reaches `time`. Some that follow may end earlier.
    std::size_t FirstUntil(_QZTIME time) const;
    const std::vector<Damage>& GetDamage() const { return damage_; }
    // Those that were met. In a table with many of them, others weren't even tried.
    const BadPages& GetBadPages() const { return badPages_; }

    // Where the next record goes.
    std::uint32_t NextIndexNumber() const { return nextIndexNumber_; }
    std::uint32_t LastCluster() const { return lastCluster_; }

private:
    friend class IndexLoader;
    std::vector<RecordEntry> records_;
    std::vector<_QZTIME> latestEnds_;  // of all records up to each place
    std::vector<Damage> damage_;
    BadPages badPages_;
    std::uint32_t nextIndexNumber_ = 1;
    std::uint32_t lastCluster_ = 0;
};

}  // namespace Quzon::QZFS
