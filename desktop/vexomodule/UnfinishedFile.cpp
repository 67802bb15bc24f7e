#include "desktop/vexomodule/UnfinishedFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>

#include "desktop/base/KWFile.h"

namespace VEXO_MODULE {
namespace {

// The system would gather gigabytes and write them when all is done. Here a slow stick gets pieces of this
// size from the beginning on, and never has more than a few seconds of work before it.
constexpr std::int64_t kSyncedAtOnce = 8 << 20;
constexpr std::int64_t kMostAhead = 4 * kSyncedAtOnce;

// No room at all is also what some network drives tell that have plenty: the first byte shows it.
bool HasRoom(const std::string& path, std::int64_t bytes) {
    std::uint64_t room = 0;
    const std::string folder = std::filesystem::path(path).parent_path() / ".";
    KW_SOFT_BASE::CKWFile::GetDiskFreeSpace(folder.c_str(), &room);
    return room == 0 || room >= static_cast<std::uint64_t>(bytes);
}

}  // namespace

bool CUnfinishedFile::Create(const std::string& path, std::int64_t bytes) {
    path_ = path;
    if (!file_.create(path)) return Fail(file_.error());
    if (!file_.content().canReach(bytes)) return Fail(EFBIG);
    return HasRoom(path, bytes) || Fail(ENOSPC);
}

bool CUnfinishedFile::Fail(int error) {
    error_ = error;
    return false;
}

// Where somebody else has written, more bytes show it. One alone may still fit.
DOWNLOAD_RESULT CUnfinishedFile::WhyNotWritten() {
    static constexpr std::array<std::uint8_t, 64 << 10> kMore{};
    platform::File& file = file_.content();
    if (error_ == 0 && !(file.seek(0, platform::From::end) && Write(kMore))) error_ = file.error();
    return VEXO_MODULE::WhyNotWritten(error_);
}

bool CUnfinishedFile::Write(std::span<const std::uint8_t> bytes) {
    platform::File& file = file_.content();
    if (file.write(bytes.data(), bytes.size()) != bytes.size()) return Fail(file.error());
    return SyncUpTo(file.position());
}

bool CUnfinishedFile::SyncUpTo(std::int64_t written) {
    if (written - syncing_ < kSyncedAtOnce) return true;
    const std::int64_t due = std::max(synced_, written - kMostAhead);
    platform::File& file = file_.content();
    if (!file.beginSync(syncing_, written - syncing_) || !file.awaitSync(synced_, due - synced_))
        return Fail(file.error());
    syncing_ = written;
    synced_ = due;
    return true;
}

DOWNLOAD_RESULT CUnfinishedFile::Finish(bool mayReplace) {
    const std::array file{ToFinish()};
    path_ = FinishFiles(file, mayReplace, platform::UnfinishedFile::Wait::forDisk);
    return path_.empty() ? WhyNotFinished(file) : DOWNLOAD_DONE;
}

void CUnfinishedFile::GiveUp() {
    file_.content().close();
    Discard();
}

DOWNLOAD_RESULT WhyNotFinished(std::span<const FileToFinish> files) {
    const auto failed =
        std::ranges::find_if(files, [](const FileToFinish& each) { return each.file->error() != 0; });
    return WhyNotWritten(failed == files.end() ? EIO : failed->file->error());
}

}  // namespace VEXO_MODULE
