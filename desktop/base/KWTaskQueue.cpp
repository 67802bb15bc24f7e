/*
 * Hands tasks from any thread to the one that runs them, in two stages: Push appends to `pushed_`
 * under the lock, and RunOneTask swaps that whole list into `batch_` once the batch is used up.
 * Only the loop's thread may touch `batch_`, as no lock guards it. After Close, a pushed task is
 * completed without running.
 */
#include "desktop/base/KWTaskQueue.h"

#include <QDebug>
#include <algorithm>
#include <exception>
#include <iterator>
#include <typeinfo>
#include <utility>

namespace LumaplayBase {

using KW_SOFT_BASE::CKWAutoMutexLock;

void CKWTaskQueue::Push(std::shared_ptr<CKWTask> task) {
    {
        const CKWAutoMutexLock lock(mutex_);
        if (!closed_) {
            pushed_.push_back(std::move(task));
            return;
        }
    }
    task->Complete();
}

bool CKWTaskQueue::IsEmpty() {
    const CKWAutoMutexLock lock(mutex_);
    return pushed_.empty();
}

int CKWTaskQueue::RunOneTask() {
    if (batch_.empty()) {
        const CKWAutoMutexLock lock(mutex_);
        batch_.swap(pushed_);
    }
    if (batch_.empty()) return 0;

    // Out of the queue before it runs, so a Close from within the task doesn't count it among the
    // dropped.
    const std::shared_ptr<CKWTask> task = std::move(batch_.front());
    batch_.pop_front();
    const CKWTask& work = *task;
    try {
        task->Run();
    } catch (const std::exception& error) {
        qWarning("a task failed, %s: %s", typeid(work).name(), error.what());
    } catch (...) {
        qWarning("a task failed, %s", typeid(work).name());
    }
    return 1;
}

void CKWTaskQueue::Close() {
    // The batch is older than what is still pushed, so it goes first and the tasks are completed
    // in the order of their posting.
    Tasks dropped = std::exchange(batch_, {});
    {
        const CKWAutoMutexLock lock(mutex_);
        closed_ = true;
        std::ranges::move(pushed_, std::back_inserter(dropped));
        pushed_.clear();
    }
    for (const auto& task : dropped) task->Complete();
}

}  // namespace LumaplayBase
