/*
 * Carries out the requests of the slice preview on the players and posts the results back.
 * Task_LoadFile keeps the path and opens the record, Task_SaveRef then takes the finished index
 * out of its player, and Task_Preview gives path and index to each slice. So the three have to run
 * in this order, and the index stays until Task_CloseFiles closes the record itself.
 */
#include "desktop/slicepreview/SlicePreviewPlayLogic.h"

#include <QtDebug>
#include <new>
#include <utility>

#include "desktop/base/IndexFile.h"
#include "desktop/base/KWMessageLoopManager.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/playmanager/SnapshotFile.h"
#include "desktop/slicepreview/SlicePreviewUILogic.h"

using Answers = CSlicePreviewUILogic;

CSlicePreviewPlayLogic::CSlicePreviewPlayLogic(std::shared_ptr<VEXO_MODULE::CPlayModule> module)
    : manager_(std::make_shared<CPlayManager>(std::move(module))) {}

template <typename Method, typename... Arguments>
void CSlicePreviewPlayLogic::Answer(Method method, Arguments... arguments) const {
    KW_POST_TASK(LumaplayBase::ML_MAIN, listener_.lock(), method, arguments...);
}

// Memory that runs out is reported as Task_NotEnoughRomAssigned instead of leaving the task as an
// exception. An answer that the work had not posted by then doesn't come.
template <typename Work>
void CSlicePreviewPlayLogic::WithIndex(Work work) {
    try {
        work();
    } catch (const std::bad_alloc&) {
        Answer(&Answers::Task_NotEnoughRomAssigned);
    }
}

PlayHandle CSlicePreviewPlayLogic::CreatePlayer() {
    const PlayHandle player = manager_->CreatePlayObject();
    manager_->SetRenderToken(player, listener_);
    return player;
}

void CSlicePreviewPlayLogic::Task_LoadFile(PlayHandle record, std::wstring path) {
    record_ = record;
    path_ = std::move(path);
    WithIndex([&] {
        if (CPlayManager::Bytes index; LoadIndexFile(path_, &index) && !index.empty())
            manager_->SetRefValue(record, index);
        Answer(&Answers::Task_OnLoadFileSuccess, record,
               manager_->Open(record, 0, KW_SOFT_BASE::ToUtf8(path_)));
    });
}

void CSlicePreviewPlayLogic::Task_SaveRef(PlayHandle record) {
    WithIndex([&] {
        index_ = manager_->GetRefValue(record);
        const bool isThere = !index_.empty();
        // Only an empty index is a failure. The answer goes out before the file is written, and a
        // failed write isn't reported, because the slices use the copy in memory.
        Answer(&Answers::Task_SaveIndexRet, record, int{isThere});
        if (isThere && !LoadIndexFile(path_)) SaveIndexFile(index_.data(), index_.size(), path_);
    });
}

// The slice pauses before it seeks: so it can't run past the picture, however late the GUI thread hears of
// it.
void CSlicePreviewPlayLogic::Task_Preview(PlayHandle slice, int window, std::uint32_t time) {
    WithIndex([&] {
        // Each step runs only if the one before succeeded. What was opened by then stays open
        // until Task_CloseFiles.
        const int result = manager_->SetRefValue(slice, index_) &&
                           manager_->Open(slice, window, KW_SOFT_BASE::ToUtf8(path_)) &&
                           manager_->Play(slice, window) && manager_->Pause(slice) &&
                           manager_->SeekByTimeAccurate(slice, time);
        Answer(&Answers::Task_PreviewRet, slice, result);
    });
}

void CSlicePreviewPlayLogic::Task_Pause(std::vector<PlayHandle> slices, int resume) {
    for (const PlayHandle slice : slices) manager_->PauseResume(slice, !resume);
}

void CSlicePreviewPlayLogic::Task_SnapPicture(PlayHandle slice, std::wstring path,
                                              VEXO_MODULE::PM_IMAGE_TYPE type) {
    // The callback holds its own copy of the weak listener and not this object, so it doesn't
    // depend on how long this object lives.
    SaveSnapshot(std::move(path), manager_->CatchPicture(slice, type), [listener = listener_](int result) {
        KW_POST_TASK(LumaplayBase::ML_MAIN, listener.lock(), &Answers::Task_SnapPictureRet, result);
    });
}

void CSlicePreviewPlayLogic::Task_FileEnd(PlayHandle slice, int count, int number) {
    // For a record of 3600 seconds, slice 1 of 4 goes on 900 seconds after the start. The share is
    // one of the whole file, not of the chosen range. count has to be above 0.
    const std::uint32_t start = manager_->GetFileStartTime(slice);
    const std::uint64_t length = manager_->GetFileEndTime(slice) - start;
    const auto share = length * static_cast<std::uint64_t>(number) / static_cast<std::uint64_t>(count);
    manager_->SeekByTime(slice, start + static_cast<std::uint32_t>(share));
}

void CSlicePreviewPlayLogic::Task_CloseFiles(PlayHandle player) {
    qDebug("++++  CSlicePreviewPlayLogic::Task_CloseFiles, Stop, Handle:%0zx",
           static_cast<std::size_t>(player));
    const bool wasOpen = manager_->IsOpened(player);
    manager_->Stop(player);
    // A player that never opened its file counts as closed.
    const int result = !wasOpen || manager_->Close(player);
    manager_->DestroyPlayObject(player);
    if (player == record_) index_ = {};
    qDebug("++++  CSlicePreviewPlayLogic::Task_CloseFiles, Close Over, Handle:%0zx",
           static_cast<std::size_t>(player));
    Answer(&Answers::Task_CloseFilesRet, player, result);
}
