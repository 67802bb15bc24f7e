// The shared library as a file: what it exports, and what happens when it is loaded.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstddef>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <set>
#include <sstream>
#include <string>

#include "infra/Records/DiskRecord.h"
#include "qzplay/include/vexo.h"
#include "testkit/Testkit.h"

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

// A file that can't be opened gives an empty text and no failure, so a caller has to notice
// missing content itself.
std::string readText(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// Gives the first group of each match, so a pattern needs a pair of parentheses. Being a set, the
// result holds a name once however often it matches, which lets callers compare lists from
// different sources with ==.
Names find(const std::string& text, const char* pattern) {
    const std::regex name(pattern);
    Names found;
    for (std::sregex_iterator it(text.begin(), text.end(), name), end; it != end; ++it)
        found.insert((*it)[1]);
    return found;
}

// Queries write the one, callers read the other.
static_assert(sizeof(VEXO_FILE_INFO) == sizeof(_FILE_INFO));
// Equal sizes alone would let two fields of the same size change places.
static_assert(offsetof(VEXO_FILE_INFO, flags) == offsetof(_FILE_INFO, flags));
static_assert(offsetof(VEXO_FILE_INFO, indexValue) == offsetof(_FILE_INFO, indexValue));
static_assert(offsetof(VEXO_FILE_INFO, partitionName) == offsetof(_FILE_INFO, partitionName));

// Three lists of names have to agree: those in the map, those declared in the two headers and
// those the built library really exports. Comparing whole sets finds a surplus name as well as a
// lacking one.
TEST(SharedLibrary, ExportsWhatItsHeadersDeclareAndNothingElse) {
    const Names listed = find(readText(QZPLAY_SOURCES "/Src/Exports/qzplay.map"), "\n    (\\w+);");
    // The lazy part before the group matters: of "VEXO_API int VEXO_Play(" it leaves the whole
    // VEXO_Play to the group, where a greedy one would leave just the y.
    const Names declared =
        find(readText(QZPLAY_SOURCES "/include/vexo.h") + readText(QZPLAY_SOURCES "/include/vexo_sm.h"),
             "\nVEXO_API [^(]*?(\\w+)\\(");
    const auto symbols = testkit::outputOf("nm -D --defined-only " + testkit::quoted(QZPLAY_LIBRARY));
    const Names exported = find({symbols.begin(), symbols.end()}, " (\\w+)\n");
    // If nothing could be read or matched, three empty sets would agree.
    EXPECT_FALSE(listed.empty());
    EXPECT_EQ(exported, listed);
    EXPECT_EQ(declared, listed);
}

// A copy of the library in a folder of its own.
class LoadedLibrary {
public:
    // The loader takes a copy for a library of its own, with its own globals, even if the same
    // code is loaded already. RTLD_NOW makes an unresolved symbol fail here instead of at some
    // later call.
    explicit LoadedLibrary(const fs::path& file) {
        fs::copy_file(QZPLAY_LIBRARY, file);
        library_ = ::dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
        EXPECT_NE(library_, nullptr) << ::dlerror();
    }
    ~LoadedLibrary() {
#ifndef __SANITIZE_ADDRESS__  // it takes for a leak what the library keeps to the end of the process
        ::dlclose(library_);
#endif
    }
    // Two objects with one handle would close it twice.
    LoadedLibrary(const LoadedLibrary&) = delete;
    LoadedLibrary& operator=(const LoadedLibrary&) = delete;

    // Looked up through the handle, so that it is this copy that answers. The cast must match the
    // exported signature, as nothing checks it.
    int freePort() const {
        int port = 0;
        reinterpret_cast<int (*)(int*)>(::dlsym(library_, "VEXO_GetFreePort"))(&port);
        return port;
    }
    void* openGroup() const {
        return reinterpret_cast<void* (*)()>(::dlsym(library_, "VEXO_OpenPlayGroup"))();
    }

private:
    void* library_ = nullptr;
};

TEST(SharedLibrary, LogsBesideItselfAsItsConfigurationSays) {
    const testkit::TempFolder folder;
    // The temporary stream closes at the end of this statement, so the settings are on disk before
    // the library is loaded.
    std::ofstream(folder / "PlayConfig.ini") << "[DEBUG]\nloglevel=6\n";
    testing::internal::CaptureStdout();
    EXPECT_EQ(LoadedLibrary(folder / "libqzplay.so").freePort(), 101);
    testing::internal::GetCapturedStdout();

    const std::string log = readText(folder / "vexosdk_log" / "vexosdk.log");
    // Each search starts at the hit before, which checks the order of the lines too. After one
    // that is missing the rest fail as well, since nothing is found from npos on.
    std::size_t at = 0;
    for (const char* line : {"ModuleVersion is 3.42.2.44596\n", "StreamPackageAPI Version is 1.3.33.44413\n",
                             "StreamParserAPI Version is 1.3.44.44542\n", "Enter VEXO_GetFreePort.\n"}) {
        at = log.find(line, at);
        EXPECT_NE(at, std::string::npos) << line << log;
    }
}

TEST(SharedLibrary, CopyBesideItHasPortsOfItsOwn) {
    const testkit::TempFolder folder;
    const LoadedLibrary first(folder / "libqzplay.so");
    const LoadedLibrary second(folder / "libqzplay_screenshot.so");
    EXPECT_EQ(first.freePort(), 101);
    EXPECT_EQ(second.freePort(), 101);
    EXPECT_EQ(readText(folder / "vexosdk_log" / "vexosdk.log"), "");
}

// Its threads run code that is gone then.
TEST(SharedLibrary, EndsItsGroupsWhenItIsUnloaded) {
    const auto countThreads = [] {
        return std::distance(fs::directory_iterator("/proc/self/task"), fs::directory_iterator());
    };
    const testkit::TempFolder folder;
    const auto before = countThreads();
    {
        const LoadedLibrary library(folder / "libqzplay.so");
        static const void* group;  // stays its caller's, who never closes it
        group = library.openGroup();
        EXPECT_NE(group, nullptr);
        EXPECT_GT(countThreads(), before);
    }
#ifndef __SANITIZE_ADDRESS__
    // Polled, because an ended thread can stay listed for a moment.
    EXPECT_TRUE(testkit::waitFor([&] { return countThreads() == before; }));
#endif
}

TEST(SharedLibrary, LetsAProgramEndWhileItPlays) {
    const std::string clip = testkit::clip("plain.h264");
    const auto playAndEnd = [&clip] {
        // Not closed: the process has to end with the library loaded and four ports still playing.
        void* const library = ::dlopen(QZPLAY_LIBRARY, RTLD_NOW | RTLD_LOCAL);
        const auto open = reinterpret_cast<decltype(&VEXO_OpenFile)>(::dlsym(library, "VEXO_OpenFile"));
        const auto play = reinterpret_cast<decltype(&VEXO_Play)>(::dlsym(library, "VEXO_Play"));
        for (int port = 1; port <= 4; ++port)
            if (!open(port, clip.c_str()) || !play(port, 0)) std::_Exit(2);
        testkit::endProcess();
    };
    // Runs in a child process. Code 2 tells that a port didn't open or play, and a crash on the
    // way out is no exit with 0 either.
    EXPECT_EXIT(playAndEnd(), testing::ExitedWithCode(0), "");
}

}  // namespace
