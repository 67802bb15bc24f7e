#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "infra/Records/DiskRecord.h"
#include "infra/Utils/ByteReader.h"
#include "infra/Utils/Checksum.h"

// Every byte of a recorder disk that this program knows, and nothing else: what reads and what writes a disk
// takes its positions from here.
//
//   disk       sectors  0-31   signature block: signature in 0, partition table in 30
//                      56-63   copy of the block's last 8 sectors: table copy in 62
//   partition           0-31   signature block (the first partition begins at sector 0 of the disk)
//                      34, 66  superblock and its copy
//                      38, 70  boundary list and its copy
//   then, where the superblock says:
//              cluster entries, 32 bytes a cluster
//              one byte a cluster: kinds, states
//              data area: reserved clusters with index ring, areas and log; then the clusters of the records
//
// A record is a chain of clusters. Its first cluster's entry and its entry in the index ring tell the same
// about it, so either can stand in for the other when it is damaged.
//
// All numbers are little-endian. Positions are in sectors of 512 bytes, counted from the start of the
// partition; "LBA" counts from the start of the disk. Everything read from a disk is a claim: whoever uses it
// compares it with the size of the partition first.
namespace Quzon::QZFS {

constexpr std::size_t kSectorSize = 512;
constexpr std::uint32_t kSoundMark = 0x55AA55AA;
constexpr std::uint32_t kFormattingMark = 0xAA55AA55;

// CRC-32/MPEG-2, as it stands in the last four bytes of a sealed sector.
inline std::uint32_t QzfsCrc32(const std::uint8_t* data, std::size_t length) {
    return Infra::crc32Mpeg2({data, length});
}

// Where a number stands in a sector.
template <std::unsigned_integral T>
struct Field {
    std::size_t at;
    constexpr Field Entry(std::size_t index, std::size_t size) const { return {at + index * size}; }
};

struct Text {
    std::size_t at, size;
};

class Sector {
public:
    template <typename T>
    T get(Field<T> field) const {
        return Infra::getLe<T>(bytes_.data() + field.at);
    }
    template <typename T>
    void set(Field<T> field, std::type_identity_t<T> value) {
        Infra::putLe<T>(bytes_.data() + field.at, value);
    }
    // Up to the first zero byte.
    std::string_view get(Text text) const;
    void set(Text text, std::string_view value);

    void Seal() { set(kChecksum, Checksum()); }
    bool IsSealed() const { return get(kChecksum) == Checksum(); }

    std::uint8_t* data() { return bytes_.data(); }
    std::span<std::uint8_t> Bytes() { return bytes_; }
    std::span<const std::uint8_t> Bytes() const { return bytes_; }
    bool operator==(const Sector&) const = default;

private:
    static constexpr Field<std::uint32_t> kChecksum{508};
    std::uint32_t Checksum() const { return QzfsCrc32(bytes_.data(), kChecksum.at); }

    std::array<std::uint8_t, kSectorSize> bytes_{};
};

// A partition as the disk's table lists it.
struct PartitionDescriptor {
    std::uint64_t start;  // LBA
    std::uint64_t size;   // sectors
    bool operator==(const PartitionDescriptor&) const = default;
};

// Sector 0 of each partition's signature block.
namespace signature {
constexpr std::uint64_t kBlockSectors = 32;
constexpr std::string_view kAnyVersion = "QZFS";
constexpr std::string_view kVersion = "QZFS4.1";
constexpr Text kText{0, 8};
constexpr Field<std::uint32_t> kMark{500};
constexpr Field<std::uint32_t> kWritten{504};  // _QZTIME
}  // namespace signature

// The partition table. Its checksum counts only from version 4 on. An older entry may have no size: it then
// tells where its superblock lies and where it ends.
namespace table {
constexpr std::uint64_t kSector = 30, kCopy = 62;
constexpr std::size_t kEntries = 4, kEntrySize = 64;
constexpr Field<std::uint32_t> kMajor{40}, kMinor{44}, kVersion{48};  // 3, 1; 2 to 4
constexpr Field<std::uint32_t> kMark{308};      // inside the last entry, behind the fields it uses
constexpr Field<std::uint32_t> kExtended{316};  // LBA of the extended list, 0 for none
constexpr Text kName{320, 13};
constexpr std::string_view kNameText = "QZFS_DPT:3.0";
// Of entry 0; the others follow every kEntrySize bytes.
constexpr Field<std::uint32_t> kSuperblock{64 + 8};
constexpr Field<std::uint32_t> kOldEnd{64 + 24};  // in units of 4096 sectors
constexpr Field<std::uint32_t> kInUse{64 + 28};
constexpr Field<std::uint64_t> kStart{64 + 36}, kSize{64 + 44};
}  // namespace table

// Partitions beyond the fourth.
namespace extended {
constexpr std::uint32_t kMagicValue = 0xFEA0C9D3;
constexpr std::size_t kMostEntries = 30, kEntrySize = 16;
constexpr Field<std::uint32_t> kMagic{0}, kCount{484};
constexpr Field<std::uint64_t> kStart{4}, kSize{12};
}  // namespace extended

// What stands in sector 1 of a disk that was given back to the PC; the sectors around it are zero.
namespace clean {
constexpr std::uint64_t kSectors = 4096;
constexpr std::string_view kText = "WINDOWS CLEAN QZFS4.1 KEY WORDS";
}  // namespace clean

namespace superblock {
constexpr std::uint64_t kSector = 34, kCopy = 66;
constexpr std::uint64_t kBoundaries = 38, kBoundariesCopy = 70;
constexpr std::uint32_t kRestored = 85;
constexpr std::uint32_t kRingEntries = 0x80000;

using U32 = Field<std::uint32_t>;
constexpr Field<std::uint8_t> kDirty{9};
constexpr U32 kRestoreState{12};  // 85: nothing was under way
constexpr U32 kLastCluster{24};   // the last one handed out
constexpr U32 kSectorBytes{44};   // 512
constexpr U32 kClusterSectors{48};
constexpr U32 kReservedClusters{56};  // at the start of the data area; records begin behind them
constexpr U32 kStateTable{60}, kOwnSector{64}, kEntryTable{68}, kDataArea{72};
constexpr U32 kClusters{76};     // in the data area, reserved ones included
constexpr U32 kReclaimable{80};  // how many clusters the recorder would like to take back
constexpr U32 kDriverType{84};   // 0 or 38
constexpr U32 kRing{88}, kRingEntrySize{92}, kRingCount{96}, kRingHead{100}, kRingTail{104};
constexpr U32 kNone108{108}, kNone140{140};             // all ones after a format
constexpr U32 kLastWritten{112}, kLastWrittenToo{116};  // kLastCluster when the superblock was written
constexpr U32 kKindTable{136};                          // older disks: of the region with the kind table
constexpr U32 kFixed1{144}, kFixed1Sectors{148};
constexpr U32 kErrorFlag{152};  // 0 sound, 15 damaged
constexpr U32 kBoundarySector{156};
constexpr Field<std::uint8_t> kCleared{177};
constexpr U32 kFixed2{184}, kFixed2Sectors{188};
constexpr Field<std::uint64_t> kStart{224};  // LBA of the partition
constexpr U32 kCopySector{240}, kBoundaryCopy{244};
constexpr U32 kLog{248}, kLogSectors{252};
constexpr U32 kFixed3{256}, kFixed3Sectors{260};
constexpr Field<std::uint8_t> kConstant264{264}, kConstant265{265}, kConstant266{266}, kConstant267{267};
constexpr U32 kAreaTable{268}, kAreaTableSectors{272};
constexpr U32 kExtra{276}, kExtraSectors{280}, kExtraClusters{284};
constexpr U32 kKinds{292};                         // current disks: the kind table itself
constexpr U32 kConstant296{296};                   // 1024
constexpr Field<std::uint16_t> kConstant300{300};  // 8
constexpr U32 kMark{328};
constexpr Text kIdentifier{444, 64};
}  // namespace superblock

// Room that each partition keeps for itself at the start of its data area, in sectors from there.
namespace reserved {
constexpr std::uint32_t kRing = 0, kRingSectors = 0x4000;
constexpr std::uint32_t kFixed1 = 0x4000, kFixed1Sectors = 0x1000;
constexpr std::uint32_t kFixed2 = 0x5000, kFixed2Sectors = 0x4000;
constexpr std::uint32_t kLog = 0x9000, kLogSectors = 20480;
constexpr std::uint32_t kFixed3 = 0xE000, kFixed3Sectors = 0x4000;
constexpr std::uint32_t kAreaTable = 0x14000, kAreaTableSectors = 4096;
constexpr std::uint32_t kNamedAreas = 0x15000;  // up to the first record cluster
constexpr std::uint32_t kMost = 0x48000;
}  // namespace reserved

// One entry of the cluster table. Clusters are numbered from the start of the data area; since the first ones
// are reserved, no record begins at 0 and an unused entry is all zeros. A chain only runs forward.
struct ClusterEntry {
    static constexpr std::size_t kSize = 32;
    static constexpr std::size_t kPerSector = kSectorSize / kSize;
    static constexpr std::uint32_t kLast = 0xFFFFFFFF;

    std::uint32_t next = 0;         // kLast at the end of the record
    std::uint32_t first = 0;        // the record's first cluster
    _QZTIME start = 0, end = 0;     // of the record
    std::uint32_t usedBytes = 0;    // reading ends there
    std::uint32_t kibibytes = 0;    // of the record, rounded up; only in its first cluster
    std::uint32_t indexNumber = 0;  // the record's place in the index ring; only in its first cluster
    std::uint8_t channel = 0, type = 0, flags = 0, kind = 0;

    static ClusterEntry Read(const std::uint8_t* bytes);
    void Write(std::uint8_t* bytes) const;
};

// One entry of the index ring. Entry 0 is never used.
struct IndexEntry {
    static constexpr std::size_t kSize = 16;
    static constexpr std::uint8_t kValid = 0x55;
    static constexpr std::uint8_t kFlagMask = 0x87, kProtected = 0x01;

    _QZTIME start = 0, end = 0;
    std::uint32_t firstCluster = 0;
    std::uint8_t channel = 0, type = 0, flags = 0, mark = 0;

    static IndexEntry Read(const std::uint8_t* bytes);
    void Write(std::uint8_t* bytes) const;
};

// The first sector of the area table region lists the named areas; a copy of it follows 8 sectors on. Its
// magic tells that this program formatted the partition: only then are the cluster entries and the index ring
// those above. No recorder's documentation gives theirs, so without the magic they are left alone.
namespace areas {
constexpr std::uint32_t kCopyDistance = 8;
constexpr std::string_view kMagicText = "VAULTINE";
constexpr std::size_t kMostEntries = 15, kEntrySize = 32;
constexpr Text kMagic{0, 8};
constexpr Text kName{8, 16};  // of entry 0, as the fields below; empty ends the list
constexpr Field<std::uint64_t> kStart{24}, kSectors{32};
}  // namespace areas

// The unit to which areas of a partition are aligned. False for cluster sizes that give none: then it is 256.
bool QzfsAlignmentUnit(std::uint32_t clusterSectors, std::uint32_t& unit);

// This program formats partitions into no more clusters, whose table takes 32 MB: enough for any disk.
constexpr std::uint32_t kMostClusters = 1'000'000;

// Fills the superblock of an empty partition. `entrySectors` and `stateSectors` become the sizes of the
// cluster entry table and of a table with one byte a cluster. False when the partition can't hold its tables.
bool QzfsComputeLayout(std::uint32_t clusterSectors, std::uint64_t sectors, std::uint64_t startLba,
                       Sector& superblock, std::uint32_t& entrySectors, std::uint32_t& stateSectors);

// Reserves an extra area behind the reserved clusters. 0 done, 10 no room: nothing changed.
int QzfsAddExtraArea(Sector& superblock, std::uint32_t extraSectors);

// Where a partition's tables and clusters are, once what its superblock claims was compared with its size and
// with what a format makes.
struct PartitionAreas {
    std::uint64_t start;  // LBA; all functions below give LBAs, too
    std::uint32_t clusterSectors;
    std::uint32_t firstCluster;  // of the records
    std::uint32_t clusters;      // the end of all clusters
    std::uint32_t entryTable, dataArea, ring, ringEntries, areaTable;

    std::uint64_t ClusterBytes() const { return std::uint64_t{clusterSectors} * kSectorSize; }
    std::uint64_t SectorOf(std::uint32_t cluster) const {
        return start + dataArea + std::uint64_t{cluster} * clusterSectors;
    }
    std::uint64_t EntrySectorOf(std::uint32_t cluster) const {
        return start + entryTable + cluster / ClusterEntry::kPerSector;
    }
    bool HoldsRecords(std::uint32_t cluster) const { return cluster >= firstCluster && cluster < clusters; }
};
std::optional<PartitionAreas> CheckAreas(const Sector& superblock, const PartitionDescriptor& partition);

// Whether a superblock names its kind table itself, as the current generation does.
bool IsCurrentLayout(const Sector& superblock);

// A random identifier as superblocks and mounts carry it: "{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}".
std::string NewIdentifier();

}  // namespace Quzon::QZFS
