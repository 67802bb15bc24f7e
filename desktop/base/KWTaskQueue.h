#pragma once

#include <deque>
#include <memory>

#include "desktop/base/KWSync.h"
#include "desktop/base/KWTask.h"

namespace LumaplayBase {

// The tasks of one loop, in the order in which they were posted. Any thread pushes; the loop's thread runs
// them and closes the queue in the end.
class CKWTaskQueue {
public:
    ~CKWTaskQueue() { Close(); }

    void Push(std::shared_ptr<CKWTask> task);
    // Whether nothing was pushed since the loop last came for more.
    bool IsEmpty();

    // 0 when there is none. No lock is held while the task runs, so it may push more. What it throws is
    // logged and goes no further.
    int RunOneTask();
    // Lets go of all tasks that wait, and of all that are still pushed, without running them.
    void Close();

private:
    using Tasks = std::deque<std::shared_ptr<CKWTask>>;

    KW_SOFT_BASE::CKWMutex mutex_;
    Tasks pushed_;
    bool closed_ = false;

    Tasks batch_;  // what the loop works off: one lock for all of it
};

}  // namespace LumaplayBase
