#pragma once

#include <unistd.h>

#include <cstdint>

// The one log of the play library and of its demux and mux libraries. Any thread may print. A line goes to
// the debugger output and standard output when asked for, and to the log file once one is set.

namespace Quzon::Infra {

namespace LogLevel {
enum : int { None = 0, Fatal = 1, Error = 2, Warn = 3, Info = 4, Trace = 5, Debug = 6 };
}

// Returns the length of the line, 0 when it was filtered out.
int PrintLogLine(int level, const char* module, const char* file, const char* function, int line,
                 const char* version, const char* format, ...) __attribute__((format(printf, 7, 8)));

// Whether a line of this level can be printed at all: asked before arguments are put together.
bool LogEnabled(int level);

// Each source file names itself once:
//   constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileParser"};
//   QZ_LOG(kLog, LogLevel::Error, "CreateFile Failed. errCode:%d\n", error);
struct LogSource {
    const char* module;  // "VEXOSDK", "MEDIAPARSER" or "STREAMPACKAGE"
    const char* file;
};

}  // namespace Quzon::Infra

// Every message begins with the thread's id; this puts it there.
#define QZ_LOG(source, level, format, ...)                                                              \
    (::Quzon::Infra::LogEnabled(level)                                                                  \
         ? ::Quzon::Infra::PrintLogLine(level, (source).module, (source).file, __func__, __LINE__,      \
                                        "Unknown", " tid:%d, " format, static_cast<int>(::gettid())     \
                                        __VA_OPT__(, ) __VA_ARGS__)                                     \
         : 0)
