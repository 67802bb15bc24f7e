/*
 * Keeps the loops in a map under one mutex, and finds, feeds and stops them by id. The mutex
 * guards only the map: posting, quitting and joining work on shared pointers copied out of it, so
 * tasks can use the manager meanwhile.
 */
#include "desktop/base/KWMessageLoopManager.h"

#include <QDebug>
#include <algorithm>

#include "platform/clock.h"

namespace LumaplayBase {

using KW_SOFT_BASE::CKWAutoMutexLock;

CKWMessageLoopManager* CKWMessageLoopManager::GetInstance() {
    static auto* const manager = new CKWMessageLoopManager;
    return manager;
}

void CKWMessageLoopManager::RegisterLoop(std::shared_ptr<CKWMessageLoop> loop, int id) {
    const CKWAutoMutexLock lock(mutex_);
    // After the swap the parameter holds the former loop, which is let go only after the mutex is
    // free.
    loops_[id].swap(loop);
    // No empty pointer stays in the map, so StopAllLoops can use each loop unchecked.
    if (!loops_[id]) loops_.erase(id);
}

std::shared_ptr<CKWMessageLoop> CKWMessageLoopManager::GetLoop(int id) {
    const CKWAutoMutexLock lock(mutex_);
    const auto found = loops_.find(id);
    return found == loops_.end() ? nullptr : found->second;
}

void CKWMessageLoopManager::PostTask(int id, std::shared_ptr<CKWTask> task) {
    if (const auto loop = GetLoop(id)) {
        loop->PostTask(std::move(task));
        return;
    }
    qWarning("there is no loop %d: a task is dropped", id);
    if (task) task->Complete();
}

bool CKWMessageLoopManager::StopAllLoops(std::uint32_t milliseconds) {
    const auto loops = [this] {
        const CKWAutoMutexLock lock(mutex_);
        return loops_;
    }();
    // The GUI loop comes first: a worker may be waiting for a task there.
    for (const auto& [id, loop] : loops) {
        if (const auto control = loop->GetControl()) control->Quit();
    }
    // One deadline for all: if the first join takes 4,000 of 10,000 ms, the next gets 6,000. Once
    // it has passed, the rest are joined with 0.
    const std::int64_t end = platform::milliseconds() + milliseconds;
    bool ended = true;
    for (const auto& [id, loop] : loops) {
        const auto left = std::max<std::int64_t>(end - platform::milliseconds(), 0);
        if (loop->Join(static_cast<std::uint32_t>(left))) continue;
        qWarning("loop %d still runs", id);
        ended = false;
    }
    return ended;
}

}  // namespace LumaplayBase
