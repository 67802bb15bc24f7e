#include "desktop/vexomodule/UnfinishedFile.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include "desktop/base/KWFile.h"

namespace VEXO_MODULE {
namespace {

namespace fs = std::filesystem;

// The system would gather gigabytes and write them when all is done. Here a slow stick gets pieces of this
// size from the beginning on, and never has more than a few seconds of work before it.
constexpr std::int64_t kSyncedAtOnce = 8 << 20;
constexpr std::int64_t kMostAhead = 4 * kSyncedAtOnce;

std::string FolderOf(const std::string& path) {
    const std::string folder = fs::path(path).parent_path();
    return folder.empty() ? "." : folder;
}

// No room at all is also what some network drives tell that have plenty: the first byte shows it.
bool HasRoom(const std::string& folder, std::int64_t bytes) {
    std::uint64_t room = 0;
    KW_SOFT_BASE::CKWFile::GetDiskFreeSpace(folder.c_str(), &room);
    return room == 0 || room >= static_cast<std::uint64_t>(bytes);
}

}  // namespace

bool CUnfinishedFile::Create(const std::string& path, std::int64_t bytes) {
    if (!HasRoom(FolderOf(path), bytes)) return false;
    const std::lock_guard lock(mutex_);
    path_ = path;
    return !isDiscarded_ && CreateBeside(path);
}

// Others may be writing to the same place.
bool CUnfinishedFile::CreateBeside(const std::string& path) {
    std::string name = path + ".part";
    for (int next = 2; !file_.open(name, platform::Access::write, platform::Disposition::createNew); ++next) {
        if (file_.error() != EEXIST) return false;
        name = path + ".part" + std::to_string(next);
    }
    unfinished_ = name;
    return true;
}

bool CUnfinishedFile::Write(std::span<const std::uint8_t> bytes) {
    return file_.write(bytes.data(), bytes.size()) == bytes.size() && SyncUpTo(file_.position());
}

bool CUnfinishedFile::SyncUpTo(std::int64_t written) {
    if (written - syncing_ < kSyncedAtOnce) return true;
    const std::int64_t due = std::max(synced_, written - kMostAhead);
    if (!file_.beginSync(syncing_, written - syncing_) || !file_.awaitSync(synced_, due - synced_))
        return false;
    syncing_ = written;
    synced_ = due;
    return true;
}

DOWNLOAD_RESULT CUnfinishedFile::Finish() {
    const bool isThere = file_.sync() && file_.close() && TakeName() && platform::syncFolder(FolderOf(path_));
    return isThere ? DOWNLOAD_DONE : DOWNLOAD_NOT_WRITTEN;
}

bool CUnfinishedFile::TakeName() {
    const std::lock_guard lock(mutex_);
    std::error_code error;
    if (unfinished_.empty()) return false;
    fs::rename(unfinished_, path_, error);
    if (error) return false;
    unfinished_.clear();
    return true;
}

void CUnfinishedFile::GiveUp() {
    file_.close();
    Discard();
}

void CUnfinishedFile::Discard() {
    const std::lock_guard lock(mutex_);
    std::error_code error;  // where it can't be removed nothing else can be done, either
    isDiscarded_ = true;
    if (!unfinished_.empty()) fs::remove(unfinished_, error);
    unfinished_.clear();
}

}  // namespace VEXO_MODULE
