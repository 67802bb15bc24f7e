#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "desktop/vexomodule/ExportTarget.h"
#include "desktop/vexomodule/FileSystemModule.h"
#include "desktop/vexomodule/RecordBytes.h"

namespace VEXO_MODULE {

// What CFileSystemModule::RecordDownloadStartEx is asked for.
struct ExportOrder {
    int index = 0;
    std::string source{}, destination{};
    std::uint32_t start = 0, end = 0;
    std::vector<std::uint8_t> refValue{};
    EXPORT_FORMAT format = EXPORT_ZAV;
    bool mayReplace = false;

    bool IsCut() const { return start != 0 || end != 0; }
};

// How exports get at records. Several threads may call at once.
class IRecordAccess {
public:
    virtual ~IRecordAccess() = default;
    virtual std::shared_ptr<qzplay::IFileImpl> CreateReader(const std::string& path) = 0;
    // Whether this record can't be read because its disk isn't there any more.
    virtual bool IsDiskGone(const std::string& path) = 0;
    // The piece from the last key frame at or before the start to the first one after the second of the end.
    // Nothing when the record can't be searched. With what it needs to be played without the rest.
    virtual std::optional<RecordPiece> FindCut(const ExportOrder& order, const std::stop_token& stop) = 0;
    // The same needs of a whole record, whose piece begins with its frames: recorders go on in a new one in
    // the middle of a stream.
    virtual void FindLeadIn(const std::string& /*path*/, const std::stop_token& /*stop*/,
                            RecordPiece& /*piece*/) {}
};

// One export, on a thread of its own. That thread may hang in a disk that doesn't answer: a stop leaves it
// behind, and it ends without a word when the disk lets it go.
class CRecordExport : public std::enable_shared_from_this<CRecordExport> {
public:
    CRecordExport(ExportOrder order, std::shared_ptr<IRecordAccess> records,
                  IFileSystemModuleListener& listener);

    // False when the system has no thread to give.
    bool Start();
    // False before FileRefDone was told, and when it writes already.
    bool Write();
    // Waits for nothing but a call to the listener that has begun. None comes afterwards.
    void Stop();

private:
    void Run();
    int Export();
    int WhyNothing(bool isIncomplete, DOWNLOAD_RESULT ifWhole = DOWNLOAD_SKIPPED);
    bool CanReadUpTo(std::int64_t position);
    bool CanReplaceTarget() const;
    bool WaitForWrite();
    int Copy(CRecordBytes& record, std::span<const std::uint8_t> leadIn);
    bool LacksEnd(const ClockSpan& pictures) const;
    void Tell(int value);
    void TellName();

    const ExportOrder order_;
    const std::shared_ptr<IRecordAccess> records_;
    const std::unique_ptr<IExportTarget> target_;
    std::stop_source stop_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool isReady_ = false, mayWrite_ = false;

    std::mutex telling_;  // held during each call to the listener: so a stop waits for its end
    IFileSystemModuleListener* listener_;
};

}  // namespace VEXO_MODULE
