#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qzfs/DriverParam.h"
#include "qzfs/Layout.h"

namespace Quzon::QZFS {

// Puts records onto a partition that this program formatted, for test and sample disks. The program itself
// never records. One thread at a time; who wants to list the new records mounts the partition again.
//
// Until Close, the superblock says that something is under way: whoever mounts the partition after a crash
// takes the tables' word for where free space begins.
class PartitionWriter {
public:
    // Null when the partition is damaged, of another make, or can't be written.
    static std::unique_ptr<PartitionWriter> Open(const CDriverParam& partition);
    ~PartitionWriter() { Close(); }
    PartitionWriter(const PartitionWriter&) = delete;
    PartitionWriter& operator=(const PartitionWriter&) = delete;

    bool Close();
    std::uint64_t FreeBytes() const;

    struct About {
        std::uint8_t channel = 0, type = 0;
        std::uint8_t flags = 0;  // IndexEntry::kFlagMask
        _QZTIME start = 0, end = 0;
    };

    // One record. Several may be written at once: their clusters then take turns, as on a recorder.
    class Record {
    public:
        Record(PartitionWriter& partition, const About& about) : partition_(partition), about_(about) {}
        // False when the partition is full or can't be written.
        bool Write(std::span<const std::uint8_t> data);
        // Nothing is listed before this.
        bool Finish();
        // By which it is found again, once it is finished.
        std::uint32_t FirstCluster() const { return head_.first; }

    private:
        bool WriteCluster();
        bool PutLast(std::uint32_t next);

        PartitionWriter& partition_;
        const About about_;
        ClusterEntry head_;  // stands on the disk last
        std::uint32_t last_ = 0;
        std::uint32_t lastBytes_ = 0;
        std::uint64_t written_ = 0;
        std::vector<std::uint8_t> pending_;  // less than a cluster
    };

    // Keeps `data` under a name, at most 15 letters, in the room before the records.
    bool AddArea(const std::string& name, std::span<const std::uint8_t> data);

private:
    PartitionWriter(std::unique_ptr<IFileOperator> file, const CDriverParam& partition);
    std::uint32_t NextCluster() const;
    std::uint32_t TakeCluster();  // 0 when there is none left
    bool Put(std::uint64_t sector, std::size_t offset, const auto& entry);

    const std::unique_ptr<IFileOperator> file_;
    CSectorCache cache_;
    const PartitionAreas areas_;
    Sector superblock_;
    std::vector<NamedArea> namedAreas_;
    bool isOpen_ = false;
};

}  // namespace Quzon::QZFS
