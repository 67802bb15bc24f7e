#pragma once

#include "platform/thread.h"

namespace qzplay {

// platform::Thread for callers that go by numbers.
class CKWThread {
public:
    using Routine = unsigned int (*)(void* argument);

    virtual ~CKWThread() = default;

    // 1 also when a thread is still registered here: nothing is started then. Every thread gets the system's
    // own stack size and runs at once, so the two numbers must be 0.
    int CreateThread(unsigned int stackSize, Routine routine, void* argument, unsigned int creationFlags,
                     unsigned int* threadId) {
        if (thread_.started()) return 1;
        if (stackSize != 0 || creationFlags != 0 || !routine) return 0;
        if (!thread_.start([routine, argument] { routine(argument); })) return 0;
        if (threadId) *threadId = thread_.id();
        return 1;
    }
    // A platform::WaitResult: after TimedOut the thread can be joined again, Failed says that there is none.
    int Join(unsigned int milliseconds) {
        if (!thread_.started()) return platform::WaitResult::Failed;
        return thread_.join(milliseconds) ? platform::WaitResult::Signalled : platform::WaitResult::TimedOut;
    }
    // Always 0, refused: a thread that is stopped from outside keeps its locks for ever. Ask it to stop.
    int Terminate(unsigned int /*exitCode*/) { return 0; }

private:
    platform::Thread thread_;
};

}  // namespace qzplay
