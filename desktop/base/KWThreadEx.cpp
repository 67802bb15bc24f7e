/*
 * Starts a thread that notes its id in the loop and then runs the loop until it quits; the
 * thread's own reference keeps the object alive meanwhile.
 */
#include "desktop/base/KWThreadEx.h"

#include "platform/event.h"
#include "platform/thread.h"

namespace LumaplayBase {

std::shared_ptr<CKWThreadEx_Qt> CKWThreadEx_Qt::Create(std::pair<int, int> values) {
    return std::shared_ptr<CKWThreadEx_Qt>(new CKWThreadEx_Qt(CreateMessageLoop(values.first)));
}

int CKWThreadEx_Qt::Start() {
    if (loop_->GetThreadId() != 0) return -1;
    platform::Event running;
    const auto thread = std::make_shared<platform::Thread>();
    const bool started = thread->start([self = shared_from_this(), &running] {
        self->loop_->SetThreadId(platform::threadId());
        running.set();
        self->loop_->GetControl()->Run();
    });
    if (!started) return -1;
    // The thread uses `running` by reference, so this frame must outlast set(). Afterwards the
    // loop knows its thread's id.
    running.wait();
    loop_->SetThreadHandle(thread);
    return 0;
}

}  // namespace LumaplayBase
