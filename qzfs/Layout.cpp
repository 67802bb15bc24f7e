#include "qzfs/Layout.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>

namespace Quzon::QZFS {
namespace {

constexpr std::uint64_t RoundUp(std::uint64_t value, std::uint64_t unit) {
    return (value + unit - 1) / unit * unit;
}
constexpr std::uint64_t FirstMultipleAbove(std::uint64_t value, std::uint64_t unit) {
    return (value / unit + 1) * unit;
}

// Values that every superblock carries, whatever its size.
void SetConstants(Sector& sector) {
    using namespace superblock;
    sector.set(kRestoreState, kRestored);
    sector.set(kSectorBytes, kSectorSize);
    sector.set(kOwnSector, kSector);
    sector.set(kRingEntrySize, IndexEntry::kSize);
    sector.set(kRingCount, kRingEntries);
    sector.set(kRingHead, 1);
    sector.set(kRingTail, 1);
    sector.set(kNone108, 0xFFFFFFFF);
    sector.set(kNone140, 0xFFFFFFFF);
    sector.set(kBoundarySector, kBoundaries);
    sector.set(kCopySector, kCopy);
    sector.set(kBoundaryCopy, kBoundariesCopy);
    sector.set(kConstant264, 1);
    sector.set(kConstant265, 0x55);
    sector.set(kConstant266, 8);
    sector.set(kConstant267, 1);
    sector.set(kConstant296, 1024);
    sector.set(kConstant300, 8);
    sector.set(kIdentifier, NewIdentifier());
}

void SetReservedAreas(Sector& sector, std::uint32_t dataArea, std::uint64_t reservedSectors) {
    using namespace superblock;
    sector.set(kRing, dataArea + reserved::kRing);
    if (reservedSectors > reserved::kFixed2) {
        sector.set(kFixed1, dataArea + reserved::kFixed1);
        sector.set(kFixed1Sectors, reserved::kFixed1Sectors);
    }
    if (reservedSectors > reserved::kLog) {
        sector.set(kFixed2, dataArea + reserved::kFixed2);
        sector.set(kFixed2Sectors, reserved::kFixed2Sectors);
    }
    sector.set(kLog, dataArea + reserved::kLog);
    sector.set(kLogSectors, reserved::kLogSectors);
    sector.set(kFixed3, dataArea + reserved::kFixed3);
    sector.set(kFixed3Sectors, reserved::kFixed3Sectors);
    sector.set(kAreaTable, dataArea + reserved::kAreaTable);
    sector.set(kAreaTableSectors, reserved::kAreaTableSectors);
}

}  // namespace

std::string_view Sector::get(Text text) const {
    const std::string_view field(reinterpret_cast<const char*>(bytes_.data()) + text.at, text.size);
    return field.substr(0, field.find('\0'));
}

void Sector::set(Text text, std::string_view value) {
    const std::size_t length = std::min(value.size(), text.size);
    std::uint8_t* at = bytes_.data() + text.at;
    std::fill(std::copy_n(value.data(), length, at), at + text.size, std::uint8_t{0});
}

ClusterEntry ClusterEntry::Read(const std::uint8_t* bytes) {
    const auto word = [bytes](std::size_t at) { return Infra::getLe<std::uint32_t>(bytes + at); };
    return {word(0),  word(4),   word(8),   word(12),  word(16), word(20),
            word(24), bytes[28], bytes[29], bytes[30], bytes[31]};
}

void ClusterEntry::Write(std::uint8_t* bytes) const {
    for (const std::uint32_t word : {next, first, start, end, usedBytes, kibibytes, indexNumber}) {
        Infra::putLe(bytes, word);
        bytes += 4;
    }
    for (const std::uint8_t byte : {channel, type, flags, kind}) *bytes++ = byte;
}

IndexEntry IndexEntry::Read(const std::uint8_t* bytes) {
    const auto word = [bytes](std::size_t at) { return Infra::getLe<std::uint32_t>(bytes + at); };
    return {word(0), word(4), word(8), bytes[12], bytes[13], bytes[14], bytes[15]};
}

void IndexEntry::Write(std::uint8_t* bytes) const {
    for (const std::uint32_t word : {start, end, firstCluster}) {
        Infra::putLe(bytes, word);
        bytes += 4;
    }
    for (const std::uint8_t byte : {channel, type, flags, mark}) *bytes++ = byte;
}

bool QzfsAlignmentUnit(std::uint32_t clusterSectors, std::uint32_t& unit) {
    if (clusterSectors == 0 || clusterSectors % 32 != 0) return false;
    const std::uint32_t units = clusterSectors / 32;
    unit = units >= 2 && std::has_single_bit(units) ? 2048 : clusterSectors;
    return true;
}

bool QzfsComputeLayout(std::uint32_t clusterSectors, std::uint64_t sectors, std::uint64_t startLba,
                       Sector& superblock, std::uint32_t& entrySectors, std::uint32_t& stateSectors) {
    using namespace superblock;
    // Positions are 32 bits wide on the disk; this many clusters keep them far below that.
    constexpr std::uint64_t kMostPossible = 0x80000000;
    if (clusterSectors == 0 || sectors / clusterSectors > kMostPossible) return false;
    const std::uint64_t clusters = RoundUp(sectors / clusterSectors, 49152);
    entrySectors = static_cast<std::uint32_t>(clusters / ClusterEntry::kPerSector);
    stateSectors = static_cast<std::uint32_t>(clusters / kSectorSize);

    std::uint32_t unit = 256;
    QzfsAlignmentUnit(clusterSectors, unit);
    const std::uint64_t entries = FirstMultipleAbove(187, unit);
    const std::uint64_t kinds = RoundUp(entrySectors + entries, 256);
    const std::uint64_t states = RoundUp(entrySectors + kinds, 256);
    const std::uint64_t data = FirstMultipleAbove(stateSectors + states, unit);
    if (sectors <= data) return false;
    const std::uint64_t reservedClusters =
        std::min<std::uint64_t>(sectors / 50, reserved::kMost) / clusterSectors;
    const std::uint64_t dataClusters = (sectors - data) / clusterSectors;

    superblock = {};
    SetConstants(superblock);
    const auto set = [&](U32 field, std::uint64_t value) {
        superblock.set(field, static_cast<std::uint32_t>(value));
    };
    set(kClusterSectors, clusterSectors);
    set(kReservedClusters, reservedClusters);
    set(kStateTable, states);
    set(kEntryTable, entries);
    set(kDataArea, data);
    set(kClusters, dataClusters);
    set(kKindTable, kinds);
    set(kKinds, kinds + 16 * ((dataClusters + 511) / 512 / 16) + 16);
    superblock.set(kStart, startLba);
    SetReservedAreas(superblock, static_cast<std::uint32_t>(data), reservedClusters * clusterSectors);
    return true;
}

int QzfsAddExtraArea(Sector& superblock, std::uint32_t extraSectors) {
    using namespace superblock;
    const std::uint64_t clusterSectors = superblock.get(kClusterSectors);
    const std::uint64_t reservedClusters = superblock.get(kReservedClusters);
    if (extraSectors == 0) return 0;
    if (clusterSectors == 0) return 10;
    const std::uint64_t extraClusters = (extraSectors + clusterSectors - 1) / clusterSectors;
    if (superblock.get(kClusters) < reservedClusters + extraClusters + 512) return 10;
    superblock.set(kReservedClusters, static_cast<std::uint32_t>(reservedClusters + extraClusters));
    superblock.set(kExtra,
                   static_cast<std::uint32_t>(reservedClusters * clusterSectors + superblock.get(kDataArea)));
    superblock.set(kExtraSectors, extraSectors);
    superblock.set(kExtraClusters, static_cast<std::uint32_t>(extraClusters));
    return 0;
}

std::optional<PartitionAreas> CheckAreas(const Sector& superblock, const PartitionDescriptor& partition) {
    using namespace superblock;
    const PartitionAreas areas{.start = partition.start,
                               .clusterSectors = superblock.get(kClusterSectors),
                               .firstCluster = superblock.get(kReservedClusters),
                               .clusters = superblock.get(kClusters),
                               .entryTable = superblock.get(kEntryTable),
                               .dataArea = superblock.get(kDataArea),
                               .ring = superblock.get(kRing),
                               .ringEntries = superblock.get(kRingCount),
                               .areaTable = superblock.get(kAreaTable)};
    const auto fits = [&](std::uint64_t at, std::uint64_t sectors) {
        return at <= partition.size && sectors <= partition.size - at;
    };
    const std::uint64_t entrySectors =
        RoundUp(areas.clusters, ClusterEntry::kPerSector) / ClusterEntry::kPerSector;
    const bool isSound = areas.clusterSectors != 0 && areas.firstCluster != 0 &&
                         areas.firstCluster < areas.clusters && areas.clusters <= kMostClusters &&
                         areas.ringEntries <= kRingEntries &&
                         fits(areas.dataArea, std::uint64_t{areas.clusters} * areas.clusterSectors) &&
                         fits(areas.entryTable, entrySectors) && fits(areas.ring, reserved::kRingSectors) &&
                         fits(areas.areaTable, reserved::kAreaTableSectors) &&
                         partition.start <= UINT64_MAX / kSectorSize - partition.size;
    return isSound ? std::optional(areas) : std::nullopt;
}

bool IsCurrentLayout(const Sector& superblock) {
    using namespace superblock;
    const std::string_view identifier = superblock.get(kIdentifier);
    return identifier.starts_with('{') && identifier.ends_with('}') && superblock.get(kConstant296) == 1024 &&
           superblock.get(kConstant300) == 8 && superblock.get(kKinds) != 0;
}

std::string NewIdentifier() {
    std::random_device random;
    const std::uint32_t a = random(), b = random(), c = random(), d = random();
    char text[40];
    std::snprintf(text, sizeof text, "{%08x-%04x-%04x-%04x-%04x%08x}", a, b >> 16, b & 0xFFFF, c >> 16,
                  c & 0xFFFF, d);
    return text;
}

}  // namespace Quzon::QZFS
