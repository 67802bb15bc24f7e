#pragma once

#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// A sound superblock of a partition with its tables wherever somebody wants them: no format makes such.
inline Sector MakeSuperblock(const PartitionAreas& areas) {
    using namespace superblock;
    Sector block;
    block.set(kRestoreState, kRestored);
    block.set(kClusterSectors, areas.clusterSectors);
    block.set(kReservedClusters, areas.firstCluster);
    block.set(kClusters, areas.clusters);
    block.set(kEntryTable, areas.entryTable);
    block.set(kDataArea, areas.dataArea);
    block.set(kRing, areas.ring);
    block.set(kRingCount, areas.ringEntries);
    block.set(kAreaTable, areas.areaTable);
    block.set(kStart, areas.start);
    block.set(kMark, kSoundMark);
    block.Seal();
    return block;
}

// What says that the tables are of the kind that this program reads.
inline Sector MakeAreaTable() {
    Sector table;
    table.set(areas::kMagic, areas::kMagicText);
    table.Seal();
    return table;
}

}  // namespace Quzon::QZFS
