#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "desktop/base/KWSync.h"

// All work between the parts of the program travels as tasks: a call that is posted to a loop and runs once,
// on that loop's thread.

namespace LumaplayBase {

// The loops. ML_TEST is a name that tasks may carry; nothing runs there. ML_EXPORT saves pictures into
// folders that may hang, ML_INDEX what nobody waits for.
enum : int {
    ML_MAIN = 1,
    ML_HELPER = 2,
    ML_PLAY = 3,
    ML_WATERMARK = 4,
    ML_TEST = 5,
    ML_EXPORT = 6,
    ML_INDEX = 7,
};

// Where a task comes from, which is known only while tasks are traced, and who waits for its end. Its poster
// fills it; from then on it belongs to the loop's thread.
class CTaskBase {
public:
    CTaskBase();
    CTaskBase(const CTaskBase&) = delete;
    CTaskBase& operator=(const CTaskBase&) = delete;
    virtual ~CTaskBase();

    const std::string& GetFileName() const { return fileName_; }
    void SetFileName(std::string name) { fileName_ = std::move(name); }
    int GetLine() const { return line_; }
    void SetLine(int line) { line_ = line; }
    const std::string& GetTargetName() const { return targetName_; }
    void SetTargetName(std::string name) { targetName_ = std::move(name); }
    const std::string& GetCallerName() const { return callerName_; }
    void SetCallerName(std::string name) { callerName_ = std::move(name); }
    const char* GetLoopName() const;
    void SetLoopId(int id) { loopId_ = id; }
    int GetLogLevel() const { return logLevel_; }
    void SetLogLevel(int level) { logLevel_ = level; }
    // Microseconds of platform::microseconds().
    std::int64_t GetCreateTime() const { return createTime_; }

    // Is set once: when the task has run, also when it failed, or when it was posted and dropped.
    void SetEvent(std::shared_ptr<KW_SOFT_BASE::CKWEvent> completed) { completed_ = std::move(completed); }
    // For whoever drops a task: the one who waits for it learns it.
    void Complete();

protected:
    // 1. What the call throws comes through.
    int Execute(const std::function<void()>& call);

private:
    std::string fileName_;
    std::string targetName_;
    std::string callerName_;
    int line_ = 0;
    int loopId_ = 0;
    int logLevel_ = 0;
    std::int64_t createTime_;
    std::shared_ptr<KW_SOFT_BASE::CKWEvent> completed_;
};

class CKWTask : public CTaskBase {
public:
    virtual int Run() = 0;
};

// A call on an object of class T, which stays alive until the task is gone. Calls without an object use int.
template <typename T>
class CKWConcreteTask : public CKWTask {
public:
    explicit CKWConcreteTask(std::function<void()> call, std::shared_ptr<T> target = nullptr)
        : target_(std::move(target)), call_(std::move(call)) {}

    int Run() override { return Execute(call_); }

private:
    std::shared_ptr<T> target_;
    std::function<void()> call_;
};

// The trace of tasks goes to standard error. It is off, and the program never turns it on. Level 1 shows
// posts and how long tasks run, level 2 also how long they wait and when they go; tasks of a higher level are
// left out.
void SetTaskTrace(bool on);
void SetTaskLogLevel(int level);

// Tells the trace who posts a task. 0 when the trace is off: the task is then left as it is.
int SetTaskInfo(CKWTask& task, int loopId, const char* fileName, int line, const char* targetName,
                const char* callerName, int logLevel);

}  // namespace LumaplayBase
