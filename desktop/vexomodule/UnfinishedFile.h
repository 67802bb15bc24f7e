#pragma once

#include <cstdint>
#include <mutex>
#include <span>
#include <string>

#include "desktop/vexomodule/ExportTarget.h"
#include "platform/file.h"

namespace VEXO_MODULE {

// A file that takes its name only when it is complete. What is given up leaves nothing behind, and an older
// file of that name stays as it was.
//
// One thread writes. Any other may discard the file, also while the writer waits for a slow disk.
class CUnfinishedFile : public IExportTarget {
public:
    CUnfinishedFile() = default;
    CUnfinishedFile(const CUnfinishedFile&) = delete;
    CUnfinishedFile& operator=(const CUnfinishedFile&) = delete;
    ~CUnfinishedFile() override { CUnfinishedFile::Discard(); }

    bool Create(const std::string& path, std::int64_t bytes) override;
    bool Write(std::span<const std::uint8_t> bytes) override;
    DOWNLOAD_RESULT Finish() override;
    void GiveUp() override;
    void Discard() override;

    // For somebody else who writes the file in place of Write: where he finds it until it is finished or
    // given up. The second one is to be called as it grows. False when it can't be kept.
    std::string PathForWriting() const { return file_.descriptorPath(); }
    bool KeepUp() { return SyncUpTo(file_.size()); }

private:
    bool CreateBeside(const std::string& path);
    bool SyncUpTo(std::int64_t written);
    bool TakeName();

    // Of the writer.
    platform::File file_;
    std::string path_;
    std::int64_t syncing_ = 0, synced_ = 0;  // so far

    // Also held while the file gets a name or loses it, so that a discarded one never comes back. That moves
    // no data.
    std::mutex mutex_;
    bool isDiscarded_ = false;
    std::string unfinished_;  // empty when there is nothing to remove
};

}  // namespace VEXO_MODULE
