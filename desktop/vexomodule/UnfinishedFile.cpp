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
    if (!file_.create(path)) return false;
    isTooLarge_ = !file_.content().canReach(bytes);
    return !isTooLarge_ && HasRoom(path, bytes);
}

// One byte more shows it: somebody else may have written the others.
DOWNLOAD_RESULT CUnfinishedFile::WhyNotWritten() {
    platform::File& file = file_.content();
    const std::uint8_t byte = 0;
    if (!isTooLarge_ && file.seek(0, platform::From::end) && file.write(&byte, 1) == 0)
        isTooLarge_ = file.error() == EFBIG;
    return isTooLarge_ ? DOWNLOAD_TOO_LARGE : DOWNLOAD_NOT_WRITTEN;
}

bool CUnfinishedFile::Write(std::span<const std::uint8_t> bytes) {
    platform::File& file = file_.content();
    return file.write(bytes.data(), bytes.size()) == bytes.size() && SyncUpTo(file.position());
}

bool CUnfinishedFile::SyncUpTo(std::int64_t written) {
    if (written - syncing_ < kSyncedAtOnce) return true;
    const std::int64_t due = std::max(synced_, written - kMostAhead);
    platform::File& file = file_.content();
    if (!file.beginSync(syncing_, written - syncing_) || !file.awaitSync(synced_, due - synced_))
        return false;
    syncing_ = written;
    synced_ = due;
    return true;
}

DOWNLOAD_RESULT CUnfinishedFile::Finish(bool mayReplace) {
    path_ = FinishFiles(std::array{ToFinish()}, mayReplace, platform::UnfinishedFile::Wait::forDisk);
    return path_.empty() ? DOWNLOAD_NOT_WRITTEN : DOWNLOAD_DONE;
}

void CUnfinishedFile::GiveUp() {
    file_.content().close();
    Discard();
}

}  // namespace VEXO_MODULE
