#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "desktop/base/FinishFiles.h"
#include "desktop/vexomodule/ExportTarget.h"
#include "platform/unfinishedfile.h"

namespace VEXO_MODULE {

// A large file as a target: slow disks get their work from the beginning on, not all at the end.
class CUnfinishedFile : public IExportTarget {
public:
    bool Create(const std::string& path, std::int64_t bytes) override;
    bool Write(std::span<const std::uint8_t> bytes) override;
    DOWNLOAD_RESULT WhyNotWritten() override;
    DOWNLOAD_RESULT Finish(bool mayReplace) override;
    const std::string& GetPath() const override { return path_; }
    void GiveUp() override;
    void Discard() override { file_.discard(); }

    // For somebody else who writes the file in place of Write: where he finds it until it is finished or
    // given up. The second one is to be called as it grows. False when it can't be kept.
    std::string PathForWriting() { return file_.content().descriptorPath(); }
    bool KeepUp() { return SyncUpTo(file_.content().size()); }
    // He has closed it. The system keeps only so many files open.
    void Complete() { file_.complete(platform::UnfinishedFile::Wait::forDisk); }
    // For somebody else who finishes it.
    FileToFinish ToFinish() { return {&file_, path_}; }

private:
    bool Fail(int error);
    bool SyncUpTo(std::int64_t written);

    platform::UnfinishedFile file_;
    std::string path_;
    int error_ = 0;                          // why it can't be written, an errno value
    std::int64_t syncing_ = 0, synced_ = 0;  // so far
};

// After FinishFiles couldn't give them their names.
DOWNLOAD_RESULT WhyNotFinished(std::span<const FileToFinish> files);

}  // namespace VEXO_MODULE
