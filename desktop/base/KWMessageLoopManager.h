#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <tuple>
#include <type_traits>
#include <utility>

#include "desktop/base/KWMessageLoop.h"

namespace LumaplayBase {

// The loops of the program by their ids. Any thread may call; starting and stopping belong to the GUI thread.
//
// It is never destroyed: threads that could not be stopped may still post while the process ends.
class CKWMessageLoopManager {
public:
    static CKWMessageLoopManager* GetInstance();

    // Takes the place of the loop that had this id; an empty one leaves it free.
    void RegisterLoop(std::shared_ptr<CKWMessageLoop> loop, int id);
    // Empty when there is none.
    std::shared_ptr<CKWMessageLoop> GetLoop(int id);
    // A task for a loop that there isn't is logged and dropped.
    void PostTask(int id, std::shared_ptr<CKWTask> task);

    // Lets each loop end the task that runs, drops all others and joins the threads. False when one still
    // runs after this time: the process must then end by _Exit, which leaves alone what that thread uses.
    bool StopAllLoops(std::uint32_t milliseconds = 10'000);

    // Says on which loop the calling method belongs. Being elsewhere has no consequence.
    static void CheckLoopThread(int /*loopId*/, const char* /*callerName*/, const char* /*message*/) {}

private:
    CKWMessageLoopManager() = default;

    KW_SOFT_BASE::CKWMutex mutex_;
    std::map<int, std::shared_ptr<CKWMessageLoop>> loops_;
};

// Where a task was posted, for its trace.
struct CallSite {
    const char* fileName;
    int line;
    const char* targetName;
    const char* callerName;
};

template <typename T, typename Method, typename... Arguments>
void PostCall(int loopId, const CallSite& site, std::shared_ptr<T> target, Method method,
              Arguments&&... arguments) {
    if (!target) return;
    auto call =
        [object = target.get(), method,
         copies = std::tuple<std::decay_t<Arguments>...>(std::forward<Arguments>(arguments)...)]() mutable {
            std::apply([&](auto&... each) { (object->*method)(each...); }, copies);
        };
    auto task = std::make_shared<CKWConcreteTask<T>>(std::move(call), std::move(target));
    SetTaskInfo(*task, loopId, site.fileName, site.line, site.targetName, site.callerName, 1);
    CKWMessageLoopManager::GetInstance()->PostTask(loopId, std::move(task));
}

}  // namespace LumaplayBase

// Posts a call of a method on an object held by a shared pointer. The task keeps the object and copies of the
// arguments; what a pointer among them points to must live long enough by itself. A call for nobody, such as
// an answer to a listener that is gone, is not posted.
//   KW_POST_TASK(ML_PLAY, playLogic, &CCommonPlayLogic::Task_Stop, page, window);
#define KW_POST_TASK(loopId, target, method, ...)                                                     \
    ::LumaplayBase::PostCall(loopId, {__FILE_NAME__, __LINE__, #method, __PRETTY_FUNCTION__}, target, \
                             method __VA_OPT__(, ) __VA_ARGS__)
