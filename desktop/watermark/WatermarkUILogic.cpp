/*
 * Checks the queued tasks one after the other, while the work itself is posted to the ML_WATERMARK
 * loop. StartTask posts the opening of a record, its answer posts the first step, and each answer
 * to a step posts the next one, until Finish tells the result and starts the following task. A
 * task's isStopped flag breaks that chain and silences the listener.
 */
#include "desktop/watermark/WatermarkUILogic.h"

#include <utility>

#include "desktop/base/KWMessageLoopManager.h"

using LumaplayBase::ML_WATERMARK;

std::shared_ptr<CWaterMarkUILogic> CWaterMarkUILogic::CreateInstance(
    std::weak_ptr<IWatermarkListener> listener, std::shared_ptr<VEXO_MODULE::CPlayModule> module) {
    auto instance = std::make_shared<CWaterMarkUILogic>();
    instance->listener_ = std::move(listener);
    // Comes after make_shared, since the logic is given the finished instance.
    instance->logic_ = std::make_shared<CWatermarkLogic>(instance, std::move(module));
    return instance;
}

void CWaterMarkUILogic::AddTask(const std::wstring& path, int row) {
    tasks_.push_back(std::make_shared<CWatermarkTaskInfo>(path, row));
}

void CWaterMarkUILogic::StartTask(std::size_t index) {
    current_ = index;
    percent_ = 0;
    if (index < tasks_.size())
        KW_POST_TASK(ML_WATERMARK, logic_, &CWatermarkLogic::Task_InitWatermark, tasks_[index]);
}

void CWaterMarkUILogic::StopWatermark() {
    // Also true once the last task is finished: current_ then equals tasks_.size().
    if (current_ >= tasks_.size()) return;
    tasks_[current_]->isStopped = true;
    tasks_.clear();
    KW_POST_TASK(ML_WATERMARK, logic_, &CWatermarkLogic::Task_StopWatermark);
}

std::shared_ptr<IWatermarkListener> CWaterMarkUILogic::Listener(const CWatermarkTaskInfo& task) const {
    return task.isStopped ? nullptr : listener_.lock();
}

void CWaterMarkUILogic::Finish(const CWatermarkTaskInfo& task, int code) {
    if (const auto listener = Listener(task)) listener->OnWatermarkResult(task.row, code);
    // Read again after the listener was called, as it may have called StopWatermark. The caller's
    // own pointer keeps the task alive even if tasks_ was cleared.
    if (!task.isStopped) StartTask(current_ + 1);
}

void CWaterMarkUILogic::Task_InitWatermark_Ret(WatermarkTaskPtr task, int isOpen) {
    if (!isOpen) return Finish(*task, WATERMARK_NOT_OPENED);
    if (!task->isStopped) KW_POST_TASK(ML_WATERMARK, logic_, &CWatermarkLogic::Task_Watermark, task);
}

void CWaterMarkUILogic::Task_Watermark_Ret(WatermarkTaskPtr task, int percent) {
    // A negative percent is the end code itself.
    if (percent < 0) return Finish(*task, percent);
    // Answers of 0, 0, 1, 1, 2 tell just 1 and 2, because StartTask sets percent_ to 0.
    if (std::exchange(percent_, percent) != percent)
        if (const auto listener = Listener(*task)) listener->OnWatermarkProgress(task->row, percent);
    if (percent == 100) return Finish(*task, WATERMARK_DONE);
    if (!task->isStopped) KW_POST_TASK(ML_WATERMARK, logic_, &CWatermarkLogic::Task_Watermark, task);
}

void CWaterMarkUILogic::Task_WaterMarkText(WatermarkTaskPtr task, std::wstring text) {
    if (const auto listener = Listener(*task)) listener->OnWatermarkText(task->row, text);
}

void CWaterMarkUILogic::Task_WaterError(WatermarkTaskPtr task, std::vector<WatermarkFinding> findings) {
    if (const auto listener = Listener(*task))
        for (const WatermarkFinding& finding : findings) listener->OnWatermarkError(task->row, finding);
}
