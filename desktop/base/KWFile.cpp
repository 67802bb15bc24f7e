/*
 * Passes plain numbers and C paths on to platform::File and std::filesystem, and turns what they
 * answer into numbers again. Errors arrive as codes or results, and the details are dropped. The
 * static helpers share no state with the open file.
 */
#include "desktop/base/KWFile.h"

#include <filesystem>
#include <system_error>

namespace KW_SOFT_BASE {
namespace {

namespace fs = std::filesystem;

// One entry that stays doesn't keep the others from going.
bool removeTree(const fs::path& folder) {
    std::error_code error;
    // symlink_status looks at the link itself, so a link to a folder is no directory here and is
    // never entered.
    if (!fs::is_directory(fs::symlink_status(folder, error))) return false;
    fs::directory_iterator entry(folder, error);
    if (error) return false;
    for (; entry != fs::directory_iterator(); entry.increment(error)) {
        // False means that the entry is no folder or can't be listed, so it is removed as a single
        // entry. True doesn't promise that a folder is gone, only that its removal was tried.
        if (!removeTree(entry->path())) fs::remove(entry->path(), error);
    }
    fs::remove(folder, error);
    return true;
}

}  // namespace

int CKWFile::KWCreateFile(const char* path, unsigned int access, unsigned int /*shareMode*/,
                          unsigned int disposition, unsigned int /*flagsAndAttributes*/) {
    return path && file_.open(path, platform::Access{access}, platform::Disposition{disposition});
}

int CKWFile::Close() {
    file_.close();
    return 1;
}

unsigned int CKWFile::Read(void* buffer, unsigned int byteCount) {
    return static_cast<unsigned int>(file_.read(buffer, byteCount));
}

unsigned int CKWFile::Write(const void* buffer, unsigned int byteCount) {
    return static_cast<unsigned int>(file_.write(buffer, byteCount));
}

int CKWFile::Seek(std::int64_t distance, unsigned int method) {
    return file_.seek(distance, platform::From{method});
}

int CKWFile::GetSize(std::uint32_t* high, std::uint32_t* low) {
    // A size of 5,368,709,120 gives high 1 and low 1,073,741,824. On failure both stay untouched.
    const std::int64_t size = file_.size();
    if (size < 0) return 0;
    *high = static_cast<std::uint32_t>(size >> 32);
    *low = static_cast<std::uint32_t>(size);
    return 1;
}

int CKWFile::DeleteFile(const char* path) {
    std::error_code error;
    // fs::remove would also take an empty folder, hence the check before it. A link to a folder
    // passes, and only the link goes.
    return path && !fs::is_directory(fs::symlink_status(path, error)) && fs::remove(path, error);
}

int CKWFile::GetDiskFreeSpace(const char* folder, std::uint64_t* bytes) {
    std::error_code error;
    const fs::space_info space = fs::space(folder ? folder : "", error);
    if (error) return 0;
    *bytes = space.available;
    return 1;
}

int CKWFile::Stat(const char* path, platform::FileStatus* status) {
    return path && platform::readStatus(path, *status) ? 0 : -1;
}

int CKWFile::RemoveDirectoryTree(const char* folder) {
    // Without a separator at its end, which would follow a link.
    return folder && removeTree((fs::path(folder) / "").parent_path());
}

}  // namespace KW_SOFT_BASE
