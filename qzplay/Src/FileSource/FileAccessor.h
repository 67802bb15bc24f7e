#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "qzplay/include/FileReader.h"

namespace qzplay {

// What files lie on.
namespace FileKind {
enum : int { None = 0, Local = 1, Storage = 2, DiskRecord = 3 };
}
int FileKindOf(const char* path);

// One file, wherever it lies, opened by its path alone. One thread at a time uses it.
class CFileAccessor {
public:
    CFileAccessor() = default;
    CFileAccessor(const CFileAccessor&) = delete;
    CFileAccessor& operator=(const CFileAccessor&) = delete;
    ~CFileAccessor() { Close(); }

    // Mode 1 reads, 2 writes. 0 when it fails, or when something was opened before: close that first, also
    // after a failure. The listener gets the index that a record brings along; it may read and seek here.
    int Open(const char* path, int mode, IFileIndexListener* listener = nullptr);
    void Close();
    bool IsOpen() const { return opened_; }
    int Kind() const { return kind_; }
    const std::string& Path() const { return path_; }

    // As IFileImpl; 0 when nothing is open.
    int GetStat(VEXO_FileStat* stat) { return file_ ? file_->GetStat(stat) : 0; }
    int Read(void* buffer, int length) { return file_ ? file_->Read(buffer, length) : 0; }
    int Seek(std::int64_t offset, int whence) { return file_ ? file_->Seek(offset, whence) : 0; }

    // See Infra::findReadable. Gives up once `goesOn` is false.
    std::int64_t FindReadable(std::int64_t bad, std::int64_t end, const std::function<bool()>& goesOn);

private:
    std::unique_ptr<IFileImpl> file_;
    bool opened_ = false;
    int kind_ = FileKind::None;
    std::string path_;
};

}  // namespace qzplay
