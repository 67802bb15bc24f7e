/*
 * Runs a list of exports through the play logic one at a time, by tasks posted to the play loop.
 * Start posts the first download, OnReady sets it going, and a value that is negative or has
 * reached DOWNLOAD_DONE makes OnPercent ask for the stop. Only the answer to a stop, in OnStopped,
 * moves on to the next file or empties the list, which is what ends the batch.
 */
#include "desktop/playback/ExportBatch.h"

#include <utility>

#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/playmanager/CommonPlayLogic.h"

using namespace LumaplayBase;
using namespace VEXO_MODULE;

void CExportBatch::Start(std::vector<File> files, int format) {
    files_ = std::move(files);
    format_ = format;
    index_ = 0;
    isCancelled_ = false;
    if (IsRunning()) Export();
}

void CExportBatch::Export() {
    const File& file = files_[static_cast<std::size_t>(index_)];
    result_ = 0;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_DownloadRecord, PAGE_MAIN, file.target,
                 file.source, file.start, file.end, format_, index_, file.mayReplace);
}

void CExportBatch::Stop() {
    if (!IsRunning()) return;
    isCancelled_ = true;
    StopExport();
}

// Once for each file, so that there is never more than one answer on its way.
void CExportBatch::StopExport() {
    if (std::exchange(isStopping_, true)) return;
    KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_StopDownload, PAGE_MAIN);
}

void CExportBatch::OnReady() {
    if (IsRunning() && !isStopping_)
        KW_POST_TASK(ML_PLAY, playLogic_, &CCommonPlayLogic::Task_DoDownload, PAGE_MAIN);
}

void CExportBatch::OnPercent(int value) {
    result_ = value;
    if (value < 0 || value >= DOWNLOAD_DONE) StopExport();
}

bool CExportBatch::OnStopped() {
    if (!std::exchange(isStopping_, false)) return false;
    const bool goesOn = !isCancelled_ && !EndsBatch(result_);
    if (goesOn && index_ + 1 < std::ssize(files_)) {
        ++index_;
        Export();
        return false;
    }
    // result_ stays as it is, so IsDiskGone can still answer for the batch that has just ended.
    files_.clear();
    return true;
}

bool CExportBatch::IsDiskGone() const { return VEXO_MODULE::IsDiskGone(result_); }
