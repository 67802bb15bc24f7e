#pragma once

#include <memory>
#include <string>

#include "infra/Infra3/FileSystem.h"
#include "infra/Records/DiskRecord.h"
#include "qzfs/Qzfs.h"
#include "qzplay/include/FileReader.h"

namespace qzplay {

// Fills in what a record is opened by: "/mnt/disk/partition/…", piece 6 the size in KiB, piece 7 the number.
// Missing pieces leave their field 0. False without a path.
bool SplitRecordPath(const char* path, _FILE_INFO& record);
// A path by which that is opened again.
std::string RecordPath(const _FILE_INFO& record);

// Opens records on recorder disks for the base file layer, and so for the demux library.
class CFileSystem : public Quzon::Infra::IFileSystem {
public:
    static CFileSystem& GetInstance();
    std::unique_ptr<Quzon::Infra::IFile> open(const std::string& path, int mode) override;
};

// A record on a recorder disk. While it is open, the base file layer opens its path, too.
class CFileQZ : public IFileImpl {
public:
    CFileQZ() = default;
    ~CFileQZ() override { CFileQZ::Close(); }

    int Open(const char*, int) override { return 0; }  // OpenEx does it
    int Close() override;
    // The size is known only when the path tells one.
    int GetStat(VEXO_FileStat* stat) override;
    int Read(void* buffer, int length) override;
    int Write(const void*, int) override { return 0; }
    int Seek(std::int64_t offset, int whence) override;  // from the start only
    // Reading begins where the record's frames do. With another mode than 1 nothing is opened but the way for
    // the base file layer.
    int OpenEx(const char* path, int mode, IFileIndexListener* listener) override;

private:
    int ReadHeader(IFileIndexListener* listener);
    bool ReadIndex(std::uint32_t offset, std::uint32_t length, IFileIndexListener& listener);

    Quzon::Infra::FileHook hook_;
    Quzon::QZFS::RecordReader* reader_ = nullptr;
    std::uint64_t size_ = 0;
};

}  // namespace qzplay
