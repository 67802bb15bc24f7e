#include "qzplay/Src/Exports/ExportCall.h"

#include <cstdio>
#include <exception>
#include <memory>
#include <new>
#include <optional>

#include "infra/Utils/Path.h"
#include "platform/thread.h"
#include "qzplay/Src/Common/LastError.h"

namespace qzplay {

using namespace Quzon::Infra;

std::string loggedPath(const char* path) noexcept {
    try {
        return path ? pathForLog(path) : "(null)";
    } catch (const std::exception&) {
        return {};
    }
}

void printEntry(const char* function, int level, const char* format, va_list arguments) noexcept {
    if (!LogEnabled(level)) return;
    char text[4096];
    std::vsnprintf(text, sizeof text, format, arguments);
    try {
        PrintLogLine(level, kExportLog.module, kExportLog.file, function, __LINE__, "Unknown",
                     " tid:%d, Enter %s%s\n", static_cast<int>(platform::threadId()), function, text);
    } catch (const std::exception&) {  // the call itself goes on
    }
}

void storeException(const char* function) noexcept {
    int error = VEXO_ERROR_FAILED;
    try {
        try {
            throw;
        } catch (const std::bad_alloc&) {
            error = VEXO_ERROR_MEMORY;
            QZ_LOG(kExportLog, LogLevel::Error, "%s: not enough memory\n", function);
        } catch (const std::exception& thrown) {
            QZ_LOG(kExportLog, LogLevel::Error, "%s: %s\n", function, thrown.what());
        }
    } catch (...) {  // something else, or the log itself
    }
    CKWLastErrorInfo::SetErrorCode(error);
}

// The format takes the thread, the port and a state, or fewer of them.
void PortCallBase::print(int level, const char* format, int state) const noexcept {
    try {
        PrintLogLine(level, kExportLog.module, kExportLog.file, function_, __LINE__, "Unknown", format,
                     static_cast<int>(platform::threadId()), port_, state);
    } catch (const std::exception&) {
    }
}

void PortCallBase::check(bool ok, int error, const char* line) noexcept {
    if (ok || refused_) return;
    refused_ = true;
    CKWLastErrorInfo::SetErrorCode(error);
    if (line) print(LogLevel::Error, line);
}

bool PortCallBase::allowed() const {
    if (!rule_) return true;
    CPortMgr& ports = CPortMgr::GetInstance();
    const int state = ports.GetPortState(port_);
    if ((rule_->allowed & states(state)) != 0) return true;
    if (rule_->graphFirst) ports.GetPlayGraph(port_);
    if (rule_->error != 0) CKWLastErrorInfo::SetErrorCode(rule_->error);
    if (rule_->refusal) print(LogLevel::Error, rule_->refusal, state);
    return false;
}

// A function of the caller's that the port has called can't end what it is called by.
bool PortCallBase::mayEnd(const IPlayGraph& graph) const {
    const int after = rule_ ? rule_->after : PortRule::kSame;
    if (after != PortState::Stopped && after != PortState::Free) return true;
    if (!graph.WaitsForThisThread(after == PortState::Free)) return true;
    CKWLastErrorInfo::SetErrorCode(VEXO_ERROR_STATE);
    print(LogLevel::Error, " tid:%d, not possible inside this callback.port:%d\n");
    return false;
}

void PortCallBase::finish(bool succeeded) const {
    if (!rule_) return;
    const int after = succeeded ? rule_->after : rule_->afterFailure;
    if (after != PortRule::kSame) CPortMgr::GetInstance().SetPortState(port_, after);
    if (!succeeded) {
        if (rule_->failure != 0) CKWLastErrorInfo::SetErrorCode(rule_->failure);
        if (rule_->failureLine) print(LogLevel::Error, rule_->failureLine);
    }
    if (rule_->logsLeaving) QZ_LOG(kExportLog, LogLevel::Info, "Leave %s.port:%d\n", function_, port_);
}

void PortCallBase::run(Turn turn, Operation operation, void* context) const noexcept {
    if (refused_) return;
    if (port_ < 0 || port_ >= CPortMgr::kPorts) return CKWLastErrorInfo::SetErrorCode(VEXO_ERROR_PORT);
    try {
        CPortMgr& ports = CPortMgr::GetInstance();
        std::optional<CKWAutoMutexLock> lock;
        if (turn == Turn::Wait) lock.emplace(ports.GetMutex(port_));
        if (!allowed()) return;
        // Held to the end: a question must outlive a port that is closed meanwhile.
        const std::shared_ptr<IPlayGraph> graph = ports.GetPlayGraph(port_);
        if (!graph) return print(LogLevel::Error, " tid:%d, PlayGraph is null.port:%d\n");
        if (!mayEnd(*graph)) return;
        bool succeeded = false;
        try {
            succeeded = operation(context, *graph);
        } catch (...) {
            storeException(function_);
        }
        finish(succeeded);
    } catch (...) {
        storeException(function_);
    }
}

}  // namespace qzplay
