#include "desktop/vexomodule/RecordExport.h"

#include <filesystem>
#include <system_error>
#include <utility>

#include "desktop/vexomodule/BrokenOff.h"
#include "desktop/vexomodule/ConvertedFiles.h"
#include "desktop/vexomodule/Creators.h"
#include "desktop/vexomodule/UnfinishedFile.h"
#include "platform/thread.h"
#include "qzplay/include/FileReader.h"

namespace VEXO_MODULE {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kReadAtOnce = 1 << 20;

std::unique_ptr<IExportTarget> CreateTarget(EXPORT_FORMAT format) {
    const int recordType = kExportFormats[format].recordType;
    if (recordType == kAsRecorded) return std::make_unique<CUnfinishedFile>();
    return std::make_unique<CConvertedFiles>(CreateVexoSdkWrapper(), recordType);
}

}  // namespace

CRecordExport::CRecordExport(ExportOrder order, std::shared_ptr<IRecordAccess> records,
                             IFileSystemModuleListener& listener)
    : order_(std::move(order)),
      records_(std::move(records)),
      target_(CreateTarget(order_.format)),
      listener_(&listener) {}

bool CRecordExport::Start() {
    platform::Thread thread;  // runs on without this object
    return thread.start([self = shared_from_this()] { self->Run(); });
}

bool CRecordExport::Write() {
    const std::lock_guard lock(mutex_);
    if (!isReady_ || mayWrite_) return false;
    mayWrite_ = true;
    changed_.notify_all();
    return true;
}

void CRecordExport::Stop() {
    stop_.request_stop();
    {
        const std::lock_guard lock(telling_);
        listener_ = nullptr;
    }
    // The thread that writes gives it up by itself, unless it hangs. So may the folder of the target.
    platform::Thread().start([self = shared_from_this()] { self->target_->Discard(); });
}

void CRecordExport::Run() {
    const int result = Export();
    if (result < DOWNLOAD_DONE) target_->GiveUp();
    Tell(result);
}

void CRecordExport::Tell(int value) {
    const std::lock_guard lock(telling_);
    if (listener_) listener_->OnDownloadPercent(order_.index, value);
}

void CRecordExport::TellName() {
    const std::lock_guard lock(telling_);
    if (listener_) listener_->OnDownloadName(order_.index, target_->GetPath());
}

// What it gives after a stop nobody hears.
int CRecordExport::Export() {
    CRecordBytes record(order_.source, [this] { return records_->CreateReader(order_.source); });
    if (order_.mayReplace && !CanReplaceTarget()) return DOWNLOAD_NOT_WRITTEN;
    if (!record.Open()) return WhyNothing(record.IsIncomplete());
    RecordPiece piece;
    if (order_.IsCut()) {
        auto cut = records_->FindCut(order_, stop_.get_token());
        if (cut) piece = std::move(*cut);
        if (!cut || !piece.hasPictures) {
            record.Choose(piece);
            return WhyNothing(!record.IsWhole(stop_.get_token()),
                              piece.isOfSound ? DOWNLOAD_ONLY_SOUND : DOWNLOAD_SKIPPED);
        }
        // What can't be read before the first key frame is missing in it.
        if (piece.isBeginning && !CanReadUpTo(piece.begin)) piece.hasLeadIn = false;
        record.Choose(piece);
    } else {
        piece.begin = record.Position();
        records_->FindLeadIn(order_.source, stop_.get_token(), piece);
        record.Choose(piece);
    }
    return WaitForWrite() ? Copy(record, piece.leadIn) : DOWNLOAD_SKIPPED;
}

bool CRecordExport::CanReadUpTo(std::int64_t position) {
    CRecordBytes record(order_.source, [this] { return records_->CreateReader(order_.source); });
    if (!record.Open()) return false;
    record.Choose({record.Position(), position});
    return record.IsWhole(stop_.get_token());
}

// Looks for the disk: not after a stop, which may have come because it hangs.
int CRecordExport::WhyNothing(bool isIncomplete, DOWNLOAD_RESULT ifWhole) {
    if (stop_.stop_requested()) return DOWNLOAD_SKIPPED;
    if (records_->IsDiskGone(order_.source)) return DOWNLOAD_DISK_GONE;
    return isIncomplete ? DOWNLOAD_UNREADABLE : ifWhole;
}

// The record itself may be a file, and the one that was chosen as the target.
bool CRecordExport::CanReplaceTarget() const {
    std::error_code error;
    const fs::file_status target = fs::status(order_.destination, error);
    return !fs::exists(target) ||
           (fs::is_regular_file(target) && !fs::equivalent(order_.source, order_.destination, error));
}

bool CRecordExport::WaitForWrite() {
    {
        const std::lock_guard lock(mutex_);
        isReady_ = true;
    }
    {
        const std::lock_guard lock(telling_);
        if (listener_) listener_->FileRefDone();
    }
    std::unique_lock lock(mutex_);
    return changed_.wait(lock, stop_.get_token(), [this] { return mayWrite_; });
}

int CRecordExport::Copy(CRecordBytes& record, std::span<const std::uint8_t> leadIn) {
    const std::int64_t whole = record.Left();
    std::vector<std::uint8_t> buffer(kReadAtOnce);
    if (!target_->Create(order_.destination, whole + std::ssize(leadIn))) return target_->WhyNotWritten();
    if (!leadIn.empty() && !target_->Write(leadIn)) return target_->WhyNotWritten();
    for (int told = -1; record.Left() > 0;) {
        const int percent = static_cast<int>((whole - record.Left()) * 100 / whole);
        if (percent != std::exchange(told, percent)) Tell(percent);
        const std::size_t count = record.Read(buffer, stop_.get_token());
        if (count == 0 && !record.IsDiskGone()) return DOWNLOAD_SKIPPED;
        if (count == 0) break;
        if (!target_->Write(std::span(buffer).first(count))) return target_->WhyNotWritten();
    }
    // What a failing disk gave before it went is kept: nobody knows whether it will come back.
    const bool hasAny = record.HasData() || whole == 0;
    const bool isWhole = hasAny && !record.IsIncomplete() && !LacksEnd(record.GetSpan());
    const DOWNLOAD_RESULT nothing = record.IsDiskGone() ? DOWNLOAD_DISK_GONE
                                    : isWhole           ? DOWNLOAD_SKIPPED
                                                        : DOWNLOAD_UNREADABLE;
    if (!record.HasData()) return nothing;
    const DOWNLOAD_RESULT result = target_->Finish(order_.mayReplace && isWhole);
    // The pictures may be what can't be read. Those that are there are encrypted.
    const bool isReadable = isWhole || (!record.IsDiskGone() && record.GetSpan().end != 0);
    if (result == DOWNLOAD_ONLY_ZAV && !isReadable) return nothing;
    if (result >= DOWNLOAD_DONE) TellName();
    if (result < DOWNLOAD_DONE || isWhole) return result;
    return record.IsDiskGone() ? DOWNLOAD_BROKEN_OFF : DOWNLOAD_INCOMPLETE;
}

// Whether the record breaks off before the end of what is saved.
bool CRecordExport::LacksEnd(const ClockSpan& pictures) const {
    constexpr std::uint32_t kLastFrame = 2;  // seconds
    const bool reachesEnd = !order_.IsCut() || order_.end > pictures.end + kLastFrame;
    return reachesEnd && IsBrokenOff(order_.source, *records_->CreateReader(order_.source), pictures);
}

}  // namespace VEXO_MODULE
