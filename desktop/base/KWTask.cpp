/*
 * Runs the call of a task, releases whoever waits for its end and, while the trace is on, reports
 * on standard error. SetTaskInfo labels a task for the trace, Execute runs and times it, and
 * Complete signals the event. The switch and the level of the trace are global atomics that the
 * tasks of all threads share.
 */
#include "desktop/base/KWTask.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "platform/clock.h"

namespace LumaplayBase {
namespace {

struct {
    std::atomic<bool> on = false;
    std::atomic<int> level = 1;
} trace;

// `shownFrom` is the level at which lines of this kind begin.
bool traced(const CTaskBase& task, int shownFrom) {
    // Read once, so that both comparisons see the same level. At trace level 1 a task of log level
    // 2 prints nothing, and one of log level 0 shows its run time but not its destruction.
    const int level = trace.level;
    return trace.on && level >= shownFrom && level >= task.GetLogLevel();
}

// Longer lines are cut.
template <std::size_t Length>
__attribute__((format(printf, 4, 5))) void print(const CTaskBase& task, const char* what, const char* cost,
                                                 const char* format, ...) {
    char line[Length];
    // The precisions bound name, label and cost, so this prefix fits into the smallest buffer in
    // use, 256. If `used` exceeded Length, the size left below would wrap around.
    int used = std::snprintf(line, Length, "[TaskInfo--%p]--|【%-15.15s】|【%-15.15s】|%13.13s|",
                             static_cast<const void*>(&task), task.GetLoopName(), what, cost);
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line + used, Length - static_cast<std::size_t>(used), format, arguments);
    va_end(arguments);
    std::fputs(line, stderr);
}

void printCost(const CTaskBase& task, const char* what, std::int64_t microseconds) {
    char cost[32];
    std::snprintf(cost, sizeof cost, "%.2f ms", static_cast<double>(microseconds) / 1000);
    print<512>(task, what, cost, "<%s>.\n", task.GetTargetName().c_str());
}

}  // namespace

CTaskBase::CTaskBase() : createTime_(platform::microseconds()) {}

CTaskBase::~CTaskBase() {
    if (traced(*this, 2)) print<512>(*this, "Destroy", "", "<%s>.\n", targetName_.c_str());
}

const char* CTaskBase::GetLoopName() const {
    static constexpr const char* names[] = {"ML_MAIN", "ML_HELPER", "ML_PLAY", "ML_WATERMARK",
                                            "ML_TEST", "ML_EXPORT", "ML_INDEX"};
    // Ids begin at 1: ML_PLAY, 3, reads entry 2. A task that SetTaskInfo left alone has id 0 and
    // is UNKNOWN.
    return loopId_ >= ML_MAIN && loopId_ <= ML_INDEX ? names[loopId_ - ML_MAIN] : "UNKNOWN";
}

void CTaskBase::Complete() {
    // Emptied before the signal, so a second call finds nothing to set.
    if (const auto completed = std::exchange(completed_, nullptr)) completed->Set();
}

int CTaskBase::Execute(const std::function<void()>& call) {
    const std::int64_t start = platform::microseconds();
    {
        // The destructor signals also when the call throws; the exception then skips the cost
        // lines below.
        struct Completion {
            CTaskBase& task;
            ~Completion() { task.Complete(); }
        } const completion{*this};
        call();
    }
    const std::int64_t end = platform::microseconds();
    if (traced(*this, 2)) printCost(*this, "Queue Cost", start - createTime_);
    if (traced(*this, 1)) printCost(*this, "Execute Cost", end - start);
    return 1;
}

void SetTaskTrace(bool on) { trace.on = on; }

void SetTaskLogLevel(int level) { trace.level = level; }

int SetTaskInfo(CKWTask& task, int loopId, const char* fileName, int line, const char* targetName,
                const char* callerName, int logLevel) {
    if (!trace.on) return 0;
    task.SetFileName(fileName);
    task.SetLine(line);
    task.SetTargetName(targetName);
    task.SetCallerName(callerName);
    task.SetLoopId(loopId);
    task.SetLogLevel(logLevel);
    if (traced(task, 1)) {
        print<256>(task, "PostMessage", "", "<%s> called by <%s> at file %s, line %d.\n", targetName,
                   callerName, fileName, line);
    }
    return 1;
}

}  // namespace LumaplayBase
