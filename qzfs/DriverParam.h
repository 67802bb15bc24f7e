#pragma once

#include <cstdint>
#include <map>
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
// It is mounted once, by whoever made it. From then on it never changes, and any thread may call.
class CDriverParam {
public:
    enum ErrorFlag : std::uint32_t { Sound = 0, Damaged = 15 };
    enum LastError : std::uint32_t { None = 0, ReadFailed = 3, NotMounted = 6, NoMatch = 17 };

    explicit CDriverParam(std::unique_ptr<IFileOperator> file = CreateFileOperator(OperatorKind::Disk))
        : file_(std::move(file)) {}
    CDriverParam(const CDriverParam&) = delete;
    CDriverParam& operator=(const CDriverParam&) = delete;

    // 0 also when the partition proves damaged: ask GetErrorFlag. 1 when the device can't be opened, 7 when
    // this object has a partition already.
    int Mount(const std::string& device, const std::string& partition, const std::string& sequence,
              std::uint64_t start, std::uint64_t size, bool listsRecords = true);

    // Whether a mount may restore a sector: not where the partition ends beyond 2^33 sectors, unless it
    // begins the disk.
    static bool MayBeWritten(std::uint64_t start, std::uint64_t size);

    const std::string& Device() const { return device_; }
    const std::string& Name() const { return name_; }
    std::uint32_t GetErrorFlag() const { return errorFlag_; }
    std::uint32_t GetLastError() const { return lastError_; }
    // As corrected by the mount.
    const Sector& GetSuperblock() const { return superblock_; }
    // Nothing when the record tables are of unknown make or can't be found.
    const std::optional<PartitionAreas>& GetAreas() const { return areas_; }
    const std::vector<NamedArea>& GetNamedAreas() const { return namedAreas_; }
    const RecordIndex& GetIndex() const { return index_; }
    // Everything that isn't sound here.
    const std::vector<Damage>& GetDamage() const { return damage_; }

    // Where a record's bytes are, and a handle of the caller's own to read them with; null without a record.
    std::unique_ptr<IFileOperator> OpenRecord(std::uint32_t firstCluster,
                                              std::shared_ptr<const RecordMap>& map);
    std::unique_ptr<IFileOperator> OpenDevice() const { return file_->Reopen(); }

private:
    std::shared_ptr<const RecordMap> FindRecord(std::uint32_t firstCluster);
    bool Load(const PartitionDescriptor& partition);
    bool Rebuild(const PartitionDescriptor& partition);
    void Correct();
    void CheckMirrors();
    void LoadTables(const PartitionDescriptor& partition);
    std::optional<Sector> ReadAreaTable(const PartitionAreas& places);
    void Log(const char* what) const;

    const std::unique_ptr<IFileOperator> file_;
    std::string device_, name_, sequence_, identifier_;
    Sector superblock_;
    std::uint32_t errorFlag_ = Damaged, lastError_ = NotMounted;
    std::optional<PartitionAreas> areas_;
    std::vector<NamedArea> namedAreas_;
    RecordIndex index_;
    std::vector<Damage> damage_;

    std::mutex cacheMutex_;  // held while the clusters of a record are looked up
    std::unique_ptr<CSectorCache> cache_;
    // By first cluster, as long as somebody reads them: a record that plays is opened several times.
    std::map<std::uint32_t, std::weak_ptr<const RecordMap>> maps_;
};

}  // namespace Quzon::QZFS
