/*
 * Loads a small companion library, calls into it, and checks which folders are reported and how
 * failures show.
 */
#include "platform/library.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "testkit/Testkit.h"

namespace {

namespace fs = std::filesystem;

TEST(Library, CompanionIsLoadedByItsCommonName) {
    const fs::path folder = fs::path(COMPANION).parent_path();
    // libraryFile turns the Windows name into that of the file that was built; COMPANION is its
    // path, set by the build.
    void* library = platform::loadLibrary(platform::libraryFile(folder / "Companion.dll"));
    ASSERT_TRUE(library);
    const auto answer = reinterpret_cast<int (*)()>(platform::findFunction(library, "companionAnswer"));
    const auto itsFolder =
        reinterpret_cast<const char* (*)()>(platform::findFunction(library, "companionFolder"));
    ASSERT_TRUE(answer && itsFolder);
    EXPECT_EQ(answer(), 42);
    // The folder ends in a slash, which / "" adds here. The text lies in the library and must be
    // read before that is freed.
    EXPECT_EQ(itsFolder(), (folder / "").string());
    EXPECT_EQ(platform::findFunction(library, "missing"), nullptr);
    EXPECT_TRUE(platform::freeLibrary(library));
}

TEST(Library, TellsTheProgramsFolder) {
    // Static, so its address lies in the program and not on the stack.
    static const int own = 0;
    const std::string program = fs::read_symlink("/proc/self/exe").parent_path() / "";
    EXPECT_EQ(platform::moduleFolder(nullptr), program);
    EXPECT_EQ(platform::moduleFolder(&own), program);
}

TEST(Library, WhatIsMissingOrNoLibraryGivesNull) {
    const testkit::TempFolder folder;
    testkit::writeFile(folder / "libText.so", std::vector<std::uint8_t>(100, 'x'));
    // The last is a bare name that the system's loader could find by itself; it must be refused
    // too.
    for (const std::string& file :
         {(folder / "libText.so").string(), (folder / "libMissing.so").string(), std::string("libc.so.6")}) {
        EXPECT_EQ(platform::loadLibrary(file), nullptr) << file;
    }
    EXPECT_EQ(platform::findFunction(nullptr, "x"), nullptr);
    EXPECT_FALSE(platform::freeLibrary(nullptr));
}

}  // namespace
