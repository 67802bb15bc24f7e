/*
 * Every printing function hands its variadic arguments to print(), which filters by level and
 * module, builds prefix and message in one stack buffer and passes the result to the console and,
 * unless the target is the console alone, to the log file and the byte counters. The settings are
 * one object for the whole process: the switches are atomics read without a lock, while each of
 * the two maps has its own mutex. setLogFilter turns command words into changes of these settings,
 * which hold from the next message on.
 */
#include "infra/Infra3/PrintLog.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "infra/Infra3/LogFile.h"
#include "infra/Infra3/LogPrefix.h"
#include "infra/Utils/PackedTime.h"

namespace Quzon::Infra {
namespace {

// Holds prefix, message and the closing NUL, so at most 8191 characters of a line are printed.
constexpr std::size_t kLineSize = 8192;

// Switching all modules on or off leaves the table as it is, so the next command for a single
// module brings the earlier entries back into force.
enum class Modules : int { None, ByTable, All };

struct Settings {
    std::atomic<int> level = LogLevel::Info;
    std::atomic<Modules> modules = Modules::All;
    std::atomic<unsigned> options = 0;
    std::atomic<bool> counting = false;
    std::atomic<bool> lineStart = true;  // the last message ended its line, so the next one gets a prefix

    std::mutex tableMutex;
    std::map<std::string, bool, std::less<>> table;  // a module that is not in it is on

    std::mutex bytesMutex;
    std::map<std::string, std::uint64_t, std::less<>> bytes;

    LogFile file;
};

// Never destroyed: destructors of other globals may still print.
Settings& settings() {
    static Settings& all = *new Settings;
    return all;
}

// Debug counts as Trace: a message of level 6 becomes 5 and passes a limit of 5, so limits 5 and 6
// let the same messages through.
int effective(int level) { return level == LogLevel::Debug ? LogLevel::Trace : level; }

// The name must not be null, for a string_view is made of it. An empty name can't be switched off
// by the table, only by None, and the lock is taken only when the table decides.
bool moduleOn(std::string_view module) {
    Settings& all = settings();
    if (all.modules != Modules::ByTable || module.empty()) return all.modules != Modules::None;
    std::lock_guard lock(all.tableMutex);
    const auto entry = all.table.find(module);
    return entry == all.table.end() || entry->second;
}

void show(std::string_view line, int level, bool begins, bool ends) {
    // Both answers are found at the first line and kept, so a later change of the environment or
    // of standard output isn't noticed.
    static const bool debugging = std::getenv("QZPLAY_DEBUG_OUTPUT") != nullptr;
    static const bool terminal = ::isatty(STDOUT_FILENO) == 1;
    if (debugging) std::fwrite(line.data(), 1, line.size(), stderr);

    constexpr std::array kColors{"\033[30m", "\033[35m", "\033[31m", "\033[33m", "\033[32m", "\033[37m"};
    // Colour codes go to a terminal alone, so that output sent to a file or a pipe stays plain
    // text.
    const bool colors = terminal && (settings().options & PrintOption::NoColors) == 0;
    // The level is the index, so Error, 2, gives red, and a level outside the array gets no
    // colour. A line printed in pieces is coloured at its first piece and reset at the one that
    // ends it.
    if (colors && begins && level >= 0 && level < static_cast<int>(kColors.size()))
        std::fputs(kColors[level], stdout);
    std::fwrite(line.data(), 1, line.size(), stdout);
    if (colors && ends) std::fputs("\033[0m", stdout);
}

// The sum stops at 4294967295 instead of wrapping: it is formed in 64 bits and then cut. A
// module's first line creates its entry at 0.
void count(const char* module, std::size_t size) {
    constexpr std::uint64_t kMost = 0xFFFFFFFF;
    Settings& all = settings();
    std::lock_guard lock(all.bytesMutex);
    auto& bytes = all.bytes[module];
    bytes = std::min(bytes + size, kMost);
}

enum class Target { Everywhere, ConsoleOnly };

int print(Target target, LogOrigin origin, const char* format, va_list arguments) {
    Settings& all = settings();
    origin.level = effective(origin.level);
    // Filtering comes before the clock and the formatting, so a dropped line costs little and
    // leaves lineStart alone.
    if (origin.level > all.level || !moduleOn(origin.module)) return 0;

    char line[kLineSize];
    // The prefix and the log file get the same moment.
    const SP_TIME now = localNow();
    const bool begins = all.lineStart;
    std::size_t size = begins ? writeLogPrefix(line, sizeof line, all.options, origin, now) : 0;
    // The prefix is shorter than the buffer, so there is room for at least the NUL. The result is
    // the length the whole message would have had, even when it was cut, and negative on an error,
    // which adds nothing.
    const int added = std::vsnprintf(line + size, sizeof line - size, format, arguments);
    size += added > 0 ? static_cast<std::size_t>(added) : 0;
    // An empty message in the middle of a line ends here; line[size - 1] below would lie before
    // the buffer.
    if (size == 0) return 0;
    // With a prefix of 60 and a message of 9000 characters size is 9060 and becomes 8191; the line
    // break then replaces the last character kept, at 8190.
    if (size >= kLineSize) {
        size = kLineSize - 1;
        line[size - 1] = '\n';  // or the next line would be glued to this one
    }
    const bool ends = line[size - 1] == '\n';
    all.lineStart = ends;

    show({line, size}, origin.level, begins, ends);
    if (target == Target::Everywhere) {
        if ((all.options & PrintOption::NoLogFile) == 0) all.file.append({line, size}, now);
        // NoLogFile doesn't stop the counting, but lines for the console alone are never counted.
        if (all.counting) count(origin.module, size);
    }
    return static_cast<int>(size);
}

// Case doesn't matter, and any other word means off.
bool isOn(const char* word) { return ::strcasecmp(word, "on") == 0; }

void printUsage() {
    std::fputs(
        "logfilter command usage:\n"
        "logfilter -loglevel [levelnum](0-no printlevel, 1-fatal, 2-error, 3-warn, 4-info, 5-trace, "
        "6-debug): set log level\n"
        "logfilter -logmodule [modulename] [on/off] #turn module's log on/off\n"
        "logfilter -logmodule [on/off] #turn ALL module's log on/off\n"
        "logfilter -logpath [logpath/] #logger module's log to logpath or cancel logger(by set path to )\n"
        "logfilter -logmodulestatistics  [on/off] #turn ALL module's logstatistics func on/off\n"
        "logfiter -logsize [logsize] #log file max size limited to logsize Kbytes\n"
        "logfiter -logsavesetting bysize [logsize] [maxnumber]#(logsize-log will save as a new file if log's "
        "size reaches to logsize),(maxnumber-total log file)\n"
        "logfiter -logsavesetting byday [on/off] [maxnumber] #(on-log will save as a new file if date "
        "changes),(maxnumber-total log file)\n"
        "logfiter -logsavesetting none #log file save in the old way\n",
        stdout);
}

void setModule(const char* module, bool on) {
    Settings& all = settings();
    std::lock_guard lock(all.tableMutex);
    all.table[module] = on;
    all.modules = Modules::ByTable;
}

// Both are single atomic operations, so two threads that change different options don't undo each
// other's change.
void setOption(unsigned option, bool set) {
    if (set) {
        settings().options |= option;
    } else {
        settings().options &= ~option;
    }
}

// Negative numbers and words that are no number become 0.
int number(const char* word) { return std::max(0, std::atoi(word)); }
// Widened before the multiplication: 4194304 KiB are 4294967296 bytes, one more than 32 bits hold.
std::uint64_t kibibytes(const char* word) { return static_cast<std::uint64_t>(number(word)) * 1024; }

// Reads words[1] at once, so the caller must have checked for two words. A kind with the wrong
// number of words changes nothing.
void setSaving(int count, const char* const* words) {
    LogFile& file = settings().file;
    const std::string_view kind = words[1];
    if (count == 2 && kind == "none") file.keepOne();
    if (count == 4 && kind == "byday") file.rotateByDay(isOn(words[2]), number(words[3]));
    if (count == 4 && kind == "bysize") file.rotateBySize(kibibytes(words[2]), number(words[3]));
}

}  // namespace

// Knows no module, so true is no promise: print() may still drop the line by the table.
bool LogEnabled(int level) {
    return effective(level) <= settings().level && settings().modules != Modules::None;
}

// A macro, because va_start has to stand in the variadic function itself and needs its last named
// parameter, here `format`. The arguments after the target fill a LogOrigin in the order of its
// fields, and those left out keep their defaults.
#define PRINT_ARGUMENTS(target, ...)                                  \
    va_list arguments;                                                \
    va_start(arguments, format);                                      \
    const int size = print(target, {__VA_ARGS__}, format, arguments); \
    va_end(arguments);                                                \
    return size

int PrintLogLine(int level, const char* module, const char* file, const char* function, int line,
                 const char* version, const char* format, ...) {
    PRINT_ARGUMENTS(Target::Everywhere, level, module, file, function, line, version);
}
int PrintLogConsole(int level, const char* module, const char* file, const char* function, int line,
                    const char* version, const char* format, ...) {
    PRINT_ARGUMENTS(Target::ConsoleOnly, level, module, file, function, line, version);
}
// With the level alone given, the module stays "Unknown", and a table entry of that name switches
// these four off.
int PrintLogTrace(const char* format, ...) { PRINT_ARGUMENTS(Target::Everywhere, LogLevel::Trace); }
int PrintLogInfo(const char* format, ...) { PRINT_ARGUMENTS(Target::Everywhere, LogLevel::Info); }
int PrintLogWarn(const char* format, ...) { PRINT_ARGUMENTS(Target::Everywhere, LogLevel::Warn); }
int PrintLogError(const char* format, ...) { PRINT_ARGUMENTS(Target::Everywhere, LogLevel::Error); }
#undef PRINT_ARGUMENTS

void setLogLevel(int level) { settings().level = level; }

// Replaces all bits, also those that commands have set before.
void setPrintOptions(unsigned options) { settings().options = options; }

// Commands that can take more words are handled first; "-logmodule" with two words falls through
// to the switch for all modules. Unknown commands are ignored.
void setLogFilter(int count, const char* const* words) {
    if (count <= 0 || (count == 1 && std::string_view(words[0]) == "-h")) return printUsage();
    Settings& all = settings();
    const std::string_view command = words[0];
    if (command == "-logpath" && count >= 2) return all.file.setPath(words[1]);
    if (command == "-logmodule" && count >= 3) return setModule(words[1], isOn(words[2]));
    if (command == "-logsavesetting" && count >= 2) return setSaving(count, words);
    if (count != 2) return;

    if (command == "-loglevel") setLogLevel(std::atoi(words[1]));
    // Here only "off" switches off; any other word switches all modules on.
    if (command == "-logmodule")
        all.modules = ::strcasecmp(words[1], "off") == 0 ? Modules::None : Modules::All;
    // These options are stored as what to leave out, so "on" clears the bit.
    if (command == "-logtime") setOption(PrintOption::NoTime, !isOn(words[1]));
    if (command == "-logthread") setOption(PrintOption::NoThread, !isOn(words[1]));
    if (command == "-logversion") setOption(PrintOption::NoVersion, !isOn(words[1]));
    if (command == "-logfunction") setOption(PrintOption::Function, isOn(words[1]));
    if (command == "-logsize") all.file.setSizeLimit(kibibytes(words[1]));
    if (command == "-logmodulestatistics") all.counting = isOn(words[1]);
}

// Looks up without adding an entry; a module never counted gives 0.
std::uint64_t logModuleBytes(const char* module) {
    Settings& all = settings();
    std::lock_guard lock(all.bytesMutex);
    const auto entry = all.bytes.find(std::string_view(module));
    return entry == all.bytes.end() ? 0 : entry->second;
}

}  // namespace Quzon::Infra
