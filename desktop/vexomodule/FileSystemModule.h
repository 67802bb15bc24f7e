#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "desktop/base/ExportFormats.h"
#include "desktop/base/ExportResult.h"
#include "desktop/vexomodule/VexoModule.h"
#include "infra/Records/DiskRecord.h"

// Recorder disks, as the program sees them: counted, searched, copied off and erased.

namespace VEXO_MODULE {

// The recorder disks of the last count. A disk's number is its place in the list, for the count, the search
// and the erasing alike.
struct EXTERN_DISK {
    std::string deviceName;  // as in _FILE_INFO::devicePath; no other disk ever has it
    std::wstring model;
    std::uint64_t size = 0;     // bytes
    bool recordsKnown = false;  // its record tables are sound: a search finds all that it holds
    std::wstring device = {};   // as the system calls it, or the path of an image
    bool hasEnd = true;         // else what lies there can't be read
    bool operator==(const EXTERN_DISK&) const = default;
};
struct UNREADABLE_DRIVE {
    std::string deviceName;  // as the system calls it, or the path of an image
    std::wstring reason;     // why this user can't read it, in his language
    std::wstring model = {};
    bool isForbidden = false;  // it is the right that he lacks, and may get
    bool isOfPc = false;       // a PC's partitions are on it, or it is mounted: seldom a recorder's disk
};
struct EXTERN_DISKS {
    std::vector<EXTERN_DISK> disks;
    std::vector<UNREADABLE_DRIVE> unreadable;
};

enum DISK_ERASURE : int {
    DISK_ERASED = 1,
    DISK_NOT_ERASED = 0,    // it is as it was
    DISK_HALF_ERASED = -1,  // it broke off, and records may be lost
    DISK_FORBIDDEN = -2,    // it is as it was: this user may not write to it
};

// The calls come on the module's threads.
class IFileSystemModuleListener {
public:
    virtual ~IFileSystemModuleListener() = default;

    // How far the export with this index is, each value once: 0 to 99, and then a DOWNLOAD_RESULT.
    virtual void OnDownloadPercent(int /*index*/, int /*value*/) {}
    // The file that it has become, or the files, for the user to read. Its result follows.
    virtual void OnDownloadName(int /*index*/, const std::string& /*path*/) {}
    virtual void OnFileTimeDone(std::uint32_t /*start*/, std::uint32_t /*end*/) {}
    // The export knows where it begins and ends: DoDownload lets it write. One that fails before doesn't
    // tell.
    virtual void FileRefDone() {}
    virtual void onGPSInfo(const VideoGPS& /*gps*/) {}
};

// Results are 1 or 0 unless something else is said. Paths are UTF-8. One thread at a time calls, and never
// from inside a call to the listener.
class CFileSystemModule {
public:
    virtual ~CFileSystemModule() = default;  // ends what runs

    // Looks for recorder disks.
    virtual EXTERN_DISKS InitDisk() = 0;
    // All records of the disk that had this number in the last InitDisk, by start time. Gives the disk as it
    // is by now: one that was unplugged for a moment has come back elsewhere. Nothing when it is gone, also
    // when another one has taken its place.
    virtual std::optional<EXTERN_DISK> FileListSearch(int disk, std::vector<_FILE_INFO>* records) = 0;
    // Erases the disk that had this number in the last InitDisk, and no other. Refused while it is read. A
    // DISK_ERASURE.
    virtual int FormatDisk(int disk) = 0;

    // One export at a time: the record at `source`, on a recorder disk or a file, becomes the file
    // `destination`. Where there is one already it becomes "destination[1]" or the next free one, unless it
    // is whole and may replace that. It can be cut to the seconds from start to end; 0 and 0 are the whole
    // record. What players need and the record told only earlier then stands before the frames that were
    // recorded. The format is an EXPORT_FORMAT; where the size or rate of the pictures changes, AVI goes on
    // in another file, "_2". The record's index spares a cut the search. 0: it has not begun, and nothing
    // will be told of it.
    virtual int RecordDownloadStartEx(int index, const std::string& source, const std::string& destination,
                                      std::uint32_t start, std::uint32_t end, int format,
                                      const std::vector<std::uint8_t>& refValue, bool mayReplace) = 0;
    // Does nothing before FileRefDone.
    virtual int DoDownload() = 0;
    // Waits for nothing. Once it has returned nothing more is told of the export, and what was not finished
    // is gone.
    virtual int RecordDownloadStop() = 0;

    // Reads a record for onGPSInfo alone, as fast as it can be read. That ends with SetTimeOver or with the
    // next one; nothing more is told then.
    virtual int StartPreview(const std::string& path) = 0;
    virtual int SetTimeOver() = 0;
};

}  // namespace VEXO_MODULE
