/*
 * Counts recorder disks, lists their records, erases them, and hands exports to CRecordExport and
 * previews to CStartSearch. A disk's number for the caller is its place in disks_, as InitDisk
 * filled it. The library's own numbers can change with each look, so later calls find the disk
 * again by its devicePath, under the mutex that all looks here share. An export is held from its
 * start until RecordDownloadStop, and gets its readers through CLibraryRecords.
 */
#include "desktop/vexomodule/FileSystemModule.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <utility>

#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/RecordCut.h"
#include "desktop/vexomodule/RecordExport.h"
#include "desktop/vexomodule/StartSearch.h"
#include "infra/Utils/Path.h"
#include "platform/file.h"
#include "qzplay/include/FileReader.h"
#include "qzplay/include/vexo.h"

namespace VEXO_MODULE {
namespace {

using KW_SOFT_BASE::FromUtf8;

// The library numbers disks anew with each look for them. Who goes by its numbers holds this.
std::mutex numbering;

// As the last look found them.
std::vector<VEXO_DISK_INFO> ListDisks() {
    std::vector<VEXO_DISK_INFO> disks;
    // The size of the list is the next number to ask for, so an entry's place equals the library's
    // number. FileListSearch and FormatDisk rely on that.
    for (VEXO_DISK_INFO disk; VEXO_GetDiskInfo(static_cast<int>(disks.size()), &disk);) disks.push_back(disk);
    return disks;
}

std::vector<VEXO_DISK_INFO> LookForDisks() {
    VEXO_InitDisk();
    return ListDisks();
}

EXTERN_DISK Describe(const VEXO_DISK_INFO& disk) {
    const bool isKnown = disk.records == VEXO_RECORDS_ALL || disk.records == VEXO_RECORDS_ALL_WITHOUT_END;
    return {disk.devicePath, FromUtf8(disk.model),  static_cast<std::uint64_t>(disk.size),
            isKnown,         FromUtf8(disk.device), disk.records != VEXO_RECORDS_ALL_WITHOUT_END};
}

// ---- Drives that hold no disk for this user ----

std::wstring ReasonOf(const VEXO_DRIVE_INFO& drive, int use) {
    // This value has a text of its own and must not get as far as strerror, which is for system
    // errors.
    if (drive.error == VEXO_DRIVE_PARTITIONED)
        return GetLangText(L"A recorder's disk on which a PC has made partitions");
    if (drive.error != EACCES) return FromUtf8(std::strerror(drive.error));
    return use == VEXO_USE_OWN ? GetLangText(L"This computer uses the drive itself")
                               : GetLangText(L"No right to read the drive");
}

std::vector<UNREADABLE_DRIVE> ListUnreadableDrives() {
    // The first call, without room, gives the count, and the second one fills the list.
    std::vector<VEXO_DRIVE_INFO> drives(static_cast<std::size_t>(VEXO_QueryOtherDrives(nullptr, 0)));
    VEXO_QueryOtherDrives(drives.data(), static_cast<std::uint32_t>(drives.size()));
    std::vector<UNREADABLE_DRIVE> unreadable;
    for (const VEXO_DRIVE_INFO& drive : drives) {
        if (drive.error == 0) continue;
        const int use = VEXO_GetDriveUse(drive.device);
        // A drive that is refused with EACCES but used by the computer itself is not marked as
        // forbidden: more rights are not what is missing. It is marked as a PC's instead.
        unreadable.push_back({drive.device, ReasonOf(drive, use), FromUtf8(drive.model),
                              drive.error == EACCES && use != VEXO_USE_OWN,
                              drive.error != VEXO_DRIVE_PARTITIONED && use != VEXO_USE_NONE});
    }
    return unreadable;
}

// ---- Records ----

// Those of all disks, by start time.
std::vector<_FILE_INFO> ListRecords() {
    // The library writes straight into the program's own structure. This catches a difference in
    // size, but not fields in another order, so both must be changed together.
    static_assert(sizeof(_FILE_INFO) == sizeof(VEXO_FILE_INFO));
    std::vector<_FILE_INFO> records;
    std::uint32_t count = 0;
    // A full list may have been cut short, so it is asked for again with twice the room. With 5000
    // records the first round fills all 4096 places, the second has 8192 and gets 5000, and the
    // loop ends. Both sizes are 0 at first, which lets it begin.
    for (std::uint32_t room = 4096; count == records.size(); room *= 2) {
        records.resize(count = room);
        VEXO_QueryFileList(-1, 0, UINT32_MAX, &count, reinterpret_cast<VEXO_FILE_INFO*>(records.data()), 0, 0,
                           0);
    }
    records.resize(count);
    return records;
}

// A record that was copied off a disk before.
class CLocalFileReader : public qzplay::IFileImpl {
public:
    int Open(const char* path, int) override {
        return file_.open(path, platform::Access::read, platform::Disposition::openExisting);
    }
    int Close() override { return file_.close(); }
    int GetStat(VEXO_FileStat* stat) override {
        *stat = {0, 0, file_.size()};
        // A negative size stands for failure, and is answered with 0.
        return stat->size >= 0;
    }
    int Read(void* buffer, int length) override {
        return static_cast<int>(file_.read(buffer, static_cast<std::size_t>(length)));
    }
    int Write(const void*, int) override { return 0; }
    // The origin is ignored; only the offset is passed on.
    int Seek(std::int64_t offset, int) override { return file_.seek(offset); }

private:
    platform::File file_;
};

class CLibraryRecords : public IRecordAccess {
public:
    std::shared_ptr<qzplay::IFileImpl> CreateReader(const std::string& path) override {
        // The path alone decides: records on recorder disks go through the library's reader,
        // others are opened as plain files.
        if (Quzon::Infra::isDiskRecord(path)) return CreateDiskFileReader();
        return std::make_shared<CLocalFileReader>();
    }
    bool IsDiskGone(const std::string& path) override {
        if (!Quzon::Infra::isDiskRecord(path)) return false;
        const std::lock_guard lock(numbering);
        return std::ranges::none_of(LookForDisks(), [&](const VEXO_DISK_INFO& disk) {
            // The slash at the end matters: without it a disk "a1" would also be found in a path
            // on "a10".
            return path.starts_with(std::string("/mnt/") + disk.devicePath + '/');
        });
    }
    std::optional<RecordPiece> FindCut(const ExportOrder& order, const std::stop_token& stop) override {
        return FindRecordCut(order, stop);
    }
    void FindLeadIn(const std::string& path, const std::stop_token& stop, RecordPiece& piece) override {
        FindRecordLeadIn(path, stop, piece);
    }
};

}  // namespace

std::shared_ptr<IRecordAccess> CreateRecordAccess() { return std::make_shared<CLibraryRecords>(); }

namespace {

class CLibraryFileSystem : public CFileSystemModule {
public:
    explicit CLibraryFileSystem(IFileSystemModuleListener& listener) : listener_(listener) {}
    // Named with its class, since a destructor doesn't reach overrides of derived classes. The
    // export is stopped while the members that it was given are still there.
    ~CLibraryFileSystem() override { CLibraryFileSystem::RecordDownloadStop(); }

    EXTERN_DISKS InitDisk() override {
        const std::lock_guard lock(numbering);
        EXTERN_DISKS found;
        // Gives the numbers a new meaning: what FileListSearch and FormatDisk are told from now on
        // refers to this list.
        disks_ = LookForDisks();
        for (const VEXO_DISK_INFO& disk : disks_) found.disks.push_back(Describe(disk));
        found.unreadable = ListUnreadableDrives();
        return found;
    }

    std::optional<EXTERN_DISK> FileListSearch(int disk, std::vector<_FILE_INFO>* records) override {
        if (!IsCounted(disk)) return std::nullopt;
        VEXO_DISK_INFO& known = disks_[static_cast<std::size_t>(disk)];
        {
            const std::lock_guard lock(numbering);
            const auto now = LookForDisks();
            // The number belongs to the look just made, so the lock must cover both. The entry is
            // then renewed in its old place, and the caller's number stays good.
            const int number = VEXO_FindDisk(known.devicePath);
            if (number < 0) return std::nullopt;
            known = now.at(static_cast<std::size_t>(number));
        }
        *records = ListRecords();
        // Records of all disks were listed and are now sorted out by devicePath, so no library
        // number is needed after the lock was released.
        std::erase_if(*records, [&](const _FILE_INFO& record) {
            return std::strcmp(record.devicePath, known.devicePath) != 0;
        });
        return Describe(known);
    }

    int FormatDisk(int disk) override {
        if (!IsCounted(disk)) return DISK_NOT_ERASED;
        const std::lock_guard lock(numbering);
        const auto now = ListDisks();
        // The caller's number must not go to the library: a search or IsDiskGone may have looked
        // for disks since, and what was 1 may be 0 by now. The place in the present list is used,
        // and the lock is held until the erasing is over so that no look here renumbers in
        // between.
        const auto found = std::ranges::find_if(now, [&](const VEXO_DISK_INFO& other) {
            return std::strcmp(other.devicePath, disks_[static_cast<std::size_t>(disk)].devicePath) == 0;
        });
        if (found == now.end()) return DISK_NOT_ERASED;
        if (VEXO_FormatDisk(static_cast<int>(found - now.begin()), 1)) return DISK_ERASED;
        switch (VEXO_GetLastErrorEx()) {
            case VEXO_ERROR_WRITE:
                return DISK_HALF_ERASED;
            case VEXO_ERROR_OPEN:
                return DISK_FORBIDDEN;
            default:
                return DISK_NOT_ERASED;
        }
    }

    int RecordDownloadStartEx(int index, const std::string& source, const std::string& destination,
                              std::uint32_t start, std::uint32_t end, int format,
                              const std::vector<std::uint8_t>& refValue, bool mayReplace) override {
        // An export that has finished still counts as running until RecordDownloadStop lets it go.
        // The format is checked before it is turned into the enum.
        if (export_ || !IsExportFormat(format)) return 0;
        auto started = std::make_shared<CRecordExport>(
            ExportOrder{index, source, destination, start, end, refValue, EXPORT_FORMAT{format}, mayReplace},
            records_, listener_);
        // Kept only once it has started, so a failed start leaves the way free for the next one.
        if (!started->Start()) return 0;
        export_ = std::move(started);
        return 1;
    }
    int DoDownload() override { return export_ && export_->Write(); }
    int RecordDownloadStop() override {
        // Taken out first, so a second stop finds nothing and returns 0.
        const auto stopped = std::exchange(export_, nullptr);
        if (stopped) stopped->Stop();
        return stopped != nullptr;
    }

    int StartPreview(const std::string& path) override { return startSearch_.Begin(path); }
    int SetTimeOver() override { return startSearch_.End(); }

private:
    bool IsCounted(int disk) const { return disk >= 0 && disk < std::ssize(disks_); }

    IFileSystemModuleListener& listener_;
    const std::shared_ptr<IRecordAccess> records_ = CreateRecordAccess();
    std::vector<VEXO_DISK_INFO> disks_;  // of the last count
    std::shared_ptr<CRecordExport> export_;
    // Declared last and so destroyed first, before the records and the export.
    CStartSearch startSearch_{listener_};
};

}  // namespace

std::unique_ptr<CFileSystemModule> CreateFileSystemModule(IFileSystemModuleListener& listener) {
    return std::make_unique<CLibraryFileSystem>(listener);
}

}  // namespace VEXO_MODULE
