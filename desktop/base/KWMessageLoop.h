#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "desktop/base/KWTaskQueue.h"
#include "platform/thread.h"

namespace LumaplayBase {

// Makes the loop's thread run its tasks.
class CKWMessageControl {
public:
    virtual ~CKWMessageControl() = default;
    // A worker's thread stays inside until Quit; the GUI thread comes once for each task.
    virtual void Run() = 0;
    // A task was posted. Any thread may call.
    virtual void Wake() = 0;
    // Lets the running task end and drops all others. The GUI loop is told by its own thread.
    virtual void Quit() = 0;
};

// Tasks run one at a time on the loop's thread, in the order in which they were posted.
class CKWMessageLoop {
public:
    // Any thread may post. An empty task is ignored, and so is one that comes when the loop has ended.
    void PostTask(std::shared_ptr<CKWTask> task);

    std::shared_ptr<CKWMessageControl> GetControl() const { return control_; }
    void SetControl(std::shared_ptr<CKWMessageControl> control) { control_ = std::move(control); }
    // What platform::threadId() is on the loop's thread; 0 until it is known.
    std::uint32_t GetThreadId() const { return threadId_; }
    void SetThreadId(std::uint32_t id) { threadId_ = id; }
    // The thread that ends with the loop. The GUI loop has none.
    void SetThreadHandle(std::shared_ptr<platform::Thread> thread) { thread_ = std::move(thread); }
    // Called after Quit: false when the time ran out and the thread still runs.
    bool Join(std::uint32_t milliseconds) { return !thread_ || thread_->join(milliseconds); }

    // Only the control takes tasks from it.
    CKWTaskQueue& queue() { return queue_; }

private:
    CKWTaskQueue queue_;
    std::shared_ptr<CKWMessageControl> control_;  // knows the loop weakly
    std::uint32_t threadId_ = 0;
    std::shared_ptr<platform::Thread> thread_;
};

namespace LoopKind {
enum : int { Gui = 0, Worker = 1 };
}
// A loop of another kind has no control: its tasks wait for ever. GUI loops are made, told to quit and
// destroyed on the GUI thread, while there is an application object.
std::shared_ptr<CKWMessageLoop> CreateMessageLoop(int kind);

// Calls what waits for the user, such as a modal dialog: no other task would run meanwhile. Inside a task of
// the GUI loop the call comes when that task has ended, anywhere else at once. GUI thread only.
void CallOutsideTask(std::function<void()> call);

}  // namespace LumaplayBase
