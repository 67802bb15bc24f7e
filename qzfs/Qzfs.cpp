#include "qzfs/Qzfs.h"

#include <algorithm>
#include <cstring>

#include "qzfs/DeviceManager.h"
#include "qzfs/HandleManager.h"
#include "qzfs/RecordReader.h"
#include "qzfs/SectorCache.h"

namespace Quzon::QZFS {

class RevArea {
public:
    RevArea(PartitionUse use, std::unique_ptr<IFileOperator> file, NamedArea area)
        : use_(std::move(use)), file_(std::move(file)), area_(std::move(area)) {}

    bool Read(std::uint64_t start, std::uint64_t sectors, std::span<std::uint8_t> buffer) {
        const std::uint64_t from = start - area_.start;
        if (start < area_.start || from > area_.sectors || sectors > area_.sectors - from) return false;
        const std::size_t count = std::min<std::uint64_t>(sectors, buffer.size() / kSectorSize);
        return file_->Read(use_.partition->GetAreas()->start + start, buffer.first(count * kSectorSize));
    }

private:
    const PartitionUse use_;
    const std::unique_ptr<IFileOperator> file_;
    const NamedArea area_;
};

namespace {

// Never destroyed: records may still be read while the process ends.
auto& readers = *new CHandleManager<RecordReader>;
auto& revAreas = *new CHandleManager<RevArea>;

template <std::size_t size>
std::string TextOf(const char (&field)[size]) {
    return {field, strnlen(field, size)};
}

}  // namespace

int QzfsInit(const QzfsInitRecord& record) {
    CSectorCachePool::Instance().SetSize(std::size_t{record.cacheMebibytes} << 20);
    readers.SetCapacity(record.recordHandles);
    revAreas.SetCapacity(record.areaHandles);
    return QzfsCode::Ok;
}

int QzfsGetPartitionInfo(const std::string& device, std::set<std::string>& names) {
    return CQZFSDeviceManager::Instance().GetPartitionNames(device, names);
}

int QzfsGetDamage(const std::string& partition, std::vector<Damage>& damage) {
    const PartitionUse use = CQZFSDeviceManager::Instance().UsePartition(partition);
    if (!use.partition) return QzfsCode::NotFound;
    damage = use.partition->GetDamage();
    return QzfsCode::Ok;
}

ListedRecords QzfsGetListedRecords(const std::string& device) {
    const CQZFSDeviceManager& manager = CQZFSDeviceManager::Instance();
    std::set<std::string> names;
    manager.GetPartitionNames(device, names);
    std::size_t listed = 0, sound = 0;
    bool hasEnd = true;
    for (const std::string& name : names) {
        const PartitionUse use = manager.UsePartition(name);
        if (!use.partition || !use.partition->GetAreas()) continue;
        ++listed;
        const auto& damage = use.partition->GetDamage();
        sound += std::ranges::all_of(damage, &Damage::isBeyondEnd);
        hasEnd = hasEnd && damage.empty();
    }
    if (listed == 0) return ListedRecords::None;
    if (sound != names.size() || !manager.HasSoundTable(device)) return ListedRecords::Some;
    return hasEnd ? ListedRecords::All : ListedRecords::AllWithoutEnd;
}

int QzfsOpenRecord(const _FILE_INFO& record, RecordReader*& reader) {
    const std::string device = TextOf(record.devicePath), partition = TextOf(record.partitionName);
    reader = nullptr;
    // A partition's name begins with its disk's.
    if (!partition.starts_with(device + "-")) return QzfsCode::NotFound;
    auto opened =
        RecordReader::Open(CQZFSDeviceManager::Instance().UsePartition(partition), record.firstCluster);
    if (!opened) return QzfsCode::NotFound;
    reader = readers.Take(std::move(opened));
    return reader ? QzfsCode::Ok : QzfsCode::NoHandle;
}

int QzfsCloseRecord(RecordReader* reader) {
    return readers.Return(reader) ? QzfsCode::Ok : QzfsCode::UnknownHandle;
}

int QzfsGetRecordInfo(RecordReader* reader, QzfsRecordInfo& info) {
    const auto known = readers.Find(reader);
    if (!known) return QzfsCode::UnknownHandle;
    info = {known->Length(), known->IsWhole()};
    return QzfsCode::Ok;
}

int QzfsReadRecord(RecordReader* reader, std::uint32_t size, void* buffer, std::uint32_t& read) {
    read = 0;
    const auto known = readers.Find(reader);
    if (!known || !buffer) return QzfsCode::UnknownHandle;
    if (known->Tell() >= known->Length())
        return known->IsWhole() ? QzfsCode::EndOfRecord : QzfsCode::RecordCutShort;
    std::size_t done = 0;
    const bool isRead = known->Read({static_cast<std::uint8_t*>(buffer), size}, done);
    read = static_cast<std::uint32_t>(done);
    return isRead ? QzfsCode::Ok : QzfsCode::Failed;
}

int QzfsSeekRecord(RecordReader* reader, std::uint64_t position) {
    const auto known = readers.Find(reader);
    if (!known) return QzfsCode::UnknownHandle;
    known->Seek(position);
    return QzfsCode::Ok;
}

int QzfsTellRecord(RecordReader* reader, std::uint64_t& position) {
    const auto known = readers.Find(reader);
    if (!known) return QzfsCode::UnknownHandle;
    position = known->Tell();
    return QzfsCode::Ok;
}

int QzfsListRevAreas(const std::string& partition, std::vector<NamedArea>& areas) {
    const PartitionUse use = CQZFSDeviceManager::Instance().UsePartition(partition);
    areas = use.partition ? use.partition->GetNamedAreas() : std::vector<NamedArea>{};
    return QzfsCode::Ok;
}

int QzfsOpenRevArea(const std::string& partition, const std::string& area, RevArea*& handle) {
    handle = nullptr;
    PartitionUse use = CQZFSDeviceManager::Instance().UsePartition(partition);
    if (!use.partition) return QzfsCode::NotFound;
    const auto areas = use.partition->GetNamedAreas();
    const auto found = std::ranges::find(areas, area, &NamedArea::name);
    auto file = use.partition->OpenDevice();
    if (found == areas.end() || !file) return QzfsCode::NotFound;
    handle = revAreas.Take(std::make_unique<RevArea>(std::move(use), std::move(file), *found));
    return handle ? QzfsCode::Ok : QzfsCode::NotFound;
}

int QzfsCloseRevArea(RevArea* handle) {
    return revAreas.Return(handle) ? QzfsCode::Ok : QzfsCode::UnknownHandle;
}

int QzfsReadRevArea(RevArea* handle, std::uint64_t start, std::uint64_t sectors,
                    std::span<std::uint8_t> buffer) {
    const auto known = revAreas.Find(handle);
    if (!known || buffer.empty()) return QzfsCode::UnknownHandle;
    return known->Read(start, sectors, buffer) ? QzfsCode::Ok : QzfsCode::Failed;
}

}  // namespace Quzon::QZFS
