#include "qzfs/PartitionTable.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "infra/Infra3/PrintLog.h"
#include "infra/Utils/PackedTime.h"

namespace Quzon::QZFS {
namespace {

using namespace Infra;
constexpr LogSource kSource{"VEXOSDK", "Src\\QZFS\\PartitionTable"};

constexpr std::uint32_t kNewestVersion = 4;

// 0 not marked as sound, 1 marked, 2 with the right checksum, too.
int Soundness(const std::optional<Sector>& sector, Field<std::uint32_t> mark) {
    if (!sector || sector->get(mark) != kSoundMark) return 0;
    return sector->IsSealed() ? 2 : 1;
}

std::optional<Sector> ReadSector(IFileOperator& device, std::uint64_t at) {
    Sector sector;
    return device.Read(at, sector.Bytes()) ? std::optional(sector) : std::nullopt;
}

// Tables before version 4 have neither a checksum nor, for all we know, a copy.
constexpr MirroredSector kTable{0, table::kSector, table::kCopy, table::kMark, [](const Sector& sound) {
                                    return sound.get(table::kVersion) == kNewestVersion;
                                }};

// Entries of older tables have no size but name their superblock's sector, and where the last one ends.
PartitionDescriptor OldEntry(const Sector& sector, std::size_t index) {
    const auto superblockOf = [&](std::size_t i) -> std::uint64_t {
        return i < table::kEntries ? sector.get(table::kSuperblock.Entry(i, table::kEntrySize)) : 0;
    };
    const std::uint64_t own = superblockOf(index), next = superblockOf(index + 1);
    if (own < superblock::kSector) return {0, 0};
    const std::uint64_t start = own - superblock::kSector;
    const std::uint64_t end =
        std::uint64_t{sector.get(table::kOldEnd.Entry(index, table::kEntrySize))} * 4096;
    if (next != 0) return {start, next > own ? next - own : 0};
    return {start, end > start ? end - start : 0};
}

bool IsValidPartitionList(const std::vector<PartitionDescriptor>& partitions) {
    for (std::size_t i = 0; i < partitions.size(); ++i)
        if (partitions[i].size == 0 || (partitions[i].start == 0) != (i == 0)) return false;
    return true;
}

bool Overlap(const PartitionDescriptor& a, const PartitionDescriptor& b) {
    return a.start <= b.start ? b.start - a.start < a.size : a.start - b.start < b.size;
}

// A table that was made up can list the same partition many times, and all its records with it. The earlier
// one counts; false when others were left out.
bool LeaveOutOverlapping(std::vector<PartitionDescriptor>& partitions) {
    std::vector<PartitionDescriptor> apart;
    for (const PartitionDescriptor& each : partitions)
        if (std::ranges::none_of(apart, [&](const auto& earlier) { return Overlap(earlier, each); }))
            apart.push_back(each);
    std::swap(partitions, apart);
    return partitions.size() == apart.size();
}

bool CanBeWritten(std::vector<PartitionDescriptor> partitions) {
    return !partitions.empty() && partitions.size() <= table::kEntries && IsValidPartitionList(partitions) &&
           LeaveOutOverlapping(partitions);
}

Sector MakeTable(const std::vector<PartitionDescriptor>& partitions) {
    Sector sector;
    for (std::size_t i = 0; i < partitions.size(); ++i) {
        sector.set(table::kSuperblock.Entry(i, table::kEntrySize), superblock::kSector);
        sector.set(table::kInUse.Entry(i, table::kEntrySize), 1);
        sector.set(table::kStart.Entry(i, table::kEntrySize), partitions[i].start);
        sector.set(table::kSize.Entry(i, table::kEntrySize), partitions[i].size);
    }
    sector.set(table::kMajor, 3);
    sector.set(table::kMinor, 1);
    sector.set(table::kVersion, kNewestVersion);
    sector.set(table::kMark, kSoundMark);
    sector.set(table::kName, table::kNameText);
    sector.Seal();
    return sector;
}

}  // namespace

std::optional<Sector> ReadMirroredSector(IFileOperator& device, const MirroredSector& where) {
    const auto primary = ReadSector(device, where.primary), copy = ReadSector(device, where.copy);
    const int ofPrimary = Soundness(primary, where.mark), ofCopy = Soundness(copy, where.mark);
    const bool takeCopy = !primary || (copy && ofCopy > ofPrimary);
    const auto& taken = takeCopy ? copy : primary;
    const auto& other = takeCopy ? primary : copy;
    // A sector that can't be read may well hold something newer: it is left to whoever recovers the disk.
    const bool isDamaged = other && std::max(ofPrimary, ofCopy) == 2 && std::min(ofPrimary, ofCopy) < 2;
    const auto first = isDamaged ? ReadSector(device, where.signature) : std::nullopt;
    if (first && HasSignature(*first) && where.keepsCopy(*taken)) {
        const std::uint64_t to = takeCopy ? where.primary : where.copy;
        const bool isWritten = device.Write(to, taken->Bytes()) && device.Sync();
        QZ_LOG(kSource, LogLevel::Warn, "dev:%s, sector %llu was damaged, %s\n", device.Device().c_str(),
               static_cast<unsigned long long>(to),
               isWritten ? "restored from its copy" : "its copy is used");
    }
    return taken;
}

bool HasSignature(const Sector& first) {
    const std::string_view text(reinterpret_cast<const char*>(first.Bytes().data()),
                                signature::kAnyVersion.size());
    return text == signature::kAnyVersion;
}

bool IsSoundTable(const Sector& sector) {
    return sector.get(table::kMark) == kSoundMark && sector.get(table::kVersion) == kNewestVersion &&
           sector.get(table::kName) == table::kNameText && sector.IsSealed();
}

int CPartitionTableWriter::CheckDiskSignature() {
    if (!IsOpen()) return NotOpened;
    const auto first = ReadSector(*device_, 0);
    if (!first) return Unreadable;
    return first->get(signature::kText).starts_with(signature::kVersion) ? Sound : Invalid;
}

bool CPartitionTableWriter::IsValidTableSector(const Sector& sector) {
    if (sector.get(table::kMajor) != 3 || sector.get(table::kMinor) != 1 ||
        sector.get(table::kMark) != kSoundMark)
        return false;
    switch (sector.get(table::kVersion)) {
        case 2:
            return true;
        case 3: {
            const auto first = ReadSector(*device_, 0);
            return first && first->get(signature::kText) == signature::kVersion;
        }
        case kNewestVersion:
            return sector.IsSealed();
        default:
            return false;
    }
}

bool CPartitionTableWriter::ReadExtendedList(const Sector& sector,
                                             std::vector<PartitionDescriptor>& partitions) {
    const std::uint32_t at = sector.get(table::kExtended);
    if (sector.get(table::kVersion) != kNewestVersion || at == 0) return true;
    const auto list = ReadSector(*device_, at);
    if (!list || list->get(extended::kMagic) != extended::kMagicValue || !list->IsSealed()) return false;
    const std::uint32_t count = list->get(extended::kCount);
    if (count == 0 || count > extended::kMostEntries) return false;
    for (std::size_t i = 0; i < count; ++i)
        partitions.push_back({list->get(extended::kStart.Entry(i, extended::kEntrySize)),
                              list->get(extended::kSize.Entry(i, extended::kEntrySize))});
    return true;
}

bool CPartitionTableWriter::ReadEntries(const Sector& sector, std::vector<PartitionDescriptor>& partitions) {
    if (!IsValidTableSector(sector)) return false;
    for (std::size_t i = 0; i < table::kEntries; ++i) {
        PartitionDescriptor entry{sector.get(table::kStart.Entry(i, table::kEntrySize)),
                                  sector.get(table::kSize.Entry(i, table::kEntrySize))};
        if (entry.size == 0 && sector.get(table::kInUse.Entry(i, table::kEntrySize)) != 0)
            entry = OldEntry(sector, i);
        if (entry.size != 0 && (i == 0 || entry.start != 0)) partitions.push_back(entry);
    }
    const bool isComplete = ReadExtendedList(sector, partitions);
    if (IsValidPartitionList(partitions)) return LeaveOutOverlapping(partitions) && isComplete;
    partitions.clear();
    return false;
}

// With both tables lost, the first superblock still tells how long its partition is, give or take a cluster,
// and the next partition begins with a table of its own.
void CPartitionTableWriter::SearchPartitions(std::vector<PartitionDescriptor>& partitions) {
    for (const std::uint64_t at : {superblock::kSector, superblock::kCopy}) {
        const auto sector = ReadSector(*device_, at);
        if (Soundness(sector, superblock::kMark) < 2 || sector->get(superblock::kStart) != 0) continue;
        const std::uint64_t clusterSectors = sector->get(superblock::kClusterSectors);
        const std::uint64_t end =
            sector->get(superblock::kDataArea) + sector->get(superblock::kClusters) * clusterSectors;
        const std::uint64_t last =
            std::min(device_->Sectors(), end + std::min<std::uint64_t>(clusterSectors, 65536));
        for (std::uint64_t next = end; next < last; ++next) {
            const auto first = ReadSector(*device_, next);
            if (!first || !HasSignature(*first)) continue;
            const auto table = ReadSector(*device_, next + table::kSector);
            if (table && ReadEntries(*table, partitions)) return;
        }
        partitions = {{0, end}};
        return;
    }
}

int CPartitionTableWriter::ReadPartitionTable(std::vector<PartitionDescriptor>& partitions) {
    partitions.clear();
    if (!IsOpen()) return NotOpened;
    const auto sector = ReadMirroredSector(*device_, kTable);
    if (sector && ReadEntries(*sector, partitions)) return Sound;
    if (partitions.empty()) SearchPartitions(partitions);
    return sector ? Invalid : Unreadable;
}

bool CPartitionTableWriter::EraseSignature() {
    return IsOpen() && device_->Clear(0, signature::kBlockSectors) && device_->Clear(table::kCopy - 6, 8) &&
           device_->Sync();
}

bool CPartitionTableWriter::WritePartitionTable(const std::vector<PartitionDescriptor>& partitions) {
    if (!CanBeWritten(partitions) || !IsOpen()) return false;
    std::vector<std::uint8_t> block(signature::kBlockSectors * kSectorSize);
    const auto put = [&](const Sector& sector, std::uint64_t at) {
        std::ranges::copy(sector.Bytes(), block.begin() + static_cast<std::ptrdiff_t>(at * kSectorSize));
    };
    Sector first;
    first.set(signature::kText, signature::kVersion);
    first.set(signature::kWritten, packTime(localNow()));
    first.set(signature::kMark, kSoundMark);
    put(first, 0);
    put(MakeTable(partitions), table::kSector);

    for (std::size_t i = partitions.size(); i-- > 0;)
        if (!device_->Write(partitions[i].start, block)) return false;
    const auto tail = std::span(block).last(8 * kSectorSize);
    return device_->Write(table::kCopy - 6, tail) && device_->Sync();
}

bool CPartitionTableWriter::WriteWindowsCleanMarker() {
    if (!IsOpen()) return false;
    const SP_TIME now = localNow();
    char text[96];
    std::snprintf(text, sizeof text, "%s - %04d-%02d%02d %02d:%02d:%02d", clean::kText.data(), now.year,
                  now.month, now.day, now.hour, now.minute, now.second);
    std::vector<std::uint8_t> block(clean::kSectors * kSectorSize);
    std::memcpy(&block[kSectorSize], text, std::strlen(text));
    return device_->Write(0, block) && device_->Sync();
}

}  // namespace Quzon::QZFS
