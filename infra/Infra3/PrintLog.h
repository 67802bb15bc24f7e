#pragma once

#include <unistd.h>

#include <cstdint>

// The one log of the play library and of its demux and mux libraries. Any thread may print and change the
// settings. A line goes to standard output and, once a path is set, to the log file. With the environment
// variable QZPLAY_DEBUG_OUTPUT set it goes to standard error, too.

namespace Quzon::Infra {

namespace LogLevel {
enum : int { None = 0, Fatal = 1, Error = 2, Warn = 3, Info = 4, Trace = 5, Debug = 6 };
}

// Returns the length of the line, 0 when it was filtered out.
int PrintLogLine(int level, const char* module, const char* file, const char* function, int line,
                 const char* version, const char* format, ...) __attribute__((format(printf, 7, 8)));

// The same line for standard output alone: it never reaches the log file.
int PrintLogConsole(int level, const char* module, const char* file, const char* function, int line,
                    const char* version, const char* format, ...) __attribute__((format(printf, 7, 8)));

// Lines of the base library itself, which names no source.
int PrintLogTrace(const char* format, ...) __attribute__((format(printf, 1, 2)));
int PrintLogInfo(const char* format, ...) __attribute__((format(printf, 1, 2)));
int PrintLogWarn(const char* format, ...) __attribute__((format(printf, 1, 2)));
int PrintLogError(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Whether a line of this level can be printed at all: asked before arguments are put together.
bool LogEnabled(int level);

// Each source file names itself once:
//   constexpr Quzon::Infra::LogSource kLog{"VEXOSDK", "Src\\FileSource\\FileParser"};
//   QZ_LOG(kLog, LogLevel::Error, "CreateFile Failed. errCode:%d\n", error);
struct LogSource {
    const char* module;  // "VEXOSDK", "MEDIAPARSER" or "STREAMPACKAGE"
    const char* file;
};

// Lines above this level are dropped. It starts at Info.
void setLogLevel(int level);

// What stands before each message; all off prints time, level, module, version, thread, file and line.
namespace PrintOption {
enum : unsigned {
    NoTime = 1 << 0,
    NoColors = 1 << 1,
    NoModule = 1 << 2,
    NoLevel = 1 << 3,
    NoThread = 1 << 4,
    NoVersion = 1 << 5,
    Function = 1 << 6,
    NoFile = 1 << 7,
    NoLine = 1 << 8,
    Date = 1 << 9,
    Milliseconds = 1 << 10,
    Structured = 1 << 11,  // labelled fields
    NoLogFile = 1 << 12,
};
}
void setPrintOptions(unsigned options);

// One "logfilter" command: {"-logpath", "/var/log/x.log"}, {"-logsavesetting", "bysize", "20480", "10"}…
// No words, or "-h", print them all.
void setLogFilter(int count, const char* const* words);

// Bytes printed for a module since "-logmodulestatistics on".
std::uint64_t logModuleBytes(const char* module);

}  // namespace Quzon::Infra

// Every message begins with the thread's id; this puts it there.
#define QZ_LOG(source, level, format, ...)                                                         \
    (::Quzon::Infra::LogEnabled(level)                                                             \
         ? ::Quzon::Infra::PrintLogLine(level, (source).module, (source).file, __func__, __LINE__, \
                                        "Unknown", " tid:%d, " format,                             \
                                        static_cast<int>(::gettid()) __VA_OPT__(, ) __VA_ARGS__)   \
         : 0)
// In the demux and mux libraries they repeat their source and line before it.
#define QZ_LOG_PLACE(source, level, format, ...)                                                       \
    (::Quzon::Infra::LogEnabled(level)                                                                 \
         ? ::Quzon::Infra::PrintLogLine(level, (source).module, (source).file, __func__, __LINE__,     \
                                        "Unknown", "[%s:%d] tid:%d, " format, (source).file, __LINE__, \
                                        static_cast<int>(::gettid()) __VA_OPT__(, ) __VA_ARGS__)       \
         : 0)
