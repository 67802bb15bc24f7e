#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "qzfs/FileOperator.h"
#include "qzfs/Layout.h"
#include "qzfs/RecordIndex.h"
#include "qzfs/RecordMap.h"
#include "qzfs/SectorCache.h"

namespace Quzon::QZFS {

struct NamedArea {
    std::string name;
    std::uint64_t start;  // from the start of the partition
    std::uint64_t sectors;
};

// One partition of a recorder disk. Mounting reads everything that queries need; all corrections of what
// stands on the disk stay in memory. The one thing it may write is a damaged superblock from its sound twin.
//
// Any thread may call; what a mount has read stays valid for whoever holds it, also after an unmount.
class CDriverParam {
public:
    enum ErrorFlag : std::uint32_t { Sound = 0, Damaged = 15 };
    enum LastError : std::uint32_t { NotMounted = 6, ReadFailed = 3, NoMatch = 17 };

    explicit CDriverParam(std::unique_ptr<IFileOperator> file = CreateFileOperator(OperatorKind::Disk))
        : file_(std::move(file)) {}
    ~CDriverParam() { Unmount(); }
    CDriverParam(const CDriverParam&) = delete;
    CDriverParam& operator=(const CDriverParam&) = delete;

    // 0 also when the partition proves damaged: ask GetErrorFlag. 1 when the device can't be opened, 7 when
    // this object has a partition already.
    int Mount(const std::string& device, const std::string& partition, const std::string& sequence,
              std::uint64_t start, std::uint64_t size);
    void Unmount();

    // Partitions that end beyond 2^33 sectors are never written to, unless they begin the disk.
    static bool MayBeWritten(std::uint64_t start, std::uint64_t size);

    const std::string& device() const { return device_; }
    const std::string& name() const { return name_; }
    std::uint32_t GetErrorFlag() const;
    std::uint32_t GetLastError() const;
    // Whether every cluster was handed out once.
    bool GetFullFlag() const;
    Sector GetSuperblock() const;
    // Nothing when the record tables are of unknown make or can't be found.
    std::optional<PartitionAreas> GetAreas() const;
    std::vector<NamedArea> GetNamedAreas() const;
    // Never null; empty when there is nothing to list.
    std::shared_ptr<const RecordIndex> GetIndex() const;
    // Everything that isn't sound here.
    std::vector<Damage> GetDamage() const;

    // Where a record's bytes are, and a handle of the caller's own to read them with. Null when there is no
    // such record.
    std::unique_ptr<IFileOperator> OpenRecord(std::uint32_t firstCluster, RecordMap& map);
    std::unique_ptr<IFileOperator> OpenDevice() const;

private:
    int load(const PartitionDescriptor& partition);
    void correct();
    void checkMirrors();
    void loadTables(const PartitionDescriptor& partition);
    std::optional<Sector> readAreaTable(const PartitionAreas& areas);
    void addDamage(std::uint64_t sector, std::uint64_t sectors, const char* what);

    mutable std::mutex mutex_;
    bool isMounted_ = false;
    std::string device_, name_, sequence_, identifier_;
    const std::unique_ptr<IFileOperator> file_;
    std::unique_ptr<CSectorCache> cache_;
    Sector superblock_;
    std::uint32_t errorFlag_ = Damaged, lastError_ = 0;
    std::optional<PartitionAreas> areas_;
    std::vector<NamedArea> namedAreas_;
    std::shared_ptr<const RecordIndex> index_ = std::make_shared<RecordIndex>();
    std::vector<Damage> damage_;
};

}  // namespace Quzon::QZFS
