/*
 * Crashes on purpose in several ways and checks that the crash handler leaves a dump that leads to
 * the guilty function. Each EXPECT_EXIT installs the handler and crashes in a child process, while
 * the parent then reads the dump beside the program and has addr2line turn its addresses into
 * names. The functions that crash are kept out of line so that they have a frame of their own to
 * be found by. A replaced backtrace_symbols_fd provides the crash within a crash.
 */
#include "desktop/main/CrashHandler.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <latch>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "testkit/Testkit.h"

namespace {

namespace fs = std::filesystem;

// Volatile, so that the compiler has to load the pointer and can't draw conclusions from its being
// null.
int* volatile nowhere = nullptr;
// The undefined behaviour check is off here, as it would step in before the real fault.
[[gnu::noinline, gnu::no_sanitize("undefined")]] void readThroughNull() { *nowhere += 1; }

// Depth starts at 0 and grows, so the exit below 0 isn't taken and the stack runs out. The
// volatile array makes each frame large, and the addition after the call keeps it from becoming a
// loop.
[[gnu::noinline]] int fillTheStack(int depth) {
    volatile char room[1000];
    room[depth % 1000] = 1;
    return depth < 0 ? 0 : fillTheStack(depth + 1) + room[depth % 999];
}

[[gnu::noinline]] void callAbort() { std::abort(); }
[[gnu::noinline]] void loseAnException() { throw std::runtime_error("lost"); }

bool crashAgain = false;

void crashSideBySide() {
    // Holds each thread until all four have come, so that they crash at nearly the same moment.
    std::latch ready(4);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            ready.arrive_and_wait();
            readThroughNull();
        });
}

std::string textOf(const fs::path& path) {
    const auto bytes = testkit::readFile(path);
    return {bytes.begin(), bytes.end()};
}

// What addr2line makes of the places in this program that the dump names.
std::string placesIn(const std::string& dump, const fs::path& program) {
    std::string command = "addr2line -Cfe " + testkit::quoted(program);
    const std::string here = program.string() + "(+";
    // From "/bin/prog(+0x1a2b)" this takes "0x1a2b", the offset within the program. Entries of
    // other libraries don't start with this path and are passed over.
    for (std::size_t at = 0; (at = dump.find(here, at)) != dump.npos;) {
        at += here.size();
        command += " " + dump.substr(at, dump.find(')', at) - at);
    }
    const auto places = testkit::outputOf(command);
    return {places.begin(), places.end()};
}

// One test, since they all write the same file.
TEST(CrashHandler, LeavesTheWayToThePlace) {
    GTEST_FLAG_SET(death_test_style, "fast");  // begun anew, each would look for what those before it left
    const fs::path program = fs::read_symlink("/proc/self/exe"), path = program.string() + ".dmp";
    struct Case {
        const char* place;
        void (*crash)();
    };
    for (const Case& c :
         {Case{"readThroughNull", [] { std::thread(readThroughNull).join(); }},
          Case{"readThroughNull", crashSideBySide}, Case{"fillTheStack", [] { std::exit(fillTheStack(0)); }},
          Case{"callAbort", callAbort},
          Case{"loseAnException", [] { std::thread(loseAnException).join(); }}}) {
        SCOPED_TRACE(c.place);
        // Otherwise the dump of the case before could pass for one of this case.
        fs::remove(path);
        EXPECT_EXIT((InstallCrashHandler(), c.crash()), testing::ExitedWithCode(1), "");
        const std::string dump = textOf(path);
        const std::string places = placesIn(dump, program);
        EXPECT_NE(places.find(c.place), places.npos) << places << dump;
        EXPECT_NE(dump.find("[stack]"), std::string::npos) << "it was cut short";
        EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    }
    // The flag is set in the child, so the parent's copy stays false. The code 23 tells this end
    // from the 1 of a crash that was handled to the end.
    EXPECT_EXIT((crashAgain = true, InstallCrashHandler(), readThroughNull()), testing::ExitedWithCode(23),
                "");
    fs::remove(path);
}

}  // namespace

// Takes the place of the system's, so that a test can crash while a crash is being handled.
extern "C" void backtrace_symbols_fd(void* const* calls, int count, int file) noexcept {
    if (crashAgain) readThroughNull();
    // RTLD_NEXT skips this definition and finds the system's, which does the work in the ordinary
    // cases.
    reinterpret_cast<decltype(&::backtrace_symbols_fd)>(::dlsym(RTLD_NEXT, "backtrace_symbols_fd"))(
        calls, count, file);
}
