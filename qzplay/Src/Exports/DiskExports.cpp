// What callers see of recorder disks. These functions have no port and store no error.

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "infra/Records/RecordHeader.h"
#include "infra/Utils/ByteReader.h"
#include "qzfs/Qzfs.h"
#include "qzplay/Src/Common/LastError.h"
#include "qzplay/Src/Exports/ExportCall.h"
#include "qzplay/Src/FileSource/FileQZ.h"
#include "qzplay/include/vexo.h"

using namespace qzplay;
using namespace Quzon::Infra;
using namespace Quzon::QZFS;

namespace {

constexpr std::size_t kTagArea = 10 * 1024 * 1024;
// The area begins with a bit for each tag that is in use.
constexpr std::size_t kTagBits = 8192;

int QZInitDisk() {
    QzfsInit();
    if (ide_init() != 1) {
        QZ_LOG(kExportLog, LogLevel::Error, "ide_init failed!\n");
        return 0;
    }
    IdeInfo64 info;
    const int count = ide_getinfo64(info);
    if (count >= 0) return count;
    QZ_LOG(kExportLog, LogLevel::Error, "ide_getinfo64 failed!\n");
    return 0;
}

bool readArea(const std::string& partition, const NamedArea& area, std::span<std::uint8_t> buffer) {
    RevArea* handle = nullptr;
    if (QzfsOpenRevArea(partition, area.name, handle) != QzfsCode::Ok) return false;
    const int result = QzfsReadRevArea(handle, area.start, area.sectors, buffer);
    QzfsCloseRevArea(handle);
    return result == QzfsCode::Ok;
}

// Reads the areas of this name from all partitions of a disk, one after the other.
void readAreas(int disk, const std::string& name, std::size_t size,
               const std::function<void(std::span<const std::uint8_t>)>& take) {
    std::array<char, 32> device{};
    std::set<std::string> partitions;
    if (!GetDevicePathByIndex(disk, device.data(), device.size()) ||
        QzfsGetPartitionInfo(device.data(), partitions) != QzfsCode::Ok)
        return;
    for (const std::string& partition : partitions) {
        std::vector<NamedArea> areas;
        QzfsListRevAreas(partition, areas);
        std::vector<std::uint8_t> buffer(size);
        const bool isRead = std::ranges::any_of(areas, [&](const NamedArea& area) {
            return area.name == name && readArea(partition, area, buffer);
        });
        if (isRead) take(buffer);
    }
}

// What doesn't fit is cut off.
template <std::size_t size>
void putText(char (&field)[size], const std::string& text) {
    field[text.copy(field, size - 1)] = 0;
}

}  // namespace

int VEXO_InitDisk(void) { return ExportCall().enter().run(QZInitDisk); }

int VEXO_GetDiskInfo(int disk, VEXO_DISK_INFO* info) {
    return ExportCall().enter().run([=] {
        const auto drive = GetDriveByIndex(disk);
        if (!drive || !info) return 0;
        *info = {};
        putText(info->device, drive->entry.device);
        putText(info->model, drive->entry.model);
        putText(info->devicePath, drive->entry.name);
        info->size = static_cast<std::int64_t>(drive->sectors * kSectorSize);
        info->records = static_cast<int>(QzfsGetListedRecords(drive->entry.name));
        return 1;
    });
}

int VEXO_FindDisk(const char* devicePath) {
    int number = -1;
    ExportCall().enter().run([&] {
        if (devicePath) number = FindIndexOfDisk(devicePath).value_or(-1);
        return 1;
    });
    return number;
}

int VEXO_QueryOtherDrives(VEXO_DRIVE_INFO* drives, uint32_t capacity) {
    return ExportCall().enter().run([=] {
        const auto others = GetOtherDrives();
        for (std::size_t i = 0; drives && i < std::min<std::size_t>(others.size(), capacity); ++i) {
            drives[i] = {};
            putText(drives[i].device, others[i].entry.device);
            putText(drives[i].model, others[i].entry.model);
            putText(drives[i].group, others[i].group);
            drives[i].error = others[i].error;
            drives[i].named = others[i].entry.isNamed;
        }
        return static_cast<int>(others.size());
    });
}

int VEXO_GetDriveUse(const char* device) {
    return ExportCall().enter().run([=] {
        for (const OtherDrive& other : GetOtherDrives())
            if (device && other.entry.device == device) return static_cast<int>(other.entry.use);
        return int{VEXO_USE_NONE};
    });
}

int VEXO_FormatDisk(int disk, int confirm) {
    return ExportCall().enter().run([=] {
        const auto result = confirm == 1 ? FormatDiskByIndex(disk) : EraseResult::Refused;
        if (result == EraseResult::Done) return 1;
        CKWLastErrorInfo::SetErrorCode(result == EraseResult::BrokenOff   ? VEXO_ERROR_WRITE
                                       : result == EraseResult::Forbidden ? VEXO_ERROR_OPEN
                                                                          : VEXO_ERROR_FAILED);
        return 0;
    });
}

int VEXO_QueryFileList(int type, VEXO_PACKED_TIME start, VEXO_PACKED_TIME end, uint32_t* count,
                       VEXO_FILE_INFO* records, int, int, int) {
    return ExportCall().enter().run([=] {
        if (!count) return int{QzfsCode::NotFound};
        return QueryRecords({.recordType = type, .start = start, .end = end}, *count,
                            reinterpret_cast<_FILE_INFO*>(records));
    });
}

int VEXO_QueryTagInfo(int disk, VEXO_TAG_INFO* tags, uint32_t capacity) {
    return ExportCall().enter().run([=] {
        std::uint32_t written = 0;
        if (!tags) return 0;
        readAreas(disk, "Tagex", kTagArea, [&](std::span<const std::uint8_t> area) {
            for (std::size_t tag = 0; tag < 8 * kTagBits && written < capacity; ++tag) {
                const std::size_t at = kTagBits + tag * sizeof(VEXO_TAG_INFO);
                if (at + sizeof(VEXO_TAG_INFO) > area.size()) break;
                if ((area[tag / 8] >> tag % 8 & 1) == 0) continue;
                std::memcpy(&tags[written++], &area[at], sizeof(VEXO_TAG_INFO));
            }
        });
        return static_cast<int>(written);
    });
}

int VEXO_QueryChannelInfo(int disk, void* channels) {
    return ExportCall().enter().run([=] {
        std::size_t written = 0;
        if (!channels) return 0;
        readAreas(disk, "chinfo", VEXO_CHANNEL_INFO_LENGTH, [&](std::span<const std::uint8_t> area) {
            std::ranges::copy(area, static_cast<std::uint8_t*>(channels) + written);
            written += area.size();
        });
        return static_cast<int>(written / kSectorSize);
    });
}

int VEXO_QueryEventRecord(const char* path, void* events) {
    ExportCall().enter().run([=] {
        CFileQZ record;
        VEXO_FileStat stat{};
        std::array<std::uint8_t, RecordHeader::kSize> start{};
        if (!events || !record.OpenEx(path, 1, nullptr) || !record.Seek(0, 0)) return 0;
        const std::int64_t size = record.GetStat(&stat) ? stat.size : INT64_MAX;  // a path may tell none
        record.Read(start.data(), static_cast<int>(start.size()));
        const auto header = RecordHeader::Parse(start);
        const auto block =
            header ? header->Find(RecordHeader::Events, static_cast<std::uint64_t>(size)) : std::nullopt;
        if (!block || !record.Seek(block->offset, 0)) return 0;
        return record.Read(
            events, static_cast<int>(std::min<std::uint32_t>(block->length, VEXO_EVENT_RECORD_LENGTH)));
    });
    return 1;
}

int VEXO_GetDriveSpaceInfo(uint32_t*, uint32_t*) {
    return ExportCall().enter().run([] { return 1; });
}
