#include "desktop/main/CrashHandler.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>
#include <unwind.h>

#include <atomic>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <string>
#include <system_error>

#include "infra/Infra3/LogFile.h"
#include "platform/file.h"

namespace {

// The handler may call little: no memory is taken there, and nothing that could be locked is asked.
char dumpPath[4096];
std::atomic<pid_t> crashedThread = 0;

void write(int file, const char* text) {
    if (::write(file, text, std::strlen(text)) < 0) return;  // there is nobody left to tell
}

void writeNumber(int file, std::uintptr_t number) {
    char digits[2 * sizeof number + 1] = {};
    char* first = digits + sizeof digits - 1;
    do *--first = "0123456789abcdef"[number % 16];
    while (number /= 16);
    write(file, "0x");
    write(file, first);
}

void copyTo(int file, const char* path) {
    const int source = ::open(path, O_RDONLY | O_CLOEXEC);
    char buffer[4096];
    for (ssize_t count; (count = ::read(source, buffer, sizeof buffer)) > 0;)
        if (::write(file, buffer, static_cast<std::size_t>(count)) < 0) break;
    ::close(source);
}

struct Calls {
    void* at[100];
    int count = 0;
};

// A call returns to the place behind it, which may be another function's already: one before is its own. Only
// where a signal came is the place itself known.
_Unwind_Reason_Code noteCall(_Unwind_Context* context, void* to) {
    Calls& calls = *static_cast<Calls*>(to);
    int exact = 0;
    const auto place = _Unwind_GetIPInfo(context, &exact);
    calls.at[calls.count++] = reinterpret_cast<void*>(exact ? place : place - 1);
    return calls.count < 100 ? _URC_NO_REASON : _URC_END_OF_STACK;
}

void writeDump(int signal, const void* address) {
    ::unlink(dumpPath);  // whoever made it, the new one belongs to this user
    const int file = ::open(dumpPath, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0) return;
    write(file, "Signal ");
    writeNumber(file, static_cast<std::uintptr_t>(signal));
    write(file, " at address ");
    writeNumber(file, reinterpret_cast<std::uintptr_t>(address));
    write(file,
          "\n\nThe thread was here, last call first. \"addr2line -Cfe FILE OFFSET\" names the place.\n");
    Calls calls;
    _Unwind_Backtrace(noteCall, &calls);
    ::backtrace_symbols_fd(calls.at, calls.count, file);
    write(file, "\nLoaded:\n");
    copyTo(file, "/proc/self/maps");
    ::close(file);
}

void onCrash(int signal, siginfo_t* info, void*) {
    constexpr int kCrashed = 1, kCrashedAgain = 23;
    constexpr unsigned kLongest = 60;  // seconds
    const pid_t self = ::gettid();
    pid_t first = 0;
    if (!crashedThread.compare_exchange_strong(first, self)) {
        if (first == self) ::_exit(kCrashedAgain);
        for (;;) ::pause();  // the first one ends the program when its dump is complete
    }
    ::alarm(kLongest);  // it ends whatever happens here
    writeDump(signal, info->si_addr);
    write(STDERR_FILENO, "Crashed: see ");
    write(STDERR_FILENO, dumpPath);
    write(STDERR_FILENO, "\n");
    ::_exit(kCrashed);
}

}  // namespace

void InstallCrashHandler() {
    namespace fs = std::filesystem;
    std::error_code error;
    const fs::path program = fs::read_symlink("/proc/self/exe", error);
    std::string path = program.string() + ".dmp";
    if (!platform::isAccessible(program.parent_path(), 2)) path = Quzon::Infra::userLogPath(path);
    if (path.size() < sizeof dumpPath) path.copy(dumpPath, path.size());

    Calls calls;
    _Unwind_Backtrace(noteCall, &calls);  // prepares itself the first time

    // This thread can tell even that its stack is full.
    static char stack[65536];
    const stack_t own{stack, 0, sizeof stack};
    ::sigaltstack(&own, nullptr);
    struct sigaction action = {};
    action.sa_sigaction = onCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGSYS})
        ::sigaction(signal, &action, nullptr);
}
