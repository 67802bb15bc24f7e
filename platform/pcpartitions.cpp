/*
 * Lists the partitions of a drive from the table in its first sector: up to four MBR entries, the
 * chain of logical partitions behind an extended one, or a GPT. TableReader counts in the table's
 * own sectors and multiplies by unit_ when it reads from the drive or stores a result. Each
 * partition goes through add, so found_ holds non-empty ranges inside the drive and no more than
 * kMostPartitions.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <span>

#include "platform/drive.h"

namespace platform {
namespace {

using Sector = std::array<std::uint8_t, Drive::kSectorSize>;

constexpr std::size_t kMostPartitions = 128;

// The kind of the partition that a system reserves for itself when it initializes a disk. It holds nothing.
constexpr std::array<std::uint8_t, 16> kReserved = {0x16, 0xE3, 0xC9, 0xE3, 0x5C, 0x0B, 0xB8, 0x4D,
                                                    0x81, 0x7D, 0xF9, 0x2D, 0xF0, 0x02, 0x15, 0xAE};

// Goes from the last byte to the first, so the first ends up lowest: 00 08 00 00 gives 2048.
std::uint64_t littleEndian(const std::uint8_t* at, int bytes) {
    std::uint64_t value = 0;
    while (bytes-- > 0) value = value << 8 | at[bytes];
    return value;
}

struct MbrEntry {
    std::uint8_t type;
    std::uint64_t start, sectors;
    bool isExtended() const { return type == 0x05 || type == 0x0F || type == 0x85; }
};

// The four entries of 16 bytes start at byte 446 and end at 510, where the signature stands.
MbrEntry mbrEntry(const Sector& sector, int index) {
    const std::uint8_t* entry = sector.data() + 446 + 16 * index;
    return {entry[4], littleEndian(entry + 8, 4), littleEndian(entry + 12, 4)};
}

class TableReader {
public:
    TableReader(const Drive& drive, std::uint64_t unit) : drive_(drive), unit_(unit) {}

    std::vector<DrivePartition> read() {
        Sector sector;
        if (!readMbr(0, sector)) return {};
        for (int i = 0; i < 4; ++i) {
            const MbrEntry entry = mbrEntry(sector, i);
            if (entry.type == 0xEE) {
                // Type 0xEE says that a GPT describes the disk, so what earlier entries gave is
                // dropped.
                found_.clear();
                // The table has a twin at the end of the disk.
                if (!readGpt(1)) readGpt(drive_.sectors() / unit_ - 1);
                return found_;
            }
            if (entry.isExtended())
                readLogical(entry.start);
            else if (entry.type != 0)
                add(entry.start, entry.sectors);
        }
        return found_;
    }

private:
    // Places and lengths are the table's own, up to the drive's.
    std::size_t readAt(std::uint64_t at, std::span<std::uint8_t> buffer) const {
        // The result counts sectors of the drive, not of the table; the callers compare it on that
        // footing.
        return at < drive_.sectors() / unit_ ? drive_.read(at * unit_, buffer) : 0;
    }
    bool readMbr(std::uint64_t at, Sector& sector) const {
        return readAt(at, sector) == 1 && sector[510] == 0x55 && sector[511] == 0xAA;
    }

    bool isKnown(std::uint64_t start) const {
        return std::ranges::find(found_, start * unit_, &DrivePartition::start) != found_.end();
    }
    void add(std::uint64_t start, std::uint64_t sectors) {
        const std::uint64_t size = drive_.sectors() / unit_;
        // Subtracting after the check of `start` can't wrap, while start + sectors could with the
        // 64-bit numbers of a GPT.
        if (start == 0 || sectors == 0 || start >= size || sectors > size - start) return;
        if (found_.size() < kMostPartitions) found_.push_back({start * unit_, sectors * unit_});
    }

    // Each logical partition has a table of its own that names the next one, maybe in a circle.
    void readLogical(std::uint64_t extended) {
        std::uint64_t at = extended;
        Sector sector;
        // A circle ends at the first partition that is already known; the limit on tables also
        // ends one whose tables add nothing.
        for (std::size_t tables = 0; tables < kMostPartitions && readMbr(at, sector); ++tables) {
            const MbrEntry entry = mbrEntry(sector, 0), next = mbrEntry(sector, 1);
            if (isKnown(at + entry.start)) return;
            if (entry.type != 0) add(at + entry.start, entry.sectors);
            if (!next.isExtended() || next.start == 0) return;
            // The next table is counted from the extended partition, but a partition from its own
            // table. With extended 1000, next.start 500 and entry.start 63, the table is at 1500
            // and its partition at 1563.
            at = extended + next.start;
        }
    }

    // Each return of false comes before the first add, so the twin can be tried without leftovers
    // or duplicates.
    bool readGpt(std::uint64_t header) {
        Sector sector;
        if (readAt(header, sector) != 1 || std::memcmp(sector.data(), "EFI PART", 8) != 0) return false;
        const std::uint64_t table = littleEndian(&sector[72], 8);
        const std::uint64_t count = std::min<std::uint64_t>(littleEndian(&sector[80], 4), kMostPartitions);
        if (littleEndian(&sector[84], 4) != 128) return false;
        // Rounded up to whole sectors, as the drive reads no less: with sectors of 512 bytes, 3
        // entries take 512 bytes, not 384.
        std::vector<std::uint8_t> entries((count * 128 + sector.size() - 1) / sector.size() * sector.size());
        if (readAt(table, entries) * sector.size() != entries.size()) return false;
        for (std::uint64_t i = 0; i < count; ++i) {
            const std::uint8_t* entry = &entries[i * 128];
            const bool isUsed = std::any_of(entry, entry + 16, [](std::uint8_t byte) { return byte != 0; });
            const std::uint64_t first = littleEndian(entry + 32, 8), last = littleEndian(entry + 40, 8);
            const bool isReserved = std::equal(kReserved.begin(), kReserved.end(), entry);
            // `last` still belongs to the partition: 2048 to 4095 are 2048 sectors.
            if (isUsed && !isReserved && last >= first) add(first, last - first + 1);
        }
        return true;
    }

    const Drive& drive_;
    const std::uint64_t unit_;  // sectors of the drive in one of the table
    std::vector<DrivePartition> found_;
};

}  // namespace

// sectorSize must be at least Drive::kSectorSize, because the reader divides by the quotient.
std::vector<DrivePartition> readPcPartitions(const Drive& drive, std::size_t sectorSize) {
    return TableReader(drive, sectorSize / Drive::kSectorSize).read();
}

}  // namespace platform
